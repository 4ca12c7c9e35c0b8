/*
 * Reports each installer entry point as not built through tool_not_built; as these bool functions
 * have no return statement, they depend on that call not coming back.
 */
#include "pending/admin.h"

#include "pending/not_built.h"

bool install_do() {
    tool_not_built("the installer");
}
bool install_do_fast(const std::string&, const std::string&, const std::string&) {
    tool_not_built("the installer");
}
bool install_uninstall(bool, const std::string&) {
    tool_not_built("the installer");
}
bool install_test() {
    tool_not_built("the installer");
}
bool install_startup_add() {
    tool_not_built("the installer");
}
bool install_startup_remove() {
    tool_not_built("the installer");
}
bool check_dir_changes(const std::string&, const std::string&, const std::string&, int, int, bool) {
    tool_not_built("the listing of template changes");
}

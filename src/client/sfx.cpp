#include "client/sfx.h"

#include <algorithm>
#include <string_view>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

constexpr unsigned char stub_bytes[] = {
#include "stub_bytes.inc"
};
static_assert(sizeof stub_bytes == 25'600);

// A program does not hold the first bytes of an icon file, which are the same for all icons of that size.
constexpr size_t icon_head_bytes = 32;
constexpr size_t stub_icon_offset = 22'790;
constexpr size_t max_block_bytes = 4999;
constexpr size_t copy_piece_bytes = 256 << 10;

std::string_view built_in_stub() {
    return {reinterpret_cast<const char*>(stub_bytes), sizeof stub_bytes};
}

void replace_icon(std::string& stub, std::string_view icon) {
    const std::string_view ours = built_in_stub().substr(stub_icon_offset, sfx_icon_bytes - icon_head_bytes);
    const size_t at = stub.find(ours);
    if (at == stub.npos || icon.size() != sfx_icon_bytes)
        emsg("failed to find icon to replace\n");
    else
        stub.replace(at, ours.size(), icon.substr(icon_head_bytes));
}

bool copy_into(file_replacement& program, const disk_file& archive, int64_t size) {
    for (int64_t at = 0; at < size && program; at += copy_piece_bytes) {
        const std::optional<std::string> piece = archive.read_at(at, std::min<size_t>(copy_piece_bytes, size - at));
        if (!piece) return false;
        program.write(*piece);
    }
    return true;
}

bool failed(const char* what, const std::string& path) {
    emsg("%s [%s]\n", what, path.c_str());
    return false;
}

}  // namespace

bool zip_make_sfx2(const std::string& output, const std::string& archive, const sfx_options& options) {
    const disk_file source(archive, open_for::reading);
    const int64_t size = source ? source.size() : -1;
    if (size < 0) return failed("Failed to read from", archive);
    const std::string block =
        str_format("[FE]\nName=%s\nZipSize=%ld\nExec=%s\nDefaultPath=$temp$\\%s\nAutoExtract=1\nDelete=1\nNoGUI=%d\n",
                   options.name.c_str(), long(size), options.exec.c_str(), options.folder.c_str(), !options.window);
    if (block.size() > max_block_bytes) return failed("The command is too long for", output);

    std::string stub = options.stub.value_or(std::string(built_in_stub()));
    if (options.icon) replace_icon(stub, *options.icon);

    file_replacement program(output);
    if (!program) return failed("Can't write to", output);
    program.write(stub);
    program.write(block);
    if (!copy_into(program, source, size)) return failed("Failed to read from", archive);
    const int64_t total = program.size();
    if (!program.commit()) return failed("Failed to write data to", output);
    dmsg("%s : size=%s bytes\n", output.c_str(), lib_comma(total).c_str());
    return true;
}

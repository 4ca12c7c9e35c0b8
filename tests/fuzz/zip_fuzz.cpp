// An archive to add to. It is refused and left alone, or else it takes the member and can be added to again.
#include "client/zip.h"
#include "fuzz/fuzz_site.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string archive = fuzz_site() / "archive";
    const zip_source sources[] = {{.name = "added", .bytes = "text"}};
    write_file(archive, fuzz_text(data, size));
    if (zip_add(archive, sources) != zip_result::ok) {
        require(read_file(archive) == fuzz_text(data, size));
        return 0;
    }
    const std::string once = read_file(archive);
    require(contains(once, "added"));
    // The numbers of an end record may spell its signature, and the last of those counts.
    if (count_of(once, "PK\5\6") == 1)
        require(zip_add(archive, sources) == zip_result::ok && read_file(archive) == once);
    return 0;
}

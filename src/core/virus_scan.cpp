#include "core/virus_scan.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/phrases.h"
#include "core/ini.h"

namespace {

constexpr std::string_view path_mark = "$FILE$";

}  // namespace

// The command is split before the path goes in, so that the path stays within its word whatever it holds.
pid_t robot_virus_scan(const std::string& path) {
    dmsg("robot_virus_scan(%s)\n", path.c_str());
    const std::string& configured = ini_get(setting::external_viruschecker);
    if (configured.empty()) return 0;
    std::vector<std::string> words = split_with_phrases(configured, "\"", spawn_max_words, true);
    const auto marked =
        std::ranges::find_if(words, [](const std::string& word) { return str_contains(word, path_mark); });
    if (marked == words.end()) {
        emsg("No $FILE$ found in virus scan process (%s)\n", configured.c_str());
        return 0;
    }
    marked->replace(marked->find(path_mark), path_mark.size(), path);

    const std::string command = str_join(words, " ");
    pmsg("Spawning virus scan process [%s]\n", command.c_str());
    const spawned scanner = lib_spawn_unheard(words);
    pmsg("robot_start(%s)=%d\n", command.c_str(), scanner.pid);
    if (!scanner) emsg("Could not spawn [%s] %.500s\n", command.c_str(), scanner.error.c_str());
    return scanner.pid;
}

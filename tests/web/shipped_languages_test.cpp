// data/lang/ keeps up with the sources and the templates.
#include <filesystem>
#include <map>
#include <regex>

#include "web/lang_phrases.h"
#include "web/lang_site.h"

namespace {

constexpr const char* remedy = "\nRun tools/phrases.sh, and translate what it lists (docs/translating.md).";

// Both as the file holds them.
std::map<std::string, std::string> translations_of(const std::string& language) {
    std::map<std::string, std::string> translations;
    std::string phrase;
    for (const std::string& line : line_split(read_file(source_path("data/lang/" + language + ".txt")))) {
        if (line.starts_with(':'))
            translations.emplace(phrase, line.substr(1));
        else if (!line.starts_with('#'))
            phrase = str_cut(line, ':').after;
    }
    return translations;
}

// What a translation must keep, in order: directives, variables, marks, tags and line ends. Tags are written in
// lower case; of words in angle brackets, such as "<All Users>", only the bracket must stay.
std::vector<std::string> fixed_parts(const std::string& text) {
    static const std::regex part(R"(%[-+ #0-9.*l]*.?|\|\|\w*\|\||\*\*\w+\*\*|<(/?[a-z!][^>]*>?)?|\\[rn])");
    return {std::sregex_token_iterator(text.begin(), text.end(), part), {}};
}

// Empty when there is nothing wrong.
std::string fault_of(const build_phrase& phrase, const std::string& translation) {
    if (translation.empty()) return "is missing or not translated";
    if (fixed_parts(translation) != fixed_parts(phrase.text))
        return "has other directives, variables, marks, tags or line ends in its translation";
    if (contains(phrase.letters, "W") && contains(translation, "\"") && !contains(phrase.text, "\""))
        return "has a \" in its translation, which would end an HTML attribute";
    return "";
}

using ShippedLanguages = lang_site;

TEST_F(ShippedLanguages, TranslateEveryPhraseAndKeepItsDirectivesAndVariables) {
    std::filesystem::copy(source_path("data"), path(""), std::filesystem::copy_options::recursive);
    ASSERT_EQ(chdir(source_path("").c_str()), 0);
    phrase_list used;
    const std::string console = console_of([&] { used = lang_collect(); });
    EXPECT_FALSE(contains(console, "Error parsing")) << console;
    ASSERT_TRUE(used.positions.contains("Invalid user or password") && used.positions.contains("Log in"));

    for (const auto& file : std::filesystem::directory_iterator(path("lang"))) {
        if (file.path().extension() != ".dat") continue;  // the data file is what makes a language
        const std::string language = file.path().stem();
        auto translations = translations_of(language);
        std::string faults;
        for (const build_phrase& phrase : used.phrases)
            if (const std::string fault = fault_of(phrase, translations[phrase.text]); !fault.empty())
                faults += "  [" + phrase.text + "] " + fault + "\n";
        if (!faults.empty()) ADD_FAILURE() << "In data/lang/" << language << ".txt:\n" << faults << remedy;
    }
}

}  // namespace

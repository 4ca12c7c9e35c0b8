// lang_machine.h: the language build's exchange with a machine translator, which works in two runs.
//
// The first writes every phrase that the previous release lacked, as one HTML paragraph each, to lang_out/pages/
// page<n>.htm. Somebody has them translated into lang_temp/<Language><n>.out under the working directory. The second
// run reads those paragraphs back in the same order. The previous release is the loaded languages, English first.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "web/lang_phrases.h"

// Replaces the pages; none is longer than page_size unless one phrase is.
[[nodiscard]] bool lang_recording_write_pages(const phrase_list& list, size_t page_size);

struct machine_translation {
    std::vector<std::string> texts;  // one for each phrase: the phrase itself where there is no translation
    bool too_few = false;            // paragraphs, that is; with too many, the texts may belong to other phrases
    bool too_many = false;
};

machine_translation lang_recording_from(const phrase_list& list, int variant);

// Puts words that no translator changes in place of variables, directives, links and line ends.
std::string lang_to_html_encode(std::string_view phrase);

struct html_code {
    std::string entity, character;
};

// The way back: the translated paragraph as a translation of the phrase.
std::string lang_recording_from_repair(std::string_view phrase, std::string_view translated,
                                       std::span<const html_code> codes);

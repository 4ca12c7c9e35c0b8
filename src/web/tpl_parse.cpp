// From the text of a template file to its steps.
#include <algorithm>
#include <cerrno>

#include "base/dlib.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "web/lang.h"
#include "web/lang_words.h"
#include "web/tpl_engine.h"
#include "web/tpl_path.h"

namespace {

constexpr size_t max_line_length = 4989;  // what follows counts as a further line
constexpr size_t max_operand_length = 100;
constexpr std::string_view bars = "||";
constexpr std::string_view phrase_mark = "$$";
constexpr size_t npos = std::string_view::npos;

struct directive {
    std::string_view keyword;
    tpl_op op;
    int operands = 0;
};

constexpr directive directives[] = {
    {"ifdef||", tpl_op::ifdef, 1},
    {"ifndef||", tpl_op::ifndef, 1},
    {"ifeq||", tpl_op::ifeq, 2},
    {"ifneq||", tpl_op::ifneq, 2},
    {"elseifdef||", tpl_op::elseifdef, 1},
    {"elseifndef||", tpl_op::elseifndef, 1},
    {"else||", tpl_op::otherwise},
    {"endif||", tpl_op::endif},
    {"define||", tpl_op::define, 2},
    {"include||", tpl_op::include, 1},
    {"begin_line||", tpl_op::begin_block},
    {"end_", tpl_op::end_block, 1},
    {"show_item||", tpl_op::show_item},
    {"command_prepare_groups||", tpl_op::show_item},
    {"show_advert||", tpl_op::show_advert},
};

// A line is cut into segments before every condition directive and before these. No reference, phrase or operand
// reaches across a cut.
constexpr std::string_view cutting_words[] = {"||begin||",   "||begin_line||", "||define||",     "||end_",
                                              "||include||", "||show_item||",  "||show_advert||"};

const directive* directive_at(std::string_view text) {
    if (text.size() <= bars.size() || !text.starts_with(bars)) return nullptr;
    text.remove_prefix(bars.size());
    for (const directive& each : directives)
        if (each.keyword[0] == text[0] && text.starts_with(each.keyword)) return &each;
    return nullptr;
}

bool condition_at(std::string_view text) {
    const directive* found = directive_at(text);
    return found && tpl_is_condition(found->op);
}

bool cut_at(std::string_view text) {
    return condition_at(text) || std::any_of(std::begin(cutting_words), std::end(cutting_words),
                                             [text](std::string_view word) { return text.starts_with(word); });
}

// Only another condition cuts a condition short, so that "||else||end of list" is what it looks like.
std::string_view first_segment(std::string_view line) {
    const auto ends_segment = condition_at(line) ? condition_at : cut_at;
    size_t end = line.find(bars, 1);
    while (end != npos && !ends_segment(line.substr(end))) end = line.find(bars, end + 1);
    return line.substr(0, end);
}

// Where the next reference opens. Bars between two blanks are the "or" of a script.
size_t find_reference(std::string_view text) {
    size_t at = text.find(bars);
    while (at != npos && at > 0 && text[at - 1] == ' ' && text.substr(at + bars.size()).starts_with(' '))
        at = text.find(bars, at + bars.size());
    return at;
}

// The directive at the start of the segment. One that is faulty takes the whole segment.
tpl_step read_directive(const directive& form, std::string_view segment) {
    const size_t least_operand_length = form.op == tpl_op::define ? 1 : 0;
    std::string_view operands[2];
    size_t end = bars.size() + form.keyword.size();
    for (int i = 0; i < form.operands; i++) {
        const size_t close = segment.find(bars, end + least_operand_length);
        if (close == npos) return {.op = form.op, .faulty = true, .source = segment};
        operands[i] = utf8_cut(segment.substr(end, close - end), max_operand_length);
        end = close + bars.size();
    }
    return {.op = form.op, .source = segment.substr(0, end), .name = tpl_name_of(operands[0]), .value = operands[1]};
}

// What a line of the file says: nothing when it is a comment, and without its line end when it is joined to the next.
std::string_view line_content(std::string_view line) {
    if (line.starts_with('#')) {
        line.remove_prefix(1);
        if (!line.starts_with('#')) return {};
    }
    size_t end = line.find('\r');
    if (end == npos && line.ends_with('\n')) end = line.size() - 1;
    return end != npos && end > 0 && line[end - 1] == '\\' ? line.substr(0, end - 1) : line;
}

class parser {
public:
    explicit parser(tpl_page& page) : page_(page) {}

    void parse() {
        for (std::string_view rest = page_.text; !rest.empty();) {
            std::string_view line = rest.substr(0, max_line_length);
            if (const size_t end = line.find('\n'); end != npos) line = line.substr(0, end + 1);
            parse_line(line_content(line));
            rest.remove_prefix(line.size());
            if (line.ends_with('\n')) line_++;
        }
    }

private:
    void parse_line(std::string_view line) {
        for (new_segment_ = true; !line.empty(); new_segment_ |= cut_at(line))
            line.remove_prefix(parse_start_of(first_segment(line)));
    }

    // A directive, or else the whole segment. Returns the length taken.
    size_t parse_start_of(std::string_view segment) {
        if (const directive* form = directive_at(segment)) {
            const tpl_step step = read_directive(*form, segment);
            if (step.op != tpl_op::end_block || tpl_is_block_kind(step.name.text)) {
                add(step);
                return step.source.size();
            }
            add({.op = tpl_op::end_unknown});
        }
        tpl_translate_and_call(segment, [this](std::string_view piece) { parse_text(owned(piece)); });
        return segment.size();
    }

    void parse_text(std::string_view text) {
        for (size_t open; (open = find_reference(text)) != npos;) {
            const size_t name = open + bars.size();
            const size_t close = text.find(bars, name);
            if (close == npos) break;
            add_text(text.substr(0, open));
            add({.op = tpl_op::variable,
                 .source = text.substr(open, close + bars.size() - open),
                 .name = tpl_name_of(text.substr(name, close - name))});
            text.remove_prefix(close + bars.size());
        }
        add_text(text);
    }

    // A translation is copied: the language's table may be loaded anew while the page is still in use. The text of a
    // help page is itself no phrase, so the site's own words reach it here.
    std::string_view owned(std::string_view piece) {
        const std::less_equal<const char*> not_after;
        const char* text = page_.text.data();
        if (!not_after(text, piece.data()) || !not_after(piece.data(), text + page_.text.size()))
            return page_.translations.emplace_back(piece);
        return file_is_help() ? page_.translations.emplace_back(site_words(piece)) : piece;
    }

    void add_text(std::string_view text) {
        if (!text.empty()) add({.op = tpl_op::text, .source = text});
    }

    void add(tpl_step step) {
        step.line = line_;
        step.starts_segment = new_segment_;
        new_segment_ = false;
        page_.steps.push_back(step);
    }

    tpl_page& page_;
    int line_ = 1;
    bool new_segment_ = true;
};

}  // namespace

tpl_page_ptr tpl_read_page(const std::string& name) {
    return tpl_read_page(name, file_tpl(name));
}

// A site that kept its own pages at an upgrade has the new ones only as the release brought them.
tpl_page_ptr tpl_read_page(const std::string& name, const std::string& path) {
    tpl_page_ptr page = tpl_read_file(path);
    if (page || errno != ENOENT) return page;
    return tpl_read_file(file_root(std::string(file_tpl_tree()) + "/Original/" + name));
}

// A visitor can name a directory, or what no file is called: that is no error of the site's.
tpl_page_ptr tpl_read_file(std::string path) {
    errno = ENOENT;  // stays for what is there but is no file
    if (!lib_is_file(path)) return nullptr;
    const auto page = std::make_shared<tpl_page>();
    page->path = std::move(path);
    const disk_file file(page->path, open_for::reading);
    std::optional<std::string> text = file ? file.read_up_to(0) : std::nullopt;
    if (!text) return nullptr;
    page->text = std::move(*text);
    parser(*page).parse();
    return page;
}

bool tpl_test_holds(const tpl_step& condition, std::string_view value) {
    switch (condition.op) {
    case tpl_op::ifeq: return value == condition.value;
    case tpl_op::ifneq: return value != condition.value;
    case tpl_op::ifndef:
    case tpl_op::elseifndef: return value.empty();
    default: return !value.empty();
    }
}

void tpl_translate_and_call(std::string_view text, const tpl_print_fn& take) {
    for (size_t open; (open = text.find(phrase_mark)) != npos;) {
        const size_t phrase = open + phrase_mark.size();
        const size_t close = text.find(phrase_mark, phrase);
        if (close == npos) break;
        take(text.substr(0, open));
        take(lang_get_tpl(text.substr(phrase, close - phrase)));
        text.remove_prefix(close + phrase_mark.size());
    }
    take(text);
}

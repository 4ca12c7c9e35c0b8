// Every template of the default installation, with a hostile value in every variable and through every branch.
#include <filesystem>
#include <regex>
#include <set>

#include "support/test_user.h"
#include "tpl_site.h"
#include "web/chains.h"
#include "web/lang.h"
#include "web/tpl_engine.h"
#include "web/tpl_path.h"

namespace fs = std::filesystem;

namespace {

// What holds HTML or a script on purpose: the server builds it, and encodes what it puts in.
const std::set<std::string> markup_variables = {
    "cmd_post_ok.htm close_stuff",  "group_access.htm ugroup_options",
    "c_users.htm invite_options",   "ok.htm message",
    "okclose.htm close_stuff",      "okclose.htm message",
    "prefs.htm play_sound_name",    "prefs_mail.htm ce_options",
    "prefs_mail.htm ce_values",     "update.htm update_code",
    "cmd_post_ok.htm close_stuff",  "ft_search.htm f_day_options",
    "ft_search.htm f_mon_options",  "ft_search.htm f_year_options",
    "ft_search.htm t_day_options",  "ft_search.htm t_mon_options",
    "ft_search.htm t_year_options", "group_access.htm ugroup_options",
    "c_users.htm invite_options",   "ok.htm message",
    "okclose.htm close_stuff",      "okclose.htm message",
    "prefs.htm play_sound_name",    "prefs_mail.htm ce_options",
    "prefs_mail.htm ce_values",     "update.htm update_code",
};

// danger() looks for what encoding leaves of this value: "<x" for a new tag, the double quote for
// the end of an attribute, ':' or '&' for a changed address. A change here must go together with
// those checks.
constexpr std::string_view hostile = "javascript:<x y=\"z\" w='v'>&u=";

// Follows a page as a browser reads it, far enough to tell what the next character would be part of.
class html_place {
public:
    // The state lasts from one call to the next, so a tag that begins in one text step and ends in
    // a later one is followed as a single tag, with the variables between them judged inside it.
    void pass(std::string_view html) {
        for (const char c : html) pass(c);
    }

    // The body of a script or style is neither between tags nor in a tag: tag_ is empty there, but
    // in_script_ is set.
    bool between_tags() const { return tag_.empty() && !in_script_; }
    bool in_tag() const { return !tag_.empty(); }

    // What the value could do here; "" for nothing.
    std::string_view danger(const std::string& value) const {
        // An empty value, or one of digits and commas such as "1,234", does no harm in any place,
        // so it passes even in a script or without quotes.
        if (value.find_first_not_of("0123456789,") == value.npos) return "";
        if (between_tags()) return contains(value, "<x") ? "can open a tag" : "";
        // This comes before the quote check because entity encoding is no help here: a browser
        // decodes the text of an attribute such as onclick before it runs it. in_script_ is set at
        // the '>' of the opening tag, so the attributes of <script src="..."> are still judged
        // like others.
        if (in_script_ || attribute_.starts_with("on") || attribute_ == "style") return "stands in a script or style";
        if (quote_ != '"') return "stands in a tag, outside double quotes";
        if (contains(value, "\"")) return "can end its attribute";
        const std::set<std::string> addresses = {"href", "src", "action", "formaction", "data-source"};
        // A ':' can give the address another scheme, and a '&' can add a parameter. Entities such
        // as "&lt;" hold a '&' too, so HTML encoding does not pass here.
        if (addresses.contains(attribute_) && value.find_first_of(":&") != value.npos) return "can change an address";
        return "";
    }

private:
    // Within quotes nothing but the same quote counts, so a '>' in a value does not end the tag.
    // Quoted characters are not added to tag_ either, so a blank in a value cannot be taken for
    // the start of the next attribute's name.
    void pass(char c) {
        if (quote_) {
            if (c == quote_) quote_ = 0;
        } else if (tag_.empty()) {
            if (c == '<') tag_ = c;
        } else if (c == '>') {
            // A script goes on until a tag that begins with "</". In "if (a < b && c > d)" the '>'
            // closes a supposed tag "< b && c ", whose second character is a blank, so in_script_
            // stays set. For "<>" tag_[1] is the terminating null, which std::string allows to be
            // read.
            in_script_ = tag_.starts_with("<script") || tag_.starts_with("<style") || (in_script_ && tag_[1] != '/');
            tag_.clear();
        } else {
            // The name is what follows the last blank or line end: with tag_ at "<a href", the '='
            // makes attribute_ "href".
            if (c == '=') attribute_ = tag_.substr(tag_.find_last_of(" \n") + 1);
            // After a '<' in a script, a lone apostrophe would otherwise hide the text up to the
            // next one, the closing tag included.
            if ((c == '"' || c == '\'') && !in_script_) quote_ = c;
            tag_ += c;
        }
    }

    std::string tag_, attribute_;
    char quote_ = 0;
    bool in_script_ = false;
};

// The names are relative to the folder, subfolders included, because the template reader and
// markup_variables take them in that form. They come from the source tree, in whatever order the
// directory gives them.
std::vector<std::string> files_below(const std::string& folder) {
    const std::string top = source_path("data/" + folder);
    std::vector<std::string> names;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(top))
        if (entry.path().extension() == ".htm") names.push_back(fs::relative(entry.path(), top));
    return names;
}

// A request can set none of these, and they hold nothing that a user typed.
bool is_servers_own(const std::string& name) {
    return name.ends_with("_ref") || name.starts_with("u_") || name.starts_with("ini_") || name.starts_with("num_") ||
           name == "cb_id" || name == "cur_help_dir" || tpl_list_get(tpl_vars.standard, name) ||
           tpl_list_get(lang_tpl_std_vars(), name);
}

// SetUp() puts the shipped templates into the test's own site. faults_of() then walks the steps
// that the engine itself parsed from a page, feeds the text to an html_place, and has
// check_variable() judge each variable at the place reached.
class ShippedPages : public tpl_site {
protected:
    void SetUp() override {
        tpl_site::SetUp();
        for (const std::string folder : {"tpl", "pages"})
            fs::copy(source_path("data/" + folder), file_root(folder), fs::copy_options::recursive);
        for (const char* file : {"lang/English.txt", "lang/English.dat"}) write(file, "");
        load("");
        tpl_init();
        // check_variable() puts a variable's encoders in front of this name and asks tpl_get() for
        // the result, so the real encoders are tested and not a copy of their rules.
        tpl_set("hostile", hostile);
    }

    // A written name is split into its modifiers and the variable: "first_letter_html_encode_name"
    // is the variable "name", and "html_encode_" is what remains of its modifiers once the
    // shortening is taken off. The value judged is then that of "html_encode_hostile".
    static void check_variable(const std::string& file, const tpl_step& step, html_place& place, std::string& faults) {
        static const std::regex modifiers(
            "^((html(_ref)?_encode2?|(quote|textarea|url)_encode|tourl|smiley_replace|comma|td|"
            "first_letter|(length|truncate)_[0-9]+)_)*");
        const std::string written(step.name.text), name = std::regex_replace(written, modifiers, "");
        if (is_servers_own(name)) return;
        // The exception is for the name as written, modifiers included, and does not hold inside a
        // tag, where markup would be out of place even when the server built it.
        if (markup_variables.contains(file + " " + written) && !place.in_tag()) return;
        // Shortening is no encoding, though it may happen to cut off what would give this value away.
        static const std::regex shortening("first_letter_|(length|truncate)_[0-9]+_");
        // For "first_letter_name" this leaves "", so the plain hostile value is judged. With the
        // shortening kept, it would be the letter "j" alone, which looks harmless between tags.
        const std::string encoders =
            std::regex_replace(written.substr(0, written.size() - name.size()), shortening, "");
        if (const std::string_view danger = place.danger(tpl_get(encoders + "hostile")); !danger.empty())
            faults += file + ":" + std::to_string(step.line) + ": " + written + " " + std::string(danger) + "\n";
    }

    // Each branch of a condition begins at the place where the condition stands.
    static std::string faults_of(const std::string& file) {
        // The page is used without a check, so callers must name a file that exists.
        const tpl_page_ptr page = tpl_read_page(file);
        std::string faults;
        html_place place;
        std::vector<html_place> conditions;
        for (const tpl_step& step : page->steps) {
            if (step.op == tpl_op::text) place.pass(step.source);
            if (step.op == tpl_op::variable) check_variable(file, step, place, faults);
            // An include is read just to see that it can be. Its text is not passed to place,
            // since each file is judged by itself, as if it began between tags.
            if (step.faulty || step.op == tpl_op::end_unknown ||
                (step.op == tpl_op::include && !tpl_read_page(std::string(step.name.text))))
                faults += file + ":" + std::to_string(step.line) + ": a faulty directive\n";

            // The stack holds a copy of the place for each open condition. An else goes back to
            // that copy, while an endif drops it and goes on from where the last branch ended. The
            // test for an empty stack must come before pop_back() and back().
            if (tpl_opens_condition(step.op))
                conditions.push_back(place);
            else if (tpl_is_condition(step.op) && conditions.empty())
                faults += file + ":" + std::to_string(step.line) + ": no condition is open\n";
            else if (step.op == tpl_op::endif)
                conditions.pop_back();
            else if (tpl_is_condition(step.op))
                place = conditions.back();
        }
        // Because included files are not followed, a page must end where it began, between tags
        // and outside scripts. Otherwise the page that includes it would be judged from the wrong
        // place.
        if (!conditions.empty() || !place.between_tags()) faults += file + ": ends in a condition or a tag\n";
        return faults;
    }
};

// Walking the steps covers the branches that are not taken now, and showing the page then proves
// that the engine has nothing to say on the console.
TEST_F(ShippedPages, NoValueCanLeaveItsPlace) {
    for (const std::string folder : {"tpl", "pages"}) {
        // The names are relative, so the tree they belong to must be chosen before a page is read.
        file_set_is_pages(folder == "pages");
        const std::vector<std::string> files = files_below(folder);
        ASSERT_FALSE(files.empty());
        for (const std::string& file : files) {
            EXPECT_EQ(faults_of(file), "");
            EXPECT_EQ(console_of([&] { tpl_show_text(file); }), "") << file;
        }
    }
}

// Guards the check itself, which would otherwise pass in silence if it stopped finding anything.
// Each source holds one mistake, and the expected text is a part of the report, as in
// "page1.htm:1: name can open a tag".
TEST_F(ShippedPages, TheCheckFindsEachKindOfMistake) {
    const page_case cases[] = {
        {"<p>||name||</p>", "name can open a tag"},
        {"||ifdef||a||||else||||begin_line||$$Dear ||quote_encode_name||$$||end_line||||endif||", "can open a tag"},
        {"<p>||first_letter_name||</p>", "can open a tag"},
        {"<a title=\"||tourl_name||\">", "can end its attribute"},
        {"<a title='||html_encode_name||'>", "outside double quotes"},
        {"<input ||html_encode_checked||>", "outside double quotes"},
        {"<a href=\"||quote_encode_home||\">", "can change an address"},
        {"<a onclick=\"go('||html_encode_name||')\">", "in a script"},
        {"<script>if (a < b && c > d) go(||url_encode_name||)</script>", "in a script"},
        {"||include||none.htm||", "a faulty directive"},
    };
    for (const page_case& each : cases)
        EXPECT_TRUE(contains(faults_of(page_of(each.source)), each.shown)) << each.source;
}

// The field tpl_page puts any page behind any command, also behind one whose "message" is a sender's text.
TEST_F(ShippedPages, AnAnswerTakesOnlyItsOwnMessageAsHtml) {
    // markup_variables lets the message of these two pages through, so the walk above cannot judge
    // it. Here it is set by a plain tpl_set(), and must not come out as a tag.
    tpl_set("message", hostile);
    for (const char* file : {"ok.htm", "okclose.htm"}) EXPECT_FALSE(contains(tpl_show_text(file), "<x")) << file;
    tpl_set_input("update_code", "alert(1)");
    EXPECT_FALSE(contains(tpl_show_text("update.htm"), "alert"));
}

// Their type, "text", is none that a browser knows: it guesses from the first characters, and any link can ask for
// them.
TEST_F(ShippedPages, NoPageOfTheDesktopClientCanBeginLikeHtml) {
    file_set_zelvik_client(true);
    for (const std::string& file : files_below("tplzk")) {
        const tpl_page_ptr page = tpl_read_file(source_path("data/tplzk/" + file));
        char before = '\n';  // whichever branches are taken, a page begins where one of its lines does
        for (const tpl_step& step : page->steps) {
            EXPECT_FALSE(before == '\n' && (step.op == tpl_op::variable || step.source.starts_with('<')))
                << file << ":" << step.line;
            // Blanks alone leave before as it was: after a line end and two blanks, a variable
            // still counts as the first thing in its line, because browsers skip leading blanks
            // when they guess. The test also keeps back() from an empty text.
            if (step.op == tpl_op::text && step.source.find_first_not_of(" \t") != step.source.npos)
                before = step.source.back();
        }
    }
}

// Its value would run that command, in place of the one that the form is for.
TEST(ShippedForms, NothingThatAUserFillsInIsNamedLikeACommand) {
    std::set<std::string> run_by_a_field;
    for (const chain which : {chain::no_user, chain::any_user, chain::local_user, chain::admin_user})
        for (const command_row& row : chain_rows(which))
            if (row.kind == match::either || row.kind == match::button || row.kind == match::without_token)
                run_by_a_field.emplace(row.name);

    // The second group is the field's name. "[^>]*" also matches line ends, so a tag that is
    // spread over several lines is found.
    static const std::regex field("<(input|select|textarea)[^>]* name=\"([^\"]+)\"[^>]*>");
    static const std::regex command("type=\"(hidden|submit|image|button)\"");
    int fields = 0;
    for (const std::string& file : files_below("tpl")) {
        const std::string page = read_file(source_path("data/tpl/" + file));
        for (std::sregex_iterator each(page.begin(), page.end(), field), end; each != end; ++each) {
            // The page itself gives these their values, and naming a command is what they may be
            // for.
            if (std::regex_search(each->str(), command)) continue;
            EXPECT_FALSE(run_by_a_field.contains((*each)[2])) << file << ": " << each->str();
            fields++;
        }
    }
    // Without a lower bound the test would pass if the pattern matched nothing.
    EXPECT_GT(fields, 200);
}

// Anybody can send a user a link, and it would do so in his name.
TEST(ShippedForms, NoLinkDoesWhatAFormIsFor) {
    // Those that show something, and the marks of what he has read, for which sites' own templates have links.
    const std::set<std::string> harmless = {"r_search_user",     "group_item",       "group_items",
                                            "cmd_set_read",      "r_msg_respond",    "cmd_admin_groups",
                                            "cmd_admin_ugroups", "cmd_ugroup_search"};
    std::set<std::string> names, sent;
    for (const chain which : {chain::any_user, chain::local_user, chain::admin_user})
        for (const command_row& row : chain_rows(which)) names.emplace(row.name);
    static const std::regex command("(name=\"cmd\" value|<button[^>]* name)=\"([^\"]+)\""), word("[a-z]\\w+");
    for (const std::string& file : files_below("tpl")) {
        const std::string page = read_file(source_path("data/tpl/" + file));
        // A form is taken from its method to its end tag. If there is none, the length is larger
        // than what remains, and substr() takes the rest of the page.
        for (size_t at = page.find("method=\"post\""); at != page.npos; at = page.find("method=\"post\"", at + 1)) {
            const std::string form = page.substr(at, page.find("</form>", at) - at);
            for (std::sregex_iterator each(form.begin(), form.end(), command), end; each != end; ++each) {
                const std::string value = (*each)[2];
                // A value may hold directives around several commands, so it is split into words,
                // and those that are known commands count.
                for (std::sregex_iterator name(value.begin(), value.end(), word); name != end; ++name)
                    if (names.contains(name->str()) && !harmless.contains(name->str())) sent.insert(name->str());
            }
        }
    }
    EXPECT_GT(sent.size(), 60u);

    test_server server;
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join());
    // The requests look like those of a browser that follows a link on the site's own pages, and
    // even these must be refused.
    ann.extra_headers = "User-Agent: Mozilla/5.0\r\nSec-Fetch-Site: same-origin\r\n";
    for (const std::string& name : sent)
        EXPECT_TRUE(contains(ann.get("cmd=" + name + "&gid=1").body, "Nothing has been done")) << name;
    for (const std::string name : {"r_members", "r_members_new"})  // without a group they make one
        EXPECT_TRUE(contains(ann.get("cmd=" + name + "&title=Mine").body, "Nothing has been done")) << name;

    // The refusal must not go too far. The same command still works through send(), from a browser
    // whose address carries the name and password, and without a browser's headers.
    EXPECT_TRUE(contains(ann.send("u_send_message", {{"to", "ann"}, {"message", "Hello"}}).body, "Sent to"));
    const std::string with_password = "/parlevo?auth_user=ann&auth_pass=" + ann.password;
    EXPECT_TRUE(contains(ann.visit(with_password + "&cmd=u_send_message&to=ann&message=Hello").body, "Sent to"));
    ann.extra_headers = "";  // a program
    EXPECT_TRUE(contains(ann.get("cmd=u_send_message&to=ann&message=Hello").body, "Sent to"));
}

// A line end without its carriage return shows as a difference: "a\r\nb\n" has two of the first
// and one of the second.
TEST(ShippedClientPages, EveryLineEndsAsTheClientExpects) {
    for (const std::string& file : files_below("tplzk")) {
        const std::string text = read_file(source_path("data/tplzk/" + file));
        EXPECT_EQ(count_of(text, "\n"), count_of(text, "\r\n")) << file;
    }
}

}  // namespace

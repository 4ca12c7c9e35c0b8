/*
 * Acts as a browser would for one user of a test_server: it logs in, keeps the session token and
 * cookies, and sends both with later requests. Requests are built from form fields, completed by
 * with_session, and go through exchange, which opens a connection each time, stores the reply in
 * last and updates the cookies. listen is the exception, as it hands its open connection to the
 * caller.
 */
#include "support/test_user.h"

#include <cstdio>
#include <sstream>

#include "base/bytes.h"

namespace {

constexpr const char* program = "/parlevo";
const std::string boundary = "----test-user-boundary";

std::string mime_part(const std::string& disposition, const std::string& content) {
    return "--" + boundary + "\r\nContent-Disposition: form-data; " + disposition + "\r\n\r\n" + content + "\r\n";
}

}  // namespace

test_user::test_user(const test_server& server, std::string user_name, std::string client_version)
    : name(std::move(user_name)), version(std::move(client_version)), server_(server) {}

bool test_user::create() {
    return contains(server_.command("cmd_set_user_" + name + "-" + password), "+OK");
}

bool test_user::login(const form_fields& fields) {
    form_fields all = {{"user", name}, {"pass", password}, {"r_login", "Login"}};
    if (!version.empty()) all.emplace_back("v1", version);
    // The caller's fields follow the standard ones and do not replace them, so a repeated name is
    // sent twice.
    all.insert(all.end(), fields.begin(), fields.end());
    return take_token(post(all));
}

bool test_user::take_token(const http_reply& reply) {
    // The third number must not begin with 0, so "tok=1_12_0" is no login. From "tok=1_12_345" the
    // token is 1_12_345, hid 1 and uid 12. Without a match the old values stay.
    const auto found = match_of(reply.body, "tok[= ]([0-9]+_[0-9]+_[1-9][0-9]*)");
    if (!found) return false;
    token = *found;
    return std::sscanf(token.c_str(), "%d_%d", &hid, &uid) == 2;
}

void test_user::logout() {
    send("cmd_logout");
}

http_reply test_user::send(std::string_view command, form_fields fields) {
    return post(with_session(command, std::move(fields)));
}

http_reply test_user::get(std::string_view query) {
    // An empty command adds no cmd field, so the query can bring its own after the session fields.
    return visit(program + ("?" + form_text(with_session("", {})) + "&").append(query));
}

http_reply test_user::upload(std::string_view command, form_fields fields, const std::vector<uploaded_file>& files) {
    std::string body;
    for (const auto& [field, value] : with_session(command, std::move(fields)))
        body += mime_part("name=\"" + field + "\"", value);
    for (const uploaded_file& file : files)
        body += mime_part("name=\"" + file.field + "\"; filename=\"" + file.name + "\"\r\nContent-Type: " + file.type,
                          file.bytes);
    // The two dashes after the boundary mark the end of the whole body; the parts before it have
    // them only in front.
    body += "--" + boundary + "--\r\n";
    return exchange(post_request(program, body, headers(), "multipart/form-data; boundary=" + boundary));
}

connection test_user::listen() {
    connection held = connection::to(server_.port, address.c_str());
    // Sent without exchange(), which would close the connection after the first reply; the stored
    // cookies are not sent here.
    held.send(post_request(program, form_text(with_session("cmd_updates", {})), "Connection: keep-alive\r\n"));
    last = read_reply(held);
    return held;
}

std::string test_user::site_cookie(std::string_view cookie) const {
    constexpr size_t site_number_at = 340;
    const std::string vars = server_.read("work/vars.dat");
    const uint32_t site = vars.size() > site_number_at ? get_be32(&vars[site_number_at]) : 0;
    // The parts are joined by underscores: "id" at port 8000 with the number 7 gives id_8000_7.
    return std::string(cookie) + "_" + std::to_string(server_.port) + "_" + std::to_string(site);
}

http_reply test_user::visit(std::string_view target) {
    return exchange(get_request(target, headers()));
}

http_reply test_user::post(const form_fields& fields) {
    return exchange(post_request(program, form_text(fields), headers()));
}

std::string test_user::headers() const {
    std::string line;
    // Two cookies become one line, "Cookie: a=1; b=2". extra_headers is added as it is and must
    // bring its own line ends.
    for (const auto& [cookie, value] : cookies) line += (line.empty() ? "Cookie: " : "; ") + cookie + "=" + value;
    return (line.empty() ? "" : line + "\r\n") + extra_headers;
}

form_fields test_user::with_session(std::string_view command, form_fields fields) const {
    if (!command.empty()) fields.emplace_back("cmd", command);
    if (!version.empty()) fields.emplace_back("v1", version);
    fields.emplace_back("tok", token);
    return fields;
}

http_reply test_user::exchange(const std::string& request) {
    connection server = connection::to(server_.port, address.c_str());
    server.send(request);
    last = read_reply(server);
    std::istringstream head(last.head);
    for (std::string line; std::getline(head, line);) {
        const auto cookie = match_of(line, "^Set-Cookie: ([^=]+)=");
        if (!cookie) continue;
        // A lifetime of zero is how a server deletes a cookie. Otherwise the value runs up to the
        // first semicolon: "Set-Cookie: a=b; Path=/" stores b under a.
        if (contains(line, "; Max-Age=0"))
            cookies.erase(*cookie);
        else
            cookies[*cookie] = match_of(line, "^[^=]+=([^;]*);").value_or("");
    }
    return last;
}

test_user test_user::visiting(const test_server& other) const {
    // Only the identity and the token travel along. The visitor starts without this user's
    // cookies, and its later replies do not change this user.
    test_user visitor(other, name, version);
    visitor.hid = hid;
    visitor.uid = uid;
    visitor.token = token;
    return visitor;
}

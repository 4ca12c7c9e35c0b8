// Fields as handlers read them: from queries, URL-encoded and multipart bodies, and cookies.
#include "web/form.h"

#include <map>

#include "base/lib_file.h"
#include "web/request_site.h"

using namespace std::string_literals;

namespace {

using fields = std::map<std::string, std::string>;

fields fields_of(const tpl_list& list) {
    fields found;
    tpl_list_each(list, [&](const tpl_entry& field) { found[field.name] = field.value; });
    return found;
}

struct decoding {
    std::string sent;
    fields expected;
};

using Form = request_site;

constexpr const char* multipart = "multipart/form-data; boundary=B";

std::string file_part(const std::string& field, const std::string& bytes) {
    return cgi_mime_file_parameter(field, "a.txt", "text/plain; charset=x", "B") + bytes + "\r\n";
}

}  // namespace

TEST_F(Form, AQueryIsDecodedFieldByField) {
    std::string nested;
    for (int depth = 0; depth < 900; depth++) nested += "xsubmitter=";
    const decoding cases[] = {
        {"a=1&b=2&a=3", {{"a", "3"}, {"b", "2"}}},
        {"x=a+b%2Bc%2b", {{"x", "a b+c+"}}},
        {"na%3Dme=v", {{"na", "me=v"}}},
        {"flag&b=1", {{"flag", ""}, {"b", "1"}}},
        {"a=5%&b=%4", {{"a", "5%"}, {"b", "%4"}}},
        {"file=ok.htm%00.gif&b=2", {{"file", "ok.htm"}, {"b", "2"}}},
        {"z=0&xsubmitter=a%3D1%26b%3D2&c=3", {{"a", "1"}, {"b", "2"}}},
        {nested + "a=1", {{"a", "1"}}},
        {"a=" + std::string(9'995, 'x') + "&b=cut", {{"a", std::string(9'995, 'x')}, {"b", ""}}},
    };
    for (const decoding& each : cases) {
        query_decode(each.sent);
        EXPECT_EQ(fields_of(query_vars()), each.expected) << each.sent.substr(0, 60);
    }
}

TEST_F(Form, ABodyEndsAtItsFirstEmptyField) {
    const decoding cases[] = {
        {"a=1&&b=2", {{"a", "1"}}},
        {"&a=1", {}},
        {"flag&a=1&", {{"a", "1"}}},
        {"a=1\0b=2"s, {{"a", "1"}, {"b", "2"}}},
        {"t=one%0D%0Atwo&u=raw\r\nrest", {{"t", "one\r\ntwo"}, {"u", "raw"}}},
        {"a=" + std::string(500'000, 'x') + "&b=2", {{"a", std::string(form_max_field_bytes - 1, 'x')}, {"b", "2"}}},
    };
    for (const decoding& each : cases) {
        form_decode_body("application/x-www-form-urlencoded", each.sent);
        EXPECT_TRUE(fields_of(form_vars()) == each.expected) << each.sent.substr(0, 60);
    }
}

TEST_F(Form, TheBodyHidesTheQueryAndButtonsNameCommands) {
    query_decode("both=query&hidden=1&n=12x&row_3=ON&send.x=4&tpl_set_title=Hi");
    form_decode_body("", "both=body&hidden=&col3=c");
    EXPECT_EQ(form_find("both"), "body");
    EXPECT_EQ(query_find("both"), "query");
    EXPECT_TRUE(form_value_specified("hidden"));
    EXPECT_FALSE(form_def("hidden"));
    EXPECT_EQ(form_find_int("n"), 12);
    EXPECT_TRUE(form_truei("row", 3));
    EXPECT_EQ(form_find_i("col", 3), "c");
    EXPECT_EQ(query_num(), 9u);
    EXPECT_TRUE(iseither("", "send"));
    EXPECT_TRUE(iseither("save", "save"));
    EXPECT_FALSE(iseither("", "hidden"));
    EXPECT_EQ(tpl_get("title"), "Hi");

    form_and_query_clear();
    EXPECT_EQ(query_num(), 0u);
    EXPECT_EQ(tpl_get("title"), "");
}

TEST_F(Form, ACookieIsFoundInAnyCaseAndEndsAtASeparator) {
    const std::string header = "flag; LANG=German; a=b c,x=1=2; lang=second; " + std::string(300, 'p') + "=; far=yes";
    for (const auto& [name, value] : fields{{"lang", "German"}, {"a", "b"}, {"x", "1=2"}, {"flag", ""}, {"far", "yes"}})
        EXPECT_EQ(cookie_value(header, name), value) << name;
}

TEST_F(Form, TextPartsCountOnceTheirDelimiterHasCome) {
    const std::string part = "--B\r\nContent-Disposition: form-data; name=\"t\"\r\n\r\n";
    const decoding cases[] = {
        {"preamble\r\n" + part + "one\r\n--Bx\r\nx--B\r\n--B--\r\n" + part + "epilogue\r\n--B--\r\n",
         {{"t", "one\r\n--Bx\r\nx--B"}}},
        {part + "no last line end\r\n--B--", {{"t", "no last line end"}}},
        {part + "never ended\r\n", {}},
        {part + "a\0b\r\n--B--\r\n"s, {{"t", "a"}}},
        {"--B\r\ncontent-disposition: form-data;\r\n\tname=bare\r\n\r\nv\r\n--B--\r\n", {{"bare", "v"}}},
        {"--B\r\nContent-Type: a/b\r\nContent-Disposition: form-data; name=\"t\"\r\n\r\n\r\n--B--\r\n",
         {{"_type", "a/b"}, {"t", ""}}},
        {"--B\r\n\r\nno name\r\n--B\r\n--B--\r\n", {}},
        {part + std::string(500'000, 'x') + "\r\n--B--\r\n", {{"t", std::string(form_max_field_bytes - 2, 'x')}}},
    };
    for (const decoding& each : cases) {
        form_decode_body(multipart, each.sent);
        EXPECT_TRUE(fields_of(form_vars()) == each.expected) << each.sent.substr(0, 90);
    }
    form_decode_body("multipart/form-data", part + "v\r\n--B--\r\n");
    EXPECT_EQ(form_n(), 0u);
}

TEST_F(Form, UploadsArriveByteForByteAndGoWithTheRequest) {
    std::vector<std::string> files = {"", "\r\n", "ends in a line end\r\n", "\r", "zero\0byte\n--B-\r\n"s};
    for (const size_t size : {398, 399, 400, 401, 402, 798, 799, 800, 801, 802}) files.emplace_back(size, 'x');
    std::string body;
    for (size_t n = 0; n < files.size(); n++) body += file_part("f" + std::to_string(n), files[n]);
    form_decode_body(multipart, body + file_part("unfinished", "lost"));

    for (size_t n = 0; n < files.size(); n++) {
        EXPECT_EQ(form_find_attachment("f" + std::to_string(n)), attach_fname(n));
        EXPECT_EQ(lib_file_read(attach_fname(n)), files[n]) << n;
    }
    EXPECT_EQ(attach_name("f1"), "a.txt");
    EXPECT_EQ(attach_type("f1"), "text/plain");
    EXPECT_EQ(form_find("unfinished"), "");

    form_clear();
    for (size_t n = 0; n <= files.size(); n++) EXPECT_FALSE(lib_file_read(attach_fname(n))) << n;
}

TEST_F(Form, ABodyOfCountlessFilesStoresOnlyTheFirstThousand) {
    std::string body;
    for (int n = 1; n <= 1001; n++) body += file_part("f" + std::to_string(n), "x");
    form_decode_body(multipart, body + "--B--\r\n");
    EXPECT_FALSE(lib_file_read(attach_fname(999))) << "a small one is written when it is asked for";
    EXPECT_EQ(lib_file_read(form_find_attachment("f1000")), "x");
    EXPECT_EQ(form_find("f1001"), "");
    EXPECT_EQ(form_found_excess(), form_excess::uploads);

    body = "--B\r\n";
    for (size_t n = 0; n <= form_max_fields; n++) body += "\n--Bx";
    form_decode_body(multipart, body);
    EXPECT_EQ(form_found_excess(), form_excess::fields);
}

TEST_F(Form, OnlyUploadsAndDeclaredFilesAreAttachments) {
    write("users.dat", "secret");
    form_decode_body(multipart, file_part("file", "ABC") + cgi_mime_parameter("stolen", path("users.dat"), "B") +
                                    cgi_mime_parameter("later", attach_fname(1), "B") +
                                    cgi_mime_parameter("file_type", "a/b\r\nX-Evil: 1", "B") + "--B--\r\n");
    EXPECT_EQ(form_find_attachment("stolen"), "");
    EXPECT_EQ(form_find_attachment("later"), "");
    EXPECT_FALSE(contains(attach_type("file"), "\n"));

    attach_set_fname("kept", path("users.dat"));
    attach_set_name("kept", "picture.gif");
    EXPECT_EQ(form_find_attachment("kept"), path("users.dat"));
    EXPECT_STRCASEEQ(attach_type("kept").c_str(), "image/gif");

    form_decode_body("", form_text({{"kept", path("users.dat")}}));
    EXPECT_EQ(form_find_attachment("kept"), "");
    EXPECT_EQ(read("users.dat"), "secret");
}

TEST_F(Form, AnUploadCutShortByAFullDiskIsNotOffered) {
    const small_disk disk(path("work"), 64);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    mem_set_max_files(0);
    form_decode_body(multipart, file_part("big", std::string(200'000, 'x')) + file_part("small", "ABC") + "--B--\r\n");
    EXPECT_EQ(form_find_attachment("big"), "");
    EXPECT_EQ(lib_file_read(form_find_attachment("small")), "ABC");
}

TEST_F(Form, WhatWeWriteAsMultipartReadsBackWhateverItsNamesHold) {
    const std::string data = "---------------0123456789\r\n";
    const std::string_view blocks[] = {data};
    const std::string boundary = cgi_create_mime_boundary(blocks);
    ASSERT_TRUE(match_of(boundary, "^-{15}[0-9]{10}$"));
    form_decode_body("multipart/form-data; boundary=\"" + boundary + "\"",
                     cgi_mime_file_parameter("file", "a\"\r\n\r\nb", "x/y\r\n", boundary) + data + "\r\n--" + boundary +
                         "--\r\n");
    EXPECT_EQ(lib_file_read(form_find_attachment("file")), data);
}

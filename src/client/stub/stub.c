// The Windows program at the front of every download. Behind its own 25,600 bytes stand the lines of the block "[FE]"
// and a ZIP archive (docs/formats.md). It checks all of that, unpacks it into a new folder, runs the command there,
// waits, removes the folder, and ends with the command's status; with 1 when it fails itself.
// It has no C library. After a change run build.py, and commit stub.bin with it.
#include "inflate.h"
#include "windows.h"

enum { stub_bytes = 25600, text_max = 8192, folder_tries = 100 };
enum { local_bytes = 30, central_bytes = 46, end_bytes = 22 };
enum { local_signature = 0x04034b50, central_signature = 0x02014b50, end_signature = 0x06054b50 };

struct bytes {
    const uint8_t* at;
    size_t size;
};

struct text {
    size_t length;
    wchar_t chars[text_max];
};

struct member {
    struct bytes name, content;
};

static struct text title;
static struct text folder;  // empty until we have made it
static struct text path;    // whichever is being worked on

// ---- Ending

static void cut(struct text* text, size_t length) {
    text->chars[text->length = length] = 0;
}

static bool try_append(struct text* text, const wchar_t* more) {
    for (; *more && text->length < text_max - 1; more++) text->chars[text->length++] = *more;
    cut(text, text->length);
    return !*more;
}

static bool is_dots(const wchar_t* name) {
    return name[0] == '.' && (!name[1] || (name[1] == '.' && !name[2]));
}

// The folder that `path` names, with all it holds. A link is removed, never followed.
static void remove_tree(void) {
    static struct find_data found;
    const size_t length = path.length;
    const handle search = try_append(&path, L"\\*") ? FindFirstFileW(path.chars, &found) : INVALID_HANDLE;
    for (bool more = search != INVALID_HANDLE; more; more = FindNextFileW(search, &found)) {
        cut(&path, length + 1);
        if (is_dots(found.name) || !try_append(&path, found.name)) continue;
        const uint32_t kind = found.attributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT);
        SetFileAttributesW(path.chars, FILE_ATTRIBUTE_NORMAL);
        if (kind == FILE_ATTRIBUTE_DIRECTORY)
            remove_tree();
        else if (!DeleteFileW(path.chars))
            RemoveDirectoryW(path.chars);
    }
    if (search != INVALID_HANDLE) FindClose(search);
    cut(&path, length);
    RemoveDirectoryW(path.chars);
}

static void remove_folder(void) {
    if (folder.length == 0) return;
    cut(&path, 0);
    try_append(&path, folder.chars);
    SetCurrentDirectoryW(L"\\");  // nobody can remove the folder that he is in
    remove_tree();
}

// A script that collects our errors has nobody to close a window.
static _Noreturn void fail(const char* message) {
    static struct text wide;
    remove_folder();
    uint32_t length = 0, done;
    for (; message[length]; length++) wide.chars[length] = message[length];
    const handle errors = GetStdHandle(STD_ERROR_HANDLE);
    const uint32_t type = GetFileType(errors);
    if (type == FILE_TYPE_DISK || type == FILE_TYPE_PIPE) {
        WriteFile(errors, message, length, &done, NULL);
        WriteFile(errors, "\r\n", 2, &done, NULL);
    } else {
        MessageBoxW(NULL, wide.chars, title.length ? title.chars : L"Setup", MB_ICONERROR);
    }
    ExitProcess(1);
}

static void expect(bool sound) {
    if (!sound) fail("This download is damaged. Please download it again.");
}

// ---- Bytes and texts

static void* allocate(size_t size) {
    void* memory = HeapAlloc(GetProcessHeap(), 0, size + 1);
    if (!memory) fail("There is not enough memory to unpack this download.");
    return memory;
}

static struct bytes part(struct bytes all, size_t offset, size_t size) {
    expect(offset <= all.size && size <= all.size - offset);
    return (struct bytes){all.at + offset, size};
}

static uint32_t number_at(struct bytes all, size_t offset, size_t size) {
    const struct bytes field = part(all, offset, size);
    uint32_t value = 0;
    while (size-- > 0) value = value << 8 | field.at[size];
    return value;
}

// Takes it off the front when it stands there.
static bool take_prefix(struct bytes* rest, const char* prefix) {
    size_t length = 0;
    for (; prefix[length]; length++)
        if (length == rest->size || rest->at[length] != (uint8_t)prefix[length]) return false;
    *rest = part(*rest, length, rest->size - length);
    return true;
}

static void append(struct text* text, const wchar_t* more) {
    expect(try_append(text, more));
}

// What is not UTF-8 is in the code page of MS-DOS, as the names in old archives are.
static void append_bytes(struct text* text, struct bytes more) {
    expect(more.size < text_max - text->length);
    wchar_t* end = text->chars + text->length;
    const int size = (int)more.size;
    int added = MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, (const char*)more.at, size, end, size);
    if (added == 0) added = MultiByteToWideChar(CP_IBM_PC, 0, (const char*)more.at, size, end, size);
    cut(text, text->length + added);
}

// ---- Our own file

static struct bytes read_self(void) {
    const uint32_t length = GetModuleFileNameW(NULL, path.chars, text_max - 1);
    const handle file =
        CreateFileW(path.chars, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, NULL, OPEN_EXISTING, 0, NULL);
    if (length == 0 || file == INVALID_HANDLE)
        fail("This download cannot be read. Copy it to another place and try again.");
    uint32_t size = GetFileSize(file, NULL), done;
    uint8_t* all = allocate(size);
    expect(ReadFile(file, all, size, &done, NULL) && done == size);
    CloseHandle(file);
    return (struct bytes){all, size};
}

// The value of the next line, which must have that key.
static struct bytes take_setting(struct bytes* rest, const char* key) {
    expect(take_prefix(rest, key));
    size_t length = 0;
    while (number_at(*rest, length, 1) != '\n') length++;
    const struct bytes value = part(*rest, 0, length);
    *rest = part(*rest, length + 1, rest->size - length - 1);
    return value;
}

static size_t decimal(struct bytes digits) {
    size_t value = 0;
    for (size_t i = 0; i < digits.size; i++) value = value * 10 + digits.at[i] - '0';
    return value;
}

// ---- The archive

static uint32_t crc32(struct bytes all) {
    uint32_t crc = ~0u;
    for (size_t i = 0; i < all.size; i++) {
        crc ^= all.at[i];
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    }
    return ~crc;
}

static bool is_slash(uint32_t c) {
    return c == '/' || c == '\\';
}

// Windows drops the dots and blanks at the end of a name, so no step may end in one, but for "." itself.
static bool stays_inside(struct bytes name) {
    if (name.size == 0 || is_slash(name.at[0])) return false;
    for (size_t i = 0; i < name.size; i++) {
        const uint8_t c = name.at[i];
        const bool begins_step = i == 0 || is_slash(name.at[i - 1]);
        const bool ends_step = i + 1 == name.size || is_slash(name.at[i + 1]);
        if (c < ' ' || c == ':' || (ends_step && (c == ' ' || (c == '.' && !begins_step)))) return false;
    }
    return true;
}

// Of the entry of the central directory that begins `entry`.
static struct member unpack(struct bytes archive, struct bytes entry) {
    const uint32_t method = number_at(entry, 10, 2), size = number_at(entry, 24, 4);
    const size_t local = number_at(entry, 42, 4);
    const struct bytes name = part(entry, central_bytes, number_at(entry, 28, 2));
    expect(number_at(entry, 0, 4) == central_signature && number_at(archive, local, 4) == local_signature);
    expect(number_at(archive, local + 26, 2) == name.size &&
           crc32(part(archive, local + local_bytes, name.size)) == crc32(name));
    if (!stays_inside(name)) fail("This download is damaged: it has a file that lies outside its own folder.");

    const size_t data_at = local + local_bytes + name.size + number_at(archive, local + 28, 2);
    struct bytes content = part(archive, data_at, number_at(entry, 20, 4));
    if (method != 0) {
        uint8_t* inflated = allocate(size);
        expect(method == 8 && inflate_all(content.at, content.size, inflated, size));
        content = (struct bytes){inflated, size};
    }
    expect(content.size == size && crc32(content) == number_at(entry, 16, 4));
    return (struct member){name, content};
}

// Into memory, so that nothing is written unless all is sound.
static struct member* unpack_all(struct bytes archive, size_t* count) {
    size_t end = archive.size - end_bytes;
    while (number_at(archive, end, 4) != end_signature) end--;
    *count = number_at(archive, end + 10, 2);
    struct bytes rest = part(archive, number_at(archive, end + 16, 4), number_at(archive, end + 12, 4));
    struct member* members = allocate(*count * sizeof *members);
    for (size_t i = 0; i < *count; i++) {
        members[i] = unpack(archive, rest);
        const size_t size = central_bytes + members[i].name.size + number_at(rest, 30, 2) + number_at(rest, 32, 2);
        rest = part(rest, size, rest.size - size);
    }
    expect(rest.size == 0);
    return members;
}

// ---- The folder

// Always a new one, with a number if need be: what lies in an old one is neither to be run nor to be removed.
static void make_folder(struct bytes name) {
    cut(&path, 0);
    if (take_prefix(&name, "$temp$\\")) cut(&path, GetTempPathW(text_max / 2, path.chars) % (text_max / 2));
    append_bytes(&path, name);
    const size_t length = path.length;
    for (int n = 1; !CreateDirectoryW(path.chars, NULL); n++) {
        if (GetLastError() != ERROR_ALREADY_EXISTS || n == folder_tries)
            fail("No folder can be made for this download. Clear up your temporary folder and try again.");
        cut(&path, length);
        append(&path, (const wchar_t[]){'-', '0' + n / 10, '0' + n % 10, 0});
    }
    append(&folder, path.chars);
}

static void write_member(const struct member* member) {
    cut(&path, 0);
    append(&path, folder.chars);
    append(&path, L"\\");
    append_bytes(&path, member->name);
    for (size_t i = folder.length + 1; i < path.length; i++) {
        if (!is_slash(path.chars[i])) continue;
        path.chars[i] = 0;
        CreateDirectoryW(path.chars, NULL);
        path.chars[i] = '\\';
    }
    if (is_slash(path.chars[path.length - 1])) return;

    const handle file = CreateFileW(path.chars, GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, NULL);
    uint32_t done;
    const bool written = file != INVALID_HANDLE && GetFileType(file) == FILE_TYPE_DISK &&  // "COM1" is no file
                         WriteFile(file, member->content.at, (uint32_t)member->content.size, &done, NULL) &&
                         done == member->content.size;
    if (file == INVALID_HANDLE || !CloseHandle(file) || !written)
        fail("This download could not be unpacked. Make room on the disk and try again.");
}

// The program is named apart: Windows would look for it beside the download first.
static uint32_t run(struct bytes exec) {
    static struct text command;
    static struct startup_info startup = {sizeof startup};
    struct process_info started;
    append_bytes(&command, exec);
    size_t program_bytes = 0;
    while (program_bytes < exec.size && exec.at[program_bytes] != ' ') program_bytes++;
    cut(&path, 0);
    append_bytes(&path, part(exec, 0, program_bytes));
    if (!SetCurrentDirectoryW(folder.chars) ||
        !CreateProcessW(path.chars, command.chars, NULL, NULL, false, 0, NULL, NULL, &startup, &started))
        fail("The setup program of this download could not be started. Please tell the site's administrator.");
    uint32_t status = 1;
    WaitForSingleObject(started.process, INFINITE);
    GetExitCodeProcess(started.process, &status);
    CloseHandle(started.thread);
    CloseHandle(started.process);
    return status;
}

_Noreturn void start(void) {
    const struct bytes self = read_self();
    struct bytes rest = part(self, stub_bytes, self.size - stub_bytes);
    take_setting(&rest, "[FE]");
    append_bytes(&title, take_setting(&rest, "Name="));
    const size_t archive_size = decimal(take_setting(&rest, "ZipSize="));
    const struct bytes exec = take_setting(&rest, "Exec=");
    const struct bytes folder_name = take_setting(&rest, "DefaultPath=");
    take_setting(&rest, "AutoExtract=");
    const bool clears_up = decimal(take_setting(&rest, "Delete="));
    take_setting(&rest, "NoGUI=");
    expect(rest.size == archive_size);

    size_t count;
    const struct member* members = unpack_all(rest, &count);
    make_folder(folder_name);
    for (size_t i = 0; i < count; i++) write_member(&members[i]);
    const uint32_t status = run(exec);
    if (clears_up) remove_folder();
    ExitProcess(status);
}

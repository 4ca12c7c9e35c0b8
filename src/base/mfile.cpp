/*
 * Offers stdio-like calls on files that live either in memory or in a FILE stream; an mfile holds
 * one or the other, and each call branches on that. mem_fopen looks in mem_files first, makes a
 * new memory file when the mode asks for memory and writing, and otherwise goes to the disk.
 * Closing a memory file leaves it in the list. Its content reaches the disk when add_file needs
 * room, on a rename out of memory or on an explicit flush. The list and its limit are shared by
 * all calls without a lock.
 */
#include "base/mfile.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include "base/dfile.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/safe.h"

// Owned jointly by the list and the mfile that has it open. There is one position because a file
// can be open just once at a time; mem_fclose clears is_open.
struct mem_file {
    std::string name;
    std::string data;
    std::source_location opened_by, created_by;
    size_t position = 0;
    bool is_open = false;
    // Set by a write that found no room; it makes mem_fclose return false and lasts until the next
    // opening.
    bool write_failed = false;
};

namespace {

using mem_file_ref = std::shared_ptr<mem_file>;

constexpr int most_mem_files = 10;

std::vector<mem_file_ref> mem_files;  // the one used last comes first
size_t max_mem_files = most_mem_files;

void mark_used(const mem_file* file) {
    auto place = std::ranges::find(mem_files, file, &mem_file_ref::get);
    // Moves the file to the front and keeps the order of the others: A, B, C becomes C, A, B for
    // C. A file no longer in the list, as after mfile_show, is passed over.
    if (place != mem_files.end()) std::rotate(mem_files.begin(), place, place + 1);
}

mem_file_ref find_file(const std::string& name) {
    auto place = std::ranges::find(mem_files, name, &mem_file::name);
    if (place == mem_files.end()) return nullptr;
    mark_used(place->get());
    // After the rotation `place` points at another file, so the result is taken from the front.
    // Even a mere query thus counts as use.
    return mem_files.front();
}

void drop(const mem_file_ref& file) {
    // The list holds no null, so dropping a null reference does nothing; mem_rename and
    // mem_file_copy rely on this.
    std::erase(mem_files, file);
}

// The content leaves the memory only once it is safely on the disk.
bool move_to_disk(mem_file_ref file, const std::string& path) {
    // `file` is passed by value because add_file hands over an element of the list, and its name
    // as the path: both must outlive the erasure in drop.
    if (file->is_open) return false;
    dmsg("writing [%s] to disk\n", path.c_str());
    if (!lib_file_write(path, file->data)) return false;
    drop(file);
    return true;
}

// Null when there is no room. At most one file is written out for it, so that no request pays for many.
mem_file_ref add_file(const std::string& name, std::source_location where) {
    if (mem_files.size() >= max_mem_files) {
        dmsg("flushing one\n");
        auto oldest = std::find_if(mem_files.rbegin(), mem_files.rend(), [](auto& file) { return !file->is_open; });
        if (oldest != mem_files.rend()) move_to_disk(*oldest, (*oldest)->name);
        // Still full if the write failed, all files are open, or the limit was lowered by more
        // than one. Callers make sure beforehand that the name is not yet listed.
        if (mem_files.size() >= max_mem_files) return nullptr;
    }
    mem_file added = {.name = name, .opened_by = where, .created_by = where};
    return *mem_files.insert(mem_files.begin(), std::make_shared<mem_file>(std::move(added)));
}

mfile open_cached(mem_file_ref file, bool for_writing, std::source_location where) {
    if (for_writing) {
        file->data.clear();
        file->created_by = where;
    }
    file->is_open = true;
    file->write_failed = false;
    file->position = 0;
    file->opened_by = where;
    return mfile(std::move(file));
}

// Logs the refusal when the file is open.
bool in_use(const mem_file_ref& file, const char* action, std::source_location where) {
    if (!file || !file->is_open) return false;
    emsg("In %s:%u, can't %s open file [%s] (%s %u)\n", where.file_name(), where.line(), action, file->name.c_str(),
         file->opened_by.file_name(), file->opened_by.line());
    return true;
}

std::string_view unread(const mem_file& file) {
    // substr throws if position is beyond the end, so reads and writes must keep it within data.
    // The view holds until data changes.
    return std::string_view(file.data).substr(file.position);
}

// At most max_bytes, and no further than a line feed.
std::string_view take_line(mem_file& file, size_t max_bytes) {
    std::string_view line = unread(file).substr(0, max_bytes);
    // The line feed belongs to the line: "ab\ncd" gives "ab\n" and moves position to 3.
    if (size_t feed = line.find('\n'); feed != line.npos) line = line.substr(0, feed + 1);
    file.position += line.size();
    return line;
}

}  // namespace

mfile::mfile(mfile&& other) noexcept
    : stream_(std::exchange(other.stream_, nullptr)), closing_(other.closing_), cached_(std::move(other.cached_)) {}

mfile& mfile::operator=(mfile&& other) noexcept {
    // After the swaps `taken` has what this object held before, and its destructor closes that.
    // Assigning an object to itself gives it its own file back.
    mfile taken(std::move(other));
    std::swap(stream_, taken.stream_);
    std::swap(closing_, taken.closing_);
    std::swap(cached_, taken.cached_);
    return *this;
}

mfile::~mfile() {
    // A destructor cannot report a failed write; whoever needs to know must call mem_fclose first.
    if (*this) (void)mem_fclose(*this);
}

mfile mem_fopen(const std::string& path, const char* mode, std::source_location where) {
    bool for_writing = strpbrk(mode, "wW"), in_memory = strpbrk(mode, "mM");
    // A file already in memory is used whatever the mode says about memory, since its content is
    // newer than what the disk may have.
    if (mem_file_ref file = find_file(path)) {
        dmsg("mem_fopen(%s,%s) existing\n", path.c_str(), mode);
        if (!file->is_open) return open_cached(file, for_writing, where);
        emsg("in [%s:%u] tried to open already open file [%s] (%s %u)\n", where.file_name(), where.line(), path.c_str(),
             file->opened_by.file_name(), file->opened_by.line());
        errno = EBUSY;
        return {};
    }
    // With a limit of 0, add_file would write out a file and still find no room.
    if (in_memory && for_writing && max_mem_files > 0) {
        dmsg("mem_fopen(%s,%s) new\n", path.c_str(), mode);
        if (mem_file_ref file = add_file(path, where)) return open_cached(file, true, where);
        dmsg("no spare closed memory files\n");
    }
    std::string real_mode = mode;
    // fopen gets standard letters: "WM" becomes "w". This is also the way out when memory had no
    // room.
    std::erase_if(real_mode, [](char letter) { return letter == 'm' || letter == 'M'; });
    std::ranges::replace(real_mode, 'W', 'w');
    return mfile(my_fopen(path, real_mode.c_str(), where), mfile::closing::by_register);
}

bool mem_fclose(mfile& file, std::source_location where) {
    if (mem_file_ref cached = std::move(file.cached_)) {
        dmsg("mem_fclose(%p,%s)\n", static_cast<void*>(cached.get()), cached->name.c_str());
        mark_used(cached.get());
        cached->is_open = false;
        return !cached->write_failed;
    }
    FILE* stream = std::exchange(file.stream_, nullptr);
    if (!stream) return true;
    // The error flag must be read before the stream is closed. Below, the closing stands before
    // `&& sound`, so that it happens even after an error.
    bool sound = !ferror(stream);
    switch (file.closing_) {
    case mfile::closing::by_register: return my_fclose(stream, where) == 0 && sound;
    case mfile::closing::plainly: return real_fclose(stream) == 0 && sound;
    case mfile::closing::never: break;
    }
    return fflush(stream) == 0 && sound;
}

bool mem_getline(mfile& file, std::string& line) {
    line.clear();
    if (file.cached()) line = take_line(*file.cached(), SIZE_MAX);
    if (file.stream()) {
        static char* buffer = nullptr;  // getline's own, kept from call to call
        static size_t capacity = 0;
        ssize_t length = getline(&buffer, &capacity, file.stream());
        if (length > 0) line.assign(buffer, length);
    }
    // An empty line still has its line feed, so an empty string means the end or an error.
    return !line.empty();
}

char* mem_fgets(char* buffer, int size, mfile& file) {
    if (size < 1) return nullptr;
    buffer[0] = '\0';
    // fgets with a size of 1 can succeed without reading anything, which would keep a reading loop
    // going; null matches the memory branch.
    if (file.stream()) return size > 1 ? fgets(buffer, size, file.stream()) : nullptr;
    if (!file.cached()) return nullptr;
    size_t length = take_line(*file.cached(), size - 1).copy(buffer, size - 1);
    buffer[length] = '\0';
    return length > 0 ? buffer : nullptr;
}

size_t mem_fread(void* items, size_t size, size_t count, mfile& file) {
    if (file.stream()) return fread(items, size, count, file.stream());
    if (!file.cached() || size == 0) return 0;
    std::string_view rest = unread(*file.cached());
    // Whole items only: with 10 bytes unread and a size of 4 it gives 2 items, and 2 bytes stay
    // unread. The division bounds count, so count * size cannot overflow.
    count = std::min(count, rest.size() / size);
    file.cached()->position += rest.copy(static_cast<char*>(items), count * size);
    return count;
}

bool mem_feof(const mfile& file) {
    if (file.stream()) return feof(file.stream());
    // True as soon as everything is read, whereas feof needs a read that has run into the end.
    return file.cached() && unread(*file.cached()).empty();
}

bool mem_fputs(std::string_view bytes, mfile& file) {
    // fwrite returns 0 for an item of size 0, which would look like a failure.
    if (file.stream()) return bytes.empty() || fwrite(bytes.data(), bytes.size(), 1, file.stream()) == 1;
    mem_file* cached = file.cached();
    if (!cached) return false;
    if (bytes.size() > whole_file_max_bytes - cached->data.size()) {
        // A write that does not fit is refused whole, and just the first refusal is logged.
        if (!std::exchange(cached->write_failed, true)) emsg("Memory file [%s] is full\n", cached->name.c_str());
        return false;
    }
    cached->data += bytes;
    // Data and position grow alike, which keeps position from passing the end.
    cached->position += bytes.size();
    return true;
}

size_t mem_fwrite(const void* items, size_t size, size_t count, mfile& file) {
    if (file.stream()) return fwrite(items, size, count, file.stream());
    return mem_fputs({static_cast<const char*>(items), size * count}, file) ? count : 0;
}

int mem_fprintf(mfile& file, const char* format, ...) {
    PF_RETURN_WITH_ARGS(format, mem_vfprintf(file, format, args));
}

int mem_vfprintf(mfile& file, const char* format, va_list arguments) {
    if (file.stream()) return vfprintf(file.stream(), format, arguments);
    std::string text = str_vformat(format, arguments);
    // A refused write gives 0, where vfprintf would give a negative number.
    return mem_fputs(text, file) ? static_cast<int>(text.size()) : 0;
}

bool mem_remove(const std::string& path, std::source_location where) {
    mem_file_ref file = find_file(path);
    if (!file) return my_remove(path, where) == 0;
    if (in_use(file, "remove", where)) return false;
    dmsg("mem_remove(%s)\n", path.c_str());
    drop(file);
    return true;
}

bool mem_rename(const std::string& from, const std::string& to, bool keep_in_memory, std::source_location where) {
    mem_file_ref replaced = find_file(to), file = find_file(from);
    // Both names are checked before anything changes, so a refusal leaves both files as they were.
    if (in_use(replaced, "rename to", where) || in_use(file, "rename", where)) return false;

    if (file && keep_in_memory)
        file->name = to;
    else if (file ? !move_to_disk(file, to) : my_rename(from, to, where) != 0)
        return false;
    // Done after the new content is in place, so a failed rename keeps the old file. When both
    // names are the same, dropping would lose the file itself.
    if (replaced != file) drop(replaced);  // it would hide the new content
    return true;
}

void mem_set_max_files(int count) {
    // Lowering the limit writes nothing out. Going from 10 to 3 with 10 files, each add_file moves
    // one to disk and returns null until the list is short enough.
    max_mem_files = std::clamp(count, 0, most_mem_files);
}

std::optional<int64_t> mem_file_size(const std::string& path) {
    mem_file_ref file = find_file(path);
    return file ? std::optional<int64_t>(file->data.size()) : std::nullopt;
}

std::optional<std::string> mem_file_get_data(const mfile& file) {
    return file.cached() ? std::optional(file.cached()->data) : std::nullopt;
}

bool mem_file_copy(const mfile& from, const std::string& to) {
    mem_file_ref replaced = find_file(to);
    if (!from.cached() || (replaced && replaced->is_open)) return false;
    // Dropped before add_file, so that the name stays unique and its place is free. The source is
    // open and therefore cannot be the file written out for room.
    drop(replaced);
    mem_file_ref copy = add_file(to, std::source_location::current());
    if (copy) copy->data = from.cached()->data;
    return copy != nullptr;
}

void mem_file_read(const std::string& path) {
    if (find_file(path)) return;
    dmsg("mem_file_read(%s)\n", path.c_str());
    std::optional<std::string> data = lib_file_read2(path, false);
    // Without data or room nothing is kept, and a later mem_fopen goes to the disk.
    mem_file_ref file = data ? add_file(path, std::source_location::current()) : nullptr;
    if (file) file->data = std::move(*data);
    dmsg("mem_file_read done(%s)\n", path.c_str());
}

bool mfile_to_disk(mfile& file) {
    if (!file.cached()) return false;
    // Copied first, because closing gives up the reference. The closing must come before the
    // write, as move_to_disk refuses open files.
    std::string name = file.cached()->name;
    return mem_fclose(file) && mfile_name_to_disk(name);
}

bool mfile_name_to_disk(const std::string& path) {
    mem_file_ref file = find_file(path);
    return file && move_to_disk(file, path);
}

bool mem_file_flush_all() {
    // Walks a copy, oldest first, since move_to_disk erases from the list. Files that are open or
    // cannot be written stay, and the result is then false.
    for (const mem_file_ref& file : std::vector(mem_files.rbegin(), mem_files.rend())) move_to_disk(file, file->name);
    return mem_files.empty();
}

void mfile_show() {
    // Empties the list without writing to disk. An mfile still open keeps its content through its
    // own reference, but the name is no longer found.
    for (const mem_file_ref& file : std::exchange(mem_files, {})) {
        std::source_location where = file->is_open ? file->opened_by : file->created_by;
        emsg("%s memory file (%s,%d bytes) %s in %s %u\n", file->is_open ? "Unclosed" : "Existing", file->name.c_str(),
             static_cast<int>(file->data.size()), file->is_open ? "opened" : "created", where.file_name(),
             where.line());
    }
}

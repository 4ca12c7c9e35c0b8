// byte_queue.h: bytes that are added at the back and taken from the front, as a connection's input and output are.
// Taking costs next to nothing however much stays behind, and when little does a large block is given back.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

class byte_queue {
public:
    std::string_view view() const { return std::string_view(bytes_).substr(start_); }  // valid until the next change
    size_t size() const { return bytes_.size() - start_; }
    bool empty() const { return size() == 0; }
    size_t memory() const { return bytes_.size(); }  // what is only set aside for more takes none yet

    void append(std::string_view more) {
        if (start_ > size() || (start_ > 0 && size() <= moved_bytes)) {
            bytes_.erase(0, start_);
            start_ = 0;
        }
        bytes_.append(more);
    }

    // The length of the text up to and including the first `end`; 0 while there is none. Asking again for the same
    // end searches only what came since, so a peer that sends a byte at a time cannot make it slow.
    size_t length_through(std::string_view end) {
        size_t at = view().find(end, searched_ - std::min(searched_, end.size()));
        if (at != std::string_view::npos) return at + end.size();
        searched_ = size();
        return 0;
    }

    // Removes that many bytes from the front, or all there are.
    void drop(size_t count) {
        if (count >= size()) return clear();
        start_ += count;
        searched_ = 0;
        if (start_ <= std::max(size(), moved_bytes)) return;
        bytes_ = std::string(view());
        start_ = 0;
    }

    // The same, with those bytes as the text. A long one that is all there is gets moved, not copied.
    void take(size_t count, std::string& text) {
        if (start_ == 0 && count == size() && count > kept_bytes)
            text = std::exchange(bytes_, {});
        else
            text = view().substr(0, count);
        drop(count);
    }

    void clear() {
        start_ = searched_ = 0;
        bytes_.clear();
        if (bytes_.capacity() > kept_bytes) bytes_.shrink_to_fit();
    }

private:
    static constexpr size_t moved_bytes = 65536;  // at most, to close the gap before them
    static constexpr size_t kept_bytes = 8192;    // so that a kept-alive connection's small messages allocate nothing

    std::string bytes_;
    size_t start_ = 0;
    size_t searched_ = 0;
};

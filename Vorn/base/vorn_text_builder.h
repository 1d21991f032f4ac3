// Text that is being made: on the stack while it is short, in request memory from then on. What comes out has its exact
// size. A fatal error may leave it behind at any time.
#pragma once

#include "vorn_string.h"

class text_builder {
public:
    text_builder() = default;
    text_builder(const text_builder&) = delete;

    size_t length() const { return at - start(); }
    std::string_view view() const { return {start(), length()}; }

    // Room for more bytes; whoever writes them there reports it by wrote().
    char* room(size_t more) {
        if (VORN_UNLIKELY(more > static_cast<size_t>(end - at))) grow(more);
        return at;
    }
    void wrote(size_t bytes) { at += bytes; }

    void append(char c) { *room(1) = c, ++at; }
    void append(std::string_view text) {
        if (text.size()) std::memcpy(room(text.size()), text.data(), text.size());
        at += text.size();
    }
    void append(char c, size_t times) {
        if (times) std::memset(room(times), c, times);
        at += times;
    }

    void clear() { at -= length(); }
    vorn_string* finish() { // once
        return block ? vorn_string_resize(block, length()) : vorn_string_init_fast(local, length());
    }
    void discard() {
        if (block) vorn_string_free(block);
    }

private:
    char* at = local;
    char* end = local + sizeof local;
    vorn_string* block = nullptr;
    char local[512];

    const char* start() const { return block ? block->bytes : local; }
    VORN_NOINLINE void grow(size_t more) {
        size_t used = length(), size;
        if (__builtin_add_overflow(2 * used, more, &size)) size = SIZE_MAX; // no memory is that large
        if (block) {
            block = vorn_string_resize(block, size);
        } else {
            block = vorn_string_alloc(size);
            std::memcpy(block->bytes, local, used);
        }
        at = block->bytes + used;
        end = block->bytes + size;
    }
};

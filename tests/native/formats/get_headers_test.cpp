// get_headers, with a wrapper in the place of the one for HTTP.
#include <gtest/gtest.h>

#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "tests/native/runtime/native_call.h"
#include "tests/native/streams/streams.h"

extern const vorn_function_entry kiv_functions_url[];

namespace {

// The lines vary in the space after the colon and repeat one name, which is what the two formats
// treat differently.
void add_headers(vval* list) {
    for (const char* line : {"HTTP/1.1 200 OK", "Set-Cookie: a=1", "Server:x", "Set-Cookie:  b=2", "Set-Cookie: c"})
        add_next_index_string(list, line);
}

size_t read_late(kiv_stream* stream, char*, size_t) {
    // Headers arrive only with the first read, in the list that request left under "headers".
    // Returning 0 means that there is no body.
    add_headers(vorn_hash_str_find(stream->wrapperdata.arr, "headers"));
    return 0;
}
int close_nothing(kiv_stream*, int) { return 0; }
constexpr kiv_stream_ops late_ops = {.read = read_late, .close = close_nothing, .label = "late"};

kiv_stream* request(kiv_stream_wrapper*, const char* path, const char*, int options, vorn_string**,
                    kiv_stream_context* context) {
    EXPECT_TRUE(options & STREAM_ONLY_GET_HEADERS);
    EXPECT_EQ(context, kiv_default_context());
    kiv_stream* stream = _kiv_stream_alloc(&late_ops, nullptr, nullptr, "r");
    array_init(&stream->wrapperdata);
    // One path leaves the headers for read_late to fill in, the other has them at once as a plain
    // list; get_headers must give the same for both.
    if (std::strstr(path, "late")) {
        vval none;
        array_init(&none);
        add_assoc_vval(&stream->wrapperdata, "headers", &none);
    } else {
        add_headers(&stream->wrapperdata);
    }
    return stream;
}

constexpr kiv_stream_wrapper_ops wops = {.stream_opener = request, .label = "remote"};
kiv_stream_wrapper remote{&wops, nullptr, 1};

struct GetHeaders : stream_test {};

std::string headers_of(const char* url, int64_t format) {
    // The table is searched without a check for its end, so get_headers has to be in it.
    const vorn_function_entry* entry = kiv_functions_url;
    while (std::strcmp(entry->name, "get_headers") != 0) ++entry;
    native_call call(entry->handler);
    vval* headers = call({vorn_text_value(std::string_view(url)), vorn_long_value(format)});
    std::string text = take_string(vorn_print_vval_r_to_str(headers, 0));
    vval_release(headers);
    // Cleared after the release, so that the value left in the call does not point to a freed
    // array.
    headers->set_null();
    std::erase(text, '\n');
    // Without spaces the status line reads HTTP/1.1200OK, and the expected texts do not depend on
    // indentation.
    std::erase(text, ' ');
    return text;
}

} // namespace

TEST_F(GetHeaders, GivesLinesOrNames) {
    kiv_register_url_stream_wrapper("remote", &remote);
    for (const char* url : {"remote://now", "remote://late"}) {
        EXPECT_EQ(headers_of(url, 0), "Array([0]=>HTTP/1.1200OK[1]=>Set-Cookie:a=1[2]=>Server:x[3]=>Set-Cookie:b=2"
                                      "[4]=>Set-Cookie:c)");
        // Names become keys, and a repeated one collects its values in a list at the place where
        // it first came up. The status line has no name and keeps index 0.
        EXPECT_EQ(headers_of(url, 1),
                  "Array([0]=>HTTP/1.1200OK[Set-Cookie]=>Array([0]=>a=1[1]=>b=2[2]=>c)[Server]=>x)");
    }
    // Later tests must not find this wrapper.
    kiv_unregister_url_stream_wrapper("remote");
}

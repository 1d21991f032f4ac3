// The server interface: who reads a request's body, and what the request may say about itself.
#include "Vorn/runtime/vorn_api.h"
#include "tests/native/streams/streams.h"

namespace {

struct server_interface_test : stream_test {
    static inline std::string body;    // what the server hasn't handed over yet
    static inline std::string handled; // what the handlers got
    static inline zovu_module front;

    void SetUp() override {
        stream_test::SetUp();
        vorn_llist_destroy(&zovu_globals.zovu_headers.headers);
        handled.clear();
        front = zovu_module_record;
        front.read_post = [](char* buffer, size_t count) {
            size_t length = body.copy(buffer, count);
            body.erase(0, length);
            return length;
        };
        zovu_startup(&front);
        core_globals.enable_post_data_reading = true;
        zovu_globals.server_context = this;
    }
    void TearDown() override {
        zovu_deactivate();
        zovu_shutdown();
        vorn_llist_init(&zovu_globals.zovu_headers.headers, sizeof(zovu_header), nullptr, false);
        stream_test::TearDown();
    }

    static void post(std::string text, const char* type) {
        body = std::move(text);
        zovu_globals.request_info.request_method = "POST";
        zovu_globals.request_info.content_type = type;
        zovu_globals.request_info.content_length = static_cast<int64_t>(body.size());
        zovu_activate();
    }
    static std::string buffered() {
        kiv_stream* stream = zovu_globals.request_info.request_body;
        return stream ? read_all(stream) : "(none)";
    }
};

TEST_F(server_interface_test, forms_are_buffered_and_handled_later) {
    zovu_post_entry entry{"text/known", 10, zovu_read_standard_form_data, [](char* type, void*) { handled = type; }};
    EXPECT_EQ(zovu_register_post_entry(&entry), SUCCESS);
    EXPECT_EQ(zovu_register_post_entry(&entry), FAILURE);
    std::string large(40000, 'x');
    post(large, "Text/KNOWN; boundary=ABC");
    EXPECT_EQ(buffered(), large);
    zovu_handle_post(nullptr);
    EXPECT_EQ(std::exchange(handled, ""), "text/known; boundary=ABC");
    zovu_handle_post(nullptr);
    EXPECT_EQ(handled, ""); // once
}

TEST_F(server_interface_test, unknown_types) {
    post("text", "image/X");
    EXPECT_EQ(warnings(), "Unsupported content type:  'image/x'\n");
    EXPECT_EQ(buffered(), "(none)");
    zovu_deactivate();
    EXPECT_EQ(body, "text"); // only the front end knows what it can pass over without waiting

    zovu_register_default_post_reader([] { handled = "read"; });
    post("text", "image/x");
    EXPECT_EQ(handled, "read");
    EXPECT_EQ(warnings(), "");
}

TEST_F(server_interface_test, bodies_that_are_too_long) {
    constexpr const char* form = "application/x-www-form-urlencoded";
    zovu_globals.post_max_size = 20000;
    post(std::string(20001, 'x'), form);
    EXPECT_EQ(warnings(), "POST Content-Length of 20001 bytes exceeds the limit of 20000 bytes\n");
    EXPECT_EQ(buffered(), "(none)");
    zovu_deactivate();

    post(std::string(20000, 'x'), form);
    EXPECT_EQ(buffered().size(), 20000u);
    zovu_deactivate();

    front.read_post = nullptr;
    zovu_module_record.read_post = [](char*, size_t count) { return count; }; // never ends, whatever it had announced
    body = "";
    zovu_globals.request_info.content_length = 1;
    zovu_activate();
    EXPECT_EQ(warnings(), "Actual POST length does not match Content-Length, and exceeds 20000 bytes\n");
    EXPECT_EQ(buffered().size(), 32768u);
}

TEST_F(server_interface_test, nothing_is_read_unless_it_is_asked_for) {
    core_globals.enable_post_data_reading = false;
    post("text", "application/x-www-form-urlencoded");
    EXPECT_EQ(body, "text");
    EXPECT_EQ(buffered(), "(none)");
}

TEST_F(server_interface_test, environment) {
    zovu_module_record.getenv = [](const char* name, size_t) { return const_cast<char*>(name); };
    zovu_activate();
    auto get = [](std::string_view name) -> std::string {
        char* value = zovu_getenv(name.data(), name.size());
        std::string copy = value ? value : "(none)";
        _efree(value);
        return copy;
    };
    EXPECT_EQ(get("PATH"), "PATH");
    EXPECT_EQ(get("HTTP_PROXY_HOST"), "HTTP_PROXY_HOST");
    for (const char* hidden : {"HTTP_PROXY", "http_proxy"}) EXPECT_EQ(get(hidden), "(none)"); // a visitor's header
}

TEST_F(server_interface_test, request_headers) {
    zovu_activate();
    vval headers;
    array_init(&headers);
    char value[] = "x";
    for (std::string_view name : {"HTTP_ACCEPT_LANGUAGE", "CONTENT_TYPE", "CONTENT_LENGTH", "HTTP_", "PATH"})
        zovu_add_request_header(name.data(), static_cast<uint32_t>(name.size()), value, 1, &headers);
    std::string names;
    for (vorn_hash_bucket& header : vorn_each(headers.arr)) names.append(vorn_view(header.key)) += ' ';
    EXPECT_EQ(names, "Accept-Language Content-Type Content-Length ");
    vval_release(&headers);
}

} // namespace

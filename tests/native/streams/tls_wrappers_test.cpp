// What https:// and ftps:// ask of a transport that has TLS, seen by one that only writes it down.
#include <deque>
#include <utility>

#include "ext/standard/streams/network_wrappers.h"
#include "main/streams/socket_stream.h"
#include "streams.h"

namespace {

std::deque<std::string> pieces; // what the reads of all connections give, in turn
std::string story, peer_host;

int set_option(kiv_stream*, int option, int, void* pointer) {
    if (option == STREAM_OPTION_XPORT) {
        auto* param = static_cast<kiv_stream_xport_param*>(pointer);
        if (param->want_text_address) param->outputs.text_address = vorn_string_init(std::string_view{"[::9]:21"});
    } else if (option == STREAM_OPTION_PEER_HOST) {
        peer_host = *static_cast<std::string_view*>(pointer);
    } else if (option == STREAM_OPTION_CRYPTO) {
        auto* param = static_cast<kiv_stream_xport_crypto_param*>(pointer);
        if (param->operation == XPORT_CRYPTO_OP_ENABLE) story += "<TLS with " + std::exchange(peer_host, "") + ">";
        param->return_code = 1;
    } else {
        return STREAM_OPTION_NOT_IMPLEMENTED;
    }
    return STREAM_OPTION_OK;
}

constexpr kiv_stream_ops recording_ops = {
    .write =
        [](kiv_stream*, const char* bytes, size_t count) {
            story.append(bytes, count);
            return count;
        },
    .read = [](kiv_stream* stream, char* buffer, size_t count) -> size_t {
        stream->eof = pieces.empty();
        if (stream->eof) return 0;
        const size_t length = pieces.front().copy(buffer, count);
        pieces.pop_front();
        return length;
    },
    .close = [](kiv_stream*, int) { return 0; },
    .label = "recording",
    .set_option = set_option,
};

kiv_stream* record(const char* protocol, size_t length, const char* address, size_t, const char*, int, int, timeval*,
                   kiv_stream_context*) {
    story += "<" + std::string(protocol, length) + " to " + address + ">";
    return _kiv_stream_alloc(&recording_ops, nullptr, nullptr, "r+");
}

[[maybe_unused]] const bool named = engine_at_startup([] {
    for (const char* protocol : {"tcp", "ssl"}) vorn_string_init_interned(protocol, 3, true);
});

struct TlsWrappers : stream_test {
    vorn_array registered; // the real transports are out of the way meanwhile
    kiv_stream_context* context;

    void SetUp() override {
        stream_test::SetUp();
        vorn_array* table = kiv_stream_xport_get_hash();
        registered = *table;
        vorn_hash_init(table, 8, nullptr, true);
        for (const char* protocol : {"tcp", "ssl"}) kiv_stream_xport_register(protocol, record);
        context = kiv_stream_context_alloc();
    }
    void TearDown() override {
        vorn_list_delete(context->res);
        vorn_hash_destroy(kiv_stream_xport_get_hash());
        *kiv_stream_xport_get_hash() = registered;
        stream_test::TearDown();
    }
    void set(const char* name, std::string_view text) {
        vval value;
        value.set_string(vorn_string_init(text));
        kiv_stream_context_set_option(context, "http", name, &value);
        vval_release(&value);
    }
    std::string fetch(kiv_stream_wrapper& wrapper, const char* url, std::deque<std::string> answers) {
        pieces = answers;
        story.clear();
        kiv_stream* stream = wrapper.wops->stream_opener(&wrapper, url, "r", STREAM_REPORT_ERRORS, nullptr, context);
        if (!stream) return warnings();
        const std::string body = read_all(stream);
        kiv_stream_close(stream);
        return body;
    }
};

TEST_F(TlsWrappers, HttpsDirectlyAndThroughAProxy) {
    const std::string ok = "HTTP/1.0 200 OK\r\n\r\n";
    EXPECT_EQ(fetch(kiv_stream_http_wrapper, "https://one/", {ok + "body"}), "body");
    EXPECT_EQ(story, "<ssl to one:443>GET / HTTP/1.0\r\nHost: one\r\nConnection: close\r\n\r\n");

    set("proxy", "proxy:1");
    set("header", "X: 1\r\nProxy-Authorization: secret");
    EXPECT_EQ(fetch(kiv_stream_http_wrapper, "https://one/",
                    {ok, "HTTP/1.0 302 Found\r\nLocation: https://two:8/\r\n\r\n", ok, ok + "body"}),
              "body");
    EXPECT_EQ(story, "<tcp to proxy:1>CONNECT one:443 HTTP/1.0\r\nProxy-Authorization: secret\r\n\r\n"
                     "<TLS with one>GET / HTTP/1.0\r\nHost: one\r\nConnection: close\r\nX: 1\r\n\r\n"
                     "<tcp to proxy:1>CONNECT two:8 HTTP/1.0\r\nProxy-Authorization: secret\r\n\r\n"
                     "<TLS with two>GET / HTTP/1.0\r\nHost: two:8\r\nConnection: close\r\nX: 1\r\n\r\n");

    EXPECT_EQ(fetch(kiv_stream_http_wrapper, "https://one/", {ok + ok + "forged by the proxy"}),
              "Cannot connect to HTTPS server through proxy\n");
}

TEST_F(TlsWrappers, FtpsProtectsBothConnections) {
    EXPECT_EQ(fetch(kiv_stream_ftp_wrapper, "ftps://host/f",
                    {"220 a\n", "234 b\n", "200 c\n200 d\n230 e\n200 f\n213 4\n229 (|||7|)\n150 g\n", "body"}),
              "body");
    EXPECT_EQ(story, "<tcp to host:21>AUTH TLS\r\n<TLS with host>PBSZ 0\r\nPROT P\r\nUSER anonymous\r\nTYPE I\r\n"
                     "SIZE /f\r\nEPSV\r\nRETR /f\r\n<tcp to [::9]:7><TLS with host>QUIT\r\n");

    EXPECT_EQ(fetch(kiv_stream_ftp_wrapper, "ftps://host/f", {"220 a\n", "234 b\n200 slipped in\n"}),
              "Unable to activate SSL mode\n");
    EXPECT_EQ(fetch(kiv_stream_ftp_wrapper, "ftps://host/f", {"220 a\n500 b\n500 c\n"}),
              "Server doesn't support FTPS.\n");
}

} // namespace

// Socket addresses as text and back, and connections with a time limit, on the loopback.
#include "main/kiv_network.h"

#include <sys/un.h>
#include <unistd.h>

#include <cerrno>

#include "host.h"

using std::string;

namespace {

// Takes over the string: copies it by its length, since an address may contain zero bytes, and
// releases it. A null pointer gives "(none)".
string take(vorn_string* text) {
    string copy = text ? text->bytes : "(none)";
    if (text) copy.assign(text->bytes, text->len), vorn_string_release(text);
    return copy;
}

string name_of(const void* address, socklen_t length) {
    vorn_string* text = nullptr;
    kiv_network_populate_name_from_sockaddr(static_cast<const sockaddr*>(address), length, &text, nullptr, nullptr);
    return take(text);
}

// Each test gets a listener of its own on the loopback. Port 0 lets the system choose a free one,
// which SetUp then asks for. The initialiser of listener writes to error and error_code, so those
// two must be declared before it.
struct network_test : host_test {
    int error_code = -1;
    vorn_string* error = nullptr;
    int listener =
        kiv_network_bind_socket_to_local_addr("127.0.0.1", 0, SOCK_STREAM, STREAM_SOCKOP_NONE, &error, &error_code);
    uint16_t port = 0;

    void SetUp() override {
        host_test::SetUp();
        sockaddr_in address;
        socklen_t length = sizeof address;
        ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length), 0);
        // The queue is kept as short as possible because the test of connections has to fill it.
        ASSERT_EQ(listen(listener, 1), 0);
        port = ntohs(address.sin_port);
    }
    void TearDown() override {
        vorn_string_release_maybe(error);
        close(listener);
        host_test::TearDown();
    }
    int connect_to(const char* host, const timeval* limit, const char* bind_to = nullptr) {
        return kiv_network_connect_socket_to_host(host, port, SOCK_STREAM, 0, limit, &error, &error_code, bind_to, 0,
                                                  STREAM_SOCKOP_TCP_NODELAY);
    }
};

TEST_F(network_test, texts_of_addresses) {
    // A port is cut to 16 bits, so 65537 becomes 1, and 127.1 is the short form of 127.0.0.1. A
    // dash stands for text that is refused, here for want of a port.
    const struct {
        string text, parsed;
    } cases[] = {
        {"127.0.0.1:80", "127.0.0.1:80"},
        {"127.1:65537", "127.0.0.1:1"},
        {"[::1]:8080", "[::1]:8080"},
        {"localhost:7", "127.0.0.1:7"},
        {"127.0.0.1", "-"},
        {"[::1]", "-"},
    };
    for (const auto& [text, parsed] : cases) {
        // Large enough for an IPv4 address too, so one variable serves both kinds.
        sockaddr_in6 address;
        socklen_t length;
        const int result = kiv_network_parse_network_address_with_port(text.data(), text.size(),
                                                                       reinterpret_cast<sockaddr*>(&address), &length);
        const string got = result ? "-" : name_of(&address, length);
        EXPECT_TRUE(got == parsed || (text == "localhost:7" && got == "[::1]:7")) << text << " gave " << got;
    }
    EXPECT_EQ(engine_take_errors(), "");
    sockaddr_in6 address;
    socklen_t length;
    // Without brackets the text is split at its first colon, which leaves an empty host name, as
    // the message below shows.
    EXPECT_EQ(kiv_network_parse_network_address_with_port("::1:80", 6, reinterpret_cast<sockaddr*>(&address), &length),
              -1);
    EXPECT_NE(engine_take_errors().find("Failed to resolve `': kiv_network_getaddresses: getaddrinfo failed: "),
              string::npos);

    sockaddr_un local{AF_UNIX, "/run/x"};
    EXPECT_EQ(name_of(&local, sizeof local), "/run/x");
    sockaddr_un abstract{AF_UNIX, "\0ab"};
    // An abstract name begins with a zero byte, so only the length tells where it ends: 2 bytes
    // for the family and 3 for the name make 5.
    EXPECT_EQ(name_of(&abstract, 5), string("\0ab", 3));
    sockaddr_storage any;
    kiv_any_addr(AF_INET6, &any, 5);
    EXPECT_EQ(name_of(&any, kiv_sockaddr_size(&any)), "[::]:5");
}

TEST_F(network_test, connections) {
    const timeval none{0, 0}, some{5, 0};
    // Nobody has connected yet, and a limit of zero gives up at once.
    EXPECT_EQ(kiv_network_accept_incoming(listener, nullptr, nullptr, nullptr, &none, &error, &error_code, 0), -1);
    EXPECT_EQ(error_code, ETIMEDOUT);
    // The exchange leaves null behind, or TearDown would release the same string again.
    EXPECT_EQ(take(std::exchange(error, nullptr)), "Connection timed out");

    const int client = connect_to("127.0.0.1", &some, "127.0.0.2");
    ASSERT_GE(client, 0) << engine_take_errors();
    vorn_string* peer = nullptr;
    const int accepted = kiv_network_accept_incoming(listener, &peer, nullptr, nullptr, &some, &error, &error_code, 1);
    ASSERT_GE(accepted, 0);
    EXPECT_EQ(error_code, 0);
    // Compares the address up to the colon, since the system chose the port behind it.
    EXPECT_EQ(take(peer).substr(0, 10), "127.0.0.2:");
    vorn_string* name = nullptr;
    EXPECT_EQ(kiv_network_get_peer_name(client, &name, nullptr, nullptr), 0);
    EXPECT_EQ(take(name), "127.0.0.1:" + std::to_string(port));
    close(accepted);
    close(client);

    // A local address that can't be read only brings a warning; the connection is made without it.
    const int odd = connect_to("127.0.0.1", nullptr, "1.2.3");
    EXPECT_GE(odd, 0);
    close(odd);
    EXPECT_EQ(engine_take_errors(), "Unknown: Invalid IP Address: 1.2.3\n");
    EXPECT_EQ(connect_to("::1", &some, "127.0.0.1"), -1); // no address of the other kind

    // Nobody accepts: the queue is full, and the next one waits.
    const int first = connect_to("127.0.0.1", &some);
    // 50000 microseconds, so the loop below waits 50 milliseconds for the attempt that gets no
    // answer. Closed connections keep their place in the queue until somebody accepts them, which
    // is why closing each one still fills it.
    const timeval short_time{0, 50000};
    int waiting;
    while ((waiting = connect_to("127.0.0.1", &short_time)) >= 0) close(waiting);
    EXPECT_EQ(error_code, ETIMEDOUT);
    close(first);

    close(listener);
    EXPECT_EQ(connect_to("127.0.0.1", &some), -1);
    EXPECT_EQ(error_code, ECONNREFUSED);
    // TearDown closes listener once more, so it gets a valid descriptor in place of the closed
    // one.
    listener = dup(0);
}

TEST_F(network_test, ports_in_use) {
    EXPECT_EQ(kiv_network_bind_socket_to_local_addr("127.0.0.1", port, SOCK_STREAM, 0, &error, &error_code), -1);
    EXPECT_EQ(error_code, EADDRINUSE);
    // Without this the accept below would wait forever, as nobody connects.
    EXPECT_EQ(kiv_set_sock_blocking(listener, 0), 0);
    EXPECT_EQ(accept(listener, nullptr, nullptr), -1);
    EXPECT_EQ(errno, EAGAIN);
    EXPECT_EQ(kiv_set_sock_blocking(-1, 0), -1);
    char text[8];
    // Eight bytes hold seven characters and the closing zero, so "Address already in use" is cut
    // after its first word.
    EXPECT_STREQ(kiv_socket_strerror(EADDRINUSE, text, sizeof text), "Address");
    EXPECT_TRUE(kiv_network_gethostbyname("localhost"));
}

} // namespace

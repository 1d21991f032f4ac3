// FastCGI records: what web servers send and get, byte for byte.
#include "cgi/fastcgi.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>

using std::string;
using std::string_view;

namespace {

// The header is eight bytes with the high byte first in id and length: 300 bytes of content give 1
// and 44. The cast to char keeps just the low byte, so nothing needs masking. Padding is filled
// with 'p' to make it show if it is ever taken for content.
string record(int type, string_view content, int padding = 0, int id = 1, int version = 1) {
    const auto length = static_cast<int>(content.size());
    string bytes;
    for (int byte : {version, type, id >> 8, id, length >> 8, length, padding, 0}) bytes += static_cast<char>(byte);
    return bytes + string{content} + string(static_cast<size_t>(padding), 'p');
}

string pair(string_view name, string_view value) {
    // A length takes one byte or four, so eight are enough for the name's and the value's
    // together.
    uint8_t lengths[8];
    uint8_t* end = fcgi_write_length(lengths, static_cast<uint32_t>(name.size()));
    end = fcgi_write_length(end, static_cast<uint32_t>(value.size()));
    return string{reinterpret_cast<char*>(lengths), reinterpret_cast<char*>(end)} + string{name} + string{value};
}

// The length is given because the content has zero bytes, at which a plain literal would end. The
// third byte is the flag that asks to keep the connection, set only in begin_kept.
const string begin = record(FCGI_BEGIN_REQUEST, string_view{"\0\1\0\0\0\0\0\0", 8});
const string begin_kept = record(FCGI_BEGIN_REQUEST, string_view{"\0\1\1\0\0\0\0\0", 8});
// An empty record ends its stream, so these two close the parameters and the body.
const string no_params = record(FCGI_PARAMS, "");
const string no_body = record(FCGI_STDIN, "");

// A connection that the web server has used already, so that nothing must be accepted.
struct fastcgi_test : testing::Test {
    // There is no listening socket, hence the -1. SetUp puts one end of a socket pair in as the
    // connection.
    fcgi_request* request = fcgi_request_new(-1);
    int server;

    void SetUp() override {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        request->connection = ends[0];
        server = ends[1];
    }
    void TearDown() override {
        close(server);
        // The request sets its connection to -1 when it closes it, and then there is nothing left
        // to close here.
        if (request->connection >= 0) close(request->connection);
        fcgi_request_free(request);
    }

    // Most tests write everything before the request reads any of it, on the same thread, so the
    // bytes must fit into the socket's buffer.
    void send(string_view bytes) { ASSERT_EQ(write(server, bytes.data(), bytes.size()), ssize_t(bytes.size())); }
    bool begins(string_view bytes) {
        send(bytes);
        return fcgi_wait_request(request) >= 0;
    }
    string received() { // what has come until now
        string bytes;
        char block[4096];
        // Without MSG_DONTWAIT the loop would hang after the last byte whenever the request's end
        // is still open.
        for (ssize_t n; (n = recv(server, block, sizeof block, MSG_DONTWAIT)) > 0;) bytes.append(block, size_t(n));
        return bytes;
    }
    string param(string_view name) {
        const char* value = fcgi_param_find(&request->params, name);
        return value ? value : "(none)";
    }
    string body(int length) {
        string bytes(static_cast<size_t>(length), 0);
        bytes.resize(static_cast<size_t>(fcgi_read_input(request, bytes.data(), length)));
        return bytes;
    }
};

TEST_F(fastcgi_test, parameters_and_body) {
    // Both lengths are above 127, so they are written in the four-byte form.
    const string long_name(200, 'n'), long_value(300, 'v');
    EXPECT_TRUE(begins(begin + record(FCGI_PARAMS, pair("ABC", "3") + pair(long_name, long_value) + pair("", ""), 7) +
                       record(FCGI_PARAMS, pair("A", "first") + pair("A", "1")) + no_params +
                       record(FCGI_STDIN, "some ", 3) + record(FCGI_STDIN, "text") + no_body));
    // The server didn't send this one: it is made from the role in the begin record.
    EXPECT_EQ(param("FCGI_ROLE"), "RESPONDER");
    EXPECT_EQ(param("ABC"), "3");
    EXPECT_EQ(param(long_name), long_value);
    EXPECT_EQ(param("A"), "1");
    EXPECT_EQ(param("B"), "(none)");
    // The first read runs over the padding and into the second record: five bytes of "some " and
    // two of "text". Then "xt" is left, and after it the end of the body gives an empty result.
    EXPECT_EQ(body(7), "some te");
    EXPECT_EQ(body(100), "xt");
    EXPECT_EQ(body(100), "");

    fcgi_param_store(&request->params, "B", string(10000, 'b'));
    fcgi_param_remove(&request->params, "ABC");
    for (int i = 0; i < 500; ++i) fcgi_param_store(&request->params, "N" + std::to_string(i), std::to_string(i));
    int count = 0;
    fcgi_param_each(
        &request->params, [](string_view, char*, void* count) { ++*static_cast<int*>(count); }, &count);
    // The request starts with FCGI_ROLE, ABC, the long name, the empty name and A, which was sent
    // twice but counts once. B makes six, removing ABC leaves five, and N0 to N499 bring it to
    // 505.
    EXPECT_EQ(count, 505);
    EXPECT_EQ(param("N77"), "77");
    EXPECT_EQ(param("B").size(), 10000u);
    EXPECT_EQ(param("ABC"), "(none)");
}

TEST_F(fastcgi_test, what_makes_no_sense_ends_the_connection) {
    // In order: a wrong version, an unknown role, a short begin record, parameter lengths that
    // exceed or break off in their record, a record cut after 100 bytes, two record types out of
    // place, plain HTTP, and nothing at all.
    const string broken[] = {
        record(FCGI_BEGIN_REQUEST, string_view{"\0\1\0\0\0\0\0\0", 8}, 0, 1, 0),
        record(FCGI_BEGIN_REQUEST, string_view{"\0\4\0\0\0\0\0\0", 8}),
        record(FCGI_BEGIN_REQUEST, "short"),
        begin + record(FCGI_PARAMS, "\x05\x05short"),
        begin + record(FCGI_PARAMS, "\x01"),
        begin + record(FCGI_PARAMS, "\x80\x01"),
        begin + record(FCGI_PARAMS, string_view{"\x01\xff\xff\xff\xffn", 6}),
        begin + record(FCGI_PARAMS, string(65535, 'x'), 1).substr(0, 100),
        begin + record(FCGI_STDOUT, ""),
        record(2, "abort"),
        "GET / HTTP/1.0\r\n\r\n",
        "",
    };
    for (const string& bytes : broken) {
        send(bytes);
        // Closing only the sending side makes a cut-off record end in end-of-file instead of a
        // wait for more, and still lets the test read an answer.
        shutdown(server, SHUT_WR);
        EXPECT_EQ(fcgi_wait_request(request), -1) << testing::PrintToString(bytes);
        EXPECT_EQ(request->connection, -1);
        EXPECT_EQ(received(), "");
        close(server);
        // The request has closed its end, so every case needs a fresh socket pair. TearDown closes
        // the last one.
        SetUp();
    }
}

TEST_F(fastcgi_test, answers_what_servers_ask) {
    fcgi_set_mgmt_value("FCGI_MAX_CONNS", "7");
    fcgi_set_mgmt_value("FCGI_MAX_CONNS", "8");
    // A query for values is answered but starts no request, so the wait reports none. Id 0 marks a
    // record that belongs to no request.
    EXPECT_FALSE(begins(
        record(FCGI_GET_VALUES, pair("FCGI_MAX_CONNS", "") + pair("UNKNOWN", "") + pair("FCGI_MPXS_CONNS", ""), 0, 0)));
    // The first value set for a name stays, so 7 is sent and not 8. The unknown name is left out,
    // and the answers come in the reverse order of the questions.
    const string content = pair("FCGI_MPXS_CONNS", "0") + pair("FCGI_MAX_CONNS", "7");
    // The pairs take 18 and 17 bytes, and 5 bytes of padding fill the 35 up to 40. The helper pads
    // with 'p', so the next line puts in the zero bytes that are really sent.
    string answer = record(FCGI_GET_VALUES_RESULT, content, 5, 0);
    answer.replace(answer.size() - 5, 5, 5, '\0');
    EXPECT_EQ(received(), answer);
}

TEST_F(fastcgi_test, output_is_packed) {
    // An id above 255 shows that both of its bytes come back in the answer.
    const string end = record(FCGI_END_REQUEST, string(8, 0), 0, 0x102);
    EXPECT_TRUE(begins(record(FCGI_BEGIN_REQUEST, string_view{"\0\1\0\0\0\0\0\0", 8}, 0, 0x102) + no_params + no_body));
    auto put = [this](fcgi_record_type type, string_view text) {
        EXPECT_EQ(fcgi_put_output(request, type, text.data(), int(text.size())), int(text.size()));
    };
    put(FCGI_STDOUT, "one ");
    put(FCGI_STDOUT, "two");
    put(FCGI_STDERR, "mistakes\n");
    put(FCGI_STDOUT, "");
    // Short output stays in the request's buffer until the request is completed.
    EXPECT_EQ(received(), "");
    EXPECT_TRUE(fcgi_complete_request(request));
    string padded = record(FCGI_STDOUT, "one two", 1, 0x102);
    padded.back() = 0;
    // The two pieces of standard output share a record of 7 bytes and one of padding. The error
    // text is stretched with spaces before its newline instead, from 9 bytes to 16, so it needs no
    // padding.
    EXPECT_EQ(received(), padded + record(FCGI_STDERR, "mistakes       \n", 0, 0x102) + end);
    EXPECT_EQ(request->connection, -1);
    EXPECT_EQ(fcgi_put_output(request, FCGI_STDOUT, "late", 4), -1);
}

// Whatever the lengths, the text arrives whole, and no record is longer than a record may be.
TEST_F(fastcgi_test, output_of_any_length) {
    EXPECT_TRUE(begins(begin + no_params + no_body));
    string sent, got, records;
    // The output is more than a socket holds, so it must be read while it is written or both sides
    // would wait. The thread ends when the completed request closes the connection, which wasn't
    // to be kept.
    std::thread reader{[&] {
        char block[65536];
        for (ssize_t n; (n = read(server, block, sizeof block)) > 0;) records.append(block, size_t(n));
    }};
    // The lengths lie around multiples of 8 and on both sides of 65535, the most that a record's
    // two length bytes can state.
    for (int length : {100003, 8183, 8184, 8185, 1, 8175, 16368, 16367, 65535, 65536, 7, 8192, 200000, 8176, 8, 3}) {
        const string text(static_cast<size_t>(length), static_cast<char>('a' + length % 26));
        EXPECT_EQ(fcgi_put_output(request, FCGI_STDOUT, text.data(), length), length);
        sent += text;
    }
    EXPECT_TRUE(fcgi_complete_request(request));
    reader.join();
    std::vector<size_t> lengths;
    for (string_view left = records; left.size() >= 8;) {
        const auto* header = reinterpret_cast<const uint8_t*>(left.data());
        const size_t length = header[4] << 8 | header[5];
        if (header[1] == FCGI_STDOUT) got += left.substr(8, length);
        lengths.push_back(length);
        // A step covers header, content and padding. The minimum keeps it within the text if the
        // last record is incomplete.
        left.remove_prefix(std::min(left.size(), 8 + length + header[6]));
    }
    EXPECT_TRUE(got == sent);
    // The first write has 100003 bytes. A record takes 65528, the highest multiple of 8 that fits
    // its length field, the next one 34472, and the last 3 bytes wait for later output.
    EXPECT_EQ(lengths[0], 65528u);
    EXPECT_EQ(lengths[1], 34472u);
}

TEST_F(fastcgi_test, a_kept_connection_stays_in_step) {
    const string params = record(FCGI_PARAMS, pair("CONTENT_LENGTH", "10")) + no_params;
    const string next = begin_kept + record(FCGI_PARAMS, pair("NEXT", "1")) + no_params + no_body;
    EXPECT_TRUE(begins(begin_kept + params + record(FCGI_STDIN, "01234", 3) + record(FCGI_STDIN, "56789") + no_body));
    // Eight bytes of the body and its closing record are still unread. If they stayed, the next
    // wait would meet them in place of a begin record.
    EXPECT_EQ(body(2), "01");
    EXPECT_TRUE(fcgi_complete_request(request)); // the rest is read away
    EXPECT_TRUE(begins(next));
    EXPECT_EQ(param("NEXT"), "1");
    EXPECT_EQ(param("CONTENT_LENGTH"), "(none)");
    EXPECT_TRUE(fcgi_complete_request(request));

    // Reading away has to stop at the empty record, since the 10 bytes announced will never come.
    EXPECT_TRUE(begins(begin_kept + params + record(FCGI_STDIN, "0123") + no_body)); // it's shorter than was said
    EXPECT_TRUE(fcgi_complete_request(request));
    EXPECT_TRUE(begins(next));
    EXPECT_TRUE(fcgi_complete_request(request));
    EXPECT_GE(request->connection, 0);

    // much is left: the connection isn't kept
    EXPECT_TRUE(begins(begin_kept + record(FCGI_PARAMS, pair("CONTENT_LENGTH", "100000000")) + no_params +
                       record(FCGI_STDIN, "0123")));
    shutdown(server, SHUT_WR);
    EXPECT_TRUE(fcgi_complete_request(request));
    EXPECT_EQ(request->connection, -1);
    // Nothing was read from the server's end until now. Each of the five completed requests sent
    // only its end record, 8 bytes of header and 8 of content.
    EXPECT_EQ(received().size(), 16u * 5);
}

TEST_F(fastcgi_test, a_server_that_is_gone) {
    EXPECT_TRUE(begins(begin_kept + no_params));
    close(server);
    // The text is long enough that it can't just wait in the buffer, so the failed write is
    // noticed within this call.
    const string text(100000, 'x');
    EXPECT_EQ(fcgi_put_output(request, FCGI_STDOUT, text.data(), int(text.size())), -1);
    char byte;
    EXPECT_LE(fcgi_read_input(request, &byte, 1), 0);
    EXPECT_FALSE(fcgi_complete_request(request));
    EXPECT_EQ(request->connection, -1);
    // TearDown closes this descriptor again. A duplicate gives it one of its own, not a number
    // that is already closed.
    server = dup(0);
}

} // namespace

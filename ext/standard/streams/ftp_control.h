// The control connection of FTP: logging in, commands and their replies, and the data connections that it arranges.
#pragma once

#include "network_wrappers.h"

struct kiv_ftp_control {
    kiv_stream_wrapper* wrapper; // failures are logged for it, with these options
    int options;
    kiv_stream_context* context;
    kiv_stream* stream;
    kiv_url* url;
    bool data_uses_tls;
    int code;        // of the last reply; 0: none came
    char reply[512]; // its last line, with the line end

    // Reads a reply and gives its code.
    int read_reply();
    // Sends a command whose argument, if there is one, has no line end in it.
    void send(const char* verb, const char* argument = nullptr) const;
    int ask(const char* verb, const char* argument = nullptr) {
        send(verb, argument);
        return read_reply();
    }
    bool is_done() const { return code >= 200 && code <= 299; }
    bool wants_more() const { return code >= 300 && code <= 399; }
    bool does(const char* verb, const char* argument = nullptr) {
        ask(verb, argument);
        return is_done();
    }
    const char* path() const { return url->path->bytes; }

    // Gives up the stream and the URL, where there are any, without a word to the server.
    void close();
};

// FTP has no queries, so "?" and "#" belong to the path. Otherwise like kiv_url_parse.
kiv_url* kiv_ftp_url_parse(const char* text);

// Connects and logs in. A URL without a path fails. The control record is to be closed only after a success.
bool kiv_ftp_connect(kiv_ftp_control* control, const char* url);

// Has the server listen for a data connection, and gives its port or 0.
uint16_t kiv_ftp_passive(kiv_ftp_control* control);

// Connects to that port of the control connection's peer. The caller closes the stream; it is null after a failure,
// which is logged.
kiv_stream* kiv_ftp_connect_data(kiv_ftp_control* control, uint16_t port);

// Waits for the server to begin the transfer that it was asked for, and turns TLS on if that was agreed.
bool kiv_ftp_begin_transfer(kiv_ftp_control* control, kiv_stream* data);

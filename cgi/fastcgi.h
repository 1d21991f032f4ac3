// The FastCGI protocol, version 1, as the program that answers speaks it: one connection and one request at a time.
#pragma once

#include <cstdint>
#include <string_view>

#include "fastcgi_params.h"

enum fcgi_record_type : uint8_t {
    FCGI_BEGIN_REQUEST = 1,
    FCGI_END_REQUEST = 3,
    FCGI_PARAMS = 4,
    FCGI_STDIN = 5,
    FCGI_STDOUT = 6,
    FCGI_STDERR = 7,
    FCGI_GET_VALUES = 9,
    FCGI_GET_VALUES_RESULT = 10,
};
enum fcgi_role : int { FCGI_RESPONDER = 1, FCGI_AUTHORIZER = 2, FCGI_FILTER = 3 };
inline constexpr uint8_t FCGI_KEEP_CONN = 1;

struct FCGI_Header { // numbers have their high byte first
    uint8_t version;
    uint8_t type;
    uint8_t request_id[2];
    uint8_t content_length[2];
    uint8_t padding_length;
    uint8_t reserved;
};
static_assert(sizeof(FCGI_Header) == 8);

struct fcgi_hooks { // any may be null
    void (*on_accept)();
    void (*on_read)();
    void (*on_close)();
};

struct fcgi_request {
    int listener;
    int connection; // -1: none
    int id;         // -1: no header was read yet
    bool keep;      // the connection carries more requests
    bool has_begun; // its parameters are here
    bool ended;     // the answer is complete

    // The part of the current record that nobody has read.
    uint32_t content_left;
    uint32_t padding_left;
    bool body_ended;
    bool body_cut_off; // the server hung up or gave up before its end
    bool is_impatient; // only input that has arrived is read
    int64_t body_read;

    // Records that wait to be sent start at multiples of 8. The end of the request always fits behind them.
    FCGI_Header* open_record; // still being filled; null: none
    char* output_end;
    alignas(8) char output[8192 + 16];

    // What came with a record before it.
    char* input_start;
    char* input_end;
    char input[8192];

    fcgi_hooks hooks;
    fcgi_param_table params; // those of the last request, until the next one begins
};

fcgi_request* fcgi_request_new(int listener, const fcgi_hooks& hooks = {});
void fcgi_request_free(fcgi_request* request);

// Waits for a request and reads its parameters. The connection, or -1: the process is to stop, or nobody can connect.
int fcgi_wait_request(fcgi_request* request);
// Reads the body. 0 is its end or a broken record, less is an error.
int fcgi_read_input(fcgi_request* request, char* buffer, int length);
// The length, or -1: the peer is gone.
int fcgi_put_output(fcgi_request* request, fcgi_record_type type, const char* bytes, int length);
// Ends the current record if so many more bytes would make it longer than that.
void fcgi_limit_record(fcgi_request* request, size_t length, size_t most);
// False: the peer is gone.
bool fcgi_send_buffer(fcgi_request* request, bool is_end = false);
bool fcgi_send_end(fcgi_request* request);
bool fcgi_complete_request(fcgi_request* request, bool close_always = false);
void fcgi_drop_connection(fcgi_request* request, bool close_at_once);

inline void fcgi_set_keep(fcgi_request* request, bool keep) { request->keep = keep; }
inline bool fcgi_connection_closed(const fcgi_request* request) { return request->connection < 0; }

// What web servers may ask a program before they send it requests. A name keeps its first value.
void fcgi_set_mgmt_value(std::string_view name, std::string_view value);

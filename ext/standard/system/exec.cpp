// Programs that scripts run through the shell, and escaping for it.
#include "exec.h"

#include <langinfo.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "Vorn/base/vorn_text_builder.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"
#include "main/kiv_output.h"
#include "main/streams/kiv_streams.h"
#include "main/zovu.h"

namespace {

size_t cmd_max_len; // of commands and arguments that are escaped

int kiv_exec_module_startup(int, int) {
    long limit = sysconf(_SC_ARG_MAX);
    cmd_max_len = limit == -1 ? 4096 : static_cast<size_t>(limit);
    return SUCCESS;
}

// Takes the line over.
vorn_string* without_trailing_space(vorn_string* line) {
    size_t length = line->len;
    while (length && std::isspace(static_cast<unsigned char>(line->bytes[length - 1]))) --length;
    if (length == line->len) return line;
    vorn_string* rest = vorn_string_init_fast(line->bytes, length);
    vorn_string_release(line);
    return rest;
}

bool is_command(const vorn_string* command) {
    if (!command->len) kiv_warn("Cannot execute a blank command");
    else if (std::strlen(command->bytes) != command->len) kiv_warn("NULL byte detected. Possible attack");
    else return true;
    return false;
}

template <int mode> void fn_exec(vorn_execute_data* frame, vval* return_value) {
    vorn_string* command;
    vval *lines = nullptr, *status = nullptr;
    return_value->set_false();
    if constexpr (mode == KIV_EXEC_LINES) {
        if (!read_args(frame, command, OPTIONAL, by_ref(lines), by_ref(status))) return;
    } else if (!read_args(frame, command, OPTIONAL, by_ref(status))) {
        return;
    }
    if (!is_command(command)) return;
    if (lines && !lines->is_array()) {
        vval empty;
        array_init(&empty);
        vval_replace(lines, &empty);
    }
    return_value->set_null();
    int code = kiv_exec(mode == KIV_EXEC_LINES && !lines ? int{KIV_EXEC_LAST_LINE} : mode, command->bytes, lines,
                        return_value);
    if (!status) return;
    vval number = vorn_long_value(code);
    vval_replace(status, &number);
}

void fn_shell_exec(vorn_execute_data* frame, vval* return_value) {
    vorn_string* command;
    if (!read_args(frame, command)) return;
    return_value->set_false();
    if (!is_command(command)) return;
    FILE* pipe = popen(command->bytes, "r");
    if (!pipe) return kiv_warn("Unable to execute '%s'", command->bytes);
    kiv_stream* stream = _kiv_stream_fopen_from_pipe(pipe, "rb");
    if (vorn_string* output = _kiv_stream_copy_to_mem(stream, STREAM_COPY_ALL, false)) return_value->set_string(output);
    else return_value->set_null();
    kiv_stream_close(stream);
}

void fn_proc_nice(vorn_execute_data* frame, vval* return_value) {
    int64_t priority;
    return_value->set_false();
    if (!read_args(frame, priority)) return;
    kiv_note_priority();
    errno = 0; // −1 is a priority, too
    if (nice(static_cast<int>(priority)) == -1 && errno)
        return kiv_warn("Only a super user may attempt to increase the priority of a process");
    return_value->set_true();
}

// How long the text's characters are. In UTF-8 and single-byte locales no byte above 127 belongs to one that means
// something to the shell, so bytes are enough. In others, a byte that starts no character could hide the quote behind
// it: it is left out.
class shell_characters {
public:
    size_t length_at(const char* at, const char* end) const { // 0: not a character
        if (bytes_are_enough) return 1;
        int length = mblen(at, static_cast<size_t>(end - at));
        return length > 0 ? static_cast<size_t>(length) : 0;
    }

private:
    bool bytes_are_enough = MB_CUR_MAX == 1 || std::strcmp(nl_langinfo(CODESET), "UTF-8") == 0;
};

bool is_too_long(size_t length, size_t limit, const char* what) {
    if (length > limit)
        kiv_error_docref0(nullptr, E_ERROR, "%s exceeds the allowed length of %zu bytes", what, cmd_max_len);
    return length > limit;
}

// Runs over the characters; those of one byte go to the escaper. The shell reads bytes, so a longer character that
// holds one of the special bytes is left out.
template <class Escape>
vorn_string* escape(std::string_view text, const char* what, const char* escaped_what, std::string_view quote,
                    const kiv_byte_set& special, Escape escape_byte) {
    if (is_too_long(text.size(), cmd_max_len - 3, what)) return vorn_empty_string;
    text_builder escaped;
    shell_characters characters;
    escaped.append(quote);
    const char* end = text.data() + text.size();
    for (const char* at = text.data(); at < end;) {
        size_t length = characters.length_at(at, end);
        if (length == 1) escape_byte(&escaped, at, end);
        else if (std::none_of(at, at + length, [&](char c) { return special.has(c); })) escaped.append({at, length});
        at += length ? length : 1;
    }
    escaped.append(quote);
    vorn_string* result = escaped.finish();
    return is_too_long(result->len, cmd_max_len + 1, escaped_what) ? vorn_empty_string : result;
}

template <vorn_string* (*escaped)(const char*)> void fn_escape(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    if (!read_args(frame, text)) return;
    if (std::strlen(text->bytes) != text->len)
        return kiv_error_docref0(nullptr, E_ERROR, "Input string contains NULL bytes");
    return_value->set_string(escaped(text->bytes));
}

} // namespace

extern "C" {

int kiv_exec(int mode, const char* command, vval* lines, vval* result) {
    FILE* pipe = popen(command, "r");
    if (!pipe) {
        kiv_warn("Unable to fork [%s]", command);
        return -1;
    }
    kiv_stream* stream = _kiv_stream_fopen_from_pipe(pipe, "rb");
    if (mode == KIV_EXEC_PASSTHRU) {
        _kiv_stream_passthru(stream);
        return kiv_stream_close(stream);
    }
    vorn_string* last = vorn_empty_string;
    while (vorn_string* line = kiv_stream_read_line(stream, SIZE_MAX)) {
        vorn_string_release(last);
        last = line;
        if (mode == KIV_EXEC_SYSTEM) {
            kiv_output_write(line->bytes, line->len);
            if (kiv_output_get_level() < 1) zovu_flush();
        } else if (mode == KIV_EXEC_LINES && lines->is_array()) {
            last = without_trailing_space(line);
            vval_separate(lines);
            add_next_index_str(lines, vorn_string_copy(last));
        }
    }
    result->set_string(without_trailing_space(last));
    return kiv_stream_close(stream);
}

vorn_string* kiv_escape_shell_cmd(const char* text) {
    static constexpr kiv_byte_set special{"\n\"#$&'()*;<>?[\\]^`{|}~\xFF"};
    const char* closing_quote = nullptr; // of the pair that is open
    auto escape_byte = [&](text_builder* escaped, const char* at, const char* end) {
        bool is_special = special.has(*at);
        if (*at == '\'' || *at == '"') {
            // Quotes stay as they are in pairs; one without its like would swallow what follows.
            if (!closing_quote) {
                closing_quote = static_cast<const char*>(std::memchr(at + 1, *at, static_cast<size_t>(end - at - 1)));
                is_special = !closing_quote;
            } else if (*closing_quote == *at) {
                closing_quote = nullptr;
                is_special = false;
            }
        }
        if (is_special) escaped->append('\\');
        escaped->append(*at);
    };
    return escape(text, "Command", "Escaped command", "", special, escape_byte);
}

vorn_string* kiv_escape_shell_arg(const char* text) {
    static constexpr kiv_byte_set special{"'"};
    auto escape_byte = [](text_builder* escaped, const char* at, const char*) {
        if (*at == '\'') escaped->append("'\\''");
        else escaped->append(*at);
    };
    return escape(text, "Argument", "Escaped argument", "'", special, escape_byte);
}
}

static std::optional<int> own_priority; // as it was before this request

void kiv_note_priority() {
    if (!own_priority) own_priority = getpriority(PRIO_PROCESS, 0);
}

static void restore_priority() {
    const auto before = std::exchange(own_priority, std::nullopt);
    if (before && *before != getpriority(PRIO_PROCESS, 0) && setpriority(PRIO_PROCESS, 0, *before) != 0)
        zovu_terminate_process();
}

static bool may_have_children;

void kiv_note_child() { may_have_children = true; }

static void collect_children() {
    if (getpid() == 1) kiv_note_child(); // in a container, this process gets what others have left
    while (may_have_children) {
        const pid_t ended = waitpid(-1, nullptr, WNOHANG);
        if (ended == 0) return;
        may_have_children = ended > 0;
    }
}

extern const kiv_submodule kiv_submodule_exec = {
    .name = "exec",
    .startup = kiv_exec_module_startup,
    .after_request =
        [] {
            restore_priority();
            collect_children();
        },
};

extern const vorn_function_entry kiv_functions_exec[] = {
    function<"exec($command, &$output=, &$result_code=)">(fn_exec<KIV_EXEC_LINES>),
    function<"system($command, &$result_code=)">(fn_exec<KIV_EXEC_SYSTEM>),
    function<"passthru($command, &$result_code=)">(fn_exec<KIV_EXEC_PASSTHRU>),
    function<"shell_exec($cmd)">(fn_shell_exec),
    function<"escapeshellcmd($command)">(fn_escape<kiv_escape_shell_cmd>),
    function<"escapeshellarg($arg)">(fn_escape<kiv_escape_shell_arg>),
    function<"proc_nice($priority)">(fn_proc_nice),
    function_table_end,
};

// Forms with files: what becomes of their parts.
#include "main/kiv_upload.h"

#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "Vorn/runtime/vorn_api.h"
#include "host.h"

namespace {

const bool has_directive = engine_at_startup([] {
    const vorn_ini_entry_def entries[] = {ini_entry("max_file_uploads", "2", INI_ALL), ini_table_end};
    vorn_register_ini_entries(entries, 0);
});

constexpr char form[] = "multipart/form-data; boundary=B";

std::string file_part(std::string name, std::string_view data, const char* more = "") {
    return "--B\r\nContent-Disposition: form-data; name=\"" + name + "\"; filename=\"f\"\r\n" + more + "\r\n" +
           std::string{data} + "\r\n";
}
std::string text_part(std::string name, std::string value) {
    return "--B\r\ncontent-disposition: form-data; name=" + name + "\r\n\r\n" + value + "\r\n";
}

struct upload_test : host_test {
    static inline std::string body, refused, told; // `refused` is the event that the hook says no to
    std::string folder;

    void SetUp() override {
        host_test::SetUp();
        char name[] = "/tmp/kiv-upload.XXXXXX";
        folder = mkdtemp(name);
        core_globals.upload_tmp_dir = folder.data();
        core_globals.file_uploads = true;
        core_globals.max_input_vars = 1000;
        core_globals.max_input_nesting_level = 64;
        zovu_module_record.input_filter = kiv_default_input_filter;
        zovu_module_record.read_post = [](char* buffer, size_t count) {
            size_t length = body.copy(buffer, std::min<size_t>(count, 1000));
            body.erase(0, length);
            return length;
        };
    }
    void TearDown() override {
        kiv_rfc1867_callback = nullptr;
        destroy_uploaded_files_hash();
        EXPECT_TRUE(std::filesystem::is_empty(folder));
        std::filesystem::remove_all(folder);
        host_test::TearDown();
    }

    // As "{a:1,b:{…}}", with the files' contents for their names. Files are those that stay until the request ends.
    std::string text(const vval& value) const {
        if (value.is_long()) return std::to_string(value.num);
        if (value.is_string()) {
            std::string text{vorn_view(value.str)};
            if (!text.starts_with(folder)) return text;
            EXPECT_TRUE(vorn_hash_exists(zovu_globals.rfc1867_uploaded_files, value.str));
            std::ifstream file{text};
            return "<" + std::string{std::istreambuf_iterator<char>{file}, {}} + ">";
        }
        std::string text;
        for (vorn_hash_bucket& b : vorn_each(value.arr))
            text += (text.empty() ? "" : ",") + (b.key ? std::string{vorn_view(b.key)} : std::to_string(b.h)) + ":" +
                    this->text(b.val);
        return "{" + text + "}";
    }

    std::string receive(std::string sent, const char* content_type = form) {
        body = std::move(sent);
        zovu_globals.request_info.content_length = static_cast<int64_t>(body.size());
        zovu_globals.read_post_bytes = 0;
        char* type = _estrdup(content_type);
        vval variables, &files = core_globals.http_globals[TRACK_VARS_FILES];
        array_init(&variables);
        files.set_undef();
        rfc1867_post_handler(type, &variables);
        std::string result = text(variables) + " " + (files.is_array() ? text(files) : "none");
        vval_release(&variables);
        vval_release(&files);
        files.set_undef();
        _efree(type);
        return result + " " + engine_take_errors();
    }
};

TEST_F(upload_test, parts) {
    const std::string end = "--B--\r\n";
    struct {
        std::string body, expected;
    } cases[] = {
        {text_part("a", "1") + text_part("b[c]", "x\r\ny") + end, "{a:1,b:{c:x\r\ny}} {} "},
        {"preamble\r\n--Bx\r\n" + text_part("a", "") + end + text_part("b", "1") + end, "{a:,b:1} {} "},
        {file_part("a", "data", "Content-Type: text/x; charset=y\r\n") + end,
         "{} {a:{name:f,type:text/x,tmp_name:<data>,error:0,size:4}} "},
        {file_part("a[]", "1") + file_part("a[]", "22") + end,
         "{} {a:{name:{0:f,1:f},type:{0:,1:},tmp_name:{0:<1>,1:<22>},error:{0:0,1:0},size:{0:1,1:2}}} "},
        {file_part("a[x][y]", "1") + end,
         "{} {a:{name:{x:{y:f}},type:{x:{y:}},tmp_name:{x:{y:<1>}},error:{x:{y:0}},size:{x:{y:1}}}} "},
        {"--B\r\nContent-Disposition: form-data; filename='C:\\dir\\a;\"b.txt'\r\n\r\n1\r\n" + end,
         "{} {0:{name:a;\"b.txt,type:,tmp_name:<1>,error:0,size:1}} "},
        {"--B\r\nContent-Disposition: form-data;\r\n name=\"a\\\"b\"\r\nX: y\r\n z\r\n\r\n1\r\n" + end, "{a\"b:1} {} "},
        {"--B\r\nX: y\r\n\r\n1\r\n" + text_part("a", "1") + end, "{a:1} {} "},
        {"--B\r\nContent-Disposition: form-data\r\n\r\n1\r\n" + text_part("a", "1") + end,
         "{} {} File Upload Mime headers garbled\n"},
        // what stands for a file can't be a text, however it is spelled
        {file_part("a.b", "1") + text_part("' a b'", "/etc/passwd") + text_part("'a_b[ tmp_name]x'", "/etc/passwd") +
             end,
         "{} {a_b:{name:f,type:,tmp_name:<1>,error:0,size:1}} "},
        {file_part("a[b]c", "1") + file_part("d", "2") + text_part("t", "3") + end, "{t:3} {} "},
        {file_part("a]b", "1") + end, "{} {} "},
        // data that looks like its end
        {file_part("a", "\r\n--\r\n--A\r--B\n-\r\r\n\r") + end,
         "{} {a:{name:f,type:,tmp_name:<\r\n--\r\n--A\r--B\n-\r\r\n\r>,error:0,size:19}} "},
        {file_part("a", "") + end, "{} {a:{name:f,type:,tmp_name:<>,error:0,size:0}} "},
        // bodies that end early
        {file_part("a", "12").substr(0, 67), "{} {a:{name:f,type:,tmp_name:,error:3,size:0}} "},
        {"--B\r\nContent-Disposition: form-data; name=a", "{} {} "},
        {text_part("a", "1"), "{a:1\r\n} {} "},
        {"", "{} {} "},
    };
    for (auto& c : cases) EXPECT_EQ(receive(c.body), c.expected) << c.body;
}

TEST_F(upload_test, boundaries) {
    const std::string body = "--x y\r\nContent-Disposition: form-data; name=a\r\n\r\n1\r\n--x y--";
    EXPECT_EQ(receive(body, "multipart/form-data; BOUNDARY=x y, z"), "{a:1} {} ");
    EXPECT_EQ(receive(body, "multipart/form-data; boundary=\"x y\"; z"), "{a:1} {} ");
    EXPECT_EQ(receive(body, "multipart/form-data; boundary=\"x"),
              "{} none Invalid boundary in multipart/form-data POST data\n");
    EXPECT_EQ(receive(body, "multipart/form-data"), "{} none Missing boundary in multipart/form-data POST data\n");
}

// Wherever the end of a part falls in the window, and however much was read of it.
TEST_F(upload_test, long_data) {
    for (size_t length : {4900, 9900, 100000})
        for (size_t end = length + 240; length < end; ++length) {
            std::string data(length, 'x');
            data[length / 2] = '\n';
            data.back() = '\r';
            ASSERT_EQ(receive(file_part("a", data) + text_part("b", data) + "--B--"),
                      "{b:" + data + "} {a:{name:f,type:,tmp_name:<" + data +
                          ">,error:0,size:" + std::to_string(length) + "}} ");
        }
    std::string name(20000, 'n');
    EXPECT_EQ(receive(text_part(name, "1") + "--B--"), "{" + name + ":1} {} ");
}

TEST_F(upload_test, limits) {
    const std::string end = "--B--", large = file_part("a", std::string(3000, 'x')) + file_part("b", "1") + end;
    auto failed = [](int error) {
        return "{a:{name:f,type:,tmp_name:,error:" + std::to_string(error) +
               ",size:0},b:{name:f,type:,tmp_name:<1>,error:0,size:1}} ";
    };
    core_globals.upload_max_filesize = 2999;
    EXPECT_EQ(receive(large), "{} " + failed(UPLOAD_ABOVE_INI_SIZE));
    core_globals.upload_max_filesize = 3000;
    EXPECT_EQ(receive(text_part("max_file_size", "2999 bytes") + large),
              "{max_file_size:2999 bytes} " + failed(UPLOAD_ABOVE_FORM_SIZE));

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    auto handler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit small{2000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    std::string result = receive(large);
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(result, "{} " + failed(UPLOAD_CANT_WRITE));

    char nowhere[] = "/nowhere";
    core_globals.upload_tmp_dir = core_globals.sys_temp_dir = nowhere;
    EXPECT_EQ(
        receive(file_part("a", "1") + end),
        "{} {a:{name:f,type:,tmp_name:,error:6,size:0}} Unknown: file created in the system's temporary directory\n"
        "File upload error - unable to create a temporary file\n");
    core_globals.upload_tmp_dir = folder.data();

    const std::string empty = "--B\r\nContent-Disposition: form-data; name=e; filename=\r\n\r\n\r\n";
    const std::string none = "e:{name:,type:,tmp_name:,error:4,size:0}",
                      one = "{name:f,type:,tmp_name:<1>,error:0,size:1}";
    EXPECT_EQ(receive(empty + file_part("a", "1") + file_part("b", "1") + file_part("c", "1") + empty + end),
              "{} {" + none + ",a:" + one + ",b:" + one +
                  "} Maximum number of allowable file uploads has been exceeded\n");
    core_globals.file_uploads = false;
    EXPECT_EQ(receive(file_part("a", "1") + text_part("b", "2") + end), "{b:2} {} ");
    core_globals.max_input_vars = 1;
    EXPECT_EQ(
        receive(text_part("a", "1") + text_part("b", "2") + text_part("c", "3") + end),
        "{a:1} {} Unknown: Input variables exceeded 1. To increase the limit change max_input_vars in kiv.ini.\n");
    zovu_globals.post_max_size = 10;
    EXPECT_EQ(receive("--B\r\n12345"), "{} {} ");
    EXPECT_EQ(receive("--B\r\n123456"), "{} none POST Content-Length of 11 bytes exceeds the limit of 10 bytes\n");
}

TEST_F(upload_test, hook) {
    kiv_rfc1867_callback = [](unsigned event, void* record, void** context) {
        told += std::to_string(event);
        EXPECT_EQ(*context == nullptr, event == UPLOAD_EVENT_START);
        *context = &told;
        if (event == UPLOAD_EVENT_FILE_END) {
            auto* end = static_cast<kiv_upload_file_end*>(record);
            told += (end->temporary_name ? "+" : "-") + std::to_string(end->error);
        }
        if (event == UPLOAD_EVENT_FILE_DATA) *static_cast<kiv_upload_file_data*>(record)->new_length = 1;
        return refused == std::to_string(event) ? -1 : 0;
    };
    const std::string file = "{name:f,type:,tmp_name:";
    struct {
        const char* refused;
        std::string told, result;
    } cases[] = {
        {"", "01234+05", "{t:1} {a:" + file + "<d>,error:0,size:1}} "},
        {"0", "05", "{} {} "},
        {"1", "01234+05", "{} {a:" + file + "<d>,error:0,size:1}} "},
        {"2", "0125", "{t:1} {} "},
        {"3", "01234+85", "{t:1} {a:" + file + ",error:8,size:0}} "},
        {"4", "01234+05", "{t:1} {a:" + file + ",error:8,size:0}} "},
    };
    for (auto& c : cases) {
        refused = c.refused;
        EXPECT_EQ(receive(text_part("t", "1") + file_part("a", "data") + "--B--"), c.result) << refused;
        EXPECT_EQ(std::exchange(told, ""), c.told) << refused;
    }
}

} // namespace

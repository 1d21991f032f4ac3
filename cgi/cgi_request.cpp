// Which file a request means. Servers tell it in different ways, and the path may go on behind the script; the file
// system decides where it ends. What the server sent is kept under names that begin with "ORIG_".
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "cgi_front.h"

using std::string_view;

namespace {

char* find(string_view name) { return cgi_channel_in_use->find(name); }
char* put(string_view name, const char* value) { return cgi_channel_in_use->put(name, value); }

bool is_same(const char* a, const char* b) { return a == b || (a && b && std::strcmp(a, b) == 0); }

// What the server sent moves out of the way.
void keep_original(string_view name, const char* value) {
    char original[64];
    int length = std::snprintf(original, sizeof original, "ORIG_%s", name.data());
    if (value) put({original, static_cast<size_t>(length)}, value);
}
char* put_instead(string_view name, const char* received, const char* value) {
    keep_original(name, received);
    return put(name, value);
}

// Puts a text made of two.
char* put_joined(string_view name, string_view first, string_view second = "") {
    char* text = static_cast<char*>(_emalloc(first.size() + second.size() + 1));
    std::memcpy(text, first.data(), first.size());
    std::memcpy(text + first.size(), second.data(), second.size());
    text[first.size() + second.size()] = 0;
    char* stored = put(name, text);
    _efree(text);
    return stored;
}

bool is_regular_file(const char* path) {
    struct stat st;
    return stat(path, &st) == 0 && S_ISREG(st.st_mode);
}

bool is_script_name(string_view path) {
    string_view extension{vorn_uv.import_use_extension, vorn_uv.import_use_extension_length};
    return path.size() >= extension.size() && vorn_equals_ci(path.substr(path.size() - extension.size()), extension);
}

// The length of the longest leading part that is a file; 0: there is none. A server hands over what is named like a
// script, so "photo.jpg/x.kiv" must not run the photo that somebody has sent.
size_t find_script(const char* path) {
    char *part = _estrdup(path), *cut;
    bool is_found = false, names_other_script = false;
    while (!is_found && ((cut = std::strrchr(part, '/')) || (cut = std::strrchr(part, '\\')))) {
        names_other_script |= is_script_name(cut + 1);
        *cut = 0;
        is_found = is_regular_file(part);
    }
    size_t length = is_found && (is_script_name(part) || !names_other_script) ? std::strlen(part) : 0;
    _efree(part);
    return length;
}

// Also when the server has left the path info behind the page, which may be missing.
bool names_page(const char* path) {
    for (const char* end = path; *end;) {
        end += 1 + std::strcspn(end + 1, "/");
        const string_view part{path, end};
        if (is_script_name(part) && access((std::string{part} + "/.").c_str(), F_OK) != 0) return true; // no folder
    }
    return false;
}

struct request_path {
    const char* script_filename = find("SCRIPT_FILENAME");
    const char* path_translated = find("PATH_TRANSLATED");
    const char* script = script_filename ? script_filename : path_translated; // null: there is none
    const char* path_info = script ? find("PATH_INFO") : nullptr;
    const char* script_name = script ? find("SCRIPT_NAME") : nullptr;
    const char* uri = nullptr;

    void take_as_sent() {
        uri = path_info ? path_info : script_name;
        if (!cgi_front_globals.discard_path && path_translated) script = path_translated;
    }

    // False: there is no such file.
    bool ask_file_system() {
        // A page is the script itself. What follows it in a rewritten address can be a visitor's file.
        const char* redirect_url = find("REDIRECT_URL");
        if (redirect_url && script_filename && names_page(script_filename)) redirect_url = nullptr;
        const char* document_root = find("DOCUMENT_ROOT");
        const char* name = script_name;
        if (!document_root && core_globals.doc_root) document_root = put("DOCUMENT_ROOT", core_globals.doc_root);
        // The server redirects to the interpreter, which the other variables then describe.
        if (path_translated && redirect_url && !is_same(path_translated, script)) {
            script = path_translated;
            name = redirect_url;
        }
        char resolved[KIV_MAXPATHLEN];
        if (!*script || (!string_view{script}.ends_with('/') && vare_realpath(script, resolved))) {
            take_whole(redirect_url, name);
            return true;
        }
        size_t length = find_script(script);
        if (length) {
            split_path_info(std::strlen(script) - length);
            take_file(length);
            translate_path_info(document_root, name);
        } else {
            script = put_instead("SCRIPT_FILENAME", script_filename, nullptr);
        }
        if (!uri) uri = is_same(script_name, name) ? name : put_instead("SCRIPT_NAME", script_name, name);
        return length != 0;
    }

private:
    void take_whole(const char* redirect_url, const char* name) {
        if (!is_same(script_filename, script)) script = put_instead("SCRIPT_FILENAME", script_filename, script);
        if (redirect_url) {
            if (path_info) put_instead("PATH_INFO", path_info, nullptr);
            if (path_translated) put_instead("PATH_TRANSLATED", path_translated, nullptr);
        }
        uri = is_same(script_name, name) ? name : put_instead("SCRIPT_NAME", script_name, name);
    }

    // Some servers send the whole path as path info: its end is what comes behind the script.
    void split_path_info(size_t length) {
        if (!path_info) return;
        string_view sent = path_info;
        if (length >= sent.size()) return;
        string_view name = sent.substr(0, sent.size() - length);
        if (script_name && name == script_name) {
            uri = script_name;
        } else {
            keep_original("SCRIPT_NAME", script_name);
            script_name = uri = put_joined("SCRIPT_NAME", name);
        }
        path_info = put_instead("PATH_INFO", path_info, path_info + name.size());
    }

    void take_file(size_t length) {
        string_view file{script, length};
        if (script_filename && file == script_filename) return;
        keep_original("SCRIPT_FILENAME", script_filename);
        script = put_joined("SCRIPT_FILENAME", file);
    }

    void translate_path_info(const char* document_root, const char* name) {
        string_view root;
        if (document_root) {
            root = document_root;
            if (root.ends_with('/')) root.remove_suffix(1);
        } else if (name && std::strstr(script, name)) {
            root = script;
            root.remove_suffix(std::strlen(name));
        } else {
            return;
        }
        keep_original("PATH_TRANSLATED", path_translated);
        put_joined("PATH_TRANSLATED", root, path_info ? path_info : "");
    }
};

bool leads_upwards(string_view path) {
    return path == ".." || path.starts_with("../") || path.ends_with("/..") || path.find("/../") != path.npos;
}

} // namespace

void cgi_set_up_request() {
    zovu_request_info& request = zovu_globals.request_info;
    request.path_translated = request.query_string = request.request_uri = nullptr;
    request.request_method = request.content_type = nullptr;
    request.content_length = 0;
    request.proto_num = 1000;
    zovu_globals.zovu_headers.http_response_code = 200;

    request_path path;
    if (!path.script) return;
    if (!cgi_front_globals.fix_pathinfo) path.take_as_sent();
    else if (!path.ask_file_system()) zovu_globals.zovu_headers.http_response_code = 404;
    request.request_uri = const_cast<char*>(path.uri);
    if (path.script && !leads_upwards(path.script)) request.path_translated = _estrdup(path.script);

    const char *type = find("CONTENT_TYPE"), *length = find("CONTENT_LENGTH");
    request.request_method = find("REQUEST_METHOD");
    request.query_string = find("QUERY_STRING");
    request.content_type = type ? type : "";
    request.content_length = length ? std::strtoll(length, nullptr, 10) : 0;
    kiv_handle_auth_data(find("HTTP_AUTHORIZATION"));
}

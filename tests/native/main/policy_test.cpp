// Paths, open_basedir, temporary files.
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "host.h"

namespace {

namespace fs = std::filesystem;

// Works in a folder of its own:
//   www/index.kiv  www/sub/  www/out → ../private  www/new → ../private/new (isn't there)  wwwdata/  private/secret
struct policy_test : host_test {
    std::string root;
    fs::path before = fs::current_path();

    void SetUp() override {
        host_test::SetUp();
        char name[] = "/tmp/kiv-policy.XXXXXX";
        root = mkdtemp(name);
        for (const char* folder : {"www/sub", "wwwdata", "private", "lib"}) fs::create_directories(root + "/" + folder);
        for (const char* file : {"www/index.kiv", "private/secret", "lib/tool.kiv", "lib/index.kiv"})
            std::ofstream(root + "/" + file) << "x";
        fs::create_symlink("../private", root + "/www/out");
        fs::create_symlink("../private/new", root + "/www/new");
        fs::create_symlink("new", root + "/www/chain");
        fs::current_path(root + "/www/sub");
    }
    void TearDown() override {
        fs::current_path(before);
        fs::remove_all(root);
        host_test::TearDown();
    }
    std::string without_root(std::string text) const {
        for (size_t at; (at = text.find(root)) != text.npos;) text.replace(at, root.size(), "ROOT");
        return text;
    }
};

TEST_F(policy_test, open_basedir) {
    struct {
        const char *allowed, *path;
        bool expected;
    } cases[] = {
        {"/www", "/www", true},
        {"/www", "/www/sub/", true},
        {"/www/", "/www/index.kiv", true},
        {"/www/", "/www", true},
        {"/www", "/www/sub/not/there", true},
        {"/www", "/wwwdata", false},
        {"/www", "/wwwdata/not-there", false},
        {"/www", "/www/../private/secret", false},
        {"/www", "/www/out/secret", false},
        {"/www", "/www/new", false}, // opening it for writing would make private/new
        {"/www", "/www/chain", false},
        {"/private:ROOT/www", "/www/new", true},
        {"/lib::ROOT/private", "/www/index.kiv", false},
        {"/www/sub", "/www/index.kiv", false},
        {"/www/none", "/www/none/new", false}, // judged by the nearest folder that is there
    };
    for (auto& c : cases) {
        std::string allowed = root + c.allowed, path = root + c.path;
        for (size_t at; (at = allowed.find("ROOT")) != allowed.npos;) allowed.replace(at, 4, root);
        core_globals.open_basedir = allowed.data();
        EXPECT_EQ(kiv_check_open_basedir_ex(path.c_str(), 0) == SUCCESS, c.expected) << c.allowed << " " << c.path;
    }
    char here[] = ".", everything[] = "/";
    core_globals.open_basedir = here;
    EXPECT_EQ(kiv_check_open_basedir("file"), SUCCESS);
    EXPECT_EQ(kiv_check_open_basedir("/not-there"), FAILURE);
    EXPECT_EQ(errno, EPERM);
    EXPECT_EQ(engine_take_errors(), "Unknown: open_basedir restriction in effect. File(/not-there) is not within the "
                                    "allowed path(s): (.)\n");
    EXPECT_EQ(kiv_check_open_basedir_ex(std::string(4096, 'x').c_str(), 0), FAILURE);
    EXPECT_EQ(errno, EINVAL);
    core_globals.open_basedir = everything;
    EXPECT_EQ(kiv_check_open_basedir("/not-there"), SUCCESS);
}

TEST_F(policy_test, a_request_can_only_narrow_open_basedir) {
    vorn_string* set = nullptr;
    auto change = [&](std::string_view text, int stage = VORN_INI_STAGE_RUNTIME) {
        vorn_string* value = vorn_string_init(text);
        int result = OnUpdateBaseDir(nullptr, value, nullptr, &core_globals.open_basedir, nullptr, stage);
        vorn_string_release_maybe(result == SUCCESS ? std::exchange(set, value) : value);
        return result == SUCCESS;
    };
    EXPECT_TRUE(change(root + "/www:" + root + "/lib", VORN_INI_STAGE_STARTUP));
    EXPECT_FALSE(change(""));
    EXPECT_FALSE(change(root));
    EXPECT_FALSE(change(root + "/www:" + root + "/private"));
    EXPECT_FALSE(change("..")); // allowed here and now, but it would go up with the working directory
    EXPECT_FALSE(change("x/../.."));
    EXPECT_TRUE(change(root + "/www"));
    EXPECT_FALSE(change(root + "/lib"));
    EXPECT_TRUE(change(".", VORN_INI_STAGE_PERDIR_FILE));
    EXPECT_FALSE(change(root + "/www"));
    EXPECT_TRUE(change("", VORN_INI_STAGE_DEACTIVATE));
    vorn_string_release_maybe(set);
    core_globals.open_basedir = nullptr;
}

TEST_F(policy_test, include_path) {
    std::string path = "not-there:.:" + root + "/lib:" + root + "/www";
    auto resolve = [&](const std::string& name, const char* search = nullptr) {
        vorn_string* found = kiv_resolve_path(name.data(), name.size(), search ? search : path.c_str());
        std::string text = found ? found->bytes : "";
        vorn_string_release_maybe(found);
        return without_root(text);
    };
    EXPECT_EQ(resolve("index.kiv"), "ROOT/lib/index.kiv");
    EXPECT_EQ(resolve("out/secret"), "ROOT/private/secret");
    EXPECT_EQ(resolve("./index.kiv"), "");
    EXPECT_EQ(resolve("../index.kiv"), "ROOT/www/index.kiv");
    EXPECT_EQ(resolve(root + "/www/out"), "ROOT/private");
    EXPECT_EQ(resolve("index.kiv", ""), "");
    EXPECT_EQ(resolve("tool.kiv"), "ROOT/lib/tool.kiv");
    EXPECT_EQ(resolve(std::string("tool.kiv\0x", 10)), "");
    EXPECT_EQ(resolve(std::string(5000, 'x')), "");
    EXPECT_EQ(resolve("tool.kiv", ("unknown://x:" + root + "/lib").c_str()), "ROOT/lib/tool.kiv");

    vorn_string* opened;
    FILE* file = kiv_fopen_with_path("tool.kiv", "r", path.c_str(), &opened);
    ASSERT_TRUE(file);
    fclose(file);
    EXPECT_EQ(without_root(opened->bytes), "ROOT/lib/tool.kiv");
    vorn_string_release(opened);
    EXPECT_EQ(kiv_fopen_with_path("tool.kiv", "r", ".", &opened), nullptr);
}

TEST_F(policy_test, expanded_paths) {
    auto expand = [&](const char* path, const char* base, int mode = VCWD_FILEPATH) {
        std::string folder = root + base;
        char* result = expand_filepath_with_mode(path, nullptr, folder.data(), folder.size(), mode);
        std::string text = result ? result : "null";
        _efree(result);
        return without_root(text);
    };
    EXPECT_EQ(expand("a/./b/../c", "/www"), "ROOT/www/a/c");
    EXPECT_EQ(expand("out/x", "/www"), "ROOT/private/x");
    EXPECT_EQ(expand("out/x", "/www", VCWD_EXPAND), "ROOT/www/out/x");
    EXPECT_EQ(expand("out/x", "/www", VCWD_REALPATH), "null");
    EXPECT_EQ(expand("", "/www"), "null");
    char out[KIV_MAXPATHLEN];
    EXPECT_EQ(without_root(expand_filepath("..", out)), "ROOT/www");
}

TEST_F(policy_test, primary_script) {
    const passwd* me = getpwuid(geteuid());
    if (!me) GTEST_SKIP() << "this account has no name";
    vorn_string* (*hook)(const char*, size_t) = std::exchange(
        vorn_resolve_path, [](const char* name, size_t length) { return kiv_resolve_path(name, length, "."); });
    std::string web = root + "/www", user_dir = "../..";
    auto open = [&](const char* uri, const std::string& translated) {
        zovu_globals.request_info.path_translated = _estrdup(translated.c_str());
        zovu_globals.request_info.request_uri = const_cast<char*>(uri);
        vorn_file_handle file{};
        int opened = kiv_fopen_primary_script(&file);
        std::string chosen = opened == SUCCESS ? zovu_globals.request_info.path_translated : "none";
        EXPECT_EQ(opened == SUCCESS, zovu_globals.request_info.path_translated != nullptr);
        if (opened == SUCCESS) vorn_file_handle_dtor(&file);
        _efree(std::exchange(zovu_globals.request_info.path_translated, nullptr));
        return without_root(chosen);
    };
    EXPECT_EQ(open("/x", root + "/lib/tool.kiv"), "ROOT/lib/tool.kiv");
    EXPECT_EQ(open("/x", root + "/lib/none.kiv"), "none");
    core_globals.doc_root = web.data();
    EXPECT_EQ(open("/index.kiv", root + "/lib/tool.kiv"), "ROOT/www/index.kiv");
    EXPECT_EQ(open("/sub/../index.kiv", ""), "ROOT/www/sub/../index.kiv");
    EXPECT_EQ(open("/../lib/tool.kiv", root + "/lib/tool.kiv"), "none");
    EXPECT_EQ(open("/~nobody-knows/index.kiv", ""), "none");
    core_globals.user_dir = user_dir.data();
    EXPECT_EQ(open("/~nobody-knows/index.kiv", root + "/lib/tool.kiv"), "ROOT/lib/tool.kiv");
    std::string home = std::string("/~") + me->pw_name;
    EXPECT_EQ(open(home.c_str(), root + "/lib/tool.kiv"), "none");
    user_dir = fs::relative(web, me->pw_dir);
    core_globals.user_dir = user_dir.data();
    EXPECT_EQ(open((home + "/index.kiv").c_str(), root + "/lib/tool.kiv"),
              without_root(std::string(me->pw_dir) + "/" + user_dir + "/index.kiv"));
    EXPECT_EQ(open((home + "/../lib/tool.kiv").c_str(), root + "/lib/tool.kiv"), "none");
    vorn_resolve_path = hook;
}

TEST_F(policy_test, passwords_in_urls) {
    struct {
        const char *url, *shown;
    } cases[] = {
        {"ftp://user:secret@host/a", "ftp://...@host/a"},
        {"ftp://u:p@ss@host/a@b", "ftp://...@host/a@b"},
        {"ftp://u:p/ss@host/", "ftp://...@host/"},
        {"ftp://me@host/", "ftp://..@host/"},
        {"http://host/a", "http://host/a"},
        {"a@b", "a@b"},
    };
    for (auto& c : cases) {
        std::string url = c.url;
        EXPECT_STREQ(kiv_strip_url_passwd(url.data()), c.shown);
    }
    EXPECT_STREQ(kiv_strip_url_passwd(nullptr), "");
}

TEST_F(policy_test, temporary_files) {
    std::string temporary = root + "/lib/", web = root + "/www";
    core_globals.sys_temp_dir = temporary.data();
    EXPECT_EQ(without_root(kiv_get_temporary_directory()), "ROOT/lib");

    auto make = [&](const char* folder, const char* prefix, uint32_t flags = 0) {
        vorn_string* name;
        int fd = kiv_open_temporary_fd_ex(folder, prefix, &name, flags);
        if (fd < 0) return std::string(name ? "a name" : "none");
        struct stat st;
        fstat(fd, &st);
        EXPECT_EQ(st.st_mode & 0777, 0600u);
        close(fd);
        std::string text = without_root(name->bytes);
        vorn_string_release(name);
        return text.substr(0, text.size() - 6);
    };
    EXPECT_EQ(make("../", "abc"), "ROOT/www/abc");
    EXPECT_EQ(make(nullptr, nullptr), "ROOT/lib/tmp.");
    EXPECT_EQ(make("nowhere", "abc", KIV_TMP_FILE_SILENT), "ROOT/lib/abc");
    EXPECT_EQ(engine_take_errors(), "");
    EXPECT_EQ(make("nowhere", "abc"), "ROOT/lib/abc");
    EXPECT_EQ(engine_take_errors(), "Unknown: file created in the system's temporary directory\n");
    EXPECT_EQ(make(nullptr, std::string(5000, 'x').c_str()), "none");

    core_globals.open_basedir = web.data();
    EXPECT_EQ(make(nullptr, "abc", KIV_TMP_FILE_OPEN_BASEDIR_CHECK), "none");
    EXPECT_NE(engine_take_errors().find("open_basedir restriction in effect"), std::string::npos);
    EXPECT_EQ(make(nullptr, "abc"), "ROOT/lib/abc");
}

} // namespace

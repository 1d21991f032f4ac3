#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utime.h>

#include "Vorn/vm/vorn_globals.h"
#include "streams.h"

namespace {

int stats;

kiv_stream* open_remote(kiv_stream_wrapper* wrapper, const char* path, const char*, int options, vorn_string**,
                        kiv_stream_context*) {
    kiv_stream_wrapper_log_error(wrapper, options, "first");
    kiv_stream_wrapper_log_error(wrapper, options, "%s", path);
    return nullptr;
}
int stat_remote(kiv_stream_wrapper*, const char* path, int, kiv_stream_statbuf* ssb, kiv_stream_context*) {
    ssb->st_size = ++stats;
    return std::strstr(path, "missing") ? -1 : 0;
}

constexpr kiv_stream_wrapper_ops remote_wops = {
    .stream_opener = open_remote, .url_stat = stat_remote, .label = "remote"};
kiv_stream_wrapper remote{&remote_wops, nullptr, 1};
constexpr kiv_stream_wrapper_ops poor_wops = {.label = "poor"};
kiv_stream_wrapper poor{&poor_wops, nullptr, 0};

struct Wrappers : stream_test {
    void SetUp() override {
        stream_test::SetUp();
        kiv_register_url_stream_wrapper("remote", &remote);
        kiv_register_url_stream_wrapper("poor", &poor);
    }
    void TearDown() override {
        kiv_unregister_url_stream_wrapper("remote");
        kiv_unregister_url_stream_wrapper("poor");
        stream_test::TearDown();
    }
    static kiv_stream_wrapper* locate(const char* path, int options = STREAM_REPORT_ERRORS) {
        return kiv_stream_locate_url_wrapper(path, nullptr, options);
    }
};

} // namespace

TEST_F(Wrappers, AreFoundByScheme) {
    kiv_stream_wrapper* files = &kiv_plain_files_wrapper;
    const struct {
        const char* path;
        kiv_stream_wrapper* wrapper;
        const char* path_to_open; // null: as it is
    } cases[] = {{"/etc/x", files, nullptr},
                 {"x:abc", files, nullptr},
                 {"file:///etc/x", files, "/etc/x"},
                 {"FILE://localhost//etc/x", files, "/etc/x"},
                 {"file://", files, "/"},
                 {"file://host/etc/x", nullptr, nullptr},
                 {"remote://a", &remote, nullptr},
                 {"REMOTE://a", &remote, nullptr},
                 {"data:,x", &kiv_stream_rfc2397_wrapper, nullptr},
                 {"nosuch://a", files, nullptr}};
    for (auto& c : cases) {
        const char* path_to_open;
        EXPECT_EQ(kiv_stream_locate_url_wrapper(c.path, &path_to_open, STREAM_REPORT_ERRORS), c.wrapper) << c.path;
        EXPECT_STREQ(path_to_open, c.path_to_open ? c.path_to_open : c.path);
    }
    EXPECT_EQ(warnings(),
              "remote host file access not supported, file://host/etc/x\n"
              "Unable to find the wrapper \"nosuch\" - did you forget to enable it when you configured KIV?\n");
    EXPECT_EQ(locate("remote://a", STREAM_IGNORE_URL), files);
    EXPECT_EQ(locate("/etc/x", STREAM_LOCATE_ONLY), nullptr);
}

TEST_F(Wrappers, ReachOtherHostsOnlyWhereAllowed) {
    EXPECT_EQ(locate("remote://a", STREAM_REPORT_ERRORS | STREAM_FOR_INCLUDE), nullptr);
    core_globals.allow_url_include = true;
    EXPECT_EQ(locate("remote://a", STREAM_REPORT_ERRORS | STREAM_FOR_INCLUDE), &remote);
    core_globals.allow_url_fopen = false;
    EXPECT_EQ(locate("remote://a"), nullptr);
    EXPECT_EQ(locate("remote://a", STREAM_SKIP_URL_PROTECTION), &remote);
    EXPECT_EQ(locate("poor://a"), &poor);
    EXPECT_EQ(warnings(), "remote:// wrapper is disabled in the server configuration by allow_url_include=0\n"
                          "remote:// wrapper is disabled in the server configuration by allow_url_fopen=0\n");
}

TEST_F(Wrappers, OfTheRequest) {
    vorn_string *file = vorn_string_init("file", false), *mine = vorn_string_init("mine", false);
    EXPECT_EQ(kiv_register_url_stream_wrapper_volatile(mine, &poor), SUCCESS);
    EXPECT_EQ(kiv_register_url_stream_wrapper_volatile(mine, &remote), FAILURE);
    EXPECT_EQ(locate("mine://x"), &poor);
    EXPECT_EQ(locate("x"), &kiv_plain_files_wrapper);
    EXPECT_EQ(kiv_unregister_url_stream_wrapper_volatile(file), SUCCESS);
    EXPECT_EQ(locate("x"), nullptr);
    kiv_register_url_stream_wrapper_volatile(file, &poor);
    EXPECT_EQ(locate("x"), &poor);
    EXPECT_EQ(locate("file:///x"), &poor);
    kiv_stream_free_request_tables();
    EXPECT_EQ(locate("file:///x"), &kiv_plain_files_wrapper);
    EXPECT_EQ(warnings(), "file:// wrapper is disabled in the server configuration\n");
    vorn_string_release(file);
    vorn_string_release(mine);
    for (const char* scheme : {"a_b", "a b", "a/", "remote"})
        EXPECT_EQ(kiv_register_url_stream_wrapper(scheme, &poor), FAILURE) << scheme;
}

TEST_F(Wrappers, ReportTheirFailuresOnce) {
    EXPECT_FALSE(open("remote://user:secret@host/x", "r"));
    EXPECT_FALSE(open("poor://a", "r"));
    EXPECT_FALSE(open("poor://a", "r", STREAM_REPORT_ERRORS | STREAM_URLS_ONLY));
    EXPECT_FALSE(_kiv_stream_opendir("poor://a", STREAM_REPORT_ERRORS, nullptr));
    EXPECT_FALSE(_kiv_stream_opendir("missing", STREAM_REPORT_ERRORS, nullptr));
    EXPECT_EQ(warnings(), "failed to open stream: first\nremote://user:secret@host/x\n"
                          "failed to open stream: wrapper does not support stream open\n"
                          "This function may only be used against URLs\n"
                          "failed to open dir: not implemented\n"
                          "failed to open dir: No such file or directory\n");
    EXPECT_FALSE(open("remote://a", "r", 0)); // whoever doesn't ask hears the wrapper itself
    EXPECT_EQ(warnings(), "first\nremote://a\n");
}

TEST_F(Wrappers, StatIsRemembered) {
    kiv_stream_statbuf ssb;
    auto size = [&](const char* path, int flags = 0) {
        return _kiv_stream_stat_path(path, flags, &ssb, nullptr) == 0 ? ssb.st_size : -1;
    };
    stats = 0;
    EXPECT_EQ(size("remote://a"), 1);
    EXPECT_EQ(size("remote://a"), 1);
    EXPECT_EQ(size("remote://a", STREAM_URL_STAT_LINK), 2);
    EXPECT_EQ(size("remote://a", STREAM_URL_STAT_NO_CACHE), 3);
    EXPECT_EQ(size("remote://missing"), -1);
    EXPECT_EQ(size("remote://a"), 1);
    store("a", "12345");
    EXPECT_EQ(size("a"), 5);
    store("a", "123");
    EXPECT_EQ(size("a"), 5);
    EXPECT_EQ(remote.wops->unlink, nullptr);
    EXPECT_EQ(kiv_plain_files_wrapper.wops->unlink(&kiv_plain_files_wrapper, "a", 0, nullptr), 1);
    EXPECT_EQ(size("a"), -1);
}

static const kiv_stream_wrapper_ops& plain = *kiv_plain_files_wrapper.wops;

TEST_F(Wrappers, Folders) {
    for (const std::string& path : {std::string("a/b/c"), std::string("a/b/d//e/"), "file://" + root + "/a/f"})
        EXPECT_EQ(_kiv_stream_mkdir(path.c_str(), 0755, STREAM_MKDIR_RECURSIVE | STREAM_REPORT_ERRORS, nullptr), 1)
            << path;
    EXPECT_EQ(_kiv_stream_mkdir("a/b/c", 0755, STREAM_MKDIR_RECURSIVE | STREAM_REPORT_ERRORS, nullptr), 0);
    EXPECT_EQ(_kiv_stream_mkdir("x/y", 0755, STREAM_REPORT_ERRORS, nullptr), 0);
    EXPECT_EQ(warnings(), "File exists\nNo such file or directory\n");
    EXPECT_TRUE(std::filesystem::is_directory("a/b/d/e"));

    for (int i = 0; i < 25; ++i) store("a/" + std::to_string(100 + i), "");
    vorn_string** names;
    int count = _kiv_stream_scandir("a", &names, nullptr, kiv_stream_dirent_alphasortr);
    ASSERT_EQ(count, 29);
    EXPECT_EQ(vorn_view(names[0]), "f");
    EXPECT_EQ(vorn_view(names[28]), ".");
    for (int i = 0; i < count; ++i) vorn_string_release(names[i]);
    _efree(names);

    kiv_stream* dir = _kiv_stream_opendir("a/b/d", 0, nullptr);
    kiv_stream_dirent entry;
    int entries = 0;
    while (_kiv_stream_readdir(dir, &entry)) ++entries;
    _kiv_stream_seek(dir, 0, SEEK_SET);
    while (_kiv_stream_readdir(dir, &entry)) ++entries;
    EXPECT_EQ(entries, 6);
    kiv_stream_close(dir);

    EXPECT_EQ(_kiv_stream_rmdir("a/b/c", 0, nullptr), 1);
    EXPECT_EQ(_kiv_stream_rmdir("a/b", 0, nullptr), 0);
    EXPECT_EQ(warnings(), "Directory not empty\n");
}

TEST_F(Wrappers, RenamesAcrossFileSystems) {
    std::string elsewhere = "/dev/shm/kiv-" + std::to_string(getpid());
    struct stat here, there;
    if (stat(".", &here) != 0 || stat("/dev/shm", &there) != 0 || here.st_dev == there.st_dev) GTEST_SKIP();
    store("a", "moved");
    chmod("a", 0640);
    kiv_stream_statbuf ssb;
    EXPECT_EQ(_kiv_stream_stat_path("a", 0, &ssb, nullptr), 0);
    EXPECT_EQ(plain.rename(&kiv_plain_files_wrapper, "a", elsewhere.c_str(), 0, nullptr), 1);
    EXPECT_EQ(stored(elsewhere), "moved");
    EXPECT_EQ(stat(elsewhere.c_str(), &there), 0);
    EXPECT_EQ(there.st_mode & 0777, 0640u);
    EXPECT_EQ(_kiv_stream_stat_path("a", 0, &ssb, nullptr), -1); // not from the cache
    unlink(elsewhere.c_str());
    EXPECT_EQ(plain.rename(&kiv_plain_files_wrapper, "missing", "b", 0, nullptr), 0);
    EXPECT_EQ(warnings(), "No such file or directory\n");
}

TEST_F(Wrappers, Metadata) {
    auto change = [](const char* path, int option, auto value) {
        return plain.metadata(&kiv_plain_files_wrapper, path, option, &value, nullptr);
    };
    struct stat st;
    EXPECT_EQ(plain.metadata(&kiv_plain_files_wrapper, "new", STREAM_META_TOUCH, nullptr, nullptr), 1);
    EXPECT_EQ(change("new", STREAM_META_TOUCH, utimbuf{100, 200}), 1);
    EXPECT_EQ(change("new", STREAM_META_ACCESS, int64_t{0600}), 1);
    EXPECT_EQ(stat("new", &st), 0);
    EXPECT_EQ(st.st_atime, 100);
    EXPECT_EQ(st.st_mtime, 200);
    EXPECT_EQ(st.st_mode & 0777, 0600u);
    char nobody[] = "no such user";
    EXPECT_EQ(plain.metadata(&kiv_plain_files_wrapper, "new", STREAM_META_OWNER_NAME, nobody, nullptr), 0);
    EXPECT_EQ(plain.metadata(&kiv_plain_files_wrapper, "x/y", STREAM_META_TOUCH, nullptr, nullptr), 0);
    EXPECT_EQ(change("missing", STREAM_META_ACCESS, int64_t{0600}), 0);
    EXPECT_EQ(change("new", 77, 0), 0);
    EXPECT_EQ(warnings(), "Unable to find uid for no such user\n"
                          "Unable to create file x/y because No such file or directory\n"
                          "Operation failed: No such file or directory\nUnknown option 77 for stream_metadata\n");
}

// The virtual working directory: how paths resolve, and what the cache keeps of them.
#include "Vorn/runtime/vorn_virtual_cwd.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Vorn/base/vorn_alloc.h"

namespace fs = std::filesystem;

namespace {

// What the path gives in the directory; where it fails, the number of the error.
std::string resolve(const std::string& directory, const std::string& path, int mode) {
    // The state owns its copy of the directory, and resolving may put another string in its place.
    // So whatever is there at the end is freed.
    vorn_cwd_state state{_estrndup(directory.data(), directory.size()), directory.size()};
    errno = 0;
    int failed = virtual_file_ex(&state, path.c_str(), nullptr, mode);
    std::string result = failed ? std::to_string(errno) : std::string(state.cwd, state.cwd_length);
    // A failed call must leave the directory as it was.
    EXPECT_TRUE(!failed || state.cwd == directory);
    _efree(state.cwd);
    return result;
}

// Copies and frees a string handed over by the function under test. Null becomes the word "null",
// so a failure can be compared like a path.
std::string take(char* text) {
    std::string result = text ? text : "null";
    _efree(text);
    return result;
}

const std::string missing = std::to_string(ENOENT), too_long = std::to_string(ENAMETOOLONG);

// A folder of its own as virtual directory, with the cache on and empty.
struct VirtualCwd : testing::Test {
    // The temporary folder may itself lie behind a link. Without its canonical form resolved paths
    // would not begin with root.
    std::string root = fs::canonical(fs::temp_directory_path()) / "kiv-XXXXXX";

    void SetUp() override {
        ASSERT_TRUE(mkdtemp(root.data()));
        fs::create_directories(root + "/dir/sub");
        std::ofstream(root + "/dir/file") << "text";
        // The links cover the different kinds of target: relative, relative through the parent
        // folder, absolute, missing, and one that leads out of the test folder.
        fs::create_symlink("dir", root + "/link");
        fs::create_symlink("../dir/sub", root + "/dir/up");
        fs::create_symlink(root + "/dir/file", root + "/far");
        fs::create_symlink("nowhere", root + "/broken");
        fs::create_symlink("/", root + "/root");
        ASSERT_EQ(virtual_chdir(root.c_str()), 0);
        cwd_globals.cache_size_limit = 1 << 20;
    }
    void TearDown() override {
        // The limit and the lifetime are global and some tests change them, so both are set back.
        // Deactivating and activating again gives up the virtual directory before its folder is
        // removed.
        realpath_cache_clean();
        cwd_globals.cache_size_limit = 0;
        cwd_globals.cache_ttl = 120;
        virtual_cwd_deactivate();
        virtual_cwd_activate();
        fs::remove_all(root);
    }
    // Shortens the test folder to "~", so root + "/dir" reads "~/dir". Error numbers and paths
    // outside the folder come back unchanged.
    std::string in_root(std::string_view path, int mode) {
        std::string result = resolve(root, std::string(path), mode);
        return result.starts_with(root) ? "~" + result.substr(root.size()) : result;
    }
    // Time 0 lies before the expiry of an entry, so this asks only whether it is there, whatever
    // its age.
    bool is_cached(const std::string& path) { return realpath_cache_lookup(path.c_str(), path.size(), 0); }
};

} // namespace

// VCWD_EXPAND works on the text alone; none of these paths has to exist. Above "/" there is
// nothing, so surplus ".." parts vanish there, but they are kept at the front of a relative path:
// in "a/../../b" the first one cancels a and the second stays, giving "../b".
TEST_F(VirtualCwd, FoldsWithoutLooking) {
    const struct {
        const char *directory, *path, *result;
    } cases[] = {
        {"", "/a/b/../c", "/a/c"},  {"", "/a/./b//c/", "/a/b/c/"},
        {"", "/a/b/.", "/a/b"},     {"", "/..", "/"},
        {"", "/a/b/../../..", "/"}, {"", "//", "/"},
        {"", "a/../../b", "../b"},  {"", "../../x/../y", "../../y"},
        {"", "a/..", "."},          {"", "a/../..", ".."},
        {"/x", "a", "/x/a"},        {"/x/", "../b", "/b"},
        {"/x", "/a", "/a"},         {"/x", "..a/.b", "/x/..a/.b"},
    };
    for (auto& c : cases) EXPECT_EQ(resolve(c.directory, c.path, VCWD_EXPAND), c.result) << c.path;
}

TEST_F(VirtualCwd, FollowsLinks) {
    const struct {
        const char* path;
        // VCWD_FILEPATH accepts parts that do not exist, VCWD_REALPATH refuses them. A file used
        // as a folder fails in both, even if ".." follows. The first mode also keeps a slash at
        // the end, the second drops it.
        std::string as_far_as_possible, existing;
    } cases[] = {
        {"link/file", "~/dir/file", "~/dir/file"},
        {"link/up/", "~/dir/sub/", "~/dir/sub"},
        {"link/up/../file", "~/dir/file", "~/dir/file"},
        {"far", "~/dir/file", "~/dir/file"},
        {"root/", "/", "/"},
        {"root/..", "/", "/"},
        {"link/new/er", "~/dir/new/er", missing},
        {"new/../link", "~/dir", missing},
        {"broken", "~/nowhere", missing},
        {"far/", missing, missing},
        {"dir/file/..", missing, missing},
        {"dir/file/x", missing, missing},
    };
    for (int round = 0; round < 2; ++round) // the second finds answers in the cache
        for (auto& c : cases) {
            // Both modes share one cache, so what one of them leaves there must not change the
            // answer of the other.
            EXPECT_EQ(in_root(c.path, VCWD_FILEPATH), c.as_far_as_possible) << c.path;
            EXPECT_EQ(in_root(c.path, VCWD_REALPATH), c.existing) << c.path;
        }
}

TEST_F(VirtualCwd, RelativeResultsWithoutADirectory) {
    fs::path before = fs::current_path();
    // With no directory given, relative paths start at the directory of the process, so that one
    // has to change.
    fs::current_path(root + "/dir");
    EXPECT_EQ(resolve("", "../link/up", VCWD_REALPATH), "../dir/sub");
    EXPECT_EQ(realpath_cache_size(), 0); // they mean something else elsewhere
    // The link far has an absolute target, which makes the result absolute too.
    EXPECT_EQ(resolve("", "../far", VCWD_REALPATH), root + "/dir/file");
    // The process must be out of the folder before TearDown removes it.
    fs::current_path(before);
}

TEST_F(VirtualCwd, FollowsThirtyTwoLinks) {
    // Link 0 leads to dir and each other one to the number below. From 31 that is 32 links, the
    // most that are followed; from 32 it is 33, one too many.
    for (int i = 0; i < 33; ++i) fs::create_symlink(i ? std::to_string(i - 1) : "dir", root + "/" + std::to_string(i));
    // The limit on links has to be the same with the cache off and on.
    for (int64_t limit : {0, 1 << 20}) {
        cwd_globals.cache_size_limit = limit;
        EXPECT_EQ(in_root("32", VCWD_REALPATH), missing);
        EXPECT_EQ(in_root("31", VCWD_REALPATH), "~/dir");
    }
    // A link to itself uses up the permitted number and then fails, even in the mode that accepts
    // missing parts.
    fs::create_symlink("loop", root + "/loop");
    EXPECT_EQ(in_root("loop", VCWD_FILEPATH), missing);
}

TEST_F(VirtualCwd, Lengths) {
    EXPECT_EQ(resolve("/", "", VCWD_EXPAND), std::to_string(EINVAL));
    // The longest result is 4094 characters, slash included; one more is refused.
    EXPECT_EQ(resolve("", "/" + std::string(4093, 'a'), VCWD_EXPAND).size(), 4094u);
    EXPECT_EQ(resolve("", "/" + std::string(4094, 'a'), VCWD_EXPAND), too_long);
    // Each part would fit alone, but together they make 1 + 3000 + 1 + 2000 = 5002 characters.
    EXPECT_EQ(resolve("/" + std::string(3000, 'd'), std::string(2000, 'a'), VCWD_EXPAND), too_long);
    std::string deep;
    while (deep.size() < 4000) deep += "a/";
    // 2000 nested folders are fine, since only the length counts.
    EXPECT_EQ(resolve("", "/" + deep, VCWD_EXPAND), "/" + deep);

    // Short with its link, too long without.
    std::string name(250, 'd'), folder = root;
    fs::path before = fs::current_path();
    fs::current_path(root);
    for (int i = 0; i < 15; ++i) {
        // Stepping into each new folder lets the calls work with one short name at a time while
        // the full path grows by 251 characters a round.
        folder += "/" + name;
        fs::create_directory(name);
        fs::current_path(name);
    }
    fs::current_path(before);
    fs::create_symlink(folder, root + "/deep");
    // The "~" counts 1, the 15 folders 251 each with their slash, and the last part 101, which
    // makes 3867. With 400 x's the resolved path passes the limit, although the path as given is
    // short.
    EXPECT_EQ(in_root("deep/" + std::string(100, 'x'), VCWD_FILEPATH).size(), 1 + 15 * 251 + 101u);
    EXPECT_EQ(in_root("deep/" + std::string(400, 'x'), VCWD_FILEPATH), too_long);
}

TEST_F(VirtualCwd, CacheKeepsWhatExists) {
    // The keys are paths as they were asked for, not folded, which is why "/./dir" is looked up
    // below. Each folder on the way gets an entry as well.
    in_root("./dir/file", VCWD_REALPATH);
    for (const char* path : {"", "/./dir", "/./dir/file"}) EXPECT_TRUE(is_cached(root + path)) << path;
    realpath_cache_bucket* entry = realpath_cache_lookup((root + "/./dir").c_str(), root.size() + 6, 0);
    EXPECT_EQ(entry->realpath, root + "/dir");
    EXPECT_TRUE(entry->is_dir);

    int64_t size = realpath_cache_size();
    realpath_cache_del((root + "/./dir").c_str(), root.size() + 6);
    EXPECT_FALSE(is_cached(root + "/./dir"));
    // An entry counts 48 bytes plus both its texts with their closing zero: "/./dir" adds 6 + 1 to
    // the length of root, "/dir" adds 4 + 1.
    EXPECT_EQ(size - realpath_cache_size(), int64_t(48 + root.size() + 7 + root.size() + 5));
    realpath_cache_clean();
    EXPECT_EQ(realpath_cache_size(), 0);

    // Both calls succeed but pass through something missing, and such answers are not kept.
    // Otherwise the last check, which demands an existing file, could be met from the cache.
    in_root("broken", VCWD_FILEPATH);
    in_root("new/../dir", VCWD_FILEPATH);
    EXPECT_FALSE(is_cached(root + "/broken"));
    EXPECT_FALSE(is_cached(root + "/new/../dir"));
    EXPECT_EQ(in_root("broken", VCWD_REALPATH), missing);
}

TEST_F(VirtualCwd, SwitchedLink) {
    in_root("link/file", VCWD_REALPATH);
    EXPECT_TRUE(is_cached(root + "/dir/file")); // or each file behind a link would cost a look at every folder above it
    // The old answer is known at this point. Once the link leads to next, the same path must give
    // the new target and not the remembered one.
    EXPECT_EQ(in_root("link/up", VCWD_REALPATH), "~/dir/sub");
    fs::create_directories(root + "/next/up");
    fs::remove(root + "/link");
    fs::create_symlink("next", root + "/link");
    EXPECT_EQ(in_root("link/up", VCWD_REALPATH), "~/next/up");
}

TEST_F(VirtualCwd, FolderInAFilesPlace) {
    in_root("dir/file", VCWD_REALPATH);
    int64_t size = realpath_cache_size();
    // The cache knows dir/file as a file, so nothing can lie below it. The failed attempt adds no
    // entry either.
    EXPECT_EQ(in_root("dir/file/x", VCWD_REALPATH), missing);
    EXPECT_EQ(realpath_cache_size(), size); // the file is remembered once
    // The remembered entry still calls this a file. It has to be checked again before a path below
    // it is refused.
    fs::remove(root + "/dir/file");
    fs::create_directory(root + "/dir/file");
    EXPECT_EQ(in_root("far/x", VCWD_FILEPATH), "~/dir/file/x"); // by a link to it, too
    EXPECT_EQ(in_root("dir/file/x", VCWD_FILEPATH), "~/dir/file/x");
}

TEST_F(VirtualCwd, CacheLimitAndAge) {
    // 0 turns the cache off. 50 is too little for an entry, which takes 48 bytes and its two
    // texts. The path must resolve in both cases, just without being kept.
    for (int64_t limit : {0, 50}) {
        cwd_globals.cache_size_limit = limit;
        EXPECT_EQ(in_root("dir", VCWD_REALPATH), "~/dir");
        EXPECT_EQ(realpath_cache_size(), 0);
    }
    cwd_globals.cache_size_limit = 1 << 20;
    in_root("dir", VCWD_REALPATH);
    std::string path = root + "/dir";
    time_t now = std::time(nullptr);
    // With a lifetime of 120 seconds the entry is valid at 119 and gone at 130. The gap leaves
    // room for the clock to move on between the calls.
    EXPECT_TRUE(realpath_cache_lookup(path.c_str(), path.size(), now + 119));
    EXPECT_FALSE(realpath_cache_lookup(path.c_str(), path.size(), now + 130));
    EXPECT_FALSE(is_cached(path)); // it was dropped

    for (int64_t ttl : {int64_t{0}, INT64_MAX}) { // for ever
        // An entry keeps the expiry it was made with, so the old one has to go before a new
        // lifetime can show. Adding the time to INT64_MAX would overflow, so that value needs care
        // of its own.
        realpath_cache_clean();
        cwd_globals.cache_ttl = ttl;
        in_root("dir", VCWD_REALPATH);
        EXPECT_TRUE(realpath_cache_lookup(path.c_str(), path.size(), now + 1'000'000));
    }
}

TEST_F(VirtualCwd, Directory) {
    // The directory is stored with its links resolved, which is why ".." leads from here to dir
    // and not to root.
    EXPECT_EQ(virtual_chdir("link/sub"), 0);
    EXPECT_EQ(take(virtual_getcwd(nullptr, 0)), root + "/dir/sub");
    EXPECT_EQ(virtual_chdir("../file"), -1);
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_EQ(virtual_chdir("../new"), -1);
    char buffer[VCWD_PATH_MAX];
    // The two failed changes have left the directory alone.
    EXPECT_STREQ(virtual_getcwd(buffer, sizeof buffer), (root + "/dir/sub").c_str());
    // "/dir/sub" has 8 characters, so the second size fits the text but not its closing zero.
    for (size_t size : {size_t{0}, root.size() + 8}) {
        errno = 0;
        EXPECT_EQ(virtual_getcwd(buffer, size), nullptr);
        EXPECT_EQ(errno, ERANGE);
    }
    virtual_cwd_deactivate();
    EXPECT_EQ(virtual_getcwd(nullptr, 0), nullptr);

    // Being static, the string can be used by a lambda that captures nothing and so can pass as a
    // plain function pointer.
    static std::string changed;
    auto change = [](const char* path) {
        changed = path;
        return 7;
    };
    // The callback gets the folder part of the path, and its return value is passed on. A path
    // without a folder gives -1, an empty one 1.
    EXPECT_EQ(virtual_chdir_file("/a/b/c.kiv", change), 7);
    EXPECT_EQ(changed, "/a/b");
    EXPECT_EQ(virtual_chdir_file("/c.kiv", change), 7);
    EXPECT_EQ(changed, "/");
    EXPECT_EQ(virtual_chdir_file("c.kiv", change), -1);
    EXPECT_EQ(virtual_chdir_file("", change), 1);
}

TEST_F(VirtualCwd, RealPaths) {
    char* path;
    EXPECT_EQ(virtual_filepath("far", &path), 0);
    EXPECT_EQ(take(path), root + "/dir/file");
    // A folder is not accepted as a file, but the path is set even so and has to be freed.
    EXPECT_NE(virtual_filepath("link", &path), 0);
    _efree(path);

    char buffer[VCWD_PATH_MAX];
    EXPECT_STREQ(virtual_realpath("link", buffer), (root + "/dir").c_str());
    EXPECT_EQ(virtual_realpath("new", buffer), nullptr);
    // With null for the buffer the result is allocated, and take frees it. This function resolves
    // from the directory of the process, not from the virtual one.
    EXPECT_EQ(take(vare_realpath((root + "/link/up/").c_str(), nullptr)), root + "/dir/sub");
    EXPECT_EQ(take(vare_realpath("link", nullptr)), "null"); // from the process's directory
    EXPECT_EQ(take(vare_realpath("", nullptr)), fs::current_path());
}

TEST_F(VirtualCwd, FileFunctions) {
    // The mask would take away write permission for group and others; 0640 has neither, so the
    // mode arrives unchanged.
    umask(022);
    int fd = virtual_open("link/new", O_CREAT | O_WRONLY, 0640);
    ASSERT_GE(fd, 0);
    close(fd);
    struct stat st;
    // The file was created through link and is found in dir, where the link leads.
    EXPECT_EQ(virtual_stat("dir/new", &st), 0);
    EXPECT_EQ(st.st_mode & 0777, 0640u);
    EXPECT_EQ(virtual_lstat("link", &st), 0);
    EXPECT_TRUE(S_ISLNK(st.st_mode));
    EXPECT_EQ(virtual_rename("dir/new", "dir/old"), 0);
    EXPECT_EQ(virtual_access("dir/new", F_OK), -1);
    EXPECT_EQ(virtual_access("dir/old", F_OK), 0);
    EXPECT_EQ(virtual_unlink("dir/old"), 0);
    EXPECT_EQ(virtual_mkdir("dir/folder", 0700), 0);
    EXPECT_EQ(virtual_rmdir("dir/folder"), 0);
    EXPECT_EQ(virtual_fopen("", "r"), nullptr);
    FILE* file = virtual_fopen("dir/file", "r");
    ASSERT_TRUE(file);
    fclose(file);
    DIR* directory = virtual_opendir("link");
    ASSERT_TRUE(directory);
    closedir(directory);

    // Giving files to another owner normally needs root, so for other users the test ends here.
    if (geteuid() != 0) return;
    // The last argument picks the link itself: its owner becomes 1, while the file it leads to
    // still belongs to 0.
    EXPECT_EQ(virtual_chown("far", 1, 1, true), 0);
    EXPECT_EQ(virtual_stat("far", &st), 0);
    EXPECT_EQ(st.st_uid, 0u);
    EXPECT_EQ(virtual_lstat("far", &st), 0);
    EXPECT_EQ(st.st_uid, 1u);
}

TEST_F(VirtualCwd, CommandsRunInTheDirectory) {
    // The command goes through a shell, where the quote in this name would end a quoted string
    // unless it is escaped.
    fs::create_directory(root + "/it's");
    ASSERT_EQ(virtual_chdir("it's"), 0);
    FILE* pipe = virtual_popen("pwd", "r");
    char line[VCWD_PATH_MAX] = "";
    EXPECT_TRUE(fgets(line, sizeof line, pipe));
    EXPECT_EQ(pclose(pipe), 0);
    EXPECT_EQ(line, root + "/it's\n");
}

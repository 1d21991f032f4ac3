// Settings of folders and hosts, and raw lookups.
#include <filesystem>
#include <fstream>

#include "host.h"

namespace {

// Loads the text below as the configuration and registers two directives on top of it. The helpers
// activate the settings of one folder or host, read t.where and put everything back, so lookups
// don't influence each other.
struct configuration_test : host_test {
    // The headings vary on purpose: a folder with and without a closing slash, blanks around the
    // sign, a host in mixed case. The setting below [more] still belongs to the folder before it,
    // while [Hosts and Paths] ends the host's section. The array is writable because ini_entries
    // takes a plain char pointer.
    static inline char settings[] = R"(
[Paths and Directories]
t.where = everywhere
[Hosting]
t.number = 42
t.list[] = a
t.list[7] = b
[PATH=/srv/a/]
t.where = a
[PATH = /srv/a/b]
t.where = b
[more]
t.kept = by b
[HOST=WWW.Example.ORG]
t.where = host
extension = of the host
[HOST intranet]
t.where = intranet
[Hosts and Paths]
t.kept = by all
)";
    static constexpr int module_number = 900;

    void SetUp() override {
        host_test::SetUp();
        // host_test::SetUp empties the module record, so these fields are set after it, and before
        // kiv_config_startup reads them.
        zovu_module_record.kiv_ini_ignore = 1;
        zovu_module_record.ini_entries = settings;
        kiv_config_startup();
        // Has to be in place before the directives are registered, since registration looks up the
        // configured values: t.where then starts as "everywhere" and not as its default,
        // "nowhere".
        vorn_directive_lookup_hook = cfg_get_entry_ex;
        const vorn_ini_entry_def directives[] = {ini_entry("t.where", "nowhere", INI_SYSTEM),
                                                 ini_entry("t.kept", "", INI_SYSTEM), ini_table_end};
        vorn_register_ini_entries(directives, module_number);
    }
    void TearDown() override {
        // Undoes SetUp backwards: changed values are restored while their directives exist, and
        // the hook goes before the configuration that it looks into.
        vorn_ini_deactivate();
        vorn_unregister_ini_entries(module_number);
        vorn_directive_lookup_hook = nullptr;
        kiv_config_shutdown();
        host_test::TearDown();
    }

    static std::string where() {
        // Copied before the deactivation, which may release the text that the returned pointer
        // refers to.
        std::string found = vorn_ini_string("t.where", 7, 0);
        vorn_ini_deactivate();
        return found;
    }
    static std::string at_path(std::string_view path) {
        kiv_ini_activate_per_dir_config(path.data(), path.size());
        return where();
    }
    static std::string at_host(std::string_view host) {
        kiv_ini_activate_per_host_config(host.data(), host.size());
        return where();
    }
};

TEST_F(configuration_test, sections) {
    EXPECT_TRUE(kiv_ini_has_per_dir_config() && kiv_ini_has_per_host_config());
    // Only what ends in a slash counts as a folder: "/srv/a" is an entry of /srv, while
    // "/srv/a/index" lies in /srv/a. The deeper folder wins, and "/srv/ab/" shows that a common
    // beginning is not enough.
    const std::pair<const char*, const char*> paths[] = {
        {"/srv/", "everywhere"}, {"/srv/a", "everywhere"}, {"/srv/a/", "a"},           {"/srv/a/index", "a"},
        {"/srv/a/b/", "b"},      {"/srv/a/b/c/d", "b"},    {"/srv/ab/", "everywhere"}, {"", "everywhere"},
    };
    for (auto [path, expected] : paths) EXPECT_EQ(at_path(path), expected) << path;
    EXPECT_EQ(at_host("www.example.org"), "host");
    EXPECT_EQ(at_host("example.org"), "everywhere");
    EXPECT_EQ(at_host("intranet"), "intranet");
    EXPECT_STREQ(vorn_ini_string("t.kept", 6, 0), "by all"); // a section has ended

    kiv_ini_activate_per_dir_config("/srv/a/b/", 9);
    EXPECT_STREQ(vorn_ini_string("t.kept", 6, 0), "by b"); // an ordinary section doesn't end a folder's
}

// What stands below a heading counts for all, unless that names a folder or a host.
TEST_F(configuration_test, headings) {
    auto counts_for_all = [](const std::string& heading) {
        // Static, because the module record goes on pointing into the text after the lambda
        // returns.
        static std::string text;
        text = "[" + heading + "]\nt.below = 1\n";
        kiv_config_shutdown();
        zovu_module_record.ini_entries = text.data();
        kiv_config_startup();
        return cfg_get_entry("t.below", 7) != nullptr;
    };
    for (const char* heading : {"Path", "Path Settings", "Paths / URLs", "Paths/URLs", "Path / URL", "Host", "Hosting",
                                "Hosts and Paths", "Host names and ports"})
        EXPECT_TRUE(counts_for_all(heading)) << heading;
    // A setting below any of these must stay out of the common table, or it would apply to every
    // site. That holds even for a folder without a slash, a variable that isn't set, and two hosts
    // in one heading.
    for (const char* heading :
         {"PATH=/srv", "PATH /srv", "path/srv", "PATH /srv/our site", "PATH=srv", "PATH: /srv", "PATH ${T_NOT_SET}",
          "HOST=intranet", "HOST intranet ", "HOSTwww.example.org", "HOST a.example b.example"})
        EXPECT_FALSE(counts_for_all(heading)) << heading;
}

TEST_F(configuration_test, lookups) {
    int64_t number;
    double real;
    char* text;
    EXPECT_EQ(cfg_get_long("t.number", &number), SUCCESS);
    EXPECT_EQ(number, 42);
    EXPECT_EQ(cfg_get_double("t.number", &real), SUCCESS);
    EXPECT_EQ(real, 42);
    EXPECT_EQ(cfg_get_string("t.number", &text), SUCCESS);
    EXPECT_STREQ(text, "42");
    EXPECT_EQ(cfg_get_long("t.unknown", &number), FAILURE);
    // A failed lookup stores 0 and doesn't leave the 42 of the call above.
    EXPECT_EQ(number, 0);
    EXPECT_EQ(cfg_get_string("t.list", &text), FAILURE);
    const vorn_array* list = cfg_get_entry("t.list", 6)->arr;
    // The entry without an index got 0, and the explicit 7 was kept.
    EXPECT_EQ(vorn_view(vorn_hash_index_find(list, 0)->str), "a");
    EXPECT_EQ(vorn_view(vorn_hash_index_find(list, 7)->str), "b");
}

TEST_F(configuration_test, the_file_of_a_folder) {
    namespace fs = std::filesystem;
    fs::path folder = fs::temp_directory_path() / ("kiv-" + std::to_string(getpid()));
    // A folder with the name of a settings file: it exists, but can't be read as one.
    fs::create_directories(folder / "folder.ini");
    std::ofstream(folder / "own.ini") << "t.where = own\nextension = never loaded\n";
    std::ofstream(folder / "broken.ini") << "t.where = (";
    vorn_array table;
    vorn_hash_init(&table, 8, config_vval_dtor, true);
    auto read = [&](const char* name) { return kiv_parse_user_ini_file(folder.c_str(), name, &table); };
    EXPECT_EQ(read("own.ini"), SUCCESS);
    // Parsing only fills the table; this call applies it to the directives.
    kiv_ini_activate_config(&table, INI_SYSTEM, VORN_INI_STAGE_PERDIR_FILE);
    EXPECT_EQ(where(), "own");
    for (const char* name : {"missing.ini", "folder.ini", "broken.ini"}) EXPECT_EQ(read(name), FAILURE) << name;
    EXPECT_FALSE(kiv_ini_is_cut_off); // or a faulty line of one site would stop all others
    vorn_hash_destroy(&table);
    fs::remove_all(folder);
}

} // namespace

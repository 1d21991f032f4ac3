// What the cache of compiled patterns keeps, and for how long.
#include <gtest/gtest.h>

#include "Vorn/runtime/vorn_modules.h"
#include "ext/pcre/kiv_pcre.h"
#include "tests/native/engine.h"

extern "C" vorn_module_entry pcre_module;

namespace {

// Set while the globals are initialized, before any test runs, so the module's startup is in place
// by the time a pattern is compiled.
const bool started = engine_at_startup([] { vorn_startup_module(&pcre_module); });

// The entry belongs to the cache and comes without a count for the caller. Whoever needs it beyond
// the next compile has to take one with kiv_pcre_pce_incref.
pcre_cache_entry* compile(const std::string& pattern) {
    vorn_string* text = vorn_string_init(pattern);
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache(text);
    vorn_string_release(text);
    return entry;
}
bool is_cached(std::string_view pattern) {
    return vorn_hash_str_exists(&pcre_globals.cache, pattern.data(), pattern.size());
}

} // namespace

TEST(PatternCache, DropsTheOldestThatNobodyUses) {
    ASSERT_TRUE(started);
    vorn_hash_clean(&pcre_globals.cache);
    pcre_cache_entry* held = compile("/held/");
    kiv_pcre_pce_incref(held);
    // With /held/ this makes 4095 + 1 = 4096 entries, a full cache. The next pattern drops 512 of
    // them; /held/ is the oldest but in use, so it is passed over and /1/ to /512/ go.
    for (int i = 1; i < 4096; ++i) compile("/" + std::to_string(i) + "/");
    EXPECT_EQ(pcre_globals.cache.count, 4096);
    compile("/new/");
    EXPECT_EQ(pcre_globals.cache.count, 4096 - 512 + 1);
    EXPECT_EQ(compile("/held/"), held);
    EXPECT_FALSE(is_cached("/512/"));
    EXPECT_TRUE(is_cached("/513/"));
    EXPECT_TRUE(is_cached("/new/"));
    kiv_pcre_pce_decref(held);
}

TEST(PatternCache, NextRequestTakesBackWhatAFatalErrorLeft) {
    pcre_cache_entry* entry = compile("/(a)/");
    kiv_pcre_pce_incref(entry);
    pcre2_match_data* shared = kiv_pcre_create_match_data(1, entry->re);
    // The shared block is taken, so a second caller gets another one. Only that one is freed: the
    // shared block and the count on the entry stay taken, as after a request that broke off, and
    // request_startup has to reset both.
    pcre2_match_data* other = kiv_pcre_create_match_data(1, entry->re);
    EXPECT_NE(other, shared);
    kiv_pcre_free_match_data(other);
    pcre_module.request_startup(MODULE_PERSISTENT, 0);
    EXPECT_EQ(compile("/(a)/"), entry);
    EXPECT_EQ(entry->refcount, 0);
    EXPECT_EQ(kiv_pcre_create_match_data(0, entry->re), shared);
    kiv_pcre_free_match_data(shared);
}

TEST(PatternCache, CallersThatMatchThemselves) {
    vorn_string* regex = vorn_string_init("/(b)(c)?/i");
    // options starts as 1 to show that the call overwrites it.
    uint32_t groups, options = 1, compile_options;
    pcre2_code* re = pcre_get_compiled_regex(regex, &groups, &options);
    ASSERT_NE(re, nullptr);
    EXPECT_EQ(groups, 2);
    EXPECT_EQ(options, 0);
    EXPECT_EQ(pcre_get_compiled_regex_ex(regex, nullptr, nullptr, &compile_options), re);
    EXPECT_EQ(compile_options, PCRE2_CASELESS);
    pcre2_match_data* data = kiv_pcre_create_match_data(groups, re);
    // The result is one more than the highest group that matched: "Bc" as a whole, "B" and "c"
    // make 3.
    EXPECT_EQ(pcre2_match(re, reinterpret_cast<PCRE2_SPTR>("aBc"), 3, 0, options, data, kiv_pcre_mctx()), 3);
    kiv_pcre_free_match_data(data);
    vorn_string_release(regex);
}

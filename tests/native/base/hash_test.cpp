// The ordered table: forms, growth, insertion, lookup, deletion, emptying.
#include <gtest/gtest.h>

#include <string>

#include "Vorn/base/vorn_hash.h"

namespace {

vval number(int64_t n) {
    vval v{};
    v.set_long(n);
    return v;
}

// "0=1 a=2" with a leading "p " for the packed form; holes don't show.
std::string show(const vorn_array* t) {
    std::string out = t->is_packed() ? "p" : "h";
    for (vorn_hash_bucket& b : vorn_each(t)) {
        // A bucket without a key string has its integer key in h. The cast to signed shows the key
        // 2^64 - 3 as -3.
        out += " " + (b.key ? std::string(vorn_view(b.key)) : std::to_string(static_cast<int64_t>(b.h))) + "=";
        out += b.val.is_long() ? std::to_string(b.val.num) : "?";
    }
    return out;
}

// Each test gets a new, empty table that is destroyed afterwards, elements included. The helpers
// return what the table returns: a pointer to the stored value, or null if it was refused.
struct HashTable : testing::Test {
    vorn_array* t = vorn_new_array();
    void TearDown() override { vorn_array_destroy(t); }

    // Negative keys wrap to unsigned on the way in, so put(-3, 0) stores the key 2^64 - 3.
    vval* put(uint64_t key, int64_t n) {
        vval v = number(n);
        return vorn_hash_index_update(t, key, &v);
    }
    vval* put(std::string_view key, int64_t n) {
        vval v = number(n);
        return vorn_hash_str_update(t, key, &v);
    }
    vval* append(int64_t n) {
        vval v = number(n);
        return vorn_hash_next_index_insert(t, &v);
    }
    void fill(int n) {
        for (int i = 0; i < n; ++i) append(i);
    }
};

// A new table has no buckets yet. Searching and deleting have to cope with that and mustn't
// allocate any, as the last check shows.
TEST_F(HashTable, LookupsNeedNoStorage) {
    EXPECT_EQ(vorn_hash_index_find(t, 0), nullptr);
    EXPECT_EQ(vorn_hash_index_find(t, -1), nullptr);
    EXPECT_EQ(vorn_hash_str_find(t, "a"), nullptr);
    EXPECT_EQ(vorn_hash_str_del(t, "a", 1), FAILURE);
    EXPECT_EQ(vorn_hash_index_del(t, 0), FAILURE);
    EXPECT_FALSE(t->is_initialized());
}

TEST_F(HashTable, AppendingStaysPacked) {
    fill(3);
    EXPECT_EQ(show(t), "p 0=0 1=1 2=2");
    EXPECT_EQ(t->size, 8u);
    // Key 100 is far beyond the eight buckets. Staying packed would mean a large block full of
    // holes, so the table changes to the hash form.
    put(100, 7);
    EXPECT_EQ(show(t), "h 0=0 1=1 2=2 100=7");
    EXPECT_EQ(t->next_free, 101);
}

TEST_F(HashTable, AKeyNotTooFarGrowsThePackedForm) {
    fill(5);
    // Key 12 doesn't fit into 8 buckets but does after one doubling, so the table stays packed.
    put(12, 7);
    EXPECT_EQ(show(t), "p 0=0 1=1 2=2 3=3 4=4 12=7");
    EXPECT_EQ(t->size, 16u);
    // Key 8 lies in the gap between 4 and 12, where the skipped buckets have to read as empty.
    EXPECT_EQ(vorn_hash_index_find(t, 8), nullptr);
}

// In the packed form a key's bucket also fixes its place in the order. Reusing bucket 1 would put
// the new element before 2, so the table changes form to keep the order of insertion.
TEST_F(HashTable, FillingAHoleGoesToTheEnd) {
    fill(4);
    vorn_hash_index_del(t, 1);
    put(1, 9);
    EXPECT_EQ(show(t), "h 0=0 2=2 3=3 1=9");
}

// next_free is one more than the largest key so far; the negative key leaves it alone.
TEST_F(HashTable, NextFreeKey) {
    put(4, 0);
    put(-3, 0);
    EXPECT_EQ(t->next_free, 5);
    put(9, 0);
    EXPECT_EQ(t->next_free, 10);
    // No key follows the largest integer, so appending fails from here on and the count stays at
    // the four elements stored above.
    put(INT64_MAX, 1);
    EXPECT_EQ(append(2), nullptr);
    vval v = number(3);
    EXPECT_EQ(vorn_hash_next_index_insert_new(t, &v), nullptr);
    EXPECT_EQ(t->count, 4u);
}

TEST_F(HashTable, NextFreeKeyFallsWithTheLastElements) {
    fill(3);
    vorn_hash_index_del(t, 2);
    vorn_hash_index_del(t, 1);
    EXPECT_EQ(t->used, 1u);
    // Writing key 1 again at the new end sets next_free to 2, although keys had already reached 2
    // before the deletions.
    put(1, 0);
    EXPECT_EQ(t->next_free, 2);
}

// Deleting key 7 gives its bucket back, but the next key is still 8. Appending has to grow the
// table and mark bucket 7 as empty, or old memory would show up as an element.
TEST_F(HashTable, BucketsSkippedByGrowingAreHoles) {
    fill(8);
    vorn_hash_index_del(t, 7);
    vval v = number(8);
    vorn_hash_next_index_insert_new(t, &v);
    EXPECT_EQ(show(t), "p 0=0 1=1 2=2 3=3 4=4 5=5 6=6 8=8");
}

// Updating "a" keeps its place in the order, and string keys don't affect the next integer key,
// which is 2. The add functions refuse an existing key with null.
TEST_F(HashTable, MixedKeys) {
    fill(2);
    put("a", 10);
    put("b", 11);
    put("a", 12);
    append(13);
    EXPECT_EQ(show(t), "h 0=0 1=1 a=12 b=11 2=13");
    EXPECT_EQ(vorn_hash_str_find(t, "a")->num, 12);
    EXPECT_EQ(vorn_hash_str_find(t, "c"), nullptr);
    vval v = number(1);
    EXPECT_EQ(vorn_hash_str_add(t, "b", 1, &v), nullptr);
    EXPECT_EQ(vorn_hash_index_add(t, 2, &v), nullptr);
}

// The table is full with eight buckets, two of them deleted. Moving the other six together makes
// room without doubling, so used becomes 6 + 1 = 7.
TEST_F(HashTable, ReclaimsDeletedBucketsBeforeItGrows) {
    for (int i = 0; i < 8; ++i) put(std::string(1, 'a' + i), i);
    vorn_hash_str_del(t, "b", 1);
    vorn_hash_str_del(t, "e", 1);
    // Position 5 is "f". Two deleted buckets lie before it, so after moving it has to be 3.
    t->internal_pointer = 5;
    put("i", 8);
    EXPECT_EQ(t->size, 8u);
    EXPECT_EQ(t->used, 7u);
    EXPECT_EQ(t->internal_pointer, 3u); // still on "f"
    EXPECT_EQ(show(t), "h a=0 c=2 d=3 f=5 g=6 h=7 i=8");
}

TEST_F(HashTable, CollidingKeysAreToldApart) {
    // "Ez" and "FY" have the same hash, and so has the integer that equals it.
    uint64_t h = vorn_hash_func("Ez", 2);
    // The rest of the test means nothing unless the hashes are equal, so it stops here if they
    // aren't.
    ASSERT_EQ(h, vorn_hash_func("FY", 2));
    put("Ez", 1);
    put("FY", 2);
    // An integer key equal to the hash differs from the two strings only by having no key string,
    // so lookups have to check for that too.
    put(h, 3);
    // The keys differ only in their upper 32 bits, so the lower ones send them all to the same
    // slot.
    for (uint64_t i = 1; i < 200; ++i) put(i << 32 | (h & 0xFFFFFFFF), i); // one long chain
    EXPECT_EQ(vorn_hash_str_find(t, "Ez")->num, 1);
    EXPECT_EQ(vorn_hash_str_find(t, "FY")->num, 2);
    EXPECT_EQ(vorn_hash_index_find(t, h)->num, 3);
    // Taking an element out of the chain has to join its neighbours, or the ones behind it would
    // be lost.
    vorn_hash_str_del(t, "FY", 2);
    EXPECT_EQ(vorn_hash_str_find(t, "FY"), nullptr);
    EXPECT_EQ(vorn_hash_str_find(t, "Ez")->num, 1);
    EXPECT_EQ(vorn_hash_index_find(t, 77ull << 32 | (h & 0xFFFFFFFF))->num, 77);
}

// Every third of the first 5000 keys is deleted, 1667 in all, and 4000 more are added. Growing and
// moving buckets must neither lose a key nor bring a deleted one back.
TEST_F(HashTable, FindsEverythingWhileItGrowsAndShrinks) {
    for (int i = 0; i < 5000; ++i) put("key" + std::to_string(i), i);
    for (int i = 0; i < 5000; i += 3)
        vorn_hash_str_del(t, ("key" + std::to_string(i)).c_str(), 3 + std::to_string(i).size());
    for (int i = 5000; i < 9000; ++i) put("key" + std::to_string(i), i);
    for (int i = 0; i < 9000; ++i) {
        vval* found = vorn_hash_str_find(t, "key" + std::to_string(i));
        if (i < 5000 && i % 3 == 0) ASSERT_EQ(found, nullptr) << i;
        else ASSERT_TRUE(found && found->num == i) << i;
    }
    EXPECT_EQ(t->count, 9000u - 1667);
}

// Eight elements fill the table, so adding a ninth moves the buckets. The value passed in lies in
// the old block and has to be copied before that block goes.
TEST_F(HashTable, AValueMayComeFromTheTableItself) {
    for (int i = 0; i < 8; ++i) put("k" + std::to_string(i), i);
    vorn_hash_str_add(t, "copy", 4, vorn_hash_str_find(t, "k3"));
    EXPECT_EQ(vorn_hash_str_find(t, "copy")->num, 3);
}

// One reference belongs to this test and one to the table. Updating an existing key mustn't take
// another, and deleting gives the table's back.
TEST_F(HashTable, KeysAreHeld) {
    vorn_string* key = vorn_string_init("key");
    vval v = number(1);
    vorn_hash_add(t, key, &v);
    vorn_hash_update(t, key, &v);
    EXPECT_EQ(key->gc.refcount, 2u);
    EXPECT_FALSE(t->flags & HASH_FLAG_STATIC_KEYS);
    // A different string object with the same text finds the same element, so keys match by
    // content and not by address.
    vorn_string* same = vorn_string_init("key");
    EXPECT_EQ(vorn_hash_find(t, same), vorn_hash_find(t, key));
    vorn_string_release(same);
    vorn_hash_del(t, key);
    EXPECT_EQ(key->gc.refcount, 1u);
    vorn_string_release(key);
}

// Deleting 1 leaves a hole in the middle. Deleting 2 then takes the end back over both, from 3 to
// 1.
TEST_F(HashTable, DeletingAtTheEndGivesBucketsBack) {
    fill(3);
    vorn_hash_index_del(t, 1);
    vorn_hash_index_del(t, 2);
    EXPECT_EQ(t->used, 1u);
}

// Deleting elsewhere leaves the pointer alone. When its own element goes, it moves to the next one
// left, past the hole at 2; if none follows, it ends at used.
TEST_F(HashTable, TheInternalPointerMovesOffADeletedElement) {
    fill(4);
    t->internal_pointer = 1;
    vorn_hash_index_del(t, 2);
    vorn_hash_index_del(t, 1);
    EXPECT_EQ(t->internal_pointer, 3u);
    vorn_hash_index_del(t, 3);
    EXPECT_EQ(t->internal_pointer, t->used);
}

// Keeps the first four buckets and drops the rest, which also have to leave their chains so that
// "e" is no longer found.
TEST_F(HashTable, Discard) {
    for (int i = 0; i < 6; ++i) put(std::string(1, 'a' + i), i);
    vorn_hash_discard(t, 4);
    EXPECT_EQ(show(t), "h a=0 b=1 c=2 d=3");
    EXPECT_EQ(vorn_hash_str_find(t, "e"), nullptr);
}

// The slot only points at a variable outside the table. Deleting empties the variable but keeps
// the bucket, so the count stays 2 and a flag records that an empty one exists. A second delete
// finds nothing, while "w", stored directly, is removed as usual.
TEST_F(HashTable, DeletingThroughIndirectValues) {
    vval variable = number(5), slot{};
    slot.set_indirect(&variable);
    vorn_hash_str_update(t, "v", &slot);
    put("w", 6);
    EXPECT_EQ(vorn_hash_str_del_ind(t, "v", 1), SUCCESS);
    EXPECT_TRUE(variable.is_undef());
    EXPECT_EQ(t->count, 2u);
    EXPECT_TRUE(t->flags & HASH_FLAG_HAS_EMPTY_IND);
    EXPECT_EQ(vorn_hash_str_del_ind(t, "v", 1), FAILURE);
    EXPECT_EQ(vorn_hash_str_del_ind(t, "w", 1), SUCCESS);
    vval v = number(7);
    // Writing goes through the slot that was kept, so the variable itself gets the 7.
    vorn_hash_str_update_ind(t, "v", 1, &v);
    EXPECT_EQ(variable.num, 7);
}

// Sizes are rounded up to a power of two, 17 to 32 and 129 to 256. The last argument chooses the
// packed form or the hash form, and a change of form keeps the elements.
TEST_F(HashTable, Extend) {
    vorn_hash_extend(t, 17, true);
    EXPECT_EQ(t->size, 32u);
    fill(3);
    vorn_hash_extend(t, 100, true);
    EXPECT_EQ(t->size, 128u);
    vorn_hash_extend(t, 100, false);
    EXPECT_EQ(show(t), "h 0=0 1=1 2=2");
    vorn_hash_extend(t, 129, false);
    EXPECT_EQ(t->size, 256u);
    EXPECT_EQ(vorn_hash_index_find(t, 2)->num, 2);
    vorn_hash_to_packed(t);
    EXPECT_EQ(show(t), "p 0=0 1=1 2=2");
}

// What a destructor meets.
vorn_array* watched;
std::string seen;
// Runs as the table's destructor and notes each value with a mark for whether "a" can still be
// found at that moment.
void watch(vval* value) {
    seen += std::to_string(value->num) + (vorn_hash_str_exists(watched, "a", 1) ? "+ " : "- ");
    if (value->num == 100) { // changes the table so much that its block moves
        vval v = number(0);
        for (int i = 0; i < 50; ++i) vorn_hash_index_update(watched, i, &v);
    }
}

TEST(HashDestructor, SeesTheElementGone) {
    vorn_array t;
    for (auto empty : {vorn_hash_clean, vorn_hash_graceful_destroy, vorn_hash_graceful_reverse_destroy}) {
        vorn_hash_init(&t, 0, watch);
        watched = &t;
        seen.clear();
        vval a = number(1), b = number(2), c = number(100);
        vorn_hash_str_update(&t, "a", &a);
        vorn_hash_str_update(&t, "b", &b);
        // When a value is replaced, the old one is destroyed while its key is still in the table,
        // hence "1+ ".
        vorn_hash_str_update(&t, "a", &b);
        EXPECT_EQ(seen, "1+ ");
        // When an element is deleted, it has already left the table by the time its value is
        // destroyed, hence "2- ".
        vorn_hash_str_del(&t, "a", 1);
        EXPECT_EQ(seen, "1+ 2- ");
        vorn_hash_str_update(&t, "c", &c);
        // Destroying 100 adds 50 elements to the table that is being emptied, so the loop can't
        // rely on pointers into the old block.
        empty(&t);
        // Cleaning leaves a usable table holding just the 50 new elements, which still has to be
        // destroyed. The other two functions have already done that.
        if (empty == vorn_hash_clean) {
            EXPECT_EQ(t.count, 50u);
            vorn_hash_destroy(&t);
        }
    }
}

// Twenty elements need 32 buckets, and these stay for reuse. Keys, lookups and next_free start
// again as in a new table.
TEST_F(HashTable, CleanKeepsTheStorage) {
    for (int i = 0; i < 20; ++i) put("k" + std::to_string(i), i);
    vorn_hash_clean(t);
    EXPECT_EQ(t->size, 32u);
    EXPECT_TRUE(t->is_initialized());
    EXPECT_EQ(t->next_free, 0);
    EXPECT_EQ(vorn_hash_str_find(t, "k3"), nullptr);
    put("k3", 3);
    EXPECT_EQ(show(t), "h k3=3");
    vorn_symtable_clean(t);
    EXPECT_EQ(show(t), "h");
}

TEST_F(HashTable, AnArrayThatHoldsItselfIsDestroyedOnce) {
    vorn_array* a = vorn_new_array();
    vval v{};
    v.set_array(a);
    ++a->gc.refcount;
    vorn_hash_next_index_insert(a, &v);
    // The element's reference to its own array is left out of the count, so the release below
    // reaches 0. Destroying the elements then meets the same array again and mustn't free it a
    // second time.
    a->gc.refcount = 1;
    vorn_release(&a->gc);
}

} // namespace

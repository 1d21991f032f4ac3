// The ordered table: positions, registered iterators, walks with removal, copies, merges, order and integer keys.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_sort.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

vval number(int64_t n) {
    vval v{};
    v.set_long(n);
    return v;
}

void put(vorn_array* t, std::string_view key, int64_t n) {
    vval v = number(n);
    vorn_symtable_str_update(t, key, &v);
}

// make("a=1 5=2"): integers as script arrays have them.
vorn_array* make(std::string_view text) {
    vorn_array* t = vorn_new_array();
    while (!text.empty()) {
        std::string_view item = text.substr(0, text.find(' '));
        // The last item has no space after it, so item.size() + 1 would go past the end, which
        // remove_prefix does not allow. For "1=1" the minimum is 3 and the loop ends.
        text.remove_prefix(std::min(item.size() + 1, text.size()));
        size_t sign = item.find('=');
        put(t, item.substr(0, sign), std::stoll(std::string(item.substr(sign + 1))));
    }
    return t;
}

// Gives content and order back in the notation make() reads. A string key "7" and an integer key 7
// look the same here, and a value that is not an integer after following becomes "?".
std::string show(const vorn_array* t) {
    std::string out;
    for (vorn_hash_bucket& b : vorn_each(t)) {
        out += (out.empty() ? "" : " ") +
               (b.key ? std::string(vorn_view(b.key)) : std::to_string(static_cast<int64_t>(b.h))) + "=";
        const vval* v = vval_follow(&b.val);
        out += v->is_long() ? std::to_string(v->num) : "?";
    }
    return out;
}

// Picks the kind of key by the rule put() relies on, or "7" would be looked for as a string. An
// absent key passes unnoticed.
void remove(vorn_array* t, std::string_view key) {
    uint64_t index;
    if (vorn_handle_numeric_str(key.data(), key.size(), &index)) vorn_hash_index_del(t, index);
    else vorn_hash_str_del(t, key.data(), key.size());
}

// Takes the position by value, so the caller's cannot move. -1 means no element, which works
// because the tests that call this store no negative values.
int64_t value_at(vorn_array* t, vorn_hash_position pos) {
    vval* v = vorn_hash_get_current_data_ex(t, &pos);
    return v ? v->num : -1;
}

TEST(HashPosition, SkipsHoles) {
    for (const char* content : {"0=0 1=1 2=2 3=3 4=4", "a=0 b=1 c=2 d=3 e=4"}) {
        vorn_array* t = make(content);
        bool packed = t->is_packed();
        remove(t, packed ? "1" : "b");
        remove(t, packed ? "4" : "e");
        t->used = 5; // as if the last bucket were a hole
        t->data[4].val.set_undef();

        // Slot 1 is a hole, so the position counts as the next live slot, 2, and one step forward
        // gives 3.
        vorn_hash_position pos = 1;
        EXPECT_EQ(vorn_hash_move_forward_ex(t, &pos), SUCCESS);
        EXPECT_EQ(pos, 3u);
        vorn_hash_internal_pointer_end_ex(t, &pos);
        EXPECT_EQ(value_at(t, pos), 3);
        EXPECT_EQ(vorn_hash_move_backwards_ex(t, &pos), SUCCESS);
        EXPECT_EQ(vorn_hash_move_backwards_ex(t, &pos), SUCCESS);
        EXPECT_EQ(value_at(t, pos), 0);
        // Stepping back from the first element still succeeds and parks the position at used, as
        // if past the end. From there both directions fail.
        EXPECT_EQ(vorn_hash_move_backwards_ex(t, &pos), SUCCESS);
        EXPECT_EQ(pos, t->used);
        EXPECT_EQ(vorn_hash_move_backwards_ex(t, &pos), FAILURE);
        EXPECT_EQ(vorn_hash_move_forward_ex(t, &pos), FAILURE);
        EXPECT_EQ(vorn_hash_get_current_key_type_ex(t, &pos), HASH_KEY_NON_EXISTENT);

        vorn_hash_internal_pointer_reset_ex(t, &pos);
        vorn_string* key = nullptr;
        uint64_t index = 99;
        EXPECT_EQ(vorn_hash_get_current_key_ex(t, &key, &index, &pos), packed ? HASH_KEY_IS_LONG : HASH_KEY_IS_STRING);
        vval name{};
        vorn_hash_get_current_key_vval_ex(t, &name, &pos);
        EXPECT_EQ(name.is_long(), packed);
        vval_ptr_dtor(&name);
        vorn_array_destroy(t);
    }
}

// An iterator stands on a bucket position, so changes of the table have to keep it on its element.
// When b and c go, on_b resolves to the next live one, d=3.
TEST(HashIterator, FollowsItsElement) {
    vorn_array* t = make("a=0 b=1 c=2 d=3 e=4 f=5 g=6 h=7");
    uint32_t on_b = vorn_hash_iterator_add(t, 1), on_e = vorn_hash_iterator_add(t, 4),
             on_h = vorn_hash_iterator_add(t, 7);
    remove(t, "b");
    remove(t, "c");
    EXPECT_EQ(value_at(t, vorn_hash_iterator_pos(on_b, t)), 3);
    // Eight slots are taken but only six are live, so the insert closes the gaps: a, d, e, f, g
    // and h move to 0 to 5 and i takes 6. The iterators have to move along.
    put(t, "i", 8); // compacts
    ASSERT_EQ(t->used, 7u);
    EXPECT_EQ(value_at(t, vorn_hash_iterator_pos(on_b, t)), 3);
    EXPECT_EQ(value_at(t, vorn_hash_iterator_pos(on_e, t)), 4);
    EXPECT_EQ(value_at(t, vorn_hash_iterator_pos(on_h, t)), 7);

    // Past the end means: what is appended next.
    remove(t, "i");
    remove(t, "h");
    EXPECT_EQ(vorn_hash_iterator_pos(on_h, t), t->used);
    // The end can move while an iterator waits there. It has to follow, or j would land where the
    // iterator does not look.
    remove(t, "g");
    put(t, "j", 9);
    EXPECT_EQ(value_at(t, vorn_hash_iterator_pos(on_h, t)), 9);

    vorn_array_destroy(t);
    vorn_array* other = make("a=1 b=2");
    other->internal_pointer = 1;
    EXPECT_EQ(vorn_hash_iterator_pos(on_h, other), 1u); // it was detached: a new start
    for (uint32_t slot : {on_b, on_h, on_e}) vorn_hash_iterator_del(slot);
    EXPECT_EQ(executor_globals.iterators_used, 0u);
    EXPECT_EQ(other->iterator_count, 0);
    vorn_array_destroy(other);
}

TEST(HashIterator, SharedArraysAreSeparatedAndKeepThePlace) {
    vorn_array* t = make("a=0 b=1 c=2");
    remove(t, "a");
    uint32_t slot = vorn_hash_iterator_add(t, 2);
    vval first{}, second{};
    first.set_array(t);
    vval_copy(&second, &first);
    EXPECT_EQ(value_at(t, 2), 2);
    // Two values share t, so asking through first gives it a table of its own, and the iterator
    // and its count move there. The copy may close the hole left by a, so c is recognized by its
    // value and not by its position.
    vorn_hash_position place = vorn_hash_iterator_pos_ex(slot, &first);
    EXPECT_NE(first.arr, t);
    EXPECT_EQ(value_at(first.arr, place), 2);
    EXPECT_EQ(first.arr->iterator_count, 1);
    EXPECT_EQ(t->iterator_count, 0);
    EXPECT_EQ(vorn_hash_iterator_pos_ex(slot, &first), place);

    t->internal_pointer = 1; // another table: a new start
    // The iterator now belongs to the copy, so t is foreign to it and its internal pointer gives
    // the start. second is the sole holder of t, so nothing is copied.
    EXPECT_EQ(vorn_hash_iterator_pos_ex(slot, &second), 1u);
    EXPECT_EQ(second.arr, t);
    vorn_hash_iterator_del(slot);
    for (vval* v : {&first, &second}) vval_ptr_dtor(v);
}

TEST(HashIterator, RegistryGrowsAndCountsSaturate) {
    vorn_array* t = make("a=0");
    for (uint32_t i = 0; i < 300; ++i) {
        EXPECT_EQ(vorn_hash_iterator_add(t, 0), i);
        if (i == 16) {
            EXPECT_EQ(executor_globals.iterator_capacity, 24u);
            EXPECT_EQ(executor_globals.iterators[23].table, nullptr);
        }
    }
    EXPECT_EQ(t->iterator_count, 255);
    for (uint32_t i = 0; i < 300; ++i) vorn_hash_iterator_del(i);
    // The counter stopped at 255 with 300 registered. Counting down from there would reach 0 while
    // 45 iterators were still alive, so a full counter stays full.
    EXPECT_EQ(t->iterator_count, 255);
    EXPECT_EQ(executor_globals.iterators_used, 0u);
    vorn_array_destroy(t);
}

// Random changes against a plain list of elements, with an iterator on the way.
TEST(HashModel, BehavesLikeAnOrderedList) {
    struct element {
        bool is_string;
        int64_t key, value;
    };
    std::mt19937 random(7);
    for (int round = 0; round < 60; ++round) {
        std::vector<element> model;
        vorn_array* t = vorn_new_array();
        size_t at = 0; // the iterator's element; the end is what comes next
        uint32_t iterator = vorn_hash_iterator_add(t, 0);
        // Between 5 and 640 different keys, so that some rounds mostly hit and others often miss.
        // strings is 0, 1 or 2: no string keys, a quarter of them or half.
        int range = 5 << random() % 8, strings = round % 3;
        auto find = [&](bool is_string, int64_t key) {
            return std::find_if(model.begin(), model.end(),
                                [&](const element& e) { return e.is_string == is_string && e.key == key; });
        };
        for (int step = 0; step < 1500; ++step) {
            bool is_string = strings && int(random() % 4) < strings;
            int64_t key = int64_t(random() % range) - (round % 5 == 0 ? 3 : 0);
            std::string name = "k" + std::to_string(key);
            vval value = number(step);
            auto found = find(is_string, key);
            switch (random() % 5) {
            case 0:
            case 1:
                if (is_string) vorn_hash_str_update(t, name, &value);
                else vorn_hash_index_update(t, key, &value);
                if (found != model.end()) found->value = step;
                else model.push_back({is_string, key, step});
                break;
            case 2:
                // next_free is the key the insert will take, so it has to be read before the
                // insert advances it.
                model.push_back({false, t->next_free, step});
                ASSERT_TRUE(random() % 2 ? vorn_hash_next_index_insert(t, &value)
                                         : vorn_hash_next_index_insert_new(t, &value));
                break;
            case 3:
                ASSERT_EQ(is_string ? vorn_hash_str_del(t, name.data(), name.size()) : vorn_hash_index_del(t, key),
                          found == model.end() ? FAILURE : SUCCESS);
                if (found == model.end()) break;
                // With at 3, removing element 1 shifts the iterator's element to 2. Removing
                // element 3 itself leaves at alone, because the following element takes that index
                // and the iterator goes on with it.
                if (size_t(found - model.begin()) < at) --at;
                model.erase(found);
                break;
            case 4:
                if (at < model.size() && random() % 8 == 0) {
                    // The stored position may rest on a hole, so it is resolved first, then moved,
                    // then written back to the registry by hand.
                    vorn_hash_position pos = vorn_hash_iterator_pos(iterator, t);
                    vorn_hash_move_forward_ex(t, &pos);
                    executor_globals.iterators[iterator].position = pos;
                    ++at;
                }
                vval* cell = is_string ? vorn_hash_str_find(t, name) : vorn_hash_index_find(t, key);
                ASSERT_EQ(cell ? cell->num : -1, found == model.end() ? -1 : found->value);
            }
            ASSERT_EQ(t->count, model.size());
            ASSERT_EQ(value_at(t, vorn_hash_iterator_pos(iterator, t)), at < model.size() ? model[at].value : -1);
        }
        size_t i = 0;
        for (vorn_hash_bucket& bucket : vorn_each(t)) ASSERT_EQ(bucket.val.num, model[i++].value);
        vorn_hash_iterator_del(iterator);
        vorn_array_destroy(t);
    }
}

TEST(HashApply, RemovesAndStops) {
    // For values other than 7 the result is num % 2, so 1 has to mean removal. Forwards, 1 and 3
    // go, then 7 goes and ends the walk before 5. Backwards, 5 goes and the even ones stay.
    auto odd = [](vval* v) { return v->num == 7 ? VORN_HASH_APPLY_STOP | VORN_HASH_APPLY_REMOVE : int(v->num % 2); };
    vorn_array* t = make("0=0 1=1 2=2 3=3 4=7 5=5");
    vorn_hash_apply(t, odd);
    EXPECT_EQ(show(t), "0=0 2=2 5=5");
    vorn_hash_reverse_apply(t, odd);
    EXPECT_EQ(show(t), "0=0 2=2");
    vorn_array_destroy(t);
}

TEST(HashApply, EveryCallbackHasItsOwnArguments) {
    vorn_array* t = make("a=1 b=2 c=3");
    int sum = 0;
    vorn_hash_apply_with_arguments(
        t,
        [](vval* v, int count, va_list arguments, vorn_hash_key* key) {
            // The pointer was passed first, so it is read before the 10. Reading uses the list up,
            // so it has to start afresh for the next element.
            int* sum = va_arg(arguments, int*);
            *sum += count * v->num * va_arg(arguments, int) + key->key->bytes[0];
            return int{VORN_HASH_APPLY_KEEP};
        },
        2, &sum, 10);
    EXPECT_EQ(sum, 2 * 6 * 10 + 'a' + 'b' + 'c');
    vorn_array_destroy(t);
}

TEST(HashCopy, Duplicates) {
    for (const char* content : {"", "0=5 1=6 2=7 3=8", "a=1 b=2 7=3 c=4"}) {
        vorn_array* t = make(content);
        if (t->count) t->internal_pointer = 2;
        for (bool holes : {false, true}) {
            // The first pass copies the table whole, the second with a gap before the internal
            // pointer. A copy may close the gap, so the pointers are compared by the values they
            // reach.
            if (holes && t->count) remove(t, t->is_packed() ? "1" : "b");
            vorn_array* copy = vorn_array_dup(t);
            EXPECT_EQ(show(copy), show(t));
            EXPECT_EQ(copy->next_free, t->next_free);
            EXPECT_EQ(value_at(copy, copy->internal_pointer), value_at(t, t->internal_pointer));
            put(copy, "new", 9);
            put(copy, "0", 9);
            EXPECT_EQ(vorn_hash_str_find(copy, "new")->num, 9);
            EXPECT_EQ(vorn_hash_str_find(t, "new"), nullptr);
            vorn_array_destroy(copy);
        }
        vorn_array_destroy(t);
    }
}

TEST(HashCopy, UnwrapsReferencesOfOneHolder) {
    vorn_array* t = vorn_new_array();
    auto reference_to = [&](vval value) {
        auto* ref = emalloc<vorn_reference>();
        ref->gc = {1, VVAL_REFERENCE};
        ref->val = value;
        vval v{};
        v.set_reference(ref);
        vorn_hash_next_index_insert(t, &v);
    };
    // The table will hold a reference to itself. A reference with one holder is copied as its
    // plain value, as the 3 is, but this one has to stay a reference, shared by both tables, hence
    // the count of 2.
    vval self{};
    self.set_array(t);
    reference_to(number(3));
    reference_to(self);
    vorn_array* copy = vorn_array_dup(t);
    EXPECT_EQ(copy->data[0].val.num, 3);
    ASSERT_TRUE(copy->data[1].val.is_reference());
    EXPECT_EQ(copy->data[1].val.ref->gc.refcount, 2u);
    vorn_array_destroy(copy);
}

TEST(HashCopy, LeavesOutUnsetVariables) {
    vval set = number(1), unset{}, cell{};
    vorn_array* t = make("x=0");
    cell.set_indirect(&set);
    vorn_hash_str_update(t, "set", &cell);
    cell.set_indirect(&unset);
    vorn_hash_str_update(t, "unset", &cell);
    put(t, "y", 2);
    EXPECT_EQ(t->count, 4u);
    // count takes in both indirect cells and says 4. With the flag set, vorn_array_count() leaves
    // out the one whose variable is unset.
    t->flags |= HASH_FLAG_HAS_EMPTY_IND;
    EXPECT_EQ(vorn_array_count(t), 3u);

    vorn_array* copy = vorn_array_dup(t);
    // The copy holds the values behind the cells. Dropping unset can move y, so y is looked up by
    // name as well.
    EXPECT_EQ(show(copy), "x=0 set=1 y=2");
    EXPECT_EQ(vorn_hash_str_find(copy, "y")->num, 2);
    EXPECT_EQ(vorn_array_count(copy), 3u);
    vorn_array_destroy(copy);

    // A merge without overwriting fills the unset variable and nothing else that is there.
    vorn_array* more = make("x=10 set=11 unset=12 z=13");
    vorn_hash_merge(t, more, vval_add_ref, false);
    EXPECT_EQ(show(t), "x=0 set=1 unset=12 y=2 z=13");
    vorn_hash_merge(t, more, vval_add_ref, true);
    EXPECT_EQ(show(t), "x=10 set=11 unset=12 y=2 z=13");
    // Overwriting wrote through the indirect cell into the local variable.
    EXPECT_EQ(set.num, 11);
    vorn_array_destroy(more);
    vorn_array_destroy(t);
}

TEST(HashSort, RenumbersOrKeepsKeys) {
    auto by_value = [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) {
        return a->val.num < b->val.num ? -1 : a->val.num > b->val.num;
    };
    struct {
        const char *content, *removed, *kept_keys, *renumbered;
    } cases[] = {
        {"0=2 1=1", "", "1=1 0=2", "0=1 1=2"},
        {"0=5 1=9 2=3 3=4", "1", "2=3 3=4 0=5", "0=3 1=4 2=5"},
        {"b=3 a=2 7=1", "", "7=1 a=2 b=3", "0=1 1=2 2=3"},
        {"b=3 x=0 a=2 7=1", "x", "7=1 a=2 b=3", "0=1 1=2 2=3"},
        {"b=3", "", "b=3", "0=3"},
        {"", "", "", ""},
    };
    for (auto& c : cases)
        for (bool renumber : {false, true}) {
            vorn_array* t = make(c.content);
            if (*c.removed) remove(t, c.removed);
            vorn_hash_sort_ex(t, vorn_sort, by_value, renumber);
            EXPECT_EQ(show(t), renumber ? c.renumbered : c.kept_keys);
            // Renumbering packs the table even when it had string keys, and next_free falls back
            // to the count: from 4 to 3 in the second case.
            if (renumber && t->count) {
                EXPECT_TRUE(t->is_packed());
                EXPECT_EQ(t->next_free, t->count);
            } else if (t->count > 1) {
                // The integer keys are no longer in rising order, which a packed table cannot
                // express. The lookup can go by integer because in the cases with several elements
                // an integer key sorts to the front.
                EXPECT_FALSE(t->is_packed());
                EXPECT_EQ(vorn_hash_index_find(t, t->data[0].h), &t->data[0].val);
            }
            vorn_array_destroy(t);
        }
}

TEST(HashCompare, KeysThenValues) {
    auto by_value = [](vval* a, vval* b) { return a->num < b->num ? -1 : a->num > b->num; };
    // Unordered, keys of a are looked up in b, and a missing one gives 1 whichever way round.
    // Ordered, elements are compared in pairs, key before value: integers before strings, shorter
    // strings before longer ones, so "ab" is above "b", and integers as unsigned, so -1 is above
    // 1.
    struct {
        const char *a, *b;
        int unordered, ordered;
    } cases[] = {
        {"a=1 b=2", "b=2 a=1", 0, -1}, {"a=1 b=2", "a=1 b=2", 0, 0},  {"a=1", "a=1 b=2", -1, -1},
        {"a=1 b=2", "a=1", 1, 1},      {"a=1", "b=1", 1, -1},         {"0=1 1=2", "0=1 1=3", -1, -1},
        {"1=1", "a=1", 1, -1},         {"a=1", "1=1", 1, 1},          {"-1=1", "1=1", 1, 1},
        {"ab=1", "b=1", 1, 1},         {"0=1 1=2", "1=2 0=1", 0, -1},
    };
    auto sign = [](int n) { return (n > 0) - (n < 0); };
    for (auto& c : cases) {
        vorn_array *a = make(c.a), *b = make(c.b);
        EXPECT_EQ(sign(vorn_hash_compare(a, b, by_value, false)), c.unordered) << c.a << " / " << c.b;
        EXPECT_EQ(sign(vorn_hash_compare(a, b, by_value, true)), c.ordered) << c.a << " / " << c.b;
        EXPECT_FALSE(a->gc.has(GC_FLAG_PROTECTED));
        vorn_array_destroy(a);
        vorn_array_destroy(b);
    }
}

int compare_nested(vval* a, vval* b) {
    // Hands itself on for the inner arrays, so the call depth grows with the nesting. b must be an
    // array whenever a is.
    return a->is_array() ? vorn_hash_compare(a->arr, b->arr, compare_nested, true) : 0;
}

TEST(HashCompare, EndlessAndVeryDeepNestingIsAnError) {
    vorn_array *a = vorn_new_array(), *b = vorn_new_array();
    vval v{};
    for (vorn_array* itself : {a, b}) {
        v.set_array(itself);
        vorn_hash_next_index_insert(itself, &v);
    }
    engine_last_error.clear();
    EXPECT_FALSE(vorn_guard([&] { vorn_hash_compare(a, b, compare_nested, true); }));
    EXPECT_EQ(engine_last_error, "Nesting level too deep - recursive dependency?");

    vorn_array* deep[2];
    for (vorn_array*& outer : deep) {
        // No array contains itself here, so marking the arrays being visited finds nothing. Only a
        // limit on the depth can end the recursion before the stack runs out.
        outer = vorn_new_array();
        for (int i = 0; i < 1'000'000; ++i) {
            v.set_array(outer);
            outer = vorn_new_array();
            vorn_hash_next_index_insert(outer, &v);
        }
    }
    engine_last_error.clear();
    EXPECT_FALSE(vorn_guard([&] { vorn_hash_compare(deep[0], deep[1], compare_nested, true); }));
    EXPECT_EQ(engine_last_error, "Nesting level too deep - recursive dependency?");
}

TEST(HashMinmax, TheFirstOfEquals) {
    auto by_value = [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) { return int(a->val.num - b->val.num); };
    vorn_array* t = make("0=3 1=7 2=7 3=3");
    // Slots 1 and 2 both hold the maximum 7, slots 0 and 3 the minimum 3; the earlier one must
    // win.
    EXPECT_EQ(vorn_hash_minmax(t, by_value, true), &t->data[1].val);
    EXPECT_EQ(vorn_hash_minmax(t, by_value, false), &t->data[0].val);
    vorn_hash_clean(t);
    EXPECT_EQ(vorn_hash_minmax(t, by_value, true), nullptr);
    vorn_array_destroy(t);
}

TEST(HashKeys, WhichStringsAreIntegers) {
    struct {
        std::string_view text;
        int64_t index;
    } integers[] = {{"0", 0},
                    {"7", 7},
                    {"123", 123},
                    {"-5", -5},
                    {"9223372036854775807", INT64_MAX},
                    {"-9223372036854775808", INT64_MIN}};
    for (auto [text, expected] : integers) {
        uint64_t index;
        EXPECT_TRUE(vorn_handle_numeric_str(text.data(), text.size(), &index)) << text;
        // The index is unsigned: -5 arrives as 2^64 - 5 and the cast brings the sign back.
        EXPECT_EQ(static_cast<int64_t>(index), expected);
    }
    // Only the text that printing the integer would give is accepted, so leading zeros, "-0" and
    // signs like "+" are out, as is 9223372036854775808, one above the maximum. "1\0" needs its
    // explicit length, or the view would be the integer "1".
    for (std::string_view text :
         {std::string_view{}, std::string_view{""}, std::string_view{"-"}, std::string_view{"0123"},
          std::string_view{"00"}, std::string_view{"-0"}, std::string_view{"-01"}, std::string_view{"1e3"},
          std::string_view{"9223372036854775808"}, std::string_view{"-9223372036854775809"}, std::string_view{"123 "},
          std::string_view{" 1"}, std::string_view{"+1"}, std::string_view{"1\0", 2}, std::string_view{"\xb2"},
          std::string_view{"12345678901234567890"}, std::string_view{"a"}, std::string_view{"--1"}}) {
        uint64_t index;
        EXPECT_FALSE(vorn_handle_numeric_str(text.data(), text.size(), &index)) << text;
    }
}

TEST(HashKeys, PropertyTablesAndScriptArrays) {
    vorn_array* symbols = make("a=1 7=2 0=3");
    vorn_array* properties = vorn_symtable_to_proptable(symbols);
    EXPECT_EQ(show(properties), "a=1 7=2 0=3");
    // show() prints both kinds of key alike, so only these two lookups prove that 7 became a
    // string.
    EXPECT_EQ(vorn_hash_str_find(properties, "7")->num, 2);
    EXPECT_EQ(vorn_hash_index_find(properties, 7), nullptr);
    vorn_array* again = vorn_proptable_to_symtable(properties, false);
    EXPECT_EQ(vorn_hash_index_find(again, 7)->num, 2);

    vorn_array* plain = make("a=1 b=2");
    EXPECT_EQ(vorn_symtable_to_proptable(plain), plain);
    EXPECT_EQ(vorn_proptable_to_symtable(plain, false), plain);
    // With no key to convert, both calls return the table itself and add a holder each: 1 + 2 = 3.
    EXPECT_EQ(plain->gc.refcount, 3u);
    vorn_array* copy = vorn_proptable_to_symtable(plain, true);
    EXPECT_NE(copy, plain);
    for (vorn_array* t : {symbols, properties, again, plain, copy}) vorn_array_destroy(t);
}

} // namespace

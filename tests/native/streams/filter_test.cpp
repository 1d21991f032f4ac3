/*
 * Runs data through chains of filters attached to streams and checks what comes out, when, and
 * with which flags. The test filter `run_upper` holds text back until enough is there, so a plain
 * write may deliver nothing, a flush releases the rest, and closing adds a marker letter. Its
 * `upper_state` belongs to the test and must outlive the filter, whose destructor still reads the
 * letter from it to record it in `ended`.
 */
#include <gtest/gtest.h>

#include "streams.h"

namespace {

// A filter that turns text to upper case, `every` bytes at a time, and marks the end of the data with its letter.
struct upper_state {
    // 0 for a filter that adds no marker.
    char letter;
    size_t every;
    std::string held;
    std::string calls; // flags of each call
    bool remove_itself = false;
};

upper_state* state_of(kiv_stream_filter* filter) { return static_cast<upper_state*>(filter->abstract.ptr); }

// The bucket owns the copy made here, since the caller's `text` is gone once the filter returns.
void put(kiv_stream* stream, kiv_stream_bucket_brigade* out, std::string_view text) {
    kiv_stream_bucket_append(out,
                             kiv_stream_bucket_new(stream, _estrndup(text.data(), text.size()), text.size(), 1, 0));
}

int run_upper(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
              kiv_stream_bucket_brigade* out, size_t* consumed, int flags) {
    upper_state* state = state_of(filter);
    // The flags become a digit: 0 for plain data, 1 for a flush, 2 for the close.
    state->calls += static_cast<char>('0' + flags);
    // The filter is destroyed in the middle of its own call, so from here on only `state` may be
    // used.
    if (state->remove_itself) kiv_stream_filter_remove(filter, 1);
    while (kiv_stream_bucket* bucket = in->head) {
        // This takes the bucket off `in`, which lets the loop reach the next one. From here on the
        // bucket has to be released on both ways out.
        bucket = kiv_stream_bucket_make_writeable(bucket);
        if (consumed) *consumed += bucket->buflen;
        for (char c : std::string_view{bucket->buf, bucket->buflen}) {
            if (c == '!') {
                kiv_stream_bucket_delref(bucket);
                return PSFS_ERR_FATAL;
            }
            state->held += static_cast<char>(std::toupper(c));
        }
        kiv_stream_bucket_delref(bucket);
    }
    // Plain calls pass on whole groups only: with 6 characters held and `every` at 4, 6 / 4 * 4 =
    // 4 go out and 2 stay. A flush or close empties the store.
    size_t ready = flags ? state->held.size() : state->held.size() / state->every * state->every;
    std::string text = state->held.substr(0, ready);
    state->held.erase(0, ready);
    if (flags == PSFS_FLAG_FLUSH_CLOSE && state->letter) text += state->letter;
    if (text.empty()) return PSFS_FEED_ME;
    put(stream, out, text);
    return PSFS_PASS_ON;
}

std::string ended; // letters of the filters that were destroyed

constexpr kiv_stream_filter_ops upper_ops = {run_upper, [](kiv_stream_filter* f) { ended += state_of(f)->letter; },
                                             "upper"};

kiv_stream_filter* make(upper_state* state, bool persistent = false) {
    return _kiv_stream_filter_alloc(&upper_ops, state, persistent);
}

struct Filters : stream_test {
    // `ended` is shared by the tests, so letters left by an earlier one have to go.
    void SetUp() override {
        stream_test::SetUp();
        ended.clear();
    }
};

} // namespace

TEST_F(Filters, WriteChain) {
    peer p;
    upper_state first{'1', 4}, second{'2', 1};
    kiv_stream* s = p.stream("w");
    _kiv_stream_filter_append(&s->writefilters, make(&second));
    _kiv_stream_filter_prepend(&s->writefilters, make(&first));
    EXPECT_EQ(write_text(s, "abc"), 3u); // taken, held back
    EXPECT_EQ(p.written, "");
    EXPECT_EQ(write_text(s, "def"), 3u);
    EXPECT_EQ(p.written, "ABCD");
    EXPECT_EQ(_kiv_stream_flush(s, 0), 0);
    EXPECT_EQ(p.written, "ABCDEF");
    kiv_stream_close(s); // after a flush, too
    EXPECT_EQ(p.written, "ABCDEF12");
    // The first filter sees two writes, the flush and the close. The second misses the first
    // write, since "abc" was held back and nothing reached it.
    EXPECT_EQ(first.calls + " " + second.calls, "0012 012");
    EXPECT_EQ(ended, "12");
}

TEST_F(Filters, WithNothingToSayDontKeepOthersFromEnding) {
    peer p;
    upper_state silent{0, 1}, second{'2', 100};
    kiv_stream* s = p.stream("w");
    // `silent` has nothing to pass on when the stream closes. The close must reach the second
    // filter even so, or its held "ABC" and the marker would be lost.
    for (upper_state* state : {&silent, &second}) _kiv_stream_filter_append(&s->writefilters, make(state));
    write_text(s, "abc");
    EXPECT_EQ(p.written, "");
    kiv_stream_close(s);
    EXPECT_EQ(p.written, "ABC2");
}

TEST_F(Filters, ShortWritesAreReported) {
    peer p{.takes = 4};
    upper_state state{'1', 1};
    kiv_stream* s = p.stream("w");
    _kiv_stream_filter_append(&s->writefilters, make(&state));
    EXPECT_EQ(write_text(s, "abc"), 3u);
    // The peer has room for one more byte, so the D arrives, yet none of the caller's bytes count
    // as written.
    EXPECT_EQ(write_text(s, "def"), 0u);
    EXPECT_EQ(warnings(), "");
    kiv_stream_close(s);
    EXPECT_EQ(p.written, "ABCD");
    EXPECT_EQ(warnings(), "The last of the filtered data could not be written when the stream was closed, possibly "
                          "out of free disk space\n");
}

TEST_F(Filters, ReadChain) {
    for (bool persistent : {false, true}) {
        peer p{{"abc", "de", "fghi"}};
        upper_state state{'$', 4};
        kiv_stream* s = p.stream("r", persistent ? "filtered" : nullptr);
        EXPECT_EQ(read_some(s, 2), "ab");
        // The rest of what was read already goes through the filter at once.
        EXPECT_EQ(kiv_stream_filter_append_ex(&s->readfilters, make(&state, persistent)), SUCCESS);
        EXPECT_EQ(state.held, "C");
        // "c", "de" and "fghi" make seven letters, of which one group of four is passed on; GHI
        // waits for the end of the data.
        EXPECT_EQ(read_some(s, 5), "CDEF");
        EXPECT_EQ(read_some(s, 50), "GHI$");
        EXPECT_EQ(_kiv_stream_eof(s), 1);
        EXPECT_EQ(read_some(s, 50), "");
        kiv_stream_close(s);
    }
}

TEST_F(Filters, RefuseWhatWasReadAlready) {
    peer p{{"ab!cd"}};
    upper_state state{'$', 1};
    kiv_stream* s = p.stream("r");
    EXPECT_EQ(read_some(s, 1), "a");
    kiv_stream_filter* filter = make(&state);
    // The '!' makes the filter fail. It is taken off the chain but not destroyed, so the caller
    // has to remove it, and the buffer still holds "b!cd" unchanged.
    EXPECT_EQ(kiv_stream_filter_append_ex(&s->readfilters, filter), FAILURE);
    EXPECT_EQ(warnings(), "Filter failed to process pre-buffered data\n");
    EXPECT_FALSE(s->readfilters.head);
    kiv_stream_filter_remove(filter, 1);
    EXPECT_EQ(read_some(s, 9), "b!cd");
    kiv_stream_close(s);
}

TEST_F(Filters, AreFlushedAndRemoved) {
    peer p{{"abcdefg"}};
    upper_state reader{'$', 4}, writer{'1', 4}, next{'2', 1};
    kiv_stream* s = p.stream();
    kiv_stream_filter *reading = make(&reader), *writing = make(&writer);
    _kiv_stream_filter_append(&s->readfilters, reading);
    EXPECT_EQ(read_some(s, 2), "AB");
    // Of seven letters ABCD came out and EFG was held. Finishing puts EFG$ after the unread CD.
    EXPECT_EQ(_kiv_stream_filter_flush(reading, 1), SUCCESS); // behind what is still unread
    kiv_stream_filter_remove(reading, 1);
    EXPECT_EQ(read_some(s, 9), "CDEFG$");

    _kiv_stream_filter_append(&s->writefilters, writing);
    _kiv_stream_filter_append(&s->writefilters, make(&next));
    write_text(s, "xyz");
    EXPECT_EQ(_kiv_stream_filter_flush(writing, 1), SUCCESS);
    EXPECT_EQ(p.written, "XYZ1");
    // Finishing one filter sends its rest as plain data to the one behind it, which therefore adds
    // no marker.
    EXPECT_EQ(next.calls, "0"); // it lives on
    EXPECT_FALSE(kiv_stream_filter_remove(writing, 1));
    write_text(s, "a");
    EXPECT_EQ(p.written, "XYZ1A");
    // With 0 the filter is handed back instead of destroyed. Off its chain, it has nothing to be
    // flushed into.
    EXPECT_EQ(_kiv_stream_filter_flush(kiv_stream_filter_remove(s->writefilters.head, 0), 1), FAILURE);
    kiv_stream_close(s);
}

TEST_F(Filters, MayRemoveThemselves) {
    peer p;
    upper_state state{'1', 1};
    state.remove_itself = true;
    kiv_stream* s = p.stream("w");
    _kiv_stream_filter_append(&s->writefilters, make(&state));
    write_text(s, "abc");
    // Removed during the first write, the filter still delivers that write's ABC; the second write
    // passes unchanged.
    EXPECT_EQ(ended, "1");
    write_text(s, "abc");
    EXPECT_EQ(p.written, "ABCabc");
    kiv_stream_close(s);
}

TEST_F(Filters, AreFoundByName) {
    static std::string asked;
    static upper_state state{'1', 1};
    static constexpr kiv_stream_filter_factory factory = {[](const char* name, vval*, uint8_t persistent) {
        asked = name;
        return asked == "a.no" ? nullptr : make(&state, persistent);
    }};
    kiv_stream_filter_register_factory("a.*", &factory);
    EXPECT_EQ(kiv_stream_filter_register_factory("a.*", &factory), FAILURE);
    for (const char* name : {"a.b", "a.b.c"}) {
        kiv_stream_filter* filter = kiv_stream_filter_create(name, nullptr, 0);
        EXPECT_TRUE(filter) << name;
        EXPECT_EQ(asked, name);
        if (filter) kiv_stream_filter_free(filter);
    }
    // The factory itself refuses "a.no", so that message speaks of creating. The others match no
    // pattern, "a" because it lacks the dot.
    for (const char* name : {"a.no", "a", "b.c.d", ""}) EXPECT_FALSE(kiv_stream_filter_create(name, nullptr, 0));
    EXPECT_EQ(warnings(), "unable to create or locate filter \"a.no\"\nunable to locate filter \"a\"\n"
                          "unable to locate filter \"b.c.d\"\nunable to locate filter \"\"\n");

    vorn_string* mine = vorn_string_init("mine", false);
    EXPECT_EQ(kiv_stream_filter_register_factory_volatile(mine, &factory), SUCCESS);
    EXPECT_TRUE(vorn_hash_exists(_kiv_get_stream_filters_hash(), mine));
    // A volatile factory goes into a table of the request, not the global one, and is gone when
    // that is freed.
    EXPECT_FALSE(vorn_hash_exists(kiv_get_stream_filters_hash_global(), mine));
    kiv_stream_free_request_tables();
    EXPECT_FALSE(vorn_hash_exists(_kiv_get_stream_filters_hash(), mine));
    vorn_string_release(mine);
    EXPECT_EQ(kiv_stream_filter_unregister_factory("a.*"), SUCCESS);
}

TEST_F(Filters, Buckets) {
    peer p;
    kiv_stream* s = p.stream();
    char bytes[] = "0123456789";
    kiv_stream_bucket *whole = kiv_stream_bucket_new(s, bytes, 10, 0, 0), *left, *right;
    kiv_stream_bucket_split(whole, &left, &right, 3);
    EXPECT_EQ(std::string(left->buf, left->buflen) + "|" + std::string(right->buf, right->buflen), "012|3456789");
    kiv_stream_bucket_brigade brigade{};
    // Appending the bucket that is already the tail changes nothing.
    for (kiv_stream_bucket* bucket : {left, right, right}) kiv_stream_bucket_append(&brigade, bucket);
    kiv_stream_bucket_prepend(&brigade, whole);
    EXPECT_EQ(brigade.tail, right);
    EXPECT_EQ(right->prev, left);
    ++whole->refcount;
    // With two references the bucket can't be changed in place: it leaves the brigade, loses one
    // reference, and a copy is returned. With a single one, as for `copy` below, the bucket itself
    // comes back.
    kiv_stream_bucket* copy = kiv_stream_bucket_make_writeable(whole);
    EXPECT_NE(copy, whole);
    EXPECT_EQ(whole->refcount, 1);
    EXPECT_EQ(brigade.head, left);
    EXPECT_EQ(kiv_stream_bucket_make_writeable(copy), copy);
    kiv_stream_bucket_unlink(left);
    EXPECT_EQ(brigade.head, right);
    for (kiv_stream_bucket* bucket : {whole, copy, left, right}) kiv_stream_bucket_delref(bucket);
    kiv_stream_close(s);
}

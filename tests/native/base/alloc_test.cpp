// The request heap. Each test works on a heap of its own.
#include "Vorn/base/vorn_alloc.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "Vorn/base/vorn_errors.h"
#include "tests/native/engine.h"

namespace {

// Tests the request heap through its allocation functions and its two usage figures: with false
// the bytes in blocks, with true the memory held from the system. The fixture makes a fresh heap
// current for each test, so the expected figures are exact and start from one chunk of 2 MB. Tests
// of fatal errors run their body under vorn_guard and compare the message. A reset, which is a
// shutdown with false as its first flag, leaves the heap usable, and several tests go on after
// one.
constexpr size_t kb = 1024, mb = 1024 * kb;

struct Alloc : testing::Test {
    vorn_mm_heap* heap = vorn_mm_startup();
    // Must stay below heap, since members are initialized in the order of their declaration and
    // this one installs heap while saving the heap that was current.
    vorn_mm_heap* outer = vorn_mm_set_heap(heap);

    ~Alloc() override {
        // Tests may leave blocks behind, since this ends the whole heap; only then does the
        // earlier heap become current again.
        vorn_mm_shutdown(heap, true, true);
        vorn_mm_set_heap(outer);
    }

    // The message of the fatal error that ends the body.
    template <class Body> static std::string error_of(Body body) {
        // Cleared first, so that a message from an earlier error can't satisfy the comparison when
        // the body raises none.
        engine_last_error = "none";
        EXPECT_FALSE(vorn_guard(body));
        return engine_last_error;
    }
};

TEST_F(Alloc, SizesAreRoundedToTheirClass) {
    // Pairs of the size asked for and the size given. Small sizes go up to a class, as 65 to 80;
    // above 3072 whole pages are given, as 3073 to 4096. The largest run within a chunk is 2 MB
    // less one page, and one byte more makes a huge block.
    const size_t cases[][2] = {{0, 8},
                               {1, 8},
                               {8, 8},
                               {9, 16},
                               {64, 64},
                               {65, 80},
                               {100, 112},
                               {257, 320},
                               {3072, 3072},
                               {3073, 4096},
                               {4097, 8192},
                               {2 * mb - 4096, 2 * mb - 4096},
                               {2 * mb - 4095, 2 * mb},
                               {3 * mb + 1, 3 * mb + 4096}};
    for (auto& [asked, given] : cases) {
        void* block = _emalloc(asked);
        EXPECT_EQ(_vorn_mem_block_size(block), given) << asked;
        // A block of 2 MB or more takes 24 bytes of the heap besides its own size, and freeing it
        // must give those back too.
        EXPECT_EQ(vorn_memory_usage(false), given + (given >= 2 * mb ? 24 : 0)) << asked;
        _efree(block);
        EXPECT_EQ(vorn_memory_usage(false), 0u) << asked;
    }
    for (size_t size = 1; size <= 3072; ++size) {
        void* block = _emalloc(size);
        size_t given = _vorn_mem_block_size(block);
        // The waste is under 8 bytes or under a quarter of the size asked for: 257 gets 320, and
        // 63 * 4 = 252 is still below 257.
        EXPECT_TRUE(given >= size && (given - size < 8 || (given - size) * 4 < size)) << size;
        _efree(block);
    }
    _efree(nullptr);
}

TEST_F(Alloc, KnownSizesShareTheClassesOfOthers) {
    void* block = _emalloc_24();
    _efree(block);
    // The block freed last is handed out first, so getting the same address proves that 20 and 24
    // bytes share a class.
    EXPECT_EQ(_emalloc(20), block);
    _efree_24(block);
    EXPECT_EQ(emalloc_sized<17>(), block);
    _efree_large(_emalloc_large(5000), 5000);
    _efree_huge(_emalloc_huge(3 * mb), 3 * mb);
    // These are the bytes of the block from emalloc_sized, which is still held; the large and the
    // huge block have left nothing.
    EXPECT_EQ(vorn_memory_usage(false), 24u);
}

TEST_F(Alloc, ReallocKeepsTheBlockWhileItsSizeFits) {
    char* block = static_cast<char*>(_emalloc(100));
    // Sizes from 97 to 112 share the class of the first request, so the block stays; 90 belongs to
    // the class of 96 and has to move.
    EXPECT_EQ(_erealloc(block, 97), block);
    EXPECT_EQ(_erealloc(block, 105), block);
    char* smaller = static_cast<char*>(_erealloc(block, 90));
    EXPECT_NE(smaller, block);
    EXPECT_EQ(_vorn_mem_block_size(smaller), 96u);

    char* run = static_cast<char*>(_emalloc(8 * kb));
    EXPECT_EQ(_erealloc(run, 12 * kb), run); // the next page is free
    char* neighbour = static_cast<char*>(_emalloc(4 * kb));
    EXPECT_EQ(neighbour, run + 12 * kb);
    std::memset(run, 'x', 12 * kb);
    // The neighbour now occupies the page behind the run, so it can't grow in place as it did
    // before.
    char* moved = static_cast<char*>(_erealloc(run, 16 * kb));
    EXPECT_NE(moved, run);
    EXPECT_EQ(moved[12 * kb - 1], 'x');
    EXPECT_EQ(_erealloc(moved, 4 * kb), moved);
    EXPECT_EQ(vorn_memory_usage(false), 96 + 8 * kb);
    // The peak is 96, the neighbour's 4 KB and the moved run's 16 KB; the old 12 KB aren't counted
    // on top.
    EXPECT_EQ(vorn_memory_peak_usage(false), 96 + 20 * kb); // never both blocks of a move

    char* huge = static_cast<char*>(_emalloc(3 * mb));
    huge[2 * mb] = 'y';
    EXPECT_EQ(_erealloc(huge, 5 * mb / 2), huge);
    EXPECT_EQ(vorn_memory_usage(true), 2 * mb + 5 * mb / 2);
    huge = static_cast<char*>(_erealloc(huge, 40 * mb));
    EXPECT_EQ(huge[2 * mb], 'y');
    // At 1 MB the block is no longer huge: it fits in the first chunk, and its own mapping goes
    // back.
    huge = static_cast<char*>(_erealloc(huge, 1 * mb));
    EXPECT_EQ(vorn_memory_usage(true), 2 * mb);
}

// A copy size beyond the old block must not read past it: the page behind this one belongs to nobody.
TEST_F(Alloc, GrowingCopiesNoMoreThanTheOldBlockHeld) {
    char* last = nullptr;
    // A chunk has 512 pages and its first is not given out, so the 511th block ends exactly at the
    // chunk's end.
    for (int page = 0; page < 511; ++page) last = static_cast<char*>(_emalloc(4096));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(last + 4096) % (2 * mb), 0u);
    last[0] = 'z';
    char* grown = static_cast<char*>(_erealloc2(last, mb, mb));
    EXPECT_EQ(grown[0], 'z');
}

TEST_F(Alloc, RandomBlocksKeepTheirContents) {
    struct entry {
        unsigned char* block;
        size_t size;
    };
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<entry> alive(600, {nullptr, 0});
    // Each block is filled with the low byte of its size, so the size alone is enough to check it.
    // Blocks from 5000 bytes on are sampled at every 997th byte and at the last one, to keep the
    // test fast.
    auto whole = [](const entry& e) {
        unsigned char mark = static_cast<unsigned char>(e.size);
        for (size_t at = 0; at < e.size; at += e.size < 5000 ? 1 : 997)
            if (e.block[at] != mark) return false;
        return !e.size || e.block[e.size - 1] == mark;
    };
    for (int step = 0; step < 60000; ++step) {
        entry& e = alive[random() % alive.size()];
        ASSERT_TRUE(whole(e));
        // Every 500th step may ask for up to 4 MB, which reaches huge blocks, other multiples of 7
        // for page runs up to 60 KB, and the rest stay among small classes. Zero can come up as
        // well.
        size_t size = random() % (step % 500 == 0 ? 4 * mb : step % 7 == 0 ? 60 * kb : 700);
        if (random() % 3) {
            size_t kept = e.size < size ? e.size : size;
            // Taken from the old size, before the entry is updated: the kept part must still carry
            // the old mark after the block has moved or changed size.
            unsigned char mark = static_cast<unsigned char>(e.size);
            e.block = static_cast<unsigned char*>(_erealloc(e.block, size));
            ASSERT_TRUE(!kept || (e.block[0] == mark && e.block[kept - 1] == mark));
        } else {
            _efree(e.block);
            e.block = static_cast<unsigned char*>(_emalloc(size));
        }
        e.size = size;
        std::memset(e.block, static_cast<int>(size), size);
        if (step % 20000 == 10000) vorn_mm_gc(heap);
    }
    for (entry& e : alive) _efree(e.block);
    EXPECT_EQ(vorn_memory_usage(false), 0u);
    // Freed small blocks hold on to their pages until a garbage step.
    vorn_mm_gc(heap);
    // Every page is free again: the main chunk has its longest run.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(_emalloc(2 * mb - 4096)) % (2 * mb), 4096u);
}

TEST_F(Alloc, LimitEndsTheRequestAndRestsForItsReport) {
    // A limit below one chunk is raised to 2 MB, as the messages below show.
    EXPECT_EQ(vorn_set_memory_limit(1000), 0);
    EXPECT_EQ(error_of([] { _emalloc(3 * mb); }),
              "Allowed memory size of 2097152 bytes exhausted (tried to allocate 3145728 bytes)");
    // 40000 bytes become ten pages, the 40960 of the message. 51 such runs fit into the 511 pages,
    // and the next one would need a second chunk.
    EXPECT_EQ(error_of([] {
                  for (;;) _emalloc(40000);
              }),
              "Allowed memory size of 2097152 bytes exhausted (tried to allocate 40960 bytes)");
    EXPECT_EQ(vorn_memory_usage(true), 2 * mb);
    // The error left the loop's blocks allocated, with one page free; without this reset the 1 MB
    // run would meet the limit again.
    vorn_mm_shutdown(heap, false, true);
    EXPECT_TRUE(vorn_guard([] { _emalloc(mb); }));
}

TEST_F(Alloc, LimitBelowWhatIsHeldStillHolds) {
    void* held = _emalloc(20 * mb);
    vorn_set_memory_limit(4 * mb);
    EXPECT_EQ(error_of([] { _emalloc(3 * mb); }),
              "Allowed memory size of 4194304 bytes exhausted (tried to allocate 3145728 bytes)");
    // The message names the whole new size, 21 MB, and not the 1 MB by which the block would grow.
    EXPECT_EQ(error_of([&] { _erealloc(held, 21 * mb); }),
              "Allowed memory size of 4194304 bytes exhausted (tried to allocate 22020096 bytes)");
}

// 511 pages of small blocks fill the main chunk; once they are free, the garbage step makes room for a run.
TEST_F(Alloc, GarbageStepFreesPagesBeforeTheLimitStrikes) {
    vorn_set_memory_limit(2 * mb);
    std::vector<void*> blocks;
    for (int n = 0; n < 511 * 512; ++n) blocks.push_back(_emalloc_8());
    for (void* block : blocks) _efree_8(block);
    EXPECT_TRUE(vorn_guard([] { _emalloc(mb); }));
}

TEST_F(Alloc, GarbageStepCountsWholeRunsOnly) {
    std::vector<void*> blocks;
    // A page holds 512 blocks of 8 bytes, so the last one opens a second page. It is never freed
    // and keeps that page from being collected.
    for (int n = 0; n < 512 + 1; ++n) blocks.push_back(_emalloc_8());
    EXPECT_EQ(vorn_mm_gc(heap), 0u);
    for (int n = 0; n < 512; ++n) _efree_8(blocks[n]);
    EXPECT_EQ(vorn_mm_gc(heap), 4096u);
    EXPECT_EQ(vorn_mm_gc(heap), 0u);
    std::vector<void*> wide; // runs of several pages
    for (int n = 0; n < 64; ++n) wide.push_back(_emalloc_320());
    for (void* block : wide) _efree_320(block);
    // 64 blocks of 320 bytes fill 20480 bytes, one run of five pages, which goes back as a whole.
    EXPECT_EQ(vorn_mm_gc(heap), 5 * 4096u);
}

TEST_F(Alloc, ResetKeepsChunksByTheRunningAverageAndCountsThem) {
    for (int n = 0; n < 5; ++n) _emalloc(2 * mb - 4096);
    EXPECT_EQ(vorn_memory_usage(true), 10 * mb);
    // The average lies halfway between 1 and the peak of 5 chunks; the first chunk and the two
    // cached ones make the 6 MB.
    vorn_mm_shutdown(heap, false, true); // average 3: two stay in the cache
    EXPECT_EQ(vorn_memory_usage(true), 6 * mb);
    EXPECT_EQ(vorn_memory_usage(false), 0u);
    EXPECT_EQ(vorn_memory_peak_usage(false), 0u);
    for (int n = 0; n < 3; ++n) _emalloc(2 * mb - 4096);
    EXPECT_EQ(vorn_memory_usage(true), 6 * mb);
    _emalloc(mb);
    EXPECT_EQ(vorn_memory_usage(true), 8 * mb);
}

TEST_F(Alloc, CachedChunksGiveWayToABlockWithinTheLimit) {
    for (int n = 0; n < 9; ++n) _emalloc(2 * mb - 4096);
    vorn_mm_shutdown(heap, false, true);
    EXPECT_EQ(vorn_memory_usage(true), 10 * mb);
    vorn_set_memory_limit(12 * mb);
    // The 10 MB block and the first chunk make exactly 12 MB, so all four cached chunks have to go
    // first.
    EXPECT_TRUE(vorn_guard([] { _emalloc(10 * mb); }));
    EXPECT_EQ(vorn_memory_usage(true), 12 * mb);
}

TEST_F(Alloc, EmptyChunksGoBackToTheSystemButForOne) {
    std::vector<void*> runs;
    for (int n = 0; n < 20; ++n) runs.push_back(_emalloc(2 * mb - 4096));
    for (void* run : runs) _efree(run);
    // What remains is the first chunk and a single empty one.
    EXPECT_EQ(vorn_memory_usage(true), 4 * mb);
}

TEST_F(Alloc, ComputedSizesThatOverflowEndTheRequest) {
    EXPECT_EQ(error_of([] { _safe_emalloc(size_t{1} << 32, size_t{1} << 32, 0); }),
              "Possible integer overflow in memory allocation (4294967296 * 4294967296 + 0)");
    EXPECT_EQ(error_of([] { _safe_realloc(nullptr, SIZE_MAX, 1, 1); }),
              "Possible integer overflow in memory allocation (18446744073709551615 * 1 + 1)");
    volatile size_t all = SIZE_MAX; // the compiler sees through plain ones
    // The product isn't at fault here: rounding this size up to whole pages would pass the largest
    // size_t.
    EXPECT_EQ(error_of([&] { _emalloc(all - 7); }),
              "Possible integer overflow in memory allocation (18446744073709551608 + 4096)");
    EXPECT_EQ(error_of([] { _estrndup("", SIZE_MAX); }),
              "Possible integer overflow in memory allocation (1 * 18446744073709551615 + 1)");
    // A factor of zero makes the product zero however large the other is, so just the 16 bytes are
    // asked for.
    EXPECT_EQ(_vorn_mem_block_size(_safe_emalloc(0, SIZE_MAX, 16)), 16u);
    EXPECT_STREQ(_estrndup("abcdef", 3), "abc");
}

TEST_F(Alloc, ForeignBlocksEndTheProcess) {
    vorn_mm_heap* other = vorn_mm_startup();
    void* block = _vorn_mm_alloc(other, 100);
    auto corrupted = testing::ExitedWithCode(1);
    // EXPECT_EXIT runs its statement in a child process, so the exit leaves this process and both
    // heaps as they were.
    EXPECT_EXIT(_efree(block), corrupted, "vorn_mm_heap corrupted");
    EXPECT_EXIT(_efree(reinterpret_cast<void*>(64 * mb)), corrupted, "vorn_mm_heap corrupted");
    // A run of pages begins on a page boundary, so an address 8 bytes into it can't be a block.
    EXPECT_EXIT(_efree(static_cast<char*>(_emalloc(5000)) + 8), corrupted, "vorn_mm_heap corrupted");
    vorn_mm_shutdown(other, true, true);
}

TEST_F(Alloc, ChunkSourceServesAllMappingsAndOutlivesResets) {
    // Static, because the callbacks are plain function pointers and can't capture a local
    // variable.
    static size_t held;
    struct counts {
        int obtained;
    };
    vorn_mm_chunk_source_ops ops = {[](vorn_mm_chunk_source* source, size_t size, size_t alignment) {
                                        held += size;
                                        // The source can be asked for memory before its data is
                                        // set, so such a mapping adds to held but not to obtained.
                                        if (source->data) ++static_cast<counts*>(source->data)->obtained;
                                        return std::aligned_alloc(alignment, size);
                                    },
                                    [](vorn_mm_chunk_source*, void* address, size_t size) {
                                        held -= size;
                                        std::free(address);
                                    },
                                    nullptr, nullptr};
    counts start{0};
    vorn_mm_heap* own = vorn_mm_startup_ex(&ops, &start, sizeof start);
    for (int request = 0; request < 3; ++request) {
        void* huge = _vorn_mm_alloc(own, 4 * mb);
        std::memset(huge, 1, 4 * mb);
        huge = _vorn_mm_realloc(own, huge, 6 * mb);
        for (int n = 0; n < 100; ++n) std::memset(_vorn_mm_alloc(own, 40000), 1, 40000);
        vorn_mm_shutdown(own, false, true);
    }
    EXPECT_GE(static_cast<counts*>(vorn_mm_get_storage(own)->data)->obtained, 8);
    vorn_mm_shutdown(own, true, true);
    // Zero shows that every mapping came back, and with the size it was obtained with.
    EXPECT_EQ(held, 0u);
}

TEST_F(Alloc, TheEnvironmentSwitchesToTheCLibrary) {
    setenv("USE_VORN_ALLOC", "0", 1);
    start_memory_manager();
    // The variable has been read by now; left set, it could reach whatever starts a memory manager
    // later in this process.
    unsetenv("USE_VORN_ALLOC");
    EXPECT_EQ(is_vorn_mm(), 0);
    void* block = _erealloc(_emalloc_24(), 5 * mb);
    // Blocks of the C library aren't accounted for, so usage and block size are both reported as
    // 0.
    EXPECT_EQ(vorn_memory_usage(false), 0u);
    EXPECT_EQ(_vorn_mem_block_size(block), 0u);
    EXPECT_EQ(vorn_mm_gc(vorn_mm_get_heap()), 0u);
    _efree(block);
    shutdown_memory_manager(true, false);
    shutdown_memory_manager(true, true);
    // start_memory_manager had replaced the current heap, so the test's own is put back before the
    // last check.
    vorn_mm_set_heap(heap);
    EXPECT_EQ(is_vorn_mm(), 1);
}

} // namespace

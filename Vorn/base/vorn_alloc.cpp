// The request heap. Memory comes from the system in chunks of 2 MB that start at multiples of 2 MB; a chunk is carved
// into pages, and runs of pages into small blocks of one size class. No block has a header: its address leads to its
// chunk, and the chunk's page map says what the page holds. Blocks that fit no chunk are mapped on their own, at
// multiples of 2 MB too, where no other block can start.
#include "vorn_alloc.h"

#include <linux/mman.h>
#include <sys/mman.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "vorn_alloc_reset.h"
#include "vorn_errors.h"
#include "vorn_memory_limit.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#endif

namespace {

// With pages of 4 KB, for example, a chunk has 512 of them and 511 can be handed out.
constexpr uint32_t pages_per_chunk = VORN_MM_CHUNK_SIZE / VORN_MM_PAGE_SIZE;
constexpr uint32_t usable_pages = pages_per_chunk - 1; // the first one is the chunk's header
constexpr int relocation_pages = 7;                    // runs up to this length bring their chunk to the ring's front

// The link lies in the first bytes of the free element itself, so a free list costs no memory, and
// writing to a block after it was freed destroys the list.
struct free_block {
    free_block* next;
};

struct size_class {
    uint32_t size;
    uint16_t elements;
    uint16_t pages;
};

// The row's number is dropped here, so the rows have to stand in the order of their numbers:
// class_of, the free lists and the page map all use the position in this table as the class.
constexpr size_class classes[VORN_MM_BINS] = {
#define VORN_MM_ROW(number, size, elements, pages) {size, elements, pages},
    VORN_MM_SIZE_CLASSES(VORN_MM_ROW)
#undef VORN_MM_ROW
};

// Page map entries.
constexpr uint32_t page_run = 1u << 30;   // first page of a run: bits 0-9 its length
// An entry with this bit and without later_page belongs to the first page of a run. Every page of
// the run carries the class, so a free needn't look for the first page.
constexpr uint32_t small_run = 1u << 31;  // bits 0-4 the size class
constexpr uint32_t later_page = page_run; // with small_run: bits 16-24 lead back to the run's first page
constexpr uint32_t class_mask = 0x1F;
constexpr uint32_t run_mask = 0x3FF;
// The counter shares its bits with the way back in later pages. That works because counts are kept
// in the entry of the first page, which has no way back to store.
constexpr int counter_shift = 16; // first page of a small run: free elements, while vorn_mm_gc counts them

} // namespace

// The nodes are small blocks of the same heap. A reset therefore drops them together with the
// chunks, and needs to free none of them one by one.
struct vorn_mm_huge_block {
    void* address;
    size_t size;
    vorn_mm_huge_block* next;
};

struct vorn_mm_chunk_header;

struct vorn_mm_heap {
    int custom; // the custom handlers serve every request
    // Null when the heap maps its memory itself; otherwise a malloc'ed record that destroy_heap
    // frees after the last chunk.
    vorn_mm_chunk_source* source;
    size_t size; // bytes handed out
    size_t peak;
    free_block* free_lists[VORN_MM_BINS];
    // Compared with the limit, unlike size: a chunk counts in full as soon as it is held, however
    // little of it is handed out.
    size_t system_bytes; // held from the system: chunks in use, cached chunks, huge blocks
    size_t system_peak;
    size_t limit;
    int overflow; // an error about memory is being raised: the limit rests
    vorn_mm_huge_block* huge_blocks;
    vorn_mm_chunk_header* main_chunk;
    vorn_mm_chunk_header* cached_chunks; // linked by next
    int chunk_count;
    int peak_chunk_count;
    int cached_count;
    double average_chunk_count; // of the requests' peaks
    int delete_boundary;        // these two keep a chunk count that swings around one value
    // Counts how often a chunk went back to the system while delete_boundary chunks remained; see
    // vorn_mm_retire_chunk.
    int delete_count;           // from mapping and releasing a chunk each time
    void* (*custom_malloc)(size_t);
    void (*custom_free)(void*);
    void* (*custom_realloc)(void*, size_t);
    void (*custom_reset)();
};

struct vorn_mm_chunk_header {
    vorn_mm_heap* heap; // null in a cached chunk
    vorn_mm_chunk_header* next;
    vorn_mm_chunk_header* prev;
    uint32_t free_pages;
    // The bound may lie too high, when pages just before it are free as well, but not too low.
    // find_pages moves it down when it gets there.
    uint32_t free_tail; // all pages from here on are free
    uint32_t sequence;
    // The heap's own record thus lives in the first page of its main chunk, which is why that
    // chunk is not retired, and why nothing of the heap may be read once it is released.
    vorn_mm_heap heap_slot; // the main chunk's holds the heap
    // One bit for each page, set while it is used. Bit 0 stays set for the header.
    uint64_t used[pages_per_chunk / 64];
    // Entries of free pages, and of the later pages of a large run, may be left over from earlier
    // use. The bitmap decides whether a page is used, and only then does the entry of a run's
    // first page count.
    uint32_t map[pages_per_chunk];

    char* page(uint32_t number) { return reinterpret_cast<char*>(this) + number * VORN_MM_PAGE_SIZE; }
};
// Runs start at page 1, so a larger header would be overwritten by the first block.
static_assert(sizeof(vorn_mm_chunk_header) <= VORN_MM_PAGE_SIZE);

namespace {

// The functions without a heap parameter work on this one and read it without a test, so it has to
// be set before the first of them is called.
vorn_mm_heap* current_heap;
bool huge_pages;
bool first_chunk_joined; // it has been tried, once for the process
size_t system_page_size = VORN_MM_PAGE_SIZE;

// Zero means null or a huge block, since the first page of a chunk is its header and no block in a
// chunk can start there. The callers rest on this to tell the kinds apart.
VORN_INLINE size_t chunk_offset(const void* block) {
    return reinterpret_cast<uintptr_t>(block) & (VORN_MM_CHUNK_SIZE - 1);
}

VORN_INLINE vorn_mm_chunk_header* chunk_of(const void* block) {
    return reinterpret_cast<vorn_mm_chunk_header*>(reinterpret_cast<uintptr_t>(block) & ~(VORN_MM_CHUNK_SIZE - 1));
}

[[noreturn]] VORN_COLD void corrupted() {
    std::fputs("vorn_mm_heap corrupted\n", stderr);
    std::exit(1);
}

// Reads the header before it can compare anything, so the block has to lie in a chunk: null and
// huge blocks must be sorted out first by their offset of zero.
VORN_INLINE vorn_mm_chunk_header* own_chunk(vorn_mm_heap* heap, const void* block) {
    vorn_mm_chunk_header* chunk = chunk_of(block);
    if (VORN_UNLIKELY(chunk->heap != heap)) corrupted();
    return chunk;
}

bool is_used(const vorn_mm_chunk_header* chunk, uint32_t page) { return chunk->used[page / 64] >> (page % 64) & 1; }

// Calls change(word, bits) for every word of the bitmap that the pages touch.
template <class Change> void each_word(vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count, Change change) {
    for (uint32_t end = first + count; first < end;) {
        // For first 60 and count 10, the first round has bit 60 and n 4 and passes the top four
        // bits of word 0; the second has bit 0 and n 6 and passes 0x3F for word 1. n lies between
        // 1 and 64, so the shift by 64 - n stays below the width of the word.
        uint32_t bit = first % 64, n = end - first < 64 - bit ? end - first : 64 - bit;
        change(chunk->used[first / 64], (~uint64_t{0} >> (64 - n)) << bit);
        first += n;
    }
}
void mark_used(vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count) {
    each_word(chunk, first, count, [](uint64_t& word, uint64_t bits) { word |= bits; });
}
void mark_free(vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count) {
    each_word(chunk, first, count, [](uint64_t& word, uint64_t bits) { word &= ~bits; });
}
bool all_free(vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count) {
    uint64_t found = 0;
    each_word(chunk, first, count, [&](uint64_t& word, uint64_t bits) { found |= word & bits; });
    return !found;
}

// The first page from `from` on that is used (or free), looking at words that start below `end`; pages_per_chunk when
// there is none.
template <bool Used> uint32_t next_page(const vorn_mm_chunk_header* chunk, uint32_t from, uint32_t end) {
    uint32_t word = from / 64;
    // Shifting right and back left clears the bits below `from`. That first word is looked at
    // whatever `end` says, and words are looked at whole, so a page found may lie beyond `end`.
    uint64_t bits = (Used ? chunk->used[word] : ~chunk->used[word]) >> (from % 64) << (from % 64);
    while (!bits) {
        if (++word * 64 >= end) return pages_per_chunk;
        bits = Used ? chunk->used[word] : ~chunk->used[word];
    }
    return word * 64 + __builtin_ctzll(bits);
}

void raise_to(size_t& peak, size_t value) {
    if (peak < value) peak = value;
}

// The peak is kept up to date at every addition, so a free has no more to do than to subtract.
VORN_INLINE void count_in(vorn_mm_heap* heap, size_t size) {
    size_t now = heap->size += size;
    if (VORN_UNLIKELY(heap->peak < now)) heap->peak = now;
}

// What is left behind when a request ends must not look like anything.
void poison([[maybe_unused]] void* address, [[maybe_unused]] size_t size) {
#ifdef VORN_DEBUG
    std::memset(address, 0x5A, size);
#endif
}

// The format must take an int and then a string, for errno and its text.
VORN_COLD void report_system(const char* format) { std::fprintf(stderr, format, errno, std::strerror(errno)); }

void unmap(void* address, size_t size) {
    if (munmap(address, size) != 0) report_system("\nmunmap() failed: [%d] %s\n");
}

void* vorn_mm_map_anonymous(size_t size) {
    // MAP_HUGETLB takes from the pages the system has set aside for this. When none is left the
    // call fails, and an ordinary mapping is made instead.
    if (huge_pages && size == VORN_MM_CHUNK_SIZE) {
        void* got = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_HUGETLB, -1, 0);
        if (got != MAP_FAILED) return got;
    }
    void* got = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (got != MAP_FAILED) return got;
    report_system("\nmmap() failed: [%d] %s\n");
    return nullptr;
}

// The system promises no more than page alignment. The exact size is tried first because it often
// fits, above all next to earlier chunks; only when it doesn't is a larger piece mapped and cut to
// shape.
void* vorn_mm_map_aligned(size_t size) {
    char* got = static_cast<char*>(vorn_mm_map_anonymous(size));
    if (!got) return nullptr;
    if (size_t offset = chunk_offset(got)) {
        unmap(got, size);
        // Addresses come at multiples of the system page, so at most 2 MB less one page must be
        // skipped to reach a multiple of 2 MB. With 4 KB pages and a mapping at offset 0x180000,
        // spare is 0x1FF000: 0x80000 bytes go at the front and the other 0x17F000 at the back.
        size_t spare = VORN_MM_CHUNK_SIZE - system_page_size;
        got = size > SIZE_MAX - spare ? nullptr : static_cast<char*>(vorn_mm_map_anonymous(size + spare));
        if (!got) return nullptr;
        offset = chunk_offset(got);
        size_t front = offset ? VORN_MM_CHUNK_SIZE - offset : 0;
        if (front) unmap(got, front);
        got += front;
        if (spare > front) unmap(got + size, spare - front);
    }
    // A heap that outgrows its first chunk fills most of the next ones, and fewer pages take less time to fault in and
    // to find again.
    if (huge_pages || current_heap) madvise(got, size, MADV_HUGEPAGE);
    return got;
}

// The sanitizers look for pointers in the heap's memory, and forget what they knew of these addresses.
void tell_sanitizer([[maybe_unused]] void* address, [[maybe_unused]] size_t old_size,
                    [[maybe_unused]] size_t new_size) {
#ifdef __SANITIZE_ADDRESS__
    if (old_size) __lsan_unregister_root_region(address, old_size);
    if (new_size) {
        __asan_unpoison_memory_region(address, new_size);
        __lsan_register_root_region(address, new_size);
    }
#endif
}

// A source must keep to the alignment it is asked for. chunk_of finds the header by masking an
// address, and offset zero has to mean a huge block.
void* vorn_mm_get_chunk_memory(vorn_mm_chunk_source* source, size_t size) {
    void* got = source ? source->ops.obtain(source, size, VORN_MM_CHUNK_SIZE) : vorn_mm_map_aligned(size);
    if (got) tell_sanitizer(got, 0, size);
    return got;
}

void vorn_mm_return_memory(vorn_mm_chunk_source* source, void* address, size_t size) {
    tell_sanitizer(address, size, 0);
    if (source) source->ops.release(source, address, size);
    else unmap(address, size);
}

// Reports and unwinds to the request's guard. The error handler may allocate beyond the limit.
[[noreturn]] VORN_COLD void vorn_mm_raise_limit_error(vorn_mm_heap* heap, const char* format, size_t first,
                                                      size_t size) {
    // With overflow set, the limit checks let requests through, so the error handler can work. If
    // the system has no memory either, this is entered a second time, reports nothing and unwinds
    // to the guard around the first report, after which overflow is cleared and the unwinding goes
    // on to the request.
    if (!heap->overflow) { // else not even the report found memory: the guard below goes on
        heap->overflow = 1;
        vorn_guard([&] { vorn_error(E_ERROR, format, first, size); });
        heap->overflow = 0;
    }
    vorn_bailout();
}

[[noreturn]] VORN_COLD void limit_reached(vorn_mm_heap* heap, size_t size) {
    vorn_mm_raise_limit_error(heap, "Allowed memory size of %zu bytes exhausted (tried to allocate %zu bytes)",
                              heap->limit, size);
}

[[noreturn]] VORN_COLD void out_of_memory(vorn_mm_heap* heap, size_t size) {
    vorn_mm_raise_limit_error(heap, "Out of memory (allocated %zu) (tried to allocate %zu bytes)", heap->system_bytes,
                              size);
}

bool has_room(const vorn_mm_heap* heap, size_t size) {
    // The subtraction can't wrap as system_bytes + size could. The first test is needed for it,
    // because the heap may hold more than the limit: after an error was handled beyond it, or
    // after the limit was lowered.
    return heap->system_bytes <= heap->limit && size <= heap->limit - heap->system_bytes;
}

// Needs a chunk in the cache. The link is read before the release, since it lies in the memory
// that goes away.
void release_cached_chunk(vorn_mm_heap* heap) {
    vorn_mm_chunk_header* chunk = heap->cached_chunks;
    heap->cached_chunks = chunk->next;
    --heap->cached_count;
    heap->system_bytes -= VORN_MM_CHUNK_SIZE;
    vorn_mm_return_memory(heap->source, chunk, VORN_MM_CHUNK_SIZE);
}

// Room below the limit for a mapping: what lies idle in the heap goes first.
bool make_room(vorn_mm_heap* heap, size_t size) {
    auto release_idle = [&] {
        while (!has_room(heap, size) && heap->cached_chunks) release_cached_chunk(heap);
        return has_room(heap, size);
    };
    // The garbage step may retire chunks, and some of them land in the cache, so the cache is
    // emptied a second time. When the step has freed nothing, a second round would find nothing
    // new.
    return release_idle() || (vorn_mm_gc(heap) && release_idle());
}

void count_system(vorn_mm_heap* heap, size_t size) {
    heap->system_bytes += size;
    raise_to(heap->system_peak, heap->system_bytes);
}

// The map isn't cleared, as no entry is read for a page that the bitmap calls free. Entry 0 makes
// the header a run of one page, so that release and reallocate end in corrupted() for an address
// inside it.
void init_pages(vorn_mm_chunk_header* chunk) {
    chunk->free_pages = usable_pages;
    chunk->free_tail = 1;
    std::memset(chunk->used, 0, sizeof chunk->used);
    chunk->used[0] = 1;
    chunk->map[0] = page_run | 1;
}

// The ring is closed, so there is no null to care for. Given main_chunk->prev as prev, the chunk
// becomes the last one.
void link_after(vorn_mm_chunk_header* prev, vorn_mm_chunk_header* chunk) {
    chunk->prev = prev;
    chunk->next = prev->next;
    prev->next->prev = chunk;
    prev->next = chunk;
}

// The chunk keeps its own links, and its neighbours forget it. It must not be the main chunk,
// where every walk starts and ends.
void unlink_chunk(vorn_mm_chunk_header* chunk) {
    chunk->next->prev = chunk->prev;
    chunk->prev->next = chunk->next;
}

// An empty chunk leaves the ring: for the cache, or back to the system.
void vorn_mm_retire_chunk(vorn_mm_heap* heap, vorn_mm_chunk_header* chunk) {
    unlink_chunk(chunk);
    --heap->chunk_count;
    // From now on own_chunk stops the program for a pointer into this chunk, as long as it lies in
    // the cache.
    chunk->heap = nullptr;
    // chunk_count is already without this chunk. With an average of 1.0, a chunk that leaves one
    // other and an empty cache is kept, as 1 < 1.1; one that leaves two goes on to the second
    // test.
    if (heap->chunk_count + heap->cached_count < heap->average_chunk_count + 0.1 ||
        (heap->chunk_count == heap->delete_boundary && heap->delete_count >= 4)) {
        chunk->next = heap->cached_chunks;
        heap->cached_chunks = chunk;
        ++heap->cached_count;
        return;
    }
    heap->system_bytes -= VORN_MM_CHUNK_SIZE;
    // Suppose the count falls back to 2 again and again with the cache empty and an average of
    // 1.0. The first release sets delete_boundary to 2, the next four raise delete_count to 4, and
    // the sixth chunk goes to the cache instead of the system.
    if (!heap->cached_chunks) {
        if (heap->chunk_count != heap->delete_boundary) {
            heap->delete_boundary = heap->chunk_count;
            heap->delete_count = 0;
        } else {
            ++heap->delete_count;
        }
    }
    // The older of two chunks stays.
    if (heap->cached_chunks && chunk->sequence <= heap->cached_chunks->sequence) {
        // One chunk enters the cache and one leaves it, so cached_count stays as it is, and the
        // chunk taken off system_bytes above is right whichever of the two goes.
        vorn_mm_chunk_header* head = heap->cached_chunks;
        chunk->next = head->next;
        heap->cached_chunks = chunk;
        chunk = head;
    }
    vorn_mm_return_memory(heap->source, chunk, VORN_MM_CHUNK_SIZE);
}

// A chunk from the cache or the system, at the end of the ring; null when the garbage step has freed pages instead.
vorn_mm_chunk_header* add_chunk(vorn_mm_heap* heap, uint32_t pages) {
    // A cached chunk is already part of system_bytes, so it needs neither the limit check nor
    // count_system.
    vorn_mm_chunk_header* chunk = heap->cached_chunks;
    if (chunk) {
        heap->cached_chunks = chunk->next;
        --heap->cached_count;
    } else {
        if (!has_room(heap, VORN_MM_CHUNK_SIZE)) {
            // The freed pages may be in any chunk of the ring, and chunks may have left it, so the
            // caller starts its search anew instead of getting a chunk here. The same holds when
            // the system refuses memory below.
            if (vorn_mm_gc(heap)) return nullptr;
            if (!heap->overflow) limit_reached(heap, pages * VORN_MM_PAGE_SIZE);
        }
        chunk = static_cast<vorn_mm_chunk_header*>(vorn_mm_get_chunk_memory(heap->source, VORN_MM_CHUNK_SIZE));
        if (!chunk) {
            if (vorn_mm_gc(heap)) return nullptr;
            out_of_memory(heap, pages * VORN_MM_PAGE_SIZE);
        }
        count_system(heap, VORN_MM_CHUNK_SIZE);
    }
    // The peak feeds the average that decides at the next reset how many chunks stay cached.
    if (heap->peak_chunk_count < ++heap->chunk_count) heap->peak_chunk_count = heap->chunk_count;
    chunk->heap = heap;
    link_after(heap->main_chunk->prev, chunk);
    chunk->sequence = chunk->prev->sequence + 1;
    init_pages(chunk);
    return chunk;
}

// The best fit for a run of pages: its first page, 0 when the chunk has none.
uint32_t find_pages(vorn_mm_chunk_header* chunk, uint32_t pages) {
    // Page 0 is the header, so 0 can stand for no fit. A hole of exactly the right length ends the
    // search at once; otherwise the shortest one that is long enough wins, and the first among
    // equals.
    uint32_t best = 0, best_length = pages_per_chunk;
    for (uint32_t start = 1;;) {
        start = next_page<false>(chunk, start, pages_per_chunk);
        if (start == pages_per_chunk) return best;
        uint32_t end = next_page<true>(chunk, start, chunk->free_tail), length = end - start;
        // No used page follows, so this hole is the free end of the chunk. Say pages 4 to 6 are
        // free and the end starts at page 20 of 512: a request for 2 pages gets page 4, since 492
        // is no better than 3, while a request for 5 gets page 20 and moves free_tail to 25. The
        // caller must then really take the run, as vorn_mm_take_pages does, because free_tail has
        // moved already.
        if (end == pages_per_chunk) {
            bool fits = length >= pages && length < best_length;
            chunk->free_tail = fits ? start + pages : start;
            return fits ? start : best;
        }
        if (length == pages) return start;
        if (length > pages && length < best_length) best = start, best_length = length;
        start = end;
    }
}

// The first chunk starts with small pages, so that a short request holds little memory. A request that has come this
// far would go on faulting them in one by one, which takes many times as long as one large page does.
constexpr uint32_t pages_before_joining = pages_per_chunk * 3 / 8;

VORN_COLD void join_first_chunk(vorn_mm_heap* heap) {
    // Set before the attempt and whatever its outcome, so the system is asked once and not at
    // every later run. Memory from a source is left alone.
    first_chunk_joined = true;
    if (!heap->source) madvise(heap->main_chunk, VORN_MM_CHUNK_SIZE, MADV_COLLAPSE);
}

// Searches the ring from the main chunk on, then asks for another chunk. No more than usable_pages
// may be requested: a new chunk is taken from page 1 without a check of its length.
void* vorn_mm_take_pages(vorn_mm_heap* heap, uint32_t pages) {
    vorn_mm_chunk_header* chunk = heap->main_chunk;
    uint32_t first = 0;
    int steps = 0;
    for (;;) {
        // The count of free pages is a cheap first test that spares the bitmap walk in full
        // chunks. It doesn't promise a run, because the pages may be scattered.
        if (chunk->free_pages >= pages && (first = find_pages(chunk, pages))) break;
        if (chunk->next != heap->main_chunk) {
            chunk = chunk->next;
            ++steps;
        } else if ((chunk = add_chunk(heap, pages))) {
            first = 1;
            break;
        } else {
            chunk = heap->main_chunk;
            steps = 0;
        }
    }
    if (VORN_UNLIKELY(!first_chunk_joined && first + pages > pages_before_joining)) join_first_chunk(heap);
    // When the walk went past three chunks or more, the one that served moves right behind the
    // main chunk, so the next short run is likely to be found after one step.
    if (steps > 2 && pages <= relocation_pages) {
        unlink_chunk(chunk);
        link_after(heap->main_chunk, chunk);
    }
    chunk->free_pages -= pages;
    mark_used(chunk, first, pages);
    chunk->map[first] = page_run | pages;
    // This is for a new chunk, where free_tail is still 1. In a searched chunk, find_pages has
    // already moved it.
    if (first == chunk->free_tail) chunk->free_tail = first + pages;
    return chunk->page(first);
}

// Doesn't touch heap->size and doesn't retire the chunk; both are left to the callers. Just the
// first map entry is cleared.
void free_pages(vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count) {
    poison(chunk->page(first), count * VORN_MM_PAGE_SIZE);
    chunk->free_pages += count;
    mark_free(chunk, first, count);
    chunk->map[first] = 0;
    // With free_tail at 30, freeing pages 25 to 29 moves it to 25, even when page 24 is free too.
    if (chunk->free_tail == first + count) chunk->free_tail = first;
}

// The chunk may be gone when this returns, so callers must not touch it afterwards.
void vorn_mm_release_pages(vorn_mm_heap* heap, vorn_mm_chunk_header* chunk, uint32_t first, uint32_t count) {
    free_pages(chunk, first, count);
    if (chunk->free_pages == usable_pages && chunk != heap->main_chunk) vorn_mm_retire_chunk(heap, chunk);
}

// Rounds up: with 4 KB pages, 4096 bytes take one page and 4097 take two.
constexpr uint32_t pages_for(size_t size) { return (size + VORN_MM_PAGE_SIZE - 1) / VORN_MM_PAGE_SIZE; }

VORN_NOINLINE void* vorn_mm_take_page_run(vorn_mm_heap* heap, size_t size) {
    uint32_t pages = pages_for(size);
    void* run = vorn_mm_take_pages(heap, pages);
    count_in(heap, pages * VORN_MM_PAGE_SIZE);
    return run;
}

// The block's chunk must have been checked by own_chunk before, as this one just masks the
// address. A large block starts at a page, so any other address is an error.
void free_page_run(vorn_mm_heap* heap, void* block, uint32_t pages) {
    size_t offset = chunk_offset(block);
    if (offset % VORN_MM_PAGE_SIZE) corrupted();
    heap->size -= pages * VORN_MM_PAGE_SIZE;
    vorn_mm_release_pages(heap, chunk_of(block), offset / VORN_MM_PAGE_SIZE, pages);
}

// The smallest class that holds size bytes: eight steps of 8 up to 64, then four to each power of two.
constexpr VORN_INLINE uint32_t class_of(size_t size) {
    // last is size - 1, so that a size equal to a class still falls into it. For 100 bytes last is
    // 99 and top 6, and (99 >> 4) + 24 - 20 gives class 10, which holds 112 bytes. The 32 keeps
    // top at 5 or more, which makes all steps up to 64 equal and keeps zero away from the bit
    // count; size 0 lands in class 0.
    uint64_t last = size - (size != 0);
    uint32_t top = 63 ^ __builtin_clzll(last | 32);
    return (last >> (top - 2)) + 4 * top - 20;
}

// The same by a look, in steps of 8 bytes.
constexpr auto class_by_size = [] {
    std::array<uint8_t, VORN_MM_MAX_SMALL / 8 + 1> table;
    for (size_t i = 0; i < table.size(); ++i) table[i] = class_of(8 * i);
    return table;
}();

// May be called only when the class's list is empty, because the list's head is overwritten. The
// first element goes to the caller and the others are linked in the order of their addresses.
VORN_NOINLINE void* vorn_mm_refill_class(vorn_mm_heap* heap, uint32_t number) {
    const size_class& c = classes[number];
    char* run = static_cast<char*>(vorn_mm_take_pages(heap, c.pages));
    vorn_mm_chunk_header* chunk = chunk_of(run);
    uint32_t first = chunk_offset(run) / VORN_MM_PAGE_SIZE;
    chunk->map[first] = small_run | number;
    // k leads back to the first page: the third page of a run stores 2 in bits 16 and up, which
    // vorn_mm_gc subtracts.
    for (uint32_t k = 1; k < c.pages; ++k) chunk->map[first + k] = small_run | later_page | k << 16 | number;

    char* last = run + c.size * (c.elements - 1);
    for (char* block = run + c.size; block < last; block += c.size)
        reinterpret_cast<free_block*>(block)->next = reinterpret_cast<free_block*>(block + c.size);
    reinterpret_cast<free_block*>(last)->next = nullptr;
    heap->free_lists[number] = reinterpret_cast<free_block*>(run + c.size);
    // The size of one element, though whole pages were taken: free elements don't count as handed
    // out.
    count_in(heap, c.size);
    return run;
}

VORN_INLINE void* take_small(vorn_mm_heap* heap, uint32_t number) {
    free_block* block = heap->free_lists[number];
    if (VORN_UNLIKELY(!block)) return vorn_mm_refill_class(heap, number);
    heap->free_lists[number] = block->next;
    count_in(heap, classes[number].size);
    return block;
}

// The block goes to the head of the list and is the next one handed out, while it is likely still
// in the processor's cache.
VORN_INLINE void free_small(vorn_mm_heap* heap, void* address, uint32_t number) {
    heap->size -= classes[number].size;
    auto* block = static_cast<free_block*>(address);
    block->next = heap->free_lists[number];
    heap->free_lists[number] = block;
}

VORN_NOINLINE void* vorn_mm_map_huge_block(vorn_mm_heap* heap, size_t size) {
    // Rounds up by masking, which needs a page size that is a power of two. Near SIZE_MAX the sum
    // wraps round to a small number, and the comparison below catches that.
    size_t mapped = (size + system_page_size - 1) & ~(system_page_size - 1);
    if (mapped < size)
        vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%zu + %zu)", size,
                            system_page_size);
    // The node first: should there be no room for it, no mapping is lost.
    constexpr uint32_t node_class = class_of(sizeof(vorn_mm_huge_block));
    auto* node = static_cast<vorn_mm_huge_block*>(take_small(heap, node_class));
    if (!has_room(heap, mapped) && !make_room(heap, mapped) && !heap->overflow) {
        // The error unwinds past this function, so the node has to go back first.
        free_small(heap, node, node_class);
        limit_reached(heap, size);
    }
    void* block = vorn_mm_get_chunk_memory(heap->source, mapped);
    // The garbage step can hand whole chunks back to the system, so a second try may succeed where
    // the first one failed.
    if (!block && vorn_mm_gc(heap)) block = vorn_mm_get_chunk_memory(heap->source, mapped);
    if (!block) {
        free_small(heap, node, node_class);
        out_of_memory(heap, size);
    }
    *node = {block, mapped, heap->huge_blocks};
    heap->huge_blocks = node;
    count_system(heap, mapped);
    count_in(heap, mapped);
    return block;
}

// Returns the link that leads to the node, not the node, so that a caller can take it out of the
// list without knowing its predecessor. The search is linear, and an address that isn't in the
// list ends the program.
vorn_mm_huge_block** find_huge(vorn_mm_heap* heap, void* block) {
    vorn_mm_huge_block** link = &heap->huge_blocks;
    while (*link && (*link)->address != block) link = &(*link)->next;
    if (!*link) corrupted();
    return link;
}

VORN_NOINLINE void free_huge(vorn_mm_heap* heap, void* block) {
    vorn_mm_huge_block** link = find_huge(heap, block);
    vorn_mm_huge_block* node = *link;
    // Read before free_small, which writes its link into the node and makes it available to
    // others.
    size_t size = node->size;
    *link = node->next;
    free_small(heap, node, class_of(sizeof *node));
    heap->system_bytes -= size;
    heap->size -= size;
    vorn_mm_return_memory(heap->source, block, size);
}

VORN_INLINE void* allocate(vorn_mm_heap* heap, size_t size) {
    // Size 0 reads entry 0 of the table and gets a block of the smallest class, not null.
    if (VORN_LIKELY(size <= VORN_MM_MAX_SMALL)) return take_small(heap, class_by_size[(size + 7) / 8]);
    return size <= VORN_MM_MAX_LARGE ? vorn_mm_take_page_run(heap, size) : vorn_mm_map_huge_block(heap, size);
}

VORN_INLINE void release(vorn_mm_heap* heap, void* block) {
    size_t offset = chunk_offset(block);
    if (VORN_UNLIKELY(!offset)) {
        // Freeing null does nothing.
        if (block) free_huge(heap, block);
        return;
    }
    uint32_t entry = own_chunk(heap, block)->map[offset / VORN_MM_PAGE_SIZE];
    if (VORN_LIKELY(entry & small_run)) free_small(heap, block, entry & class_mask);
    else free_page_run(heap, block, entry & run_mask);
}

// Gives what the block can hold, not what was asked for: 100 bytes are reported as 112. Null has
// size 0.
size_t vorn_mm_block_size_of(vorn_mm_heap* heap, void* block) {
    size_t offset = chunk_offset(block);
    if (!offset) return block ? (*find_huge(heap, block))->size : 0;
    uint32_t entry = own_chunk(heap, block)->map[offset / VORN_MM_PAGE_SIZE];
    return entry & small_run ? classes[entry & class_mask].size : (entry & run_mask) * VORN_MM_PAGE_SIZE;
}

// Both blocks exist for a moment; the peaks don't tell.
void* vorn_mm_move_block(vorn_mm_heap* heap, void* block, size_t size, size_t copy) {
    // Moving 3 MB to a place of 4 MB has 7 MB in use for a moment. Putting the old peaks back and
    // raising them to the state after the release leaves those 7 MB out.
    size_t peak = heap->peak, system_peak = heap->system_peak;
    void* moved = allocate(heap, size);
    std::memcpy(moved, block, copy);
    release(heap, block);
    heap->peak = peak;
    heap->system_peak = system_peak;
    raise_to(heap->peak, heap->size);
    raise_to(heap->system_peak, heap->system_bytes);
    return moved;
}

// shrink_huge and grow_huge resize a huge block and return its address from then on, or null when that can't be done.
void* shrink_huge(vorn_mm_heap* heap, vorn_mm_huge_block* node, size_t size) {
    char* address = static_cast<char*>(node->address);
    if (heap->source) {
        auto shrink = heap->source->ops.shrink;
        if (!shrink || !shrink(heap->source, address, node->size, size)) return nullptr;
    } else {
        unmap(address + size, node->size - size);
    }
    return address;
}

// In its place or at another: the pages move, their bytes need no copying.
void* grow_huge(vorn_mm_heap* heap, vorn_mm_huge_block* node, size_t size) {
    size_t more = size - node->size;
    // Only the growth has to fit below the limit, since the old size is part of system_bytes
    // already.
    if (!has_room(heap, more) && !make_room(heap, more) && !heap->overflow) limit_reached(heap, size);
    if (heap->source) {
        auto grow = heap->source->ops.grow;
        return grow && grow(heap->source, node->address, node->size, size) ? node->address : nullptr;
    }
    // Without a flag the call grows the mapping in place or fails. Letting the system choose a new
    // place could yield an address that isn't a multiple of 2 MB, and the block would then be
    // taken for part of a chunk.
    void* grown = mremap(node->address, node->size, size, 0);
    if (grown != MAP_FAILED) return grown;
    void* place = vorn_mm_map_aligned(size);
    if (!place) return nullptr;
    // Puts the pages over the aligned place just mapped, replacing that mapping. If it fails the
    // old block is still whole, so the caller can fall back to copying.
    grown = mremap(node->address, node->size, size, MREMAP_MAYMOVE | MREMAP_FIXED, place);
    if (grown != MAP_FAILED) return grown;
    unmap(place, size);
    return nullptr;
}

// Where a block ended before it grew it has small pages, and would go on faulting them in one by one up to the next
// large page. A kernel that can't help that does no harm.
void join_pages(char* old_end) {
    if (chunk_offset(old_end)) madvise(chunk_of(old_end), VORN_MM_CHUNK_SIZE, MADV_COLLAPSE);
}

VORN_NOINLINE void* vorn_mm_resize_huge_block(vorn_mm_heap* heap, void* block, size_t size, size_t copy) {
    vorn_mm_huge_block* node = *find_huge(heap, block);
    size_t old = node->size, mapped = (size + system_page_size - 1) & ~(system_page_size - 1);
    // At or below VORN_MM_MAX_LARGE the block no longer counts as huge and moves into a chunk. A
    // size whose rounding wrapped also goes on to the move, where vorn_mm_map_huge_block raises
    // the error.
    if (size > VORN_MM_MAX_LARGE && mapped >= size) {
        if (mapped == old) return block;
        if (void* now = mapped < old ? shrink_huge(heap, node, mapped) : grow_huge(heap, node, mapped)) {
            // Growth by a whole chunk or more makes sure that the 2 MB around the old end lie
            // within the block.
            if (!heap->source && mapped >= old + VORN_MM_CHUNK_SIZE) join_pages(static_cast<char*>(now) + old);
            tell_sanitizer(block, old, 0);
            tell_sanitizer(now, 0, mapped);
            node->address = now;
            node->size = mapped;
            // The old size comes off before the new one is added, so the peaks see the block once.
            heap->system_bytes -= old;
            heap->size -= old;
            count_system(heap, mapped);
            count_in(heap, mapped);
            return now;
        }
    }
    size_t keep = old < size ? old : size;
    return vorn_mm_move_block(heap, block, size, keep < copy ? keep : copy);
}

// A page run that stays where it is and gets another length; false when it has to move.
bool resize_page_run(vorn_mm_heap* heap, void* block, uint32_t old, uint32_t pages) {
    vorn_mm_chunk_header* chunk = chunk_of(block);
    uint32_t first = chunk_offset(block) / VORN_MM_PAGE_SIZE;
    if (pages < old) {
        poison(chunk->page(first + pages), (old - pages) * VORN_MM_PAGE_SIZE);
        heap->size -= (old - pages) * VORN_MM_PAGE_SIZE;
        chunk->free_pages += old - pages;
        mark_free(chunk, first + pages, old - pages);
    } else if (pages > old) {
        // The bound comes first, because all_free would otherwise read past the end of the bitmap.
        if (first + pages > pages_per_chunk || !all_free(chunk, first + old, pages - old)) return false;
        count_in(heap, (pages - old) * VORN_MM_PAGE_SIZE);
        chunk->free_pages -= pages - old;
        mark_used(chunk, first + old, pages - old);
        if (chunk->free_tail < first + pages) chunk->free_tail = first + pages;
    }
    chunk->map[first] = page_run | pages;
    return true;
}

void* reallocate(vorn_mm_heap* heap, void* block, size_t size, size_t copy) {
    size_t offset = chunk_offset(block);
    if (VORN_UNLIKELY(!offset))
        return block ? vorn_mm_resize_huge_block(heap, block, size, copy) : allocate(heap, size);
    uint32_t entry = own_chunk(heap, block)->map[offset / VORN_MM_PAGE_SIZE];
    size_t old;
    if (VORN_LIKELY(entry & small_run)) {
        uint32_t number = entry & class_mask;
        old = classes[number].size;
        // A small block stays while the size lies between the next smaller class and its own: 112
        // bytes serve for 96 to 112. Below that it moves, so that a shrunken block doesn't hold on
        // to the space. Class 0 has nothing smaller to move to.
        if (size <= old && (!number || size >= classes[number - 1].size)) return block;
    } else {
        if (offset % VORN_MM_PAGE_SIZE) corrupted();
        uint32_t pages = entry & run_mask;
        old = pages * VORN_MM_PAGE_SIZE;
        // A size for a small or a huge block needs another kind of memory, so the run moves even
        // if its pages would do.
        if (size > VORN_MM_MAX_SMALL && size <= VORN_MM_MAX_LARGE &&
            resize_page_run(heap, block, pages, pages_for(size)))
            return block;
    }
    size_t keep = old < size ? old : size;
    return vorn_mm_move_block(heap, block, size, keep < copy ? keep : copy);
}

void init_main_chunk(vorn_mm_heap* heap) {
    vorn_mm_chunk_header* chunk = heap->main_chunk;
    chunk->heap = heap;
    chunk->next = chunk->prev = chunk;
    chunk->sequence = 0;
    init_pages(chunk);
    heap->chunk_count = heap->peak_chunk_count = 1;
    // Cached chunks are still held from the system and have to be counted. Huge blocks are not, so
    // they must have been released before a reset comes here.
    heap->system_bytes = heap->system_peak = VORN_MM_CHUNK_SIZE * (1 + heap->cached_count);
}

vorn_mm_heap* create_heap(vorn_mm_chunk_source* source, size_t limit) {
    auto* chunk = static_cast<vorn_mm_chunk_header*>(vorn_mm_get_chunk_memory(source, VORN_MM_CHUNK_SIZE));
    if (!chunk) {
        report_system("\nCan't initialize heap: [%d] %s\n");
        return nullptr;
    }
    // The heap is cleared before init_main_chunk, which reads cached_count, and by hand because a
    // source needn't deliver zeroed memory.
    vorn_mm_heap* heap = &chunk->heap_slot;
    *heap = {};
    heap->source = source;
    heap->main_chunk = chunk;
    heap->average_chunk_count = 1.0;
    heap->limit = limit;
    init_main_chunk(heap);
    return heap;
}

vorn_mm_heap* vorn_mm_create_heap() { return create_heap(nullptr, 0x7fffffffffffffff); }

// Leaves system_bytes and the nodes as they are, since a reset or the end of the heap follows. It
// must run while the chunks that hold the nodes are still there.
void release_huge_blocks(vorn_mm_heap* heap) {
    for (vorn_mm_huge_block* node = heap->huge_blocks; node;) {
        vorn_mm_huge_block block = *node;
        vorn_mm_return_memory(heap->source, block.address, block.size);
        node = block.next;
    }
    heap->huge_blocks = nullptr;
}

void poison_used_pages([[maybe_unused]] vorn_mm_chunk_header* chunk) {
#ifdef VORN_DEBUG
    for (uint32_t page = 1; page < chunk->free_tail; ++page)
        if (is_used(chunk, page)) poison(chunk->page(page), VORN_MM_PAGE_SIZE);
#endif
}

// All chunks but the main one go to the cache.
void cache_all_chunks(vorn_mm_heap* heap) {
    for (vorn_mm_chunk_header* chunk = heap->main_chunk->next; chunk != heap->main_chunk;) {
        vorn_mm_chunk_header* next = chunk->next;
        poison_used_pages(chunk);
        chunk->next = heap->cached_chunks;
        heap->cached_chunks = chunk;
        ++heap->cached_count;
        chunk = next;
    }
}

void destroy_heap(vorn_mm_heap* heap) {
    // Kept aside because the heap lies in the main chunk and is gone after the release, which
    // itself still needs the source.
    vorn_mm_chunk_source* source = heap->source;
    while (heap->cached_chunks) release_cached_chunk(heap);
    vorn_mm_return_memory(source, heap->main_chunk, VORN_MM_CHUNK_SIZE);
    std::free(source);
    if (heap == current_heap) current_heap = nullptr;
}

void reset_heap(vorn_mm_heap* heap) {
    // With a peak of 5 chunks and an average of 1.0 the new average is 3.0. Of four cached chunks
    // two are released, as 4.9 and 3.9 exceed 3.0 and 2.9 doesn't, which leaves three chunks with
    // the main one.
    heap->average_chunk_count = (heap->peak_chunk_count + heap->average_chunk_count) / 2;
    while (heap->cached_chunks && heap->cached_count + 0.9 > heap->average_chunk_count) release_cached_chunk(heap);
    for (vorn_mm_chunk_header* chunk = heap->cached_chunks; chunk; chunk = chunk->next) {
        vorn_mm_chunk_header* next = chunk->next;
        // Clears the heap pointer along with the old bitmap and map, so pointers from the last
        // request fail the check in own_chunk. The link has to survive for the walk.
        std::memset(static_cast<void*>(chunk), 0, sizeof *chunk);
        chunk->next = next;
    }
    poison_used_pages(heap->main_chunk);
    std::memset(heap->free_lists, 0, sizeof heap->free_lists);
    heap->size = heap->peak = 0;
    heap->delete_boundary = heap->delete_count = 0;
    // Must follow the trimming of the cache, because system_bytes is worked out from cached_count.
    init_main_chunk(heap);
}

[[noreturn]] VORN_COLD void size_overflow(size_t count, size_t size, size_t offset) {
    vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%zu * %zu + %zu)", count, size,
                        offset);
}

// Both steps are checked, so a product that wraps can't lead to a block smaller than the caller
// believes.
VORN_INLINE size_t safe_size(size_t count, size_t size, size_t offset) {
    size_t total;
    if (VORN_UNLIKELY(__builtin_mul_overflow(count, size, &total) || __builtin_add_overflow(total, offset, &total)))
        size_overflow(count, size, offset);
    return total;
}

VORN_INLINE size_t text_size(size_t length) {
    if (VORN_UNLIKELY(length == SIZE_MAX))
        vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (1 * %zu + 1)", length);
    return length + 1;
}

char* copy_text(void* block, const char* bytes, size_t length) {
    char* text = static_cast<char*>(block);
    // An empty text may come with a null pointer, which memcpy must not be given even for zero
    // bytes.
    if (length) std::memcpy(text, bytes, length);
    text[length] = 0;
    return text;
}

[[noreturn]] VORN_COLD void out_of_persistent_memory() {
    std::fputs("Out of memory\n", stderr);
    std::exit(1);
}

} // namespace

// Gives the pages of small runs back whose elements are all free.
size_t vorn_mm_gc(vorn_mm_heap* heap) {
    // A heap with custom handlers has no chunks to walk, and 0 tells the caller that nothing was
    // gained.
    if (heap->custom) return 0;
    // Finds the entry of the first page of the run a free element lies in, whichever page of the
    // run that is.
    auto run_entry = [heap](free_block* block) -> uint32_t& {
        vorn_mm_chunk_header* chunk = own_chunk(heap, block);
        uint32_t page = chunk_offset(block) / VORN_MM_PAGE_SIZE, entry = chunk->map[page];
        if (entry & later_page) page -= entry >> 16 & 0x1FF;
        return chunk->map[page];
    };
    auto counter = [](uint32_t entry) { return (entry & ~(small_run | page_run)) >> counter_shift; };

    for (int number = 0; number < VORN_MM_BINS; ++number) {
        bool found = false;
        // First pass: every free element adds one to the counter of its run. A run of 16 elements
        // with 16 on the list is idle; with 15, one is still in use.
        for (free_block* block = heap->free_lists[number]; block; block = block->next) {
            uint32_t& entry = run_entry(block);
            entry += 1u << counter_shift;
            found |= counter(entry) == classes[number].elements;
        }
        if (!found) continue;
        // The elements of idle runs leave the list while their pages are still in place, for the
        // links lie in the elements. Afterwards a later request could be given memory that now
        // belongs to another run.
        for (free_block** link = &heap->free_lists[number]; *link;) {
            if (counter(run_entry(*link)) == classes[number].elements) *link = (*link)->next;
            else link = &(*link)->next;
        }
    }

    size_t collected = 0;
    for (vorn_mm_chunk_header* chunk = heap->main_chunk;;) {
        // Last pass: steps from run to run, since the later pages of a large run have no entry of
        // their own that could be read. Free pages are passed one by one.
        for (uint32_t page = 1; page < chunk->free_tail;) {
            uint32_t entry = chunk->map[page];
            if (!is_used(chunk, page)) {
                ++page;
            } else if (!(entry & small_run)) {
                page += entry & run_mask;
            } else {
                const size_class& c = classes[entry & class_mask];
                if (counter(entry) == c.elements) {
                    // Not vorn_mm_release_pages, which could retire the chunk in the middle of
                    // this walk. heap->size stays too, as free elements aren't counted in it.
                    free_pages(chunk, page, c.pages);
                    collected += c.pages;
                } else {
                    // Wipes the counter, so that the next garbage step starts from zero.
                    chunk->map[page] = small_run | (entry & class_mask);
                }
                page += c.pages;
            }
        }
        // Read first, because retiring the chunk overwrites this link or gives the memory away.
        vorn_mm_chunk_header* next = chunk->next;
        if (chunk->free_pages == usable_pages && chunk != heap->main_chunk) vorn_mm_retire_chunk(heap, chunk);
        if (next == heap->main_chunk) break;
        chunk = next;
    }
    return collected * VORN_MM_PAGE_SIZE;
}

vorn_mm_heap* vorn_mm_startup() { return vorn_mm_create_heap(); }

// The data is copied right behind the record in the same allocation, so the caller's copy needn't
// live on. With null data the record's pointer is null too.
vorn_mm_heap* vorn_mm_startup_ex(const vorn_mm_chunk_source_ops* ops, void* data, size_t data_size) {
    // Outside the heap: the record outlives its resets and serves to release its last chunk.
    auto* source = static_cast<vorn_mm_chunk_source*>(std::malloc(sizeof(vorn_mm_chunk_source) + data_size));
    if (!source) {
        report_system("\nCan't initialize heap: [%d] %s\n");
        return nullptr;
    }
    *source = {*ops, data ? std::memcpy(source + 1, data, data_size) : nullptr};
    vorn_mm_heap* heap = create_heap(source, SIZE_MAX);
    // Once the heap exists it owns the record, and destroy_heap frees it.
    if (!heap) std::free(source);
    return heap;
}

void vorn_mm_shutdown(vorn_mm_heap* heap, bool full, bool) {
    if (heap->custom) {
        if (heap->custom_reset) heap->custom_reset();
        if (!full) return;
        if (heap == current_heap) current_heap = nullptr;
        // The heap's record itself goes through the custom handler, so it must come from the
        // matching allocator, as the one made in start_memory_manager does.
        heap->custom_free(heap);
        return;
    }
    // Huge blocks go first, while their nodes can still be read. A full shutdown then gives
    // everything back; otherwise the main chunk and some cached ones serve the next request.
    release_huge_blocks(heap);
    cache_all_chunks(heap);
    full ? destroy_heap(heap) : reset_heap(heap);
}

void start_memory_manager() {
    auto setting = [](const char* name, bool otherwise) {
        const char* value = std::getenv(name);
        // Base 0 accepts decimal, octal and hexadecimal numbers. A value that doesn't start with a
        // number reads as 0 and so switches the setting off.
        return value ? std::strtoll(value, nullptr, 0) != 0 : otherwise;
    };
    if (setting("USE_VORN_ALLOC", true)) {
        // Set before the heap is created, because mapping its first chunk already depends on it.
        huge_pages = setting("USE_VORN_ALLOC_HUGE_PAGES", false);
        current_heap = vorn_mm_create_heap();
    } else {
        // Here the heap is a bare record without chunks, there to hold the handlers; the zeros
        // from calloc leave everything else empty.
        current_heap = static_cast<vorn_mm_heap*>(std::calloc(1, sizeof(vorn_mm_heap)));
        if (!current_heap) out_of_persistent_memory();
        vorn_mm_set_custom_handlers(current_heap, __vorn_malloc, std::free, __vorn_realloc);
    }
    system_page_size = sysconf(_SC_PAGESIZE);
}

void shutdown_memory_manager(bool silent, bool full) {
    vorn_destruction_reset(); // whatever still waits lies in this heap
    vorn_mm_shutdown(current_heap, full, silent);
}

// Returns the heap in use before, so the caller can put it back. Blocks must be freed while their
// own heap is set, or own_chunk stops the program.
vorn_mm_heap* vorn_mm_set_heap(vorn_mm_heap* heap) {
    vorn_mm_heap* old = current_heap;
    current_heap = heap;
    return old;
}

vorn_mm_heap* vorn_mm_get_heap() { return current_heap; }
vorn_mm_chunk_source* vorn_mm_get_storage(vorn_mm_heap* heap) { return heap->source; }

int vorn_set_memory_limit(size_t limit) {
    // The main chunk alone takes 2 MB, so a lower limit could not be met. Memory already held
    // isn't given back here; the limit tells at the next mapping.
    current_heap->limit = limit < VORN_MM_CHUNK_SIZE ? VORN_MM_CHUNK_SIZE : limit;
    return SUCCESS;
}

size_t vorn_memory_limit() { return current_heap->limit; }

size_t vorn_memory_usage(bool real) { return real ? current_heap->system_bytes : current_heap->size; }
size_t vorn_memory_peak_usage(bool real) { return real ? current_heap->system_peak : current_heap->peak; }

int is_vorn_mm() { return !current_heap->custom; }
int vorn_mm_is_custom_heap(vorn_mm_heap* heap) { return heap->custom; }

void vorn_mm_set_custom_handlers(vorn_mm_heap* heap, void* (*malloc_func)(size_t), void (*free_func)(void*),
                                 void* (*realloc_func)(void*, size_t)) {
    // Three null handlers turn the heap back to its own allocator.
    heap->custom = malloc_func || free_func || realloc_func;
    heap->custom_malloc = malloc_func;
    heap->custom_free = free_func;
    heap->custom_realloc = realloc_func;
    // Any earlier reset handler is dropped, so vorn_mm_set_custom_reset has to be called after
    // this, not before.
    heap->custom_reset = nullptr;
}

void vorn_mm_set_custom_reset(vorn_mm_heap* heap, void (*reset_func)()) { heap->custom_reset = reset_func; }
bool vorn_mm_reset_frees_all() { return !current_heap->custom || current_heap->custom_reset; }

void vorn_mm_get_custom_handlers(vorn_mm_heap* heap, void* (**malloc_func)(size_t), void (**free_func)(void*),
                                 void* (**realloc_func)(void*, size_t)) {
    *malloc_func = heap->custom ? heap->custom_malloc : nullptr;
    *free_func = heap->custom ? heap->custom_free : nullptr;
    *realloc_func = heap->custom ? heap->custom_realloc : nullptr;
}

// This and the next functions take the heap as a parameter and go straight to its own allocator,
// without a look at custom handlers.
void* _vorn_mm_alloc(vorn_mm_heap* heap, size_t size) { return allocate(heap, size); }
void _vorn_mm_free(vorn_mm_heap* heap, void* block) { release(heap, block); }
void* _vorn_mm_realloc(vorn_mm_heap* heap, void* block, size_t size) { return reallocate(heap, block, size, size); }
void* _vorn_mm_realloc2(vorn_mm_heap* heap, void* block, size_t size, size_t copy_size) {
    return reallocate(heap, block, size, copy_size);
}
size_t _vorn_mm_block_size(vorn_mm_heap* heap, void* block) { return vorn_mm_block_size_of(heap, block); }

VORN_HOT void* _emalloc(size_t size) {
    vorn_mm_heap* heap = current_heap;
    if (VORN_UNLIKELY(heap->custom)) return heap->custom_malloc(size);
    return allocate(heap, size);
}

VORN_HOT void _efree(void* block) {
    vorn_mm_heap* heap = current_heap;
    if (VORN_UNLIKELY(heap->custom)) return heap->custom_free(block);
    release(heap, block);
}

void* _erealloc2(void* block, size_t size, size_t copy_size) {
    vorn_mm_heap* heap = current_heap;
    // A custom handler isn't told copy_size, and decides itself how much it copies.
    if (VORN_UNLIKELY(heap->custom)) return heap->custom_realloc(block, size);
    return reallocate(heap, block, size, copy_size);
}

void* _erealloc(void* block, size_t size) { return _erealloc2(block, size, size); }

size_t _vorn_mem_block_size(void* block) {
    // The custom handlers offer no way to ask for a size, so 0 stands for unknown.
    return current_heap->custom ? 0 : vorn_mm_block_size_of(current_heap, block);
}

void* _safe_emalloc(size_t count, size_t size, size_t offset) { return _emalloc(safe_size(count, size, offset)); }
void* _safe_erealloc(void* block, size_t count, size_t size, size_t offset) {
    return _erealloc(block, safe_size(count, size, offset));
}
void* _ecalloc(size_t count, size_t size) {
    size_t total = safe_size(count, size, 0);
    return std::memset(_emalloc(total), 0, total);
}
char* _estrdup(const char* text) { return _estrndup(text, std::strlen(text)); }
char* _estrndup(const char* bytes, size_t length) { return copy_text(_emalloc(text_size(length)), bytes, length); }

// For callers that know the size when they are compiled: the class is a constant, so neither the
// size table nor the page map is read. The free relies on the given size, and a block of another
// class would end up in the wrong list.
#define VORN_MM_DEFINE(number, size, elements, pages)                                                                  \
    VORN_HOT void* _emalloc_##size() {                                                                                 \
        vorn_mm_heap* heap = current_heap;                                                                             \
        return VORN_UNLIKELY(heap->custom) ? heap->custom_malloc(size) : take_small(heap, number);                     \
    }                                                                                                                  \
    VORN_HOT void _efree_##size(void* block) {                                                                         \
        vorn_mm_heap* heap = current_heap;                                                                             \
        if (VORN_UNLIKELY(heap->custom)) return heap->custom_free(block);                                              \
        own_chunk(heap, block);                                                                                        \
        free_small(heap, block, number);                                                                               \
    }
VORN_MM_SIZE_CLASSES(VORN_MM_DEFINE)
#undef VORN_MM_DEFINE

void* _emalloc_large(size_t size) {
    vorn_mm_heap* heap = current_heap;
    // The size goes straight to the page runs, so the caller has to know that it is in the range
    // for large blocks.
    return heap->custom ? heap->custom_malloc(size) : vorn_mm_take_page_run(heap, size);
}

void _efree_large(void* block, size_t size) {
    vorn_mm_heap* heap = current_heap;
    if (heap->custom) return heap->custom_free(block);
    own_chunk(heap, block);
    // The length comes from the size given, not from the page map, so it must round to the same
    // number of pages as the block has.
    free_page_run(heap, block, pages_for(size));
}

void* _emalloc_huge(size_t size) {
    vorn_mm_heap* heap = current_heap;
    return heap->custom ? heap->custom_malloc(size) : vorn_mm_map_huge_block(heap, size);
}

void _efree_huge(void* block, size_t) {
    vorn_mm_heap* heap = current_heap;
    // The size isn't needed, because the list of huge blocks knows what was mapped.
    heap->custom ? heap->custom_free(block) : free_huge(heap, block);
}

void* __vorn_malloc(size_t size) {
    void* block = std::malloc(size);
    // malloc may return null for size 0, which is no failure and goes to the caller as it is.
    if (VORN_UNLIKELY(!block && size)) out_of_persistent_memory();
    return block;
}

void* __vorn_realloc(void* block, size_t size) {
    block = std::realloc(block, size);
    // As with malloc, null for size 0 is let through; with any other size the program ends here,
    // so callers need no test.
    if (VORN_UNLIKELY(!block && size)) out_of_persistent_memory();
    return block;
}

void* __vorn_calloc(size_t count, size_t size) {
    // The product is worked out by safe_size, so an overflow raises the same error as for request
    // memory.
    void* block = std::calloc(1, safe_size(count, size, 0));
    if (VORN_UNLIKELY(!block && count && size)) out_of_persistent_memory();
    return block;
}

void* _safe_malloc(size_t count, size_t size, size_t offset) { return __vorn_malloc(safe_size(count, size, offset)); }
void* _safe_realloc(void* block, size_t count, size_t size, size_t offset) {
    return __vorn_realloc(block, safe_size(count, size, offset));
}

// Returns null when malloc fails instead of ending the program, so here the caller has to check.
char* vorn_strndup(const char* bytes, size_t length) {
    void* block = std::malloc(text_size(length));
    return block ? copy_text(block, bytes, length) : nullptr;
}

char* pestrdup(const char* text, bool persistent) { return pestrndup(text, std::strlen(text), persistent); }
// text_size is worked out before either allocator is asked, so a length that can't take the
// closing zero is refused in both cases.
char* pestrndup(const char* bytes, size_t length, bool persistent) {
    return copy_text(pemalloc(text_size(length), persistent), bytes, length);
}

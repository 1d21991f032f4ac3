// Arrays and objects that lost a holder and live on are noted as possible roots of garbage cycles. A collection takes
// the references inside what they reach out of the counts: what then has a holder left is in use, with all it reaches,
// and gets its counts back; the rest is garbage.
#include "vorn_gc.h"

#include <algorithm>
#include <utility>

#include "Vorn/base/vorn_alloc.h"
#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_memory_limit.h"
#include "Vorn/vm/vorn_globals.h"

extern "C" {
int (*gc_collect_cycles)() = vorn_gc_collect_cycles;
}

namespace {

constexpr uint32_t first_index = 1; // 0: no entry
constexpr uint32_t initial_size = 16384;
constexpr uint32_t growth = 131072;
constexpr uint32_t max_size = 0x40000000;
constexpr uint32_t initial_threshold = 10001;
constexpr uint32_t threshold_step = 10000;
constexpr uint32_t max_threshold = 1000000000;
constexpr int worthwhile = 100; // a collection that frees less comes too often

// An entry is a record's address with a mark in its low bits.
using entry = uintptr_t;
enum : entry { POSSIBLE_ROOT = 0, FREE_ENTRY = 1, GARBAGE = 2, MARK = 3 };

struct {
    bool enabled;
    bool active;              // collecting; stays set when the buffer is full
    bool is_protected = true; // no new roots are recorded
    bool full;
    entry* buffer;
    uint32_t free_list;  // first free entry among those used before
    uint32_t next_fresh; // entries from here on were not used since the last compaction
    uint32_t threshold;
    uint32_t size;
    uint32_t roots; // entries in use
    uint32_t runs;
    uint32_t collected;
    uint32_t walked; // records that the last collection looked through
} gc_state;

vorn_refcounted* record_of(entry e) { return reinterpret_cast<vorn_refcounted*>(e & ~MARK); }
entry mark_entry(const void* record, entry mark) { return reinterpret_cast<entry>(record) | mark; }
bool has_mark(uint32_t index, entry mark) { return (gc_state.buffer[index] & MARK) == mark; }

enum colour : uint32_t {
    BLACK = 0,           // in use; so is everything outside a collection
    WHITE = 0x40000000,  // garbage, it seems
    GREY = 0x80000000,   // references inside are taken out of the counts
    PURPLE = 0xC0000000, // a possible root
    COLOUR = 0xC0000000,
};
constexpr uint32_t place_shift = 10;

colour colour_of(const vorn_refcounted* record) { return static_cast<colour>(record->type_word & COLOUR); }
void paint(vorn_refcounted* record, colour c) { record->type_word = (record->type_word & ~COLOUR) | c; }

// A place has 20 bits. Above half of that, it tells the index modulo 524288.
constexpr uint32_t far = 0x80000;

void set_place(vorn_refcounted* record, uint32_t index, colour c) {
    uint32_t place = index < far ? index : (index & (far - 1)) | far;
    record->type_word = (record->type_word & ~GC_INFO_MASK) | place << place_shift | c;
}

uint32_t index_of(const vorn_refcounted* record) {
    uint32_t index = (record->type_word & ~COLOUR) >> place_shift;
    if (index < far) return index;
    while (record_of(gc_state.buffer[index]) != record) index += far;
    return index;
}

void free_entry(uint32_t index) {
    gc_state.buffer[index] = static_cast<entry>(gc_state.free_list) << 3 | FREE_ENTRY;
    gc_state.free_list = index;
    --gc_state.roots;
}

void grow_buffer() {
    if (gc_state.size >= max_size) {
        if (gc_state.full) return;
        gc_state.active = gc_state.is_protected = gc_state.full = true;
        vorn_error(E_WARNING, "GC buffer overflow (GC disabled)\n");
        return;
    }
    uint32_t size = gc_state.size < growth ? gc_state.size * 2 : gc_state.size + growth;
    gc_state.size = size < max_size ? size : max_size;
    gc_state.buffer = static_cast<entry*>(__vorn_realloc(gc_state.buffer, gc_state.size * sizeof(entry)));
}

// A free entry below the limit, or 0.
uint32_t take_entry(uint32_t limit) {
    uint32_t index = gc_state.free_list;
    if (index) gc_state.free_list = static_cast<uint32_t>(gc_state.buffer[index] >> 3);
    else if (gc_state.next_fresh < limit) index = gc_state.next_fresh++;
    return index;
}

void enter(uint32_t index, vorn_refcounted* record, entry mark, colour c) {
    gc_state.buffer[index] = mark_entry(record, mark);
    set_place(record, index, c);
    ++gc_state.roots;
}

// Moves the last entries into free ones, so that those in use lie together.
void compact() {
    if (gc_state.roots + 1 == gc_state.next_fresh) return;
    uint32_t hole = first_index;
    for (uint32_t last = gc_state.next_fresh - 1; last > gc_state.roots; --last) {
        if (has_mark(last, FREE_ENTRY)) continue;
        while (!has_mark(hole, FREE_ENTRY)) ++hole;
        gc_state.buffer[hole] = gc_state.buffer[last];
        vorn_refcounted* record = record_of(gc_state.buffer[last]);
        set_place(record, hole, colour_of(record));
    }
    gc_state.free_list = 0;
    gc_state.next_fresh = gc_state.roots + 1;
}

void adapt_threshold(int freed) {
    uint32_t& threshold = gc_state.threshold;
    if (freed >= worthwhile) {
        threshold = std::max(threshold, 2 * threshold_step) - threshold_step;
    } else if (threshold < max_threshold) {
        // Where much is in use, looking through it in vain must not happen often.
        uint32_t step = std::max(threshold_step, gc_state.walked / 2);
        uint32_t higher = std::min(threshold + step, max_threshold);
        while (higher > gc_state.size && !gc_state.full) grow_buffer();
        if (higher <= gc_state.size) threshold = higher;
    }
}

VORN_COLD void possible_root_when_full(vorn_refcounted* record) {
    if (gc_state.enabled && !gc_state.active) {
        ++record->refcount;
        adapt_threshold(gc_collect_cycles());
        if (--record->refcount == 0) return rc_dtor_func(record);
        if (record->type_word & GC_INFO_MASK) return; // noted again meanwhile
    }
    if (!gc_state.free_list && gc_state.next_fresh >= gc_state.size) grow_buffer();
    if (uint32_t index = take_entry(gc_state.size)) enter(index, record, POSSIBLE_ROOT, PURPLE);
}

// Records that wait to be looked through. It grows in pieces: much may wait when there is little memory left.
class work_stack {
public:
    struct mark {
        void* piece;
        uint32_t used;
    };

    void push(vorn_refcounted* record) {
        if (used == room) {
            if (!top->next) {
                top->next = emalloc<piece>();
                top->next->prev = top;
                top->next->next = nullptr;
            }
            top = top->next;
            used = 0;
        }
        top->records[used++] = record;
    }
    vorn_refcounted* pop() {
        vorn_refcounted* record = top->records[--used];
        if (used == 0 && top->prev) {
            top = top->prev;
            used = room;
        }
        return record;
    }
    bool is_empty() const { return used == 0; }
    mark height() const { return {top, used}; }
    bool is_above(mark m) const { return top != m.piece || used != m.used; }
    void free_pieces() {
        for (piece* p = first.next; p;) _efree(std::exchange(p, p->next));
        first.next = nullptr;
    }

private:
    static constexpr uint32_t room = 510;
    struct piece {
        piece* prev;
        piece* next;
        vorn_refcounted* records[room];
    };
    piece first{};
    piece* top = &first;
    uint32_t used = 0;
};

// Whether a record is to be looked through on the way to this colour; it has the colour then.
template <colour To> bool repaint(vorn_refcounted* record) {
    colour now = colour_of(record);
    if (To == WHITE ? now != GREY : now == To) return false;
    paint(record, To);
    return true;
}

// Adds Change to the count of everything that a record refers to, and pushes what is to be looked through next. Gives
// the number of values that are no records.
template <colour To, int Change> int walk(vorn_refcounted* record, work_stack* stack) {
    int plain = 0;
    auto visit = [&](const vval* value) {
        if (value->is_counted()) {
            value->counted->refcount += Change;
            if (repaint<To>(value->counted)) stack->push(value->counted);
        } else if (!value->is_undef()) {
            ++plain;
        }
    };
    auto visit_table = [&](vorn_array* table) {
        for (vorn_hash_bucket& bucket : vorn_each(table)) visit(vval_follow(&bucket.val));
    };
    switch (record->tag()) {
    case VVAL_ARRAY:
        if (record == &executor_globals.symbol_table.gc) paint(record, BLACK); // the global variables: always in use
        else visit_table(reinterpret_cast<vorn_array*>(record));
        break;
    case VVAL_REFERENCE: visit(&reinterpret_cast<vorn_reference*>(record)->val); return 0;
    case VVAL_OBJECT: {
        vval object, *values = nullptr;
        object.set_object(reinterpret_cast<vorn_object*>(record));
        if (record->has(OBJECT_FREE_CALLED) || !object.obj->handlers->get_gc) break;
        int count = 0;
        vorn_array* table = object.obj->handlers->get_gc(&object, &values, &count);
        for (int i = 0; i < count; ++i) visit(&values[i]);
        if (!table || table->is_immutable()) break;
        if (table != object.obj->properties) {
            if (repaint<To>(&table->gc)) visit_table(table);
            break;
        }
        // Arrays and other objects may share this table, so it is a record like any other. It adds nothing to the size.
        table->gc.refcount += Change;
        if (repaint<To>(&table->gc)) {
            stack->push(&table->gc);
            --plain;
        }
        break;
    }
    default: break;
    }
    return plain;
}

bool runs_destructor(const vorn_refcounted* record) {
    if (record->tag() != VVAL_OBJECT || record->has(OBJECT_DESTRUCTOR_CALLED)) return false;
    const auto* object = reinterpret_cast<const vorn_object*>(record);
    auto destroy = object->handlers->destroy_object;
    return destroy && (destroy != vorn_objects_destroy_object || object->ce->destructor);
}

struct collection {
    work_stack stack;
    work_stack spared;                 // garbage for the next collection; held
    bool destructors_are_over = false; // objects whose own one hasn't run are spared

    // The counts are too low in between, so nothing may end the request there. Gives the garbage's size.
    uint32_t find_garbage(bool* needs_destructors) {
        uint32_t count = 0;
        vorn_without_memory_limit([&] {
            mark_roots();
            scan_roots();
            count = collect_roots(needs_destructors);
        });
        return count;
    }

    void mark_roots() {
        for (uint32_t i = first_index; i < gc_state.next_fresh; ++i) {
            if (!has_mark(i, POSSIBLE_ROOT)) continue;
            vorn_refcounted* root = record_of(gc_state.buffer[i]);
            if (colour_of(root) != PURPLE) continue;
            paint(root, GREY);
            work_stack::mark bottom = stack.height();
            stack.push(root);
            for (; stack.is_above(bottom); ++gc_state.walked) walk<GREY, -1>(stack.pop(), &stack);
        }
    }

    void restore(vorn_refcounted* record) {
        paint(record, BLACK);
        work_stack::mark bottom = stack.height();
        stack.push(record);
        while (stack.is_above(bottom)) walk<BLACK, 1>(stack.pop(), &stack);
    }

    void scan_roots() {
        for (uint32_t i = first_index; i < gc_state.next_fresh; ++i) {
            if (!has_mark(i, POSSIBLE_ROOT)) continue;
            vorn_refcounted* root = record_of(gc_state.buffer[i]);
            if (colour_of(root) != GREY) continue;
            paint(root, WHITE);
            work_stack::mark bottom = stack.height();
            stack.push(root);
            while (stack.is_above(bottom)) {
                vorn_refcounted* record = stack.pop();
                if (colour_of(record) != WHITE) continue;
                if (record->refcount > 0) {
                    restore(record);
                } else if (destructors_are_over && runs_destructor(record)) {
                    restore(record);
                    ++record->refcount;
                    spared.push(record);
                } else {
                    walk<WHITE, 0>(record, &stack);
                }
            }
        }
    }

    // Enters all that is reached from white roots as garbage; gives its size.
    uint32_t collect_roots(bool* needs_destructors) {
        for (uint32_t i = first_index; i < gc_state.next_fresh; ++i) {
            if (!has_mark(i, POSSIBLE_ROOT)) continue;
            vorn_refcounted* root = record_of(gc_state.buffer[i]);
            if (colour_of(root) != BLACK) continue;
            root->type_word &= ~GC_INFO_MASK;
            free_entry(i);
        }
        compact();
        uint32_t count = 0;
        for (uint32_t i = first_index, end = gc_state.next_fresh; i < end; ++i) {
            vorn_refcounted* root = record_of(gc_state.buffer[i]);
            if (colour_of(root) == PURPLE) continue; // noted meanwhile, by an object that was asked for its contents
            gc_state.buffer[i] = mark_entry(root, GARBAGE);
            if (colour_of(root) != WHITE) continue;
            paint(root, BLACK);
            work_stack::mark bottom = stack.height();
            stack.push(root);
            while (stack.is_above(bottom)) count += collect(stack.pop(), needs_destructors);
        }
        return count;
    }

    uint32_t collect(vorn_refcounted* record, bool* needs_destructors) {
        if ((record->tag() == VVAL_OBJECT || record->tag() == VVAL_ARRAY) && !(record->type_word & GC_INFO_MASK)) {
            if (!gc_state.free_list && gc_state.next_fresh >= gc_state.size) grow_buffer();
            if (uint32_t index = take_entry(gc_state.size)) enter(index, record, GARBAGE, BLACK);
        }
        *needs_destructors |= runs_destructor(record);
        return (record->tag() != VVAL_REFERENCE) + walk<BLACK, 1>(record, &stack);
    }
};

void run_destructors() {
    for (uint32_t i = first_index, end = gc_state.next_fresh; i < end; ++i) {
        if (!has_mark(i, GARBAGE)) continue;
        vorn_refcounted* record = record_of(gc_state.buffer[i]);
        bool runs = runs_destructor(record);
        if (record->tag() == VVAL_OBJECT) record->type_word |= OBJECT_DESTRUCTOR_CALLED;
        if (!runs) continue;
        auto* object = reinterpret_cast<vorn_object*>(record);
        ++record->refcount;
        object->handlers->destroy_object(object);
        --record->refcount;
    }
}

// Ends the contents. The records themselves stay until all are done, as they still refer to each other.
void destroy_garbage() {
    auto end_record = [](vorn_refcounted* record) { // whoever releases it now leaves it alone
        record->type_word = (record->type_word & ~uint32_t{GC_TAG_MASK}) | VVAL_NULL;
    };
    for (uint32_t i = first_index, end = gc_state.next_fresh; i < end; ++i) {
        if (!has_mark(i, GARBAGE)) continue;
        vorn_refcounted* record = record_of(gc_state.buffer[i]);
        if (record->tag() == VVAL_ARRAY) {
            end_record(record);
            vorn_hash_destroy(reinterpret_cast<vorn_array*>(record));
        } else if (record->tag() == VVAL_OBJECT) {
            auto* object = reinterpret_cast<vorn_object*>(record);
            vorn_objects_store& store = executor_globals.objects_store;
            store.object_buckets[object->handle] =
                reinterpret_cast<vorn_object*>(reinterpret_cast<uintptr_t>(object) | 1);
            end_record(record);
            gc_state.buffer[i] = mark_entry(reinterpret_cast<char*>(object) - object->handlers->offset, GARBAGE);
            if (!record->has(OBJECT_FREE_CALLED)) {
                record->type_word |= OBJECT_FREE_CALLED;
                if (object->handlers->free_object) {
                    ++record->refcount;
                    object->handlers->free_object(object);
                    --record->refcount;
                }
            }
            store.object_buckets[object->handle] =
                reinterpret_cast<vorn_object*>(static_cast<intptr_t>(store.free_list_head) * 2 | 1);
            store.free_list_head = static_cast<int32_t>(object->handle);
        }
    }
}

void free_garbage() {
    for (uint32_t i = first_index; i < gc_state.next_fresh; ++i) {
        if (!has_mark(i, GARBAGE)) continue;
        void* block = record_of(gc_state.buffer[i]);
        free_entry(i);
        _efree(block);
    }
}

// Destructors may have stored garbage where it is in use, and changed what it refers to: everything is looked at anew.
void look_again(collection* c) {
    for (uint32_t i = first_index; i < gc_state.next_fresh; ++i) {
        if (!has_mark(i, GARBAGE)) continue;
        vorn_refcounted* record = record_of(gc_state.buffer[i]);
        gc_state.buffer[i] = mark_entry(record, POSSIBLE_ROOT);
        paint(record, PURPLE);
    }
    bool none = false;
    c->destructors_are_over = true;
    c->find_garbage(&none);
}

// False when the buffer overflowed: then everything stays as it is until the request ends.
bool run_collection(uint32_t* count) {
    collection c;
    bool needs_destructors = false;
    *count = c.find_garbage(&needs_destructors);
    if (needs_destructors) {
        run_destructors();
        if (!gc_state.is_protected) look_again(&c);
    }
    c.stack.free_pieces();
    bool overflown = gc_state.is_protected;
    if (!overflown) {
        gc_state.is_protected = true;
        destroy_garbage();
        free_garbage();
        gc_state.is_protected = false;
    }
    while (!c.spared.is_empty()) vorn_release(c.spared.pop());
    c.spared.free_pieces();
    return !overflown;
}

void start_empty() {
    gc_state.active = gc_state.is_protected = gc_state.full = false;
    gc_state.free_list = 0;
    gc_state.next_fresh = first_index;
    gc_state.roots = gc_state.runs = gc_state.collected = 0;
}

} // namespace

extern "C" {

void gc_possible_root(vorn_refcounted* record) {
    if (VORN_UNLIKELY(gc_state.is_protected)) return;
    uint32_t index = take_entry(gc_state.threshold);
    if (VORN_UNLIKELY(!index)) return possible_root_when_full(record);
    enter(index, record, POSSIBLE_ROOT, PURPLE);
}

void gc_remove_from_buffer(vorn_refcounted* record) {
    uint32_t index = index_of(record);
    record->type_word &= ~GC_INFO_MASK;
    free_entry(index);
}

int vorn_gc_collect_cycles() {
    if (!gc_state.roots) {
        compact();
        return 0;
    }
    if (gc_state.active) return 0;
    ++gc_state.runs;
    gc_state.walked = 0;
    gc_state.active = true;
    compact();
    uint32_t count = 0;
    bool open = vorn_destruction_suspend(); // what garbage holds must go before its memory does
    bool done = run_collection(&count);
    vorn_destruction_resume(open);
    if (!done) return 0;
    gc_state.collected += count;
    gc_state.active = false;
    compact();
    return static_cast<int>(count);
}

bool gc_enable(bool on) {
    bool before = std::exchange(gc_state.enabled, on);
    if (on && !gc_state.buffer) {
        gc_state.buffer = static_cast<entry*>(__vorn_malloc(initial_size * sizeof(entry)));
        gc_state.buffer[0] = 0;
        gc_state.size = initial_size;
        gc_state.threshold = initial_threshold;
        start_empty();
    }
    return before;
}
bool gc_enabled() { return gc_state.enabled; }
bool gc_protect(bool on) { return std::exchange(gc_state.is_protected, on); }
bool gc_protected() { return gc_state.is_protected; }

void vorn_gc_get_status(vorn_gc_status* status) {
    *status = {gc_state.runs, gc_state.collected, gc_state.threshold, gc_state.roots};
}

void gc_globals_init() {
    gc_state = {};
    gc_state.is_protected = true;
}

void gc_request_reset() {
    if (gc_state.buffer) start_empty();
}

void gc_root_buffer_free() {
    __builtin_free(std::exchange(gc_state.buffer, nullptr));
    gc_state.is_protected = true;
}
}

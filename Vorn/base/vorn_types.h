// The value cell, the counted records and the ordered table: what every part of the engine handles.
//
// All records here are read by loaded extensions: plain standard-layout structs in a fixed order
// (tests/native/layout_test.cpp holds their sizes and offsets).
//
// Strings, arrays, objects, resources and references carry a reference count. Whoever owns one unit of that count is a
// "holder" of the record and must release it once. The headers of the engine and the host use these words: a function
// "takes over" a value when the caller's count passes to it, so that the caller must not release it; a result is "the
// caller's" when the caller must release or free it; a "borrowed" result comes without a count and is valid only until
// its owner changes, which any script code can bring about. Arguments stay the caller's unless a comment says
// otherwise. Interned strings and immutable arrays are not counted, and releasing them does nothing.
//
// "Request memory" is freed with _efree, and at the latest when the request ends. No function reports a lack of memory:
// that is a fatal error, which leaves by a long jump and ends the request.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#define VORN_HOT __attribute__((hot))
#define VORN_COLD __attribute__((cold, noinline))
#define VORN_NOINLINE __attribute__((noinline))
#define VORN_INLINE inline __attribute__((always_inline))
#define VORN_LIKELY(x) __builtin_expect(!!(x), 1)
#define VORN_UNLIKELY(x) __builtin_expect(!!(x), 0)
// The compiler checks the arguments against the format (their positions, from 1; first 0: a va_list). It knows C's
// conversions only; vorn_format.h has more.
#define VORN_PRINTF(text, first) __attribute__((format(printf, text, first)))

struct vorn_array;
struct vorn_ast;
struct vorn_ast_ref;
struct vorn_class_entry;
struct vorn_execute_data;
union vorn_function;
struct vorn_object;
struct vorn_op;
struct vorn_op_array;
struct vorn_reference;
struct vorn_resource;
struct vorn_string;

inline constexpr int SUCCESS = 0;
inline constexpr int FAILURE = -1;

// Type tags. A cell holds 0 to 15; 16 to 20 occur only in type declarations and argument checks.
enum vorn_tag : uint8_t {
    VVAL_UNDEF = 0,
    VVAL_NULL = 1,
    VVAL_FALSE = 2,
    VVAL_TRUE = 3,
    VVAL_LONG = 4,
    VVAL_DOUBLE = 5,
    VVAL_STRING = 6,
    VVAL_ARRAY = 7,
    VVAL_OBJECT = 8,
    VVAL_RESOURCE = 9,
    VVAL_REFERENCE = 10,
    VVAL_CONSTANT_AST = 11,
    VVAL_INDIRECT = 13,
    VVAL_PTR = 14,
    VVAL_ERROR = 15,
    VVAL_BOOL = 16,
    VVAL_CALLABLE = 17,
    VVAL_ITERABLE = 18,
    VVAL_VOID = 19,
    VVAL_NUMBER = 20,
};

// In a tag word: the value points to a record whose count is maintained.
inline constexpr uint32_t VVAL_COUNTED = 0x100;

// Flags in the type word of a counted record; bits 0 to 3 are its tag.
enum : uint32_t {
    GC_FLAG_COLLECTABLE = 0x10, // can be part of a cycle
    GC_FLAG_PROTECTED = 0x20,   // is being walked: see vorn_marks.h
    GC_FLAG_IMMUTABLE = 0x40,   // never changed, counted or freed through a cell
    GC_FLAG_PERSISTENT = 0x80,  // allocated by the C library
    GC_FLAG_PERMANENT = 0x100,  // strings: interned for the life of the process
    GC_FLAG_UTF8 = 0x200,       // strings: known to be UTF-8, as long as the string has its hash
    GC_TAG_MASK = 0xF,
    GC_INFO_MASK = 0xFFFFFC00, // the cycle collector's: slot in the root buffer and colour
};

struct vorn_refcounted {
    uint32_t refcount;
    uint32_t type_word;

    vorn_tag tag() const { return static_cast<vorn_tag>(type_word & GC_TAG_MASK); }
    bool has(uint32_t flag) const { return type_word & flag; }
};

// The 16-byte value cell.
struct vval {
    union {
        int64_t num;
        double dbl;
        vorn_refcounted* counted;
        vorn_string* str;
        vorn_array* arr;
        vorn_object* obj;
        vorn_resource* res;
        vorn_reference* ref;
        vorn_ast_ref* ast;
        vval* indirect;
        vorn_class_entry* ce;
        vorn_function* func;
        void* ptr;
        uint64_t bits;
    };
    union {
        struct {
            vorn_tag tag;
            uint8_t type_flags;
            uint16_t extra; // belongs to whoever wrote the tag
        };
        uint32_t tag_word;
    };
    // Belongs to the place where the cell lies, not to the value: copying a value leaves it alone.
    union {
        uint32_t aux;
        uint32_t next;     // in a bucket: the next one of the collision chain
        uint32_t num_args; // in a frame's `this`
    };

    bool is_undef() const { return tag == VVAL_UNDEF; }
    bool is_null() const { return tag == VVAL_NULL; }
    bool is_false() const { return tag == VVAL_FALSE; }
    bool is_true() const { return tag == VVAL_TRUE; }
    bool is_bool() const { return tag == VVAL_FALSE || tag == VVAL_TRUE; }
    bool is_long() const { return tag == VVAL_LONG; }
    bool is_double() const { return tag == VVAL_DOUBLE; }
    bool is_string() const { return tag == VVAL_STRING; }
    bool is_array() const { return tag == VVAL_ARRAY; }
    bool is_object() const { return tag == VVAL_OBJECT; }
    bool is_resource() const { return tag == VVAL_RESOURCE; }
    bool is_reference() const { return tag == VVAL_REFERENCE; }
    bool is_indirect() const { return tag == VVAL_INDIRECT; }
    bool is_error() const { return tag == VVAL_ERROR; }
    bool is_counted() const { return type_flags != 0; }

    // Setters overwrite without releasing. Those that take a record take it over.
    void set_undef() { tag_word = VVAL_UNDEF; }
    void set_null() { tag_word = VVAL_NULL; }
    void set_false() { tag_word = VVAL_FALSE; }
    void set_true() { tag_word = VVAL_TRUE; }
    void set_error() { tag_word = VVAL_ERROR; }
    void set_bool(bool b) { tag_word = VVAL_FALSE + b; }
    void set_long(int64_t n) { num = n, tag_word = VVAL_LONG; }
    void set_double(double d) { dbl = d, tag_word = VVAL_DOUBLE; }
    inline void set_string(vorn_string* s);                                                 // any string
    void set_new_string(vorn_string* s) { str = s, tag_word = VVAL_STRING | VVAL_COUNTED; } // not interned
    void set_interned(vorn_string* s) { str = s, tag_word = VVAL_STRING; }                  // surely interned
    inline void set_array(vorn_array* a);                                                   // any array
    void set_new_array(vorn_array* a) { arr = a, tag_word = VVAL_ARRAY | VVAL_COUNTED; }    // not immutable
    void set_object(vorn_object* o) { obj = o, tag_word = VVAL_OBJECT | VVAL_COUNTED; }
    void set_resource(vorn_resource* r) { res = r, tag_word = VVAL_RESOURCE | VVAL_COUNTED; }
    void set_reference(vorn_reference* r) { ref = r, tag_word = VVAL_REFERENCE | VVAL_COUNTED; }
    void set_ast(vorn_ast_ref* a) { ast = a, tag_word = VVAL_CONSTANT_AST | VVAL_COUNTED; }
    void set_indirect(vval* v) { indirect = v, tag_word = VVAL_INDIRECT; }
    void set_ptr(void* p) { ptr = p, tag_word = VVAL_PTR; }
    void set_empty_array();
    void set_empty_string();
};

struct vorn_string {
    vorn_refcounted gc;
    uint64_t h; // hash of the bytes, 0 while not computed
    size_t len;
    char bytes[]; // len bytes and a NUL

    bool is_interned() const { return gc.has(GC_FLAG_IMMUTABLE); }
    bool is_persistent() const { return gc.has(GC_FLAG_PERSISTENT); }
};

// Variables bound to one another share one of these.
struct vorn_reference {
    vorn_refcounted gc;
    vval val;
};

enum : uint8_t {
    HASH_FLAG_PACKED = 0x04,        // element k lies in bucket k; no hash part
    HASH_FLAG_INITIALIZED = 0x08,   // storage is allocated
    HASH_FLAG_STATIC_KEYS = 0x10,   // no key needs releasing
    HASH_FLAG_HAS_EMPTY_IND = 0x20, // an indirect element may point to an undefined cell
};

inline constexpr uint32_t VORN_INVALID_INDEX = 0xFFFFFFFF; // end of a collision chain

struct vorn_hash_bucket {
    vval val; // undefined: a hole, whose h and key are stale
    uint64_t h;
    vorn_string* key; // null: the key is the integer h
};

using vorn_hash_position = uint32_t;
using vorn_dtor_func = void (*)(vval*);

// The ordered table behind script arrays, symbol tables and registries.
struct vorn_array {
    vorn_refcounted gc;
    union {
        struct {
            uint8_t flags;
            uint8_t reserved1;
            uint8_t iterator_count; // registered iterators; stays at 255 once it is there
            uint8_t reserved2;
        };
        uint32_t flags_word;
    };
    uint32_t mask;          // slot of a hash: int32_t(place | mask), counted back from data (see vorn_hash_slot)
    vorn_hash_bucket* data; // the hash slots lie directly before it
    uint32_t used;          // buckets in use, holes included
    uint32_t count;
    uint32_t size;
    vorn_hash_position internal_pointer;
    int64_t next_free;
    vorn_dtor_func dtor; // called on every value that leaves

    bool is_packed() const { return flags & HASH_FLAG_PACKED; }
    bool is_initialized() const { return flags & HASH_FLAG_INITIALIZED; }
    bool is_immutable() const { return gc.has(GC_FLAG_IMMUTABLE); }
};

extern "C" {

extern const vorn_array vorn_empty_array;
extern vorn_string* vorn_empty_string;

// Destroys a record whose reference count has reached zero. Destructors of objects may run.
void rc_dtor_func(vorn_refcounted* record);

// Values nested however deep are destroyed without overflowing the stack: rc_dtor_func queues containers when it is
// half used up. Script code that runs inside a destruction expects what it releases to go at once: run it between
// suspend and resume (which takes suspend's answer). A long jump out of a destruction calls for reset.
bool vorn_destruction_suspend();
void vorn_destruction_resume(bool open);
void vorn_destruction_reset();

// Runs of script code under way that have no part in what they interrupt: destructors, error handlers, class loaders
// and their kin. Functions whose calls from inside one another work together, as those of serialize() do, compare it to
// tell which calls are meant.
extern uint32_t vorn_interruptions;

// Tells the cycle collector that the record may be kept alive by a cycle alone. A collection may start, and with it
// destructors.
void gc_possible_root(vorn_refcounted* record);

// Releases a value that lies in persistent memory, such as the default of a native class's property.
void vval_internal_ptr_dtor(vval* value);

// Completes a cell that was copied bit by bit: raises the value's reference count. A reference that only the original
// holds is replaced by its value instead.
void vval_add_ref(vval* value);

// Gives the cell a copy of its array or string, which the cell then owns. The original's count is not lowered.
void vval_copy_ctor_func(vval* value);
}

inline void vval::set_string(vorn_string* s) {
    str = s;
    tag_word = s->is_interned() ? uint32_t{VVAL_STRING} : VVAL_STRING | VVAL_COUNTED;
}

inline void vval::set_array(vorn_array* a) {
    arr = a;
    tag_word = a->is_immutable() ? uint32_t{VVAL_ARRAY} : VVAL_ARRAY | VVAL_COUNTED;
}

inline void vval::set_empty_array() { arr = const_cast<vorn_array*>(&vorn_empty_array), tag_word = VVAL_ARRAY; }
inline void vval::set_empty_string() { set_interned(vorn_empty_string); }

// For a record whose count was lowered but not to zero: returns what the cycle collector should look at, or null.
VORN_INLINE vorn_refcounted* gc_new_root(vorn_refcounted* record) {
    if (record->type_word == VVAL_REFERENCE) {
        vval* inner = &reinterpret_cast<vorn_reference*>(record)->val;
        if (!inner->is_counted()) return nullptr;
        record = inner->counted;
    }
    return (record->type_word & (GC_INFO_MASK | GC_FLAG_COLLECTABLE)) == GC_FLAG_COLLECTABLE ? record : nullptr;
}
VORN_INLINE void gc_check_possible_root(vorn_refcounted* record) {
    if (vorn_refcounted* root = gc_new_root(record); VORN_UNLIKELY(root)) gc_possible_root(root);
}

// Lowers the record's reference count and destroys the record at zero, which may run script code.
VORN_INLINE void vorn_release(vorn_refcounted* record) {
    if (--record->refcount == 0) rc_dtor_func(record);
    else gc_check_possible_root(record);
}

// Releases the value in the cell, which may run script code. The cell is not cleared and must not be read again.
VORN_INLINE void vval_release(vval* value) {
    if (value->is_counted()) vorn_release(value->counted);
}

// Releases the value without telling the cycle collector. It is for values that cannot be part of a cycle, such as
// strings and temporaries that were just made.
VORN_INLINE void vval_release_nogc(vval* value) {
    if (value->is_counted() && --value->counted->refcount == 0) rc_dtor_func(value->counted);
}

// Raises the value's reference count, if it has one. The caller must release the value later.
VORN_INLINE void vval_hold(const vval* value) {
    if (value->is_counted()) ++value->counted->refcount;
}

// These return the cell behind a reference or behind an indirect element, else the cell itself. It is borrowed.
VORN_INLINE vval* vval_deref(vval* value) { return VORN_UNLIKELY(value->is_reference()) ? &value->ref->val : value; }
VORN_INLINE const vval* vval_deref(const vval* value) { return vval_deref(const_cast<vval*>(value)); }
VORN_INLINE vval* vval_follow(vval* value) { return value->is_indirect() ? value->indirect : value; }

// Moves the value: the target owns it now, and the source must not be released. The target's old value is not released,
// and its auxiliary word stays.
VORN_INLINE void vval_move(vval* to, const vval* from) {
    to->bits = from->bits;
    to->tag_word = from->tag_word;
}

// Copies the value and raises its reference count; the target's old value is not released.
VORN_INLINE void vval_copy(vval* to, const vval* from) {
    vval_move(to, from);
    vval_hold(to);
}

// Like vval_copy, but of a reference it copies the value behind it.
VORN_INLINE void vval_copy_deref(vval* to, const vval* from) { vval_copy(to, vval_deref(from)); }

// Takes over the value, stores it, and releases the old one afterwards, so that whatever a destructor does, it finds
// the cell whole.
VORN_INLINE void vval_replace(vval* cell, const vval* value) {
    vval old = *cell;
    vval_move(cell, value);
    vval_release(&old);
}

// Gives the cell an array of its own if it shares one. Call it before every write to the array in a cell.
VORN_INLINE void vval_separate(vval* value) {
    if (value->is_counted() ? value->counted->refcount > 1 : value->is_array()) {
        vorn_refcounted* shared = value->is_counted() ? value->counted : nullptr;
        vval_copy_ctor_func(value);
        if (shared) --shared->refcount; // only now: the cell keeps it when there is no memory for the copy
    }
}

// This is vval_release as a function whose address can be taken, to be the destructor of a table.
extern "C" void vval_ptr_dtor(vval* value);

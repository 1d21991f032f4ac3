// Memory: the request heap, whose blocks all end with the request, and the C library's for what outlives it.
//
// Native programs call start_memory_manager() first. No function here returns null unless it says so: what can't be had
// ends the request with a fatal error (or the process, for persistent memory).
#pragma once

#include <cstddef>
#include <cstdint>

#include "vorn_types.h"

inline constexpr size_t VORN_MM_CHUNK_SIZE = 2 * 1024 * 1024;
inline constexpr size_t VORN_MM_PAGE_SIZE = 4096;
inline constexpr size_t VORN_MM_MAX_SMALL = 3072;
inline constexpr size_t VORN_MM_MAX_LARGE = VORN_MM_CHUNK_SIZE - VORN_MM_PAGE_SIZE;
inline constexpr int VORN_MM_BINS = 30;

// Size classes: X(number, size, elements of a run, pages of a run).
// clang-format off
#define VORN_MM_SIZE_CLASSES(X)                                                                                        \
    X(0, 8, 512, 1) X(1, 16, 256, 1) X(2, 24, 170, 1) X(3, 32, 128, 1) X(4, 40, 102, 1) X(5, 48, 85, 1)                \
    X(6, 56, 73, 1) X(7, 64, 64, 1) X(8, 80, 51, 1) X(9, 96, 42, 1) X(10, 112, 36, 1) X(11, 128, 32, 1)                \
    X(12, 160, 25, 1) X(13, 192, 21, 1) X(14, 224, 18, 1) X(15, 256, 16, 1) X(16, 320, 64, 5) X(17, 384, 32, 3)        \
    X(18, 448, 9, 1) X(19, 512, 8, 1) X(20, 640, 32, 5) X(21, 768, 16, 3) X(22, 896, 9, 2) X(23, 1024, 8, 2)           \
    X(24, 1280, 16, 5) X(25, 1536, 8, 3) X(26, 1792, 16, 7) X(27, 2048, 8, 4) X(28, 2560, 8, 5) X(29, 3072, 4, 3)
// clang-format on

struct vorn_mm_heap;
struct vorn_mm_chunk_source;

struct vorn_mm_chunk_source_ops {
    void* (*obtain)(vorn_mm_chunk_source* source, size_t size, size_t alignment);
    void (*release)(vorn_mm_chunk_source* source, void* address, size_t size);
    int (*shrink)(vorn_mm_chunk_source* source, void* address, size_t old_size, size_t new_size); // may be null
    int (*grow)(vorn_mm_chunk_source* source, void* address, size_t old_size, size_t new_size);   // may be null
};

struct vorn_mm_chunk_source {
    vorn_mm_chunk_source_ops ops;
    void* data;
};

extern "C" {

// These give request memory, which the caller frees with _efree; the end of the request frees what is left. A block
// that is resized may move. The safe forms allocate count * size + offset bytes, and an overflow is a fatal error.
void* _emalloc(size_t size) __attribute__((malloc, returns_nonnull, alloc_size(1)));
void _efree(void* block); // null is ignored
void* _erealloc(void* block, size_t size) __attribute__((returns_nonnull));
void* _erealloc2(void* block, size_t size, size_t copy_size)
    __attribute__((returns_nonnull)); // copies at most copy_size
void* _safe_emalloc(size_t count, size_t size, size_t offset) __attribute__((malloc, returns_nonnull));
void* _safe_erealloc(void* block, size_t count, size_t size, size_t offset) __attribute__((returns_nonnull));
void* _ecalloc(size_t count, size_t size) __attribute__((malloc, returns_nonnull));
char* _estrdup(const char* text) __attribute__((malloc, returns_nonnull));
char* _estrndup(const char* bytes, size_t length) __attribute__((malloc, returns_nonnull));
size_t _vorn_mem_block_size(void* block); // usable size; 0 with custom handlers

// For sizes known beforehand: _emalloc_24() … _efree_24(block).
#define VORN_MM_DECLARE(number, size, elements, pages)                                                                 \
    void* _emalloc_##size() __attribute__((malloc, returns_nonnull));                                                  \
    void _efree_##size(void* block);
VORN_MM_SIZE_CLASSES(VORN_MM_DECLARE)
#undef VORN_MM_DECLARE
void* _emalloc_large(size_t size) __attribute__((malloc, returns_nonnull));
void _efree_large(void* block, size_t size);
void* _emalloc_huge(size_t size) __attribute__((malloc, returns_nonnull));
void _efree_huge(void* block, size_t size);

// These give memory of the C library's, which outlives the request. The caller frees it with free().
void* __vorn_malloc(size_t size) __attribute__((malloc));
void* __vorn_realloc(void* block, size_t size);
void* __vorn_calloc(size_t count, size_t size) __attribute__((malloc));
void* _safe_malloc(size_t count, size_t size, size_t offset) __attribute__((malloc));
void* _safe_realloc(void* block, size_t count, size_t size, size_t offset);
char* vorn_strndup(const char* bytes, size_t length); // null when there is no memory

// The host calls these as the process starts, and as each request (full is false) and the process end. Every block of
// request memory is invalid after the second.
void start_memory_manager();
void shutdown_memory_manager(bool silent, bool full);

// Sets how much the current heap may take from the system, at least one chunk. It always returns SUCCESS.
int vorn_set_memory_limit(size_t limit);

// These return the bytes in use, now and at the most; with `real`, the bytes taken from the system.
size_t vorn_memory_usage(bool real);
size_t vorn_memory_peak_usage(bool real);

// Returns 0 when custom handlers serve the current heap, as they do with USE_VORN_ALLOC=0.
int is_vorn_mm();

// These make a further heap, which the caller ends with a full vorn_mm_shutdown. The second takes its chunks from the
// given source, and copies the operations and the data. They return null after a message on standard error.
vorn_mm_heap* vorn_mm_startup();
vorn_mm_heap* vorn_mm_startup_ex(const vorn_mm_chunk_source_ops* ops, void* data, size_t data_size);

// Frees all blocks of the heap, and with `full` the heap itself.
void vorn_mm_shutdown(vorn_mm_heap* heap, bool full, bool silent);

// Makes the pages of small blocks that are all free usable for any size again, and returns how many bytes that was.
size_t vorn_mm_gc(vorn_mm_heap* heap);

// Request memory comes from the current heap. The first replaces it and returns the previous one, which is not freed.
vorn_mm_heap* vorn_mm_set_heap(vorn_mm_heap* heap);
vorn_mm_heap* vorn_mm_get_heap();

// Returns the heap's own record of its chunk source, or null if it was made without one.
vorn_mm_chunk_source* vorn_mm_get_storage(vorn_mm_heap* heap);

// These do in the given heap what _emalloc and its relatives do in the current one.
void* _vorn_mm_alloc(vorn_mm_heap* heap, size_t size) __attribute__((malloc, returns_nonnull));
void _vorn_mm_free(vorn_mm_heap* heap, void* block);
void* _vorn_mm_realloc(vorn_mm_heap* heap, void* block, size_t size);
void* _vorn_mm_realloc2(vorn_mm_heap* heap, void* block, size_t size, size_t copy_size);
size_t _vorn_mm_block_size(vorn_mm_heap* heap, void* block);

// A heap with custom handlers passes every allocation on to them. Setting three nulls removes them, and a heap without
// any reports three nulls.
int vorn_mm_is_custom_heap(vorn_mm_heap* heap);
void vorn_mm_set_custom_handlers(vorn_mm_heap* heap, void* (*malloc_func)(size_t), void (*free_func)(void*),
                                 void* (*realloc_func)(void*, size_t));
void vorn_mm_get_custom_handlers(vorn_mm_heap* heap, void* (**malloc_func)(size_t), void (**free_func)(void*),
                                 void* (**realloc_func)(void*, size_t));
}

// These allocate and free request memory faster when the size is a constant, since the size class is picked at compile
// time.
template <size_t Size> VORN_INLINE void* emalloc_sized() {
#define VORN_MM_PICK(number, size, elements, pages)                                                                    \
    if constexpr (Size <= size) return _emalloc_##size();                                                              \
    else
    VORN_MM_SIZE_CLASSES(VORN_MM_PICK)
    return _emalloc(Size);
#undef VORN_MM_PICK
}
template <size_t Size> VORN_INLINE void efree_sized(void* block) {
#define VORN_MM_PICK(number, size, elements, pages)                                                                    \
    if constexpr (Size <= size) _efree_##size(block);                                                                  \
    else
    VORN_MM_SIZE_CLASSES(VORN_MM_PICK)
    _efree(block);
#undef VORN_MM_PICK
}

// Typed forms: emalloc<vorn_reference>(), ecalloc<T>(), emalloc_array<T>(n).
template <class T> VORN_INLINE T* emalloc() { return static_cast<T*>(emalloc_sized<sizeof(T)>()); }
template <class T> inline T* ecalloc() {
    return static_cast<T*>(std::memset(emalloc_sized<sizeof(T)>(), 0, sizeof(T)));
}
template <class T> inline T* emalloc_array(size_t count) { return static_cast<T*>(_safe_emalloc(count, sizeof(T), 0)); }
template <class T> inline T* erealloc_array(T* block, size_t count) {
    return static_cast<T*>(_safe_erealloc(block, count, sizeof(T), 0));
}

// These use the C library's memory if `persistent` is set, else request memory. The caller frees a block with pefree
// and the same flag.
inline void* pemalloc(size_t size, bool persistent) { return persistent ? __vorn_malloc(size) : _emalloc(size); }
inline void* pecalloc(size_t count, size_t size, bool persistent) {
    return persistent ? __vorn_calloc(count, size) : _ecalloc(count, size);
}
inline void* perealloc(void* block, size_t size, bool persistent) {
    return persistent ? __vorn_realloc(block, size) : _erealloc(block, size);
}
inline void pefree(void* block, bool persistent) { persistent ? __builtin_free(block) : _efree(block); }
char* pestrdup(const char* text, bool persistent);
char* pestrndup(const char* bytes, size_t length, bool persistent);

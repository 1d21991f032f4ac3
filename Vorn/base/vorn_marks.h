// Marks on the arrays and objects that a walk is inside of, so that it knows them when it meets them again in
// themselves. They belong to that walk alone: script code that runs in the middle of it may walk the same values.
#pragma once

#include <utility>

#include "vorn_types.h"

// A record's address, with what there is to know of the mark in its lowest bits.
using vorn_mark = uintptr_t;
inline constexpr vorn_mark MARK_BY_DUMP = 1;
inline constexpr vorn_mark MARK_IS_SECOND = 2; // a walk that is interrupted has marked the record as well

// Walks nest, so this is a stack. It lies in process memory: neither its growth nor the end of a walk's frames can
// leave a mark that nobody knows of.
struct vorn_mark_list {
    vorn_mark* marks;
    size_t count;
    size_t room;
    size_t interrupted; // so many belong to walks that wait for the running script code
};
extern vorn_mark_list vorn_marks;

void vorn_grow_marks();

// The walk must hold the record until it takes the mark away. Immutable ones can't hold themselves, and get none.
inline void vorn_set_mark(vorn_refcounted* record, bool by_dump = false) {
    if (record->has(GC_FLAG_IMMUTABLE)) return;
    if (VORN_UNLIKELY(vorn_marks.count == vorn_marks.room)) vorn_grow_marks();
    vorn_mark kind = (by_dump ? MARK_BY_DUMP : 0) | (record->has(GC_FLAG_PROTECTED) ? MARK_IS_SECOND : 0);
    vorn_marks.marks[vorn_marks.count++] = reinterpret_cast<vorn_mark>(record) | kind;
    record->type_word |= GC_FLAG_PROTECTED;
}

// What was marked last goes first.
inline void vorn_remove_mark(vorn_refcounted* record) {
    if (record->has(GC_FLAG_IMMUTABLE) || !vorn_marks.count) return; // a guard inside the walk may have cleared them
    if (!(vorn_marks.marks[--vorn_marks.count] & MARK_IS_SECOND)) record->type_word &= ~uint32_t{GC_FLAG_PROTECTED};
}

// Has the walk that runs now marked the record?
bool vorn_find_mark(const vorn_refcounted* record);
inline bool vorn_is_marked(const vorn_refcounted* record) {
    return record->has(GC_FLAG_PROTECTED) && (VORN_LIKELY(!vorn_marks.interrupted) || vorn_find_mark(record));
}

// The same for dumps, which know objects of interrupted dumps as well: a __debugInfo that dumps what its object lies in
// would have no end otherwise.
bool vorn_is_shown(const vorn_refcounted* record);

// For whoever enters code that is no part of the walk: puts the marks out of its sight, and back again.
inline size_t vorn_interrupt_walk() { return std::exchange(vorn_marks.interrupted, vorn_marks.count); }
inline void vorn_continue_walk(size_t interrupted) { vorn_marks.interrupted = interrupted; }

// A fatal error has ended every walk.
void vorn_clear_marks();

#include "vorn_marks.h"

#include <algorithm>
#include <span>

#include "vorn_alloc.h"

vorn_mark_list vorn_marks;

static vorn_refcounted* record_of(vorn_mark mark) {
    return reinterpret_cast<vorn_refcounted*>(mark & ~vorn_mark{MARK_BY_DUMP | MARK_IS_SECOND});
}

static std::span<const vorn_mark> marks_from(size_t first) {
    return {vorn_marks.marks + first, vorn_marks.count - first};
}

VORN_NOINLINE void vorn_grow_marks() {
    vorn_marks.room = vorn_marks.room ? 2 * vorn_marks.room : 64;
    vorn_marks.marks = static_cast<vorn_mark*>(perealloc(vorn_marks.marks, vorn_marks.room * sizeof(vorn_mark), true));
}

bool vorn_find_mark(const vorn_refcounted* record) {
    return std::ranges::any_of(marks_from(vorn_marks.interrupted), [=](vorn_mark m) { return record_of(m) == record; });
}

bool vorn_is_shown(const vorn_refcounted* record) {
    if (!record->has(GC_FLAG_PROTECTED) || !vorn_marks.interrupted) return record->has(GC_FLAG_PROTECTED);
    return std::ranges::any_of(marks_from(record->tag() == VVAL_OBJECT ? 0 : vorn_marks.interrupted),
                               [=](vorn_mark m) { return record_of(m) == record && m & MARK_BY_DUMP; });
}

void vorn_clear_marks() {
    for (vorn_mark mark : marks_from(0)) record_of(mark)->type_word &= ~uint32_t{GC_FLAG_PROTECTED};
    vorn_marks.count = vorn_marks.interrupted = 0;
}

#include "vorn_ast.h"

#include <algorithm>
#include <initializer_list>
#include <span>
#include <utility>

#include "vorn_language_scanner.h"

void (*vorn_ast_process)(vorn_ast* root);

vorn_arena* vorn_arena_create(size_t size) {
    auto* arena = static_cast<vorn_arena*>(_emalloc(size));
    char* start = reinterpret_cast<char*>(arena);
    *arena = {start + sizeof(vorn_arena), start + size, nullptr};
    return arena;
}

void vorn_arena_destroy(vorn_arena* arena) {
    while (arena) {
        vorn_arena* previous = arena->prev;
        _efree(arena);
        arena = previous;
    }
}

VORN_NOINLINE static vorn_arena* add_page(vorn_arena** place, size_t size) {
    size_t page = (*place)->end - reinterpret_cast<char*>(*place);
    vorn_arena* arena = vorn_arena_create(std::max(page, size + sizeof(vorn_arena)));
    arena->prev = *place;
    return *place = arena;
}

VORN_INLINE static void* take_from(vorn_arena** place, size_t size) {
    vorn_arena* arena = *place;
    size = (size + 7) & ~size_t{7};
    if (VORN_UNLIKELY(size > size_t(arena->end - arena->ptr))) arena = add_page(place, size);
    return std::exchange(arena->ptr, arena->ptr + size);
}

void* vorn_arena_alloc(vorn_arena** place, size_t size) { return take_from(place, size); }

template <class Node> VORN_INLINE static Node* make(uint16_t kind, uint16_t attr, size_t children = 0) {
    void* memory = take_from(&compiler_globals.ast_arena, sizeof(Node) + children * sizeof(vorn_ast*));
    auto* node = static_cast<Node*>(memory);
    node->kind = kind;
    node->attr = attr;
    return node;
}

// The line of the first child that is there.
static uint32_t first_line(std::initializer_list<vorn_ast*> children, uint32_t otherwise) {
    for (vorn_ast* child : children)
        if (child) return vorn_ast_get_lineno(child);
    return otherwise;
}

VORN_INLINE static vorn_ast* make_plain(uint16_t kind, std::initializer_list<vorn_ast*> children) {
    auto* ast = make<vorn_ast>(kind, 0, children.size());
    ast->lineno = first_line(children, compiler_globals.vorn_lineno);
    std::copy(children.begin(), children.end(), ast->child);
    return ast;
}

vorn_ast* vorn_ast_create_0(uint16_t kind) { return make_plain(kind, {}); }
vorn_ast* vorn_ast_create_1(uint16_t kind, vorn_ast* child) { return make_plain(kind, {child}); }
vorn_ast* vorn_ast_create_2(uint16_t kind, vorn_ast* child1, vorn_ast* child2) {
    return make_plain(kind, {child1, child2});
}
vorn_ast* vorn_ast_create_3(uint16_t kind, vorn_ast* child1, vorn_ast* child2, vorn_ast* child3) {
    return make_plain(kind, {child1, child2, child3});
}
vorn_ast* vorn_ast_create_4(uint16_t kind, vorn_ast* child1, vorn_ast* child2, vorn_ast* child3, vorn_ast* child4) {
    return make_plain(kind, {child1, child2, child3, child4});
}

// A list has room for 4 children at first, and twice as many whenever it is full.
static constexpr uint32_t first_list_room = 4;

VORN_INLINE static vorn_ast* make_list(uint16_t kind, std::initializer_list<vorn_ast*> children) {
    auto* list = make<vorn_ast_list>(kind, 0, first_list_room);
    list->lineno = std::min(first_line(children, UINT32_MAX), compiler_globals.vorn_lineno);
    list->children = children.size();
    std::copy(children.begin(), children.end(), list->child);
    return reinterpret_cast<vorn_ast*>(list);
}

vorn_ast* vorn_ast_create_list_0(uint16_t kind) { return make_list(kind, {}); }
vorn_ast* vorn_ast_create_list_1(uint16_t kind, vorn_ast* child) { return make_list(kind, {child}); }
vorn_ast* vorn_ast_create_list_2(uint16_t kind, vorn_ast* child1, vorn_ast* child2) {
    return make_list(kind, {child1, child2});
}

vorn_ast* vorn_ast_list_add(vorn_ast* ast, vorn_ast* child) {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    uint32_t count = list->children;
    if (count >= first_list_room && (count & (count - 1)) == 0) {
        auto* bigger = make<vorn_ast_list>(list->kind, list->attr, size_t{count} * 2);
        std::memcpy(bigger, list, sizeof *list + count * sizeof(vorn_ast*));
        list = bigger;
    }
    list->child[list->children++] = child;
    return reinterpret_cast<vorn_ast*>(list);
}

static vorn_ast* make_leaf(uint16_t kind, uint16_t attr, const vval* value, uint32_t lineno) {
    auto* leaf = make<vorn_ast_vval>(kind, attr);
    vval_move(&leaf->val, value);
    leaf->val.aux = lineno;
    return reinterpret_cast<vorn_ast*>(leaf);
}

vorn_ast* vorn_ast_create_vval(vval* value) { return vorn_ast_create_vval_ex(value, 0); }
vorn_ast* vorn_ast_create_vval_ex(vval* value, uint16_t attr) {
    return make_leaf(VORN_AST_VVAL, attr, value, compiler_globals.vorn_lineno);
}
vorn_ast* vorn_ast_create_vval_with_lineno(vval* value, uint32_t lineno) {
    return make_leaf(VORN_AST_VVAL, 0, value, lineno);
}
vorn_ast* vorn_ast_create_vval_from_str(vorn_string* text) {
    vval value;
    value.set_string(text);
    return vorn_ast_create_vval(&value);
}
vorn_ast* vorn_ast_create_vval_from_long(int64_t number) {
    vval value;
    value.set_long(number);
    return vorn_ast_create_vval(&value);
}
vorn_ast* vorn_ast_create_constant(vorn_string* name, uint16_t flags) {
    vval value;
    value.set_string(name);
    return make_leaf(VORN_AST_RESOLVED_CONSTANT, flags, &value, compiler_globals.vorn_lineno);
}

vorn_ast* vorn_ast_create_vnode(vnode* node) {
    auto* leaf = make<vorn_ast_vnode>(VORN_AST_VNODE, 0);
    leaf->lineno = compiler_globals.vorn_lineno;
    leaf->node = *node;
    return reinterpret_cast<vorn_ast*>(leaf);
}

vorn_ast* vorn_ast_create_decl(uint16_t kind, uint32_t flags, uint32_t start_lineno, vorn_string* doc_comment,
                               vorn_string* name, vorn_ast* child0, vorn_ast* child1, vorn_ast* child2,
                               vorn_ast* child3) {
    auto* decl = make<vorn_ast_decl>(kind, 0);
    decl->start_lineno = start_lineno;
    decl->end_lineno = compiler_globals.vorn_lineno;
    decl->flags = flags;
    decl->lex_pos = language_scanner_globals.yy_text;
    decl->doc_comment = doc_comment;
    decl->name = name;
    decl->child[0] = child0;
    decl->child[1] = child1;
    decl->child[2] = child2;
    decl->child[3] = child3;
    return reinterpret_cast<vorn_ast*>(decl);
}

// Chains of operators, calls and elements hang from first children and can be as long as the script; so the walks loop
// there. On all other children they call themselves, at most as deep as the parser's stack grows.

static bool is_value_leaf(const vorn_ast* ast) {
    return ast->kind == VORN_AST_VVAL || ast->kind == VORN_AST_RESOLVED_CONSTANT;
}

static std::span<vorn_ast*> children_of(vorn_ast* ast) {
    if (vorn_ast_is_list(ast)) return {vorn_ast_as_list(ast)->child, vorn_ast_as_list(ast)->children};
    if (ast->kind > VORN_AST_VNODE && vorn_ast_is_special(ast)) return {vorn_ast_as_decl(ast)->child, 4};
    return {ast->child, vorn_ast_child_count(ast)};
}

static size_t size_without_children(const vorn_ast* ast) {
    if (is_value_leaf(ast)) return sizeof(vorn_ast_vval);
    return vorn_ast_is_list(ast) ? sizeof(vorn_ast_list) : sizeof(vorn_ast);
}

static size_t vorn_ast_tree_size(vorn_ast* ast) {
    size_t size = 0;
    while (ast) {
        size += size_without_children(ast);
        if (is_value_leaf(ast)) break;
        std::span<vorn_ast*> children = children_of(ast);
        size += children.size_bytes();
        if (children.empty()) break;
        for (vorn_ast* child : children.subspan(1)) size += vorn_ast_tree_size(child);
        ast = children[0];
    }
    return size;
}

// Copies to `free`, links the copy in `slot` and gives the first byte behind it.
static char* vorn_ast_tree_copy(vorn_ast* ast, vorn_ast** slot, char* free) {
    while (ast) {
        size_t size = size_without_children(ast);
        auto* copy = reinterpret_cast<vorn_ast*>(free);
        *slot = copy;
        std::memcpy(copy, ast, size);
        free += size;
        if (is_value_leaf(ast)) {
            vval_hold(vorn_ast_get_vval(copy));
            return free;
        }
        std::span<vorn_ast*> children = children_of(ast), copies = children_of(copy);
        free += children.size_bytes();
        if (children.empty()) return free;
        for (size_t i = 1; i < children.size(); ++i) free = vorn_ast_tree_copy(children[i], &copies[i], free);
        ast = children[0];
        slot = &copies[0];
    }
    *slot = nullptr;
    return free;
}

vorn_ast_ref* vorn_ast_copy(vorn_ast* tree) {
    auto* ref = static_cast<vorn_ast_ref*>(_emalloc(sizeof(vorn_ast_ref) + vorn_ast_tree_size(tree)));
    ref->gc = {1, VVAL_CONSTANT_AST};
    vorn_ast* root;
    vorn_ast_tree_copy(tree, &root, reinterpret_cast<char*>(ref->tree()));
    return ref;
}

void vorn_ast_destroy(vorn_ast* ast) {
    while (ast) {
        if (is_value_leaf(ast)) return vval_release_nogc(vorn_ast_get_vval(ast));
        if (ast->kind >= VORN_AST_FUNCTION_DECLARATION && vorn_ast_is_special(ast)) {
            vorn_ast_decl* decl = vorn_ast_as_decl(ast);
            if (decl->doc_comment) vorn_string_release(decl->doc_comment);
            if (decl->name) vorn_string_release(decl->name);
        }
        std::span<vorn_ast*> children = children_of(ast);
        if (children.empty()) return;
        for (vorn_ast* child : children.subspan(1)) vorn_ast_destroy(child);
        ast = children[0];
    }
}

void vorn_ast_ref_destroy(vorn_ast_ref* ref) {
    vorn_ast_destroy(ref->tree());
    _efree(ref);
}

void vorn_ast_apply(vorn_ast* ast, void (*function)(vorn_ast** child)) {
    if (vorn_ast_is_special(ast)) return;
    for (vorn_ast*& child : children_of(ast)) function(&child);
}

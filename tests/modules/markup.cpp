// An XML module as somebody else would write one: it links libxml2, and leaves files, errors and counting to the
// bridge.
#include <libxml/parserInternals.h>

#include <cstdlib>
#include <utility>

#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/runtime/vorn.h"
#include "ext/libxml/kiv_libxml.h"

namespace {

vorn_class_entry* node_class;
int64_t freed_nodes;
xmlParserInputBuffer* kept_input; // outlives requests

kiv_libxml_node_object* head_of(vorn_object* object) { return vorn_native<kiv_libxml_node_object>(object); }
xmlNode* node_of(vorn_object* object) { return head_of(object)->node ? head_of(object)->node->node : nullptr; }

struct markup_node {
    std::byte head[offsetof(kiv_libxml_node_object, std)];
    void release() { kiv_libxml_node_decrement_resource(head_of(&std)); }
    vorn_object std;
};

// A new object for the node, or null for none.
void wrap(vval* result, xmlNode* node, kiv_libxml_doc_ref* document) {
    if (!node) return result->set_null();
    object_init_ex(result, node_class);
    kiv_libxml_node_object* head = head_of(result->obj);
    head->document = document;
    kiv_libxml_increment_doc_ref(head, node->doc);
    kiv_libxml_increment_node_ptr(head, node, head);
}

void parse(vval* result, xmlParserCtxt* parser, int64_t options) {
    if (!parser) return result->set_null();
    parser->sax->error = kiv_libxml_ctx_error;
    parser->sax->warning = kiv_libxml_ctx_warning;
    xmlCtxtUseOptions(parser, static_cast<int>(options));
    bool finished = vorn_guard([=] { xmlParseDocument(parser); });
    xmlDoc* document = parser->myDoc;
    if (!finished || !parser->wellFormed) xmlFreeDoc(std::exchange(document, nullptr));
    xmlFreeParserCtxt(parser);
    if (!finished) vorn_bailout();
    wrap(result, reinterpret_cast<xmlNode*>(document), nullptr);
}

// MarkupNode|null markup_parse(string $text [, int $options])
void fn_parse(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t options = 0;
    if (!read_args(frame, text, OPTIONAL, options)) return;
    parse(return_value, xmlCreateMemoryParserCtxt(text.data(), static_cast<int>(text.size())), options);
}

// MarkupNode|null markup_load(string $uri [, int $options])
void fn_load(vorn_execute_data* frame, vval* return_value) {
    std::string_view uri;
    int64_t options = 0;
    if (!read_args(frame, uri, OPTIONAL, options)) return;
    parse(return_value, xmlCreateFileParserCtxt(uri.data()), options);
}

// string|null markup_text(mixed $node): takes its node as a function of another module would. A document's text is that
// of its root, since newer versions of the library add what its entities stand for.
void fn_text(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    xmlNode* node = kiv_libxml_import_node(value);
    if (!node) return;
    if (node->type == XML_DOCUMENT_NODE) node = xmlDocGetRootElement(node->doc);
    xmlChar* text = xmlNodeGetContent(node);
    return_value->set_string(vorn_string_init(std::string_view{text ? reinterpret_cast<char*>(text) : ""}));
    xmlFree(text);
}

// void markup_report(string ...$pieces)
void fn_report(vorn_execute_data* frame, vval*) {
    std::span<vval> pieces;
    if (!read_args(frame, pieces)) return;
    for (vval& piece : pieces) xmlGenericError(xmlGenericErrorContext, "%s", piece.str->bytes);
}

// int|null markup_keep(string $uri): opens a buffer, and tells how much the one before still gave.
void fn_keep(vorn_execute_data* frame, vval* return_value) {
    std::string_view uri;
    if (!read_args(frame, uri)) return;
    xmlParserInputBuffer* opened = xmlParserInputBufferCreateFilename(uri.data(), XML_CHAR_ENCODING_NONE);
    xmlParserInputBuffer* before = std::exchange(kept_input, opened);
    if (!before) return;
    return_value->set_long(xmlParserInputBufferRead(before, 100));
    xmlFreeParserInputBuffer(before);
}

// bool markup_is_utf8(string $text)
void fn_is_utf8(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return;
    return_value->set_bool(kiv_libxml_xmlCheckUTF8(BAD_CAST text.data()));
}

// int markup_freed(): how many nodes the library has freed since the last call.
void fn_freed(vorn_execute_data*, vval* return_value) { return_value->set_long(std::exchange(freed_nodes, 0)); }

// MarkupNode|null MarkupNode::at(string $steps): c is the first child, n the next sibling, a the first attribute.
void fn_at(vorn_execute_data* frame, vval* return_value) {
    std::string_view steps;
    if (!read_args(frame, steps)) return;
    xmlNode* node = node_of(frame->This.obj);
    for (char step : steps)
        node = step == 'c' ? node->children : step == 'n' ? node->next : reinterpret_cast<xmlNode*>(node->properties);
    wrap(return_value, node, head_of(frame->This.obj)->document);
}

// int MarkupNode::become(MarkupNode $other): the new count of that node.
void fn_become(vorn_execute_data* frame, vval* return_value) {
    vorn_object* other;
    if (!read_args(frame, of_class(other, node_class))) return;
    kiv_libxml_node_object* head = head_of(frame->This.obj);
    if (!head->document) {
        head->document = head_of(other)->document;
        kiv_libxml_increment_doc_ref(head, nullptr);
    }
    return_value->set_long(kiv_libxml_increment_node_ptr(head, node_of(other), head));
}

// bool MarkupNode::save(string $uri)
void fn_save(vorn_execute_data* frame, vval* return_value) {
    std::string_view uri;
    if (!read_args(frame, uri)) return;
    return_value->set_bool(xmlSaveFile(uri.data(), node_of(frame->This.obj)->doc) > 0);
}

// bool MarkupNode::hasId(string $id)
void fn_has_id(vorn_execute_data* frame, vval* return_value) {
    std::string_view id;
    if (!read_args(frame, id)) return;
    return_value->set_bool(xmlGetID(node_of(frame->This.obj)->doc, BAD_CAST id.data()));
}

// void MarkupNode::nest(int $depth)
void fn_nest(vorn_execute_data* frame, vval*) {
    int64_t depth;
    if (!read_args(frame, depth)) return;
    for (xmlNode* node = node_of(frame->This.obj); depth > 0; --depth)
        node = xmlNewChild(node, nullptr, BAD_CAST "inner", nullptr);
}

void fn_unlink(vorn_execute_data* frame, vval*) { xmlUnlinkNode(node_of(frame->This.obj)); }
void fn_free(vorn_execute_data* frame, vval*) { kiv_libxml_node_free_resource(node_of(frame->This.obj)); }
void fn_clear(vorn_execute_data* frame, vval*) { kiv_libxml_node_free_list(node_of(frame->This.obj)->children); }

constexpr vorn_function_entry functions[] = {
    function<"markup_parse($text, $options=)">(fn_parse),
    function<"markup_load($uri, $options=)">(fn_load),
    function<"markup_text($node)">(fn_text),
    function<"markup_report(...$pieces)">(fn_report),
    function<"markup_keep($uri)">(fn_keep),
    function<"markup_is_utf8($text)">(fn_is_utf8),
    function<"markup_freed()">(fn_freed),
    function_table_end,
};
constexpr vorn_function_entry methods[] = {
    function<"at($steps)">(fn_at),     function<"become($other)">(fn_become), function<"save($uri)">(fn_save),
    function<"hasId($id)">(fn_has_id), function<"nest($depth)">(fn_nest),     function<"unlink()">(fn_unlink),
    function<"free()">(fn_free),       function<"clear()">(fn_clear),         function_table_end,
};

// The library must be hooked even for a module that calls nothing of the bridge at its start.
int start(int, int) {
    node_class = vorn_native_class<markup_node>::declare({.name = "MarkupNode", .methods = methods});
    xmlDeregisterNodeDefault([](xmlNode*) { ++freed_nodes; });
    if (std::getenv("MARKUP_EXPORTS_NOTHING")) return SUCCESS;
    auto export_node = [](vval* object) { return node_of(object->obj); };
    bool only_once =
        kiv_libxml_register_export(node_class, export_node) && !kiv_libxml_register_export(node_class, export_node);
    return only_once ? SUCCESS : FAILURE;
}

int stop(int, int) {
    xmlDeregisterNodeDefault(nullptr);
    return SUCCESS;
}

vorn_module_entry markup_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "markup",
    .functions = functions,
    .module_startup = start,
    .module_shutdown = stop,
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" vorn_module_entry* get_module() { return &markup_module; }

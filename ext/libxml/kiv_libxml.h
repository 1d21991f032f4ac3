// What the bridge to libxml2 offers XML modules. Such a module links the library and calls it directly; the bridge
// makes it read and write through the stream layer, and report to the script. tests/modules/markup.cpp is an example.
//
// Script code runs inside the library's calls, and a fatal error there leaves them by a long jump: give a parser
// context to an object, or free it behind a vorn_guard.
#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "Vorn/base/vorn_llist.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_api.h"

// All of it is gone when a request ends.
struct kiv_libxml_state {
    vval stream_context;       // undefined: the default one
    smart_str error_buffer;    // the start of a message that comes in pieces
    vorn_llist* error_list;    // of xmlError; null unless the script collects errors
    vval entity_loader_object; // what the script's loader is bound to
    vorn_fcall_info entity_loader_call;
    vorn_fcall_info_cache entity_loader_cache;
    bool kiv_libxml_entity_loader_disabled;
};

struct kiv_libxml_node_object;

// Stands between a node, whose `_private` points here, and the objects that share it.
struct kiv_libxml_node_ptr {
    xmlNode* node; // null once it has been freed
    int refcount;
    kiv_libxml_node_object* wrapper; // the object that stands for the node in scripts, if any
};

// The start of a module's record about a document, in request memory. It is freed with the document.
struct kiv_libxml_doc_props {
    vorn_array* class_map;
};

struct kiv_libxml_doc_ref {
    xmlDoc* document;
    int refcount;
    kiv_libxml_doc_props* properties;
};

// The record of an object that wraps a node.
struct kiv_libxml_node_object {
    kiv_libxml_node_ptr* node;
    kiv_libxml_doc_ref* document;
    vorn_array* properties;
    vorn_object std;
};

using kiv_libxml_export_node = xmlNode* (*)(vval* object);

// What the library gives to a handler of structured errors.
#if LIBXML_VERSION < 21200
using kiv_libxml_given_error = xmlError;
#else
using kiv_libxml_given_error = const xmlError;
#endif

extern "C" {

extern kiv_libxml_state kiv_libxml_globals;

// Loads the library if need be, and gives it the bridge's entity loader. Later calls do nothing.
void kiv_libxml_initialize();
void kiv_libxml_shutdown();

// Stores the current stream context in `old`, then takes `context`. Either may be null, and no count changes.
void kiv_libxml_switch_context(vval* context, vval* old);

// Returns the setting from before.
bool kiv_libxml_disable_entity_loader(bool disable);

// Callbacks for the library. A message is reported when a piece of it ends with a line feed; the last two add the place
// that the parser has reached, and say nothing where there is none.
void kiv_libxml_error_handler(void* unused, const char* format, ...) VORN_PRINTF(2, 3);
void kiv_libxml_ctx_error(void* parser, const char* format, ...) VORN_PRINTF(2, 3);
void kiv_libxml_ctx_warning(void* parser, const char* format, ...) VORN_PRINTF(2, 3);
void kiv_libxml_structured_error_handler(void* unused, kiv_libxml_given_error* error);

// Adds the text to the errors that the script collects, or else reports it at this level.
void kiv_libxml_issue_error(int level, const char* text);

// 1 when every lead byte has the bytes that it announces. Overlong forms and surrogates pass.
int kiv_libxml_xmlCheckUTF8(const unsigned char* text);

// Tells how other modules get at the node in objects of a class without parent, and of its subclasses. Returns the
// bridge's record of it, or null when the class has one already.
void* kiv_libxml_register_export(vorn_class_entry* ce, kiv_libxml_export_node export_node);
xmlNode* kiv_libxml_import_node(vval* object); // null for what no module exports

// These return the new count, or -1 when there is nothing to count. To share a document, copy `document` from another
// object before raising its count; the last to let go frees the document. Letting go of a node never frees it.
int kiv_libxml_increment_node_ptr(kiv_libxml_node_object* object, xmlNode* node, void* wrapper);
int kiv_libxml_decrement_node_ptr(kiv_libxml_node_object* object);
int kiv_libxml_increment_doc_ref(kiv_libxml_node_object* object, xmlDoc* document);
int kiv_libxml_decrement_doc_ref(kiv_libxml_node_object* object);

// Frees the node with all below it, unless it is a document or has a parent. Wrappers of these nodes become empty.
void kiv_libxml_node_free_resource(xmlNode* node);

// Frees the node and the siblings behind it in the same way, whether they have a parent or not.
void kiv_libxml_node_free_list(xmlNode* first);

// For an object that is going: lets go of its node and its document, and frees what nobody else uses.
void kiv_libxml_node_decrement_resource(kiv_libxml_node_object* object);
}

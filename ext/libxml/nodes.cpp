// Documents and nodes that several objects share, also those of different modules.
#include <bit>
#include <utility>

#include "bridge.h"

vorn_array kiv_libxml_exports;

namespace {

struct exported_class {
    kiv_libxml_export_node export_node;
    bool is_temporary; // its module's code goes with the request
};

kiv_libxml_node_ptr* proxy_of(const xmlNode* node) { return static_cast<kiv_libxml_node_ptr*>(node->_private); }

// Parts the node from the object that wraps it. Nodes can't be freed after their document, so if the object was the
// last to use that, `keeper` takes its place until the caller is done.
void kiv_libxml_unregister_node(xmlNode* node, kiv_libxml_node_object* keeper) {
    kiv_libxml_node_ptr* proxy = proxy_of(node);
    if (!proxy) return;
    kiv_libxml_node_object* wrapper = std::exchange(proxy->wrapper, nullptr);
    if (!wrapper) {
        if (node->type != XML_DOCUMENT_NODE) node->_private = nullptr;
        proxy->node = nullptr;
        return;
    }
    wrapper->properties = nullptr;
    kiv_libxml_decrement_node_ptr(wrapper);
    if (!keeper->document && wrapper->document && wrapper->document->document == node->doc)
        std::swap(keeper->document, wrapper->document);
    kiv_libxml_decrement_doc_ref(wrapper);
}

void kiv_libxml_node_free(xmlNode* node) {
    if (kiv_libxml_node_ptr* proxy = proxy_of(node)) {
        proxy->node = nullptr;
        node->_private = nullptr;
    }
    switch (node->type) {
    case XML_ATTRIBUTE_NODE: return xmlFreeProp(reinterpret_cast<xmlAttr*>(node));
    case XML_ELEMENT_DECL:
    case XML_ATTRIBUTE_DECL:
    case XML_ENTITY_DECL: return; // the tables of their DTD own them
    case XML_NOTATION_NODE: {     // modules make these in the shape of an entity
        auto* notation = reinterpret_cast<xmlEntity*>(node);
        for (const xmlChar* text : {notation->name, notation->ExternalID, notation->SystemID})
            xmlFree(const_cast<xmlChar*>(text));
        return xmlFree(notation);
    }
    case XML_NAMESPACE_DECL: // and these in the shape of an element
        if (node->ns) xmlFreeNs(std::exchange(node->ns, nullptr));
        node->type = XML_ELEMENT_NODE;
        return xmlFreeNode(node);
    default: return xmlFreeNode(node);
    }
}

// The first of the children and attributes that go with the node. The child of an entity reference is the entity, and
// where elements have their attributes, other kinds of nodes keep other things.
xmlNode* first_part(const xmlNode* node) {
    switch (node->type) {
    case XML_NOTATION_NODE:
    case XML_ENTITY_DECL:
    case XML_ENTITY_REF_NODE: return nullptr;
    case XML_ELEMENT_NODE:
    case XML_XINCLUDE_START:
    case XML_XINCLUDE_END: return node->children ? node->children : reinterpret_cast<xmlNode*>(node->properties);
    default: return node->children;
    }
}

// The document finds the entry by the attribute's text, so this comes before the children go.
void forget_id(xmlNode* node) {
    auto* attribute = reinterpret_cast<xmlAttr*>(node);
    if (node->type == XML_ATTRIBUTE_NODE && node->doc && attribute->atype == XML_ATTRIBUTE_ID)
        xmlRemoveID(node->doc, attribute);
}

// Takes the tree apart from its leaves, without recursion: it may be of any depth.
void free_tree(xmlNode* root, kiv_libxml_node_object* keeper) {
    for (xmlNode* node = root; node;) {
        forget_id(node);
        if (xmlNode* part = first_part(node)) {
            node = part;
            continue;
        }
        xmlNode* leaf = std::exchange(node, node == root ? nullptr : node->parent);
        xmlUnlinkNode(leaf);
        kiv_libxml_unregister_node(leaf, keeper);
        kiv_libxml_node_free(leaf);
    }
}

} // namespace

int kiv_libxml_xmlCheckUTF8(const unsigned char* text) {
    while (*text) {
        int length = std::countl_one(*text++);
        if (length == 1 || length > 4) return 0;
        for (; length > 1; --length)
            if ((*text++ & 0xC0) != 0x80) return 0;
    }
    return 1;
}

void* kiv_libxml_register_export(vorn_class_entry* ce, kiv_libxml_export_node export_node) {
    kiv_libxml_initialize();
    if (vorn_hash_find(&kiv_libxml_exports, ce->name)) return nullptr;
    const vorn_module_entry* module = ce->type == VORN_USER_CLASS ? nullptr : ce->info.internal.module;
    auto* record = static_cast<exported_class*>(pemalloc(sizeof(exported_class), true));
    *record = {export_node, !module || module->type == MODULE_TEMPORARY};
    vval entry = vorn_ptr_value(record);
    vorn_hash_str_update(&kiv_libxml_exports, vorn_view(ce->name), &entry);
    return record;
}

void kiv_libxml_forget_temporary_exports() {
    for (vorn_hash_bucket& bucket : vorn_each(&kiv_libxml_exports))
        if (static_cast<exported_class*>(bucket.val.ptr)->is_temporary)
            vorn_hash_del_bucket(&kiv_libxml_exports, &bucket);
}

xmlNode* kiv_libxml_import_node(vval* object) {
    if (!object->is_object() || !kiv_libxml_exports.count) return nullptr;
    const vorn_class_entry* ce = object->obj->ce;
    while (ce->parent) ce = ce->parent;
    auto* exported = vorn_hash_find_ptr<exported_class>(&kiv_libxml_exports, ce->name);
    return exported ? exported->export_node(object) : nullptr;
}

int kiv_libxml_increment_node_ptr(kiv_libxml_node_object* object, xmlNode* node, void* wrapper) {
    if (!object || !node) return -1;
    if (object->node && object->node->node == node) return object->node->refcount;
    kiv_libxml_decrement_node_ptr(object);
    if (!node->_private) node->_private = new (emalloc<kiv_libxml_node_ptr>()) kiv_libxml_node_ptr{node};
    kiv_libxml_node_ptr* proxy = object->node = proxy_of(node);
    if (!proxy->wrapper) proxy->wrapper = static_cast<kiv_libxml_node_object*>(wrapper);
    return ++proxy->refcount;
}

int kiv_libxml_decrement_node_ptr(kiv_libxml_node_object* object) {
    if (!object || !object->node) return -1;
    kiv_libxml_node_ptr* proxy = std::exchange(object->node, nullptr);
    if (proxy->wrapper == object) proxy->wrapper = nullptr;
    if (--proxy->refcount) return proxy->refcount;
    if (proxy->node) proxy->node->_private = nullptr;
    _efree(proxy);
    return 0;
}

int kiv_libxml_increment_doc_ref(kiv_libxml_node_object* object, xmlDoc* document) {
    if (!object->document && document)
        object->document = new (emalloc<kiv_libxml_doc_ref>()) kiv_libxml_doc_ref{document};
    return object->document ? ++object->document->refcount : -1;
}

int kiv_libxml_decrement_doc_ref(kiv_libxml_node_object* object) {
    if (!object || !object->document) return -1;
    kiv_libxml_doc_ref* shared = std::exchange(object->document, nullptr);
    if (--shared->refcount) return shared->refcount;
    if (shared->document) xmlFreeDoc(shared->document);
    if (kiv_libxml_doc_props* properties = shared->properties) {
        if (properties->class_map) {
            vorn_hash_destroy(properties->class_map);
            _efree(properties->class_map);
        }
        _efree(properties);
    }
    _efree(shared);
    return 0;
}

void kiv_libxml_node_free_resource(xmlNode* node) {
    if (!node || node->type == XML_DOCUMENT_NODE || node->type == XML_HTML_DOCUMENT_NODE) return;
    kiv_libxml_node_object keeper{};
    if (node->parent && node->type != XML_NAMESPACE_DECL) kiv_libxml_unregister_node(node, &keeper);
    else free_tree(node, &keeper);
    kiv_libxml_decrement_doc_ref(&keeper);
}

void kiv_libxml_node_free_list(xmlNode* first) {
    kiv_libxml_node_object keeper{};
    while (first) free_tree(std::exchange(first, first->next), &keeper);
    kiv_libxml_decrement_doc_ref(&keeper);
}

void kiv_libxml_node_decrement_resource(kiv_libxml_node_object* object) {
    if (object && object->node) {
        xmlNode* node = object->node->node;
        if (kiv_libxml_decrement_node_ptr(object) == 0) kiv_libxml_node_free_resource(node);
    }
    kiv_libxml_decrement_doc_ref(object);
}

// What the files of the bridge share.
#pragma once

#include "kiv_libxml.h"

// errors.cpp
void kiv_libxml_collect_errors(bool collect); // switching it off discards those that were collected

// input_output.cpp
xmlParserInputBuffer* kiv_libxml_input_buffer_create(const char* uri, xmlCharEncoding encoding);
xmlOutputBuffer* kiv_libxml_output_buffer_create(const char* uri, xmlCharEncodingHandler* encoder, int compression);
xmlParserInput* kiv_libxml_external_entity_loader(const char* url, const char* public_id, xmlParserCtxt* parser);
void kiv_libxml_set_entity_loader(const vorn_callable& loader); // one that isn't set removes the script's loader
void kiv_libxml_forget_streams();                               // from now on, buffers that the library still has fail
extern xmlExternalEntityLoader kiv_libxml_default_entity_loader;

// nodes.cpp
extern vorn_array kiv_libxml_exports; // by the name of the class
void kiv_libxml_forget_temporary_exports();

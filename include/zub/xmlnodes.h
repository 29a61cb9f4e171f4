// What the classes of XML nodes are made of: see "xmltree.h". Make nodes with the functions of
// their document, and free them with object_free: both come to these.
#pragma once

#include "zub/xmltree.h"

#ifdef __cplusplus
extern "C" {
#endif

// The arguments are ignored.
void* xmltree_document_new(symbol* name, long argc, atom* argv);
void* xmltree_element_new(symbol* name, long argc, atom* argv);
void* xmltree_attribute_new(symbol* name, long argc, atom* argv);
void* xmltree_text_new(symbol* name, long argc, atom* argv);
void* xmltree_comment_new(symbol* name, long argc, atom* argv);
void* xmltree_cdata_new(symbol* name, long argc, atom* argv);
void xmltree_document_free(xmltree_document* x);
void xmltree_element_free(xmltree_node* x);
void xmltree_attribute_free(xmltree_attribute* x);
void xmltree_text_free(xmltree_charnode* x);
void xmltree_comment_free(xmltree_charnode* x);
void xmltree_cdata_free(xmltree_charnode* x);

// The setter of "filename".
long xmltree_document_filename(xmltree_document* x, void* attribute, long argc, atom* argv);

void xmltree_document_createprocessinginstruction(xmltree_document* x, symbol* target,
                                                  symbol* data); // framework only

// For linklist_findfirst: whether a node has this name.
long xmltree_attr_symcompare(const xmltree_node* x, const symbol* name);
long xmltree_element_symcompare(const xmltree_node* x, const symbol* name);

// The parser's handlers, for whoever drives it with a document as its user data.
void xmltree_document_xmlparse_element_start(void* x, const char* name, const char** pairs);
void xmltree_document_xmlparse_element_end(void* x, const char* name);
void xmltree_document_xmlparse_characterdata(void* x, const char* bytes, int count);
void xmltree_document_xmlparse_comment(void* x, const char* text);
void xmltree_document_xmlparse_cdata_start(void* x);
void xmltree_document_xmlparse_cdata_end(void* x);
void xmltree_document_xmlparse_default(void* x, const char* bytes, int count);
void xmltree_document_xmlparse_doctype_start(void* x, const char* name, const char* system_id,
                                             const char* public_id, int internal);
void xmltree_document_xmlparse_doctype_end(void* x);

// These do nothing.
long xmltree_text_splittext(xmltree_charnode* x, long offset);
long xmltree_cdata_splittext(xmltree_charnode* x, long offset);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

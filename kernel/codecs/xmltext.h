// Documents in XML: what only the system itself uses.
#pragma once

#include "zub/xmlnodes.h"
#include "zub/xmltree.h"

#ifdef __cplusplus
#include <string>
#include <string_view>

std::string xmltree_valuetext(const xmltree_node* x);         // of an attribute or a node
std::string xmltree_document_text(const xmltree_document* x); // in its encoding
long xmltree_charnode_addtext(xmltree_charnode* x, std::string_view text);
// The element has none of that name yet.
long xmltree_element_addattribute(xmltree_node* x, xmltree_attribute* attribute);

// Where the text of a list of nodes is collected.
struct xml_textslurp_context {
    char* buffer;
    int64_t capacity;
    int64_t used;
};

extern "C" {
// `pathname`, which may be null, is for what the console says of errors.
long xmltree_document_parse(xmltree_document* x, const char* text, long length,
                            const char* pathname);
void xml_textslurp(xmltree_node* x, xml_textslurp_context* to); // for linklist_funall
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

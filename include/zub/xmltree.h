// Documents in XML as trees of nodes. Each node is an object, whose fields are attributes and whose
// functions are messages, too.
//
// A tree belongs to one thread at a time. A parent owns its children: remove a node through its
// parent. A node that is in no tree belongs to whoever made it. Results are 0 or -1 where nothing
// else is said.
#pragma once

#include "zub/linklist.h"

#ifdef __cplusplus
extern "C" {
#endif

struct xmltree_document;
struct charset_converter;

typedef struct xmltree_node {
    object ob;
    symbol* nodename;
    atom* value_atoms;
    int64_t value_count;
    char* value_text;
    symbol* nodetype; // "document", "element", "attribute", "text", "comment" or "cdata"
    struct xmltree_node* parentnode;
    _linklist* childnodes; // null until the first one
    struct xmltree_node* firstchild;
    struct xmltree_node* lastchild;
    struct xmltree_node* previoussibling;
    struct xmltree_node* nextsibling;
    _linklist* attributes; // null until the first one
    struct xmltree_document* ownerdocument;
    uint8_t value_form; // 0 none, 1 atoms, 2 text
    uint16_t level;     // how many nodes it is in
} xmltree_node;

typedef struct xmltree_charnode {
    xmltree_node node;
    int64_t length; // bytes
    char* data;     // null until there is some
} xmltree_charnode;

typedef struct xmltree_attribute {
    xmltree_node node;
    int64_t specified; // read from a file
} xmltree_attribute;

typedef struct xmltree_document {
    xmltree_node node;
    symbol* filename;
    int16_t path;
    xmltree_node* cursor; // where a parse puts new nodes
    int64_t depth;
    int8_t declaration; // written before everything else
    symbol* encoding;
    int8_t has_instruction;
    symbol* instruction_target;
    symbol* instruction_data;
    struct charset_converter* converter; // while it is written
} xmltree_document;

// For classes of other nodes: what all have, and their start and end.
long xmltree_node_addinterface(zubclass* c);
long xmltree_charnode_addinterface(zubclass* c);
long xmltree_node_new(xmltree_node* x, symbol* nodetype);
long xmltree_charnode_new(xmltree_charnode* x, symbol* name);
void xmltree_node_free(xmltree_node* x);
void xmltree_charnode_free(xmltree_charnode* x);

// New nodes, in no tree yet.
void* xmltree_document_createelement(xmltree_document* x, symbol* tag);
void* xmltree_document_createattribute(xmltree_document* x, symbol* name);
void* xmltree_document_createtextnode(xmltree_document* x, const char* text);
void* xmltree_document_createcomment(xmltree_document* x, const char* text);
void* xmltree_document_createcdatasection(xmltree_document* x, const char* text);
// "utf-8", "utf-16", "iso-8859-1" or "us-ascii"; with anything else there is no declaration.
void xmltree_document_createheader(xmltree_document* x, symbol* encoding);

long xmltree_node_appendchild(xmltree_node* parent, xmltree_node* child);
// Without `before`, in front of all others.
long xmltree_node_insertbefore(xmltree_node* parent, xmltree_node* child, xmltree_node* before);
long xmltree_node_replacechild(xmltree_node* parent, xmltree_node* child, xmltree_node* old);
long xmltree_node_removechild(xmltree_node* parent, xmltree_node* child);
long xmltree_node_removeallchildren(xmltree_node* x);
long xmltree_node_haschildnodes(xmltree_node* x);
long xmltree_node_sortchildlist(xmltree_node* x, method compare); // as in linklist_sort
long xmltree_node_clonenode(xmltree_node* x);                     // does nothing

// A new list for linklist_chuck, or null. The node itself is looked at, too.
_linklist* xmltree_document_getelementsbytagname(xmltree_document* x, symbol* tag);
_linklist* xmltree_element_getelementsbytagname(xmltree_node* x, symbol* tag);

// Values are atoms or text, and are converted when they are asked for. With a count and an array
// (or a size and a buffer) these are filled, else new ones are made for sysmem_freeptr.
// `attribute` is ignored.
long xmltree_node_nodevalue(xmltree_node* x, void* attribute, long argc, atom* argv);
long xmltree_node_getnodevalue(xmltree_node* x, void* attribute, long* argc, atom** argv);
long xmltree_node_setnodevalasstring(xmltree_node* x, const char* text);
long xmltree_node_getnodevalasstring(xmltree_node* x, long* size, char** text);

long xmltree_element_getattribute(xmltree_node* x, symbol* name, long* argc, atom** argv);
long xmltree_element_setattribute(xmltree_node* x, symbol* name, long argc, atom* argv);
long xmltree_element_removeattribute(xmltree_node* x, symbol* name);
void* xmltree_element_getattributenode(xmltree_node* x, symbol* name);
long xmltree_element_setattributenode(xmltree_node* x, xmltree_attribute* attribute);
long xmltree_element_removeattributenode(xmltree_node* x, xmltree_attribute* attribute);

// Single values, and arrays of at most 2,048. Array getters return how many there are.
#define XMLTREE_TYPED(kind, type)                                                                  \
    type xmltree_node_getnodevalue_##kind(xmltree_node* x);                                        \
    long xmltree_node_nodevalue_##kind(xmltree_node* x, type value);                               \
    long xmltree_node_getnodevalue_##kind##_array(xmltree_node* x, long limit, type* values);      \
    long xmltree_node_nodevalue_##kind##_array(xmltree_node* x, long count, type* values);         \
    type xmltree_element_getattribute_##kind(xmltree_node* x, symbol* name);                       \
    long xmltree_element_setattribute_##kind(xmltree_node* x, symbol* name, type value);           \
    long xmltree_element_getattribute_##kind##_array(xmltree_node* x, symbol* name, long limit,    \
                                                     type* values);                                \
    long xmltree_element_setattribute_##kind##_array(xmltree_node* x, symbol* name, long count,    \
                                                     type* values);
XMLTREE_TYPED(sym, symbol*)
XMLTREE_TYPED(long, long)
XMLTREE_TYPED(float, float)
#undef XMLTREE_TYPED

// The data of texts, comments and CDATA sections. Offsets and counts are bytes.
long xmltree_charnode_appenddata(xmltree_charnode* x, const char* text);
long xmltree_charnode_insertdata(xmltree_charnode* x, long offset, const char* text);
long xmltree_charnode_deletedata(xmltree_charnode* x, long offset, long count);
long xmltree_charnode_replacedata(xmltree_charnode* x, long offset, long count, const char* text);
char* xmltree_charnode_substringdata(xmltree_charnode* x, long offset, long count);

struct sysfile;
// Without a name they ask the user.
long xmltree_document_read(xmltree_document* x, symbol* selector, long argc, atom* argv);
long xmltree_document_write(xmltree_document* x, symbol* selector, long argc, atom* argv);
// Adds to what is there. -1, and what stands before the error, for a text that is no XML.
long xmltree_document_read_frombuffer(xmltree_document* x, const char* text, long length);
void xmltree_node_write(xmltree_node* x, struct sysfile* file, long depth);
// A new text, or null when nothing has to be escaped.
char* xmltree_convert_entities(const char* text, long* length);
void xmltree_document_print(xmltree_document* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Documents in XML, in each encoding.
#include "kernel/codecs/xmltext.h"
#include "tests/fuzz/readers.h"
#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <fstream>
#include <iterator>

static xmltree_document* new_document() {
    return (xmltree_document*)object_new(common_sym(nobox), gensym("xmltree_document"));
}

static std::string written(xmltree_document* x) {
    static const std::string name = path_of("written");
    atom argument;
    atom_setsym(&argument, gensym(name.c_str()));
    must(!xmltree_document_write(x, nullptr, 1, &argument), "documents can be written");
    std::ifstream file(name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

static void look_at(xmltree_node* x) {
    if (x->attributes)
        for (linklistelem* e = x->attributes->head; e; e = e->next) {
            long count = 0;
            atom* atoms = nullptr;
            xmltree_node_getnodevalue((xmltree_node*)e->thing, nullptr, &count, &atoms);
            sysmem_freeptr(atoms);
        }
    for (xmltree_node* child = x->firstchild; child; child = child->nextsibling) {
        must(child->parentnode == x, "children know their parents");
        look_at(child);
    }
}

void fuzz_xml(std::string_view given) {
    xmltree_document* const x = new_document();
    const long code = xmltree_document_read_frombuffer(x, given.data(), (long)given.size());
    look_at(&x->node);
    if (_linklist* const texts = xmltree_document_getelementsbytagname(x, gensym("text"))) {
        char buffer[64];
        xml_textslurp_context to = {buffer, sizeof buffer, 0};
        linklist_funall(texts, (method)xml_textslurp, &to);
        must(to.used < (int64_t)sizeof buffer, "texts fit their buffer");
        linklist_chuck(texts);
    }
    if (!code) {
        static const char* const encodings[] = {"utf-8", "utf-16", "iso-8859-1", "us-ascii"};
        const char* const encoding = encodings[given.size() % 4];
        xmltree_document_createheader(x, gensym(encoding));
        const std::string once = written(x);
        xmltree_document* const again = new_document();
        const long unread = xmltree_document_read_frombuffer(again, once.data(), (long)once.size());
        // Names with letters that an encoding lacks are lost.
        if (!strncmp(encoding, "utf", 3)) {
            must(!unread, "what is written can be read");
            must_be(written(again), once);
        }
        object_free(again);
    }
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

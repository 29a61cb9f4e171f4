// A document of 5 MB, against the parser alone.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/object.h"
#include "zub/xmltree.h"

#include <expat.h>

#include <string>

// Times the reading of a generated document of 5 MB into an xmltree_document, against Expat with
// handlers that do nothing. Both sides read the one string that is made here on the first call,
// and both set up a new document or parser in each round.
static const std::string& text() {
    static const std::string made = [] {
        std::string xml = "<list>\n";
        for (int i = 0; xml.size() < 5000000; ++i)
            xml += "  <item id=\"" + std::to_string(i) +
                   "\" kind=\"plain\">\n    Some words &amp; some more of them, as in a page of "
                   "reference.\n  </item>\n";
        return xml + "</list>";
    }();
    return made;
}

static void read_tree(benchmark::State& state) {
    start_kernel();
    for (auto _ : state) {
        void* const x = object_new(gensym("nobox"), gensym("xmltree_document"));
        xmltree_document_read_frombuffer((xmltree_document*)x, text().data(), (long)text().size());
        // Freeing the tree is kept out of the time; only making the object and reading count.
        state.PauseTiming();
        object_free(x);
        state.ResumeTiming();
    }
}

static void parse_only(benchmark::State& state) {
    for (auto _ : state) {
        const XML_Parser parser = XML_ParserCreate(nullptr);
        // The empty handlers make Expat hand over names, attributes and text, work that it can
        // leave out when no handler is set.
        XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
        // The final 1 marks this as the last piece, so Expat also checks that the document is
        // complete.
        XML_Parse(parser, text().data(), (int)text().size(), 1);
        XML_ParserFree(parser);
    }
}

YARDSTICK("XML into a tree, 5 MB", read_tree, "Expat alone", parse_only, 2.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

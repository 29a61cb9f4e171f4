/*
 * Drives a real inspector from tests and reads its table back as text. SetUp() readies the object
 * system and loads the externals; Inspected then builds the inspector from a dictionary, inside
 * the patcher of the given view. Its helpers share one path: a name becomes an interned symbol,
 * row() finds the editor kept under it, and the table reads or changes the cell of that editor.
 */
#include "tests/ui/inspector/support/inspected.h"

#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/objectlist.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

void InspectorTest::SetUp() {
    TableTest::SetUp();
    start_objects();
    path_init();
    for (const char* const name :
         {"tab", "rondo.line", "slider", "button", "message", "comment", "number", "panel"})
        load_external(name);
}

void InspectorTest::settle() {
    // One round can queue work for the next, so the three queues are served in turn four times;
    // work nested deeper than that stays queued.
    for (int i = 0; i < 4; ++i) { // work that makes more of it
        sched_dequeue();
        sysqelem_dequeue();
        handle_messages(1);
    }
}

Inspected::Inspected(_patcherview* view, const std::vector<void*>& objects, bool boxtarget) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "zubclass"_sym, "inspector"_sym);
    dictionary_appendlong(d, "boxtarget"_sym, boxtarget);
    dictionary_appendobject(d, "inspectees"_sym,
                            objectlist_new((long)objects.size(), (void**)objects.data()));
    x = (jinspector*)newobject_fromdictionary(view->patcher, d);
    object_free(d);
    jinspector_selectview(x, VIEW_ALL);
}

Inspected::~Inspected() {
    if (x)
        object_free(x);
}

attreditor* Inspected::row(const char* name) const {
    const auto found = x->parts->rows.find(gensym(name));
    return found == x->parts->rows.end() ? nullptr : found->second;
}

std::string Inspected::text(const char* name, const char* column) const {
    // This stays in the buffer when no row has that name.
    char text[2048] = "(none)";
    if (attreditor* const found = row(name))
        jdataview_getcelltext(x->table, gensym(column), found, text, sizeof text);
    return text;
}

void Inspected::set(const char* name, const char* value) {
    long count = 0;
    atom* atoms = nullptr;
    attreditor* const changed = row(name);
    symbol* const column = "value"_sym;
    jdataview_begincellchange(x->table, column, changed);
    // A result other than zero skips the assignment, so the cell keeps its value; the change is
    // still ended and the atoms are still freed.
    if (!jdataview_readcelltext(x->table, column, changed, value, &count, &atoms))
        jdataview_setcellvalue(x->table, column, changed, count, atoms);
    jdataview_endcellchange(x->table, column, changed);
    sysmem_freeptr(atoms);
}

std::string Inspected::rows() const {
    std::string all;
    // Starts at 1, so the section at index 0 is left out of the text.
    for (long i = 1; i < jdataview_numsections(x->table); ++i) {
        _jdvsection* const section = jdataview_getnthsection(x->table, i);
        all += std::string(all.empty() ? "[" : " [") + section->name->name + "]";
        for (long j = 0; j < jdataview_section_getnumrows(x->table, section); ++j)
            all += std::string(" ") +
                   ((attreditor*)jdataview_id2row(x->table, section, j))->name->name;
    }
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

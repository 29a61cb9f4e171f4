// A stand-in for what fills a list: three made-up rows, each with the text that is searched for.
#include "browser/browsermodel.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/jcolor.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <utility>

// `source` announces texts, `text` keeps the latest one, and `view` is told to ask for its rows
// again.
struct objectsearch {
    object ob;
    void* source; // tells of each new text; freed with this object
    void* view;   // the list
    // Not null once made: it starts as ps_, and a message without data sets it back to that, so
    // getitem reads its name unchecked.
    symbol* text;
};

static zubclass* s_class;

static objectsearch* objectsearch_new() {
    auto* const x = (objectsearch*)object_alloc(s_class);
    if (x)
        x->text = ps_;
    return x;
}

static void objectsearch_free(objectsearch* x) {
    // The field is cleared before the source is freed, so a "free" notice sent meanwhile no longer
    // matches it and is ignored.
    if (void* const source = std::exchange(x->source, nullptr))
        object_free(source);
}

// Apart from "free" and "attr_modified", any message counts as a new text, with the symbol in
// `data`.
static void objectsearch_notify(objectsearch* x, symbol*, symbol* message, void* sender,
                                void* data) {
    if (message == "free"_sym) {
        if (sender != x->source)
            return;
        // Forgetting the source here keeps objectsearch_free from freeing it a second time.
        object_detach_byptr(x, sender);
        x->source = nullptr;
    } else if (message != "attr_modified"_sym) {
        x->text = data ? (symbol*)data : ps_;
        if (x->view)
            object_method(x->view, "refresh"_sym);
    }
}

// --- The list asks

static void count(objectsearch*, long* rows) {
    *rows = 3;
}

static void getrowheight(objectsearch*, long* height) {
    *height = 22;
}

static void getitem(objectsearch* x, long row, long, const char** text, const char** second,
                    const char** third) {
    // One buffer serves every row and every object. The text holds only until the next call, so a
    // caller that needs it longer has to copy it.
    static char shown[256];
    const char* const names[] = {"huey", "dewey", "louie"};
    // With the text "abc", row 1 reads "dewey_abc", and a row outside 0 to 2, such as 7, reads
    // "quack_abc".
    snprintf_zero(shown, sizeof(shown), "%s_%s", row >= 0 && row < 3 ? names[row] : "quack",
                  x->text->name);
    *text = shown;
    // A caller that shows fewer columns may pass null for these two.
    for (const char** const each : {second, third})
        if (each)
            *each = "";
}

static void itemcolors(objectsearch*, long row, long selected, _jrgba* background, _jrgba* frame,
                       _jrgba* text) {
    // Row 0 gets the dark background, row 1 the light one, and so on in turn.
    jcolor_getcolor(row % 2 ? "objectsearch_results_lightrowbg"_sym
                            : "objectsearch_results_darkrowbg"_sym,
                    background, nullptr);
    *frame = {0, 0, 0, 0};
    // The frame was set to fully transparent above, so only selected rows show one.
    if (selected)
        jcolor_getcolor("patcher_box_selection"_sym, frame, nullptr);
    jcolor_getcolor("objectsearch_results_textcolor"_sym, text, nullptr);
}

// Answers both "results_getdrag" and "results_previewcomponent": there is nothing to drag and no
// preview.
static void nothing(objectsearch*, long, void** place) {
    *place = nullptr;
}

static void rowfilename(objectsearch*, long, const char** text) {
    *text = "";
}

static void do_nothing(objectsearch*) {
}

void objectsearch_initclass() {
    s_class = class_new("objectsearch", (method)objectsearch_new, (method)objectsearch_free,
                        sizeof(objectsearch), nullptr, ATYPE_CANT, 0);
    class_addmessages(s_class, {{"notify", (method)objectsearch_notify},
                                {"results_count", (method)count},
                                {"results_getrowheight", (method)getrowheight},
                                {"results_getitem", (method)getitem},
                                {"results_itemcolors", (method)itemcolors},
                                {"results_getdrag", (method)nothing},
                                {"results_previewcomponent", (method)nothing},
                                {"results_rowfilename", (method)rowfilename},
                                {"results_itemdblclick", (method)do_nothing},
                                {"results_itemselected", (method)do_nothing}});
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// dvwindow: a window that shows a dictionary of its own.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "ui/following.h"
#include "ui/viewers/dictionaryview.h"
#include "ui/windows/toolwindow.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

namespace {
// Outlives its window: when the patcher is closed, the dictionary and rect stay for the next one.
// The view and viewer are only borrowed from the patcher, while the dictionary is owned and freed
// here.
struct dvwindow {
    object ob;
    void* obex;
    object* patcher; // null while there is no window
    object* view;
    _jbox* viewer;
    _dictionary* dictionary;
    _rect rect; // of the view, when it was last seen
};
} // namespace

static zubclass* s_class;

// What a new object shows until a file is read. It has numbers, a list, dictionaries in a
// dictionary, and a list that mixes lists with a dictionary.
static const char* const s_sample = R"({
    "name": "sample",
    "tempo": 120,
    "gain": 0.75,
    "steps": [1, 0, 0, 1, 0, 1, 0, 0],
    "voice": {
        "waveform": "triangle",
        "envelope": {"attack": 10, "decay": 200, "sustain": 0.5, "release": 400}
    },
    "chords": [[60, 64, 67], [57, 60, 64], {"root": 65, "kind": "major"}]
})";

// --- The window

static void fill_view(dvwindow* x) {
    // Keeps the rect for the next window and stretches the viewer over the view. A view at 200,
    // 200 of 600 by 400 gives the viewer 0, 0, 600, 400, since its rect counts from the view's own
    // corner.
    patcherview_get_rect(x->view, &x->rect);
    const _rect all{0, 0, x->rect.width, x->rect.height};
    if (x->viewer)
        jbox_set_patching_rect(x->viewer, &all);
}

static void* dvwindow_notify(dvwindow* x, symbol*, symbol* message, void* sender, void* data) {
    // The view and the viewer go with the patcher, so all three pointers are cleared at once.
    if (message == "free"_sym && sender == x->patcher) {
        x->patcher = x->view = nullptr;
        x->viewer = nullptr;
    } else if (message == "free"_sym && sender == x->view) {
        x->view = nullptr;
    } else if (message == "attr_modified"_sym && sender == x->view && x->view &&
               (symbol*)object_method(data, "getname"_sym) == "rect"_sym) {
        fill_view(x);
    }
    return nullptr;
}

static void make_window(dvwindow* x) {
    // A width of 0 means that no window has been seen yet; otherwise the new one opens where the
    // last one was.
    if (x->rect.width <= 0)
        x->rect = {200, 200, 600, 400};
    x->patcher = toolwindow_newpatcher(x->rect, str_tr("Dictionary"), "");
    if (!x->patcher)
        return;
    // From here on, dvwindow_notify clears x->patcher if the window goes away. That is why it is
    // tested again after the message below.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    x->viewer =
        newobject_sprintf(x->patcher, "@zubclass dictionaryview @patching_rect 0 0 100 100");
    // The viewer registers the dictionary if it has no name, and retains it.
    if (x->viewer)
        object_method(x->viewer, "setdictionary"_sym, x->dictionary);
    object_method(x->patcher, "ownervis"_sym, x); // it is no document to be saved
    x->view = x->patcher ? (object*)jpatcher_get_firstview(x->patcher) : nullptr;
    if (!x->view)
        return;
    object_attach_byptr_register(x, x->view, "nobox"_sym);
    // The notifications report only later changes of the rect, so the first fit is made here.
    fill_view(x);
}

static void dvwindow_dblclick(dvwindow* x) {
    if (x->patcher)
        object_method(x->patcher, "front"_sym);
    else
        make_window(x);
}

// --- The dictionary

static void read_chosen(dvwindow* x, symbol*, long, atom*) {
    char name[FILE_NAME_SIZE] = "";
    const uint32_t types[] = {filetype("JSON")};
    uint32_t type = 0;
    t_pathid folder = 0;
    // The object may go away while the dialog is open. After it, x is used only if
    // eventcontext_unwatch() returns true, and that call stands first in the condition so that it
    // also runs when the dialog was cancelled.
    eventcontext_watch(x);
    const short cancelled = open_dialog(name, &folder, &type, types, 1);
    if (!eventcontext_unwatch() || cancelled)
        return;
    // The old dictionary is replaced only once the new one has been read, so a failure leaves it
    // in place. The new one is handed to a viewer when make_window next runs.
    _dictionary* read = nullptr;
    const int code = dictionary_read(name, folder, &read);
    if (code)
        return object_error(x, "cannot read dictionary: %d", code);
    if (!read)
        return object_error(x, "cannot read dictionary: \"%s\" holds something else", name);
    if (_dictionary* const before = std::exchange(x->dictionary, read))
        object_free(before); // an open window keeps it
}

static void dvwindow_read(dvwindow* x, symbol* name) {
    // A read without an argument arrives as the empty symbol, by ATYPE_DEFSYM. The dialog needs
    // the main thread, hence defer.
    if (!name || name == ps_)
        defer(x, (method)read_chosen, nullptr, 0, nullptr);
}

// --- Life

static void dvwindow_free(dvwindow* x) {
    // Clearing the view first keeps a late rect change from reaching fill_view while the patcher
    // is being freed.
    if (x->view)
        object_detach_byptr(x, std::exchange(x->view, nullptr));
    object_freefollowed(x, x->patcher);
    if (x->dictionary)
        object_free(x->dictionary);
}

static void* dvwindow_new() {
    auto* const x = (dvwindow*)object_alloc(s_class);
    // A nonzero result means that the sample could not be parsed; an empty dictionary then takes
    // its place.
    if (x && dictobj_dictionaryfromstring(&x->dictionary, s_sample, 1, nullptr))
        x->dictionary = dictionary_new();
    return x;
}

void dvwindow_initclass() {
    zubclass* const c = class_new("dvwindow", (method)dvwindow_new, (method)dvwindow_free,
                                  sizeof(dvwindow), nullptr, 0);
    class_obexoffset_set(c, offsetof(dvwindow, obex));
    class_addmethod(c, (method)dvwindow_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)dvwindow_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)dvwindow_read, "read", ATYPE_DEFSYM, 0);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

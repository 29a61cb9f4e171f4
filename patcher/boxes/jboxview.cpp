/*
 * Gives a box whose object can show a patcher a record for dragging and the attributes that say
 * how the patcher is shown. jboxview_can_display_containingview makes the record and stores it on
 * the box, where the mouse functions find it; without it they do nothing. The attributes are added
 * to single boxes, not to their class. Values that are read before then wait in a dictionary on
 * the box until jboxview_restorejboxviewattributes sets them. Work on the canvas goes through
 * g_windows. jboxview_init has to run before the first record is made, because it makes the
 * record's class.
 */
#include "patcher/boxes/jboxview.h"

#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/functions.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

namespace {

// Found through the box under the name "jboxview". The offset and the press are set as a drag
// begins and mean something only while dragging is true.
struct jboxview {
    object header;
    _jbox* box;
    bool dragging;
    _pt offset; // of the contents and the mouse when the drag began
    _pt press;
};

zubclass* s_class;

// first is the starting value as text, to be parsed by type. A null style means that none is set.
struct viewattribute {
    const char *name, *type, *first, *label, *style;
};

// In the order in which files have them.
constexpr viewattribute attributes[] = {
    {"viewvisibility", "char", "0", "Show Patcher in Box", "onoff"},
    {"offset", "float64", "0. 0.", "Offset", nullptr},
    {"lockeddragscroll", "char", "0", "Drag-Scroll While Locked", "onoff"},
    {"clickthrough", "char", "0", "Click Through", "onoff"},
    {"enablehscroll", "char", "0", "Horizontal Scrollbar", "onoff"},
    {"enablevscroll", "char", "0", "Vertical Scrollbar", "onoff"},
    {"bgmode", "char", "0", "Background Color Mode", "enumindex"},
    {"border", "char", "0", "Show Border", "onoff"},
};

// Calls use(name) for each. Asked for every new box.
template <class Use> void each_name(Use use) {
    // These are the names of the table above, in the same order. One that is added there must be
    // added here too, or its value is neither kept for the box nor saved.
    for (symbol* const name :
         {"viewvisibility"_sym, "offset"_sym, "lockeddragscroll"_sym, "clickthrough"_sym,
          "enablehscroll"_sym, "enablevscroll"_sym, "bgmode"_sym, "border"_sym})
        use(name);
}

void describe(_jbox* box, const char* name, const char* key, const char* text) {
    atom a;
    // The translated text goes in as a single symbol. If it were parsed, a label such as "Show
    // Patcher in Box" would be split into words.
    atom_setsym(&a, gensym_tr(text));
    object_attr_addattr_atoms(box, name, key, "symbol"_sym, 0, 1, &a);
}

// Takes the entry off the box, so that record_of can't return a record that has been freed.
void jboxview_free(jboxview* x) {
    object_obex_chuck(x->box, "jboxview"_sym);
}

jboxview* record_of(_jbox* box) {
    void* found = nullptr;
    // The lookup returns 0 when it finds the entry; any other result becomes null.
    return object_obex_lookup(box, "jboxview"_sym, &found) ? nullptr : (jboxview*)found;
}

// The patcher that the box shows or could show.
_jpatcher* shown_in(_jbox* box) {
    void* const held = jbox_get_object(box);
    return jpatcher_is_patcher(held) ? (_jpatcher*)held : nullptr;
}

// An object without a method for the question counts as answering no.
bool answers(void* x, symbol* question) {
    const method ask = zgetfn(x, question);
    return ask && ask(x);
}

_pt offset_of(_jbox* box) {
    // Stays 0, 0 when the box has no such attribute.
    double offset[2] = {};
    object_attr_getdouble_array(box, "offset"_sym, 2, offset);
    return {offset[0], offset[1]};
}

} // namespace

void jboxview_init() {
    main_thread_only();
    // A further call leaves the class as it is.
    if (!s_class)
        s_class = class_new("jboxview", nullptr, (method)jboxview_free, sizeof(jboxview), nullptr,
                            ATYPE_CANT, 0);
}

// This and the next two look into g_windows when the message comes, not when the class is set up,
// so it need not be filled by the time jboxview_addmessages runs.
static void newpatcherview(_jbox* box, void* view) {
    g_windows.jboxview_internal_newpatcherview(box, view);
}

static void freepatcherview(_jbox* box, void* view) {
    g_windows.jboxview_freepatcherview(box, view);
}

static void clearsizecache(_jbox* box) {
    g_windows.jboxview_clearsizecache(box);
}

void jboxview_addmessages(zubclass* c) {
    main_thread_only();
    const messagerow messages[] = {
        {"internalnewpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"displaycontainingview", (method)jboxview_display_containingview},
        {"mousedown", (method)jboxview_mousedown},
        {"mousedrag", (method)jboxview_mousedrag},
        {"mouseup", (method)jboxview_mouseup},
        {"clearsizecache", (method)clearsizecache},
    };
    class_addmessages(c, messages);
}

void* jbox_get_jboxview(_jbox* box) {
    main_thread_only();
    return record_of(box);
}

long jboxview_can_display_containingview(_jbox* box) {
    main_thread_only();
    if (!answers(jbox_get_object(box), "candisplayview"_sym))
        return 0;
    // Can be called again at no cost to the record that is there, which may be in the middle of a
    // drag. The answer stays 1 even when no record could be made, so the others check for it
    // themselves.
    if (!record_of(box))
        if (auto* const made = (jboxview*)object_alloc(s_class)) {
            made->box = box;
            object_obex_storeflags(box, "jboxview"_sym, made, KFLAG_REF);
        }
    return 1;
}

long jboxview_display_containingview(_jbox* box) {
    main_thread_only();
    // The object is asked again, as having a record says only that it could show a patcher when
    // the record was made.
    return record_of(box) && object_attr_getlong(box, "viewvisibility"_sym) &&
           answers(jbox_get_object(box), "candisplayview"_sym);
}

void jboxview_enable_containedviewattrs(_jbox* box, long on) {
    main_thread_only();
    // "viewvisibility" stands for the whole set: where it exists, all were added, and adding them
    // again would put the first values back. Turning off removes nothing.
    if (!on || object_attr_get(box, "viewvisibility"_sym))
        return;
    for (const auto& a : attributes) {
        object_addattr_parse(box, a.name, gensym(a.type), 0, a.first);
        describe(box, a.name, "label", a.label);
        describe(box, a.name, "category", "Patcher");
        if (a.style)
            object_attr_addattr_parse(box, a.name, "style", "symbol"_sym, 0, a.style);
    }
    // The position in the list is the value: 0 is transparent, 1 the patcher's color, 2 the box's.
    // The quotes keep each name of two words together.
    object_attr_addattr_parse(box, "bgmode", "enumvals", "atom"_sym, 0,
                              "Transparent \"Patcher Color\" \"Box Color\"");
    // Only a first value. In jboxview_restorejboxviewattributes the kept values are set after this
    // and replace it.
    if (answers(jbox_get_object(box), "defaultvisibility"_sym))
        object_attr_setchar(box, "viewvisibility"_sym, 1);
}

void jboxview_cachejboxviewattributes(_jbox* box, _dictionary* d) {
    main_thread_only();
    _dictionary* kept = nullptr;
    each_name([&](symbol* name) {
        long count = 0;
        atom* atoms = nullptr;
        // The dictionary is made at the first name that has a value, so a box without any stores
        // nothing.
        if (!dictionary_hasentry(d, name) || dictionary_getatoms(d, name, &count, &atoms) ||
            (!kept && !(kept = dictionary_new())))
            return;
        dictionary_appendatoms_flags(kept, name, count, atoms, KFLAG_CLONE); // may be objects
    });
    if (kept)
        object_obex_store(box, "jboxviewattributes"_sym, kept); // which frees it with the box
}

void jboxview_restorejboxviewattributes(_jbox* box) {
    main_thread_only();
    // The attributes have to exist before values can be set on them, and the new box needs them
    // even when nothing was kept.
    jboxview_enable_containedviewattrs(box, 1);
    void* kept = nullptr;
    if (object_obex_lookup(box, "jboxviewattributes"_sym, &kept) || !kept)
        return;
    // Takes the dictionary off the box without freeing it, as it is read below and freed at the
    // end. A second call then finds none and can't set old values over newer ones.
    object_obex_chuck(box, "jboxviewattributes"_sym);
    each_name([=](symbol* name) {
        long count = 0;
        atom* atoms = nullptr;
        // A name that was not kept leaves its attribute at the first value.
        if (!dictionary_getatoms((_dictionary*)kept, name, &count, &atoms))
            object_attr_setvalueof(box, name, count, atoms);
    });
    object_free(kept);
}

void jboxview_dictionary_appendattributes(_jbox* box, _dictionary* d) {
    main_thread_only();
    each_name([=](symbol* name) { dictionary_appendattribute(d, name, name, box); });
}

// Its object is a patcher in a box, or lies in one.
long jbox_containsbpatcher(_jbox* box) {
    void* const held = jbox_get_object(box);
    if (object_classname(held) == "bpatcher"_sym)
        return 1;
    return jpatcher_is_patcher(held) && isbpatcher(jpatcher_get_box((_jpatcher*)held));
}

void jbox_append_boxview_attributes(_jbox* box, _dictionary* d) {
    // Asking also makes the record when the box has none yet.
    if (jboxview_can_display_containingview(box))
        jboxview_dictionary_appendattributes(box, d);
}

void jboxview_notifybgcolor(_jbox* box) {
    main_thread_only();
    if (_jpatcher* const shown = shown_in(box))
        jpatcher_patchernotify(shown, "bgcolor"_sym);
}

void jboxview_updatescrollbars(_jbox* box) {
    main_thread_only();
    if (_jpatcher* const shown = shown_in(box))
        for (symbol* const which : {"enablehscroll"_sym, "enablevscroll"_sym})
            jpatcher_patchernotify(shown, which);
}

void jboxview_mousedown(_jbox* box, void* view, _pt point, long) {
    main_thread_only();
    jboxview* const x = record_of(box);
    // A drag begins only where the contents may be dragged while locked and this view really holds
    // a view of the patcher.
    if (!x || !object_attr_getlong(box, "lockeddragscroll"_sym) ||
        !g_windows.jboxview_find_containedview(box, view))
        return;
    x->dragging = true;
    x->offset = offset_of(box);
    x->press = point;
}

void jboxview_mousedrag(_jbox* box, void*, _pt point, long) {
    main_thread_only();
    const jboxview* const x = record_of(box);
    if (!x || !x->dragging)
        return;
    // Measured from the press, not from the last drag, so nothing adds up over many small moves.
    // With an offset of 10, 20 and a press at 50, 50, the mouse at 60, 45 gives 20, 15.
    const double offset[] = {x->offset.x + point.x - x->press.x,
                             x->offset.y + point.y - x->press.y};
    object_attr_setdouble_array(box, "offset"_sym, 2, offset);
}

void jboxview_mouseup(_jbox* box, void*, _pt, long) {
    main_thread_only();
    // The offset stays where the last drag put it; only the state ends, so later moves are ignored
    // until the next press.
    if (jboxview* const x = record_of(box))
        x->dragging = false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Joins, removes and replaces boxes, for scripts and for the text that users type.

#include "kernel/checks.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/moverecords.h"
#include "patcher/editing/newobjects.h"
#include "patcher/keptpatcher.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/saving/foreignboxes.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/scripting/scripting.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <initializer_list>
#include <utility>
#include <vector>

// Makes and frees the cords and boxes of a patcher, and swaps a box for one from a dictionary.
// Connecting goes through jpatcher_doconnectobj, which gives null for a missing box and for a cord
// that is there already, so callers report both as errors. Boxes go by jpatcher_deleteobj, whether
// a script removes them or a replacement does. For replacing, jpatcher_replace clones the record
// for each old box, and replace_box reads what the old box knows, deletes it, pastes the new one
// under the same id and then makes the cords again.
_jpatchline* jpatcher_doconnectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet) {
    if (!from || !to || jpatcher_getpatchline(x, from, outlet, to, inlet))
        return nullptr;
    atom arguments[5];
    atom_setobj(arguments, x);
    atom_setobj(arguments + 1, from);
    atom_setlong(arguments + 2, outlet);
    atom_setobj(arguments + 3, to);
    atom_setlong(arguments + 4, inlet);
    return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, arguments);
}

long jpatcher_connectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet, void*,
                         long color, long hidden) {
    _jpatchline* const line = jpatcher_doconnectobj(x, from, outlet, to, inlet);
    if (!line)
        return KERR_GENERIC;
    // Index 0 means no colour of its own: the cord stays as it was made.
    if (color) {
        _jrgba value;
        set_jrgba_from_boxcolor_index(color, &value);
        jpatchline_setcolor(line, &value);
    }
    if (hidden)
        jpatchline_set_hidden(line, 1);
    return KERR_NONE;
}

long jpatcher_connectobj_withlineformat(_jpatcher* x, _jbox* from, long outlet, _jbox* to,
                                        long inlet, _dictionary* formatting) {
    _jpatchline* const line = jpatcher_doconnectobj(x, from, outlet, to, inlet);
    if (!line)
        return KERR_GENERIC;
    jpatchline_applyformatting(line, formatting);
    return KERR_NONE;
}

// Only connect reads whole numbers as places in the patcher here; the other messages hand their
// atoms straight to jpatcher_boxfromatom.
static _jbox* box_from(_jpatcher* x, const atom* a) {
    return a->type == ATYPE_LONG ? jpatcher_getnthobject(x, a->value.as_long)
                                 : jpatcher_boxfromatom(x, a);
}

// Takes a box, its outlet, a box, its inlet and perhaps a colour. The port numbers are checked for
// their type because they are read straight from the atoms below. A box that isn't found comes out
// as null and ends in an error without a post.
long jpatcher_connect(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 4 || atoms[1].type != ATYPE_LONG || atoms[3].type != ATYPE_LONG ||
        (count > 4 && atoms[4].type != ATYPE_LONG)) {
        post("patcher: connect: invalid arguments");
        return KERR_GENERIC;
    }
    _jbox *const from = box_from(x, atoms), *const to = box_from(x, atoms + 2);
    const long outlet = atoms[1].value.as_long, inlet = atoms[3].value.as_long;
    if (count == 4)
        return jpatcher_connectobj(x, from, outlet, to, inlet, nullptr, 0, x->hidenewboxes);
    const long color = atoms[4].value.as_long;
    // A fifth argument overrides hidenewboxes: 3 gives a visible cord with colour 3, 0 a visible
    // one without a colour, and -1 a hidden one.
    return color >= 0 ? jpatcher_connectobj(x, from, outlet, to, inlet, nullptr, color, 0)
                      : jpatcher_connectobj(x, from, outlet, to, inlet, nullptr, 0, 1);
}

// False for one that was deleted and stays only because somebody keeps it, as an edit that runs
// inside does.
static bool begin_deleting(_jbox* box) {
    void* before = nullptr;
    if (!object_obex_lookup(box, "##deleted##"_sym, &before))
        return false;
    // The mark is needed only where others hold the box too, for then it outlives the free that
    // follows and could be deleted again. Its value doesn't matter, since the lookup above only
    // asks whether the key is there.
    if (const mobex* const record = object_mobex_get(box); record && record->retain_count > 1)
        object_obex_storeflags(box, "##deleted##"_sym, box, KFLAG_REF);
    return true;
}

// While a deleted box is still kept by somebody, another call for it ends at the mark, with no
// second notification and no second free.
void jpatcher_deleteobj(_jpatcher* x, _jbox* box) {
    main_thread_only();
    if (!begin_deleting(box))
        return;
    const KeptPatcher kept(x);
    record_waitingboxes();
    // Before the free, as the box is handed along and has to exist still.
    jpatcher_boxnotify(x, box, "free"_sym);
    object_free(box);
}

// One cord, which the first four atoms name. Null while a sender waits in the debugger.
static _jpatchline* named_line(_jpatcher* x, long count, const atom* atoms) {
    // The count comes first, since atoms up to the fourth are read below.
    if (count < 4 || g_msg_debug_intraceloop)
        return nullptr;
    _jbox *const from = jpatcher_boxfromatom(x, atoms), *const to =
                                                            jpatcher_boxfromatom(x, atoms + 2);
    return from && to ? jpatcher_getpatchline(x, from, atom_getlong(atoms + 1), to,
                                              atom_getlong(atoms + 3))
                      : nullptr;
}

long jpatcher_disconnect(_jpatcher* x, symbol*, long count, atom* atoms) {
    main_thread_only();
    _jpatchline* const line = named_line(x, count, atoms);
    if (!line)
        return KERR_GENERIC;
    // Only after the cord was found, so that a call that fails records nothing.
    record_waitingboxes();
    object_free(line);
    return KERR_NONE;
}

// The fifth atom is the message for the cord and the rest are its arguments: of seven atoms, two
// go along. The cord's answer is dropped, so success only means that a cord was found.
long jpatcher_sendpatchline(_jpatcher* x, symbol*, long count, atom* atoms) {
    main_thread_only();
    _jpatchline* const line =
        count > 4 && atoms[4].type == ATYPE_SYM ? named_line(x, count, atoms) : nullptr;
    if (!line)
        return KERR_GENERIC;
    object_method_typed(line, atoms[4].value.as_sym, count - 5, atoms + 5, nullptr);
    return KERR_NONE;
}

// Compares the objects in the boxes, not the boxes themselves. An exact match wins wherever it is
// in the list. Otherwise the first cord from that outlet to another inlet of the same object
// serves: with cords to inlets 0 and 2, asking for 2 gives that one, and asking for 1 gives
// whichever comes first.
_jpatchline* jpatcher_linefromobjects(_jpatcher* x, void* from, void* to, long outlet, long inlet) {
    main_thread_only();
    _jpatchline* beside = nullptr;
    for (const linklistelem* e = x->lines ? x->lines->head : nullptr; e; e = e->next) {
        auto* const line = (_jpatchline*)e->thing;
        if (!line || !line->box1 || !line->box2 || line->outletnum != outlet ||
            jbox_get_object(line->box1) != from || jbox_get_object(line->box2) != to)
            continue;
        if (line->inletnum == inlet)
            return line;
        if (!beside)
            beside = line;
    }
    return beside;
}

long jpatcher_remove(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 1 || !atoms || g_msg_debug_intraceloop)
        return KERR_GENERIC;
    // By their ids: a box may be named twice, and one that goes may take others along.
    std::vector<symbol*> ids;
    for (long i = 0; i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(x, atoms + i);
            box && (_jpatcher*)box->patcher == x)
            ids.push_back(box->id);
    // Looked up again just before each deletion; an id that no longer leads to a box is passed
    // over and is no error.
    for (symbol* id : ids)
        if (_jbox* const box = jpatcher_getboxfromid(x, id))
            jpatcher_deleteobj(x, box);
    return KERR_NONE;
}

// Replacing.

static _size size_in(_dictionary* d, symbol* key) {
    // Starts at zero, so a record without this rect gives 0 by 0, which place() takes as unknown.
    _rect rect{};
    dictionary_gettrect(d, key, &rect);
    return {rect.width, rect.height};
}

// The old box's corner, with the new box's size where that is known.
static void place(_dictionary* d, symbol* rectname, symbol* positionname, const _rect& old,
                  const _size& size) {
    const _rect rect{old.x, old.y, size.width, size.height};
    const _pt corner{old.x, old.y};
    // Both forms go first, so that the record never holds an old position next to a new rect. For
    // an old corner at 30, 40, a size of 60 by 22 writes the rect 30 40 60 22, while a width or
    // height of 0 writes only the position 30 40.
    forget_entries(d, {rectname, positionname});
    if (size.width != 0 && size.height != 0)
        dictionary_appendtrect(d, rectname, &rect);
    else
        dictionary_appendtpt(d, positionname, &corner);
}

// Writes into the record what the new box takes over from the old one, which must still be in its
// patcher. Without a name on the old box, the record keeps the name that it came with.
static void take_place(_dictionary* d, _jbox* old, const _size& patching, const _size& presentation,
                       bool keep) {
    if (old->varname && old->varname != ps_)
        dictionary_appendsym(d, "varname"_sym, old->varname);
    // Empty texts are left out, so those of the record stay, but the three attributes are taken
    // over whatever their values.
    if (keep) {
        if (old->annotation && *old->annotation)
            dictionary_appendstring(d, "annotation"_sym, old->annotation);
        if (old->hint && *old->hint)
            dictionary_appendstring(d, "hint"_sym, old->hint);
        for (symbol* name : {"background"_sym, "hidden"_sym, "ignoreclick"_sym})
            dictionary_appendattribute(d, name, name, old);
    }
    place(d, "patching_rect"_sym, "patching_position"_sym, old->patching_rect, patching);
    if (old->presentation) {
        place(d, "presentation_rect"_sym, "presentation_position"_sym, old->presentation_rect,
              presentation);
        dictionary_appendlong(d, "presentation"_sym, 1);
    } else {
        // The old box wasn't in the presentation, so the new one must not enter it because of
        // where it was copied from.
        forget_entries(d, {"presentation"_sym, "presentation_rect"_sym});
    }
    // The order in the record is that of the place it was copied from. Exactly one of the two
    // entries is written anew, from the neighbour in the list of boxes, which can be found only
    // while the old box is in that list.
    forget_entries(d, {"orderbefore"_sym, "orderfront"_sym});
    void* above = nullptr;
    linklist_next(((_jpatcher*)old->patcher)->boxes, old, &above);
    if (above)
        dictionary_appendsym(d, "orderbefore"_sym, ((_jbox*)above)->id);
    else
        dictionary_appendlong(d, "orderfront"_sym, 1);
}

// Null when there are no boxes. jpatcher_replace checks this once for the container, and its
// clones are then used without another check.
_dictionary* first_box(_dictionary* container) {
    long size = 0;
    atom* boxes = nullptr;
    dictionary_getatoms(container, "boxes"_sym, &size, &boxes);
    return size < 1 ? nullptr : dictionary_in(boxes, "box"_sym);
}

// The first box takes over an id, and what comes along finds it by the one that it was copied with.
static void paste_as(_jpatcher* x, _dictionary* container, symbol* id) {
    symbol* copied = ps_;
    dictionary_getdefsym(first_box(container), "id"_sym, &copied, ps_);
    // This paste gets a table of its own; the one from before is put back at the end, and this one
    // is freed.
    _dictionary* const before = std::exchange(x->namechanges, dictionary_new());
    if (copied == ps_) {
        dictionary_appendsym(first_box(container), "id"_sym, id);
    } else {
        const std::vector<symbol*> others = ids_tobepasted(container);
        if (copied != id)
            give_newid(x, id, {others.begin(), others.end()}); // another one may have it
        // With a box copied as "obj-5" that takes over "obj-12", the table leads from the first to
        // the second while the paste runs.
        jpatcher_appendnamechange(x, copied, id);
    }
    jpatcher_pastefromdictionary(x, container);
    object_free(std::exchange(x->namechanges, before));
}

// The cords at an inlet or outlet, outside of the patcher, go on to the one that takes its place.
static std::vector<Arguments> cords_outside(const _jpatcher* x, const atom& box) {
    // A patcher without a controller gives no cords, and connect_outside then does nothing.
    const auto* const controller = (const jpatchercontroller*)x->controller;
    return controller ? describe_outer_cords(controller, 1, &box) : std::vector<Arguments>();
}

static void connect_outside(_jpatcher* x, const std::vector<Arguments>& cords) {
    for (const Arguments& each : cords)
        tell_editor(x->controller, "newoutercords"_sym, each.count(), (atom*)each.data());
}

// Changes the container, so it needs a copy for each box. All that is wanted from the old box is
// read before it is deleted: its cords, place, progress, class, groups and the cords outside. The
// only failure reported is that of recording the cords, while the patcher is still untouched.
static long replace_box(_jpatcher* x, _jbox* old, _dictionary* container, const _size& patching,
                        const _size& presentation, bool keep) {
    atom box;
    atom_setobj(&box, old);
    symbol* const id = old->id;
    long count = 0;
    atom *lines = nullptr, *cords = nullptr;
    jpatcher_getsemiconnectedlines(x, 1, &box, &count, &lines);
    const long result = count ? jpatcher_linestodictionaries(x, count, lines, &cords) : 0;
    sysmem_freeptr(lines);
    if (result) // without its cords the box is better left alone
        return result;
    _rect copied{};
    // Moves all that is in the container by the same distance, so that what comes along keeps its
    // place beside the first box: copied at 100, 50 and replacing one at 300, 80, all moves by
    // 200, 30. This has to come before take_place, which overwrites the rect that the distance is
    // measured from.
    if (!dictionary_gettrect(first_box(container), "patching_rect"_sym, &copied))
        move_records(container, old->patching_rect.x - copied.x, old->patching_rect.y - copied.y);
    take_place(first_box(container), old, patching, presentation, keep);
    const Owned<_dictionary> progress = progress_of(old);
    // Stays 0 without progress, and then nothing is handed on at the end.
    long runs = 0;
    if (progress)
        dictionary_getdeflong(progress.get(), "waits"_sym, &runs, 0);
    const symbol* const kind = runs ? object_classname(jbox_get_object(old)) : nullptr;
    symbol* const name = object_classname(old);
    const std::vector<Arguments> outside = cords_outside(x, box);
    const boxgroups groups = boxgroups_around(x, 1, &box);
    const SuspendedLoadbang suspended; // until cords lead out of a patcher in the box
    jpatcher_deleteobj(x, old);
    paste_as(x, container, id);
    boxgroups_takeback(x, groups);
    // The cords outside belong to a port that this kind of box makes, so they are connected again
    // only if the new box is of the same class.
    if (const _jbox* const now = jpatcher_getboxfromid(x, id);
        now && object_classname((void*)now) == name)
        connect_outside(x, outside);
    jpatchline_beginsort();
    // Runs from the last record to the first, and only now, as the new box has to be there under
    // its id. A cord that can't be made doesn't stop the others. Each record is freed after its
    // use, and the array that held them after the loop.
    for (long i = count; cords && i-- > 0;) { // the oldest first
        atom made;
        jpatcher_newpatchline(x, "newpatchline"_sym, 1, cords + i, &made);
        object_free(atom_getobj(cords + i));
    }
    jpatchline_endsort();
    sysmem_freeptr(cords);
    _jbox* const made = runs ? jpatcher_getboxfromid(x, id) : nullptr;
    // Progress goes only to an object of the same class as the one that it was taken from.
    if (made && object_classname(jbox_get_object(made)) == kind)
        go_on(made, progress.get());
    return KERR_NONE;
}

// Takes the container, perhaps a number that tells whether hints, annotation and some attributes
// are kept, and then the boxes to replace.
long jpatcher_replace(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (!x || !atoms || count < 2 || !atomisdictionary(atoms) || g_msg_debug_intraceloop)
        return KERR_GENERIC;
    auto* const container = (_dictionary*)atoms->value.as_obj;
    _dictionary* const record = first_box(container);
    if (!record)
        return KERR_GENERIC;
    long result = 0;
    const _size patching = size_in(record, "patching_rect"_sym);
    _size presentation = size_in(record, "presentation_rect"_sym);
    // Without a full presentation size the patching size serves for both. If that is missing too,
    // place() writes only corners.
    if (presentation.width == 0 || presentation.height == 0)
        presentation = patching;
    // A whole number in second place is always the flag, never a box. With it the boxes start at
    // index 2, else at index 1, and nothing extra is kept.
    const bool flag = atoms[1].type == ATYPE_LONG;
    for (long i = 1 + flag; i < count; ++i)
        if (_jbox* const old = jpatcher_boxfromatom(x, atoms + i)) {
            // Each box leaves its marks in the record: its name, its place.
            _dictionary* const copy = dictionary_clone(container);
            result = copy ? replace_box(x, old, copy, patching, presentation,
                                        flag && atoms[1].value.as_long)
                          : long(KERR_OUT_OF_MEMORY);
            object_free(copy);
        }
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The plain messages that patchers answer.

#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "kernel/text/atomtext.h"
#include "objects/builtin.h"
#include "parameters/parameters.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editedmark.h"
#include "patcher/editing/undomanager.h"
#include "patcher/functions.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/views/eachview.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/patchertabs.h"
#include "ui/windows/jclue.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <vector>

// Functions for walks over patchers.

long jpatcher_noedit_fun(_jpatcher* x) {
    x->noedit = 1;
    return 0;
}

// Counterpart of jpatcher_noedit_fun, in the same form, so that a walk can take either.
long jpatcher_allowedit_fun(_jpatcher* x) {
    x->noedit = 0;
    return 0;
}

long jpatcher_setabstraction_fun(_jpatcher* x) {
    x->abstraction = 1;
    return 0;
}

// Passes over patchers with a path, since these belong to another file. The patcher from which
// jpatcher_allowmod starts has a path in the usual case, so that function has to set its flag
// itself.
long jpatcher_allowmod_fun(_jpatcher* x) {
    if (!x->path)
        x->editedabstraction = 1;
    return 0;
}

// What came from a file of its own is edited there: with all patchers inside it.
extern "C" {
void jpatcher_setclass(_jpatcher* x) {
    jpatcher_traverse_flags(x, (method)jpatcher_setabstraction_fun, nullptr, nullptr, 0);
}

void jpatcher_clearclass(_jpatcher* x) {
    const auto clear = [](_jpatcher* inner) -> long { return inner->abstraction = 0; };
    // The + turns the lambda, which captures nothing, into a plain function pointer. The lambda
    // object itself couldn't be cast to method.
    jpatcher_traverse_flags(x, (method) + clear, nullptr, nullptr, 0);
}

void jpatcher_lockdown(_jpatcher* x) {
    jpatcher_traverse_flags(x, (method)jpatcher_noedit_fun, nullptr, nullptr, 0);
}
}

// The box that holds the patcher.

void jpatcher_imbedboxes(_jbox* box, _jbox* parent) {
    if (method imbed = zgetfn(box, "imbed"_sym))
        imbed(box, parent);
}

// Stores the box first, so that the boxes inside and whoever hears "imbed" already find it in
// x->box. The flags of the patcher around come last, and the tabs after them. A patcher that has a
// box keeps it and reports an error, unless it is marked as an edited abstraction.
void jpatcher_imbed(void* patcher, void* box) {
    auto* x = (_jpatcher*)patcher;
    if (x->box && !x->editedabstraction) {
        error("patcher: already in a box");
        return;
    }
    x->box = (_jbox*)box;
    // Each box inside gets the new holder as the second argument of its "imbed" method. Boxes
    // whose class has no such method are passed over.
    if (x->boxes)
        linklist_funall(x->boxes, (method)jpatcher_imbedboxes, box);
    jpatcher_patchernotify(x, "imbed"_sym);
    object_notify(x, "imbed"_sym, nullptr);
    auto* around = x->box ? (_jpatcher*)x->box->patcher : nullptr;
    // A null box is allowed and leaves nothing to inherit from.
    if (!around)
        return;
    // A flag that is set stays, and only a 0 takes the value from outside: 0 inside 1 becomes 1,
    // while 1 inside 0 stays 1. So putting a patcher into a box never unlocks it.
    x->noedit = x->noedit ? x->noedit : around->noedit;
    x->abstraction = x->abstraction ? x->abstraction : around->abstraction;
    x->editedabstraction = x->editedabstraction ? x->editedabstraction : around->editedabstraction;
    jpatcher_imbedtabs(x);
}

// The collective and the signal chain.

void jpatcher_frontcoll(void* patcher, void* collective, long flag) {
    jpatcher_setcoll(patcher, collective);
    if (flag) {
        atom atoms[2];
        atom_setsym(atoms, "flags"_sym);
        atom_setsym(atoms + 1, "noclose"_sym);
        typedmess(patcher, "window"_sym, 2, atoms);
        // The first atom is used again and the count is 1, so the "noclose" still lying behind it
        // isn't sent. The patcher thus gets "window flags noclose", then "window exec", and only
        // then "vis".
        atom_setsym(atoms, "exec"_sym);
        typedmess(patcher, "window"_sym, 1, atoms);
    }
    object_method(patcher, "vis"_sym);
    object_attr_setchar(patcher, "noedit"_sym, 1);
}

// Tells whether the search for a chain stops at a patcher without a box. The first two tests look
// at what is bound to a symbol, not at x, so while something is bound there they hold for
// whichever patcher is asked about. The last one asks the owner of x.
static bool ends_chain(_jpatcher* x) {
    return "__poly~__"_sym->thing || "__pfft~__"_sym->thing ||
           (x->owner && object_attr_getlong(x->owner, "ownsdspchain"_sym));
}

void* jpatcher_getdspchain(void* patcher, void** chain) {
    auto* x = (_jpatcher*)patcher;
    // Climbs to the nearest patcher that has a chain. In a box the way leads to the patcher of
    // that box, without one to the parent patcher, unless ends_chain stops it. A patcher without a
    // chain, in a box of one that has it, thus answers with the outer chain. When the climb runs
    // out, the result is null.
    while (x && !x->dspchain)
        if (x->box)
            x = (_jpatcher*)x->box->patcher;
        else
            x = ends_chain(x) ? nullptr : jpatcher_getparentpatcher(x);
    void* found = x ? x->dspchain : nullptr;
    if (chain)
        *chain = found;
    return found;
}

void jpatcher_setdspchain(void* patcher, void* chain) {
    auto* x = (_jpatcher*)patcher;
    // Setting the same chain again does nothing, which keeps the calls paired: one "refpatcher"
    // when a chain is stored and one "derefpatcher" when it is replaced or set to null.
    if (x->dspchain == chain)
        return;
    if (x->dspchain)
        object_method(x->dspchain, "derefpatcher"_sym, x);
    x->dspchain = (object*)chain;
    if (chain)
        object_method(chain, "refpatcher"_sym, x);
}

// A null patcher or one without an owner answers 0. Names are symbols, so comparing the pointers
// is enough.
static long owner_is(void* patcher, symbol* name) {
    auto* x = (_jpatcher*)patcher;
    return x && x->owner && object_classname(x->owner) == name;
}

long jpatcher_is_fexo_patcher(void* patcher) {
    return owner_is(patcher, "fexo.patcher"_sym);
}

long jpatcher_is_krev_patcher(void* patcher) {
    return owner_is(patcher, "krevpatcher"_sym);
}

// Other objects may pass null for a result that they take as the answer.
template <class T> static T put(T* place, T value) {
    if (place)
        *place = value;
    return value;
}

extern "C" {

// Opens for editing all that is saved in the same file. It climbs to the nearest patcher with a
// path and marks from there down. For a subpatcher without a path inside an abstraction, the
// abstraction becomes the holder, and its other subpatchers without a path are marked as well.
void jpatcher_allowmod(_jpatcher* x) {
    _jpatcher* holder = x;
    while (holder && !holder->path)
        holder = jpatcher_getparentpatcher(holder);
    if (!holder)
        holder = x; // made by hand: there is no file to protect
    patcher_editedbyhand(holder);
    // Set directly, because jpatcher_allowmod_fun leaves out patchers with a path and so would
    // leave out the holder.
    holder->editedabstraction = 1;
    jpatcher_traverse(holder, (method)jpatcher_allowmod_fun, nullptr, nullptr);
    char *headline = nullptr, *text = nullptr;
    // Only a holder with an importingname gets the warning. For others the text stays null and
    // nothing is shown.
    if (holder->importingname)
        jclue_getmessage("jpatcher"_sym, "allowmodwarning"_sym, &headline, &text);
    if (text)
        jpatcher_error_obtrusive_owner(holder, holder, text, nullptr, nullptr, nullptr, nullptr,
                                       nullptr);
}

// Sets of boxes.

long jpatcher_moveboxes(_jpatcher* x, symbol*, long count, atom* atoms) {
    // The atoms are the name of a rectangle, dx, dy and then the boxes, so fewer than four name no
    // box.
    if (count < 4)
        return KERR_GENERIC;
    symbol* name = atom_getsym(atoms);
    const double dx = atom_getfloat(atoms + 1), dy = atom_getfloat(atoms + 2);
    std::vector<_jbox*> boxes;
    for (long i = 3; i < count; ++i)
        if (_jbox* box = jpatcher_boxfromatom(x, atoms + i))
            boxes.push_back(box);
    // The copy in address order goes along with each move to jpatcher_offsetlines, while the loop
    // keeps the order in which the boxes were given. It must be complete before the first box
    // moves, as each call gets the whole set.
    std::vector<_jbox*> sorted = boxes;
    std::sort(sorted.begin(), sorted.end());
    long result = KERR_GENERIC;
    jpatchline_beginsort();
    for (_jbox* box : boxes) {
        _rect rect;
        // An answer other than 0 means that the box has no such rectangle. It is skipped with
        // continue, not return, so that jpatchline_endsort is still reached.
        if (jbox_get_rect_for_sym(box, name, &rect))
            continue;
        rect.x += dx;
        rect.y += dy;
        // The last box that was set decides the result. When there was none, KERR_GENERIC stays.
        result = jbox_set_rect_for_sym(box, name, &rect);
        jpatcher_boxmove move{x, dx, dy, box, (long)sorted.size(), sorted.data()};
        // Cords are shifted only with the patching rectangle. A move of another rectangle leaves
        // them as they are.
        if (name == "patching_rect"_sym)
            jbox_applytolines(box, (method)jpatcher_offsetlines, &move);
    }
    jpatchline_endsort();
    return result;
}

long jpatcher_sizeboxes(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    symbol* name = atom_getsym(atoms);
    for (long i = 3; i < count; ++i) {
        _jbox* box = jpatcher_boxfromatom(x, atoms + i);
        _rect rect;
        if (!box || jbox_get_rect_for_sym(box, name, &rect))
            continue;
        // The atoms are added to the size: 15 and 0 make a box of 100 by 20 one of 115 by 20.
        // Unlike jpatcher_moveboxes, the function answers 0 even when no box was changed.
        rect.width += atom_getfloat(atoms + 1);
        rect.height += atom_getfloat(atoms + 2);
        jbox_set_rect_for_sym(box, name, &rect);
    }
    return 0;
}

long jpatcher_grabfocus(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    jpatcher_boxnotify(x, jpatcher_boxfromatom(x, atoms), "grabfocus"_sym);
    return 0;
}

// Views.

void jpatcher_snaptogrid_notify(_jpatcher* x) {
    jpatcher_patchernotify(x, "snaptogrid"_sym);
}

// With windows of its own, that of the patcher around it stays, though it has a tab there.
void jpatcher_wclose(_jpatcher* x) {
    // Asked once before the walk, because closing views on the way could change the answer.
    // Without a window of its own, all views of the patcher are told to close, otherwise just
    // those that own their window.
    const bool own = view_withwindow(x);
    each_view(x, [own](void* view) {
        if (!own || object_attr_getlong(view, "viewownswindow"_sym))
            object_method(view, "wclose"_sym);
    });
}

void jpatcher_fullscreen(_jpatcher* x, long on) {
    // Only a place for the answer of the view, which isn't read.
    atom result;
    if (void* const view = view_forwindow(x))
        object_method_long(view, "fullscreen"_sym, on, &result);
}

void jpatcher_topmost(_jpatcher* x, long on) {
    if (void* const view = view_forwindow(x))
        object_method(view, "topmost"_sym, x, on);
}

// Without a window: what waits for the next one.
void* jpatcher_savewindow(_jpatcher* x, binbuf* messages, symbol* prefix) {
    if (void* const view = view_withwindow(x))
        return object_method(view, "savewindow"_sym, messages, prefix);
    // A missing list counts as an empty one. Messages other than "window" also wait in it and are
    // left out.
    for (const linklistelem* e = x->vismessages ? x->vismessages->head : nullptr; e; e = e->next) {
        const auto* const waiting = (const invocation*)e->thing;
        if (waiting->message != "window"_sym)
            continue;
        // Rebuilds the message as a line of the file: a waiting "window" with the atoms "size 0 0"
        // becomes the prefix followed by "window size 0 0".
        std::vector<atom> atoms = {symbol_value(prefix), symbol_value(waiting->message)};
        atoms.insert(atoms.end(), waiting->atoms, waiting->atoms + waiting->count);
        binbuf_insert(messages, nullptr, (long)atoms.size(), atoms.data());
    }
    return nullptr;
}

void jpatcher_mousedoubleclick(_jpatcher* x) {
    jpatcher_vis_imp(x, 1);
}

void jpatcher_dblclick(_jpatcher* x) {
    jpatcher_vis_imp(x, 1);
}

void* jpatcher_editobject(_jpatcher* x) {
    // A box that has its own way of editing goes first. Without a box or such a method, the
    // patcher is simply shown.
    if (method edit = x->box ? zgetfn(x->box, "editobject"_sym) : nullptr)
        return edit(x->box);
    return jpatcher_vis_imp(x, 1);
}

// Names, colours and flags.

// What stands behind "p" in its box, which may be a number, or nothing any more.
void jpatcher_patcher(_jpatcher* x, symbol*, long count, atom* atoms) {
    atom name;
    // A symbol is taken as it is, while a number becomes text first, so 12 gives the symbol "12".
    // Atoms after the first are ignored.
    atom_setsym(&name, count < 1                  ? ps_
                       : atoms->type == ATYPE_SYM ? atoms->value.as_sym
                                                  : gensym(message_text(1, atoms).c_str()));
    object_attr_setvalueof(x, "name"_sym, 1, &name);
    // The name is part of what the patcher is called, so a change of it is told as "title", like
    // one of the title itself.
    jpatcher_patchernotify(x, "title"_sym);
}

void jpatcher_setname(_jpatcher* x, symbol* name) {
    x->name = name;
    jpatcher_patchernotify(x, "title"_sym);
}

void jpatcher_settitle(_jpatcher* x, symbol* title) {
    x->title = title;
    jpatcher_patchernotify(x, "title"_sym);
}

symbol* jpatcher_getname(_jpatcher* x, symbol** name) {
    if (name)
        *name = x->name;
    return x->name;
}

void jpatcher_brgb(_jpatcher* x, symbol*, long count, atom* atoms) {
    double parts[3] = {};
    // Whole numbers from 0 to 255 become parts from 0 to 1. Missing ones stay 0 and a fourth is
    // ignored: 255 51 gives 1, 0.2 and 0. The colour is always opaque.
    for (long i = 0; i < std::min(count, 3L); ++i)
        parts[i] = (double)atom_getlong(atoms + i) / 255;
    const _jrgba color{parts[0], parts[1], parts[2], 1};
    jpatcher_set_bgcolor(x, &color);
}

void jpatcher_brgba(_jpatcher* x, symbol*, long count, atom* atoms) {
    _jrgba color;
    // Unlike in jpatcher_brgb, nothing is divided by 255 here.
    atoms_to_jrgba(count, atoms, &color);
    jpatcher_set_bgcolor(x, &color);
}

void jpatcher_dirty(_jpatcher* x) {
    jpatcher_set_dirty(x, 1);
}

void jpatcher_clean(_jpatcher* x) {
    jpatcher_set_dirty(x, 0);
}

void jpatcher_setundoredopos(_jpatcher* x, double position) {
    jpatchercontroller_undo_or_redo_to_position(x->controller, position);
}

void jpatcher_setclassnamespace(_jpatcher* x, symbol* name) {
    x->classnamespace = name;
}

void* jpatcher_getnextloadbang(_jpatcher* x) {
    return x->nextloadbang;
}

void jpatcher_setnextloadbang(_jpatcher* x, void* next) {
    x->nextloadbang = next;
}

// What other objects ask.

void* jpatcher_getparent(_jpatcher*, void** parent) {
    // Always null, also for a patcher in a box; jpatcher_getvnewobjparent gives the one around it.
    // The cast is needed, as a bare nullptr has a type of its own and put couldn't settle on one
    // T.
    return put(parent, (void*)nullptr);
}

void* jpatcher_getvnewobj(_jpatcher* x, void** box) {
    return put(box, (void*)x->box);
}

void* jpatcher_getvnewobjparent(_jpatcher* x, void** patcher) {
    return put(patcher, x->box ? (void*)x->box->patcher : nullptr);
}

long jpatcher_getcompiledflag(_jpatcher* x, long* flag) {
    return put(flag, (long)x->compiled);
}

void jpatcher_setcompiledflag(_jpatcher* x, long flag) {
    // Any number but 0 is stored as 1.
    x->compiled = flag != 0;
}

long jpatcher_getfreed(_jpatcher* x, long* freed) {
    return put(freed, (long)x->freeing);
}

long jpatcher_getlocked(_jpatcher*, long* locked) {
    // Always 0, whatever the state of the patcher.
    return put(locked, 0L);
}

void* jpatcher_getassoc(_jpatcher* x, void** owner) {
    return put(owner, (void*)x->owner);
}

void jpatcher_setassoc(_jpatcher* x, void* owner) {
    // Keeps just the pointer: the old owner isn't freed and the new one isn't held. ends_chain and
    // owner_is read it later.
    x->owner = (object*)owner;
}

void* jpatcher_subpatcher(_jpatcher* x, long index, void*) {
    // Index 0 is the patcher itself, so a caller that counts up until null meets exactly one.
    return index == 0 ? x : nullptr;
}

void jpatcher_extension(_jpatcher*, char* text, long size) {
    static const char extension[] = ".zubpat";
    // The size counts the terminator: seven characters and a zero need 8 bytes. With 1 to 7 the
    // text becomes empty rather than cut, and with 0 nothing is written.
    if (size >= (long)sizeof(extension))
        memcpy(text, extension, sizeof(extension));
    else if (size > 0)
        *text = 0;
}

long jpatcher_classupdate(_jpatcher* x, symbol* filename) {
    // Wrapped so that whatever jpatcher_classupdate_iterfun does, the walk gets 0 and reaches all
    // boxes.
    const auto update = [](symbol* file, _jbox* box) -> long {
        jpatcher_classupdate_iterfun(file, box);
        return 0; // goes on
    };
    if (!patcher_collective(x))
        jpatcher_iterate(x, (method) + update, filename, PI_WANTBOX, nullptr);
    return 0;
}

static long enable_object(const atom* on, void* object) {
    // Asks first whether the object knows "enable", since the walk also meets objects that don't.
    if (object_mess(object, "enable"_sym))
        object_method_typed(object, "enable"_sym, 1, (atom*)on, nullptr);
    return 0;
}

void jpatcher_setrock(_jpatcher* x, long on, long deep) {
    atom value;
    atom_setlong(&value, on);
    // Without deep, PI_DEEP is left out and the patchers inside aren't entered.
    jpatcher_iterate(x, (method)enable_object, &value, PI_REQUIREFIRSTIN | (deep ? PI_DEEP : 0),
                     nullptr);
}

void* jpatcher_gethub(_jpatcher* x, long create) {
    return parameter_get_hub_for_patcher(x, create);
}

void jpatcher_backtodefault(_jpatcher* x) {
    // Asks with 0, so that no hub is made merely to be reset.
    if (void* const hub = parameter_get_hub_for_patcher(x, 0))
        object_method(hub, "backtodefault"_sym);
}

// The one that takes its place is made first, and gets the names.
void* jpatcher_preparetofree(_jpatcher* x) {
    const auto free_name = [](_jpatcher* inner) -> long {
        jpatcher_freeglobalname(inner);
        return 0;
    };
    jpatcher_traverse(x, (method) + free_name, nullptr, nullptr);
    // The hub is that of the top patcher, not of x. Without one the result is null and nothing
    // takes the place of x.
    void* hub = parameter_get_hub_for_patcher(jpatcher_get_toppatcher(x), 0);
    return hub ? object_method(hub, "bogusify"_sym, x) : nullptr;
}

void* jpatcher_getsearchdata(_jpatcher* x, symbol**, symbol** origin, symbol** type, symbol**) {
    // Of the four places only origin and type are written. The other two keep what the caller put
    // there.
    put(type, "patcher"_sym);
    return put(origin, x->name);
}

void* jpatcher_signal_getcpuusage(_jpatcher* x, void* a, void* b, void* c) {
    void* chain = jpatcher_getdspchain(x, nullptr);
    // The chain may belong to a patcher further out, so x goes along to say whose share is meant.
    return chain ? object_method(chain, "getcpuusage_forpatcher"_sym, x, a, b, c) : nullptr;
}

void jpatcher_domakemixerpatcherowner(_jpatcher* x) {
    void* engine = "##mixerengineinstance##"_sym->thing;
    _jpatcher* top = jpatcher_get_toppatcher(x);
    void* owner = nullptr;
    // A 0 from object_obex_lookup means that the top patcher has its owner already, so repeated
    // runs make no second one. Without an engine nothing is made either.
    if (!engine || !object_obex_lookup(top, "##mixerpatcherowner##"_sym, &owner))
        return;
    if ((owner = object_new("nobox"_sym, "mixerpatcherowner"_sym, engine, top)))
        object_obex_store(top, "##mixerpatcherowner##"_sym, owner);
}

void jpatcher_makemixerpatcherowner(_jpatcher* x) {
    // The queue element is made at the first call and kept, so later calls only set it again.
    if (!x->mixerownerqueue)
        x->mixerownerqueue = qelem_new(x, (method)jpatcher_domakemixerpatcherowner);
    qelem_set(x->mixerownerqueue);
}

// Sends the folder of the top patcher through the second outlet of the object that asks.
void jpatcher_path(_jpatcher* x) {
    // Null when no object is asking, and then there is nowhere to send the path.
    void* outlet = thispatcher_getoutlet2();
    if (!outlet)
        return;
    char folder[PATH_NAME_SIZE] = "";
    // The limit leaves two bytes: one for the terminator that strncat adds and one for a separator
    // behind the folder.
    strncat(folder, jpatcher_getpathname(jpatcher_get_toppatcher(x))->name, sizeof(folder) - 2);
    path_finalseparator(folder, 0);
    // The folder goes out as the message name itself, with no atoms behind it.
    outlet_anything(outlet, gensym(folder), 0, nullptr);
}

// Both arguments of "startprogress" come in one array, so a walk that hands on a single pointer
// can carry them.
void jpatcher_dostartprogress_forbox(void* view, void** values) {
    object_method(view, "startprogress"_sym, values[0], values[1]);
}

void jpatcher_dostopprogress_forbox(void* view, void* box) {
    object_method(view, "stopprogress"_sym, box);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

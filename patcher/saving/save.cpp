// Turns patchers into dictionaries.

#include "kernel/codecs/json.h"
#include "kernel/object/symbol_literal.h"
#include "packages/bundleproperties.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/filecontent.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/saving/snippetinfo.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/eachview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <set>
#include <string>
#include <utility>
#include <vector>

static _jpatcher* s_top; // the patcher that is being saved, with those inside it
static long s_failures;  // of this thread's memory, before the save
static bool s_forfile;   // boxes and cords of the next one become text one by one

// Boxes and cords.

// Every element is {key: record}. What came first stands last in a patcher's lists.
static long append_list(_jpatcher* x, _dictionary* d, symbol* name, symbol* key, _linklist* list,
                        bool (*wanted)(_jpatcher*, void*), bool astext,
                        const std::vector<atom>& more = {}) {
    // One atom more than needed is reserved, so the size isn't 0 for an empty list. With 3 cords
    // in the list and 2 further records, all is 5 and 6 atoms are made.
    const long size = list ? list->count : 0, all = size + (long)more.size();
    appendcontext context{x, key, 0, size, (atom*)sysmem_newptr((all + 1) * sizeof(atom))};
    constexpr long depth = 2; // {"patcher": {"boxes": ...
    object* const text = astext ? jsonlist_new(depth) : nullptr;
    // In text mode a record becomes text as soon as it is made: its dictionary is freed and the
    // count goes back to 0, so the next one uses the first slot again and just one is held at a
    // time. Otherwise this does nothing and the records gather in the array.
    const auto write = [&] { // the record can be many times as large
        if (text && context.count) {
            jsonlist_add(text, context.atoms);
            object_free(context.atoms->value.as_obj);
            context.count = 0;
        }
    };
    for (const linklistelem* e = size ? list->tail : nullptr; e; e = e->prev) {
        // Without a filter, whatever the list holds is taken; empty elements are skipped either
        // way.
        if (context.atoms && e->thing && (!wanted || wanted(x, e->thing)))
            jpatcher_appendobjtoatomarray(e->thing, &context);
        write();
    }
    for (const atom& record : more) {
        context.atoms[context.count++] = record;
        write();
    }
    // The text list goes into the dictionary as one object. The dictionary owns it once it was
    // added; if that fails, it is still ours and is freed below.
    const bool added = text ? !dictionary_appendobject(d, name, text)
                            : add_records(d, name, context.count, context.atoms);
    if (text && !added)
        object_free(text);
    if (context.atoms)
        sysmem_freeptr(context.atoms);
    return added ? KERR_NONE : KERR_GENERIC;
}

static long append_boxes(_jpatcher* x, _dictionary* d, bool markedonly, bool astext) {
    // The patcher's tempmark is the bit that is in use at the moment, so marks made under other
    // bits don't count.
    const auto marked = [](_jpatcher* x, void* box) {
        return (((_jbox*)box)->marks & (uint64_t)x->tempmark) != 0;
    };
    return append_list(x, d, "boxes"_sym, "box"_sym, x->boxes, markedonly ? +marked : nullptr,
                       astext);
}

static long append_lines(_jpatcher* x, _dictionary* d, bool markedonly, bool astext) {
    // With markedonly the marks alone decide. A whole save takes the cords that have a box at both
    // ends and puts the records from awaited_cords after them.
    const auto marked = [](_jpatcher*, void* line) { return ((_jpatchline*)line)->tempmark != 0; };
    const auto joined = [](_jpatcher*, void* line) {
        return ((_jpatchline*)line)->box1 && ((_jpatchline*)line)->box2;
    };
    return append_list(x, d, "lines"_sym, "patchline"_sym, x->lines, markedonly ? +marked : +joined,
                       astext, markedonly ? std::vector<atom>() : awaited_cords(x));
}

// With markedonly the caller must have set the marks beforehand, as
// jpatcher_appendboxestodictionary does. The records stay dictionaries here and in the function
// for cords below.
long jpatcher_doappendboxestodictionary(_jpatcher* x, _dictionary* d, long markedonly) {
    return append_boxes(x, d, markedonly, false);
}

long jpatcher_doappendlinestodictionary(_jpatcher* x, _dictionary* d, long markedonly) {
    return append_lines(x, d, markedonly, false);
}

// Without a look at all others.
static long append_box(_jpatcher* x, _dictionary* d, _jbox* box) {
    // There is room for one record, on the stack. A null box, or one that lies in another patcher,
    // leaves the count at 0, and add_records is called with that.
    atom record;
    appendcontext context{x, "box"_sym, 0, 1, &record};
    if (box && (_jpatcher*)box->patcher == x)
        jpatcher_appendobjtoatomarray(box, &context);
    return add_records(d, "boxes"_sym, context.count, &record) ? KERR_NONE : KERR_GENERIC;
}

long jpatcher_appendboxestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes) {
    // A single box needs no marks, so the list of boxes isn't walked at all.
    if (count == 1)
        return append_box(x, d, jpatcher_boxfromatom(x, boxes));
    // These calls belong together and in this order: old marks are cleared before the new ones are
    // set, or boxes that nobody asked for would be written, and the pop has to match the push.
    jpatcher_box_pushtemp(x);
    jpatcher_box_cleartemp(x);
    jpatcher_box_marktemp(x, count, boxes);
    const long result = jpatcher_doappendboxestodictionary(x, d, 1);
    jpatcher_box_poptemp(x);
    return result;
}

long jpatcher_appendlinestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes) {
    // append_lines takes any cord whose mark isn't 0, so marks left from before must go first.
    if (x->lines)
        linklist_funall(x->lines, (method)jpatchline_cleartemp, nullptr);
    long linecount = 0;
    atom* lines = nullptr;
    jpatcher_getfullyconnectedlines(x, count, boxes, &linecount, &lines);
    jpatcher_patchline_marktemp(x, linecount, lines);
    // The array was made for this call and is freed here; from now on the marks on the cords carry
    // the choice.
    if (lines)
        sysmem_freeptr(lines);
    return jpatcher_doappendlinestodictionary(x, d, 1);
}

// The files and plug-ins that the patcher needs.

static long jpatcher_unique3rdpartyexternslist(std::set<std::string>* names, void* x) {
    zubclass* const c = x ? object_class(x) : nullptr;
    const auto is = [c](symbol* property) { return class_getproperty(c, property) == "yes"_sym; };
    // Classes without a path of their own aren't listed, nor those with one of the two properties
    // set to "yes". The set keeps one name for however many boxes use the class.
    if (c && class_getpath(c) && !is("vx9factoryexternal"_sym) &&
        !is("vx9excludefromcollectives"_sym))
        names->insert(c->name->name);
    return 0;
}

long jpatcher_doappenddependencycachetodictionary(_jpatcher* x, _dictionary* d, long) {
    // A patcher inside another one writes no list.
    if (jpatcher_getparentpatcher(x))
        return 0;
    std::vector<atom> entries;
    {
        // The guard lasts just for this block, so the search for externals below runs without it.
        const Making inside(x); // its folder is searched first
        for (long i = 0; i < jpatcher_getnumdependencies(x); ++i) {
            _dictionary* const entry = new_record();
            // A nonzero result means that the dependency wasn't found; its half-filled record is
            // dropped and the others still go in.
            if (entry && !jpatcher_finddependencyat(x, i, entry))
                atom_setobj(&entries.emplace_back(), entry);
            else
                object_free(entry);
        }
    }
    std::set<std::string> names;
    if (jpatcher_is_box_namespace(x))
        jpatcher_iterate(x, (method)jpatcher_unique3rdpartyexternslist, &names,
                         PI_DEEP | PI_BOXNAMESPACE, nullptr);
    for (const std::string& name : names)
        if (_dictionary* const entry = new_record()) {
            // A class named "abc" is listed as "abc.zbo".
            dictionary_appendsym(entry, "name"_sym, gensym((name + ".zbo").c_str()));
            dictionary_appendsym(entry, "type"_sym, "iLaX"_sym);
            atom_setobj(&entries.emplace_back(), entry);
        }
    add_records(d, "dependency_cache"_sym, (long)entries.size(), entries.data());
    return 0;
}

// Styles.

long jpatcher_appendboxstyletodictionary(_jpatcher* x, symbol* name, atom* result) {
    // The result is written only on success, and then holds a new dictionary that the caller has
    // to pass on or free.
    void* const style = style_lookup(x, name);
    _dictionary* const d = style ? new_record() : nullptr;
    if (!d)
        return KERR_GENERIC;
    dictionary_appendsym(d, "name"_sym, name);
    object_method(style, "appendtodictionary"_sym, d);
    atom_setobj(result, d);
    return KERR_NONE;
}

void jpatcher_appendstyles(_jpatcher* x, _dictionary* d, const std::vector<symbol*>& names) {
    std::vector<atom> styles;
    atom style;
    // Names for which no style is found are skipped. If that leaves none, "styles" is still
    // appended with zero atoms, while an empty list of names adds no entry.
    for (symbol* const name : names)
        if (!jpatcher_appendboxstyletodictionary(x, name, &style))
            styles.push_back(style);
    if (!names.empty())
        dictionary_appendatoms(d, "styles"_sym, (long)styles.size(), styles.data());
}

void jpatcher_boxstyles_appendtodictionary(_jpatcher* x, _dictionary* d) {
    long count = 0;
    symbol** names = nullptr;
    style_getnames(x, &count, &names);
    jpatcher_appendstyles(x, d, {names, names + count});
    if (names)
        sysmem_freeptr(names);
}

// The whole patcher.

static void* root_view(_jpatcher* x) {
    // The view that jpatcher_saveto noted is used up by the first look, so a later save searches
    // the list again.
    if (x->savingview)
        return std::exchange(x->savingview, nullptr);
    for (const linklistelem* e = x->views ? x->views->head : nullptr; e; e = e->next) {
        void* root = nullptr;
        if (e->thing && zgetfn(e->thing, "rootpatcherview"_sym))
            object_method(e->thing, "rootpatcherview"_sym, &root);
        // A view that names another as its root lies inside that one; the one looked for names
        // itself.
        if (root == e->thing)
            return root;
    }
    return nullptr;
}

static void append_window(_jpatcher* x, _dictionary* d) {
    // A coordinate or size of 0 counts as not set. An openrect at 100, 80 with size 0, 0 is placed
    // but not sized, so both "rect" and "openrect" are written; a complete one is written alone,
    // and with neither half set there is just "rect".
    const _rect& open = x->openrect;
    const bool placed = open.x != 0 && open.y != 0, sized = open.width != 0 && open.height != 0;
    if (!placed || !sized) {
        _rect rect = x->defrect;
        jpatcher_getrect_imp(x, &rect, 1);
        dictionary_appendtrect(d, "rect"_sym, &rect);
    }
    if (placed || sized)
        dictionary_appendtrect(d, "openrect"_sym, &open);
}

static void append_identity(_jpatcher* x, _dictionary* d) {
    dictionary_appendattribute(d, "fileversion"_sym, "fileversion"_sym, x);
    jpatcher_appendappversiontodictionary(d);
    jpatcher_appendclassnamespacetodictionary(x, d);
    append_window(x, d);
}

static void append_services(_jpatcher* x, _dictionary* d) {
    // The parameter map is written only along with a hub.
    if (void* const hub = parameter_get_hub_for_patcher(x, 0)) {
        object_method(hub, "appendtodictionary"_sym, d);
        parameter_map_appendtodictionary(x, d);
    }
    jpatcher_doappenddependencycachetodictionary(x, d, 1);
    void* definer = nullptr;
    object_obex_lookup(x, "##attributedefiner##"_sym, &definer);
    if (const method save = definer ? zgetfn(definer, "saveattributes"_sym) : nullptr)
        save(definer, x, d);
    // A patcher that merely belongs to a project leaves it out; the one that owns it stores it in
    // its own record.
    if (const auto& [project, owned] = peek_record<patcherproject>(x); owned && project)
        if (void* const record = object_method(project, "serialize"_sym))
            add_record(d, "project"_sym, (_dictionary*)record);
    patcher_appendsnippetinfo(x, d);
    jpatcher_snapshot_appendtodictionary(x, d);
    jboxgroup_appendtodictionary(x, d);
    jpatcher_boxstyles_appendtodictionary(x, d);
    jpatcher_toolbarmods_appendtodictionary(x, d);
    jpatcher_stylecolors_appendtodictionary(x, d);
}

static bool shown_inside_its_box(_jpatcher* x) {
    // The box must not be null, which the caller checks first. A box without this method counts as
    // not showing the patcher.
    const method ask = zgetfn(x->box, "displaycontainingview"_sym);
    return ask && ask(x->box);
}

// Adds an empty "patcher" record to the target and then fills it. Saving the boxes can lead back
// here for the patchers inside them; s_top tells the outermost call from those, and s_failures
// keeps the count from its start, so a lack of memory in an inner patcher makes the whole save
// fail.
long jpatcher_appendtodictionary(void* patcher, _dictionary* target) {
    auto* const x = (_jpatcher*)patcher;
    // The flag is taken before anything can return or save an inner patcher. So it holds for this
    // patcher alone and can't be left over for a later save.
    const bool astext = std::exchange(s_forfile, false);
    _dictionary* const d = x && target ? new_record() : nullptr;
    if (!d || !add_record(target, "patcher"_sym, d))
        return KERR_GENERIC;
    const bool top = !s_top;
    if (top) {
        s_top = x;
        s_failures = sysmem_failures();
    }
    void* const view = root_view(x);
    const bool visible = view && patcherview_get_visible(view);
    append_identity(x, d);
    jpatcher_appendsettings(x, d);
    const bool comes = Passage::road() >= Road::reread; // back, in its box and with its windows
    // Marks an inner patcher that has a window of its own open. It is left out for the saved
    // patcher itself, for a view shown within the box, and where the passage brings the windows
    // back anyway.
    if (visible && x != s_top && !comes && x->box && !shown_inside_its_box(x))
        dictionary_appendlong(d, "visible"_sym, 1);
    // Without a view there is no lock to ask for, so the state that was requested for the patcher
    // counts.
    const bool locked = view ? object_attr_getchar(view, "locked"_sym) : x->askedlocked;
    if (comes && !locked)
        dictionary_appendlong(d, "locked"_sym, 0);
    append_boxes(x, d, false, astext);
    append_lines(x, d, false, astext);
    append_services(x, d);
    jpatcher_appendkeptentries(x, d);
    // Nothing returns between setting s_top and this line, so it can't stay set and make the next
    // save look like an inner one.
    if (top)
        s_top = nullptr;
    // An incomplete record must not replace a whole file.
    return sysmem_failures() == s_failures ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long jpatcher_appendforfile(_jpatcher* x, _dictionary* target) {
    // Boxes and cords of this patcher become text one by one. Those of patchers inside it stay
    // dictionaries until the record of the box that holds them is turned into text.
    s_forfile = true;
    return jpatcher_appendtodictionary(x, target);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

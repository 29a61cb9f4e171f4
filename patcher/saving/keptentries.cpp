// What the program doesn't read from files goes back into them: entries of later versions, and of
// what isn't running.

#include "kernel/attributes/attributes.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/savedsettings.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <unordered_map>
#include <unordered_set>
#include <utility>

using names = std::unordered_set<symbol*>;

// Null when keep had nothing to store, which the callers check before they copy anything back.
static _dictionary* kept_by(void* x) {
    void* kept = nullptr;
    object_obex_lookup(x, "##keptentries##"_sym, &kept);
    return (_dictionary*)kept;
}

// Copies the entries for which wanted(key) is true into a dictionary, which is made for the first.
template <class Wanted>
static void copy_entries(_dictionary* from, _dictionary*& to, Wanted wanted) {
    // Goes by the dictionary's order list, so the copies are appended in the order of the source.
    // If no entry is wanted, a null `to` stays null, and keep then stores nothing.
    for (const linklistelem* e = from->order->head; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        atom& value = entry->value;
        // Other objects never come from a file.
        const bool plain = value.type != ATYPE_OBJ || atomisstring(&value) ||
                           atomisatomarray(&value) || atomisdictionary(&value);
        // The record is only made once an entry is wanted, as the test runs from left to right.
        // Entries are cloned, because source and copy are freed at different times.
        if (plain && wanted(entry->key) && (to || (to = new_record())))
            dictionary_appendatom_flags(to, entry->key, &value, KFLAG_CLONE);
    }
}

static void keep(void* x, _dictionary* kept) {
    if (kept)
        object_obex_store(x, "##keptentries##"_sym, kept);
}

// What `to` holds already wins, so this has to run after the owner has written its own entries.
static void copy_missing(_dictionary* from, _dictionary* to) {
    copy_entries(from, to, [to](symbol* key) { return !dictionary_hasentry(to, key); });
}

// Patchers.

// Entries that the patcher itself writes, or that only matter while it is made.
static const names& own_entries() {
    static const names all{"fileversion"_sym,
                           "appversion"_sym,
                           "classnamespace"_sym,
                           "rect"_sym,
                           "openrect"_sym,
                           "visible"_sym,
                           "boxes"_sym,
                           "lines"_sym,
                           "patcher"_sym, // all of it, where it comes wrapped
                           "dependency_cache"_sym,
                           "snippetinfo"_sym,
                           "toolbaradditions"_sym,
                           "toolbarexclusions"_sym,
                           "default_bgcolor"_sym,
                           "bgfillcolor"_sym,
                           "bgfillcolor_type"_sym,
                           "bgfillcolor_color1"_sym,
                           "bgfillcolor_color2"_sym,
                           "bgfillcolor_angle"_sym,
                           "bgfillcolor_proportion"_sym,
                           "bgfillcolor_pt1"_sym,
                           "bgfillcolor_pt2"_sym,
                           "color"_sym,
                           "elementcolor"_sym,
                           "accentcolor"_sym,
                           "selectioncolor"_sym,
                           "textcolor"_sym,
                           "textcolor_inverse"_sym,
                           "patchlinecolor"_sym,
                           "clearcolor"_sym,
                           "bgcolor"_sym,
                           "editing_bgcolor"_sym,
                           "stripecolor"_sym,
                           "darkcolor"_sym,
                           "lightcolor"_sym,
                           "locked_bgcolor"_sym,
                           "arguments"_sym,
                           "filename"_sym,
                           "vol"_sym,
                           "defrect"_sym,
                           "noedit"_sym,
                           "imprint"_sym,
                           "name"_sym,
                           "toolbarid"_sym,
                           "undo"_sym,
                           "##steps##"_sym,
                           "###box###"_sym,
                           "locked"_sym,
                           "newobj_subpatcher_template"_sym};
    return all;
}

// A setting counts only if this patcher's class has the attribute for it; otherwise nobody would
// read the entry, and it is kept as an unknown one. Dependencies have no such attribute to ask
// for, so their form is enough.
static bool is_setting(_jpatcher* x, symbol* key) {
    const savedsetting* const setting = saved_setting(key);
    return setting && (setting->entry.form == savedsetting::DEPENDENCIES ||
                       class_attr_get(object_class(x), setting->attribute));
}

// Whether somebody else writes the entry now, or has nothing to write.
static bool has_writer(_jpatcher* x, symbol* key) {
    // One list answers for two entries below, "autosave" and "snapshot".
    void* snapshots = nullptr;
    object_obex_lookup(x, "jpatcher_snaphotlist"_sym, &snapshots);
    const struct {
        const char* name;
        bool written;
    } others[] = {
        {"parameters", parameter_get_hub_for_patcher(x, 0) != nullptr},
        {"parameter_map", parameter_map_iskeptby(x) != 0},
        {"project", peek_record<patcherproject>(x).owned},
        {"autosave", snapshots != nullptr},
        {"snapshot", snapshots != nullptr},
        {"boxgroups", class_getifloaded("nobox"_sym, "jboxgroup"_sym) != nullptr},
        {"styles", class_getifloaded("nobox"_sym, "style"_sym) != nullptr},
    };
    // Keys that aren't in the table have no writer, so entries of later versions come back.
    for (const auto& other : others)
        if (key == gensym(other.name))
            return other.written;
    return false;
}

// Entries of the services in has_writer are kept as well, whether or not the service runs now,
// because that can change before the patcher is saved. The question is asked in
// jpatcher_appendkeptentries.
void jpatcher_keepentries(_jpatcher* x, _dictionary* d) {
    _dictionary* kept = nullptr;
    copy_entries(d, kept,
                 [x](symbol* key) { return !own_entries().count(key) && !is_setting(x, key); });
    keep(x, kept);
}

// Needs a dictionary that the patcher has filled already. Say a file has "styles" and the style
// class isn't loaded: the entry is kept, has_writer is false, and it goes back. Once the class is
// loaded, has_writer is true and the old entry stays out, even if d has no "styles", as that means
// that there are none any more.
void jpatcher_appendkeptentries(_jpatcher* x, _dictionary* d) {
    if (_dictionary* const kept = kept_by(x))
        copy_entries(kept, d, [=](symbol* key) {
            return !dictionary_hasentry(d, key) && !has_writer(x, key);
        });
}

// Cords.

void jpatchline_keepentries(_jpatchline* x, _dictionary* d) {
    // What cords read and write themselves. An entry that is added to cords belongs here too, or
    // its old value comes back when the cord leaves it out.
    static const names own{"source"_sym, "destination"_sym,   "hidden"_sym,
                           "color"_sym,  "midpoints"_sym,     "disabled"_sym,
                           "order"_sym,  "watchpoint_id"_sym, "watchpoint_flags"_sym,
                           "awaited"_sym};
    _dictionary* kept = nullptr;
    copy_entries(d, kept, [](symbol* key) { return !own.count(key); });
    keep(x, kept);
}

void jpatchline_appendkeptentries(_jpatchline* x, _dictionary* d) {
    if (_dictionary* const kept = kept_by(x))
        copy_missing(kept, d);
}

// Boxes.

// Those of styles and parameters. No class reads them itself.
static bool belongs_to_service(symbol* key) {
    // jbox_keepentries keeps these without asking the class what it writes, unless an earlier test
    // there has dropped them.
    static const names all{"style"_sym, "valueof"_sym, "parameter_enable"_sym,
                           "parameter_mappable"_sym};
    return all.count(key) != 0;
}

// Entries that make a box, or that its record has only now and then.
static bool makes_box(symbol* key) {
    // These are never kept. As many of them are missing from a box's record at times, an old value
    // would slip back in just when its absence has a meaning.
    static const names all{"zubclass"_sym,
                           "#P"_sym,
                           "###box###"_sym,
                           "arguments"_sym,
                           "legacyarguments"_sym,
                           "realclass"_sym,
                           "donewobj"_sym,
                           "noeval"_sym,
                           "replaced_args"_sym,
                           "boxtext"_sym,
                           "text"_sym,
                           "textfield"_sym,
                           "linecount"_sym,
                           "presentation_linecount"_sym,
                           "unfitted"_sym,
                           "predecessor"_sym,
                           "progress"_sym,
                           "fixwidth"_sym,
                           "rect"_sym,
                           "patching_position"_sym,
                           "presentation_rect"_sym,
                           "presentation_position"_sym,
                           "orderfront"_sym,
                           "orderbefore"_sym,
                           "hint"_sym,
                           "annotation"_sym,
                           "varname"_sym,
                           "prototypename"_sym,
                           "instance_attributes"_sym,
                           "frozen_box_attributes"_sym,
                           "jspainterfile"_sym,
                           "patcher"_sym,
                           "save"_sym,
                           "save2"_sym};
    return all.count(key) != 0;
}

// Whether the class has an attribute that files hold.
static bool has_attribute(zubclass* c, symbol* key) {
    void* const attribute = class_attr_get(c, key);
    // An attribute without a plain record counts as one that files hold. One that is flagged to
    // stay out of dictionaries counts only if its own "save" attribute is set.
    const _attr* const record = attribute ? attr_plain(attribute) : nullptr;
    return attribute && !(record && record->flags & ATTR_FLAG_NODICT &&
                          !object_attr_getlong(attribute, "save"_sym));
}

// Thousands of boxes bring the same few keys, and classes keep their attributes.
static bool is_attribute(zubclass* c, symbol* key) {
    // Only keys that were found are remembered. A miss is looked up again each time, so an
    // attribute that a class gets later is noticed.
    static std::unordered_map<zubclass*, names> known;
    names& all = known[c];
    if (all.count(key))
        return true;
    if (!has_attribute(c, key))
        return false;
    all.insert(key);
    return true;
}

// What the class writes itself, or null. It may leave an entry out later, as that means nothing
// then.
static _dictionary* written_by_class(_jbox* x) {
    // A box that shows a patcher has no answer here, and neither has a writer without the method.
    // Otherwise the held object is asked, or the box itself if it holds none. The caller owns the
    // record.
    void* const held = jbox_getheldobject(x);
    if (held && jpatcher_is_patcher(held))
        return nullptr;
    void* const writer = held ? held : x;
    const method save = zgetfn(writer, held ? "appendtodictionary"_sym : "jsave"_sym);
    _dictionary* const d = save ? new_record() : nullptr;
    // The method really runs, as it would for saving, only into a record that is thrown away after
    // its keys were compared.
    if (d)
        save(writer, d);
    return d;
}

// Settings of the object that the box shows, by their names.
static const names& settings() {
    static const names all{"saved_object_attributes"_sym, "frozen_object_attributes"_sym,
                           "saved_attribute_attributes"_sym};
    return all;
}

// Sorts the entries of a box's record as it is loaded. The tests go from cheap to costly: fixed
// names and class attributes first, the class's own saving last. What no test claims is kept, and
// so are the parts of the settings records that the shown object doesn't know.
void jbox_keepentries(_jbox* x, _dictionary* d) {
    _dictionary *kept = nullptr, *written = nullptr;
    // `asked` lives in the lambda, which copy_entries holds for the whole loop, so the class
    // writes its record once at most, and not at all if the earlier tests settle every key.
    copy_entries(d, kept, [&, asked = false](symbol* key) mutable {
        if (makes_box(key) || settings().count(key) || is_attribute(object_class(x), key))
            return false;
        // The box's own attributes stand in a record of their own, and take no dictionaries.
        if (object_attr_get(x, key) != class_attr_get(object_class(x), key) &&
            !dictionary_entryisdictionary(d, key))
            return false;
        if (belongs_to_service(key))
            return true;
        // exchange gives the old value, so this is true the first time only.
        if (!std::exchange(asked, true))
            written = written_by_class(x);
        return !dictionary_hasentry(written, key);
    });
    if (written)
        object_free(written);
    // Here the record itself is known, but maybe not all that is in it. Of { a: 1, b: 2 }, where
    // the shown object only has an attribute a, { b: 2 } is kept under the same key.
    for (symbol* key : settings()) {
        _dictionary* unread = nullptr;
        if (_dictionary* const all = dictionary_in(d, key))
            copy_entries(all, unread, [shown = jbox_get_object(x)](symbol* name) {
                return !object_attr_get(shown, name);
            });
        // A box whose other entries were all claimed has no record yet, so one is made for the
        // settings.
        if (unread && (kept || (kept = new_record())))
            add_record(kept, key, unread);
    }
    keep(x, kept);
}

// Runs after the box has written its own entries, which win over the kept ones.
void jbox_appendkeptentries(_jbox* x, _dictionary* d) {
    _dictionary* const kept = kept_by(x);
    if (!kept)
        return;
    copy_missing(kept, d);
    // copy_missing works on whole entries: if d has the settings record already, the kept one was
    // passed over above. So the two are merged key by key: { a: 3 } in d and { b: 2 } kept give {
    // a: 3, b: 2 }. If d had none, it has just received the kept one, and nothing is left to add.
    for (symbol* key : settings()) {
        _dictionary *const unread = dictionary_in(kept, key), *const all = dictionary_in(d, key);
        if (unread && all)
            copy_missing(unread, all);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

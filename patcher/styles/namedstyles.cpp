/*
 * Keeps named styles as objects around a dictionary and answers which value one gives an entry. A
 * name is looked for in the patcher, then in those around it, then among the shared styles; a
 * value is looked for in the style found, then along its "parentstyle". The style "global" holds
 * no values itself: it passes them to and from the defaults of the patcher class. Changes run
 * inside style_change, which notes beforehand which boxes follow and updates them afterwards.
 * style_initclass must run before any style is made.
 */
#include "patcher/styles/namedstyles.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/fill.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {
// The header comes first, so that a pointer to a style is also one to an object. The record
// belongs to the style and goes with it in style_free. The patcher is set by style_mergetopatcher
// alone; from there style_findinobject starts to look for parent styles.
struct style {
    object header;
    void* obex;
    symbol* name;
    _dictionary* record; // as in files, but for the name
    _jpatcher* patcher;  // that holds it
};
} // namespace

// With "a" following "b" and "b" following "a", a search for an entry that neither has would go
// round for ever. It gives up after 32 records instead.
constexpr int longest_chain = 32; // styles may follow each other in a ring

static zubclass* s_class;
// Searches for values stop at this one and report nothing, so that the caller goes on to what the
// patcher has itself.
static style* s_global;
// It is made with new and never destroyed, so a style that is freed while the program ends still
// finds a map to leave. The map doesn't own the styles.
static auto& s_shared = *new std::map<symbol*, style*>; // those that belong to no patcher

// --- Finding

static _linklist* held_by(_jpatcher* x) {
    // Stays null when nothing was stored under "styles": a patcher gets its list with its first
    // style. Callers must cope with null.
    void* list = nullptr;
    object_obex_lookup(x, "styles"_sym, &list);
    return (_linklist*)list;
}

// Symbols are unique, so comparing pointers compares names. A null list holds nothing.
static style* find_in(const _linklist* list, const symbol* name) {
    for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
        if (((style*)e->thing)->name == name)
            return (style*)e->thing;
    return nullptr;
}

static _jpatcher* around(_jpatcher* x) {
    return (_jpatcher*)object_attr_getobj(x, "parentpatcher"_sym);
}

// The name alone won't do. A patcher may hold a style with the name of a shared one, and
// style_free must not take the shared one out of the map when the patcher's goes.
static bool is_shared(const style* x) {
    const auto shared = s_shared.find(x->name);
    return shared != s_shared.end() && shared->second == x;
}

// The nearest style of a name wins, so a patcher can hide one from outside by holding its own.
// With a null patcher only the shared ones are left. The result may be the style "global", which
// callers that want values must sort out.
static style* find(_jpatcher* x, symbol* name) {
    main_thread_only();
    if (!name || name == ps_)
        return nullptr;
    for (; x; x = around(x))
        if (style* const own = find_in(held_by(x), name))
            return own;
    const auto shared = s_shared.find(name);
    return shared == s_shared.end() ? nullptr : shared->second;
}

// Looks only at what the record says itself. A gradient is handed out as the record's own
// dictionary, not as a copy, so it is good only as long as the record keeps it.
static bool take_value(_dictionary* record, symbol* entry, std::vector<atom>& value) {
    _dictionary* const values = dictionary_in(record, "default"_sym);
    long count = 0;
    atom* atoms = nullptr;
    value.clear();
    if (!values)
        return false;
    if (_dictionary* const gradient = dictionary_in(values, entry)) {
        atom_setobj(&value.emplace_back(), gradient);
        return true;
    }
    if (dictionary_getatoms(values, entry, &count, &atoms) || count < 1)
        return false;
    // The atoms still belong to the dictionary, hence the copy, which the check may then rewrite.
    value.assign(atoms, atoms + count);
    // A colour of two numbers is refused here and counts as not given, so the search goes on in
    // the parent style.
    return style_checkvalue(entry, value);
}

// The empty symbol means that it follows none; find gives null for that, which ends each walk
// along the chain.
static symbol* parent_of(_dictionary* record) {
    symbol* name = ps_;
    dictionary_getdefsym(record, "parentstyle"_sym, &name, ps_);
    return name;
}

// Say "loud" has just a "color" and follows "calm", which has a "textcolor". Asked for
// "textcolor", the first round finds nothing in "loud", the second takes it from "calm". Parents
// are looked up from x, not from the patcher that holds the style, so a nearer "calm" counts
// first. A null record gives false.
bool style_findinrecord(_jpatcher* x, _dictionary* record, symbol* entry,
                        std::vector<atom>& value) {
    value.clear();
    for (int i = 0; record && i < longest_chain; ++i) {
        if (take_value(record, entry, value))
            return true;
        const style* const parent = find(x, parent_of(record));
        record = parent && parent != s_global ? parent->record : nullptr;
    }
    return false;
}

bool style_find(_jpatcher* x, symbol* name, symbol* entry, std::vector<atom>& value) {
    const style* const s = find(x, name);
    return s && s != s_global && style_findinrecord(x, s->record, entry, value);
}

bool is_style(void* x) {
    return x && object_class(x) == s_class;
}

bool style_findinobject(void* x, symbol* entry, std::vector<atom>& value) {
    return is_style(x) && x != s_global &&
           style_findinrecord(((style*)x)->patcher, ((style*)x)->record, entry, value);
}

void* style_lookup(void* patcher, symbol* name) {
    return find((_jpatcher*)patcher, name);
}

void* style_getglobal() {
    return s_global;
}

// --- Those of patchers

static void add_name(std::vector<symbol*>& names, symbol* name) {
    // Each name stays where it was first met. Callers may add the same style by several ways, and
    // a ring of parents adds nothing twice.
    if (std::find(names.begin(), names.end(), name) == names.end())
        names.push_back(name);
}

static void add_held(std::vector<symbol*>& names, _jpatcher* x) {
    const _linklist* const held = held_by(x);
    for (const linklistelem* e = held ? held->head : nullptr; e; e = e->next)
        add_name(names, ((style*)e->thing)->name);
}

// Shared styles aren't among them, as only the lists of patchers are read.
std::vector<symbol*> style_choices(_jpatcher* x) {
    std::vector<symbol*> names;
    for (; x; x = around(x))
        add_held(names, x);
    // Symbols would otherwise stand in the order in which they were met, which means nothing to a
    // reader.
    std::sort(names.begin(), names.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    return names;
}

// A style may need others.
static void add_chain(std::vector<symbol*>& names, _jpatcher* x, symbol* name) {
    // Looks names up from x, so styles lent by patchers around it are named as well: without them
    // the patcher would lack them elsewhere.
    for (int i = 0; i < longest_chain; ++i) {
        const style* const s = find(x, name);
        // Shared styles are found from all patchers and needn't come along. What they follow isn't
        // looked at either.
        if (!s || is_shared(s))
            return;
        add_name(names, name);
        name = parent_of(s->record);
    }
}

void style_addused(std::vector<symbol*>& names, _jpatcher* x, void* box) {
    symbol* used = nullptr;
    // The box keeps the name of its style under "stylename", where store_stylename puts it. The
    // lookup returns nonzero when there is none.
    if (box && !object_obex_lookupsym(box, "stylename"_sym, &used))
        add_chain(names, x, used);
}

// Those that a patcher holds unused are its user's work, too.
long style_getnames(void* patcher, long* count, symbol*** result) {
    auto* const x = (_jpatcher*)patcher;
    std::vector<symbol*> names;
    if (x) {
        add_held(names, x);
        add_chain(names, x, x->stylename);
        for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
            style_addused(names, x, e->thing);
    }
    // Set before anything can fail, so the count fits a missing array on each early return.
    if (count)
        *count = 0;
    if (!result)
        return KERR_NONE;
    *result = names.empty() ? nullptr : (symbol**)sysmem_newptr(names.size() * sizeof(symbol*));
    // No names is no error: the array is null and the count 0. A null array is a lack of memory
    // only if there were names to put in. The array isn't kept here, so the caller has to free it.
    if (!*result)
        return names.empty() ? (long)KERR_NONE : (long)KERR_OUT_OF_MEMORY;
    std::copy(names.begin(), names.end(), *result);
    if (count)
        *count = (long)names.size();
    return KERR_NONE;
}

// The record is cloned, so the caller keeps its own. The name lives in the field alone from here
// on. The new style isn't in a list or map yet; that is up to the caller.
static style* make(symbol* name, _dictionary* record) {
    auto* const x = (style*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->name = name;
    x->record = record ? dictionary_clone(record) : dictionary_new();
    if (x->record && dictionary_hasentry(x->record, "name"_sym))
        dictionary_deleteentry(x->record, "name"_sym);
    return x;
}

// Compares what two dictionaries mean as fills, not how they are written. Both structures start as
// zeros, because memcmp looks at each byte, also those that reading doesn't set.
static bool same_fill(_dictionary* a, _dictionary* b) {
    _fillspec one, other;
    memset(&one, 0, sizeof one); // also between the members
    memset(&other, 0, sizeof other);
    fillspec_fromdictionary(&one, a);
    fillspec_fromdictionary(&other, b);
    return !memcmp(&one, &other, sizeof one);
}

static bool is_number(const atom& a) { // 12 and 12. are the same size
    return a.type == ATYPE_LONG || a.type == ATYPE_FLOAT;
}

// Values of different length differ, and two empty ones are the same. A dictionary compared with
// anything else goes to atom_equal like other atoms.
bool style_samevalue(long count, const atom* atoms, long othercount, const atom* others) {
    return std::equal(
        atoms, atoms + count, others, others + othercount, [](const atom& a, const atom& b) {
            auto* const one = (_dictionary*)atom_getobjclass((atom*)&a, "dictionary"_sym);
            auto* const other = (_dictionary*)atom_getobjclass((atom*)&b, "dictionary"_sym);
            if (one && other)
                return same_fill(one, other);
            return is_number(a) && is_number(b) ? atom_getfloat(&a) == atom_getfloat(&b)
                                                : atom_equal(&a, &b) != 0;
        });
}

// Whether both give every entry the same value.
static bool same(_dictionary* a, _dictionary* b) {
    // One direction isn't enough. If a has a "color" and b has the same one and a "textcolor" too,
    // a's keys all agree, and only the walk over b's keys shows the difference.
    const auto covers = [](_dictionary* one, _dictionary* other) {
        const std::vector<symbol*> keys = keys_of(dictionary_in(one, "default"_sym));
        return std::all_of(keys.begin(), keys.end(), [=](symbol* key) {
            std::vector<atom> mine, theirs;
            return take_value(one, key, mine) == take_value(other, key, theirs) &&
                   style_samevalue((long)mine.size(), mine.data(), (long)theirs.size(),
                                   theirs.data());
        });
    };
    return parent_of(a) == parent_of(b) && covers(a, b) && covers(b, a);
}

// A style that the patcher holds already stays as it is, and the call succeeds; the conflict only
// tells whether the record differs from it. Styles of patchers around don't count, as only the
// patcher's own list is searched. A record without a name is an error.
long style_mergetopatcher(void* patcher, _dictionary* record, long* conflict) {
    if (conflict)
        *conflict = 0;
    symbol* name = ps_;
    if (!patcher || !record || dictionary_getsym(record, "name"_sym, &name) || name == ps_)
        return KERR_GENERIC;
    _linklist* list = held_by((_jpatcher*)patcher);
    if (const style* const known = find_in(list, name)) {
        if (conflict)
            *conflict = !same(known->record, record);
        return KERR_NONE;
    }
    // The list is stored once, when it is made. If the style can't be made afterwards, an empty
    // list stays behind, which is as good as none.
    if (!list && (list = linklist_new()))
        object_obex_store(patcher, "styles"_sym, list);
    style* const made = list ? make(name, record) : nullptr;
    if (!made)
        return KERR_OUT_OF_MEMORY;
    made->patcher = (_jpatcher*)patcher;
    // Boxes and patchers may have named this style before it was there. They followed the patcher
    // or the defaults until now, and change over because the append runs inside style_change.
    style_change([=] { linklist_append(list, made); }); // what waited for a style of this name
    return KERR_NONE;
}

static symbol* name_in(_dictionary* record) {
    symbol* name = ps_;
    dictionary_getdefsym(record, "name"_sym, &name, ps_);
    return name;
}

// Asks only the list of x: a style lent from outside is still new to it. The pointers returned are
// those passed in, not copies.
std::vector<_dictionary*> style_newto(_jpatcher* x, const std::vector<_dictionary*>& records) {
    std::vector<_dictionary*> added = records;
    std::erase_if(added, [x](_dictionary* each) { return find_in(held_by(x), name_in(each)); });
    return added;
}

// Compares the object, not the name. If an inner patcher holds its own style of that name, a box
// there leads to that one, and the outer one isn't used by it.
static bool leads_to(_jpatcher* x, symbol* name, const style* sought) {
    for (int i = 0; i < longest_chain; ++i) {
        const style* const s = find(x, name);
        if (!s)
            return false;
        if (s == sought)
            return true;
        name = parent_of(s->record);
    }
    return false;
}

// By the patcher, one inside, or a box in any of them.
static bool is_used(_jpatcher* x, style* held) {
    // The plus makes a plain function pointer of the lambda, which is what can be cast to a
    // method. It can capture nothing for that reason, so the style comes in as an argument. Names
    // are looked up from the inner patcher, as its boxes would do it.
    const auto uses = +[](_jpatcher* inner, style* sought) -> long {
        if (leads_to(inner, inner->stylename, sought))
            return 1;
        for (const linklistelem* e = inner->boxes ? inner->boxes->head : nullptr; e; e = e->next) {
            symbol* name = nullptr;
            if (e->thing && !object_obex_lookupsym(e->thing, "stylename"_sym, &name) &&
                leads_to(inner, name, sought))
                return 1;
        }
        return 0;
    };
    return jpatcher_traverse(x, (method)uses, held, nullptr);
}

void style_takefrom(_jpatcher* x, _dictionary* record) {
    _linklist* const list = held_by(x);
    style* const held = find_in(list, name_in(record));
    // It must be there, unchanged and unused. The dear test, which walks through patchers and
    // boxes, comes last.
    if (held && same(held->record, record) && !is_used(x, held))
        style_change([=] { linklist_deleteobject(list, held); });
}

// --- The class

static void style_setvalueof(style* x, symbol* entry, symbol* state, long count, atom* atoms) {
    // States other than "default" are passed over without an error, and so is a value without
    // atoms.
    if (!entry || state != "default"_sym || count < 1 || !atoms)
        return;
    // The values of "global" are the defaults of the patcher class; its own record stays without
    // them.
    if (x == s_global)
        return style_setdefaultvalue(entry, count, atoms);
    style_change([=] {
        _dictionary* values = dictionary_in(x->record, "default"_sym);
        // A record without values gets its dictionary with the first one. It is attached before it
        // is filled, so the record owns it.
        if (!values)
            dictionary_appenddictionary(x->record, "default"_sym, values = dictionary_new());
        dictionary_appendatoms_flags(values, entry, count, atoms, KFLAG_CLONE);
    });
}

static void style_appendtodictionary(style* x, _dictionary* d) {
    if (x != s_global) {
        dictionary_copyunique(d, x->record);
        return;
    }
    // The colours are collected from the class at this moment, since the style has none in its
    // record to copy.
    _dictionary* const values = dictionary_new();
    style_defaultcolors_appendtodictionary(values);
    dictionary_appenddictionary(d, "default"_sym, values);
}

// One getter serves all entries and learns from the attribute which is meant. What the style and
// its parents lack comes from the defaults, so the attribute shows what would be in force. It
// fails only if there is no default either.
static long get_entry(style* x, void* attribute, long* count, atom** atoms) {
    auto* const entry = (symbol*)object_method(attribute, "getname"_sym);
    std::vector<atom> value;
    if (!style_findinobject(x, entry, value) && !style_getdefaultvalue(entry, value))
        return KERR_GENERIC;
    return give_atoms((long)value.size(), count, atoms,
                      [&](atom* to) { std::copy(value.begin(), value.end(), to); });
}

static long set_entry(style* x, void* attribute, long count, atom* atoms) {
    style_setvalueof(x, (symbol*)object_method(attribute, "getname"_sym), "default"_sym, count,
                     atoms);
    return KERR_NONE;
}

static long get_parent(style* x, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setsym(a, parent_of(x->record)); });
}

static long set_parent(style* x, void*, long count, atom* atoms) {
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    // A new parent can alter each entry that the style lacks itself, hence style_change. For
    // "global" the call succeeds and does nothing: it is where chains end.
    if (x != s_global)
        style_change([=] { dictionary_appendsym(x->record, "parentstyle"_sym, name); });
    return KERR_NONE;
}

// The object is cast without a test, so callers ask is_style first. A value that style_checkvalue
// refuses counts as inherited, just as if it weren't there.
long style_entryisinherited(void* object, symbol* entry) {
    std::vector<atom> value;
    auto* const x = (style*)object;
    return x != s_global && !take_value(x->record, entry, value);
}

// From now on the entry is as in the style that it follows, or its own as it is.
void style_setentryinherited(void* object, symbol* entry, bool inherited) {
    auto* const x = (style*)object;
    // Nothing runs when the entry is already as wished, which spares a walk over all patchers.
    if (x == s_global || inherited == (style_entryisinherited(x, entry) != 0))
        return;
    std::vector<atom> value;
    _dictionary* const values = dictionary_in(x->record, "default"_sym);
    // To make an entry its own, the value in force is copied into the record. Nothing looks
    // different until that copy is changed, but from then on the parent has no say in it.
    if (!inherited && (style_findinobject(x, entry, value) || style_getdefaultvalue(entry, value)))
        style_setvalueof(x, entry, "default"_sym, (long)value.size(), value.data());
    else if (inherited && values)
        style_change([=] { dictionary_deleteentry(values, entry); });
}

// Made by name, it belongs to whoever made it, and all patchers find it.
static void* style_new(symbol*, long argc, atom* argv) {
    symbol* const name = argc > 0 ? atom_getsym(argv) : ps_;
    style* const x = make(name ? name : ps_, nullptr);
    // insert leaves an entry that is there already. A second style of the same name is an object
    // like others, but the name still finds the first.
    if (x && x->name != ps_)
        s_shared.insert({x->name, x});
    return x;
}

static void style_free(style* x) {
    // Taken out of the map while the record still exists: style_change reads the old values to see
    // which boxes followed, and after the change they find something else. Freeing the record
    // first would leave that comparison with nothing to read.
    if (is_shared(x))
        style_change([=] { s_shared.erase(x->name); });
    if (x == s_global)
        s_global = nullptr;
    object_free(x->record);
}

void style_initclass() {
    // A second call would register the class again and make another "global".
    if (s_class)
        return;
    zubclass* const c = class_new("style", (method)style_new, (method)style_free, sizeof(style),
                                  nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(style, obex));
    class_addmethod(c, (method)style_setvalueof, "style_setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)style_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
    style_addentries(c, get_entry, set_entry);
    class_addrow(c,
                 {.name = "parentstyle", .type = "symbol", .get = get_parent, .set = set_parent});
    class_register("nobox"_sym, c);
    // Must be set before style_new, which allocates from this class.
    s_class = c;
    atom name;
    atom_setsym(&name, "global"_sym);
    // Made without values, it doesn't need the patcher class yet, which start-up registers after
    // this one. style_new also puts it among the shared styles, so that the name "global" finds
    // it.
    s_global = (style*)style_new(nullptr, 1, &name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

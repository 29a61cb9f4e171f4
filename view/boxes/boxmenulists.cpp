/*
 * Answers a view's questions about which entries the menus of a box should have, and carries out
 * what was chosen. The listing functions collect symbols and mostly hand them over through give,
 * which allocates the array for the asker. The choosing functions get an index or a name back. Two
 * statics link the calls: the inlet has to be set before its lists are asked for and must stay
 * until the choice is made, and the last separator belongs to the latest listing, so a choice must
 * follow the listing it came from.
 */
#include "view/boxes/boxmenulists.h"

#include "kernel/attributes/attributes.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

// The inlet whose menu is open. Zero is the one that also offers attributes; a higher number
// selects names such as "in1".
static long s_inlet;

void boxmenulists_setinlet(long inlet) {
    s_inlet = inlet;
}

static void give(const std::vector<symbol*>& names, long* count, symbol*** result) {
    *count = 0;
    *result =
        names.empty() ? nullptr : (symbol**)sysmem_newptr((long)(names.size() * sizeof(symbol*)));
    // An empty list and a failed allocation look the same to the asker: no array and a count of 0.
    if (!*result)
        return;
    std::copy(names.begin(), names.end(), *result);
    *count = (long)names.size();
}

// --- What the object itself offers

// Patchers answer "contextmenu": with 0 they fill a table, with the number of an item they act.
static void* asked_for_contextmenu(void* box) {
    void* const object = jbox_get_object((_jbox*)box);
    if (!jpatcher_is_patcher(object))
        return nullptr;
    // The box is preferred if it has the method itself; otherwise the patcher inside it is asked.
    return zgetfn(box, "contextmenu"_sym) ? box : object;
}

static long s_lastseparator; // of the entries that an object offered last, or -1

static void objectspecific_enumerate(_patcherview*, symbol*, void* box, long* count,
                                     symbol*** names) {
    // Cleared for each listing, so that a separator of the box asked before doesn't shift the
    // numbers of this one.
    s_lastseparator = -1;
    if (void* const asked = asked_for_contextmenu(box)) {
        symbol* items[256]{};
        // Zero tells the patcher to list and not to act; it comes back as the number of items in
        // the table.
        long found = 0;
        object_method(asked, "contextmenu"_sym, &found, items);
        // Separators aren't looked for here. With s_lastseparator at -1 a patcher's items count
        // from 1 through the whole table, so index 3 comes back as item 4.
        give({items, items + found}, count, names);
    } else if (const method list = zgetfn(box, "objectspecific_enumerate"_sym)) {
        list(box, count, names);
        // Runs to the end, so the last of several separators is the one that counts.
        for (long i = 0; *names && i < *count; ++i)
            if ((*names)[i] == "-"_sym)
                s_lastseparator = i;
    }
}

// Objects count from 1 behind the last separator; the entry before it is 0.
static long number_of_entry(long index) {
    // With the last separator at index 2, index 3 gives 1, index 1 gives -1 and so 0, and index 0
    // gives -2 and so -1. Without a separator index 0 gives 1.
    const long number = index - s_lastseparator;
    return number < 0 ? number + 1 : number;
}

// Chooses whom to tell by the same test as the listing, so the number reaches whoever named the
// entry.
static void objectspecific_itemchosen(_patcherview*, long index, symbol*, void* box) {
    long item = number_of_entry(index);
    if (void* const asked = asked_for_contextmenu(box))
        object_method(asked, "contextmenu"_sym, &item, nullptr);
    else if (const method choose = zgetfn(box, "objectspecific_itemchosen"_sym))
        choose(box, item);
}

// --- Help on what objects have in common

// Each entry has its file, which comes back with the choice.
static void listgeneralhelp(_patcherview*, symbol*, void* box, long* count, symbol*** names,
                            t_jsurface***, symbol***, symbol*** files) {
    nametab_generalhelpforbox(box, count, files, names);
    // An entry without a title of its own shows the name of its file.
    for (long i = 0; *names && *files && i < *count; ++i)
        if (!*(*names)[i]->name)
            (*names)[i] = (*files)[i];
}

// `files` is the array that listgeneralhelp filled, so the index of the entry finds its file. A
// result other than 0 from openhelp is reported as an error.
static void generalhelp(_patcherview*, long index, symbol*, void*, symbol** files) {
    const char* const file = files ? files[index]->name : "";
    if (openhelp(file))
        error("no help file found for %s", file);
}

// Boxes can be turned into others by their class's transforms, but no menu offers these.
void patcherview_listtransforms(void*) {
}

void patcherview_transform_object(void*) {
}

void patcherview_listboxtransform(void*) {
}

// --- What an inlet takes

static bool is_plain(const symbol* name) {
    return name == "bang"_sym || name == "int"_sym || name == "float"_sym || name == "list"_sym;
}

// An inlet of its own may take only numbers, as "in1" or "ft1".
static void listinletmessages(_patcherview*, symbol*, void* box, long* count, symbol*** result) {
    void* const object = jbox_get_object((_jbox*)box);
    zubclass* const c = object ? object_class(object) : nullptr;
    // Leaves count and result untouched, so the asker must have set them to empty, as BoxMenuList
    // does.
    if (!c)
        return;
    const std::string number = std::to_string(s_inlet);
    std::vector<symbol*> names;
    // For inlet 2 this looks for "in2" and then "ft2". Either one makes the list a single "int" or
    // "float", and the messages of the class are passed over.
    if (s_inlet && object_mess(object, gensym(("in" + number).c_str())))
        names = {"int"_sym};
    else if (s_inlet && object_mess(object, gensym(("ft" + number).c_str())))
        names = {"float"_sym};
    const bool numbers = !names.empty();
    // Leaves out the first and last places of the table: with an entry_count of 10, places 1 to 8
    // are read. Entries of type ATYPE_CANT, the catch-all "anything" and names that begin with "#"
    // are not offered.
    for (long i = 1; !numbers && i < c->entry_count - 1; ++i)
        if (const messlist& m = c->messages[i]; m.selector && m.types[0] != ATYPE_CANT &&
                                                m.selector != "anything"_sym &&
                                                *m.selector->name != '#')
            names.push_back(m.selector);
    // Plain messages come first, each group in order of its bytes: append, int, clear, bang
    // becomes bang, int, append, clear.
    std::sort(names.begin(), names.end(), [](const symbol* a, const symbol* b) {
        const bool first = is_plain(a), second = is_plain(b);
        return first != second ? first : strcmp(a->name, b->name) < 0;
    });
    give(names, count, result);
}

static void listinletattributes(_patcherview*, symbol*, void* box, long* count, symbol*** result) {
    void* const object = jbox_get_object((_jbox*)box);
    // Attributes belong to the object as a whole, so only inlet 0 lists them.
    if (!object || s_inlet)
        return;
    long found = 0;
    symbol** all = nullptr;
    object_attr_getnames(object, &found, &all);
    std::vector<symbol*> names;
    // Keeps the attributes that a user can set and that aren't marked invisible.
    for (long i = 0; i < found; ++i)
        if (object_attr_usercanset(object, all[i]) &&
            !object_attr_attr_getlong(object, all[i], "invisible"_sym))
            names.push_back(all[i]);
    // Only the array is given back; the symbols in it are still used below.
    if (all)
        sysmem_freeptr(all);
    std::sort(names.begin(), names.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    give(names, count, result);
}

// What was chosen, above the inlet and joined to it.
static void makecontrol(_patcherview* x, long, symbol* name, void* box) {
    // Serves messages and attributes alike. The choice doesn't say which inlet it was for, so
    // s_inlet must still be that of the open menu.
    jbox_quickref_makeobject((_jbox*)box, x, s_inlet, name);
}

void patcherview_addboxmenulists(zubclass* c) {
    // The names are those that the commands send. The cast to method drops the parameter types, so
    // each function must take just what is sent under its name.
    const messagerow messages[] = {
        {"objectspecific_enumerate", (method)objectspecific_enumerate},
        {"objectspecific_itemchosen", (method)objectspecific_itemchosen},
        {"listgeneralhelp", (method)listgeneralhelp},
        {"generalhelp", (method)generalhelp},
        {"listtransforms", (method)patcherview_listtransforms},
        {"listinletmessages", (method)listinletmessages},
        {"listinletattributes", (method)listinletattributes},
        {"inletmessage", (method)makecontrol},
        {"inletattribute", (method)makecontrol},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Makes the rows of an inspector and answers what is asked about them: their category, whether
 * they can be set or have changed and, by messages, what a drag needs. attreditor_initclass has to
 * run before attreditor_new, which allocates from s_class. The objects are reached through
 * attreditor_first, whose null has to be expected. A row keeps copies of its value in `revert` and
 * owns the objects among them, so forget_value has to run before the vector is refilled or
 * deleted. A drop on a box or a patcher makes a message box through the patcher's controller.
 */
#include "ui/inspector/attreditor.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/jinspector.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

static zubclass* s_class;

void* attreditor_first(const attreditor* row) {
    main_thread_only();
    return objectlist_getfirst(row->list);
}

long attreditor_mark(const attreditor* row, symbol* mark) {
    main_thread_only();
    void* const first = attreditor_first(row);
    return first ? object_attr_attr_getlong(first, row->name, mark) : 0;
}

symbol* attreditor_category(const attreditor* row) {
    main_thread_only();
    void* const first = attreditor_first(row);
    symbol* const category =
        first ? object_attr_attr_getsym(first, row->name, "category"_sym) : nullptr;
    // An empty category counts as none. The class name that the list gives then stands in, and
    // "Uncategorized" where that is null.
    if (category && *category->name)
        return symbol_unquoted(category);
    symbol* const common = objectlist_classname(row->list);
    return common ? common : gensym_tr("Uncategorized");
}

bool attreditor_canset(const attreditor* row) {
    main_thread_only();
    void* const first = attreditor_first(row);
    return first && object_attr_usercanset(first, row->name);
}

// --- The value at first

static void forget_value(attreditor* row) {
    // The objects in `revert` are clones from copy_of, so the row has to free them; clearing the
    // vector drops just the atoms.
    for (const atom& a : *row->revert)
        if (a.type == ATYPE_OBJ)
            object_free(a.value.as_obj);
    row->revert->clear();
}

// The object replaces the dictionary of a gradient when it changes. Texts can be set as symbols.
static atom copy_of(const atom& a) {
    // A dictionary is cloned, so that the row's copy outlives the one in the object. A string
    // object becomes a symbol, which leaves nothing to free. Other atoms go as they are.
    atom copy = a;
    if (atomisdictionary(&a))
        atom_setobj(&copy, dictionary_clone((_dictionary*)a.value.as_obj));
    else if (atomisstring(&a))
        atom_setsym(&copy, atom_getsym(&a));
    return copy;
}

void attreditor_keepvalue(attreditor* row) {
    main_thread_only();
    void* const first = attreditor_first(row);
    const AttributeValue value(first, row->name);
    // copy_of has no copy for other kinds of objects. One such atom ends the call before anything
    // is freed, and the former `revert` and `followed` stay.
    if (std::any_of(value.atoms, value.atoms + value.count, [](const atom& a) {
            return a.type == ATYPE_OBJ && !atomisdictionary(&a) && !atomisstring(&a);
        }))
        return;
    forget_value(row);
    std::transform(value.atoms, value.atoms + value.count, std::back_inserter(*row->revert),
                   copy_of);
    row->followed = first && object_attr_isstyleattr(first, row->name) &&
                    object_attr_getinherited(first, row->name);
}

bool attreditor_changed(const attreditor* row) {
    main_thread_only();
    // An empty `revert` means that no value is known, so the row counts as unchanged.
    if (row->revert->empty())
        return false;
    const AttributeValue now(attreditor_first(row), row->name);
    // With both ends given, std::equal also finds a different length: 3 atoms now against 4 kept
    // is a change. No atoms now counts as no change.
    return now.count > 0 && !std::equal(now.atoms, now.atoms + now.count, row->revert->begin(),
                                        row->revert->end(), same_value);
}

// --- What is asked while a row is dragged

static symbol* attreditor_getname(attreditor* row) {
    return row->name;
}

static symbol* attreditor_getmsgname(attreditor* row) {
    void* const first = attreditor_first(row);
    symbol* const name =
        first ? object_attr_attr_getsym(first, row->name, "msgattrname"_sym) : nullptr;
    // An attribute can name another message in "msgattrname". If that is missing or empty, its own
    // name serves.
    return name && *name->name ? name : row->name;
}

static long attreditor_getformat(attreditor* row, long* count, atom** atoms) {
    void* const first = attreditor_first(row);
    void* const attribute = first ? object_attr_get(first, row->name) : nullptr;
    return attribute ? (long)object_method(attribute, "getformat"_sym, first, count, atoms) : 0;
}

static long attreditor_getcurrentvalue(attreditor* row, long* count, atom** atoms) {
    void* const first = attreditor_first(row);
    return first ? object_attr_getvalueof(first, row->name, count, atoms) : (long)KERR_GENERIC;
}

// The atoms stay the row's. The pointer holds until `revert` is next refilled or cleared.
static void attreditor_getrevertvalues(attreditor* row, long* count, atom** atoms) {
    *count = (long)row->revert->size();
    *atoms = row->revert->data();
}

static void* attreditor_getfirstobject(attreditor* row) {
    return attreditor_first(row);
}

static void* attreditor_candrag(attreditor* row) {
    // The mark forbids, so it is turned round: 0, also when the objects are gone, gives 1.
    return (void*)(long)!attreditor_mark(row, "dragdisabled"_sym);
}

// Whether a message has to go to the box in place of the object in it.
static void* attreditor_sendboxattr(attreditor* row) {
    void* const first = attreditor_first(row);
    _jbox* const box = first ? jpatcher_getjboxfromobj(nullptr, first) : nullptr;
    // Only a "newobj" box gets further. There the answer is yes if all boxes have the attribute,
    // or if this box has it and the object inside hasn't.
    if (!box || object_classname(box) != "newobj"_sym)
        return nullptr;
    void* const inside = jbox_get_object(box);
    return (void*)(long)(row->boxattribute ||
                         (object_attr_get(box, row->name) && !object_attr_get(inside, row->name)));
}

static void attreditor_selectdropped(attreditor*, long* select) {
    *select = 0;
}

// --- Dropping

static _jbox* make_message(void* controller, _jpatcher* patcher, const std::string& text) {
    // `record` goes into `wrapper` as its "box", and freeing `wrapper` at the end is all that is
    // done for both.
    _dictionary* const record = dictionary_new();
    _dictionary* const wrapper = dictionary_new();
    dictionary_appendsym(record, "zubclass"_sym, "message"_sym);
    dictionary_appendstring(record, "text"_sym, text.c_str());
    dictionary_appendlong(record, "fixwidth"_sym, 1);
    dictionary_appenddictionary(wrapper, "box"_sym, record);
    atom argument, *made = nullptr;
    atom_setobj(&argument, wrapper);
    // Stays on until jpatcher_getnewobjects has been asked for the box, then goes off again for
    // later uses of the controller.
    jpatchercontroller_setkeepnewobjects(controller, 1);
    jpatchercontroller_newobjects(controller, NEWOBJECTS_TOFRONT, 1, &argument);
    long count = 0;
    // jpatcher_getnewobjects returns 0 on success. `made` is freed whatever came, after the box
    // has been read from its first atom.
    _jbox* const box = !jpatcher_getnewobjects(patcher, &count, &made) && count > 0
                           ? (_jbox*)atom_getobj(made)
                           : nullptr;
    sysmem_freeptr(made);
    jpatchercontroller_setkeepnewobjects(controller, 0);
    object_free(wrapper);
    return box;
}

// A message box that sets the attribute: of a box on which it falls, or of nobody yet.
static void attreditor_dropaction(attreditor* row, void* target, void* view) {
    const bool onbox = class_is_box(object_class(target)) != 0;
    if (!onbox && !jpatcher_is_patcher(target))
        return;
    auto* const patcher = (_jpatcher*)(onbox ? jbox_get_patcher(target) : target);
    void* const controller = patcher ? jpatcher_get_controller(patcher) : nullptr;
    if (!controller)
        return;
    jpatchercontroller_setpatcherview(controller, view);
    // Making the box and connecting it fall into one transaction, and the view is set for just as
    // long.
    jpatchercontroller_begintransaction_localized(controller, "insertobject"_sym);
    // For an attribute `bgcolor` the text is `bgcolor $1`, if mayquote leaves the name alone.
    _jbox* const box =
        make_message(controller, patcher, std::string(mayquote(row->name->name)) + " $1");
    if (box && onbox)
        jpatchercontroller_connectobjects(controller, box, 0, target, 0, nullptr);
    jpatchercontroller_endtransaction(controller);
    jpatchercontroller_setpatcherview(controller, nullptr);
}

// --- Life

attreditor* attreditor_new(jinspector* x, objectlist* list, symbol* name, bool objectlevel) {
    main_thread_only();
    void* const first = objectlist_getfirst(list);
    void* const attribute = first ? object_attr_get(first, name) : nullptr;
    // No objects, or a first one without the attribute, gives no row, so callers have to expect
    // null.
    auto* const row = attribute ? (attreditor*)object_alloc(s_class) : nullptr;
    if (!row)
        return nullptr;
    row->inspector = x;
    row->list = list;
    row->name = name;
    row->label = object_attr_getlabel(first, name);
    row->dragrole = "attribute"_sym;
    row->order =
        object_attr_get(attribute, "order"_sym) ? object_attr_getlong(attribute, "order"_sym) : 0;
    row->revert = new std::vector<atom>;
    row->objectlevel = objectlevel;
    // `revert` and `hasprototype` speak for one object. With several, `revert` stays empty and
    // attreditor_changed says no.
    if (objectlist_count(list) == 1) {
        attreditor_keepvalue(row);
        row->hasprototype =
            dictionary_hasentry(dictionary_prototypefromclass(object_class(first)), name) != 0;
    }
    // The name `varname` counts as basic whatever the objects say.
    row->basic = objectlist_attr_allbasic(list, name) || name == "varname"_sym;
    row->boxattribute = objectlist_attr_alljboxattr(list, name) != 0;
    return row;
}

static void attreditor_free(attreditor* row) {
    if (row->revert)
        forget_value(row);
    delete row->revert;
}

void attreditor_initclass() {
    main_thread_only();
    if (s_class)
        return;
    zubclass* const c =
        class_new("attreditor", nullptr, (method)attreditor_free, sizeof(attreditor), nullptr, 0);
    class_obexoffset_set(c, offsetof(attreditor, obex));
    class_addrow(c,
                 {.name = "dragrole", .type = "symbol", .offset = offsetof(attreditor, dragrole)});
    const messagerow messages[] = {
        {"getname", (method)attreditor_getname},
        {"getmsgname", (method)attreditor_getmsgname},
        {"getformat", (method)attreditor_getformat},
        {"getcurrentvalue", (method)attreditor_getcurrentvalue},
        {"getrevertvalues", (method)attreditor_getrevertvalues},
        {"getfirstobject", (method)attreditor_getfirstobject},
        {"candrag", (method)attreditor_candrag},
        {"sendboxattr", (method)attreditor_sendboxattr},
        {"selectdropped", (method)attreditor_selectdropped},
        {"dropaction", (method)attreditor_dropaction},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

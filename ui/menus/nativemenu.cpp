#include "ui/menus/nativemenu.h"

#include "kernel/object/symbol_literal.h"
#include "ui/menus/ZubMenuModel.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/stringutil.h"

#include <cstddef>

static zubclass* s_class;

constexpr long text_size = 2048;

_jm* jm_entry(const _jm* menu, long index) {
    return menu && index >= 1 && index <= (long)menu->items->size() ? (*menu->items)[index - 1]
                                                                    : nullptr;
}

static _jm* make(const char* title) {
    auto* const x = (_jm*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->items = new std::vector<_jm*>;
    x->title = gensym(title ? title : "");
    x->enabled = 1;
    return x;
}

_jm* jm_new(long, const char* title) {
    jm_initclass();
    jm_getzubmenubarmodel();
    return make(title);
}

void jm_delete(_jm* menu) {
    if (menu)
        object_free(menu);
}

static void jm_free(_jm* x) {
    jm_deleteallitems(x);
    delete x->items;
}

void jm_appenditem(_jm* menu, const char* text) {
    if (_jm* const entry = menu ? make(text) : nullptr)
        menu->items->push_back(entry);
}

void jm_appendseparator(_jm* menu) {
    if (_jm* const entry = menu ? make("") : nullptr) {
        entry->separator = 1;
        menu->items->push_back(entry);
    }
}

long jm_itemcount(_jm* menu) {
    return menu ? (long)menu->items->size() : 0;
}

void jm_deleteallitems(_jm* menu) {
    if (!menu)
        return;
    for (_jm* const entry : *menu->items)
        object_free(entry);
    menu->items->clear();
}

void jm_deleteitem(_jm* menu, long index) {
    if (_jm* const entry = jm_entry(menu, index)) {
        menu->items->erase(menu->items->begin() + index - 1);
        object_free(entry);
    }
}

void jm_setitem(_jm* menu, long index, long enabled) {
    if (_jm* const entry = jm_entry(menu, index))
        entry->enabled = enabled != 0;
}

void jm_checkitem(_jm* menu, long index, long checked) {
    if (_jm* const entry = jm_entry(menu, index))
        entry->checked = checked != 0;
}

void jm_getcheck(_jm* menu, long index, long* checked) {
    const _jm* const entry = jm_entry(menu, index);
    *checked = entry ? entry->checked : 0;
}

void jm_setheader(_jm* menu, long index, long header) {
    if (_jm* const entry = jm_entry(menu, index))
        entry->header = header != 0;
}

void jm_settext(_jm* menu, long index, const char* text) {
    if (_jm* const entry = jm_entry(menu, index))
        entry->title = gensym(text ? text : "");
}

void jm_gettext(_jm* menu, long index, char* text) {
    const _jm* const entry = jm_entry(menu, index);
    strncpy_zero(text, entry ? entry->title->name : "", text_size);
}

void jm_gettitle(_jm* menu, char* text) {
    strncpy_zero(text, menu ? menu->title->name : "", text_size);
}

void jm_setcmdid(_jm* menu, long index, long id) {
    if (_jm* const entry = jm_entry(menu, index))
        entry->id = id;
}

long jm_getid(_jm* entry) {
    return entry ? entry->id : 0;
}

void jm_assignsubmenu(_jm* menu, long index, _jm* submenu) {
    _jm* const entry = jm_entry(menu, index);
    if (!entry || entry->submenu == submenu)
        return;
    if (entry->submenu)
        object_detach_byptr(entry, entry->submenu);
    entry->submenu = submenu;
    if (submenu)
        object_attach_byptr_register(entry, submenu, "nobox"_sym);
}

static void jm_notify(_jm* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym && sender == x->submenu)
        x->submenu = nullptr;
}

void jm_setreference(_jm* menu, uint32_t kind, void* x) {
    if (!menu)
        return;
    menu->reference = (object*)x;
    menu->referencekind = x ? kind : 0;
}

void* jm_getreference(_jm* menu, uint32_t kind) {
    return menu && menu->referencekind == kind ? menu->reference : nullptr;
}

long jm_gethelp() {
    return -1;
}

void jm_copyitems() {
}

void jm_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        class_new("_jm", (method)jm_new, (method)jm_free, sizeof(_jm), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_jm, obex));
    class_addmethod(c, (method)jm_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

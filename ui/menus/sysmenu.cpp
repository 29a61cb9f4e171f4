// Plain menus as boxes and plug-ins make them: thin calls of the native menus.
#include "kernel/object/symbol_literal.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/userinterface.h"
#include "zub/menu.h"
#include "zub/typedmess.h"

#include <cctype>
#include <cstring>
#include <string>

void sysmenu_init() {
}

void sysmenu_shutdown() {
    jm_shutdown();
}

void sysmenu_update() {
    jm_update();
}

// The first argument is ignored.
_jm* sysmenu_new(long, const char* title) {
    return jm_new(0, title);
}

void sysmenu_dispose(_jm* menu) {
    jm_delete(menu);
}

void sysmenu_appendseparator(_jm* menu) {
    jm_appendseparator(menu);
}

// The text goes on as it stands; the padding of sysmenu_processitemtext is not applied.
void sysmenu_appendrawitem(_jm* menu, const char* text) {
    jm_appenditem(menu, text);
}

// Text that ends in a slash and one character, such as "Open/O", goes whole to jm_appenditem.
// "1/4" has the slash in the same place, but its leading digit marks it as plain text.
void sysmenu_appenditem(_jm* menu, const char* text) {
    const size_t length = strlen(text);
    // The length is tested first, as a shorter text has no last character but one. The cast is
    // needed because isdigit is undefined for negative characters.
    if (length >= 2 && text[length - 2] == '/' && !isdigit((unsigned char)*text)) {
        jm_appenditem(menu, text);
        return;
    }
    // Plain text is set in a second step, over a placeholder. Items count from 1, so the count
    // after appending is the number of the new item.
    jm_appenditem(menu, "C");
    sysmenu_processitemtext(menu, jm_itemcount(menu), text);
}

// "-" marks separators elsewhere: a blank keeps longer texts that begin with it, and empty ones,
// from being taken for one.
void sysmenu_processitemtext(_jm* menu, long item, const char* text) {
    // "-3" becomes " -3" and "" becomes " ", while a lone "-" stays as it is.
    const bool padded = !*text || (*text == '-' && text[1]);
    // The padded string is a temporary that lives until the call returns, so its characters must
    // not be kept beyond it.
    jm_settext(menu, item, padded ? (std::string(" ") + text).c_str() : text);
}

long sysmenu_itemcount(_jm* menu) {
    return jm_itemcount(menu);
}

void sysmenu_deleteallitems(_jm* menu) {
    jm_deleteallitems(menu);
}

void sysmenu_deleteitem(_jm* menu, long item) {
    jm_deleteitem(menu, item);
}

void sysmenu_setitem(_jm* menu, long item, long enabled) {
    jm_setitem(menu, item, enabled);
}

void sysmenu_checkitem(_jm* menu, long item, long checked) {
    jm_checkitem(menu, item, checked);
}

void sysmenu_getcheck(_jm* menu, long item, long* checked) {
    jm_getcheck(menu, item, checked);
}

void sysmenu_setheader(_jm* menu, long item, long header) {
    jm_setheader(menu, item, header);
}

void sysmenu_settext(_jm* menu, long item, const char* text) {
    jm_settext(menu, item, text);
}

void sysmenu_gettext(_jm* menu, long item, char* text) {
    jm_gettext(menu, item, text);
}

void sysmenu_gettitle(_jm* menu, char* title) {
    jm_gettitle(menu, title);
}

long sysmenu_getid(_jm* item) {
    return jm_getid(item);
}

void sysmenu_assignsubmenu(_jm* menu, long item, _jm* submenu) {
    jm_assignsubmenu(menu, item, submenu);
}

void sysmenu_cmdid_set(_jm* menu, long item, long id) {
    jm_setcmdid(menu, item, id);
}

// Accepted and ignored.
void sysmenu_cmdid_seticonindex(long, long) {
}

void sysmenu_setreference(_jm* menu, uint32_t kind, void* x) {
    jm_setreference(menu, kind, x);
}

void* sysmenu_getreference(_jm* menu, uint32_t kind) {
    return jm_getreference(menu, kind);
}

// Kinds other than 1 and 2 are dropped, which leaves the keys of the command as they were. The
// shortcut belongs to the command's ID, so the menu plays no part.
void sysmenu_setshortcut(_jm*, long id, long, long kind, long key, long modifiers, long function) {
    if (kind == 1 || kind == 2)
        jm_setshortcut(0, id, kind, key, modifiers, function);
}

// Mind the order: jm_popup takes y before x. Without a top window the menu opens with a null
// owner.
long sysmenu_cmdid_popup(_jm* menu, long x, long y, long) {
    void* const window = interface_gettopwindow();
    return jm_popup(menu, window ? object_method(window, "getsyswind"_sym) : nullptr, y, x);
}

void sysmenu_setcmd() {
}

void sysmenu_copyitems() {
    jm_copyitems();
}

long sysmenu_gethelp() {
    return jm_gethelp();
}

void sysmenu_insert(_jm* menu, long position) {
    jm_insertmenu(menu, position);
}

// The position is ignored: -1 is passed whatever the caller asks for.
void sysmenu_insertsubmenu(_jm* menu, long) {
    jm_insertmenu(menu, -1);
}

void* sysmenu_getbar() {
    return jm_getbar();
}

// The pointer must come from a ZubMenuModel, as the cast checks nothing; the same holds for
// sysmenu_destroybar.
void sysmenu_setbar(void* model) {
    jm_setbar((ZubMenuModel*)model);
}

void sysmenu_clearbar() {
    jm_setbar(nullptr);
}

void sysmenu_destroybar(void* model) {
    jm_destroybar((ZubMenuModel*)model);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

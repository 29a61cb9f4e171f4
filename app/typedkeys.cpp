/*
 * Passes each key on in two ways: as a notification from one global object, and as numbers through
 * outlets that all boxes of a class share. Key-down and key-up have a message name and a set of
 * four outlets each, but go through the same two helpers. The notification comes first and does
 * not depend on any box. global_eventnotifier_init has to run before keys can be notified; until
 * then that part is skipped.
 */
#include "app/typedkeys.h"

#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "zub/class.h"
#include "zub/debughooks.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"

static zubclass* s_notifier_class;
static void* s_notifier;

static void* notifier_new() {
    return object_alloc(s_notifier_class);
}

// May be called again: the class and the object are each made once, and 1 is returned when both
// exist and the symbol is bound.
long global_eventnotifier_init() {
    symbol* const name = "##eventnotifier##"_sym;
    if (s_notifier_class && s_notifier && name->thing)
        return 1;
    if (!s_notifier_class) {
        s_notifier_class = class_new("##global_eventnotifier##", (method)notifier_new, nullptr,
                                     sizeof(object), nullptr, 0);
        class_register("nobox"_sym, s_notifier_class);
    }
    if (!s_notifier_class || s_notifier)
        return 0;
    s_notifier = notifier_new();
    name->thing = s_notifier;
    return s_notifier != nullptr;
}

// The record is a local copy, so the pointer is good only during the notification.
static void notify(symbol* message, keyrecord key) {
    if (void* const notifier = "##eventnotifier##"_sym->thing)
        object_notify(notifier, message, &key);
}

// Translates bit by bit and drops bits that are not in the table. For example, 3 becomes 0x300,
// and 0x102 becomes 0x600.
static long old_modifiers(long modifiers) {
    constexpr struct {
        long now, old;
    } bits[] = {{1, 0x100}, {2, 0x200}, {0x100, 0x400}, {8, 0x800}, {4, 0x1000}};
    long old = 0;
    for (const auto& bit : bits)
        if (modifiers & bit.now)
            old |= bit.old;
    return old;
}

namespace {
struct keyoutlets { // of all boxes of one class; null until there is one
    outlet *key, *code, *modifiers, *keycode;
};
} // namespace

// Returns 0 if nothing is connected to the key outlet, else 1, even where nothing is sent.
static long send(const keyoutlets& to, const keyrecord& key) {
    if (!to.key || !to.key->connections) // the last box may have gone
        return 0;
    if (key.modifiers & 0x200)
        return 1;
    // The outlets fire in reverse order of the struct, so the character comes last, when the other
    // numbers have already arrived. A code of -1 or a character of 0 sends nothing.
    outlet_int(to.keycode, key.keycode);
    outlet_int(to.modifiers, old_modifiers(key.modifiers));
    if (key.code != -1)
        outlet_int(to.code, key.code);
    if (key.character)
        outlet_int(to.key, key.character);
    return 1;
}

long zub_unicodekeydown(long character, long code, long modifiers, long keycode) {
    return zub_unicodekeydown_flags(character, code, modifiers, keycode, 0);
}

long zub_unicodekeydown_flags(long character, long code, long modifiers, long keycode, long flags) {
    const keyrecord key{character, code, modifiers, keycode};
    notify("key"_sym, key);
    // With this bit set, listeners are notified but the boxes stay silent, and the key counts as
    // taken.
    if (flags & 1)
        return 1;
    return send({g_key_keyout, g_key_codeout, g_key_modout, g_key_picodeout}, key);
}

long zub_unicodekeyup(long character, long code, long modifiers, long keycode) {
    const keyrecord key{character, code, modifiers, keycode};
    notify("keyup"_sym, key);
    return send({g_keyup_keyout, g_keyup_codeout, g_keyup_modout, g_keyup_picodeout}, key);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// "key" and "keyup": all of them hear every key, through outlets that they share.
#include "objects/key.h"

#include "kernel/checks.h"
#include "kernel/object/classic.h"
#include "kernel/object/patcheraround.h"
#include "objects/builtin.h"
#include "objects/object_class.h"
#include "zub/attr.h"
#include "zub/connection.h"
#include "zub/jpatcher.h"

#include <iterator>

// Joins the four outlets of each box to four feeding outlets that all boxes of its kind share, so
// that one send through a feed reaches them all. The template parameter direction picks the row of
// feeds and the class, which lets "key" and "keyup" run the same code. key_new makes a feed when
// it first needs one, and key_free takes the box's outlets off again. key_islistening reads the
// connections of one feed to find the boxes of a document.
outlet* g_key_keyout;
outlet* g_key_codeout;
outlet* g_key_modout;
outlet* g_key_picodeout;
outlet* g_keyup_keyout;
outlet* g_keyup_codeout;
outlet* g_keyup_modout;
outlet* g_keyup_picodeout;

struct key {
    object ob;
    // Filled only after outlet_add has succeeded, so key_free takes off just what was joined.
    outlet* outlets[4]; // from the left
};

enum { DOWN, UP };

// For the outlets in their order.
static outlet** const feeds[][4] = {
    {&g_key_keyout, &g_key_codeout, &g_key_modout, &g_key_picodeout},
    {&g_keyup_keyout, &g_keyup_codeout, &g_keyup_modout, &g_keyup_picodeout},
};

template <int direction> static zubclass* s_class;

// The feeds outlive the box. An outlet left in their lists would be sent to after its box is gone.
template <int direction> static void key_free(key* x) {
    for (int i = 0; i < 4; ++i)
        if (x->outlets[i])
            outlet_rm(*feeds[direction][i], x->outlets[i]);
}

template <int direction> static void* key_new() {
    auto* x = (key*)object_alloc(s_class<direction>);
    if (!x)
        return nullptr;
    // New outlets go to the left of those already there, so counting down from 3 puts index 0
    // leftmost.
    for (int i = 4; i-- > 0;) {
        outlet*& feed = *feeds[direction][i];
        // Made without an owner, as it must not go away with the box that happened to come first.
        if (!feed)
            feed = intout(nullptr);
        outlet* out = intout(x);
        if (feed && out && !outlet_add(feed, out))
            x->outlets[i] = out;
    }
    return x;
}

template <int direction> static void key_assist(key*, void*, long kind, long index, char* text) {
    static const char* const codes[] = {
        "ASCII Code of Key", "Platform-Specific Keyboard Code of Key", "Modifier Keys of Key",
        "Platform-Independent Keyboard Code of Key"};
    if (kind == ASSIST_OUTLET && index >= 0 && index < std::ssize(codes))
        write_answer(text, "%s %s", codes[index], direction == UP ? "Released" : "Pressed");
}

template <int direction> static void add_class(const char* name) {
    zubclass* c = class_new(name, (method)key_new<direction>, (method)key_free<direction>,
                            sizeof(key), nullptr, 0);
    class_addmethod(c, (method)method_true, "(keyboard)", ATYPE_CANT, 0);
    class_addmethod(c, (method)key_assist<direction>, "assist", ATYPE_CANT, 0);
    object_addattr_parse(class_getmethod_object(c, gensym("(keyboard)")), "documentable",
                         "long"_sym, 0, "1");
    class_setnoinlet(c);
    s_class<direction> = c;
    class_register("box"_sym, c);
}

// One feed is enough to look through, as key_new joins a box to all four. Top patchers are
// compared, so a "key" inside a subpatcher counts for the whole document. Before the first "key"
// is made the feed is null and the answer is false; "keyup" boxes don't count.
bool key_islistening(void* patcher) {
    const void* const top = jpatcher_get_toppatcher(patcher);
    for (const dll* c = g_key_keyout ? g_key_keyout->connections : nullptr; c; c = c->next)
        if (void* const around = c->target ? patcher_around(((outlet*)c->target)->owner) : nullptr)
            if (jpatcher_get_toppatcher(around) == top)
                return true;
    return false;
}

extern "C" void key_initclass() {
    main_thread_only();
    add_class<DOWN>("key");
}

extern "C" void keyup_initclass() {
    main_thread_only();
    add_class<UP>("keyup");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Gives tests a box class whose instances note every int that reaches them in one log shared by
 * the whole process, so that a test can read which boxes a message came to, and in what order. The
 * class is registered by the first test that is set up and serves all later ones. Boxes and cords
 * are made from JSON or atoms, ints are sent through an outlet, and the log is then taken out,
 * which also empties it. Cords are turned into plain text that a test can compare.
 */
#include "tests/patcher/support/textbox.h"

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"

#include <cstring>
#include <utility>

static zubclass* s_textbox_class;
static std::string s_arrived;

// Lines are parted by a newline with none at the end, as in "a int 1\nb in1 1". The id has to stay
// first, because sent_order() cuts each line at its first blank.
static void write_down(const _jbox* x, const char* message, long value) {
    if (!s_arrived.empty())
        s_arrived += '\n';
    s_arrived += std::string(x->id->name) + " " + message + " " + std::to_string(value);
}

static void* textbox_new(symbol*, long count, atom* atoms) {
    auto* x = (_jbox*)object_alloc(s_textbox_class);
    if (!x)
        return nullptr;
    // Anything but zero means that the box could not be set up, so the half-made object is freed
    // here and the creation fails.
    if (jbox_new(x, boxflag_drawfirstin | boxflag_growboth | boxflag_textfield | boxflag_textatoms,
                 count, atoms)) {
        object_free(x);
        return nullptr;
    }
    // The left inlet is the box itself, so an int there arrives as "int"; one at the inlet made by
    // intin arrives as "in1", which lets the log tell the two apart.
    x->firstin = &x->header;
    intin(x, 1);
    outlet_new(x, nullptr);
    outlet_new(x, nullptr);
    jbox_ready(x);
    return x;
}

void CordTest::SetUp() {
    PatcherTest::SetUp();
    // The class outlives a single test, so it is registered only once, while the setup of the base
    // runs each time.
    if (s_textbox_class)
        return;
    zubclass* c = class_new("textbox", (method)textbox_new, (method)jbox_free, sizeof(_jbox),
                            nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_textfield | boxflag_fontattr | boxflag_fixwidth);
    class_addmethod(
        c, (method) + [](_jbox* x, long value) { write_down(x, "int", value); }, "int", ATYPE_LONG,
        0);
    class_addmethod(
        c, (method) + [](_jbox* x, long value) { write_down(x, "in1", value); }, "in1", ATYPE_LONG,
        0);
    class_addmethod(
        c, (method) + [](_jbox* x, long value) { write_down(x, "errordismissed", value); },
        "errordismissed", ATYPE_CANT, 0);
    class_addmethod(c, (method)jbox_entertext, "enter", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_textbox_class = c;
}

void CordTest::TearDown() {
    canvas = nullptr;
    // Throws away what the test didn't read, or the next one would find it in its log.
    arrived();
    PatcherTest::TearDown();
}

// The text of more goes right in front of "id", so it has to be empty or end in a comma, such as
// "\"hidden\": 1, ".
_jbox* CordTest::new_textbox(_jpatcher* patcher, const char* id, double x, double y,
                             const char* more) {
    const std::string place = std::to_string(x) + ", " + std::to_string(y);
    return new_box(patcher,
                   ("{" + std::string(more) + "\"id\": \"" + id + "\", \"patching_rect\": [" +
                    place + ", 60.0, 20.0]}")
                       .c_str(),
                   "textbox");
}

_jpatchline* CordTest::connect(_jbox* from, long outlet, _jbox* to, long inlet) {
    atom atoms[5];
    // One end may be null, as the patcher is then taken from the other, but not both.
    atom_setobj(atoms, (from ? from : to)->patcher);
    atom_setobj(atoms + 1, from);
    atom_setlong(atoms + 2, outlet);
    atom_setobj(atoms + 3, to);
    atom_setlong(atoms + 4, inlet);
    return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, atoms);
}

_jpatchline* CordTest::new_cord(_jpatcher* patcher, const char* json) {
    _dictionary* d = parse(json);
    atom atoms[2];
    atom_setobj(atoms, patcher);
    atom_setobj(atoms + 1, d);
    auto* line = (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 2, atoms);
    object_free(d);
    return line;
}

std::string CordTest::arrived() {
    return std::exchange(s_arrived, {});
}

std::string CordTest::sent_order(_jbox* from, long outlet) {
    arrived();
    outlet_int(jbox_getoutlet(from, outlet), 1);
    std::string order;
    const std::string all = arrived();
    for (size_t start = 0; start < all.size();) {
        // The last line has no newline behind it, so find() gives npos and the size takes its
        // place. "b int 1\nc in1 1" becomes "b c", and a box reached twice is named twice.
        const size_t end = std::min(all.find('\n', start), all.size());
        order += (order.empty() ? "" : " ") + all.substr(start, all.find(' ', start) - start);
        start = end + 1;
    }
    return order;
}

std::string CordTest::json(_jpatchline* line) {
    _dictionary* d = dictionary_new();
    jpatchline_appendtodictionary(line, d);
    std::string text;
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(d, &count, &keys);
    for (long i = 0; i < count; ++i) {
        long n = 0;
        atom* atoms = nullptr;
        dictionary_getatoms(d, keys[i], &n, &atoms);
        // Room for 64 characters per atom and 64 more, so 192 for two atoms; the string is then
        // cut at the terminator.
        std::string values(64 * (size_t)n + 64, '\0');
        atoms_totext(values.data(), n, atoms);
        values.resize(strlen(values.c_str()));
        while (!values.empty() && values.back() == ' ')
            values.pop_back();
        text += (i ? ", " : "") + std::string(keys[i]->name) + " " + values;
    }
    dictionary_freekeys(d, count, keys);
    object_free(d);
    return text;
}

// Takes over the array of lines and frees it, so the caller can't use it afterwards. Two cords
// read like "a>b b>c", and a count of 0 gives an empty text.
std::string CordTest::ids(long count, atom* lines) {
    std::string text;
    for (long i = 0; i < count; ++i) {
        const auto* line = (_jpatchline*)lines[i].value.as_obj;
        text += (i ? " " : "") + std::string(line->box1->id->name) + ">" + line->box2->id->name;
    }
    if (lines)
        sysmem_freeptr(lines);
    return text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Makes an object that can own an edited text and keeps a record of what it is told. textowner_new
 * registers the class at its first call and ties each handler below to the name of a message.
 * Handlers for questions answer from the fields of the object, which a test sets beforehand, and
 * those for events add a line to its record. heard_by hands out that record and empties it, so
 * each call gives what came since the last one.
 */
#include "tests/ui/editors/support/owner.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"

#include <cstring>
#include <utility>

// The line break goes between entries, so the record neither begins nor ends with an empty line.
static void write_down(textowner* x, const std::string& what) {
    *x->heard += (x->heard->empty() ? "" : "\n") + what;
}

static void getsyntax(textowner* x, symbol** syntax) {
    *syntax = x->syntax;
}

static void edclose(textowner* x, char** text, long length, void*) {
    write_down(x, "edclose " + std::string(*text, (size_t)length));
}

static void* edsave(textowner* x, char** text, long length, const char* name, long) {
    // Nothing is written down unless the owner takes the text itself. A test that leaves this at 0
    // won't hear of the saving here, but through eddidsave.
    if (x->saves)
        write_down(x, "edsave " + std::string(name) + " " + std::string(*text, (size_t)length));
    return (void*)x->saves;
}

static void eddidsave(textowner* x, const char* name, long) {
    write_down(x, "eddidsave " + std::string(name));
}

static void okclose(textowner* x, char*, short* answer) {
    // Written before the answer is changed, so the record shows what was proposed.
    write_down(x, "okclose " + std::to_string(*answer));
    if (x->okclose >= 0)
        *answer = x->okclose;
}

static long taketext(textowner* x) {
    write_down(x, "taketext");
    return 0; // nothing against it
}

// Gives out the object's own buffer, not a copy, so the text is good as long as the object lives
// and changes with the field.
static void geterrorstatus(textowner* x, const char** text) {
    *text = x->errorstatus;
}

static void selectline(textowner* x, long line) {
    write_down(x, "selectline " + std::to_string(line));
}

static void finddoneclicked(textowner* x) {
    write_down(x, "finddoneclicked");
}

static void compile(textowner* x) {
    write_down(x, "compile");
}

static long command(textowner* x, symbol* name, long, atom*, atom* result) {
    write_down(x, name->name);
    // The result is touched just for the command that the test named. For others it stays as the
    // caller prepared it, and the return value is 0 either way.
    if (name == x->takesover)
        atom_setlong(result, 1);
    return 0;
}

textowner* textowner_new() {
    // A static, so that the class is registered once however many owners are made.
    static zubclass* const owners = [] {
        zubclass* const c = class_new(
            "textowner", nullptr, (method) + [](textowner* x) { delete x->heard; },
            sizeof(textowner), nullptr, 0);
        class_obexoffset_set(c, offsetof(textowner, obex));
        class_addattr(c, attr_offset_new("dirty", "char"_sym, 0, nullptr, nullptr,
                                         offsetof(textowner, dirty)));
        class_addattr(c, attr_offset_new("syntax", "symbol"_sym, 0, nullptr, nullptr,
                                         offsetof(textowner, syntax)));
        const messagerow messages[] = {
            {"getsyntax", (method)getsyntax},   {"edclose", (method)edclose},
            {"edsave", (method)edsave},         {"eddidsave", (method)eddidsave},
            {"okclose", (method)okclose},       {"geterrorstatus", (method)geterrorstatus},
            {"selectline", (method)selectline}, {"finddoneclicked", (method)finddoneclicked},
            {"compile", (method)compile},       {"taketext", (method)taketext},
        };
        class_addmessages(c, messages);
        // One handler serves the three, since it is given the name it was called by.
        for (const char* name : {"paste", "undo", "selectall"})
            class_addmethod(c, (method)command, name, ATYPE_GIMMEBACK, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const x = (textowner*)object_alloc(owners);
    x->heard = new std::string;
    // 0 would be an answer to okclose, so -1 has to be set for "as it was".
    x->okclose = -1;
    return x;
}

std::string heard_by(textowner* x) {
    return std::exchange(*x->heard, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

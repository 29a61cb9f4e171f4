// The line of text that tells what an inlet or outlet is for.

#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxes/box.h"
#include "patcher/names/description.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

// Composes the text that is shown for one inlet or outlet of a box. assist_getstring lets the
// object's own "assist" method speak first and sets the names of the box before its answer;
// without such a method it describes the port by its number, its type or the messages that it
// takes. Lines are built as strings and cut by put, so the caller's buffer must have room for this
// many bytes.
constexpr long text_size = 512;

// A line of 512 bytes or more is cut to 511 at most, and at the end of a whole character, so that
// the closing zero fits. The line may be made from the text already in the buffer, as it is a
// string of its own by the time it is copied.
static void put(char* text, const std::string& line) {
    long length = (long)line.size();
    if (length >= text_size)
        length = whole_characters(line.c_str(), text_size - 1);
    memcpy(text, line.data(), length);
    text[length] = 0;
}

static std::string name_of(const _jbox* x) {
    return x->varname ? x->varname->name : "";
}

// "ft1" and "in1" stand for other inlets.
static bool belongs_to_first_inlet(const messlist& m) {
    const char* const name = m.selector->name;
    // The third character decides: "in1" and "ft2" are left out, but "int" stays, because "t" is
    // no digit.
    const bool other =
        (!strncmp(name, "ft", 2) || !strncmp(name, "in", 2)) && name[2] >= '0' && name[2] <= '9';
    return m.types[0] != ATYPE_CANT && m.selector != "preset"_sym && !other;
}

static std::string list_messages(const zubclass* c) {
    std::string list;
    int count = 0;
    // The entry at index 0 is passed over, and one without a selector ends the table.
    for (const messlist* m = c->messages + 1; m->selector; ++m) {
        if (!belongs_to_first_inlet(*m))
            continue;
        list += (count ? "," : "") + std::string(m->selector->name);
        // The fourth name closes the list, as in "(bang,int,float,list...)".
        if (++count == 4)
            return "(" + list + "...)";
    }
    return count ? "(" + list + ")" : "";
}

static std::string describe_inlet(_jbox* x, long index) {
    if (index > 0) {
        const inlet* port = x->header.inlets;
        // The list begins with the inlet of index 1, so index 1 takes no step and index 3 takes
        // two. If the list is too short, port becomes null and the type is left out.
        for (long i = 1; port && i < index; ++i)
            port = port->next;
        const std::string type =
            port && port->accepted ? "(" + std::string(port->accepted->name) + ")" : "";
        return "inlet " + std::to_string(index + 1) + " " + type;
    }
    const bool unknown = // what messages it takes
        x->bogus || jpatcher_is_patcher(x) || object_classname(x) == "patcher"_sym;
    const std::string messages = unknown ? "" : list_messages(object_class(x));
    return "inlet 1" + (messages.empty() ? "" : " " + messages);
}

static std::string describe_outlet(_jbox* x, long index) {
    const outlet* const port = jbox_getoutlet(x, index);
    const std::string type = port && port->type ? "(" + std::string(port->type->name) + ")" : "";
    return "outlet " + std::to_string(index + 1) + " " + type;
}

static bool shows_prefix(void* x) {
    return !jpatcher_is_patcher(x) || object_attr_getchar(x, "assistshowspatchername"_sym);
}

void assist_getstring(_jbox* x, long kind, long index, char* text, char* cold) {
    *text = 0;
    // Without an object the text is empty and cold keeps what the caller had in it.
    if (!x || !x->firstin)
        return;
    const std::string description = jbox_getshownname(x), name = name_of(x);
    if (const method assist = zgetfn(x->firstin, "assist"_sym)) {
        assist(x->firstin, x, kind, index, text);
        // Ends the text within the buffer, whatever the object's method wrote at its last place.
        text[text_size - 1] = 0;
        // A patcher may ask for its name to be left out, but if it gave no text the name is shown
        // all the same. With both names the result looks like "name (varname): text".
        if ((shows_prefix(x->firstin) || !*text) && !description.empty())
            put(text, description + (name.empty() ? "" : " (" + name + ")") + ": " + text);
        // For an outlet, cold is not written at all on this path.
        if (kind != ASSIST_INLET)
            return;
        *cold = 0;
        if (const method info = zgetfn(x->firstin, "inletinfo"_sym))
            info(x->firstin, x, index, cold);
        return;
    }
    const std::string prefix = description + " " + (name.empty() ? "" : "(" + name + ") ");
    if (kind == ASSIST_INLET)
        put(text, prefix + describe_inlet(x, index));
    else if (!description.empty())
        put(text, prefix + describe_outlet(x, index));
    *cold = 0;
}

// A patcher marks no inlet as cold.
extern "C" void jpatcher_inletinfo() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What goes through inlets, outlets and buses while cords come and go.
#include "tests/support/callstory.h"
#include "zub/atom.h"
#include "zub/bus.h"
#include "zub/inlet.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

namespace {

using MessagingStories = CallStory;

// Each outlet adds its type name, or "any" where the type is null, then " off" if it is disabled,
// then "+" for one cord or "++" for more. An int outlet with one cord, followed by a disabled one
// with neither type nor cord, reads "outlets int+ any off".
std::string text_of(receiver* x) { // its outlets and where they lead
    std::string all = std::to_string(inlet_count(x)) + " inlets, outlets";
    for (long i = 0; i < outlet_count(x); ++i) {
        outlet* const each = outlet_nth(x, i);
        all += std::string(" ") + (each->type ? each->type->name : "any") +
               (each->flags & OUTLET_DISABLED ? " off" : "");
        all += outlet_get(each) ? outlet_hasmultipleconnections(each) ? "++" : "+" : "";
    }
    return all;
}
// Inlet 0 is the receiver itself, and a number out of range falls back to it too: with three
// inlets, 1 and 2 give inlets of their own, while 0, 3 and -1 give x.
void* end_of(receiver* x, long in) {
    return in > 0 && in < inlet_count(x) ? inlet_nth(x, in) : x;
}

} // namespace

// ADD(through_int) becomes add("through_int", through_int), so the word in a story is the
// function's own name.
#define ADD(function) add(#function, function)

TEST_F(MessagingStories, OfCords) {
    through_initclass();
    shows<receiver>(text_of);
    make(
        "box", +[](long kind, const char* called) {
            return receiver_new(called, (Understands)(kind & 3));
        });
    make(
        "bus", +[](symbol* called) { return through_new(called); },
        [](void* x) { through_detach((through*)x); });
    add(
        "inlet", +[](receiver* x, long kind) {
            const char* const kinds[] = {nullptr, "int", "float", "list"};
            // The mask keeps the index within the four entries: 2 and 6 both pass "float" twice,
            // and 0 passes null for both names.
            inlet4(x, x, kinds[kind & 3], kinds[kind & 3]);
        });
    add(
        "outlet", +[](receiver* x, const char* type) {
            // A story can't write a null type, so it says "any", the same word text_of shows for
            // it.
            outlet_new(x, std::string(type) == "any" ? nullptr : type);
        });
    add(
        "last", +[](receiver* x, symbol* type) { outlet_append(x, nullptr, type); });
    add(
        "remove", +[](receiver* x, long out) { outlet_delete(outlet_nth(x, out)); });
    add(
        "less", +[](receiver* x, long in) {
            // The range is checked here and not left to end_of, which would hand the box itself to
            // inlet_delete for 0 or a wrong number.
            if (in > 0 && in < inlet_count(x))
                inlet_delete(inlet_nth(x, in));
        });
    add(
        "connect", +[](receiver* from, long out, receiver* to, long in) {
            return outlet_add(outlet_nth(from, out), end_of(to, in));
        });
    add(
        "disconnect", +[](receiver* from, long out, receiver* to, long in) {
            outlet_rm(outlet_nth(from, out), end_of(to, in));
        });
    add(
        "order", +[](receiver* from, long out, receiver* to, long in) {
            return outlet_getorder(outlet_nth(from, out), end_of(to, in));
        });
    add(
        "enable", +[](receiver* x, long out, long on) {
            if (outlet* const each = outlet_nth(x, out))
                outlet_enable(each, (short)on);
        });
    add(
        "bang", +[](receiver* x, long out) { return outlet_bang(outlet_nth(x, out)); });
    add(
        "int",
        +[](receiver* x, long out, long value) { return outlet_int(outlet_nth(x, out), value); });
    add(
        "float", +[](receiver* x, long out, double value) {
            return outlet_float(outlet_nth(x, out), value);
        });
    add(
        "atoms", +[](receiver* x, long out, long count, atom* atoms) {
            // The count is cut to a short, so 32768 in a story arrives as -32768.
            return outlet_atoms(outlet_nth(x, out), (short)count, atoms);
        });
    add(
        "anything", +[](receiver* x, long out, symbol* selector, long count, atom* atoms) {
            return outlet_anything(outlet_nth(x, out), selector, (short)count, atoms);
        });
    // At its next message it loses a cord, and sends through the outlet itself.
    add(
        "react", +[](receiver* x, long out) {
            receiver_react(x, [=] {
                // The reaction is taken off before anything is sent; otherwise a loop of cords
                // that brings 77 back to x would start it again.
                receiver_react(x, nullptr);
                if (outlet* const each = outlet_nth(x, out)) {
                    // The message that set this off may still be on its way through the same
                    // outlet while the cord goes.
                    outlet_rm(each, outlet_get(each));
                    outlet_int(each, 77);
                }
            });
        });
    add(
        "cache", +[](long on) { g_outlet_switches.on.cache = (char)on; });
    add(
        "kept", +[](receiver* x, long out) {
            symbol* selector = nullptr;
            long count = 0;
            atom* atoms = nullptr;
            uint64_t number = 0;
            outlet* const from = outlet_nth(x, out);
            // Without an outlet the values set above stay as they are, and the answer begins with
            // "none".
            const long more =
                from ? outlet_cache_getdata(from, &selector, &count, &atoms, &number) : 0;
            const std::string all = (selector ? selector->name : "none") +
                                    (" " + describe(count, atoms)) + (more ? " and more" : "");
            // The atoms belong to the caller, and may go only now that describe has turned them
            // into text.
            sysmem_freeptr(atoms);
            return gensym(all.c_str());
        });
    add(
        "listen", +[](through* bus, receiver* x) { return through_add(bus, nullptr, x); });
    add(
        "leave", +[](through* bus, receiver* x) { through_rm(bus, nullptr, x); });
    ADD(through_bang);
    ADD(through_int);
    ADD(through_float);
    ADD(through_list);
    ADD(through_anything);
    // The cache switch is global, so it goes back to 0 for the tests that follow.
    ended = [] { g_outlet_switches.on.cache = 0; };
    // This comes last, when the words a story may use have their functions.
    tell("tests/kernel/messaging/stories/cords.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

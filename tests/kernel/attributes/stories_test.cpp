// What attributes hold and who hears of them, when many calls change the same objects.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/registry.h"
#include "kernel/object/watch.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/callstory.h"
#include "zub/atom.h"
#include "zub/attributes.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstring>

namespace {

// Plays calls on attributes and the registry over a shared set of objects. The test hands over
// makers, calls and a function that puts an object into words, and tell then runs the story.
class AttributeStories : public CallStory {
protected:
    void SetUp() override {
        CallStory::SetUp();
        present = this;
    }
    // The calls are lambdas turned into plain function pointers, which cannot capture anything.
    // This pointer is how they reach the running fixture, so SetUp must set it before a story
    // starts.
    static inline AttributeStories* present;
};

// Whoever else keeps it.
void end(void* x) {
    // Calls may have left any number of uses on the object, and each freeobject gives up one. The
    // watch tells when the object is really gone, as x itself must not be looked at after that.
    for (const ObjectWatch there(x); there;)
        freeobject(x);
}

// Puts a value into words, or gives "-" if it cannot be read, which keeps a missing attribute
// apart from an empty one. The atoms start as nullptr so that the getter allocates them, and they
// are freed here once described.
std::string read(void* x, symbol* name, bool frozen = false) {
    long count = 0;
    atom* atoms = nullptr;
    const long code = frozen ? object_attr_getvalueof_frozen(x, name, 1, &count, &atoms)
                             : object_attr_getvalueof(x, name, &count, &atoms);
    const std::string text = code ? "-" : describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

// All attributes, with what is known about them.
std::string text_of(thing* x) {
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    // Sorts by the text of the names. Sorting by pointer would follow the addresses of the
    // symbols, and the story would change from run to run.
    std::sort(names, names + count,
              [](symbol* a, symbol* b) { return strcmp(a->name, b->name) < 0; });
    std::string all;
    for (long i = 0; i < count; ++i) {
        // An attribute is an object with attributes of its own, so read works on it as well and
        // gives its label or lower limit.
        void* const attribute = object_attr_get(x, names[i]);
        all += std::string(names[i]->name) + " " + read(x, names[i]);
        if (object_attr_getdisabled(x, names[i]))
            all += " disabled";
        if (const std::string frozen = read(x, names[i], true); frozen != "-")
            all += " frozen at " + frozen;
        // Leaves out what cannot be read and what reads as l0, which keeps the text to what stands
        // out.
        for (const char* each : {"invisible", "label", "min"})
            if (const std::string known = read(attribute, gensym(each));
                known != "-" && known != "l0")
                all += std::string(" ") + each + " " + known;
        if ((long)object_method(attribute, gensym("getflags")) & ATTR_FLAG_TOUCHED)
            all += " touched";
        all += "; ";
    }
    sysmem_freeptr(names);
    symbol *space = nullptr, *name = nullptr;
    if (!object_findregisteredbyptr(&space, &name, x) && name)
        all += std::string("named ") + name->name + " in " + space->name;
    return all;
}

} // namespace

// Takes the name in the story from the function itself, so the two cannot drift apart.
#define ADD(function) add(#function, function)

TEST_F(AttributeStories, OfObjects) {
    shows<thing>(text_of);
    // Takes the messages and empties g_heard in one step, so each is told once, with the call that
    // caused it.
    happened = [] {
        std::string all;
        for (const std::string& each : std::exchange(g_heard, {}))
            all += "hears " + each + "\n";
        return all;
    };
    prepare = [] { // classes remember what was set, also by other tests
        for (zubclass* const each : {thing_class(), other_thing_class()}) {
            thing* const x = thing_new(each);
            // The value of "list" lies in the class and not in the thing, so a passing thing of
            // each class is enough to empty it. Cleaning comes second, so that no mark of this
            // change stays behind.
            object_attr_setvalueof(x, gensym("list"), 0, nullptr);
            object_attr_cleanall(x);
            end(x);
        }
    };
    make(
        "thing", +[] { return thing_new(); }, end);
    make(
        "other", +[] { return thing_new(other_thing_class()); }, end);
    make(
        "clone", +[](thing* x) { return (thing*)object_clone(x); }, end);
    // The text goes through "%s", as a percent sign in it would otherwise be read as a format.
    make(
        "dictionary", +[](const char* text) { return dictionary_sprintf("%s", text); });
    ADD(object_attr_getlong);
    ADD(object_attr_setlong);
    ADD(object_attr_getfloat);
    ADD(object_attr_setfloat);
    ADD(object_attr_getsym);
    ADD(object_attr_setsym);
    ADD(object_attr_setchar);
    ADD(object_attr_setvalueof);
    ADD(object_attr_usercanset);
    ADD(object_attr_touch);
    ADD(object_attr_touch_parse);
    ADD(object_attr_cleanall);
    ADD(object_attr_getdisabled);
    ADD(object_attr_setdisabled);
    ADD(object_attr_setinvisible);
    ADD(object_attr_freeze);
    ADD(object_attr_setenumenabled);
    add("object_attr_getenumenabled", object_attr_getenumenabled, true);
    add("object_attr_readtyped", object_attr_readtyped, true);
    ADD(object_attr_enforcelocal);
    ADD(object_addattr_parse);
    ADD(object_attr_addattr_parse);
    ADD(object_attr_attr_setvalueof);
    ADD(object_deleteattr);
    ADD(attr_args_process);
    ADD(attr_args_dictionary);
    ADD(attr_dictionary_process);
    ADD(attr_dictionary_check);
    add(
        "clip", +[](thing* x, symbol* name, double min, double max, long way) {
            // Gives the thing its own attribute first. A filter on the class's attribute would act
            // on all other things of the class, too.
            if (object_attr_enforcelocal(x, name))
                return -1L;
            void* const attribute = object_attr_get(x, name);
            // The bits of way choose the limits: 1 clips at min, 2 at max and 3 at both when the
            // value is set. With 0 the filter works on reading instead, scales by 2 and uses both
            // limits.
            return way ? attr_addfilterset_clip(attribute, min, max, way & 1, way & 2)
                       : attr_addfilterget_clip_scale(attribute, 2, min, max, 1, 1);
        });
    add(
        "tell", +[](thing* x, symbol* selector, long count, atom* atoms) {
            return (long)object_method_typed(x, selector, count, atoms, nullptr);
        });
    add(
        "register", +[](symbol* space, symbol* name, thing* x) {
            object_retain(x); // as it may be given up for the one that has the name
            void* const holder = object_register(space, name, x);
            // An object the story has no name for can only be a copy made by the registry. Nobody
            // would free it later, so it ends here. If another known object had the name, the use
            // just gained is given back. If x itself is the holder, the extra use stays, and end
            // clears it away.
            const std::string who = present->called(holder);
            if (who == "something")
                end(holder); // a copy
            else if (holder != x)
                object_unregister(holder);
            return gensym(who.c_str());
        });
    ADD(object_unregister);
    ADD(object_findregistered);
    ADD(object_notify);
    ADD(object_attach);
    ADD(object_detach);
    ADD(object_attach_byptr);
    ADD(object_detach_byptr);
    ADD(object_attach_byptr_register);
    ADD(object_subscribe);
    ADD(object_unsubscribe);
    tell("tests/kernel/attributes/stories/objects.txt", false); // classes keep what was set
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

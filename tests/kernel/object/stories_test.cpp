// What objects carry and answer while many calls change them.
#include "kernel/object/watch.h"
#include "tests/support/callstory.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <array>
#include <cstring>

namespace {

// Gives a story two classes of objects whose methods write down the calls they get. The functions
// handed to the kernel are plain pointers that cannot capture, so they reach the fixture through
// present and leave their traces in said.
class ObjectStories : public CallStory {
protected:
    void SetUp() override {
        CallStory::SetUp();
        present = this;
        // Exchange leaves said empty, so what a call set off is told once and not again with the
        // next one.
        happened = [] { return said.empty() ? "" : "says " + std::exchange(said, {}) + "\n"; };
    }
    static inline ObjectStories* present;
    static inline std::string said;

    // Who answers, by the number of the function.
    template <int n> static long answer(void* x, long value) {
        // answer<7> called with 5 notes the object, 7 and 5 and returns 705, so both the trace and
        // the result name the function that ran.
        said += present->called(x) + " " + std::to_string(n) + " " + std::to_string(value) + ", ";
        return n * 100 + value;
    }
    static method answering(long n) {
        const method all[] = {(method)answer<1>, (method)answer<2>, (method)answer<3>};
        return all[n & 1];
    }
    // Both classes are made on the first call and kept in statics, so each is registered once
    // however many objects follow. base has to be made before sub, which refers to it. An odd
    // number picks sub, an even one base.
    static zubclass* type(long subclass) {
        static zubclass* const base = [] {
            zubclass* const made =
                class_new("storybase", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_addmethod(made, (method)answer<5>, "a", ATYPE_LONG, 0);
            class_addmethod(made, (method)answer<6>, "b", ATYPE_LONG, 0);
            class_register(common_sym(nobox), made);
            return made;
        }();
        static zubclass* const sub = [] {
            zubclass* const made =
                class_new("storysub", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_subclass(base, made);
            // b stands in both classes with different functions, so a 7 or a 6 in the answer tells
            // whose method was taken.
            class_addmethod(made, (method)answer<7>, "b", ATYPE_LONG, 0);
            class_addmethod(made, (method)answer<8>, "c", ATYPE_LONG, 0);
            class_register(common_sym(nobox), made);
            return made;
        }();
        return subclass & 1 ? sub : base;
    }
    struct handle {
        sysmem_handle bytes;
    };
};

} // namespace

#define ADD(function) add(#function, function)

TEST_F(ObjectStories, OfWhatTheyCarry) {
    shows<object>([](object* x) {
        std::string all;
        // Each name is asked for in three independent ways, as an entry, an attribute and a
        // method; one that is found in all of them shows three times.
        for (const char* each : {"a", "b", "c", "size", "list"}) {
            void* held = nullptr;
            if (!object_obex_lookup(x, gensym(each), &held))
                all += std::string(each) + "=" + present->called(held) + " ";
            if (object_attr_get(x, gensym(each)))
                all += std::string("@") + each + " " + describe(x, each) + " ";
            if (object_mess(x, gensym(each)))
                all += std::string(each) + "() ";
        }
        return all;
    });
    make(
        "thing", +[](long sub) { return (object*)object_alloc(type(sub)); });
    make(
        "clone", +[](object* x) { return (object*)object_clone(x); });
    ADD(object_obex_store);
    ADD(object_obex_storeflags);
    ADD(object_obex_lookup);
    ADD(object_obex_chuck);
    ADD(object_deletemethod);
    ADD(object_deleteattr);
    ADD(object_obex_needsschedpurge_set);
    ADD(object_obex_needsqueuepurge_set);
    // Adds to this one object and not to its class, so an object can get a b of its own beside the
    // b of its class.
    add(
        "ownmethod", +[](object* x, const char* name, long n) {
            return object_addmethod(x, answering(n), name, ATYPE_LONG, 0);
        });
    add(
        "attribute", +[](object* x, const char* name, long value) {
            void* const made = attribute_new(name, common_sym(long), 0, nullptr, nullptr);
            atom first;
            atom_setlong(&first, value);
            // The value is set while the attribute still stands alone, so the object carries it
            // from the moment the attribute is added.
            object_method(made, gensym("set"), nullptr, 1L, &first);
            return object_addattr(x, made);
        });
    // An odd number marks methods, an even one attributes. The mark is itself a new attribute with
    // the given name, which "marked" looks for later.
    add(
        "mark", +[](object* x, long methods, symbol* name) { // on what is added later
            return object_sticky(
                x, methods & 1 ? common_sym(sticky_method) : common_sym(sticky_attr), name,
                attribute_new(name->name, common_sym(long), 0, nullptr, nullptr));
        });
    add(
        "nomark", +[](object* x, long methods, symbol* name) {
            return object_sticky_clear(
                x, methods & 1 ? common_sym(sticky_method) : common_sym(sticky_attr), name);
        });
    // Adds 1 when the method's entry carries the mark and 2 when the attribute does, so 3 means
    // both. A name without entry or attribute counts as unmarked.
    add(
        "marked", +[](object* x, symbol* name, symbol* mark) {
            void* const entry = object_getmethod_object(x, name);
            void* const attribute = object_attr_get(x, name);
            return (long)(entry && object_attr_get(entry, mark) ? 1 : 0) +
                   (attribute && object_attr_get(attribute, mark) ? 2 : 0);
        });
    add(
        "typed", +[](object* x, symbol* selector, long count, atom* atoms) {
            atom result = {};
            const long code = object_method_typed(x, selector, count, atoms, &result);
            // Code and result go into one symbol, because a call answers with a single value; the
            // symbol stays when the temporary string is gone.
            return gensym((std::to_string(code) + " " + describe(1, &result)).c_str());
        });
    add(
        "call", +[](object* x, symbol* selector, long value) {
            return (long)object_method(x, selector, value);
        });
    add(
        "byreference", +[](object* x, symbol* selector, long value) {
            void* const reference = object_reference_new(x);
            const long answer = (long)object_method(reference, selector, value);
            object_free(reference);
            return answer;
        });
    ADD(object_attr_getlong);
    ADD(object_attr_setlong);
    // Memory.
    shows<handle>(
        [](handle* x) { return shown(std::string(*x->bytes, sysmem_handlesize(x->bytes))); });
    make(
        "handle",
        +[](const char* text) {
            // Starts empty and appends by strlen, so the handle has no closing zero until
            // "addtext" or "endtext" puts one there.
            auto* const x = new handle{sysmem_newhandle(0)};
            sysmem_ptrandhand(text, x->bytes, strlen(text));
            return x;
        },
        [](void* x) {
            sysmem_freehandle(((handle*)x)->bytes);
            delete (handle*)x;
        });
    add(
        "addbytes", +[](handle* x, const char* text) {
            return sysmem_ptrandhand(text, x->bytes, strlen(text));
        });
    add(
        "bytesbefore", +[](handle* x, const char* text) {
            return sysmem_ptrbeforehand(text, x->bytes, strlen(text));
        });
    add(
        "addtext",
        +[](handle* x, const char* text) { return sysmem_appendtextptrtohand(text, x->bytes); });
    add(
        "endtext", +[](handle* x) { return sysmem_nullterminatehandle(x->bytes); });
    add(
        "cut", +[](handle* x, long size) {
            const long now = (long)sysmem_handlesize(x->bytes);
            // Only shrinks: with 4 bytes, 9 is clamped to 4 and -1 to 0. Growing would show bytes
            // that no call has written.
            return sysmem_resizehandle(x->bytes, std::clamp(size, 0L, now));
        });
    tell("tests/kernel/object/stories/objects.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Checks that boxes can be described anew by dictionaries. One test registers a class with two
 * attributes, changes them on typed objects and reads the text that comes back. The other adds a
 * transform to the class of a box and calls it by its message. Either way the dictionary arrives
 * through a pointer and the test frees it.
 */
#include "tests/patcher/support/steps.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object_attr.h"
#include "zub/transforms.h"

#include <cstddef>

using Transforms = Edits;

struct motor {
    object header;
    void* obex;
    long speed;
    symbol* name;
};

// The name gets its default before the attributes are read, as a typed @name has to win over it.
static void* motor_new(symbol* classname, long count, atom* atoms) {
    auto* const x = (motor*)object_alloc(class_findbyname("box"_sym, classname));
    x->name = ps_;
    attr_args_process(x, (short)count, atoms);
    return x;
}

// What an object was told since it was typed goes into its text.
TEST_F(Transforms, TurnAttributesIntoArguments) {
    zubclass* const c =
        class_new("motor", (method)motor_new, nullptr, sizeof(motor), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(motor, obex));
    class_addattr(
        c, attr_offset_new("speed", "long"_sym, 0, nullptr, nullptr, offsetof(motor, speed)));
    class_addattr(
        c, attr_offset_new("name", "symbol"_sym, 0, nullptr, nullptr, offsetof(motor, name)));
    class_register("box"_sym, c);
    // In the second case neither the @ within user@host nor the one standing alone starts an
    // attribute, so both stay in the kept text.
    const struct {
        const char *id, *typed, *kept;
    } cases[] = {
        {"m", "motor 7 @speed 3 @name left", "motor 7"},
        {"n", "motor user@host @ 7  @speed 3 @name left", "motor user@host @ 7"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.typed);
        newobject_sprintf(p, "@zubclass newobj @id %s @text \"%s\"", each.id, each.typed);
        void* const made = jbox_get_object(box(each.id));
        // Both values differ from the typed 3 and left, so the expected text shows that the typed
        // attributes were replaced and not repeated. The space in "far left" is what calls for
        // quotes.
        object_attr_setlong(made, "speed"_sym, 5);
        object_attr_setsym(made, "name"_sym, "far left"_sym);
        _dictionary* d = nullptr;
        EXPECT_EQ(object_transform_changedattrs(box(each.id), nullptr, &d), 0);
        ASSERT_TRUE(d);
        EXPECT_EQ(::json(d), R"({"zubclass":"newobj","text":")" + std::string(each.kept) +
                                 R"( @speed 5 @name \"far left\""})");
        object_free(d);
    }
}

// The text given to class_addtransform becomes the dictionary: @zubclass and @fontsize turn into
// keys, and 20 into a number.
TEST_F(Transforms, DescribeAnotherBox) {
    make({"a"});
    class_addtransform(object_class(box("a")), nullptr, "tonote", nullptr, "Note",
                       "@zubclass comment @fontsize 20");
    _dictionary* d = nullptr;
    EXPECT_EQ((long)object_method(box("a"), "tonote"_sym, "tonote"_sym, &d), 0);
    ASSERT_TRUE(d);
    EXPECT_EQ(::json(d), R"({"zubclass":"comment","fontsize":20})");
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Tests how the "midi" and "key" sources turn stored names into readable ones and back, and how
 * MIDI events find the mappings meant for them. The names are asked from the registered sources
 * directly, while ports and pairs of controllers are tried with dials and sent events. The order
 * of events matters for pairs, because the upper half has to be remembered until the lower one
 * comes. The last test registers sources that lack a method and checks that they are turned away.
 */
#include "parameters/mapping/sources.h"
#include "tests/parameters/mapping/support/maps.h"
#include "zub/class.h"

using MapSources = Maps;

// Each name has to survive the way to the readable form and back. Channels are stored from 0 and
// shown from 1, and ports 1 to 26 are the letters a to z. The modifiers are added up: 1 is Cmd, 2
// Shift and 8 Alt, so 10 reads as Shift+Alt. For "Cmd+#" the stored 3 includes a Shift that isn't
// shown, since "#" already implies it.
TEST_F(MapSources, HaveNamesToReadAndToType) {
    const struct {
        const char *type, *stored, *readable;
    } cases[] = {
        {"midi", "7.ctrl.0.chan.midi", "CC#7/1"},
        {"midi", "7.ctrl.0.chan.1.port.midi", "CC#7/1/a"},
        {"midi", "7.ctrl14.15.chan.26.port.midi", "CC14#7/16/z"},
        {"midi", "60.note.319.chan.midi", "NOTE#60/320"},
        {"midi", "bend.15.chan.midi", "BEND/16"},
        {"midi", "bend.0.chan.3.port.midi", "BEND/1/c"},
        {"key", "0.modifiers.-2.code.key", "<space>"},
        {"key", "10.modifiers.-2.code.key", "Shift+Alt+<space>"},
        {"key", "1.modifiers.0.code.key", "Cmd+a"},
        {"key", "0.modifiers.-54.code.key", "<numpad_prevtrack>"},
        {"key", "0.modifiers.50.code.key", "`"},
        {"key", "0.modifiers.246.code.key", "ö"},
        {"key", "2.modifiers.3.code.key", "Shift+f"},
        {"key", "3.modifiers.20.code.key", "Cmd+#"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored);
        symbol* const type = gensym(c.type);
        const _parameter_map_source* const source = parameter_map_global_getsource(type);
        ASSERT_NE(source, nullptr);
        EXPECT_STREQ(parameter_map_readablesrcname_fromsrcname(type, gensym(c.stored))->name,
                     c.readable);
        symbol* const back = source->setreadablename(source->source, gensym(c.readable));
        ASSERT_NE(back, nullptr);
        EXPECT_STREQ(back->name, c.stored);
    }
}

// What is left out takes its default: "cc#7" means the first channel and no port. Upper and lower
// case don't matter except for the port letter. Controllers end at 127 and channels run from 1 to
// 320. In "Shift++" the last plus is the key itself, whereas "Cmd+" leaves no key and is refused.
TEST_F(MapSources, TakeShortNamesAndRefuseOthers) {
    const struct {
        const char *type, *typed, *stored; // null: it names nothing
    } cases[] = {
        {"midi", "cc#7", "7.ctrl.0.chan.midi"},
        {"midi", "bend", "bend.0.chan.midi"},
        {"midi", "CC#128", nullptr},
        {"midi", "CC#7/321", nullptr},
        {"midi", "CC#7/0", nullptr},
        {"midi", "CC#7/1/A", nullptr},
        {"midi", "CC#7/1/ab", nullptr},
        {"midi", "CC", nullptr},
        {"midi", "", nullptr},
        {"key", "shift+cmd+A", "3.modifiers.0.code.key"},
        {"key", "!", "2.modifiers.18.code.key"}, // Shift and 1
        {"key", "+", "2.modifiers.24.code.key"},
        {"key", "Shift++", "2.modifiers.24.code.key"},
        {"key", "<Enter>", "0.modifiers.-4.code.key"},
        {"key", "ab", nullptr},
        {"key", "Cmd+", nullptr},
        {"key", "", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.typed);
        const _parameter_map_source* const source = parameter_map_global_getsource(gensym(c.type));
        const symbol* const stored = source->setreadablename(source->source, gensym(c.typed));
        // Two null pointers count as equal here, so refused names need no check of their own.
        EXPECT_STREQ(stored ? stored->name : nullptr, c.stored);
    }
    // Older forms can still be read: 97 and 65 are the character codes of "a" and "A". What can't
    // be read is shown as it is.
    for (const char* old : {"97.char.key", "65.code.key", "nonsense", "0.modifiers.-99.code.key"})
        EXPECT_STREQ(parameter_map_readablesrcname_fromsrcname("key"_sym, gensym(old))->name,
                     !strcmp(old, "97.char.key")   ? "a"
                     : !strcmp(old, "65.code.key") ? "A"
                                                   : old);
}

// Ports have letters by themselves, and few people type them.
TEST_F(MapSources, NeedNoPort) {
    dial *const any = new_dial(p, {.name = "any"}), *const second = new_dial(p, {.name = "second"});
    map("8.ctrl.0.chan.midi", "any", {.max = 127});
    map("7.ctrl.0.chan.2.port.midi", "second", {.max = 127});
    const _parameter_mapinfo m = *parameter_map_lookup_dst(table(), "midi"_sym, "any"_sym);
    _parameter_mapinfo made;
    // "CC#7" without a port is accepted although another mapping has the same controller on port
    // 2.
    ASSERT_EQ(parameter_map_updatesrcdst(table(), &m, "CC#7"_sym, 0, &made), 0);
    const struct {
        int port;
        double any, second;
    } cases[] = {{1, 10, 0}, {2, 20, 20}, {0, 30, 20}};
    // The mapping without a port hears all three; second hears only port 2 and keeps its 20 when
    // port 0 sends 30.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.port);
        EXPECT_EQ(send_controller(7, (int)c.any, 0, c.port), 1);
        EXPECT_EQ(any->value, c.any);
        EXPECT_EQ(second->value, c.second);
    }
}

// Controllers 7 and 39, which is 7 + 32, may be two knobs or the halves of one 14-bit value. They
// are taken as a pair only where such a mapping exists and the upper half came just before;
// otherwise 39 goes to its own mapping.
TEST_F(MapSources, MakeOneOfTwoControllers) {
    dial *const pair = new_dial(p, {.name = "pair", .max = 16383}), *const low = new_dial(
                                                                        p, {.name = "low"});
    map("39.ctrl.0.chan.1.port.midi", "low", {.max = 127});
    const auto send = [](int number, int value, int port = 1) {
        send_controller(number, value, 0, port);
    };
    for (const int value : {1, 2}) { // two knobs of which nobody has made a pair
        send(7, 100);
        send(39, value);
        EXPECT_EQ(low->value, value);
    }
    // A note makes the source forget the upper half that the loop has sent. Without it the 39
    // below would complete a pair instead of being alone.
    send_midi(1, 60, 1, 0, 1);
    map("7.ctrl14.0.chan.1.port.midi", "pair", {.max = 16383});
    send(39, 5); // alone
    EXPECT_EQ(low->value, 5);
    send(7, 100);
    EXPECT_EQ(pair->arrived, 0);             // the rest is to come
    EXPECT_EQ(send_midi(5, 9, 0, 0, 1), -1); // pressure, which may come between them
    send(39, 3);
    // The upper half counts 128 each: 100 * 128 + 3 = 12803, which 0..16383 passes on unchanged.
    EXPECT_EQ(pair->value, 100 * 128 + 3);
    send(39, 4); // as long as the upper half stays, it isn't sent again
    EXPECT_EQ(pair->value, 100 * 128 + 4);
    // An event from another port also ends the pair, so the next 39 is a knob of its own again.
    send(7, 10, 2); // another port
    send(39, 6);
    EXPECT_EQ(low->value, 6);
    send(7, 10);
    send_midi(1, 60, 1, 0, 1);
    send(39, 7);
    EXPECT_EQ(low->value, 7);
    EXPECT_EQ(pair->value, 100 * 128 + 4);
    EXPECT_EQ(send_midi(4, 7, 0), -1);
    const _parameter_map_source* const source = parameter_map_global_getsource("midi"_sym);
    // The pair is recognised by its upper controller on the same channel; another channel, number
    // or kind of event is not the same source.
    for (const auto& [event, same] : {std::pair("7.ctrl.0.chan.midi", true),
                                      {"7.ctrl.1.chan.midi", false},
                                      {"8.ctrl.0.chan.midi", false},
                                      {"7.note.0.chan.midi", false}})
        EXPECT_EQ(source->isequal(source->source, "7.ctrl14.0.chan.midi"_sym, gensym(event)) != 0,
                  same)
            << event;
}

// Both names are needed: one to read, one to type.
TEST_F(MapSources, AreRefusedWithoutTheirNames) {
    // Each round makes a class with just one of the two methods, so neither alone may be enough.
    for (const char* const half : {"getreadablename", "setreadablename"}) {
        zubclass* const c = class_new(half, nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            c, (method) + [](void*, symbol* name) { return name; }, half, ATYPE_CANT, 0);
        void* const source = object_alloc(c);
        EXPECT_EQ(parameter_map_global_doregister(source, "half"_sym, MAP_VALUE), -1) << half;
        EXPECT_EQ(posted(), "could not register parameter mapping source half: invalid arguments");
        EXPECT_FALSE(parameter_map_global_getsource("half"_sym));
        // A refused source isn't kept by the registry, so the test still owns it and frees it.
        object_free(source);
    }
    // The message complains about the name and not about the null source, so a name that is taken
    // is noticed first.
    EXPECT_EQ(parameter_map_global_doregister(nullptr, "midi"_sym, MAP_VALUE), -1);
    EXPECT_EQ(posted(), "parameter mapping source midi already registered");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

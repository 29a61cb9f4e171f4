/*
 * Follows parameters from outside: a listener bound to one name, a provider that lists names and
 * their changes, the functions that take a patcher and a name, and the colours a host hands to
 * classes. Followers are made before, between and after the parameters they look for, and may
 * outlive the patcher. Lists of atoms and dictionaries they hand out are freed by the caller. The
 * host's colours are shared by the whole program, so tests that change them set them up again
 * before they end.
 */
#include "parameters/followers.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/controller.h"
#include "tests/parameters/support/steps.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "zub/dictobj.h"
#include "zub/registry.h"

using Followers = DialTest;

// Joins the names of a list of symbols and frees the list, so a caller must not use atoms
// afterwards. Each atom has to be a symbol, since its name is read without a check. A count of 0
// gives an empty text.
static std::string words(long count, atom* atoms) {
    std::string all;
    for (long i = 0; i < count; ++i)
        all += (i ? " " : "") + std::string(atom_getsym(atoms + i)->name);
    sysmem_freeptr(atoms);
    return all;
}

TEST_F(Followers, SeeParametersComeAndGo) {
    _jpatcher* const patcher = new_patcher();
    void* const provider = object_new("nobox"_sym, "paraminfoprovider"_sym, patcher);
    dial* const a = new_dial(patcher, {.name = "b"});
    new_dial(patcher, {.name = "a", .type = PARAMETER_TYPE_ENUM});
    // Each call reports what came and went since the call before, so the three expectations below
    // depend on their order. Both lists are new and are freed by words().
    const auto changes = [provider] {
        long added = 0, removed = 0;
        atom *new_ones = nullptr, *old_ones = nullptr;
        object_method(provider, "getchanges"_sym, &added, &new_ones, &removed, &old_ones);
        const std::string text = "+" + words(added, new_ones);
        return text + " -" + words(removed, old_ones);
    };
    // b was made first, yet a stands in front.
    EXPECT_EQ(changes(), "+a b -");
    // The variable a holds the parameter named "b", so it is b that is reported as gone.
    object_free(a);
    new_dial(patcher, {.name = "c"});
    EXPECT_EQ(changes(), "+c -b");
    EXPECT_EQ(changes(), "+ -");

    _dictionary* info = nullptr;
    void* box = nullptr;
    // An assertion that ends the test, because info is used right after it and would be null if
    // the call had failed.
    ASSERT_EQ((long)object_method(provider, "getinfo"_sym, "a"_sym, &info, &box), 0);
    // Taken out before the comparison, as the expected text has no such entry. The dial was given
    // no list of values, and the expected text shows "0" and "1" with a range of 0 to 1.
    dictionary_deleteentry(info, "scriptname"_sym);
    EXPECT_EQ(json(info),
              R"({"longname":"a","shortname":"a","type":"enum","visibility":"automated",)"
              R"("enumvals":["0","1"],"min":0.0,"max":1.0,"exponent":1.0})");
    object_free(info);
    object_free(provider);
}

TEST_F(Followers, HearAndSetAValueByName) {
    _jpatcher* const patcher = new_patcher();
    void* const listener = object_new("nobox"_sym, "paramlistener"_sym, patcher, "level"_sym);
    atom value;
    atom_setfloat(&value, 5);
    // The listener exists before its parameter, so setting has to fail now. The same call succeeds
    // once the dial is made, which shows that the listener finds a parameter that arrives later.
    EXPECT_EQ((long)object_method(listener, "setvalue"_sym, 1, &value), KERR_GENERIC);
    dial* const x = new_dial(patcher);
    EXPECT_EQ((long)object_method(listener, "setvalue"_sym, 1, &value), 0);
    EXPECT_EQ(x->value, 5);
    long count = 0;
    atom* atoms = nullptr;
    // Turned at the dial and not through the listener, so the 8 below proves that the listener
    // reads the present value and not the 5 it set itself.
    turn(x, 8);
    EXPECT_EQ((long)object_method(listener, "getvalue"_sym, &count, &atoms), 0);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(atom_getfloat(atoms), 8);
    sysmem_freeptr(atoms);
    object_free(listener);
}

TEST_F(Followers, OutliveTheirPatcher) {
    _dictionary* const d = parse("{}");
    atom a;
    atom_setobj(&a, d);
    auto* const patcher = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &a);
    // Freed as soon as the patcher is made, so the patcher must not need it afterwards.
    object_free(d);
    void* const listener = object_new("nobox"_sym, "paramlistener"_sym, patcher, "level"_sym);
    void* const provider = object_new("nobox"_sym, "paraminfoprovider"_sym, patcher);
    new_dial(patcher);
    // The patcher goes before its followers, which is the wrong way round for them. They have to
    // answer with an error instead of reaching into it, and must still be freed cleanly below.
    object_free(patcher);
    long count = 0;
    atom* atoms = nullptr;
    EXPECT_EQ((long)object_method(listener, "getvalue"_sym, &count, &atoms), KERR_GENERIC);
    EXPECT_EQ((long)object_method(provider, "getnames"_sym, &count, &atoms), KERR_GENERIC);
    object_free(listener);
    object_free(provider);
}

TEST_F(Followers, ReadAndSetThroughThePatcher) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.type = PARAMETER_TYPE_INT, .max = 10});
    atom value;
    // Just below 3, for a dial that holds whole numbers. Cutting off the fraction would give 2, so
    // the 3 below shows that the value is rounded. In its range up to 10 that is 3 / 10 = 0.3 when
    // normalised.
    atom_setfloat(&value, 2.99999999);
    EXPECT_EQ(parameter_api_setvalue(patcher, "level"_sym, 1, &value), 0);
    EXPECT_EQ(x->value, 3);
    long count = 0;
    atom* atoms = nullptr;
    EXPECT_EQ(parameter_api_getnormalizedvalue(patcher, "level"_sym, &count, &atoms), 0);
    EXPECT_DOUBLE_EQ(atom_getfloat(atoms), 0.3);
    sysmem_freeptr(atoms);
    EXPECT_EQ(parameter_api_setvalue(patcher, "nobody"_sym, 1, &value), KERR_GENERIC);
    EXPECT_EQ(parameter_api_getparameterenablestate(patcher, x), PARAMETERENABLE_BYUSER);
    EXPECT_EQ(parameter_api_objectismappable(patcher, x, 0), 1);
    // The same dial is asked before and after, so the change from 1 to 0 comes from this attribute
    // alone.
    object_attr_setlong(x, "parameter_mappable"_sym, 0);
    EXPECT_EQ(parameter_api_objectismappable(patcher, x, 0), 0);
    EXPECT_EQ(parameter_api_getparameterenablestate(patcher, plain_dial(patcher)),
              PARAMETERENABLE_NONE);
}

TEST_F(Followers, GetTheColoursOfTheHost) {
    EXPECT_EQ(rondo_default_color_count(), 53);
    EXPECT_STREQ(rondo_default_color_rgbastring(0), "0.529412 0.529412 0.529412 1.000000");
    // With 53 colours the numbers run from 0 to 52, so 53 is the first one past the end and gives
    // an empty text.
    EXPECT_STREQ(rondo_default_color_rgbastring(53), "");
    _jrgba color;
    EXPECT_DOUBLE_EQ(rondo_default_color_rgba(&color, 1)->red, 165 / 255.);
    // control_bg is the colour with number 1: its red is 165 / 255 before and 1 after the host has
    // told of it. The message goes to the one shared object, which is reached through its symbol.
    _dictionary* const told = parse(R"({"control_bg": [1.0, 0.0, 0.0, 1.0]})");
    object_method("param_global_instance"_sym->thing, "colors_changed"_sym, told);
    EXPECT_EQ(rondo_default_color_rgba(&color, 1)->red, 1);
    EXPECT_EQ(object_parameter_color_get(nullptr, "mauve"_sym, &color), KERR_GENERIC);
    // Puts the shared colours back, so that a test running later does not find the red from above.
    // The next line checks that it worked.
    param_global_initializecolors();
    EXPECT_DOUBLE_EQ(rondo_default_color_rgba(&color, 1)->red, 165 / 255.);
    object_free(told);
}

// By name and by box, and what both kinds of followers hear.
TEST_F(ParameterSteps, Followed) {
    start_objects();
    // Both followers are made while the patcher has no parameters, so everything they hear later
    // reaches them without being made anew.
    void* const listener = object_new("nobox"_sym, "paramlistener"_sym, p, "a"_sym);
    void* const provider = object_new("nobox"_sym, "paraminfoprovider"_sym, p);
    follow(listener, "listener");
    follow(provider, "provider");
    const auto words = [](long count, atom* atoms) {
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    };
    // Puts every question to both followers and to the functions by name. Its getchanges call uses
    // up the changes so far, so each use of ask_all reports only what happened since the one
    // before.
    const auto ask_all = [&](const char* title) {
        step(title, [&] {
            long count = 0, gone = 0;
            atom *atoms = nullptr, *others = nullptr;
            long result = (long)object_method(listener, "getvalue"_sym, &count, &atoms);
            // After a refusal the count is replaced by 0, so the description does not read atoms
            // that were never handed over.
            say({"value ", result, " ", words(result ? 0 : count, atoms)});
            // The list from the question before has been freed by words(), so the pointer is set
            // back to null in the call itself, along with the count.
            result =
                (long)object_method(provider, "getnames"_sym, &(count = 0), &(atoms = nullptr));
            say({"names ", result, " ", words(count, atoms)});
            object_method(provider, "getchanges"_sym, &count, &atoms, &gone, &others);
            say({"new ", words(count, atoms), ", gone ", words(gone, others)});
            for (const char* const name : {"a", "b", "c", "d", "nobody"}) {
                _dictionary* info = nullptr;
                void* box = nullptr;
                result = (long)object_method(provider, "getinfo"_sym, gensym(name), &info, &box);
                say({name, " ", result, " ", json(info), box ? " in a box" : ""});
                object_free(info);
                // Both functions have the same form, so one loop records the plain value first and
                // the normalised one after it.
                for (const auto get : {parameter_api_getvalue, parameter_api_getnormalizedvalue}) {
                    result = get(p, gensym(name), &(count = 0), &(atoms = nullptr));
                    say({" has ", result, " ", words(count, atoms)});
                }
                say({" known ", parameter_api_verify_paramname(p, gensym(name)), ", in a box ",
                     parameter_api_box_fromparamname(p, gensym(name)) != nullptr ? "yes" : "no"});
            }
        });
    };
    ask_all("nothing is there");
    step("four parameters", [&] {
        make("a", {.name = "a",
                   .more = R"(, "parameter_initial_enable": 1, "parameter_initial": [5.])"});
        make("b", {.name = "b",
                   .type = PARAMETER_TYPE_ENUM,
                   .more = R"(, "parameter_enum": ["x", "y"])"});
        make("c", {.name = "c", .type = PARAMETER_TYPE_BLOB});
        make("d",
             {.name = "d", .type = PARAMETER_TYPE_INT, .more = R"(, "parameter_invisible": 2)"});
    });
    ask_all("all are there");
    for (const char* const message : {"setvalue", "setvalue_silent"})
        step(message, [&] {
            // Both messages begin with an s, so the ninth character decides. "setvalue" has eight,
            // which makes message[8] the closing zero and gives 6.5; in "setvalue_silent" it is
            // the underscore and gives 7.5. The two values differ so that the second set is a
            // change as well.
            atom a = float_atom(*message == 's' && message[8] ? 7.5 : 6.5);
            say({"answers ", (long)object_method(listener, gensym(message), 1, &a)});
        });
    step("b turned", [&] { turn(dials["b"], 1); });
    step("a turned", [&] { turn(dials["a"], 11); });
    step("set by name", [&] {
        // A whole number, one a hair below it and one clearly below it, so the record shows where
        // rounding to the whole number stops.
        for (const double value : {3., 2.99999999, 2.9}) {
            atom a = float_atom(value);
            // Each name is set twice, first with one atom and then with a count of 0. Items in
            // braces are evaluated from left to right, so the record keeps this order.
            for (const char* const name : {"a", "b", "c", "nobody"})
                say({name, " ", parameter_api_setvalue(p, gensym(name), 1, &a), " ",
                     parameter_api_setvalue(p, gensym(name), 0, &a)});
        }
    });
    step("by box", [&] {
        dial* const plain = plain_dial(p);
        // A parameter with a number, a blob, a dial that is no parameter and no box at all, each
        // asked about with the patcher and without one.
        void* const boxes[] = {dials["a"], dials["c"], plain, nullptr};
        for (void* const box : boxes)
            for (void* const x : {(void*)p, (void*)nullptr})
                say({"is one ", parameter_api_objectisparameter(x, box), ", mappable ",
                     parameter_api_objectismappable(x, box, 0), " ",
                     parameter_api_objectismappable(x, box, 1), ", state ",
                     parameter_api_getparameterenablestate(x, box), ", named ",
                     parameter_api_getparamname(x, box)});
        object_free(plain);
    });
    step("the box", [&] {
        // The object made from text looks up its patcher through this symbol. It is unbound again
        // before the assertion, which may leave the step early and would otherwise let later
        // objects take p for their patcher.
        common_sym(hash_P)->thing = p;
        void* const x = object_from_text("param.api a");
        common_sym(hash_P)->thing = nullptr;
        ASSERT_NE(x, nullptr);
        receiver* const out = receiver_new("out");
        receiver_take(out, [&](const std::string& message, long count, const atom* atoms) {
            // The message carries the name of a dictionary and not the dictionary itself. Finding
            // it also retains it, so it has to be released once its text is recorded.
            auto* const d = count ? dictobj_findregistered_retain(atom_getsym(atoms)) : nullptr;
            say({message, " ", json(d)});
            dictobj_release(d);
        });
        outlet_add(outlet_nth(x, 0), out);
        for (const char* const message : {"getinfo", "getinfo b", "getinfo nobody"})
            send_text(x, 0, message);
        // The box goes first, because its outlet is still connected to the receiver.
        object_free(x);
        object_free(out);
    });
    // The followers stay while their parameter goes, so the next questions show the listener
    // without its target and the provider reporting a among those gone.
    step("a goes", [&] { remove("a"); });
    ask_all("without a");
    step("they end", [&] {
        object_free(listener);
        object_free(provider);
    });
    compare("followers");
}

// By a style that they follow, or as defaults of their class.
TEST_F(Followers, GiveTheColoursOfTheHostToClasses) {
    zubclass* const c = class_new("hosttinted", nullptr, nullptr, sizeof(::object), nullptr, 0);
    // Gives the attribute tint of the class a default of its own, black, before the class is tied
    // to a colour of the host.
    _dictionary* const definition = parse(
        R"({"definitions": [{"class": "hosttinted", "attr": "tint", "default": [0, 0, 0, 1]}]})");
    defaults_defineall(defaults_getinstance(), definition);
    object_free(definition);
    void* const global = object_new("nobox"_sym, "param_global"_sym);
    param_global_initializecolors();
    // Two ways to take on a colour: locked_bgcolor is read from the style override below, while
    // tint is read from the defaults, where its name is made of class and attribute as
    // hosttinted_tint.
    class_parameter_register_default_color_flags(c, "locked_bgcolor"_sym, "surface_bg"_sym, 1);
    class_parameter_register_default_color(c, "tint"_sym, "control_fg"_sym);
    // Reads both places anew at each call, one line for each. The atoms are freed after they have
    // been described.
    const auto values = [&] {
        std::string all;
        const std::pair<void*, symbol*> places[] = {
            {object_method(global, "getstyleoverride"_sym), "locked_bgcolor"_sym},
            {object_method(global, "getdefaults"_sym), "hosttinted_tint"_sym},
        };
        for (const auto& [holder, name] : places) {
            long count = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(holder, name, &count, &atoms);
            all += describe(count, atoms) + "\n";
            sysmem_freeptr(atoms);
        }
        return all;
    };
    EXPECT_EQ(values(), "f0.529412 f0.529412 f0.529412 f1\nf0 f0 f0 f1\n");
    _dictionary* const told =
        parse(R"({"surface_bg": [1.0, 0.0, 0.25, 0.5], "control_fg": [0.0, 1.0, 0.5, 0.75]})");
    // Nothing is registered again after this message, so the new values below show that both
    // places follow the host's colours. Each of the four parts differs from before, or from its
    // neighbours, enough to show one put in the wrong place.
    object_method(global, "colors_changed"_sym, told);
    EXPECT_EQ(values(), "f1 f0 f0.25 f0.5\nf0 f1 f0.5 f0.75\n");
    object_free(told);
    // The colours told above would otherwise stay for the tests that follow.
    param_global_initializecolors();
}

// All colours of a host, and what takes them on.
TEST_F(Followers, KnowEachColourOfTheHost) {
    std::string result;
    const auto text = [](const _jrgba& c) {
        return ParameterSteps::shown(c.red) + " " + ParameterSteps::shown(c.green) + " " +
               ParameterSteps::shown(c.blue) + " " + ParameterSteps::shown(c.alpha);
    };
    void* const global = object_new("nobox"_sym, "param_global"_sym);
    param_global_initializecolors();
    // Goes one step past both ends: with 53 colours the numbers are -1 to 53, which makes 55
    // lines. The name is read for the two outside as well, so they must have a symbol too.
    for (long i = -1; i <= rondo_default_color_count(); ++i) {
        // Parts of a colour lie between 0 and 1, so a 5 in the record means that the call did not
        // write. It is set anew for each number, so no colour carries over to the next.
        _jrgba color = {5, 5, 5, 5};
        symbol* const name = rondo_default_color_symbol(i);
        result += std::to_string(i) + " " + name->name + " " + rondo_default_color_rgbastring(i) +
                  " is " + text(*rondo_default_color_rgba(&color, i)) + ", number " +
                  std::to_string((long)object_method(global, "colorname_to_index"_sym, name)) +
                  "\n";
    }
    _jrgba color = {5, 5, 5, 5};
    result += "unknown " +
              std::to_string(object_parameter_color_get(nullptr, "mauve"_sym, &color)) + " " +
              text(color) + "\n";
    // Compares the whole text with the stored one at once, so a colour that is added, renamed or
    // moved shows up as a difference there.
    expect_stored("tests/parameters/steps/colors.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

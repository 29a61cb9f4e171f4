#include "patcher/editing/controller.h"
#include "tests/parameters/support/dial.h"
#include "tests/patcher/support/records.h"
#include "zub/registry.h"

using Followers = DialTest;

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
    const auto changes = [provider] {
        long added = 0, removed = 0;
        atom *new_ones = nullptr, *old_ones = nullptr;
        object_method(provider, "getchanges"_sym, &added, &new_ones, &removed, &old_ones);
        const std::string text = "+" + words(added, new_ones);
        return text + " -" + words(removed, old_ones);
    };
    EXPECT_EQ(changes(), "+a b -");
    object_free(a);
    new_dial(patcher, {.name = "c"});
    EXPECT_EQ(changes(), "+c -b");
    EXPECT_EQ(changes(), "+ -");

    _dictionary* info = nullptr;
    void* box = nullptr;
    ASSERT_EQ((long)object_method(provider, "getinfo"_sym, "a"_sym, &info, &box), 0);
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
    EXPECT_EQ((long)object_method(listener, "setvalue"_sym, 1, &value), KERR_GENERIC);
    dial* const x = new_dial(patcher);
    EXPECT_EQ((long)object_method(listener, "setvalue"_sym, 1, &value), 0);
    EXPECT_EQ(x->value, 5);
    long count = 0;
    atom* atoms = nullptr;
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
    object_free(d);
    void* const listener = object_new("nobox"_sym, "paramlistener"_sym, patcher, "level"_sym);
    void* const provider = object_new("nobox"_sym, "paraminfoprovider"_sym, patcher);
    new_dial(patcher);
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
    object_attr_setlong(x, "parameter_mappable"_sym, 0);
    EXPECT_EQ(parameter_api_objectismappable(patcher, x, 0), 0);
    EXPECT_EQ(parameter_api_getparameterenablestate(patcher, plain_dial(patcher)),
              PARAMETERENABLE_NONE);
}

TEST_F(Followers, GetTheColoursOfTheHost) {
    EXPECT_EQ(rondo_default_color_count(), 53);
    EXPECT_STREQ(rondo_default_color_rgbastring(0), "0.529412 0.529412 0.529412 1.000000");
    EXPECT_STREQ(rondo_default_color_rgbastring(53), "");
    _jrgba color;
    EXPECT_DOUBLE_EQ(rondo_default_color_rgba(&color, 1)->red, 165 / 255.);
    _dictionary* const told = parse(R"({"control_bg": [1.0, 0.0, 0.0, 1.0]})");
    object_method("param_global_instance"_sym->thing, "colors_changed"_sym, told);
    EXPECT_EQ(rondo_default_color_rgba(&color, 1)->red, 1);
    EXPECT_EQ(object_parameter_color_get(nullptr, "mauve"_sym, &color), KERR_GENERIC);
    param_global_initializecolors();
    EXPECT_DOUBLE_EQ(rondo_default_color_rgba(&color, 1)->red, 165 / 255.);
    object_free(told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

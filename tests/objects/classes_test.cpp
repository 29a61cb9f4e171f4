// What each class says of itself: its messages with the types of their arguments, its attributes
// with all that the inspector and files take from them. All classes of the kernel and those above
// it are there, also those that no box shows.
#include "files/bytes/toolfile.h"
#include "files/loading/startupfiles.h"
#include "files/searchpath/pathmirror.h"
#include "files/userfolders/zubcache.h"
#include "kernel/object/obex.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "objects/midi/sysmidi.h"
#include "platform/launch.h"
#include "system/remote/server.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/filekind.h"
#include "zub/filewatcher.h"
#include "zub/hashtab.h"
#include "zub/itm.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysinfo.h"
#include "zub/sysmem.h"
#include "zub/sysprocess.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

constexpr long most_values = 40; // longer lists come from elsewhere, as the names of fonts

// Null gives an empty list. The keys are sorted, since the order in a hash table would make the
// stored text change for no reason. Only the array of keys is freed, not the symbols.
std::vector<std::string> names_in(_hashtab* table) {
    long count = 0;
    symbol** keys = nullptr;
    if (table)
        hashtab_getkeys(table, &count, &keys);
    std::vector<std::string> names;
    for (long i = 0; i < count; ++i)
        names.push_back(keys[i]->name);
    sysmem_freeptr(keys);
    std::sort(names.begin(), names.end());
    return names;
}

// Flags of 26 become " 1a", and 0 becomes nothing, so plain classes and attributes have short
// lines.
std::string hex(int64_t flags) {
    char text[32];
    snprintf(text, sizeof text, "%lx", (long)flags);
    return flags ? std::string(" ") + text : std::string();
}

// The list of types ends with a zero.
std::string types_of(const int8_t* types) {
    std::string text;
    for (; *types; ++types)
        text += " " + std::to_string(*types);
    return text;
}

// The type, whether it can be read and set, its filters, and the attributes that it has itself.
std::string attribute_text(const zubclass* c, const std::string& name) {
    // The name has to come from this class's own table, as what the lookup finds is used without a
    // check.
    void* found = nullptr;
    hashtab_lookup(c->attributes, gensym(name.c_str()), &found);
    auto* const attribute = (_attr*)found;
    std::string text = std::string(attribute->type->name) + hex(attribute->flags);
    for (object* filter : {attribute->filter_get, attribute->filter_set})
        if (filter) {
            text += std::string(filter == attribute->filter_get ? " read" : " set") + " through " +
                    object_classname(filter)->name;
            // Filters differ in what they have, so only those of the five that exist are told.
            for (const char* each : {"min", "max", "usemin", "usemax", "scale"})
                if (object_attr_get(filter, gensym(each)))
                    text += " " + describe(filter, each);
        }
    for (const std::string& each : names_in(object_attributes(attribute))) {
        long count = 0;
        atom* values = nullptr;
        object_attr_getvalueof(attribute, gensym(each.c_str()), &count, &values);
        // At 40 values they are still written out; from 41 on there are only dots, so the result
        // doesn't depend on the fonts of the machine.
        text += ", " + each + " " + (count > most_values ? "..." : describe(count, values));
        sysmem_freeptr(values);
    }
    // A value may hold line breaks, but each attribute has to stay on one line of the stored text.
    std::replace(text.begin(), text.end(), '\n', ' ');
    return text;
}

// Makes the classes that are registered only when a part of the program starts, so that the list
// doesn't depend on what ran before.
class RegisteredClasses : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        itm_initclass();
        themecolor_initclass();
        load_shippedboxes();
        sysmidi_initclass();
        for (auto* step :
             {avauthchecker_init, filekind_ui_initclass, jcolorlistener_initclass, onecopy_init,
              remotezubpathsync_initclass, sysprocesswatcher_initclass, toolfile_initclass,
              workspace_initclass, zubcache_initclass, zubremote_init})
            step();
        object_free(filewatcher_new(nullptr, 0, nullptr)); // makes the class
    }
};

} // namespace

// In a program of its own: others leave classes of theirs.
TEST_F(RegisteredClasses, SayTheSameOfThemselves) {
    // This style starts the program again for the death test and runs only this test there, so
    // classes that other tests registered are absent.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Runs in the child process: it walks both namespaces by sorted name, builds one text and
    // compares it with the stored one.
    const auto tell = [] {
        std::string result;
        std::map<std::string, std::string> first; // who had this attribute first
        for (symbol* space : {"nobox"_sym, "box"_sym}) {
            for (const std::string& name : names_in(class_namespace_fromsym(space))) {
                const zubclass* const c = class_getifloaded(space, gensym(name.c_str()));
                result += std::string(space->name) + " " + name;
                // An alias leads to the class of another name; its messages and attributes are
                // told there and not repeated.
                if (c->flags & CLASS_FLAG_ALIAS) {
                    result += std::string(" is ") + c->name->name + "\n";
                    continue;
                }
                result += hex(c->flags) + (c->constructor ? types_of(c->constructor->types) : "") +
                          (c->tiny ? " tiny" : "") + (c->noinlet ? " no inlet" : "") + "\n";
                // Entry 0 is no message. The list ends at its count or at the first entry without
                // a selector, whichever comes first.
                for (int64_t i = 1; i < c->entry_count && c->messages[i].selector; ++i)
                    result += std::string("  ") + c->messages[i].selector->name +
                              types_of(c->messages[i].types) + "\n";
                for (const std::string& each : names_in(c->attributes)) {
                    const std::string text = "= " + each + " " + attribute_text(c, each);
                    // The key is the whole text of the attribute. If a second class has exactly
                    // the same, insert finds the first one, and the line shrinks to "= name as"
                    // and that class. One difference in flags or values makes it a new entry.
                    const auto& [same, isnew] = first.insert({text, name});
                    result += "  " + (isnew ? text : "= " + each + " as " + same->second) + "\n";
                }
            }
        }
        expect_stored("tests/objects/classes.txt", result);
        // Leaves without running destructors. A failed comparison turns into exit code 1, which is
        // how the parent learns of it.
        _exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(tell(), testing::ExitedWithCode(0), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

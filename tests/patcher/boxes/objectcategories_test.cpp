/*
 * Tests the table that files objects under categories and gives each a short digest. Before each
 * test a small lookup file is written to a temporary support folder and loaded from there, and the
 * old support path comes back afterwards. The tests then ask for single entries, add to the table
 * by hand or from a package, and filter it into lists, which listing() turns into text with one
 * line for each category. Offers from search objects can join such a list.
 */
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/objectcategories.h"
#include "tests/support/folder.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>
#include <utility>

namespace {
class ObjectCategories : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        // Kept for TearDown, since the path is global and would go on pointing into the temporary
        // folder. It has to be replaced before objdata_load, which reads from there.
        before = path_getsupportpath();
        path_setsupportpath(id("support"));
        // Each entry is one case: zap has a marker in the middle of its list, face has a palette
        // whose categories count instead of its own, bare has none, and odd mixes an empty name
        // and a number with a usable one.
        write("support/interfaces/obj-qlookup.json", R"({
            "zap": {"category": ["Time", "Unlisted", "Never"], "digest": "Stops"},
            "Beep": {"category": ["Time", "Audio"], "digest": "Sounds"},
            "face": {"palette": {"category": ["Audio", "Basic"]}, "category": ["Never"]},
            "bare": {"digest": "In no category"},
            "odd": {"category": ["", 5, "Time"]}})");
        ASSERT_EQ(objdata_load(), 0);
    }
    void TearDown() override {
        path_setsupportpath(before);
        FolderTest::TearDown();
    }

    static std::string listing(const objcategories& all) {
        std::string text;
        for (const objcategory& category : all) {
            text += std::string(category.name->name) + ":";
            for (const auto& entry : category.entries) {
                symbol* name = nullptr;
                dictionary_getsym(entry.get(), "name"_sym, &name);
                text += std::string(" ") + name->name;
            }
            text += "\n";
        }
        return text;
    }

    t_pathid before = 0;
};
} // namespace

TEST_F(ObjectCategories, TellWhatObjectsDo) {
    EXPECT_STREQ(objdata_getdigest("Beep"_sym), "Sounds");
    EXPECT_EQ(objdata_getdigest("odd"_sym), nullptr);
    EXPECT_EQ(objdata_getdigest("unknown"_sym), nullptr);
    // Three answers: 1 for listed, 0 for an object with "Unlisted" among its categories, -1 for a
    // name that is not in the table.
    EXPECT_EQ(objdata_islisted("Beep"_sym), 1);
    EXPECT_EQ(objdata_islisted("zap"_sym), 0);
    EXPECT_EQ(objdata_islisted("unknown"_sym), -1);
}

TEST_F(ObjectCategories, FileObjectsUpToWhereTheyAreUnlisted) {
    const struct {
        symbol *name, *category;
        long member;
    } cases[] = {{"zap"_sym, "Time"_sym, 1},   {"zap"_sym, "Never"_sym, 0},
                 {"face"_sym, "Basic"_sym, 1}, {"face"_sym, "Never"_sym, 0},
                 {"odd"_sym, "Time"_sym, 1},   {"bare"_sym, "Time"_sym, 0},
                 {"Beep"_sym, "Audio"_sym, 1}, {"nobody"_sym, "Time"_sym, 0}};
    // For zap, "Time" comes before "Unlisted" and counts, "Never" comes after it and does not. For
    // face, "Never" stands outside the palette and is passed over.
    for (const auto& c : cases)
        EXPECT_EQ(objdata_ismemberofcategory(c.name, c.category), c.member)
            << c.name->name << " " << c.category->name;
    objdata_addobjecttocategory("bare"_sym, "Time"_sym);
    // Adding works only for a category that exists already; an unknown one is not created.
    objdata_addobjecttocategory("bare"_sym, "Nowhere"_sym);
    EXPECT_EQ(objdata_ismemberofcategory("bare"_sym, "Time"_sym), 1);
    EXPECT_EQ(objdata_ismemberofcategory("bare"_sym, "Nowhere"_sym), 0);
}

TEST_F(ObjectCategories, TakeThoseOfPackagesThatCome) {
    // Static, because the replacement below is a plain function pointer and cannot capture a
    // local.
    static t_pathid s_package;
    write("package/obj-qlookup.json", R"({
        "lamp": {"category": ["Light"], "digest": "Shines"},
        "Beep": {"category": ["Light"], "digest": "Another"}})");
    s_package = id("package");
    // This entry has to survive both rounds, so taking in packages must not start over from the
    // file.
    objdata_addobjecttocategory("bare"_sym, "Time"_sym); // a script did it before
    const auto before = g_upcalls.packages_createsubpathlist;
    g_upcalls.packages_createsubpathlist = [](const char*, long) {
        _linklist* const folders = linklist_new();
        // The list holds bare folder ids, not objects, so freeing it must not try to free them.
        linklist_flags(folders, KFLAG_DATA);
        linklist_append(folders, (void*)(intptr_t)s_package);
        return folders;
    };
    for (int i = 0; i < 2; ++i) { // another package may come
        objdata_addpackages();
        EXPECT_STREQ(objdata_getdigest("lamp"_sym), "Shines");
        // The entry that was there first wins: Beep keeps its digest and does not turn up under
        // "Light", where lamp stays alone.
        EXPECT_STREQ(objdata_getdigest("Beep"_sym), "Sounds");
        const objcategories all = objdata_performfilter(
            [](symbol*, const char*, long, symbol*) { return true; }, 0, 0, nullptr);
        EXPECT_NE(listing(all).find("Light: lamp\n"), std::string::npos) << listing(all);
        EXPECT_EQ(objdata_ismemberofcategory("bare"_sym, "Time"_sym), 1);
    }
    g_upcalls.packages_createsubpathlist = before;
}

TEST_F(ObjectCategories, ListWhatPassesAFilterWithBasicsFirst) {
    long flagsofface = 0;
    const objcategories all = objdata_performfilter(
        [&](symbol* name, const char*, long flags, symbol*) {
            if (name == "face"_sym)
                flagsofface = flags;
            return name != "odd"_sym;
        },
        0, 0, nullptr);
    // Basic comes first and the others follow by name. The filter removes odd, and bare has no
    // category to appear in. This list goes past the marker: zap stands under "Never", although
    // the membership test says no.
    EXPECT_EQ(listing(all), "Basic: face\nAudio: Beep face\nNever: zap\nTime: Beep zap\n");
    EXPECT_EQ(flagsofface, 9); // it has a picture, and sounds
}

// A package says so whenever it is enabled.
TEST_F(ObjectCategories, ListAnObjectOnceThatIsAddedAgain) {
    // The second call must find the first one's entry, or face would be listed twice under "Time".
    for (int i = 0; i < 2; ++i)
        objdata_addobjecttocategory("face"_sym, "Time"_sym);
    const objcategories all = objdata_performfilter(
        [](symbol* name, const char*, long, symbol*) { return name == "face"_sym; }, 0, 0, nullptr);
    EXPECT_EQ(listing(all), "Basic: face\nAudio: face\nTime: face\n");
}

TEST_F(ObjectCategories, TakeOffersOfSearchesUnderTheirLabel) {
    struct offer {
        object ob;
        symbol* label;
    };
    zubclass* const c = class_new("offer", nullptr, nullptr, sizeof(offer), nullptr, ATYPE_CANT, 0);
    // Offers two names, one made from the label and one that the filter below turns away. The
    // array is handed to the caller; nothing here frees it.
    const method execute = (method) + [](offer* x, long* count, symbol*** names, symbol***) {
        *count = 2;
        *names = (symbol**)sysmem_newptr(2 * sizeof(symbol*));
        (*names)[0] = gensym((x->label->name + std::string("1")).c_str());
        (*names)[1] = "odd"_sym;
    };
    class_addmethod(c, execute, "execute", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](offer* x, symbol** label) { *label = x->label; }, "getlabel", ATYPE_CANT,
        0);
    class_register("nobox"_sym, c);
    void* offering[2];
    for (int i = 0; i < 2; ++i) {
        offering[i] = object_alloc(c);
        ((offer*)offering[i])->label = i ? "Shapes"_sym : "Moods"_sym;
    }
    // The filter passes only names that begin with a label, so none of the entries from the file
    // get through.
    const auto listed = [&](long flags) {
        return listing(objdata_performfilter(
            [](symbol* name, const char*, long, symbol*) {
                return !strncmp(name->name, "Moods", 5) || !strncmp(name->name, "Shapes", 6);
            },
            flags, 2, offering));
    };
    // The searches are passed in both times, but without the flag 2 nothing of theirs is listed.
    EXPECT_EQ(listed(2), "Moods: Moods1\nShapes: Shapes1\n");
    EXPECT_EQ(listed(0), "");
    for (void* const each : offering)
        object_free(each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

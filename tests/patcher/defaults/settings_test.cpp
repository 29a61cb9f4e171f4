// Where new patchers and boxes take their settings from: templates and prototypes.

#include "files/paths/writingthread.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/defaults/templates.h"
#include "patcher/editing/clipboard.h"
#include "patcher/functions.h"
#include "platform/desktop.h"
#include "tests/patcher/support/steps.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "zub/attr.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"

#include <utility>

// Checks which template or prototype wins when several folders have one of the same name, and how
// much of it reaches a patcher. SetUp makes the package lookup answer with two test folders, first
// before second, and has the templates search again; TearDown undoes both. The tests write files
// below these folders, then apply, load or save them by name. The default template is kept outside
// the patchers, so tests that change it set it back to ps_ themselves.
class Settings : public Edits, public TestFolder {
protected:
    void SetUp() override {
        Edits::SetUp();
        first = id("first");
        second = id("second");
        g_upcalls.packages_createsubpathlist = [](const char*, long) {
            _linklist* const folders = linklist_new();
            // The entries are path ids cast to pointers and not objects, so the list is told to
            // treat them as plain data.
            linklist_flags(folders, KFLAG_DATA);
            for (const t_pathid folder : {first, second})
                linklist_append(folders, (void*)(intptr_t)folder);
            return folders;
        };
        templates_enumerate(nullptr, nullptr); // looks for the folders again
    }

    void TearDown() override {
        // The lookup has to be put back before the new search, or the templates would go on
        // knowing the two test folders.
        g_upcalls.packages_createsubpathlist = before;
        templates_enumerate(nullptr, nullptr);
        Edits::TearDown();
    }

    // Static because the lookup above is a plain function pointer and can't capture the fixture.
    static inline t_pathid first, second;
    const decltype(g_upcalls.packages_createsubpathlist) before =
        g_upcalls.packages_createsubpathlist;
};

TEST_F(Settings, OfNewPatchersComeFromTheFirstTemplateOfAName) {
    const char* const file = R"({"patcher": {"gridsize": [%s, 8], "title": "Template",
        "bgcolor": [1, 0, 0, 1], "textcolor": [0, 1, 0, 1],
        "default_fontname": "Arial",
        "boxes": [{"box": {"zubclass": "textbox", "id": "t"}}]}})";
    // Fills in the first number of gridsize, so that the value found later tells which file it
    // came from: 7 for first/Stage, 9 for second/Stage, 5 for second/Desk.
    const auto with = [&](const char* size) {
        return std::string(file).replace(std::string(file).find("%s"), 2, size);
    };
    write("first/Stage.zubpat", with("7"));
    write("second/Stage.zubpat", with("9"));
    write("second/Desk.zubpat", with("5"));
    write("second/notes.doc", "");
    symbol* stage = "Stage"_sym;
    templates_applyattributes(p, &stage);
    EXPECT_EQ(p->gridsize[0], 7);
    EXPECT_EQ(p->lockedbgcolor.red, 1);
    EXPECT_EQ(p->stylecolors[STYLE_TEXTCOLOR].green, 1);
    EXPECT_EQ(object_attr_getinherited(p, "fontname"_sym), 1) << "styles may bring another";
    // Applying a template brings over its attributes only; the box "t" in the file isn't added.
    // Loading one as the default, further down, does bring the box.
    EXPECT_EQ(boxes_of(p), "");
    symbol* none = "None"_sym;
    // No template has this name, and the patcher keeps what it got from Stage.
    templates_applyattributes(p, &none);
    EXPECT_EQ(p->gridsize[0], 7);

    long count = 0;
    symbol** names = nullptr;
    static std::string log;
    // The log is caught only around the listing, and the former function is put back before
    // anything is compared.
    const auto logging = std::exchange(g_system_log, [](const char* text) { log += text; });
    templates_getfilenames(&count, &names);
    g_system_log = logging;
    EXPECT_NE(log.find("/second/Desk.zubpat\n"), log.npos) << log;
    EXPECT_NE(log.find(" is Desk\n"), log.npos) << log;
    std::string all;
    for (long i = 0; i < count; ++i)
        all += std::string(names[i]->name) + " ";
    // The caller frees the array, but not the symbols it points to.
    sysmem_freeptr(names);
    EXPECT_EQ(all, "<none> Desk Stage Stage ");

    templates_setdefaultname("Desk"_sym, "box"_sym);
    auto* const made = (_jpatcher*)templates_loaddefault("box"_sym);
    // Reset before the assertion, which leaves the test when it fails and would otherwise let Desk
    // remain the default for later tests.
    templates_setdefaultname(ps_, "box"_sym);
    ASSERT_TRUE(made);
    EXPECT_EQ(boxes_of(made), "t"); // the whole of it
    EXPECT_EQ(made->gridsize[0], 5);
    // The file says nothing about the level, so this is what a patcher from a template gets by
    // itself. One that names a level keeps it, as the test with -3 shows.
    EXPECT_EQ(object_attr_getfloat(made, "outputlevel"_sym), -12); // no new patcher startles
    object_free(made);
    EXPECT_FALSE(templates_loaddefault("box"_sym));
}

TEST_F(Settings, OfATemplateWithBoxesOpenNoPatcherForHalfACopiedText) {
    write("second/Desk.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "textbox"}}]}})");
    const KeptDesktop desktop;
    static int s_said;
    s_said = 0;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long {
        // A result of 1 means that this is the only suspension, so none is held while the question
        // is open. The resume takes back the one made here.
        EXPECT_EQ(loadbang_suspend(), 1); // others may begin while it is read
        loadbang_resume();
        return ++s_said;
    };
    const auto count = [] {
        int patchers = 0;
        jpatcher_each([&](_jpatcher*) { ++patchers; });
        return patchers;
    };
    const int before = count();
    // Starts like a copied patcher but breaks off inside a key, so it can't be read as JSON.
    constexpr char half[] = R"({"boxes": [{"box": {"zubcl)";
    // The size without the closing zero that the array also holds.
    systemclip_puttext(half, sizeof(half) - 1);
    // With a default template that has a box, a patcher could also have come from there. The
    // unchanged count shows that neither the broken text nor the template left one open, and the
    // user is told once.
    templates_setdefaultname("Desk"_sym, "box"_sym);
    clipboard_newfrom(nullptr);
    templates_setdefaultname(ps_, "box"_sym);
    EXPECT_EQ(count(), before);
    EXPECT_EQ(s_said, 1);
    posted();
}

TEST_F(Settings, OfTheUsersOwnTemplateCountBeforeThoseOfAPackage) {
    symbol* const name = "Own desk"_sym;
    // Has the same name but no boxes, so finding "mine" later proves that the copy in the user's
    // library was taken.
    write("first/Own desk.zubpat", R"({"patcher": {"boxes": []}})");
    make({"mine"});
    // The 1 also makes it the default: templates_loaddefault finds it below without a call to
    // templates_setdefaultname.
    templates_savepatcher(p, name, 1);
    // The file must be written completely before it is read back.
    writing_finish();
    auto* const made = (_jpatcher*)templates_loaddefault("box"_sym);
    templates_setdefaultname(ps_, "box"_sym);
    path_deletefile("Own desk.zubpat", templates_getlibrarypath());
    ASSERT_TRUE(made);
    EXPECT_EQ(boxes_of(made), "mine");
    object_free(made);
}

// Or saving what was made from it would write into that file.
TEST_F(Settings, OfTemplatesDontMakeANewPatcherAnotherFile) {
    // Holds the traces of a patcher that was saved elsewhere: a file name, a volume and snippet
    // details. The new patcher must have none of them, while the level of -3 is an ordinary
    // setting and stays.
    write("second/Thief.zubpat",
          R"({"patcher": {"filename": "song.zubpat", "vol": -1, "outputlevel": -3, "boxes": [],
                          "snippetinfo": {"name": "verse"}}})");
    symbol* const name = "Thief"_sym;
    templates_setdefaultname(name, "box"_sym);
    auto* const made = (_jpatcher*)templates_loaddefault("box"_sym);
    templates_setdefaultname(ps_, "box"_sym);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->path, 0);
    EXPECT_EQ(made->filename, ps_);
    // The snippet details are looked for in what would be saved, as they'd do their harm there, in
    // the next file.
    _dictionary* const saved = dictionary_new();
    jpatcher_appendtodictionary(made, saved);
    EXPECT_EQ(::json(saved).find("snippetinfo"), std::string::npos);
    object_free(saved);
    EXPECT_EQ(object_attr_getfloat(made, "outputlevel"_sym), -3) << "what it says of it";
    object_free(made);
}

TEST_F(Settings, AreSavedAsATemplateOfAnyNameOrNotWithoutAWord) {
    make({"a"});
    symbol* name = "Drums / Loud"_sym;
    templates_savepatcher(p, name, 0);
    EXPECT_EQ(posted(), "");
    char file[FILE_NAME_SIZE];
    t_pathid folder = 0;
    ASSERT_EQ(templates_find(&name, file, &folder), 0);
    EXPECT_STREQ(file, "Drums - Loud.zubpat");
    // This name alone fills the buffer, with no room for the ending or the closing zero. It isn't
    // found, but the name written to the buffer is shortened in front of the ending, so that it
    // still ends in ".zubpat".
    symbol* endless = gensym(std::string(FILE_NAME_SIZE, 'n').c_str());
    char whole[FILE_NAME_SIZE];
    t_pathid nowhere = 0;
    EXPECT_NE(templates_find(&endless, whole, &nowhere), 0);
    EXPECT_TRUE(std::string(whole).ends_with("n.zubpat")) << whole;
    // Removed first, so that the save on the full disk starts without an older file of that name.
    path_deletefile(file, folder);
    const FullDisk full(1);
    templates_savepatcher(p, name, 1);
    EXPECT_EQ(posted(), "Drums - Loud.zubpat can't be saved: the disk is full."); // in a window
    // The save was asked to make the template the default as well. As it failed, the default must
    // not point to a file that isn't there.
    EXPECT_EQ(templates_getdefaultname("box"_sym), ps_);
}

TEST_F(Settings, OfBoxesComeFromTheFirstPrototypeOfAName) {
    const auto file = [](const char* hint) {
        return std::string(R"({"boxes": [{"box": {"zubclass": "textbox", "hint": ")") + hint +
               R"("}}]})";
    };
    write("first/textbox/Loud.zubproto", file("first"));
    write("second/textbox/Loud.zubproto", file("second"));
    // Lies one folder deeper than the others and is found all the same, under its plain name
    // without "soft".
    write("second/textbox/soft/Quiet.zubproto", file("quiet"));
    // The order of these two calls decides which "Loud" counts: the later folder doesn't replace a
    // name that is already known.
    prototype_update("textbox"_sym, id("first/textbox"));
    prototype_update("textbox"_sym, id("second/textbox"));
    EXPECT_TRUE(prototype_exists("textbox"_sym, "Quiet"_sym));
    // Null asks for the name in any class; with a class given, only that one's prototypes count.
    EXPECT_TRUE(prototype_exists(nullptr, "Quiet"_sym));
    EXPECT_FALSE(prototype_exists("comment"_sym, "Quiet"_sym));
    make({"a", "b"});
    connect(box("a"), 0, box("b"), 0);
    expect_one_step([&] { jpatchercontroller_applyboxprototype(x, box("b"), "Loud"_sym, 0); });
    EXPECT_STREQ(jbox_get_hintstring(box("b")), "first");
    // The box takes its settings from the prototype without losing the cord that leads to it.
    EXPECT_EQ(cords_of(p), "a:0-b:0");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What the rows of a project's tree offer, and what each entry does to the project and its files.
#include "files/searchpath/pathcache.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collectives/record.h"
#include "packages/projects/messages.h"
#include "patcher/dragging/jdrag.h"
#include "platform/launch.h"
#include "tests/packages/projects/projecttest.h"
#include "tests/support/fakeopener.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <optional>
#include <unistd.h>

namespace fs = std::filesystem;

// Tests click through a project with an item for each case: thud.wav lies both inside and outside,
// clonk.wav and clank.wav only outside, gone.wav nowhere, and voice.zubpat is there only because
// main.zubpat needs it. menu() reads what a row offers, choose() turns the text of an entry into
// its position and picks it, and run() sends a command after asking whether it is enabled. Checks
// then go by the item's fields and by what the files hold.
class ProjectMenus : public ProjectTest {
protected:
    void SetUp() override {
        ProjectTest::SetUp();
        jpatcher_api_init();
        start_objects();
        for (const auto& [name, text] : {std::pair("search/thud.wav", "outside"),
                                         {"search/clonk.wav", "outside"},
                                         {"search/clank.wav", "outside"},
                                         {"song/media/thud.wav", "inside"},
                                         {"song/code/beat.js", "post()"},
                                         {"song/patchers/voice.zubpat", R"({"patcher": {}})"}})
            write(name, text);
        // The box text voice 3 makes main.zubpat need voice.zubpat, which the project's contents
        // below leave out.
        write("song/patchers/main.zubpat",
              R"({"patcher": {"boxes": [{"box": {"text": "voice 3"}}]}})");
        // The folder has to be searched before the project opens, so that clonk.wav and clank.wav
        // can be found there.
        searched.emplace(id("search"));
        x = open(R"({"name": "song", "readonly": 0, "autoorganize": 0, "contents": {
            "patchers": {"main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}},
            "media": {"thud.wav": {"kind": "audiofile", "local": 1},
                      "clonk.wav": {"kind": "audiofile"},
                      "clank.wav": {"kind": "audiofile"},
                      "gone.wav": {"kind": "audiofile", "local": 1}},
            "code": {"beat.js": {"kind": "javascript", "local": 1}}}})");
        ASSERT_TRUE(x);
        // Reads what the patchers need now rather than later, as the tests ask for voice.zubpat at
        // once.
        project_read_needs(x, 0);
    }

    static catref* category(_project* x, const char* name) {
        return project_find_cat(gensym(item(x, name)->kind));
    }
    // Joins the labels with bars and frees their array, which the caller may not use again. The
    // symbols themselves stay.
    static std::string taken(long count, symbol** labels) {
        std::string all;
        for (long i = 0; i < count; ++i)
            all += (i ? "|" : "") + std::string(labels[i]->name);
        sysmem_freeptr(labels);
        return all;
    }
    std::string menu(const char* name) const {
        long count = 0;
        symbol** labels = nullptr;
        project_getcontextualmenu(x, category(x, name), gensym(name), &count, &labels);
        return taken(count, labels);
    }
    // By its text, as a click there.
    void choose(const char* name, const std::string& entry) const {
        // Bars at both ends let the search match whole labels only. A disabled entry begins with a
        // bracket, so asking for Open doesn't find (Open.
        const std::string all = "|" + menu(name) + "|";
        const size_t place = all.find("|" + entry + "|");
        ASSERT_NE(place, std::string::npos) << entry << " of " << name << " in " << all;
        // The position is the number of bars before the entry's own. In |Open|Show in File
        // Manager|-|Remove From Project| three come before the one in front of Remove From
        // Project, so it is entry 3, counted from 0 with the separator included.
        const auto before = std::count(all.begin(), all.begin() + (long)place, '|');
        project_contextualmenuresult(x, category(x, name), gensym(name), before);
    }

    void run(const char* command) const {
        ASSERT_TRUE(object_commandenabled(x, gensym(command))) << command;
        atom result;
        object_method_typed(x, gensym(command), 0, nullptr, &result);
    }

    // Tests that reopen or reload the project set this anew, as the old pointer can't be used
    // after that.
    _project* x = nullptr;

private:
    std::optional<Searched> searched;
};

TEST_F(ProjectMenus, OfferWhatCanBeDoneWithTheItem) {
    // A bracket in front marks an entry that can't be chosen now, and a lone dash is a separator.
    const std::string start = "Open|Show in File Manager|-|";
    // What is enabled follows from where the file lies. The global version is offered for
    // thud.wav, which exists in both places, copying for clonk.wav, which is only outside, and
    // updating for patchers. gone.wav has no file, so nothing but removal is left.
    const struct {
        const char* name;
        std::string entries;
    } cases[] = {
        {"main.zubpat", start + "Remove From Project|Don't Open on Project Load|(Use Global "
                                "Version|(Copy to Project Folder, Overwriting Existing|Update "
                                "Dependencies"},
        {"voice.zubpat", start + "Include in Project|(Open on Project Load|(Use Global "
                                 "Version|(Copy to Project Folder, Overwriting Existing|Update "
                                 "Dependencies"},
        {"thud.wav", start + "Remove From Project|(Open on Project Load|Use Global Version|(Copy "
                             "to Project Folder, Overwriting Existing|(Update Dependencies"},
        {"clonk.wav", start + "Remove From Project|(Open on Project Load|Copy to Project "
                              "Folder|(Copy to Project Folder, Overwriting Existing|(Update "
                              "Dependencies"},
        {"gone.wav", "(Open|(Show in File Manager|-|Remove From Project"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(menu(c.name), c.entries) << c.name;
}

TEST_F(ProjectMenus, ChooseBetweenTheFileInsideAndTheOneOutside) {
    choose("thud.wav", "Use Global Version");
    EXPECT_EQ(located(x, "thud.wav"), "search/thud.wav");
    // Choosing the outside file changes only where the item points; the one inside is still on
    // disk, so it can be chosen again.
    EXPECT_EQ(read("song/media/thud.wav"), "inside");
    choose("thud.wav", "Use Version in Project Folder");
    EXPECT_EQ(located(x, "thud.wav"), "song/media/thud.wav");
    EXPECT_EQ(read("song/media/thud.wav"), "inside");
    // Needed before the next line: while the file inside is in use, the entry for overwriting is
    // disabled.
    choose("thud.wav", "Use Global Version");
    choose("thud.wav", "Copy to Project Folder, Overwriting Existing");
    EXPECT_EQ(located(x, "thud.wav"), "song/media/thud.wav");
    EXPECT_EQ(read("song/media/thud.wav"), "outside");

    choose("clonk.wav", "Copy to Project Folder");
    EXPECT_EQ(located(x, "clonk.wav"), "song/media/clonk.wav");
    EXPECT_EQ(read("search/clonk.wav"), "outside");
    EXPECT_EQ(listing("song/media"), "clonk.wav thud.wav");
    EXPECT_TRUE(x->parts->unread.empty()); // nobody takes a sound for a patcher

    // Also for one that only a patcher needs, until the project opens again.
    write("search/voice.zubpat", R"({"patcher": {}})");
    // The cached listing of the folder may be older than the file just written, and the entry
    // chosen next needs that file to be found.
    pathcache_rereadfolder(path_getcache(), id("search"));
    choose("voice.zubpat", "Use Global Version");
    object_free(x);
    x = open("");
    EXPECT_EQ(located(x, "voice.zubpat"), "search/voice.zubpat");
}

TEST_F(ProjectMenus, ChooseWhatTheProjectHoldsAndOpens) {
    choose("main.zubpat", "Don't Open on Project Load");
    EXPECT_FALSE(item(x, "main.zubpat")->toplevel);
    choose("main.zubpat", "Open on Project Load");
    EXPECT_TRUE(item(x, "main.zubpat")->toplevel);
    choose("voice.zubpat", "Include in Project");
    EXPECT_TRUE(item(x, "voice.zubpat")->isexplicit);
    // Including the item came first, since this entry is disabled while only a patcher needs it.
    choose("voice.zubpat", "Open on Project Load");
    // Removing takes back what was chosen above, both flags, but not the item, as main.zubpat
    // still needs it.
    choose("voice.zubpat", "Remove From Project");
    ASSERT_TRUE(item(x, "voice.zubpat")); // the other one needs it
    EXPECT_FALSE(item(x, "voice.zubpat")->isexplicit);
    EXPECT_FALSE(item(x, "voice.zubpat")->toplevel); // and opens it
    for (const char* each : {"gone.wav", "clank.wav"}) {
        choose(each, "Remove From Project");
        EXPECT_FALSE(item(x, each)) << each;
    }
    EXPECT_EQ(read("search/clank.wav"), "outside"); // the file stays
}

TEST_F(ProjectMenus, OpenItemsAndShowTheirFiles) {
    static std::string edited;
    const kernel_upcalls before = g_upcalls;
    g_upcalls.jed_openfile = [](const char* name, short folder) -> long {
        edited = full_pathname(folder) + "/" + name;
        return 0;
    };
    choose("beat.js", "Open");
    EXPECT_EQ(edited, full_pathname(id("song/code")) + "/beat.js");

    // The others with the desktop's programs.
    workspace_initclass();
    // The script writes its argument to part and then renames that to opened, so the loop below
    // can't read a file half written.
    const FakeOpener opener(*this, "#!/bin/sh\necho \"$1\" > \"${0%/*}/part\"\n"
                                   "mv \"${0%/*}/part\" \"${0%/*}/opened\"\n");
    for (const auto& [entry, opened] :
         {std::pair("Open", "song/media/thud.wav"), {"Show in File Manager", "song/media"}}) {
        choose("thud.wav", entry);
        // The program runs on its own, so its answer is polled for, up to 5000 times with a
        // millisecond between, about five seconds in all.
        for (int i = 0; i < 5000 && read("bin/opened") == "(none)"; ++i)
            usleep(1000);
        EXPECT_EQ(read("bin/opened"), (folder / opened).string() + "\n");
        // An answer left from the first round would end the second wait at once.
        fs::remove(folder / "bin/opened");
    }

    // New files lie where those of their kind do, and open at once.
    const KeptDesktop desktop;
    // Only the name and the type are made up. The folder is the one proposed in start, so the
    // checks below show that it is where the project's other scripts lie.
    g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long,
                            short start, const char*, const char*, const char*, long) -> long {
        snprintf(name, FILE_NAME_SIZE, "fill.js");
        *type = filetype("TEXT");
        *path = start;
        return 0;
    };
    long count = 0;
    symbol** labels = nullptr;
    catref* const code = category(x, "beat.js");
    project_getheadercontextualmenu(x, code, &count, &labels);
    EXPECT_EQ(taken(count, labels), "Add Existing File...|Add New File...");
    project_headercontextualmenuresult(x, code, 1);
    EXPECT_EQ(read("song/code/fill.js"), "");
    EXPECT_EQ(edited, full_pathname(id("song/code")) + "/fill.js");
    ASSERT_TRUE(item(x, "fill.js"));
    EXPECT_TRUE(item(x, "fill.js")->isexplicit);

    // Several new patchers in a row, and one whose name is taken.
    static std::string named, told;
    // While named is empty, the proposed name is accepted and noted in told; otherwise named
    // replaces it.
    g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long,
                            short start, const char*, const char*, const char*, long) -> long {
        if (named.empty())
            told += std::string(name) + " ";
        else
            snprintf(name, FILE_NAME_SIZE, "%s", named.c_str());
        *type = filetype("JSON");
        *path = start;
        return 0;
    };
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += "refused " + std::string(explanation);
        return 1L;
    };
    // New File.zubpat is proposed and made first, so the second proposal is New File 2.zubpat.
    // main.zubpat exists already and comes back as a refusal.
    for (const char* const each : {"", "", "main.zubpat"}) {
        named = each;
        project_do_add_newfile(x, nullptr);
    }
    EXPECT_EQ(told, "New File.zubpat New File 2.zubpat refused main.zubpat");
    EXPECT_TRUE(item(x, "New File 2.zubpat"));
    posted();
    g_upcalls = before;
}

// These say where each file is, and several can be dragged at once.
TEST_F(ProjectMenus, TakeWhatIsDraggedFromLists) {
    // Drags files from one folder onto the row named by before, and returns the names in that
    // row's category in their new order.
    const auto drop = [this](const char* folder, const char* before,
                             std::initializer_list<std::pair<const char*, const char*>> files) {
        _jdrag* const drag = jdrag_new();
        for (const auto& [name, kind] : files) {
            const std::string pathname = full_pathname(id(folder)) + "/" + name;
            jdrag_additem(drag, filedrag_new(ps_, gensym(pathname.c_str()), gensym(kind)));
        }
        catref* const to = category(x, before);
        EXPECT_TRUE(project_item_acceptsdrag(x, to, nullptr, drag));
        EXPECT_EQ(project_item_dragdrop(x, to, gensym(before), drag), 1);
        std::string names;
        for (symbol* const each : keys_of(project_category_to_dict(x, to)))
            names += std::string(each->name) + " ";
        return names;
    };
    for (const char* const each : {"loops/beat.wav", "loops/hat.wav", "loops/fill.js"})
        write(each, each);
    // Files go in front of the row they are dropped on, in the order of the drag: beat.wav and
    // hat.wav between thud.wav and clonk.wav. fill.js is no sound and doesn't join them, but it
    // becomes an item all the same, as the check of its place shows.
    EXPECT_EQ(
        drop("loops", "clonk.wav",
             {{"beat.wav", "audiofile"}, {"fill.js", "javascript"}, {"hat.wav", "audiofile"}}),
        "thud.wav beat.wav hat.wav clonk.wav clank.wav gone.wav ");
    EXPECT_EQ(located(x, "beat.wav"), "loops/beat.wav");
    EXPECT_EQ(located(x, "fill.js"), "loops/fill.js");

    // One that the project has plays on.
    void* const open = project_open_patcher(x, "main.zubpat", 0);
    ASSERT_TRUE(open);
    drop("song/patchers", "voice.zubpat", {{"main.zubpat", "patcher"}});
    // The same pointer as before: dropping a file that is an item already must not close or
    // replace its open patcher.
    EXPECT_EQ(item(x, "main.zubpat")->document, open);
    object_free(open);
}

TEST_F(ProjectMenus, SavePatchersAnewWithTodaysSuffix) {
    const auto old = [](const char* text) { // as it was written long ago
        return std::string("zub v2;\r#N vpatcher 110 120 510 420;\r#P newex 10 20 50 196617 ") +
               text + ";\r#P pop;\r";
    };
    write("song/patchers/old.pat", old("voice 3"));
    ASSERT_EQ(project_add_file(x, "old.pat", id("song/patchers"), nullptr, nullptr), 1);
    choose("old.pat", "Update Dependencies");
    // The item changes its name along with the file, and what old.pat held is kept beside it as
    // old.bak.pat.
    EXPECT_FALSE(item(x, "old.pat"));
    ASSERT_TRUE(item(x, "old.zubpat"));
    EXPECT_EQ(located(x, "old.zubpat"), "song/patchers/old.zubpat");
    EXPECT_NE(read("song/patchers/old.bak.pat").find("voice 3"), std::string::npos);
    EXPECT_NE(read("song/patchers/old.zubpat").find("dependency_cache"), std::string::npos);

    // Where another file has the new name, nothing happens.
    write("song/patchers/voice.pat", old("bangbang"));
    ASSERT_EQ(project_add_file(x, "voice.pat", id("song/patchers"), nullptr, nullptr), 1);
    posted();
    choose("voice.pat", "Update Dependencies");
    EXPECT_NE(posted().find("voice.zubpat is another file"), std::string::npos);
    EXPECT_TRUE(item(x, "voice.pat"));
    EXPECT_EQ(read("song/patchers/voice.zubpat"), R"({"patcher": {}})");
}

// Into one file: to go on elsewhere, or to be played.
TEST_F(ProjectMenus, PackTheWholeProject) {
    static t_pathid chosen;
    static std::string saved;
    chosen = id("packed");
    const KeptDesktop desktop;
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        // On entry name holds the proposal. It is noted but not changed, so the checks see which
        // name the project came up with.
        saved = name;
        *path = chosen;
        return 0;
    };
    // gone.wav has no file to pack and is taken out, and clonk.wav is copied in. clank.wav stays
    // outside, so that packing has one file to fetch from elsewhere.
    for (const char* each : {"gone.wav", "clonk.wav"})
        choose(each, each[0] == 'g' ? "Remove From Project" : "Copy to Project Folder");
    run("snapshot");
    EXPECT_TRUE(saved.starts_with("song_20") && saved.ends_with(".zubzip")) << saved;
    EXPECT_EQ(listing("packed"), saved);
    // Unpacking puts the project below this path, in Projects. The setting is taken back at the
    // end of the test.
    project_setdefaultpath(id("home"), 0);
    _project* const other = project_unpack(saved.c_str(), chosen);
    ASSERT_TRUE(other);
    EXPECT_EQ(saved, std::string(other->name->name) + ".zubzip");
    const std::string place = "home/Projects/" + std::string(other->name->name);
    EXPECT_EQ(read(place + "/media/thud.wav"), "inside");
    EXPECT_EQ(read(place + "/media/clank.wav"), "outside"); // which lay elsewhere
    EXPECT_EQ(located(other, "voice"), "-");
    EXPECT_EQ(located(other, "voice.zubpat"), place + "/patchers/voice.zubpat");
    EXPECT_TRUE(item(other, "main.zubpat")->toplevel);

    posted();
    run("savecoll");
    EXPECT_EQ(saved, "song.zbf");
    EXPECT_NE(posted().find("Successfully built project song to collective."), std::string::npos);
    xpcoll* const collective = xpcoll_open("song.zbf", chosen, 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(collective);
    std::string names;
    // Patchers come first, main.zubpat before the voice.zubpat it needs, then the sounds and the
    // script.
    for (const linklistelem* e = xpcoll_getentries(collective)->head; e; e = e->next)
        names += std::string(((xpcentry*)e->thing)->name->name) + " ";
    EXPECT_EQ(names, "main.zubpat voice.zubpat thud.wav clonk.wav clank.wav beat.js ");
    object_free(collective);
    project_free_open();
    project_clean_defaultpath(0);
}

TEST_F(ProjectMenus, SayWhenAnArchiveCantBeWritten) {
    static t_pathid chosen;
    static std::string told;
    // The folder's number is taken while it exists and stays in use after the folder is removed,
    // so that it is the writing that fails, not the choice of a place.
    chosen = id("unplugged");
    fs::remove(folder / "unplugged");
    const KeptDesktop desktop;
    g_desktop.savefile = [](char*, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        *path = chosen;
        return 0;
    };
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told = explanation;
        return 1L;
    };
    run("snapshot");
    EXPECT_TRUE(told.ends_with(".zubzip")) << told;
    posted();
}

TEST_F(ProjectMenus, ShowTheProjectsFolderAndReadItAnew) {
    workspace_initclass();
    const FakeOpener opener(*this, "#!/bin/sh\necho \"$1\" > \"${0%/*}/part\"\n"
                                   "mv \"${0%/*}/part\" \"${0%/*}/opened\"\n");
    run("showprojectfolder");
    for (int i = 0; i < 5000 && read("bin/opened") == "(none)"; ++i)
        usleep(1000);
    EXPECT_EQ(read("bin/opened"), folder.string() + "\n"); // which has it selected

    static std::string edited;
    const kernel_upcalls before = g_upcalls;
    g_upcalls.jed_openfile = [](const char* name, short path) -> long {
        edited = full_pathname(path) + "/" + name;
        return 0;
    };
    run("showopenactions");
    g_upcalls = before;
    EXPECT_EQ(edited, full_pathname(id("song")) + "/openactions.txt");
    EXPECT_EQ(read("song/openactions.txt"), "");

    // Outwardly the attribute is a small number, while the field holds a file type: 2 is stored as
    // the type mmmm and read back as 2.
    object_attr_setlong(x, "kdevtype"_sym, 2);
    EXPECT_EQ(x->kdevtype, (long)filetype("mmmm"));
    EXPECT_EQ(object_attr_getlong(x, "kdevtype"_sym), 2);
    EXPECT_EQ(object_attr_getsym(x, "filepath"_sym),
              gensym((full_pathname(id("song")) + "/song.zubproj").c_str()));

    // An edit of its file by other means counts once it is read again.
    project_save_now(x);
    // This text has the kdevtype set above, thanks to the save just before; the check for 2 after
    // reloading depends on that.
    std::string file = read("song/song.zubproj");
    const size_t place = file.find("beat.js");
    ASSERT_NE(place, std::string::npos);
    write("song/song.zubproj", file.replace(place, 7, "drum.js"));
    write("song/code/drum.js", "post()");
    project_do_reload(x);
    // Reloading may end the object that x points to, so the pointer is dropped and the open
    // project looked up again.
    x = nullptr;
    project_each_open([this](_project* each) { x = each; });
    ASSERT_TRUE(x);
    EXPECT_TRUE(item(x, "drum.js") && !item(x, "beat.js"));
    EXPECT_EQ(object_attr_getlong(x, "kdevtype"_sym), 2);

    // Without a file there is nothing else to read.
    fs::remove(folder / "song/song.zubproj");
    // With song.zubproj gone, a reload has to leave an open project with the items it had, drum.js
    // among them.
    project_do_reload(x);
    x = nullptr;
    project_each_open([this](_project* each) { x = each; });
    ASSERT_TRUE(x);
    EXPECT_TRUE(item(x, "drum.js"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

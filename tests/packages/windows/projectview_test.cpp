/*
 * Drives projects the way a user would and checks what the tree shows, what lies on disk and what
 * open patchers know of it. The tree tests build a project in memory, hand it to a view component
 * and compare the rows as one line of text, mostly after regenerateTree has taken in a change. The
 * folder tests write real files, often open patchers from them first, then load the project and
 * compare paths, contents and flags. They return at once without a display, and call project_init
 * and make sure of a path cache before they load anything. Work that the project defers is let
 * through by pumping messages and the scheduler before the result is read.
 */
#include "files/paths/pathobject.h"
#include "files/searchpath/pathcache.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/packages.h"
#include "packages/projects/messages.h"
#include "packages/windows/ProjectViewComponent.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/editors/jed.h"
#include "ui/windows/jwind.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/devicefile.h"
#include "zub/jcolor.h"
#include "zub/jdrag.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <set>

namespace {

// Holds a project of four items: a patcher, two sounds and a script that the patcher needs. The
// view is made directly on a bare _projectview, so that no patcher window is involved.
class ProjectTree : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        project_init();
        x = (_project*)object_new("nobox"_sym, "project"_sym, "song"_sym, (long)PROJECT_INPATCHER,
                                  3L);
        for (const auto& [name, kind] : {std::pair("verse.zubpat", "patcher"),
                                         {"Kick Drum.wav", "audiofile"},
                                         {"bell.wav", "audiofile"}})
            project_add_dataspec(x, project_init_dataspec(x, name, kind, 1, 1, 0, 0));
        // Only the patcher needs it.
        dataspec* const needed = project_init_dataspec(x, "voice.js", "javascript", 0, 1, 0, 0);
        // The keys are the names of the files that need this one. Through this entry the tree can
        // put voice.js below verse.zubpat.
        needed->dependents = hashtab_new(0);
        hashtab_flags(needed->dependents, KFLAG_DATA);
        hashtab_storelong(needed->dependents, "verse.zubpat"_sym, 0);
        project_add_dataspec(x, needed);
        // The box is zeroed and was never set up by its class, so the filter has to be given a
        // symbol before the component reads the box.
        box.filtertext = ps_;
        component = std::make_unique<ProjectViewComponent>(&box, nullptr, &x->header);
        component->setSize(300, 400);
    }
    void TearDown() override {
        // The component was given the project's header, so it has to go before the project is
        // freed.
        component = nullptr;
        object_free(x);
        ViewTest::TearDown();
    }

    juce::TreeView& tree() const {
        return *dynamic_cast<juce::TreeView*>(component->getChildComponent(0));
    }
    // "patchers(verse.zubpat(voice.js)) ..."
    juce::String shown(juce::TreeViewItem* item = nullptr) const {
        item = item ? item : tree().getRootItem();
        juce::StringArray names;
        for (int i = 0; i < item->getNumSubItems(); ++i) {
            const juce::String inner = shown(item->getSubItem(i));
            names.add(item->getSubItem(i)->getUniqueName().fromLastOccurrenceOf("/", false, false) +
                      (inner.isEmpty() ? "" : "(" + inner + ")"));
        }
        return names.joinIntoString(", ");
    }
    // Sets the filter and rebuilds, as a changed filtertext alone does not alter rows that exist
    // already.
    juce::String filtered(const char* text) {
        box.filtertext = gensym(text);
        component->regenerateTree();
        return shown();
    }

    _project* x = nullptr;
    _projectview box{};
    // Declared after box, which it points to, so that it would also be destroyed before it.
    std::unique_ptr<ProjectViewComponent> component;
};

} // namespace

TEST_F(ProjectTree, ShowsWhatPatchersNeedBelowThem) {
    EXPECT_EQ(shown(), "patchers(verse.zubpat(voice.js)), media(Kick Drum.wav, bell.wav)");
    // With both modes switched on the sounds are sorted without regard to case: by bytes "K" (75)
    // would come before "b" (98), yet bell.wav is first. The script leaves its patcher and gets a
    // category of its own.
    object_attr_setlong(x, "sortmode"_sym, 1);
    object_attr_setlong(x, "viewmode"_sym, 1);
    component->regenerateTree();
    EXPECT_EQ(shown(), "patchers(verse.zubpat), media(bell.wav, Kick Drum.wav), code(voice.js)");
}

TEST_F(ProjectTree, KeepsRowsThatMatchOrHoldAMatch) {
    const struct {
        // "rumk" has to fail because nothing holds those letters in one run, while "k d" matches
        // across the space in "Kick Drum". "VOICE" matches in spite of its case and keeps the
        // patcher above it, though that does not match itself. An empty text shows everything
        // again.
        const char *text, *rows;
    } cases[] = {{"rumk", ""},
                 {"k d", "media(Kick Drum.wav)"},
                 {"VOICE", "patchers(verse.zubpat(voice.js))"},
                 {"bell", "media(bell.wav)"},
                 {"", "patchers(verse.zubpat(voice.js)), media(Kick Drum.wav, bell.wav)"}};
    for (const auto& c : cases)
        EXPECT_EQ(filtered(c.text), c.rows) << c.text;
}

TEST_F(ProjectTree, RemovesTheSelectedItemAndKeepsTheSelectionOtherwise) {
    catref* const media = project_getcategoryreference(x, 1);
    void* category = nullptr;
    symbol* name = nullptr;
    component->restoreSelection(media, "bell.wav"_sym);
    EXPECT_TRUE(component->getSelection(&category, &name));
    EXPECT_EQ(name, "bell.wav"_sym);
    // The key acts on the selected row. After the rebuild that row is gone, so getSelection must
    // report nothing rather than a name that no longer exists.
    component->keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
    component->regenerateTree();
    EXPECT_EQ(shown(), "patchers(verse.zubpat(voice.js)), media(Kick Drum.wav)");
    EXPECT_FALSE(component->getSelection(&category, &name));
}

TEST_F(ProjectTree, MovesAnItemThatIsDragged) {
    if (!class_findbyname("box"_sym, "projectview"_sym))
        projectview_initclass();
    _jpatcher* const patcher =
        new_patcher(R"({"boxes": [{"box": {"zubclass": "projectview", "id": "p"}}]})");
    void* const source = jpatcher_getboxfromid(patcher, "p"_sym);
    ASSERT_TRUE(source);
    // The role and the name are set after loading, since the box ignores both when they come from
    // a file.
    object_attr_setsym(source, "dragrole"_sym, "audiofile"_sym);
    object_method(source, "setname"_sym, "bell.wav"_sym);
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, source, nullptr);
    // Makes the drag come from the project's own view, so that the drop is a move within the
    // project.
    x->projectview = source;
    catref* const media = project_getcategoryreference(x, 1);
    // The name is that of the row dropped on. The dragged item ends up before it: "Kick Drum.wav,
    // bell.wav" becomes "bell.wav, Kick Drum.wav".
    EXPECT_EQ(project_item_dragdrop(x, media, "Kick Drum.wav"_sym, drag), 1);
    // The box dies with the patcher below, while the project lives until TearDown and must not
    // keep a pointer to it.
    x->projectview = nullptr;
    component->regenerateTree();
    EXPECT_EQ(shown(), "patchers(verse.zubpat(voice.js)), media(bell.wav, Kick Drum.wav)");
    object_free(patcher);
}

// A project that is open, or none: anything else may come out of a file.
TEST_F(ProjectTree, BelongsToABoxThatAnswersDrags) {
    if (!class_findbyname("box"_sym, "projectview"_sym))
        projectview_initclass();
    _jpatcher* const patcher =
        new_patcher(R"({"boxes": [{"box": {"zubclass": "projectview", "id": "p",
            "name": "made.wav", "dragrole": "audiofile", "filtertext": "a"}}]})");
    auto* const shown = (_projectview*)jpatcher_getboxfromid(patcher, "p"_sym);
    ASSERT_TRUE(shown);
    for (const symbol* const each : {shown->name, shown->dragrole, shown->filtertext})
        EXPECT_EQ(each, ps_); // a file's mean nothing
    object_method(shown, "setname"_sym, "bell.wav"_sym);
    object_attr_setsym(shown, "dragrole"_sym, "audiofile"_sym);
    symbol* name = nullptr;
    EXPECT_EQ(object_method(shown, "getname"_sym, &name), (void*)"bell.wav"_sym);
    EXPECT_EQ(name, "bell.wav"_sym);
    // The name also comes back as the result, so the place to write it to may be null.
    EXPECT_EQ(object_method(shown, "getname"_sym, nullptr), (void*)"bell.wav"_sym);

    object *const open = &x->header, *const other = &patcher->header;
    const struct {
        const char* what;
        atom value;
        object* model;
    } cases[] = {
        {"an open project", object_atom(open), open},
        {"nothing", object_atom(nullptr), nullptr},
        {"its address", long_atom((long)open), project_isopen(open) ? open : nullptr},
        {"no address", long_atom(0), nullptr},
        {"another address", long_atom((long)other), nullptr},
        {"a name", symbol_atom("song"), nullptr},
        {"a fraction", float_atom(1), nullptr},
    };
    for (const auto& each : cases) {
        atom value = each.value;
        object_attr_setvalueof(shown, "model"_sym, 1, &value);
        EXPECT_EQ(shown->model, each.model) << each.what;
        // Each case starts from null, so that the model it finds comes from its own value. It also
        // leaves none behind when the patcher is freed.
        shown->model = nullptr;
    }
    object_free(patcher);
}

TEST_F(ProjectTree, MarksTheGoalOfADragInTheColorOfTheTheme) {
    // The path is relative, so the tests have to run from the directory that holds resources.
    const t_pathid themes =
        pathid_fromdiskpath(std::filesystem::absolute("resources/interfaces/themes").string());
    std::set<juce::uint32> colors;
    for (const char* const theme : {"light.zubtheme", "default.zubtheme"}) {
        ASSERT_EQ(jcolor_loadtheme(theme, themes, 0), 0);
        // The component takes its colors over when it is told of the change. Without this call
        // both rounds could read the same one.
        component->sendLookAndFeelChange();
        colors.insert(tree().findColour(juce::TreeView::dragAndDropIndicatorColourId).getARGB());
    }
    // A set keeps equal colors once, so two entries prove that each theme gave its own.
    EXPECT_EQ(colors.size(), 2u);
}

TEST_F(ProjectTree, TakesFilesWhereTheyBelong) {
    // The first row is the patchers category, which has no use for a sound. The root accepts the
    // same file, as it is not bound to one kind.
    auto* const header = tree().getRootItem()->getSubItem(0);
    EXPECT_FALSE(header->isInterestedInFileDrag({"/tmp/drum.wav"}));
    EXPECT_TRUE(tree().getRootItem()->isInterestedInFileDrag({"/tmp/drum.wav"}));
}

// Combines the view set up by ViewTest with a folder on disk, whose helpers write files and give
// the ids of folders.
class ProjectFolders : public ViewTest, public TestFolder {};

TEST_F(ProjectFolders, KeepPatchersTogetherWithTheirFiles) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    write("song/kick.wav", "kick");
    write("song/mixer.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("song/verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "m", "name": "mixer.zubpat"}}]}})");
    write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1})");
    auto* const verse = (_jpatcher*)fileload("verse.zubpat", id("song")); // before the project
    ASSERT_TRUE(verse);
    object_method(verse, "vis"_sym);
    // The patcher inside the bpatcher box belongs to that box, so only verse is freed at the end.
    auto* const mixer = (_jpatcher*)jbox_get_object((_jbox*)jpatcher_getboxfromid(verse, "m"_sym));
    ASSERT_TRUE(jpatcher_is_patcher(mixer));
    ASSERT_TRUE(project_load("song.zubproj", id("song")));
    // Loading sorted the loose files into folders by category. The sound file holds nothing but
    // the text "kick" and ends up in other.
    EXPECT_EQ(listing("song"), "other other/kick.wav patchers patchers/mixer.zubpat "
                               "patchers/verse.zubpat song.zubproj");
    // The search takes a buffer that can be written to, not a literal. A result of 0 means that
    // the file was found.
    char name[PATH_NAME_SIZE] = "kick.wav";
    t_pathid folder = 0;
    uint32_t type = 0;
    EXPECT_EQ(locatefile_forobject(verse, name, &folder, &type, nullptr, 0), 0);
    // Both patchers were open when their files moved. They have to follow, the nested one too, or
    // a later save would go to the old place.
    EXPECT_EQ(verse->path, id("song/patchers"));
    EXPECT_EQ(mixer->path, id("song/patchers"));
    object_free(verse);
    project_free_open();
}

// It is open once, finds the project's files, and keeps them for what is made in it later.
TEST_F(ProjectFolders, BelongToTheirPatchersHoweverTheseWereOpened) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    // The box is named after voice.zubpat, which lies in the project only. While the patcher has
    // no project the box finds nothing and stays bogus.
    const std::string patcher = R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "v", "text": "voice"}}]}})";
    const auto opened = [this](const char* name, const char* folder) {
        auto* const x = (_jpatcher*)fileload(name, id(folder));
        object_method(x, "vis"_sym);
        return x;
    };
    const auto finds = [](_jpatcher* x) {
        char name[PATH_NAME_SIZE] = "kick.wav";
        t_pathid path = 0;
        uint32_t type = 0;
        return !locatefile_forobject(x, name, &path, &type, nullptr, 0);
    };
    // One pass is not enough when deferred work queues more of its own, so the scheduler is run 20
    // times.
    const auto turn = [] {
        handle_messages(30);
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    };
    // The patcher can be the project's own and open before it, can be added once the project is
    // open, or can be tied to it directly.
    enum road { before, added, elsewhere };
    for (const road each : {before, added, elsewhere}) {
        SCOPED_TRACE(each);
        // Every file is written anew in each round, so that no round starts from what the one
        // before left of them.
        write("song/media/kick.wav", "kick");
        write("song/patchers/main.zubpat", patcher);
        write("song/patchers/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        write("aside/other.zubpat", patcher);
        write("song/song.zubproj", R"({"name": "song", "readonly": 0, "contents": {"patchers": {
            "main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}}}})");
        _jpatcher* const x = each == before ? opened("main.zubpat", "song/patchers")
                                            : opened("other.zubpat", "aside");
        EXPECT_FALSE(finds(x));
        _project* const project = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(project);
        turn(); // its main patcher opens
        if (each == added)
            project_add_file(project, "other.zubpat", id("aside"), nullptr, nullptr);
        if (each == elsewhere) // as one that was opened by a box of the project, or saved elsewhere
            jpatcher_setproject(x, project);
        dataspec* main = nullptr;
        // False means that the name is in use, and then the item that has it is handed out. This
        // serves as a lookup by name.
        ASSERT_FALSE(project_itemname_is_unique(project, "main.zubpat", &main));
        ASSERT_TRUE(main->document);
        // In the first round the project has to take the patcher that is open already, not open
        // main.zubpat a second time. In the others main is a document of its own beside x.
        EXPECT_EQ(main->document == &x->header, each == before);
        EXPECT_TRUE(finds(x));
        turn(); // its boxes take what they missed
        // Tying a patcher to the project lets it find files but leaves the boxes it has as they
        // are, so only that round still has a bogus one.
        EXPECT_EQ(jbox_get_bogus(jpatcher_getboxfromid(x, "v"_sym)) != 0, each == elsewhere);
        project_unvis(project);
        // In the first round main is x itself and is still needed. In the others it goes, so that
        // x is the last one to hold the project.
        if (each != before)
            object_free(main->document);
        turn();
        // The project's window is gone, but a patcher still uses its files. It closes once x is
        // freed and the deferred work has run.
        ASSERT_TRUE(project_isopen(project));
        EXPECT_TRUE(finds(x));
        object_free(x);
        turn();
        EXPECT_FALSE(project_isopen(project));
    }
}

// Else edits would go to a file that the project no longer uses.
TEST_F(ProjectFolders, AreWhereAnOpenPatcherIsSavedOnceItsFileWasCopiedThere) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    const std::string empty = R"({"patcher": {"fileversion": 1, "boxes": []}})";
    write("aside/idea.zubpat", empty);
    write("aside/verse.zubpat", empty);
    // Has other contents than the verse in aside, so the copy may not replace it and has to take
    // the name "verse 2.zubpat".
    write("song/patchers/verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "int 1"}}]}})");
    // With autolocalize on, adding a file copies it into the project at once, which is what the
    // paths below rely on.
    write("song/song.zubproj", R"({"name": "song", "readonly": 0, "autolocalize": 1})");
    _project* const x = project_load("song.zubproj", id("song"));
    ASSERT_TRUE(x);
    std::vector<void*> opened;
    for (const auto& [name, now] :
         {std::pair("idea.zubpat", "idea.zubpat"), std::pair("verse.zubpat", "verse 2.zubpat")}) {
        SCOPED_TRACE(name);
        auto* const patcher = (_jpatcher*)fileload(name, id("aside"));
        object_method(patcher, "vis"_sym);
        dataspec* item = nullptr;
        EXPECT_EQ(project_add_file(x, name, id("aside"), nullptr, &item), 1);
        ASSERT_TRUE(item);
        // The item must hold the very patcher that is open, whose folder and file name both change
        // to those of the copy.
        EXPECT_EQ(item->document, &patcher->header);
        EXPECT_EQ(patcher->path, id("song/patchers"));
        EXPECT_STREQ(patcher->filename->name, item->name->name);
        EXPECT_STREQ(item->name->name, now);
        opened.push_back(patcher);
    }
    for (void* const each : opened)
        object_free(each);
    project_free_open();
}

// Else what is edited there would no longer reach the patcher that uses it.
TEST_F(ProjectFolders, TakeOpenPatchersInTogetherWithTheirParts) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    // Gives the patcher that box "p" has loaded, which is a different object from one opened by
    // its name with fileload.
    const auto part_of = [](_jpatcher* x) {
        return (_jpatcher*)jbox_get_object((_jbox*)jpatcher_getboxfromid(x, "p"_sym));
    };
    // The parts lie once in a folder that the path cache searches and once in one that it does not
    // know.
    for (const bool searched : {false, true}) {
        SCOPED_TRACE(searched);
        const std::string place = searched ? "library" : "aside";
        // Builds a chain: set uses voice, voice uses tone, and tone holds a plain int that ends
        // it.
        for (const auto& [name, part] :
             {std::pair("set", "voice"), {"voice", "tone"}, {"tone", "int"}})
            write(place + "/" + name + ".zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"zubclass": "newobj", "id": "p", "text": ")" +
                                                      std::string(part) + R"("}}]}})");
        if (searched)
            pathcache_fast_addfolder(path_getcache(), id(place));
        // Clears what the first round put into the project, as its copies would otherwise be there
        // before the second begins.
        std::filesystem::remove_all(folder / "song");
        write("song/song.zubproj", R"({"name": "song", "readonly": 0})");
        std::vector<_jpatcher*> opened;
        for (const char* const name : {"set.zubpat", "voice.zubpat", "tone.zubpat"}) {
            opened.push_back((_jpatcher*)fileload(name, id(place)));
            object_method(opened.back(), "vis"_sym);
        }
        _jpatcher *const set = opened[0], *const voice = opened[1], *const tone = opened[2];
        _project* const x = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(x);
        EXPECT_EQ(project_add_file(x, "set.zubpat", id(place), nullptr, nullptr), 1);
        // Finds the parts that set needs. Only set itself was added, and the menu command below is
        // given voice by name.
        project_read_needs(x, 0);
        constexpr long copytofolder = 6;
        project_contextualmenuresult(x, project_find_cat("patcher"_sym), "voice.zubpat"_sym,
                                     copytofolder);
        // Copying moves voice into the project only when its folder is searched. In either case
        // the one opened by itself and the one inside set must agree on where their file is, or
        // edits in one would not reach the other.
        EXPECT_EQ(voice->path, id(searched ? "song/patchers" : place));
        EXPECT_EQ(part_of(set)->path, voice->path);
        project_consolidate(x, 1, 0);
        // Consolidating brings in the whole chain from both places. The five are the three opened
        // by name and the two that sit in boxes, all of which must point to the copies.
        for (_jpatcher* const each : {set, voice, tone, part_of(set), part_of(voice)})
            EXPECT_EQ(each->path, id("song/patchers")) << each->filename->name;
        for (_jpatcher* const each : opened)
            object_free(each);
        project_free_open();
        // The path cache is shared by all tests, so a folder left in it could be searched by later
        // ones.
        if (searched)
            pathcache_fast_removefolder(path_getcache(), id(place));
    }
}

TEST_F(ProjectFolders, ShowTheirWindowWhenNothingElseWouldBeSeen) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    // At 0 no patcher opens with the project, so its window appears although it is to be hidden.
    // At 1 main.zubpat opens, and the window can stay away.
    for (const int toplevel : {0, 1}) {
        write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1, "contents": {
            "patchers": {"main.zubpat": {"kind": "patcher", "local": 1, "toplevel": )" +
                                       std::to_string(toplevel) + "}}}}");
        _project* const x = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(x);
        EXPECT_EQ(x->projectwindow != nullptr, !toplevel);
        project_free_open();
    }
}

TEST_F(ProjectFolders, GiveTheirExternalsToPatchersThatAreOpen) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "c", "text": "countdown 3"}}]}})");
    write("song/song.zubproj", R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}},
        "externals": {"countdown.zbo": {"kind": "object", "local": 1}}}})");
    auto* const x = (_jpatcher*)fileload("main.zubpat", id("song/patchers"));
    object_method(x, "vis"_sym);
    // The external is not in the project's folder yet and the project is not open, so the box
    // starts out bogus. This makes the later check mean something.
    EXPECT_TRUE(jbox_get_bogus(jpatcher_getboxfromid(x, "c"_sym)));
    std::filesystem::create_directories(folder / "song/externals");
    std::filesystem::copy(EXTERNALS_FOLDER "/countdown.zbo",
                          folder / "song/externals/countdown.zbo",
                          std::filesystem::copy_options::recursive);
    ASSERT_TRUE(project_load("song.zubproj", id("song")));
    // The boxes are made good by deferred work, not within project_load, so it needs time to run
    // before the check.
    handle_messages(30);
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    // The box is looked up by its id again instead of kept from before, as the one that was bogus
    // may have been replaced.
    EXPECT_FALSE(jbox_get_bogus(jpatcher_getboxfromid(x, "c"_sym)));
    object_free(x);
    project_free_open();
}

TEST_F(ProjectFolders, LeaveWhatIsOpenInItsPlaceAndAskAboutItsEdits) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    write("song/sketches/idea.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("song/sketches/other.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    // With autoorganize off, loading leaves the files where they are, so that what moves below is
    // the work of project_consolidate.
    write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1, "autoorganize": 0})");
    auto* const idea = (_jpatcher*)fileload("idea.zubpat", id("song/sketches"));
    ASSERT_TRUE(idea);
    object_method(idea, "vis"_sym);
    _project* const x = project_load("song.zubproj", id("song"));
    ASSERT_TRUE(x);
    project_consolidate(x, 1, 0);
    // The closed patcher that the project does not list is set aside under its old subfolder,
    // sketches. The open one stays, as moving it would take the file from under its window.
    EXPECT_EQ(listing("song"), "_DeletedItems _DeletedItems/sketches "
                               "_DeletedItems/sketches/other.zubpat sketches "
                               "sketches/idea.zubpat song.zubproj");
    // Static, since a lambda can only become the plain function pointer that advise takes if it
    // captures nothing.
    static std::string asked;
    static long answer;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        asked += explanation;
        return answer;
    };
    // Without edits there is nothing to ask, and the result is true: the caller may go on.
    EXPECT_TRUE(project_save_edits(x));
    EXPECT_EQ(asked, "");
    jpatcher_set_dirty(idea, 1);
    // Save has to come last because it clears the dirty flag, after which no question would be
    // asked. Cancel returns false and keeps the edits, Don't Save returns true and leaves the
    // patcher dirty.
    for (const long each : {3L, 2L, 1L}) { // Cancel, Don't Save, Save
        answer = each;
        EXPECT_EQ(project_save_edits(x), each != 3) << each;
        EXPECT_EQ(jpatcher_getdirty(idea) != 0, each != 1) << each;
    }
    // The name appears three times for three calls, so each asks exactly once about the one
    // patcher that is dirty.
    EXPECT_EQ(asked, "idea.zubpatidea.zubpatidea.zubpat");
    object_free(idea);
    project_free_open();
}

// One of a name goes aside when its category's folder has another, but none that is worked on.
TEST_F(ProjectFolders, LeaveWhatIsOpenBesideANamesake) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    const auto patcher = [](const std::string& text) {
        return R"({"patcher": {"fileversion": 1, "boxes": [{"box": )" + text + "}]}}";
    };
    const std::string comment = R"({"zubclass": "newobj", "text": "int 1"})";
    write("song/verse.zubpat",
          patcher(R"({"zubclass": "bpatcher", "id": "m", "name": "mixer.zubpat"})"));
    for (const char* const name : {"mixer", "closed"})
        write("song/" + std::string(name) + ".zubpat", patcher(comment));
    write("song/beat.js", "post(1)");
    // Each of the three patchers gets a namesake with other contents in the category's folder, and
    // the script gets one in code. Their files cannot simply be moved there.
    for (const char* const name : {"verse", "mixer", "closed"})
        write("song/patchers/" + std::string(name) + ".zubpat",
              patcher(R"({"zubclass": "newobj", "text": "int 2"})"));
    write("song/code/beat.js", "post(2)");
    write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1, "autoorganize": 0})");
    auto* const verse = (_jpatcher*)fileload("verse.zubpat", id("song"));
    ASSERT_TRUE(verse);
    object_method(verse, "vis"_sym);
    auto* const mixer = (_jpatcher*)jbox_get_object((_jbox*)jpatcher_getboxfromid(verse, "m"_sym));
    ASSERT_TRUE(jpatcher_is_patcher(mixer));
    ASSERT_EQ(mixer->path, id("song"));
    ASSERT_EQ(jed_openfile("beat.js", id("song")), 0);
    // The editor just opened is the last window in the list. It is fetched now, before loading the
    // project can add others.
    void* const editor = jwind_getat(jwind_getcount() - 1);
    _project* const x = project_load("song.zubproj", id("song"));
    ASSERT_TRUE(x);
    // Organizing runs twice, as the second pass meets the files that the first one left and must
    // decide the same.
    for (int turn = 0; turn < 2; ++turn) {
        project_organize(x, 1);
        for (const char* const name : {"verse.zubpat", "mixer.zubpat", "beat.js"})
            EXPECT_TRUE(std::filesystem::exists(folder / "song" / name)) << name;
        // Nobody has this one open, so it does leave the top folder. It shows that the others
        // stayed because they are in use and not because nothing was done.
        EXPECT_FALSE(std::filesystem::exists(folder / "song/closed.zubpat"));
        EXPECT_EQ(verse->path, id("song"));
        EXPECT_EQ(mixer->path, id("song")); // where it will be saved
    }
    // The window's owner is freed, not the window itself.
    object_free(jwind_owner(editor));
    object_free(verse);
    project_free_open();
}

// Saving asks about newer ones at their new place, too, and about nothing else.
TEST_F(ProjectFolders, KeepWhatOpenPatchersKnowOfTheirFiles) {
    if (!runs_on_display())
        return;
    namespace fs = std::filesystem;
    project_init();
    if (!path_getcache())
        path_buildcache();
    const std::string text = R"({"patcher": {"fileversion": 1, "boxes": []}})";
    const char* const names[] = {"same", "newer", "twin"};
    for (const std::string name : names)
        write("song/" + name + ".zubpat", text);
    write("song/patchers/twin.zubpat", text); // both become one
    // Makes the twin in the category's folder far older than the one that is opened, while their
    // text is the same. A patcher that compared dates alone would then think that its file had
    // changed.
    fs::last_write_time(folder / "song/patchers/twin.zubpat", fs::file_time_type{});
    write("song/song.zubproj", R"({"name": "song", "hideprojectwindow": 1, "autoorganize": 0})");
    std::vector<_jpatcher*> open;
    for (const std::string name : names) {
        open.push_back((_jpatcher*)fileload((name + ".zubpat").c_str(), id("song")));
        ASSERT_TRUE(open.back());
        object_method(open.back(), "vis"_sym);
    }
    // Written after the patcher was opened, with one line break more, so this file really is newer
    // than what the patcher read.
    write("song/newer.zubpat", text + "\n");
    _project* const x = project_load("song.zubproj", id("song"));
    ASSERT_TRUE(x);
    project_organize(x, 1);
    for (_jpatcher* const each : open) {
        const std::string name = each->filename->name;
        EXPECT_EQ(each->path, id("song/patchers")) << name;
        // Moving must neither hide a real change nor make one up: only newer.zubpat differs, while
        // same and twin do not, although all three have a new folder.
        EXPECT_EQ(jpatcher_filediffers(each), name == "newer.zubpat") << name;
        object_free(each);
    }
    project_free_open();
}

TEST_F(ProjectFolders, AreFilledOnceTheDeviceIsSaved) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    // The upcalls are global. They are kept here and put back at the end, since
    // packages_fillupcalls replaces them for every test that follows.
    const auto upcalls = g_upcalls;
    packages_fillupcalls();
    // Gives projects a default folder inside the test's own, which project_clean_defaultpath takes
    // back below.
    project_setdefaultpath(id("home"), 1);
    // The project is written inside the patcher, so the device file carries both and the project
    // comes into being when the file is loaded.
    const std::string text = R"({"patcher": {"fileversion": 1, "boxes": [],
        "project": {"browsertext": "Long waves", "hideprojectwindow": 1}}})";
    ASSERT_EQ(devicefile_write("swell.kdev", id("devices"), devicefile_kind("m"_sym), "Long waves",
                               text.data(), text.size()),
              0);
    auto* const patcher = (_jpatcher*)fileload("swell.kdev", id("devices"));
    ASSERT_TRUE(patcher);
    auto* const x = (_project*)patcher_project(patcher);
    ASSERT_TRUE(x);
    object_method(patcher, "vis"_sym);
    // Changes only the project in memory. The file still says "Long waves" until something saves
    // the device.
    object_attr_setsym(x, "browsertext"_sym, "Short waves"_sym);
    jpatcher_set_dirty(patcher, 1);
    ASSERT_TRUE(project_makefolder(x));
    // Has to follow project_makefolder, which provides the folder, and come before
    // project_consolidate, after which the device is expected to be saved.
    project_folderfilled(x);
    project_consolidate(x, 1, 0);
    EXPECT_FALSE(jpatcher_getdirty(patcher));
    // Read from the disk, since the attribute in memory would hold the new text even if nothing
    // had been saved.
    EXPECT_NE(read("devices/swell.kdev").find("Short waves"), std::string::npos);
    object_free(patcher);
    project_clean_defaultpath(1);
    g_upcalls = upcalls;
}

TEST_F(ProjectFolders, TakeItemsFromOthers) {
    if (!runs_on_display())
        return;
    project_init();
    if (!path_getcache())
        path_buildcache();
    if (!class_findbyname("box"_sym, "projectview"_sym))
        projectview_initclass();
    write("song/media/bell.wav", "bell");
    write("song/song.zubproj", R"({"hideprojectwindow": 1, "contents": {
        "media": {"bell.wav": {"kind": "audiofile", "local": 1}}}})");
    write("set/set.zubproj", R"({"hideprojectwindow": 1})");
    _project* const song = project_load("song.zubproj", id("song"));
    _project* const set = project_load("set.zubproj", id("set"));
    ASSERT_TRUE(song && set);
    _jpatcher* const patcher =
        new_patcher(R"({"boxes": [{"box": {"zubclass": "projectview", "id": "p"}}]})");
    void* const source = jpatcher_getboxfromid(patcher, "p"_sym);
    // The source shows song, while the drop below goes to set. This is what makes the item come
    // from another project.
    object_attr_setobj(source, "model"_sym, song);
    object_attr_setsym(source, "dragrole"_sym, "audiofile"_sym);
    object_method(source, "setname"_sym, "bell.wav"_sym);
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, source, nullptr);
    // Null instead of a row's name: the item is dropped on the category as a whole, which is empty
    // here.
    EXPECT_EQ(project_item_dragdrop(set, project_getcategoryreference(set, 1), nullptr, drag), 1);
    dataspec *item = nullptr, *original = nullptr;
    char name[PATH_NAME_SIZE];
    ASSERT_FALSE(project_itemname_is_unique(song, "bell.wav", &original));
    ASSERT_FALSE(project_itemname_is_unique(set, "bell.wav", &item));
    EXPECT_FALSE(item->missing);
    // Both items resolve to the same folder, song/media, so set refers to the file where it lies
    // and does not get a copy of its own.
    EXPECT_EQ(project_dataspec_topath(set, item, name).path,
              project_dataspec_topath(song, original, name).path);
    object_free(patcher);
    project_free_open();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Drives projects through their life on a real disk: tests write files below the fixture's folder,
 * open a project there, act on it by the calls that menus, patchers and other programs end in, and
 * then compare the disk, the posted lines and the project's items. open() with a text makes that
 * text the project's file, while open("") takes the file as the last step left it, so freeing and
 * opening again shows what was saved. Work that a project puts off is done in turn(), which has to
 * come before checks that rest on it. posted() empties what it returns, so a call whose result is
 * dropped clears the lines of earlier steps. Tests that replace g_upcalls, g_desktop or another
 * global have to leave it as it was for the next one.
 */
#include "files/paths/disktree.h"
#include "files/searchpath/pathcache.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/archive.h"
#include "packages/projects/messages.h"
#include "patcher/patcher.h"
#include "patcher/snapshots/snapshot.h"
#include "tests/packages/projects/detailsbox.h"
#include "tests/packages/projects/projecttest.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/usednames.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

namespace fs = std::filesystem;

using Projects = ProjectTest;

// Joins the keys of one category's dictionary in the order they come, with a space behind each, so
// an expected text ends in a space as well: "beat.wav kick.wav ". The category goes by its number,
// where 0 gives the patchers and 1 the media.
static std::string names_in(_project* x, long category) {
    std::string names;
    for (symbol* each :
         keys_of(project_category_to_dict(x, project_getcategoryreference(x, category))))
        names += std::string(each->name) + " ";
    return names;
}

TEST_F(Projects, SortFilesByKind) {
    // Pairs the kind that stands beside an item in a project's file with the category that such an
    // item is listed under. The two differ in their words, as with "lua", which goes to "code",
    // and a folder has no category of its own but falls under "other".
    const struct {
        const char *kind, *category;
    } cases[] = {{"patcher", "patchers"}, {"audiofile", "media"}, {"object", "externals"},
                 {"json", "data"},        {"folder", "other"},    {"lua", "code"}};
    // The kind is added to the failure text, since the loop would otherwise leave open which of
    // the six pairs didn't match.
    for (const auto& c : cases)
        EXPECT_STREQ(project_find_cat(gensym(c.kind))->name->name, c.category) << c.kind;
}

// Opening is enough to sort the folder: kick.wav moves from the top, verse.wav and notes.txt from
// takes, the sounds into media and the text into data. Two folders are left as they are, one
// because it holds a .zubignore and one because it has a project file of its own. takes remains,
// as kept still lies in it.
TEST_F(Projects, BringFilesIntoTheFoldersOfTheirCategories) {
    write("song/kick.wav", "kick");
    write("song/takes/verse.wav", "verse");
    write("song/takes/notes.txt", "notes");
    // An empty file of this name is enough to exempt its folder. left.wav beside it would
    // otherwise go to media like verse.wav.
    write("song/takes/kept/.zubignore", "");
    write("song/takes/kept/left.wav", "left");
    write("song/intro/intro.zubproj", "{}"); // another project
    write("song/intro/intro.wav", "intro");
    _project* const x = open();
    ASSERT_TRUE(x);
    EXPECT_EQ(listing("song"), "data data/notes.txt intro intro/intro.wav intro/intro.zubproj "
                               "media media/kick.wav media/verse.wav "
                               "song.zubproj takes takes/kept takes/kept/.zubignore "
                               "takes/kept/left.wav");
    // A second one of that name goes aside, an identical one goes.
    write("song/kick.wav", "another kick");
    // This has the contents of song/media/verse.wav, so it can be deleted without loss. kick.wav
    // above differs from its namesake in media, and that is why it has to survive somewhere.
    write("song/verse.wav", "verse");
    // Drops what opening has posted, so that "Merged to media." below can come from the second
    // sorting only.
    posted();
    project_organize(x, 1);
    EXPECT_EQ(read("song/media/kick.wav"), "kick");
    EXPECT_FALSE(fs::exists(folder / "song/verse.wav"));
    // The search is for "/kick.wav" with its slash: the file must lie in some folder below
    // duplicates, whose name the test leaves open.
    const std::string all = listing("song/duplicates");
    EXPECT_NE(all.find("/kick.wav"), std::string::npos) << all;
    EXPECT_NE(posted().find("Merged to media."), std::string::npos);
}

// Fills a project by several routes, frees it and opens it again from its file. Nothing in between
// asks for a save, so what the second half finds is what the project itself has written by the
// time it was freed.
TEST_F(Projects, KeepWhatTheyHoldOverTime) {
    write("loops/beat.wav", "beat");
    write("song/patchers/a.zubpat", R"({"patcher": {}})");
    write("song/media/kick.wav", "kick");
    _project* x = open();
    ASSERT_TRUE(x);
    EXPECT_EQ(project_add_file(x, "kick.wav", id("song/media"), nullptr, nullptr), 1);
    // The result tells whether something was added: 1 the first time, 0 for an item of that name
    // and folder which is there already.
    EXPECT_EQ(project_add_file(x, "kick.wav", id("song/media"), nullptr, nullptr), 0);
    // The fourth argument names the item that the new one goes before. beat.wav is added after
    // kick.wav, yet names_in() lists it first below.
    EXPECT_EQ(project_add_file(x, "beat.wav", id("loops"), "kick.wav"_sym, nullptr), 1);
    EXPECT_EQ(project_add_file(x, "a.zubpat", id("song/patchers"), nullptr, nullptr), 1);
    // A patcher that is added gets this flag by itself, and the flag is what opens a patcher along
    // with its project. It is cleared here because open("") below would otherwise want a.zubpat
    // open, in a test that hasn't set up patchers.
    EXPECT_TRUE(item(x, "a.zubpat")->toplevel);
    item(x, "a.zubpat")->toplevel = false;
    object_attr_setlong(x, "sortmode"_sym, 2);
    object_attr_setsym(x, "browsertext"_sym, "Blue"_sym);
    // Slots count from 1, and slot 1 is the project's own folder, so the first folder that can be
    // added is number 2. That is also why the size is 2 further down, with one folder added.
    project_pathslot_addslot(x, 2, gensym(full_pathname(id("loops")).c_str()), 1, "loops"_sym);
    object_free(x);

    x = open("");
    ASSERT_TRUE(x);
    EXPECT_EQ(names_in(x, 1), "beat.wav kick.wav ");
    EXPECT_EQ(located(x, "beat.wav"), "loops/beat.wav");
    EXPECT_EQ(x->sortmode, 2);
    EXPECT_EQ(x->browsertext, "Blue"_sym);
    EXPECT_EQ(project_pathslot_getprefsize(x), 2);
    EXPECT_EQ(x->readonly, 0);
    EXPECT_EQ(open(""), x); // the same one
    fileinfo info;          // else a double click opens it as text
    EXPECT_EQ(path_fileinfo("song.zubproj", id("song"), &info), 0);
    EXPECT_EQ(info.type, filetype("mPrj"));
}

TEST_F(Projects, BeginWithAPatcher) {
    // project_create_named() makes a first patcher and saves it, so patchers and the objects have
    // to be set up before it is called.
    jpatcher_api_init();
    start_objects();
    id("made");
    _project* const x = project_create_named("fresh", id("made"));
    ASSERT_TRUE(x);
    EXPECT_EQ(listing("made"),
              "fresh fresh/fresh.zubproj fresh/patchers fresh/patchers/fresh.zubpat");
    _dictionary* read = nullptr;
    ASSERT_EQ(dictionary_read("fresh.zubproj", id("made/fresh"), &read), 0);
    // The whole text is compared, which shows that a new project writes its name, version,
    // readonly and contents and leaves out the settings nobody has touched. The patcher is
    // toplevel from the start, so it opens with the project next time.
    EXPECT_EQ(json(read), R"({"name":"fresh","version":1,"readonly":0,"contents":{"patchers":)"
                          R"({"fresh.zubpat":{"kind":"patcher","local":1,"toplevel":1}}}})");
    object_free(read);
    ASSERT_TRUE(item(x, "fresh.zubpat"));
    EXPECT_TRUE(item(x, "fresh.zubpat")->toplevel);
    EXPECT_EQ(x->readonly, 0);
    EXPECT_FALSE(project_create_named("fresh", id("made"))); // is there
    // The name becomes that of a folder and of the file in it. "a/b" would reach into another
    // folder and "" would name none, so both give null, as does a name that is taken.
    EXPECT_FALSE(project_create_named("a/b", id("made")));
    EXPECT_FALSE(project_create_named("", id("made")));
}

// A place of 0 stands for the Projects folder below the default path. It may vanish while the
// program runs, so it can't be made just once when the path is set: creating a project has to make
// it again along with the project's own folder.
TEST_F(Projects, MakeTheFolderForThemAgain) {
    jpatcher_api_init();
    start_objects();
    ASSERT_TRUE(project_setdefaultpath(id("home"), 0));
    fs::remove(folder / "home/Projects"); // by hand, while the program runs
    EXPECT_TRUE(project_create_named("fresh", 0));
    EXPECT_TRUE(fs::exists(folder / "home/Projects/fresh/fresh.zubproj"));
}

// Folders have numbers that stay; all else is given back.
TEST_F(Projects, GiveBackWhatTheyTake) {
    jpatcher_api_init();
    start_objects();
    use_up_names();
    write("song/media/kick.wav", "kick");
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "play kick.wav"}}]}})");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "media": {"kick.wav": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    write("other/other.zubproj", R"({"name": "other", "readonly": 0})");
    write("other/media/hat.wav", "hat");
    // Each entry pairs a name for the failure text with a call that ends where it began, so that
    // it can be repeated: what is opened is freed, what is added is deleted. Only then does
    // something left over point to the call itself.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"opened",
         [&] {
             // What freeing a project puts off is done in turn(). Without it that work would still
             // be waiting when the call ends and would count as something kept.
             object_free(project_load("other.zubproj", id("other")));
             turn();
         }},
        {"written", [&] { object_free(project_serialize(x)); }},
        {"with other patchers",
         [&] {
             // The loop ends with the setting on, so from the second run of this call each one
             // starts from the same state as the one before.
             for (const bool on : {false, true}) {
                 object_attr_setlong(x, "showdependencies"_sym, on);
                 project_read_needs(x, 0);
             }
         }},
        {"with and without a file",
         [&] {
             // The file is added from another project's folder and its item is deleted at once,
             // which leaves the number of items as it was.
             project_add_file(x, "hat.wav", id("other/media"), nullptr, nullptr);
             project_delete_dataspec(x, item(x, "hat.wav"), 0);
         }},
        {"with menus",
         [&] {
             long count = 0;
             symbol** labels = nullptr;
             project_getcontextualmenu(x, project_getcategoryreference(x, 1), "kick.wav"_sym,
                                       &count, &labels);
             // The array of labels belongs to the caller, who gives it back with sysmem_freeptr()
             // and not with delete or free().
             sysmem_freeptr(labels);
         }},
        {"looking for what is missing", [&] { project_check_missing(x); }},
        {"organized", [&] { project_organize(x, 1); }},
    };
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call, 12)) << what;
}

TEST_F(Projects, TellWhatComesAndGoes) {
    write("song/media/kick.wav", "kick");
    _project* const x = open();
    ASSERT_TRUE(x);
    // The listener holds this by reference. It is declared first because locals are destroyed in
    // reverse order, so the text outlives the listener that appends to it.
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        // The data is cast to an itemrecord only for these two messages. Others come to the same
        // listener, and what they carry need not be one.
        if (message == "add"_sym || message == "delete"_sym)
            told += std::string(message->name) + " " + ((itemrecord*)data)->name + " " +
                    std::to_string(((itemrecord*)data)->path == id("song/media")) + " ";
    });
    // Attached after opening, so the record starts empty, and what is told begins with the file
    // added on the next line.
    listener.attach(x);
    project_add_file(x, "kick.wav", id("song/media"), nullptr, nullptr);
    EXPECT_EQ(told, "add kick.wav 1 ");
    // The listener has to be told while the record can still be read: it takes the name and the
    // folder from it, and "delete kick.wav 1" has the 1 only if the path is still that of
    // song/media.
    EXPECT_EQ(project_delete_dataspec(x, item(x, "kick.wav"), 0), 0);
    EXPECT_EQ(told, "add kick.wav 1 delete kick.wav 1 ");
    project_changed(x);
}

// Every setting differs from that of a new project.
TEST_F(Projects, AreWrittenAsTheyWereRead) {
    write("song/media/kick.wav", "kick");
    write("song/patchers/a.zubpat", R"({"patcher": {}})");
    _project* const x = open(R"({"name": "song", "version": 1, "creationdate": 3590052493,
        "modificationdate": 3590052494, "viewrect": [11.0, 22.0, 333.0, 444.0], "autoorganize": 0,
        "hideprojectwindow": 1, "showdependencies": 0, "autolocalize": 1, "browsertext": "Blue",
        "contents": {"patchers": {"a.zubpat": {"kind": "patcher", "local": 1}},
                     "media": {"kick.wav": {"kind": "audiofile", "local": 1}}},
        "layout": {}, "searchpath": {}, "detailsvisible": 1, "kdevtype": 1633771873, "readonly": 1,
        "devpathtype": 0, "devpath": ".", "sortmode": 2, "viewmode": 1})");
    ASSERT_TRUE(x);
    // The file is read from disk again for the comparison, so this also relies on opening having
    // left it alone. Both dictionaries go through json(), which keeps differences in spacing and
    // line breaks out of it. Both belong to the test and are freed below.
    _dictionary *read = nullptr, *const written = project_serialize(x);
    ASSERT_EQ(dictionary_read("song.zubproj", id("song"), &read), 0);
    EXPECT_EQ(json(written), json(read));
    object_free(written);
    object_free(read);
}

namespace {
// Nothing but the header that registering and freeing work with. The tests compare its address and
// have no need of contents.
struct Document {
    object header;
};

// The document of an item, whose user cancels the question when it is to close.
object* open_stubborn(_project* x, const char* name) {
    // A static, so the class is made and registered at the first call and shared by later ones.
    static zubclass* const stubborn = [] {
        zubclass* const c =
            class_new("stubborndocument", nullptr, nullptr, sizeof(Document), nullptr, 0);
        // "wclose" does nothing, so the document is still there after it was asked to close, just
        // as when a user presses Cancel.
        class_addmethod(
            c, (method) + [](void*) {}, "wclose", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    // The unique symbol lets several of these be registered under "nobox" without one taking the
    // place of another.
    auto* const document =
        (object*)object_register("nobox"_sym, symbol_unique(), object_alloc(stubborn));
    // This ties the project to the document, so that it hears when the document is freed and can
    // clear the item's pointer. Without it the item would go on pointing to freed memory.
    object_attach_byptr_register(x, document, "nobox"_sym);
    dataspec* item = nullptr;
    project_itemname_is_unique(x, name, &item);
    item->document = document;
    // Has to follow the pointer set above: the count and the items' documents describe the same
    // thing.
    ++x->openitemcount;
    return document;
}
} // namespace

TEST_F(Projects, KeepAnItemWhoseDocumentStaysOpen) {
    write("song/code/beat.js", "post()");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "code": {"beat.js": {"kind": "javascript", "local": 1}}}})");
    ASSERT_TRUE(x && item(x, "beat.js"));
    object* const document = open_stubborn(x, "beat.js");
    // A result other than 0 says that the item stays. Deleting it while its document lives would
    // leave a window whose item is gone, so the refusal must come before anything is taken away.
    EXPECT_NE(project_delete_dataspec(x, item(x, "beat.js"), 0), 0);
    ASSERT_TRUE(item(x, "beat.js"));
    EXPECT_EQ(item(x, "beat.js")->document, document);
    object_free(document); // and is heard of
    // Freeing the document clears the pointer and leaves the item in place. With nothing open any
    // more, the same deletion returns 0 on the next line.
    EXPECT_FALSE(item(x, "beat.js")->document);
    EXPECT_EQ(project_delete_dataspec(x, item(x, "beat.js"), 0), 0);
    EXPECT_FALSE(item(x, "beat.js"));
    project_changed(x); // as all do that remove some
}

TEST_F(Projects, AreReadAgainOnlyWhenAllTheirDocumentsClose) {
    write("song/code/beat.js", "post()");
    _project* const x = open(R"({"name": "song", "contents": {
        "code": {"beat.js": {"kind": "javascript", "local": 1}}}})");
    ASSERT_TRUE(x && item(x, "beat.js"));
    object* const document = open_stubborn(x, "beat.js");
    // Reading again would replace the items, so the documents are asked to close first. This one
    // stays, and the project has to remain as it is: still open, with the same item holding the
    // same document.
    project_do_reload(x);
    ASSERT_TRUE(project_isopen(x));
    ASSERT_TRUE(item(x, "beat.js"));
    EXPECT_EQ(item(x, "beat.js")->document, document);
    object_free(document);
}

TEST_F(Projects, LeaveDocumentsOpenThatNoPatcherNeedsAnyMore) {
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": [{"box": {"text": "voice 3"}}]}})");
    write("song/patchers/voice.zubpat", R"({"patcher": {"boxes": []}})");
    _project* const x = open(R"({"name": "song", "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    // Reads the boxes of the project's patchers. "voice 3" is an object called voice with an
    // argument, and as voice.zubpat lies in the project, it becomes an item though its contents
    // don't name it.
    project_read_needs(x, 0);
    ASSERT_TRUE(item(x, "voice.zubpat"));
    object* const document = open_stubborn(x, "voice.zubpat");
    // main.zubpat now needs nothing, so voice.zubpat has lost its reason to be listed. Its open
    // document is what holds the item when the needs are read again.
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    project_filechanged(x, "main.zubpat", id("song/patchers")); // as after each save
    project_read_needs(x, 0);
    ASSERT_TRUE(item(x, "voice.zubpat"));
    EXPECT_EQ(item(x, "voice.zubpat")->document, document);
    // With the document goes the last reason for the item. It disappears then, without the needs
    // being read a third time.
    object_free(document);
    EXPECT_FALSE(item(x, "voice.zubpat"));
}

TEST_F(Projects, TakeInWhatTheirPatchersAreSavedAs) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    write("song/media/kick.wav", "kick");
    // Written for the sake of its folder: the test needs a place outside the project that exists.
    write("aside/empty", "");
    _project* const x = open(R"({"name": "song", "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    void* patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    // Tells whether kick.wav is found on behalf of this object. The name is copied into a fresh
    // array at each call because locatefile_forobject() may write the name it found into it, and 0
    // is its result for success, hence the negation.
    const auto finds = [=](void* object) { // as after a key, which belongs to no patcher
        char name[PATH_NAME_SIZE] = "kick.wav";
        t_pathid path = 0;
        uint32_t type = 0;
        return !locatefile_forobject(object, name, &path, &type, nullptr, 0);
    };
    EXPECT_TRUE(finds(patcher));
    // The counterpart of the line above: the sound lies in the project only, so a search without a
    // patcher must miss it. That shows the patcher is what led there.
    EXPECT_FALSE(finds(nullptr));
    EXPECT_EQ(project_open_ownfile("main.zubpat", id("aside")), nullptr);
    object_free(patcher);
    // Opened by its folder and not through the project, the patcher must still end up as the
    // document of its item, or it would not find kick.wav on the next check.
    patcher = project_open_ownfile("main.zubpat", id("song/patchers")); // as the Open dialog does
    ASSERT_TRUE(patcher);
    EXPECT_TRUE(finds(patcher));

    // Saving under a new name inside the project makes an item for it and moves the document over.
    // The old item stays without one, since its file is no longer what the patcher shows.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "second.zubpat", id("song/patchers"), 0), 0);
    ASSERT_TRUE(item(x, "second.zubpat"));
    EXPECT_EQ(item(x, "second.zubpat")->document, patcher);
    EXPECT_FALSE(item(x, "main.zubpat")->document);
    // There is a place for one file of each name.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "main.zubpat", id("aside"), 0), 0);
    // The patcher now lies in aside under a name that the project has for its own file, so no item
    // may claim it. main.zubpat still leads to song/patchers and not to where the patcher went.
    EXPECT_FALSE(item(x, "main.zubpat")->document);
    EXPECT_FALSE(item(x, "second.zubpat")->document);
    EXPECT_EQ(located(x, "main.zubpat"), "song/patchers/main.zubpat");
    object_free(patcher);
}

// As when one is closed, and somebody opens its patcher from the desktop.
TEST_F(Projects, OpenWithTheirPatchersAndGoWithThem) {
    jpatcher_api_init();
    start_objects();
    // Written directly and not by open(), because here the project must come up as a side effect
    // of its patcher. set.zubpat is the one marked to open along with it.
    write("song/song.zubproj", R"({"name": "song", "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1},
                     "set.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}}}})");
    // main.zubpat is put at the top of song and not in patchers, so that sorting the folder would
    // show. alien.zubpat lies among the project's files but is missing from its contents.
    for (const char* const each : {"main", "patchers/set", "patchers/alien"})
        write("song/" + std::string(each) + ".zubpat", R"({"patcher": {"boxes": []}})");
    write("song/media/kick.wav", "kick");
    // The message goes to the receiver below, so whether it was heard tells whether the project
    // was opened as a whole or merely for one patcher.
    write("song/openactions.txt", "; projectear hear;");
    receiver* const ear = receiver_new("ear");
    "projectear"_sym->thing = &ear->ob;
    const auto count = [] {
        int all = 0;
        project_each_open([&](_project*) { ++all; });
        return all;
    };
    // Lying in the folder isn't enough: the contents must name the patcher. Null is returned then,
    // and the project that was looked into doesn't stay open.
    EXPECT_EQ(project_open_ownfile("alien.zubpat", id("song/patchers")), nullptr);
    EXPECT_EQ(count(), 0);

    // Taken before anything is opened, these show that opening one patcher neither sorts the
    // folder nor rewrites the project's file.
    const std::string before = listing("song"), file = read("song/song.zubproj");
    void* patcher = nullptr;
    // The second round frees the patcher of the first one and waits: the project must have gone
    // with it, and opening must work the same way once more.
    for (int i = 0; i < 2; ++i) {
        object_free(patcher);
        turn();
        EXPECT_EQ(count(), 0);
        patcher = project_open_ownfile("main.zubpat", id("song"));
        ASSERT_TRUE(patcher);
        char name[PATH_NAME_SIZE] = "kick.wav";
        t_pathid path = 0;
        uint32_t type = 0;
        EXPECT_EQ(locatefile_forobject(patcher, name, &path, &type, nullptr, 0), 0);
        EXPECT_EQ(path, id("song/media"));
        turn();
        EXPECT_EQ(count(), 1);
        // Nobody has asked for more.
        EXPECT_EQ(heard(), "");
        EXPECT_EQ(listing("song"), before);
        EXPECT_EQ(read("song/song.zubproj"), file);
    }
    // The same project is turned from a quiet helper into an open one. Its folder is sorted, which
    // takes main.zubpat into patchers, and after turn() its message is sent and set.zubpat is
    // opened. The count stays 1, as no second project is made.
    _project* const x = open(""); // now it is wanted as a whole
    ASSERT_TRUE(x);
    EXPECT_FALSE(item(x, "set.zubpat")->document);
    turn();
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(heard(), "ear: hear");
    EXPECT_EQ(located(x, "main.zubpat"), "song/patchers/main.zubpat");
    ASSERT_TRUE(item(x, "set.zubpat")->document);
    // Both patchers have to go before the project does. After that x points to nothing that may be
    // used, which is why the test ends with the count.
    object_free(item(x, "set.zubpat")->document);
    object_free(patcher);
    turn();
    EXPECT_EQ(count(), 0);
    "projectear"_sym->thing = nullptr;
    // The symbol's thing is cleared before this, so no message can be sent to the freed receiver.
    object_free(ear);
}

// Whoever opens one of its patchers has asked for no project.
TEST_F(Projects, SayNothingOfTheirPlaceToWhoOpensAPatcher) {
    write("Desktop/Desktop.zubproj",
          R"({"contents": {"patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    write("Desktop/main.zubpat", R"({"patcher": {"boxes": []}})");
    // Starts from no lines, because the check that follows is that nothing whatever has been
    // posted.
    posted();
    EXPECT_EQ(project_open_ownfile("main.zubpat", id("Desktop")), nullptr);
    EXPECT_EQ(posted(), "");
    // The same project in the same place, asked for by its own file this time: it is refused as
    // before, but now the reason is posted.
    EXPECT_EQ(project_load("Desktop.zubproj", id("Desktop")), nullptr);
    EXPECT_NE(posted().find("inappropriate location"), std::string::npos);
}

TEST_F(Projects, FindWhatTheirPatchersHaveJustWritten) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    write("aside/words.txt", "another document's");
    _project* const x = open(R"({"name": "song", "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    void* const patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    // The default folder holds another words.txt. If the patcher's own folder didn't come first,
    // the search below could end there.
    path_setdefault(id("aside"), 0);
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    sysfile* file = nullptr;
    // Gives the name and the folder that the patcher should write to. Here that is its own folder,
    // though the default one has a file of this name.
    newfile_forobject(patcher, "words.txt", name, &path);
    ASSERT_EQ(path_createsysfile(name, path, 0, &file), 0);
    sysfile_close(file);
    // There is no turn() between closing and searching: the patcher may read at once what it has
    // written, before the project has heard of a change on disk.
    EXPECT_EQ(locatefile_forobject(patcher, name, &path, &type, nullptr, 0), 0);
    EXPECT_EQ(path, id("song/patchers"));
    object_free(patcher);
}

// Wherever the project keeps the file. What lies outside stays as it is, for all others.
TEST_F(Projects, ReadWhatTheirPatchersHaveWrittenOver) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "play needed.txt"}}]}})");
    // The first group lies inside the project and may be written over. The two others lie outside,
    // one as an item and one found on the search path, and must keep their text. The two named
    // take.txt can be told apart by their folders only.
    const std::string own[] = {"song/data/scenes.txt", "song/data/a/take.txt",
                               "song/data/b/take.txt"},
                      others[] = {"aside/words.txt", "library/needed.txt"};
    for (const std::string& each : own)
        write(each, "old");
    for (const std::string& each : others)
        write(each, "theirs");
    search("library");
    _project* const x = open(R"({"name": "song", "readonly": 0, "autolocalize": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "data": {"scenes.txt": {"kind": "textfile", "local": 1}}}})");
    ASSERT_TRUE(x);
    // With this off, files from outside are not copied in by themselves, so words.txt and
    // needed.txt are still outside when the patcher writes them.
    x->autolocalize = 0;
    ASSERT_TRUE(project_add_file(x, "words.txt", id("aside"), nullptr, nullptr));
    project_set_showdependencies(x, 1);
    project_read_needs(x, 0);
    ASSERT_TRUE(item(x, "needed.txt"));
    void* const patcher = project_open_patcher(x, "main.zubpat", 0);
    ASSERT_TRUE(patcher);
    // One name for each way a file can be known: an item of the project, one told by its folder,
    // an item from outside, one that a box needs, and one that doesn't exist yet. The patcher has
    // to read back what it wrote in each case.
    for (const char* const name :
         {"scenes.txt", "b/take.txt", "words.txt", "needed.txt", "fresh.txt"}) {
        SCOPED_TRACE(name);
        char found[PATH_NAME_SIZE] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        newfile_forobject(patcher, name, found, &path);
        // Three bytes without a zero at the end, since the size of the handle says how much is
        // written. The comparison below takes three bytes for the same reason.
        const sysmem_handle text = sysmem_newhandle(3);
        memcpy(*text, "new", 3);
        EXPECT_EQ(writefromhandle(found, path, text), 0);
        sysmem_freehandle(text);
        turn();
        // The array now holds the name that was written to, so the name first asked for is put
        // back. Otherwise the search for "b/take.txt" would start from another name than a patcher
        // uses.
        snprintf(found, sizeof found, "%s", name);
        ASSERT_EQ(locatefile_forobject(patcher, found, &path, &type, nullptr, 0), 0);
        sysmem_handle now = nullptr;
        long size = 0;
        ASSERT_EQ(readtohandle(found, path, &now, &size), 0);
        EXPECT_EQ(std::string(*now, 3), "new") << full_pathname(path);
        sysmem_freehandle(now);
    }
    // The take.txt in the other folder: writing "b/take.txt" must not reach its namesake in a.
    EXPECT_EQ(read(own[1]), "old");
    for (const std::string& each : others)
        EXPECT_EQ(read(each), "theirs") << each;
    object_free(patcher);
}

// What was saved since the start is found by its name alone until the program ends.
TEST_F(Projects, KnowAFileFromOutsideTheNextTimeAsWhenItCame) {
    write("aside/saved.txt", "");
    // path_addfile() enters the file into the path cache, so there must be one before it is
    // called.
    if (!path_getcache())
        path_buildcache();
    const std::string pathname = full_pathname(id("aside")) + "/saved.txt";
    ASSERT_EQ(path_addfile(pathname.c_str()), 0);
    _project* const x = open(R"({"name": "song", "readonly": 0, "autolocalize": 0})");
    ASSERT_TRUE(x);
    x->autolocalize = 0;
    // The file can be found by its bare name at this moment, which wouldn't hold after the next
    // start. The item therefore has to record the folder, and be marked local, as if the name
    // alone had not been enough.
    ASSERT_TRUE(project_add_file(x, "saved.txt", id("aside"), nullptr, nullptr));
    EXPECT_TRUE(item(x, "saved.txt")->local);
    EXPECT_EQ(item(x, "saved.txt")->path, id("aside"));
}

// Their patchers may send messages to those of others.
TEST_F(Projects, KeepTheirFilesFromOtherDocuments) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    write("song/data/scenes.txt", "the song's");
    write("rig/rig.zubpat", R"({"patcher": {"boxes": []}})");
    _project* const x = open(R"({"name": "song", "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "data": {"scenes.txt": {"kind": "textfile", "local": 1}}}})");
    void* const patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    void* const rig = fileload("rig.zubpat", id("rig"));
    ASSERT_TRUE(patcher && rig);
    // Where a file would go if this object wrote it now. Nothing is written, so it can be asked
    // repeatedly.
    const auto written = [](void* object) {
        char name[PATH_NAME_SIZE];
        t_pathid path = 0;
        newfile_forobject(object, "scenes.txt", name, &path);
        return path;
    };
    // The folder where this object finds the file, or 0 if it finds none, so that both outcomes
    // can be compared as one value.
    const auto read = [](void* object) {
        char name[PATH_NAME_SIZE] = "scenes.txt";
        t_pathid path = 0;
        uint32_t type = 0;
        return locatefile_forobject(object, name, &path, &type, nullptr, 0) ? (t_pathid)0 : path;
    };
    // Each document in turn is the one that was clicked last, and once none is. The answers must
    // not change with it: they depend on which object asks, since a click in one patcher may set
    // off a message in another.
    for (void* const clicked : {(void*)nullptr, patcher, rig}) {
        eventcontext_watch(clicked);
        EXPECT_EQ(written(rig), id("rig"));
        EXPECT_EQ(read(rig), 0);
        EXPECT_EQ(written(patcher), id("song/data"));
        EXPECT_EQ(read(patcher), id("song/data"));
        eventcontext_unwatch();
    }
    // A global switch, so it is put back right after the check. With it on, the search of the disk
    // for an existing scenes.txt is skipped, and the patcher's own folder is what remains.
    g_collective_exclusive = 1; // nothing on disk is read then
    EXPECT_EQ(written(patcher), id("song/patchers"));
    g_collective_exclusive = 0;
    object_free(rig);
    object_free(patcher);
}

// Only what lies beside a patcher is written by a plain name.
TEST_F(Projects, ReadOnWhatLiesOutsideWhenANamesakeIsSavedInAFolder) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    write("song/takes/old.txt", "");
    write("library/settings.txt", "");
    _project* const x = open(R"({"name": "song", "readonly": 0, "autolocalize": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    x->autolocalize = 0;
    // The item stands for library/settings.txt. A file of the same name that is saved in the
    // project may take its place, but only from where the patcher itself lies.
    ASSERT_TRUE(project_add_file(x, "settings.txt", id("library"), nullptr, nullptr));
    void* const patcher = project_open_patcher(x, "main.zubpat", 0);
    ASSERT_TRUE(patcher);
    const sysmem_handle text = sysmem_newhandle(1);
    **text = 'a';
    // takes has to come first: once patchers holds a settings.txt, the item follows it, and the
    // other case could no longer be seen.
    for (const char* const folder : {"takes", "patchers"}) {
        EXPECT_EQ(writefromhandle("settings.txt", id("song/" + std::string(folder)), text), 0);
        turn();
        // strcmp() gives 0 for "takes", so the first round expects the file in library as before
        // and the second one that in patchers.
        EXPECT_EQ(located(x, "settings.txt"),
                  strcmp(folder, "takes") ? "song/patchers/settings.txt" : "library/settings.txt");
    }
    sysmem_freehandle(text);
    object_free(patcher);
}

TEST_F(Projects, KeepFilesApartWhoseNamesDifferInTheirLetters) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    write("song/data/a.txt", "a.txt");
    _project* x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "data": {"a.txt": {"kind": "textfile", "local": 1}}}})");
    // Each file holds its own name as text, so reading it shows which of the two was found.
    // Comparing paths wouldn't do, as the names differ by one letter's case and the folder may be
    // the same.
    const auto expect_both = [&](void* patcher) {
        for (const std::string asked : {"a.txt", "A.txt"}) {
            char name[PATH_NAME_SIZE];
            snprintf(name, sizeof name, "%s", asked.c_str());
            t_pathid path = 0;
            uint32_t type = 0;
            sysmem_handle text = nullptr;
            long size = 0;
            ASSERT_EQ(locatefile_forobject(patcher, name, &path, &type, nullptr, 0), 0);
            ASSERT_EQ(readtohandle(name, path, &text, &size), 0);
            EXPECT_EQ(std::string(*text, 5), asked);
            sysmem_freehandle(text);
        }
    };
    void* patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    // Whatever name comes back is the one to write to. It need not be the one asked for, if the
    // disk can't hold both names in one folder.
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    newfile_forobject(patcher, "A.txt", name, &path);
    const sysmem_handle text = sysmem_newhandle(5);
    memcpy(*text, "A.txt", 5);
    EXPECT_EQ(writefromhandle(name, path, text), 0);
    sysmem_freehandle(text);
    // Checked at three moments: before the project hears of the new file, after it has, and when
    // it has been read from its file again. Each goes through another state of the items.
    expect_both(patcher); // at once
    turn();
    expect_both(patcher);
    object_free(patcher);
    object_free(x);
    x = open("");
    patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    expect_both(patcher);
    EXPECT_STREQ(item(x, "a.txt")->name->name, "a.txt");
    EXPECT_STREQ(item(x, "A.txt")->name->name, "A.txt");
    object_free(patcher);
}

// Where "read" finds them, which needs no suffix, either.
TEST_F(Projects, TakeWhatIsWrittenWithoutItsSuffix) {
    jpatcher_api_init();
    start_objects();
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "mappings"}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "seq"}}]}})");
    // The two differ in their suffix only. Box a has to add .zubmap to "sets/live" and box b .mid,
    // and each must then hit the file in data/sets that exists already.
    const std::string files[] = {"song/data/sets/live.zubmap", "song/data/sets/live.mid"};
    for (const std::string& each : files)
        write(each, "old");
    // Sorting is off, because it would move both files out of the folder sets, which is part of
    // the name the boxes use.
    _project* const x = open(R"({"name": "song", "autoorganize": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    void* const patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    // The boxes get what a user would send them. The messages between "record" and "stop" give seq
    // something to keep, so that what it writes differs from "old".
    for (const auto& [box, message] : {std::pair("a", "write sets/live"),
                                       {"b", "record"},
                                       {"b", "144"},
                                       {"b", "60"},
                                       {"b", "100"},
                                       {"b", "stop"},
                                       {"b", "write sets/live"}})
        send_text(jbox_get_object(jpatcher_getboxfromid(patcher, gensym(box))), 0, message);
    turn();
    for (const std::string& each : files)
        EXPECT_NE(read(each), "old") << each;
    // The name has a folder in it. Taken from where the patcher lies, it would have made this one,
    // so its absence shows that the existing files were used.
    EXPECT_FALSE(fs::exists(folder / "song/patchers/sets"));
    object_free(patcher);
}

TEST_F(Projects, NeverWriteOverAFileThatTheyCouldNotRead) {
    // The text breaks off after "contents", so it can't be read as a dictionary. The project opens
    // nevertheless, as an empty one, and says so.
    _project* const x = open(R"({"name": "song", "contents")");
    ASSERT_TRUE(x);
    EXPECT_NE(posted(), "");
    // Gives the project a reason to save. Its file must still be the broken text after it is
    // freed, since somebody may want to repair it.
    object_attr_setlong(x, "sortmode"_sym, 1);
    object_free(x);
    EXPECT_EQ(read("song/song.zubproj"), R"({"name": "song", "contents")");
}

TEST_F(Projects, ReadOnAfterEachWarning) {
    write("song/media/kick.wav", "kick");
    // Four things to stumble over in one file: another name than the folder's, a newer version, an
    // unknown category, and a name with a path in it. gone.wav is in order but doesn't exist. One
    // of them must not keep the rest from being read.
    _project* const x = open(R"({"name": "old", "version": 2, "readonly": 0, "contents": {
        "nonsense": {"kick.wav": {"kind": "audiofile", "local": 1}},
        "media": {"../../evil.wav": {"kind": "audiofile"}, "gone.wav": {"kind": "audiofile"}}}})");
    ASSERT_TRUE(x);
    // Kept in a variable because posted() empties what it returns, and four lines are looked for.
    const std::string lines = posted();
    for (const char* each :
         {"project 'old' has been renamed to 'song'", "created with a newer version of Zub",
          "invalid category nonsense in project song", "can't be the name of a file"})
        EXPECT_NE(lines.find(each), std::string::npos) << each << " in\n" << lines;
    // kick.wav stood under the unknown category and was put among the media by its kind. The entry
    // with the path is left out, and gone.wav stays listed though it is missing.
    EXPECT_EQ(names_in(x, 1), "kick.wav gone.wav ");
    EXPECT_TRUE(item(x, "gone.wav")->missing);
    EXPECT_FALSE(item(x, "KICK.wav")->missing);
}

TEST_F(Projects, SayOnceThatTheyWereRenamed) {
    // "later" stands for a setting that this program doesn't know. It has to survive when the file
    // is written with its new name, so that a newer program finds it again.
    write("song/song.zubproj", R"({"name": "old", "version": 1, "later": [1, 2]})");
    for (const char* const said : {"project 'old' has been renamed to 'song'", ""}) {
        _project* const x = open("");
        ASSERT_TRUE(x);
        EXPECT_EQ(posted(), said);
        // Rules out that freeing the project saves the new name. The second round is silent,
        // therefore, only because the name was written when the project was opened.
        x->unsaved = 0; // it is only looked at
        object_free(x);
    }
    EXPECT_NE(read("song/song.zubproj").find("later"), std::string::npos);
}

// located() gives the path that a name leads to, followed by "inside" or "outside" when the third
// argument says where to look first. That argument is a preference: own.wav exists only inside and
// is found with 0, only.wav exists only outside and is found with 1.
TEST_F(Projects, FindFilesInsideFirstUnlessTheyAreWantedFromOutside) {
    write("song/media/kick.wav", "inside");
    write("song/media/own.wav", "inside");
    write("song/patchers/synth.zubpat", "{}");
    write("search/kick.wav", "outside");
    write("search/only.wav", "outside");
    search("search");
    _project* const x = open();
    ASSERT_TRUE(x);
    EXPECT_EQ(located(x, "kick.wav"), "song/media/kick.wav");
    EXPECT_EQ(located(x, "kick.wav", 1), "song/media/kick.wav inside");
    EXPECT_EQ(located(x, "kick.wav", 0), "search/kick.wav outside");
    EXPECT_EQ(located(x, "own.wav", 0), "song/media/own.wav inside");
    EXPECT_EQ(located(x, "only.wav", 1), "search/only.wav outside");
    // The folder in the name doesn't exist, and the file is found by its last part.
    EXPECT_EQ(located(x, "sounds/own.wav"), "song/media/own.wav");
    // Without a suffix the type decides, and with another one, as in synth.pat, the types that
    // belong to .pat do. Both must lead to the .zubpat file that is there.
    EXPECT_EQ(located(x, "synth", 1, filetype("JSON")), "song/patchers/synth.zubpat inside");
    EXPECT_EQ(located(x, "synth.pat", 1, fileformat_suffixtotype(".pat")),
              "song/patchers/synth.zubpat inside");
    EXPECT_EQ(located(x, "nothing.wav"), "-");
    // An item that wants the other one gets it.
    project_add_file(x, "kick.wav", id("song/media"), nullptr, nullptr);
    // The flag says which of two files of one name the item means. Cleared, it turns the search
    // from song/media to the folder outside, against the usual order.
    item(x, "kick.wav")->local = false;
    project_changed(x);
    project_unwatch_dataspec(x, item(x, "kick.wav"));
    EXPECT_EQ(located(x, "kick.wav"), "search/kick.wav");
    // Watching was given up before the flag took effect in the search; taken up again here, the
    // two calls stay in pairs.
    project_watch_dataspec(x, item(x, "kick.wav"));
}

TEST_F(Projects, TellWhereAFileLiesAndWhereItWasExpected) {
    for (const char* const name :
         {"song/media/kick.wav", "song/media/clank.wav", "search/clonk.wav", "search/thud.wav"})
        write(name, "sound");
    search("search");
    _project* const x = open(R"({"name": "song", "readonly": 0, "autoorganize": 0, "contents": {
        "media": {"kick.wav": {"kind": "audiofile", "local": 1},
                  "thud.wav": {"kind": "audiofile", "local": 1},
                  "clank.wav": {"kind": "audiofile"},
                  "clonk.wav": {"kind": "audiofile"},
                  "gone.wav": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    const auto conform =
        std::exchange(g_upcalls.zubdb_pathname_conform, [](const char* pathname, char* conformed) {
            strcpy(conformed, strchr(pathname, '/'));
            return (long)KERR_NONE;
        });
    std::string text;
    x->detailsbox = detailsbox_new(text);
    const std::string inside = "<i>" + (folder / "song/media/").string(),
                      outside = "<i>" + (folder / "search/").string();
    // The place comes from the disk and the remark in brackets from the item. clank.wav lies in
    // the project but isn't marked local, so it was expected outside; thud.wav is marked local but
    // is found on the search path. kick.wav and clonk.wav agree with their marks and get no
    // remark, and gone.wav has no place to show.
    const struct {
        const char* name;
        std::string place;
    } cases[] = {
        {"kick.wav", inside + "kick.wav</i> (project folder)"},
        {"clank.wav", inside + "clank.wav</i> (project folder) [expected global]"},
        {"clonk.wav", outside + "clonk.wav</i> (global)"},
        {"thud.wav", outside + "thud.wav</i> (global) [expected project-managed]"},
        {"gone.wav", "<i><b>missing</b></i>"},
    };
    for (const auto& c : cases) {
        text.clear();
        project_categoryitemselected(x, project_find_cat("audiofile"_sym), gensym(c.name));
        EXPECT_EQ(text, "<b>" + std::string(c.name) + "</b><br />Kind: <i>audiofile</i><br />" +
                            "Path: " + c.place + "<br />");
    }
    // The box was made by the test, so the test frees it. The pointer is cleared at once, as the
    // project is still open and would write to it at the next choice.
    object_free(x->detailsbox);
    x->detailsbox = nullptr;
    g_upcalls.zubdb_pathname_conform = conform;
}

// A search folder that can't be reached must keep its slot. Renaming it plays the part of a disk
// that is unplugged, and the slot has to survive being saved in that state.
TEST_F(Projects, UseASearchFolderAgainThatComesBack) {
    write("disk/loop.wav", "loop");
    _project* x = open();
    ASSERT_TRUE(x);
    project_pathslot_addslot(x, 2, gensym(full_pathname(id("disk")).c_str()), 1, "Disk"_sym);
    project_pathcache_rebuild(x);
    EXPECT_EQ(located(x, "loop.wav"), "disk/loop.wav");
    object_free(x);
    fs::rename(folder / "disk", folder / "unplugged");
    for (int runs = 0; runs < 2; ++runs) { // it isn't forgotten when the project is saved meanwhile
        x = open("");
        ASSERT_TRUE(x);
        EXPECT_EQ(project_pathslot_getprefsize(x), 2);
        EXPECT_EQ(located(x, "loop.wav"), "-");
        project_changed(x);
        // Only the first round frees the project, which writes the file without the disk. The
        // second one leaves it open for the return of the disk below.
        if (!runs)
            object_free(x);
    }
    fs::rename(folder / "unplugged", folder / "disk");
    project_pathcache_rebuild(x);
    EXPECT_EQ(located(x, "loop.wav"), "disk/loop.wav");
}

TEST_F(Projects, SearchTheInnerFoldersOfOneThatIsAlsoSearchedAlone) {
    write("sounds/loops/beat.wav", "beat");
    write("sounds/loops/old/deep.wav", "deep");
    _project* const x = open();
    ASSERT_TRUE(x);
    // Flags of 0 take the folder alone and 1 takes the folders inside it as well. The cache is
    // built again each time, since a new slot shows in searches only after that.
    const auto add = [&](long slot, const char* name, long flags) {
        project_pathslot_addslot(x, slot, gensym(full_pathname(id(name)).c_str()), flags, ps_);
        project_pathcache_rebuild(x);
    };
    // loops is searched without what is inside it, so beat.wav is found and deep.wav, one folder
    // further down, is not.
    add(2, "sounds/loops", 0);
    EXPECT_EQ(located(x, "beat.wav"), "sounds/loops/beat.wav");
    EXPECT_EQ(located(x, "deep.wav"), "-");
    // loops was entered already by its own slot. When sounds comes with its inner folders, the
    // walk must not stop at loops for that reason, or old and deep.wav would be left out.
    add(3, "sounds", 1);
    EXPECT_EQ(located(x, "deep.wav"), "sounds/loops/old/deep.wav");
    project_pathslot_removeslot(x, 3);
    project_pathslot_setflags(x, 2, 256); // embedded, and so with what is inside
    project_pathcache_rebuild(x);
    EXPECT_EQ(located(x, "deep.wav"), "sounds/loops/old/deep.wav");
}

TEST_F(Projects, TakeAllTheirFoldersOutOfTheFileDatabase) {
    // Static because the two functions below are stored as plain function pointers, which a lambda
    // can be turned into only if it captures nothing.
    static std::vector<t_pathid> listed;
    // A copy of the whole table, so that one assignment at the end puts back both entries that are
    // replaced.
    const kernel_upcalls before = g_upcalls;
    g_upcalls.zubdb_addfolder = [](short folder) -> long {
        listed.push_back(folder);
        return 0;
    };
    g_upcalls.zubdb_removefolder = [](short folder) -> long {
        // Folders must be taken out in the reverse of the order they came in, so the one to go is
        // the last in the list. Taking out an outer folder first would fail here.
        EXPECT_EQ(listed.back(), folder); // inner folders go first
        std::erase(listed, folder);
        return 0;
    };
    write("song/media/loops/beat.kdev", ""); // which stays there
    _project* const x = open();
    const auto has = [this](const char* name) {
        return std::count(listed.begin(), listed.end(), id(name));
    };
    // A count of exactly 1, since a folder entered twice and taken out once would stay behind.
    EXPECT_EQ(has("song"), 1);
    EXPECT_EQ(has("song/media/loops"), 1);
    // The folder goes from disk while the project is open. Building the cache again has to take it
    // out of the list too, although it can no longer be found, and must not enter the others a
    // second time.
    std::filesystem::remove_all(folder / "song/media/loops");
    project_pathcache_rebuild(x);
    EXPECT_EQ(has("song"), 1);
    project_free_open();
    EXPECT_TRUE(listed.empty());
    g_upcalls = before;
}

TEST_F(Projects, KeepThePlacesOfFilesOnADiskThatIsAway) {
    write("disk/loop.wav", "loop");
    _project* x = open();
    ASSERT_TRUE(x);
    // The file lies outside the project and on no search path, so the item's own record of its
    // folder is the one thing that can lead back to it.
    ASSERT_EQ(project_add_file(x, "loop.wav", id("disk"), nullptr, nullptr), 1);
    object_free(x);
    fs::rename(folder / "disk", folder / "unplugged");
    x = open("");
    ASSERT_TRUE(x);
    EXPECT_TRUE(item(x, "loop.wav")->missing);
    // The project is marked as changed and freed while the file is missing, so the file is written
    // in that state. The recorded place must be kept and not be dropped as unusable.
    project_changed(x);
    object_free(x);
    x = open("");
    ASSERT_TRUE(x);
    fs::rename(folder / "unplugged", folder / "disk");
    // The disk is back, but nothing has told the project of it. project_check_missing() looks at
    // the recorded places again and clears the flag.
    project_check_missing(x);
    EXPECT_FALSE(item(x, "loop.wav")->missing);
    EXPECT_EQ(located(x, "loop.wav"), "disk/loop.wav");
}

TEST_F(Projects, FindFilesAgainThatWereFoundByNameForATime) {
    write("notes/hum.wav", "hum");
    write("today/one.wav", "one");
    const std::string saved = (folder / "notes/hum.wav").string();
    // The file can now be found by its bare name, though no search path leads to its folder. An
    // item that trusts in that would be lost after the next start.
    ASSERT_EQ(path_addfile(saved.c_str()), 0); // as a patcher that was saved since the start
    const t_pathid before = path_getdefault();
    // The default folder makes one.wav findable by name as well. Its entry in the contents has no
    // place, so that has to be worked out and recorded while this still holds.
    path_restoredefault(id("today"));
    _project* x = open(R"({"name": "song", "readonly": 0,
        "contents": {"media": {"one.wav": {"kind": "audiofile"}}}})");
    ASSERT_TRUE(x);
    ASSERT_EQ(project_add_file(x, "hum.wav", id("notes"), nullptr, nullptr), 1);
    object_free(x);

    path_removefile(saved.c_str()); // as the next start does
    // today must not be the default any more, or one.wav would be found without its recorded
    // place. A negative number is put back as it was; otherwise song serves as a folder without
    // the file.
    path_restoredefault(before < 0 ? before : id("song"));
    // The first round reads what was recorded when the files could be found by name. The second
    // one shows that saving without that help has kept the places.
    for (int runs = 0; runs < 2; ++runs) {
        x = open("");
        ASSERT_TRUE(x);
        EXPECT_EQ(located(x, "hum.wav"), "notes/hum.wav");
        EXPECT_EQ(located(x, "one.wav"), "today/one.wav");
        EXPECT_FALSE(item(x, "hum.wav")->missing || item(x, "one.wav")->missing);
        project_changed(x);
        object_free(x);
    }
}

TEST_F(Projects, TakeAFileInThePlaceOfAMissingOne) {
    write("song/patchers/other.zubpat",
          R"({"patcher": {"dependency_cache": [{"name": "main.zubpat"}]}})");
    write("found/main.zubpat", R"({"patcher": {}})");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"patchers": {
        "main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1},
        "other.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    project_read_needs(x, 0);
    ASSERT_TRUE(item(x, "main.zubpat")->missing);
    // An item of this name exists already, yet the result is 1 and not 0 as for a file that is
    // there: the missing one is filled in. What was known of it, that it opens with the project
    // and that other.zubpat needs it, has to carry over.
    ASSERT_EQ(project_add_file(x, "main.zubpat", id("found"), nullptr, nullptr), 1);
    EXPECT_FALSE(item(x, "main.zubpat")->missing);
    EXPECT_TRUE(item(x, "main.zubpat")->toplevel); // it opens with the project, as before

    EXPECT_TRUE(item(x, "main.zubpat")->dependents); // the other one needs it
}

// Missing is a state that changes both ways while the project is open. A file that goes is noticed
// through project_filechanged(), which names it and its folder, and one that comes back through
// project_check_missing().
TEST_F(Projects, TellWhichFilesAreMissing) {
    write("far/used.wav", "used");
    _project* const x = open();
    ASSERT_TRUE(x);
    ASSERT_EQ(project_add_file(x, "used.wav", id("far"), nullptr, nullptr), 1);
    EXPECT_FALSE(item(x, "used.wav")->missing);
    fs::rename(folder / "far/used.wav", folder / "used.wav");
    project_filechanged(x, "used.wav", id("far"));
    EXPECT_TRUE(item(x, "used.wav")->missing);
    fs::rename(folder / "used.wav", folder / "far/used.wav");
    project_check_missing(x);
    EXPECT_FALSE(item(x, "used.wav")->missing);
}

// Only then is it known what they are.
TEST_F(Projects, SortMissingFilesOnceTheyCome) {
    write("song/patchers/main.zubpat", R"({"patcher": {
        "dependency_cache": [{"name": "late.png"}, {"name": "late.zubpat"}]}})");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    // The two names come from the list in main.zubpat, not from files, so they become items that
    // are missing. Nothing on disk can say yet what kind they are.
    project_read_needs(x, 0);
    for (const char* const name : {"late.png", "late.zubpat"}) {
        ASSERT_TRUE(item(x, name)) << name;
        EXPECT_TRUE(item(x, name)->missing) << name;
    }
    write("song/media/late.png", "picture");
    write("song/patchers/late.zubpat",
          R"({"patcher": {"dependency_cache": [{"name": "later.zubpat"}]}})");
    write("song/patchers/later.zubpat", R"({"patcher": {}})");
    // The order matters: the cache has to know the new files before the missing ones are looked
    // for, and late.zubpat must be found before its own needs can be read. later.zubpat is listed
    // only through that last step.
    project_pathcache_rebuild(x);
    project_check_missing(x);
    project_read_needs(x, 0);
    EXPECT_EQ(names_in(x, 0), "main.zubpat late.zubpat later.zubpat ");
    EXPECT_EQ(names_in(x, 1), "late.png ");
}

TEST_F(Projects, FindMissingFilesThatComeIntoTheirFolders) {
    write("song/media/loops/other.wav", "other");
    write("samples/other.wav", "other");
    _project* const x = open(R"({"name": "song", "readonly": 0, "autoorganize": 0,
        "contents": {"media": {"a.wav": {"kind": "audiofile", "local": 1},
                               "b.wav": {"kind": "audiofile", "local": 1},
                               "c.wav": {"kind": "audiofile", "local": 1},
                               "d.wav": {"kind": "audiofile", "local": 1},
                               "e.wav": {"kind": "audiofile", "local": 1},
                               "f.wav": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    const std::string samples = full_pathname(id("samples"));
    ASSERT_EQ(project_searchpath_doadd(x, samples.c_str(), 1, -1, 1, 0, nullptr, nullptr), 0);
    project_changed(x);
    project_pathcache_rebuild(x);
    // Each case pairs the new file with the folder whose watch notices it. These can differ: d.wav
    // arrives in a folder that came together with it, so only samples, which was there before, can
    // report a change.
    const struct {
        const char *file, *heard; // where the change is seen
    } cases[] = {
        {"song/a.wav", "song"},
        {"song/media/loops/b.wav", "song/media/loops"},
        {"samples/c.wav", "samples"},
        {"samples/new/inner/d.wav", "samples"},       // in a folder that came with it
        {"song/media/late/e.wav", "song/media/late"}, // ... or was there before
        {"samples/late/inner/f.wav", "samples/late/inner"},
    };
    // A folder can be watched in one of two ways: the path cache watches those it searches, and
    // the project watches empty ones itself. The test calls whichever holds for this folder, and
    // fails if neither does, since a real change there would go unnoticed.
    const auto change = [&](const std::string& heard) { // what the watch of that folder does
        const auto& empty = x->parts->emptyfolders;
        const auto watched = empty.find((folder / heard).string());
        if (pathcache_fast_containsfolder(x->pathcache, id(heard)))
            pathcache_folderchanged(x->pathcache, id(heard));
        else if (watched != empty.end() && watched->second)
            project_emptyfolder_changed(x);
        else
            ADD_FAILURE() << "nobody watches " << heard;
    };
    // Makes empty folders one at a time and reports each to the folder above it, as the disk
    // would. samples/late has to be known before its inner folder can be reported there.
    for (const char* each : {"song/media/late", "samples/late", "samples/late/inner"}) {
        fs::create_directory(folder / each);
        change(fs::path(each).parent_path());
    }
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        const std::string name = fs::path(c.file).filename();
        // Asked before the file is written, so that finding it afterwards can only be due to this
        // one change. The items without files yet must remain missing through the earlier rounds.
        EXPECT_TRUE(item(x, name.c_str())->missing);
        write(c.file, "sound");
        change(c.heard);
        EXPECT_FALSE(item(x, name.c_str())->missing);
        EXPECT_EQ(located(x, name.c_str()), c.file);
    }
}

TEST_F(Projects, LetTheirSearchFoldersBeEdited) {
    // id() makes the folder if there is none, and here it is called for that alone.
    for (const char* each : {"one", "two", "three"})
        id(each);
    _project* const x = open();
    ASSERT_TRUE(x);
    const auto path = [&](const char* name) { return gensym(full_pathname(id(name)).c_str()); };
    // 257 is 256 + 1, embedded and with its inner folders. The name is left empty, and the project
    // then gives one that counts without its own folder: slot 2 becomes project_searchpath_1.
    project_pathslot_addslot(x, 2, path("one"), 257, ps_);
    project_pathslot_addslot(x, 3, path("two"), 0, "second"_sym);
    symbol* text = nullptr;
    long flags = 0;
    project_pathslot_getname(x, 2, &text);
    EXPECT_STREQ(text->name, "project_searchpath_1");
    project_pathslot_getflags(x, 2, &flags);
    EXPECT_EQ(flags, 257);
    // For slot 1 the 256 is taken out again and the 1 remains, so asking for 257 yields 1.
    project_pathslot_setflags(x, 1, 257);
    project_pathslot_getflags(x, 1, &flags);
    EXPECT_EQ(flags, 1); // its own folder is no search folder of a collective
    // A path that leads nowhere is refused, and the slot keeps the one it had. The same call with
    // an existing folder goes through below.
    project_pathslot_setpath(x, 2, "/no/such/folder"_sym);
    project_pathslot_getpath(x, 2, &text);
    EXPECT_EQ(text, path("one"));
    project_pathslot_setpath(x, 2, path("three"));
    project_pathslot_getpath(x, 2, &text);
    EXPECT_EQ(text, path("three"));
    project_pathslot_setname(x, 3, "third"_sym);
    project_pathslot_getname(x, 3, &text);
    EXPECT_STREQ(text->name, "third");

    // What the window lists, and where boxes look: one with its inner folders, the other without.
    id("three/inner");
    // Slot 2 has 1 among its flags and slot 3 has 0, so three/inner belongs in the list and
    // two/inner does not. The text of the window and the folders that boxes search must agree in
    // this and in their order.
    id("two/inner");
    std::string listed;
    for (const char* each : {"song", "three", "three/inner", "two"})
        listed += full_pathname(id(each)) + "\n";
    // The handle holds a text that ends in a zero, as the comparison through a plain pointer
    // needs, and belongs to the caller.
    const sysmem_handle lines = project_pathslot_listpaths(x);
    ASSERT_TRUE(lines);
    EXPECT_EQ(*lines, listed);
    sysmem_freehandle(lines);
    long count = 0;
    t_pathid* ids = nullptr;
    project_getsearchpath(x, &count, &ids);
    std::string searched;
    for (long i = 0; i < count; ++i)
        searched += full_pathname(ids[i]) + "\n";
    EXPECT_EQ(searched, listed);
    sysmem_freeptr(ids);

    // The project can't be without its own folder, so removing slot 1 changes nothing: three slots
    // remain. Removing slot 2 then leaves two.
    project_pathslot_removeslot(x, 1);
    EXPECT_EQ(project_pathslot_getprefsize(x), 3);
    project_pathslot_removeslot(x, 2);
    EXPECT_EQ(project_pathslot_getprefsize(x), 2);
}

TEST_F(Projects, AreCopiedUnderFreeNamesOnly) {
    write("song/media/kick.wav", "kick");
    write("taken/precious.txt", "precious");
    _project* const x = open();
    ASSERT_TRUE(x);
    // Each of these would reach a folder that exists, or one other than a new folder directly
    // below the place given. Null is returned before anything is copied, as the untouched listing
    // of taken shows.
    for (const char* name : {"taken", "", ".", "..", "a/b", "../song2", "song"})
        EXPECT_EQ(project_clone(x, name, id()), nullptr) << name;
    EXPECT_EQ(listing("taken"), "precious.txt");
    _project* const copy = project_clone(x, "second", id());
    ASSERT_TRUE(copy);
    EXPECT_STREQ(copy->name->name, "second");
    EXPECT_EQ(read("second/media/kick.wav"), "kick");
    // The copy's project file carries the new name and the old one isn't left beside it, since a
    // project's file has to be named like its folder.
    EXPECT_FALSE(fs::exists(folder / "second/song.zubproj"));
    object_free(copy);
}

// The copy lies one folder deeper than the original. A path kept relative to the project,
// ../samples, would lead from shelf/second to shelf/samples, where another kick.wav waits. So the
// path must be worked out anew for the copy.
TEST_F(Projects, SearchTheSameFoldersWhereTheyAreCopiedTo) {
    write("samples/kick.wav", "kick");
    write("shelf/samples/kick.wav", "another one");
    _project* const x = open();
    ASSERT_TRUE(x);
    const std::string samples = full_pathname(id("samples"));
    ASSERT_EQ(project_searchpath_doadd(x, samples.c_str(), 1, -1, 1, 0, nullptr, nullptr), 0);
    _project* const copy = project_clone(x, "second", id("shelf"));
    ASSERT_TRUE(copy);
    t_pathid found = 0;
    EXPECT_EQ(project_doresolvefile(copy, "kick.wav", &found, 1), 0);
    EXPECT_EQ(full_pathname(found), samples);
    object_free(copy);
}

TEST_F(Projects, ShowWhatTheirPatchersNeed) {
    // Needs are given in three ways: a quoted name with a space among the arguments of a box, an
    // object whose name is that of a patcher, and an entry in dependency_cache. The last one has
    // no file and must be listed all the same.
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": [
        {"box": {"text": "sfplay~ \"my kick.wav\" 1.5"}}, {"box": {"text": "voice 3"}}],
        "dependency_cache": [{"name": "lost.js", "type": "TEXT"}]}})");
    write("song/patchers/voice.zubpat",
          R"({"patcher": {"boxes": [{"box": {"pic": "face.png"}}]}})");
    write("song/media/my kick.wav", "kick");
    write("song/media/face.png", "face");
    write("song/media/unused.wav", "unused");
    _project* const x = open(R"({"name": "song", "readonly": 0,
        "contents": {"patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    project_read_needs(x, 0);
    // Collects the names of what one patcher needs. Both the array and the objects its atoms point
    // to belong to the caller, so they are freed one by one and then together. The names are
    // sorted, so the expected text doesn't depend on the order they come in.
    const auto needs = [x](const char* name) {
        catref* patchers = nullptr;
        project_resolve_catname(x, "patchers", &patchers);
        long count = 0;
        atom* atoms = nullptr;
        std::vector<std::string> all;
        project_getimplicititemsforcategoryitem(x, patchers, gensym(name), &count, &atoms);
        for (long i = 0; i < count; ++i) {
            all.push_back(((implicititem*)atoms[i].value.as_obj)->name->name);
            sysmem_freeptr(atoms[i].value.as_obj);
        }
        if (atoms)
            sysmem_freeptr(atoms);
        std::sort(all.begin(), all.end());
        std::string text;
        for (const std::string& each : all)
            text += each + ",";
        return text;
    };
    // Only direct needs are listed: face.png is shown by voice.zubpat, so it appears there and not
    // under main.zubpat.
    EXPECT_EQ(needs("main.zubpat"), "lost.js,my kick.wav,voice.zubpat,");
    EXPECT_EQ(needs("voice.zubpat"), "face.png,");
    EXPECT_TRUE(item(x, "lost.js")->missing);
    // What is needed stays when it is removed, and goes with who needs it.
    project_delete_dataspec(x, item(x, "my kick.wav"), 0);
    EXPECT_TRUE(item(x, "my kick.wav"));
    // With main.zubpat goes what it needed, and with voice.zubpat, which only main.zubpat used,
    // face.png as well. Nothing is left, which also shows that unused.wav was at no time an item.
    project_delete_dataspec(x, item(x, "main.zubpat"), 0);
    project_changed(x);
    project_view_update(x);
    EXPECT_EQ(x->parts->byname.size(), 0u);
}

TEST_F(Projects, ListWhatTheirPatchersMiss) {
    const auto add_class = [](const char* name) {
        return class_new(name, nullptr, nullptr, sizeof(::object), nullptr, 0);
    };
    zubclass* const plays = add_class("plays~");
    // That the class has a method of this name is what counts: it marks its objects as users of
    // files, so names among their arguments are needs even if no file exists. Any function will do
    // here.
    class_addmethod(plays, (method)project_changed, "fileusage", ATYPE_CANT, 0); // nobody calls it
    class_register("box"_sym, plays);
    class_register("box"_sym, add_class("hears"));
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "text": "plays~ @sources kick.wav \"/old/my hat.wav\""}},
        {"box": {"zubclass": "newobj", "text": "sprintf take%ld.wav"}},
        {"box": {"zubclass": "newobj", "text": "dict words.js"}},
        {"box": {"zubclass": "newobj", "text": "hears chorus.wav"}},
        {"box": {"zubclass": "newobj", "text": "nobody~ verse.wav"}},
        {"box": {"zubclass": "message", "text": "record new.wav"}}]}})");
    write("song/media/kick.wav", "kick");
    _project* const x = open(R"({"name": "song", "readonly": 0,
        "contents": {"patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    project_read_needs(x, 0);
    // main.zubpat and the two sounds of plays~ make 3. The other boxes name files too, but hears
    // has no "fileusage", nobody~ is no class at all, and the rest build a name, hold a dictionary
    // or are messages. Listing their names as missing would alarm for nothing.
    EXPECT_EQ(x->parts->byname.size(), 3u);
    ASSERT_TRUE(item(x, "kick.wav") && item(x, "my hat.wav"));
    EXPECT_FALSE(item(x, "kick.wav")->missing);
    // The box gives a full path from elsewhere, and the item goes by its last part. The option
    // @sources before the names isn't taken for a file.
    EXPECT_TRUE(item(x, "my hat.wav")->missing);
    fs::remove(folder / "song/media/kick.wav");
    project_filechanged(x, "kick.wav", id("song/media"));
    project_filechanged(x, "main.zubpat", id("song/patchers")); // which is saved meanwhile
    // kick.wav is gone when the patcher is read again, but the box still names it. It has to come
    // back as a missing item and not disappear from the list.
    project_read_needs(x, 0);
    ASSERT_TRUE(item(x, "kick.wav"));
    EXPECT_TRUE(item(x, "kick.wav")->missing);
    // What lies beside a patcher from elsewhere is there.
    write("far/other.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "text": "plays~ near.wav takes/one.wav"}}]}})");
    write("far/near.wav", "near");
    write("far/takes/one.wav", "one");
    // This patcher comes from outside the project, and so its names are looked up from its own
    // folder: near.wav beside it, and takes/one.wav one folder down, listed as one.wav.
    project_add_file(x, "other.zubpat", id("far"), nullptr, nullptr);
    project_read_needs(x, 0);
    for (const char* each : {"near.wav", "one.wav"}) {
        ASSERT_TRUE(item(x, each));
        EXPECT_FALSE(item(x, each)->missing) << each;
    }
}

TEST_F(Projects, FindTheirFilesInAnyCaseOnlyWhenAsked) {
    write("song/patchers/Two Words.zubpat", "{}");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"patchers": {
        "Two Words.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    catref* patchers = nullptr;
    project_resolve_catname(x, "patchers", &patchers);
    // The last argument allows other letters. The exact name is found without it, while "two
    // WORDS.zubpat" needs it, so that two files differing in case alone can be kept apart.
    const auto found = [&](const char* name, long anycase) {
        return project_spec_from_cat_item_impl(x, patchers, name, anycase);
    };
    dataspec* const each = item(x, "Two Words.zubpat");
    EXPECT_EQ(found("Two Words.zubpat", 0), each);
    EXPECT_EQ(found("two WORDS.zubpat", 1), each);
    EXPECT_EQ(found("two WORDS.zubpat", 0), nullptr);
}

TEST_F(Projects, ReadTheFilesAgainThatOthersChange) {
    // Writes a patcher whose single box plays one sound, so changing the sound changes exactly one
    // need.
    const auto save = [this](const char* name, const char* sound) {
        write(std::string("song/patchers/") + name,
              std::string(R"({"patcher": {"boxes": [{"box": {"text": "sfplay~ )") + sound +
                  R"("}}]}})");
    };
    for (const char* const each : {"kick", "hat", "snare"})
        write(std::string("song/media/") + each + ".wav", each);
    save("main.zubpat", "kick.wav");
    save("two words.zubpat", "hat.wav");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"patchers": {
        "main.zubpat": {"kind": "patcher", "local": 1},
        "two words.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    project_read_needs(x, 0);
    EXPECT_TRUE(item(x, "kick.wav") && item(x, "hat.wav"));
    save("two words.zubpat", "snare.wav");
    // Many changes may come as one, which names no file.
    object_method(item(x, "main.zubpat")->folder, "filechanged"_sym, "", 0L);
    project_read_needs(x, 0);
    EXPECT_TRUE(item(x, "kick.wav") && item(x, "snare.wav"));
    EXPECT_FALSE(item(x, "hat.wav"));
}

TEST_F(Projects, CollectWhatTheyUse) {
    write("search/loop.wav", "loop");
    write("song/patchers/main.zubpat",
          R"({"patcher": {"boxes": [{"box": {"text": "sfplay~ kick.wav"}}]}})");
    write("song/media/kick.wav", "kick");
    write("song/media/unused.wav", "unused");
    search("search");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "media": {"loop.wav": {"kind": "audiofile"}}}})");
    ASSERT_TRUE(x);
    // With 1 the project gathers what it uses: loop.wav is copied in from the search folder, and
    // kick.wav stays because a box names it. unused.wav is neither an item nor needed, and is
    // moved to _DeletedItems with its folder, not deleted.
    project_consolidate(x, 1, 0);
    EXPECT_EQ(listing("song"), "_DeletedItems _DeletedItems/media _DeletedItems/media/unused.wav "
                               "media media/kick.wav media/loop.wav patchers "
                               "patchers/main.zubpat song.zubproj");
    EXPECT_TRUE(item(x, "loop.wav")->local);
    EXPECT_EQ(located(x, "loop.wav"), "song/media/loop.wav");
    // With 0 the items go back to their originals outside. loop.wav has one and follows it;
    // kick.wav has none and stays in the project.
    project_consolidate(x, 0, 0);
    EXPECT_FALSE(item(x, "loop.wav")->local);
    EXPECT_EQ(located(x, "loop.wav"), "search/loop.wav");
    EXPECT_EQ(read("song/media/kick.wav"), "kick");
}

// These two are outside the test because the function put in for g_desktop.advise captures
// nothing: it notes the question in one and takes its answer from the other.
static std::string s_asked;
static long s_answer;

// Whoever changes one has to know before it ends.
TEST_F(Projects, TellWhenTheirSettingsCantBeSaved) {
    jpatcher_api_init();
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": []}})");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    void* const patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher);
    // The same sentence is posted as a warning and asked as a question, so one text serves for
    // both checks.
    const std::string message = "song.zubproj can't be saved.";
    const auto warns = [&] { return posted().find(message) != std::string::npos; };
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char* message, const char*, const char*, const char*,
                          const char*, long, long, long) {
        s_asked += std::string(message) + "\n";
        return s_answer;
    };
    // Tries to close with a given answer and returns the outcome together with the question, in
    // one text. "closes " with nothing behind it means that nobody was asked.
    const auto asked = [x](long answer) {
        s_asked.clear();
        s_answer = answer;
        return std::string(project_may_close(x) ? "closes " : "stays ") + s_asked;
    };
    const fs::path file = folder / "song/song.zubproj", away = folder / "away";
    // Puts a folder with something in it where the project's file was, so that writing the file
    // must fail. The real one waits aside until unlock() brings it back.
    const auto lock = [&] {
        fs::rename(file, away);
        write("song/song.zubproj/in its place", "");
    };
    const auto unlock = [&] {
        fs::remove_all(file);
        fs::rename(away, file);
    };
    // Its file is an old one, and somebody has only moved its window.
    lock();
    receiver* const window = receiver_new("window");
    // The project asks a sender's "getname" to learn which attribute has changed. This one answers
    // "rect", as a window does that was moved.
    object_addmethod(
        window, (method) + [](void*) { return "rect"_sym; }, "getname", ATYPE_CANT, 0);
    x->attachedwindow = window;
    x->projectwindow = (_jpatcher*)patcher;
    project_notify(x, ps_, "attr_modified"_sym, window, window);
    // The window is detached before it is freed, and the patcher that stood in for it was only
    // lent, so the project holds neither afterwards.
    x->attachedwindow = x->projectwindow = nullptr;
    object_free(window);
    EXPECT_TRUE(x->unsaved);
    EXPECT_EQ(asked(ADVISE_SECOND), "closes ");
    unlock();

    x->unsaved = 1;
    ASSERT_EQ(project_save_now(x), 0);
    lock();
    // A moved window counts as unsaved, but losing it is no loss to anybody. Saving fails here
    // without a warning, and closing goes on without a question.
    x->viewrect[0] += 10; // nobody misses that
    x->unsaved = 1;
    EXPECT_NE(project_save_now(x), 0);
    EXPECT_FALSE(warns());
    EXPECT_EQ(asked(ADVISE_SECOND), "closes ");

    // Turning showdependencies over is a change that matters, so the failure is reported. The
    // second round fails in the same way and stays silent. hideprojectwindow differs as well, so
    // each round has something new to save.
    for (const bool first : {true, false}) { // once is enough
        project_set_showdependencies(x, !x->showdependencies);
        x->hideprojectwindow = first;
        turn();
        EXPECT_EQ(warns(), first);
    }
    x->hideprojectwindow = 1;
    // Now closing has to ask. ADVISE_SECOND keeps the project open, and the next line gives the
    // changes up with ADVISE_THIRD. After that the project closes without asking, even with the
    // answer that held it before.
    EXPECT_EQ(asked(ADVISE_SECOND), "stays " + message + "\n");
    EXPECT_EQ(asked(ADVISE_THIRD), "closes " + message + "\n");
    EXPECT_EQ(asked(ADVISE_SECOND), "closes "); // it was given up
    unlock();
    EXPECT_EQ(project_save_now(x), 0);
    object_free(patcher);
}

// The original is that of others, until somebody chooses it again.
TEST_F(Projects, KeepTheCopyOfWhatPatchersNameInFull) {
    jpatcher_api_init();
    start_objects();
    const std::string original = full_pathname(id("far")) + "/scenes.txt";
    write("far/scenes.txt", "old");
    write("aside/scenes.txt", "old");
    // Two messages name two files in full, both called scenes.txt with the same contents, from
    // different folders. The project has one place for that name, so one copy has to serve both.
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "message", "id": "a", "text": "read \")" +
                                           original + R"(\""}},
        {"box": {"zubclass": "message", "id": "b", "text": "read \")" +
                                           full_pathname(id("aside")) + R"(/scenes.txt\""}}]}})");
    _project* x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    const std::string copy = "song/data/scenes.txt";
    EXPECT_EQ(located(x, original.c_str()), "far/scenes.txt");
    project_consolidate(x, 1, 0);
    object_free(x);
    // Both originals change after they were copied. From here on the contents tell which file was
    // read, and "old" can only come from the copy.
    write("far/scenes.txt", "new");
    write("aside/scenes.txt", "newer");
    x = open("");
    // The full name leads to the copy, also after the project was read again from its file, so the
    // link between the two must be stored there.
    EXPECT_EQ(located(x, original.c_str()), copy);
    EXPECT_EQ(located(x, (full_pathname(id("aside")) + "/scenes.txt").c_str()), copy);
    // Gathering once more must not fetch the changed original over the copy, which would undo what
    // was kept on purpose.
    project_consolidate(x, 1, 0);
    EXPECT_EQ(read(copy), "old");

    void* const patcher = project_open_patcher(x, "main.zubpat", 0);
    ASSERT_TRUE(patcher);
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    // The same full name is written to the copy if a patcher of the project asks, and to the
    // original if nobody in particular does.
    newfile_forobject(patcher, original.c_str(), name, &path);
    EXPECT_EQ(path, id("song/data"));
    newfile_forobject(nullptr, original.c_str(), name, &path);
    EXPECT_EQ(path, id("far"));
    // Choosing the file in a dialog means the original. The choice counts only while a patcher of
    // this project is the one being used: without eventcontext_watch() it is taken for another
    // document's and changes nothing.
    g_upcalls.project_filechosen(original.c_str(), 0); // by another document
    EXPECT_EQ(located(x, original.c_str()), copy);
    eventcontext_watch(patcher);
    g_upcalls.project_filechosen(original.c_str(), 0);
    eventcontext_unwatch();
    EXPECT_EQ(located(x, original.c_str()), "far/scenes.txt");
    object_free(patcher);
}

TEST_F(Projects, ReturnToOriginalsThatPatchersNameInFull) {
    jpatcher_api_init();
    start_objects();
    const std::string original = full_pathname(id("far")) + "/scenes.txt";
    write("far/scenes.txt", "old");
    write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "message", "id": "a", "text": "read \")" +
                                           original + R"(\""}}]}})");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    // The first round leaves the original as it was copied, so going back to it loses nothing. In
    // the second it has changed since, and the project keeps its copy, because the patchers would
    // otherwise read something else than before.
    for (const char* const since : {"old", "new"}) {
        project_consolidate(x, 1, 0);
        EXPECT_EQ(located(x, original.c_str()), "song/data/scenes.txt");
        write("far/scenes.txt", since);
        project_consolidate(x, 0, 0);
        EXPECT_EQ(located(x, original.c_str()),
                  since == std::string("old") ? "far/scenes.txt" : "song/data/scenes.txt");
    }
}

// Whatever was opened last.
TEST_F(Projects, CollectWhatLiesBesidePatchersFromElsewhere) {
    jpatcher_api_init();
    start_objects();
    // Builds a patcher with a single box of the given text. Used in a chain, each one needs
    // exactly the next.
    const auto patcher = [](const std::string& box) {
        return R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "b", "text": ")" +
               box + R"("}}]}})";
    };
    write("far/main.zubpat", patcher("voice"));
    // "parts/face.zubpat" is found from the folder of voice.zubpat, and hum then from that of
    // face.zubpat, one folder further down. The search has to start at the patcher that names the
    // file, not at the one the chain began with.
    write("far/voice.zubpat", patcher("parts/face.zubpat"));
    write("far/parts/face.zubpat", patcher("hum"));
    write("far/parts/hum.zubpat", patcher("int 3"));
    write("other/new.zubpat", patcher("int 4"));
    _project* const x = open();
    ASSERT_TRUE(x);
    EXPECT_TRUE(project_add_file(x, "main.zubpat", id("far"), nullptr, nullptr));
    const t_pathid before = path_getdefault();
    // Makes another folder the default one. If the files were looked for there and not beside
    // their patchers, none of the chain would be collected, and its own new.zubpat might be.
    path_setdefault(id("other"), 0);
    project_consolidate(x, 1, 0);
    EXPECT_EQ(listing("song"), "patchers patchers/face.zubpat patchers/hum.zubpat "
                               "patchers/main.zubpat patchers/voice.zubpat song.zubproj");
    path_restoredefault(before);
}

// Patchers that find their files beside them lie in one folder afterwards.
TEST_F(Projects, SayWhichFilesOnlyTheFoldersOfPatchersToldApart) {
    jpatcher_api_init();
    start_objects();
    for (const std::string each : {"one", "two"}) {
        // Each patcher asks for list.txt beside it, two files of one name and different contents,
        // and for own.txt with folders in its name that tell the two apart.
        write(each + "/" + each + ".zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "m", "text": "int list.txt parts/)" +
                                                 each + R"(/own.txt"}}]}})");
        write(each + "/list.txt", each);
        write(each + "/parts/" + each + "/own.txt", each);
    }
    _project* const x = open();
    ASSERT_TRUE(x);
    for (const char* each : {"one", "two"})
        project_add_file(x, (std::string(each) + ".zubpat").c_str(), id(each), nullptr, nullptr);
    // Static for the function below, which captures nothing. It gathers the explanations, where
    // the name of the file that stays out is expected.
    static std::string told;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += explanation;
        return 1L;
    };
    project_consolidate(x, 1, 0);
    // Which patcher is handled first isn't settled, so the test looks which list.txt got into data
    // and expects the other one to be reported.
    const bool first = read("song/data/list.txt") == "one";
    EXPECT_EQ(told, (folder / (first ? "two" : "one") / "list.txt").string());
    // The folders in these names are enough to tell the files apart, so both were taken in and
    // each name still leads to its own text.
    for (const char* each : {"one", "two"})
        EXPECT_EQ(read(located(x, ("parts/" + std::string(each) + "/own.txt").c_str())), each);
}

// Somebody may play them meanwhile.
TEST_F(Projects, LeaveTheirPatchersOpenWhileFilesMove) {
    jpatcher_api_init();
    start_objects();
    write("search/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "v", "text": "voice"}},
        {"box": {"zubclass": "newobj", "id": "n", "text": "int 3"}}]}})");
    write("search/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("song/sketches/idea.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    search("search");
    _project* const x = open(R"({"name": "song", "readonly": 0, "autoorganize": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher"},
                     "idea.zubpat": {"kind": "patcher", "local": 1}}}})");
    auto* const main = x ? (_jpatcher*)project_open_patcher(x, "main.zubpat", 0) : nullptr;
    auto* const idea = x ? (_jpatcher*)project_open_patcher(x, "idea.zubpat", 0) : nullptr;
    ASSERT_TRUE(main && idea);
    // Fetches the object in a box anew each time. The same address before and after shows that the
    // patcher was kept and not read from its file again, as that would make new objects.
    const auto held = [main](const char* id) {
        return jbox_get_object(jpatcher_getboxfromid(main, gensym(id)));
    };
    const atom box = symbol_atom("n");
    const _rect rect{100, 100, 50, 20};
    // Moves a box in a way that can be undone. The step has to outlast the moves of the file
    // below, which it would not if the patcher had been replaced.
    jpatchercontroller_setboxrect(main->controller, SETBOXRECT_RECORD, &box, "patching_rect"_sym,
                                  &rect);
    void *const number = held("n"), *const voice = held("v");
    // First the files are gathered into the project, then given back to the search folder.
    // main.zubpat and the voice inside it change folders each time, while idea.zubpat has no
    // original outside, so it ends in song/patchers and stays there.
    for (const long collect : {1L, 0L}) {
        project_consolidate(x, collect, 0);
        turn();
        const t_pathid place = id(collect ? "song/patchers" : "search");
        EXPECT_EQ(item(x, "main.zubpat")->document, &main->header);
        EXPECT_EQ(main->path, place);
        EXPECT_EQ(held("n"), number);
        EXPECT_EQ(held("v"), voice);
        EXPECT_EQ(((_jpatcher*)voice)->path, place);
        EXPECT_EQ(item(x, "idea.zubpat")->document, &idea->header);
        EXPECT_EQ(idea->path, id("song/patchers"));
    }
    // 0 means there was something to undo: the step recorded before the files moved.
    EXPECT_EQ(jpatchercontroller_undo(main->controller), 0);
    constexpr long updatedependencies = 7;
    // The menu command rewrites the patcher's file and leaves the old one beside it as
    // main.bak.zubpat. The open patcher is neither closed nor read again for that.
    project_contextualmenuresult(x, project_find_cat("patcher"_sym), "main.zubpat"_sym,
                                 updatedependencies);
    EXPECT_TRUE(fs::exists(folder / "search/main.bak.zubpat"));
    EXPECT_EQ(item(x, "main.zubpat")->document, &main->header);
    EXPECT_EQ(held("n"), number);
    project_do_reload(x);
    EXPECT_EQ(held("n"), number);
    object_free(main);
    object_free(idea);
}

// Else edits would go to a file that the project no longer uses.
TEST_F(Projects, SaveOpenPatchersWhereTheirItemsAreNow) {
    jpatcher_api_init();
    start_objects();
    const auto patcher = [](const char* box) {
        return R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "newobj",
            "text": ")" +
               std::string(box) + R"("}}]}})";
    };
    write("aside/main.zubpat", patcher("int 1"));
    write("search/voice.zubpat", patcher("int 2"));
    write("song/patchers/voice.zubpat", patcher("int 3"));
    search("search");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"voice.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    ASSERT_EQ(project_add_file(x, "main.zubpat", id("aside"), nullptr, nullptr), 1);
    auto* const main = (_jpatcher*)project_open_patcher(x, "main.zubpat", 0);
    auto* const voice = (_jpatcher*)project_open_patcher(x, "voice.zubpat", 0);
    ASSERT_TRUE(main && voice);
    constexpr long otherversion = 5, copytofolder = 6;
    catref* const patchers = project_find_cat("patcher"_sym);
    // The file is copied into the project and the item now means the copy. The open patcher has to
    // follow, so that saving it goes to song/patchers and not to aside.
    project_contextualmenuresult(x, patchers, "main.zubpat"_sym, copytofolder);
    EXPECT_EQ(item(x, "main.zubpat")->document, &main->header);
    EXPECT_EQ(main->path, id("song/patchers"));

    // The other version is another piece: this one stays what it is.
    project_contextualmenuresult(x, patchers, "voice.zubpat"_sym, otherversion);
    // The item now means the voice.zubpat in search, which has other contents. Moving the open
    // patcher there would let a save write one piece over the other, so its path stays.
    EXPECT_EQ(voice->path, id("song/patchers"));
    // The open patcher no longer belongs to the item, so opening the item reads the other file and
    // gives a second patcher.
    auto* const other = (_jpatcher*)project_open_patcher(x, "voice.zubpat", 0);
    ASSERT_TRUE(other && other != voice);
    EXPECT_EQ(other->path, id("search"));
    for (_jpatcher* const each : {main, voice, other})
        object_free(each);
}

// As one that brings what others have changed.
TEST_F(Projects, KeepWhatAnotherProgramWritesIntoTheirFile) {
    for (const char* const name : {"one", "two", "three", "four"})
        write("song/data/" + std::string(name) + ".txt", name);
    const auto file = [](const char* items, const char* more) {
        return R"({"name": "song", "readonly": 0, "sortmode": 0, "contents": {"data": {)" +
               std::string(items) + "}}" + more + "}";
    };
    const std::string one = R"("one.txt": {"kind": "textfile", "local": 1})",
                      two = R"("two.txt": {"kind": "textfile", "local": 1})",
                      three = R"("three.txt": {"kind": "textfile", "local": 1})";
    // The project starts from one.txt and two.txt and showdependencies on. That is the common
    // ground against which its own changes and those of the other program are told apart.
    _project* const x = open(file((one + "," + two).c_str(), R"(, "showdependencies": 1)"));
    ASSERT_TRUE(x);
    // The other program adds three.txt, turns showdependencies off and adds a search folder, while
    // the project is open and knows nothing of it.
    write("song/song.zubproj", file((one + "," + two + "," + three).c_str(),
                                    R"(, "showdependencies": 0, "searchpath": {"0":
                                        {"projectrelativepath": "../theirs", "enabled": 1}})"));
    id("theirs");
    project_pathslot_addslot(x, 2, gensym(full_pathname(id("ours")).c_str()), 1, ps_);
    const auto saved = [&](const char* text) {
        return read("song/song.zubproj").find(text) != std::string::npos;
    };
    // The first round removes two.txt here and keeps what came from outside: a file that lacks an
    // entry on one side only has been changed on that side. The second adds four.txt, to show that
    // the merged file is the new common ground and that nothing removed comes back.
    for (const char* const added : {"", "four.txt"}) { // also once more
        if (*added)
            project_add_file(x, added, id("song/data"), nullptr, nullptr);
        else
            project_delete_dataspec(x, item(x, "two.txt"), 1);
        project_changed(x);
        EXPECT_EQ(project_save_now(x), 0);
        EXPECT_TRUE(saved("one.txt"));
        EXPECT_FALSE(saved("two.txt"));
        EXPECT_TRUE(saved("three.txt"));
        EXPECT_EQ(saved("four.txt"), *added != 0);
        EXPECT_TRUE(saved("\"showdependencies\" : 0"));
        EXPECT_TRUE(saved("../theirs"));
        // The folder ours was added here and is saved next to theirs in the first round. Its slot
        // is removed at the end of that round, so the second save must leave it out.
        EXPECT_EQ(saved("../ours"), !*added);
        project_pathslot_removeslot(x, 2);
    }
    project_do_reload(x);
    _project* const again = project_load("song.zubproj", id("song"));
    ASSERT_TRUE(again);
    EXPECT_TRUE(item(again, "three.txt"));
}

TEST_F(Projects, LeaveOneFileUnderTwoNamesAlone) {
    write("song/kick.wav", "kick");
    write("song/snare.wav", "snare");
    fs::create_directories(folder / "song/media");
    // The link is relative to its own folder, so from song/media it leads to song/kick.wav. The
    // hard link below makes one file of two names instead. Compared by contents both pairs look
    // like duplicates, and deleting one as a copy would leave the link to kick.wav leading
    // nowhere.
    fs::create_symlink("../kick.wav", folder / "song/media/kick.wav");
    fs::create_hard_link(folder / "song/snare.wav", folder / "song/media/snare.wav");
    _project* const x = open();
    ASSERT_TRUE(x);
    EXPECT_EQ(listing("song"), "kick.wav media media/kick.wav media/snare.wav snare.wav "
                               "song.zubproj");
    EXPECT_EQ(read("song/media/kick.wav"), "kick");
}

TEST_F(Projects, TakeInWhatIsSavedInTheirFolder) {
    write("song/patchers/main.zubpat", "{}");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    // Written past the program's own calls, so the project can't know where it comes from, and
    // nothing uses it.
    write("song/media/foreign.wav", "from another program");
    sysfile* file = nullptr;
    // Created through the program, in the project's folder: that makes it an item, although no
    // patcher names it.
    ASSERT_EQ(path_createsysfile("take.wav", id("song/media"), 0, &file), 0);
    sysfile_close(file);
    // The function given has to return 0 for success. dprintf() returns the 5 bytes it has
    // written, and less 5 that is 0, so a short write counts as a failure.
    ASSERT_EQ(disk_replacecontent((folder / "song/media/recorded.wav").string(), // as sounds are
                                  [](int made) { return dprintf(made, "sound") - 5L; }),
              0);
    write("song/song.zbf", "a collective of it");
    // Gathering clears away what nobody uses. foreign.wav goes, while what was saved from here
    // stays, as does the collective beside the project's file.
    project_consolidate(x, 1, 0);
    EXPECT_TRUE(item(x, "take.wav"));
    EXPECT_TRUE(fs::exists(folder / "song/media/take.wav"));
    EXPECT_TRUE(fs::exists(folder / "song/media/recorded.wav"));
    EXPECT_TRUE(fs::exists(folder / "song/song.zbf"));
    EXPECT_FALSE(fs::exists(folder / "song/media/foreign.wav"));
}

// Two takes of one name are told apart by their folders only.
TEST_F(Projects, LeaveFilesInTheFoldersThatTellThemApart) {
    std::string boxes;
    const std::initializer_list<const char*> takes = {
        "song/takes/1/kick.wav", "song/takes/2/kick.wav", "song/takes/1/hat.wav",
        "song/takes/2/hat.wav"};
    // The kicks are named by their full path, the hats from the project's folder: substr(5) takes
    // off "song/" and leaves "takes/1/hat.wav". Each file holds its own path as text, so a mix-up
    // would show when it is read.
    for (const std::string each : takes) {
        write(each, each);
        boxes += (boxes.empty() ? "" : ", ") + std::string(R"({"box": {"text": "sfplay~ )") +
                 (each.ends_with("hat.wav") ? each.substr(5) : (folder / each).string()) + R"("}})";
    }
    write("song/takes/3/unused.wav", "nobody plays it");
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": [)" + boxes + "]}}");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    // Twice, because the second round starts from what the first one has left, and the files must
    // not wander then either.
    for (int i = 0; i < 2; ++i) {
        turn();
        project_consolidate(x, 1, 0);
        for (const char* each : takes) {
            EXPECT_EQ(read(each), each);
            // Each patcher gets its own, also when the project was on another machine.
            for (const std::string place : {"", "/another/machine/"})
                EXPECT_EQ(located(x, (place + (each + 5)).c_str()), each);
        }
    }
    EXPECT_FALSE(fs::exists(folder / "song/takes/3"));
    posted();
}

TEST_F(Projects, SayOnceWhichFilesOfATakenNameStayOut) {
    for (const char* each : {"song/media/kick.wav", "one/kick.wav", "two/kick.wav"})
        write(each, each);
    write("copy/kick.wav", "song/media/kick.wav");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"media": {
        "kick.wav": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    static std::string told;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += std::string(explanation) + "\n";
        return 1L;
    };
    // one and two hold other contents than the project's kick.wav and are refused. copy has the
    // same contents and song/media is the file itself, so there is nothing to tell of them. That
    // makes the two lines counted below.
    for (const char* each : {"one", "two", "copy", "song/media"})
        project_add_file(x, "kick.wav", id(each), nullptr, nullptr);
    turn();
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 2) << told;
    for (const char* each : {"one/kick.wav", "two/kick.wav"})
        EXPECT_NE(told.find((folder / each).string() + "\n"), told.npos) << told;
    EXPECT_EQ(read("song/media/kick.wav"), "song/media/kick.wav");
}

TEST_F(Projects, UseOriginalsOfTheSameContentsOnly) {
    // loop.wav is the same in both places, while the kick.wav outside only shares its name with
    // the one in the project.
    write("search/loop.wav", "loop");
    write("search/kick.wav", "somebody else's kick");
    write("song/media/loop.wav", "loop");
    write("song/media/kick.wav", "kick");
    search("search");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"media": {
        "loop.wav": {"kind": "audiofile", "local": 1},
        "kick.wav": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    static std::string told;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        told += explanation;
        return 1L;
    };
    // Going back to originals is done for loop.wav alone. kick.wav would turn into another sound,
    // so it stays and is named to the user.
    project_consolidate(x, 0, 0);
    EXPECT_EQ(told, "kick.wav");
    EXPECT_EQ(located(x, "loop.wav"), "search/loop.wav");
    EXPECT_EQ(located(x, "kick.wav"), "song/media/kick.wav");
    EXPECT_EQ(read("song/media/kick.wav"), "kick");
}

// Whatever patchers use from elsewhere, and nothing that was removed.
TEST_F(Projects, HandOutWhatTheyNeedAndNothingElse) {
    write("search/voice.zubpat",
          R"({"patcher": {"boxes": [{"box": {"text": "sfplay~ deep.wav"}}]}})");
    write("search/deep.wav", "deep");
    write("my desktop/dropped.wav", "dropped");
    // One need leads through another patcher, voice and then deep.wav, and one names a full path
    // with a space in it. "t b i" is an object with no file behind it and must add nothing.
    write("song/patchers/main.zubpat", R"({"patcher": {"boxes": [
        {"box": {"text": "voice 3"}}, {"box": {"text": "t b i"}},
        {"box": {"text": "sfplay~ \")" + (folder / "my desktop/dropped.wav").string() +
                                           R"(\""}}]}})");
    // What earlier work has left in the folder: deleted items, backups, an archive, duplicates.
    // None of it may be handed out.
    for (const char* each : {"_DeletedItems/old.wav", "patchers/main.bak.zubpat", "notes.bak",
                             "song_2024.zubzip", "duplicates/duplicates_1/kick.wav"})
        write("song/" + std::string(each), "removed");
    // No box names this file, and its name is made only while the patcher runs, so it can't be
    // recognized as needed. It goes along because it lies among the project's media.
    write("song/media/take1.wav", "played by a number that a message makes");
    search("search");
    _project* x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    ASSERT_TRUE(x);
    EXPECT_EQ(project_pack(x, "packed", id("archives"), "song.zubzip"), 0);
    object_free(x);
    const std::string archive = (folder / "archives/song.zubzip").string(),
                      out = (folder / "out").string();
    ASSERT_EQ(archive_unzip(archive.c_str(), out.c_str()), 0);
    // The archive holds one folder with the new name, and the project's file in it is renamed to
    // match, since it couldn't be opened otherwise.
    EXPECT_EQ(listing("out"), "packed packed/media packed/media/deep.wav packed/media/dropped.wav "
                              "packed/media/take1.wav packed/packed.zubproj packed/patchers "
                              "packed/patchers/main.zubpat packed/patchers/voice.zubpat");
}

TEST_F(Projects, KeepPagesTogetherWithWhatTheyShow) {
    // Names are written in the ways pages allow: without quotes, in single quotes, with %20 for a
    // space and with a query after the name, so 'my%20sky.png?1' means "my sky.png". "gone.png" is
    // mere text and names nothing the page shows.
    write("song/own.html", R"(<link href=css/night.css><img src='my%20sky.png?1'>"gone.png"
                              <a href=more/next.html>)");
    write("song/more/next.html", "<a href=../own.html><img src=near.png>");
    write("song/more/near.png", "near");
    write("song/css/night.css", "body { background: url(../moon.png) }");
    write("song/moon.png", "moon");
    write("song/my sky.png", "sky");
    write("song/unused.png", "unused");
    write("show/other.html", R"(<img srcset="sun/small.png 1x,sun/large.png 2x">)");
    write("show/sun/small.png", "small");
    write("show/sun/large.png", "large");
    write("show/kept.png", "kept");
    _project* x = open();
    ASSERT_TRUE(x);
    // What the pages refer to stays where they expect it, including moon.png, which only the style
    // names, and next.html, which links back to own.html. unused.png is named by none of them and
    // is sorted into media as usual.
    const std::string own =
        "css css/night.css media media/unused.png moon.png more more/near.png more/next.html "
        "my sky.png own.html ";
    EXPECT_EQ(listing("song"), own + "song.zubproj");
    // large.png is added by itself as well as being shown by other.html. It must not be sorted
    // into media then, or the page would lose it. kept.png belongs to no page and goes there.
    for (const char* const each : {"show/other.html", "show/sun/large.png", "show/kept.png"}) {
        const fs::path file = each;
        EXPECT_EQ(project_add_file(x, file.filename().c_str(), id(file.parent_path().c_str()),
                                   nullptr, nullptr),
                  1);
    }
    EXPECT_EQ(project_pack(x, "packed", id("archives"), "song.zubzip"), 0);
    object_free(x);
    const std::string archive = (folder / "archives/song.zubzip").string();
    ASSERT_EQ(archive_unzip(archive.c_str(), (folder / "out").string().c_str()), 0);
    const std::string all = "css css/night.css media media/kept.png media/unused.png moon.png "
                            "more more/near.png more/next.html my sky.png other other/other.html "
                            "other/sun other/sun/large.png other/sun/small.png own.html "
                            "packed.zubproj";
    EXPECT_EQ(listing("out/packed"), all);
    x = project_load("packed.zubproj", id("out/packed"));
    ASSERT_TRUE(x);
    // Opening the unpacked project sorts its folder again. The same listing as before shows that
    // the pages are recognized there too and nothing is pulled apart.
    EXPECT_EQ(listing("out/packed"), all);
    EXPECT_EQ(located(x, "large.png"), "out/packed/other/sun/large.png");
}

// Both have a style of the same name, and the start pages even that.
TEST_F(Projects, KeepTheFilesOfTwoPagesApart) {
    jpatcher_api_init();
    start_objects();
    std::string boxes;
    // Each folder gets a page of its own name, one called index.html and a style of the same name.
    // The pages end in ">day" or ">night" and the style holds the word, which tells later whose
    // file was found.
    for (const std::string each : {"day", "night"}) {
        write("show/" + each + "/" + each + ".html", "<link href=look/style.css>" + each);
        write("show/" + each + "/index.html",
              "<link href=look/style.css><a href=" + each + ".html>" + each);
        write("show/" + each + "/look/style.css", each);
        for (const std::string& page : {each, std::string("index")})
            boxes += (boxes.empty() ? "" : ", ") +
                     std::string(R"({"box": {"zubclass": "newobj", "text": "int )") + each + "/" +
                     page + R"(.html"}})";
    }
    write("show/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes + "]}}");
    _project* x = open();
    ASSERT_TRUE(x);
    project_add_file(x, "main.zubpat", id("show"), nullptr, nullptr);
    // Gathered, freed and opened three times, so that places chosen in one round are met again in
    // the next and have to be kept.
    for (int i = 0; i < 3; ++i) {
        turn();
        project_consolidate(x, 1, 0);
        object_free(x);
        x = open("");
        ASSERT_TRUE(x);
        for (const std::string each : {"day", "night"})
            for (const std::string& page : {each, std::string("index")}) {
                const std::string found = located(x, (each + "/" + page + ".html").c_str());
                // A page has to be found inside the project and hold the right word. The style
                // beside it is read next, as a page with the other one's style would look right by
                // its name alone.
                EXPECT_TRUE(found.starts_with("song/") && read(found).find(">" + each) != each.npos)
                    << each << " " << page << " is " << found << " in " << listing("song");
                EXPECT_EQ(read(fs::path(found).parent_path() / "look/style.css"), each) << found;
            }
    }
    write("show/dusk/dusk.html", "<link href=look/style.css>");
    write("show/dusk/look/style.css", "dusk");
    // With autolocalize on, a page is copied as soon as it is added. It brings a third
    // look/style.css, which has to stay beside it without touching those of the other two.
    x->autolocalize = 1;
    project_add_file(x, "dusk.html", id("show/dusk"), nullptr, nullptr);
    EXPECT_EQ(read(fs::path(located(x, "dusk.html")).parent_path() / "look/style.css"), "dusk");
}

TEST_F(Projects, FindFilesInAnyLetters) {
    // The same name in two spellings of Unicode: an e followed by a combining accent, U+0301, and
    // the single letter U+00E9. They look alike and differ in their bytes, so a plain comparison
    // wouldn't match the file on disk with the item.
    const std::string decomposed = "cafe\xCC\x81.wav", composed = "caf\xC3\xA9.wav";
    write("song/media/lead.wav", "lead");
    write("song/media/" + decomposed, "cafe");
    _project* const x = open(R"({"name": "song", "readonly": 0, "contents": {"media": {
        ")" + composed + R"(": {"kind": "audiofile", "local": 1}}}})");
    ASSERT_TRUE(x);
    EXPECT_EQ(located(x, "Lead.WAV"), "song/media/lead.wav");
    EXPECT_EQ(located(x, composed.c_str()), "song/media/" + decomposed);
    EXPECT_FALSE(item(x, composed.c_str())->missing);
}

TEST_F(Projects, OpenWhereverTheyAreTakenTo) {
    write("search/loop.wav", "loop");
    write("song/patchers/main.zubpat",
          R"({"patcher": {"boxes": [{"box": {"text": "sfplay~ loop.wav"}}]}})");
    pathcache_fast_addfolder(path_getcache(), id("search"));
    _project* x = open(R"({"name": "song", "readonly": 0, "contents": {
        "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
        "media": {"loop.wav": {"kind": "audiofile"}}}})");
    ASSERT_TRUE(x);
    EXPECT_EQ(project_pack(x, "song 2024", id("archives"), "song.zubzip"), 0);
    object_free(x);
    pathcache_fast_removefolder(path_getcache(), id("search"));
    // The original and the project are both deleted, so what is found after unpacking can only
    // come from the archive.
    fs::remove_all(folder / "search");
    fs::remove_all(folder / "song");
    id("elsewhere");
    char projects[PATH_NAME_SIZE];
    snprintf(projects, sizeof projects, "%s", full_pathname(id("elsewhere")).c_str());
    project_setdefaultpotentialpath(projects, 0);
    // Unpacking again must not write into the folder of the first one. The name gets a number, and
    // both the folder and the project in it carry it.
    for (const char* name : {"song 2024", "song 2024 2"}) { // the second beside the first
        x = project_unpack("song.zubzip", id("archives"));
        ASSERT_TRUE(x) << posted();
        EXPECT_EQ(located(x, "loop.wav"),
                  "elsewhere/Projects/" + std::string(name) + "/media/loop.wav");
        EXPECT_FALSE(item(x, "loop.wav")->missing);
        EXPECT_FALSE(item(x, "main.zubpat")->missing);
        object_free(x);
    }
}

// Opening a project sorts its folder, so it is refused where that folder holds more than the
// project: when the file isn't named like its folder, on the desktop and in the user's folder. A
// folder of its own on the desktop is fine.
TEST_F(Projects, AreRefusedWhereTheyWouldDoHarm) {
    write("other/song.zubproj", "{}");
    EXPECT_EQ(project_load("song.zubproj", id("other")), nullptr);
    write("Desktop/Desktop.zubproj", "{}");
    EXPECT_EQ(project_load("Desktop.zubproj", id("Desktop")), nullptr);
    EXPECT_EQ(project_load("x.zubproj", path_userfolder()), nullptr);
    write("Desktop/song/song.zubproj", "{}");
    EXPECT_TRUE(project_load("song.zubproj", id("Desktop/song")));

    // Among other projects it would sort their files, too.
    char projects[PATH_NAME_SIZE];
    snprintf(projects, sizeof projects, "%s", full_pathname(id("work")).c_str());
    project_setdefaultpotentialpath(projects, 0);
    write("work/Projects/song/kick.wav", "kick");
    // One lies in the folder of the projects itself and one in the folder around it. Sorting
    // either would reach into song.
    for (const char* name : {"work/Projects/Project", "work/work"})
        write(std::string(name) + ".zubproj", "{}");
    EXPECT_EQ(project_load("Project.zubproj", id("work/Projects")), nullptr);
    EXPECT_EQ(project_load("work.zubproj", id("work")), nullptr);
    // Still at the top of its folder: a refused project mustn't have sorted anything before it was
    // turned away.
    EXPECT_EQ(read("work/Projects/song/kick.wav"), "kick");
    posted();
}

TEST_F(Projects, MayBeNamedLikeTheirFile) {
    write("set.zubproj/patchers/main.zubpat", "{}");
    write("set.zubproj/set.zubproj.zubproj",
          R"({"contents": {"patchers": {"main.zubpat": {"kind": "patcher", "local": 1}}}})");
    _project* const x = project_load("set.zubproj.zubproj", id("set.zubproj"));
    ASSERT_TRUE(x);
    // Only the last suffix is taken off: "set.zubproj.zubproj" gives "set.zubproj", which is the
    // folder's name, as the check on names demands.
    EXPECT_STREQ(x->name->name, "set.zubproj");
    EXPECT_TRUE(item(x, "main.zubpat"));
    object_free(x);
}

TEST_F(Projects, KeepSnapshotsWithTheirData) {
    _project* const x = open();
    ASSERT_TRUE(x);
    // Makes this project the current one for as long as the object lives.
    // snapshot_snapshotfolder() takes no argument, so this is how it gets to know which project is
    // meant.
    const InProject context(x);
    EXPECT_EQ(snapshot_snapshotfolder()->name, full_pathname(id("song/data")));
}

TEST_F(Projects, CopyFilesThatObjectsReport) {
    write("far/used.wav", "used");
    _project* const x = open();
    ASSERT_TRUE(x);
    atom atoms[3];
    // The message takes three atoms: a number, the name of the file and the number of its folder.
    atom_setlong(atoms, 0);
    atom_setsym(atoms + 1, "used.wav"_sym);
    atom_setlong(atoms + 2, id("far"));
    // Sent twice, as several objects may report the same file. The second time it is in the
    // project already and must be neither copied again nor set aside as a duplicate.
    for (int i = 0; i < 2; ++i)
        object_method_typed(x, "addfile"_sym, 3, atoms, nullptr);
    EXPECT_EQ(listing("song"), "media media/used.wav song.zubproj");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

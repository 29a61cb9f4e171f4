// Documents that the application opens, shows and closes by name.
#include "app/interfacefolder.h"
#include "app/zubobject.h"
#include "files/loading/openers.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/templates.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/inspector/singleinspector.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <utility>

namespace {

// Has one patcher file ready and the object "zub" to send messages to. Symbols outlive a test, so
// a document still bound to "a" or "b", for instance after a failed assertion, is freed in
// TearDown, before the views are taken down.
class Documents : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        m_obj_init(); // which makes "zub"
        fileformat_init();
        write("one.zubpat", R"({"patcher": {"boxes": []}})");
        // Drops what the start posted, so that a test finds nothing but the answers to its own
        // messages.
        posted();
    }
    void TearDown() override {
        for (const char* const name : {"a", "b"})
            if (void* const document = gensym(name)->thing)
                object_free(document);
        ViewTest::TearDown();
    }

    static void send(const std::string& message) {
        object_method_parse("zub"_sym->thing, nullptr, message.c_str(), nullptr);
        sched_dequeue();
    }
    // The quotes keep a path with spaces together as one word of the message.
    const std::string file = "\"" + (folder / "one.zubpat").string() + "\"";

    // The tests compare this with an earlier count, so patchers that are open for other reasons
    // don't matter.
    static long patchers() {
        long count = 0;
        patcher_eachdo((method) + [](void*, long* n) { ++*n; }, &count);
        return count;
    }
};

} // namespace

TEST_F(Documents, OpenUnderANameUntilTheyAreClosed) {
    if (!runs_on_display())
        return;
    const long before = patchers();
    send("openfile a " + file);
    ASSERT_TRUE("a"_sym->thing && ispatcher("a"_sym->thing)) << posted();
    EXPECT_EQ(posted(), "");
    // Neither this nor the missing file below may leave a patcher behind: after three messages the
    // count has risen by one.
    send("openfile a " + file);
    EXPECT_NE(posted().find("openfile: a: symbol in use"), std::string::npos);
    send("openfile b nowhere.zubpat");
    EXPECT_NE(posted().find("openfile: nowhere.zubpat: file not found"), std::string::npos);
    EXPECT_EQ(patchers(), before + 1);

    object_attr_setchar("a"_sym->thing, "dirty"_sym, 1);
    send("closefile a"); // without a question
    EXPECT_EQ("a"_sym->thing, nullptr);
    EXPECT_EQ(patchers(), before);

    // The main thread closes what another one asks for.
    send("openfile a " + file);
    // The message from the other thread leaves the name bound, and the patcher goes when this
    // thread runs its queue.
    elsewhere([] { object_method("zub"_sym->thing, "closefile"_sym, "a"_sym); });
    EXPECT_NE("a"_sym->thing, nullptr);
    sched_dequeue();
    EXPECT_EQ("a"_sym->thing, nullptr);

    // One that closes itself lives until its message has passed. Its name is free for the next.
    sched_dequeue();
    send("openfile a " + file);
    // Sent directly, because send() would run the queue as well and hide the state in between: the
    // name is free at once, while the patcher is still counted until the queue runs.
    object_method("zub"_sym->thing, "closefile"_sym, "a"_sym);
    EXPECT_EQ("a"_sym->thing, nullptr);
    EXPECT_EQ(patchers(), before + 1);
    sched_dequeue();
    EXPECT_EQ(patchers(), before);

    // Closed by somebody else, it leaves its name.
    send("openfile a " + file);
    object_free("a"_sym->thing);
    EXPECT_EQ("a"_sym->thing, nullptr);

    // A text of that name isn't meant.
    write("one.txt", "just a text");
    path_setdefault(id(), 0);
    // Both one.txt and one.zubpat fit the name, and the patcher has to win.
    send("openfile a one");
    EXPECT_TRUE("a"_sym->thing && ispatcher("a"_sym->thing)) << posted();
    send("closefile a");

    "b"_sym->thing = "zub"_sym->thing;
    // What is bound to the name isn't a patcher, so it stays. The name is cleared by hand at the
    // end, because TearDown would otherwise free the application's own object through it.
    send("closefile b");
    EXPECT_EQ("b"_sym->thing, "zub"_sym->thing);
    EXPECT_NE(posted().find("closefile: no patcher associated with b"), std::string::npos);
    "b"_sym->thing = nullptr;
}

TEST_F(Documents, OpenWhenTheyAreChosen) {
    if (!runs_on_display())
        return;
    // Static, because the function below has to be a plain pointer and so can't capture. While
    // name is null, it answers as if the user cancelled.
    static t_pathid chosen;
    static const char* name;
    chosen = id();
    const KeptDesktop desktop;
    g_desktop.getfile = [](char* file, short* path, uint32_t* type, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        if (!name)
            return 1;
        strcpy(file, name);
        *path = chosen;
        *type = filetype("JSON");
        return 0;
    };
    const long before = patchers();
    send("open"); // and cancel
    EXPECT_EQ(patchers(), before);
    name = "one.zubpat";
    send("open");
    ASSERT_EQ(patchers(), before + 1) << posted();
    void* opened = nullptr;
    // The callback overwrites what it found before, so the last patcher visited remains. Its file
    // name is checked next, to be sure that it is the one just opened.
    patcher_eachdo((method) + [](void* each, void** found) { *found = each; }, &opened);
    EXPECT_EQ(object_attr_getsym(opened, "filename"_sym), "one.zubpat"_sym);
    ASSERT_TRUE(jpatcher_get_firstview(opened));
    send("open");
    EXPECT_EQ(patchers(), before + 2); // a copy each time
    long count = 0;
    // The list is allocated for the caller, who frees it. Its first entry is the newest.
    atom* recent = nullptr;
    recent_getlist(&count, &recent);
    ASSERT_GT(count, 0);
    EXPECT_TRUE(std::string(atom_getsym(recent)->name).ends_with("/one.zubpat"));
    sysmem_freeptr(recent);
    // Two copies are open. Once this one is gone, the second search finds the other.
    object_free(opened);
    patcher_eachdo((method) + [](void* each, void** found) { *found = each; }, &opened);
    object_free(opened);
}

TEST_F(Documents, OpenInFrontOnce) {
    if (!runs_on_display())
        return;
    const long before = patchers();
    // The second message of a round finds the patcher that the first opened, so the count rises by
    // one. The second round shows that a freed patcher no longer stands in the way of its name.
    for (int i = 0; i < 2; ++i) {
        send("openfilefront b " + file);
        send("openfilefront b " + file);
        EXPECT_EQ(patchers(), before + 1);
        EXPECT_EQ("b"_sym->thing, nullptr); // the name stays free
        void* opened = nullptr;
        patcher_eachdo((method) +
                           [](void* patcher, void** found) {
                               // The symbol "b" stays unbound, so the patcher is recognized by the
                               // attribute in which it keeps that name.
                               if (object_attr_getsym(patcher, "openfrontname"_sym) == "b"_sym)
                                   *found = patcher;
                           },
                       &opened);
        ASSERT_NE(opened, nullptr);
        object_free(opened); // the name opens it anew
        EXPECT_EQ(patchers(), before);
    }
}

TEST_F(Documents, SayOnceThatANewerProgramWroteThem) {
    const auto newer = [](const char* boxes) {
        return std::string(R"({"patcher": {"appversion": {"major": 9, "minor": 1}, "boxes": [)") +
               boxes + "]}}";
    };
    write("inside.zubpat", newer(""));
    // Its box loads inside.zubpat as a subpatcher. Both files claim version 9, so each would have
    // reason for a warning.
    write("outside.zubpat", newer(R"({"box": {"id": "a", "zubclass": "newobj", "text": "inside",
        "numinlets": 0, "numoutlets": 0, "patching_rect": [0, 0, 50, 20]}})"));
    path_setdefault(id(), 0);
    void* const x = fileload("outside.zubpat", id());
    ASSERT_NE(x, nullptr);
    const std::string said = posted();
    // The second search starts one character behind the first find, so it meets a repetition and
    // not the same text again.
    const size_t first = said.find("created with Zub 9 in an older");
    EXPECT_NE(first, std::string::npos) << said;
    EXPECT_EQ(said.find("created with", first + 1), std::string::npos) << said;
    object_free(x);
}

TEST_F(Documents, LeaveTheProgramOnlyForTheWeb) {
    // A file, something that looks like a command's option, a script and a bare path: none of
    // these may be handed to the system's browser.
    for (const char* const address : {"file:///etc/passwd", "-h", "javascript:x", "/bin/sh"}) {
        send(std::string("launchbrowser \"") + address + "\"");
        EXPECT_NE(posted().find("Zub could not launch URL"), std::string::npos) << address;
    }
    // The first has the wrong scheme, the second no file name, and the third ends in "..", which
    // is no name for a file either. Another word behind a complete address doesn't mend it, so six
    // messages are refused.
    for (const char* const address :
         {"ftp://a/b.zubzip", "https://a.example/", "https://a.example/.."}) {
        for (const char* const more :
             {"", " b.zubzip"}) { // which counts behind a bare "http:" only
            send(std::string("openprojecturl \"") + address + "\"" + more);
            EXPECT_NE(posted().find("openprojecturl: malformed URL"), std::string::npos) << address;
        }
    }
}

// As from entries of the menus: a list's text, its id and its data.
TEST_F(Documents, OpenFromTheMenus) {
    if (!runs_on_display())
        return;
    recent_init();
    // Gives the last patcher visited, or null if none is open. It is looked up afresh at each use,
    // as the patchers are freed in between.
    const auto only = [] { // the patcher that was opened
        void* found = nullptr;
        patcher_eachdo((method) + [](void* patcher, void** last) { *last = patcher; }, &found);
        return found;
    };
    const auto title = [](void* patcher) {
        return std::string(object_attr_getsym(patcher, "name"_sym)->name);
    };
    write("two.zubpat", R"({"patcher": {"boxes": []}})");
    for (const char* const name : {"one.zubpat", "two.zubpat"})
        recent_add(name, id(), filetype("JSON"), 0);
    char pathname[PATH_NAME_SIZE] = "";
    path_topathname(id(), "two.zubpat", pathname);
    const long before = patchers();
    send("recentbyname \"" + std::string(pathname) + "\"");
    ASSERT_EQ(patchers(), before + 1) << posted();
    EXPECT_EQ(title(only()), "two");
    object_free(only());

    // Records the entries that the menu is offered and gives them ids from 7000 on, the first
    // 7000, the next 7001. The message "openrecent" then carries text and id together, as a choice
    // from that menu would.
    static std::vector<std::pair<std::string, long>> offered;
    offered.clear();
    const auto usual =
        std::exchange(g_upcalls.jmenu_addenum2, [](void*, void*, const char* text, void**) -> long {
            offered.emplace_back(text, 7000 + (long)offered.size());
            return offered.back().second;
        });
    recent_enumerate(nullptr, nullptr);
    // The usual function returns before a message is sent, so that opening a patcher doesn't add
    // to the list being walked below.
    g_upcalls.jmenu_addenum2 = usual;
    for (const auto& [text, item] : offered)
        if (text == "one.zubpat")
            send("openrecent one.zubpat " + std::to_string(item));
    ASSERT_EQ(patchers(), before + 1) << posted();
    EXPECT_EQ(title(only()), "one");
    object_free(only());

    // A new one has a name of its own, can be edited, and has begun to work.
    _jpatcher* const sketch = new_patcher(R"({"locked": 1, "boxes": [
        {"box": {"id": "a", "zubclass": "newobj", "text": "loadbang"}},
        {"box": {"id": "b", "zubclass": "newobj", "text": "print starts"}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]})");
    templates_savepatcher(sketch, "menusketch"_sym, 0);
    // The template is written by another thread. Without this wait the message below might look
    // for a file that isn't there yet.
    writing_finish();
    object_free(sketch);
    // The sketch may have printed its own "bang". That is dropped here, so the one found below
    // comes from the patcher made of the template.
    posted();
    send("template menusketch 3 4");
    EXPECT_NE(posted().find("bang"), std::string::npos);
    ASSERT_EQ(patchers(), before + 1) << posted();
    // Eight letters are compared, the length of "Untitled", so a number behind it is allowed.
    EXPECT_EQ(title(only()).substr(0, 8), "Untitled");
    EXPECT_NE(jpatcher_get_firstobject(only()), nullptr);
    auto* const view = (_patcherview*)jpatcher_get_firstview(only());
    ASSERT_NE(view, nullptr);
    // The template was saved with "locked": 1, and the patcher made from it must be open for
    // editing all the same.
    EXPECT_EQ(view->locked, 0);

    "g_zub_snaptogrid"_sym->thing = &g_zub_snaptogrid; // as the start does
    send("snaptogrid 1");
    EXPECT_EQ(view->gridsnap, 1);
    send("snaptogrid 0");
    EXPECT_EQ(view->gridsnap, 0);
    object_free(only());
    // The patcher above has been freed, so an unknown template must leave the count where it was
    // at the start.
    send("template nowhere");
    EXPECT_EQ(patchers(), before);
}

TEST_F(Documents, SnapToTheGridInTheirSubpatchersToo) {
    if (!runs_on_display())
        return;
    write("nest.zubpat", R"({"patcher": {"boxes": [
        {"box": {"id": "a", "zubclass": "newobj", "text": "p inner", "patcher": {"boxes": []}}}
        ]}})");
    send("openfile a \"" + (folder / "nest.zubpat").string() + "\"");
    ASSERT_NE("a"_sym->thing, nullptr) << posted();
    auto* const outer = (_jpatcher*)"a"_sym->thing;
    // The subpatcher belongs to the box that is the outer patcher's first object, and is reached
    // through it.
    auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_get_firstobject(outer));
    ASSERT_TRUE(ispatcher(inner)) << posted();
    // The inner patcher gets its view here, before the message, so that there is a second view to
    // be changed.
    const _patcherview* const views[] = {(_patcherview*)jpatcher_get_firstview(outer), show(inner)};
    ASSERT_NE(views[0], nullptr);
    "g_zub_snaptogrid"_sym->thing = &g_zub_snaptogrid; // as the start does
    for (const int on : {1, 0}) {
        send("snaptogrid " + std::to_string(on));
        EXPECT_EQ(views[0]->gridsnap, on);
        EXPECT_EQ(views[1]->gridsnap, on);
    }
}

// Rings show where a box is.
TEST_F(Documents, PointOutTheirBoxes) {
    if (!runs_on_display())
        return;
    write("lamps.zubpat", R"({"patcher": {"rect": [50, 50, 300, 200], "boxes": [{"box": {
        "id": "a", "varname": "lamp", "zubclass": "viewbox", "numinlets": 1, "numoutlets": 2,
        "patching_rect": [40, 40, 50, 20]}}]}})");
    send("openfilefront b \"" + (folder / "lamps.zubpat").string() + "\"");
    void* opened = nullptr;
    patcher_eachdo((method) +
                       [](void* patcher, void** found) {
                           if (object_attr_getsym(patcher, "openfrontname"_sym) == "b"_sym)
                               *found = patcher;
                       },
                   &opened);
    ASSERT_NE(opened, nullptr) << posted();
    auto* const view = (_patcherview*)jpatcher_get_firstview(opened);
    ASSERT_NE(view, nullptr);
    // Work that is still waiting could change the picture. It is done before the plain one is
    // taken, so that a later difference means a ring.
    handle_messages();
    // Paints the view and returns its pixels row by row, so two states can be compared as plain
    // vectors.
    const auto seen = [=] {
        const juce::Image image = paint(view);
        std::vector<juce::uint32> pixels;
        for (int y = 0; y < image.getHeight(); ++y)
            for (int x = 0; x < image.getWidth(); ++x)
                pixels.push_back(image.getPixelAt(x, y).getARGB());
        return pixels;
    };
    const auto plain = seen();
    // An unknown box, a name without a window and a message without a box must change nothing in
    // the picture.
    for (const char* const message : {"showtinge b nobody", "tinge a lamp", "tinge b"}) {
        send(message);
        EXPECT_EQ(seen(), plain) << message;
    }
    // The unknown "nobody" doesn't keep "lamp" from its ring. Each message is followed by a wait
    // until the picture is plain again, so the second one's ring can't be mistaken for a remainder
    // of the first.
    for (const char* const message : {"showtinge b nobody lamp", "tinge b lamp"}) {
        send(message);
        EXPECT_NE(seen(), plain) << message;
        EXPECT_TRUE(wait_until([&] { return seen() == plain; })) << "they fade";
    }
    object_free(opened);
}

// Patchers of a project are open once, whoever opened them.
TEST_F(Documents, GetTheirNameInFrontAlsoWhenTheyWereOpen) {
    if (!runs_on_display())
        return;
    send("openfile a " + file);
    static void* open;
    open = "a"_sym->thing;
    ASSERT_NE(open, nullptr) << posted();
    // Answers as a project does that already has the patcher open, so "openfilefront" gets the
    // existing one. It must then give it the name "b" without making a second patcher or taking
    // the name "a" from it.
    const auto usual =
        std::exchange(g_open_inproject, [](const char*, short) -> void* { return open; });
    const long before = patchers();
    send("openfilefront b " + file);
    g_open_inproject = usual;
    EXPECT_EQ(patchers(), before);
    EXPECT_EQ(object_attr_getsym(open, "openfrontname"_sym), "b"_sym);
    EXPECT_EQ("a"_sym->thing, open);
}

// Folders keep their order, and what isn't a patcher stays behind.
TEST_F(Documents, BecomeSnippets) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static t_pathid chosen;
    g_desktop.choosefolder = [](short* path, short) -> long {
        *path = chosen;
        return 0;
    };
    write("old/a.zubpat", R"({"patcher": {"boxes": [{"box": {"id": "a", "zubclass": "viewbox",
        "numinlets": 1, "numoutlets": 2, "patching_rect": [40, 40, 50, 20]}}]}})");
    write("old/in/b.zubpat", R"({"patcher": {"boxes": []}})");
    write("old/in/notes.txt", "none");
    // Leads back to the folder that holds it. A conversion that followed the link would not come
    // to an end; below, "in/again" must have no snippet.
    std::filesystem::create_directory_symlink(folder / "old", folder / "old/in/again");
    chosen = id("old");
    char pathname[PATH_NAME_SIZE] = "";
    ASSERT_EQ(path_toabsolutesystempath(path_desktopfolder(), nullptr, pathname), 0);
    const std::filesystem::path made = std::filesystem::path(pathname) / "Converted Snippets";
    const std::filesystem::path second = made.string() + " 1";
    // Leftovers of an earlier run would push the numbering on, and the results would not be found
    // under the two names expected here.
    for (const auto& each : {made, second})
        std::filesystem::remove_all(each);
    const long before = patchers();
    // The same folder is converted twice. The second result gets " 1" behind its name and the
    // first one stays.
    send("zubpat_to_zubsnip");
    send("zubpat_to_zubsnip");
    writing_finish();
    // The files are loaded to be converted, and none of them may stay open afterwards.
    EXPECT_EQ(patchers(), before);
    for (const auto& each : {made, second}) {
        std::ifstream file(each / "a.zubsnip");
        const std::string text(std::istreambuf_iterator<char>(file), {});
        EXPECT_NE(text.find("viewbox"), std::string::npos) << text;
        EXPECT_TRUE(std::filesystem::exists(each / "in/b.zubsnip"));
        EXPECT_FALSE(std::filesystem::exists(each / "in/notes.txt"));
        EXPECT_FALSE(std::filesystem::exists(each / "in/again/a.zubsnip"));
        std::filesystem::remove_all(each);
    }
    sched_dequeue();
}

// The newest first, also after a new start. What is gone isn't shown, and files of one name are
// told apart.
TEST_F(Documents, AreListedOnceTheyWereUsed) {
    static std::vector<std::string> shown;
    const auto before = std::exchange(g_upcalls.jmenu_addenum2,
                                      [](void*, void*, const char* title, void**) -> long {
                                          shown.push_back(title);
                                          return (long)shown.size();
                                      });
    // Makes the file and enters it as used, in the folder whose name is the first argument.
    const auto use = [this](const char* in, const std::string& name) {
        write((std::string(in) + "/" + name).c_str(), "{}");
        recent_add(name.c_str(), id(in), filetype("JSON"), 0);
    };
    // More than the list can hold, so the oldest have to drop out.
    for (int i = 0; i < 30; ++i)
        use("many", std::to_string(i) + ".zubpat");
    use("a/take", "song.zubpat");
    use("b/take", "song.zubpat");
    use("c", "song.zubpat");
    use("a/take", "other.zubpat");
    use("a", "gone.zubpat");
    std::filesystem::remove(folder / "a/gone.zubpat");
    use("disk", "far.zubpat");
    // The file's folder is away, as with a disk that is unplugged. Its entry must be skipped but
    // not forgotten.
    std::filesystem::rename(folder / "disk", folder / "unplugged");
    use("a/take", "song.zubpat"); // once more
    for (const char* const when : {"now", "after a new start"}) {
        SCOPED_TRACE(when);
        shown.clear();
        recent_enumerate(nullptr, nullptr);
        // The 20 newest are six from below the loop and 29 down to 16 from "many". "gone" and
        // "far" can't be found, which leaves 18. The song used twice has moved to the front and
        // has one entry.
        ASSERT_EQ(shown.size(), 18u); // of 20
        shown.resize(5);
        // Names that occur once stand alone. Two of the songs are in folders called "take", so the
        // folder above is shown as well; for the third, "c" is enough.
        EXPECT_EQ(shown, (std::vector<std::string>{"song.zubpat (a/take)", "other.zubpat",
                                                   "song.zubpat (c)", "song.zubpat (b/take)",
                                                   "29.zubpat"}));
        // Reads the list anew, as at a start, so the second pass checks what was kept outside the
        // program's memory.
        recent_init();
    }
    std::filesystem::rename(folder / "unplugged", folder / "disk");
    shown.clear();
    recent_enumerate(nullptr, nullptr);
    // Found again, it stands in its old place, behind the song that was used after it.
    EXPECT_EQ(shown.at(1), "far.zubpat");

    // What is chosen there opens, and is the newest from then on.
    static std::string opened;
    const auto load = std::exchange(g_upcalls.project_load, [](const char* name, short) -> void* {
        // The names are strung together, so an unchanged text proves that nothing more was opened.
        opened += name;
        return nullptr;
    });
    for (const char* const each : {"tune.zubproj", "film.zubproj", "play.zubproj"}) {
        write(each, "{}");
        recent_add(each, id(), filetype("mPrj"), 0);
    }
    const auto projects = [] {
        shown.clear();
        recent_project_enumerate(nullptr, nullptr);
        shown.resize(3);
        return shown;
    };
    projects();
    // Play, film and tune were added last to first, so the menu counts them as 1, 2 and 3, and 2
    // is the film. Opening it puts it in front.
    recent_project_fromcmd(2);
    EXPECT_EQ(opened, "film.zubproj");
    EXPECT_EQ(projects(),
              (std::vector<std::string>{"film.zubproj", "play.zubproj", "tune.zubproj"}));
    char pathname[PATH_NAME_SIZE] = "";
    path_topathname(id(), "tune.zubproj", pathname);
    recent_project_fromname(gensym(pathname));
    EXPECT_EQ(opened, "film.zubprojtune.zubproj");
    EXPECT_EQ(projects().front(), "tune.zubproj");
    opened.clear();
    write("late.zubproj", "{}");
    recent_add("late.zubproj", id(), filetype("mPrj"), 0); // while the menu is open
    // The number refers to the menu as it was last listed: tune 1, film 2, play 3. With the late
    // project in front, 2 would mean the tune.
    recent_project_fromcmd(2);
    EXPECT_EQ(opened, "film.zubproj");
    // There is no such entry, so nothing opens.
    recent_project_fromcmd(99);
    std::filesystem::remove(folder / "tune.zubproj");
    recent_project_fromname(gensym(pathname)); // gone since the menu was made
    EXPECT_EQ(opened, "film.zubproj");
    EXPECT_NE(posted().find("tune.zubproj can't be found"), std::string::npos);
    g_upcalls.project_load = load;
    g_upcalls.jmenu_addenum2 = before;
}

// The newest first, and only what is still there.
TEST_F(Documents, AreNamedToWhoeverListsThem) {
    receiver* const menu = receiver_new("menu");
    "recentmenu"_sym->thing = &menu->ob;
    const struct {
        const char *command, *suffix;
        uint32_t type;
    } lists[] = {{"sendrecentlist", ".zubpat", filetype("JSON")},
                 {"sendrecentprojectlist", ".zubproj", filetype("mPrj")}};
    // The files are used in the order old, gone, new. The lists are expected to name them from new
    // to old, without the one that is removed below.
    for (const auto& list : lists)
        for (const char* const each : {"old", "gone", "new"}) {
            write((each + std::string(list.suffix)).c_str(), "{}");
            recent_add((each + std::string(list.suffix)).c_str(), id(), list.type, 0);
        }
    ::heard();
    for (const auto& list : lists) {
        std::filesystem::remove(folder / (std::string("gone") + list.suffix));
        send(std::string(list.command) + " recentmenu");
        std::string expected;
        for (const char* const each : {"new", "old"}) {
            // Each file arrives as a message of its own that holds the full path, so the expected
            // text has one line for each.
            char pathname[PATH_NAME_SIZE] = "";
            path_topathname(id(), (each + std::string(list.suffix)).c_str(), pathname);
            expected += (expected.empty() ? "menu: " : "\nmenu: ") + std::string(pathname);
        }
        EXPECT_EQ(::heard(), expected) << list.command;
    }
    "recentmenu"_sym->thing = nullptr;
    // The symbol was unbound first, so it doesn't point to a freed object.
    object_free(menu);
}

using PreferencesWindow = Documents;

TEST_F(PreferencesWindow, OpensAtACategory) {
    if (!runs_on_display())
        return;
    void* const zub = "zub"_sym->thing;
    send("preferences Scheduler");
    handle_messages();
    // Asked for a second time, the inspector of this object is the window that the message opened,
    // and so its patcher can be examined.
    void* const window = singleinspector_new(zub); // the same
    ASSERT_NE(window, nullptr);
    auto* const patcher = (_jpatcher*)object_attr_getobj(window, "inspector_patcher"_sym);
    ASSERT_NE(patcher, nullptr);
    EXPECT_STREQ(object_attr_getsym(patcher, "title"_sym)->name, "Preferences");
    auto* const view = (_patcherview*)jpatcher_get_firstview(patcher);
    ASSERT_NE(view, nullptr);
    _rect rect{};
    patcherview_get_rect(view, &rect);
    EXPECT_EQ(rect.width, 640);
    EXPECT_EQ(rect.height, 360);
    object_free(patcher);
    // Lets what the closing of the window has queued run while the fixture is still whole.
    sched_dequeue();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

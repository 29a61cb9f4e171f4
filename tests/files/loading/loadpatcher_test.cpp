/*
 * Loads small patcher files, texts and plug-ins and checks what the loader made, called and
 * posted. Tests typically write files, choose the folders to search, call a load function, and
 * then read happened() and posted(), which give up their text when read, so an added or removed
 * read shifts what later checks see. Replaced upcalls are plain function pointers, so their
 * lambdas capture nothing and reach only static variables. The function in react runs while a
 * patcher is being made and lets a test look at, or disturb, a load halfway.
 */
#include "files/loading/openingloops.h"
#include "files/loading/startupfiles.h"
#include "files/searchpath/searchpath.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/upcalls.h"
#include "platform/desktop.h"
#include "tests/files/support/patchers.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/texts.h"
#include "zub/attr.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

namespace fs = std::filesystem;

namespace {

using Loader = PatcherFilesTest;
using NewLoad = PatcherFilesTest;

void* make(const char* name, std::vector<atom> arguments = {}) {
    return newload(gensym(name), (long)arguments.size(), arguments.data());
}

// Refused loads return null, and tests hand the result straight here, so null has to be let
// through before object_free.
void drop(void* x) {
    if (x)
        object_free(x);
}

} // namespace

// The outer patcher has no arguments and gets the symbols #0 to #9 in their place, while each
// inner one gets its number and a filling 0: "inner 2" becomes (l2 l0). Only the outer one is sent
// a loadbang, once, after everything in it is made.
TEST_F(Loader, MakesOnePatcherAndItsLoadbangs) {
    write_patcher("a/song.zubpat", {"inner 1", "inner 2"});
    write_patcher("a/inner.zubpat");
    search("a");
    void* x = fileload("song.zubpat", id("a"));
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(happened(), "+song.zubpat(s#0 s#1 s#2 s#3 s#4 s#5 s#6 s#7 s#8 s#9) "
                          "+inner.zubpat(l1 l0) filename inner.zubpat 0 setclass "
                          "+inner.zubpat(l2 l0) filename inner.zubpat 0 setclass "
                          "filename song.zubpat 0 loadbang song.zubpat");
    EXPECT_EQ(path_getdefault(), id("a"));
    drop(x);
    EXPECT_EQ(posted(), "");
}

TEST_F(Loader, HoldsLoadbangsBackUntilTheLastResume) {
    write_patcher("a/x.zubpat");
    // Each suspend returns the new depth. Two are open here, so the first resume only lowers it to
    // 1 and the second, reaching 0, empties the queue.
    EXPECT_EQ(loadbang_suspend(), 1);
    EXPECT_EQ(loadbang_suspend(), 2);
    drop(fileload("x.zubpat", id("a")));
    loadbang_resume();
    EXPECT_EQ(happened().find("loadbang"), std::string::npos);
    loadbang_resume();
    EXPECT_EQ(happened(), "dequeue");
    // One resume too many does nothing, and the depth doesn't go below 0: the suspend that follows
    // clears the queue as an outermost one does.
    loadbang_resume();
    EXPECT_EQ(happened(), "");

    // What waited is forgotten when others begin, and never sent in the midst of a load.
    static std::string s_queue;
    s_queue.clear();
    g_upcalls.loadbang_clearqueue = [] { s_queue += "clear "; };
    g_upcalls.loadbang_dequeue = [] { s_queue += "send "; };
    g_upcalls.loadbang_patcher = [](void*) { s_queue += "bang "; };
    const auto queue = [] { return std::exchange(s_queue, {}); };
    loadbang_suspend();
    EXPECT_EQ(queue(), "clear ");
    loadbang_suspend();
    // A load inside the two suspends notes neither a clear nor a bang, because the depth is
    // already above 0.
    drop(fileload("x.zubpat", id("a")));
    loadbang_resume();
    EXPECT_EQ(queue(), "");
    loadbang_resume();
    EXPECT_EQ(queue(), "send ");
    // react opens and closes a suspend while the patcher is made. The suspend clears the queue,
    // yet its resume sends nothing, so the log has "clear " after "make " but no "send "; the
    // patcher's own bang follows when it is whole.
    react = [](const std::string&) {
        s_queue += "make ";
        loadbang_suspend();
        loadbang_resume();
    };
    drop(fileload("x.zubpat", id("a")));
    EXPECT_EQ(queue(), "clear make clear bang clear ");
}

// The patcher's own text can't say where it comes from, nor with what it is made.
TEST_F(Loader, TellsPatchersTheirFileAndArguments) {
    const t_pathid place = id("a");
    const struct {
        const char* name;
        t_pathid path;
        long count;
        // Null and the empty text both come out as the namespace box. A filename is written only
        // where name and folder are both given, while the folder alone still gives "vol".
        const char *name_space, *told;
    } cases[] = {
        {"x.zubpat", place, 0, nullptr,
         R"("filename":"x.zubpat","vol":#,"x":1,"classnamespace":"box")"},
        {"x.zubpat", place, 2, "js",
         R"("filename":"x.zubpat","vol":#,"x":1,"arguments":[5,"six"],"classnamespace":"js")"},
        {"x.zubpat", 0, 0, "", R"("x":1,"classnamespace":"box")"},
        {"", place, 0, nullptr, R"("vol":#,"x":1,"classnamespace":"box")"},
        {nullptr, place, 0, nullptr, R"("vol":#,"x":1,"classnamespace":"box")"},
    };
    for (const auto& c : cases) {
        // The text claims arguments, a filename and a vol. They have to be gone or replaced
        // afterwards, also where nothing is given in their stead, while x stays.
        _dictionary* const d = dictionary_fromjson(
            R"({"patcher": {"arguments": [1], "filename": "other", "vol": 7, "x": 1}})");
        atom arguments[] = {long_atom(5), symbol_atom("six")};
        drop(jpatcher_load_fromdictionary_namespace(c.name, c.path, d, c.count, arguments,
                                                    c.name_space));
        // The load changes the dictionary it is given, which is what is compared here, and leaves
        // it to the caller, who frees it.
        EXPECT_EQ(replaced(json(d), std::to_string(place), "#"),
                  "{\"patcher\":{" + std::string(c.told) + "}}");
        object_free(d);
    }
    happened();
}

// Texts without a file, as of the clipboard.
TEST_F(Loader, KeepsWhatIsMadeOfTextsClosedForTheMoment) {
    static std::string s_state;
    s_state.clear();
    // A reference to the symbol's field, not a copy, so it shows the value at the moment react
    // runs and again after the loads.
    void*& prototype = gensym("##nextobexprototype##")->thing;
    react = [&](const std::string&) {
        s_state += std::to_string(g_zub_no_unlock) + (prototype ? " with one; " : "; ");
    };
    const std::string text = R"({"patcher": {"boxes": []}})";
    _hashtab* const table = hashtab_new(0);
    drop(lowload_jpatcher_frombuffer(text.data(), (long)text.size()));
    drop(lowload_jpatcher_frombuffer_withobexprototype(text.data(), (long)text.size(), table));
    // Both the flag and the table hold only while the text is made; left behind, they would apply
    // to the file loaded next.
    EXPECT_EQ(prototype, nullptr);
    EXPECT_EQ(g_zub_no_unlock, 0);
    write("a/x.zubpat", text);
    drop(fileload("x.zubpat", id("a")));
    EXPECT_EQ(s_state, "1; 1 with one; 0; ");
    object_free(table);
    happened();
    drop(jpatcher_load_frombuffer(nullptr, 0, "", 0, 0, nullptr));
    EXPECT_EQ(happened(), "+empty");
}

// When they are loaded, one opens the other, which opens the first.
TEST_F(Loader, OpensEachOfThoseOnceThatOpenEachOther) {
    write_patcher("a/one.zubpat");
    write_patcher("a/two.zubpat");
    search("a");
    // Opening one sends its loadbang, which asks for one (refused, still opening), two and
    // two.zubpat. While the first two opens, its own loadbang is refused all three names; once it
    // is done, two.zubpat is free again and is made a second time. Hence one appears once and two
    // twice, and the chain ends.
    g_upcalls.loadbang_patcher = [](void*) {
        for (const char* each : {"one", "two", "two.zubpat"})
            drop(nameload(each, 0, nullptr, 0));
    };
    drop(nameload("one", 0, nullptr, 0));
    const std::string all = happened();
    EXPECT_EQ(all, "+one.zubpat(l0 l0) filename one.zubpat 0 "
                   "+two.zubpat(l0 l0) filename two.zubpat 0 "
                   "+two.zubpat(l0 l0) filename two.zubpat 0");
    const t_pathid a = id("a"), b = id("b");
    write("b/one.zubpat", "");
    symbol* files = nullptr;
    {
        const Opening first("one.zubpat", a);
        const Opening second("two.zubpat", a);
        EXPECT_TRUE(Opening::has("one.zubpat", a) && Opening::has("two.zubpat", a));
        // Name and folder must both match in full: "ne.zubpat" is the tail of a listed name, and
        // folder b holds a file of the same name.
        EXPECT_FALSE(Opening::has("one.zubpat", b) || Opening::has("ne.zubpat", a) ||
                     Opening::has("one.zubpat", 0));
        // A symbol that stands for all files open now, so that the list can be taken up again
        // after the block has ended.
        files = Opening::files();
        {
            // Made from such a symbol, an Opening replaces the list instead of adding to it, and
            // its end brings the former list back.
            const Opening none(gensym(""));
            EXPECT_FALSE(Opening::has("one.zubpat", a));
        }
        EXPECT_TRUE(Opening::has("one.zubpat", a));
    }
    EXPECT_FALSE(Opening::has("one.zubpat", a));
    const Opening later(files);
    EXPECT_TRUE(Opening::has("one.zubpat", a) && Opening::has("two.zubpat", a));
}

// The outer self.zubpat is made; only the one inside other is refused, so the result isn't null.
// Three rounds show that a refusal leaves no mark: each posts the same lines and makes the patcher
// anew.
TEST_F(Loader, RefusesAPatcherInsideItselfEachTime) {
    write_patcher("a/self.zubpat", {"other"});
    write_patcher("a/other.zubpat", {"self"});
    search("a");
    for (int i = 0; i < 3; ++i) {
        void* x = fileload("self.zubpat", id("a"));
        EXPECT_NE(x, nullptr);
        drop(x);
        EXPECT_EQ(posted(),
                  "patcher attempting to load itself: self.zubpat\n"
                  "perhaps you have mistakenly named a patcher file the same name as an object it "
                  "contains. this is not permitted.\n"
                  "self: No such object");
    }
    EXPECT_FALSE(g_loader_inlowload);
    // Nor when it is opened as a document meanwhile.
    write_patcher("a/opened.zubpat");
    react = [this](const std::string& name) {
        if (name == "opened.zubpat") {
            EXPECT_EQ(fileload("opened.zubpat", id("a")), nullptr);
        }
    };
    drop(fileload("opened.zubpat", id("a")));
    EXPECT_EQ(posted().find("patcher attempting to load itself: opened.zubpat"), 0u);
}

TEST_F(Loader, TakesAPatcherOfItsNameFromAnInnerFolder) {
    write_patcher("a/verse.zubpat", {"parts/verse.zubpat"});
    write_patcher("a/parts/verse.zubpat");
    void* const x = fileload("verse.zubpat", id("a"));
    EXPECT_NE(x, nullptr);
    // The outer patcher starts the log without a space before it, so this can only match the inner
    // one.
    EXPECT_NE(happened().find(" +verse.zubpat("), std::string::npos);
    EXPECT_EQ(posted(), "");
    drop(x);
}

TEST_F(Loader, ReadsAFileOnceInOneLoad) {
    write_patcher("a/inner.zubpat", {"leaf"});
    write_patcher("a/leaf.zubpat");
    write("a/outer.zubpat", R"({"patcher": {"boxes": ["inner 1", "inner 2"]}})");
    search("a");
    // Rewrites inner.zubpat after it was read for the first box. The second box must still get the
    // leaf, which shows that both were made from one reading.
    react = [this](const std::string& name) {
        if (name == "inner.zubpat")
            write_patcher("a/inner.zubpat"); // without the leaf
    };
    drop(fileload("outer.zubpat", id("a")));
    const std::string all = happened();
    EXPECT_NE(all.find("+inner.zubpat(l1 l0) +leaf.zubpat"), std::string::npos) << all;
    EXPECT_NE(all.find("+inner.zubpat(l2 l0) +leaf.zubpat"), std::string::npos) << all;
}

TEST_F(Loader, SaysWhyAFileCannotBeRead) {
    // Two kinds of failure: a text that can't be parsed, and one that parses but has no dictionary
    // under a top-level "patcher", such as a list, a string or a key one level too deep.
    const std::string damaged = "error parsing patcher file x.zubpat",
                      missing = "patcher file x.zubpat missing patcher!";
    const struct {
        const char* text;
        std::string posted; // how it begins
    } cases[] = {
        {R"({"patcher": {"x": }})", damaged + "\nvalue expected for key 'x'"},
        {R"({"patcher": {"boxes": [{"bo)", damaged + "\nparsing key, possible missing quote"},
        {R"({"patcher": {"boxes": [])", damaged + "\n',' or '}' character expected"},
        {R"({"patcher": )", damaged + "\nvalue expected for key 'patcher'"},
        {R"({"patc)", damaged},
        {"", damaged},
        {R"({"patcher": []})", missing},
        {R"({"patcher": "verse"})", missing},
        {R"({"a": {"patcher": {}}})", missing},
        {R"(["patcher"])", missing},
        {R"("patcher")", damaged},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const long before = loader_damagedfiles();
        write("a/x.zubpat", c.text);
        EXPECT_EQ(fileload("x.zubpat", id("a")), nullptr);
        EXPECT_EQ(posted().substr(0, c.posted.size()), c.posted);
        EXPECT_EQ(loader_damagedfiles(), before + 1);
    }
    EXPECT_EQ(fileload("missing.zubpat", id("a")), nullptr);
    EXPECT_FALSE(g_loader_inlowload);
    // This parses to a list, which must be given up again once no patcher is found in it; the load
    // is run inside keeps_something to see that.
    write("a/x.zubpat", R"(["patcher"])");
    EXPECT_FALSE(keeps_something([this] {
        fileload("x.zubpat", id("a"));
        posted();
    }));
    void* empty = jpatcher_load_frombuffer(nullptr, 0, nullptr, 0, 0, nullptr);
    EXPECT_EQ(happened(), "+empty");
    drop(empty);
}

TEST_F(Loader, OpensFilesThatBeginWithTheMarkOfTheirEncoding) {
    // The UTF-8 byte order mark, three bytes that are no part of the JSON. Both readers have to
    // step over it before parsing.
    const std::string mark = "\xEF\xBB\xBF";
    write("a/x.zubpat", mark + R"({"patcher": {"boxes": []}})");
    void* const x = fileload("x.zubpat", id("a"));
    EXPECT_NE(x, nullptr);
    drop(x);
    write("a/x.json", mark + R"({"verse": 1})");
    _dictionary* d = nullptr;
    EXPECT_EQ(dictionary_read("x.json", id("a"), &d), 0);
    EXPECT_TRUE(d && dictionary_hasentry(d, gensym("verse")));
    drop(d);
    EXPECT_EQ(posted(), "");
}

TEST_F(Loader, WarnsWhoOpensAFileThatCannotBeRead) {
    static std::string warning;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char* message, const char*, const char*, const char*,
                          const char*, long, long, long) {
        warning = message;
        return 1L;
    };
    write("a/cut.zubpat", R"({"patcher": {"boxes": [{"bo)");
    write("a/photo.png", "\1\2\3");
    write("a/notes.txt", "just a text");
    write("a/list.json", "[1, 2]");
    // Registers .testpresets with the type code JSON, which patchers are opened with below too, so
    // the type alone can't tell all.testpresets from a patcher that lacks its contents.
    fileformat_add(gensym(".testpresets"), gensym("JSON"), 1, gensym(""), gensym("testdata"));
    write("a/all.testpresets", R"({"slots": []})");
    write_patcher("a/song.zubpat");
    const std::pair<const char*, const char*> cases[] = {
        {"cut.zubpat", "cut.zubpat is damaged and can't be opened. The console says why."},
        {"photo.png", "photo.png can't be opened: it holds no patcher."},
        {"song.zubpat", ""},
        {"notes.txt", ""}, // an editor shows these
        {"list.json", ""},
        {"all.testpresets", ""},
    };
    for (const auto& [name, text] : cases) {
        warning.clear();
        drop(menuload_doload(name, id("a"), 0, 0));
        EXPECT_EQ(warning, text);
    }
    recent_openfile("cut.zubpat", id("a"), type_code("JSON"));
    EXPECT_EQ(warning, cases[0].second);
    posted();
}

TEST_F(Loader, HandsOtherFilesToWhoeverKnowsThem) {
    static std::string taken;
    taken.clear();
    g_upcalls.opened_load = [](const char* name, short, uint32_t) {
        taken += std::string(name) + " ";
        return 1L;
    };
    g_upcalls.jed_openfile = [](const char* name, short) {
        taken += "text:" + std::string(name) + " ";
        return 0L;
    };
    write("a/notes.txt", "just a text");
    fs::resize_file(folder / "a/notes.txt", 1l << 40); // too large to be read for nothing
    write("a/picture.png", "\1\2\3");
    write_patcher("a/x.zubpat");
    EXPECT_EQ(dropload("notes.txt", id("a")), 1);
    EXPECT_EQ(dropload("picture.png", id("a")), 0);
    EXPECT_EQ(dropload("missing", id("a")), 0);
    EXPECT_EQ(taken, "text:notes.txt notes.txt picture.png ");
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(dropload("x.zubpat", id("a")), 1);
    EXPECT_NE(happened().find("vis"), std::string::npos);

    g_upcalls.project_load = [](const char* name, short) {
        taken += "project:" + std::string(name) + " ";
        return (void*)&taken;
    };
    g_upcalls.project_unpack = [](const char* name, short) {
        taken += "unpack:" + std::string(name) + " ";
        return (void*)nullptr; // it failed
    };
    // Marks a lesson opened without being shown, which the expected text excludes. Its pointer is
    // not enough for a 1: the file goes on to opened_load and dropload returns 0.
    g_upcalls.lesson_open = [](const char* name, short, long show) {
        taken += "lesson:" + std::string(name) + (show ? " " : "(hidden) ");
        return (void*)&taken;
    };
    const struct {
        const char *name, *type;
        long result;
        const char* taken;
    } cases[] = {
        {"a.testproj", "mPrj", 1, "project:a.testproj "},
        {"a.testzip", "mZip", 0, "unpack:a.testzip "},
        {"a.testlesson", "mLsn", 0, "lesson:a.testlesson a.testlesson "},
    };
    for (const auto& c : cases) {
        // All three files hold the same {}, so only the type registered for the suffix, from the
        // first dot on, can lead to the different upcalls.
        fileformat_add(gensym(strchr(c.name, '.')), gensym(c.type), 0, gensym(""), gensym("x"));
        write(std::string("a/") + c.name, "{}");
        taken.clear();
        EXPECT_EQ(dropload(c.name, id("a")), c.result);
        EXPECT_EQ(taken, c.taken);
    }
}

// As a box of that name does.
TEST_F(Loader, OpensAPatcherByNameBesideATextOfThatName) {
    static std::string edited;
    edited.clear();
    g_upcalls.jed_openfile = [](const char* name, short) {
        edited += name;
        return 0L;
    };
    // The text lies in the default folder and the patcher only in a searched one, so the patcher
    // has to win by its kind, not by where it is found.
    write("default/verse.txt", "just a text");
    write("default/notes.txt", "just a text");
    write_patcher("b/verse.zubpat");
    search("b");
    void* x = nameload("verse", 0, nullptr, 0);
    EXPECT_NE(x, nullptr);
    drop(x);
    // The load before made b the default folder, where the text no longer competes with the
    // patcher, so the starting point is restored.
    path_restoredefault(id("default"));
    x = stringload("verse");
    EXPECT_NE(x, nullptr);
    drop(x);
    EXPECT_EQ(edited, "");
    path_restoredefault(id("default"));
    EXPECT_EQ(stringload("notes"), nullptr);
    EXPECT_EQ(edited, "notes.txt");
    happened();
    EXPECT_EQ(posted(), "");
}

TEST_F(Loader, FindsTheWindowThatShowsAFile) {
    struct window {
        object ob;
        symbol* filepath;
        void* patcher;
        void* parentpatcher;
        long raised, front;
    };
    static window* shown;
    static zubclass* const windows =
        class_new("jwind", nullptr, nullptr, sizeof(window), nullptr, 0);
    class_addmethod(
        windows, (method) + [](void*, method function, void* context) { function(shown, context); },
        "iterate", ATYPE_CANT, 0);
    class_addmethod(
        windows, (method) + [](window* x) { ++x->raised; }, "vis", ATYPE_CANT, 0);
    class_addmethod(
        windows, (method) + [](window* x) { ++x->front; }, "front", ATYPE_CANT, 0);
    class_addattr(windows, attr_offset_new("filepath", gensym("symbol"), 0, nullptr, nullptr,
                                           offsetof(window, filepath)));
    class_addattr(windows, attr_offset_new("patcher", gensym("object"), 0, nullptr, nullptr,
                                           offsetof(window, patcher)));
    class_addattr(windows, attr_offset_new("parentpatcher", gensym("object"), 0, nullptr, nullptr,
                                           offsetof(window, parentpatcher)));
    class_register(gensym("nobox"), windows);
    shown = (window*)object_alloc(windows);
    shown->filepath = gensym("shown.zubpat");
    // With the window as its own patcher, it makes no difference to the checks whether the window
    // or its patcher comes back.
    shown->patcher = shown;
    EXPECT_EQ(loader_findtoplevelwindow("shown.zubpat", 0), shown);
    EXPECT_EQ(loader_findtoplevelwindow("other.zubpat", 0), nullptr);
    shown->parentpatcher = shown; // an object from that file, with a window of its own
    EXPECT_EQ(loader_findtoplevelwindow("shown.zubpat", 0), nullptr);
    shown->parentpatcher = nullptr;
    recent_openfile("shown.zubpat", 0, type_code("JSON"));
    EXPECT_EQ(shown->raised, 1); // rather than a second window of the file

    write_patcher("a/seen.zubpat");
    search("a");
    const t_pathid place = id("a");
    char pathname[PATH_NAME_SIZE];
    path_topathname(place, "seen.zubpat", pathname);
    shown->filepath = gensym(pathname);
    // The two numbers are how often the window gets "vis" and "front". By name it gets front if it
    // is to be seen and nothing otherwise, by its whole name and by onecopy_fileload it gets vis,
    // and fileload_unique as called here only returns it.
    const struct {
        const char* how;
        std::function<void*()> open;
        long raised, front;
    } cases[] = {
        {"by name", [] { return nameload_unique("seen", 0, nullptr, 1, 1); }, 0, 1},
        {"by name, unseen", [] { return nameload_unique("seen", 0, nullptr, 0, 1); }, 0, 0},
        {"by its whole name", [] { return stringload_unique("seen.zubpat", 1); }, 1, 0},
        {"once", [&] { return onecopy_fileload("seen.zubpat", place); }, 1, 0},
        {"chosen", [&] { return fileload_unique("seen.zubpat", place, 0, 1); }, 0, 0},
    };
    for (const auto& c : cases) {
        shown->raised = shown->front = 0;
        EXPECT_EQ(c.open(), shown) << c.how;
        EXPECT_EQ(shown->raised, c.raised) << c.how;
        EXPECT_EQ(shown->front, c.front) << c.how;
    }
    EXPECT_EQ(happened(), "");
    shown->raised = shown->front = 0;
    for (const auto& open : std::initializer_list<std::function<void*()>>{
             [] { return nameload("seen", 0, nullptr, 1); },
             [] { return stringload("seen.zubpat"); },
             [&] { return menuload_doload("seen.zubpat", place, 0, type_code("JSON")); }}) {
        void* const another = open(); // whoever asks for one gets it
        EXPECT_NE(another, shown);
        drop(another);
    }
    EXPECT_EQ(shown->raised + shown->front, 0);
    EXPECT_EQ(dropload("seen.zubpat", place), 1);
    EXPECT_EQ(shown->raised, 1);
    object_free(shown);
    // Other tests have no windows, or their own.
    hashtab_chuckkey(class_namespace_fromsym(gensym("nobox")), gensym("jwind"));
}

TEST_F(NewLoad, TriesClassesThenFiles) {
    write_patcher("a/foo.zubpat");
    search("a");
    void* x = make("foo", {long_atom(5)});
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(happened(), "+foo.zubpat(l5 l0) filename foo.zubpat 0 loadbang foo.zubpat setclass");
    drop(x);
    EXPECT_EQ(make("nosuchthing"), nullptr);
    EXPECT_EQ(posted(), "nosuchthing: No such object");
    // Whoever makes it goes on with the same patcher. Windows of what is inside stay closed.
    symbol *const inhibit = gensym("inhibit_subpatcher_vis"), *const around = gensym("#P");
    void* const owner = new_receiver();
    around->thing = owner;
    // Seen from inside the load, the inhibit symbol points to itself. react also clears #P, and
    // the load has to put the owner back afterwards, as the check after it shows.
    react = [=](const std::string&) {
        EXPECT_EQ(inhibit->thing, inhibit);
        around->thing = nullptr;
    };
    drop(make("foo"));
    react = nullptr;
    EXPECT_EQ(std::exchange(around->thing, nullptr), owner);
    EXPECT_EQ(inhibit->thing, nullptr);
    object_free(owner);
    // U+1D160 takes four bytes, so 125 of them make 500. Normalizing turns each into three
    // characters of four bytes, 1500 in all, and class_load has to return an error for that.
    std::string notes; // composing makes it longer than any file name
    while (notes.size() < 500)
        notes += "\xF0\x9D\x85\xA0";
    EXPECT_NE(class_load(gensym(notes.c_str())), 0);
    // A place that was given holds for one object, whether it is found or not.
    write_patcher("b/foo.zubpat", {"nosuchthing"});
    // Only the patcher in b contains nosuchthing, so its message tells which file was taken: b's
    // for the first object and a's for the second, when the given place is used up.
    loader_setpath(type_code("JSON"), id("b"));
    drop(make("foo.zubpat"));
    EXPECT_EQ(posted(), "nosuchthing: No such object");
    drop(make("foo.zubpat"));
    EXPECT_EQ(posted(), "");
    // A link elsewhere doesn't lend its target's name.
    fs::create_symlink(folder / "a/foo.zubpat", folder / "a/link.zubpat");
    write_patcher("b/link.zubpat");
    // The link was made behind the back of the path cache, which is told so that a lookup can find
    // it.
    path_pathcache_notifyfolderchanged(nullptr, id("a"));
    happened();
    loader_setpath(type_code("JSON"), id("b"));
    drop(make("link.zubpat"));
    EXPECT_EQ(happened().find("+link.zubpat("), 0u);
}

TEST_F(NewLoad, RunsPlugInsByAnyLetterCase) {
    // Compiled once for each plug-in, with ENTRY and NAME set on the command line. The object
    // multiplies by its first argument, or by 1 without one, and refuses to be made with two,
    // which is how a class that makes no object is tried.
    write("source.c", R"(
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
typedef struct { object ob; long factor; } times;
static zubclass* c;
static void* times_new(symbol* name, long argc, atom* argv) {
    if (argc > 1)
        return 0;
    times* x = (times*)object_alloc(c);
    x->factor = argc ? argv[0].value.as_long : 1;
    return x;
}
static long times_apply(times* x, long n) { return n * x->factor; }
void ENTRY(void* bundle) {
    post("%s is set up", NAME);
    c = class_new(NAME, (method)times_new, 0, sizeof(times), 0, ATYPE_GIMME, 0);
    class_addmethod(c, (method)times_apply, "apply", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
}
)");
    // The file gives the bundle its name, and name is the class it registers: testother registers
    // nobodys, so asking for testother has to fail.
    const struct {
        const char *place, *file, *name, *entry = "ext_main";
    } plugins[] = {{"a", "TestTimes", "testtimes"},     {"a", "testmany", "testmany"},
                   {"a", "testother", "nobodys"},       {"b", "testgiven", "testgiven"},
                   {"a", "testwithin", "testwithin"},   {"a", "testkept", "testkept"},
                   {"a", "testshipped", "testshipped"}, {"a", "testolder", "testolder", "main"}};
    static std::string verified;
    verified.clear();
    // Puts a question mark where the path isn't negative or warn is 0, so the expected text
    // without one checks both arguments.
    g_upcalls.classfilename_verify_version = [](const char* name, short path, const char* classname,
                                                long warn) {
        verified += std::string(name) + " " + classname + (path < 0 && warn ? " " : "? ");
        return 0L;
    };
    for (const auto& [place, file, name, entry] : plugins) {
        const fs::path code = folder / place / (file + std::string(".zbo/Contents/Linux"));
        fs::create_directories(code);
        // The single quotes keep the double ones from the shell, so that NAME reaches the compiler
        // as a string literal. The include path is relative: the test has to run where include/
        // lies.
        const std::string command = "cc -w -shared -fPIC -Iinclude -DENTRY=" + std::string(entry) +
                                    " -DNAME='\"" + name + "\"' -o '" + (code / file).string() +
                                    ".so' '" + (folder / "source.c").string() + "'";
        ASSERT_EQ(system(command.c_str()), 0);
    }
    write_patcher("a/testplain.zubpat");
    search("a");
    // The asked-for letters match neither the file TestTimes nor the class testtimes, yet both are
    // found: 6 times 7 is 42.
    void* x = make("testTIMES", {long_atom(6)});
    ASSERT_NE(x, nullptr) << posted();
    EXPECT_EQ((long)object_method(x, gensym("apply"), 7L), 42);
    EXPECT_EQ(class_getpath(object_class(x)), id("a"));
    drop(x);
    // A name that a file is known to define.
    nametab_add(gensym("test*"), gensym("testmany"), gensym(""), nullptr);
    // Only the entry just added leads from test* to testmany.zbo. The version check is then given
    // the name that was asked for, test*, not the file's.
    x = make("test*", {long_atom(3)});
    ASSERT_NE(x, nullptr) << posted();
    EXPECT_EQ((long)object_method(x, gensym("apply"), 7L), 21);
    drop(x);
    EXPECT_EQ(gensym("#I")->thing, nullptr);
    EXPECT_EQ(posted(), "testtimes is set up\ntestmany is set up");
    EXPECT_EQ(verified, "TestTimes.zbo TestTimes testmany.zbo test* ");
    x = make("testolder", {long_atom(5)});
    ASSERT_NE(x, nullptr) << posted();
    drop(x);
    EXPECT_EQ(posted(), "testolder is set up");
    EXPECT_EQ(auxtable_checksym(gensym("TESTTIMES")), gensym("testtimes"));
    EXPECT_EQ(make("testtimes", {long_atom(6), long_atom(7)}), nullptr);
    EXPECT_EQ(posted(), "testtimes: The class made no object");

    EXPECT_EQ(make("testother"), nullptr);
    EXPECT_EQ(posted(), "nobodys is set up\ntestother: No such object");
    loader_setpath(type_code("iLaX"), id("b")); // which isn't searched
    x = make("testgiven", {long_atom(2)});
    ASSERT_NE(x, nullptr) << posted();
    drop(x);
    EXPECT_EQ(posted(), "testgiven is set up");

    // A patcher of the same name hides it from others, not from itself.
    write_patcher("b/testwithin.zubpat");
    path_setdefault(id("b"), 0);
    // Marks testwithin.zubpat as being loaded, so that the object made next counts as inside it
    // and the plug-in is taken. loader_collapserecurse takes the mark away again.
    EXPECT_EQ(loader_checkrecurse("testwithin.zubpat"), 0);
    x = make("testwithin", {long_atom(5)});
    loader_collapserecurse();
    ASSERT_NE(x, nullptr) << posted();
    EXPECT_EQ((long)object_method(x, gensym("apply"), 7L), 35);
    drop(x);
    posted();

    // Nor does it hide one that came with the program, whether that was used before or not.
    g_upcalls.classfilename_getproperty_forfile = [](symbol* name, short, symbol*) {
        return name == gensym("testshipped.zbo") ? gensym("yes") : nullptr;
    };
    write_patcher("b/testshipped.zubpat");
    x = make("testshipped", {long_atom(5)});
    EXPECT_EQ(posted(), "testshipped is set up");
    drop(x);
    happened();
    x = make("testshipped.zubpat");
    EXPECT_EQ(happened().find("+testshipped.zubpat("), 0u); // by its whole name it is still found
    drop(x);

    // What such an object wrote hides neither it nor a patcher.
    for (const char* file : {"b/testkept.txt", "b/testplain.txt"})
        write(file, "newer, of 1 \"a b\";\n");
    write("b/testkept.json", "{\"rows\" : 1}");
    x = make("testkept", {long_atom(3)});
    ASSERT_NE(x, nullptr) << posted();
    EXPECT_EQ((long)object_method(x, gensym("apply"), 7L), 21);
    drop(x);
    x = make("testplain");
    EXPECT_NE(x, nullptr) << posted();
    drop(x);
}

TEST_F(NewLoad, ReportsABrokenPlugInOnce) {
    write("a/broken.zbo/Contents/Info.json", "{}");
    write("a/plain.zbo", "no bundle");
    search("a");
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(make("broken"), nullptr);
    const std::string lines = posted(), once = "broken: unable to load object bundle executable";
    EXPECT_NE(lines.find(once), std::string::npos) << lines;
    // The first and the last place are the same, so ten attempts gave the line only once.
    EXPECT_EQ(lines.find(once), lines.rfind(once));
    sched_dequeue(); // forgets
    make("broken");
    EXPECT_NE(posted().find(once), std::string::npos);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(external_load("plain.zbo", id("a"), gensym("plain")), -1);
    EXPECT_EQ(posted(), "plain.zbo: unknown external object type");
    // With memory low the search returns null, yet it still sets found to 1. The flag is global
    // and has to be 0 again for whatever runs next.
    g_zub_memislow = 1;
    long found;
    EXPECT_EQ(auxtable_search(&found, gensym("broken"), 0, nullptr), nullptr);
    EXPECT_EQ(found, 1);
    g_zub_memislow = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

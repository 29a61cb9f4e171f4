// The search of the sidebar: its script, asked as the page asks it, and what the page may want.
#include "browser/search/searchserver.h"
#include "browser/windows/searchsidebar/sidebarsearch.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "tests/web/support/fakeengine.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <juce_core/juce_core.h>

#include <cstring>
#include <fstream>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// A test calls start() or lets a sidebar start the server, then talks to the script in two ways:
// tell() sends it messages through its object, and request() asks over a local socket as the page
// would.
class SidebarSearch : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_external("node.script");
        // The source path is relative, so the tests have to run from the directory that holds
        // resources. The copies must be in place before the test folder becomes the default path,
        // where they are to be found.
        for (const char* name : {"vx9search.server.js", "vx9search.client.html"})
            std::filesystem::copy_file(std::string("resources/javascript/") + name, folder / name);
        path_setdefault(id(), 0);
        sidebarsearch_initclass();
    }
    void TearDown() override {
        // Some tests never ask for the server and leave this null. It goes before the base class
        // takes down what it set up.
        if (server)
            object_free(server);
        ViewTest::TearDown();
    }
    // Runs the scheduler before each look at the condition, so that work queued there gets done
    // while the test waits.
    template <class Condition> bool wait_for(Condition condition) {
        return wait_until([&] {
            sched_dequeue();
            return condition();
        });
    }
    // The status is 0 until the script runs. A failed ASSERT leaves only this function, so the
    // test itself goes on.
    void start() {
        server = sidebarsearchserver_get();
        ASSERT_NE(server, nullptr);
        sidebarsearchserver_start(server);
        ASSERT_TRUE(wait_for([&] { return server->status != 0; })) << posted();
    }
    // The first argument is the name of the message and the words follow as symbols, paths
    // included.
    void tell(const char* line, std::initializer_list<std::string> words) const {
        std::vector<atom> atoms;
        for (const std::string& each : words)
            atom_setsym(&atoms.emplace_back(), gensym(each.c_str()));
        object_method_typed(server->script, gensym(line), (long)atoms.size(), atoms.data(),
                            nullptr);
    }

    // What the page gets: "" when nobody answers.
    std::string request(const std::string& question) const {
        // Returns the raw answer with its headers. A refused connection and one that is closed
        // without a word both give an empty string.
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons((uint16_t)server->port);
        const int peer = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        std::string answer;
        if (!::connect(peer, (sockaddr*)&address, sizeof address)) {
            // "Connection: close" makes the other side hang up after its answer. The loop below
            // reads until then and would otherwise go on waiting.
            const std::string text = "POST / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n"
                                     "Content-Length: " +
                                     std::to_string(question.size()) + "\r\n\r\n" + question;
            char piece[4096];
            if (write_all(peer, text))
                for (ssize_t count; (count = ::read(peer, piece, sizeof piece)) > 0;)
                    answer.append(piece, count);
        }
        close(peer);
        return answer;
    }
    // A single write: a short one counts as failure and isn't continued, which is enough for
    // questions as small as these.
    static bool write_all(int peer, const std::string& text) {
        return ::write(peer, text.data(), text.size()) == (ssize_t)text.size();
    }

    // "Objects: metro, delay; Patchers: Night", once all files have been read.
    std::string search(const std::string& text) const {
        // An answer with "again" set means that files are still being read. Up to 200 questions
        // with pauses of 10 ms make about two seconds of waiting before it gives up.
        for (int i = 0; i < 200; ++i) {
            // The text goes into the JSON as it is, so it may not contain quotes or backslashes.
            const std::string answer = request(R"({"token": ")" + *server->token +
                                               R"(", "text": ")" + text + R"(", "kind": "All"})");
            const size_t body = answer.find("\r\n\r\n");
            // Pieces of unknown length: the object is between the first and the last brace.
            const size_t from = answer.find('{', body), to = answer.rfind('}');
            // An empty answer ends here too, since neither the blank line nor a brace is found in
            // it.
            if (body == std::string::npos || from == std::string::npos)
                return "(no answer)";
            const juce::var found = juce::JSON::parse(answer.substr(from, to - from + 1));
            if (found["again"]) {
                usleep(10000);
                continue;
            }
            juce::StringArray groups;
            for (const juce::var& group : *found["groups"].getArray()) {
                juce::StringArray names;
                for (const juce::var& row : *group["rows"].getArray())
                    names.add(row["title"].toString());
                groups.add(group["name"].toString() + ": " + names.joinIntoString(", "));
            }
            // Without a group the answer may name a similar word instead. If there is none, the
            // result is "near " with nothing behind it.
            return (groups.isEmpty() ? "near " + found["near"].toString()
                                     : groups.joinIntoString("; "))
                .toStdString();
        }
        return "(never done)";
    }

    sidebarsearchserver* server = nullptr;
};

// The text sits in a comment inside a subpatcher, so finding a file by it shows that nested
// patchers are read as well.
std::string patcher(const std::string& text) {
    return R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "text": "p", "patcher":
        {"boxes": [{"box": {"zubclass": "comment", "text": ")" +
           text + R"("}}]}}}]}})";
}

} // namespace

TEST_F(SidebarSearch, FindsObjectsAndFilesByTheirWords) {
    // "secret" has the word tone in its digest but mustn't be found, being unlisted. The null
    // entry and the one with values of the wrong type mustn't keep the others from being read.
    write("tables/obj-qlookup.json", R"({
        "metro": {"category": ["Time"], "digest": "Bangs again and again"},
        "cycle~": {"category": ["Audio"], "digest": "A sine tone"},
        "tone": {"category": ["Audio"], "digest": "Something else"},
        "*": {"category": ["Math"], "digest": "Multiplies"},
        "secret": {"category": ["Unlisted"], "digest": "A tone"},
        "nil": null, "odd": {"category": "Time", "digest": 5}})");
    write("work/My \"Best\" Songs/Night.zubpat", patcher("strikes the hour"));
    write("work/hour.zubpat", patcher("nothing"));
    // The JSON breaks off in the middle. Such a file is still found by its name, as the case
    // "broken" shows.
    write("work/broken.zubpat", "{\"patcher\": {\"boxes\": [nu");
    write("work/odd.zubpat", R"({"patcher": {"boxes": [null, {"box": 3}]}})");
    write("work/odd.zublesson", R"({"metadata": {"title": 5}, "steps": [null]})");
    // The link points to itself, so opening it fails; the files beside it have to be found all the
    // same.
    std::filesystem::create_symlink("loop.zubpat", folder / "work/loop.zubpat");
    // This folder is never told to the script. The file can only be found through the list of
    // recent ones.
    write("elsewhere/Lent.zubpat", patcher("borrowed hours"));
    start();
    // First the folders known so far are dropped, then the test's own are named. The recent files
    // come last, so once "borrowed" finds Lent, the lines before it have been read as well.
    tell("nofolders", {});
    tell("folder", {"interfaces", (folder / "tables").string()});
    tell("folder", {"documents", (folder / "work").string()});
    tell("recent", {(folder / "elsewhere/Lent.zubpat").string(), "/nowhere/gone.zubpat"});
    // Words match by their beginnings without regard to case, and each has to be found: "strikes
    // night" takes one from the contents and one from the name. A hit in the name comes before one
    // in the contents, which puts hour ahead of Lent and Night. "multiply" also finds
    // "Multiplies".
    const struct {
        const char *text, *found;
    } cases[] = {
        {"tone", "Objects: tone, cycle~"}, // the name counts more than what it does
        {"SINE  to", "Objects: cycle~"},
        {"multiply", "Objects: *"},
        {"hour", "Patchers: hour, Lent, Night"},
        {"strikes night", "Patchers: Night"},
        {"broken", "Patchers: broken"},
        {"metrro", "near metro"},
        {"quite unknown", "near "},
    };
    // Once it has read the last line: until then the folders of the program stand.
    EXPECT_TRUE(wait_for([&] { return search("borrowed") == "Patchers: Lent"; }));
    for (const auto& c : cases)
        EXPECT_EQ(search(c.text), c.found) << c.text;
}

// The folder of what the user keeps comes with the first of it.
TEST_F(SidebarSearch, FindsTheFirstSnippetWithoutAnotherStart) {
    // The test means something only if the user has no such folder yet when the script starts.
    ASSERT_EQ(path_userzubfolder(), 0);
    start();
    // A first search without a result shows that the script already answers before the snippet
    // exists.
    EXPECT_TRUE(wait_for([&] { return search("my beep") == "near "; }));
    const t_pathid snippets = product_subfolder("snippets");
    char place[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(snippets, "my beep.zubsnip", place), 0);
    std::ofstream(place) << patcher("beep");
    EXPECT_TRUE(wait_for([&] { return search("my beep") == "Snippets: my beep"; }));
    // Removes the folder again, so that the next run finds none at the start.
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
}

// One that is installed while the script runs.
TEST_F(SidebarSearch, FindsThePackagesThatThereAreNow) {
    // Static, because the lambda below becomes a plain function pointer and can't capture
    // anything.
    static t_pathid s_package;
    const auto before = g_upcalls.packages_createsubpathlist;
    g_upcalls.packages_createsubpathlist = [](const char* name, long) {
        _linklist* const folders = linklist_new();
        // The items are path numbers cast to pointers and not objects, so the list must not treat
        // them as such.
        linklist_flags(folders, KFLAG_DATA);
        if (s_package && !strcmp(name, "interfaces"))
            linklist_append(folders, (void*)(intptr_t)s_package);
        return folders;
    };
    write("package/obj-qlookup.json",
          R"({"zublamp": {"category": ["Light"], "digest": "Shines"}})");
    start();
    // First the package is there, then it is gone. The script keeps running and learns of both by
    // being told its folders again.
    for (const bool installed : {true, false}) {
        s_package = installed ? id("package") : (t_pathid)0;
        sidebarsearchserver_tellfiles(server); // as each sidebar does that opens
        EXPECT_TRUE(
            wait_for([&] { return (search("zublamp") == "Objects: zublamp") == installed; }));
    }
    // The table of upcalls is shared with other tests, so the old function has to come back.
    g_upcalls.packages_createsubpathlist = before;
}

TEST_F(SidebarSearch, AnswersNobodyWithoutTheToken) {
    start();
    EXPECT_EQ(server->token->size(), 33u);
    const std::string right = R"({"token": ")" + *server->token + R"(", "text": "a"})";
    // Until the script knows the token, even the right question gets no answer. Without this wait
    // the empty answers below would prove nothing.
    EXPECT_TRUE(wait_for([&] { return request(right) != ""; })); // once the script knows it, too
    // A wrong, empty or missing token, a null and JSON that breaks off all get nothing back, not
    // even an error.
    for (const char* question :
         {R"({"token": "", "text": "a"})", R"({"text": "a"})", "null", "[", R"({"token": null})"})
        EXPECT_EQ(request(question), "") << question;
}

// It runs again with its patcher, hears what the script prints, and ends with that patcher.
TEST_F(SidebarSearch, StartsItsScriptByItself) {
    server = sidebarsearchserver_get();
    ASSERT_NE(server, nullptr);
    EXPECT_EQ(sidebarsearchserver_get(), server);
    EXPECT_EQ(server->port, 8080);
    EXPECT_EQ(server->status, 0);
    std::string cords;
    for (void* each = jpatcher_get_firstline(server->patcher); each;
         each = jpatchline_get_nextline(each))
        cords += std::to_string(jpatchline_get_outletnum(each)) + " to " +
                 std::to_string(jpatchline_get_inletnum(each)) + ", ";
    // The two cords may be listed in either order, but each must join an outlet to the inlet of
    // the same number.
    EXPECT_TRUE(cords == "0 to 0, 1 to 1, " || cords == "1 to 1, 0 to 0, ") << cords;
    sidebarsearchserver_tellfiles(server); // which it doesn't need yet
    EXPECT_TRUE(server->folders->empty());
    sidebarsearchserver_start(server);
    EXPECT_EQ(describe(server->script, "autostart"), "l1");
    EXPECT_EQ(describe(server->script, "args"), "s l8080 s--from-zub s");
    ASSERT_TRUE(wait_for([&] { return server->status != 0; })) << posted();
    EXPECT_FALSE(server->folders->empty());
    // Starting a server that already runs leaves its status at 1.
    sidebarsearchserver_start(server); // it runs
    EXPECT_EQ(server->status, 1);
    // Freeing the patcher takes the script with it but not the server, which has to notice: its
    // status returns to 0 and its pointer to the script is cleared. The two calls that follow must
    // cope with that null pointer.
    object_free(server->patcher);
    EXPECT_EQ(server->status, 0);
    EXPECT_EQ(server->script, nullptr);
    sidebarsearchserver_tellfiles(server);
    sidebarsearchserver_start(server);
}

// The page, its engine a fake one, in the sidebar of a patcher.
TEST_F(SidebarSearch, ServesEverySidebarAndTheirWishes) {
    FakeEngine& engine = use_fake_engine();
    auto* const first = (_patcherview*)sidebarsearch_create_and_make_view();
    auto* const second = (_patcherview*)sidebarsearch_create_and_make_view();
    ASSERT_TRUE(first && second);
    {
        const OffscreenWindow one(first), two(second);
        // Nobody calls start() here: showing the sidebars has to bring the server up.
        server = sidebarsearchserver_get();
        ASSERT_TRUE(wait_for([&] { return server->status != 0; })) << posted();
        ASSERT_EQ(engine.pages.size(), 2u);
        const std::string port = std::to_string(server->port) + ",\"" + *server->token + "\"";
        // Drops what the engine heard so far, so that only the messages after loading are looked
        // at.
        engine.heard();
        for (const auto& page : engine.pages)
            page->events()->OnLoadEnd(200);
        handle_messages(20);
        sched_dequeue();
        std::string heard = engine.heard();
        // Both pages must have been told port and token. Each find is cut off just past its start,
        // so the second round needs another occurrence.
        for (int i = 0; i < 2; ++i) {
            const size_t place = heard.find(port);
            ASSERT_NE(place, std::string::npos) << heard;
            heard.erase(0, place + 1);
        }
        object_attr_setlong(server, "port"_sym, 8123);
        heard = engine.heard();
        // Two different positions mean that both pages heard of the new port. Were it missing
        // altogether, both searches would return the same value and the check would fail.
        EXPECT_NE(heard.find("8123"), heard.rfind("8123"));
    }

    // A value that no answer would give: it stays 7 where the owner leaves a command alone and
    // becomes 1 for "find".
    long flag = 7;
    for (const char* command : {"copy", "paste", "undo"})
        object_method(first->owner, "updatecommand"_sym, gensym(command), &flag);
    EXPECT_EQ(flag, 7);
    object_method(first->owner, "updatecommand"_sym, "find"_sym, &flag);
    EXPECT_EQ(flag, 1);
    for (_patcherview* const each : {first, second})
        object_method(each, "close"_sym);
    // The pages are closed only once the waiting messages and the scheduler have been worked off.
    handle_messages(20);
    sched_dequeue();
    for (const auto& page : engine.pages)
        EXPECT_TRUE(page->isClosed);
    chromium::set_engine(nullptr);
}

// Beside a patcher that has these commands, too.
TEST_F(SidebarSearch, GetsTheCommandsOfTextsWhileItHasTheKeys) {
    // Without a display the test ends here and counts as passed.
    if (!runs_on_display())
        return;
    FakeEngine& engine = use_fake_engine();
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 400]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    auto* const page = (_patcherview*)sidebarsearch_create_and_make_view();
    server = sidebarsearchserver_get();
    object_method(view, "opendrawerwithpatcherview"_sym, page);
    ASSERT_TRUE(wait_for([&] { return engine.pages.size() == 1; }));
    engine.page().events()->OnLoadEnd(200);
    handle_messages(20);
    sched_dequeue();
    engine.heard();
    for (const char* command : {"selectall", "copy", "undo"}) {
        long handled = 0;
        EXPECT_NE(object_method(page, "updatecommand"_sym, gensym(command), &handled), nullptr)
            << command;
        atom result;
        object_method_typed(page, gensym(command), 0, nullptr, &result);
    }
    // The numbers follow the order of the loop: selectall arrives as 6, copy as 1 and undo as 4.
    EXPECT_EQ(engine.heard(), "edit 6\nedit 1\nedit 4");
    object_free(p);
    chromium::set_engine(nullptr);
}

// Typed into a patcher, it has no sidebar.
TEST_F(SidebarSearch, TakesWishesWithoutASidebar) {
    _jpatcher* const p = new_patcher();
    for (const char* name : {"searchhandler", "searchserverhandler"}) {
        _jbox* const box =
            new_box(p, "newobj", (std::string(R"({"text": ")") + name + "\"}").c_str());
        ASSERT_EQ(object_classname(jbox_get_object(box)), gensym(name));
        // The file doesn't exist and "sing" is no wish at all. Nothing is compared afterwards; the
        // objects just have to take these messages without a sidebar around them.
        for (const char* wish : {"insertobject", "insertsnippet", "openfile", "opendoc", "sing"}) {
            atom words[2];
            atom_setsym(words, gensym(wish));
            atom_setsym(words + 1, "nowhere.zubpat"_sym);
            object_method_typed(jbox_get_object(box), "list"_sym, 2, words, nullptr);
        }
        atom number;
        atom_setlong(&number, 5);
        object_method_typed(jbox_get_object(box), "port"_sym, 1, &number, nullptr);
        object_method_typed(jbox_get_object(box), "closesidebar"_sym, 0, nullptr, nullptr);
    }
}

TEST_F(SidebarSearch, TakesAnotherPortWhenItsOwnIsTaken) {
    const int other = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(8080);
    const int on = 1; // connections of the test before don't matter, but its script may still end
    setsockopt(other, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    bool taken = false;
    // Once bound, the socket must not be bound again, as that would fail, so the first success is
    // kept. If the port never comes free, the test goes on and accepts any port.
    wait_for([&] { return taken = taken || !::bind(other, (sockaddr*)&address, sizeof address); });
    // Else another program's search is there, which does as well, but may end at any time.
    const bool ours = taken && !listen(other, 1);
    start();
    EXPECT_TRUE(!ours || server->port != 8080);
    EXPECT_TRUE(wait_for([&] { return search("a") != "(no answer)"; })); // it knows the token
    // The socket keeps the port taken until the server has started and answered.
    close(other);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

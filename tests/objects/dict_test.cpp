/*
 * Drives dict boxes, and the dictwrap objects that scripts use, with messages and checks what they
 * send, post and write to files. A test mostly builds a Network from lines of text, listens to
 * some boxes, sends messages and compares heard() and posted(), which also empty what they return.
 * Contents belong to a name and not to a box, so many tests give several boxes one name and change
 * them through one while asking another. Others pass contents from an old box to a new one, let
 * threads collide, or make disk and memory fail. Tests of watched files first age the file and
 * then wait until the notices have come.
 */
#include "files/watching/foldernotice.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/owned.h"
#include "objects/dict.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <sstream>
#include <thread>

// Adds what the tests of watched files need: a file with an old date, a wait for the system's
// notices, and a write that fails.
class Dict : public ObjectTest {
protected:
    // A file that was written an hour ago: dates are whole seconds.
    static void write_old(const TestFolder& files, const char* name, const char* text) {
        files.write(name, text);
        // After the writing, which would set the date to now. With an hour between them, a later
        // write in the same test is sure to give the file another date.
        std::filesystem::last_write_time(files.folder / name,
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::hours(1));
    }

    // Until watchers have told what was written before.
    void hear_of_changes(const TestFolder& files) {
        std::atomic<bool> told = false; // the system tells of this file after the others
        int code = 0;
        // The callback may come on another thread, hence the atomic flag. It gets a pointer to the
        // local variable, so the notice has to be stopped before this function returns.
        foldernotice* const last = foldernotice_start(
            files.folder, "last", [](void* flag) { *(std::atomic<bool>*)flag = true; }, &told,
            &code);
        ASSERT_NE(last, nullptr) << code;
        files.write("last", "");
        // Waits for at most 10000 times one millisecond, about ten seconds, and goes on as soon as
        // the notice is there.
        for (int i = 0; i < 10000 && !told; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        foldernotice_stop(last);
        EXPECT_TRUE(told) << "no notice came";
        // Time is moved on past the watcher's delay first; only then does emptying the queue run
        // what the watcher has put off until then.
        pass_time(1001); // which a watcher waits for more
        sched_dequeue();
    }

    // The disk counts as full only within this function, so later writes work again. Taking the
    // posted error here also keeps it out of the later checks.
    void fail_to_write(Network& net, const char* box) {
        const FullDisk full(1);
        net.send(box, "writeagain");
        EXPECT_TRUE(full.happened());
        EXPECT_NE(posted(), "");
    }
};

TEST_F(Dict, AnswersByKeyAndPath) {
    // The number in heard is the outlet: get, getsize and gettype answer at 1, getkeys and
    // contains at 2. A case with an empty heard must send nothing at all.
    const struct {
        const char* messages;
        const char* heard;
        const char* posted;
    } cases[] = {
        {"set a 1; get a; set a 1 2.5 x; get a; getsize a; gettype a",
         "1: a 1, 1: a 1 2.5 x, 1: a 3, 1: a array", ""},
        {"set list 1 2 3; set list[1] 7; get list; get list[1]", "1: list 1 7 3, 1: list[1] 7", ""},
        {"set list 1 2 3; set list[5] 7; get list", "1: list 1 2 3",
         "index out of range for key list"},
        {"set a::b 1", "", "no dictionary named a, cannot access values"},
        {"replace a::b 1; get a::b; getkeys; remove a::b; contains a::b; contains a",
         "1: a::b 1, 2: a, 2: int 0, 2: int 1", ""},
        {"set a 3; append a 4; append a 5 6; get a", "1: a 3 4 5 6", ""},
        {"append new 1; get new", "1: new 1", ""},
        {"parse b : 1 a : 2; getkeys; getkeys 1", "2: b a, 2: a b", ""},
        {"parse \"{\\\"n\\\":null}\"; get n; gettype n", "1: n 0, 1: n int", ""},
        {"setparse s x : 1; get s::x; gettype s", "1: s::x 1, 1: s dictionary", ""},
        {"set 5 1; get 5", "1: 5 1", ""},
        {"get nothing", "", "index out of range for key nothing"},
        {"remove nothing", "", "failed to remove key named 'nothing'"},
        {"set a 1 2; set a[0] 1 2", "", "wrong number of values for setting array member a"},
        {"quiet 1; get nothing; remove nothing; set a::b 1; set a 1; clear; getkeys", "", ""},
    };
    for (const auto& c : cases) {
        // New for each case, so that no keys are left over from the one before.
        Network net("dict: dict\n");
        net.listen("dict");
        std::istringstream messages(c.messages);
        // Cuts at semicolons and skips the blanks after them. No message in the table can
        // therefore hold a semicolon itself.
        for (std::string message; std::getline(messages >> std::ws, message, ';');)
            net.send("dict", message);
        std::string answers;
        std::istringstream lines(heard());
        // The line "dict 1: a 1" becomes "1: a 1", and several are joined with commas.
        for (std::string line; std::getline(lines, line);)
            answers += (answers.empty() ? "" : ", ") + line.substr(strlen("dict "));
        EXPECT_EQ(answers, c.heard) << c.messages;
        EXPECT_EQ(posted(), c.posted) << c.messages;
    }
}

// Which JSON text can't tell from parts of a message.
TEST_F(Dict, SendsTextsThatLookLikePlaceholders) {
    TestFolder files;
    files.write("prices.json", R"({"one": "$5", "more": "$5 off", "all": [";", "$1x", 2]})");
    // route takes off the first word, so each answer is seen twice: as the dict sends it and as
    // the next box receives it, where a text such as $5 must still be a plain symbol.
    Network net("dict: dict prices\nroute: route one more all\ndict 1 -> route 0");
    net.send("dict", "read \"" + files.folder.string() + "/prices.json\"");
    net.listen("route");
    net.listen("dict");
    for (const char* message : {"get one", "get more", "get all", "gettype one"})
        net.send("dict", message);
    EXPECT_EQ(heard(), "dict 1: one $5\nroute 0: $5\n"
                       "dict 1: more $5 off\nroute 1: $5 off\n"
                       "dict 1: all ; $1x 2\nroute 2: ; $1x 2\n"
                       "dict 1: one symbol\nroute 0: symbol");

    // A script object of the same name reads the same contents, which checks the other way out for
    // these texts.
    atom name = {ATYPE_SYM, {.as_sym = gensym("prices")}},
         key = {ATYPE_SYM, {.as_sym = gensym("one")}};
    void* const script = object_new_typed(common_sym(nobox), gensym("dictwrap"), 1, &name);
    atom result = {};
    object_method_typed(script, gensym("get"), 1, &key, &result);
    EXPECT_STREQ(atom_getsym(&result)->name, "$5");
    object_free(script);
}

TEST_F(Dict, SharesItsContentsByName) {
    Network net("one: dict shared\n"
                "two: dict shared\n"
                "other: dict elsewhere\n");
    for (const char* name : {"one", "two", "other"})
        net.listen(name);
    net.send("one", "set a 1");
    net.send("two", "get a");
    EXPECT_EQ(heard(), "two 1: a 1");

    // With 1 behind the name nothing is sent on. The same message without it, two lines below,
    // sends "dictionary elsewhere" from outlet 0.
    net.send("other", "dictionary shared", 1);
    EXPECT_EQ(heard(), "");
    net.send("other", "dictionary shared");
    // Changes the source after it was taken over: the 1 that comes next proves that "other" holds
    // contents of its own.
    net.send("one", "set a 2");
    net.send("other", "get a");
    EXPECT_EQ(heard(), "other 0: dictionary elsewhere\nother 1: a 1"); // a copy
    // Copying a dictionary onto itself is refused with an error, under both messages that can ask
    // for it, and sends nothing.
    net.send("other", "clone elsewhere");
    EXPECT_EQ(posted(), "cannot clone dictionary 'elsewhere' to itself.");
    net.send("other", "dictionary elsewhere");
    EXPECT_EQ(posted(), "cannot clone dictionary 'elsewhere' to itself.");
    EXPECT_EQ(heard(), "");

    // A new name lets go of the old one.
    net.send("other", "name shared");
    net.send("other", "get a");
    EXPECT_EQ(heard(), "other 1: a 2");
    // No box uses this name any more, so the registry must have let go of it. The call would
    // retain what it finds, but here it has to find nothing.
    EXPECT_EQ(dictobj_findregistered_retain(gensym("elsewhere")), nullptr);
    for (const char* name : {"one", "two", "other"})
        net.free(name);
    EXPECT_EQ(dictobj_findregistered_retain(gensym("shared")), nullptr);
}

// One thread sets and gets through two boxes while this one keeps renaming the first. There is
// little to compare; the test is that nothing crashes or hangs.
TEST_F(Dict, SurvivesNewNamesWhileOtherThreadsUseIt) {
    Network net("one: dict first\n"
                "two: dict first\n");
    std::atomic<bool> done = false;
    std::thread other([&] {
        atom message[] = {{ATYPE_SYM, {.as_sym = gensym("k")}}, {ATYPE_LONG, {.as_long = 1}}};
        while (!done) {
            typedmess(net["one"], gensym("set"), 2, message);
            typedmess(net["two"], gensym("get"), 1, message);
        }
    });
    // Even rounds choose "second" and odd ones "first", so the last one, 999, leaves the box with
    // the name it began with.
    for (int i = 0; i < 1000; ++i)
        object_attr_setsym(net["one"], gensym("name"), gensym(i & 1 ? "first" : "second"));
    done = true;
    other.join();
    // What was posted depends on the timing, for instance when a key is asked for under the other
    // name, so it is taken away without a comparison.
    posted();
}

// A dictionary inside another gets a name of its own, so one thread changes it directly while the
// other goes through the outer one. Both ways have to respect the same lock.
TEST_F(Dict, SharesWhatIsInsideItWithOtherThreads) {
    Network net("outer: dict holder\n"
                "inner: dict\n");
    net.send("outer", "parse sub : { x : 1 2 3 }");
    _dictionary* const root = dictobj_findregistered_retain(gensym("holder"));
    void* sub = nullptr;
    ASSERT_EQ(dictionary_getdictionary(root, gensym("sub"), &sub), 0);
    symbol* name = nullptr;
    // The outer dictionary owns sub, so a reference is added before sub is registered. It is given
    // back below, once the inner box has taken the name and holds sub by itself.
    object_retain(sub);
    dictobj_register((_dictionary*)sub, &name);
    object_attr_setsym(net["inner"], gensym("name"), name);
    dictobj_release((_dictionary*)sub);
    dictobj_release(root);

    std::atomic<bool> done = false;
    std::thread other([&] {
        // The first symbol is the key and the other 49 are its values, so each message replaces
        // the whole array that the other thread is reading.
        std::vector<atom> message(50, {ATYPE_SYM, {.as_sym = gensym("x")}});
        while (!done)
            typedmess(net["inner"], gensym("set"), (long)message.size(), message.data());
    });
    atom path = {ATYPE_SYM, {.as_sym = gensym("sub::x")}};
    atom change[] = {{ATYPE_SYM, {.as_sym = gensym("sub::x[1]")}}, {ATYPE_LONG, {.as_long = 1}}};
    for (int i = 0; i < 5000; ++i) {
        typedmess(net["outer"], gensym("get"), 1, &path);
        typedmess(net["outer"], gensym("gettype"), 1, &path);
        typedmess(net["outer"], gensym("set"), 2, change);
    }
    done = true;
    other.join();
    // Element 1 exists at any time, as the array has 3 values at first and 49 later. An error
    // would therefore mean that a half-made state was seen.
    EXPECT_EQ(posted(), "");
}

// Two threads copy between the same two dictionaries in opposite directions. Code that locked
// both, each time the source first, could hang here.
TEST_F(Dict, TakesValuesFromEachOther) {
    Network net("one: dict first\n"
                "two: dict second\n");
    net.send("one", "set a 1");
    net.send("two", "set a 1");
    auto give = [&](const char* from, const char* to) {
        // Retained for the whole loop, so the value in the atom stays valid however the boxes
        // change.
        _dictionary* const given = dictobj_findregistered_retain(gensym(from));
        atom value = {};
        atom_setobj(&value, given);
        for (int i = 0; i < 2000; ++i)
            object_method(net[to], gensym("setvalueof"), 1L, &value);
        dictobj_release(given);
    };
    std::thread other(give, "first", "two");
    give("second", "one");
    other.join();
    net.listen("one");
    net.send("one", "get a");
    // Both sides held the same value, so the answer is certain whichever copy came last.
    EXPECT_EQ(heard(), "one 1: a 1");
}

TEST_F(Dict, SendsDictionariesInsideIt) {
    Network net("outer: dict\n"
                "inner: dict\n"
                "outer 1 -> inner 0\n"); // as "sub dictionary NAME", which it doesn't understand
    net.listen("outer");
    net.send("outer", "parse sub : { x : 1 }");
    net.send("outer", "get sub");
    // These 24 characters end just before the name, which is made up for the inner dictionary and
    // can't be known here.
    EXPECT_EQ(heard().substr(0, 24), "outer 1: sub dictionary ");
    posted();
}

TEST_F(Dict, ReadsWritesAndRemembersFiles) {
    TestFolder files;
    files.write("given.json", "{\"a\":5}");
    const std::string folder = files.folder.string();
    Network net("dict: dict\n");
    net.listen("dict");
    // The name lacks its suffix: given.json has to be found for "given", and below new.json is
    // made from "new".
    net.send("dict", "read \"" + folder + "/given\"");
    net.send("dict", "get a");
    EXPECT_EQ(heard(), "dict 1: a 5");
    net.send("dict", "set a 6");
    net.send("dict", "writeagain");
    EXPECT_NE(files.read("given.json").find("6"), std::string::npos);
    files.write("given.json", "{\"a\":7}");
    // Tells the box by hand what a watcher would, so no waiting is needed. The new 7 must replace
    // the 6.
    object_method(net["dict"], gensym("filechanged"), "given.json", (long)files.id());
    net.send("dict", "get a");
    EXPECT_EQ(heard(), "dict 1: a 7");
    net.send("dict", "write \"" + folder + "/new\"");
    EXPECT_NE(files.read("new.json").find("7"), std::string::npos);
    // Text that breaks off in the middle can't be parsed. "readagain" turns to this file, because
    // the write above made it the box's file.
    files.write("new.json", "{\"a\":");
    net.send("dict", "readagain");
    net.send("dict", "get a"); // what was there stays
    EXPECT_EQ(heard(), "dict 1: a 7");
    posted();
}

// All boxes of a name that have read a file watch it.
TEST_F(Dict, StaysAheadOfTheFileThatItHasWritten) {
    // The second round first lets a write of the other box fail, which must not change how the
    // boxes treat their file afterwards.
    for (const bool full : {false, true}) {
        TestFolder files;
        write_old(files, "given.json", "{\"a\":5}");
        const std::string text = "dict ahead \"" + files.folder.string() + "/given.json\"\n";
        // Both boxes have read the file, so both watch it and either could bring its contents
        // back.
        Network net("one: " + text + "two: " + text);
        net.listen("two");
        net.send("one", "set a 6");
        if (full)
            fail_to_write(net, "two");
        net.send("one", "writeagain");
        ASSERT_NE(files.read("given.json").find("6"), std::string::npos);
        // The file holds 6 and the dictionary 7 when the notice of the box's own writing arrives.
        // Reading the file then would lose the 7.
        net.send("one", "set a 7");
        hear_of_changes(files);
        net.send("two", "get a");
        EXPECT_EQ(heard(), "two 1: a 7") << full;
    }
}

TEST_F(Dict, WatchesItsFileAlsoWhenItCouldNotWriteIt) {
    TestFolder files;
    write_old(files, "given.json", "{\"a\":5}");
    Network net("dict: dict full \"" + files.folder.string() + "/given.json\"\n");
    net.listen("dict");
    // The failed write must neither end the watching nor leave the box without its file; the two
    // halves below check these in turn.
    fail_to_write(net, "dict");
    files.write("given.json", "{\"a\":6}");
    hear_of_changes(files);
    net.send("dict", "get a");
    EXPECT_EQ(heard(), "dict 1: a 6");
    net.send("dict", "set a 7");
    net.send("dict", "writeagain"); // it has its file again
    EXPECT_NE(files.read("given.json").find("7"), std::string::npos);
}

TEST_F(Dict, IsKeptWithItsPatcherWhenItIsEmbedded) {
    for (const bool embedded : {true, false}) {
        Network net(std::string("dict: dict kept @embed ") + (embedded ? "1\n" : "0\n"));
        net.send("dict", "set a 1");
        _dictionary* const saved = dictionary_new();
        object_method(net["dict"], gensym("appendtodictionary"), saved);
        // Comes after the saving, so a 2 in the restored box would show that contents were shared
        // and not kept.
        net.send("dict", "set a 2");
        // A box reads its kept contents from here while it is made, so this is set just before the
        // Network and emptied right after it. Otherwise boxes made later would find it too.
        common_sym(hash_D)->thing = saved;
        Network restored("dict: dict restored\n");
        common_sym(hash_D)->thing = nullptr;
        restored.listen("dict");
        restored.send("dict", "get a");
        EXPECT_EQ(heard(), embedded ? "dict 1: a 1" : "");
        object_free(saved);
    }
}

// As pages do. What a patcher keeps of it would be lost otherwise.
TEST_F(Dict, TellsOfWhatOthersWroteIntoIt) {
    Network net("one: dict shared\ntwo: dict shared\n");
    int told = 0;
    // Counts only "modified" and passes over other notifications.
    Listener listener(
        [&](symbol* message, void*, void*) { told += message == gensym("modified"); });
    listener.attach(net["one"]);
    listener.attach(net["two"]);
    // Making and attaching the boxes may have left notices in the queue. They are delivered before
    // the count starts at 0.
    sched_dequeue();
    told = 0;
    symbol* const name = gensym("shared");
    _dictionary* const d = dictobj_findregistered_retain(name);
    dictionary_appendlong(d, gensym("a"), 1);
    // Writing through the dictionary itself tells no box; this call makes the change known under
    // the name.
    dictobj_written(name, d);
    dictobj_release(d);
    // Twice, as delivering the first round may queue another. The 2 expected is one notice for
    // each box, so a repeated one would fail as well.
    sched_dequeue();
    sched_dequeue();
    EXPECT_EQ(told, 2);
}

TEST_F(Dict, KeepsWhatItsFileLacks) {
    TestFolder files;
    const std::string text = "dict words \"" + files.folder.string() + "/words.json\"";
    // The file doesn't exist yet, so this box has nothing to hand on but the name of what it
    // looked for.
    Network early("from: " + text);
    _dictionary* const d = dictionary_new();
    object_method(early["from"], gensym("appendprogress"), d);
    early.free("from");
    files.write("words.json", "{\"a\":5}");
    posted();

    // Its file has come in the meantime.
    Network net("from: " + text);
    // What is handed over holds no key, and must not wipe out the 5 that the new box has read from
    // the file.
    object_method(net["from"], gensym("takeprogress"), d);
    object_free(d);
    net.listen("from");
    net.send("from", "get a");
    EXPECT_EQ(heard(), "from 1: a 5");

    // Another box, as packing or a second patcher makes it.
    net.send("from", "set a 6");
    // Made while the file still holds 5 and the dictionary an unsaved 6. Reading the file again
    // for this box would lose the change.
    Network next("to: " + text);
    net.send("from", "get a");
    EXPECT_EQ(heard(), "from 1: a 6");
    go_on(net["from"], next["to"]);
    net.free("from");
    // The new box has to know the file of the old one, since it was never told to read or write
    // one itself.
    next.send("to", "writeagain");
    EXPECT_NE(files.read("words.json").find("6"), std::string::npos);

    // The next one doesn't bring back what the file holds when that was only copied to another.
    next.send("to", "set a 7");
    // An export leaves the box's own file as it was, with 6. So the 7 still counts as unsaved, and
    // the third box has to take it from memory.
    next.send("to", "export \"" + files.folder.string() + "/copy.json\"");
    Network third("third: " + text);
    third.listen("third");
    third.send("third", "get a");
    EXPECT_EQ(heard(), "third 1: a 7");
    EXPECT_EQ(posted(), "");
}

TEST_F(Dict, ReadsTheFileThatItsOwnFolderHolds) {
    TestFolder files;
    files.write("a/words.json", "{\"a\":1}");
    files.write("b/words.json", "{\"a\":2}");
    // Default folder of the whole program; it is put back at the end, or later tests would look
    // for files in this one's folder.
    const t_pathid before = path_getdefault();
    // The file is named without a folder, so the default folder at the time of making decides
    // which words.json is meant.
    const auto made_in = [&](const char* folder) {
        path_restoredefault(files.id(folder));
        return std::make_unique<Network>("from: dict words words.json");
    };
    // Both use the name "words". The second finds another file than the first and has to load it,
    // so the shared contents go from 1 to 2.
    const auto first = made_in("a"), second = made_in("b");
    second->listen("from");
    second->send("from", "get a");
    EXPECT_EQ(heard(), "from 1: a 2");
    first->send("from", "set a 3");
    // This file is the one loaded last, so it isn't read again: a 2 here would be the file's value
    // in place of the 3 that was set.
    const auto third = made_in("b"); // as the second one: what messages have set stays
    second->send("from", "get a");
    EXPECT_EQ(heard(), "from 1: a 3");

    // Somebody moves the file of the last two.
    files.write("c/words.json", files.read("b/words.json"));
    std::filesystem::remove(files.folder / "b/words.json");
    path_restoredefault(files.id("c"));
    for (const auto* const net : {&second, &third})
        object_method((**net)["from"], gensym("updatepath"));
    const auto fourth = made_in("c");
    second->send("from", "get a");
    EXPECT_EQ(heard(), "from 1: a 3");
    path_restoredefault(before);
}

// As when their boxes are packed: by then others may have its name, or the old box is gone.
TEST_F(Dict, GoesOnInAnotherBox) {
    for (const bool shared : {false, true}) {
        SCOPED_TRACE(shared);
        // "from" and "to" have no names given, so each starts with contents of its own.
        Network net("from: dict\nto: dict\nother: dict friends");
        net.send("from", "set a 1");
        if (shared)
            net.send("from", "name friends");
        net.send("other", "set a 2");
        // Done while the old box is still there; it is freed afterwards, and the new one must not
        // depend on it.
        go_on(net["from"], net["to"]);
        net.free("from");
        net.listen("to");
        net.send("to", "get a");
        EXPECT_EQ(heard(), shared ? "to 1: a 2" : "to 1: a 1");
        // A later change tells sharing from copying: with a common name the new box sees 3,
        // without one it keeps its 1.
        net.send("other", "set a 3");
        net.send("to", "get a");
        EXPECT_EQ(heard(), shared ? "to 1: a 3" : "to 1: a 1");
    }
}

// As when all boxes of its name are packed at once.
TEST_F(Dict, GoesOnInSeveralBoxesAtOnce) {
    const char* const boxes = "one: dict friends\nother: dict friends";
    Owned<_dictionary> kept[2];
    {
        // In a block of its own, so both boxes are gone, and with them the contents under
        // "friends", before new ones are made.
        Network before(boxes);
        before.send("other", "set a 1");
        for (int i = 0; i < 2; ++i) {
            kept[i].reset(dictionary_new());
            // Round 0 keeps "one" and round 1 "other". Both have the same contents, as they share
            // a name.
            object_method(before[i ? "other" : "one"], gensym("appendprogress"), kept[i].get());
        }
    }
    for (const bool turned : {false, true}) { // whichever is the first
        Network after(boxes);
        // Gives "one" its part first in the first round, and "other" in the second. The part that
        // comes later must not clear what the earlier one brought.
        for (const bool other : {turned, !turned})
            object_method(after[other ? "other" : "one"], gensym("takeprogress"),
                          kept[other].get());
        after.listen("one");
        after.send("one", "get a");
        EXPECT_EQ(heard(), "one 1: a 1");
    }
}

TEST_F(Dict, AnswersScripts) {
    atom name = {ATYPE_SYM, {.as_sym = gensym("scripted")}};
    void* const x = object_new_typed(common_sym(nobox), gensym("dictwrap"), 1, &name);
    // Sends a message as a script does and returns the answer. It stays an empty atom if the
    // method gives none.
    auto ask = [&](const char* selector, std::vector<atom> arguments) {
        atom result = {};
        object_method_typed(x, gensym(selector), (long)arguments.size(), arguments.data(), &result);
        return result;
    };
    const atom key = {ATYPE_SYM, {.as_sym = gensym("a::b")}};
    ask("replace", {key, {ATYPE_LONG, {.as_long = 4}}});
    // The cast allows the address of the temporary answer to be taken; it lives until the end of
    // this line.
    EXPECT_EQ(atom_getlong(&(const atom&)ask("get", {key})), 4);
    EXPECT_EQ(atom_getlong(&(const atom&)ask("contains", {key})), 1);
    for (const long value : {5, 6}) { // each answer is new
        ask("set", {key, {ATYPE_LONG, {.as_long = value}}});
        const atom json = ask("stringify", {});
        // A second call has to show the new value, 6, and not the text that was made for 5.
        EXPECT_NE(strstr(atom_getsym(&json)->name, ("\"b\" : " + std::to_string(value)).c_str()),
                  nullptr);
    }
    // An inner dictionary is answered as a new dictwrap that belongs to the caller, so the test
    // frees it.
    const atom inner = ask("get", {{ATYPE_SYM, {.as_sym = gensym("a")}}});
    ASSERT_EQ(inner.type, ATYPE_OBJ);
    EXPECT_EQ(object_classname(inner.value.as_obj), gensym("dictwrap"));
    object_free(inner.value.as_obj); // a copy: the original stays
    EXPECT_EQ(atom_getlong(&(const atom&)ask("getsize", {key})), 1);

    const auto names = [&](const char* selector, std::vector<atom> arguments) {
        const atom all = ask(selector, std::move(arguments));
        std::string text;
        // A dictionary without keys gives no array, and that counts as an empty text.
        if (all.type != ATYPE_OBJ)
            return text;
        auto* const list = (_atomarray*)all.value.as_obj;
        for (long i = 0; i < list->ac; ++i)
            text += std::string(i ? " " : "") + atom_getsym(list->av + i)->name;
        object_free(list);
        return text;
    };
    const auto word = [](const char* text) { return atom{ATYPE_SYM, {.as_sym = gensym(text)}}; };
    const atom on = {ATYPE_LONG, {.as_long = 1}};
    ask("set", {word("z"), on});
    ask("set", {word("c"), {ATYPE_FLOAT, {.as_float = 0.5}}});
    // Without an argument the keys come in the order of their making: a from the first replace,
    // then z, then c.
    EXPECT_EQ(names("getkeys", {}), "a z c");
    EXPECT_EQ(names("getkeys", {on}), "a c z"); // sorted
    // The blanks on both sides make sure that a whole name is found, not a part of a longer one.
    EXPECT_NE((" " + names("getnames", {}) + " ").find(" scripted "), std::string::npos);
    for (const auto& [of, type] : {std::pair("a", "dictionary"), {"z", "int"}, {"c", "float"}}) {
        const atom answer = ask("gettype", {word(of)});
        EXPECT_STREQ(atom_getsym(&answer)->name, type);
    }
    TestFolder files;
    const std::string file = files.folder / "kept.json";
    ask("export_json", {word(file.c_str())});
    // Removed after the export, so z can only come back from the file, and in its old place
    // between a and c.
    ask("remove", {word("z")});
    EXPECT_EQ(names("getkeys", {}), "a c");
    ask("import_json", {word(file.c_str())});
    EXPECT_EQ(names("getkeys", {}), "a z c");
    ask("set", {word("later"), on});
    // Writes to the file of the last import. That "later" is there after the clear and the next
    // import proves it.
    ask("writeagain", {});
    ask("clear", {});
    EXPECT_EQ(names("getkeys", {}), "");
    ask("import_json", {word(file.c_str())});
    EXPECT_EQ(names("getkeys", {}), "a z c later");

    // Objects of the script stay its own.
    atom text = {}, list = {}, other = {};
    atom_setobj(&text, string_new("text"));
    // The list holds the string, so a dictionary that takes it has to cope with an object within
    // an object. The test keeps owning both.
    atom_setobj(&list, atomarray_new(1, &text));
    atom_setobj(&other, linklist_new());
    const atom numbers = {ATYPE_SYM, {.as_sym = gensym("n")}};
    const atom first = {ATYPE_SYM, {.as_sym = gensym("n[0]")}};
    const atom one = {ATYPE_LONG, {.as_long = 1}};
    // n has two values. The first is replaced by the list, which counts as one value, and the
    // append adds a third: hence the size of 3.
    ask("set", {numbers, one, one});
    ask("set", {first, list});
    ask("append", {numbers, list});
    EXPECT_EQ(atom_getlong(&(const atom&)ask("getsize", {numbers})), 3);
    EXPECT_EQ(posted(), "");
    // A linked list is no kind of value that a dictionary can keep. It is refused with an error,
    // alone or among other values, and the size stays 3.
    ask("set", {first, other});
    ask("append", {numbers, other});
    EXPECT_EQ(posted(), "can't set key with this data type\ncan't set key with this data type");
    ask("set", {numbers, other}); // the script may free it
    ask("set", {numbers, one, other});
    EXPECT_EQ(posted(), "can't set key with this data type\ncan't set key with this data type");
    EXPECT_EQ(atom_getlong(&(const atom&)ask("getsize", {numbers})), 3);
    object_free(x);
    // Read after the dictionary is gone: it must not have freed the objects it was given. The test
    // then frees them itself.
    EXPECT_STREQ(string_getptr((_string*)text.value.as_obj), "text");
    for (const atom& each : {list, text, other})
        object_free(each.value.as_obj);
}

TEST_F(Dict, LosesNothingWhenMemoryRunsOut) {
    atom name = {ATYPE_SYM, {.as_sym = gensym("poor")}};
    const Owned<void> x(object_new_typed(common_sym(nobox), gensym("dictwrap"), 1, &name));
    atom text = {}, list = {};
    atom_setobj(&text, string_new("text"));
    atom_setobj(&list, atomarray_new(1, &text));
    // The locals go in reverse order: the list before the string it holds, and the script object
    // last.
    const Owned<void> first(text.value.as_obj), second(list.value.as_obj);
    const atom one = {ATYPE_SYM, {.as_sym = gensym("one")}};
    const atom many = {ATYPE_SYM, {.as_sym = gensym("many")}};
    const auto ask = [&](const char* selector, std::vector<atom> arguments) {
        atom result = {};
        object_method_typed(x.get(), gensym(selector), (long)arguments.size(), arguments.data(),
                            &result);
        return atom_getlong(&result);
    };
    // before is the size of the key if the message failed, after the size if it worked. A "set"
    // replaces the one value by another, so both are 1; an "append" to many goes from 2 to 3.
    const struct {
        const char* selector;
        const atom& key;
        const atom& value;
        long before, after; // its size
    } cases[] = {
        {"set", one, text, 1, 1},    {"set", one, list, 1, 1},     {"append", one, text, 1, 2},
        {"append", one, list, 1, 2}, {"append", many, text, 2, 3}, {"append", many, list, 2, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.selector) + " " + c.key.value.as_sym->name);
        // The whole series has to leave no memory behind, also after calls that broke off in the
        // middle. The clear at its end takes away what is kept rightly.
        EXPECT_FALSE(keeps_something(
            [&] {
                // Lets the first allocation fail, then the second, and so on, until n is beyond
                // the last one the message makes. That round runs through without a failure and
                // ends the loop.
                for (long n = 1, happened = 1; happened; ++n) {
                    // Both keys are put back before memory fails, so each round starts from the
                    // same sizes, 1 and 2.
                    ask("set", {one, text});
                    ask("set", {many, text, text});
                    {
                        FailingAllocation failing(n);
                        ask(c.selector, {c.key, c.value});
                        // Asked within the block, because the failing ends with it and the size
                        // below has to be read with memory at hand.
                        happened = failing.happened();
                    }
                    const long size = ask("getsize", {c.key});
                    // After a failure either size will do, but nothing between: appending to many
                    // may leave 2 or 3. Without a failure only the new size counts.
                    EXPECT_TRUE(size == c.after || (happened && size == c.before)) << n;
                }
                ask("clear", {});
            },
            5));
        // Failed rounds may have posted errors. How many depends on the allocations, so they are
        // only taken away.
        posted();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

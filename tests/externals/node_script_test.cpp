// A script beside the program: what it prints, what it is told, and how it ends.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <thread>
#include <vector>

namespace {

// Runs small Node scripts, written into a folder of the test, through node.script boxes and checks
// what comes out of them. The tests send a message to a box and then wait in heard_soon(), which
// keeps the scheduler going until an expected text arrives, because the script is a process of its
// own and answers in its own time. What it prints comes from outlet 0, and news of its start and
// end from outlet 1. Several tests also hand a running process from one box to another, or look at
// it from outside by its process id.
class NodeScript : public ObjectTest, public TestFolder {
protected:
    void SetUp() override {
        ObjectTest::SetUp();
        load_external("node.script");
        path_setdefault(id(), 0);
    }
    // Lets the program work until something was heard, or ten seconds have passed.
    static std::string heard_soon(const std::string& last) {
        // The search goes over what was gathered so far, so `last` should first occur in the final
        // line expected; if it stands earlier, the rest may be missing. When time runs out, what
        // was heard is returned all the same and the caller's comparison fails.
        std::string all;
        for (int i = 0; i < 1000 && all.find(last) == std::string::npos; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            sched_dequeue();
            if (const std::string now = heard(); !now.empty())
                all += (all.empty() ? "" : "\n") + now;
        }
        return all;
    }
};

} // namespace

TEST_F(NodeScript, TalksInLines) {
    write("echo.js", R"(
        console.log("args", process.argv.length, ...process.argv.slice(2).map(JSON.stringify));
        require("readline").createInterface({ input: process.stdin }).on("line", line => {
            if (line === "end")
                process.exit(3);
            console.log("got " + JSON.stringify(line));
        });
        console.log("7");
        console.log("");
        console.log("a, b; 2.5");)");
    Network net("x: node.script echo.js one 2");
    ASSERT_NE(net["x"], nullptr);
    net.listen("x");
    // Six arguments: node, the script and the four given here, which take the place of "one 2"
    // from the box. Dollar sign, semicolon and backquotes arrive as they are, so no shell may come
    // between.
    net.send("x", "script start \"a b\" 5 \"\" \"$HOME;`x`\"");
    EXPECT_EQ(object_attr_getlong(net["x"], "running"_sym), 1);
    // A printed line is read as a message: the quotes go and 7 becomes an int. The empty line
    // gives nothing, and comma and semicolon don't split the last one.
    EXPECT_EQ(heard_soon("b; 2.5"), "x 1: started\n"
                                    "x 0: args 6 a b 5  $HOME;`x`\n"
                                    "x 0: int 7\n"
                                    "x 0: a, b; 2.5");
    // What isn't meant for the box itself goes to the script as one line, with quotes around a
    // symbol that has a blank in it.
    net.send("x", "folder \"My Patches\" 3");
    EXPECT_EQ(heard_soon("Patches"), "x 0: got folder \"My Patches\" 3");
    net.send("x", "end");
    EXPECT_EQ(heard_soon("ended"), "x 1: ended 3");
    EXPECT_EQ(object_attr_getlong(net["x"], "running"_sym), 0);
}

TEST_F(NodeScript, EndsWhenItIsToldToAndWithItsObject) {
    // The handler makes the script ignore SIGTERM, and the interval keeps it from ending by
    // itself.
    write("stay.js", "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);"
                     "console.log('id', process.pid);");
    Network net("x: node.script stay.js");
    net.listen("x");
    const auto start = [&] {
        net.send("x", "script start");
        const std::string told = heard_soon("id ");
        return (pid_t)atol(told.substr(told.find("id ") + 3).c_str());
    };
    ASSERT_GT(start(), 0);
    net.send("x", "script stop"); // it doesn't listen to that
    // 137 is 128 + 9, the end by SIGKILL, which a process can't ignore.
    EXPECT_EQ(heard_soon("ended"), "x 1: ended 137");
    const pid_t second = start();
    ASSERT_GT(second, 0);
    // No stop is sent this time: freeing the object alone has to end the process.
    net.free("x");
    // Signal 0 sends nothing and only asks whether the process exists. It still does after its end
    // until its parent has waited for it, so this also checks that it is reaped.
    for (int i = 0; i < 1000 && !kill(second, 0); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NE(kill(second, 0), 0);
}

// Whatever it remembers is there only.
TEST_F(NodeScript, RunsOnInAnotherBox) {
    // The count lives in the memory of the process, so a count that goes on proves that it is the
    // same process, not one started again.
    write("count.js", R"(
        let count = 0;
        require("readline").createInterface({ input: process.stdin }).on("line", () =>
            console.log(process.argv[2], ++count));)");
    Network net("x: node.script count.js\ny: node.script count.js\nz: node.script count.js\n"
                "w: node.script count.js");
    for (const char* const name : {"x", "y", "z", "w"})
        net.listen(name);
    net.send("x", "script start so");
    net.send("x", "next");
    EXPECT_EQ(heard_soon("so"), "x 1: started\nx 0: so 1");
    go_on(net["x"], net["y"]);
    net.free("x");
    net.send("y", "next");
    EXPECT_EQ(heard_soon("so"), "y 0: so 2");

    // The box may be gone before another one takes its place, as when it is packed.
    const auto replace = [&](const char* from, const char* to, bool later) {
        _dictionary* const d = dictionary_new();
        object_method(net[from], "appendprogress"_sym, d);
        net.free(from);
        // Running the scheduler ends the edit, and with it the time in which another box can take
        // the process over.
        if (later)
            sched_dequeue();
        object_method(net[to], "takeprogress"_sym, d);
        object_free(d);
        net.send(to, "next");
        return heard_soon("so");
    };
    EXPECT_EQ(replace("y", "z", false), "z 0: so 3");
    // Once the edit is over, nobody else goes on with it: it begins again.
    EXPECT_EQ(replace("z", "w", true), "w 1: started\nw 0: so 1");
}

TEST_F(NodeScript, WritesTheLogOfThePreferences) {
    m_obj_init(); // which makes "zub"
    void* const zub = "zub"_sym->thing;
    write("say.js", "console.log('one 1'); console.error('two');");
    Network net("x: node.script say.js");
    net.listen("x");
    const auto run = [&] {
        net.send("x", "script start");
        heard_soon("ended");
    };
    run();
    // Logging is off at first, so the script is still alone in the folder.
    EXPECT_EQ(listing(), "say.js");
    object_attr_setlong(zub, "n4z_debug_log_enabled"_sym, 1);
    run();
    object_attr_setsym(zub, "n4z_debug_log_name"_sym, "mine"_sym);
    std::filesystem::create_directory(folder / "logs");
    object_attr_setsym(zub, "n4z_debug_log_folder"_sym, gensym((folder / "logs").c_str()));
    run();
    // The settings belong to the object of the program and not to this network, so they are set
    // back for the tests after this one.
    object_attr_setlong(zub, "n4z_debug_log_enabled"_sym, 0);
    for (const char* const name : {"n4z_debug_log_name", "n4z_debug_log_folder"})
        object_attr_setsym(zub, gensym(name), ""_sym);
    for (const char* const file : {"say.js.log", "logs/mine"}) {
        // Both logs hold what went to the standard output and what went to the error output.
        const std::string log = read(file);
        EXPECT_NE(log.find("one 1\n"), std::string::npos) << file << log;
        EXPECT_NE(log.find("two\n"), std::string::npos) << file << log;
    }
}

TEST_F(NodeScript, WaitsWhileNobodyHearsWhatItPrintsAndEndsAllTheSame) {
    write("flood.js", R"(
        for (let i = 0; i < 4; ++i) // one of them always fills the pipe
            require("child_process").spawn("yes", ["1"], { stdio: "inherit" });)");
    Network net("x: node.script flood.js");
    net.listen("x");
    net.send("x", "script start");
    for (int i = 0; i < 20; ++i) {
        const std::string lines = heard_soon("int 1");
        // heard_soon() returns after the first poll that brings "int 1", so this bounds what one
        // poll may deliver. Without a bound the flood would keep the program from its other work.
        EXPECT_LT(std::count(lines.begin(), lines.end(), '\n'), 20000);
    }
    // The children of the script still write at this moment, so the end must be told although the
    // output doesn't run dry.
    net.send("x", "script stop");
    EXPECT_NE(heard_soon("ended").find("ended"), std::string::npos);
}

// Of a line that never ends there is a beginning.
TEST_F(NodeScript, CutsWhatNobodyCouldRead) {
    // 17 times 2^20 are 17825792 characters before the first line break.
    write("line.js", R"(
        for (let i = 0; i < 17; ++i)
            process.stdout.write("x".repeat(1 << 20));
        process.stdout.write("\nlast\n");)");
    Network net("x: node.script line.js");
    net.listen("x");
    net.send("x", "script start");
    const std::string all = heard_soon("ended");
    // The bound of 20971520 leaves room for the whole line, so it is the posted "too long" that
    // shows the cut. The line after it must still arrive by itself.
    EXPECT_LT(all.size(), 20u << 20);
    EXPECT_NE(all.find("xx\nx 0: last\n"), std::string::npos) << all.size();
    EXPECT_NE(posted().find("too long"), std::string::npos);
}

// Each list is as long as its numbers say.
TEST_F(NodeScript, ReadsItsArgumentsWhileAnotherThreadSetsThem) {
    Network net("x: node.script none.js");
    void* const x = net["x"];
    std::atomic<bool> done{false};
    std::thread other([&] {
        for (long i = 0; i < 20000; ++i) {
            // A list of three is 3 3 3, so a number that differs from the length betrays a mixture
            // of two lists.
            std::vector<atom> atoms(1 + i % 40, long_atom(1 + i % 40));
            object_attr_setvalueof(x, "args"_sym, (long)atoms.size(), atoms.data());
        }
        done = true;
    });
    long torn = 0;
    while (!done) {
        long count = 0;
        atom* atoms = nullptr;
        // Gives a copy that belongs to the caller, hence the freeptr in each round.
        object_attr_getvalueof(x, "args"_sym, &count, &atoms);
        torn += std::any_of(atoms, atoms + count,
                            [=](const atom& a) { return atom_getlong(&a) != count; });
        sysmem_freeptr(atoms);
    }
    // The thread uses `done` and `x` by reference, so it must be over before they go.
    other.join();
    EXPECT_EQ(torn, 0);
}

TEST_F(NodeScript, SaysWhatIsWrong) {
    write("broken.js", "throw new Error('no strings');");
    Network net("x: node.script nowhere.js\ny: node.script broken.js");
    net.listen("y");
    // Drops what making the boxes may have posted, so that the message below can come only from
    // the start.
    posted();
    net.send("x", "script start");
    EXPECT_NE(posted().find("can't find the script nowhere.js"), std::string::npos);
    net.send("y", "script start");
    // Node ends with 1 after an error that nobody caught, and its text from the error output is
    // posted.
    heard_soon("ended 1");
    EXPECT_NE(posted().find("no strings"), std::string::npos);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

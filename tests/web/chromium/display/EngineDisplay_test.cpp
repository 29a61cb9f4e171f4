// What the engine's display answers to a client that draws, and what the program gets of that:
// stories.txt.
//
// A client's objects have names in the story, and take the protocol's own requests:
//
//     bind compositor wl_compositor 4
//     compositor create_surface page
//
// Below stand the events of its objects. Frames are told by "rest" alone, as the display counts
// milliseconds between them.
#include "tests/support/folder.h"
#include "tests/support/toldstory.h"
#include "tests/web/support/displayclient.h"
#include "web/chromium/display/EngineDisplay.h"

#include <gtest/gtest.h>

#include <cstring>
#include <mutex>

namespace {

// A display is opened in a temporary folder and a client is connected to its socket, so requests
// and events cross a real connection. In the story test, verbs named after objects become protocol
// requests, while the others steer the client or call the display directly. What the display's
// callbacks report gathers in one string under a lock and what the client hears gathers in the
// client; each telling joins and empties both. The second test checks where the socket file
// stands, when it goes and how long its path may be.
struct DrawingClient : testing::Test, TestFolder {};

} // namespace

TEST_F(DrawingClient, GetsWhatItsWindowsNeed) {
    // These two are declared before the display, so they are destroyed after it and a late
    // callback still finds them.
    std::mutex lock;  // guards the next one
    std::string told; // on the display's thread
    const auto tell = [&](const std::string& line) {
        const std::lock_guard hold(lock);
        told += line + "\n";
    };
    std::unique_ptr<EngineDisplay> display;
    std::unique_ptr<DisplayClient> client;
    ToldStory story;
    using Words = ToldStory::Words;
    // The old client goes first. Assigning the new one alone would build it while the old one was
    // still connected.
    const auto connect = [&](const Words&) {
        client = nullptr;
        client = std::make_unique<DisplayClient>(display->getSocket());
        client->finish();
    };
    story.begin = [&] {
        // The client leaves before its display, and the old display ends before the next one opens
        // at the same path. A display takes its socket file along when it ends, so a late end
        // could remove the new one's.
        client = nullptr;
        display = nullptr;
        display = EngineDisplay::open(folder.string(), [&](int window, const std::string& title) {
            tell("window " + std::to_string(window) + " is called " + title);
        });
        // On failure this leaves just the lambda, before connect would ask a null display for its
        // socket.
        ASSERT_TRUE(display);
        connect({});
    };
    story.told = [&] {
        if (client)
            client->finish();
        // The lock is taken after finish(), since the display's thread needs it too when it
        // reports through tell.
        const std::lock_guard hold(lock);
        std::string all = std::exchange(told, {});
        return all + (client ? std::exchange(client->heard, {}) : "");
    };
    story.state = [] { return ToldStory::State(); };

    // --- The client
    const auto add = [&](const std::string& name) {
        // The name is captured by value because the verb outlives add's parameter. The id is
        // looked up at each use, so a verb still works after a new client has connected.
        story.verbs[name] = [&, name](const Words& words) {
            const uint32_t id = client->find(name);
            if (!id)
                return story.say("there is no such object");
            client->request(id, words[0], Words(words.begin() + 1, words.end()));
        };
    };
    // A name missing here is no verb, even if a request has created an object under it.
    for (const char* const each :
         {"compositor", "shm",       "shell", "output",   "seat",   "devices", "parts",
          "scales",     "viewports", "page",  "menu",     "region", "pool",    "red",
          "blue",       "xpage",     "xmenu", "window",   "popup",  "place",   "scale",
          "device",     "source",    "part",  "viewport", "second", "xsecond", "secondwindow"})
        add(each);
    story.verbs["connect"] = connect;
    story.verbs["bind"] = [&](const Words& words) {
        client->bind(words[0], words[1], (uint32_t)std::stoul(words[2]));
    };
    story.verbs["leave"] = [&](const Words&) { client = nullptr; };
    story.verbs["rest"] = [&](const Words&) { client->rest(); };

    // --- The program
    story.verbs["watch"] = [&](const Words& words) {
        const std::string window = words[0];
        display->watch(std::stoi(window), [&, window](const EngineDisplay::Frame& f) {
            uint32_t first, below;
            memcpy(&first, f.pixels, sizeof first);
            // One stride further lies the first pixel of the second row, so a wrong stride shows
            // in this number.
            memcpy(&below, f.pixels + f.stride, sizeof below);
            // The mask drops the top byte: 0xffff0000 is told as 16711680. Alpha is told in words
            // instead.
            std::string line =
                "window " + window + " shows " + std::to_string(f.width) + " x " +
                std::to_string(f.height) + " from " + std::to_string(first & 0xffffff) + " and " +
                std::to_string(below & 0xffffff) + (f.hasAlpha ? ", with alpha" : "") + ", changed";
            for (const EngineDisplay::Rect& r : f.changed)
                line += " (" + std::to_string(r.x) + " " + std::to_string(r.y) + " " +
                        std::to_string(r.width) + " " + std::to_string(r.height) + ")";
            tell(line);
        });
    };
    story.verbs["unwatch"] = [&](const Words& words) { display->watch(std::stoi(words[0]), {}); };
    story.verbs["activate"] = [&](const Words& words) {
        display->activate(std::stoi(words[0]), words[1] != "off");
    };
    story.verbs["resize"] = [&](const Words& words) {
        display->resize(std::stoi(words[0]), std::stoi(words[1]), std::stoi(words[2]),
                        std::stod(words[3]));
    };
    story.verbs["shown"] = [&](const Words& words) { display->frameShown(std::stoi(words[0])); };
    // The verbs must all be set by now, as the story runs within this call.
    story.tell("tests/web/chromium/display/stories.txt");
}

TEST_F(DrawingClient, FindsTheDisplayInItsFolder) {
    const auto open = [](const std::string& where) {
        return EngineDisplay::open(where, [](int, const std::string&) {});
    };
    // A plain file already lies at the socket's path, and opening has to succeed in spite of it.
    write("display", "left behind");
    std::unique_ptr<EngineDisplay> display = open(folder.string());
    ASSERT_TRUE(display);
    EXPECT_EQ(display->getSocket(), (folder / "display").string());
    EXPECT_TRUE(std::filesystem::is_socket(folder / "display"));
    display = nullptr;
    EXPECT_FALSE(std::filesystem::exists(folder / "display"));
    EXPECT_FALSE(open((folder / "none").string()));
    // The address has room for 107 letters.
    for (const size_t length : {107, 108}) {
        const std::string whole = folder.string() + "/";
        // The folder's name fills up what is left. If the path with its slash takes 20 letters,
        // 107 - 20 - 8 gives 79, and the whole address has 107. The temporary folder's path must
        // be short enough for this not to fall below zero.
        const std::string name(length - whole.size() - strlen("/display"), 'x');
        std::filesystem::create_directory(folder / name);
        EXPECT_EQ(open(whole + name) != nullptr, length == 107);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

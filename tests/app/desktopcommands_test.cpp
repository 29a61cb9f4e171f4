// Messages to the application that move and hide the mouse, and fetch projects from the web.
#include "app/cursor.h"
#include "app/settings/preferences.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/app/support/application.h"
#include "tests/support/fromjson.h"
#include "tests/ui/support/display.h"
#include "ui/dialogs/fontpanel.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/qelem.h"

#include <X11/Xlib.h>

#include <algorithm>
#include <filesystem>
#include <set>

// The server tells nobody whose pointer is hidden, so the program's calls are counted.
static std::set<Window> s_hidden;
// Takes the place of the XFixes function: C linkage gives it the same symbol, so the program's
// calls end here. A set keeps the windows, so one that is hidden twice between two clears is found
// once.
extern "C" void XFixesHideCursor(Display*, Window window) {
    s_hidden.insert(window);
}

namespace {

// FetchProjectsFromTheWeb replaces an entry of g_upcalls, so the whole table is copied before a
// test and put back after it, before the base class takes the application down.
class DesktopCommands : public ApplicationTest {
protected:
    void SetUp() override {
        ApplicationTest::SetUp();
        upcalls = g_upcalls;
    }
    void TearDown() override {
        g_upcalls = upcalls;
        ApplicationTest::TearDown();
    }
    // Delivers the text as a message to the object bound to "zub", then runs the queue, so that
    // work the message put off is done before the test looks at the outcome.
    static void send(const std::string& message) {
        object_method_parse("zub"_sym->thing, nullptr, message.c_str(), nullptr);
        sched_dequeue();
    }

private:
    decltype(g_upcalls) upcalls;
};

// What one fetch did, in order: the three fields of the request, each with a space behind it, then
// the words of the project_unpack stub. A text that ends in a space therefore means that nothing
// was unpacked.
std::string s_told;

// Stands for the object that fetches files.
struct fetcher {
    object ob;
};
const char* s_result;

// Answers at once: the completion runs before this returns, so a single message covers request,
// reply and unpacking. The reply is parsed from s_result, which must be set beforehand, and is
// freed here after the completion has read it.
void fetcher_set_dictionary(fetcher* x, _dictionary* request, method completion, symbol* name) {
    for (const char* const key : {"http_method", "url", "filename_out"}) {
        const char* text = "none";
        dictionary_getstring(request, gensym(key), &text);
        s_told += std::string(text) + " ";
    }
    _dictionary* const result = parse_record(s_result);
    completion(x, result, name);
    object_free(result);
}

} // namespace

TEST_F(DesktopCommands, MoveAndHideTheMouse) {
    if (!runs_on_display())
        return;
    const auto place = [] {
        int x = 0, y = 0;
        jmouse_getposition_global(&x, &y);
        return std::to_string(x) + " " + std::to_string(y);
    };
    send("movecursor 123 45");
    EXPECT_EQ(place(), "123 45");
    send("pupdate 77 310");
    EXPECT_EQ(place(), "77 310");

    juce::Component windows[2];
    std::set<Window> shown;
    for (juce::Component& each : windows) {
        each.setBounds(10, 10, 50, 50);
        each.addToDesktop(0);
        shown.insert((Window)each.getWindowHandle());
    }
    // The pointer comes back when the connection that hid it ends.
    const auto connections = [] {
        // Counts the descriptors whose link starts with "socket:", as a connection to the X server
        // has it. With an error_code, a link that can't be read gives an empty path instead of an
        // exception.
        return std::count_if(
            std::filesystem::directory_iterator("/proc/self/fd"), {}, [](const auto& each) {
                std::error_code gone;
                return std::filesystem::read_symlink(each, gone).string().starts_with("socket:");
            });
    };
    const long before = connections();
    send("showcursor");
    // Two holders are at work: the message, which counts once however often it is sent, and the
    // direct call. After both have hidden the pointer, "showcursor" gives back one hold and the
    // connection stays (before + 1); the direct call gives back the other and it ends (before).
    // The second round shows that a show without a hide, as in the last line here, leaves no debt
    // for the next hide.
    for (int i = 0; i < 2; ++i) {
        s_hidden.clear();
        send("hidecursor");
        EXPECT_EQ(s_hidden, shown);
        s_hidden.clear();
        send("hidecursor"); // counts once
        EXPECT_TRUE(s_hidden.empty());
        cocoa_utils_hidecursor(); // somebody else hides it, too
        EXPECT_EQ(s_hidden, shown);
        send("showcursor");
        EXPECT_EQ(connections(), before + 1);
        cocoa_utils_showcursor();
        EXPECT_EQ(connections(), before);
        cocoa_utils_showcursor(); // once too often
    }
}

TEST_F(DesktopCommands, KeepWhatOthersRead) {
    // 7 has to arrive as 1, so the flag is compared with on and not with the number that was sent.
    for (const int on : {1, 0}) {
        send("safemode " + std::to_string(on * 7));
        EXPECT_EQ(g_zub_safemode, on);
    }
    EXPECT_FALSE(dictionary_hasentry(fontpanel_getfavorites(), "Courier"_sym));
    send("favoritefont Courier");
    EXPECT_TRUE(dictionary_hasentry(fontpanel_getfavorites(), "Courier"_sym));
}

TEST_F(DesktopCommands, FetchProjectsFromTheWeb) {
    g_upcalls.project_unpack = [](const char* name, short folder) -> void* {
        s_told +=
            std::string("unpacks ") + name + (folder == path_tempfolder() ? "" : " elsewhere");
        return nullptr;
    };
    // Has to come before class_register below, since it expects the complaint of a program without
    // a class "zuburl".
    send("openprojecturl https://example.org/a.zubzip");
    EXPECT_EQ(posted(), "openprojecturl: nothing here can load files from the web");
    zubclass* const c = class_new(
        "zuburl",
        (method) + [](symbol*, long,
                      atom*) { return object_alloc(class_findbyname("box"_sym, "zuburl"_sym)); },
        nullptr, sizeof(fetcher), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)fetcher_set_dictionary, "set_dictionary", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    char temporary[PATH_NAME_SIZE];
    path_toabsolutesystempath(path_tempfolder(), "", temporary);

    constexpr char fetched[] = R"({"status": 200, "body": "", "content_length_download": 5})";
    // Several words are joined by slashes, so an empty one between "https:" and "example.org"
    // makes the double slash. The name of the file leaves out the query and the fragment but keeps
    // "%20" as it is. Status 200 and 304 lead to unpacking if the reply has a download length; 404
    // is reported, and a reply without that length ends silently, even with status 500.
    const struct {
        const char *words, *result, *told, *posted;
    } cases[] = {
        {"https://example.org/a.zubzip", fetched,
         "get https://example.org/a.zubzip TEMP/a.zubzip unpacks a.zubzip", ""},
        {"HTTP://example.org/b/two%20words.zubzip?x=1#end", fetched,
         "get HTTP://example.org/b/two%20words.zubzip?x=1#end TEMP/two%20words.zubzip "
         "unpacks two%20words.zubzip",
         ""},
        {"https: \"\" example.org songs c.zubzip", fetched,
         "get https://example.org/songs/c.zubzip TEMP/c.zubzip unpacks c.zubzip", ""},
        {"https://example.org/a.zubzip",
         R"({"status": 304, "body": "", "content_length_download": 5})",
         "get https://example.org/a.zubzip TEMP/a.zubzip unpacks a.zubzip", ""},
        {"https://example.org/a.zubzip",
         R"({"status": 404, "body": "", "content_length_download": 5})",
         "get https://example.org/a.zubzip TEMP/a.zubzip ", "url: status response 404"},
        {"https://example.org/a.zubzip", R"({"status": 200, "body": ""})",
         "get https://example.org/a.zubzip TEMP/a.zubzip ", ""},
        {"https://example.org/a.zubzip", R"({"status": 500})",
         "get https://example.org/a.zubzip TEMP/a.zubzip ", ""},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.words << " " << each.result);
        s_told.clear();
        s_result = each.result;
        send(std::string("openprojecturl ") + each.words);
        // The temporary folder differs between machines, so its path is replaced before the
        // comparison.
        if (const size_t at = s_told.find(temporary); at != std::string::npos)
            s_told.replace(at, strlen(temporary), "TEMP");
        EXPECT_EQ(s_told, each.told);
        EXPECT_EQ(posted(), each.posted);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

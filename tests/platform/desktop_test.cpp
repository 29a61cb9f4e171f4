// What the lower layers ask of the display, and what they get where there is none.
#include "kernel/messaging/systemlog.h"
#include "kernel/upcalls.h"
#include "platform/alerts.h"
#include "platform/desktop.h"
#include "platform/systemqueries.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/scheduler.h"
#include "tests/support/stored.h"
#include "zub/class.h"
#include "zub/keys.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/sysinfo.h"
#include "zub/sysprocess.h"
#include "zub/systemclip.h"

#include <cstring>
#include <utility>

namespace {

// Both tests of alerts and of the clipboard write what happens into one text, s_result, and
// compare it as a whole. The hooks put into g_desktop and g_system_log are plain function pointers
// that can't capture anything, so the text and the functions that add to it are static.
class DesktopCalls : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        // The text is static and outlives the fixture of each test, so without this a test would
        // begin with the lines of the one before.
        s_result.clear();
    }

    // Of long lines, the beginning and how long they are.
    static void add(std::string line) {
        // A line of 100 signs becomes its first 30 followed by "... 100". The size is still that
        // of the whole line, as the right side is worked out before the assignment. Lines of up to
        // 80 signs stay as they are.
        if (line.size() > 80)
            line = line.substr(0, 30) + "... " + std::to_string(line.size());
        s_result += line + "\n";
    }
    // The inner parentheses make a std::string first. Without them, two plain character pointers
    // would be added, which doesn't compile.
    static void add(const char* what, long answer) { add(what + (": " + std::to_string(answer))); }

    // Takes the place of the display's dialog: it writes down what it was asked and gives the same
    // answer each time. The message and the explanation must not be null, as both are read
    // unchecked, while the view and the texts of buttons may be.
    static long asked(void* view, const char* message, const char* explanation, const char* first,
                      const char* second, const char* third, long enable1, long enable2,
                      long enable3) {
        // The view is opaque to the callers, but here it is the text that view_of_window returned,
        // so it can be printed. This shows whether the window's own view came through.
        add(std::string("  ") + (view ? (const char*)view : "no view") + ": " + message +
            (*explanation ? ": " + std::string(explanation) : std::string()));
        const struct {
            const char* text;
            long enabled;
        } buttons[] = {{first, enable1}, {second, enable2}, {third, enable3}};
        // An enabled button is written with its number and not just as enabled, so the stored text
        // also notices when a different nonzero value is passed.
        for (const auto& each : buttons)
            add(std::string("    ") + (each.text ? each.text : "none") +
                (each.enabled ? " " + std::to_string(each.enabled) : " (disabled)"));
        return s_answer;
    }

    static inline std::string s_result;
    static inline long s_answer = 2;
    KeptDesktop kept;
};

// Answers "getsyswind" for the test's window class. What it returns is handed on as the view and
// is printed by asked.
const char* view_of_window(void*) {
    return "view";
}

} // namespace

TEST_F(DesktopCalls, AskWithTheirTextsAndButtons) {
    // Runs twice, first without a display and then with asked in its place, so that the same calls
    // can be compared in the two halves of the stored text.
    const auto ask_all = [] {
        // Static, because the class must be registered once although this function runs twice.
        // Each run makes and frees a window of its own.
        static zubclass* const windows = [] {
            zubclass* const c =
                class_new("windowwithview", nullptr, nullptr, sizeof(object), nullptr, 0);
            class_addmethod(c, (method)view_of_window, "getsyswind", ATYPE_CANT, 0);
            return c;
        }();
        void* const window = object_alloc(windows);
        // The doubled percent sign comes out as one, so this is "5% of " and 300 letters, 306
        // signs in all. It tries long texts as well as the formatting.
        ouchstring("%d%% of %s", 5, std::string(300, 'x').c_str());
        add("advise", advise("Delete %s?", "it"));
        add("advise_explain", advise_explain("Stop?", nullptr, "Stop", nullptr, nullptr));
        add("advise_explain", advise_explain("Stop?", "It runs.", "Stop", "Go on", nullptr));
        add("advise_explain", advise_explain("Stop?", "It runs.", "Stop", "Go on", "Cancel"));
        add("advise_explain", advise_explain(nullptr, "It runs.", "Stop", "Go on", "Cancel"));
        add("wind_advise", wind_advise(window, "Save %d?", 3));
        wind_nosave();
        add("wind_advise", wind_advise(nullptr, "Save %s?", std::string(300, 'y').c_str()));
        wind_nocancel();
        add("wind_advise", wind_advise(window, "Save?"));
        // The calls above switch off the buttons for saving and cancelling. Both flags return to
        // zero here, or the second run would start differently from the first.
        g_wind_nosave = g_wind_nocancel = 0;
        add("wind_advise_explain",
            wind_advise_explain(window, "Close?", nullptr, "Close", "Cancel", "Later"));
        add("wind_advise_explain",
            wind_advise_explain(nullptr, "Close?", "Now.", "Close", nullptr, nullptr));
        add("wind_advise_explain",
            wind_advise_explain(window, nullptr, "Now.", "Close", nullptr, nullptr));
        object_free(window);
    };
    add("without a display");
    // The exchange installs the recorder and hands back the old function, which is put back before
    // the part with a display. Of each log entry the first line is kept; at() would throw if there
    // were none.
    const auto log = std::exchange(g_system_log,
                                   [](const char* text) { add("  log: " + lines_of(text).at(0)); });
    ask_all();
    add("an alert that may delete", advise_explain("Delete?", "", "Delete", "Keep", ""));
    add("one whose first button cancels", advise_explain("Delete?", "", "Cancel", "Delete", "No"));
    // Translates "Cancel" and returns any other text unchanged, as strcmp gives zero for equal
    // texts. The next two alerts pass the translated word themselves, once as the first button and
    // once as the second.
    const auto translate = std::exchange(g_upcalls.str_tr, [](const char* text) -> const char* {
        return strcmp(text, "Cancel") ? text : "Abbrechen";
    });
    add("the same in another language", advise_explain("Delete?", "", "Abbrechen", "Delete", "No"));
    add("with Cancel in the middle", advise_explain("Delete?", "", "Delete", "Abbrechen", "No"));
    g_upcalls.str_tr = translate;
    g_system_log = log;

    add("with a display, in another language");
    g_desktop.advise = asked;
    // Puts a star behind each text that is translated, so "Cancel" would read "Cancel*" and a text
    // without one was passed on as it was. The name of a symbol outlives the temporary string,
    // whose own pointer would dangle after the return.
    g_upcalls.str_tr = [](const char* text) -> const char* {
        return gensym((std::string(text) + "*").c_str())->name;
    };
    ask_all();

    add("from another thread, twice");
    // Both messages come before the queue is served, so the second finds the first still waiting.
    // The line "later" is added ahead of sched_dequeue to show in the text which side of it the
    // message appears on.
    elsewhere([] {
        ouchstring("one");
        ouchstring("lost: one waits");
    });
    add("later");
    sched_dequeue();
    // With the queue served, a message from another thread must get through again.
    elsewhere([] { ouchstring("two"); });
    sched_dequeue();
    g_upcalls.str_tr = translate;
    expect_stored("tests/platform/alerts.txt", s_result);
}

TEST_F(DesktopCalls, TellHeldKeys) {
    // Asks all the functions anew at each call and lists those that don't answer zero, such as
    // "shift 1, bits 512". An empty text means that nothing is held.
    const auto tell = [] {
        const std::pair<const char*, long> answers[] = {
            {"option", OptionKeyDown()}, {"shift", ShiftKeyDown()},
            {"command", CmdKeyDown()},   {"control", CtrlKeyDown()},
            {"any", AnyKeyDown()},       {"mouse", IsLeftMouseButtonDown()},
            {"period", CmdPeriodDown()}, {"key 49", IsKeyDown(49)},
            {"key 50", IsKeyDown(50)},   {"bits", CurrentOptionKeysDown()},
        };
        std::string text;
        for (const auto& [name, answer] : answers)
            if (answer)
                text +=
                    (text.empty() ? "" : ", ") + std::string(name) + " " + std::to_string(answer);
        return text;
    };
    EXPECT_EQ(tell(), "");
    // Static, so that the lambda below can read it without capturing it and still convert to a
    // function pointer.
    static long held;
    g_desktop.heldmodifiers = [] { return held; };
    // Control is reported as the command key, and caps lock shows in the bits alone. The mouse
    // button has an answer of its own but adds no bit: with all five held, the bits are 256 + 512
    // + 1024 + 2048 = 3840.
    const std::pair<long, const char*> cases[] = {
        {HELD_SHIFT, "shift 1, bits 512"},
        {HELD_CAPSLOCK, "bits 1024"},
        {HELD_CTRL, "command 1, bits 256"},
        {HELD_ALT, "option 1, bits 2048"},
        {HELD_LEFTBUTTON, "mouse 1"},
        {0, ""},
        {31, "option 1, shift 1, command 1, mouse 1, bits 3840"},
    };
    for (const auto& [modifiers, expected] : cases) {
        held = modifiers;
        EXPECT_EQ(tell(), expected) << modifiers;
    }
    // Answers for one code only, so the silence of key 50 shows that the code asked for is passed
    // on.
    g_desktop.keydown = [](long code) { return long(code == 49); };
    g_desktop.cmdperioddown = [] { return 1l; };
    // The last case left 31 behind, which would add the modifiers to the expected text.
    held = 0;
    EXPECT_EQ(tell(), "period 1, key 49 1");
}

TEST_F(DesktopCalls, KeepCopiedTextWithoutADisplay) {
    const sysmem_handle text = sysmem_newhandle(5);
    // Both lengths start at -7, which no answer gives, so a length that wasn't written would show.
    // The text behind the handle is read only after a result of 0.
    const auto tell = [text](const char* what) {
        long length = -7;
        const long result = systemclip_gettext(&length, text);
        long alone = -7;
        const long without = systemclip_gettext(&alone, nullptr);
        add(std::string(what) + ": " + std::to_string(result) + " " + std::to_string(length) +
            " \"" + (result ? "" : *text) + "\" in " + std::to_string(sysmem_handlesize(text)) +
            ", without a handle " + std::to_string(without) + " " + std::to_string(alone) +
            ", changes " + std::to_string(systemclip_changenumber()));
    };
    // The clipboard is that of the whole process.
    const long before = systemclip_changenumber();
    // The length cuts the text to "two". The handle then holds 4 bytes, the three letters and the
    // ending zero, though it was made with 5.
    EXPECT_EQ(systemclip_puttext("two words", 3), 0);
    tell("three letters");
    EXPECT_EQ(systemclip_puttext_open("all", 3), 0);
    tell("all");
    // A null text counts as an empty one despite the length of 3, and it is a change like any
    // other.
    EXPECT_EQ(systemclip_puttext_open(nullptr, 3), 0);
    tell("nothing");
    // Clearing is refused, and the number of changes stays at three more than before.
    EXPECT_EQ(systemclip_clear(), -1);
    EXPECT_EQ(systemclip_privatechangenumber(), 0);
    tell("not cleared");
    const auto changes = [before](long since) { return std::to_string(before + since); };
    EXPECT_EQ(s_result,
              "three letters: 0 3 \"two\" in 4, without a handle -1 3, changes " + changes(1) +
                  "\nall: 0 3 \"all\" in 4, without a handle -1 3, changes " + changes(2) +
                  "\nnothing: 0 0 \"\" in 1, without a handle -1 0, changes " + changes(3) +
                  "\nnot cleared: 0 0 \"\" in 1, without a handle -1 0, changes " + changes(3) +
                  "\n");
    // When the display can't give its text, the error is passed on and the length still becomes 0
    // instead of keeping the caller's value.
    g_desktop.getclipboardtext = [](sysmem_handle) { return -1L; };
    long length = -7;
    EXPECT_EQ(systemclip_gettext(&length, text), -1);
    EXPECT_EQ(length, 0);
    sysmem_freehandle(text);
}

TEST_F(DesktopCalls, FindNothingWithoutADisplay) {
    // These values are looked at after the three failed dialogs: "name77" means that none of them
    // touched what the caller passed in.
    short folder = 7;
    uint32_t type = 7;
    char name[8] = "name";
    // These are called straight from the table, so its entries have to be callable even where
    // there is no display.
    EXPECT_EQ(g_desktop.getfile(name, &folder, &type, nullptr, 0, 0, "", ""), -1);
    EXPECT_EQ(g_desktop.savefile(name, &folder, &type, nullptr, 0, 0, "", "", "", 0), -1);
    EXPECT_EQ(g_desktop.choosefolder(&folder, 0), -1);
    EXPECT_EQ(std::string(name) + std::to_string(folder) + std::to_string(type), "name77");
    EXPECT_EQ(g_desktop.keycode('a'), -1);
    EXPECT_EQ(g_desktop.getclipboardimage(nullptr), -1);
    g_desktop.handoverclipboard();
    g_desktop.clipboardchanges = [] { return 42l; };
    EXPECT_EQ(cocoa_utils_pasteboardchangenumber(), 42);
    EXPECT_EQ(sysprocess_activate(1), -1);
    EXPECT_EQ(sysprocess_isfront(), 0);
    g_desktop.activateprocess = [](long pid) { return pid; };
    g_desktop.isfront = [] { return 1l; };
    EXPECT_EQ(sysprocess_activate(1), 1);
    // The hook would return 0 for this process, but the caller gets -1.
    EXPECT_EQ(sysprocess_activate(0), -1);
    EXPECT_EQ(sysprocess_isfront(), 1);
    for (const char* medium : {"soun", "vide"}) {
        EXPECT_EQ(avauthchecker_hasauthorizationformediatype(gensym(medium)), 1);
        EXPECT_EQ(avauthchecker_hasrequestedauthorizationformediatype(gensym(medium)), 1);
    }
    EXPECT_EQ(avauthchecker_hasaudioauthorization(), 1);
    EXPECT_EQ(avauthchecker_hasrequestedaudioauthorization(), 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

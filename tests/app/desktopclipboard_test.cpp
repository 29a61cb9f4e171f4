// The clipboard that programs share. The tests start themselves a second time as the other program.

#include "app/displayanswers.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/clipboard.h"
#include "platform/desktop.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/systemclip.h"

#include <X11/Xatom.h> // last: their macros have common names
#include <X11/Xlib.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

class DesktopClipboard : public ViewTest {
protected:
    // All happens in the processes on the display.
    void SetUp() override {
        if (getenv("ZUB_TEST_ON_DISPLAY"))
            ViewTest::SetUp();
    }
    void TearDown() override {
        g_desktop = before;
        if (getenv("ZUB_TEST_ON_DISPLAY"))
            ViewTest::TearDown();
    }

    // A patcher with so many boxes. They fit in no single message of the display.
    void copy_boxes(int count) {
        _jpatcher* const p = new_patcher();
        std::vector<atom> boxes;
        for (int i = 0; i < count; ++i)
            atom_setobj(&boxes.emplace_back(),
                        new_box(p, "viewbox", R"({"patching_rect": [10, 20, 50, 20]})"));
        EXPECT_EQ(jpatchercontroller_copyboxes(p->controller, count, boxes.data(), 0), 0);
    }

    long pasted() {
        _jpatcher* const p = new_patcher();
        jpatchercontroller_paste(p->controller);
        return linklist_getsize(p->boxes);
    }

    const desktop_calls before = g_desktop;
};

static constexpr int many = 10000;

static const char* role() {
    const char* const role = getenv("ZUB_TEST_OTHER_PROGRAM");
    return role ? role : "";
}

// The same test in another process. Reading from it waits for its next line.
static FILE* other_program(const char* task) {
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const testing::TestInfo* const test = testing::UnitTest::GetInstance()->current_test_info();
    return popen(("ZUB_TEST_OTHER_PROGRAM=" + std::string(task) + " '" + program +
                  "' --gtest_filter=" + test->test_suite_name() + "." + test->name())
                     .c_str(),
                 "r");
}

static bool says(FILE* program, const std::string& expected) {
    char line[1000];
    while (program && fgets(line, sizeof line, program))
        if (line == expected + "\n")
            return true;
    return false;
}

static int end(FILE* program) {
    says(program, "nothing"); // reads the rest
    return pclose(program);
}

static void say(const char* text) {
    puts(text);
    fflush(stdout);
}

TEST_F(DesktopClipboard, TakesBoxesToOtherPrograms) {
    if (!runs_on_display())
        return;
    desktopclipboard_init();
    if (role() == std::string("paste and copy")) {
        say(("pasted " + std::to_string(pasted())).c_str());
        copy_boxes(3);
        say("copied");
        for (int i = 0; i < 1000 && clipboard_objectcount(nullptr) == 2; ++i)
            usleep(10'000); // until the first one copies again
        return;
    }
    copy_boxes(many);
    EXPECT_TRUE(clipboard_hasdatatype(nullptr, CLIPBOARD_DICTIONARY));
    FILE* const other = other_program("'paste and copy'");
    EXPECT_TRUE(says(other, "pasted " + std::to_string(many)));
    EXPECT_TRUE(says(other, "copied"));
    EXPECT_EQ(pasted(), 3);
    systemclip_puttext("\u266a", 3);
    EXPECT_EQ(clipboard_objectcount(nullptr), 0);
    EXPECT_EQ(end(other), 0);
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), juce::String::fromUTF8("\u266a"));
    juce::SystemClipboard::copyTextToClipboard("typed");
    EXPECT_TRUE(wait_until([] {
        long length = 0;
        systemclip_gettext(&length, nullptr);
        return length == 5;
    }));
}

// Takes over the text of a program that is about to end, and keeps it for the others.
static std::string manage_clipboard(Display* server, Window window) {
    const auto atom = [=](const char* name) { return XInternAtom(server, name, False); };
    std::string text;
    XEvent event, request;
    XIfEvent(
        server, &request,
        [](Display*, XEvent* e, char*) { return int(e->type == SelectionRequest); }, nullptr);
    EXPECT_EQ(request.xselectionrequest.target, atom("SAVE_TARGETS"));
    XConvertSelection(server, atom("CLIPBOARD"), atom("UTF8_STRING"), atom("TEXT"), window,
                      CurrentTime);
    XIfEvent(
        server, &event, [](Display*, XEvent* e, char*) { return int(e->type == SelectionNotify); },
        nullptr);
    Atom type = None;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty(server, window, atom("TEXT"), 0, 1000, True, AnyPropertyType, &type, &format,
                       &count, &rest, &data);
    if (data)
        text.assign((const char*)data, count);
    XFree(data);
    const XSelectionRequestEvent asked = request.xselectionrequest;
    event = {};
    event.xselection = {
        SelectionNotify, 0,         True, server, asked.requestor, asked.selection, asked.target,
        asked.property,  asked.time};
    XSendEvent(server, asked.requestor, False, NoEventMask, &event);
    XFlush(server);
    return text;
}

TEST_F(DesktopClipboard, LeavesItsTextToTheManagerAtTheEnd) {
    if (!runs_on_display())
        return;
    desktopclipboard_init();
    if (role() == std::string("end")) {
        systemclip_puttext("legacy", 6);
        g_desktop.handoverclipboard();
        return;
    }
    Display* const server = XOpenDisplay(nullptr);
    const Window window =
        XCreateSimpleWindow(server, DefaultRootWindow(server), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(server, XInternAtom(server, "CLIPBOARD_MANAGER", False), window,
                       CurrentTime);
    XSync(server, False);
    FILE* const other = other_program("end");
    EXPECT_EQ(manage_clipboard(server, window), "legacy");
    EXPECT_EQ(end(other), 0);
    XCloseDisplay(server);
    // With its owner gone, and no manager that answers, there is nothing.
    EXPECT_FALSE(clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT));
    g_desktop.handoverclipboard(); // waits for nobody
}

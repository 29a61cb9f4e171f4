// The clipboard that programs share. The tests start themselves a second time as the other program.

#include "app/displayanswers.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "patcher/fields.h"
#include "platform/desktop.h"
#include "tests/support/keptdesktop.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"

#include <X11/Xatom.h> // last: their macros have common names
#include <X11/Xlib.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <unistd.h>

class DesktopClipboard : public ViewTest {
protected:
    // All happens in the processes on the display.
    void SetUp() override {
        // Without this variable the base class is neither set up nor torn down, so both methods
        // have to ask the same question.
        if (getenv("ZUB_TEST_ON_DISPLAY"))
            ViewTest::SetUp();
    }
    void TearDown() override {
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
        EXPECT_EQ(jpatchercontroller_copyboxes(jpatcher_get_controller(p), count, boxes.data(), 0),
                  0);
    }

    // The patcher is new and empty, so its number of boxes is the number that was pasted.
    long pasted() {
        _jpatcher* const p = new_patcher();
        jpatchercontroller_paste(jpatcher_get_controller(p));
        return linklist_getsize(jpatcher_boxlist(p));
    }

    const KeptDesktop desktop;
};

static constexpr int many = 10000;

static const char* role() {
    // Empty in the process that was started first; the other one learns its task from this
    // variable.
    const char* const role = getenv("ZUB_TEST_OTHER_PROGRAM");
    return role ? role : "";
}

// The same test in another process. Reading from it waits for its next line.
static FILE* other_program(const char* task) {
    // The link leads to the running test program, whatever its name and the working directory are.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // The filter picks the current test alone, so the other process enters the same function and
    // branches off by its role. The task goes to a shell as it is; one with blanks has to bring
    // its own quotes, as "'paste and copy'" does.
    const testing::TestInfo* const test = testing::UnitTest::GetInstance()->current_test_info();
    return popen(("ZUB_TEST_OTHER_PROGRAM=" + std::string(task) + " '" + program +
                  "' --gtest_filter=" + test->test_suite_name() + "." + test->name())
                     .c_str(),
                 "r");
}

// Skips lines until the expected one comes, among them those of the test framework. What was
// skipped is gone, so lines have to be asked for in the order in which they are printed. False
// means that the output has ended or the program didn't start.
static bool says(FILE* program, const std::string& expected) {
    char line[1000];
    while (program && fgets(line, sizeof line, program))
        if (line == expected + "\n")
            return true;
    return false;
}

static int end(FILE* program) {
    // Reading to the end also keeps the other program from blocking on a full pipe.
    says(program, "nothing"); // reads the rest
    // Waits for the other program; 0 means that its test passed as well.
    return pclose(program);
}

static void say(const char* text) {
    puts(text);
    // Into a pipe, output is buffered in blocks. Without the flush the line would stay here while
    // the first program waits for it.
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
        // On X11 the data stay with the program that copied them, so this one has to live until
        // they were pasted. It gives up after 1000 waits of 10 ms.
        for (int i = 0; i < 1000 && clipboard_objectcount(nullptr) == 2; ++i)
            usleep(10'000); // until the first one copies again
        return;
    }
    copy_boxes(many);
    EXPECT_TRUE(clipboard_hasdatatype(nullptr, CLIPBOARD_DICTIONARY));
    FILE* const other = other_program("'paste and copy'");
    EXPECT_TRUE(says(other, "pasted " + std::to_string(many)));
    EXPECT_TRUE(says(other, "copied"));
    // The other program has said "copied", so the clipboard holds its 3 boxes and no longer the
    // many of this one.
    EXPECT_EQ(pasted(), 3);
    // The note takes three bytes in UTF-8, hence the 3. Taking the clipboard back also ends the
    // other program's wait.
    systemclip_puttext("\u266a", 3);
    EXPECT_EQ(clipboard_objectcount(nullptr), 0);
    EXPECT_EQ(end(other), 0);
    EXPECT_EQ(juce::SystemClipboard::getTextFromClipboard(), juce::String::fromUTF8("\u266a"));
    juce::SystemClipboard::copyTextToClipboard("typed");
    // The new owner need not be known at once, so this is asked repeatedly; "typed" has 5 letters.
    EXPECT_TRUE(wait_until([] {
        long length = 0;
        systemclip_gettext(&length, nullptr);
        return length == 5;
    }));
}

static std::string clipboard_text() {
    long length = 0;
    const sysmem_handle text = sysmem_newhandle(0);
    const bool failed = systemclip_gettext(&length, text);
    // Taken by its length and not up to a zero byte. The string is a copy, so the handle can be
    // freed after it.
    const std::string result = failed ? "none" : std::string(*text, (size_t)length);
    sysmem_freehandle(text);
    return result;
}

// Another program that copied something, and answers only when it is told to.
class SlowOwner {
public:
    SlowOwner() { copy(); }
    ~SlowOwner() { XCloseDisplay(server); }

    // Takes the clipboard over a connection of its own. XSync returns only when the server has
    // dealt with that, so whoever asks afterwards meets this owner.
    void copy() {
        XSetSelectionOwner(server, XInternAtom(server, "CLIPBOARD", False), window, CurrentTime);
        XSync(server, False);
    }

    // With a number that grows, to whoever asks for text.
    void answerAll() {
        // XPending doesn't block, so the method returns when no request is waiting.
        while (XPending(server)) {
            XEvent event;
            XNextEvent(server, &event);
            if (event.type != SelectionRequest)
                continue;
            // A copy, because the same variable is filled with the answer further down.
            const XSelectionRequestEvent asked = event.xselectionrequest;
            const bool known = asked.target == XInternAtom(server, "UTF8_STRING", False);
            // Each request takes a number, also one for another target, which is refused with the
            // property None.
            const std::string text = "text " + std::to_string(++answers);
            if (known)
                XChangeProperty(server, asked.requestor, asked.property, asked.target, 8,
                                PropModeReplace, (const unsigned char*)text.data(),
                                (int)text.size());
            event = {};
            event.xselection = {SelectionNotify,
                                0,
                                True,
                                server,
                                asked.requestor,
                                asked.selection,
                                asked.target,
                                known ? asked.property : None,
                                asked.time};
            XSendEvent(server, asked.requestor, False, NoEventMask, &event);
        }
        XSync(server, False);
    }

    int answers = 0;

private:
    // Declared before the window, which is created on this connection as the members are
    // initialised in order.
    Display* const server = XOpenDisplay(nullptr);
    const Window window =
        XCreateSimpleWindow(server, DefaultRootWindow(server), 0, 0, 1, 1, 0, 0, 0);
};

TEST_F(DesktopClipboard, TakesNoLateAnswerForThatOfTheNextQuestion) {
    if (!runs_on_display())
        return;
    desktopclipboard_init();
    SlowOwner owner;
    EXPECT_FALSE(clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT)); // after some patience
    // The question was given up by now; its answer arrives late and must not count for the next
    // one.
    owner.answerAll();
    const int late = owner.answers;
    EXPECT_GT(late, 0);
    std::atomic<bool> done = false;
    std::thread answering([&] {
        while (!done) {
            owner.answerAll();
            usleep(1000);
        }
    });
    EXPECT_TRUE(clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT)); // the failure wasn't kept
    const std::string first = clipboard_text(), second = clipboard_text();
    done = true;
    // The number of answers is a plain int that the thread counts up, so it is read only after the
    // thread has ended.
    answering.join();
    EXPECT_EQ(second, "text " + std::to_string(owner.answers));
    // Each text belongs to its own question: if the last answer was number 7, the second text is
    // "text 7" and the first "text 6". A late answer taken for a new one would shift them.
    EXPECT_EQ(first, "text " + std::to_string(owner.answers - 1));
}

TEST_F(DesktopClipboard, KeepsATextThatIsCopiedRightAfterThatOfAnother) {
    if (!runs_on_display())
        return;
    desktopclipboard_init();
    SlowOwner other;
    // From the second round on, the other one takes the clipboard from this program. The notice of
    // that loss may still be waiting when "mine" is copied, and must not wipe out the newer text.
    // As this depends on timing, it is tried many times.
    for (int i = 0; i < 500; ++i) {
        other.copy();
        systemclip_puttext("mine", 4);
        ASSERT_EQ(clipboard_text(), "mine") << i;
    }
}

// Takes over the text of a program that is about to end, and keeps it for the others.
static std::string manage_clipboard(Display* server, Window window) {
    const auto atom = [=](const char* name) { return XInternAtom(server, name, False); };
    std::string text;
    XEvent event, request;
    // Blocks until a request comes and leaves other events in the queue.
    XIfEvent(
        server, &request,
        [](Display*, XEvent* e, char*) { return int(e->type == SelectionRequest); }, nullptr);
    EXPECT_EQ(request.xselectionrequest.target, atom("SAVE_TARGETS"));
    // The text is fetched before the request is answered, because the owner may end as soon as it
    // has the answer.
    XConvertSelection(server, atom("CLIPBOARD"), atom("UTF8_STRING"), atom("TEXT"), window,
                      CurrentTime);
    XIfEvent(
        server, &event, [](Display*, XEvent* e, char*) { return int(e->type == SelectionNotify); },
        nullptr);
    Atom type = None;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    // The length counts units of four bytes, so up to 4000 bytes are read, far more than "legacy"
    // needs. True deletes the property after reading.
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
    // Nothing after this reads from the connection, so without the flush the answer could stay in
    // the buffer while the other program waits for it.
    XFlush(server);
    return text;
}

TEST_F(DesktopClipboard, LeavesItsTextToTheManagerAtTheEnd) {
    if (!runs_on_display())
        return;
    desktopclipboard_init();
    if (role() == std::string("end")) {
        // This is the other program: it copies, hands the text over and ends.
        systemclip_puttext("legacy", 6);
        g_desktop.handoverclipboard();
        return;
    }
    Display* const server = XOpenDisplay(nullptr);
    const Window window =
        XCreateSimpleWindow(server, DefaultRootWindow(server), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(server, XInternAtom(server, "CLIPBOARD_MANAGER", False), window,
                       CurrentTime);
    // The manager has to be known to the server before the other program starts and looks for one.
    XSync(server, False);
    FILE* const other = other_program("end");
    EXPECT_EQ(manage_clipboard(server, window), "legacy");
    EXPECT_EQ(end(other), 0);
    // Closing the connection destroys the window and with it the claim to be the manager.
    XCloseDisplay(server);
    // With its owner gone, and no manager that answers, there is nothing.
    EXPECT_FALSE(clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT));
    g_desktop.handoverclipboard(); // waits for nobody
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

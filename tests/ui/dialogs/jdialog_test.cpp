// Dialogs on a virtual display, where keys answer.
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/dialogs/filedialogs.h"
#include "ui/dialogs/jdialog.h"
#include "ui/dialogs/progress.h"
#include "zub/fileformat.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>
#include <string>

using TextDialogs = ShownTest;

// answer() appends the look of each dialog to this before it types into it. Text stays until a
// test takes it with std::exchange or clears it, so a comparison covers every dialog answered
// since then.
static std::string s_shown; // by all dialogs

// Adds to all texts that can be edited, and turns switches over.
static void type(const juce::Component& parent, const char* text) {
    // Goes down the tree, but not into an editor or a switch. An empty text leaves the editors as
    // they are and still turns the switches over, which is how answer("", "OK") can untick a box.
    for (juce::Component* const c : parent.getChildren()) {
        if (auto* const editor = dynamic_cast<juce::TextEditor*>(c))
            editor->setText(editor->getText() + text);
        else if (auto* const toggle = dynamic_cast<juce::ToggleButton*>(c))
            toggle->setToggleState(!toggle->getToggleState(), juce::dontSendNotification);
        else
            type(*c, text);
    }
}

// Once a dialog is open: adds to the text that is being edited, and presses a button. The answers
// go to one dialog each.
static void answer(const char* text, const char* button) {
    // The call that opens a dialog doesn't return until the dialog is closed, so answer() has to
    // come before it; the message is then handled inside the dialog's own loop. Only the pointers
    // are kept, so both texts must outlive the call, as literals do.
    juce::MessageManager::callAsync([text, button] {
        static juce::Component::SafePointer<juce::Component> last;
        // The pointer turns null when the dialog answered last is deleted. Until then the message
        // posts itself again, which lets the loop go on and delete it. So two answers queued
        // together go to two dialogs in turn, not both to the first.
        if (last) {
            answer(text, button);
            return;
        }
        juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
        ASSERT_TRUE(dialog);
        last = dialog;
        // The keys may come to it sooner or later.
        juce::Component::unfocusAllComponents();
        for (juce::Component* const part : dialog->getChildren())
            if (kind_of(*part) == "OutlineWindowComponent")
                part->setVisible(false);
        // At a fixed place while it is recorded, so that the stored text doesn't depend on where
        // the dialog opened.
        const juce::Point<int> place = dialog->getPosition();
        dialog->setTopLeftPosition(0, 0);
        // Recorded before anything is typed: the field reads "Zoë" here, even where the test later
        // gets "Zoë!".
        s_shown += shown(*dialog);
        dialog->setTopLeftPosition(place);
        type(*dialog, text);
        // A std::function, because the lambda has to call itself. It searches depth first and
        // stops at the first button with that text.
        std::function<bool(juce::Component*)> press = [&](juce::Component* parent) {
            for (juce::Component* const c : parent->getChildren()) {
                auto* const b = dynamic_cast<juce::TextButton*>(c);
                if (b && b->getButtonText() == button) {
                    // The click is only posted, so this message ends before the dialog acts on it.
                    b->triggerClick();
                    return true;
                }
                if (press(c))
                    return true;
            }
            return false;
        };
        if (!press(dialog)) {
            ADD_FAILURE() << "no button " << button;
            // Without a button to press, the caller would wait forever; closing the dialog lets
            // the test go on and report the failure.
            dialog->exitModalState(-1);
        }
    });
}

TEST_F(TextDialogs, AskForText) {
    if (!runs_on_display())
        return;
    juce::Desktop::setMousePosition({5000, 5000}); // dialogs open where the pointer usually is
    // Confirming gives 1. Refusing gives 0 with "Cancel" but 2 with "No". Text is handed out only
    // if the dialog was confirmed and has a field, so "OK" with TEXTDIALOG_NOFIELD still leaves
    // null.
    const struct {
        long flags;
        const char* button;
        long answer;
        const char* typed; // null: nothing is handed out
    } cases[] = {
        {0, "OK", 1, "Zoë!"},
        {0, "Cancel", 0, nullptr},
        {TEXTDIALOG_YESNO, "Yes", 1, "Zoë!"},
        {TEXTDIALOG_YESNO, "No", 2, nullptr},
        {TEXTDIALOG_NOFIELD | TEXTDIALOG_NOCANCEL, "OK", 1, nullptr},
        {TEXTDIALOG_HIDDEN | TEXTDIALOG_YESNO | TEXTDIALOG_NOCANCEL, "Yes", 1, "Zoë!"},
        {TEXTDIALOG_HIDDEN | TEXTDIALOG_CHECKBOX, "OK", 1, "Zoë!"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.flags) + c.button);
        // Not null at first, so that a null afterwards shows that the call has set it.
        const char* typed = "before";
        answer("!", c.button);
        EXPECT_EQ(jdialog_showtext("Who?", "Zoë", c.flags, &typed), c.answer);
        EXPECT_STREQ(typed, c.typed);
        // The text handed out belongs to the caller.
        sysmem_freeptr((void*)typed);
        note("flags " + std::to_string(c.flags) + "\n" + std::exchange(s_shown, {}));
    }

    // answer() turns the switch over, so the 0 expected below shows both that the box began ticked
    // and that its new state was written back.
    long ticked = 1;
    answer("", "OK");
    EXPECT_EQ(cocoa_utils_textdialog("Sure?", "It is gone then.", "Don't ask",
                                     TEXTDIALOG_NOFIELD | TEXTDIALOG_CHECKBOX, nullptr, &ticked),
              1);
    EXPECT_EQ(ticked, 0);
    // The state is written back on a refusal too: "No" gives 2, and ticked goes from 0 to 1.
    answer("", "No");
    EXPECT_EQ(cocoa_utils_textdialog("Sure?", "", "", TEXTDIALOG_CHECKBOX | TEXTDIALOG_YESNO,
                                     nullptr, &ticked),
              2);
    EXPECT_EQ(ticked, 1);
    note("with a box to tick\n" + std::exchange(s_shown, {}));
    answer("", "OK");
    // The second text begins with a word of 107 letters, which has no space to break at. The
    // temporary string lives until the call has returned, so its c_str() stays valid while the
    // dialog is open.
    jdialog_showtext("Who wants to hear a question that is so long that it needs several lines?",
                     ("averyverylongword" + std::string(90, 'x') + " and others").c_str(),
                     TEXTDIALOG_NOFIELD, nullptr);
    note("long\n" + std::exchange(s_shown, {}));
    expect_stored("tests/ui/dialogs/texts.txt", all);

    const char* typed = nullptr;
    // No answer is queued from here on, so a dialog that opened in spite of this would wait for
    // good. Each call has to return at once, with the value that it gives for a cancelled dialog.
    g_zub_testing_dialogsuppress = 1;
    EXPECT_EQ(jdialog_showtext("Who?", "Zoë", 0, &typed), 0);
    char name[512] = "";
    t_pathid path = 0;
    EXPECT_EQ(jdialog_getfile(name, &path, nullptr, nullptr, -1, 0, nullptr, nullptr), -1);
    EXPECT_EQ(jdialog_savefile(name, &path, nullptr, nullptr, -1, 0, "", nullptr, nullptr, 0), -1);
    EXPECT_EQ(jdialog_choosefolder(&path, 0), -1);
    EXPECT_EQ(jdialog_boxeditorwindow(nullptr, nullptr, "", "", 0, nullptr), -1);
    EXPECT_FALSE(jdialog_getnameandpassword(name, name));
    // The flag is global and would silence the dialogs of later tests. The checks above are EXPECT
    // and not ASSERT, so this line is reached even if one fails.
    g_zub_testing_dialogsuppress = 0;
    // Puts the functions into the "thing" of symbols, where they can be found by name.
    jdialog_publish();
    EXPECT_EQ("name+password"_sym->thing, (void*)jdialog_getnameandpassword);
    EXPECT_EQ("name+password+remember"_sym->thing, (void*)jdialog_getnameandpasswordandremember);
}

TEST_F(TextDialogs, HaveRoomForOneOrSeveralLines) {
    if (!runs_on_display())
        return;
    for (const bool several : {false, true}) {
        ModalEditorWindow window(nullptr, "Ida", "Who?", several);
        window.setTopLeftPosition(0, 0);
        show(several ? "several lines" : "one line", window);
    }
    expect_stored("tests/ui/dialogs/editors.txt", all);
}

TEST_F(TextDialogs, AskForNameAndPassword) {
    if (!runs_on_display())
        return;
    char name[512] = "zoë", password[512] = "secret", remember = 0;
    // Both fields get a "1" and the switch is turned over, yet after "Cancel" the caller's buffers
    // and remember must be as they were.
    answer("1", "Cancel");
    EXPECT_FALSE(jdialog_getnameandpasswordandremember(name, password, &remember));
    EXPECT_STREQ(name, "zoë");
    EXPECT_STREQ(password, "secret");
    EXPECT_EQ(remember, 0);

    // The buffers are input and output: "zoë" is proposed, "1" is typed behind it, and "zoë1"
    // comes back in the same array.
    answer("1", "Connect");
    EXPECT_TRUE(jdialog_getnameandpasswordandremember(name, password, &remember));
    EXPECT_STREQ(name, "zoë1");
    EXPECT_STREQ(password, "secret1");
    EXPECT_EQ(remember, 1);
    // Holds both dialogs, the cancelled one and the confirmed one.
    expect_stored("tests/ui/dialogs/password.txt", s_shown);
}

TEST_F(TextDialogs, StopWhenEachAsksForAnother) {
    if (!runs_on_display())
        return;
    int open = 0, most = 0;
    bool ended = false;
    // Each call queues another one and then opens a dialog, whose loop runs the queued call, so
    // the dialogs nest. open is the depth at the moment and most the deepest reached. The first
    // dialog to return sets ended and cancels those around it, and the whole stack unwinds.
    const std::function<void()> ask = [&] {
        if (ended)
            return;
        most = std::max(most, ++open);
        // Ends the nesting if nothing else does. most is then 50, and the test fails instead of
        // recursing without end.
        if (open < 50) {
            juce::MessageManager::callAsync(ask);
            jdialog_showtext("More?", "", 0, nullptr);
        }
        --open;
        ended = true;
        juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
    };
    ask();
    EXPECT_GT(most, 2);
    EXPECT_LT(most, 50);
    // A queued copy of ask still refers to the local variables, so it has to run before they go.
    // It finds ended set and returns.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(20); // the last question
}

struct FileDialogs : ViewTest, TestFolder {};

TEST_F(FileDialogs, BeginWhereTheLastOneEnded) {
    if (!runs_on_display())
        return;
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    answer("", "Save");
    // No file types are given, and "mine" comes back without a suffix.
    EXPECT_EQ(
        filedialog_save(name, &path, nullptr, nullptr, 0, id("tunes"), "mine", nullptr, nullptr, 0),
        0);
    EXPECT_STREQ(name, "mine");
    std::string root;
    // Not answer(), since this one has to read the folder that the browser shows. Leaving with 0
    // counts as cancelling, hence the result other than 0 below.
    juce::MessageManager::callAsync([&] {
        juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
        ASSERT_TRUE(dialog);
        for (juce::Component* const c : dialog->getChildren())
            if (const auto* const browser = dynamic_cast<juce::FileBrowserComponent*>(c))
                root = browser->getRoot().getFullPathName().toStdString();
        dialog->exitModalState(0);
    });
    EXPECT_NE(filedialog_open(name, &path, nullptr, nullptr, 0, 0, nullptr, nullptr), 0);
    EXPECT_EQ(root, folder / "tunes");
}

TEST_F(FileDialogs, SaveBesideAndInFolders) {
    if (!runs_on_display())
        return;
    write("tunes/song/kick.wav", "");
    // A folder whose name ends like a patcher's file, in contrast to the plain folder "song".
    write("tunes/old.zubpat/kick.wav", "");
    const uint32_t patcher = filetype("JSON");
    fileformat_add(".zubpat"_sym, "JSON"_sym, 0, ps_, "patcher"_sym);
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    const auto save = [&](const char* proposed = "") {
        return filedialog_save(name, &path, nullptr, &patcher, 1, id("tunes"), proposed, nullptr,
                               nullptr, 1);
    };
    // A folder "song" exists, but with the suffix added the name is "song.zubpat", which is free.
    // The file goes beside the folder, and path stays at "tunes".
    answer("song", "Save");
    EXPECT_EQ(save(), 0);
    EXPECT_STREQ(name, "song.zubpat");
    EXPECT_EQ(path, id("tunes"));
    *name = 0;
    // The same name, this time proposed by the caller and not typed.
    answer("", "Save");
    EXPECT_EQ(save("song"), 0);
    EXPECT_STREQ(name, "song.zubpat");
    EXPECT_EQ(path, id("tunes"));

    // This is the exact name of a folder, so the first answer leads into it and a second dialog
    // asks for the name there. Both answers are queued beforehand because save() returns only
    // after the second.
    answer("old.zubpat", "Save");
    answer("new", "Save");
    EXPECT_EQ(save(), 0);
    EXPECT_STREQ(name, "new.zubpat");
    EXPECT_EQ(path, id("tunes/old.zubpat"));
}

// Patchers, too, are of the type of these.
TEST_F(FileDialogs, KeepTheKindOfWhatIsSaved) {
    if (!runs_on_display())
        return;
    const uint32_t type = filetype("JSON");
    for (const char* const suffix : {".zubpat", ".zubhelp", ".zubswatches"})
        fileformat_add(gensym(suffix), "JSON"_sym, 0, ps_, ps_);
    // The suffix to keep is taken from the proposed name, not from what the field holds at the
    // end. "my.zubswatches" becomes "my.zubswatchessea" by typing and is saved as
    // "my.zubswatchessea.zubswatches". ".zubhelp" isn't kept: that name ends in ".zubpat", as does
    // one proposed without a suffix.
    const std::pair<const char*, const char*> cases[] = {
        {"my.zubswatches", ".zubswatches"}, {"my.zubhelp", ".zubpat"}, {"my", ".zubpat"}};
    for (const auto& [proposed, suffix] : cases) {
        char name[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        answer("sea", "Save"); // which is typed behind it
        EXPECT_EQ(
            filedialog_save(name, &path, nullptr, &type, 1, id(), proposed, nullptr, nullptr, 1),
            0);
        EXPECT_EQ(name, std::string(proposed) + "sea" + suffix);
    }
}

TEST_F(FileDialogs, NeedANameInEveryFolder) {
    if (!runs_on_display())
        return;
    write("tunes/song/kick.wav", "");
    // An empty field in a folder, the same at the root, and a text that ends in a slash and so
    // names only a folder.
    const struct {
        const char *start, *typed;
    } cases[] = {{"tunes", ""}, {"/", ""}, {"tunes", "song/"}};
    for (const auto& [start, typed] : cases) {
        // Both begin with the value that fails, so a dialog without a "Save" button can't pass.
        bool begun = false, enabled = true;
        // typed gets a capture of its own because a C++17 lambda can't capture a structured
        // binding.
        juce::MessageManager::callAsync([&, typed = typed] {
            juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
            ASSERT_TRUE(dialog);
            type(*dialog, typed);
            // dialog is copied, since the outer lambda has ended by the time this runs. begun and
            // enabled may be references: their scope is still waiting in filedialog_save().
            juce::MessageManager::callAsync([&, dialog] { // which has heard of the text
                for (juce::Component* const c : dialog->getChildren())
                    if (auto* const button = dynamic_cast<juce::TextButton*>(c);
                        button && button->getButtonText() == "Save") {
                        begun = true;
                        enabled = button->isEnabled();
                    }
                // Done whether or not the button was found, or filedialog_save() would not return.
                dialog->exitModalState(0);
            });
        });
        char name[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        filedialog_save(name, &path, nullptr, nullptr, 0, id(start), "", nullptr, nullptr, 0);
        EXPECT_TRUE(begun);
        EXPECT_FALSE(enabled) << start << " " << typed;
    }
}

TEST_F(TextDialogs, AskForTheTextOfABox) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher(R"({"rect": [100, 120, 300, 200]})");
    _jbox* const box = new_box(patcher, "viewbox", R"({"patching_rect": [30, 40, 50, 20]})");
    char* typed = nullptr;
    EXPECT_EQ(jdialog_boxeditorwindow(box, nullptr, "Hint", "Zoë", 0, &typed), -1); // isn't seen
    object_method(patcher, "vis"_sym);
    handle_messages(30);
    // "Cancel" has to come first: typed is still null then and must stay so. "OK" then hands out
    // the one text that is freed below.
    for (const char* const button : {"Cancel", "OK"}) {
        answer("!", button);
        const bool confirmed = *button == 'O';
        EXPECT_EQ(jdialog_boxeditorwindow(box, nullptr, "Hint", "Zoë", 0, &typed),
                  confirmed ? 0 : -1);
        EXPECT_STREQ(typed, confirmed ? "Zoë!" : nullptr);
    }
    sysmem_freeptr(typed);
    // The looks of these dialogs aren't compared, and must not get into another test's text.
    s_shown.clear();
}

using LongTask = ViewTest;

TEST_F(LongTask, SaysHowFarItIsUntilSomebodyCancelsIt) {
    if (!runs_on_display())
        return;
    const auto window = [] { return juce::Component::getCurrentlyModalComponent(); };
    const auto says = [](const char* text) {
        juce::Point<int> place;
        return find_text(juce::String::fromUTF8(text), place) != nullptr;
    };
    // Taken before the task is made, so that the time measured below includes all of its life.
    const juce::uint32 begun = juce::Time::getMillisecondCounter();
    void* const task = progress_new("Copying Zo\xc3\xab");
    EXPECT_EQ(progress_update(task, 0.1, "verse"), 1);
    // Nothing but progress_update() runs in this loop, so the window has to come up from within
    // it. A result of 1 means go on, 0 that the task was cancelled.
    while (!window())
        ASSERT_EQ(progress_update(task, 0.25, "chorus"), 1);
    EXPECT_GE(juce::Time::getMillisecondCounter() - begun, 400u) << "most tasks take no longer";
    EXPECT_EQ(window()->getName(), juce::String::fromUTF8("Copying Zo\xc3\xab"));
    EXPECT_TRUE(says("chorus"));
    EXPECT_TRUE(find_within<juce::ProgressBar>(*window()));
    // The condition reports the progress itself, so every try is another update; a single one need
    // not change the text at once.
    EXPECT_TRUE(wait_until([&] { // it speaks again soon
        return progress_update(task, 0.75, "bridge") == 1 && says("bridge");
    }));
    // An ASSERT, because without the click the wait below could not succeed.
    ASSERT_TRUE(press_button("Cancel"));
    EXPECT_TRUE(wait_until([&] { return progress_update(task, 0.8, "coda") == 0; }));
    // Once cancelled, a task stays cancelled, even if it goes on reporting.
    EXPECT_EQ(progress_update(task, 0.9, "end"), 0);
    progress_free(task);
    // No messages are handled in between, so progress_free() itself has to end the window's modal
    // state.
    EXPECT_EQ(window(), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

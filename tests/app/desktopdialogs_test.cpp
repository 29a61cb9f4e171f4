/*
 * Opens the save, folder, alert and file dialogs on a display and checks what their callers get
 * back. These calls return when the dialog has ended, so a test first arranges what the user will
 * do, by a timer or by a list of steps for do_in_turn, and calls the dialog afterwards. The
 * arranged code runs while the call waits, and finds the dialog as the currently modal component.
 * Folders and files come from the fixture's own folder, where id() gives the path id that the
 * dialogs take and return. Without a display the tests return at once.
 */
#include "app/displayanswers.h"
#include "files/types/filetype.h"
#include "platform/desktop.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "ui/dialogs/jdialog.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <cstring>

class Dialogs : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        desktopdialogs_init();
    }

    // Ends the next dialog: 0 cancels.
    static void answer(int result) {
        // Has to be called before the dialog, which blocks its caller. If nothing is modal after
        // 100 ms, the answer is put off by another 100 ms, so a slow start of the dialog does no
        // harm.
        juce::Timer::callAfterDelay(100, [=] {
            if (juce::Component* const dialog = juce::Component::getCurrentlyModalComponent())
                dialog->exitModalState(result);
            else
                answer(result);
        });
    }

private:
    const KeptDesktop desktop;
    juce::ScopedJuceInitialiser_GUI gui;
};

TEST_F(Dialogs, SaveWhereTheUserSeesIt) {
    if (!runs_on_display())
        return;
    constexpr uint32_t json = filetype("JSON");
    fileformat_init();
    const t_pathid songs = id("songs");
    // Called for the folder and not for the id: "bridge/chorus" below could end up in it if the
    // slash were taken for a separator.
    id("songs/bridge");
    // The ending is added unless the name has one that counts as a file type: ".2" of "take 1.2"
    // doesn't, while ".ZUBPAT" stays in capitals and ".txt" stays although only JSON is offered.
    // Slashes become "-" and a colon becomes U+F03A, so a proposed name can't lead out of the
    // folder.
    const struct {
        const char *proposed, *name;
    } cases[] = {
        {"verse", "verse.zubpat"},
        {"take 1.2", "take 1.2.zubpat"},
        {"verse.ZUBPAT", "verse.ZUBPAT"},
        {"verse.txt", "verse.txt"},
        {"bridge/chorus", "bridge-chorus.zubpat"}, // not in the folder "bridge"
        {"../verse", "..-verse.zubpat"},
        {"Desktop:verse", "Desktop\uF03Averse.zubpat"}, // a name, as all files have them here
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.proposed);
        char name[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        answer(1);
        EXPECT_EQ(g_desktop.savefile(name, &path, &type, &json, 1, songs, c.proposed, "", "", 1),
                  0);
        EXPECT_STREQ(name, c.name);
        EXPECT_EQ(path, songs);
        EXPECT_EQ(type, json);
    }
    const uint32_t both[] = {json, filetype("TEXT")};
    // Goes in as the choice and comes out as the result: "verse" gets ".txt" because the second
    // type is set, though JSON is first in the list.
    uint32_t type = both[1]; // preselected
    t_pathid path = 0;
    char name[FILE_NAME_SIZE] = "";
    answer(1);
    EXPECT_EQ(g_desktop.savefile(name, &path, &type, both, 2, songs, "verse", "", "", 1), 0);
    EXPECT_STREQ(name, "verse.txt");
    EXPECT_EQ(type, both[1]);

    const t_pathid program = id("songs.app"); // a folder, whatever its name says
    answer(1);
    EXPECT_EQ(g_desktop.savefile(name, &path, &type, both, 2, program, "verse", "", "", 1), 0);
    EXPECT_STREQ(name, "verse.txt");
    EXPECT_EQ(path, program);

    // A cancelled dialog must leave the caller's buffer alone. The type is null here, so the call
    // has to do without that result too.
    strcpy(name, "untouched");
    answer(0);
    EXPECT_NE(g_desktop.savefile(name, &path, nullptr, &json, 1, songs, "verse", "", "", 1), 0);
    EXPECT_STREQ(name, "untouched");
}

// As a patcher's title has it, while the disk has ":". Return ends the name, and replaces nothing:
// then one is asked for another name.
TEST_F(Dialogs, AskBeforeTheyReplaceAFileWithAColonInItsName) {
    if (!runs_on_display())
        return;
    constexpr uint32_t json = filetype("JSON");
    fileformat_init();
    const t_pathid songs = id("songs");
    write("songs/verse:2.zubpat", "{}");
    // Looks for a new dialog every 20 ms and answers it, since savefile opens three of them within
    // one call.
    struct User : juce::Timer {
        User() { startTimer(20); }
        void timerCallback() override {
            juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
            // The same dialog may still be open at the next tick and must not be answered twice.
            // Before the first one the index is -1, for which a StringArray gives an empty string.
            if (!dialog || dialog->getName() == asked[asked.size() - 1])
                return;
            asked.add(dialog->getName());
            // The first "Save As" is accepted, as size() == 1 gives 1. Return then declines to
            // replace the file, and "Save As" comes again as the third dialog, where the
            // comparison gives 0 and cancels. So savefile returns -1.
            if (dialog->getName() == "Replace the file?")
                dialog->getPeer()->handleKeyPress(juce::KeyPress::returnKey, '\r');
            else
                dialog->exitModalState(asked.size() == 1);
        }
        juce::StringArray asked;
    } user;
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    EXPECT_EQ(g_desktop.savefile(name, &path, &type, &json, 1, songs, "verse\uF03A2", "", "", 1),
              -1);
    EXPECT_EQ(user.asked.joinIntoString(", "), "Save As, Replace the file?, Save As");
}

TEST_F(Dialogs, ChooseTheFolderTheyShow) {
    if (!runs_on_display())
        return;
    const t_pathid songs = id("songs");
    t_pathid path = 0;
    // The dialog is accepted with nothing selected, so what comes back is the folder it was opened
    // at, also when the name looks like a program's.
    for (const t_pathid each : {songs, id("songs.app")}) {
        answer(1);
        EXPECT_EQ(g_desktop.choosefolder(&path, each), 0);
        EXPECT_EQ(path, each);
    }
    answer(0);
    path = 0;
    EXPECT_NE(g_desktop.choosefolder(&path, songs), 0);
    EXPECT_EQ(path, 0);
}

TEST_F(Dialogs, AnswerAlertsByTheButton) {
    if (!runs_on_display())
        return;
    // The buttons give 1, 3 and 2 from first to third: {"Cancel", 1, 3} presses "No". With an
    // empty third text there is no button of index 2, so {"", 2, 3} finds nothing to press and
    // goes on to the Escape key, which then means "No". With a third button Escape gives that
    // one's 2.
    const struct {
        const char* third;
        int pressed; // -1: the alert is closed, -2: by Return, -3: the second by the space bar
        long result;
    } cases[] = {
        {"Cancel", 0, 1}, {"Cancel", 1, 3},  {"Cancel", 2, 2},  {"Cancel", -1, 2},
        {"", 2, 3},       {"Cancel", -2, 1}, {"Cancel", -3, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.third + std::to_string(c.pressed));
        juce::Timer::callAfterDelay(100, [&c] {
            auto* const alert =
                dynamic_cast<juce::AlertWindow*>(juce::Component::getCurrentlyModalComponent());
            ASSERT_NE(alert, nullptr);
            if (c.pressed == -2) {
                alert->getPeer()->handleKeyPress(juce::KeyPress::returnKey, '\r');
                return;
            }
            if (c.pressed == -3) {
                alert->getPeer()->handleKeyPress(juce::KeyPress::tabKey, '\t');
                alert->getPeer()->handleKeyPress(juce::KeyPress::spaceKey, ' ');
                return;
            }
            int button = 0;
            // The index moves on at buttons alone, because the cast is tested before button++. For
            // -1 no button matches, and the loop ends without a click.
            for (juce::Component* child : alert->getChildren())
                if (auto* const one = dynamic_cast<juce::Button*>(child);
                    one && button++ == c.pressed)
                    return one->triggerClick();
            // Called through the base class, where keyPressed is public; as it is virtual, the
            // alert's own version runs.
            static_cast<juce::Component*>(alert)->keyPressed(
                juce::KeyPress(juce::KeyPress::escapeKey));
        });
        EXPECT_EQ(g_desktop.advise(nullptr, "Save?", "", "Yes", "No", c.third, 1, 1, 1), c.result);
    }
}

TEST_F(Dialogs, ExplainEachAnswer) {
    if (!runs_on_display())
        return;
    juce::String clues;
    // The clues are read while the alert is open, and exitModalState then lets advise return.
    // Until then the reference to clues stays valid, as advise blocks this function.
    juce::Timer::callAfterDelay(100, [&clues] {
        juce::Component* const alert = juce::Component::getCurrentlyModalComponent();
        ASSERT_NE(alert, nullptr);
        for (juce::Component* const child : alert->getChildren())
            if (auto* const button = dynamic_cast<juce::Button*>(child))
                clues << button->getButtonText() << ": "
                      << button->getProperties()["frameclue"].toString() << "\n";
        alert->exitModalState(0);
    });
    g_desktop.advise(nullptr, "Save?", "", "Save", "Cancel", "Don't Save", 1, 1, 1);
    EXPECT_EQ(clues, "Save: dialog_default\nCancel: dialog_cancel\nDon't Save: dialog_dontsave\n");
}

// Null when nothing is modal or when the modal window holds no file browser, as with the prompt
// for a folder's name. The steps below tell the two kinds of window apart by this.
static juce::FileBrowserComponent* browser() {
    const juce::Component* const open = juce::Component::getCurrentlyModalComponent();
    return open ? find_within<juce::FileBrowserComponent>(*open) : nullptr;
}

// Makes a step that gives false until the wanted window is in front and has a text editor. With
// infiles it is the dialog that holds the browser, otherwise one without, so the name of a folder
// isn't typed into the file dialog that lies behind its prompt.
static std::function<bool()> type_name(const char* text, bool infiles) {
    return [=] {
        juce::Component* const open = juce::Component::getCurrentlyModalComponent();
        auto* const editor = open && !browser() == !infiles
                                 ? find_within<juce::TextEditor>(infiles ? *browser() : *open)
                                 : nullptr;
        if (editor)
            editor->setText(text);
        return editor != nullptr;
    };
}

static std::function<bool()> press(const char* text) {
    return [=] { return press_button(text); };
}

TEST_F(Dialogs, MakeTheFoldersThatSomebodyWants) {
    if (!runs_on_display())
        return;
    constexpr uint32_t json = filetype("JSON");
    fileformat_init();
    const t_pathid songs = id("songs");
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    do_in_turn({
        press("New Folder"),
        type_name("bridge", false),
        press("OK"),
        [] {
            // "Save" has to wait until the browser shows the new folder, or the file would go to
            // "songs".
            return browser() && browser()->getRoot().getFileName() == "bridge" &&
                   press_button("Save");
        },
    });
    EXPECT_EQ(g_desktop.savefile(name, &path, &type, &json, 1, songs, "verse", "", "", 1), 0);
    EXPECT_STREQ(name, "verse.zubpat");
    EXPECT_EQ(path, id("songs/bridge"));

    // One that is typed before the name. Who says no is asked again.
    do_in_turn({
        type_name("later/chorus", true),
        press("Save"),
        press("Cancel"),
        [] { return browser() && browser()->getSelectedFile(0).getFileName() == "chorus"; },
        type_name("coda/chorus", true),
        press("Save"),
        press("Make"),
    });
    // "later/chorus" asks whether to make "later"; after "Cancel" the file dialog is back with
    // "chorus" still in it. "coda/chorus" is then agreed to, so the file's path is the new folder
    // and its name has lost the "coda/".
    EXPECT_EQ(g_desktop.savefile(name, &path, &type, &json, 1, songs, "verse", "", "", 1), 0);
    EXPECT_STREQ(name, "chorus.zubpat");
    EXPECT_EQ(path, id("songs/coda"));
    EXPECT_FALSE(std::filesystem::exists(folder / "songs/later"));
}

TEST_F(Dialogs, ChooseSeveralFilesAndFolders) {
    if (!runs_on_display())
        return;
    fileformat_init();
    const t_pathid songs = id("songs"), bridge = id("songs/bridge");
    write("songs/a.zubpat", "{}");
    write("songs/b.txt", "");
    const auto all = [] {
        juce::FileBrowserComponent* const open = browser();
        auto* const list = open ? find_within<juce::ListBox>(*open) : nullptr;
        // The rows are the folder "bridge" and two files. With fewer than three the step gives
        // false and is tried again.
        if (!list || list->getModel()->getNumRows() < 3) // they are read by a thread
            return false;
        list->selectRangeOfRows(0, 2);
        return press_button("Open");
    };
    do_in_turn({all});
    _linklist* chosen = nullptr;
    ASSERT_EQ(jdialog_choosefilesandfolders(&chosen, songs), 0);
    std::string listed;
    for (long i = 0; i < linklist_getsize(chosen); ++i) {
        const auto* const file = (const chosenfile*)linklist_getindex(chosen, i);
        // A chosen folder comes with an empty name and its own id, a file with its name and the id
        // of the folder around it. Hence the entry for the folder starts with a space.
        listed += std::string(file->name) + (file->path == songs    ? " in songs, "
                                             : file->path == bridge ? " the bridge, "
                                                                    : " elsewhere, ");
    }
    EXPECT_EQ(listed, " the bridge, a.zubpat in songs, b.txt in songs, ");
    object_free(chosen);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

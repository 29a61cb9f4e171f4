// What somebody does in the dialogs for files, line by line: what they show, and what the program
// gets. Lines that begin with "then" wait for the dialog that the next other line opens; without
// any, the button of the key Return is pressed.
//
//     then look                  what the dialog shows; "then clues": what explains its parts
//     then press `New Folder`
//     then type some             where the keys go; "then list" before it: to the list of files
//     then key escape
//     then select a.txt b.txt    in the list; "then double a.txt": two clicks
//     save tunes verse JSON,TEXT TEXT suffix
//                                folder, proposed name, types, the one that was chosen before
//     open tunes JSON `Which?`   "none": where the last dialog was
//     several tunes JSON files folders
//     choose tunes               a folder
//     text Who? Zoë              a line of text
#include "app/menustate.h"
#include "tests/support/folder.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/shown.h"
#include "ui/dialogs/filedialogs.h"
#include "ui/dialogs/jdialog.h"
#include "ui/menus/jmenu.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/sysmem.h"

#include <deque>

namespace {

using Words = ToldStory::Words;

juce::FileListComponent* files_in(const juce::Component& dialog) {
    return find_within<juce::FileListComponent>(dialog);
}

// Goes depth first, a parent before its children, and can't be stopped early; a caller that wants
// the first match has to remember it itself.
void each_within(const juce::Component& around, const std::function<void(juce::Component&)>& act) {
    for (juce::Component* const child : around.getChildren()) {
        act(*child);
        each_within(*child, act);
    }
}

// Takes the four bytes from the highest down: 0x4A534F4E gives J, S, O, N. Type 0 gives an empty
// text, not four null characters.
std::string type_text(uint32_t type) {
    std::string text;
    for (int shift = 24; type && shift >= 0; shift -= 8)
        text += (char)(type >> shift & 255);
    return text;
}

std::vector<uint32_t> types_of(const std::string& words) {
    std::vector<uint32_t> types;
    // Steps over four letters and one separator: "JSON,TEXT" has 9 characters, so it yields types
    // at 0 and 5 and stops at 10. A word with fewer than four letters yields none. The casts to
    // uint8_t keep a negative char from spilling into the higher bytes.
    for (size_t i = 0; i + 4 <= words.size(); i += 5)
        types.push_back((uint32_t)(uint8_t)words[i] << 24 | (uint32_t)(uint8_t)words[i + 1] << 16 |
                        (uint32_t)(uint8_t)words[i + 2] << 8 | (uint32_t)(uint8_t)words[i + 3]);
    return types;
}

// Runs stories in which the program's call blocks in a dialog while a timer plays the user. Lines
// with "then" queue up in steps; the next line that opens a dialog goes through ask, which starts
// the timer and makes the call. From inside the dialog's own message loop the timer takes the
// steps one by one, and act carries them out. What is seen and answered gathers in told.
class FileDialogStories : public ShownTest, public TestFolder, private juce::Timer {
protected:
    void tell(const std::string& file) {
        fileformat_init();
        fileformat_add(gensym(".mp3"), gensym("MPG3"), 0, ps_, ps_);
        ToldStory story;
        // Empties the folder but keeps the folder itself, since the paths used by the other
        // methods start there.
        story.begin = [this] {
            for (const auto& each : std::filesystem::directory_iterator(folder))
                std::filesystem::remove_all(each.path());
            id("tunes");
        };
        story.files = [this] { return files(); };
        story.state = story.files;
        // The exchange empties told as it is read, so a line isn't reported twice.
        story.told = [this] { return std::exchange(told, {}) + posted(); };
        story.preparing = {"file", "folder"};
        // The words arrive without the verb: for "open tunes JSON", w[0] is "tunes" and w[1] is
        // "JSON".
        story.verbs = {
            {"file", [this](const Words& w) { write(w[0], w[0]); }},
            {"folder", [this](const Words& w) { id(w[0]); }},
            {"then", [this](const Words& w) { steps.push_back(w); }},
            {"open", [this](const Words& w) { open(w); }},
            {"save", [this](const Words& w) { save(w); }},
            {"several", [this](const Words& w) { several(w); }},
            {"choose", [this](const Words& w) { choose_folder(w); }},
            {"text", [this](const Words& w) { ask_text(w); }},
        };
        story.tell(file);
    }

private:
    // Maps paths below the test's folder to contents, so a changed text shows up as well as a new
    // or missing file. Folders have a fixed text, because there is nothing to read in them.
    ToldStory::State files() const {
        ToldStory::State all;
        for (const auto& each : std::filesystem::recursive_directory_iterator(folder))
            all["file " + std::filesystem::relative(each.path(), folder).string()] =
                each.is_directory() ? "a folder" : read(relative(each.path(), folder).string());
        return all;
    }
    // Gives names that don't depend on the machine: the full path of the test's folder would
    // differ from one run to another.
    std::string place(const juce::File& file) const {
        const std::string name = file.getFullPathName().toStdString();
        if (file == juce::File::getSpecialLocation(juce::File::userDocumentsDirectory))
            return "the documents";
        return name == folder ? "the test's" : std::filesystem::relative(name, folder).string();
    }
    std::string place(t_pathid path) const {
        char name[PATH_NAME_SIZE] = "";
        // The order matters: path 0 never reaches the conversion, and a result other than 0 from
        // it counts as nowhere too.
        return path && !path_toabsolutesystempath(path, nullptr, name)
                   ? place(juce::File(juce::String::fromUTF8(name)))
                   : "nowhere";
    }
    // Id 0 stands for no folder given, which leaves the choice to the dialog.
    t_pathid start(const std::string& name) const {
        return name == "none" ? t_pathid(0) : id(name);
    }
    void say(const std::string& line) { told += line + "\n"; }

    // --- The hand

    // What a step has led to is heard of in these rounds, also when it opens another dialog.
    void settle(int rounds) {
        // settle(4) posts itself four times, and the last round, with 0, lets the timer go on.
        // Posted messages also run in the loop of a dialog that the step has opened, so the count
        // doesn't wait for that dialog to close.
        acting = rounds > 0;
        if (acting)
            juce::MessageManager::callAsync([this, rounds] { settle(rounds - 1); });
    }

    // Runs every 10 ms while ask waits. It takes at most one step per call, and none while the
    // last one is still settling or the dialog isn't ready.
    void timerCallback() override {
        if (acting)
            return;
        juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
        // With no steps left the branch is taken as well, so a dialog that nobody closes runs out
        // of patience too.
        if (steps.empty() || !dialog || !is_ready(*dialog, steps.front())) {
            // Without a window manager, another window may take the keys.
            if (!steps.empty() && dialog && patience % 100 == 0)
                if (auto* const field = find_within<juce::TextEditor>(*dialog))
                    field->grabKeyboardFocus();
            // Counts ticks, not time: 2000 of them at 10 ms are some 20 seconds. Then the dialogs
            // are cancelled, because the program's call would otherwise never return and the test
            // would hang. Ticks that return early for acting don't count.
            if (--patience <= 0) {
                ADD_FAILURE() << "the dialog stays" << (steps.empty() ? "" : ": " + steps[0][0]);
                steps.clear();
                juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
            }
            return;
        }
        patience = 2000;
        // Set here and not just in act, which runs later: a tick in between would take the next
        // step too early.
        acting = true;
        // Not in here: what opens another dialog would hold the clock.
        juce::MessageManager::callAsync(
            [this, step = steps.front(), dialog] { act(*dialog, step); });
        // The posted lambda holds its own copy of the step, so the queue can move on at once.
        steps.pop_front();
    }

    // A list that is still loading would show too few files. A button only has to be there, but
    // the other steps need the keys to go somewhere inside the dialog. If it has a text field and
    // no list, the focus must be in a text field, or typed letters would be lost.
    static bool is_ready(const juce::Component& dialog, const Words& step) {
        const juce::FileListComponent* const list = files_in(dialog);
        if (list && list->directoryContentsList.isStillLoading())
            return false;
        if (step[0] == "press")
            return find_button(dialog, step[1]) != nullptr;
        const juce::Component* const focused = juce::Component::getCurrentlyFocusedComponent();
        return focused && dialog.isParentOf(focused) &&
               (list || !find_within<juce::TextEditor>(dialog) ||
                dynamic_cast<const juce::TextEditor*>(focused));
    }

    // An empty text means the button that the key Return presses. Buttons that aren't visible are
    // passed over, and of several that match the first one counts.
    static juce::TextButton* find_button(const juce::Component& dialog, const std::string& text) {
        juce::TextButton* found = nullptr;
        each_within(dialog, [&](juce::Component& c) {
            auto* const button = dynamic_cast<juce::TextButton*>(&c);
            if (button && button->isVisible() &&
                (text.empty()
                     ? button->isRegisteredForShortcut(juce::KeyPress(juce::KeyPress::returnKey))
                     : button->getButtonText() == text.c_str()))
                found = found ? found : button;
        });
        return found;
    }

    void act(juce::Component& dialog, const Words& step) {
        // Comes before the step itself, because a step that opens another dialog may not return
        // until that one is closed.
        settle(4);
        juce::FileListComponent* const list = files_in(dialog);
        // The list is in the order the dialog shows, so the index doubles as the row. An unknown
        // name fails the test and gives -1.
        const auto row_of = [list](const std::string& name) {
            for (int i = 0; list && i < list->directoryContentsList.getNumFiles(); ++i)
                if (list->directoryContentsList.getFile(i).getFileName() == name.c_str())
                    return i;
            ADD_FAILURE() << "no file " << name;
            return -1;
        };
        // Goes in through the window's peer, as real keys do, so whatever has the focus gets them.
        const auto press = [&dialog](int code, juce::juce_wchar letter) {
            dialog.getPeer()->handleKeyPress(code, letter);
        };
        if (step[0] == "look") {
            look(dialog);
        } else if (step[0] == "clues") {
            each_within(dialog, [this](juce::Component& c) {
                if (const juce::var clue = c.getProperties()["frameclue"]; !clue.isVoid())
                    say("clue " + clue.toString().toStdString() + " at " +
                        c.getTitle().toStdString() + c.getName().toStdString());
            });
        } else if (step[0] == "press") {
            // The click is only posted here and takes effect in one of the rounds of settle.
            // is_ready has looked for the same button before the step was taken.
            find_button(dialog, step[1])->triggerClick();
        } else if (step[0] == "list") {
            list->grabKeyboardFocus();
        } else if (step[0] == "type") {
            for (const char letter : step[1])
                press(letter, (juce::juce_wchar)letter);
        } else if (step[0] == "key") {
            const juce::KeyPress key = juce::KeyPress::createFromDescription(step[1]);
            press(key.getKeyCode(), key == juce::KeyPress::deleteKey
                                        ? 127 // as the display tells it
                                        : key.getTextCharacter());
        } else if (step[0] == "double") {
            // The position is relative to the list, as the click is, and takes scrolling into
            // account.
            click(*list, list->getRowPosition(row_of(step[1]), true).getCentre(),
                  juce::ModifierKeys::leftButtonModifier, 2);
        } else if (step[0] == "select") {
            // The names end at the first empty word. The first name replaces what was selected and
            // later ones add to it: for "a.txt b.txt" both end up selected.
            for (size_t i = 1; !step[i].empty(); ++i)
                list->selectRow(row_of(step[i]), false, i == 1);
        } else {
            ADD_FAILURE() << "nobody can " << step[0];
        }
    }

    // Says the title first, then the folder with its files, then text fields, and the buttons last
    // in a single line.
    void look(const juce::Component& dialog) {
        // Asks the menus through a command: KERR_GENERIC from it is taken as the sign that they
        // serve texts now.
        say("'" + dialog.getName().toStdString() + "'" +
            (interface_process(jcommand_lookup(gensym("probeenable"))->id, nullptr) == KERR_GENERIC
                 ? ", menus are for texts"
                 : ""));
        if (auto* const browser = find_within<juce::FileBrowserComponent>(dialog)) {
            std::string all = "in " + place(browser->getRoot()) + ":";
            const juce::FileListComponent* const list = files_in(dialog);
            for (int i = 0; i < list->directoryContentsList.getNumFiles(); ++i) {
                const juce::File file = list->directoryContentsList.getFile(i);
                all += " " + file.getFileName().toStdString() + (file.isDirectory() ? "/" : "") +
                       (list->isRowSelected(i) ? "*" : "");
            }
            say(all);
        }
        std::string buttons;
        each_within(dialog, [&](juce::Component& c) {
            auto* const button = dynamic_cast<juce::TextButton*>(&c);
            auto* const field = dynamic_cast<juce::TextEditor*>(&c);
            // A missing outline is told only for buttons that sit directly in the dialog; those
            // inside the file browser or another part are left out of that check.
            if (button && button->isVisible())
                buttons += (buttons.empty() ? "" : ", ") + button->getButtonText().toStdString() +
                           (button->isEnabled() ? "" : " (off)") +
                           (button->hasFocusOutline() || button->getParentComponent() != &dialog
                                ? ""
                                : " without an outline");
            else if (field && !dynamic_cast<juce::ComboBox*>(field->getParentComponent()) &&
                     !dynamic_cast<juce::Label*>(field->getParentComponent()))
                say("types '" + field->getText().toStdString() + "'" +
                    (field->getHighlightedText().isEmpty() ? "" : " selected") +
                    (field->isReadOnly() ? " (can't)" : ""));
        });
        // Said after the walk, when the names of the buttons are complete.
        say(buttons + (find_within<juce::ResizableCornerComponent>(dialog) ? "; can grow" : ""));
    }

    // --- What the program asks

    template <class Call> long ask(Call call) {
        // So a story needs no "then" line for a dialog that is simply confirmed.
        if (steps.empty())
            steps.push_back(Words{"press", "", ""});
        patience = 2000;
        startTimer(10);
        // Blocks until the dialog is closed. The timer has to be started before, since nothing
        // after this line runs in the meantime.
        const long answer = call();
        stopTimer();
        handle_messages(1);
        // Steps left over when the call returns become part of the story's text, and the queue is
        // empty for the next dialog.
        for (const Words& step : std::exchange(steps, {}))
            say("nobody asked for: " + step[0] + " " + step[1]);
        return answer;
    }

    void open(const Words& w) {
        char name[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        const std::vector<uint32_t> types = types_of(w[1]);
        const long answer = ask([&] {
            return filedialog_open(name, &path, &type, types.data(), (long)types.size(),
                                   start(w[0]), nullptr, w[2].c_str());
        });
        // Answer 0 means that something was chosen; otherwise the name, type and path aren't told.
        say("answers " + std::to_string(answer) +
            (answer ? ""
                    : ", " + std::string(name) + " " + type_text(type) + " in " + place(path)));
    }

    void save(const Words& w) {
        char name[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        const std::vector<uint32_t> types = types_of(w[2]), chosen = types_of(w[3]);
        // The type goes both ways: in goes the one chosen before, or 0 without any, and out comes
        // the one chosen now.
        uint32_t type = chosen.empty() ? 0 : chosen[0];
        const long answer = ask([&] {
            return filedialog_save(name, &path, &type, types.data(), (long)types.size(),
                                   start(w[0]), w[1].c_str(), nullptr, nullptr, w[4] == "suffix");
        });
        say("answers " + std::to_string(answer) +
            (answer ? ""
                    : ", " + std::string(name) + " " + type_text(type) + " in " + place(path)));
    }

    void several(const Words& w) {
        _linklist* list = nullptr;
        const std::vector<uint32_t> types = types_of(w[1]);
        const long answer = ask([&] {
            // The words count by place: "files" has to be the third and "folders" the fourth, so a
            // line for folders alone needs another word in the third place.
            return filedialog_several(&list, start(w[0]), types.data(), (long)types.size(),
                                      w[2] == "files", w[3] == "folders");
        });
        // A missing list is told apart from an empty one, which adds no lines.
        say("answers " + std::to_string(answer) + (list ? "" : ", no list"));
        for (long i = 0; list && i < linklist_getsize(list); ++i) {
            const auto* const file = (const chosenfile*)linklist_getindex(list, i);
            say(std::string(file->name) + " " + type_text(file->type) + " in " + place(file->path));
        }
        // The list is the caller's to free, after its entries have been read.
        if (list)
            object_free(list);
    }

    void choose_folder(const Words& w) {
        t_pathid path = 0;
        const long answer = ask([&] { return filedialog_folder(&path, start(w[0])); });
        say("answers " + std::to_string(answer) + ", " + place(path));
    }

    void ask_text(const Words& w) {
        const char* typed = nullptr;
        // Starts ticked, so a story can show that the box was unticked.
        long ticked = 1;
        const long answer = ask([&] {
            return cocoa_utils_textdialog(w[0].c_str(), w[1].c_str(), nullptr, 0, &typed, &ticked);
        });
        say("answers " + std::to_string(answer) + ", '" + (typed ? typed : "nothing") +
            (ticked ? "', ticked" : "'"));
        // The text belongs to the caller and is freed only after it has been told.
        sysmem_freeptr((void*)typed);
    }

    // Filled at the back by "then" and taken from the front by the timer, so the steps run in the
    // order of the story.
    std::deque<Words> steps; // that wait for a dialog
    // Ticks left before the dialog is given up; ask and each step taken set it back to 2000.
    int patience = 0;
    bool acting = false; // since the last step
    std::string told;
};

} // namespace

TEST_F(FileDialogStories, Go) {
    if (!runs_on_display())
        return;
    tell("tests/ui/dialogs/stories/files.txt");
}

// A clock may open a second one, and the first is still there when that closes.
TEST_F(FileDialogStories, KeepTheMenusForTextsUntilTheLastIsClosed) {
    if (!runs_on_display())
        return;
    const auto for_texts = [] {
        return interface_process(jcommand_lookup(gensym("probeenable"))->id, nullptr) ==
               KERR_GENERIC;
    };
    const auto cancel = [] { juce::Component::getCurrentlyModalComponent()->exitModalState(0); };
    t_pathid path = 0;
    bool during = false;
    // Posted before the first dialog opens, so it runs in that dialog's loop and opens the second
    // from there.
    juce::MessageManager::callAsync([&] {
        // Has to be posted before the next line, which blocks until the second dialog is closed.
        juce::MessageManager::callAsync(cancel); // the second
        filedialog_folder(&path, 0);
        // The second is gone and the first still open here, so the menus must still be for texts.
        // The cancel that follows closes the first.
        during = for_texts();
        cancel();
    });
    filedialog_folder(&path, 0);
    EXPECT_TRUE(during);
    EXPECT_FALSE(for_texts());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

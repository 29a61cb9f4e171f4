// What clicks, keys, menus and commands do in the window of a project, whole: stories as in
// tests/view/support/viewstories.h, with these words more.
//
//     write song/media/kick.wav kick     a file; "lose" removes it or a folder
//     load song                          song/song.zubproj, and its window
//     front delete                       a key in the window that is watched
//     command projectviewmode            one of the project's; "command? name" says whether it can
//     message sortmode 1                 an attribute or a message of the project
//     drop loops/beat.wav 'kick.wav'     a file or a folder, where a window says so
//     carry kick.wav media 1             a row of the tree to that place of another one
//     flag kick.wav missing marked       what is known of a file; nothing else of it
//     link showparents                   in the text about the selected file
//     box size 30.                       a message to the box with the tree
//     place 80 90 250 200                of the window
//     pick a.wav b.txt                   what the next dialog for files gets; nothing: it is closed
//     lastly loops                       where files were added from the last time
#include "browser/search/filedatabase.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "packages/windows/ProjectViewComponent.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/painted/repaints.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/storedcases.h"
#include "tests/support/texts.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/view/support/viewstories.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/viewers/markup.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/menu.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <optional>
#include <sstream>
#include <utility>

namespace {

// Relative to the working directory, so the tests have to be started from the folder that holds
// "tests". SetUp looks for its fonts.conf in the same way.
const std::filesystem::path s_stories = "tests/packages/windows/stories";

// One test for each stored story. ViewStoryTest is the base that stories run on: act_otherwise
// adds the words for projects, and add_state adds what is known of the project to the record.
// TestFolder gives each story its own folder for files. A story has to say "load" before words
// that act on the project, since these use x as it is. Words that act are followed by turn(), so
// that what they set off has had time to happen; "pick" is the exception.
class ProjectWindowStories : public ViewStoryTest,
                             public TestFolder,
                             public testing::WithParamInterface<std::string> {
protected:
    // The environment comes first, before ViewStoryTest::SetUp, so that whatever the base starts
    // already finds both variables set.
    void SetUp() override {
        // For the process in which it runs: only the fonts that the project installs.
        setenv("FONTCONFIG_FILE",
               (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
        setenv("PAINTED", folder.c_str(), 1); // left out of what is shown
        ViewStoryTest::SetUp();
        load_external("panel");
        g_upcalls.zubdb_pathname_conform = zubdb_pathname_conform;
        fileformat_add(".wav"_sym, "WAVE"_sym, 0, ps_, "audiofile"_sym);
        fileformat_add(".txt"_sym, "TEXT"_sym, 0, ps_, "textfile"_sym);
        project_init();
        // Several stories may run in one process, and the class needs to be registered only once.
        // The path cache below is likewise built only if there is none.
        if (!class_findbyname("nobox"_sym, "filepreferences"_sym))
            filepreferences_initclass();
        project_setdefaultpath(id("home"), 0);
        if (!path_getcache())
            path_buildcache();
    }
    void TearDown() override {
        // Projects go first, while what ViewStoryTest set up for them is still there.
        project_free_open();
        project_clean_defaultpath(0);
        ViewStoryTest::TearDown();
    }

    // Lets things settle after a step: messages first, then the scheduler, then messages again for
    // what the scheduler's work has posted.
    static void turn() {
        handle_messages(30);
        // More than one round, since what runs in one may put something new in the queue.
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        handle_messages();
    }

    // --- The tree

    juce::TreeView* tree() const {
        // The tree is expected as the first child. If the window isn't shown, or another kind of
        // component comes first there, the result is null and carry says "isn't there".
        juce::Component* const shown = find("ProjectViewComponent");
        return shown ? dynamic_cast<juce::TreeView*>(shown->getChildComponent(0)) : nullptr;
    }
    // Looks depth first, beginning with the row itself, and compares only what follows the last
    // slash of the unique name: a row "song/media/kick.wav" is found as "kick.wav". A name without
    // a slash is compared whole. Of several rows with the same name, the first one wins.
    static juce::TreeViewItem* row(juce::TreeViewItem* in, const std::string& name) {
        if (in->getUniqueName().fromLastOccurrenceOf("/", false, false) == name.c_str())
            return in;
        for (int i = 0; i < in->getNumSubItems(); ++i)
            if (juce::TreeViewItem* const found = row(in->getSubItem(i), name))
                return found;
        return nullptr;
    }
    // Does what a drag with the mouse would, without a mouse: takes the description of the dragged
    // row, asks the goal whether it wants it, and drops it at the index among the goal's rows.
    // Each refusal is said and ends the attempt, so a story can show that something must not be
    // moved.
    void carry(const std::string& name, const std::string& to, int index) {
        juce::TreeView* const all = tree();
        juce::TreeViewItem* const dragged = all ? row(all->getRootItem(), name) : nullptr;
        juce::TreeViewItem* const goal = all ? row(all->getRootItem(), to) : nullptr;
        if (!dragged || !goal)
            return say("isn't there");
        const juce::DragAndDropTarget::SourceDetails drag(dragged->getDragSourceDescription(), all,
                                                          {});
        // A void description is how a row tells JUCE that it can't be dragged.
        if (drag.description.isVoid())
            return say("can't be dragged");
        if (!goal->isInterestedInDragSource(drag))
            return say("isn't wanted there");
        goal->itemDropped(drag, index);
    }
    void flag(const std::string& name, std::istringstream& words) const {
        for (const auto& [lower, each] : x->parts->byname)
            if (each->name->name == name) {
                // All five are cleared first, so that the words give the whole state: "flag
                // kick.wav missing marked" leaves missing and marked true and the other three
                // false, whatever they were before.
                each->marked = each->missing = each->localchanged = each->local = each->toplevel =
                    false;
                // A word that is none of the four named here counts as local, a misspelt one too.
                for (std::string word; words >> word;)
                    (word == "marked"     ? each->marked
                     : word == "missing"  ? each->missing
                     : word == "changed"  ? each->localchanged
                     : word == "toplevel" ? each->toplevel
                                          : each->local) = true;
            }
        project_view_update(x);
    }

    // --- Dialogs

    static juce::Button* find_default(const juce::Component& in) {
        // Depth first: the button that the return key would press, which is the one that accepts
        // the dialog. Null if there is none.
        for (juce::Component* const child : in.getChildren()) {
            auto* const button = dynamic_cast<juce::Button*>(child);
            if (button &&
                button->isRegisteredForShortcut(juce::KeyPress(juce::KeyPress::returnKey)))
                return button;
            if (juce::Button* const found = find_default(*child))
                return found;
        }
        return nullptr;
    }
    // Polls with a timer, as the dialog runs its own modal loop while the command that opened it
    // hasn't returned. Each round does one step and calls this again until the dialog is answered:
    // wait for the list, select the files, wait for the button, then click. A name that never
    // appears in the list keeps it waiting, so files have to be written before the dialog opens.
    void await_dialog() {
        juce::Timer::callAfterDelay(10, [this] {
            if (!picked)
                return;
            juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
            auto* const list = dialog ? find_within<juce::FileListComponent>(*dialog) : nullptr;
            // No dialog yet, another kind of dialog, or a folder still being read: try again in 10
            // milliseconds.
            if (!list || list->directoryContentsList.isStillLoading())
                return await_dialog();
            const juce::DirectoryContentsList& files = list->directoryContentsList;
            if (!chosen) {
                // Said once for each pick, though this part may run for many rounds.
                if (!std::exchange(asked, true))
                    say("asks for files in " +
                        masked(files.getDirectory().getFullPathName().toStdString()));
                std::istringstream words(*picked);
                for (std::string word; words >> word;)
                    for (int i = 0; i < files.getNumFiles(); ++i)
                        if (files.getFile(i).getFileName() == word.c_str()) {
                            // The first match replaces whatever was selected, the later ones are
                            // added: with "pick a.wav b.txt" both rows end up selected.
                            list->selectRow(i, false, !chosen);
                            chosen = true;
                        }
                // Even after a match it goes round once more, which gives the dialog time to
                // enable its button. An empty pick doesn't wait: nothing is chosen, and the dialog
                // is closed below.
                if (!picked->empty()) // it may not have read the folder yet
                    return await_dialog();
            }
            juce::Button* const button = find_default(*dialog);
            if (chosen && button && !button->isEnabled()) {
                chosen = false; // it has read the folder again
                return await_dialog();
            }
            // Ends the pick before the dialog is answered. From here on a dialog needs a new
            // "pick".
            picked.reset();
            if (chosen && button)
                button->triggerClick();
            else
                dialog->exitModalState(0);
        });
    }

    // Paths that differ between machines and runs become "~" and "home". The test's folder has to
    // go first: if it lies below the home folder, replacing that one first would change the
    // beginning of its path, and it would no longer be found. HOME must be set.
    std::string masked(std::string text) const {
        return replaced(replaced(text, folder.string(), "~"), getenv("HOME"), "home");
    }

    // Returns false only for a verb that it doesn't know. One that can't be done is said, as
    // "isn't there", and still counts as handled.
    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        // Cuts at the first blank only: "song/a.txt two words" gives "song/a.txt" and "two words".
        // Without a blank, all of it is first and more is empty.
        const size_t blank = rest.find(' ');
        const std::string first = rest.substr(0, blank);
        const std::string more = blank == rest.npos ? "" : rest.substr(blank + 1);
        if (verb == "write") {
            write(first, more);
        } else if (verb == "lose") {
            std::filesystem::remove_all(folder / first);
        } else if (verb == "load") {
            x = project_load((first + ".zubproj").c_str(), id(first));
            EXPECT_TRUE(x);
            project_read_needs(x, 0);
        } else if (verb == "front") {
            juce::Component* const shown = find("ProjectViewComponent");
            if (!shown)
                return say("isn't there"), true;
            // Given to the component directly, so it doesn't depend on which window has the focus.
            shown->keyPressed(juce::KeyPress::createFromDescription(rest));
        } else if (verb == "command") {
            atom result{};
            object_method_typed(x, gensym(rest.c_str()), 0, nullptr, &result);
        } else if (verb == "command?") {
            // Only a state above 0 counts as ticked, so a command for which nothing is filled in
            // stays unticked.
            long ticked = -1;
            const long can = object_commandenabled(x, gensym(rest.c_str()));
            jmenu_command_getstate(gensym(rest.c_str()), &ticked);
            say(std::string(can ? "can" : "can't") + (ticked > 0 ? ", ticked" : ""));
        } else if (verb == "message") {
            std::vector<atom> atoms = atoms_from_text(rest);
            symbol* const name = atom_getsym(atoms.data());
            // An attribute of that name goes before a message. It takes all atoms after the name
            // as its value; a message gets just the first of them, as text, or "" if there is
            // none.
            if (object_attr_get(x, name))
                object_attr_setvalueof(x, name, (long)atoms.size() - 1, atoms.data() + 1);
            else
                object_method(x, name, atoms.size() > 1 ? atom_getsym(&atoms[1])->name : "");
            if (project_isopen(x))
                project_view_update(x);
        } else if (verb == "carry") {
            std::istringstream words(rest);
            std::string to;
            int index = 0;
            std::string name;
            words >> name >> to >> index;
            carry(name, to, index);
        } else if (verb == "flag") {
            std::istringstream words(more);
            flag(first, words);
        } else if (verb == "link") {
            object_method(x->detailsbox, "action"_sym, rest.c_str());
        } else if (verb == "box") {
            std::vector<atom> atoms = atoms_from_text(rest);
            // The first atom is the message, the rest are its arguments: "size 30." sends size
            // with one float.
            object_method_typed(x->projectview, atom_getsym(atoms.data()), (long)atoms.size() - 1,
                                atoms.data() + 1, nullptr);
        } else if (verb == "place") {
            std::vector<atom> atoms = atoms_from_text(rest);
            object_attr_setvalueof(jpatcher_get_firstview(x->projectwindow), "rect"_sym,
                                   (long)atoms.size(), atoms.data());
        } else if (verb == "pick") {
            // With nothing after "pick" this is an empty string, not an empty optional:
            // await_dialog then closes the dialog instead of giving up.
            picked = rest;
            asked = chosen = false;
            await_dialog();
            // Without turn(): the dialog is opened only by a later step of the story, and the
            // timer waits for it.
            return true;
        } else if (verb == "lastly") {
            fileutils_savedialogpath(filetype("pspa"), id(rest), 0);
        } else if (verb == "drop") {
            juce::Point<int> place;
            // The words find the place to drop on; the quotes around them only let them contain
            // blanks.
            juce::Component* const over = find_text(juce::String(more).unquoted(), place);
            if (!over)
                return say("isn't there"), true;
            juce::ComponentPeer::DragInfo info;
            info.files.add((folder / first).string());
            info.position = over->getPeer()->globalToLocal(place);
            say(over->getPeer()->handleDragMove(info) ? "can be dropped" : "can't be dropped");
            // The drop follows whatever the move has answered, so the record also shows what a
            // refused one does.
            over->getPeer()->handleDragDrop(info);
        } else {
            return false;
        }
        turn();
        return true;
    }

    // Adds the project's side of the state to the record. Files, recent projects and the view are
    // noted at any time; the rest needs a project whose window is open.
    void add_state(flatrecord& all) const override {
        all["files"] = listing();
        all["recent projects"] = recent();
        if (juce::Component* const shown = find("ProjectViewComponent")) {
            std::vector<ShownComponent> parts = shown_in(*shown);
            mark_stale(*shown, parts);
            have_seen(*shown, parts);
            for (const ShownComponent& each : parts)
                if (each.isStale)
                    all["stale"] += each.line.trim().toStdString() + " ";
        }
        if (!x || !project_isopen(x))
            return;
        _dictionary* const d = project_serialize(x);
        // Dates would differ with every run, and no record would match the stored one.
        for (const char* const dated :
             {"creationdate", "modificationdate", "contents", "viewrect", "tags"})
            dictionary_deleteentry(d, gensym(dated));
        // The text has to be made before the dictionary is freed.
        all["project"] = masked(json(d));
        object_free(d);
        // The kind comes first, then a word for each thing that holds: a file that isn't explicit
        // and is missing reads as its kind and " needed missing".
        for (const auto& [lower, each] : x->parts->byname)
            all["item:" + std::string(each->name->name)] =
                each->kind + std::string(each->isexplicit ? "" : " needed") +
                (each->local ? " local" : "") + (each->missing ? " missing" : "") +
                (each->toplevel ? " toplevel" : "") + (each->marked ? " marked" : "") +
                (each->localchanged ? " changed" : "") + (each->document ? " open" : "");
        if (const auto* const box = (_markup*)x->detailsbox)
            all["details"] = box->text ? masked(box->text) : "";
        for (const auto& [name, box] : {std::pair("tree", x->projectview),
                                        {"divider", x->dividerbox},
                                        {"details", x->detailsbox}})
            if (void* const view =
                    x->projectwindow ? jpatcher_get_firstview(x->projectwindow) : nullptr) {
                _rect r{};
                jbox_get_rect_for_view(box, view, &r);
                // Fractions are cut off: a box at 0, 0 with a size of 200.5 by 300 reads "0 0 200
                // 300". A hidden box gives no numbers, even if it still has a rectangle.
                all[std::string("place:") + name] =
                    jbox_get_hidden(box)
                        ? "hidden"
                        : std::to_string((long)r.x) + " " + std::to_string((long)r.y) + " " +
                              std::to_string((long)r.width) + " " + std::to_string((long)r.height);
            }
    }

    // In the order of the list, with paths masked. The array of names belongs to the caller and is
    // freed here.
    std::string recent() const {
        long count = 0;
        atom* names = nullptr;
        recent_project_getlist(&count, &names);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += masked(atom_getsym(names + i)->name) + " ";
        sysmem_freeptr(names);
        return all;
    }

    // Null until "load"; add_state copes with that.
    _project* x = nullptr;
    // Has a value only from "pick" until the dialog is answered. That is also what keeps
    // await_dialog going.
    std::optional<std::string> picked; // in the next dialog for files
    bool asked = false;                // it is open
    bool chosen = false;               // there
};

} // namespace

TEST_P(ProjectWindowStories, EndAsTheyDid) {
    // Without a display the story isn't told, and the test passes.
    if (runs_on_display())
        tell((s_stories / (GetParam() + ".txt")).string());
}

// The name of a story's file, without ".txt", becomes the name of its test, so GoogleTest wants it
// unique and made of letters, digits and underscores only.
INSTANTIATE_TEST_SUITE_P(, ProjectWindowStories, testing::ValuesIn(stored_cases(s_stories)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What clicks, keys, menus and commands do in the window of a project, whole: stories as in
// tests/view/support/viewstories.h, with these words more.
//
//     write song/media/kick.wav kick     a file; "erase" removes it or a folder
//     load song                          song/song.zubproj, and its window
//     front delete                       a key in the window that is watched
//     command projectviewmode            one of the project's; "command? name" says whether it can
//     message sortmode 1                 an attribute or a message of the project
//     drop loops/beat.wav 'kick.wav'     a file or a folder, where a window says so
#include "browser/search/filedatabase.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "packages/windows/ProjectViewComponent.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/texts.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/viewstories.h"
#include "ui/viewers/markup.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

namespace {

class ProjectWindowStories : public ViewStoryTest, public TestFolder {
protected:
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
        project_setdefaultpath(id("home"), 0);
        if (!path_getcache())
            path_buildcache();
    }
    void TearDown() override {
        project_free_open();
        project_clean_defaultpath(0);
        ViewStoryTest::TearDown();
    }

    static void turn() {
        handle_messages(30);
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        handle_messages();
    }

    std::string masked(std::string text) const { return replaced(text, folder.string(), "~"); }

    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        const size_t blank = rest.find(' ');
        const std::string first = rest.substr(0, blank);
        const std::string more = blank == rest.npos ? "" : rest.substr(blank + 1);
        if (verb == "write") {
            write(first, more);
        } else if (verb == "erase") {
            std::filesystem::remove_all(folder / first);
        } else if (verb == "load") {
            x = project_load((first + ".zubproj").c_str(), id(first));
            EXPECT_TRUE(x);
            project_read_needs(x, 0);
        } else if (verb == "front") {
            juce::Component* const shown = find("ProjectViewComponent");
            if (!shown)
                return say("isn't there"), true;
            shown->keyPressed(juce::KeyPress::createFromDescription(rest));
        } else if (verb == "command") {
            atom result{};
            object_method_typed(x, gensym(rest.c_str()), 0, nullptr, &result);
        } else if (verb == "command?") {
            long ticked = -1;
            const long can = object_commandenabled(x, gensym(rest.c_str()));
            jmenu_command_getstate(gensym(rest.c_str()), &ticked);
            say(std::string(can ? "can" : "can't") + (ticked > 0 ? ", ticked" : ""));
        } else if (verb == "message") {
            std::vector<atom> atoms = atoms_from_text(rest);
            symbol* const name = atom_getsym(atoms.data());
            if (object_attr_get(x, name))
                object_attr_setvalueof(x, name, (long)atoms.size() - 1, atoms.data() + 1);
            else
                object_method(x, name, atoms.size() > 1 ? atom_getsym(&atoms[1])->name : "");
            if (project_isopen(x))
                project_view_update(x);
        } else if (verb == "drop") {
            juce::Point<int> place;
            juce::Component* const over = find_text(juce::String(more).unquoted(), place);
            if (!over)
                return say("isn't there"), true;
            juce::ComponentPeer::DragInfo info;
            info.files.add((folder / first).string());
            info.position = over->getPeer()->globalToLocal(place);
            say(over->getPeer()->handleDragMove(info) ? "can be dropped" : "can't be dropped");
            over->getPeer()->handleDragDrop(info);
        } else {
            return false;
        }
        turn();
        return true;
    }

    void add_state(flatrecord& all) const override {
        all["files"] = listing();
        if (!x || !project_isopen(x))
            return;
        _dictionary* const d = project_serialize(x);
        for (const char* const dated :
             {"creationdate", "modificationdate", "contents", "viewrect", "tags"})
            dictionary_deleteentry(d, gensym(dated));
        all["project"] = masked(json(d));
        object_free(d);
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
                all[std::string("place:") + name] =
                    jbox_get_hidden(box)
                        ? "hidden"
                        : std::to_string((long)r.x) + " " + std::to_string((long)r.y) + " " +
                              std::to_string((long)r.width) + " " + std::to_string((long)r.height);
            }
    }

    _project* x = nullptr;
};

} // namespace

TEST_F(ProjectWindowStories, EndAsTheyDid) {
    if (runs_on_display())
        tell("tests/packages/windows/stories/project.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

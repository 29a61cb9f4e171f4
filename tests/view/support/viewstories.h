// Stories of patchers in windows, each line with all that came of it: what the file of the patcher
// says differently, what the view knows of itself, which commands it can do, what it told, how the
// canvas looks and what of it was painted anew.
//
//     click 20 15 shift
//       heard a mousedown 10 5 18
//       told selectedboxes
//       selectedboxes: a
//       can copy cut
//
// In stories of patchers "not painted anew" stands behind a component whose drawing has changed
// though nobody asked for that. Handles come so with their layer; of others one would go on seeing
// the old drawing, which is a fault. So is "still looks as before", with the place.
//
// The lines without a blank in front are read, those below them compared. With ZUB_STORE_ANEW in
// the environment these are written anew: read them before they are committed. Places are those of
// the canvas. A line of a component is explained in tests/painted/README.md.
//
//     patcher {...}              in a window of its own, the others close
//     again                      the same patcher, as it was at first
//     click 20 15 double         also right, middle, shift, ctrl, alt
//     press, drag, release, move likewise
//     rest 20 15                 until the button appears that boxes have
//     wheel 20 15 0 -1 ctrl      how far across and down
//     choose 'Delete'            from the menu or the dialog that the next line opens; without a
//                                name: nothing
//     on 'Lock'                  a click where a window says so; also "right", "double", or just
//                                "move" behind it
//     key ctrl+A                 or with a letter: key a
//     type some words            or ' some words'
//     do align_left 1            a command, or any message to the view
//     call begineditbox @a       what only code can send: whole numbers, names and boxes
//     set zoomfactor 0.5         an attribute of the view
//     tell a hidden 1            a message or an attribute of a box, "patcher" or "a:0-b:1"
//     erase a                    as a script does, in the middle of anything
//     document pack {...}        what the reference says of a class
//     prefer assistance 1        a preference
//     pause 300                  at least so many milliseconds: only then it is said what the step
//                                before has led to
//     magnify                    shows the magnifier, or hides it
//     in FoldButton click 5 5    there, in pixels; also "wheel 5 5 0 -1" as above, and "point",
//                                which brings the display's pointer
//     away                       and takes it off all windows
//     trouble a some words       an error of this box, above the patcher
//     trace 1                    switches "Trace Messages" on
//     clue                       shows the window of clues
//     watch SidebarComponent     what is compared from here on: the first part of this class, or
//                                the window with this title
//     window                     what else is shown, as soon as there is something
//     nature FoldButton          how it takes the mouse and the keys, its cursor and its window
//     inside p                   goes on in the window of this subpatcher, which opens
//     beside                     in another window of the same patcher
//     outside                    in the first one again; the file is always that of the whole
#pragma once

#include "tests/browser/support/fileindex.h"
#include "tests/support/listener.h"
#include "tests/view/support/view.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class ViewStoryTest : public ViewTest {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    void tell(const std::string& file);

protected:
    using flatrecord = std::map<std::string, std::string>; // "a.hidden" is "1"

    // For stories of other windows. False when there is no such word.
    virtual bool act_otherwise(const std::string&, const std::string&) { return false; }
    virtual void add_state(flatrecord&) const {}                  // that is compared, too
    virtual bool tells(const std::string&) const { return true; } // what objects posted

    juce::Component* find(const juce::String& words) const;
    void send_mouse(juce::Point<int> onScreen, const std::vector<int>& states);
    void say(const std::string& line) { result += "  " + line + "\n"; }
    void act(const std::string& line);
    juce::Component& window() const;

    _jpatcher* p = nullptr;
    _patcherview* view = nullptr;
    std::string result;
    std::optional<juce::String> choice; // in the next menu
    juce::String watched = "PatcherComponent";
    // Chooses from an open menu or dialog: false when it can't be.
    virtual bool choose_from(juce::Component& open, const juce::String& wanted);

private:
    class Repaints;

    void open(const std::string& json);
    void close();
    void work_in(_patcherview* other);
    bool is_there(const _patcherview* shown) const;
    void look_after_windows();
    void use_mouse(const std::string& how, double x, double y, const std::string& keys,
                   const juce::Component* in = nullptr);                // else on the canvas
    void turn_wheel(juce::Point<int> onScreen, const std::string& how); // "0 -1 ctrl"
    void press_key(const juce::KeyPress& key);
    enum How { asMessage, asAttribute, asCode };
    void send(void* x, const std::string& message, How how);
    void say_window();
    void await_menu();
    void settle();
    void report();

    flatrecord state() const;
    void add_other_windows(_jpatcher* shown, const std::string& in, flatrecord& all) const;
    std::string text_of(void* x, symbol* attribute) const;
    std::string name_of(void* x) const;
    void* named(const std::string& name) const; // "patcher", "a", "a:0-b:1"

    _jpatcher* document = nullptr;                      // that was opened; "p" may be inside
    symbol *documentid = nullptr, *patcherid = nullptr; // tell whether they are there still
    std::string record;                                 // of the patcher
    flatrecord usual, opened, last;
    std::vector<juce::String> openedlooks, looks;
    bool isNew = false; // the window: all of it is painted
    std::unique_ptr<Listener> listener;
    std::unique_ptr<FileIndex> reference; // once a class is documented
    std::map<std::string, int> told;
    juce::RectangleList<int> repainted;
    bool resting = false; // the mouse, on a box
    bool pauses = false;  // after this step
    long (*lookup)(symbol*, symbol*, const char**) = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

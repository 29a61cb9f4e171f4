// Loaded into the whole program, it takes the steps of a case (README.md), and compares what is
// shown with what stands there.
#include "tests/painted/classes.h"
#include "tests/painted/components.h"
#include "tests/painted/index.h"
#include "tests/painted/repaints.h"
#include "tests/painted/values.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/loader.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <map>

namespace {

// What turns `from` into `to`: tells of lines that only one of them has, in order.
template <class Before, class After>
void compare(const juce::StringArray& from, const juce::StringArray& to, Before gone, After added) {
    // One row and one column more than there are lines: they stay 0, so the last line can look at
    // i + 1 and j + 1 like the others.
    const int rows = from.size() + 1, columns = to.size() + 1;
    std::vector<int> common((size_t)(rows * columns)); // lines of the rests
    const auto at = [&](int i, int j) -> int& { return common[(size_t)(i * columns + j)]; };
    // Filled from the end: at(i, j) is the number of lines that the rests from i and from j have
    // in common, in order.
    for (int i = from.size(); --i >= 0;)
        for (int j = to.size(); --j >= 0;)
            at(i, j) =
                from[i] == to[j] ? at(i + 1, j + 1) + 1 : std::max(at(i + 1, j), at(i, j + 1));
    // Equal lines pass in silence. Otherwise the line goes whose loss keeps more in common, and on
    // a tie the old one, so removals come before additions. From A B C to A X C, both ways keep C
    // after A: B is told as gone, then X as added, and C passes.
    for (int i = 0, j = 0; i < from.size() || j < to.size();)
        if (i < from.size() && j < to.size() && from[i] == to[j])
            ++i, ++j;
        else if (j == to.size() || (i < from.size() && at(i + 1, j) >= at(i, j + 1)))
            gone(i++);
        else
            added(j++);
}

// An unindented line of the case file, with the lines indented by four spaces that follow it.
struct Step {
    juce::String text;
    juce::StringArray stored; // below it
};

// Works through the steps on a timer of the message thread. Each tick waits until the windows
// rest, then tries the next step with take(), which may refuse and is asked again at a later tick.
// Steps that act on the program post their work through later(). Looks and values compare what
// they see with the stored lines and replace them, and finish() writes all of it back.
class Painter : private juce::Timer {
public:
    explicit Painter(const juce::File& whatToDo) : folder(whatToDo) {
        // Indented lines go to the step before them, so a case has to begin with an unindented
        // one. Empty lines are dropped and don't come back when finish() writes the case.
        for (const juce::String& line :
             juce::StringArray::fromLines(folder.getChildFile("case").loadFileAsString()))
            if (line.startsWith("    "))
                steps.back().stored.add(line.substring(4));
            else if (line.isNotEmpty())
                steps.push_back({line, {}});
        if (!steps.empty() && steps[0].text == "index") // before there is a window
            make_index();
        startTimer(tick);
    }

private:
    // At 30 milliseconds, a patience of 400 ticks is at least 12 seconds, and a rest of 100 at
    // least 3.
    static constexpr int tick = 30; // milliseconds
    // In ticks: while the machine is busy, they take longer, as all does.
    static constexpr int patience = 400, rest = 100;

    const juce::File folder;
    // If the variable is set, whatever its value, a look takes a difference as soon as it has
    // rested, without waiting for patience to run out.
    const bool anew = getenv("ZUB_STORE_ANEW") != nullptr;
    std::vector<Step> steps;
    size_t next = 0;
    // Ticks since the last step was taken, without those spent busy. All waiting is measured by
    // it.
    int waited = 0; // for the step
    // Where the last pointing step aimed. A step without words points there again, and a search
    // for text compares with it to see whether the text has stopped moving.
    juce::Point<int> found;
    juce::String before; // the layout of all windows
    int calm = 0;        // so often the same
    // What the last try of a look saw. It is kept across ticks so that look() can tell how long
    // the lines have been the same.
    juce::StringArray last;
    int since = 0;                                  // was that seen first
    std::map<juce::String, juce::StringArray> seen; // by words and title
    juce::String differences;
    // True from later() until the posted work begins, so that no step overtakes the one before it.
    bool busy = false;

    // Empty if the step is one word. Trimmed, so what is typed neither begins nor ends with a
    // space.
    juce::String rest_of(const juce::String& step) const {
        return step.fromFirstOccurrenceOf(" ", false, false).trim();
    }

    void timerCallback() override {
        if (!next && !waited)
            juce::Desktop::setMousePosition({5000, 5000}); // the last corner, or it would hover
        if (busy)
            return;
        if (++waited % 50 == 0) // who waits for the log sees that it goes on
            std::cerr << "painted: waits" << std::endl;
        // Looks are tried at each tick, as they have their own rule for when things have settled.
        // Others wait until the windows rest, but no longer than patience. The end of the case
        // waits in the same way.
        const bool looks = next < steps.size() && steps[next].text.startsWith("look");
        if (!looks && !rests() && waited < patience)
            return;
        if (next == steps.size())
            return finish();
        // The steps don't grow after the constructor, so this still refers to the step just taken
        // when next has moved on.
        const Step& step = steps[next];
        if (take(step)) {
            ++next;
            waited = calm = 0;
            std::cerr << "painted: " << step.text << std::endl;
        } else if (waited > 2 * patience) {
            // After more than 800 ticks the run gives up and leaves out the steps that follow. A
            // look with a window never gets here, as it takes what it sees at 800.
            differences << step.text << ": there is nothing to do this with, in";
            for (const juce::Component* const window : shown_windows())
                differences << " '" << window->getName() << "'";
            differences << "\n";
            finish();
        }
    }

    // All that the last step brought about has come, as far as no clock is awaited: nothing changes
    // while the program handles its events some times.
    bool rests() {
        constexpr int enough = 5;
        juce::String layout;
        for (const juce::Component* const window : shown_windows())
            layout << layout_of(*window) << '\n';
        // Each call compares with the call before and counts the equal ones in a row. One change
        // or a running animation sets the count back to 0, so at five it has been quiet for five
        // ticks.
        calm = layout == std::exchange(before, layout) &&
                       !juce::Desktop::getInstance().getAnimator().isAnimating()
                   ? calm + 1
                   : 0;
        return calm >= enough;
    }

    // Writes the case with the stored lines as they now are: steps that weren't reached keep
    // theirs. The file of differences is written even when it is empty, and the last line goes to
    // the log only after both files.
    void finish() {
        stopTimer();
        juce::String text;
        for (const Step& step : steps) {
            text << step.text << "\n";
            for (const juce::String& line : step.stored)
                text << "    " << line << "\n";
        }
        folder.getChildFile("case").replaceWithText(text, false, false, "\n");
        folder.getChildFile("differences").replaceWithText(differences, false, false, "\n");
        std::cerr << "painted: end" << std::endl;
    }

    // --- Steps: false as long as one can't be taken

    bool take(const Step& step) {
        const juce::String command = step.text.upToFirstOccurrenceOf(" ", false, false);
        const juce::String words = rest_of(step.text);
        if (command == "look")
            return look(words);
        if (command == "values")
            return tell_values(words);
        // The constructor has done this where it is the first step, so here it only passes.
        if (command == "index")
            return true;
        if (command == "classes")
            return folder.getChildFile("classes").replaceWithText(all_classes(), false, false,
                                                                  "\n");
        if (command == "open")
            return open(words);
        if (command == "tell")
            return tell(words);
        if (command == "key" || command == "type")
            return type(command, words);
        // Also gets words that are no command. point() refuses them, so the run ends with a note
        // in the differences.
        return point(command, words);
    }

    // Refused until the path is resolved, which gives 0, and dropload accepts the file.
    bool open(const juce::String& name) {
        t_pathid place = 0;
        char file[PATH_NAME_SIZE];
        const juce::String path = folder.getChildFile(name + ".zubpat").getFullPathName();
        return !path_frompathname(path.toRawUTF8(), &place, file) && dropload(file, place);
    }

    // The first word names a symbol, and what is bound to it gets the message. As long as nothing
    // is bound, the step is tried again.
    bool tell(const juce::String& words) {
        void* const x = gensym(words.upToFirstOccurrenceOf(" ", false, false).toRawUTF8())->thing;
        long count = 0;
        atom* atoms = nullptr;
        if (!x || atom_setparse(&count, &atoms, rest_of(words).toRawUTF8()) || !count)
            return false;
        later([=] {
            // The first atom is the message, the others are its arguments: "size 3 4" makes three
            // atoms, so size is sent with two, from atoms + 1. The posted work owns the atoms and
            // frees them only after the message.
            typedmess(x, atom_getsym(atoms), (short)(count - 1), atoms + 1);
            sysmem_freeptr(atoms);
        });
        return true;
    }

    // A dialog may stay open in there.
    void later(std::function<void()> work) {
        busy = true;
        // The step counts as taken before its work runs. busy is cleared before the work and not
        // after it: if a dialog keeps the work from returning, the timer still has to take the
        // steps that answer the dialog.
        juce::MessageManager::callAsync([this, work = std::move(work)] {
            busy = false;
            work();
        });
    }

    bool type(const juce::String& command, const juce::String& words) {
        const std::vector<juce::Component*> windows = shown_windows();
        juce::ComponentPeer* const peer = windows.empty() ? nullptr : windows[0]->getPeer();
        // The display gives a dialog the keys some time after it is shown.
        const juce::Component* const focused = juce::Component::getCurrentlyFocusedComponent();
        // Keys for an alert wait until the focus is inside it, but only for the first 100 ticks.
        // After that they are sent anyway.
        if (!peer || (dynamic_cast<juce::AlertWindow*>(windows[0]) && waited < rest &&
                      !(focused && windows[0]->isParentOf(focused))))
            return false;
        later([=] {
            const auto press = [=](const juce::KeyPress& key) {
                // A key may close the window, so the peer is checked before each one. The
                // modifiers are also set globally, for code that asks there and not the key, and
                // are cleared again so that they don't stick to the next event.
                if (juce::ComponentPeer::isValidPeer(peer)) {
                    juce::ModifierKeys::currentModifiers = key.getModifiers();
                    peer->handleKeyPress(key);
                    juce::ModifierKeys::currentModifiers = {};
                }
            };
            if (command == "key")
                return press(juce::KeyPress::createFromDescription(words));
            // One press for each character, which serves both as key code and as text.
            for (auto c = words.getCharPointer(); !c.isEmpty();) {
                const juce::juce_wchar letter = c.getAndAdvance();
                press(juce::KeyPress((int)letter, {}, letter));
            }
        });
        return true;
    }

    // Words in quotes are a text to look for, two numbers a place in the front window, and no
    // words the last place.
    bool point(const juce::String& command, const juce::String& words) {
        const std::vector<juce::Component*> windows = shown_windows();
        if (windows.empty())
            return false;
        juce::Component* window = windows[0];
        juce::Point<int> place = found;
        if (words.startsWithChar('\'')) {
            window = find_text(words.unquoted(), place);
            // The first sighting only notes the place and refuses. The step is taken once a later
            // tick finds the text where it was noted.
            if (!window || place != std::exchange(found, place))
                return false; // it may still move
        } else if (words.isNotEmpty()) {
            const auto numbers = juce::StringArray::fromTokens(words, false);
            // Negative numbers count from the right or lower edge: in a window 300 wide, -10 is
            // 290.
            const auto from_edge = [](int number, int size) {
                return number < 0 ? size + number : number;
            };
            place = window->localPointToGlobal(
                juce::Point<int>(from_edge(numbers[0].getIntValue(), window->getWidth()),
                                 from_edge(numbers[1].getIntValue(), window->getHeight())));
            found = place;
        }
        const int button = command == "rightclick" ? juce::ModifierKeys::rightButtonModifier
                                                   : juce::ModifierKeys::leftButtonModifier;
        // The buttons held at each event. The leading 0 brings the pointer there before anything
        // is pressed. "press" leaves the button down until a later "release", which like "hover"
        // is a single event without buttons.
        std::vector<int> states{0};
        if (command == "press")
            states = {0, button};
        else if (command == "doubleclick")
            states = {0, button, 0, button, 0};
        else if (command.endsWith("click"))
            states = {0, button, 0};
        else if (command != "hover" && command != "release")
            return false;
        later([=] {
            // Only a plain click tries menu entries first. If there is none under the pointer, it
            // is sent as mouse events like the others.
            if (command != "click" || !choose(*window, place))
                send(window->getPeer(), place, states);
        });
        return true;
    }

    // Menus follow the display's own pointer: their entries are pressed as by who reads them aloud.
    static bool choose(juce::Component& window, juce::Point<int> place) {
        juce::Component* const under = window.getComponentAt(window.getLocalPoint(nullptr, place));
        juce::AccessibilityHandler* const entry =
            under ? under->getAccessibilityHandler() : nullptr;
        // Showing a menu is tried first, for entries that open another. One without that action
        // returns false and is pressed. False for all that is no menu entry.
        return entry && entry->getRole() == juce::AccessibilityRole::menuItem &&
               (entry->getActions().invoke(juce::AccessibilityActionType::showMenu) ||
                entry->getActions().invoke(juce::AccessibilityActionType::press));
    }

    static void send(juce::ComponentPeer* peer, juce::Point<int> place,
                     const std::vector<int>& states) {
        // Ahead of the clock, to which the framework compares: see tests/ui/support/hand.h.
        static juce::int64 now = juce::Time::currentTimeMillis() + 3'600'000;
        // A second between two gestures keeps two click steps from counting as a double click.
        // Within one gesture the events are 20 milliseconds apart, so the presses of "doubleclick"
        // are 40 apart and do count.
        now += 1000;
        for (const int buttons : states) {
            // An event may close the window while others are still to come.
            if (!juce::ComponentPeer::isValidPeer(peer))
                return;
            juce::ModifierKeys::currentModifiers = juce::ModifierKeys(buttons);
            peer->handleMouseEvent(juce::MouseInputSource::mouse,
                                   peer->globalToLocal(place.toFloat()),
                                   juce::ModifierKeys(buttons), 0, 0, now += 20);
            juce::ModifierKeys::currentModifiers = {};
        }
    }

    // --- Looks

    static juce::Component* find(const juce::String& words) {
        const std::vector<juce::Component*> windows = shown_windows();
        for (juce::Component* const window : windows)
            if (words.isEmpty() || window->getName().contains(words))
                return window;
        for (juce::Component* const window : windows)
            if (juce::Component* const part = find_kind(*window, words))
                return part;
        return nullptr;
    }

    // Refuses until the lines match the stored ones or have settled. What differs is then reported
    // and stored in their place, and the lines become what the next look with the same words and
    // title is compared with.
    bool look(const juce::String& words) {
        juce::Component* const window = find(words);
        if (!window)
            return false;
        std::vector<ShownComponent> shown = shown_in(*window);
        mark_stale(*window, shown);
        juce::StringArray lines;
        for (const ShownComponent& each : shown)
            lines.add(each.line + (each.isStale ? " not painted anew" : ""));
        juce::StringArray& known = seen[words + " " + window->getName()];
        const juce::StringArray changes = since_before(known, lines);
        // Changes are told only if they are fewer than half the lines: with 10 lines, 4 changes
        // are told as such, but 5 give the whole list. The first look always gives the whole.
        const bool isshorter = !known.isEmpty() && 2 * changes.size() < lines.size();
        Step& step = steps[next];
        if (lines != last) {
            last = lines;
            since = waited;
        }
        const juce::StringArray& text = isshorter ? changes : lines;
        // A match is taken at once. A difference has to stay the same for 100 ticks, and the first
        // one also waits until tick 400, in case the expected state is only late. From tick 800 on
        // it is taken even if it still changes.
        if (text != step.stored) {
            // After the first difference there may be many.
            const bool settled =
                waited - since >= rest && (anew || differences.isNotEmpty() || waited >= patience);
            if (!settled && waited < 2 * patience) // some things never rest
                return false;
            tell_differences(step, text, shown);
            step.stored = text;
        }
        // Kept without the note about painting, so a component that is stale at the next look
        // shows up as a change.
        known.clear();
        for (const ShownComponent& each : shown)
            known.add(each.line);
        have_seen(*window, shown);
        return true;
    }

    bool tell_values(const juce::String& title) {
        const juce::StringArray lines = values_of_window(title);
        Step& step = steps[next];
        // No lines means there is nothing to read yet. Lines that differ get until tick 400 to
        // become the stored ones.
        if (lines.isEmpty() || (lines != step.stored && waited < patience))
            return false;
        if (lines != step.stored)
            tell_differences(step, lines, {});
        step.stored = lines;
        return true;
    }

    static juce::StringArray since_before(const juce::StringArray& known,
                                          const juce::StringArray& lines) {
        juce::StringArray changes;
        compare(
            known, lines, [&](int i) { changes.add("- " + known[i].trimStart()); },
            [&](int i) { changes.add("+ " + lines[i].trimStart()); });
        // Says so in words, so that an unchanged look also stores a line.
        if (changes.isEmpty())
            changes.add("as before");
        return changes;
    }

    // With what is drawn by those components that are new.
    void tell_differences(const Step& step, const juce::StringArray& text,
                          const std::vector<ShownComponent>& shown) {
        differences << step.text << "\n";
        compare(
            step.stored, text,
            [&](int i) { differences << "  stored: " << step.stored[i] << "\n"; },
            [&](int i) {
                differences << "  now:    " << text[i] << "\n";
                // Lines of changes begin with "+ " and others with their indentation. Without
                // either, they can be matched to the component they came from.
                const juce::String line = text[i].trimCharactersAtStart("+ ");
                for (const ShownComponent& each : shown)
                    if (each.line.trimStart() == line) {
                        for (const juce::String& drawn : each.steps)
                            differences << "            " << drawn << "\n";
                        break;
                    }
            });
    }
};

} // namespace

extern "C" void ext_main(void*) {
    // Without the variable no Painter is made. With it, the constructor starts the timer, which
    // drives everything from there.
    if (const char* const folder = getenv("PAINTED"))
        new Painter(juce::File(folder)); // until the program ends
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

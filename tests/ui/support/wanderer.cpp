/*
 * Makes up random steps for a story, plays them and keeps those that did something, so that the
 * result is itself a story that can be played again. The wander command seeds the chance and
 * loops: some_step picks a step from what is on display, act plays it, and choose_from answers a
 * menu or dialog that opens with a random entry. The field chosen ties these together: it is "?"
 * while a choice is still open, and holds the entry, or nothing, once it was made. A timer closes
 * what would otherwise keep a step waiting.
 */
#include "tests/ui/support/wanderer.h"

#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/support/hand.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <sstream>

static void find_parts(juce::Component& c, std::vector<juce::Component*>& all) {
    // A hidden or empty part is left out with all that lies in it, as there is no place in it to
    // click.
    if (!c.isVisible() || c.getLocalBounds().isEmpty())
        return;
    all.push_back(&c);
    for (juce::Component* const child : c.getChildren())
        find_parts(*child, all);
}

// Mostly what the story tells of.
juce::Component* Wanderer::some_window() {
    // The watched part wins when often(75) says so or when no window is shown; otherwise it is one
    // of the shown windows, and window() when there are none.
    juce::Component* const part = find(watched);
    const std::vector<juce::Component*> all = shown_windows();
    return part && (all.empty() || often(75)) ? part : all.empty() ? &window() : one_of(all);
}

static void find_entries(juce::Component& in, std::vector<juce::String>& all) {
    for (juce::Component* const child : in.getChildren()) {
        juce::AccessibilityHandler* const handler = child->getAccessibilityHandler();
        if (handler && handler->getRole() == juce::AccessibilityRole::menuItem &&
            handler->getActions().contains(juce::AccessibilityActionType::press) &&
            !handler->getActions().contains(juce::AccessibilityActionType::showMenu)) // a menu
            all.push_back(handler->getTitle());
        // Dialogs are answered by their buttons, so these count as entries as well.
        if (auto* const button = dynamic_cast<juce::Button*>(child); button && button->isEnabled())
            all.push_back(button->getButtonText());
        find_entries(*child, all);
    }
}

// What leads out of the window, to files or to the desktop; and the menu bar, whose menus follow
// the display's own pointer.
static bool leads_away(const juce::String& text) {
    // Found anywhere in the text, so "Open Recent" is out as well. The apostrophe is here because
    // steps put it around the texts they name.
    for (const char* const each : {"...", "Open", "Save", "Close Window", "Quit", "Website", "Help",
                                   "Show Times", "Folder", "File", "'"})
        if (text.contains(each))
            return true;
    // Only the whole text counts here: "Edit" is out, but an entry that merely begins with it
    // stays.
    for (const char* const each : {"Edit", "View", "Object", "Arrange", "Options", "Window"})
        if (text == each)
            return true;
    // A step is one line with the text in quotes, so line breaks, outer spaces and empty texts are
    // left out.
    return text.containsAnyOf("\n") || text.trim() != text || text.isEmpty();
}

// Closes what opens though the step has no choice left for it, and would wait forever.
class Wanderer::Closer : private juce::Timer {
public:
    explicit Closer(const Wanderer& who) : wanderer(who) { startTimer(50); }
    bool closed = false;

private:
    void timerCallback() override {
        juce::Component* const open = juce::Component::getCurrentlyModalComponent();
        // While chosen is "?" the menu or dialog still belongs to choose_from and must stay open.
        if (!open || wanderer.chosen == "?")
            return;
        // Tells the loop in act_otherwise to leave this step out of the story.
        closed = true;
        juce::PopupMenu::dismissAllActiveMenus();
        if (juce::Component* const dialog = juce::Component::getCurrentlyModalComponent())
            dialog->exitModalState(0);
    }
    const Wanderer& wanderer;
};

// While wandering, the wanted text is only the "?" and is replaced by a random entry. An empty
// choice, made on purpose now and then or for lack of entries, returns false without choosing
// anything.
bool Wanderer::choose_from(juce::Component& open, const juce::String& wanted) {
    if (!wanders)
        return ViewStoryTest::choose_from(open, wanted);
    std::vector<juce::String> entries;
    find_entries(open, entries);
    std::erase_if(entries, leads_away);
    chosen = entries.empty() || often(15) ? juce::String() : one_of(entries);
    return chosen.isNotEmpty() && ViewStoryTest::choose_from(open, chosen);
}

std::string Wanderer::some_box() {
    std::vector<std::string> ids;
    for (void* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box))
        if (jbox_get_id(box))
            ids.push_back(jbox_get_id(box)->name);
    // Without any box that has an id, the patcher itself is named, which change_box understands.
    return ids.empty() ? "patcher" : one_of(ids);
}

std::string Wanderer::some_value() {
    return one_of(std::vector<std::string>{"0", "1", "2", "0.5", "-3", "12", "40 30 50 60",
                                           "0.2 0.4 0.6 1", "1 0 0 0.5", "verse", "\"two words\"",
                                           "color", "Arial"});
}

std::string Wanderer::click_words() {
    std::vector<juce::String> words;
    for (const ShownComponent& each : shown_in(*some_window())) {
        const juce::StringArray pieces = juce::StringArray::fromTokens(each.line, "'", "");
        // Split at the apostrophes, each second piece is what stood in quotes: "Button 'Copy' on"
        // gives "Button ", "Copy" and " on", and only index 1 is taken.
        for (int i = 1; i < pieces.size(); i += 2)
            if (juce::Point<int> place; !leads_away(pieces[i]) && find_text(pieces[i], place) &&
                                        juce::Desktop::getInstance().findComponentAt(place))
                words.push_back(pieces[i]);
    }
    if (words.empty())
        return "";
    // The empty endings are repeated to make a plain click the likeliest: they are 4 of the 7.
    return "on '" + one_of(words).toStdString() + "'" +
           one_of(std::vector<std::string>{"", "", "", "", " right", " double", " move"});
}

std::string Wanderer::click_part() {
    std::vector<juce::Component*> parts;
    find_parts(*some_window(), parts);
    if (parts.empty())
        return "";
    juce::Component* const part = one_of(parts);
    const juce::String kind = kind_of(*part);
    // The step names the part by its kind alone. If that finds another one, the step would go
    // there, so none is made.
    if (find(kind) != part)
        return "";
    const auto place = [&] {
        return juce::Point<int>(below((size_t)part->getWidth()), below((size_t)part->getHeight()));
    };
    const auto text = [](juce::Point<int> at) {
        return std::to_string(at.x) + " " + std::to_string(at.y);
    };
    const std::string in = "in " + kind.toStdString() + " ";
    const juce::Point<int> first = place();
    const std::string at = text(first);
    juce::Component* const hit =
        juce::Desktop::getInstance().findComponentAt(part->localPointToGlobal(first));
    // Something else covers the place, and would get the click instead.
    if (!hit || (hit != part && !part->isParentOf(hit)))
        return "";
    if (often(15)) {
        const std::string end = text(place());
        // A drag takes three steps. The press is returned now, and some_step hands out the other
        // two before it thinks of anything new; both name the same end.
        planned = {in + "drag " + end, in + "release " + end};
        return in + "press " + at;
    }
    if (often(12))
        return in + "wheel " + at + one_of(std::vector<std::string>{" 0 -1", " 0 1", " 0 -0.2"});
    return in + "click " + at +
           one_of(std::vector<std::string>{"", "", "", "", " shift", " ctrl", " double", " right",
                                           " alt"});
}

std::string Wanderer::change_box() {
    const std::string id = some_box();
    void* const box = id == "patcher" ? (void*)p : jpatcher_getboxfromid(p, gensym(id.c_str()));
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(box, &count, &names);
    // The name is copied here, before the array it is read from is freed.
    const std::string name = count ? names[below((size_t)count)]->name : "hidden";
    sysmem_freeptr(names);
    return "tell " + id + " " + name + " " + some_value();
}

std::string Wanderer::some_step() {
    using Words = std::vector<std::string>;
    // A drag that has begun goes on first, so that no other step comes between press and release.
    if (!planned.empty()) {
        const std::string next = planned.front();
        planned.erase(planned.begin());
        return next;
    }
    // Each limit includes the ones before it: 0 to 37 clicks words, 38 to 57 a part, 58 to 67 a
    // box. An empty answer means that nothing fitted, and the caller skips the turn.
    const int what = below(100);
    if (what < 38)
        return click_words();
    if (what < 58)
        return click_part();
    if (what < 68) {
        const std::string id = some_box();
        void* const box = jpatcher_getboxfromid(p, gensym(id.c_str()));
        _rect place{};
        if (!box)
            return "";
        jbox_get_rect_for_view(box, view, &place);
        // The middle of the box, cut to whole pixels: x 30 and width 45 give 52.
        return "click " + std::to_string((int)(place.x + place.width / 2)) + " " +
               std::to_string((int)(place.y + place.height / 2)) +
               one_of(Words{"", "", " shift", " shift"});
    }
    if (what < 76)
        return change_box();
    if (what < 84)
        return "key " +
               one_of(Words{"return", "return", "escape", "tab", "cursor down", "cursor up",
                            "cursor left", "cursor right", "delete", "ctrl+A", "ctrl+C", "ctrl+V",
                            "shift+cursor down", "home", "end", "page down", "spacebar"});
    if (what < 89)
        return "type " +
               one_of(Words{"c", "color", "size", "12", "0.5", "red", "two words", "-3", "a", "x"});
    // Own steps get 89 to 97 and leave 98 and 99 to the commands below. Without any, the commands
    // get all from 89 on.
    if (const Words own = own_steps(); !own.empty() && what < 98)
        return one_of(own);
    return "do " + one_of(Words{"undo", "redo", "dialog", "sidebarconsole", "sidebarsnapshots",
                                "sidebarmappings", "lock", "presentation", "selectall"});
}

bool Wanderer::act_otherwise(const std::string& verb, const std::string& rest) {
    if (verb != "wander")
        return false;
    unsigned seed = 0;
    int steps = 0;
    // "wander 7 200" seeds with 7 and tries 200 steps; missing numbers stay 0, and then nothing is
    // tried.
    std::istringstream(rest) >> seed >> steps;
    chance.seed(seed);
    // Keeps what came before the command, which the steps found are to replace.
    std::string story = result.substr(0, result.rfind("wander"));
    for (int i = 0; i < steps; ++i) {
        const std::string step = some_step();
        if (step.empty())
            continue;
        // Printed before it is played, so that after a crash or a hang the last line names the
        // step.
        if (getenv("ZUB_WANDER"))
            fprintf(stderr, "%s\n", step.c_str());
        wanders = true;
        chosen = "?";
        // The choice has to wait before the step is played, because a menu may hold up the step
        // until it is answered.
        act("choose '?'");
        // Taken after the choice is set up, so that only what the step itself adds is looked at
        // below.
        const size_t before = result.size();
        const Closer closer(*this);
        act(step);
        wanders = false;
        const std::string came = result.substr(before);
        if (closer.closed || came.find("isn't there") != came.npos)
            continue;
        // The choice goes above its step, in the order in which they were played here: "choose
        // 'Copy'", then the click that opens the menu.
        if (chosen != "?")
            story += "choose '" + chosen.toStdString() + "'\n";
        else if (came == "  no menu\n")
            continue;
        story += step + "\n";
    }
    result = story;
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

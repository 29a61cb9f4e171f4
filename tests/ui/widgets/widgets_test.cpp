// How bars and fields lay themselves out and are drawn, in each of their states.
#include "app/settings/preferences.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "ui/widgets/EmptyMessage.h"
#include "ui/widgets/FindComponent.h"
#include "ui/widgets/HypertextComponent.h"
#include "ui/widgets/MessageBarComponent.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/preferences.h"

#include <utility>

namespace {

// Draws parts of windows in an offscreen window and drives them with mouse events through its
// peer, so that JUCE itself works out drags, releases and the cursor. Each test ends by comparing
// all with a stored file, so the names, order and number of its steps matter as much as the
// pictures.
class PartsOfWindows : public ShownTest {
protected:
    void SetUp() override {
        ShownTest::SetUp();
        window.setSize(900, 200);
        window.addToDesktop(0);
        window.setVisible(true);
        window.peer().focused = true;
    }
    void TearDown() override {
        window.removeFromDesktop();
        ShownTest::TearDown();
    }
    void add(juce::Component& c) { window.addAndMakeVisible(c); }
    // No button is down here, so after a press() this is also what lets go, at the place it names.
    void hover(const juce::Component& c, juce::Point<int> at) { send(c, at, 0); }
    // A second press() with no hover() between them is a drag, as the button is still down.
    void press(const juce::Component& c, juce::Point<int> at) {
        send(c, at, juce::ModifierKeys::leftButtonModifier);
    }

    // What it changes has to be painted anew.
    void act(const std::string& what, juce::Component& c, const std::function<void()>& doing) {
        // A step that changes the picture without asking for a repaint would leave the old one on
        // a real screen, and fails here. One that asks without need passes, but its name in the
        // text tells of it.
        const std::string before = shown(c);
        window.peer().dirty.clear();
        doing();
        // Read before show(), so that just what doing() asked for counts.
        const bool repaints = !window.peer().dirty.isEmpty();
        show(what + (repaints ? ", painted anew" : ""), c);
        EXPECT_TRUE(repaints || shown(c) == before) << what;
    }

private:
    void send(const juce::Component& c, juce::Point<int> at, int buttons) {
        // The peer wants the place in the window's coordinates, not in those of c. Each event
        // comes 1000 ms after the last, too far apart for JUCE to take two presses for a double
        // click.
        window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse,
                                       window.getLocalPoint(&c, at).toFloat(),
                                       juce::ModifierKeys(buttons), 0, 0, now += 1000);
    }
    juce::int64 now = juce::Time::currentTimeMillis();

protected:
    // As a member of the fixture it outlives the components that tests make on their stack and
    // add() to it; a JUCE component leaves its parent when it is destroyed.
    Offscreen<juce::Component> window;
};

// Writes down what find bars tell it.
std::string s_heard;

// A message is given as a plain function pointer, which carries no data. So the word to write is a
// template argument, and each word makes a function of its own.
template <symbol_text name> void hear(void*) {
    s_heard += name.text;
}

// The place is cut to whole numbers: 12.7 becomes 12.
template <symbol_text name> void hear_place(void*, double x, double y) {
    s_heard += std::string(name.text) + " " + std::to_string((int)x) + " " + std::to_string((int)y);
}

object* new_findmaster() {
    // The class is made once, at the first call, and kept. The objects are new each time and
    // belong to the caller, who has to free them.
    static zubclass* const type = [] {
        zubclass* const c = class_new("findmaster", nullptr, nullptr, sizeof(object), nullptr, 0);
        const messagerow messages[] = {
            {"findtextchanged", (method)hear<"text">},
            {"findreturnkeypressed", (method)hear<"return">},
            {"finddoneclicked", (method)hear<"done">},
            {"findselectallclicked", (method)hear<"all">},
            {"findnextclicked", (method)hear<"next">},
            {"findprevclicked", (method)hear<"previous">},
            {"findresults1clicked", (method)hear_place<"here">},
            {"findresults2clicked", (method)hear_place<"inside">},
        };
        class_addmessages(c, messages);
        return c;
    }();
    return (object*)object_alloc(type);
}

} // namespace

TEST_F(PartsOfWindows, SearchFields) {
    // All four mixes of glass and button are drawn; the steps after the continue are done for
    // neither and for both.
    for (const bool glass : {false, true})
        for (const bool button : {false, true}) {
            ClearableTextEditor field(false);
            field.setHasMagnifyingGlass(glass);
            field.setHasClearButton(button);
            field.setEmptyText("Search");
            field.setBackgroundColour(juce::Colours::green);
            field.setMagnifyingGlassColour(juce::Colours::orange);
            EXPECT_FALSE(field.getEditor().isPopupMenuEnabled());
            add(field);
            field.setSize(200, 24);
            const std::string name = std::string("field") + (glass ? " with a glass" : "") +
                                     (button ? " with a button" : "");
            show(name, field);
            field.setEmptyTextColour(juce::Colours::red);
            field.setTextColour(juce::Colours::blue);
            field.setMargins(9, 3);
            show(name + " in other colours", field);
            field.setText("words");
            show(name + " with a text", field);
            if (glass != button)
                continue;
            // x 188 is 12 from the right edge, in the middle of the button if there is one. The
            // hover() that follows lets go at x 100, away from it.
            act(name + " pressed", field, [&] { press(field, {188, 12}); });
            act(name + " left", field, [&] { hover(field, {100, 12}); });
            // The button has the last 18 of the 200 pixels, so 180 just misses it.
            act(name + " pressed beside it", field, [&] { press(field, {180, 12}); });
            hover(field, {180, 12});
            act(name + " typed", field, [&] { field.getEditor().setText("more", true); });
            act(name + " cleared", field, [&] { field.setText(""); });
            field.setText("words");
            field.setHighlightBackgroundColour(juce::Colours::yellow);
            field.getEditor().grabKeyboardFocus();
            show(name + " with the focus", field);
            // Otherwise the focus would show in the picture that follows.
            juce::Component::unfocusAllComponents();
            // The text comes while there is no button, so switching the button on has to look at
            // the text already there.
            field.setText("");
            field.setHasClearButton(false);
            field.setText("words");
            field.setHasClearButton(true);
            show(name + " whose button comes late", field);
        }
    // Draws an empty field with no component at all. One height is even and the other odd, so
    // rounding to the middle is covered in both.
    for (const int height : {20, 31})
        show("empty", 200, height, [&](juce::Graphics& g) {
            ClearableTextEditor::paintEmptyField(g, 200, height, "Search", 3, juce::Colours::green,
                                                 juce::Colours::orange, juce::Colours::red);
        });
    expect_stored("tests/ui/widgets/searchfields.txt", all);
}

TEST_F(PartsOfWindows, WhatEmptyListsSay) {
    EmptyMessage message;
    add(message);
    int clicks = 0;
    const struct {
        const char *sentence, *action;
        int width, height;
    } cases[] = {
        {"Nothing is here.", "", 300, 100},
        {"Nothing is here.", "", 300, 10},
        {"Nothing is here.", "", 20, 100},
        {"Nothing is here, as nobody put it there, which may be done at any time.", "", 400, 100},
        {"Nothing is here, as nobody put it there, which may be done at any time.", "Put", 400,
         100},
        {"Nothing is here.", "Put Something There", 300, 100},
    };
    for (const auto& each : cases) {
        for (const bool acts : {false, true}) {
            // Without acts the message gets its action text but no function, so the two rounds
            // show what depends on the function.
            message.setText(each.sentence, each.action,
                            acts ? std::function<void()>([&] { ++clicks; }) : nullptr);
            message.setBounds(10, 10, each.width, each.height);
            // Takes the mouse off the message, which starts at 10, 10, so that no highlight is
            // left from the round before.
            hover(window, {1, 1});
            const std::string name = std::to_string(each.width) + " " +
                                     std::to_string(each.height) + (acts ? " acts" : "");
            show(name, message);
            const int middle = each.width / 2;
            std::string hits;
            // One sign for each pixel down the middle, then one for every 4 pixels across, 12
            // below the middle: a width of 300 gives 75 signs.
            for (int y = 0; y < each.height; ++y)
                hits += message.hitTest(middle, y) ? '#' : '.';
            std::string across;
            for (int x = 0; x < each.width; x += 4)
                across += message.hitTest(x, each.height / 2 + 12) ? '#' : '.';
            note("  down " + hits);
            note("  across " + across);
            // An empty action has no words to point at, even if there is a function.
            if (acts && *each.action) {
                hover(message, {middle, each.height / 2 + 14});
                show(name + " under the mouse", message);
                click_on(message, {(float)middle, (float)each.height / 2 + 14});
                // This second click is near the top edge, away from the first; the number noted
                // tells which of them counted.
                click_on(message, {(float)middle, 2});
                note("  clicked " + std::to_string(std::exchange(clicks, 0)));
                hover(window, {1, 1});
                show(name + " left", message);
            }
            // The cursor is the same in every round, with or without an action; hitTest() decides
            // where the mouse meets the message at all.
            EXPECT_EQ(message.getMouseCursor(), juce::MouseCursor::PointingHandCursor);
            EXPECT_EQ(message.getTitle(), each.sentence);
            const auto handler = message.createAccessibilityHandler();
            // Pressed in every round, so also without a function, where it must do no harm. The
            // test owns this handler, which goes at the end of the round.
            handler->getActions().invoke(juce::AccessibilityActionType::press);
            note("  role " + std::to_string((int)handler->getRole()) + " pressed " +
                 std::to_string(std::exchange(clicks, 0)));
        }
    }
    expect_stored("tests/ui/widgets/emptylists.txt", all);
}

TEST_F(PartsOfWindows, FindBars) {
    // One master serves both bars. It is freed after the loop, when neither of the bars that were
    // given it is left.
    object* const master = new_findmaster();
    for (const bool selects : {false, true}) {
        FindComponent bar(selects);
        add(bar);
        // The master writes down places, so the window gets a fixed one before anything is
        // clicked.
        window.setTopLeftPosition(0, 0);
        bar.setFindMaster(master);
        EXPECT_EQ(bar.getFindMaster(), master);
        for (juce::Component* const part : bar.getChildren()) {
            auto* const field = dynamic_cast<ClearableTextEditor*>(part);
            // The field is a frame around its editor, and the editor is what takes the keys, so
            // that is the one to ask.
            const juce::Component& one = field ? field->getEditor() : *part;
            note(one.getName().toStdString() + " has the clue '" +
                 one.getProperties()["frameclue"].toString().toStdString() + "'" +
                 (one.getMouseClickGrabsKeyboardFocus() ? ", takes the keys" : ""));
        }
        for (const int width : {400, 700, 1100, 1500}) {
            bar.setSize(width, 26);
            show("bar " + std::to_string(width), bar);
        }
        bar.setFindText("metro");
        bar.setFindResult1Text("123 found");
        bar.setFindResult2Text("45 inside");
        bar.setFindEnablement(false);
        bar.setFindFlags(7);
        note("flags " + std::to_string(bar.getFindFlags()) + " text " +
             bar.getFindText().toStdString());
        show("with results", bar);
        bar.setSize(800, 26);
        show("in the window", bar);
        // sendLookAndFeelChange() is how the bar learns that its colours may be others. The
        // default theme is loaded again afterwards, since the pictures that follow are made in it.
        load_theme("light.zubtheme");
        bar.sendLookAndFeelChange();
        show("in another theme", bar);
        load_theme("default.zubtheme");
        bar.sendLookAndFeelChange();
        bar.setSize(1500, 26);
        bar.activateFind(false);
        bar.setSelectAllVisible(!selects);
        bar.setFindEnablement(true);
        // The width is 1500 already and a setSize() to the same size lays nothing out, so
        // resized() is called by hand after the change of buttons.
        bar.resized();
        show("other buttons", bar);
        bar.activateFind(true);
        // Child 2 has to be the field; a part put in before it would end the test here.
        auto* const field = dynamic_cast<ClearableTextEditor*>(bar.getChildComponent(2));
        ASSERT_TRUE(field);
        note("selected " + field->getEditor().getHighlightedText().toStdString());
        bar.setSelectAllVisible(true);
        bar.setSize(800, 26);
        // What earlier steps said is dropped. From here on exchange() empties the string with each
        // note, so a note holds just what its own click or key caused.
        s_heard.clear();
        for (juce::Component* const part : bar.getChildren())
            if (auto* const button = dynamic_cast<juce::Button*>(part)) {
                button->triggerClick();
                juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
                note(button->getButtonText().toStdString() + ": " + std::exchange(s_heard, {}));
            } else if (dynamic_cast<juce::Label*>(part)) {
                click_on(*part);
                note("label: " + std::exchange(s_heard, {}));
            }
        field->getEditor().setText("slider", true);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
        note("typed: " + std::exchange(s_heard, {}));
        for (const int key : {juce::KeyPress::returnKey, juce::KeyPress::escapeKey}) {
            // The editor posts return and escape as messages, so the bar hears of them in the loop
            // and not in keyPressed().
            field->getEditor().keyPressed(juce::KeyPress(key));
            juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
            note("key: " + std::exchange(s_heard, {}));
        }
    }
    object_free(master);
    expect_stored("tests/ui/widgets/findbars.txt", all);
}

TEST_F(PartsOfWindows, TextsWithLinks) {
    const juce::Font font = interface_font(14);
    for (const auto& how : {juce::Justification::left, juce::Justification::centredLeft,
                            juce::Justification::right}) {
        HypertextComponent text(nullptr);
        add(text);
        text.appendText("Some words that lead to", font, juce::Colours::red);
        text.appendLink("a place", "one", "the first", font, juce::Colours::blue);
        text.appendText(", and more than one line of them:", font, juce::Colours::red);
        text.appendLink("another place with a long name", "two", "", font, juce::Colours::blue);
        text.setSize(200, 120);
        // Border and justification come after the text and the size, so they have to act on what
        // is there already.
        text.setBorder(7, 9);
        text.setJustification(how);
        show("text", text);
        // Scans the text with the mouse, every 5 pixels across and every 8 down, which gives 15
        // rows of 40 signs. Where the cursor is a hand, the tooltip tells the links apart: the
        // first has one and the second hasn't.
        for (int y = 2; y < 120; y += 8) {
            std::string row;
            for (int x = 0; x < 200; x += 5) {
                hover(text, {x, y});
                row += text.getMouseCursor() != juce::MouseCursor::PointingHandCursor ? '.'
                       : text.getTooltip().isEmpty()                                  ? '2'
                                                                                      : '1';
            }
            note("  " + row);
        }
        act("in other words", text, [&] {
            text.appendText("more", font, juce::Colours::red);
            text.relayout();
        });
        press(text, {150, 20});
        note("  pressed '" + text.getTooltip().toStdString() + "'");
        // Lets go of the button before the text under it is cleared.
        hover(text, {0, 0});
        text.clear();
        // After clear() this is the first run again, so its two spaces are leading ones, as in a
        // new text.
        text.appendText("  anew", font, juce::Colours::red);
        text.relayout();
        show("cleared", text);
    }
    for (const int height : {200, 30}) {
        // Made before the text that is given its address, and so destroyed after it. The text
        // itself is added to window, where it can be drawn.
        juce::Viewport viewport;
        viewport.setSize(150, height);
        HypertextComponent inside(&viewport);
        add(inside);
        inside.appendText("Some words that need more than one line", font, juce::Colours::red);
        inside.setBorder(3, 4);
        show("in a viewport", inside);
    }
    expect_stored("tests/ui/widgets/hypertexts.txt", all);
}

TEST_F(PartsOfWindows, Messages) {
    if (!simpleprefs_dictionary())
        simpleprefs_init();
    symbol* const key = "partsofwindows"_sym;
    MessageBarComponent bar;
    add(bar);
    const struct {
        const char *prefix, *text, *link, *url;
        bool ticks;
        const char* label;
    } cases[] = {
        {"", "is too fast", "", "", false, ""},
        {"metro", "is too fast", "", "", false, ""},
        {"metro", "is too fast", "", "", true, ""}, // nothing but the box
        {"metro", "is too fast", "why", "https://example.com", false, ""},
        {"metro", "is too fast", "", "https://example.com", true, ""},
        {"metro", "is too fast", "why", "", true, "Be quiet"},
        {"", "", "why", "", true, "Be quiet"},
    };
    for (const auto& each : cases)
        for (const int width : {180, 420, 800}) {
            // The bar has its width before the message comes, so setMessage() has to lay out its
            // new parts for that width.
            bar.setSize(width, bar.getHeight());
            const bool empty = bar.setMessage(each.prefix, each.text, each.link, each.url,
                                              each.ticks ? key : nullptr, each.label);
            show(std::to_string(width) + (empty ? " nothing" : ""), bar);
        }
    bar.setMessage("metro", "is too fast", "why", "", key, "");
    // The loop runs over the bar's own children, so ticking the box must not remove any of them.
    for (juce::Component* const part : bar.getChildren())
        if (auto* const tick = dynamic_cast<CheckBoxToggleButton*>(part)) {
            // Ends with true, so that the box is drawn ticked. stored starts at -1, which keeps a
            // lookup that writes nothing apart from a stored 0.
            for (const bool on : {true, false, true}) {
                tick->setToggleState(on, juce::sendNotificationSync);
                long stored = -1;
                dictionary_getlong(simpleprefs_dictionary(), key, &stored);
                note("stored " + std::to_string(stored));
            }
            show("ticked", *tick);
            tick->setEnabled(false);
            show("off", *tick);
        }
    // What has no room goes.
    std::string seen;
    // Tries each width from 100 to 499 but notes just those at which a part comes or goes.
    // exchange() hands back the old state while it stores the new one; seen starts empty, so the
    // first width is noted too.
    for (int width = 100; width < 500; ++width) {
        bar.setSize(width, bar.getHeight());
        std::string now;
        for (const juce::Component* const part : bar.getChildren())
            now += part->isVisible() ? " seen" : " hidden";
        if (std::exchange(seen, now) != now)
            note("from " + std::to_string(width) + now);
    }
    bar.setSize(800, bar.getHeight());
    // The closing button is at the right end, so 790 and 780 are on it and 600 is not. The second
    // and third press() are drags, and the hover() lets go outside the button.
    act("pressed", bar, [&] { press(bar, {790, 13}); });
    act("dragged away", bar, [&] { press(bar, {600, 13}); });
    act("and back", bar, [&] { press(bar, {780, 13}); });
    act("let go", bar, [&] { hover(bar, {600, 13}); });
    // The box was left ticked, and a ticked key kept in the preferences would hide this message
    // the next time.
    dictionary_deleteentry(simpleprefs_dictionary(), key);
    expect_stored("tests/ui/widgets/messages.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The bars of a window, without a window.
#include "app/settings/preferences.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/fakeopener.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/widgets/FindComponent.h"
#include "ui/widgets/HypertextComponent.h"
#include "ui/widgets/MessageBarComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <string>

namespace {

class Bars : public ViewTest {
protected:
    // The event names p as the place of the press too, even for a release elsewhere. A component
    // that must know where the press was has to remember it from its own mouseDown().
    static juce::MouseEvent at(juce::Component& c, juce::Point<float> p) {
        const juce::Time now = juce::Time::getCurrentTime();
        return {juce::Desktop::getInstance().getMainMouseSource(),
                p,
                juce::ModifierKeys(juce::ModifierKeys::leftButtonModifier),
                1,
                0,
                0,
                0,
                0,
                &c,
                &c,
                now,
                p,
                now,
                1,
                false};
    }
    // mouseUp() comes last and c isn't touched after it, as a Heard with deletes set may have
    // deleted it by then.
    static void click(juce::Component& c, juce::Point<float> press, juce::Point<float> release) {
        c.mouseDown(at(c, press));
        c.mouseUp(at(c, release));
    }
};

// Gathers what both kinds of listener hear in one string, so that a test checks the order and the
// number of calls at once. With deletes set it deletes the bar in the middle of the bar's own
// call, which the bar must get through without touching itself afterwards.
struct Heard : HypertextComponent::Listener, MessageBarComponentListener {
    void linkClicked(HypertextComponent*, juce::String& target) override {
        all += target.toStdString() + " ";
    }
    void messageBarClicked(MessageBarComponent*) override { all += "bar "; }
    void messageBarClearButtonClicked(MessageBarComponent* bar) override {
        all += "clear ";
        if (deletes)
            delete bar;
    }
    void messageBarLinkButtonClicked(MessageBarComponent*, juce::Button*) override {
        all += "link ";
    }
    std::string all;
    bool deletes = false;
};

} // namespace

TEST_F(Bars, HypertextJoinsRunsAsAWriterWould) {
    const juce::Font font(14);
    const juce::Colour black;
    // Runs are joined by one space, whatever spaces they bring: "one " and "  two" have three
    // between them and end with one. A comma gets no space before it, an empty run adds nothing,
    // and spaces before the first run go.
    const struct {
        std::vector<const char*> runs;
        const char* text;
    } cases[] = {
        {{"one", "two"}, "one two"},    {{"one ", "two"}, "one two"},
        {{"one", ", two"}, "one, two"}, {{"  one", "", "two"}, "one two"},
        {{"one ", "  two"}, "one two"}, {{"one", " (two"}, "one (two"},
    };
    for (const auto& c : cases) {
        HypertextComponent text(nullptr);
        for (const char* run : c.runs)
            text.appendText(run, font, black);
        EXPECT_EQ(text.getText().toStdString(), c.text);
    }
}

TEST_F(Bars, HypertextLinksAreHitOnTheirOwnCharacters) {
    const juce::Font font(14);
    const juce::Colour black;
    HypertextComponent text(nullptr);
    Heard heard;
    text.addLinkListener(&heard);
    // Added twice but heard once: the clicks below give "one two ", and one removal is enough to
    // silence it.
    text.addLinkListener(&heard);
    text.setSize(400, 20);
    text.appendText("here or", font, black);
    text.appendLink("here", "one", "", font, black);
    text.appendText("or", font, black);
    text.appendLink("there", "two", "", font, black);
    text.relayout();
    // The text reads "here or here or there". The middle of a word is the width of all before it
    // plus half its own, so the plain "here" and the linked one differ by place alone.
    const auto middle = [&](const char* before, const char* word) {
        return juce::Point<float>(
            font.getStringWidthFloat(before) + font.getStringWidthFloat(word) / 2, 10);
    };
    const auto plain = middle("", "here"), one = middle("here or ", "here"),
               two = middle("here or here or ", "there");
    click(text, plain, plain);
    // A press on one link and a release on another follow neither.
    click(text, one, two);
    EXPECT_EQ(heard.all, "");
    click(text, one, one);
    click(text, two, two);
    EXPECT_EQ(heard.all, "one two ");
    text.removeLinkListener(&heard);
    click(text, one, one);
    EXPECT_EQ(heard.all, "one two ");

    // Too long for its viewport: as high as it needs, and beside the scroll bar.
    juce::Viewport viewport;
    viewport.setSize(100, 30);
    viewport.setScrollBarThickness(10);
    HypertextComponent tall(&viewport);
    for (int i = 0; i < 20; ++i)
        tall.appendText("word", font, black);
    tall.setBorder(3, 4);
    // 100 less the 10 of the scroll bar leaves 90. relayout() isn't called for this text, so the
    // size must be right without it.
    EXPECT_EQ(tall.getWidth(), 90);
    EXPECT_GT(tall.getHeight(), 60);
}

TEST_F(Bars, MessagesAreClosedAndTickedOff) {
    if (!simpleprefs_dictionary())
        simpleprefs_init();
    symbol* const key = "bars_test"_sym;
    // An entry left from an earlier run could keep the message from being shown, as the ticked key
    // does below.
    dictionary_deleteentry(simpleprefs_dictionary(), key);
    // On the heap, since heard deletes it near the end; nothing may use bar after that.
    auto* bar = new MessageBarComponent;
    bar->setSize(700, bar->getHeight());
    Heard heard;
    bar->addListener(&heard);
    // setMessage() returns true if there is nothing to show, which is so once the key is ticked
    // off.
    EXPECT_FALSE(bar->setMessage("metro", "is too fast", "why", "https://example.com", key, ""));
    ASSERT_EQ(bar->getNumChildComponents(), 2); // the box to tick and the link
    for (const juce::Component* const each : bar->getChildren())
        EXPECT_FALSE(each->getWantsKeyboardFocus()); // it would take the patcher's keys
    juce::Component* const check = bar->getChildComponent(0);
    EXPECT_TRUE(check->isVisible());
    ((juce::Button*)check)->setToggleState(true, juce::sendNotificationSync);
    // The same bar now asks about another key, so its box must not keep the tick.
    EXPECT_FALSE(bar->setMessage("metro", "is too slow", "", "", "another"_sym, ""));
    EXPECT_FALSE(((juce::Button*)bar->getChildComponent(0))->getToggleState());
    EXPECT_TRUE(bar->setMessage("metro", "is too fast", "", "", key, ""));
    EXPECT_EQ(bar->getNumChildComponents(), 0);
    // It is the value that counts, not that there is an entry: with 0 the message is shown again.
    dictionary_appendlong(simpleprefs_dictionary(), key, 0);
    EXPECT_FALSE(bar->setMessage("metro", "is too fast", "", "", key, ""));
    // At 120 pixels there is no room for the box. The clicks below fall at x 50 on the bar itself
    // and at x 115 on the button that closes it.
    bar->setSize(120, bar->getHeight());
    EXPECT_FALSE(bar->getChildComponent(0)->isVisible());

    click(*bar, {50, 13}, {50, 13});
    click(*bar, {115, 13}, {115, 13});
    // A press on the closing button that is let go at x 60 is neither a close nor a click on the
    // bar, so it adds nothing to heard.
    bar->mouseDown(at(*bar, {115, 13}));
    bar->mouseDrag(at(*bar, {60, 13}));
    bar->mouseUp(at(*bar, {60, 13}));
    EXPECT_EQ(heard.all, "bar clear ");
    bar->removeListener(&heard);
    click(*bar, {50, 13}, {50, 13});
    EXPECT_EQ(heard.all, "bar clear ");
    bar->addListener(&heard);
    heard.deletes = true;
    click(*bar, {115, 13}, {115, 13});
    EXPECT_EQ(heard.all, "bar clear clear ");
    dictionary_deleteentry(simpleprefs_dictionary(), key);
}

TEST_F(Bars, OnlyWebAddressesOpenInTheBrowser) {
    // The scheme has to match as a whole, but in upper or lower case: HTTPS passes and httpx
    // doesn't.
    const struct {
        const char* url;
        bool opens;
    } cases[] = {
        {"http://a.org", true},         {"HTTPS://a.org/x?y", true},
        {"file:///etc/passwd", false},  {"zub:quit", false},
        {"/usr/bin/xterm", false},      {"httpx://a.org", false},
        {"javascript:alert(1)", false},
    };
    const TestFolder files;
    const FakeOpener opener(files, "#!/bin/sh\necho \"$1\" >> \"${0%/bin/*}/opened\"\n");
    std::string opened;
    for (const auto& c : cases) {
        const juce::URL url(c.url);
        EXPECT_EQ(ZubHyperlinkButton::isWebAddress(url), c.opens) << c.url;
        ZubHyperlinkButton("link", url).clicked();
        if (!c.opens)
            continue;
        // The file grows with each call, so all lines so far are expected and not just the last.
        // The script runs in a process of its own and may be late, hence the wait.
        opened += url.toString(true).toStdString() + "\n";
        EXPECT_TRUE(wait_until([&] { return files.read("opened") == opened; })) << c.url;
    }
    // With an empty URL the button takes its text as the address.
    EXPECT_EQ(ZubHyperlinkButton("http://a.org", {}).getURL().toString(true), "http://a.org");
}

// It says what to do: the text before it may be cut.
TEST_F(Bars, MessagesKeepTheirLinkInNarrowWindows) {
    MessageBarComponent bar;
    // Without a key there is no box to tick, so the link is child 0 here and not child 1.
    bar.setMessage("", "This is an object in another patcher. It is edited in its original.",
                   "Open Original", "patcher:openoriginal", nullptr, "");
    for (const int width : {200, 300, 900}) {
        bar.setSize(width, bar.getHeight());
        const juce::Component* const link = bar.getChildComponent(0);
        EXPECT_LE(link->getRight(), width - bar.getHeight()) << width; // the button that closes
    }
    Heard heard;
    bar.addListener(&heard);
    ((juce::Button*)bar.getChildComponent(0))->triggerClick();
    // triggerClick() just posts a message, so the loop has to run before anything is heard.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    EXPECT_EQ(heard.all, "link ");
}

TEST_F(Bars, FindKeepsItsPartsApartAtEveryWidth) {
    FindComponent bar(true);
    bar.activateFind(false);
    bar.handleDoneClicked(); // without a master nobody hears it
    bar.setFindResult1Text("123 found");
    bar.setFindResult2Text("45 in subpatchers");
    for (const int width : {560, 800, 1400}) {
        SCOPED_TRACE(width);
        bar.setSize(width, 26);
        // In JUCE an empty rectangle intersects no other, so a part without room counts as apart;
        // the loop after this one still wants it inside the bar.
        for (juce::Component* const a : bar.getChildren())
            for (juce::Component* const b : bar.getChildren())
                EXPECT_TRUE(a == b || !a->getBounds().intersects(b->getBounds()))
                    << a->getName() << " and " << b->getName();
        for (juce::Component* const c : bar.getChildren())
            EXPECT_TRUE(bar.getLocalBounds().contains(c->getBounds())) << c->getName();
    }
}

TEST_F(Bars, FindTextsOfOthersCanBeClearedToo) {
    FindComponent bar(true);
    bar.setSize(800, 26);
    // The text is set by the program and not typed, yet the button has to be there.
    bar.setFindText("metro");
    for (juce::Component* const c : bar.getChildren())
        if (auto* const field = dynamic_cast<ClearableTextEditor*>(c)) {
            // The button has the last 18 pixels less a margin of 6, so its middle is 12 from the
            // right edge: x 188 in a field 200 wide.
            const auto button =
                field->getLocalBounds().removeFromRight(18).withTrimmedRight(6).getCentre();
            click(*field, button.toFloat(), button.toFloat());
        }
    EXPECT_EQ(bar.getFindText(), "");
}

TEST_F(Bars, RectanglesAreTrackedAndToggled) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "rectbar", R"({"id": "r", "patching_rect": [10, 10, 100, 20],
                                                 "showcaption": 0})");
    _patcherview* const view = show(p, 200, 100);
    patcherview_set_locked(view, 1);
    const auto add = [box](const char* name, double start, double end, long value) {
        atom a[4];
        atom_setsym(a, gensym(name));
        atom_setfloat(a + 1, start);
        atom_setfloat(a + 2, end);
        atom_setlong(a + 3, value);
        object_method_typed(box, "addrect"_sym, 4, a, nullptr);
    };
    const auto value = [box](const char* name) {
        // Starts at -1, so that a call that writes nothing can't pass for a value of 0.
        long found = -1;
        object_method(box, "getvalue"_sym, gensym(name), &found);
        return found;
    };
    add("a", 0, 20, 3);
    add("b", 30, 50, 0);
    // The name is known, so this moves the start of a from 0 to 5 and adds no second one; the -1
    // leaves its value at 3.
    add("a", 5, 20, -1);
    EXPECT_EQ(value("a"), 3);
    const auto click_at = [=](double x, double y) {
        press(view, 10 + x, 10 + y);
        release(view, 10 + x, 10 + y);
    };
    // A click turns the 3 of a into 0 and, further down, the 0 of b into 1.
    click_at(10, 2);
    EXPECT_EQ(value("a"), 0);
    // The start at 5 isn't inside: had it counted, a would be 1 now.
    click_at(5, 2); // on the edge
    EXPECT_EQ(value("a"), 0);
    // b goes to 1 and back to 0; were just one of the two clicks to hit it, it would be 1.
    click_at(40, 2);
    click_at(40, 15); // it has grown
    EXPECT_EQ(value("b"), 0);
    atom name;
    atom_setsym(&name, "a"_sym);
    // Taking a away must leave b where it is: the same spot still turns it from 0 to 1.
    object_method_typed(box, "removerect"_sym, 1, &name, nullptr);
    click_at(40, 2);
    EXPECT_EQ(value("b"), 1);
    add("c", 60, 80, 100); // a colour that isn't there
    paint(view);
}

TEST_F(Bars, RectanglesHaveTheColoursThatOthersSay) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "rectbar", R"({"patching_rect": [0, 0, 100, 20], "expand": 0,
        "normalheight": 20, "color": [1, 0, 0, 1], "color2": [0, 1, 0, 1], "playcolor": [0, 0, 1, 1]})");
    _jbox* const other = new_box(p, "viewbox", "{}");
    // What the supplier answers for the rectangles 0 to 4. There must be an entry for each, as i
    // is used as an index unchecked.
    static long states[] = {2, 7, 8, -1, 0}, asked;
    // Static variables need no capture, so the + can turn the lambda into a plain function
    // pointer.
    object_addmethod(
        other,
        (method) + [](void*, long id, long i) {
            asked = id;
            return states[i];
        },
        "getstate", ATYPE_CANT, 0);
    object_attr_setobj(box, "statesupplier"_sym, other);
    object_attr_setlong(box, "id"_sym, 5);
    // Five rectangles of 20 fill the 100 of the box, all with the same value of their own, so
    // differences in colour come from the supplier.
    for (int i = 0; i < 5; ++i) {
        atom a[] = {symbol_atom(std::to_string(i).c_str()), float_atom(20 * i),
                    float_atom(20 * i + 20), long_atom(1)};
        object_method_typed(box, "addrect"_sym, 4, a, nullptr);
    }
    const juce::Image image = paint(show(p, 200, 100));
    // State 2 gives color2, 7 gives playcolor, and 8 and -1 both give color. The fifth rectangle,
    // with state 0, is added but its colour isn't compared.
    const juce::Colour wanted[] = {juce::Colour(0xff00ff00), juce::Colour(0xff0000ff),
                                   juce::Colour(0xffff0000), juce::Colour(0xffff0000)};
    // The box is at 0, 0, so 20 * i + 10 is the middle of a rectangle: x 70 for the fourth.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(image.getPixelAt(20 * i + 10, 10), wanted[i]) << i;
    EXPECT_EQ(asked, 5);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

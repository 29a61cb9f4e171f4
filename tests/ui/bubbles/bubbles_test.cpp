// Bubbles by themselves: where they lie, how they are drawn, and how long they stay.
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"

namespace {

using Bubble = ShownTest;

// A bubble whose content is an orange rectangle of a given size, so its place and drawing depend
// on no text or font. The using lines make circle and circleColour public, as the tests print
// them.
class Plain : public MyBubbleComponent {
public:
    Plain(int w, int h) : width(w), height(h) {}
    using MyBubbleComponent::circle;
    using MyBubbleComponent::circleColour;

private:
    void getContentSize(int& w, int& h) override { w = width, h = height; }
    void paintContent(juce::Graphics& g, int w, int h) override {
        g.setColour(juce::Colours::orange);
        g.fillRect(0, 0, w, h);
    }
    const int width, height;
};

juce::Rectangle<int> screen() {
    return juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
}

// Something of the desktop lies along each edge of the screen.
class Panels {
public:
    // The four numbers differ, so that a mix-up of two sides would show. A display of 1000 by 800
    // at 0 0 keeps a usable area of 930 by 730 at 50 30.
    Panels() {
        display.userArea = display.totalArea.withTrimmedLeft(50)
                               .withTrimmedTop(30)
                               .withTrimmedRight(20)
                               .withTrimmedBottom(40);
    }
    ~Panels() { display.userArea = display.totalArea; }

private:
    juce::Displays::Display& display = const_cast<juce::Displays::Display&>(
        *juce::Desktop::getInstance().getDisplays().getPrimaryDisplay());
};

juce::Rectangle<int> around(juce::Point<int> middle, int width, int height) {
    return juce::Rectangle<int>(width, height).withCentre(middle);
}

// Tells the place counted from the target, then the size. A bubble of 70 by 30 at 110 60 gives "10
// -40 70 30" for a target at 100 100, so the text does not depend on where the screen has its
// middle.
std::string beside(const juce::Component& bubble, juce::Point<int> target) {
    return (bubble.getBounds() - target).toString().toStdString();
}

} // namespace

TEST_F(Bubble, LiesWhereThereIsRoom) {
    if (!runs_on_display())
        return;
    // Must come before screen() is read, or desk would still contain the panels.
    const Panels panels;
    const juce::Rectangle<int> desk = screen();
    const juce::Point<int> middle = desk.getCentre();
    Plain bubble(70, 30);
    // The first two targets are small and lie 30 pixels in from an edge. The other two are strips
    // 41 high that leave 3 pixels free at either side, so there is room only below the one and
    // above the other.
    const std::pair<const char*, juce::Rectangle<int>> edges[] = {
        {"at the right", around({desk.getRight() - 30, middle.y}, 20, 10)},
        {"at the left", around({desk.getX() + 30, middle.y}, 20, 10)},
        {"at the top", desk.withHeight(41).reduced(3, 0)},
        {"at the bottom", desk.withTop(desk.getBottom() - 41).reduced(3, 0)},
    };
    for (const auto& [name, target] : edges) {
        int left, right, above, below;
        MyBubbleComponent::getAvailableSpace(left, right, above, below, target);
        // The target lies within the usable area, so both gaps and its own width make up the whole
        // width: 3 + 3 + (width - 6) for the strips. Gaps measured up to the edge of the display
        // would add up to more.
        EXPECT_EQ(left + right + target.getWidth(), desk.getWidth());
        EXPECT_EQ(above + below + target.getHeight(), desk.getHeight());
        bubble.setPosition(target);
        note(name + (": " + beside(bubble, target.getCentre())));
    }

    // It points at a place, which may lie beside the middle of the target.
    const struct {
        const char* name;
        juce::Point<int> tip; // from the middle of the target
        // The middle of the target, a box of 40 by 8. Places near an edge come in pairs one pixel
        // apart, such as 58 and 59 below the upper one, so the stored text records what a single
        // pixel changes.
        juce::Point<int> from;
        int bias = 0;
        bool centred = false;
    } tips[] = {
        {"in the middle", {0, 0}, middle},
        {"at its upper left", {-1, -1}, middle},
        {"at its lower right", {1, 1}, middle},
        {"at its upper left, to the right", {-1, -1}, middle, 1},
        {"at its lower right, to the left", {1, 1}, middle, -1},
        {"near the upper edge", {-1, -1}, {middle.x, desk.getY() + 58}},
        {"a little below the upper edge", {-1, -1}, {middle.x, desk.getY() + 59}},
        {"near the left edge", {-1, 1}, {desk.getX() + 102, middle.y}},
        {"a little beside the left edge", {-1, 1}, {desk.getX() + 103, middle.y}},
        {"near the right edge", {1, 1}, {desk.getRight() - 101, middle.y}},
        {"a little beside the right edge", {1, 1}, {desk.getRight() - 102, middle.y}},
        {"near the lower edge", {1, 1}, {middle.x, desk.getBottom() - 54}},
        {"a little above the lower edge", {1, 1}, {middle.x, desk.getBottom() - 55}},
        {"centred", {5, 3}, middle, 0, true},
        {"centred at the lower edge", {5, 3}, {middle.x, desk.getBottom() - 20}, 0, true},
        {"centred near it", {5, 3}, {middle.x, desk.getBottom() - 57}, 0, true},
        {"centred a little above it", {5, 3}, {middle.x, desk.getBottom() - 58}, 0, true},
    };
    for (const auto& each : tips) {
        // One bubble serves for the whole table, so both settings are made anew for each row.
        // Otherwise the bias of -1 from the fifth row would still hold in the rows after it.
        bubble.setBias(each.bias);
        bubble.centreMode = each.centred;
        const juce::Point<int> tip = each.from + each.tip;
        bubble.setPosition(tip.x, tip.y, around(each.from, 40, 8));
        note(each.name + (": " + beside(bubble, each.from)));
    }
    expect_stored("tests/ui/bubbles/places.txt", all);
}

TEST_F(Bubble, IsDrawnAsWanted) {
    if (!runs_on_display())
        return;
    // Empty in the first round and filled in the second. As it lives outside the loop, it also
    // holds for the pointing bubble at the end.
    std::optional<Compositing> compositing;
    for (const bool transparent : {false, true}) {
        if (transparent)
            compositing.emplace();
        note(transparent ? "where windows may be transparent" : "where windows are opaque");
        // Apart from the plain one, each kind changes one setting of a new bubble, so a difference
        // in the stored text belongs to that setting. The two circles differ only in the last
        // flag.
        const std::pair<const char*, std::function<void(Plain&)>> kinds[] = {
            {"plain", [](Plain&) {}},
            {"with margins", [](Plain& b) { b.setMargins(6, 8, 10); }},
            {"wide", [](Plain& b) { b.setMinimumWidth(120); }},
            {"round", [](Plain& b) { b.setRound(12); }},
            {"with an arrow", [](Plain& b) { b.setShowArrow(true); }},
            {"far away", [](Plain& b) { b.distanceFromTarget = 40; }},
            {"hidden", [](Plain& b) { b.setShowBubble(false); }},
            {"coloured",
             [](Plain& b) {
                 b.setColours(juce::Colours::red, juce::Colours::green, juce::Colours::blue);
             }},
            {"with a circle",
             [](Plain& b) { b.setUseCircle(true, 25, 5, Plain::circleAnywhere, false); }},
            {"with another circle",
             [](Plain& b) { b.setUseCircle(true, 25, 5, Plain::circleAnywhere, true); }},
            {"with a circle that is off",
             [](Plain& b) { b.setUseCircle(false, 25, 5, Plain::circleAnywhere, false); }},
        };
        for (const auto& [name, make] : kinds) {
            Plain bubble(70, 30);
            make(bubble);
            const juce::Point<int> at = screen().getCentre();
            bubble.setPosition(at.x, at.y, around(at, 40, 8));
            std::string circle = " circle " + bubble.circle.getBounds().toString().toStdString() +
                                 " " + bubble.circleColour.toString().toStdString();
            note(name + (" " + beside(bubble, at)) + (bubble.circle.isEmpty() ? "" : circle));
            bubble.setVisible(true);
            bubble.setTopLeftPosition(0, 0);
            all += shown(bubble);
            bubble.setPosition(around({screen().getRight() - 30, at.y}, 20, 10));
            note("  beside something " + beside(bubble, {screen().getRight() - 30, at.y}));
        }
    }
    // Only what it points at changes.
    Plain pointing(70, 30);
    pointing.setShowArrow(true);
    pointing.centreMode = true;
    const juce::Point<int> middle = screen().getCentre();
    for (const int x : {-10, 20}) {
        pointing.setPosition(middle.x + x, middle.y, around(middle, 40, 8));
        note("pointing " + std::to_string(x) + " from the middle " + beside(pointing, middle));
        all += shown_again(pointing);
    }
    // Both start as true, so the check below cannot pass unless the bubble sets both to false.
    bool itself = true, parts = true;
    pointing.getInterceptsMouseClicks(itself, parts);
    EXPECT_FALSE(itself || parts);
    EXPECT_TRUE(pointing.isAlwaysOnTop());
    expect_stored("tests/ui/bubbles/shapes.txt", all);
}

TEST_F(Bubble, SaysSomething) {
    if (!runs_on_display())
        return;
    const juce::Point<int> at = screen().getCentre();
    const auto add = [&](const std::string& name, MyBubbleMessageComponent& bubble) {
        note(name + " " + beside(bubble, at));
        bubble.setTopLeftPosition(0, 0);
        all += shown_again(bubble);
    };
    for (const bool keeps : {false, true})
        for (const char* const text :
             {"", "words", "two\nlines", "two\r\nlines", "some\rlines\n",
              "many words, which need more than a single line as they say all that there is"}) {
            MyBubbleMessageComponent bubble(keeps);
            bubble.showAt(at.x, at.y, around(at, 40, 8), text);
            note("'" + bubble.getText().toStdString() + "'");
            add(keeps ? "keeps lines" : "joins lines", bubble);
        }
    // As wide as a line may be, and a pixel or two more.
    juce::String line = "words that stand in a line";
    const juce::Font bold = interface_font(13, "Bold");
    // Ends with the first text wider than 250, so without its last letter the line still fits. If
    // the widths were 249 and then 251, these two would be tried. The narrow letter keeps the step
    // across the limit small.
    while (bold.getStringWidth(line) <= 250)
        line += "i";
    for (const juce::String& text : {line.dropLastCharacters(1), line}) {
        MyBubbleMessageComponent bubble;
        bubble.showAt(at.x, at.y, around(at, 40, 8), text);
        add("as wide as " + std::to_string(bold.getStringWidth(text)), bubble);
        bubble.setText("another"); // it keeps its size
        add("with another text", bubble);
    }
    for (const bool ring : {false, true}) {
        MyBubbleMessageComponent bubble;
        bubble.setUseActivityIndicator(true, juce::Colours::red, juce::Colours::blue, ring);
        bubble.showAt(at.x, at.y, around(at, 40, 8), "words");
        add(ring ? "ring" : "dot", bubble);
        bubble.setUseActivityIndicator(true, juce::Colours::green, juce::Colours::white, ring);
        add("has one already", bubble);
        if (!ring) {
            // The dot changes by itself after a while, so the test waits for a drawing that
            // differs from this one. A fixed pause might catch either state.
            const std::string lit = shown(bubble);
            EXPECT_TRUE(wait_until([&] { return shown(bubble) != lit; }));
            add("dot that went out", bubble);
            bubble.setText("more");
            add("dot with another text", bubble);
            const std::string again = shown(bubble);
            EXPECT_TRUE(wait_until([&] { return shown(bubble) != again; }));
            bubble.showAt(around(at, 40, 8).withX(screen().getRight() - 60), "beside");
            all += shown(bubble);
        }
        bubble.setUseActivityIndicator(false, {}, {}, ring);
        bubble.showAt(around(at, 40, 8).withX(screen().getRight() - 60), "words");
        all += shown(bubble);
    }
    expect_stored("tests/ui/bubbles/texts.txt", all);
}

namespace {
// What it follows, in a window that has the focus.
struct Followed {
    // Returns only once the window has the focus or the wait has failed, since a bubble is not
    // shown while another program is in front. The window system gives the focus some time after
    // toFront asks for it.
    Followed() {
        window.setBounds(around(screen().getCentre(), 300, 200));
        window.addAndMakeVisible(*part);
        part->setBounds(50, 50, 100, 40);
        window.setVisible(true);
        window.addToDesktop(0);
        window.toFront(true);
        EXPECT_TRUE(wait_until([&] { return window.getPeer()->isFocused(); }));
    }
    juce::Component window;
    // A pointer lets a test delete the part while the window lives on. Being declared after the
    // window, it is destroyed first, when its parent still exists.
    std::unique_ptr<juce::Component> part = std::make_unique<juce::Component>();
};

// The caller does not own the bubble and gets a pointer that turns null when the bubble is
// deleted. That happens when the followed component goes, when its time is over or by
// fadeOutAndDelete.
juce::Component::SafePointer<MyBubbleMessageComponent> new_bubble() {
    auto* const bubble = new MyBubbleMessageComponent;
    bubble->addToDesktop(0);
    return bubble;
}
} // namespace

TEST_F(Bubble, FollowsAComponentAndGoesWithIt) {
    if (!runs_on_display())
        return;
    const std::pair<const char*, std::function<void(Followed&)>> ends[] = {
        {"hidden", [](Followed& f) { f.part->setVisible(false); }},
        {"taken out", [](Followed& f) { f.window.removeChildComponent(f.part.get()); }},
        {"deleted", [](Followed& f) { f.part = nullptr; }},
    };
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        Followed target;
        const auto bubble = new_bubble();
        bubble->setInterceptsMouseClicks(true, false);
        EXPECT_FALSE(bubble->showContentAt(nullptr));
        EXPECT_FALSE(bubble->isVisible());
        // In these tests the answer is true where the call brings a hidden bubble into view. A
        // null target gives false, and so does a repeated call, though the bubble stays visible.
        EXPECT_TRUE(bubble->showContentAt(target.part.get()));
        EXPECT_TRUE(bubble->isVisible());
        bool self = false, children = true;
        bubble->getInterceptsMouseClicks(self, children);
        EXPECT_TRUE(self && !children); // the mouse may rest on it as before
        EXPECT_FALSE(bubble->showContentAt(target.part.get())); // it did already
        EXPECT_TRUE(bubble->isVisible());
        const juce::Point<int> before = bubble->getPosition();
        // From 50 50 to 80 57, so the bubble has to move by 30 and 7. It does so within the call,
        // as no messages are handled in between.
        target.part->setTopLeftPosition(80, 57);
        EXPECT_EQ(bubble->getPosition() - before, juce::Point<int>(30, 7));
        juce::Component other; // is of no interest any more
        target.window.addAndMakeVisible(other);
        // Turning back to the first component must cut the tie to the other one. Otherwise hiding
        // the other would delete the bubble, as hiding the first one does.
        bubble->showContentAt(&other);
        bubble->showContentAt(target.part.get());
        other.setVisible(false);
        ASSERT_TRUE(bubble);
        end(target);
        EXPECT_FALSE(bubble);
    }
}

TEST_F(Bubble, IsHiddenWhereNobodyWouldSeeWhatItPointsAt) {
    if (!runs_on_display())
        return;
    {
        juce::Component behind; // another program is in front
        behind.setBounds(around(screen().getCentre(), 300, 200));
        behind.setVisible(true);
        behind.addToDesktop(0);
        // Holds only while no window of the test has the focus, so this block stands before
        // Followed, which asks for it.
        ASSERT_FALSE(juce::Process::isForegroundProcess());
        const auto early = new_bubble();
        EXPECT_FALSE(early->showContentAt(&behind));
        EXPECT_FALSE(early->isVisible());
    }
    Followed target;
    const auto bubble = new_bubble();
    ASSERT_TRUE(bubble->showContentAt(target.part.get()));
    const juce::Rectangle<int> part = target.part->getScreenBounds();
    const juce::Point<int> aim = part.getCentre(), from = bubble->getBounds().getCentre();
    // The corner of the part that lies opposite to the bubble. For a bubble to the right of the
    // part and above it, getX and getBottom are taken, which is the lower left corner.
    const juce::Point<int> farcorner(from.x > aim.x ? part.getX() : part.getRight(),
                                     from.y > aim.y ? part.getY() : part.getBottom());
    const struct {
        const char* name;
        // A window of 8 by 8 around a corner covers 4 by 4 pixels of the part, and the one at the
        // lower right covers 5 by 5, so a small overlap is enough to hide the bubble.
        juce::Rectangle<int> window;
        bool seen;
    } cases[] = {
        {"over the corner that is far from the bubble", around(farcorner, 8, 8), false},
        {"over a corner", {part.getRight() - 5, part.getBottom() - 5, 50, 50}, false},
        {"over the bubble", bubble->getBounds().reduced(3), false},
        {"elsewhere", {screen().getX(), screen().getY(), 20, 20}, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        juce::Component above;
        above.setBounds(each.window);
        above.setVisible(true);
        above.addToDesktop(0);
        above.toFront(false);
        // False in each row for one of two reasons: a covered bubble is hidden, and one that is in
        // view already does not appear anew. The next line tells them apart.
        EXPECT_FALSE(bubble->showContentAt(target.part.get()));
        EXPECT_EQ(bubble->isVisible(), each.seen);
        above.setVisible(false);
        EXPECT_EQ(bubble->showContentAt(target.part.get()), !each.seen); // it comes back
        EXPECT_TRUE(bubble->isVisible());
    }
    target.part->setTopLeftPosition(-20, 50); // beyond the edge of its window
    const auto other = new_bubble();
    EXPECT_FALSE(other->showContentAt(target.part.get()));
    EXPECT_FALSE(other->isVisible());
    other->fadeOutAndDelete();
    bubble->fadeOutAndDelete();
    EXPECT_FALSE(bubble || other);
}

TEST_F(Bubble, StaysWhileTheMouseRestsOnIt) {
    if (!runs_on_display())
        return;
    Followed target;
    const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), {}, {}, 1, 0, 0,
                                 0, 0, &target.window, &target.window, {}, {}, {}, 1, false);
    const auto touched = new_bubble(), other = new_bubble(), lasting = new_bubble();
    for (const auto& each : {touched, other})
        each->setDuration(20);
    lasting->showContentAt(target.part.get());
    touched->showContentAt(target.part.get());
    touched->mouseEnter(event);
    touched->showContentAt(target.part.get()); // another text
    // Shown after touched and with the same duration. When this one has gone, the time of touched
    // would be over as well, so only the mouse can have kept it.
    other->showContentAt(target.part.get());
    EXPECT_TRUE(wait_until([&] { return !other; }));
    ASSERT_TRUE(touched && lasting);
    touched->mouseExit(event);
    lasting->mouseExit(event);
    EXPECT_TRUE(wait_until([&] { return !touched; }));
    ASSERT_TRUE(lasting);

    juce::ComponentAnimator& animator = juce::Desktop::getInstance().getAnimator();
    for (const auto& [in, out] : {std::pair(0, 0), {1, 0}, {0, 1}, {1'000'000, 1'000'000}}) {
        const auto fading = new_bubble();
        fading->setFadeTimes(in, out);
        fading->fadeIn();
        EXPECT_EQ(animator.isAnimating(fading.getComponent()), in > 0);
        EXPECT_TRUE(fading->isVisible());
        // Ends the fading in, so an animation found further down can only come from fading out.
        animator.cancelAllAnimations(true);
        fading->fadeOutAndDelete();
        EXPECT_FALSE(fading);
        // The bubble is deleted at once even if the fading takes long, so the animator is asked
        // whether anything moves, not whether the bubble does.
        EXPECT_EQ(animator.isAnimating(), out > 0);
        animator.cancelAllAnimations(true);
    }
    // One with a new text comes before the others.
    const auto later = new_bubble();
    later->setVisible(true);
    juce::Desktop& desktop = juce::Desktop::getInstance();
    // The desktop lists its windows from back to front, so the last one lies in front.
    const auto front = [&] { return desktop.getComponent(desktop.getNumComponents() - 1); };
    later->toFront(false);
    EXPECT_EQ(front(), later);
    lasting->setText("more");
    EXPECT_EQ(front(), lasting);
    later->fadeOutAndDelete();
    lasting->fadeOutAndDelete();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The search and the errors in a patcher's window.
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/painted/components.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "ui/widgets/FindComponent.h"
#include "view/canvas/PatcherComponentDisableScreen.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/SaveByNameComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <string>

namespace {

// The tests open a window with open(), change it through commands or messages, and read back what
// the bars and the canvas show. Each test returns at once when there is no display to run on,
// since a window is needed for all of it.
class FrameBars : public ViewTest {
protected:
    // Makes the view itself rather than asking the patcher for one, with the patcher as its single
    // creation argument. Called twice for one patcher it gives two windows. The "vis" message
    // shows the view, and its frame and canvas are used right after it.
    _patcherview* open(_jpatcher* p) {
        atom argument;
        atom_setobj(&argument, p);
        auto* const view =
            (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
        object_method(view, "vis"_sym);
        return view;
    }
    // Null when the window has no such bar. The cast isn't checked, and a pointer kept from here
    // is of no use once the bar has closed, so a test that waits for the end of the bar has to ask
    // again.
    static FindComponent* find_bar(_patcherview* view) {
        return (FindComponent*)view->frame->getBar(PatcherFrameComponent::findBar);
    }
    // Each id is followed by a space, so a result of "early " says that this box is selected and
    // no other one is. Expected values need that last space, too.
    static juce::String selected(_patcherview* view) {
        juce::String ids;
        for (SelectableComponent* c : view->canvas->getBoxSelection().getItemArray())
            ids << ((_jbox*)c->getObject())->id->name << " ";
        return ids;
    }
    static void run(_patcherview* view, const char* command) {
        object_handlecommand(view, gensym(command), 0, nullptr, nullptr);
    }
};

// The order in this text differs from the order on the canvas: "late" comes first but lies at 200,
// "early" at 20 and "named" at 100. A search for "verse" finds three boxes here, "named" only by
// its varname "reverse", and one more in the subpatcher. None of them is in the presentation.
const char* const some_boxes = R"({"patcher": {"boxes": [
    {"box": {"zubclass": "newobj", "id": "late", "text": "print Verse",
             "patching_rect": [20, 200, 90, 22]}},
    {"box": {"zubclass": "newobj", "id": "early", "text": "s verse",
             "patching_rect": [20, 20, 90, 22]}},
    {"box": {"zubclass": "viewbox", "id": "named", "varname": "reverse",
             "patching_rect": [20, 100, 90, 22]}},
    {"box": {"zubclass": "newobj", "id": "other", "text": "int", "patching_rect": [200, 20, 90, 22]}},
    {"box": {"zubclass": "newobj", "id": "inner", "text": "p inner", "patching_rect": [200, 90, 90, 22],
             "patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": "deep", "text": "r verse",
                                            "patching_rect": [20, 20, 90, 22]}}], "lines": []}}}
], "lines": []}})";

} // namespace

// Follows one search through its steps: the count, stepping in both directions, selecting all,
// then boxes that go or change while the bar is open, and at last closing it with Escape.
TEST_F(FrameBars, FindStepsThroughTextsAndNames) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open(new_patcher(some_boxes));
    patcherview_set_locked(view, 0);
    EXPECT_EQ(object_method(view, "find_active"_sym), nullptr);
    // Kept to compare with the end, as stepping through the boxes may scroll the canvas.
    const _rect seen = view->canvas->getVisibleCanvasRect();
    run(view, "find");
    FindComponent* const bar = find_bar(view);
    ASSERT_NE(bar, nullptr);
    // Upper case on purpose: the boxes have "Verse" and "verse", and both are to be found.
    bar->setFindText("VERSE");
    object_method(view, "findtextchanged"_sym);
    // The first child of the bar is the label with the count for this patcher, the second the one
    // for its subpatchers. Another order of the children would break these casts, which nothing
    // checks.
    EXPECT_EQ(((juce::Label*)bar->getChildComponent(0))->getText(), "3 found");
    EXPECT_EQ(((juce::Label*)bar->getChildComponent(1))->getText(), "1 in subpatchers");
    // Steps go from top to bottom, by 20, 100 and 200, and not by the order in the file. The
    // fourth step begins again at the top.
    for (const char* id : {"early ", "named ", "late ", "early "}) {
        object_method(view, "findreturnkeypressed"_sym);
        EXPECT_EQ(selected(view), id);
    }
    // From the first box backwards it goes round to the last one.
    run(view, "findprev");
    EXPECT_EQ(selected(view), "late ");
    object_method(view, "findselectallclicked"_sym);
    EXPECT_EQ(view->canvas->getBoxSelection().getNumSelected(), 3);
    char* text = nullptr;
    // The text comes back as it was typed, not in lower case, in memory that the caller has to
    // free with sysmem_freeptr.
    object_method(view, "getfindtext"_sym, &text);
    EXPECT_STREQ(text, "VERSE");
    sysmem_freeptr(text);

    // A found box may go, and others are found then.
    const auto says = [&](const char* text) {
        return wait_until(
            [=] { return ((juce::Label*)bar->getChildComponent(0))->getText() == text; });
    };
    // Freed directly and not by a command of the view, so the search has to notice it by itself.
    // "named" and "late" remain.
    object_free(jpatcher_getboxfromid(view->patcher, "early"_sym));
    EXPECT_TRUE(says("2 found"));
    _jbox* const named = jpatcher_getboxfromid(view->patcher, "named"_sym);
    // The name was the only thing that matched in this box, so 2 becomes 1. With "verse" as its
    // name it counts again.
    object_attr_setsym(named, "varname"_sym, "other"_sym);
    EXPECT_TRUE(says("1 found"));
    object_attr_setsym(named, "varname"_sym, "verse"_sym);
    EXPECT_TRUE(says("2 found"));
    // Only "named" is put into the presentation. Once the view shows that, "late" no longer counts
    // although its text still matches.
    object_attr_setchar(named, "presentation"_sym, 1);
    object_attr_setchar(view, "presentation"_sym, 1);
    EXPECT_TRUE(says("1 found"));
    object_attr_setchar(view, "presentation"_sym, 0);
    EXPECT_TRUE(says("2 found"));
    // Nothing is compared here: the step only has to cope with a list in which one box is gone and
    // another has changed.
    run(view, "findnext");

    // The key goes straight to the editor inside the text field. The loop is still walking through
    // the children of the bar when keyPressed returns, so the bar has to outlive that call and may
    // close only afterwards.
    for (juce::Component* const c : bar->getChildren())
        if (auto* const field = dynamic_cast<ClearableTextEditor*>(c))
            field->getEditor().keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
    // From here on the old pointer to the bar must not be used.
    EXPECT_TRUE(wait_until([&] { return !find_bar(view); }));
    // Closing the bar leaves the canvas at the height where it was before the search.
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().y, seen.y);
    run(view, "findnext"); // without a bar nothing happens
}

// Unlike the test above, this one doesn't wait: when a command returns, the count and the buttons
// must already fit the boxes that are left.
TEST_F(FrameBars, FindKnowsWhatWasDeletedAndCameBack) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open(new_patcher(some_boxes));
    patcherview_set_locked(view, 0);
    run(view, "find");
    FindComponent* const bar = find_bar(view);
    ASSERT_NE(bar, nullptr);
    bar->setFindText("verse");
    object_method(view, "findtextchanged"_sym);
    const auto found = [&] { return ((juce::Label*)bar->getChildComponent(0))->getText(); };
    // The first underlined button stands for the ones that step. Without such a button the answer
    // is false, which would let the check after deleting pass, but not the one after undoing.
    const auto can_step = [&] {
        for (const juce::Component* const child : bar->getChildren())
            if (const auto* const button = dynamic_cast<const UnderlinedButton*>(child))
                return button->isEnabled();
        return false;
    };
    EXPECT_EQ(found(), "3 found");
    // Selects the three found boxes, so that "clr" deletes just these and the search is left with
    // nothing.
    object_method(view, "findselectallclicked"_sym);
    run(view, "clr");
    EXPECT_EQ(found(), "0 found");
    EXPECT_FALSE(can_step());
    // The boxes come back without anyone typing the text again, so the bar must have kept its
    // search while it found nothing.
    run(view, "undo");
    EXPECT_EQ(found(), "3 found");
    EXPECT_TRUE(can_step());
    run(view, "presentation"); // in which there is none of them
    EXPECT_EQ(found(), "0 found");
    run(view, "presentation");
    EXPECT_EQ(found(), "3 found");
}

// The two counts can be clicked, and each then offers a list of what was found. The keys choose
// from it: the first list selects in this window, the second opens the subpatcher.
TEST_F(FrameBars, FindListsWhatItFoundHereAndInside) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open(new_patcher(some_boxes));
    patcherview_set_locked(view, 0);
    atom wanted;
    atom_setsym(&wanted, "verse"_sym);
    // The bar wasn't opened before: this message opens it and searches at once.
    object_method_typed(view, "rawfind"_sym, 1, &wanted, nullptr); // as links in pages do
    FindComponent* const bar = find_bar(view);
    ASSERT_NE(bar, nullptr);
    const juce::Component &here = *bar->getChildComponent(0), &inside = *bar->getChildComponent(1);
    EXPECT_EQ(((const juce::Label&)here).getText(), "3 found");
    using Key = juce::KeyPress;
    // The keys are given before the click whose list they answer. Two steps down reach the second
    // entry, which is "named", as the list is in the order of the canvas.
    type({Key::downKey, Key::downKey, Key::returnKey});
    click_on(here);
    EXPECT_EQ(selected(view), "named ");
    // Escape leaves the list without choosing, so the selection stays as it was.
    type({Key::downKey, Key::escapeKey});
    click_on(here);
    EXPECT_EQ(selected(view), "named ");
    type({Key::downKey, Key::returnKey});
    click_on(here);
    EXPECT_EQ(selected(view), "early ");

    auto* const inner =
        (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(view->patcher, "inner"_sym));
    // No window shows the subpatcher yet, so a view found after the click was opened by it.
    EXPECT_EQ(jpatcher_get_firstview(inner), nullptr);
    object_attr_setchar(inner, "locked"_sym, 0);
    type({Key::downKey, Key::returnKey});
    click_on(inside);
    auto* const opened = (_patcherview*)jpatcher_get_firstview(inner);
    ASSERT_NE(opened, nullptr);
    ASSERT_NE(find_bar(opened), nullptr);
    // The new window takes over the search text in a bar of its own and selects the box that was
    // chosen, while the first window keeps its selection.
    EXPECT_EQ(find_bar(opened)->getFindText(), "verse");
    EXPECT_EQ(selected(opened), "deep ");
    EXPECT_EQ(selected(view), "early ");
}

// Static because the methods below are lambdas without captures, which have no other place to
// write to. Everything is appended, so the order of the messages can be checked as well.
static std::string s_saver; // what it heard

// An object made up for this test answers what the overlay asks, and notes what it is told. The
// window is freed while the overlay is still there, which must neither end it twice nor leave out
// the cleanup.
TEST_F(FrameBars, SaveByNameEndsOnceAndReleasesItsOwner) {
    if (!runs_on_display())
        return;
    read_interface();
    zubclass* const c =
        class_new("saver", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    const auto add = [c](const char* name, auto function) {
        // The plus turns the lambda into a plain function pointer, which can then be cast to a
        // method. This works only as long as the lambda captures nothing.
        class_addmethod(c, (method) + function, name, ATYPE_CANT, 0);
    };
    add("getcount", [](void*, long* count) { *count = 1; });
    add("gettext", [](void*, const char** text) { *text = "verse"; });
    add("getcmd", [](void*, symbol** command) { *command = "lock"_sym; });
    add("savebynamedescriptionstring", [](void*) { return "Save as"; });
    add("savebynamesuccessstring", [](void*) { return "Saved"; });
    add("savebynamereturnkey", [](void*, const char* t) { s_saver += std::string("save ") + t; });
    add("savebynamefocuslost", [](void*, const char*) { s_saver += " lost"; });
    add("disappeartime", [](void*, long) { s_saver += " ends"; });
    add("cleanup", [](void*) { s_saver += " cleanup"; });
    class_register("nobox"_sym, c);
    auto* const owner = (object*)object_alloc(c);
    _patcherview* const view = open(new_patcher(some_boxes));
    view->frame->showSaveByName(owner);
    // The overlay is looked for as the last child, which is the one in front of the others. The
    // dynamic_cast gives null if something else lies there.
    auto* const overlay = dynamic_cast<SaveByNameComponent*>(
        view->frame->getChildComponent(view->frame->getNumChildComponents() - 1));
    ASSERT_NE(overlay, nullptr);
    EXPECT_EQ(overlay->textForPhase(), "Save as");
    EXPECT_TRUE(view->frame->getLocalBounds().contains(overlay->getBounds()));
    EXPECT_GT(overlay->getHeight(), 0);
    // Return in the field saves the text that the owner gave with "gettext", so "save verse" is
    // expected without typing anything.
    for (juce::Component* const child : overlay->getChildren())
        if (auto* const field = dynamic_cast<ClearableTextEditor*>(child))
            field->getEditor().keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    EXPECT_TRUE(wait_until([] { return s_saver.find("ends") != std::string::npos; }));
    EXPECT_EQ(overlay->textForPhase(), "Saved");
    // Position 0 means that saving was the first thing the owner heard.
    EXPECT_EQ(s_saver.find("save verse"), 0u);
    object_free(view); // before it has faded
    EXPECT_NE(s_saver.find("cleanup"), std::string::npos);
    // The first and the last place are the same, so it was told of the end once, although the view
    // was freed after that.
    EXPECT_EQ(s_saver.find("ends"), s_saver.rfind("ends"));
    // The owner belongs to whoever made it: neither the overlay nor the view may have freed it
    // before.
    object_free(owner);
}

// Goes through the list of errors by its index and compares it with the bar: the same error twice,
// one from a subpatcher, a box and an owner that vanish, and warnings that go ahead.
TEST_F(FrameBars, ErrorsAreShownOnceAndLeadToTheirBox) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(some_boxes);
    _patcherview* const view = open(p);
    patcherview_set_locked(view, 0);
    // Looked up at each call, as the bar comes with the first error and goes with the last.
    const auto bar = [view] { return view->frame->getBar(PatcherFrameComponent::errorBar); };
    EXPECT_EQ(bar(), nullptr);
    _jbox* const box = jpatcher_getboxfromid(p, "other"_sym);
    receiver* const owner = receiver_new("owner");
    // The same error twice makes one entry. That is why "the second" is found at index 1 below,
    // and nothing at index 2.
    for (int i = 0; i < 2; ++i)
        jpatcher_error_obtrusive_owner(p, box, "the first", owner, (void*)7, "why", "zub:nothing",
                                       nullptr);
    // One of a closed subpatcher comes here, too.
    void* const inner = jbox_get_object(jpatcher_getboxfromid(p, "inner"_sym));
    jpatcher_error_obtrusive(inner, nullptr, "the second", nullptr, nullptr, nullptr);
    const char* text = nullptr;
    EXPECT_EQ(jpatcher_get_obtrusiveerror(p, 1, nullptr, &text, nullptr, nullptr, nullptr, nullptr,
                                          nullptr),
              0);
    EXPECT_STREQ(text, "the second");
    EXPECT_EQ(jpatcher_get_obtrusiveerror(p, 2, nullptr, &text, nullptr, nullptr, nullptr, nullptr,
                                          nullptr),
              -1);
    ASSERT_NE(bar(), nullptr);
    EXPECT_TRUE(wait_until([&] { return bar()->getAlpha() == 1; })); // it fades in
    const juce::Point<float> middle(60, 13);
    const juce::Time now = juce::Time::getCurrentTime();
    // A click made by hand, in the coordinates of the bar. It is used again after the box is gone.
    const juce::MouseEvent click(juce::Desktop::getInstance().getMainMouseSource(), middle, {}, 1,
                                 0, 0, 0, 0, bar(), bar(), now, middle, now, 1, false);
    // A click on the text of an error selects the box it is about.
    bar()->mouseDown(click);
    EXPECT_EQ(selected(view), "other ");

    // The drawing as a string, taken while the box exists, to see that the bar is drawn
    // differently afterwards.
    const std::string named = drawing_of(*bar());
    object_free(box);
    // Set to something that isn't null, so that the null below must have been written by the call.
    void* object = view;
    EXPECT_EQ(jpatcher_get_obtrusiveerror(p, 0, &object, &text, nullptr, nullptr, nullptr, nullptr,
                                          nullptr),
              0);
    EXPECT_EQ(object, nullptr);
    EXPECT_NE(drawing_of(*bar()), named); // it is no longer there
    // The error is still listed but has no box to lead to, and the click has to cope with that.
    // Its owner goes next, before the error is cleared.
    bar()->mouseDown(click);
    object_free(owner);
    // Two errors are left. Clearing the first moves the other to index 0 and keeps the bar, and
    // clearing that one removes it.
    jpatcher_clear_obtrusiveerror(p, 0);
    ASSERT_NE(bar(), nullptr);
    jpatcher_clear_obtrusiveerror(p, 0);
    EXPECT_EQ(bar(), nullptr);
    // The error comes first, but both warnings are put before it, in the order in which they were
    // given: "an old file", "a lost one", "the last".
    jpatcher_error_obtrusive(p, nullptr, "the last", nullptr, nullptr, nullptr);
    // What may cost work doesn't wait until others are dismissed.
    jpatcher_warning(p, nullptr, "an old file");
    jpatcher_warning(inner, nullptr, "a lost one");
    for (const char* const next : {"an old file", "a lost one", "the last"}) {
        jpatcher_get_obtrusiveerror(p, 0, nullptr, &text, nullptr, nullptr, nullptr, nullptr,
                                    nullptr);
        EXPECT_STREQ(text, next);
        jpatcher_clear_obtrusiveerror(p, 0);
    }
    object_free(p);
}

// The link of an error sends a message to the patcher and leaves the error where it is. Only the
// click at the right end of the bar dismisses it and shows the next one.
TEST_F(FrameBars, ErrorsHaveALinkAndGoWhenTheyAreClosed) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(some_boxes);
    _patcherview* const view = open(p);
    const auto bar = [view] { return view->frame->getBar(PatcherFrameComponent::errorBar); };
    // Static so that the lambda can count without a capture, and set to 0 here for each run of the
    // test.
    static int mended;
    mended = 0;
    // The method is added to this one patcher. The link "patcher:mendit" reaches it by the name
    // after the colon.
    object_addmethod(
        p, (method) + [](void*) { ++mended; }, "mendit", ATYPE_CANT, 0);
    jpatcher_error_obtrusive(p, nullptr, "a lost file", "Mend", "patcher:mendit", nullptr);
    jpatcher_error_obtrusive(p, nullptr, "another one", nullptr, nullptr, nullptr);
    ASSERT_TRUE(wait_until([&] { return bar() && bar()->getAlpha() == 1; }));
    const juce::Component* link = nullptr;
    // Buttons that are hidden don't count, as the bar may have one without showing it.
    for (const juce::Component* const child : bar()->getChildren())
        if (child->isVisible() && dynamic_cast<const juce::HyperlinkButton*>(child))
            link = child;
    ASSERT_NE(link, nullptr);
    click_on(*link);
    EXPECT_EQ(mended, 1);
    // An empty string stands for no error, since a std::string can't be made from null.
    const auto shown = [&] {
        const char* text = nullptr;
        jpatcher_get_obtrusiveerror(p, 0, nullptr, &text, nullptr, nullptr, nullptr, nullptr,
                                    nullptr);
        return std::string(text ? text : "");
    };
    // Reckoned from the right edge at the present width, 13 pixels inside and at half the height.
    const auto close = [&] {
        click_on(*bar(), {(float)bar()->getWidth() - 13, (float)bar()->getHeight() / 2});
    };
    EXPECT_EQ(shown(), "a lost file");
    close();
    EXPECT_EQ(shown(), "another one");
    close();
    EXPECT_TRUE(wait_until([&] { return !bar(); }));
    // Closing didn't follow the link a second time.
    EXPECT_EQ(mended, 1);
}

// The screen needs both: outlets that are disabled and an error that tells the windows. It covers
// the canvas but lets the mouse through, so that the patcher can still be edited.
TEST_F(FrameBars, GreyOutADisabledPatcherThatOneCanRepair) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(some_boxes);
    _patcherview* const view = open(p);
    // Takes the view as an argument because a second window of the same patcher is asked below.
    // Null if its canvas has no screen.
    const auto screen_of = [](const _patcherview* shown) -> juce::Component* {
        for (juce::Component* const child : shown->canvas->getChildren())
            if (dynamic_cast<PatcherComponentDisableScreen*>(child))
                return child;
        return nullptr;
    };
    const auto screen = [&] { return screen_of(view); };
    // An error alone brings no screen. The same call does once the outlets are disabled.
    jpatcher_error_obtrusive(p, nullptr, "something else", nullptr, nullptr, nullptr);
    EXPECT_EQ(screen(), nullptr);
    jpatcher_set_outletsdisabled(p, 1);
    jpatcher_error_obtrusive(p, nullptr, "overflow", nullptr, nullptr, nullptr);
    ASSERT_NE(screen(), nullptr);
    const juce::Component* const bar = view->frame->getBar(PatcherFrameComponent::errorBar);
    EXPECT_EQ(bar->getProperties()["frameclue"], "errorbar_loop"); // says what to do about it
    EXPECT_EQ(screen()->getBounds(), view->canvas->getLocalBounds());
    // At this point the canvas finds its content and not the screen above it, so clicks reach the
    // boxes.
    EXPECT_EQ(view->canvas->getComponentAt(30, 30), &view->canvas->getContentComponent());
    EXPECT_TRUE(screen()->isAlwaysOnTop());
    EXPECT_NE(screen_of(open(p)), nullptr); // a window that opens now
    const std::string before = drawing_of(*screen());
    patcherview_set_locked(view, !view->locked);
    EXPECT_NE(drawing_of(*screen()), before); // in the colour of the other background
    // A smaller window makes the canvas smaller, and the screen has to follow it.
    view->frame->setSize(view->frame->getWidth() - 30, view->frame->getHeight() - 20);
    EXPECT_EQ(screen()->getBounds(), view->canvas->getLocalBounds());
    jpatcher_set_outletsdisabled(p, 0);
    jpatcher_clear_obtrusiveerror(p, 0);
    EXPECT_EQ(screen(), nullptr);
    // A second time, to see that the screen comes back after it was removed.
    jpatcher_set_outletsdisabled(p, 1);
    jpatcher_error_obtrusive(p, nullptr, "once more", nullptr, nullptr, nullptr);
    EXPECT_NE(screen(), nullptr);
    object_free(p); // with the screen
}

// The error is reported while only the first window exists. The second one gets its bar from what
// the patcher still has in its list, without a new report.
TEST_F(FrameBars, ShowInANewWindowWhatNobodyHasDismissed) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 450], "boxes": []})");
    auto* const first = open(p);
    jpatcher_error_obtrusive(p, nullptr, "mind this", nullptr, nullptr, nullptr);
    ASSERT_NE(first->frame->getBar(PatcherFrameComponent::errorBar), nullptr);
    EXPECT_NE(open(p)->frame->getBar(PatcherFrameComponent::errorBar), nullptr);
    object_free(p);
}

// A patcher that can't be unlocked answers the "lock" command with an entry in its list of errors.
// Both reasons go through the same steps, and only the text and the link differ.
TEST_F(FrameBars, SayWhyAPatcherStaysLocked) {
    if (!runs_on_display())
        return;
    const struct {
        bool collective; // or an object from a file
        // An empty link stands for none: a null from the list is turned into "" before it is
        // compared.
        const char *text, *link;
    } cases[] = {
        {true, "A collective is there to be played. It stays locked.", ""},
        {false, "This is an object in another patcher. It is edited in its original.",
         "patcher:openoriginal"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        _jpatcher* const top = new_patcher(R"({"rect": [100, 100, 700, 450], "boxes": [
            {"box": {"zubclass": "newobj", "id": "inner", "text": "p inner",
                     "patching_rect": [20, 20, 90, 22],
                     "patcher": {"rect": [200, 200, 700, 450], "boxes": []}}}]})");
        auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(top, "inner"_sym));
        ASSERT_NE(inner, nullptr);
        if (c.collective) {
            // The collective is set on the patcher at the top, yet it is the inner one that has to
            // stay locked.
            jpatcher_frontcoll(top, xpcoll_new("song.zbf"_sym, 0, nullptr, 0), 0);
        } else {
            // Marks the inner patcher by hand as one that came from a file. The path is set back
            // to 0 before the patcher is freed.
            inner->path = -2;
            inner->abstraction = 1;
        }
        object_method(inner, "vis"_sym);
        auto* const view = (_patcherview*)jpatcher_get_firstview(inner);
        // The command stays enabled though it won't unlock anything, as the reason is given only
        // when somebody tries it.
        EXPECT_TRUE(object_commandenabled(view, "lock"_sym));
        EXPECT_FALSE(object_commandenabled(view, "resolveconflicts"_sym)); // as in a device
        EXPECT_TRUE(view->locked);
        run(view, "lock");
        EXPECT_TRUE(view->locked);
        // The link begins as null, which is also what a case without one is expected to leave.
        const char *text = "", *link = nullptr;
        jpatcher_get_obtrusiveerror(inner, 0, nullptr, &text, nullptr, nullptr, nullptr, &link,
                                    nullptr);
        EXPECT_STREQ(text, c.text);
        EXPECT_STREQ(link ? link : "", c.link);
        // A new window begins without the answer, and gives it again.
        object_method(view, "wclose"_sym);
        // Closing may finish only when the messages are handled, and the answer has to be gone
        // from the list by then.
        handle_messages();
        EXPECT_NE(jpatcher_get_obtrusiveerror(inner, 0, nullptr, &text, nullptr, nullptr, nullptr,
                                              nullptr, nullptr),
                  0);
        object_method(inner, "vis"_sym);
        auto* const again = (_patcherview*)jpatcher_get_firstview(inner);
        ASSERT_NE(again, nullptr);
        EXPECT_EQ(again->frame->getBar(PatcherFrameComponent::errorBar), nullptr);
        run(again, "lock");
        EXPECT_NE(again->frame->getBar(PatcherFrameComponent::errorBar), nullptr);
        inner->path = 0;
        object_free(top);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

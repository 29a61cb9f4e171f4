// The menu that a right click opens on a box.
#include "kernel/object/symbol_literal.h"
#include "objects/startupclasses.h"
#include "patcher/fields.h"
#include "patcher/names/description.h"
#include "patcher/patcher.h"
#include "tests/externals/support/externals.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "ui/menus/interfacefile.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/InspectorButtonComponent.h"
#include "view/boxes/PostCircularMenu.h"
#include "view/typing/MouseHider.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/popupmenu.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <set>

using BoxMenus = ViewTest;

// Opens and closes the menu on an object box, a bpatcher and a plain box, then checks that the
// inner patcher still has its class name and its own getmenuclassname method. A change made to
// either for the time of the menu would have to be undone by then.
TEST_F(BoxMenus, OpenForEachKindOfBoxAndLeaveItsClassAsItWas) {
    if (!runs_on_display())
        return;
    jmenu_init();
    _dictionary* const menus = parse(R"({
        "commands": [{"message": "selectall", "label": "Select All", "target": "view"}],
        "menus": [{"id": "modifymenu", "label": "Modify", "commands": ["selectall"]}]})");
    jmenu_interface_fromdictionary(menus);
    object_free(menus);

    _jpatcher* const p = new_patcher();
    _jbox* const boxes[] = {
        new_box(p, "newobj", R"({"text": "p inner", "patcher": {"boxes": []}})"),
        new_box(p, "bpatcher", R"({"patcher": {"boxes": []}})"),
        new_box(p, "viewbox", "{}"),
    };
    _patcherview* const view = show(p);
    for (_jbox* const box : boxes) {
        ASSERT_TRUE(box);
        // The key is queued before the menu opens, because show() comes back only once the menu is
        // closed. Put after it, the escape would come too late.
        type({juce::KeyPress::escapeKey});
        PostCircularMenu::show(*view->canvas->boxComponentFromBox(box), *view->canvas);
    }
    auto* const inner = (_jpatcher*)jbox_get_object(boxes[0]);
    EXPECT_EQ(object_classname(inner), "jpatcher"_sym);
    EXPECT_EQ(zgetfn(inner, "getmenuclassname"_sym), (method)jpatcher_getmenuclassname);
}

TEST_F(BoxMenus, DoWhatIsChosen) {
    if (!runs_on_display())
        return;
    jmenu_init();
    _dictionary* const menus = parse(R"({
        "commands": [{"message": "clr", "label": "Delete", "target": "owner"}],
        "menus": [{"id": "modifymenu", "label": "Modify", "commands": ["clr"]}]})");
    jmenu_interface_fromdictionary(menus);
    object_free(menus);
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", "{}");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    // One step down reaches the only entry, and return takes it.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    PostCircularMenu::show(*view->canvas->boxComponentFromBox(box), *view->canvas);
    // No line here selects the box first, yet the command has to act on the box whose menu was
    // opened.
    EXPECT_EQ(jpatcher_get_firstobject(p), nullptr);
}

// What the entries under the mouse say, from the top on.
static std::string s_entries;

// Once the menu is open.
static void read_entries(int count) {
    // The call waits in the message queue and runs when the open menu handles messages. By then
    // the menu is the modal component, which the key presses need.
    juce::MessageManager::callAsync([count] {
        // Each step down makes the menu report the entry it reached. A null text, for no entry, is
        // passed over. The texts are added to s_entries, which is not cleared here.
        jpopupmenu_setitemcallback(
            [](void*, const char* text, long, long, long, long, void*) {
                if (text)
                    s_entries += (s_entries.empty() ? "" : ", ") + std::string(text);
            },
            nullptr);
        for (int i = 0; i < count; ++i)
            juce::Component::getCurrentlyModalComponent()->keyPressed(
                juce::KeyPress(juce::KeyPress::downKey));
    });
}

TEST_F(BoxMenus, HaveLabelsForTheirBoxHeadersAndItemsOfTheirOwn) {
    if (!runs_on_display())
        return;
    jmenu_init();
    // Three kinds of entries: a command whose label its target supplies, a header, and a place
    // that the owner fills with entries of its own.
    _dictionary* const menus = parse(R"({
        "commands": [{"message": "clr", "label": "Delete", "target": "namer"},
                     {"message": "aheader", "label": "Header", "flags": 512},
                     {"message": "chooseown", "label": "Own", "target": "owner",
                      "enumtarget": "owner", "enummsg": "addown", "flags": 32}],
        "menus": [{"id": "modifymenu", "label": "Modify",
                   "commands": ["clr", "aheader", "chooseown"]}]})");
    jmenu_interface_fromdictionary(menus);
    object_free(menus);
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"id": "mine"})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);

    // Static because the methods below are plain functions and cannot capture the view.
    static _patcherview* shown;
    shown = view;
    // The menu finds this target by name, through the thing of the symbol "namer".
    receiver* const namer = receiver_new("namer");
    "namer"_sym->thing = (object*)namer;
    object_addmethod(
        namer,
        (method) + [](void*, symbol*, long*) -> long {
            // While the menu is being built, the view holds the box it is for under "menu". The
            // label goes back the same way, stored in the view under "getname", which makes
            // "Delete" appear as "Delete mine".
            void* asked = nullptr;
            object_obex_lookup(shown, "menu"_sym, &asked);
            const std::string label =
                "Delete " + std::string(asked ? jbox_get_id(asked)->name : "?");
            object_obex_storesym(shown, "getname"_sym, gensym(label.c_str()));
            return 1;
        },
        "updatecommand", ATYPE_CANT, 0);
    // For these commands the target "owner" is the view, so both the method that adds entries and
    // the one that hears the choice are put there.
    object_addmethod(
        view,
        (method) +
            [](void*, void*, long first, t_jpopupmenu* popup) {
                // The numbering starts at the given first id, so that these entries do not clash
                // with others in the same menu.
                jpopupmenu_additem(popup, (int)first, "Three", nullptr, 0, 0, nullptr);
                jpopupmenu_additem(popup, (int)first + 1, "Four", nullptr, 0, 0, nullptr);
            },
        "addown", ATYPE_CANT, 0);
    static std::string chosen;
    object_addmethod(
        view,
        (method) +
            [](void*, long index, symbol* text, void* box) {
                // The index counts from the first own entry, not from the top of the menu: "Four"
                // was added as first + 1 and arrives as 1.
                chosen = std::to_string(index) + " " + text->name + " " + jbox_get_id(box)->name;
            },
        "chooseown", ATYPE_CANT, 0);

    // Three steps down pass Delete, Three and Four. The header takes no step and does not show up
    // in the texts. The return key comes after the steps and so takes Four.
    read_entries(3);
    type({juce::KeyPress::returnKey});
    PostCircularMenu::show(*view->canvas->boxComponentFromBox(box), *view->canvas);
    EXPECT_EQ(s_entries, "Delete mine, Three, Four");
    EXPECT_EQ(chosen, "1 Four mine");
    "namer"_sym->thing = nullptr;
    // The symbol had to be cleared first, or its thing would point to a freed object.
    object_free(namer);
}

// A click on an inlet: what it takes is listed, and what is chosen comes above it.
TEST_F(BoxMenus, MakeWhatAnInletTakes) {
    if (!runs_on_display())
        return;
    read_interface();
    // The menu makes boxes of these classes, so they have to be loaded beforehand.
    for (const char* const name : {"message", "number", "button"})
        load_external(name);
    _jpatcher* const p = new_patcher();
    _jbox* const box =
        new_box(p, "newobj", R"({"text": "int", "patching_rect": [100, 100, 60, 22]})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    // Boxes made by earlier choices stay in the patcher. Remembering them is how the newest one is
    // told apart.
    std::set<const _jbox*> known;
    // Clicks on an inlet, goes down the given number of entries, takes the one reached and
    // describes the box that was made, as in "button to 0".
    const auto choose = [&](long inlet, int entry) {
        s_entries.clear();
        read_entries(entry);
        type({juce::KeyPress::returnKey});
        // The port's rect is relative to the box, so the box's corner at 100, 100 is added, and
        // half the port's size to hit its middle.
        _rect port{};
        jbox_ioplacement(box, nullptr, inlet, &port, nullptr, 0);
        const double x = 100 + port.x + port.width / 2, y = 100 + port.y + port.height / 2;
        move(view, x, y);
        juce::Thread::sleep(310); // a click on a port that was passed by is meant for its box
        press(view, x, y);
        release(view, x, y);
        for (const linklistelem* e = jpatcher_linelist(p)->head; e; e = e->next) {
            const auto* const cord = (const _jpatchline*)e->thing;
            const _jbox* const made = cord->box1;
            // Skips cords that lead to another box and those whose source was seen before. The
            // insert fails for a known box and records a new one in the same step.
            if (cord->box2 != box || !known.insert(made).second)
                continue;
            // The new box must end above 100, the top edge of the box that was clicked.
            EXPECT_LT(made->patching_rect.y + made->patching_rect.height, 100);
            std::string text = object_classname((void*)made)->name;
            // Classes with a text field add what it says, as in "message set $1". The others, such
            // as a button, are described by the class name alone.
            if (made->textfield)
                text +=
                    std::string(" ") + (const char*)object_method(made->textfield, "getptr"_sym);
            return text + " to " + std::to_string(cord->inletnum);
        }
        return std::string("no cord");
    };
    EXPECT_EQ(choose(0, 1), "button to 0");
    EXPECT_EQ(choose(1, 1), "number to 1");
    // Each choice clears the texts first, so this is the list of inlet 1 alone.
    EXPECT_EQ(s_entries, "int");
    EXPECT_EQ(choose(0, 7), "message set $1 to 0");
    // The first 16 characters are exactly the three names with their commas.
    EXPECT_EQ(s_entries.substr(0, 16), "bang, float, int"); // before all others
}

// Goes down to the entry with that text and takes it, once the menu is open.
static void choose_entry(const char* text) {
    static std::string under;
    under.clear();
    // The text is copied into the lambda, which runs later, when the caller's pointer need no
    // longer be good.
    juce::MessageManager::callAsync([wanted = std::string(text)] {
        jpopupmenu_setitemcallback([](void*, const char* text, long, long, long, long,
                                      void*) { under = text ? text : ""; },
                                   nullptr);
        juce::Component* const open = juce::Component::getCurrentlyModalComponent();
        // The callback sets the text under the mouse during each key press, so the loop can test
        // it right away. The limit of 100 steps ends the search if there is no such entry.
        for (int i = 0; i < 100 && under != wanted; ++i)
            open->keyPressed(juce::KeyPress(juce::KeyPress::downKey));
        EXPECT_EQ(under, wanted);
        // A menu without the wanted entry is closed with escape. Left open, it would keep show()
        // from returning and the test would hang instead of failing.
        open->keyPressed(juce::KeyPress(under == wanted ? juce::KeyPress::returnKey
                                                        : juce::KeyPress::escapeKey));
    });
}

// A sender can make who hears it, and the other way round.
TEST_F(BoxMenus, MakeTheOtherEndOfAName) {
    if (!runs_on_display())
        return;
    read_interface();
    send_ui_initclass();
    receive_ui_initclass();
    _jpatcher* const p = new_patcher();
    _jbox* const ends[] = {
        new_box(p, "newobj", R"({"text": "s \"my gain\"", "patching_rect": [50, 60, 60, 22]})"),
        new_box(p, "newobj", R"({"text": "r other", "patching_rect": [150, 60, 60, 22]})")};
    patcherview_set_locked(show(p), 1); // there it is played
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    // The label shows the bare name, while the text of the new box needs quotes around "my gain"
    // to keep it one argument. The short forms s and r lead to the full names of their
    // counterparts.
    const std::pair<const char*, const char*> entries[] = {
        {"Create receive my gain", "receive \"my gain\""}, {"Create send other", "send other"}};
    for (int i = 0; i < 2; ++i) {
        choose_entry(entries[i].first);
        PostCircularMenu::show(*view->canvas->boxComponentFromBox(ends[i]), *view->canvas);
        // The newest box is the last in the patcher's list.
        const auto* const made = (const _jbox*)p->boxes->tail->thing;
        EXPECT_STREQ((const char*)object_method(made->textfield, "getptr"_sym), entries[i].second);
        // The new box is put 25 to the right of and 25 below its origin: from 50, 60 to 75, 85.
        EXPECT_EQ(made->patching_rect.x, ends[i]->patching_rect.x + 25);
        EXPECT_EQ(made->patching_rect.y, ends[i]->patching_rect.y + 25);
    }
}

// Each copy of a patcher with arguments has another name there.
TEST_F(BoxMenus, KeepThePlaceholderOfAName) {
    if (!runs_on_display())
        return;
    read_interface();
    send_ui_initclass();
    // The placeholder #1 stands for the element at index 1 of the arguments, "drum".
    _jpatcher* const p = new_patcher(R"({"arguments": [1000, "drum"]})");
    _jbox* const box =
        new_box(p, "newobj", R"({"text": "send #1-gain", "patching_rect": [50, 60, 90, 22]})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    // The label shows the name as it is in this copy, with the argument filled in. The box that is
    // made must keep "#1-gain" in its frozen text, or it would be tied to "drum" in the other
    // copies as well.
    choose_entry("Create receive drum-gain");
    PostCircularMenu::show(*view->canvas->boxComponentFromBox(box), *view->canvas);
    auto* const made = (_jbox*)p->boxes->tail->thing;
    // Had nothing been made, the last box would be the sender itself.
    ASSERT_NE(made, box);
    ASSERT_TRUE(object_attr_get(made, "frozen_text"_sym));
    EXPECT_STREQ(string_getptr((_string*)object_attr_getobj(made, "frozen_text"_sym)),
                 "receive #1-gain");
}

// Searches the whole tree below the component, each child before its own children, and gives null
// if there is no button.
static InspectorButtonComponent* button_in(const juce::Component& in) {
    for (juce::Component* const child : in.getChildren()) {
        if (auto* const button = dynamic_cast<InspectorButtonComponent*>(child))
            return button;
        if (auto* const button = button_in(*child))
            return button;
    }
    return nullptr;
}

static bool has_button(const juce::Component& in) {
    return button_in(in) != nullptr;
}

// The disc at the left of a box: a click opens the menu, a drag moves the box.
TEST_F(BoxMenus, OpenFromTheirButton) {
    if (!runs_on_display())
        return;
    read_interface();
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 400]})");
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 50, 60, 22]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    patcherview_set_locked(view, 0);
    // With snapping on, the box could land beside the exact distance of the drag, which is checked
    // below: 50 + 30 is 80 and 50 + 45 is 95.
    view->gridsnap = view->objectsnap = 0;
    // Moves the mouse into the box, wherever it is by now, and waits for the button to become
    // visible. The button is looked up each time rather than kept from an earlier call.
    const auto point = [&]() -> InspectorButtonComponent& {
        move(view, box->patching_rect.x + 20, box->patching_rect.y + 11);
        // The search may still come back null here, so it is tested before the button is asked
        // anything.
        EXPECT_TRUE(wait_until(
            [&] { return has_button(*view->canvas) && button_in(*view->canvas)->isVisible(); }));
        return *button_in(*view->canvas);
    };
    drag_on(point(), {30, 45});
    EXPECT_EQ(box->patching_rect.x, 80);
    EXPECT_EQ(box->patching_rect.y, 95);
    InspectorButtonComponent& button = point();
    // Has to be queued before the click, since the click opens the menu.
    choose_entry("Delete");
    click_on(button);
    EXPECT_EQ(jpatcher_get_firstobject(p), nullptr);
}

TEST_F(BoxMenus, HaveNoButtonWhileSomebodyTypes) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    new_box(p, "viewbox", R"({"patching_rect": [50, 50, 60, 22]})");
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    move(view, 80, 61);
    InspectorButtonComponent* const button = button_in(*view->canvas);
    ASSERT_NE(button, nullptr);
    // The callback is called by hand through the timer base class, so the test does not have to
    // wait for the timer.
    auto& timer = (juce::Timer&)*button;
    for (const bool types : {true, false}) {
        if (types)
            MouseHider::getInstance().hideUntilMouseMoves();
        else
            MouseHider::getInstance().showCursor();
        timer.timerCallback();
        EXPECT_EQ(button->isVisible(), !types);
        // While the pointer is hidden the timer has to go on, or the button would not come back.
        // Once it is visible the timer stops.
        EXPECT_EQ(timer.isTimerRunning(), types); // it looks again
    }
}

// A tenth of the height stays free above and below.
TEST_F(BoxMenus, HaveAButtonAtTheLeftEdge) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 40, 60, 30]})");
    _patcherview* const view = show(p);
    juce::Component& content = view->canvas->getContentComponent();
    BoxComponent& component = *view->canvas->boxComponentFromBox(box);
    const auto is_over = [&](float x, float y) {
        const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), {x, y}, {},
                                     1, 0, 0, 0, 0, &content, &content, {}, {}, {}, 1, false);
        return PostCircularMenu::isPointOverButton(component, event);
    };
    // The box spans 50 to 110 across and 40 to 70 down. A tenth of its height is 3, so the button
    // reaches from 43 to just before 67. Across it starts at the edge, 50, and still holds 55 but
    // not 56.
    const struct {
        float x, y;
        bool over;
    } places[] = {{49, 55, false}, {50, 55, true}, {55, 55, true}, {56, 55, false},
                  {52, 42, false}, {52, 43, true}, {52, 66, true}, {52, 67, false}};
    for (const auto& each : places)
        EXPECT_EQ(is_over(each.x, each.y), each.over) << each.x << " " << each.y;
}

TEST_F(BoxMenus, OfferTheirButtonOnlyWhileTheMouseIsInTheCanvas) {
    _jpatcher* const p = new_patcher();
    new_box(p, "viewbox", R"({"patching_rect": [50, 50, 60, 22]})");
    _jbox* const played = new_box(p, "viewbox", R"({"patching_rect": [150, 50, 60, 22]})");
    // This box asks for the mouse even in an unlocked view, and so it must not get a button.
    object_addmethod(
        played, (method) + []() -> long { return 1; }, "wantsunlockedinteraction", ATYPE_CANT, 0);
    _patcherview* const view = show(p);
    patcherview_set_locked(view, 0);
    move(view, 180, 61);
    EXPECT_FALSE(has_button(*view->canvas)); // as a tour's button, which is no box to its user
    move(view, 80, 61);
    EXPECT_TRUE(has_button(*view->canvas));
    juce::Component& content = view->canvas->getContentComponent();
    const juce::Time now = juce::Time::getCurrentTime();
    // The pointer leaves to the left, at -9. The exit is sent by hand, as no real mouse is
    // involved.
    content.mouseExit({juce::Desktop::getInstance().getMainMouseSource(),
                       {-9, 60},
                       {},
                       0,
                       0,
                       0,
                       0,
                       0,
                       &content,
                       &content,
                       now,
                       {-9, 60},
                       now,
                       0,
                       false});
    EXPECT_FALSE(has_button(*view->canvas));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

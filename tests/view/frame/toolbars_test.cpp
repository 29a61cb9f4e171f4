// The toolbars around a patcher: what stands there, and what it does.
#include "app/menustate.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/views/patchertoolbars.h"
#include "tests/support/stored.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/ui/support/shown.h"
#include "tests/ui/support/touched.h"
#include "tests/view/support/view.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/textfocus.h"
#include "ui/toolbars/caption.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/frame/SlidingToolbars.h"
#include "view/toolbars/BasicMenu.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace {

// What a searching owner was asked for, with a newline after each text, so two searches can be
// told from one. It stands at file scope because the lambda that fills it becomes a plain function
// pointer and can't capture.
std::string s_searched;

// Loads the interface and the default theme before each test, then leaves it to the test to open
// its windows. The helpers find a toolbar item by its command's name and press it without a real
// mouse.
class Toolbars : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
    }

    // Sends "vis" first, as that makes the view that jpatcher_getfirstview then finds, and handles
    // messages before returning, so a test starts with a finished window.
    _patcherview* open(const char* json = R"({"rect": [100, 100, 700, 450]})") {
        _jpatcher* const p = new_patcher(json);
        object_method(p, "vis"_sym);
        auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        settle();
        return view;
    }
    static void settle() { handle_messages(30); }

    // Takes direct children, in child order, which the tests read as the order along the bar. The
    // child that fails this cast is the button for folded items; two tests find it that way.
    static std::vector<PatcherToolbarItemComponent*> items(const juce::Component& toolbar) {
        std::vector<PatcherToolbarItemComponent*> found;
        for (juce::Component* const child : toolbar.getChildren())
            if (auto* const item = dynamic_cast<PatcherToolbarItemComponent*>(child))
                found.push_back(item);
        return found;
    }
    // Null if the toolbars lack the command. Ask again after "refreshtoolbars" instead of keeping
    // the pointer, because the items are made anew then.
    static PatcherToolbarItemComponent* item(_patcherview* view, const char* command) {
        return view->frame->getToolbarItemForCommand(gensym(command));
    }
    // The control inside an item is its first child. The item has to exist, since it isn't checked
    // here; a control of another type gives null.
    template <class Control> static Control* control(_patcherview* view, const char* name) {
        return dynamic_cast<Control*>(item(view, name)->getChildComponent(0));
    }

    // Calls the component's own mouse handlers, so neither what lies on top nor a modal window can
    // stop the press. Tests that depend on those use ::click instead.
    static void click(juce::Component& c) {
        const juce::Point<float> place = c.getLocalBounds().getCentre().toFloat();
        const juce::Time now = juce::Time::getCurrentTime();
        const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), place,
                                     juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0, &c, &c,
                                     now, place, now, 1, false);
        c.mouseDown(event);
        c.mouseUp(event);
        settle();
    }
};

// Joins the names in bar order with single spaces, so that one comparison covers presence and
// order and a failure prints the whole bar.
std::string names_of(const std::vector<PatcherToolbarItemComponent*>& items) {
    std::string names;
    for (const PatcherToolbarItemComponent* const each : items)
        names += (names.empty() ? "" : " ") + std::string(each->getItem()->name->name);
    return names;
}

// Those whose part of the program is there.
std::string answered(const std::string& names) {
    std::string result;
    std::istringstream words(names);
    for (std::string word; words >> word;) {
        const _jcommand* const command = jcommand_lookup(gensym(word.c_str()));
        // The search field depends on a class being loaded, not on a command. For the others, a
        // name without a command stays in, and one with a command stays if the interface answers
        // it.
        const bool there = word == "searchbar"
                               ? class_getifloaded("nobox"_sym, "sidebarsearch"_sym) != nullptr
                               : !command || interface_isanswered(command);
        if (there)
            result += (result.empty() ? "" : " ") + word;
    }
    return result;
}

} // namespace

TEST_F(Toolbars, StandWhereTheInterfaceFileSays) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    const juce::Rectangle<int> frame = view->frame->getLocalBounds();
    // Every bar is 32 thick. The lower and upper ones take the full width; the left and right ones
    // fit between them, hence reduced(0, 32). In a frame 600 high they would run from 32 to 568.
    const struct {
        int side;
        juce::Rectangle<int> place;
        const char* names; // those for others kinds of patchers, and those to come, are missing
    } bars[] = {
        {PatcherToolbarComponent::bottom, frame.withTop(frame.getBottom() - 32),
         "lock presentation grid snaptogrid zoommenu audiomute audiobutton"},
        {PatcherToolbarComponent::top, frame.withHeight(32),
         "transport calendar windowsubmenu searchbar"},
        {PatcherToolbarComponent::left, frame.reduced(0, 32).withWidth(32),
         "objectpalette browser_objects browser_audio browser_images browser_video browser_plugin "
         "browsecollections browser_snippet savesnippet"},
        {PatcherToolbarComponent::right, frame.reduced(0, 32).withLeft(frame.getRight() - 32),
         "dialog sidebarreference sidebarconsole sidebarsnapshots sidebarmappings sidebarsearch "
         "lessonbrowser outputgain"},
    };
    for (const auto& each : bars) {
        SCOPED_TRACE(each.names);
        const PatcherToolbarComponent* const toolbar = view->frame->getToolbar(each.side);
        ASSERT_NE(toolbar, nullptr);
        EXPECT_EQ(toolbar->getBounds(), each.place);
        // Both sides keep the order, so an item in the wrong place fails just as a missing one
        // does.
        EXPECT_EQ(names_of(items(*toolbar)), answered(each.names));
        for (const PatcherToolbarItemComponent* const item : items(*toolbar)) {
            const _jcommand* const command = item->getItem()->command;
            EXPECT_TRUE(toolbar->getLocalBounds().contains(item->getBounds()));
            EXPECT_FALSE(item->getCaption().isEmpty());
            // An enabled item whose command goes to "owner" needs a method of that name in the
            // view's class, or pressing it would reach nothing. A null command passes at once, so
            // the message below never reads one.
            EXPECT_TRUE(!command || !item->canAct() || command->target != "owner"_sym ||
                        class_mess(object_class(view), command->name))
                << command->name->name;
        }
    }
    // With all four bars in place, the canvas gets what is left after 32 on each side.
    EXPECT_EQ(view->canvas->getBounds(), frame.reduced(32));
}

TEST_F(Toolbars, ActOnTheirViewAndShowItsState) {
    if (!runs_on_display())
        return;
    // Two windows, so that a button acting on the wrong view, or on both, would show.
    _patcherview* const other = open();
    _patcherview* const view = open();
    // Sets the starting state outright, so that the checks below don't depend on how a new window
    // opens.
    for (_patcherview* const each : {other, view})
        patcherview_set_locked(each, 0);
    settle();
    EXPECT_FALSE(item(view, "lock")->isOn());
    EXPECT_EQ(item(view, "lock")->getCaption(), "Lock");
    EXPECT_TRUE(item(view, "grid")->canAct());
    click(*item(view, "lock"));
    EXPECT_TRUE(view->locked);
    EXPECT_FALSE(other->locked);
    EXPECT_TRUE(item(view, "lock")->isOn());
    EXPECT_FALSE(item(other, "lock")->isOn());
    EXPECT_EQ(item(view, "lock")->getCaption(), "Unlock");
    EXPECT_FALSE(item(view, "grid")->canAct()); // nobody sees it
    // The locked view has disabled its grid button. The press is made all the same, and the value
    // from before it must survive.
    const bool grid = view->gridvisible;
    click(*item(view, "grid"));
    EXPECT_EQ(view->gridvisible, grid);
    click(*item(other, "lock"));
    EXPECT_TRUE(other->locked && view->locked);

    // A view that closes while its button is pressed.
    symbol* const id = other->patcher->patcherid;
    // The action frees the patcher from inside the button's own call, so what is checked first is
    // that the call comes back at all. The id was read beforehand because other can't be used
    // afterwards.
    item(other, "lock")->actForItsView([&] { object_free(jpatcher_frompatcherid(id)); });
    EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
}

// Stands in for the sound of a patcher.
struct switchedsound {
    // Has to come first: a pointer to the whole struct is also used as a pointer to its object.
    object ob;
    // The "muted" attribute reads this by its offset, so the type must stay the long that the
    // attribute is declared with.
    long muted;
};

TEST_F(Toolbars, ShowWhatAMessageHasMuted) {
    if (!runs_on_display())
        return;
    // Static, so the class is registered once even if the test runs again in the same process.
    static zubclass* const sounds = [] {
        zubclass* const c =
            class_new("switchedsound", nullptr, nullptr, sizeof(switchedsound), nullptr, 0);
        class_addattr(c, attr_offset_new("muted", "long"_sym, 0, nullptr, nullptr,
                                         offsetof(switchedsound, muted)));
        class_register("nobox"_sym, c);
        return c;
    }();
    _patcherview* const view = open();
    auto* const sound = (switchedsound*)object_alloc(sounds);
    object_obex_store(view->patcher, "##mixerpatcherowner##"_sym, &sound->ob);
    // Muted first, then not, so that the button has to follow in both directions.
    for (const long muted : {1, 0}) {
        // The sound changes before the patcher's attribute does, so whoever looks at it in answer
        // to that change finds the new value.
        sound->muted = muted;
        object_attr_setlong(view->patcher, "outputmuted"_sym, muted);
        settle();
        EXPECT_EQ(item(view, "audiomute")->isOn(), muted != 0);
    }
}

TEST_F(Toolbars, FoldTheirEndWhenTheyAreTooLong) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    PatcherToolbarComponent& toolbar = *view->frame->getToolbar(PatcherToolbarComponent::bottom);
    // Goes 500, 487, 474 and so on down to 71. The checks for 188 and 487 below rely on these very
    // steps; another start or step could skip them unnoticed.
    for (int width = 500; width >= 70; width -= 13) {
        SCOPED_TRACE(width);
        // JUCE lays out the children within setSize, so the loop can measure at once without
        // handling messages.
        toolbar.setSize(width, 32);
        int end = 0;
        bool folded = false;
        for (const PatcherToolbarItemComponent* const item : items(toolbar)) {
            // Once one item is hidden, no later one may be visible: items fold from the end and
            // leave no holes.
            EXPECT_FALSE(folded && item->isVisible()) << "the last ones go first";
            folded = folded || !item->isVisible();
            if (!item->isVisible())
                continue;
            // Here end is still the right edge of the visible item before this one, so this is the
            // check against overlap.
            EXPECT_GE(item->getX(), end);
            EXPECT_GE(item->getWidth(), item->getMinimumLength());
            end = item->getRight();
        }
        const juce::Component* more = nullptr;
        for (const juce::Component* const child : toolbar.getChildren())
            if (!dynamic_cast<const PatcherToolbarItemComponent*>(child))
                more = child;
        ASSERT_NE(more, nullptr);
        EXPECT_EQ(more->isVisible(), folded);
        // What must fit depends on the state: the button for folded items if there is one, else
        // the last item. The next check keeps that button clear of the items before it.
        EXPECT_LE(folded ? more->getRight() : end, width);
        EXPECT_TRUE(!folded || more->getX() >= end);
        // 500 less 24 steps of 13 is 188, a width the loop does reach.
        if (width == 188)
            save(toolbar.createComponentSnapshot(toolbar.getLocalBounds(), true, 2), "folded.png");
        // Folding is demanded at 83 and below. The last widths are 84 and 71, so this bites at 71
        // alone.
        EXPECT_TRUE(width > 70 + 13 || folded);
        // At 500 and 487 everything has to fit. Another item in the lower bar may well break this
        // first.
        EXPECT_TRUE(width < 487 || !folded);
    }
}

TEST_F(Toolbars, OfferWhatIsFoldedInAMenu) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    // The grid button is disabled in a locked view, so choosing it from the menu would do nothing
    // there.
    patcherview_set_locked(view, 0);
    settle();
    PatcherToolbarComponent& toolbar = *view->frame->getToolbar(PatcherToolbarComponent::bottom);
    // Narrows the bar until the grid button folds. The lower limit ends the loop if it never does;
    // the check in choose then fails.
    for (int width = 200; item(view, "grid")->isVisible() && width > 60; width -= 10)
        toolbar.setSize(width, 32);
    const juce::Component* more = nullptr;
    for (const juce::Component* const child : toolbar.getChildren())
        if (child->isVisible() && !dynamic_cast<const PatcherToolbarItemComponent*>(child))
            more = child;
    ASSERT_NE(more, nullptr);
    // As many steps down as there are folded items up to this one.
    const auto choose = [&](const char* name) {
        std::vector<int> keys;
        // The step is added before the name is compared, so the wanted item counts too. If grid is
        // the first one folded, it takes one step down; zoommenu, two places further, takes three.
        for (const PatcherToolbarItemComponent* const each : items(toolbar)) {
            if (!each->isVisible())
                keys.push_back(juce::KeyPress::downKey);
            if (each == item(view, name))
                break;
        }
        // A visible item isn't in the menu, and the steps counted above would then choose
        // something else.
        EXPECT_FALSE(item(view, name)->isVisible());
        keys.push_back(juce::KeyPress::returnKey);
        // The keys are given before the click that opens the menu, so that they are waiting for
        // it.
        type(keys);
        click_on(*more);
        settle();
    };
    const bool seen = view->gridvisible;
    choose("grid");
    // The command ran although its button stayed folded, as the next check shows.
    EXPECT_EQ(view->gridvisible, !seen);
    EXPECT_FALSE(item(view, "grid")->isVisible());
    choose("zoommenu"); // one has to see it
    EXPECT_TRUE(item(view, "zoommenu")->isVisible());
    EXPECT_TRUE(toolbar.getLocalBounds().contains(item(view, "zoommenu")->getBounds()));
}

TEST_F(Toolbars, HoldWhatThePatcherWants) {
    if (!runs_on_display())
        return;
    // The file asks for the upper and right bars to be unpinned and for the grid button to be left
    // out.
    _patcherview* const view = open(R"({"rect": [100, 100, 700, 450], "righttoolbarpinned": 2,
        "toolbars_unpinned_last_save": 2, "toolbarexclusions": ["grid"]})");
    // The patcher keeps the wish, but the view's bars change with the refresh, so each question
    // needs both messages.
    const auto ask = [&](const char* message, const char* name) {
        object_method(view->patcher, gensym(message), gensym(name));
        object_method(view, "refreshtoolbars"_sym);
        settle();
    };
    EXPECT_EQ(item(view, "grid"), nullptr);
    ask("includetoolbaritem", "grid");
    EXPECT_NE(item(view, "grid"), nullptr);
    ask("excludetoolbaritem", "lock");
    EXPECT_EQ(item(view, "lock"), nullptr);
    ask("includetoolbaritem", "browsefexodsp"); // for another kind of patcher
    // Asking for it isn't enough: the item appears exactly when the interface answers its command.
    EXPECT_EQ(item(view, "browsefexodsp") != nullptr,
              interface_isanswered(jcommand_lookup("browsefexodsp"_sym)) != 0);

    // The upper and the right one slide: the canvas reaches there.
    EXPECT_EQ(view->canvas->getBounds(),
              view->frame->getLocalBounds().withTrimmedLeft(32).withTrimmedBottom(32));
    EXPECT_FALSE(view->frame->getToolbar(PatcherToolbarComponent::top)->isVisible());
    _rect place{};
    // No side has this number, so a message that didn't answer would fail the check below.
    long bar = -1;
    // Asking where an item of a hidden bar stands brings the bar out, so that the place returned
    // is one on the screen.
    object_method(view, "gettoolbaritemscreenboundsandbar"_sym, "windowsubmenu"_sym, &place, &bar);
    EXPECT_EQ(bar, PatcherToolbarComponent::top);
    EXPECT_GT(place.width, 0);
    EXPECT_TRUE(view->frame->getToolbar(PatcherToolbarComponent::top)->isVisible());
    object_method(view, "gettoolbaritemscreenboundsandbar"_sym, "nosuchthing"_sym, &place, &bar);
    // The width still held the last answer, which was above 0, so an unknown name must clear it
    // and not just leave it.
    EXPECT_EQ(place.width, 0);
    // Lets go of the bar that the question above had brought out, so it can slide away again.
    patcherview_unlockunpinnedtoolbar(view, 1);
    EXPECT_TRUE(wait_until([&] { // the pointer isn't there
        return !view->frame->getToolbar(PatcherToolbarComponent::top)->isVisible();
    }));
    view->frame->setPinned(PatcherToolbarComponent::top, true);
    settle();
    patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(view);
    // The record has one bit for each unpinned bar. The upper one is pinned now, which leaves the
    // right one alone, and that is 8.
    EXPECT_EQ(peek_record<patchertoolbars>(view->patcher).unpinned_last_save, 8);

    // So does the next window, and the file, whether the window is open or not.
    view->frame->setPinned(PatcherToolbarComponent::bottom, false);
    // Kept apart from the view, which is freed next, while the patcher lives on and opens another.
    _jpatcher* const p = view->patcher;
    object_free(view);
    object_method(p, "vis"_sym);
    // The lower bar adds 1 to the 8 of the right one. Nothing wrote the record by hand this time,
    // so closing the window must have kept it.
    EXPECT_EQ(((_patcherview*)jpatcher_get_firstview(p))->frame->getUnpinnedToolbars(), 9);
}

TEST_F(Toolbars, AreSavedWithTheItemsThatTheUserWants) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    juce::Component& bar = *view->frame->getToolbar(PatcherToolbarComponent::bottom);
    const size_t before = items(bar).size();
    EXPECT_EQ(jpatcher_getdirty(view->patcher), 0);
    // Posted before the press, so that it runs once messages are handled with the menu open. Each
    // key looks for the modal component anew, as the first may have closed it; with no menu
    // nothing is pressed, and the count below fails.
    juce::MessageManager::callAsync([] {
        for (const int key : {juce::KeyPress::downKey, juce::KeyPress::returnKey})
            if (auto* const menu = juce::Component::getCurrentlyModalComponent())
                menu->keyPressed(juce::KeyPress(key));
    });
    const juce::Time now = juce::Time::getCurrentTime();
    // The press goes to the bar itself at (5, 5), not to an item, to get the bar's own menu.
    bar.mouseDown({juce::Desktop::getInstance().getMainMouseSource(),
                   {5, 5},
                   juce::ModifierKeys::rightButtonModifier,
                   1,
                   0,
                   0,
                   0,
                   0,
                   &bar,
                   &bar,
                   now,
                   {5, 5},
                   now,
                   1,
                   false});
    settle();
    // Looks the bar up again, since changing its items may have replaced the one pressed. The
    // menu's first entry takes one item away.
    EXPECT_EQ(items(*view->frame->getToolbar(PatcherToolbarComponent::bottom)).size(), before - 1);
    EXPECT_EQ(jpatcher_getdirty(view->patcher), 1);
}

TEST_F(Toolbars, FollowZoomAndTitle) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    auto* const zoom = control<BasicMenu>(view, "zoommenu");
    ASSERT_NE(zoom, nullptr);
    // The value selected is 0 when the factor isn't one of the menu's entries. So 1.234 shows as
    // 123%, rounded, with nothing selected, while 2 shows as 200% and selects its entry.
    const struct {
        double factor;
        const char* text;
        double selected;
    } cases[] = {{2, "200%", 2}, {1.234, "123%", 0}, {0.9, "90%", 0}, {1, "100%", 1}};
    for (const auto& c : cases) {
        patcherview_set_zoomfactor(view, c.factor);
        EXPECT_EQ(zoom->getShownText(), c.text);
        EXPECT_EQ(zoom->getSelectedValue(), c.selected);
    }
    // Selecting by value sets the menu, and itemSelected then passes the choice on to the view.
    zoom->setSelectedItemByValue(1.5);
    zoom->itemSelected();
    EXPECT_EQ(view->zoomfactor, 1.5);

    _patcherview* const titled =
        open(R"({"rect": [100, 100, 700, 450], "toolbarid": "sidebarzubwindow"})");
    // Always the same 200 by 32 area, so two pictures can be compared pixel by pixel.
    const auto picture = [&] {
        return item(titled, "title")->createComponentSnapshot({0, 0, 200, 32});
    };
    object_attr_setsym(titled->patcher, "title"_sym, "Two slow voices"_sym);
    const juce::Image before = picture();
    object_attr_setsym(titled->patcher, "title"_sym, "Three"_sym);
    int differences = 0;
    const juce::Image after = picture();
    for (int x = 0; x < 200; ++x)
        for (int y = 0; y < 32; ++y)
            differences += before.getPixelAt(x, y) != after.getPixelAt(x, y);
    // Of 6400 pixels more than 100 must differ: enough for other words, too many for a stray dot.
    // What the text says isn't checked.
    EXPECT_GT(differences, 100);
}

// Who exports a patcher comes from outside.
TEST_F(Toolbars, ChooseWhereAPatcherIsExported) {
    if (!runs_on_display())
        return;
    // The header comes first, because the patcher and the view are handed this as an object.
    struct exporter {
        object header;
        symbol* remotetarget;
    };
    static std::string chosen;
    zubclass* const c =
        class_new("krevpatcher", nullptr, nullptr, sizeof(exporter), nullptr, ATYPE_CANT, 0);
    class_addmethod(
        c,
        (method) + [](void*) -> void* {
            // Makes a new list at each call and keeps no pointer to it.
            _linklist* const targets = linklist_new();
            for (const char* const name : {"desk", "stage"})
                linklist_append(targets, string_new(name));
            return targets;
        },
        "gettargets", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](void*, symbol* name) { chosen = name->name; }, "krevremote", ATYPE_SYM, 0);
    class_addattr(c, attr_offset_new("remotetarget", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(exporter, remotetarget)));
    class_register("nobox"_sym, c);
    auto* const owner = (exporter*)object_alloc(c);
    // Set before any window knows the owner, so that the menu has a current target to show when it
    // first asks.
    owner->remotetarget = "stage"_sym;

    _patcherview* const view = open();
    EXPECT_EQ(item(view, "exporttarget"), nullptr);
    // The patcher and the view each have their own note of the owner; both are set before the
    // refresh that chooses the items.
    view->patcher->owner = &owner->header;
    object_attr_setobj(view, "owner"_sym, owner);
    object_method(view, "refreshtoolbars"_sym);
    settle();
    ASSERT_NE(item(view, "exporttarget"), nullptr);
    EXPECT_EQ(item(view, "browser_audio"), nullptr); // for other patchers
    auto* const menu = control<BasicMenu>(view, "exporttarget");
    item(view, "exporttarget")->createComponentSnapshot({0, 0, 160, 32}); // asks for the targets
    EXPECT_EQ(menu->getShownText(), "stage");
    // This target is in neither entry of the list, so the menu must say so and not go on showing
    // "stage".
    object_attr_setsym(owner, "remotetarget"_sym, "elsewhere"_sym);
    EXPECT_EQ(menu->getShownText(), "no export target");
    menu->setSelectedItem(1);
    menu->itemSelected();
    // Item 1 is "desk", the first name in the list, and the choice arrives at the owner as a
    // symbol.
    EXPECT_EQ(chosen, "desk");
    // Both notes of the owner are cleared before anything is freed; otherwise the patcher or its
    // view would hold a pointer to a freed object.
    object_attr_setobj(view, "owner"_sym, nullptr);
    view->patcher->owner = nullptr;
    object_free(view->patcher);
    object_free(owner);
}

// It closes what was open: until then, the field didn't hear of the mouse.
TEST_F(Toolbars, GiveTheirSearchFieldTheKeysByTheFirstClick) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    juce::Component& field = *item(view, "searchbar")->getChildComponent(0);
    const juce::Point<int> place = field.getLocalBounds().getCentre();
    // Behaves like an open menu: a press outside it ends its modal state. It lives on the stack,
    // so it must be closed before the test ends.
    struct Popover : juce::Component {
        void inputAttemptWhenModal() override { exitModalState(0); }
    } popover;
    popover.setBounds(0, 0, 10, 10);
    popover.addToDesktop(0);
    // False leaves the keyboard focus where it is, so the field can't owe its focus to the popover
    // giving it back.
    popover.enterModalState(false);
    ::click(field, place);
    settle();
    EXPECT_FALSE(popover.isCurrentlyModal());
    // True counts children as well, because it is the editor inside the field that gets the keys.
    EXPECT_TRUE(field.hasKeyboardFocus(true));
}

TEST_F(Toolbars, SearchTheWindowOrTheFiles) {
    if (!runs_on_display())
        return;
    // The text outlives a test, so one run after another would otherwise begin with old searches.
    s_searched.clear();
    _patcherview* const view = open();
    // Adds to what the field holds, as "slow voices" and "!" make "slow voices!" below, while an
    // empty text clears it. It hides the helper of the same name that types keys.
    const auto type = [&](const char* text) {
        patcherview_setsearchbartext(view, text);
        settle();
    };
    object_method(view, "refreshtoolbars"_sym);
    settle();
    ASSERT_NE(item(view, "searchbar"), nullptr);
    type("slow voices");
    EXPECT_EQ(s_searched, ""); // only the return key searches there
    // The editor sits two levels inside the item. It has to be looked up again whenever the bars
    // are rebuilt, and is null if the field has no editor.
    const auto find_editor = [&]() -> juce::TextEditor* {
        juce::Component* const field = item(view, "searchbar")->getChildComponent(0);
        if (field->getNumChildComponents())
            for (juce::Component* const child : field->getChildComponent(0)->getChildren())
                if (auto* const found = dynamic_cast<juce::TextEditor*>(child))
                    return found;
        return nullptr;
    };
    juce::TextEditor* editor = find_editor();
    ASSERT_NE(editor, nullptr);
    editor->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    // Nobody owns this window yet, so the return key leads to the files: a sidebar page opens, and
    // its owner must be the search.
    ASSERT_TRUE(wait_until([&] { return view->frame->getSidebarPage() != nullptr; }));
    EXPECT_EQ(object_classname(view->frame->getSidebarPage()->owner), "sidebarsearch"_sym);

    // An owner that can search.
    zubclass* const searcher =
        class_new("searcher", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    class_addmethod(
        searcher,
        (method) + [](void*, const char* text) { s_searched += std::string(text) + "\n"; },
        "performsearch", ATYPE_CANT, 0);
    class_register("nobox"_sym, searcher);
    void* const owner = object_alloc(searcher);
    object_attr_setobj(view, "owner"_sym, owner);
    s_searched.clear();
    type("!");
    // With an owner that can search, no return key is needed. The search comes a while after the
    // typing, hence the wait, and the exact text shows that there was one search.
    EXPECT_TRUE(wait_until([] { return s_searched == "slow voices!\n"; })) << s_searched;

    // The toolbar slides away, and comes for a search.
    view->frame->setPinned(item(view, "searchbar")->getToolbar().getSide(), false);
    settle();
    // Fetched after the messages are handled, so that it is the bar as it stands once unpinned. It
    // mustn't be used after the next refresh.
    const PatcherToolbarComponent& toolbar = item(view, "searchbar")->getToolbar();
    EXPECT_FALSE(toolbar.isVisible());
    ASSERT_NE(editor = find_editor(), nullptr);
    EXPECT_EQ(editor->getText(), "slow voices!");
    atom done;
    // Brings the bar out, selects the whole text and gives the field the keys. It doesn't search
    // again: the recorded text stays as it was.
    object_method_typed(view, "find"_sym, 0, nullptr, &done);
    EXPECT_TRUE(toolbar.isVisible());
    EXPECT_EQ(editor->getHighlightedText(), "slow voices!");
    EXPECT_EQ(s_searched, "slow voices!\n");
    EXPECT_TRUE(editor->hasKeyboardFocus(true));
    // Who types goes on typing when the toolbars are made anew, also in an empty field.
    for (const char* const text : {"slow voices!", ""}) {
        // False keeps the change quiet, so the owner isn't asked to search for it.
        editor->setText(text, false);
        // The end isn't included: 2 to 4 of "slow voices!" is "ow". In an empty field nothing can
        // be selected, so the same range gives an empty text.
        editor->setHighlightedRegion({2, 4});
        object_method(view, "refreshtoolbars"_sym);
        settle();
        ASSERT_NE(editor = find_editor(), nullptr);
        EXPECT_TRUE(editor->hasKeyboardFocus(true) && editor->isShowing()) << text;
        EXPECT_EQ(editor->getText(), text);
        EXPECT_EQ(editor->getHighlightedText(), *text ? "ow" : "");
    }
    editor->setText("slow voices!", false);
    // The field tells of the key a little later, and only then of what that did to its text.
    editor->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
    // Escape empties the field, and the owner hears of that as a search for nothing: one more
    // newline. The quiet changes above have left no trace in between.
    EXPECT_TRUE(wait_until([] { return s_searched == "slow voices!\n\n"; })) << s_searched;
    EXPECT_FALSE(text_hasfocus()); // keys are for the patcher again
    for (const char* const text : {"more", ""}) {
        type(text);
        // A missing editor counts as an empty field here, so the check holds whether or not the
        // cleared field keeps one.
        EXPECT_EQ(find_editor() ? find_editor()->getText() : "", text);
    }
    // The view lets go of the owner before it is freed, as it outlives this test's use of it.
    object_attr_setobj(view, "owner"_sym, nullptr);
    object_free(owner);
}

TEST_F(Toolbars, ShowWhichButtonIsUnderTheMouseAndWhichIsPressed) {
    if (!runs_on_display())
        return;
    // The inner patcher asks to be shown on a tab, which gives the window its tabs. Tab 0 is then
    // the patcher itself and tab 1 the one behind.
    _patcherview* const view = open(R"({"rect": [100, 100, 700, 450], "boxes": [
        {"box": {"zubclass": "newobj", "text": "p b", "patcher": {"showontab": 1, "title": "b"}}}]})");
    for (const char* const name : {"lock", "presentation", "dialog", "sidebarconsole"}) {
        SCOPED_TRACE(name);
        ASSERT_NE(item(view, name), nullptr);
        expect_touched(*item(view, name));
    }
    ASSERT_NE(view->frame->getTabs(), nullptr);
    SCOPED_TRACE("a tab behind");
    expect_touched(*view->frame->getTabs()->getTabbedButtonBar().getTabButton(1));
}

TEST_F(Toolbars, ExplainTheirButtonsOneAtATime) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    void* const caption = object_new("nobox"_sym, "caption"_sym);
    // Captions are windows of their own, so they are looked for on the desktop and not inside the
    // frame.
    const auto shown = [] {
        std::vector<juce::Component*> captions;
        for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
            if (auto* const c = dynamic_cast<ToolbarCaptionComponent*>(
                    juce::Desktop::getInstance().getComponent(i)))
                captions.push_back(c);
        return captions;
    };
    // Over the canvas: the toolbar's own buttons would be explained, too.
    const juce::Point<int> mouse = view->canvas->getScreenBounds().getCentre();
    juce::Desktop::setMousePosition(mouse);
    // Moving the pointer may take a moment, and a caption shown before it arrives would find it
    // elsewhere.
    ASSERT_TRUE(wait_until([&] { return juce::Desktop::getMousePosition() == mouse; }));
    // 20 by 20 around the pointer: with the mouse at (300, 200) it reaches from (290, 190) to
    // (310, 210).
    const _rect area{mouse.x - 10., mouse.y - 10., 20, 20};
    const juce::uint32 before = juce::Time::getMillisecondCounter();
    // The second request comes before the first caption is up, and still there must be just one.
    for (const char* const text : {"Lock", "Unlock"})
        object_method(caption, "show"_sym, view, &area, text, nullptr, nullptr, 1L, 0L);
    EXPECT_TRUE(wait_until([&] { return !shown().empty(); }));
    // Measured from before the first request: a caption has to hold back for at least 400 ms.
    EXPECT_GE(juce::Time::getMillisecondCounter() - before, 400u);
    ASSERT_EQ(shown().size(), 1u);
    object_method(caption, "hide"_sym);
    // Checked without handling messages, so hiding must work at once.
    EXPECT_TRUE(shown().empty());
    // Begins 50 to the right of the pointer, as if the mouse had left the button before its
    // caption came.
    const _rect away{mouse.x + 50., mouse.y - 10., 20, 20};
    object_method(caption, "show"_sym, view, &away, "Lock", nullptr, nullptr, 1L, 0L);
    // Longer than the 400 ms measured above, so a caption that merely came late would be seen.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(600);
    EXPECT_TRUE(shown().empty());
    object_free(caption);
}

// Nothing may be cut off, in a small window, on dense displays and in any theme. The calendar's
// month has six weeks.
TEST_F(Toolbars, AreWholeAtEverySize) {
    // Noon in UTC: 20819 days of 86400 seconds, and 43200 more, so the date is the same in most
    // time zones. The month starts on a Friday; counted from Sunday, 5 + 31 = 36 days need six
    // rows.
    if (!runs_on_fixedday(1798804800)) // 1 January 2027
        return;
    for (const char* const theme : {"default", "light"}) {
        load_theme((std::string(theme) + ".zubtheme").c_str());
        _patcherview* const view = open(R"({"rect": [40, 60, 736, 480], "boxes": [
            {"box": {"zubclass": "newobj", "text": "metro 250", "patching_rect": [40, 40, 65, 22]}}]})");
        // The window keeps its size and is drawn at one and two pixels to the unit, as on a dense
        // display.
        for (const float scale : {1.0f, 2.0f}) {
            const juce::Image image =
                view->frame->createComponentSnapshot(view->frame->getLocalBounds(), true, scale);
            save(image,
                 (std::string("toolbars-") + theme + (scale > 1 ? "-200" : "") + ".png").c_str());
            for (int side = 0; side < 4; ++side)
                for (PatcherToolbarItemComponent* const item :
                     items(*view->frame->getToolbar(side))) {
                    // A filled item has colour up to its edges, which the test below would take
                    // for something cut off.
                    if (!item->isVisible() || item->isOn() || item->getItem()->name == "lock"_sym ||
                        item->getItem()->name == "outputgain"_sym)
                        continue; // those are filled
                    SCOPED_TRACE(item->getItem()->name->name);
                    // The item's place in the frame, in pixels of the picture: one from 32 to 64
                    // lies at 64 to 128 when the scale is 2.
                    const juce::Rectangle<int> area =
                        view->frame->getLocalArea(item, item->getLocalBounds()) * scale;
                    // The corner pixel stands for the bare ground, which works as long as nothing
                    // is drawn there and the ground has one colour.
                    const juce::Colour ground = image.getPixelAt(area.getX(), area.getY());
                    bool reachesEdge = false;
                    // Goes along the top and bottom rows of pixels. Any that differs from the
                    // ground means that a drawing touches the edge and may go on beyond it.
                    for (int x = area.getX(); x < area.getRight(); ++x)
                        for (const int y : {area.getY(), area.getBottom() - 1})
                            reachesEdge = reachesEdge || image.getPixelAt(x, y) != ground;
                    EXPECT_FALSE(reachesEdge);
                }
        }
    }
}

// Whatever there is to see of the controls, against tests/view/toolbars/controls.txt.
TEST_F(Toolbars, ShowInTheirControlsWhatTheWindowIsAbout) {
    if (!runs_on_display())
        return;
    std::string all;
    _patcherview* const view = open();
    // Handles messages first, so that the control has caught up, then adds a line naming the state
    // and what the item shows. The order of these calls is the order in the stored file.
    const auto look = [&](const std::string& state, _patcherview* in, const char* name) {
        settle();
        all += state + "\n" + shown_again(*item(in, name));
    };
    const juce::String shownfirst = control<BasicMenu>(view, "zoommenu")->getShownText();
    EXPECT_EQ(shownfirst, "100%");
    // Ends at 1, so that the choices that follow start from 100%.
    for (const double factor : {0.25, 1.234, 4.0, 1.0}) {
        patcherview_set_zoomfactor(view, factor);
        look("zoom " + juce::String(factor).toStdString(), view, "zoommenu");
    }
    // What is chosen, as with the mouse.
    const std::pair<const char*, double> zooms[] = {{"200%", 2}, {"25%", 0.25}, {"400%", 4}};
    // The entry is named before the click that opens the menu, so that it is known by the time the
    // menu is up.
    for (const auto& [text, factor] : zooms) {
        ::choose(text);
        ::click(*item(view, "zoommenu"), {20, 10});
        settle();
        EXPECT_EQ(view->zoomfactor, factor);
    }
    look("the search", view, "searchbar");

    _patcherview* const titled =
        open(R"({"rect": [100, 100, 700, 450], "toolbarid": "sidebarzubwindow"})");
    // From no title at all to one that can't fit, to see how the control shortens it.
    for (const char* const title : {"", "One", "Two slow voices",
                                    "Words without end, and more of "
                                    "them than there is room for"}) {
        object_attr_setsym(titled->patcher, "title"_sym, gensym(title));
        look(std::string("title ") + title, titled, "title");
    }
    // Looks at the last, overlong title once more, now with the keyboard in this window's canvas.
    titled->canvas->grabKeyboardFocus();
    look("with the keyboard", titled, "title");
    // Compared once at the end, so a failure shows all the states together.
    expect_stored("tests/view/toolbars/controls.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

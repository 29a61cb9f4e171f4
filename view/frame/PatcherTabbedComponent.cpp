/*
 * Shows the patchers of a window on tabs above one canvas. updateTabs builds the tabs from the
 * list of entries in the patcher and keeps a TabData for each entry, which supplies the canvas and
 * closes the view it had to make for it. A change of tab comes from the bar to
 * currentTabHasChanged, which first swaps the canvases and then tells the views, the frame and the
 * application. The flag updating mutes these reports while tabs are rebuilt or torn down.
 * Messages, focus changes and menus can end with this component deleted, so the code after them
 * asks a SafePointer before it touches a member.
 */
#include "view/frame/PatcherTabbedComponent.h"

#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/records.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/patchertabs.h"
#include "ui/DrawableRemapper.h"
#include "ui/frameclue.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/windows/jwind.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/tabmenu.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/popupmenu.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

// Tabs and the entries of the "?" menu share one menu in showRestOfTabs. A tab gets this number
// plus its index, so the entries of the other kind have to stay below it.
constexpr int first_tab_id = 1000; // in the menu of tabs without room

namespace {

// A tab named "?" is no page to turn to but a button for a menu. The name decides that once, in
// the constructor.
class PatcherTabBarButton : public juce::TabBarButton {
public:
    PatcherTabBarButton(const juce::String& name, PatcherTabbedComponent& component,
                        juce::TabbedButtonBar& bar)
        : TabBarButton(name, bar), owner(component), seeAlso(name == "?") {
        // Like other menus this one opens as the mouse goes down, while ordinary tabs keep the
        // framework's way of reacting.
        setTriggeredOnMouseDown(seeAlso);
        set_frameclue(*this, seeAlso ? "tab_seealso" : "tab");
    }

    void clicked(const juce::ModifierKeys& keys) override {
        if (keys.isPopupMenu())
            return; // the bar has a menu of its own
        if (seeAlso)
            owner.showSeeAlsoMenu(*this, getButtonText());
        else
            TabBarButton::clicked(keys);
    }

    void paintButton(juce::Graphics& g, bool isMouseOver, bool isMouseDown) override {
        const juce::Rectangle<int> area = getLocalBounds();
        const _patcherview* const front = owner.getCurrentTabPatcherview();
        // The tab in front takes the background of its canvas, so that both look like one sheet.
        // Without a canvas to ask it is painted like the others.
        if (isFrontTab() && front && front->canvas) {
            g.fillAll(front->canvas->getCurrentBackgroundColour());
            g.setColour(interface_color("patcher_tab_top_line"_sym));
            g.fillRect(area.withHeight(2));
            g.setColour(interface_color("zubwindow_posttext"_sym));
        } else {
            g.fillAll(touched_color(interface_color("patcher_inactive_tab"_sym), isMouseOver,
                                    isMouseDown));
            g.setColour(interface_color(isMouseOver ? "zubwindow_posttext"_sym
                                                    : "toolbar_enabled_off"_sym));
        }
        g.setFont(interface_font(14));
        g.drawText(getButtonText(), area.reduced(8, 0), juce::Justification::centred, true);
    }

private:
    PatcherTabbedComponent& owner;
    const bool seeAlso;
};

} // namespace

// Passes what the framework reports about the bar on to the owner, and arranges the tabs when
// there are too many.
class PatcherTabbedComponent::ButtonBar : public juce::TabbedButtonBar {
public:
    explicit ButtonBar(PatcherTabbedComponent& component)
        : TabbedButtonBar(TabsAtTop), owner(component) {}

    void currentTabChanged(int, const juce::String&) override { owner.currentTabHasChanged(); }
    void popupMenuClickOnTab(int index, const juce::String& name) override {
        owner.popupMenuClickOnTab(index, name);
    }
    juce::TabBarButton* createTabButton(const juce::String& name, int index) override {
        return owner.createTabButton(name, index);
    }
    void paint(juce::Graphics&) override {} // lies on what the owner paints

    // The chosen tab is always seen: without room, in place of the last ones.
    void resized() override {
        // The framework places the tabs first and hides those without room; what follows only
        // corrects that. If there is no further button, or the chosen tab is visible, its
        // arrangement stands.
        TabbedButtonBar::resized();
        juce::TabBarButton* const chosen = getTabButton(getCurrentTabIndex());
        juce::Component* const more = getMoreButton();
        if (more)
            dress(*more);
        if (!chosen || !more || chosen->isVisible())
            return;
        const int width = std::min(chosen->getBestTabLength(getHeight()), more->getX());
        // Goes from the last tab to the first and hides what the chosen one would cover. With the
        // further button at 370 and a chosen tab of 90, left is 280. A tab from 200 to 300 is
        // hidden and left becomes 200; one that ends at 200 stays. The chosen tab then lies from
        // 200 to 290.
        int left = more->getX() - width;
        for (int i = getNumTabs(); --i >= 0;) {
            juce::TabBarButton* const other = getTabButton(i);
            if (other->isVisible() && other->getRight() > left) {
                left = std::min(left, other->getX());
                other->setVisible(false);
            }
        }
        chosen->setBounds(left, 0, width, getHeight());
        chosen->setVisible(true);
    }

private:
    // The framework's own is a grey disc.
    static void dress(juce::Component& more) {
        juce::Drawable* drawing = nullptr;
        jsvg_load_drawable("more.svg", &drawing);
        // One drawing serves twice: it is recoloured between the two copies, so each copy has to
        // be made before the next colour is set. The button keeps copies of its own, and both can
        // go at the end. If the drawing gives no copy, the button keeps its images.
        DrawableRemapper icon(drawing);
        icon.setEveryColor(interface_color("toolbar_enabled_off"_sym));
        const auto quiet = icon.createRemappedCopy();
        icon.setEveryColor(interface_color("zubwindow_posttext"_sym));
        const auto touched = icon.createRemappedCopy();
        if (auto* const button = dynamic_cast<juce::DrawableButton*>(&more); button && quiet)
            button->setImages(quiet.get(), touched.get());
        set_frameclue(more, "tab_more");
    }

    // The framework doesn't hand out its button for further tabs, so it is found as the visible
    // child that is a button but no tab. Null means that the tabs have room.
    juce::Component* getMoreButton() const {
        for (juce::Component* const child : getChildren())
            if (child->isVisible() && dynamic_cast<juce::Button*>(child) &&
                !dynamic_cast<juce::TabBarButton*>(child))
                return child;
        return nullptr;
    }
    void showExtraItemsMenu() override {
        if (juce::Component* const more = getMoreButton())
            owner.showRestOfTabs(*more);
    }

    PatcherTabbedComponent& owner;
};

// A right click anywhere on the bar.
class PatcherTabbedComponent::MouseListener : public juce::MouseListener {
public:
    MouseListener(PatcherTabbedComponent& component, juce::Component& tabBar)
        : owner(component), bar(tabBar) {
        bar.setInterceptsMouseClicks(true, true);
        // With true the listener also hears clicks on the buttons within the bar. It has to go
        // before the bar does, as its destructor still speaks to it.
        bar.addMouseListener(this, true);
    }
    ~MouseListener() override { bar.removeMouseListener(this); }

    void mouseDown(const juce::MouseEvent& event) override {
        if (!event.mods.isPopupMenu())
            return;
        // The menu runs until something is chosen, and the window may be closed meanwhile. Zero
        // means that nothing was chosen.
        const SafePointer<PatcherTabbedComponent> alive(&owner);
        t_jpopupmenu* const menu = jpopupmenu_create();
        jpopupmenu_setstandardstyle(menu, 1, 0, 0);
        jpopupmenu_additem(menu, 1, str_tr("Show Root Patcher on Tab"), nullptr,
                           peek_record<patchertabs>(owner.view->patcher).showroot, 0, nullptr);
        const juce::Point<int> mouse = event.getScreenPosition();
        const int chosen = jpopupmenu_popup(menu, {(double)mouse.x, (double)mouse.y}, 0);
        jpopupmenu_destroy(menu);
        if (chosen && alive)
            owner.toggleRootTab();
    }

private:
    PatcherTabbedComponent& owner;
    juce::Component& bar;
};

// Undo is asked of the patcher that is in front afterwards.
void PatcherTabbedComponent::toggleRootTab() {
    // If the window's own view is in front, it is the one whose tab is about to go, so the first
    // tab with another view is taken. With no such tab the window's own patcher is asked.
    const _patcherview* front = getCurrentTabPatcherview();
    for (int i = 0; i < getNumTabs() && front == view; ++i)
        if (const _patcherview* const other = getPatcherviewForTab(i))
            front = other;
    atom value;
    atom_setlong(&value, !peek_record<patchertabs>(view->patcher).showroot);
    object_method_typed(jpatcher_get_controller(front->patcher), "showroottab"_sym, 1, &value,
                        nullptr);
}

// --- One tab

PatcherTabbedComponent::TabData::TabData(_patcherview* windowView, patchertabimpl* tabEntry)
    : window(windowView), entry(tabEntry) {
    // The root patcher already has a view, that of the window, and its canvas is borrowed for the
    // tab.
    if (entry->tabpatcher == window->patcher) {
        content = window->canvas;
        return;
    }
    // Another patcher gets a view of its own, told to live in the holder of this window. If none
    // can be made, content is null and the tab stays empty.
    atom arguments[3];
    atom_setobj(arguments, entry->tabpatcher);
    atom_setsym(arguments + 1, "jwind"_sym);
    atom_setobj(arguments + 2, window->holder);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 3, arguments);
    content = view ? view->canvas : nullptr;
}

_patcherview* PatcherTabbedComponent::TabData::getView() const {
    return content ? content->getView() : nullptr;
}

PatcherTabbedComponent::TabData::~TabData() {
    // Closes only the view that the constructor made; the one of the window belongs to the window.
    _patcherview* const view = getView();
    if (view && view != window)
        object_method(view, "close"_sym); // or later, when somebody still needs it
}

// --- The tabs

PatcherTabbedComponent::PatcherTabbedComponent(_patcherview* windowView)
    : TabbedComponent(juce::TabbedButtonBar::TabsAtTop), view(windowView) {
    // Replaces the bar that the base class has made. The listener may take its reference before
    // the move, since that moves the pointer and not the bar. The new bar must be added as a child
    // again, and be in place before its depth is set.
    auto bar = std::make_unique<ButtonBar>(*this);
    mouse = std::make_unique<MouseListener>(*this, *bar);
    tabs = std::move(bar);
    addAndMakeVisible(*tabs);
    setTabBarDepth(depth);
    setOutline(0);
    juce::Desktop::getInstance().addFocusChangeListener(this);
}

PatcherTabbedComponent::~PatcherTabbedComponent() {
    juce::Desktop::getInstance().removeFocusChangeListener(this);
    // From here on the reports from clearTabs are ignored. The listener goes while the bar still
    // exists, and the tabs let go of the canvases before data closes the views they belong to.
    updating = true;
    mouse = nullptr;
    if (shown)
        removeChildComponent(shown);
    clearTabs();
    data.clear();
}

PatcherTabbedComponent::TabData* PatcherTabbedComponent::dataForTab(int index) const {
    // A tab and its data are matched by the canvas, not by index, as the two orders can differ. If
    // C is put before A and B, the tabs are C, A, B but data holds A, B, C, and tab 0 finds the
    // third. A tab without a canvas finds nothing.
    const juce::Component* const content = getTabContentComponent(index);
    for (const auto& each : data)
        if (content && each->content == content)
            return each.get();
    return nullptr;
}

_patcherview* PatcherTabbedComponent::getPatcherviewForTab(int index) const {
    const TabData* const found = dataForTab(index);
    return found ? found->getView() : nullptr;
}

// Gives -1 if no tab shows the view. Null would match a tab that has no view, so updateTabs asks
// only when it has one.
int PatcherTabbedComponent::getIndexForPatcherview(const _patcherview* wanted) const {
    for (int i = 0; i < getNumTabs(); ++i)
        if (getPatcherviewForTab(i) == wanted)
            return i;
    return -1;
}

_patcherview* PatcherTabbedComponent::getCurrentTabPatcherview() const {
    _patcherview* const current = getPatcherviewForTab(getCurrentTabIndex());
    // The window's own view stands in while there are no tabs or the current one is empty, so
    // callers needn't test for null.
    return current ? current : view;
}

// The framework reports each tab that is taken away or added as a change.
void PatcherTabbedComponent::updateTabs() {
    if (!view->patcher || updating)
        return;
    // Remembered by view and before the tabs are cleared, because its index may be another one
    // afterwards.
    const _patcherview* const current = getNumTabs() ? getCurrentTabPatcherview() : nullptr;
    updating = true;
    // Whatever the list doesn't claim below keeps this mark and is removed at the end. Views that
    // are still listed thus survive with their state.
    for (const auto& each : data)
        each->pendingFree = true;
    clearTabs();
    const _linklist* const entries = peek_record<patchertabs>(view->patcher).list;
    for (const linklistelem* e = entries ? entries->head : nullptr; e; e = e->next) {
        auto* const entry = (patchertabimpl*)e->thing;
        auto found = std::find_if(data.begin(), data.end(), [=](const auto& each) {
            const _patcherview* const shows = each->getView();
            // The entry alone isn't enough: its patcher may have been exchanged or its view
            // closed, and then a new TabData is needed.
            return each->entry == entry && shows && shows->patcher == entry->tabpatcher;
        });
        if (found == data.end())
            found = data.insert(data.end(), std::make_unique<TabData>(view, entry));
        (*found)->pendingFree = false;
        const symbol* const name = object_attr_getsym(entry, "tabname"_sym);
        // The last argument leaves the canvas with its view; the tabs don't delete it.
        addTab(juce::String::fromUTF8(name->name), juce::Colours::white, (*found)->content, false);
    }
    while (!data.empty()) {
        const auto gone = std::find_if(data.rbegin(), data.rend(),
                                       [](const auto& each) { return each->pendingFree; });
        if (gone == data.rend())
            break;
        // Taken out of data first and destroyed at the end of this round, so that data is in order
        // when the view is closed. As that may change data, the search starts anew each time. The
        // reverse iterator becomes a forward one to the same element: for index 1 of 3, its base
        // is 2 and that of the next one is 1.
        const std::unique_ptr<TabData> last = std::move(*gone);
        data.erase(std::next(gone).base());
    }
    const int index = current ? getIndexForPatcherview(current) : -1;
    // If the former view has no tab any more, -1 becomes 0 and the first tab is chosen. The flag
    // is cleared before the single report that follows, which would be dropped otherwise.
    tabs->setCurrentTabIndex(std::max(0, index), false);
    updating = false;
    currentTabHasChanged();
}

void PatcherTabbedComponent::currentTabHasChanged() {
    if (updating)
        return;
    // The canvas has to be in place before the view is activated, since the keyboard focus can
    // only go to something that is showing.
    showCurrentTab();
    activateCurrentTabPatcherview();
}

void PatcherTabbedComponent::showCurrentTab() {
    juce::Component* const next = getTabContentComponent(getCurrentTabIndex());
    // The parent is checked too, as the same canvas may have been taken out in the meantime and
    // then has to be added again.
    if (next == shown && next && next->getParentComponent() == this)
        return;
    const SafePointer<PatcherTabbedComponent> alive(this);
    // From here on shown is the new canvas, so a call that comes back during the steps below finds
    // the change already made.
    const SafePointer<juce::Component> former(std::exchange(shown, next));
    if (next)
        addAndMakeVisible(next);
    // The keyboard focus of what is taken away would go to the sidebar.
    if (next && former && former->hasKeyboardFocus(true))
        next->grabKeyboardFocus();
    if (!alive)
        return;
    _patcherview* const before =
        former ? dynamic_cast<PatcherComponent&>(*former).getView() : nullptr;
    // Both are the same when the canvas was merely added again, and then it must stay.
    if (former && former != next)
        removeChildComponent(former);
    resized();
    repaint();
    // The window shows its own view, wherever that is.
    if (before && before != view && before->canvas)
        object_attr_setchar(before, "visible"_sym, 0);
    // Asked anew, as hiding the other view may have changed the tab or deleted this. The view gets
    // the state of the window, so a tab in a hidden window isn't marked visible.
    _patcherview* const now = alive ? getCurrentTabPatcherview() : nullptr;
    if (now && now != view)
        object_attr_setchar(now, "visible"_sym, view->visible);
}

// A script may change the tab while somebody works in another window, which then keeps the commands
// and the keyboard.
static bool is_infront(const _patcherview* view) {
    void* const front = "zub"_sym->thing ? interface_gettopwindow() : nullptr;
    // Without the application object, or without a top window, nobody else can be working in
    // front, and the answer is yes.
    return !front || front == view->holder;
}

void PatcherTabbedComponent::activateCurrentTabPatcherview() {
    _patcherview* const target = getCurrentTabPatcherview();
    const Busy busy(view);
    const SafePointer<PatcherTabbedComponent> alive(this);
    // Asked once, before the messages below can bring another window to the front, so that all
    // steps act on the same answer.
    const bool isInFront = is_infront(view);
    if (view->frame)
        view->frame->updateCommandTarget();
    if (isInFront)
        object_method(target, "activate"_sym, 1L);
    // A window that is hidden or behind another one isn't made the active one. The test of alive
    // comes first, as view is a member.
    if (void* const zub = alive && isInFront && view->visible ? "zub"_sym->thing : nullptr)
        object_attr_setobj(zub, "activewindow"_sym, view->holder);
    if (!alive)
        return;
    object_method(target, "refreshtoolbars"_sym);
    object_method(view, "updatefind"_sym); // the search goes on in this patcher
    object_notify(view, "activetabviewchanged"_sym, target);
    // Looks up the tab again after the messages, and gives the keyboard back to what had it when
    // this tab was last worked in.
    const TabData* const current = alive && isInFront ? dataForTab(getCurrentTabIndex()) : nullptr;
    if (current && current->focused && current->focused->isShowing())
        current->focused->grabKeyboardFocus();
}

void PatcherTabbedComponent::globalFocusChanged(juce::Component* component) {
    TabData* const current = dataForTab(getCurrentTabIndex());
    // When the focus leaves the canvas or the application, the last component is kept, so that it
    // can be found again on return. Only what lies within the canvas is noted, not the canvas
    // itself.
    if (component && current && current->content && current->content->isParentOf(component))
        current->focused = component;
}

juce::TabBarButton* PatcherTabbedComponent::createTabButton(const juce::String& name, int) {
    // The bar that asked for the button owns it.
    return new PatcherTabBarButton(name, *this, *tabs);
}

void PatcherTabbedComponent::paint(juce::Graphics& g) {
    auto* const look = dynamic_cast<ZubLookAndFeel*>(&getLookAndFeel());
    if (!look)
        return;
    const juce::Graphics::ScopedSaveState saved(g);
    // Keeps the background to the strip of the tabs.
    g.reduceClipRegion(tabs->getBounds());
    auto* const window = findParentComponentOfClass<juce::TopLevelWindow>();
    look->paintBarBackground(g, getWidth(), depth, false, window && window->isActiveWindow());
}

// --- Menus

void PatcherTabbedComponent::showSeeAlsoMenu(juce::Component& button, const juce::String& name) {
    // A further press while the menu is open returns here instead of opening a second one.
    if (std::exchange(menuIsOpen, true))
        return;
    const SafePointer<PatcherTabbedComponent> alive(this);
    symbol* const tab = gensym(name.toRawUTF8());
    void* list = nullptr;
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 24, 0);
    // The view fills the menu and may leave a list, and later gets the same menu with the chosen
    // number. The menu therefore has to outlast tabmenu_result, and the list is freed last.
    object_method(view, "tabmenu"_sym, tab, menu, &list);
    const int chosen = jpopupmenu_popup_belowrect(menu, rect_of(button.getScreenBounds()), 0);
    if (chosen && alive)
        object_method(view, "tabmenu_result"_sym, tab, menu, (long)chosen);
    jpopupmenu_destroy(menu);
    if (alive)
        menuIsOpen = false;
    object_free(list);
}

void PatcherTabbedComponent::showRestOfTabs(juce::Component& button) {
    const SafePointer<PatcherTabbedComponent> alive(this);
    symbol* const seealso = "?"_sym;
    std::vector<void*> lists;
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    for (int i = 0; i < getNumTabs(); ++i) {
        const juce::TabBarButton* const tab = tabs->getTabButton(i);
        // These are the tabs that the framework hid and those that gave way to the chosen one in
        // ButtonBar::resized.
        if (tab->isVisible())
            continue;
        if (tab->getButtonText() != "?") {
            jpopupmenu_additem(menu, first_tab_id + i, tab->getButtonText().toRawUTF8(), nullptr,
                               i == getCurrentTabIndex(), 0, nullptr);
            continue;
        }
        t_jpopupmenu* const inner = jpopupmenu_create();
        jpopupmenu_setstandardstyle(inner, 1, 24, 0);
        // The view writes into the new element of lists during this call. The address doesn't
        // outlast the next emplace_back, which may move the elements.
        object_method(view, "tabmenu"_sym, seealso, inner, &lists.emplace_back(nullptr));
        jpopupmenu_addseparator(menu);
        jpopupmenu_addsubmenu(menu, str_tr("Documentation"), inner, 0);
        jpopupmenu_destroy(inner);
    }
    const int chosen = jpopupmenu_popup_belowrect(menu, rect_of(button.getScreenBounds()), 0);
    // A choice of 1002 brings tab 2 to the front, while 7 comes from the inner menu and goes to
    // the view. Zero does nothing.
    if (alive && chosen >= first_tab_id)
        setCurrentTabIndex(chosen - first_tab_id);
    else if (alive && chosen > 0)
        object_method(view, "tabmenu_result"_sym, seealso, menu, (long)chosen);
    jpopupmenu_destroy(menu);
    for (void* const list : lists)
        object_free(list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

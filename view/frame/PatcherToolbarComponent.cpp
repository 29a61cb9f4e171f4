/*
 * Turns a toolbar definition into buttons, controls, dividing lines and gaps, and finds room for
 * them. The constructor fills the slots once, with what suits the active patcher. Each layout then
 * runs in a fixed order: fold chooses the lengths and whether the fold button shows, choosePlaces
 * turns lengths into places, and paint draws the lines from the same slots. A folded item keeps
 * its slot with length 0, so it can still be found, updated and run from the fold button's menu. A
 * choice in the item menu is sent to the patcher, after which the frame refreshes its toolbars.
 */
#include "view/frame/PatcherToolbarComponent.h"

#include "app/menustate.h"
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/records.h"
#include "patcher/views/patchertoolbars.h"
#include "ui/DrawableRemapper.h"
#include "ui/frameclue.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/keytext.h"
#include "ui/windows/jclue.h"
#include "ui/windows/jwind.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/commandkinds.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/popupmenu.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <numeric>

constexpr int button = PatcherToolbarItemComponent::buttonSize;
constexpr int space = 2; // between items, and at the ends
constexpr int line_length = 16;
constexpr int around_line = 5;
constexpr int line_room = 1 + 2 * around_line - 2 * space; // the spaces of its neighbours count

// Hidden until fold finds that the slots don't fit, and placed by resized at the far end. It keeps
// no state beyond its toolbar, which builds the menu anew at each press.
class PatcherToolbarComponent::FoldButton : public juce::Component {
public:
    explicit FoldButton(PatcherToolbarComponent& toolbarComponent) : toolbar(toolbarComponent) {
        setMouseClickGrabsKeyboardFocus(false);
        setRepaintsOnMouseActivity(true);
        setTitle("...");
    }

    void paint(juce::Graphics& g) override {
        if (isMouseOver()) {
            g.setColour(touched_color(interface_color("toolbar_background_active"_sym), true,
                                      isMouseButtonDown()));
            g.fillRoundedRectangle(getLocalBounds().toFloat(), 6);
        }
        juce::Drawable* drawable = nullptr;
        jsvg_load_drawable("more.svg", &drawable);
        const juce::Colour color = interface_color("toolbar_enabled_off"_sym);
        draw_icon(g, drawable, getLocalBounds().toFloat().withSizeKeepingCentre(20, 20), color,
                  color);
    }
    void mouseDown(const juce::MouseEvent& event) override {
        // The toolbar listens to this button too and opens its item menu on a popup click, so
        // acting on one here would open a second menu.
        if (!event.mods.isPopupMenu())
            toolbar.showFoldedItems();
    }

private:
    PatcherToolbarComponent& toolbar;
};

// Some commands of tool windows have a use only now and then.
static bool suits_owner(const _patcherview* view, symbol* name) {
    // The owner is asked by method name and its answer decides. Without an owner, or when it has
    // no such method, the item stays.
    const method ask = view->owner ? zgetfn(view->owner, "toolbarcommandvisible"_sym) : nullptr;
    return !ask || ask(view->owner, name);
}

// A menu as long as one of its entries is; controls have their own class.
static bool is_answered(const _jtoolbaritem* item) {
    const auto answers = [](const t_jmenuitem* entry) {
        return entry->command && interface_isanswered(entry->command);
    };
    // A menu whose button runs a default is judged by the item's command below instead. An item
    // with neither menu nor command passes, which lets controls through.
    if (const t_jmenu* const menu = item->menu; menu && !(menu->flags & MENU_RUNS_DEFAULT)) {
        const auto lists = [](const ListPlace& each) { return interface_isanswered(each.command); };
        return std::any_of(menu->items->begin(), menu->items->end(), answers) ||
               std::any_of(menu->lists->begin(), menu->lists->end(), lists);
    }
    return !item->command || interface_isanswered(item->command);
}

PatcherToolbarComponent::PatcherToolbarComponent(PatcherFrameComponent& frameComponent,
                                                 Side whichSide, jtoolbar* definition)
    : frame(frameComponent), side(whichSide), bar(definition),
      foldButton(std::make_unique<FoldButton>(*this)) {
    setMouseClickGrabsKeyboardFocus(false);
    addChildComponent(*foldButton);
    for (_jtoolbaritem* const item : *bar->items) {
        if (item->name == "-"_sym || item->name == "--"_sym) {
            // Neither kind has an item, so code that walks the slots must test for null. The flag
            // tells a growing gap from a line.
            slots.push_back({nullptr, item->name == "--"_sym});
        } else if (isShown(item->name) && is_answered(item) &&
                   suits_owner(frame.getActivePatcherview(), item->name)) {
            auto component = std::make_unique<PatcherToolbarItemComponent>(*this, item);
            // True for a control whose class isn't loaded, for instance. Going on here destroys
            // the component before anything refers to it.
            if (component->showsNothing())
                continue;
            if (item->name == "searchbar"_sym) { // only where something can search
                // The status is fetched first, so that canAct speaks for the patcher that is
                // active now.
                component->updateStatus();
                if (!component->canAct())
                    continue;
            }
            addAndMakeVisible(*component);
            // Listening to nested children too lets a popup click on the inner parts of a control
            // open the item menu.
            component->addMouseListener(this, true);
            slots.push_back({std::move(component)});
        }
    }
    foldButton->addMouseListener(this, true);
    set_frameclue(*this, "toolbar");
    updateStatus();
}

PatcherToolbarComponent::~PatcherToolbarComponent() = default;

// --- Which items

static bool lists(_linklist* list, symbol* name) {
    return list && linklist_objptr2index(list, name) >= 0;
}

bool is_for_patcher(_jpatcher* patcher, symbol* name) {
    // A name in none of these groups suits all patchers. One that is in some group needs to be in
    // the group of this patcher's kind: a name listed only under "dsp.fexo" is left out of a "box"
    // patcher.
    symbol* const groups[] = {"box"_sym, "dsp.fexo"_sym, "vbl.fexo"_sym, "krev"_sym};
    symbol* const kind = jpatcher_is_krev_patcher(patcher)
                             ? "krev"_sym
                             : object_attr_getsym(patcher, "classnamespace"_sym);
    return jcommandgroup_contains(kind, name) ||
           std::none_of(std::begin(groups), std::end(groups),
                        [=](symbol* group) { return jcommandgroup_contains(group, name); });
}

// What suits the kind of patcher, but for what this one adds and leaves out.
bool PatcherToolbarComponent::isShown(symbol* name) const {
    _jpatcher* const patcher = frame.getActivePatcherview()->patcher;
    const auto& own = peek_record<patchertoolbars>(patcher);
    // Exclusions win: a name in both lists isn't shown. An addition can bring in an item that
    // belongs to another kind of patcher.
    return (is_for_patcher(patcher, name) || lists(own.additions, name)) &&
           !lists(own.exclusions, name);
}

PatcherToolbarItemComponent* PatcherToolbarComponent::getItemForCommand(symbol* command) const {
    // Matches the item's own name or that of its command, and the first slot wins. Lengths play no
    // part, so a folded item is found as well.
    for (const Slot& slot : slots)
        if (slot.item &&
            (slot.item->getItem()->name == command ||
             (slot.item->getItem()->command && slot.item->getItem()->command->name == command)))
            return slot.item.get();
    return nullptr;
}

PatcherToolbarItemComponent* PatcherToolbarComponent::getItemWithMessage(symbol* message) const {
    for (const Slot& slot : slots)
        if (slot.item && slot.item->answers(message))
            return slot.item.get();
    return nullptr;
}

void PatcherToolbarComponent::takeOver(const PatcherToolbarComponent& former) {
    symbol* const message = "takeover"_sym;
    const PatcherToolbarItemComponent* const field = getItemWithMessage(message);
    const PatcherToolbarItemComponent* const before = former.getItemWithMessage(message);
    // Both toolbars must still exist here, since the new field is handed the old field's object
    // itself.
    if (field && before)
        object_method(field->getObject(), message, before->getObject());
}

void PatcherToolbarComponent::unfold(const PatcherToolbarItemComponent& item) {
    if (item.isVisible())
        return;
    // Only one item is kept at a time, so a later call lets the former one fold again. The pointer
    // stays good because slots are filled in the constructor only.
    wanted = &item;
    resized();
}

// --- State

bool PatcherToolbarComponent::isWindowActive() const {
    auto* const window = findParentComponentOfClass<juce::TopLevelWindow>();
    return window && (jwind_isactivenonfloatingwindow(window) || jwind_isfloating(window));
}

void PatcherToolbarComponent::updateStatus() {
    for (const Slot& slot : slots)
        if (slot.item)
            slot.item->updateStatus();
}

// --- Places

void PatcherToolbarComponent::setMargins(int before, int behind) {
    marginBefore = before;
    marginBehind = behind;
    // Called by hand, as JUCE calls it when the size changes, and margins leave the size alone.
    resized();
}

// A line stands between items only, and two that meet are one.
void PatcherToolbarComponent::choosePlaces(int room) {
    // Needs the lengths from fold. A line first gets length 0 and waits; only a visible item
    // behind it gives the room back. So a line at the start, at the end or beside a gap vanishes,
    // and so does one whose neighbours on one side are all folded.
    int gaps = 0, used = 0;
    Slot* line = nullptr; // waits for an item behind it
    bool begun = false;
    for (Slot& slot : slots) {
        if (slot.gap) {
            ++gaps;
            line = nullptr;
            begun = false;
        } else if (!slot.item) {
            slot.length = 0;
            // Of several lines in a row the first one waits and the others stay at 0.
            line = begun && !line ? &slot : line;
        } else if (slot.length > 0) {
            if (line)
                line->length = line_room;
            line = nullptr;
            begun = true;
        }
    }
    for (const Slot& slot : slots)
        used += slot.length > 0 ? slot.length + space : 0;
    int place = marginBefore + space;
    int rest = std::max(0, room - used);
    for (Slot& slot : slots) {
        slot.place = place;
        if (slot.gap) {
            // Each gap takes an equal part of what is left, and the last one takes the remainder:
            // 10 over three gaps gives 3, then 7 / 2 = 3, then 4. The count is above zero here,
            // because each gap slot was counted in the first loop.
            place += rest / gaps;
            rest -= rest / gaps--;
        } else if (slot.length > 0) {
            place += slot.length + space;
        }
    }
}

void PatcherToolbarComponent::fold(int room) {
    // Summed anew at each call, since the loops below change the lengths between calls.
    const auto needed = [this] {
        return std::accumulate(slots.begin(), slots.end(), 0, [](int sum, const Slot& slot) {
            return sum + (slot.length > 0 ? slot.length + space : 0);
        });
    };
    // Each layout starts from full lengths, so controls grow back and folded items return when the
    // window widens.
    for (Slot& slot : slots)
        slot.length = slot.item ? slot.item->getLength() : slot.gap ? 0 : line_room;
    int missing = needed() - room;
    int give = 0; // what controls can
    for (const Slot& slot : slots)
        if (slot.item)
            give += slot.item->getLength() - slot.item->getMinimumLength();
    for (Slot& slot : slots) {
        if (!slot.item || missing <= 0 || give <= 0)
            continue;
        const int own = slot.item->getLength() - slot.item->getMinimumLength();
        // Each control gives in proportion to what it can. The added 1 makes up for the rounding
        // down, so the sum doesn't fall short: with 30 missing and controls that can give 60 and
        // 30, the first gives 60 * 30 / 90 + 1 = 21 and the second 30 * 9 / 30 + 1 = 10. The
        // minimum keeps a control from going below its least length when more is missing than all
        // can give.
        const int less = std::min(own, (int)((long)own * missing / give + (own > 0)));
        slot.length -= less;
        missing -= less;
        give -= own;
    }
    const bool folds = needed() > room;
    foldButton->setVisible(folds);
    if (!folds)
        return;
    // The fold button needs a place too, which may cost one more item.
    room -= button + space;
    // Goes from the end and stops as soon as the rest fits. The second test is for lines and gaps:
    // their null item equals wanted while nothing is wanted, and they would be passed over.
    for (auto slot = slots.rbegin(); slot != slots.rend() && needed() > room; ++slot)
        if (slot->item.get() != wanted || !slot->item)
            slot->length = 0;
}

void PatcherToolbarComponent::resized() {
    const int all = isVertical() ? getHeight() : getWidth();
    // Each slot brings the space behind it, so only the one at the start is taken off here.
    int room = all - marginBefore - marginBehind - space;
    fold(room);
    // The same amount that fold took off its own copy of room; the two must agree, or the gaps
    // would push items under the fold button.
    if (foldButton->isVisible())
        room -= button + space;
    choosePlaces(room);
    const auto put = [this](juce::Component& c, int place, int length) {
        // A length of one button makes a square, centred across the bar. Longer controls fill the
        // whole thickness.
        const int across = c.getParentComponent() == this && length == button ? button : thickness;
        const int offset = (thickness - across) / 2;
        c.setBounds(isVertical() ? juce::Rectangle<int>(offset, place, across, length)
                                 : juce::Rectangle<int>(place, offset, length, across));
    };
    for (const Slot& slot : slots)
        if (slot.item) {
            slot.item->setVisible(slot.length > 0);
            put(*slot.item, slot.place, slot.length);
        }
    put(*foldButton, all - marginBehind - space - button, button);
    // Lines are drawn by the toolbar itself, and they can move while its size stays the same.
    repaint();
}

void PatcherToolbarComponent::paint(juce::Graphics& g) {
    const bool active = isWindowActive();
    if (auto* const look = dynamic_cast<ZubLookAndFeel*>(&getLookAndFeel()))
        look->paintBarBackground(g, getWidth(), getHeight(), false, active);
    g.setColour(interface_color("inspector_headerline"_sym));
    for (const Slot& slot : slots)
        if (!slot.item && !slot.gap && slot.length > 0) {
            // The offset of 3 belongs to line_room. Across the bar, (32 - 16) / 2 = 8 centres the
            // line.
            const int at = slot.place + around_line - space, across = (thickness - line_length) / 2;
            g.fillRect(isVertical() ? juce::Rectangle<int>(across, at, line_length, 1)
                                    : juce::Rectangle<int>(at, across, 1, line_length));
        }
}

// --- Captions

static void show_clue(const PatcherToolbarItemComponent& component) {
    const _jtoolbaritem* const item = component.getItem();
    const juce::String caption = component.getCaption();
    char *title = nullptr, *text = nullptr;
    if (item->command)
        jcommand_showclue(item->command, caption.toRawUTF8());
    else if (!jclue_getmessage("commands"_sym, item->name, &title, &text))
        jclue_writetext(0, *title ? title : caption.toRawUTF8(), text);
    else
        jclue_clear();
}

void PatcherToolbarComponent::showCaption(PatcherToolbarItemComponent& item) {
    const juce::String text = item.getCaption(), keys = jcommand_keytext(item.getItem()->command);
    show_clue(item);
    // An item that hides its caption still gets its clue, but no bubble.
    if (text.isNotEmpty())
        frame.showCaption(keys.isEmpty() ? text : text + "  " + keys, item.getScreenBounds(), side);
}

void PatcherToolbarComponent::hideCaption() {
    jclue_clear();
    frame.hideCaption();
}

// --- Menus

void PatcherToolbarComponent::mouseDown(const juce::MouseEvent& event) {
    if (event.mods.isPopupMenu())
        showItemMenu(event.getScreenPosition());
}

static juce::String label_of(_jtoolbaritem* item) {
    symbol* label = nullptr;
    jtoolbaritem_getlabel(item, &label);
    return juce::String::fromUTF8(label->name);
}

// Which items stand here is up to the patcher, and saved with it.
void PatcherToolbarComponent::showItemMenu(juce::Point<int> place) {
    // Must stay above the number of items, whose menu numbers are their index plus 1. Zero is left
    // for no choice.
    constexpr int pin = 10000;
    const SafePointer<PatcherToolbarComponent> alive(this);
    frame.hideCaption();
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    for (size_t i = 0; i < bar->items->size(); ++i) {
        _jtoolbaritem* const item = (*bar->items)[i];
        const bool exists =
            item->control ? class_getifloaded("nobox"_sym, item->control->classname) != nullptr
                          : (item->command || item->menu) && is_answered(item);
        // Items of other kinds of patcher aren't offered, even if this patcher has added them. The
        // check mark tells what is shown now.
        if (exists && is_for_patcher(frame.getActivePatcherview()->patcher, item->name))
            jpopupmenu_additem(menu, (int)i + 1, label_of(item).toRawUTF8(), nullptr,
                               isShown(item->name), 0, nullptr);
    }
    jpopupmenu_addseparator(menu);
    jpopupmenu_additem(menu, pin, str_tr("Keep Toolbar in Place"), nullptr, frame.isPinned(side), 0,
                       nullptr);
    const int chosen = jpopupmenu_popup(menu, {(double)place.x, (double)place.y}, 0);
    jpopupmenu_destroy(menu);
    // The toolbar may be gone by the time the menu closes, so members are used only after this
    // test.
    if (!alive || chosen <= 0)
        return;
    if (chosen == pin) {
        frame.setPinned(side, !frame.isPinned(side));
        return;
    }
    symbol* const name = (*bar->items)[(size_t)chosen - 1]->name;
    // Asked for again, since another patcher may have become active while the menu was open.
    _jpatcher* const patcher = frame.getActivePatcherview()->patcher;
    object_method(patcher, isShown(name) ? "excludetoolbaritem"_sym : "includetoolbaritem"_sym,
                  name);
    if (!jpatcher_get_noedit(patcher)) // nobody saves the others
        jpatcher_set_dirty(patcher, 1);
    // Kept as the last step, with no member used after it, in case the frame replaces its
    // toolbars.
    frame.refreshToolbars();
}

// A control is brought back into the toolbar, in place of others.
void PatcherToolbarComponent::showFoldedItems() {
    const SafePointer<PatcherToolbarComponent> alive(this);
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    // The menu shows check marks and disabled entries from the state of the items, so that is
    // refreshed first.
    updateStatus();
    std::vector<SafePointer<PatcherToolbarItemComponent>> offered; // others may come meanwhile
    bool line = false;
    for (const auto& slot : slots) {
        PatcherToolbarItemComponent* const item = slot.item.get();
        if (!item || slot.length > 0) {
            // Remembers a line or gap just passed, for a separator before the next folded item. A
            // visible item in between cancels it.
            line = !item;
            continue;
        }
        if (line)
            jpopupmenu_addseparator(menu);
        line = false;
        offered.emplace_back(item);
        jpopupmenu_additem(menu, (int)offered.size(), label_of(item->getItem()).toRawUTF8(),
                           nullptr, item->isOn(), !item->canAct(), nullptr);
    }
    const int chosen = jpopupmenu_popup_belowrect(menu, rect_of(foldButton->getScreenBounds()), 0);
    jpopupmenu_destroy(menu);
    // The number chosen counts from 1 in the offered list, not in the slots. An item deleted
    // meanwhile reads as null here.
    PatcherToolbarItemComponent* const item =
        alive && chosen > 0 ? offered[(size_t)chosen - 1].getComponent() : nullptr;
    if (item && item->isControl()) {
        unfold(*item);
    } else if (item) {
        // A button that is only a menu opens it; others run their command as a click would.
        item->act(item->opensMenu());
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Builds the popup menus of a box and its inlets from menu definitions, shows them and sends the
 * chosen command on. A BoxMenu gathers the items under numeric ids, each with its command and its
 * index in the command's list, and choose() turns the id that comes back into a message to the
 * view or the program. Lists are asked for from the view while the menu is built, and their
 * headers are kept until the choice was passed on. Box and canvas may go while a menu is open, so
 * run() checks both before it acts.
 */
#include "view/boxes/PostCircularMenu.h"

#include "app/menustate.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/popupmenu.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/boxmenulists.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <map>
#include <string>
#include <utility>
#include <vector>

// An entry of a list has this bit, its index below and the id of its menu item between.
constexpr long list_entry = 1 << 30, item_unit = 1 << 16;

namespace {
// What an id stands for. Item 3 of a definition has the id 3 * 65536 = 196608 as a command; entry
// 5 of its list has 1073741824 + 196608 + 5. An index must stay below 65536, or it would run into
// the next item's ids.
struct Entry {
    _jcommand* command;
    long index; // in the command's list; -1: the command itself
    symbol* text;
};

// One menu, from its making until the choice was passed on.
class BoxMenu {
public:
    BoxMenu(_jbox* shownBox, _patcherview* shownIn) : box(shownBox), view(shownIn) {
        jpopupmenu_setstandardstyle(popup, 1, 0, 0);
    }
    // The headers are freed only here because choose() still hands them to the command.
    ~BoxMenu() {
        jpopupmenu_destroy(popup);
        for (const auto& [command, headers] : allHeaders)
            sysmem_freeptr(headers);
    }
    BoxMenu(const BoxMenu&) = delete;

    void addHeader(const char* text, symbol* color) {
        separate();
        const _jrgba shown = theme_color(color);
        jpopupmenu_setheadercolor(popup, &shown);
        jpopupmenu_addheader(popup, text);
    }
    // Only remembered, so that several in a row become one and the last one isn't drawn without an
    // item after it.
    void addSeparator() { separated = true; }
    void addCommand(_jcommand* command, long id);
    void addList(_jcommand* command, long id, bool withHeader);
    void addOwnItems(_jcommand* command, long id);

    bool isEmpty() const { return entries.empty(); }
    t_jpopupmenu* getPopup() { return popup; }
    void choose(int id);
    void track(const char* text, long id, long flag1, long flag2, long flag3, void* component);

private:
    void add(t_jpopupmenu* menu, int id, const Entry& entry, const char* text, bool ticked,
             bool disabled, t_jsurface* icon, const char* shortcut);
    void separate();

    _jbox* const box;
    _patcherview* const view;
    t_jpopupmenu* const popup = jpopupmenu_create();
    // Headers and separators aren't in here, so a menu with nothing else counts as empty.
    std::map<long, Entry> entries; // by their ids
    std::map<_jcommand*, symbol**> allHeaders;
    bool separated = false; // before the next item, if there is one
    _jcommand* tracked = nullptr;
};
} // namespace

void BoxMenu::separate() {
    // The wish is dropped even if there is no entry yet, so a menu doesn't begin with a line.
    if (std::exchange(separated, false) && !entries.empty())
        jpopupmenu_addseparator(popup);
}

void BoxMenu::add(t_jpopupmenu* menu, int id, const Entry& entry, const char* text, bool ticked,
                  bool disabled, t_jsurface* icon, const char* shortcut) {
    jpopupmenu_additemwithshortcut(menu, id, text, nullptr, ticked, disabled, icon, shortcut);
    entries[id] = entry;
}

// Who is asked may leave a label for this box in the view.
void BoxMenu::addCommand(_jcommand* command, long id) {
    // The label of the command asked before must go first, or it would be shown for this one as
    // well.
    object_obex_chuck(view, "getname"_sym);
    const bool enabled = jcommand_getenable(command, view) > 0;
    symbol* label = nullptr;
    object_obex_lookupsym(view, "getname"_sym, &label);
    separate();
    add(popup, (int)(id * item_unit), {command, -1, ps_}, (label ? label : command->label)->name,
        command->state != 0, !enabled, nullptr, nullptr);
}

void BoxMenu::addOwnItems(_jcommand* command, long id) {
    separate();
    const long first = id * item_unit + list_entry;
    // The view adds the items itself, numbering them from `first`.
    object_method(view, command->enummessage, box, first, popup);
    // Looks through the submenus too and takes the items whose ids lie in this command's range, so
    // that choose() finds them like those of any list.
    for (juce::PopupMenu::MenuItemIterator all(jpopupmenu_getjucemenu(popup), true); all.next();)
        if (const juce::PopupMenu::Item& item = all.getItem();
            item.itemID >= first && item.itemID < first + item_unit)
            entries[item.itemID] = {command, item.itemID - first, gensym(item.text.toRawUTF8())};
}

void BoxMenu::addList(_jcommand* command, long id, bool withHeader) {
    BoxMenuList list;
    object_method(view, command->enummessage, command->enummessage, box, &list.count, &list.names,
                  &list.images, &list.shortcuts, &list.headers, &list.keeps);
    if (list.headers)
        allHeaders[command] = list.headers;
    // The whole list then goes into a submenu that bears the command's label.
    const bool inside = command->flags & COMMAND_SUBMENU;
    const std::string header = std::string(command->name->name) + "_header";
    if (list.count > 0 && list.names) {
        separate();
        if (withHeader)
            addHeader(command->label->name, gensym(header.c_str()));
    }
    // The innermost submenu comes last; the first one is this menu, or the command's own.
    struct Level {
        t_jpopupmenu* menu;
        std::string title;
        size_t before; // entries when it was opened
    };
    const auto open = [&](const char* title) {
        t_jpopupmenu* const made = jpopupmenu_create();
        jpopupmenu_setstandardstyle(made, 1, 0, 0);
        return Level{made, title, entries.size()};
    };
    // Without a submenu of its own the list starts in the popup itself, which stays open and isn't
    // ended by the loops below.
    std::vector<Level> levels{inside ? open(command->label->name) : Level{popup, "", 0}};
    const auto close = [&](t_jpopupmenu* into) {
        const Level done = levels.back();
        levels.pop_back();
        // A submenu in which no entry was made since it was opened is left out.
        if (entries.size() > done.before)
            jpopupmenu_addsubmenu(into, done.title.c_str(), done.menu, 0);
        jpopupmenu_destroy(done.menu);
    };
    long titles = 0;
    for (long i = 0; list.names && i < list.count; ++i) {
        const char* name = list.names[i] ? list.names[i]->name : "";
        if (!strcmp(name, "-")) {
            jpopupmenu_addseparator(levels.back().menu);
        } else if (!strcmp(name, "##pushsubmenu##")) {
            // Each such mark takes the next header as its title, so there must be at least as many
            // headers as marks.
            levels.push_back(open(list.headers ? list.headers[titles++]->name : ""));
        } else if (!strcmp(name, "##popsubmenu##")) {
            // A mark without an open submenu is ignored. The target is looked up before close()
            // takes the last level away.
            if (levels.size() > 1)
                close(levels[levels.size() - 2].menu);
        } else {
            // The first character is a sign and not part of the text: "!Red" gives a ticked "Red",
            // "(Red" a disabled one. Just one sign is taken off.
            const bool ticked = *name == '!', disabled = *name == '(';
            name += ticked || disabled;
            // The index is the place in the whole list, marks and separators included. In "A",
            // push, "B", pop, "C" the entries have the indexes 0, 2 and 4.
            add(levels.back().menu, (int)(id * item_unit + i + list_entry),
                {command, i, gensym(name)}, name, ticked, disabled,
                list.images ? list.images[i] : nullptr,
                list.shortcuts && list.shortcuts[i] ? list.shortcuts[i]->name : nullptr);
        }
    }
    // Closes what the list has left open, from the inside out, and then the command's own submenu
    // if it has one.
    while (levels.size() > 1)
        close(levels[levels.size() - 2].menu);
    if (inside)
        close(popup);
    if (list.keeps)
        return;
    for (void* const array : {(void*)list.names, (void*)list.images, (void*)list.shortcuts})
        if (array)
            sysmem_freeptr(array);
}

// The entry under the mouse, so that the view can show what it would do.
void BoxMenu::track(const char* text, long id, long flag1, long flag2, long flag3,
                    void* component) {
    const auto entry = entries.find(id);
    // Entries of lists are reported to the view with their text and index; plain commands aren't.
    if (text && entry != entries.end() && !flag3) {
        const Entry& e = entry->second;
        if (e.index < 0)
            return;
        tracked = e.command;
        if (const method hear = zgetfn(view, "enumitemtrack"_sym))
            hear(view, e.command->name, box, e.text, e.index, flag1, flag2, component);
    } else if (_jcommand* const before = std::exchange(tracked, nullptr)) {
        // A null text tells the view that the tracking has ended. It is sent once, because the
        // exchange has cleared `tracked`.
        if (const method hear = zgetfn(view, "enumitemtrack"_sym))
            hear(view, before->name, box, nullptr, 0L, 0L, 0L, nullptr);
    }
}

void BoxMenu::choose(int id) {
    const auto found = entries.find(id);
    // Ids that belong to no entry have no effect.
    if (found == entries.end())
        return;
    const Entry entry = found->second;
    _jcommand* const command = entry.command;
    // A command goes either to the object bound to the symbol "zub" or to the view of the menu.
    void* const target = command->target == "zub"_sym ? "zub"_sym->thing : view;
    if (entry.index < 0) {
        atom result; // without it, commands do nothing
        object_method_typed(target, command->name, 0, nullptr, &result);
        return;
    }
    // A command from a list also gets the index, the text without its sign, the box and the
    // headers, or null if the list had none.
    const auto headers = allHeaders.find(command);
    object_method(target, command->name, entry.index, entry.text, box,
                  headers == allHeaders.end() ? nullptr : headers->second);
}

// --- Menus

// Shows it and passes the choice on, unless box or canvas went meanwhile.
template <class Show>
static void run(BoxMenu& menu, BoxComponent& component, PatcherComponent& canvas, Show show) {
    // Both guards are set up before the menu opens, since the box or the view can go while it is
    // shown.
    const juce::Component::SafePointer<BoxComponent> alive(&component);
    const Busy busy(canvas.getView());
    const int id = show();
    // Ends the tracking before the choice is carried out, so that the command doesn't run while
    // the view still shows a preview.
    if (alive && busy.there())
        menu.track(nullptr, 0, 0, 0, 0, nullptr);
    // 0 means that the menu was closed without a choice.
    if (id && alive && busy.there())
        menu.choose(id);
}

// Asks the box first and then the object in it, and the first name that isn't null wins. If
// neither has an answer, the class name of the object is used, or that of the box if it holds
// none.
static const char* name_for_menu(_jbox* box) {
    void* const object = jbox_get_object(box);
    for (void* const each : {(void*)box, object})
        if (const method ask = each ? zgetfn(each, "getmenuclassname"_sym) : nullptr)
            if (const auto* const name = (const symbol*)ask(each, nullptr))
                return name->name;
    return object_classname(object ? object : box)->name;
}

static bool is_list(const _jcommand* command) {
    return *command->enummessage->name != 0;
}

void PostCircularMenu::show(BoxComponent& component, PatcherComponent& canvas,
                            const juce::Point<int>* mouse) {
    const juce::Component::SafePointer<BoxComponent> alive(&component);
    // Ending the edit can delete the box, hence the checks after this and after the changes of the
    // selection.
    canvas.endEdit();
    if (!alive)
        return;
    auto* const box = (_jbox*)component.getObject();
    atom selected;
    atom_setobj(&selected, box);
    // The menu is for this box alone, so lines and other boxes lose their selection first.
    canvas.setSelectedLines(0, nullptr);
    if (alive)
        canvas.setSelectedBoxes(1, &selected);
    t_jmenu* const definition = jmenu_lookup("modifymenu"_sym);
    if (!alive || !definition)
        return;
    const KeptIds kept;
    BoxMenu menu(box, canvas.getView());
    menu.addHeader(name_for_menu(box), "patcher_circle_fill"_sym);
    // Must be there before the items are made, as commands and lists are asked during that time,
    // and is removed again right after.
    object_obex_storeflags(canvas.getView(), "menu"_sym, box, KFLAG_REF); // for who is asked
    // The order of the tests matters: a command that adds its own items is also a list, and would
    // otherwise be asked for one.
    for (t_jmenuitem* const item : *definition->items) {
        if (item->kind == ITEM_SEPARATOR)
            menu.addSeparator();
        else if (!item->command)
            cpost("item without a command index %d\n", (int)item->index);
        else if (is_list(item->command) && item->command->flags & COMMAND_ADDSITEMS)
            menu.addOwnItems(item->command, item->id);
        else if (is_list(item->command))
            menu.addList(item->command, item->id, false);
        else if (item->command->flags & COMMAND_HEADER)
            menu.addHeader(item->command->label->name, "patcher_circle_fill"_sym);
        else if (interface_isanswered(item->command)) // else its part of the program isn't there
            menu.addCommand(item->command, item->id);
    }
    object_obex_chuck(canvas.getView(), "menu"_sym);
    if (menu.isEmpty())
        return;
    const juce::Rectangle<int> bounds = component.getScreenBounds();
    // Without a mouse position the menu opens at the left edge of the box, half way down.
    const _pt place{(double)(bounds.getX() + component.getMarginForScreen()),
                    (double)bounds.getCentreY()};
    jpopupmenu_setitemcallback(
        [](void* data, const char* text, long id, long flag1, long flag2, long flag3, void* c) {
            ((BoxMenu*)data)->track(text, id, flag1, flag2, flag3, c);
        },
        &menu);
    run(menu, component, canvas, [&] {
        const int id =
            mouse ? jpopupmenu_popup(menu.getPopup(), {(double)mouse->x, (double)mouse->y}, 0)
                  : jpopupmenu_popup_centered(menu.getPopup(), place, 0);
        // The callback holds a pointer to `menu`, which is a local, so it is taken back as soon as
        // the popup has closed.
        jpopupmenu_setitemcallback(nullptr, nullptr);
        return id;
    });
}

void PostCircularMenu::showInletMenu(BoxComponent& component, void* view, long inlet) {
    t_jmenu* const definition = jmenu_lookup("boxinletmenu"_sym);
    if (!definition || !view)
        return;
    auto* const box = (_jbox*)component.getObject();
    const KeptIds kept;
    BoxMenu menu(box, (_patcherview*)view);
    // Set before the loop, since the lists for the inlet are asked for in there.
    boxmenulists_setinlet(inlet);
    // Only lists are shown here, each under its own header; separators and plain commands are
    // passed over.
    for (t_jmenuitem* const item : *definition->items)
        if (item->command && is_list(item->command))
            menu.addList(item->command, item->id, true);
    // No item callback is set for this menu, so nothing is tracked and run() has no preview to
    // end.
    if (!menu.isEmpty())
        run(menu, component, component.getPatcherComponent(),
            [&] { return jpopupmenu_popup_abovebox(menu.getPopup(), box, view, 0); });
}

void BoxComponent::showInletMenu(int inlet) {
    PostCircularMenu::showInletMenu(*this, canvas.getView(), inlet);
}

// --- The button

bool PostCircularMenu::isPointOverButton(BoxComponent& component, const juce::MouseEvent& event) {
    double x, y, width, height;
    component.getBoundsCanvasRelative(x, y, width, height);
    // Measured with the margins still included; a box as flat as this has no button.
    if (height < 8)
        return false;
    constexpr double margin = BoxComponent::getMargin();
    x += margin;
    y += margin;
    height -= 2 * margin;
    const juce::Point<double> mouse = component.getPatcherComponent().positionOf(event);
    // A strip 6 units wide at the left edge, without the outer tenths of the height. With a height
    // of 20 from y 50 it reaches from 52 to 68.
    return mouse.x >= x && mouse.x < x + 6 && mouse.y >= y + 0.1 * height &&
           mouse.y < y + 0.9 * height;
}

void PostCircularMenu::paintLogoCircle(juce::Graphics& g, float a, float b, bool mouseOver,
                                       bool highlighted) {
    g.setColour(interface_color("patcher_circle_fill"_sym));
    g.fillEllipse(a, a, b, b);
    const juce::Colour mark = interface_color("patcher_circle_outline"_sym);
    g.setColour(mouseOver || highlighted ? mark.darker(0.7f) : mark);
    juce::Path triangle;
    // Points to the right and scales with the circle, whose left and top are `a` and whose
    // diameter is `b`. With 2 and 14 its corners are (6.9, 5.5), (12.5, 9) and (6.9, 12.5).
    triangle.addTriangle(a + 0.35f * b, a + 0.25f * b, a + 0.75f * b, a + 0.5f * b, a + 0.35f * b,
                         a + 0.75f * b);
    g.fillPath(triangle);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// A cell with a menu: of the client's items, of fonts or of styles.
#include "graphics/context.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/popupmenu.h"
#include "ui/tables/DataTableComponent.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <string>

namespace {

// What the client offers. The enabled flags are freed with it.
struct ClientMenu {
    ClientMenu(DataViewComponent& view, const DataViewCell& cell) {
        view.getSectionCellMenu(cell, &count, items, &enabled, &ticked);
    }
    ~ClientMenu() { sysmem_freeptr(enabled); }

    long count = 0;
    // The index of the item with the tick; -1 means none.
    long ticked = -1;
    // Null when the client gives no flags; then popupItems enables all items.
    char* enabled = nullptr;
    atom items[512];

    // The destructor frees the flags, so a copy would free them a second time.
    JUCE_DECLARE_NON_COPYABLE(ClientMenu)
};

// Reads its value from the view to paint it, and sends a chosen one back through store. The
// options decide which menu opens: fonts first, then styles, otherwise the client's own items. As
// in the text cell, calls to the view and open menus may outlive the cell, hence the SafePointers.
class MenuCustomComponent : public DataTableComponent {
public:
    using DataTableComponent::DataTableComponent;

    void mouseDown(const juce::MouseEvent&) override {
        if (owner && !owner->isMenuShowing())
            popupMenu();
    }

    // The key counts as used even if no menu opens. No member is touched after popupMenu, because
    // the cell may be gone.
    bool returnKeyPressed() override {
        popupMenu();
        return true;
    }

private:
    void setState() override {
        // With this option the value is a position in the menu, and getText looks up its words
        // when painting. A plain cell is drawn by the view and needs no position.
        if (owner && options & JCELL_MENU_INDEX && !(options & JCELL_MENU_PLAIN))
            selected = (int)owner->getSectionCellIntegerValue(cell);
        repaint();
    }

    void paintCell(juce::Graphics& g) override {
        // Expects an owner. Reading the text asks the client, so the view is checked again before
        // each later use.
        const SafePointer<DataViewComponent> view(owner);
        if (options & JCELL_MENU_PLAIN) {
            view->paintSectionCell(
                g, cell.section, cell.row, cell.column, getWidth(), getHeight(),
                view->getListBox()->isRowSelectedInSection(cell.section, cell.row));
        } else {
            const juce::String text = getText(*view);
            const double indent = view && text.isNotEmpty() ? view->getSectionCellIndent(cell) : 0;
            // Leaves 14 pixels after the indent for the arrows, which are drawn only if there is
            // something to choose.
            const double x = indent + 14;
            if (view && text.isNotEmpty())
                view->drawTextInCell(g,
                                     view->getSectionCellTextColour(cell).withMultipliedAlpha(
                                         isEnabled() ? 1.0f : 0.5f),
                                     text, x, getWidth() - x, getHeight(), 0, false);
            if (view && hasChoice(*view))
                drawArrows(g, indent + 6);
        }
    }

    bool hasChoice(DataViewComponent& view) const {
        // A single item is no choice. popupItems has the same limit, so the arrows appear just
        // where a menu can open.
        return options & (JCELL_MENU_FONTS | JCELL_MENU_STYLES) || ClientMenu(view, cell).count > 1;
    }

    juce::String getText(DataViewComponent& view) const {
        if (options & JCELL_MENU_INDEX) {
            const ClientMenu menu(view, cell);
            // A position outside the menu gives an empty text instead of reading past the items.
            return selected >= 0 && selected < menu.count ? cell_text(1, menu.items + selected)
                                                          : juce::String();
        }
        const atom value = getValue(view);
        if (options & JCELL_MENU_STYLES && (value.type != ATYPE_SYM || value.value.as_sym == ps_))
            return juce::String::fromUTF8(str_tr("Default")); // as its menu calls it
        return value.type == ATYPE_NOTHING ? juce::String() : cell_text(1, &value);
    }

    // Only the first atom counts. An error or an empty value gives a blank atom, which callers
    // test by its type.
    atom getValue(DataViewComponent& view) const {
        atom value[512];
        long count = 16;
        return view.getSectionCellValues(cell, &count, value) || count < 1 ? atom{} : value[0];
    }

    // A chosen value, as one change.
    void store(const atom& value) {
        const SafePointer<MenuCustomComponent> there(this);
        change([value](DataViewComponent& view, const DataViewCell& place) {
            // setSectionCellValues wants atoms it may write to, and the captured value is const,
            // so it gets a copy.
            atom stored = value;
            view.setSectionCellValues(place, 1, &stored);
        });
        if (there)
            refresh();
    }
    void store(symbol* name) {
        atom value;
        atom_setsym(&value, name);
        store(value);
    }

    void popupMenu() {
        // Returning here leaves the three methods below free to use the owner at once.
        if (!isEnabled() || !owner)
            return;
        if (options & JCELL_MENU_FONTS)
            popupFonts();
        else if (options & JCELL_MENU_STYLES)
            popupStyles();
        else
            popupItems();
    }

    void popupItems() {
        const SafePointer<MenuCustomComponent> there(this);
        // Kept until the end, as both the flags and the chosen item are read from it.
        const ClientMenu client(*owner, cell);
        if (!there || !owner || client.count < 2) // see hasChoice
            return;
        const juce::Colour header = interface_color("inspector_menuheader"_sym);
        DarkStylePopupMenu menu(0, &header);
        for (int i = 0; i < client.count; ++i) {
            const juce::String text = cell_text(1, client.items + i);
            if (text == "-")
                menu.addSeparator();
            else
                menu.addItem(i + 1, text, !client.enabled || client.enabled[i], i == client.ticked);
        }
        const int chosen = showMenu(menu, getMenuBounds((int)client.ticked, 0, 0));
        if (!there || chosen < 1 || chosen > client.count)
            return;
        // Ids are the index plus one, so the third item has id 3. It is stored as the number 2
        // with JCELL_MENU_INDEX, otherwise as the atom of the item itself.
        atom index;
        atom_setlong(&index, chosen - 1);
        store(options & JCELL_MENU_INDEX ? index : client.items[chosen - 1]);
    }

    void popupStyles() {
        const SafePointer<MenuCustomComponent> there(this);
        const atom current = getValue(*owner);
        if (!there || !owner)
            return;
        // Fetched before the menu opens, because the owner may be gone when it closes.
        void* const context = owner->getContext();
        long ticked = -1, headers = 0;
        t_jpopupmenu* const styles =
            style_getmenu(context, atom_getsym(&current), 0, &ticked, &headers);
        if (!styles)
            return;
        // The menu shown is a copy, so the original can be destroyed before the user has chosen.
        juce::PopupMenu menu = jpopupmenu_copyjucemenu(styles);
        jpopupmenu_destroy(styles);
        const int chosen = showMenu(menu, getMenuBounds((int)ticked, 0, (int)headers));
        // Stays null unless the choice names a style, and then nothing is stored.
        symbol* style = nullptr;
        if (chosen && there)
            style_handlemenu(context, chosen, &style);
        if (style && there)
            store(style);
    }

    // --- Fonts. Ids of items:
    enum {
        showPanel = 1,
        clear = 2, // when it is there; then the recent ones begin one later
        // The ids below this belong to the recent fonts, those from here up to addFavourite to the
        // favourites. Each list has to stay within its range, since a choice is traced back by its
        // id alone.
        firstFavourite = 1000,
        addFavourite = 2000,
    };

    // Sorted without regard to case. The menu's ids are positions in these vectors, so popupFonts
    // keeps them unchanged until the choice has been handled.
    static std::vector<symbol*> names_of(_dictionary* fonts) {
        std::vector<symbol*> sorted = keys_of(fonts);
        std::sort(sorted.begin(), sorted.end(), [](const symbol* a, const symbol* b) {
            return juce::CharPointer_UTF8(a->name).compareIgnoreCase(
                       juce::CharPointer_UTF8(b->name)) < 0;
        });
        return sorted;
    }

    static void addFonts(juce::PopupMenu& menu, const char* title, int firstId,
                         const std::vector<symbol*>& fonts, const symbol* current) {
        // An empty list gets neither a line nor a title.
        if (fonts.empty())
            return;
        menu.addSeparator();
        menu.addSectionHeader(juce::String::fromUTF8(str_tr(title)) + ":");
        // The id is the first one plus the position: the third favourite gets 1002. The tick goes
        // to the font with the same symbol, compared by pointer.
        for (size_t i = 0; i < fonts.size(); ++i)
            menu.addItem(firstId + (int)i, juce::String::fromUTF8(fonts[i]->name), true,
                         fonts[i] == current);
    }

    void popupFonts() {
        const SafePointer<MenuCustomComponent> there(this);
        const atom value = getValue(*owner);
        if (!there || !owner)
            return;
        symbol* const current = value.type == ATYPE_NOTHING ? nullptr : atom_getsym(&value);
        const bool hasClear = options & JCELL_MENU_FONTS_CLEAR;
        // 3 with the entry "Clear", 2 without it. The same number is subtracted again when a
        // recent font is chosen.
        const int firstRecent = hasClear ? clear + 1 : clear;
        const std::vector<symbol*> recent =
            names_of(fontpanel_getrecent((options & JCELL_MENU_FONTS_FIXEDWIDTH) != 0));
        const std::vector<symbol*> favourites = names_of(fontpanel_getfavorites());

        const juce::Colour header = interface_color("inspector_menuheader"_sym);
        DarkStylePopupMenu menu(0, &header);
        menu.addItem(showPanel, juce::String::fromUTF8(str_tr("Show Fonts")),
                     !(options & JCELL_MENU_FONTS_NOPANEL), false);
        if (hasClear)
            menu.addItem(clear, juce::String::fromUTF8(str_tr("Clear")));
        addFonts(menu, "Recently Used", firstRecent, recent, current);
        addFonts(menu, "Favorites", firstFavourite, favourites, current);
        // Offered only for a font that has a name and is not a favourite yet. This also ensures
        // that current is not null when addFavourite is chosen.
        if (current && *current->name &&
            std::find(favourites.begin(), favourites.end(), current) == favourites.end()) {
            char text[1024];
            snprintf(text, sizeof(text), format_tr("Add %s to Favorites"), current->name);
            if (!favourites.empty())
                menu.addSeparator();
            menu.addItem(addFavourite, juce::String::fromUTF8(text));
        }

        const auto place = std::find(recent.begin(), recent.end(), current);
        const bool isRecent = place != recent.end();
        // Counts the entries above: with "Clear", the second recent font has position 1, and 1 + 3
        // - 1 is 3, after "Show Fonts", "Clear" and the first font. The title above the fonts is
        // passed on separately, as one header.
        const int ticked = isRecent ? int(place - recent.begin()) + firstRecent - 1 : -1;
        const int chosen = showMenu(menu, getMenuBounds(ticked, 0, isRecent ? 1 : 0));
        if (!there || !owner || !chosen)
            return;
        if (chosen == showPanel)
            jdataview_updatefontpanelforclient(owner->getModel(), 1);
        else if (chosen == clear && hasClear)
            store(ps_);
        else if (chosen == addFavourite)
            fontpanel_addfavorite(current);
        else if (chosen >= firstFavourite)
            store(favourites[chosen - firstFavourite]);
        else
            store(recent[chosen - firstRecent]);
    }

    // The position chosen in the client's menu, used only with JCELL_MENU_INDEX.
    int selected = 0;
};

} // namespace

// Makes the cell for the caller, who owns it from then on.
DataTableComponent* new_menu_cell(DataViewComponent* owner, long options, symbol* argument) {
    return new MenuCustomComponent(owner, options, argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

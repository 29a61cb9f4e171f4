// The menus of the colour popup. A click beside the popup closes both: then there is nothing left
// to change.
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "ui/colour/colorpopup.h"
#include "ui/colour/colortext.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/popupmenu.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstring>
#include <string>

namespace {

// Owns one native menu for the length of a scope. Copying is ruled out because both copies would
// destroy the same menu.
class Menu {
public:
    Menu() : menu(jpopupmenu_create()) { jpopupmenu_setstandardstyle(menu, 1, 0, 0); }
    ~Menu() { jpopupmenu_destroy(menu); }
    Menu(const Menu&) = delete;

    // Ids must start at 1, since choose returns 0 for no choice.
    void add(int id, const char* text, bool ticked = false, bool disabled = false) {
        jpopupmenu_additem(menu, id, text, nullptr, ticked, disabled, nullptr);
    }
    void addSeparator() { jpopupmenu_addseparator(menu); }

    // Opens it below a box. 0 when nothing was chosen, or the popup is gone.
    int choose(colorpopup* x, popupbox box) {
        _rect r{};
        // A result other than 0 means that there is no rectangle in this view, and the menu isn't
        // opened.
        if (!x->boxes[box] || jbox_get_rect_for_view(x->boxes[box], x->view, &r))
            return 0;
        long left = 0, top = 0;
        // The menu is placed on the screen, so the corner is converted from the view's canvas;
        // width and height are passed on as they are.
        patcherview_canvas_to_screen(x->view, r.x, r.y, &left, &top);
        // The popup may be freed while the menu is open. From here until eventcontext_unwatch has
        // told whether it still exists, nothing may be read from it, and a choice made for a popup
        // that is gone is dropped.
        eventcontext_watch(x);
        const int item =
            jpopupmenu_popup_belowrect(menu, {(double)left, (double)top, r.width, r.height}, 0);
        return eventcontext_unwatch() ? item : 0;
    }

private:
    t_jpopupmenu* const menu;
};

} // namespace

// Lists the transforms that the variations box offers, with the current one ticked. Without that
// box the count stays 0 and no menu opens.
void colorpopup_variationmenu(colorpopup* x) {
    _jbox* const selector = x->boxes[BOX_VARIATIONS];
    long count = 0;
    symbol** names = nullptr;
    if (selector)
        object_method(selector, "gettransforms"_sym, &count, &names);
    if (count <= 0)
        return;
    Menu menu;
    symbol* const now = object_attr_getsym(selector, "transform"_sym);
    for (long i = 0; i < count; ++i)
        menu.add((int)i + 1, names[i]->name, names[i] == now);
    // An item other than 0 also means that the popup is still there, so its selector may be used.
    // Ids are one ahead of the index: item 2 is names[1].
    if (const int item = menu.choose(x, BOX_VARIATIONCLICK)) {
        object_attr_setsym(selector, "transform"_sym, names[item - 1]);
        colorpopup_updatevariationname(x);
    }
    sysmem_freeptr(names);
}

// Palettes take the ids from 1 to count, and the two commands follow. With 5 palettes, 6 imports
// and 7 exports.
void colorpopup_palettemenu(colorpopup* x) {
    long count = 0;
    symbol** names = nullptr;
    colorpopup_getpalettenames(&count, &names);
    const long now = colorpopup_currentpaletteindex();
    Menu menu;
    for (long i = 0; i < count; ++i)
        menu.add((int)i + 1, names[i]->name, i == now);
    menu.addSeparator();
    menu.add((int)count + 1, str_tr("Import..."));
    // A read-only palette gets no export item, so the id count + 2 can't come back for it.
    if (!colorpopup_currentpaletteisreadonly()) {
        char text[512];
        snprintf(text, sizeof text, format_tr("Export %s..."), now < count ? names[now]->name : "");
        menu.add((int)count + 2, text);
    }
    // The array isn't needed any more: what follows works with the item's number alone.
    if (names)
        sysmem_freeptr(names);
    const int item = menu.choose(x, BOX_PALETTECLICK);
    if (item == count + 1)
        colorpopup_importpalette();
    else if (item == count + 2)
        colorpopup_exportpalette();
    else if (item)
        colorpopup_showpalette(x, item - 1);
}

// The length handed over leaves out the terminating zero.
static void copy(const char* text) {
    if (void* const clipboard = object_new("nobox"_sym, "clipboard"_sym)) {
        object_method(clipboard, "setdata"_sym, strlen(text), CLIPBOARD_TEXT, text);
        object_free(clipboard);
    }
}

// Both texts are made before the menu opens, so that what is copied is what its items showed.
// While a gradient's direction is edited there is no colour, and no menu.
void colorpopup_hexmenu(colorpopup* x) {
    _jrgba color;
    if (!colorpopup_getedited(x, &color))
        return;
    const std::string hex = jgraphics_jrgba_tohexstring(color, 0), floats = text_of_color(color);
    char text[256];
    Menu menu;
    snprintf(text, sizeof text, format_tr("Copy Hex Value (%s)"), hex.c_str());
    menu.add(1, text);
    snprintf(text, sizeof text, format_tr("Copy Float Values (%s)"), floats.c_str());
    menu.add(2, text);
    menu.addSeparator();
    const long types = jclipboard_datatypes();
    // Paste is greyed out unless the clipboard holds text, and also when it holds a dictionary.
    menu.add(3, str_tr("Paste"), false, !(types & CLIPBOARD_TEXT) || types & CLIPBOARD_DICTIONARY);
    const int item = menu.choose(x, BOX_HEXCLICK);
    if (item == 1 || item == 2)
        copy((item == 1 ? hex : floats).c_str());
    if (item != 3)
        return;
    const sysmem_handle pasted = sysmem_newhandle(0);
    long length = 0;
    // The order matters: the text must be there and be a colour before it is chosen, and choosing
    // may free the popup, so the colour is shown only if that returned true.
    if (!systemclip_gettext(&length, pasted) && color_from_text(*pasted, &color) &&
        colorpopup_choosecolor(x, &color))
        colorpopup_showcolor(x, &color);
    sysmem_freehandle(pasted);
}

// Items 1 and 2 stand for the fill types 0 and 1, hence the item less one.
void colorpopup_fillmodemenu(colorpopup* x) {
    Menu menu;
    menu.add(1, str_tr("Color Fill"), !x->filltype);
    menu.add(2, str_tr("Gradient"), x->filltype);
    if (const int item = menu.choose(x, BOX_FILLMODECLICK))
        colorpopup_setfilltype(x, item - 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Runs a popup palette that edits the colour or gradient of an owner object. Showing it builds a
 * panel of boxes, whose notices come back to colorpopup_notify and are sorted there by sender and
 * message. A chosen colour goes through colorpopup_choosecolor to the owner, and the owner's
 * colours come through read_owner to the boxes; the updating and fillupdating flags break the loop
 * between the two directions. A call to the owner may free the popup, so after a helper has
 * returned false for that, x must not be touched. One popup at a time is on screen, held in
 * s_showing.
 */
#include "ui/colour/colorpopup.h"

#include "graphics/themecolor.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/buttons/svgcolor.h"
#include "ui/colour/clickscreen.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

static zubclass* s_class;
static colorpopup* s_showing;

static bool is_fill(const colorpopup* x) {
    return x->flags & POPUP_FILL;
}

static bool edits_direction(const colorpopup* x) {
    // Targets 0 and 1 are the two colours of a gradient, and 2 is its direction and blend point.
    // Only with 2 is there no single colour to edit.
    return is_fill(x) && x->filltype && x->target == 2;
}

// --- The owner

// An owner that learns of a change may go, and the popup with it. False: the popup is gone.
template <class Call> static bool there_after(colorpopup* x, Call call) {
    eventcontext_watch(x);
    call();
    return eventcontext_unwatch() != 0;
}

// Owners answer what they need. False: the popup is gone.
template <class... Arguments>
static bool tell_owner(colorpopup* x, symbol* message, Arguments... arguments) {
    // An owner that is gone or has no such method counts as told: the result is true, because the
    // popup itself is still there.
    const method hear = x->owner ? zgetfn(x->owner, message) : nullptr;
    return !hear || there_after(x, [&] { hear(x->owner, arguments...); });
}

static void read_owner(colorpopup* x) {
    x->filltype = object_attr_getlong(x->owner, "filltype"_sym) != 0;
    object_attr_getjrgba(x->owner, "color"_sym, &x->color);
    if (is_fill(x)) {
        object_attr_getjrgba(x->owner, "color1"_sym, &x->color1);
        object_attr_getjrgba(x->owner, "color2"_sym, &x->color2);
    }
}

static bool write_owner(colorpopup* x, symbol* name, const _jrgba* color) {
    // The flag keeps the owner's notice of this write from being taken for an outside change. The
    // earlier value is put back, not 0, so that a nested write leaves an outer one marked. After a
    // failure nothing is restored, since x is gone.
    const int8_t before = std::exchange(x->updating, 1);
    if (!there_after(x, [&] { object_attr_setjrgba(x->owner, name, color); }) ||
        !tell_owner(x, "updatecolor"_sym, color))
        return false;
    x->updating = before;
    return true;
}

bool colorpopup_getedited(colorpopup* x, _jrgba* color) {
    if (edits_direction(x))
        return false;
    // Gradient colours come from the popup's copies, while a plain colour is read from the owner
    // afresh.
    if (is_fill(x) && x->filltype) {
        *color = x->target ? x->color2 : x->color1;
    } else {
        object_attr_getjrgba(x->owner, "color"_sym, &x->color);
        *color = x->color;
    }
    return true;
}

static void pick(colorpopup* x, long open) {
    _jrgba color;
    // While the direction is edited there is no colour to hand over, so the owner's picker is not
    // called.
    if (colorpopup_getedited(x, &color))
        tell_owner(x, "picker"_sym, open, &color);
}

// --- The palette section

static void send(_jbox* box, symbol* message, long count, atom* atoms) {
    if (box)
        object_method_typed(box, message, count, atoms, nullptr);
}

static void show_opacity(colorpopup* x, double alpha) {
    atom percent;
    atom_setlong(&percent, (long)(alpha * 100 + 0.001)); // 0.29 * 100 is a little less than 29
    send(x->boxes[BOX_OPACITY], "set"_sym, 1, &percent);
    const std::string text = std::to_string(atom_getlong(&percent)) + "%";
    colorpopup_settext(x, BOX_OPACITYVALUE, text.c_str());
}

void colorpopup_updatevariationname(colorpopup* x) {
    if (!x->boxes[BOX_VARIATIONS])
        return;
    symbol* const name = object_attr_getsym(x->boxes[BOX_VARIATIONS], "transform"_sym);
    colorpopup_settext(x, BOX_VARIATIONNAME,
                       ((name ? name->name : "") + std::string(popup_arrow)).c_str());
}

void colorpopup_showcolor(colorpopup* x, const _jrgba* color) {
    if (x->updating || edits_direction(x))
        return;
    // The boxes may answer a new colour with an edit of their own. colorpopup_choosecolor ignores
    // that while the flag is set, so showing a colour does not write it to the owner.
    x->updating = 1;
    atom info[COLORINFO_SIZE];
    _jbox* const variations = x->boxes[BOX_VARIATIONS];
    symbol* const transform =
        variations ? object_attr_getsym(variations, "transform"_sym) : nullptr;
    put_colorinfo(*color, transform ? transform : ps_, info);
    for (const popupbox box : {BOX_HUE, BOX_FIELD, BOX_VARIATIONS})
        send(x->boxes[box], "colorinfo"_sym, COLORINFO_SIZE, info);
    show_opacity(x, color->alpha);
    atom percent;
    // The chooser gets the percentage unrounded, unlike the slider and the text: an alpha of 0.295
    // is sent as about 29.5, where they show 29.
    atom_setfloat(&percent, color->alpha * 100);
    send(x->boxes[BOX_CHOOSER], "float"_sym, 1, &percent);
    send(x->boxes[BOX_CHOOSER], "colorinfo"_sym, COLORINFO_SIZE, info);
    x->updating = 0;
}

static void show_edited(colorpopup* x) {
    _jrgba color;
    if (colorpopup_getedited(x, &color))
        colorpopup_showcolor(x, &color);
}

void colorpopup_showpalette(colorpopup* x, long index) {
    colorpopup_setcurrentpalette(index);
    // The index is read back because callers step by one without a check: going back from index 0
    // asks for -1.
    symbol* const name = colorpopup_palettename(colorpopup_currentpaletteindex());
    colorpopup_settext(x, BOX_PALETTENAME, (std::string(name->name) + popup_arrow).c_str());
    _dictionary* const palette = colorpopup_currentpalette();
    if (palette && x->boxes[BOX_CHOOSER])
        object_method(x->boxes[BOX_CHOOSER], "palette"_sym, palette);
}

// Works on a run of neighbouring popupbox values, both ends included, so the order of that enum
// decides what is hidden together. Null entries are skipped.
static void hide(colorpopup* x, popupbox first, popupbox last, bool hidden) {
    for (int box = first; box <= last; ++box)
        if (x->boxes[box])
            jbox_set_hidden(x->boxes[box], hidden);
}

static void update_palettesection(colorpopup* x) {
    // The palette makes way for the gradient controls, which update_settings shows under the
    // opposite condition.
    hide(x, BOX_HUE, BOX_HEXCLICK, edits_direction(x));
    show_edited(x);
}

// --- Gradients

static void recolor(_jbox* button, const _jrgba& fill, const _jrgba& frame) {
    if (!button)
        return;
    send(button, "clear"_sym, 0, nullptr);
    svgcolor_recolor(button, "remap_off"_sym, 0, fill);
    svgcolor_recolor(button, "remap_off"_sym, 1, frame);
}

static _jrgba frame_of(const colorpopup* x, int target) {
    return theme_color(x->target == target ? "toolbar_active_unique"_sym
                                           : "toolbar_enabled_off"_sym);
}

static void update_toolbar(colorpopup* x) {
    if (!is_fill(x))
        return;
    const char* const mode = str_tr(x->filltype ? "Gradient" : "Color Fill");
    colorpopup_settext(x, BOX_FILLMODE, (std::string(mode) + popup_arrow).c_str());
    hide(x, BOX_COLOR1, BOX_SETTINGS, !x->filltype);
    recolor(x->boxes[BOX_COLOR1], x->color1, frame_of(x, 0));
    recolor(x->boxes[BOX_COLOR2], x->color2, frame_of(x, 1));
    // Here the fill carries the mark of the chosen target and the frame is plain background, the
    // reverse of the two colour buttons.
    recolor(x->boxes[BOX_SETTINGS], frame_of(x, 2), theme_color("formatpalette_background"_sym));
}

static void update_directiontexts(colorpopup* x) {
    _jbox* const gradient = x->boxes[BOX_GRADIENT];
    if (!gradient)
        return;
    char text[128];
    snprintf(text, sizeof text, format_tr("Angle: %.1f%s"),
             object_attr_getfloat(gradient, "angle"_sym), "\u00b0");
    colorpopup_settext(x, BOX_ANGLE, text);
    // The proportion is a fraction, so 0.5 gives "Blend Point: 50.0%" in the untranslated text.
    // snprintf cuts a translation that is too long for the buffer.
    snprintf(text, sizeof text, format_tr("Blend Point: %.1f%%"),
             object_attr_getfloat(gradient, "proportion"_sym) * 100);
    colorpopup_settext(x, BOX_BLENDPOINT, text);
}

static void update_settings(colorpopup* x) {
    if (!is_fill(x))
        return;
    hide(x, BOX_GRADIENT, BOX_BLENDPOINT, !edits_direction(x));
    if (!edits_direction(x) || !x->boxes[BOX_GRADIENT])
        return;
    // The spec starts zeroed, and stays so if the owner has no "get" method.
    _fillspec fill{};
    tell_owner(x, "get"_sym, &fill);
    _dictionary* const d = dictionary_new();
    fillspec_setdictionary(&fill, d);
    object_attr_setobj(x->boxes[BOX_GRADIENT], "bgcolor"_sym, d);
    object_free(d);
    update_directiontexts(x);
}

static void update_all(colorpopup* x) {
    update_toolbar(x);
    update_palettesection(x);
    update_settings(x);
}

static void edit_target(colorpopup* x, int target) {
    x->target = (int8_t)target;
    update_all(x);
    if (target < 2)
        pick(x, 0);
}

void colorpopup_setfilltype(colorpopup* x, long filltype) {
    x->filltype = filltype != 0;
    // The owner's notices are ignored while it changes type, as the popup reads and redraws
    // everything itself just below.
    const int8_t before = std::exchange(x->updating, 1);
    if (!there_after(x, [&] { object_attr_setlong(x->owner, "filltype"_sym, x->filltype); }))
        return;
    x->updating = before;
    read_owner(x); // which may have other colours for it than before
    update_all(x);
    // colorpopup_getedited leaves this untouched while the direction is edited, so the plain
    // colour is what the owner is then told.
    _jrgba color = x->color;
    colorpopup_getedited(x, &color);
    tell_owner(x, "updatecolor"_sym, &color);
}

static void gradient_changed(colorpopup* x) {
    auto* const d = (_dictionary*)object_attr_getobj(x->boxes[BOX_GRADIENT], "bgcolor"_sym);
    if (!d)
        return;
    // This keeps owner_changed from reading everything back and resetting the gradient box while
    // the user is still changing it.
    x->fillupdating = 1;
    _fillspec fill{};
    // The owner's present fill is the starting point, and the dictionary from the box is then laid
    // over it.
    tell_owner(x, "get"_sym, &fill);
    fillspec_fromdictionary(&fill, d);
    // A false result means that x is freed, so the flag must not be reset on this way out.
    if (!tell_owner(x, "set"_sym, &fill, 1L, 0L))
        return;
    _jrgba color = x->color;
    if (!tell_owner(x, "updatecolor"_sym, &color))
        return;
    update_directiontexts(x);
    x->fillupdating = 0;
}

// --- A colour was chosen

bool colorpopup_choosecolor(colorpopup* x, const _jrgba* color) {
    // A colour that arrives while the popup is itself writing or showing one is dropped. The
    // result is still true, as it tells only whether the popup is there.
    if (x->updating)
        return true;
    colorpopup_updatevariationname(x);
    if (!is_fill(x) || !x->filltype) {
        x->color = *color;
        if (!write_owner(x, "color"_sym, color))
            return false;
    } else if (x->target < 2) {
        (x->target ? x->color2 : x->color1) = *color;
        if (!write_owner(x, x->target ? "color2"_sym : "color1"_sym, color))
            return false;
        recolor(x->boxes[x->target ? BOX_COLOR2 : BOX_COLOR1], *color,
                theme_color("toolbar_active_unique"_sym));
    }
    // With target 2 neither branch above writes a colour, and only the opacity display follows.
    show_opacity(x, color->alpha);
    return true;
}

static void store_swatch(colorpopup* x, long index) {
    long count = 0;
    atom* atoms = nullptr;
    // The chooser hands over the swatch as a block of atoms, which is freed below. Storing only
    // marks the palettes as changed; colorpopup_free saves them once, however many swatches were
    // stored.
    object_method(x->boxes[BOX_CHOOSER], "getcolorinfo"_sym, index, &count, &atoms);
    if (colorpopup_storecolorinfo(colorpopup_currentpalette(), index, count, atoms))
        x->palettechanged = 1;
    if (atoms)
        sysmem_freeptr(atoms);
}

// --- Clicks

static void colorpopup_clickscreen_mousedown(colorpopup* x, void* area, void*, _pt, long) {
    // Menus open on the press, while stepping through the palettes waits for the release. The area
    // passes itself along, so comparing pointers tells which one was hit.
    if (area == x->boxes[BOX_VARIATIONCLICK])
        colorpopup_variationmenu(x);
    else if (area == x->boxes[BOX_PALETTECLICK])
        colorpopup_palettemenu(x);
    else if (area == x->boxes[BOX_HEXCLICK])
        colorpopup_hexmenu(x);
    else if (area == x->boxes[BOX_FILLMODECLICK])
        colorpopup_fillmodemenu(x);
}

static void colorpopup_clickscreen_mouseup(colorpopup* x, void* area, void*, _pt, long) {
    if (area == x->boxes[BOX_NEXTCLICK])
        colorpopup_showpalette(x, colorpopup_currentpaletteindex() + 1);
    else if (area == x->boxes[BOX_PREVIOUSCLICK])
        colorpopup_showpalette(x, colorpopup_currentpaletteindex() - 1);
}

// Beside the popup.
static void colorpopup_clickinscreen(colorpopup* x) {
    object_free(x);
}

// --- Notices

static void hear_owner(colorpopup* x, symbol* message, void* data) {
    if (message != "attr_modified"_sym || x->updating)
        return;
    auto* const name = (symbol*)object_method(data, "getname"_sym);
    _jrgba color;
    // A picked colour arrives as this attribute of the owner. It is written first and shown
    // second, and not shown at all if the write has freed the popup.
    if (name == "pickercolor"_sym && !object_attr_getjrgba(x->owner, name, &color)) {
        if (colorpopup_choosecolor(x, &color))
            colorpopup_showcolor(x, &color);
    } else if (name == "color"_sym && colorpopup_getedited(x, &color)) {
        // A change of the plain colour moves only the opacity display here; a full reload waits
        // for a "colorchanged" notice.
        show_opacity(x, color.alpha);
    }
}

// Somebody else changed the owner's colour.
static void owner_changed(colorpopup* x) {
    // Both flags mark changes that began in the popup, whose boxes are already up to date or about
    // to be.
    if (x->updating || x->fillupdating)
        return;
    read_owner(x);
    update_all(x);
    pick(x, 0); // the panel would keep the old one, and not tell when it is chosen again
}

static void hear_box(colorpopup* x, symbol* message, const void* sender, void* data) {
    const auto is = [&](popupbox box) { return sender == x->boxes[box]; };
    const bool edited = message == "coloredited"_sym;
    if (message == "drag_start"_sym || message == "slider_mousedown"_sym) {
        // The start and end of a drag or slider move reach the owner as a pair, so that it can
        // treat the edits between them as one.
        tell_owner(x, "colornotify"_sym, "colorwell_begintransaction"_sym);
    } else if (message == "drag_end"_sym || message == "slider_mouseup"_sym) {
        tell_owner(x, "colornotify"_sym, "colorwell_endtransaction"_sym);
    } else if (message == "mouseup"_sym) {
        // The test for BOX_COLOR2 yields 0 or 1, which is the number of the target itself.
        if (is(BOX_LEGEND))
            pick(x, 1);
        else if (is(BOX_COLOR1) || is(BOX_COLOR2))
            edit_target(x, is(BOX_COLOR2));
        else if (is(BOX_SETTINGS))
            edit_target(x, 2);
    } else if (message == "fill_dictionary_changed"_sym && is(BOX_GRADIENT)) {
        gradient_changed(x);
    } else if (message == "modified"_sym && is(BOX_OPACITY)) {
        long count = 0;
        atom* value = nullptr;
        object_getvalueof(x->boxes[BOX_OPACITY], &count, &value);
        if (count > 0)
            colorpopup_settext(x, BOX_OPACITYVALUE,
                               (std::to_string(atom_getlong(value)) + "%").c_str());
        if (value)
            sysmem_freeptr(value);
    } else if (data && is(BOX_CHOOSER) && (edited || message == "colorchosen"_sym)) {
        _jrgba color;
        // The colour sits in atoms 4 to 7 of the list; the four before it are not needed here.
        atoms_to_jrgba(4, (const atom*)data + 4, &color);
        colorpopup_choosecolor(x, &color);
    } else if (data && edited && is(BOX_VARIATIONS)) { // the chooser brings it as an edit
        _jrgba color;
        atoms_to_jrgba(4, (const atom*)data + 4, &color);
        colorpopup_showcolor(x, &color);
    } else if (message == "colorstored"_sym && is(BOX_CHOOSER)) {
        // Here data is the index of the swatch itself, not a pointer to it.
        store_swatch(x, (long)data);
    }
}

static void hear_view(colorpopup* x, symbol* message, void* data) {
    if (message == "free"_sym) { // with the patcher
        // Both pointers are cleared first, so that colorpopup_free neither hides the view nor
        // disposes of a patcher that is already going.
        x->view = nullptr;
        x->patcher = nullptr;
        object_free(x);
    } else if (message == "attr_modified"_sym && x == s_showing &&
               object_method(data, "getname"_sym) == "visible"_sym &&
               !patcherview_get_visible(x->view)) {
        // During set-up s_showing is not yet x, so changes of visibility before the popup is up do
        // not lead here.
        object_free(x); // it was dismissed
    }
}

// Something is gone.
static void forget(colorpopup* x, void* sender) {
    if (sender == x->owner) {
        // The owner is cleared before the free, so that colorpopup_free does not use an object
        // that is going away.
        x->owner = nullptr;
        object_free(x);
        return;
    }
    if (sender == x->clickedview)
        x->clickedview = nullptr;
    // A freed box becomes null in the table, which send and hide test for.
    std::replace(x->boxes, x->boxes + BOX_COUNT, (_jbox*)sender, (_jbox*)nullptr);
}

static void* colorpopup_notify(colorpopup* x, symbol*, symbol* message, void* sender, void* data) {
    // The view comes first because its "free" needs other handling than that of a box or the
    // owner. The handlers may free x, so nothing may use it after them.
    if (sender == x->view)
        hear_view(x, message, data);
    else if (message == "free"_sym)
        forget(x, sender);
    else if (message == "colorchanged"_sym)
        owner_changed(x);
    else if (sender == x->owner)
        hear_owner(x, message, data);
    else
        hear_box(x, message, sender, data);
    return nullptr;
}

// --- Showing

// Below the owner, or above it when there is no room.
static _rect place(const colorpopup* x, const _rect& owner) {
    const bool caption = x->flags & POPUP_CAPTION;
    // The full height is 312; without a caption and for a plain colour it is 312 - 39 - 26 = 247.
    _rect r{0, 0, 204, 312. - (caption ? 0 : 39) - (is_fill(x) ? 0 : 26)}, screen{};
    r.x = owner.x + owner.width / 2 - r.width / 2;
    r.y = owner.y + owner.height + (double)x->offset;
    jmonitor_getdisplayrect_forpoint(1, &screen, owner.x, owner.y);
    // An empty rectangle is taken to mean that no display was found, and the place is left
    // unclamped.
    if (screen.width <= 0)
        return r;
    r.x = std::min(std::max(r.x, screen.x), screen.x + screen.width - r.width);
    // On a screen from 0 to 800, an owner at y 700 and 20 high, with offset 0, would put a popup
    // of height 312 at 720 to 1032, so it moves up to 700 - 312 = 388. The max keeps its top on
    // the screen when there is no room above either.
    if (r.y + r.height > screen.y + screen.height)
        r.y = std::max(owner.y - r.height, screen.y);
    return r;
}

// The view whose window can wait until the popup is closed by a click there; or null.
static object* find_clickedview(const colorpopup* x) {
    void *root = nullptr, *frame = nullptr;
    object_method(x->ownerview, "rootpatcherview"_sym, &root);
    if (root)
        object_method(root, "getframecomponent_nosearch"_sym, &frame);
    // A root view counts only if it has a frame. Null makes new_view turn on autodismiss and
    // catch_clicks do nothing.
    return frame ? (object*)root : nullptr;
}

static _patcherview* new_view(colorpopup* x) {
    // Without such a window, the popover itself looks out for clicks.
    const int autodismiss = !find_clickedview(x);
    // Nothing else parts it from a patcher of its own colour.
    const _jrgba edge = theme_color("inspector_headerline"_sym);
    // Keys stay with the owner's window: an undo works meanwhile.
    _dictionary* const settings = dictionary_sprintf(
        "@autodismiss %d @followownerview 1 @ignorekeypresses 1 @borderthickness 1. "
        "@animationtime 0 @animationgrowpos 1 @bordercornersize 0. @floats 1 @candragbackground 0",
        autodismiss);
    dictionary_appendjrgba(settings, "bordercolor"_sym, &edge);
    return (_patcherview*)toolwindow_newpopover(x->patcher, x->ownerview, settings);
}

static void catch_clicks(colorpopup* x) {
    x->clickedview = find_clickedview(x);
    if (!x->clickedview)
        return;
    object_attach_byptr_register(x, x->clickedview, "nobox"_sym); // it may go first
    object_method(x->clickedview, "addclickscreen"_sym, x);
}

static void colorpopup_show(colorpopup* x, void*, void* ownerview, const _rect* ownerrect) {
    // Another popup is freed first, even if this call then returns without showing anything.
    if (s_showing && s_showing != x)
        object_free(s_showing);
    // A popup that already has a patcher is not built a second time.
    if (!ownerview || x->patcher)
        return;
    colorpopup_initpalettes();
    x->ownerview = (object*)ownerview;
    x->patcher = toolwindow_newpanel(place(x, *ownerrect), "formatpalette_background"_sym);
    if (!x->patcher)
        return;
    jpatcher_set_title(x->patcher, gensym_tr("Palette"));
    x->view = new_view(x);
    if (!x->view)
        return;
    object_attr_setobj(x->view, "owner"_sym, x);
    // The boxes have to exist before the palette and colours are set, as missing ones are skipped
    // without notice.
    colorpopup_makeboxes(x);
    colorpopup_showpalette(x, colorpopup_currentpaletteindex());
    update_all(x);
    object_attach_byptr_register(x, x->view, "nobox"_sym);
    // Set before the view appears, since hear_view heeds a loss of visibility only for the popup
    // named here.
    s_showing = x;
    object_method(x->view, "vis"_sym);
    // Showing may run code that closes the popup again. colorpopup_free clears s_showing, so
    // comparing the pointers tells this without reading x, which may be freed.
    if (s_showing != x)
        return;
    catch_clicks(x);
    pick(x, 0);
}

static void colorpopup_updateviewrect(colorpopup* x, const _rect* ownerrect) {
    const _rect rect = place(x, *ownerrect);
    if (x->view)
        patcherview_set_rect(x->view, &rect);
}

// --- Life

static void* colorpopup_new(object* owner, long offset, long flags) {
    auto* const x = owner ? (colorpopup*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->owner = owner;
    x->offset = offset;
    x->flags = (int8_t)flags;
    // Opaque black is the start value. read_owner asks for color1 and color2 only for a fill, so
    // for a plain colour they stay black.
    x->color = x->color1 = x->color2 = {0, 0, 0, 1};
    read_owner(x);
    object_attach_byptr_register(owner, x, "nobox"_sym);
    // This link brings the owner's changes and its "free" to colorpopup_notify.
    object_attach_byptr_register(x, owner, "nobox"_sym);
    return x;
}

static void colorpopup_free(colorpopup* x) {
    // Cleared first, because hiding the view below can send a notice, and hear_view would free the
    // popup again if it were still the showing one.
    if (s_showing == x)
        s_showing = nullptr;
    if (x->palettechanged)
        colorpopup_saveuserpalettes();
    // The view would otherwise go on sending clicks to a freed object.
    if (x->clickedview)
        object_method(x->clickedview, "removeclickscreen"_sym, x);
    if (x->owner)
        object_notify(x->owner, "popuphiding"_sym, nullptr);
    // One of its boxes may have led here, so the patcher goes a little later.
    if (x->view)
        object_method(x->view, "hidewindow"_sym);
    if (x->patcher)
        jpatcher_dispose(x->patcher);
}

void colorpopup_initclass() {
    if (s_class)
        return;
    // The popup hears clicks through areas of this class, so it is set up along with the popup's
    // own.
    clickscreen_initclass();
    colorpopup_registerpalettefiles();
    zubclass* const c = class_new("colorpopup", (method)colorpopup_new, (method)colorpopup_free,
                                  sizeof(colorpopup), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(colorpopup, obex));
    const messagerow messages[] = {
        {"show", (method)colorpopup_show},
        {"updateviewrect", (method)colorpopup_updateviewrect},
        {"clickinscreen", (method)colorpopup_clickinscreen},
        {"clickscreen_mousedown", (method)colorpopup_clickscreen_mousedown},
        {"clickscreen_mouseup", (method)colorpopup_clickscreen_mouseup},
        {"notify", (method)colorpopup_notify},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

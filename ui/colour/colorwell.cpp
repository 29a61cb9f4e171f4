/*
 * Shows a colour or a gradient in a box, and opens the popup or the colour panel to change it. The
 * box holds the fill; a component in each view draws it. The popup sends its choices back as
 * messages such as "updatecolor" and "set", while the panel speaks through a proxy to hear_panel,
 * which sets "pickercolor" for the popup to apply. Clients learn of changes through notifications.
 * The well listens to the view it is used in, so that an open popup can follow it, and forgets
 * views and popup when they are freed.
 */
#include "ui/colour/colorwell.h"

#include "graphics/themecolor.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "system/mainthread.h"
#include "ui/colour/colorpanel.h"
#include "ui/colour/colorpopup.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <utility>

static zubclass* s_class;

static void set_active(colorwell* x, bool active) {
    x->shown->each([=](ColorWellComponent& component) { component.setActive(active); });
}

// Takes the fill as an argument because colorwell_set may show one that the well doesn't store.
static void show_fill(colorwell* x, const _fillspec& fill) {
    x->shown->each([&](ColorWellComponent& component) { component.setFill(fill); });
}

// Takes the well alone, as MainThread needs for its call in colorwell_notify.
static void show_own_fill(colorwell* x) {
    show_fill(x, x->fill);
}

// --- The colour panel

static void hear_panel(void* data, long event, const _jrgba* color) {
    // The data is the well that colorwell_picker gave to the proxy. One call may carry both an
    // event and a colour, so the parts below are tested one after another and COLOR_STOP comes
    // last, when the proxy is given up.
    auto* const x = (colorwell*)data;
    if (event == COLOR_BEGIN)
        object_notify(x, "colorwell_begintransaction"_sym, nullptr);
    if (event == COLOR_END)
        object_notify(x, "colorwell_endtransaction"_sym, nullptr);
    if (color)
        object_attr_setjrgba(x, "pickercolor"_sym, color); // the popup applies it
    if (event == COLOR_STOP) {
        object_notify(x, "colorwell_stop"_sym, nullptr);
        set_active(x, false);
        // The field is cleared at once, so that the next colorwell_picker makes a new proxy and
        // disconnect_panel can't free this one a second time. Freeing waits because the proxy is
        // still in the midst of this call.
        if (void* const proxy = std::exchange(x->proxy, nullptr))
            defer_low(proxy, (method)object_free, nullptr, 0, nullptr); // it is telling us this
    }
}

static void disconnect_panel(colorwell* x) {
    // Disabling may lead to COLOR_STOP in hear_panel, which takes the proxy out of the field and
    // frees it later. That is why the field is read afresh below, instead of using this copy.
    if (void* const proxy = x->proxy)
        colorproxy_enable(proxy, nullptr, 0);
    if (void* const proxy = std::exchange(x->proxy, nullptr)) // the panel wasn't linked to it
        object_free(proxy);
}

// The proxy is made on first use and kept until the panel stops or the popup closes. Without a
// colour the well's own is shown; colorwell_updatecolor passes 0 for open, as it only hands on the
// colour.
static void colorwell_picker(colorwell* x, long open, const _jrgba* color) {
    if (!x->proxy)
        x->proxy = colorproxy_new(hear_panel, x);
    const _jrgba shown = color ? *color : x->fill.color;
    if (x->proxy)
        colorproxy_enable(x->proxy, &shown, open);
    set_active(x, true);
}

// --- The popup

static bool get_screenrect(colorwell* x, void* view, _rect* rect) {
    // Both corners are converted, not just the first, so that the size is in screen pixels too:
    // corners at 100, 200 and 140, 220 give a width of 40 and a height of 20.
    long left = 0, top = 0, right = 0, bottom = 0;
    if (!view || jbox_get_rect_for_view(x, view, rect))
        return false;
    patcherview_canvas_to_screen(view, rect->x, rect->y, &left, &top);
    patcherview_canvas_to_screen(view, rect->x + rect->width, rect->y + rect->height, &right,
                                 &bottom);
    *rect = {(double)left, (double)top, (double)(right - left), (double)(bottom - top)};
    return true;
}

// Works as a switch: with a popup open, it closes that one and opens none. Freeing it leads back
// to colorwell_notify, which clears the field.
static void colorwell_showpopup(colorwell* x) {
    if (x->popup) {
        object_free(x->popup); // tells that it hides
        return;
    }
    // Before any view has been noted, the first view of the patcher serves.
    void* const view = x->view ? x->view : jpatcher_get_firstview(x->box.patcher);
    // The rectangle is kept in the well, since follow_view compares later places with it.
    if (!get_screenrect(x, view, &x->popuprect))
        return;
    // 11 includes POPUP_FILL (8) and POPUP_CAPTION (1); 3 has the caption without the gradient.
    const long flags = x->isfillattr ? 11 : 3;
    x->popup = (object*)object_new("nobox"_sym, "colorpopup"_sym, x, x->popupoffset, flags);
    if (!x->popup)
        return;
    // Without a caption view the well's view is passed twice.
    object_method(x->popup, "show"_sym, view, x->captionview ? x->captionview : view,
                  &x->popuprect);
    object_notify(x, "popupshowing"_sym, nullptr);
    set_active(x, true);
}

// The popup may tell both that it hides and that it is freed. Whichever comes first clears the
// field and does the work, and the other finds null and returns.
static void popup_is_gone(colorwell* x) {
    if (!std::exchange(x->popup, nullptr))
        return;
    // In milliseconds, from JUCE's high-resolution counter and not from the clock of the day.
    x->popupclosetime = juce::Time::getMillisecondCounterHiRes();
    set_active(x, false);
    disconnect_panel(x);
}

// The popup stays beside the well, wherever the view or its window takes it.
static void follow_view(colorwell* x) {
    // Only the position is compared: a view that changes without moving the well on the screen
    // sends nothing to the popup.
    _rect now{};
    if (!get_screenrect(x, x->view, &now) || (now.x == x->popuprect.x && now.y == x->popuprect.y))
        return;
    x->popuprect = now;
    object_method(x->popup, "updateviewrect"_sym, &now);
}

static void* colorwell_notify(colorwell* x, symbol* name, symbol* message, void* sender,
                              void* data) {
    // What the popup says of its own end stops here and isn't passed to jbox_notify.
    if (sender == x->popup && message == "free"_sym) {
        popup_is_gone(x);
        return nullptr;
    }
    if (message == "popuphiding"_sym) {
        popup_is_gone(x);
        return nullptr;
    }
    // A view that is freed must be forgotten, or it would be detached from, or drawn upon, later.
    if (message == "free"_sym && sender == x->view)
        x->view = nullptr;
    if (message == "free"_sym && sender == x->captionview)
        x->captionview = nullptr;
    // Covers any attribute of the well, as the parts of the fill are attributes too. The
    // components are updated by way of the main thread.
    if (message == "attr_modified"_sym && sender == x)
        MainThread<show_own_fill>::call(x);
    // The rest matters only while a popup is open. The data of this message is the attribute that
    // changed, which is asked for its name.
    if (message == "attr_modified"_sym && x->popup) {
        auto* const changed = (symbol*)object_method(data, "getname"_sym);
        // Either one can move the well on the screen: the view's own rectangle, or the part of the
        // canvas that it shows.
        if (sender == x->view && (changed == "rect"_sym || changed == "visiblecanvasrect"_sym))
            follow_view(x);
        else if (sender == x && changed == "color"_sym)
            object_notify(x, "colorchanged"_sym, nullptr);
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- What the popup, and others, ask of it

static void colorwell_updatecolor(colorwell* x, const _jrgba* color) {
    show_own_fill(x);
    jbox_redraw(&x->box);
    object_notify(x, "colorchange"_sym, &x->fill);
    colorwell_picker(x, 0, color);
}

// With copy 0 the fill is only shown and not kept; the next change of an attribute brings the
// stored one back. With notify 0 the clients hear nothing.
static void colorwell_set(colorwell* x, const _fillspec* fill, long copy, long notify) {
    if (copy)
        x->fill = *fill;
    // Shows the argument and not the field, which differ when nothing was copied.
    show_fill(x, *fill);
    jbox_redraw(&x->box);
    if (notify)
        object_notify(x, "colorchanged"_sym, nullptr);
}

static void colorwell_get(colorwell* x, _fillspec* fill) {
    *fill = x->fill;
}

static void colorwell_colornotify(colorwell* x, symbol* message) {
    object_notify(x, message, nullptr);
}

// --- The hover caption

static void colorwell_showcaption(colorwell* x) {
    // A caption needs its object, both views and a text that isn't empty.
    if (!x->caption || !x->view || !x->captionview || !x->captiontext || x->captiontext == ps_)
        return;
    // Moves the box's place by that of the view. The height comes first because it needs y as it
    // was: with y 40 in a view at 50 that is 300 high, it is 260, and y then becomes 90. Taken
    // afterwards it would be 210.
    _rect rect = x->box.patching_rect, around{};
    patcherview_get_rect(x->view, &around);
    rect.x += around.x;
    rect.height = around.height - rect.y;
    rect.y += around.y;
    const _jrgba background = theme_color("formatpalette_background"_sym);
    object_method(x->caption, "show"_sym, x->captionview, &rect, x->captiontext->name, nullptr,
                  &background, 1, 1);
}

static void colorwell_hidecaption(colorwell* x) {
    if (x->caption)
        object_method(x->caption, "hide"_sym);
}

// --- Views

static void colorwell_patcherview_vis(colorwell* x, void* view) {
    // The well listens to one view at a time, so it leaves the old one before it attaches to the
    // new. From it come the changes of place that follow_view needs, and the news that it is
    // freed.
    if (x->view)
        object_detach_byptr(x, x->view);
    x->view = view;
    object_attach_byptr_register(x, view, "nobox"_sym);
}

// Changes nothing while a popup is open, since popuprect and follow_view belong to the view in
// which it was opened.
void colorwell_isusedin(colorwell* x, void* view) {
    if (x->view != view && !x->popup)
        colorwell_patcherview_vis(x, view);
}

static void colorwell_patcherview_invis(colorwell* x, void* view) {
    // Another view may disappear without touching the one that is listened to.
    if (x->view != view)
        return;
    object_detach_byptr(x, view);
    x->view = nullptr;
}

// Each view gets a component of its own, owned by shown. This is apart from x->view, which names
// only the view in use.
static void colorwell_newpatcherview(colorwell* x, void* view) {
    x->shown->add(view, x, std::make_unique<ColorWellComponent>(x, view));
}

static void colorwell_freepatcherview(colorwell* x, void* view) {
    x->shown->remove(view);
}

// --- Life

static void colorwell_free(colorwell* x) {
    // The proxy, the popup and the caption belong to the well and go with it; the views don't, and
    // are only detached from.
    jbox_free(&x->box);
    disconnect_panel(x);
    if (x->view)
        object_detach_byptr(x, x->view);
    // Cleared before it is freed, so that popup_is_gone finds nothing to do if the popup still
    // tells of its end.
    if (object* const popup = std::exchange(x->popup, nullptr))
        object_free(popup);
    if (x->captionview)
        object_detach_byptr(x, x->captionview);
    if (x->caption)
        object_free(x->caption);
    delete x->shown;
}

// The defaults are set before facebox_ready gets the arguments, and shown exists by then, because
// a changed attribute leads to show_own_fill. Opaque black is the default of the colours named
// here.
static void* colorwell_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<colorwell>(s_class, count, atoms, [](colorwell* x) {
        x->shown = new ShownInViews<ColorWellComponent>;
    });
    if (!x)
        return nullptr;
    x->colorattrname = "color"_sym;
    x->preview = x->dragrole = x->captiontext = x->stylemapname = ps_;
    x->popupoffset = 4;
    x->enable = 1;
    x->fill.proportion = 1;
    x->fill.color = x->fill.color1 = x->fill.color2 = x->bgcolor = {0, 0, 0, 1};
    x->caption = (object*)object_new("nobox"_sym, "caption"_sym);
    facebox_ready(x, count, atoms);
    return x;
}

// Needs a setter of its own because the well attaches to the view. No arguments clear it.
static long set_captionview(colorwell* x, void*, long count, atom* atoms) {
    if (x->captionview)
        object_detach_byptr(x, x->captionview);
    x->captionview = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (x->captionview)
        object_attach_byptr_register(x, x->captionview, "nobox"_sym); // it may go first
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(colorwell, name)
    // "label" and "colorattrname" are two names for one field, and only the latter is marked for
    // saving. "filltype", "angle" and "proportion" write straight into the fill, so show_own_fill
    // finds them there. "captionview" is a pointer, which users can't set and which isn't marked
    // for saving.
    const attributerow rows[] = {
        {.name = "colorattrname",
         .type = "symbol",
         .offset = FIELD(colorattrname),
         .marks = "save"},
        {.name = "label", .type = "symbol", .offset = FIELD(colorattrname)},
        {.name = "popupoffset", .type = "long", .offset = FIELD(popupoffset), .marks = "save"},
        {.name = "preview", .type = "symbol", .offset = FIELD(preview), .marks = "save"},
        {.name = "dragrole", .type = "symbol", .offset = FIELD(dragrole), .marks = "save"},
        {.name = "captiontext", .type = "symbol", .offset = FIELD(captiontext), .marks = "save"},
        {.name = "stylemapname", .type = "symbol", .offset = FIELD(stylemapname), .marks = "save"},
        {.name = "draggable", .type = "char", .offset = FIELD(draggable), .marks = "save"},
        {.name = "isfillattr", .type = "char", .offset = FIELD(isfillattr), .marks = "paint save"},
        {.name = "enable", .type = "char", .offset = FIELD(enable), .marks = "paint save"},
        {.name = "filltype", .type = "char", .offset = FIELD(fill.gradient), .marks = "paint save"},
        {.name = "angle", .type = "float64", .offset = FIELD(fill.angle), .marks = "paint save"},
        {.name = "proportion",
         .type = "float64",
         .offset = FIELD(fill.proportion),
         .marks = "paint save"},
        {.name = "captionview",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = FIELD(captionview),
         .set = set_captionview},
    };
    class_addrows(c, rows);
    // "color", "color1" and "color2" are parts of the fill. "pickercolor" is kept apart from it:
    // hear_panel sets it, and the fill stays as it is until the popup applies the colour.
    const std::pair<const char*, size_t> colors[] = {
        {"bgcolor", FIELD(bgcolor)},    {"pickercolor", FIELD(pickercolor)},
        {"color", FIELD(fill.color)},   {"color1", FIELD(fill.color1)},
        {"color2", FIELD(fill.color2)},
    };
#undef FIELD
    for (const auto& [name, offset] : colors)
        class_addrow(c, {.name = name,
                         .type = "float64",
                         .offset = (long)offset,
                         .set = jgraphics_attr_setrgba,
                         .size = 4,
                         .style = "rgba",
                         .marks = "paint save"});
}

void colorwell_initclass() {
    // A second call would register the class again, so it returns at once.
    if (s_class)
        return;
    zubclass* const c =
        boxclass_new<colorwell>("colorwell", colorwell_new, colorwell_free, "0. 0. 200. 200.");
    add_attributes(c);
    // "showpopup" and "picker" open things, "updatecolor", "set", "get" and "colornotify" serve
    // the popup, and the rest concern the caption, the views and notifications.
    const messagerow messages[] = {
        {"showpopup", (method)colorwell_showpopup},
        {"picker", (method)colorwell_picker},
        {"updatecolor", (method)colorwell_updatecolor},
        {"set", (method)colorwell_set},
        {"get", (method)colorwell_get},
        {"colornotify", (method)colorwell_colornotify},
        {"showcaption", (method)colorwell_showcaption},
        {"hidecaption", (method)colorwell_hidecaption},
        {"notify", (method)colorwell_notify},
        {"patcherview_vis", (method)colorwell_patcherview_vis},
        {"patcherview_invis", (method)colorwell_patcherview_invis},
        {"newpatcherview", (method)colorwell_newpatcherview},
        {"freepatcherview", (method)colorwell_freepatcherview},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

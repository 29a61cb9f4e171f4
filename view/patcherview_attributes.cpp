/*
 * Builds the attribute table of a view: the getters and setters behind zoom, geometry, scroll
 * bars, titles, selection and the objects a view listens to. A row either reads and writes a field
 * of the view by its offset or names a function that does more, such as asking the holder, the
 * frame, the canvas or the patcher. Functions that need the canvas are wrapped in if_there, so
 * they fail with an error once the canvas pointer is null. Getters hand out results through
 * give_atoms or give_rect, and rect setters parse their input with take_rect before they act on
 * it. patcherview_addattributes ties names to functions and registers the rows with the class.
 */
#include "view/patcherview_attributes.h"

#include "graphics/context.h"
#include "graphics/windowrect.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/recoveryrecords.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/find.h"
#include "zub/linklist.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>

// The getter or setter that calls a function without the attribute, and fails once the patcher has
// gone: a call under way may still hold the view.
template <auto function> struct if_there;
// Value is deduced from the function's own parameters after the view. One template therefore fits
// getters, which take long* and atom**, and setters, which take long and atom*.
template <class... Value, long (*function)(_patcherview*, Value...)> struct if_there<function> {
    static long call(_patcherview* x, void*, Value... value) {
        // The wrapped functions may use x->canvas without a check of their own because of this
        // test. One that is registered without if_there has to make the check itself.
        return x->canvas ? function(x, value...) : (long)KERR_GENERIC;
    }
};

// --- Zoom

static long set_zoomfactor(_patcherview* x, long count, atom* atoms) {
    // A view inside another always takes the zoom of the view around it, whatever value was sent.
    // Otherwise the value goes through getPossibleZoom, and a call without atoms means 1.
    const double factor =
        x->around ? x->around->zoomfactor
                  : ZoomController::getPossibleZoom(count > 0 ? atom_getfloat(atoms) : 1);
    // An unchanged factor ends here, so neither the workspace notice nor the canvas work is
    // repeated.
    if (factor == x->zoomfactor)
        return 0;
    // Stored before the two calls below, so whatever they run already reads the new factor from
    // the view.
    x->zoomfactor = factor;
    jpatcher_notifyzubworkspacechange(x->patcher); // after a crash it comes back so
    x->canvas->zoomTo(factor);
    return 0;
}

// --- Geometry

static long get_rect(_patcherview* x, void*, long* ac, atom** av) {
    // The stored rect is only the fallback. A window of its own is asked first and writes its
    // bounds into rect; as these include the frame, they are reduced to the part the canvas takes.
    // This getter is registered without if_there and still answers from the field when the canvas
    // has gone.
    _rect rect = x->rect;
    if (x->ownswindow && object_method(x->holder, "getrect"_sym, &rect)) {
        if (x->frame)
            rect = rect_of(
                x->frame->getPatcherComponentBoundsForPatcherFrameComponentBounds(bounds_of(rect)));
    } else if (x->canvas && x->canvas->isShowing()) { // in a window of others
        rect = rect_of(x->canvas->getScreenBounds());
    }
    return give_rect(rect, ac, av);
}

// The && turns the number into 0 or 1 before it reaches the int8_t field. A value of 256 is stored
// as 1, where a plain narrowing would leave 0. No atoms means 0.
static long set_gridvisible(_patcherview* x, long count, atom* atoms) {
    x->gridvisible = count > 0 && atom_getlong(atoms);
    if (x->canvas)
        x->canvas->repaint();
    return KERR_NONE;
}

// The rect describes the canvas, not the window. What happens after it is stored depends on who
// holds the view; with a shared window and no box, only the field changes.
static long set_rect(_patcherview* x, long count, atom* atoms) {
    _rect rect;
    if (!take_rect(count, atoms, &rect))
        return KERR_GENERIC;
    // possible_window is applied to the canvas rect, before the frame is added around it. The
    // window therefore gets the adjusted rect plus the frame.
    x->rect = possible_window(rect);
    if (x->ownswindow) {
        // The reverse of the conversion in get_rect: the canvas bounds grow by what the frame puts
        // around them. Both directions have to agree, or a rect that is read and written back
        // would move the window.
        const _rect content =
            x->frame ? rect_of(x->frame->getBoundsForPatcherComponentBounds(bounds_of(x->rect)))
                     : x->rect;
        object_method(x->holder, "setrect"_sym, &content);
    } else if (x->box) { // that of the window which the patcher may get
        x->patcher->defrect = x->rect;
    } else if (!x->holder) {
        // Neither a window nor a box decides the size here, so the canvas is resized itself.
        x->canvas->sizeToView();
    }
    return 0;
}

// With all that stands around the canvas. A new window without a place is given one, which a frame
// must not prevent.
static long get_windowrect(_patcherview* x, void*, long* ac, atom** av) {
    // When the window answers, its bounds are returned as they are. The holder is asked only if
    // the view owns the window; in the other cases the result is worked out from the stored canvas
    // rect.
    _rect rect = x->rect;
    if (!x->ownswindow || !object_method(x->holder, "getrect"_sym, &rect))
        if (x->frame) {
            rect = rect_of(x->frame->getBoundsForBareCanvas(bounds_of(x->rect)));
            // A position of 0, 0 stands for "no place yet". With a frame that reaches, say, 30
            // above the canvas, the converted rect would start at 0, -30 and look like a chosen
            // place, so the origin is put back while the larger size stays.
            if (x->rect.x == 0 && x->rect.y == 0)
                rect.x = rect.y = 0;
        }
    return give_rect(rect, ac, av);
}

static long set_windowrect(_patcherview* x, long count, atom* atoms) {
    _rect rect;
    // Without a window of its own there is no outer rect to set, so the value is taken as that of
    // the canvas.
    if (!x->ownswindow)
        return set_rect(x, count, atoms);
    if (!take_rect(count, atoms, &rect))
        return KERR_GENERIC;
    // Here the limits apply to the whole window, unlike in set_rect. The field x->rect is not
    // written; get_rect asks the window for its bounds instead.
    rect = possible_window(rect);
    object_method(x->holder, "setrect"_sym, &rect);
    return 0;
}

static long get_visiblecanvasrect(_patcherview* x, long* ac, atom** av) {
    return give_rect(x->canvas->getVisibleCanvasRect(), ac, av);
}

static long set_visiblecanvasrect(_patcherview* x, long count, atom* atoms) {
    _rect rect;
    if (!take_rect(count, atoms, &rect))
        return KERR_GENERIC;
    x->canvas->showCanvasRect(rect);
    return 0;
}

static long set_minimumviewspan(_patcherview* x, long count, atom* atoms) {
    // The atoms are parsed straight into the field, which the attribute's row reads back as four
    // float64 values. The canvas hears of it only after the parsing has succeeded.
    if (!take_rect(count, atoms, &x->minimumviewspan))
        return KERR_GENERIC;
    x->canvas->contentBoundsChanged();
    return 0;
}

// The member pointer makes one setter for each scroll bar's field. The same setters serve
// hashorizscroll and hasvertscroll, whose getters tell whether the bar is shown now. Writing 1 and
// then reading can thus give 0, as permission and display are two things.
template <int8_t _patcherview::*enabled>
static long set_scrollbar(_patcherview* x, long count, atom* atoms) {
    x->*enabled = count > 0 && atom_getlong(atoms);
    x->canvas->scrollBarsChanged();
    return 0;
}

// Registered through get_value and not if_there, so it tests the canvas itself and answers 0
// without one.
static long has_horizontalbar(_patcherview* x) {
    return x->canvas && x->canvas->getViewport().isHorizontalScrollBarShown();
}

static long has_verticalbar(_patcherview* x) {
    return x->canvas && x->canvas->getViewport().isVerticalScrollBarShown();
}

// --- What is shown

static long get_bgcolor(_patcherview* x, long* ac, atom** av) {
    // The count of 4 has to match what the lambda fills in: the components of one colour.
    return give_atoms(4, ac, av, [x](atom* a) {
        const _jrgba color = jrgba_from_juce_color(x->canvas->getCurrentBackgroundColour());
        jrgba_to_atoms(&color, a);
    });
}

// Makes one getter per patcher function. The function's return type selects how atom_put stores
// the value, so symbols such as the name and the number for dirty share this code.
template <auto function> static long get_of_patcher(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_put(a, function(x->patcher)); });
}

// The view's own title wins, then the patcher's. The translated "Subpatcher" appears only if that
// title is empty and the patcher has a parent; a nameless patcher at the top returns the empty
// symbol. Without a title or a patcher the result is null.
static symbol* title_of(_patcherview* x) {
    if (x->title || !x->patcher)
        return x->title;
    symbol* const title = jpatcher_get_windowtitle(x->patcher, nullptr);
    const bool nameless = title == ps_ && jpatcher_getparentpatcher(x->patcher);
    return nameless ? gensym_tr("Subpatcher") : title;
}

static long has_owntitle(_patcherview* x) {
    return x->title != nullptr;
}

static long set_title(_patcherview* x, void*, long count, atom* atoms) {
    symbol* const title = count > 0 ? atom_getsym(atoms) : ps_;
    // An empty or missing title is stored as null. This makes titleoverride 0 again and lets
    // title_of return to the patcher's title.
    x->title = title && title != ps_ ? title : nullptr;
    return 0;
}

// A patcher that lies inside the file of another is saved with it.
static symbol* savefilepath_of(_patcherview* x) {
    // The nearest path that isn't empty wins. For a patcher two levels deep in a file, its own
    // path and its parent's are empty, so the third step returns the file's path. Null means that
    // none in the chain has one.
    for (_jpatcher* p = x->patcher; p; p = jpatcher_getparentpatcher(p))
        if (symbol* const path = jpatcher_get_filepath(p); path && path != ps_)
            return path;
    return nullptr;
}

static long set_dirty(_patcherview* x, long count, atom* atoms) {
    return jpatcher_set_dirty(x->patcher, count > 0 && atom_getlong(atoms));
}

static void* next_view(_patcherview* x) {
    _linklist* const views = x->patcher ? x->patcher->views : nullptr;
    // The -1 for "not in a list" must be caught before 1 is added. Otherwise it would become index
    // 0 and the first view would pass for the next one.
    const long index = views ? linklist_objptr2index(views, x) : -1;
    return index < 0 ? nullptr : linklist_getindex(views, index + 1);
}

static long is_transparent(_patcherview* x) {
    return x->patcher && x->patcher->enabletransparentbgwithtitlebar;
}

// --- Selection

static long get_selectedboxes(_patcherview* x, long* ac, atom** av) {
    return x->canvas->getSelectedBoxes(ac, av, 0, 0);
}

static long set_selectedboxes(_patcherview* x, long count, atom* atoms) {
    x->canvas->setSelectedBoxes(count, atoms);
    return 0;
}

static long get_selectedlines(_patcherview* x, long* ac, atom** av) {
    return x->canvas->getSelectedLines(ac, av);
}

static long set_selectedlines(_patcherview* x, long count, atom* atoms) {
    x->canvas->setSelectedLines(count, atoms);
    return 0;
}

// The box whose text is typed, else the selected ones.
static long get_fonttarget(_patcherview* x, long* ac, atom** av) {
    // The direct call is allowed because this getter is itself registered through if_there, so the
    // canvas has been checked.
    if (!x->editbox)
        return get_selectedboxes(x, ac, av);
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, x->editbox); });
}

// --- Others

static long set_toolbarid(_patcherview* x, void*, long count, atom* atoms) {
    // The new id has to be in the field before the toolbars are made anew. No atoms gives the
    // empty symbol, not null.
    x->toolbarid = count > 0 ? atom_getsym(atoms) : ps_;
    patcherview_refreshtoolbars(x);
    return 0;
}

// Objects that are forgotten when they go.
template <object* _patcherview::*field>
static long set_listener(_patcherview* x, void*, long count, atom* atoms) {
    // No atoms, or an atom without an object, clears the field.
    auto* const next = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    // Setting the same object again must not detach and attach it a second time.
    if (next == x->*field)
        return 0;
    // The old object is let go before its pointer is overwritten; afterwards the view would no
    // longer know from whom to detach.
    if (x->*field)
        object_detach_byptr(x, x->*field);
    x->*field = next;
    if (next)
        object_attach_byptr_register(x, next, "nobox"_sym);
    return 0;
}

static long set_findmaster(_patcherview* x, void* attribute, long count, atom* atoms) {
    // Remembered now because set_listener overwrites the field, and the comparison below needs the
    // old pointer.
    const object* const before = x->findmaster;
    set_listener<&_patcherview::findmaster>(x, attribute, count, atoms);
    // Nothing is forgotten if there was no master or it stayed the same. A view that is being
    // freed or has lost its canvas skips this too.
    if (before && before != x->findmaster && x->canvas && !x->freeing)
        find_forgetmaster(x, before); // the view won't hear when it goes
    return 0;
}

// A row without a getter or setter uses the field at its offset directly, so .type has to match
// the C type there: "char" for int8_t, "long" for int64_t, "object" for a pointer. Changing a
// field's type in _patcherview means changing its row.
void patcherview_addattributes(zubclass* c) {
    constexpr long fixed = ATTR_FLAG_NOSET, user = ATTR_FLAG_USER_NOSET;
#define FIELD(name) offsetof(_patcherview, name)
    // Designated initializers must follow the order in which attributerow declares its members, so
    // a new row keeps the order seen here: name, type, flags, then offset or getter, then setter,
    // then size.
    const attributerow rows[] = {
        {.name = "patcher", .type = "object", .flags = fixed, .offset = FIELD(patcher)},
        {.name = "owner",
         .type = "object",
         .flags = user,
         .offset = FIELD(owner),
         .set = set_listener<&_patcherview::owner>},
        {.name = "topview", .type = "object", .flags = user, .offset = FIELD(topview)},
        {.name = "nextview", .type = "object", .flags = fixed, .get = get_value<next_view>},
        {.name = "title", .type = "symbol", .get = get_value<title_of>, .set = set_title},
        {.name = "titleoverride", .type = "char", .flags = fixed, .get = get_value<has_owntitle>},
        {.name = "name",
         .type = "symbol",
         .flags = fixed,
         .get = get_of_patcher<jpatcher_get_name>},
        {.name = "filename",
         .type = "symbol",
         .flags = fixed,
         .get = get_of_patcher<jpatcher_get_filename>},
        {.name = "filepath",
         .type = "symbol",
         .flags = fixed,
         .get = get_of_patcher<jpatcher_get_filepath>},
        {.name = "savefilepath",
         .type = "symbol",
         .flags = fixed,
         .get = get_value<savefilepath_of>},
        {.name = "dirty",
         .type = "char",
         .get = get_of_patcher<jpatcher_get_dirty>,
         .set = if_there<set_dirty>::call},
        {.name = "bgcolor", .type = "float64", .flags = fixed, .get = if_there<get_bgcolor>::call},
        {.name = "enabletransparentbgwithtitlebar",
         .type = "char",
         .flags = fixed,
         .get = get_value<is_transparent>},
        {.name = "locked",
         .type = "char",
         .offset = FIELD(locked),
         .set = if_there<patcherview_setlocked>::call},
        {.name = "presentation",
         .type = "char",
         .offset = FIELD(presentation),
         .set = if_there<patcherview_setpresentation>::call},
        {.name = "active", .type = "char", .flags = fixed, .offset = FIELD(active)},
        {.name = "zoomfactor",
         .type = "float64",
         .offset = FIELD(zoomfactor),
         .set = if_there<set_zoomfactor>::call},
        {.name = "unlockedinteraction", .type = "char", .offset = FIELD(unlockedinteraction)},
        {.name = "autolockunselected", .type = "char", .offset = FIELD(autolockunselected)},
        {.name = "gridsnap", .type = "char", .offset = FIELD(gridsnap)},
        {.name = "objectsnap", .type = "char", .offset = FIELD(objectsnap)},
        {.name = "gridvisible",
         .type = "char",
         .offset = FIELD(gridvisible),
         .set = if_there<set_gridvisible>::call},
        {.name = "overridelockedcommandenable",
         .type = "char",
         .offset = FIELD(overridelockedcommandenable)},
        {.name = "selectedboxes",
         .type = "atom",
         .get = if_there<get_selectedboxes>::call,
         .set = if_there<set_selectedboxes>::call},
        {.name = "selectedlines",
         .type = "atom",
         .get = if_there<get_selectedlines>::call,
         .set = if_there<set_selectedlines>::call},
        {.name = "editbox", .type = "object", .flags = fixed, .offset = FIELD(editbox)},
        {.name = "fonttarget",
         .type = "atom",
         .flags = fixed,
         .get = if_there<get_fonttarget>::call},
        {.name = "visible",
         .type = "char",
         .offset = FIELD(visible),
         .set = patcherview_setvisible},
        {.name = "rect", .type = "float64", .get = get_rect, .set = if_there<set_rect>::call},
        {.name = "windowrect",
         .type = "float64",
         .get = get_windowrect,
         .set = if_there<set_windowrect>::call},
        {.name = "visiblecanvasrect",
         .type = "float64",
         .get = if_there<get_visiblecanvasrect>::call,
         .set = if_there<set_visiblecanvasrect>::call},
        {.name = "minimumviewspan",
         .type = "float64",
         .offset = FIELD(minimumviewspan),
         .set = if_there<set_minimumviewspan>::call,
         .size = 4},
        {.name = "enablehscroll",
         .type = "char",
         .offset = FIELD(enablehscroll),
         .set = if_there<set_scrollbar<&_patcherview::enablehscroll>>::call},
        {.name = "enablevscroll",
         .type = "char",
         .offset = FIELD(enablevscroll),
         .set = if_there<set_scrollbar<&_patcherview::enablevscroll>>::call},
        {.name = "hashorizscroll",
         .type = "char",
         .get = get_value<has_horizontalbar>,
         .set = if_there<set_scrollbar<&_patcherview::enablehscroll>>::call},
        {.name = "hasvertscroll",
         .type = "char",
         .get = get_value<has_verticalbar>,
         .set = if_there<set_scrollbar<&_patcherview::enablevscroll>>::call},
        {.name = "viewownswindow", .type = "char", .flags = fixed, .offset = FIELD(ownswindow)},
        {.name = "listwindow", .type = "char", .offset = FIELD(listwindow)},
        {.name = "toolbarid", .type = "symbol", .offset = FIELD(toolbarid), .set = set_toolbarid},
        {.name = "drawerwidth", .type = "long", .offset = FIELD(drawerwidth)},
        {.name = "drawer_cantresize", .type = "char", .offset = FIELD(drawercantresize)},
        {.name = "captionowner",
         .type = "object",
         .flags = user,
         .offset = FIELD(captionowner),
         .set = set_listener<&_patcherview::captionowner>},
        {.name = "findmaster",
         .type = "object",
         .flags = user,
         .offset = FIELD(findmaster),
         .set = set_findmaster},
    };
#undef FIELD
    class_addrows(c, rows);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

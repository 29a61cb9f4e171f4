#include "view/patcherview.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/attributetable.h"
#include "patcher/patcher.h"
#include "patcher/pending.h"
#include "view/BoxComponent.h"
#include "view/PatcherComponent.h"
#include "view/windowrect.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <utility>
#include <vector>

static zubclass* s_view_class;

// --- Telling the boxes

namespace {

// Whoever hears of something may close the view, which waits while one of these exists, or free the
// patcher, which takes the view along.
class Busy {
public:
    explicit Busy(_patcherview* view) : x(view), canvas(view->canvas) { ++x->busy; }
    ~Busy() {
        if (there())
            --x->busy;
    }

    bool there() const { return canvas != nullptr; }

private:
    _patcherview* const x;
    const juce::WeakReference<juce::Component> canvas;

    JUCE_DECLARE_NON_COPYABLE(Busy)
};

} // namespace

// Calls tell(box) for every box, or tell(object) for what each holds. False when the view went
// meanwhile.
template <long flags, class Tell> static bool tell_each(_patcherview* x, Tell tell) {
    const Busy busy(x);
    const std::pair<const Busy&, Tell&> call(busy, tell);
    jpatcher_iterate(
        x->patcher,
        (method) + [](decltype(call)* call, void* one) -> long {
            if (one)
                call->second(one);
            return !call->first.there();
        },
        (void*)&call, flags, nullptr);
    return busy.there();
}

static bool tell_boxes(_patcherview* x, symbol* message) {
    return tell_each<PI_WANTBOX>(x, [=](void* box) {
        if (const method hear = zgetfn(box, message))
            hear(box, x);
    });
}

// --- Visible or not

static void show_boxes(_patcherview* x) {
    if (!std::exchange(x->seen, 1))
        jpatcher_update_boxes_before_vis(x->patcher);
}

static long set_visible(_patcherview* x, void*, long count, atom* atoms) {
    const bool visible = count > 0 && atom_getlong(atoms);
    if (visible == (x->visible != 0) || !x->patcher)
        return 0;
    if (visible)
        show_boxes(x);
    x->visible = visible;
    x->patcher->visibleviews += visible ? 1 : -1;
    if (visible)
        jpatcher_redrawpendingnow(x->patcher);
    (visible ? zubwindow_attach : zubwindow_detach)(x);
    symbol* const message = visible ? "patcherview_vis"_sym : "patcherview_invis"_sym;
    if (tell_boxes(x, message) && x->owner)
        object_method(x->owner, message, x);
    return 0;
}

static void patcherview_vis(_patcherview* x) {
    const Busy busy(x);
    show_boxes(x);
    if (x->holder)
        object_method(x->holder, "vis"_sym);
    if (busy.there())
        object_attr_setchar(x, "visible"_sym, 1);
}

static void patcherview_hidewindow(_patcherview* x) {
    const Busy busy(x);
    if (x->holder)
        object_method(x->holder, "invis"_sym);
    if (busy.there())
        object_attr_setchar(x, "visible"_sym, 0);
}

static void patcherview_ownervis(_patcherview* x, void* owner) {
    object_attr_setobj(x, "owner"_sym, owner);
    patcherview_vis(x);
}

// --- What the patcher tells

static void leave_patcher(_patcherview* x);
static void say_goodbye(_patcherview* x);

static void follow_patcher(_patcherview* x, symbol* attribute) {
    object_attr_touch(x, attribute);
}

static void patcherview_patchernotify(_patcherview* x, symbol*, long, atom* atoms) {
    symbol* const what = atom_getsym(atoms);
    if (what == "free"_sym) { // a moment later its boxes and cords are gone
        if (x->freeing) {
            leave_patcher(x);
        } else if (x->busy) { // who called still looks at the view
            say_goodbye(x);
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
        } else {
            object_free(x);
        }
        return;
    }
    if (x->freeing)
        return;
    if (what == "vis"_sym) {
        if (x->ownswindow)
            patcherview_vis(x);
        return;
    }
    if (what == "enablehscroll"_sym)
        x->enablehscroll = x->patcher->enablehscroll;
    else if (what == "enablevscroll"_sym)
        x->enablevscroll = x->patcher->enablevscroll;
    else if (what == "toolbarid"_sym)
        x->toolbarid = x->patcher->toolbarid;
    if (x->canvas)
        x->canvas->patchernotify(what);
    if (what == "redraw"_sym || what == "bgcolor"_sym || what == "locked_bgcolor"_sym ||
        what == "bglocked"_sym)
        follow_patcher(x, "bgcolor"_sym);
    else if (what == "title"_sym || what == "filepath"_sym || what == "dirty"_sym)
        follow_patcher(x, what);
    else if (what == "imbed"_sym) // it has a box now, which may name it and colour it
        for (symbol* const attribute : {"title"_sym, "bgcolor"_sym, "dirty"_sym})
            follow_patcher(x, attribute);
}

static void patcherview_boxnotify(_patcherview* x, symbol*, long, atom* atoms) {
    if (x->canvas)
        x->canvas->boxnotify(atom_getsym(atoms), (_jbox*)atom_getobj(atoms + 1));
}

static void patcherview_linenotify(_patcherview* x, symbol*, long, atom* atoms) {
    symbol* const what = atom_getsym(atoms);
    if (!x->canvas)
        return;
    x->canvas->linenotify(what, (_jpatchline*)atom_getobj(atoms + 1));
    if (what == "lineconnected"_sym || what == "linedisconnected"_sym)
        object_notify(x, what, atom_getobj(atoms + 1));
}

static void patcherview_notify(_patcherview* x, symbol*, symbol* message, void* sender, void*) {
    if (message != "free"_sym)
        return;
    for (object** kept : {&x->owner, &x->captionowner, &x->findmaster})
        if (*kept == sender)
            *kept = nullptr;
    if (x->holder == sender) {
        x->holder = nullptr;
        x->ownswindow = 0;
        object_attr_setchar(x, "visible"_sym, 0);
    }
}

// --- Components and relatives

static void patcherview_getcomponent(_patcherview* x, juce::Component** component) {
    *component = x->canvas;
}

static void patcherview_getframecomponent(_patcherview*, juce::Component** component) {
    *component = nullptr; // there is nothing around the canvas
}

static void patcherview_patchercomponent(_patcherview* x, PatcherComponent** canvas) {
    *canvas = x->canvas;
}

static void patcherview_patchercontentcomponent(_patcherview* x, juce::Component** component) {
    *component = x->canvas ? &x->canvas->getContentComponent() : nullptr;
}

static void patcherview_boxcomponent(_patcherview* x, void* box, BoxComponent** component) {
    *component = x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr;
}

static void patcherview_rootpatcherview(_patcherview* x, void** view) {
    *view = x;
}

static void* patcherview_getholder(_patcherview* x, void** holder) {
    if (holder)
        *holder = x->holder;
    return x->holder;
}

static void* patcherview_getwind(_patcherview* x) {
    return x->holder;
}

static void* patcherview_getassoc(_patcherview* x) {
    return x;
}

// --- Geometry

static void patcherview_canvastoscreen(_patcherview* x, long* sx, long* sy, double cx, double cy) {
    const juce::Point<int> point = x->canvas->canvasToScreen(cx, cy);
    *sx = point.x;
    *sy = point.y;
}

static void patcherview_screentocanvas(_patcherview* x, long sx, long sy, double* cx, double* cy) {
    const juce::Point<double> point = x->canvas->screenToCanvas((int)sx, (int)sy);
    *cx = point.x;
    *cy = point.y;
}

static void patcherview_getvisiblecanvasrect(_patcherview* x, _rect* rect) {
    *rect = x->canvas ? x->canvas->getVisibleCanvasRect() : _rect{};
}

static void patcherview_visiblecanvasrectnotify(_patcherview* x) {
    if (x->canvas && !x->freeing)
        object_attr_touch(x, "visiblecanvasrect"_sym);
}

static void patcherview_scrollviewtoshow(_patcherview* x, const _rect* rect, long animate) {
    x->canvas->scrollToShow(*rect, animate != 0);
}

static void patcherview_scrollto(_patcherview* x, long left, long top) {
    x->canvas->scrollTo((double)left, (double)top, false);
}

static void patcherview_moveifoffdisplay(_patcherview* x) {
    if (x->holder)
        object_method(x->holder, "moveifoffdisplay"_sym);
}

static _rect content_rect(_patcherview* x) {
    if (x->holder)
        object_method(x->holder, "getrect"_sym, &x->rect);
    return x->rect;
}

// --- Closing and saving

static bool shown_elsewhere(_patcherview* x) {
    for (const linklistelem* e = x->patcher->views ? x->patcher->views->head : nullptr; e;
         e = e->next)
        if (e->thing && e->thing != x && object_attr_getchar(e->thing, "viewownswindow"_sym))
            return true;
    return false;
}

// What the patcher around it, or another window, still shows is not lost.
static void patcherview_okclose(_patcherview* x, char*, short* answer) {
    const bool inside = jpatcher_getparentpatcher(x->patcher) && !x->patcher->path;
    if (inside || shown_elsewhere(x))
        *answer = 3;
}

static void* patcherview_forbidclose(_patcherview* x) {
    return jpatcher_forbidclose(x->patcher);
}

static void patcherview_close(_patcherview* x) {
    if (x->closing || x->freeing)
        return;
    if (x->busy) {
        defer_low(x, (method)patcherview_close, nullptr, 0, nullptr);
        return;
    }
    x->closing = 1;
    _jpatcher* const patcher = x->patcher;
    symbol* const id = patcher->patcherid;
    const juce::WeakReference<juce::Component> canvas(x->canvas);
    if (x->ownswindow && !shown_elsewhere(x))
        object_method(patcher, "closebang"_sym);
    if (canvas)
        object_free(x);
    if (jpatcher_frompatcherid(id) != patcher)
        return;
    if (!linklist_getsize(patcher->views) && !patcher->box && !patcher->owner)
        object_method(patcher, "dispose"_sym);
}

// The window asks whether to save, and sends "close" when that is settled.
static void patcherview_wclose(_patcherview* x) {
    if (x->holder)
        object_method_typed(x->holder, "close"_sym, 0, nullptr, nullptr);
    else
        patcherview_close(x);
}

static void* patcherview_saveto(_patcherview* x, const char* name, long folder, long copy) {
    return (void*)jpatcher_saveto(x->patcher, x, name, (short)folder, copy ? SAVETO_OWNFILE : 0);
}

constexpr uint32_t json_type = 'J' << 24 | 'S' << 16 | 'O' << 8 | 'N';

static void patcherview_getdeftype(_patcherview* x, uint32_t* type) {
    *type = jpatcher_filetype(x->patcher);
}

// The window frees the list.
static void patcherview_gettypelist(_patcherview* x, long* count, uint32_t** types) {
    *types = (uint32_t*)sysmem_newptr(sizeof(uint32_t));
    *count = *types ? 1 : 0;
    if (*types)
        **types = jpatcher_filetype(x->patcher);
}

static void patcherview_getdefext(_patcherview* x, char* extension) {
    symbol* suffix = nullptr;
    const uint32_t type = jpatcher_filetype(x->patcher);
    if (type != json_type)
        fileformat_typetofirstsuffix(type, &suffix);
    strcpy(extension,
           suffix && suffix != ps_ && strlen(suffix->name) < 32 ? suffix->name : ".zubpat");
}

// --- The window

static void patcherview_fullscreen(_patcherview* x, void*, long on) {
    if (x->holder)
        object_method(x->holder, "fullscreen"_sym, on);
}

static void patcherview_topmost(_patcherview* x, void*, long on) {
    if (x->holder)
        object_method(x->holder, "topmost"_sym, on);
}

static void* patcherview_savewindow(_patcherview* x, void* binbuf, void* prefix) {
    return x->holder ? object_method(x->holder, "savewindow"_sym, binbuf, prefix) : nullptr;
}

static void patcherview_window(_patcherview* x, void* patcher, long count, atom* atoms) {
    if (x->holder)
        object_method(x->holder, "window"_sym, patcher, count, atoms);
}

static void patcherview_refreshscrollbarmode(_patcherview* x) {
    x->canvas->scrollBarsChanged();
    x->canvas->contentBoundsChanged();
}

static void patcherview_nativewindow(_patcherview* x, void** handle) {
    const juce::ComponentPeer* const peer = x->canvas->getPeer();
    *handle = peer ? peer->getNativeHandle() : nullptr;
}

static void patcherview_select(_patcherview* x) {
    if (x->canvas)
        x->canvas->grabKeyboardFocus();
}

static void* patcherview_hasfocus(_patcherview* x) {
    return (void*)(long)(x->canvas && x->canvas->hasKeyboardFocus(true));
}

static void patcherview_activate(_patcherview* x, long how) {
    const bool active = how != 0;
    if (active == (x->active != 0) || x->freeing)
        return;
    x->active = active;
    atom value;
    atom_setlong(&value, active);
    tell_each<0>(x, [&](void* object) {
        if (object_classname(object) == "active"_sym)
            object_method_typed(object, "int"_sym, 1, &value, nullptr);
    });
}

// --- Attributes

static long set_locked(_patcherview* x, void*, long count, atom* atoms) {
    const bool locked = count > 0 && atom_getlong(atoms);
    if (locked == (x->locked != 0) || (!locked && x->patcher->noedit))
        return 0;
    x->locked = locked;
    const Busy busy(x);
    x->canvas->lockedChanged();
    if (busy.there() && tell_boxes(x, "patcherview_notify_locked"_sym))
        object_attr_touch(x, "bgcolor"_sym);
    return 0;
}

static long set_presentation(_patcherview* x, void*, long count, atom* atoms) {
    const bool on = count > 0 && atom_getlong(atoms);
    if (on == (x->presentation != 0))
        return 0;
    x->presentation = on;
    const Busy busy(x);
    x->canvas->presentationChanged();
    if (busy.there())
        tell_boxes(x, "patcherview_notify_presentation"_sym);
    return 0;
}

static double possible_zoom(double factor) {
    return std::fmin(std::fmax(factor, 0.1), 16); // 0.1 for what is no number
}

static long set_zoomfactor(_patcherview* x, void*, long count, atom* atoms) {
    const double factor = possible_zoom(count > 0 ? atom_getfloat(atoms) : 1);
    if (factor == x->zoomfactor)
        return 0;
    x->zoomfactor = factor;
    x->canvas->zoomTo(factor);
    return 0;
}

static long give_rect(const _rect& rect, long* ac, atom** av) {
    return give_atoms(4, ac, av, [&rect](atom* a) {
        const double values[] = {rect.x, rect.y, rect.width, rect.height};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(a + i, values[i]);
    });
}

static bool take_rect(long count, const atom* atoms, _rect* rect) {
    if (count < 4)
        return false;
    *rect = {atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
             atom_getfloat(atoms + 3)};
    return true;
}

static void size_canvas(_patcherview* x) {
    x->canvas->setSize(juce::roundToInt(x->rect.width), juce::roundToInt(x->rect.height));
}

static long get_rect(_patcherview* x, void*, long* ac, atom** av) {
    return give_rect(content_rect(x), ac, av);
}

static long set_rect(_patcherview* x, void*, long count, atom* atoms) {
    if (!take_rect(count, atoms, &x->rect))
        return KERR_GENERIC;
    x->rect = possible_window(x->rect);
    if (x->holder)
        object_method(x->holder, "setrect"_sym, &x->rect);
    else
        size_canvas(x);
    return 0;
}

static long get_visiblecanvasrect(_patcherview* x, void*, long* ac, atom** av) {
    return give_rect(x->canvas->getVisibleCanvasRect(), ac, av);
}

static long set_visiblecanvasrect(_patcherview* x, void*, long count, atom* atoms) {
    _rect rect;
    if (!take_rect(count, atoms, &rect))
        return KERR_GENERIC;
    x->canvas->showCanvasRect(rect);
    return 0;
}

static long get_bgcolor(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(4, ac, av, [x](atom* a) {
        const _jrgba color = jrgba_from_juce_color(x->canvas->getCurrentBackgroundColour());
        jrgba_to_atoms(&color, a);
    });
}

template <symbol* (*value)(_patcherview*)>
static long get_symbol(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        symbol* const text = x->patcher ? value(x) : nullptr;
        atom_setsym(a, text ? text : ps_);
    });
}

static symbol* title_of(_patcherview* x) {
    return x->title ? x->title : jpatcher_get_windowtitle(x->patcher, nullptr);
}

static symbol* name_of(_patcherview* x) {
    return jpatcher_get_name(x->patcher);
}

static symbol* filename_of(_patcherview* x) {
    return jpatcher_get_filename(x->patcher);
}

static symbol* filepath_of(_patcherview* x) {
    return jpatcher_get_filepath(x->patcher);
}

// A patcher that lies inside the file of another is saved with it.
static symbol* savefilepath_of(_patcherview* x) {
    for (_jpatcher* p = x->patcher; p; p = jpatcher_getparentpatcher(p))
        if (symbol* const path = jpatcher_get_filepath(p); path && path != ps_)
            return path;
    return nullptr;
}

static long set_title(_patcherview* x, void*, long count, atom* atoms) {
    symbol* const title = count > 0 ? atom_getsym(atoms) : ps_;
    x->title = title && title != ps_ ? title : nullptr;
    return 0;
}

static long get_titleoverride(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setlong(a, x->title != nullptr); });
}

static long get_dirty(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        atom_setlong(a, x->patcher ? (long)jpatcher_get_dirty(x->patcher) : 0);
    });
}

static long set_dirty(_patcherview* x, void*, long count, atom* atoms) {
    return jpatcher_set_dirty(x->patcher, count > 0 && atom_getlong(atoms));
}

static long set_scrollbars(_patcherview* x, void* attribute, long count, atom* atoms) {
    const int8_t on = count > 0 && atom_getlong(atoms);
    (((_attr*)attribute)->name == "enablehscroll"_sym ? x->enablehscroll : x->enablevscroll) = on;
    x->canvas->scrollBarsChanged();
    x->canvas->contentBoundsChanged();
    return 0;
}

template <bool horizontal> static long get_hasscroll(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        const PatcherViewport& viewport = x->canvas->getViewport();
        atom_setlong(a, horizontal ? viewport.isHorizontalScrollBarShown()
                                   : viewport.isVerticalScrollBarShown());
    });
}

static long get_selectedboxes(_patcherview* x, void*, long* ac, atom** av) {
    return x->canvas ? x->canvas->getSelectedBoxes(ac, av, 0, 0) : (long)KERR_GENERIC;
}

static long set_selectedboxes(_patcherview* x, void*, long count, atom* atoms) {
    x->canvas->setSelectedBoxes(count, atoms);
    return 0;
}

static long get_selectedlines(_patcherview* x, void*, long* ac, atom** av) {
    return x->canvas ? x->canvas->getSelectedLines(ac, av) : (long)KERR_GENERIC;
}

static long set_selectedlines(_patcherview* x, void*, long count, atom* atoms) {
    x->canvas->setSelectedLines(count, atoms);
    return 0;
}

// The box whose text is typed, else the selected ones.
static long get_fonttarget(_patcherview* x, void* attribute, long* ac, atom** av) {
    if (!x->editbox)
        return get_selectedboxes(x, attribute, ac, av);
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, x->editbox); });
}

// Objects that are forgotten when they go.
template <object* _patcherview::*field>
static long set_listener(_patcherview* x, void*, long count, atom* atoms) {
    auto* const next = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (next == x->*field)
        return 0;
    if (x->*field)
        object_detach_byptr(x, x->*field);
    x->*field = next;
    if (next)
        object_attach_byptr_register(x, next, "nobox"_sym);
    return 0;
}

static long get_nextview(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        _linklist* const views = x->patcher ? x->patcher->views : nullptr;
        const long index = views ? linklist_objptr2index(views, x) : -1;
        atom_setobj(a, index < 0 ? nullptr : linklist_getindex(views, index + 1));
    });
}

static long get_enabletransparentbg(_patcherview* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        atom_setlong(a, x->patcher ? x->patcher->enabletransparentbgwithtitlebar : 0);
    });
}

static void add_attributes(zubclass* c) {
    constexpr long fixed = ATTR_FLAG_NOSET, user = ATTR_FLAG_USER_NOSET;
#define FIELD(name) offsetof(_patcherview, name)
    const attributerow rows[] = {
        {.name = "patcher", .type = "object", .flags = fixed, .offset = FIELD(patcher)},
        {.name = "owner",
         .type = "object",
         .flags = user,
         .offset = FIELD(owner),
         .set = set_listener<&_patcherview::owner>},
        {.name = "topview", .type = "object", .flags = user, .offset = FIELD(topview)},
        {.name = "nextview", .type = "object", .flags = fixed, .get = get_nextview},
        {.name = "title", .type = "symbol", .get = get_symbol<title_of>, .set = set_title},
        {.name = "titleoverride", .type = "char", .flags = fixed, .get = get_titleoverride},
        {.name = "name", .type = "symbol", .flags = fixed, .get = get_symbol<name_of>},
        {.name = "filename", .type = "symbol", .flags = fixed, .get = get_symbol<filename_of>},
        {.name = "filepath", .type = "symbol", .flags = fixed, .get = get_symbol<filepath_of>},
        {.name = "savefilepath",
         .type = "symbol",
         .flags = fixed,
         .get = get_symbol<savefilepath_of>},
        {.name = "dirty", .type = "char", .get = get_dirty, .set = set_dirty},
        {.name = "bgcolor", .type = "float64", .flags = fixed, .get = get_bgcolor},
        {.name = "enabletransparentbgwithtitlebar",
         .type = "char",
         .flags = fixed,
         .get = get_enabletransparentbg},
        {.name = "locked", .type = "char", .offset = FIELD(locked), .set = set_locked},
        {.name = "presentation",
         .type = "char",
         .offset = FIELD(presentation),
         .set = set_presentation},
        {.name = "active", .type = "char", .flags = fixed, .offset = FIELD(active)},
        {.name = "zoomfactor",
         .type = "float64",
         .offset = FIELD(zoomfactor),
         .set = set_zoomfactor},
        {.name = "unlockedinteraction", .type = "char", .offset = FIELD(unlockedinteraction)},
        {.name = "autolockunselected", .type = "char", .offset = FIELD(autolockunselected)},
        {.name = "gridsnap", .type = "char", .offset = FIELD(gridsnap)},
        {.name = "overridelockedcommandenable",
         .type = "char",
         .offset = FIELD(overridelockedcommandenable)},
        {.name = "selectedboxes",
         .type = "atom",
         .get = get_selectedboxes,
         .set = set_selectedboxes},
        {.name = "selectedlines",
         .type = "atom",
         .get = get_selectedlines,
         .set = set_selectedlines},
        {.name = "editbox", .type = "object", .flags = fixed, .offset = FIELD(editbox)},
        {.name = "fonttarget", .type = "atom", .flags = fixed, .get = get_fonttarget},
        {.name = "visible", .type = "char", .offset = FIELD(visible), .set = set_visible},
        {.name = "rect", .type = "float64", .get = get_rect, .set = set_rect},
        {.name = "windowrect", .type = "float64", .get = get_rect, .set = set_rect},
        {.name = "visiblecanvasrect",
         .type = "float64",
         .get = get_visiblecanvasrect,
         .set = set_visiblecanvasrect},
        {.name = "minimumviewspan", .type = "float64", .offset = FIELD(minimumviewspan), .size = 4},
        {.name = "enablehscroll",
         .type = "char",
         .offset = FIELD(enablehscroll),
         .set = set_scrollbars},
        {.name = "enablevscroll",
         .type = "char",
         .offset = FIELD(enablevscroll),
         .set = set_scrollbars},
        {.name = "hashorizscroll", .type = "char", .flags = fixed, .get = get_hasscroll<true>},
        {.name = "hasvertscroll", .type = "char", .flags = fixed, .get = get_hasscroll<false>},
        {.name = "viewownswindow", .type = "char", .flags = fixed, .offset = FIELD(ownswindow)},
        {.name = "listwindow", .type = "char", .offset = FIELD(listwindow)},
        {.name = "toolbarid", .type = "symbol", .offset = FIELD(toolbarid)},
        {.name = "captionowner",
         .type = "object",
         .flags = user,
         .offset = FIELD(captionowner),
         .set = set_listener<&_patcherview::captionowner>},
        {.name = "findmaster",
         .type = "object",
         .flags = user,
         .offset = FIELD(findmaster),
         .set = set_listener<&_patcherview::findmaster>},
    };
#undef FIELD
    for (const attributerow& row : rows)
        class_addrow(c, row);
}

// --- Life

static void use_holder(_patcherview* x, void* holder) {
    x->holder = (object*)holder;
    if (holder)
        object_attach_byptr_register(x, holder, "nobox"_sym);
}

static void make_holder(_patcherview* x, long count, atom* atoms) {
    atom arguments[2];
    atom_setobj(arguments, x);
    if (count > 0 && atoms->type == ATYPE_SYM) {
        if (atoms->value.as_sym == ps_)
            return;
        void* const given = count > 1 ? atom_getobj(atoms + 1) : nullptr;
        if (atoms->value.as_sym == "jwind"_sym && given) {
            use_holder(x, given); // another view owns it
            return;
        }
        atom_setobj(arguments + 1, given);
        use_holder(x, object_new_typed("nobox"_sym, atoms->value.as_sym, 2, arguments));
    } else {
        if (count > 0)
            object_attr_setobj(x, "owner"_sym, atom_getobj(atoms));
        use_holder(x, object_new_typed("nobox"_sym, "jwind"_sym, 1, arguments));
    }
    x->ownswindow = x->holder != nullptr;
}

static void* patcherview_new(symbol*, long count, atom* atoms) {
    auto* const patcher = count > 0 ? (_jpatcher*)atom_getobj(atoms) : nullptr;
    if (!jpatcher_is_patcher(patcher))
        return nullptr;
    auto* const x = (_patcherview*)object_alloc(s_view_class);
    if (!x)
        return nullptr;
    x->patcher = patcher;
    x->topview = &x->header;
    x->rect = possible_window(patcher->defrect);
    x->zoomfactor = possible_zoom(patcher->zoomfactor);
    x->toolbarid = patcher->toolbarid;
    x->listwindow = 1;
    x->gridsnap = patcher->gridsnaponopen != 0;
    x->enablehscroll = patcher->enablehscroll;
    x->enablevscroll = patcher->enablevscroll;
    x->locked = patcher->noedit || patcher->askedlocked;
    x->presentation = patcher->presentation || patcher->openinpresentation;
    jpatcher_linkview(patcher, x);
    object_attach_byptr_register(patcher, x, "nobox"_sym);
    x->canvas = new PatcherComponent(x);
    size_canvas(x);
    jboxgroup_attach_patcherview(x);
    make_holder(x, count - 1, atoms + 1);
    return tell_boxes(x, "newpatcherview"_sym) ? x : nullptr;
}

static void leave_patcher(_patcherview* x) {
    _jpatcher* const patcher = x->patcher;
    jpatcher_unlinkview(patcher, x);
    if (x->ownswindow && !patcher->freeing && !linklist_getsize(patcher->views)) {
        // The next view begins where the last one ended.
        patcher->defrect = content_rect(x);
        patcher->zoomfactor = x->zoomfactor;
        patcher->presentation = x->presentation;
        patcher->askedlocked = x->locked;
    }
    object* const holder = std::exchange(x->holder, nullptr);
    if (holder)
        object_detach_byptr(x, holder);
    if (holder && x->ownswindow)
        object_method(holder, "invis"_sym);
    delete std::exchange(x->canvas, nullptr);
    if (holder && x->ownswindow && x->busy) // the window may be what called
        defer_low(holder, (method)object_free, nullptr, 0, nullptr);
    else if (holder && x->ownswindow)
        object_free(holder);
    for (object* heard : {x->owner, x->captionowner, x->findmaster})
        if (heard)
            object_detach_byptr(x, heard);
    object_detach_byptr(patcher, x);
    x->patcher = nullptr;
}

// The boxes hear everything while the view still follows the patcher, which one of them may free.
static void say_goodbye(_patcherview* x) {
    patcherview_activate(x, 0);
    x->freeing = 1;
    if (x->canvas)
        x->canvas->setFocusBox(nullptr);
    if (x->visible)
        object_attr_setchar(x, "visible"_sym, 0);
    if (x->patcher)
        tell_boxes(x, "freepatcherview"_sym);
    if (x->patcher)
        leave_patcher(x);
}

static void patcherview_free(_patcherview* x) {
    if (x->patcher)
        say_goodbye(x);
}

void patcherview_initclass() {
    if (s_view_class)
        return;
    zubclass* const c = class_new("patcherview", (method)patcherview_new, (method)patcherview_free,
                                  sizeof(_patcherview), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(_patcherview, obex));
    add_attributes(c);
    const struct {
        const char* name;
        method function;
        int type = ATYPE_CANT;
    } messages[] = {
        {"patchernotify", (method)patcherview_patchernotify, ATYPE_GIMME},
        {"boxnotify", (method)patcherview_boxnotify, ATYPE_GIMME},
        {"linenotify", (method)patcherview_linenotify, ATYPE_GIMME},
        {"notify", (method)patcherview_notify},
        {"vis", (method)patcherview_vis},
        {"ownervis", (method)patcherview_ownervis},
        {"hidewindow", (method)patcherview_hidewindow},
        {"close", (method)patcherview_close},
        {"wclose", (method)patcherview_wclose},
        {"okclose", (method)patcherview_okclose},
        {"forbidclose", (method)patcherview_forbidclose},
        {"saveto", (method)patcherview_saveto},
        {"getdeftype", (method)patcherview_getdeftype},
        {"gettypelist", (method)patcherview_gettypelist},
        {"getdefext", (method)patcherview_getdefext},
        {"getcomponent", (method)patcherview_getcomponent},
        {"getframecomponent", (method)patcherview_getframecomponent},
        {"getframecomponent_nosearch", (method)patcherview_getframecomponent},
        {"patchercomponent", (method)patcherview_patchercomponent},
        {"patchercontentcomponent", (method)patcherview_patchercontentcomponent},
        {"boxcomponent", (method)patcherview_boxcomponent},
        {"rootpatcherview", (method)patcherview_rootpatcherview},
        {"currenttabpatcherview", (method)patcherview_rootpatcherview},
        {"getholder", (method)patcherview_getholder},
        {"getwind", (method)patcherview_getwind},
        {"getassoc", (method)patcherview_getassoc},
        {"canvastoscreen", (method)patcherview_canvastoscreen},
        {"screentocanvas", (method)patcherview_screentocanvas},
        {"getvisiblecanvasrect", (method)patcherview_getvisiblecanvasrect},
        {"visiblecanvasrectnotify", (method)patcherview_visiblecanvasrectnotify},
        {"scrollviewtoshow", (method)patcherview_scrollviewtoshow},
        {"scrollto", (method)patcherview_scrollto},
        {"moveifoffdisplay", (method)patcherview_moveifoffdisplay},
        {"fullscreen", (method)patcherview_fullscreen},
        {"topmost", (method)patcherview_topmost},
        {"savewindow", (method)patcherview_savewindow},
        {"window", (method)patcherview_window},
        {"select", (method)patcherview_select},
        {"hasfocus", (method)patcherview_hasfocus},
        {"activate", (method)patcherview_activate},
        {"refreshscrollbarmode", (method)patcherview_refreshscrollbarmode},
        {"nativewindow", (method)patcherview_nativewindow},
    };
    for (const auto& m : messages)
        class_addmethod(c, m.function, m.name, m.type, 0);
    class_register("nobox"_sym, c);
    s_view_class = c;
}

// --- Functions

t_jgraphics* patcherview_get_jgraphics(void* view) {
    return view ? ((_patcherview*)view)->graphics : nullptr;
}

void patcherview_set_jgraphics(void* view, t_jgraphics* g) {
    if (view)
        ((_patcherview*)view)->graphics = g;
}

long patcherview_isboxselected(void* view, void* box) {
    const auto* x = (_patcherview*)view;
    const BoxComponent* const component =
        x && x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr;
    return component && component->isSelected();
}

long jbox_is_selected_in_view(_jbox* box, void* view) {
    return view && !((_patcherview*)view)->locked && patcherview_isboxselected(view, box);
}

static void add_to_selection(SelectedComponentSet& selection,
                             const juce::Array<SelectableComponent*>& more) {
    juce::Array<SelectableComponent*> all = selection.getItemArray();
    all.addArray(more);
    selection.setSelectedComponents(all);
}

void patcherview_addboxestoselection(void* view, long count, atom* atoms) {
    auto* const x = (_patcherview*)view;
    juce::Array<SelectableComponent*> more;
    for (long i = 0; i < count; ++i)
        if (BoxComponent* c =
                x->canvas->boxComponentFromBox(jpatcher_boxfromatom(x->patcher, atoms + i)))
            if (c->isVisible())
                more.add(c);
    add_to_selection(x->canvas->getBoxSelection(), more);
}

void patcherview_addlinestoselection(void* view, long count, atom* atoms) {
    auto* const x = (_patcherview*)view;
    long selected = 0;
    atom* all = nullptr;
    if (x->canvas->getSelectedLines(&selected, &all))
        return;
    std::vector<atom> lines(all, all + selected);
    lines.insert(lines.end(), atoms, atoms + count);
    if (all)
        sysmem_freeptr(all);
    x->canvas->setSelectedLines((long)lines.size(), lines.data());
}

void patcherview_deselectall(void* view) {
    if (!view)
        return;
    PatcherComponent* const canvas = ((_patcherview*)view)->canvas;
    canvas->getBoxSelection().deselectAll();
    canvas->getLineSelection().deselectAll();
}

void patcherview_getsaverect(void* view, _rect* rect) {
    if (view && rect)
        *rect = content_rect((_patcherview*)view);
}

void patcherview_get_zoomtable(void*, long* count, const long** percents) {
    static const long steps[] = {25, 50, 75, 100, 125, 150, 200, 300, 400};
    *count = sizeof(steps) / sizeof(*steps);
    *percents = steps;
}

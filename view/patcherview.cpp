/*
 * Implements the view of a patcher as an object that is driven by messages from patchers, boxes
 * and windows. patcherview_new ties the view to its patcher and makes the canvas, then a holder
 * where one is wanted; say_goodbye and leave_patcher take this apart in turn, also when the
 * patcher goes first. Much of what is sent from here can run code that frees the view. A Busy is
 * therefore held across such calls and asked before the view is touched again, and patcherview_end
 * puts off freeing the memory while the view is busy.
 */
#include "view/patcherview.h"

#include "files/types/filetype.h"
#include "graphics/windowrect.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/watch.h"
#include "parameters/mapping.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "patcher/keptpatcher.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/parts.h"
#include "patcher/views/patchertoolbars.h"
#include "ui/console/zubwindow.h"
#include "ui/inspector/inspectorcontroller.h"
#include "ui/windows/jwind.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/boxmenulists.h"
#include "view/canvas/dropring.h"
#include "view/commands/viewcommands.h"
#include "view/frame/ErrorBar.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/frame/besidepanel.h"
#include "view/frame/find.h"
#include "view/frame/sidebarcontroller.h"
#include "view/frame/tabmenu.h"
#include "view/inhost.h"
#include "view/keptwindows.h"
#include "view/patcherview_attributes.h"
#include "view/tellboxes.h"
#include "view/typing/editmessages.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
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

#include <cstddef>
#include <cstring>
#include <utility>
#include <vector>

// Set at the end of patcherview_initclass, where it also marks that the class exists.
// patcherview_new allocates from it.
static zubclass* s_view_class;

// --- Visible or not

long patcherview_setvisible(_patcherview* x, void*, long count, atom* atoms) {
    // Without arguments the view becomes invisible.
    const bool visible = count > 0 && atom_getlong(atoms);
    // A repeated value must stop here, or visibleviews of the patcher would count this view twice.
    // A view that has lost its patcher can still be hidden, but not shown.
    if (visible == (x->visible != 0) || (visible && !x->patcher))
        return 0;
    // Comes before the flag is set, so the boxes are up to date when the view begins to count as
    // visible.
    if (visible)
        jpatcher_update_boxes_before_vis(x->patcher);
    x->visible = visible;
    if (x->patcher)
        x->patcher->visibleviews += visible ? 1 : -1;
    // Comes after the count went up, so the patcher already has a visible view when it redraws
    // what was pending.
    if (visible)
        jpatcher_redrawpendingnow(x->patcher);
    if (x->canvas) {
        const Busy busy(x);
        // Views in boxes follow this one. Their boxes may free it, hence the question afterwards.
        show_containedviews(x, visible);
        if (!busy.there())
            return 0;
    }
    // A view in a box has no window of its own that could be attached.
    if (!x->box)
        (visible ? zubwindow_attach : zubwindow_detach)(x);
    if (x->frame)
        x->frame->windowIsVisible(visible);
    symbol* const message = visible ? "patcherview_vis"_sym : "patcherview_invis"_sym;
    // The boxes hear it first. The owner hears it only if the view outlived that.
    if (x->patcher && tell_boxes(x, message) && x->owner)
        object_method(x->owner, message, x);
    return 0;
}

static void patcherview_vis(_patcherview* x) {
    const Busy busy(x);
    jpatcher_update_boxes_before_vis(x->patcher);
    // Showing the window may free the view, so the attribute is set only when it is still there.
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

// The window of the display server goes, and another one comes for the same window: boxes that have
// something in it hear of it, also those of patchers in boxes.
static void tell_allboxes(_patcherview* x, symbol* message) {
    // What isn't visible has told its boxes so already, and they need not hear it again.
    if (!x->visible || !x->canvas)
        return;
    const Busy busy(x);
    // False means that the view went while its boxes were told.
    if (!tell_boxes(x, message))
        return;
    for (_jbox* const box : x->canvas->getBoxesWithViews()) {
        auto* const inner = (_patcherview*)jboxview_find_containedview(box, x);
        if (inner)
            tell_allboxes(inner, message);
        // Something in the inner patcher may have freed this view, and with it the canvas.
        if (!busy.there())
            return;
    }
}

static void patcherview_recreate_invis(_patcherview* x) {
    tell_allboxes(x, "patcherview_invis"_sym);
}

static void patcherview_recreate_vis(_patcherview* x) {
    tell_allboxes(x, "patcherview_vis"_sym);
}

static void patcherview_fullscreenchanged(_patcherview* x, long on) {
    if (x->frame)
        x->frame->setFillsScreen(on != 0);
}

static void patcherview_ownervis(_patcherview* x, void* owner) {
    // The owner comes first, because becoming visible sends "patcherview_vis" to it.
    object_attr_setobj(x, "owner"_sym, owner);
    patcherview_vis(x);
}

// --- What the patcher tells

static void leave_patcher(_patcherview* x);
static void say_goodbye(_patcherview* x);

static int8_t program_snaps() {
    // The setting is a long that the symbol points to. Until somebody has put it there, it counts
    // as off.
    const auto* const on = (const long*)"g_zub_snaptogrid"_sym->thing;
    return on && *on;
}

void patcherview_end(_patcherview* x) {
    if (x->busy) { // who called still looks at the view
        // The canvas, the frame and the tie to the patcher go at once; the memory stays until the
        // caller is done. When object_free runs later, patcherview_free finds no patcher and does
        // nothing more.
        say_goodbye(x);
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else {
        object_free(x);
    }
}

// In a box, the box decides instead of the patcher.
static void read_scrollbars(_patcherview* x) {
    // The box is asked by the name of the attribute, while the patcher's own value is read from
    // its field. This must run again once x->box is set.
    const auto enabled = [x](symbol* name, int8_t own) {
        return x->box ? object_attr_getchar(x->box, name) : own;
    };
    x->enablehscroll = enabled("enablehscroll"_sym, x->patcher->enablehscroll);
    x->enablevscroll = enabled("enablevscroll"_sym, x->patcher->enablevscroll);
}

// Documents have those of patchers, unless they ask for others. Windows that are made of patchers
// can't be edited, and come from no file.
static symbol* toolbars_of(_jpatcher* patcher) {
    const symbol* const file = jpatcher_get_filepath(patcher);
    // A patcher that can't be edited still counts as a document when it has a file.
    const bool document = !patcher->noedit || (file && *file->name);
    symbol* const id = peek_record<patchertoolbars>(patcher).toolbarid;
    // An id that the patcher names itself wins. "patcher" is filled in only for a document whose
    // id is ps_.
    return id == ps_ && document ? "patcher"_sym : id;
}

// Users can send these notices, too, as patchers pass messages on to their views. But only code can
// name a patcher, a box or a cord in them.
static bool names_object(long count, const atom* atoms) {
    // The first atom says what happened and the second names the object. A typed "free" with
    // nothing after it has a count of 1 and is ignored, so it can't close the view.
    return count > 1 && atom_getobj(atoms + 1);
}

static void patcherview_patchernotify(_patcherview* x, symbol*, long count, atom* atoms) {
    if (!names_object(count, atoms))
        return;
    symbol* const what = atom_getsym(atoms);
    if (what == "free"_sym) { // a moment later its boxes and cords are gone
        // With freeing set, say_goodbye is still running further up, and a box it told has freed
        // the patcher. Only the tie is cut here; say_goodbye then finds no patcher and skips that
        // step.
        if (x->freeing)
            leave_patcher(x);
        else
            patcherview_end(x);
        return;
    }
    // Stands below the test for "free", which must be heard even while the view is going.
    if (x->freeing)
        return;
    if (what == "vis"_sym) {
        // A view in a box or in a borrowed window doesn't open anything.
        if (x->ownswindow)
            patcherview_vis(x);
        return;
    }
    const Busy busy(x);
    if (what == "enablehscroll"_sym || what == "enablevscroll"_sym)
        read_scrollbars(x);
    else if (what == "toolbarid"_sym)
        x->toolbarid = toolbars_of(x->patcher);
    else if (what == "snaptogrid"_sym && x->programsnap != program_snaps()) // or the grid changed
        x->gridsnap = x->programsnap = program_snaps();
    if (what == "obtrusiveerror"_sym && x->frame)
        ErrorBar::update(x);
    // The steps above may have run code that closes the view.
    if (!busy.there())
        return;
    if (x->canvas)
        x->canvas->patchernotify(what);
    if (x->frame && what == "toolbarid"_sym)
        x->frame->refreshToolbars();
    else if (what == "outputmuted"_sym) // a button shows it
        patcherview_invalidatetoolbar(x);
    else if (x->frame && what == "tabschanged"_sym)
        x->frame->updateTabsLater();
    // The view has attributes of its own for these, and whoever watches the view hears of them by
    // the touch. Four notices lead to the same "bgcolor".
    if (what == "redraw"_sym || what == "bgcolor"_sym || what == "locked_bgcolor"_sym ||
        what == "bglocked"_sym)
        object_attr_touch(x, "bgcolor"_sym);
    else if (what == "title"_sym || what == "filepath"_sym || what == "dirty"_sym)
        object_attr_touch(x, what);
    else if (what == "imbed"_sym) // it has a box now, which may name it and colour it
        for (symbol* const attribute : {"title"_sym, "bgcolor"_sym, "dirty"_sym})
            object_attr_touch(x, attribute);
}

// A box that was made while the view is open hears what the others heard when it was opened.
static void greet(_patcherview* x, _jbox* box) {
    const KeptPatcher kept(x->patcher); // the box's constructor isn't over
    const Busy busy(x);
    // Boxes that show a patcher get this before the two messages that go to the others as well.
    if (x->canvas->boxComponentFromBox(box)->doesDisplayPatcherView())
        object_method(box, "internalnewpatcherview"_sym, x);
    for (symbol* const message : {"newpatcherview"_sym, "patcherview_vis"_sym}) {
        // Asked anew before both messages, because the first one may delete the box, hide the view
        // or close it. Being visible matters only for the second.
        if (!busy.there() || !x->canvas->boxComponentFromBox(box) ||
            (message == "patcherview_vis"_sym && !x->visible))
            return;
        // A box without such a method is passed over.
        if (const method hear = zgetfn(box, message))
            hear(box, x);
    }
}

static void patcherview_boxnotify(_patcherview* x, symbol*, long count, atom* atoms) {
    if (!x->canvas || !names_object(count, atoms))
        return;
    symbol* const what = atom_getsym(atoms);
    auto* const box = (_jbox*)atom_getobj(atoms + 1);
    // These changes can alter what a search finds or how it is listed.
    for (symbol* const change : {"free"_sym, "newobject"_sym, "hidden"_sym, "presentation"_sym,
                                 "varname_set"_sym, "varname_unset"_sym})
        if (what == change)
            find_updatelater(x);
    x->canvas->boxnotify(what, box); // whoever hears of it may free the view
    // Comes after the canvas has heard of the box: greet uses the component of the box without
    // asking whether there is one.
    if (what == "newobject"_sym && !x->freeing)
        greet(x, box);
}

static void patcherview_linenotify(_patcherview* x, symbol*, long count, atom* atoms) {
    if (!x->canvas || !names_object(count, atoms))
        return;
    symbol* const what = atom_getsym(atoms);
    x->canvas->linenotify(what, (_jpatchline*)atom_getobj(atoms + 1));
    // Whoever is attached to the view hears of cords from it and need not watch the patcher.
    if (what == "lineconnected"_sym || what == "linedisconnected"_sym)
        object_notify(x, what, atom_getobj(atoms + 1));
}

static void patcherview_notify(_patcherview* x, symbol*, symbol* message, void* sender,
                               void* data) {
    // The number is carried in the pointer itself.
    if (message == "zubwindow_updated"_sym && x->frame)
        x->frame->setConsoleNews((int)(long)data);
    if (message != "free"_sym)
        return;
    // The sender is about to go, so the pointers are cleared without detaching from it.
    for (object** kept : {&x->owner, &x->captionowner, &x->findmaster})
        if (*kept == sender) {
            *kept = nullptr;
            if (kept == &x->findmaster && x->canvas)
                find_forgetmaster(x, (object*)sender);
        }
    if (x->holder == sender) {
        // The window went before the view. Both fields are cleared together, so leave_patcher
        // won't hide or free it again, and ownswindow keeps meaning that there is a holder.
        x->holder = nullptr;
        x->ownswindow = 0;
        object_attr_setchar(x, "visible"_sym, 0);
    }
}

// --- Components and relatives

static void patcherview_getcomponent(_patcherview* x, juce::Component** component) {
    *component = x->frame ? (juce::Component*)x->frame : x->canvas;
}

static void patcherview_getframecomponent_nosearch(_patcherview* x, juce::Component** component) {
    *component = x->frame;
}

// Its own frame, else the nearest one around it, or null.
static void patcherview_getframecomponent(_patcherview* x, juce::Component** component) {
    *component = x->frame;
    // The search goes from near to far: the view's own frame, then the one whose component
    // encloses the canvas, then that of the root view.
    if (x->frame)
        return;
    const auto* const around =
        x->canvas ? x->canvas->findParentComponentOfClass<PatcherFrameComponent>() : nullptr;
    *component = around ? around->getView()->frame : nullptr;
    // The canvas may not lie inside a frame's component, or there may be none. The root is then
    // the last resort.
    auto* const root = (_patcherview*)patcherview_getrootview(x);
    if (!*component && root != x)
        *component = root->frame;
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

// Below 0 nobody knows how far it is.
static void patcherview_startprogress(_patcherview* x, void* box, long percent) {
    // 50 becomes 0.5. A number below 0 stays below 0, and so keeps its meaning.
    if (BoxComponent* const shown = x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr)
        shown->showProgress((double)percent / 100);
}

static void patcherview_stopprogress(_patcherview* x, void* box) {
    if (BoxComponent* const shown = x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr)
        shown->hideProgress();
}

// The box component owns it from then on. Without one, the caller keeps it.
static void contain(void* view, void* box, void* component, bool scaled) {
    // Stays null if the view, the component or the box is missing, and then nothing changes hands.
    BoxComponent* holder = nullptr;
    if (view && component)
        patcherview_boxcomponent((_patcherview*)view, box, &holder);
    if (holder)
        holder->setContainedComponent((juce::Component*)component, scaled);
}

void patcherview_setcontainedcomponent(void* view, void* box, void* component) {
    contain(view, box, component, true);
}

static void patcherview_setcontainedcomponentnotransform(void* x, void* box, void* component) {
    contain(x, box, component, false);
}

static void patcherview_getcontainedcomponent(_patcherview* x, void* box, void** component) {
    BoxComponent* holder;
    // Sets holder in either case, so it needs no value before.
    patcherview_boxcomponent(x, box, &holder);
    *component = holder ? holder->getContainedComponent() : nullptr;
}

static void patcherview_rootpatcherview(_patcherview* x, void** view) {
    *view = patcherview_getrootview(x);
}

static void patcherview_currenttabpatcherview(_patcherview* x, void** view) {
    // With tabs this is the one in front. A root without a frame stands for itself.
    _patcherview* const root = patcherview_getrootview(x);
    *view = root->frame ? root->frame->getActivePatcherview() : root;
}

// --- The sidebar

static void patcherview_opendrawerwithpatcherview(_patcherview* x, _patcherview* page) {
    _patcherview* const root = patcherview_getrootview(x);
    // The root is the window's own view and can't be a page beside itself.
    if (root->frame && page && page != root)
        root->frame->openSidebar(page);
}

// Nobody could make the page.
static void patcherview_deactivatedrawerview(_patcherview* x, void*) {
    _patcherview* const root = patcherview_getrootview(x);
    if (root->frame)
        root->frame->closeSidebar();
}

// A page moved into a window of its own: it isn't shown twice.
static void patcherview_setdocwindowview(_patcherview* x, _patcherview* view) {
    _patcherview* const root = patcherview_getrootview(x);
    const _patcherview* const page = root->frame ? root->frame->getSidebarPage() : nullptr;
    // Another view of the same patcher counts as the same page.
    if (page && view && (page == view || page->patcher == view->patcher))
        root->frame->closeSidebar();
}

// In the search page of the sidebar, which opens.
static void patcherview_searcheverywhere(_patcherview* x, const char* text) {
    const _patcherview* const root = patcherview_getrootview(x);
    if (!root->drawer || !root->frame)
        return;
    // Opens the page, so it must come before getSidebarPage, which would otherwise give the page
    // that was open before, or none.
    drawercontroller_search(root->drawer);
    if (const _patcherview* const page = root->frame->getSidebarPage(); page && page->owner)
        object_method(page->owner, "search"_sym, text);
}

// The view of the sidebar's console, which opens, or null.
static void* patcherview_keepopenzubsidebar(_patcherview* x) {
    _patcherview* const root = patcherview_getrootview(x);
    // The drawer is made right after the frame and goes before it. Where there is a drawer, the
    // frame needs no test.
    if (!root->drawer)
        return nullptr;
    // The click is left out when the console already shows. The name alone doesn't prove that, as
    // the sidebar may be closed, so the page is asked for, too.
    if (object_attr_getsym(root->drawer, "activeviewname"_sym) != sidebar_tabname(CONSOLE_TAB) ||
        !root->frame->getSidebarPage())
        drawercontroller_clicked(root->drawer, sidebar_tabname(CONSOLE_TAB));
    // Asked again, because the click may not have led to the console. The caller gets null then,
    // not a page of another kind.
    return object_attr_getsym(root->drawer, "activeviewname"_sym) == sidebar_tabname(CONSOLE_TAB)
               ? root->frame->getSidebarPage()
               : nullptr;
}

// Both a command and a message without arguments.
static void patcherview_closesidebar(_patcherview* x) {
    _patcherview* const root = patcherview_getrootview(x);
    if (root->frame)
        root->frame->closeSidebar();
}

static void patcherview_getdrawerwidth(_patcherview* x, long* width) {
    const _patcherview* const root = patcherview_getrootview(x);
    *width = root->frame ? root->frame->getDrawerWidth() : 0;
}

static void* patcherview_getholder(_patcherview* x, void** holder) {
    // For a view in a box, the box itself is the holder. The answer is returned and also stored,
    // if the caller gave a place for it.
    void* const found = x->box ? &x->box->header : x->holder;
    if (holder)
        *holder = found;
    return found;
}

static void* patcherview_getwind(_patcherview* x) {
    // Climbs from view to view to the outermost one, whose holder is the window. For a view that
    // isn't in a box, around is null and the loop ends at once.
    while (x->around)
        x = x->around;
    return x->holder;
}

static void* patcherview_getassoc(_patcherview* x) {
    return x;
}

// --- Geometry

static void patcherview_canvastoscreen(_patcherview* x, long* sx, long* sy, double cx, double cy) {
    // Without a canvas the caller's variables keep what they held, here and in the way back below.
    if (!x->canvas)
        return;
    const juce::Point<int> point = x->canvas->canvasToScreen(cx, cy);
    *sx = point.x;
    *sy = point.y;
}

static void patcherview_screentocanvas(_patcherview* x, long sx, long sy, double* cx, double* cy) {
    if (!x->canvas)
        return;
    const juce::Point<double> point = x->canvas->screenToCanvas((int)sx, (int)sy);
    *cx = point.x;
    *cy = point.y;
}

static void patcherview_getvisiblecanvasrect(_patcherview* x, _rect* rect) {
    *rect = x->canvas ? x->canvas->getVisibleCanvasRect() : _rect{};
}

static void patcherview_visiblecanvasrectnotify(_patcherview* x) {
    // A view that is being taken apart no longer reports its scrolling.
    if (x->canvas && !x->freeing)
        object_attr_touch(x, "visiblecanvasrect"_sym);
}

static void patcherview_scrollviewtoshow(_patcherview* x, const _rect* rect, long animate) {
    if (x->canvas)
        x->canvas->scrollToShow(*rect, animate != 0);
}

static void patcherview_scrollto(_patcherview* x, long left, long top) {
    if (x->canvas)
        x->canvas->scrollTo((double)left, (double)top, false);
}

// A selection names the boxes by themselves: then nothing else of them is looked at.
static BoxComponent* component_from_atom(const _patcherview* x, const atom* box) {
    BoxComponent* const itself = x->canvas->boxComponentFromBox(atom_getobj(box));
    return itself ? itself : x->canvas->boxComponentFromBox(jpatcher_boxfromatom(x->patcher, box));
}

// Marks boxes, and may scroll to them. The marks fade by themselves unless they are to be kept.
static void* patcherview_tinge(_patcherview* x, long count, atom* atoms, const char*, long scroll,
                               long, long keep) {
    std::vector<BoxComponent*> found;
    juce::Rectangle<double> area;
    // Without a canvas the loop doesn't run, found stays empty, and the function returns before
    // the canvas is used.
    for (long i = 0; x->canvas && i < count; ++i) {
        BoxComponent* const component = component_from_atom(x, atoms + i);
        if (!component || !component->isVisible())
            continue;
        double left, top, width, height;
        component->getBoundsCanvasRelative(left, top, width, height);
        // The union with an empty rectangle is the other one, so the area starts with the first
        // box that is seen.
        area = area.getUnion({left, top, width, height});
        found.push_back(component);
    }
    if (found.empty())
        return nullptr;
    // Scrolls to the area around the boxes together, not to one of them.
    if (scroll)
        x->canvas->scrollToShow({area.getX(), area.getY(), area.getWidth(), area.getHeight()},
                                true);
    // The number of the marks travels as a pointer. "fadetinge" takes it back, and null means that
    // nothing was marked.
    return (void*)x->canvas->getTinges().add(found, keep != 0);
}

static void patcherview_fadetinge(_patcherview* x, void* tinge, long milliseconds) {
    if (x->canvas)
        x->canvas->getTinges().fade((long)tinge, (int)milliseconds);
}

static void patcherview_moveifoffdisplay(_patcherview* x) {
    if (x->holder)
        object_method(x->holder, "moveifoffdisplay"_sym);
}

// --- Closing and saving

static bool shown_elsewhere(const _patcherview* x, bool in_one_that_stays = false) {
    // Looks for another view of the same patcher that owns a window. With in_one_that_stays,
    // windows that have agreed to close don't count. When two windows on one patcher close
    // together, the first sees the second and needn't ask; the second finds that the first has
    // agreed, and so counts as the last one.
    for (const linklistelem* e = x->patcher->views ? x->patcher->views->head : nullptr; e;
         e = e->next)
        if (const auto* const other = (const _patcherview*)e->thing;
            other && other != x && other->ownswindow &&
            !(in_one_that_stays && jwind_agreedtoclose(other->holder)))
            return true;
    return false;
}

// What the patcher around it, or another window, still shows is not lost.
static void patcherview_okclose(_patcherview* x, char*, short* answer) {
    const Busy busy(x);
    // What is being typed goes into the patcher before the question is settled.
    if (x->canvas)
        x->canvas->endEdit();
    if (!busy.there())
        return;
    // A subpatcher without a path of its own belongs to the one around it. In the remaining cases
    // the answer stays as the caller set it.
    const bool inside = jpatcher_getparentpatcher(x->patcher) && !x->patcher->path;
    if (inside || shown_elsewhere(x, true))
        *answer = 3;
}

int8_t g_zub_nopclose;

static void* patcherview_forbidclose(_patcherview* x) {
    // Holds back the last window of a patcher that has no parent, unless the program is quitting.
    // Otherwise the patcher decides. An answer that isn't null forbids closing.
    const bool stays = g_zub_nopclose && x->ownswindow && !shown_elsewhere(x) &&
                       !jpatcher_getparentpatcher(x->patcher) &&
                       !object_attr_getchar("zub"_sym->thing, "quitting"_sym);
    return stays ? x : jpatcher_forbidclose(x->patcher);
}

// The windows of patchers inside a document go with its own.
static void say_closing(_jpatcher* patcher) {
    // Captures nothing, so that the plus sign below can turn it into the plain function pointer
    // that is cast to a method.
    const auto tell = [](_jpatcher* each) -> long {
        if (object_attr_getlong(each, "numwindowviews"_sym))
            object_method(each, "closebang"_sym);
        return 0;
    };
    // A patcher in a box or with an owner speaks for itself alone. Otherwise those inside it are
    // visited as well, and the ones that have windows hear "closebang".
    if (patcher->box || patcher->owner)
        tell(patcher);
    else
        jpatcher_traverse(patcher, (method) + tell, nullptr, nullptr);
}

static void patcherview_close(_patcherview* x) {
    // Telling others and ending the typing may send "close" again, which must not start a second
    // round.
    if (x->closing || x->freeing)
        return;
    // Must come before closing is set: the put-off call would otherwise return at the test above,
    // and the view would stay open.
    if (x->busy) {
        defer_low(x, (method)patcherview_close, nullptr, 0, nullptr);
        return;
    }
    x->closing = 1;
    _jpatcher* const patcher = x->patcher;
    // Both the patcher and the view may go during the calls below, so each is watched from
    // outside.
    const ObjectWatch there(patcher);
    // Stands for the view: leave_patcher deletes the canvas, so as long as the canvas is there, x
    // may still be used.
    const juce::WeakReference<juce::Component> canvas(x->canvas);
    if (x->ownswindow && !shown_elsewhere(x))
        say_closing(patcher);
    if (canvas)
        x->canvas->endEdit(); // what was typed isn't lost
    if (canvas)
        object_free(x);
    if (!there)
        return;
    // A patcher without views that lies in no box and has no owner goes with its last view.
    if (!linklist_getsize(patcher->views) && !patcher->box && !patcher->owner)
        object_method(patcher, "dispose"_sym);
}

// The window asks whether to save, and sends "close" when that is settled. What lies in a box has
// no window, and stays.
static void patcherview_wclose(_patcherview* x) {
    if (x->holder)
        object_method_typed(x->holder, "close"_sym, 0, nullptr, nullptr);
    else if (!x->box)
        patcherview_close(x);
}

// A tool that the view belongs to saves what it shows, not its patcher.
static method saving_of_owner(const _patcherview* x, symbol* message) {
    // Null if there is no owner or it has no such method. The callers then fall back on the
    // patcher.
    return x->owner ? zgetfn(x->owner, message) : nullptr;
}

static void* patcherview_saveto(_patcherview* x, const char* name, long folder, long copy) {
    if (const method save = saving_of_owner(x, "saveto"_sym))
        return save(x->owner, name, folder, copy);
    const Busy busy(x);
    // Typed text must be in the patcher before it is written. Ending the typing may also close the
    // view, and then nothing is saved.
    if (x->canvas)
        x->canvas->endEdit();
    if (!busy.there())
        return (void*)KERR_GENERIC;
    return (void*)jpatcher_saveto(x->patcher, x, name, (short)folder, copy ? SAVETO_OWNFILE : 0);
}

constexpr uint32_t json_type = filetype("JSON");

static void patcherview_getdeftype(_patcherview* x, uint32_t* type) {
    if (const method answer = saving_of_owner(x, "getdeftype"_sym)) {
        answer(x->owner, type);
        return;
    }
    *type = jpatcher_filetype(x->patcher);
}

// The window frees the list.
static void patcherview_gettypelist(_patcherview* x, long* count, uint32_t** types) {
    if (const method answer = saving_of_owner(x, "gettypelist"_sym)) {
        answer(x->owner, count, types);
        return;
    }
    *types = (uint32_t*)sysmem_newptr(sizeof(uint32_t));
    *count = *types ? 1 : 0;
    // If the memory can't be had, the list is null and the count 0.
    if (*types)
        **types = jpatcher_filetype(x->patcher);
}

static void patcherview_getdefext(_patcherview* x, char* extension) {
    if (const method answer = saving_of_owner(x, "getdefext"_sym)) {
        answer(x->owner, extension);
        return;
    }
    symbol* suffix = nullptr;
    const uint32_t type = jpatcher_filetype(x->patcher);
    // For the JSON type no suffix is looked up, so it gets ".zubpat".
    if (type != json_type)
        fileformat_typetofirstsuffix(type, &suffix);
    // A suffix of 32 characters or more is replaced. At most 31 and the closing zero are written,
    // so the caller must give room for 32.
    strcpy(extension,
           suffix && suffix != ps_ && strlen(suffix->name) < 32 ? suffix->name : ".zubpat");
}

// --- The window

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
    if (x->canvas)
        x->canvas->scrollBarsChanged();
}

// Without boxes, the sidebar shows what is selected.
static void patcherview_inspector(_patcherview* x, symbol*, long count, atom* boxes) {
    const _patcherview* const root = patcherview_getrootview(x);
    // Given boxes are inspected for the view that got the message, while the sidebar belongs to
    // the root.
    if (count > 0)
        inspectorcontroller_inspect(x, count, boxes);
    else if (root->drawer)
        drawercontroller_inspector(root->drawer, 0);
}

static void patcherview_nativewindow(_patcherview* x, void** handle) {
    // A canvas has a peer only while it is in a window on the desktop.
    const juce::ComponentPeer* const peer = x->canvas ? x->canvas->getPeer() : nullptr;
    *handle = peer ? peer->getNativeHandle() : nullptr;
}

void patcherview_seteventcontextparam(void* view, void* devicewindow) {
    juce::ComponentPeer* peer = nullptr;
    if (devicewindow)
        object_method(devicewindow, "getcomponentpeer"_sym, &peer);
    // The view merely has to be there. The peer comes from the device window, which answers by
    // filling in the pointer.
    if (view && peer)
        peer->eventContextParam = devicewindow;
}

static void patcherview_select(_patcherview* x) {
    const Busy busy(x);
    // Ending the typing may close the view, so the focus is given only after asking.
    if (x->canvas)
        x->canvas->endEdit();
    if (busy.there())
        x->canvas->grabKeyboardFocus();
}

static void* patcherview_hasfocus(_patcherview* x) {
    // True includes the children, so typing in a box counts as focus of the view.
    return (void*)(long)(x->canvas && x->canvas->hasKeyboardFocus(true));
}

// Patchers in boxes hear it, too: their window is the one around them.
static void tell_active(_patcherview* x, bool active) {
    atom value;
    atom_setlong(&value, active);
    const Busy busy(x);
    // Goes to the objects whose class is "active". The answer is false if one of them made the
    // view go.
    const bool there = tell_each<0>(x, [&](void* object) {
        if (object_classname(object) == "active"_sym)
            object_method_typed(object, "int"_sym, 1, &value, nullptr);
    });
    if (!there || !x->canvas)
        return;
    for (_jbox* const box : x->canvas->getBoxesWithViews()) {
        if (auto* const inner = (_patcherview*)jboxview_find_containedview(box, x))
            tell_active(inner, active);
        // An inner patcher may have closed the view around it.
        if (!busy.there())
            return;
    }
}

static void set_active(_patcherview* x, bool active) {
    // Objects hear of a change only once, however many ways lead here.
    if (active == (x->active != 0))
        return;
    // Set before anybody is told, so a call that comes back during that sees the new state and
    // stops.
    x->active = active;
    tell_active(x, active);
}

// Those that other tabs hide stay active as long as their window is.
static void deactivate_tabs(_patcherview* root) {
    if (!root->frame || !root->frame->getTabs())
        return;
    const Busy busy(root);
    // Looks up the tabs afresh at each step, because telling one view may close this one or remove
    // tabs. A null ends the loop.
    const auto tabs = [&] { return busy.there() ? root->frame->getTabs() : nullptr; };
    for (int i = 0; tabs() && i < tabs()->getNumTabs(); ++i)
        if (_patcherview* const each = tabs()->getPatcherviewForTab(i))
            set_active(each, false);
}

// Somebody may have been away to bring back a file that boxes miss.
static void look_for_files(_patcherview* x) {
    // Runs some time after it was asked for, so the state is tested here. Boxes aren't looked at
    // while the mouse is editing them.
    if (x->patcher && !x->closing && !x->freeing && !(x->canvas && x->canvas->isEditingWithMouse()))
        boxes_lookforfiles(jpatcher_get_toppatcher(x->patcher));
}

// A page of the sidebar is active with its window.
static void patcherview_activate(_patcherview* x, long how) {
    if (x->freeing)
        return;
    const Busy busy(x);
    // When the window loses its place in front, the hidden tabs must hear it, too. When it gains
    // it, only the tab in front and the view that got the message become active.
    if (!how)
        deactivate_tabs(patcherview_getrootview(x));
    if (!busy.there())
        return;
    // Found anew, as deactivating the tabs may have changed them.
    _patcherview* const root = patcherview_getrootview(x);
    _patcherview* const front = root->frame ? root->frame->getActivePatcherview() : x;
    // The message may reach the root while another tab is in front. That tab is told first, then
    // the view itself.
    if (front != x)
        set_active(front, how != 0);
    if (busy.there())
        set_active(x, how != 0);
    if (how && busy.there()) {
        find_updatelater(x); // other windows may have changed its subpatchers
        defer_low(x, (method)look_for_files, nullptr, 0, nullptr);
    }
    // The panel goes when another window of this program comes to the front. When another program
    // does, it stays.
    object* const panel =
        !how && busy.there() && juce::Process::isForegroundProcess() ? panel_beside(x) : nullptr;
    if (panel)
        object_free(panel);
}

// --- Life

static void use_holder(_patcherview* x, void* holder) {
    x->holder = (object*)holder;
    // From then on the end of the window reaches patcherview_notify as "free", where the pointer
    // is cleared.
    if (holder)
        object_attach_byptr_register(x, holder, "nobox"_sym);
}

// A subpatcher that has no place yet opens beside the patcher around it, where there is room.
static void place_beside_parent(_patcherview* x) {
    _jpatcher* const parent = jpatcher_getparentpatcher(x->patcher);
    const linklistelem* const first = parent && parent->views ? parent->views->head : nullptr;
    _rect screen{};
    double values[4] = {};
    // A corner at 0, 0 counts as no place yet. The first view of the parent must be visible and
    // know its window.
    if (x->rect.x != 0 || x->rect.y != 0 || !first || !first->thing ||
        !((_patcherview*)first->thing)->visible ||
        object_attr_getdouble_array(first->thing, "windowrect"_sym, 4, values) != 4)
        return;
    const _rect around{values[0], values[1], values[2], values[3]};
    // The screen on which the top left corner of the parent's window lies.
    jmonitor_getdisplayrect_forpoint(1, &screen, around.x, around.y);
    constexpr double gap = 16, above = 58; // title and menus
    // The rectangle of the view is that of the bare canvas. The window around it is larger, and it
    // is the window that must fit.
    const _rect own = rect_of(x->frame->getBoundsForBareCanvas(bounds_of(x->rect)));
    const double right = around.x + around.width + gap, left = around.x - gap - own.width,
                 below = around.y + around.height + gap + above;
    if (screen.width <= 0)
        return;
    // Moves the canvas by as much as the window has to move. If the canvas is at y 0 and its
    // window begins at -40, a window that is to begin at 100 puts the canvas at 140.
    const auto place = [&](double to_x, double to_y) {
        x->rect.x += to_x - own.x;
        x->rect.y += to_y - own.y;
    };
    // Tries right, left, then below, and else leaves the place alone. On a screen from 0 to 1440
    // with a parent at 100 that is 800 wide, right is 916. A window 400 wide ends at 1316 and
    // fits; one 600 wide would end at 1516, and left would be -516, so below is tried.
    if (right + own.width <= screen.x + screen.width)
        place(right, around.y);
    else if (left >= screen.x)
        place(left, around.y);
    else if (below + own.height <= screen.y + screen.height)
        place(around.x, below);
}

static void make_holder(_patcherview* x, long count, atom* atoms) {
    atom arguments[2];
    atom_setobj(arguments, x);
    // The first argument decides. A symbol names the class of the holder, an object of the class
    // "rondoowner" gets a "rondowind", and in other cases a "jwind" with a frame and a sidebar is
    // made.
    if (count > 0 && atoms->type == ATYPE_SYM) {
        // The view gets no holder, and ownswindow isn't set.
        if (atoms->value.as_sym == ps_)
            return;
        void* const given = count > 1 ? atom_getobj(atoms + 1) : nullptr;
        if (atoms->value.as_sym == "jwind"_sym && given) {
            // Returns before ownswindow is set at the end, so leave_patcher detaches from this
            // window but neither hides nor frees it.
            use_holder(x, given); // another view owns it
            return;
        }
        atom_setobj(arguments + 1, given);
        use_holder(x, object_new_typed("nobox"_sym, atoms->value.as_sym, 2, arguments));
    } else if (void* const host = count > 0 ? atom_getobj(atoms) : nullptr;
               host && object_classname(host) == "rondoowner"_sym) {
        object_attr_setobj(x, "owner"_sym, host);
        atom_setlong(arguments + 1, count > 1 && atom_getlong(atoms + 1));
        use_holder(x, object_new_typed("nobox"_sym, "rondowind"_sym, 2, arguments));
    } else {
        // An object that isn't a "rondoowner" becomes the owner of a view with an ordinary window.
        if (count > 0)
            object_attr_setobj(x, "owner"_sym, atom_getobj(atoms));
        // The frame must be there before place_beside_parent, which asks it for the size of the
        // window.
        x->frame = new PatcherFrameComponent(x, PatcherFrameComponent::aroundWindow);
        x->drawer = (object*)drawercontroller_new(x);
        place_beside_parent(x);
        use_holder(x, object_new_typed("nobox"_sym, "jwind"_sym, 1, arguments));
    }
    x->ownswindow = x->holder != nullptr;
}

// Where the next view lies, when that is in a box.
static struct {
    _jbox* box;
    _patcherview* around;
} s_place;

_patcherview* patcherview_newinbox(_jbox* box, _patcherview* around) {
    // The box makes the view itself when it gets "getboxview", so its place is handed to
    // patcherview_new through this variable.
    s_place = {box, around};
    auto* const made = (_patcherview*)object_method(jbox_get_object(box), "getboxview"_sym);
    // Cleared even if the box made no view, or the next window would take itself for one in this
    // box.
    s_place = {};
    return made;
}

static void lie_in(_patcherview* x, _jbox* box, _patcherview* around) {
    x->box = box;
    x->around = around;
    if (!box)
        return;
    // A view in a box shares the top view and the zoom of the one around it, and starts locked
    // whatever its patcher says.
    x->topview = around->topview;
    x->zoomfactor = around->zoomfactor;
    x->locked = 1;
    // Read a second time: now that the box is set, it decides and not the patcher.
    read_scrollbars(x);
}

static void* patcherview_new(symbol*, long count, atom* atoms) {
    auto* const patcher = count > 0 ? (_jpatcher*)atom_getobj(atoms) : nullptr;
    // Stops before anything is allocated if the first argument is missing or names something else.
    if (!jpatcher_is_patcher(patcher))
        return nullptr;
    auto* const x = (_patcherview*)object_alloc(s_view_class);
    if (!x)
        return nullptr;
    x->patcher = patcher;
    // A view counts as its own top view until lie_in says otherwise.
    x->topview = &x->header;
    x->rect = possible_window(patcher->defrect);
    x->zoomfactor = ZoomController::getPossibleZoom(patcher->zoomfactor);
    x->toolbarid = toolbars_of(patcher);
    x->listwindow = 1;
    x->gridsnap = patcher->gridsnaponopen != 0;
    x->objectsnap = patcher->objectsnaponopen != 0;
    x->programsnap = program_snaps();
    x->gridvisible = patcher->gridonopen != 0;
    read_scrollbars(x);
    x->locked = patcher->noedit || patcher->askedlocked;
    x->presentation = patcher->presentation || patcher->openinpresentation;
    // Takes the place and empties it at once, so views that are made while this one is being built
    // don't inherit it.
    const auto place = std::exchange(s_place, {});
    lie_in(x, place.box, place.around);
    // With nothing behind the patcher, make_holder takes its last branch and makes a "jwind".
    if (count < 2) // it will have a window: the boxes get their sizes before anybody looks
        jpatcher_update_boxes_before_vis(patcher);
    object_method(patcher, "makemixerpatcherowner"_sym); // the toolbars show its sound
    // From these two lines on the patcher lists the view and sends it notices. leave_patcher
    // undoes both.
    jpatcher_linkview(patcher, x);
    object_attach_byptr_register(patcher, x, "nobox"_sym);
    x->canvas = new PatcherComponent(x);
    x->canvas->sizeToView();
    jboxgroup_attach_patcherview(x);
    // The canvas exists by now. What follows the patcher in the arguments describes the holder.
    make_holder(x, count - 1, atoms + 1);
    const Busy busy(x);
    make_containedviews(x);
    // Boxes may close the view while the inner views are made. The pointer must not be given out
    // then.
    if (!busy.there())
        return nullptr;
    if (x->frame)
        x->frame->updateTabs(); // which share the window
    if (x->frame)
        ErrorBar::update(x); // nobody has dismissed it yet
    // False if a box freed the view on hearing of it, with the same result as above.
    if (!tell_boxes(x, "newpatcherview"_sym))
        return nullptr;
    parameter_map_showlearning(patcher, x);
    return x;
}

static void leave_patcher(_patcherview* x) {
    _jpatcher* const patcher = x->patcher;
    // Comes first, so the size of the list below counts the views that remain.
    jpatcher_unlinkview(patcher, x);
    // Only the last view that owns a window hands its state on. One in a host, or of a patcher
    // that is going itself, leaves the patcher as it is.
    if (x->ownswindow && !is_in_host(x) && !patcher->freeing && !linklist_getsize(patcher->views)) {
        // The next view begins as the last one ended.
        patcher->zoomfactor = x->zoomfactor;
        patcher->presentation = x->presentation;
        patcher->askedlocked = x->locked;
    }
    if (x->ownswindow && !is_in_host(x) && !patcher->freeing &&
        !jpatcher_getview(patcher, GETVIEW_FRAMED)) {  // nor has another view a window
        // Needs the window and the frame, which go further down.
        patcherview_getsaverect(x, &patcher->defrect); // where the next one appears
        patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(x);
        patcherview_endlocknote(patcher);
        object_method(x->holder, "handon"_sym, patcher);
    }
    // The field is emptied and the tie cut before the window goes, so its end doesn't come back as
    // a notice to this view.
    object* const holder = std::exchange(x->holder, nullptr);
    if (holder)
        object_detach_byptr(x, holder);
    // The window disappears before the components in it are deleted. One that is borrowed is left
    // as it is.
    if (holder && x->ownswindow)
        object_method(holder, "invis"_sym);
    if (object* const drawer = std::exchange(x->drawer, nullptr))
        object_free(drawer); // closes the pages
    // The fields are null before the destructors run, so a message that arrives meanwhile finds no
    // frame or canvas. The drawer went before, as its pages lie in the frame.
    delete std::exchange(x->frame, nullptr);
    delete std::exchange(x->canvas, nullptr);
    if (holder && x->ownswindow && x->busy) // the window may be what called
        defer_low(holder, (method)object_free, nullptr, 0, nullptr);
    else if (holder && x->ownswindow)
        object_free(holder);
    // Those still there must forget the view, or they would notify freed memory later.
    for (object** heard : {&x->owner, &x->captionowner, &x->findmaster})
        if (*heard)
            object_detach_byptr(x, std::exchange(*heard, nullptr));
    object_detach_byptr(patcher, x);
    // Marks the work as done: say_goodbye and patcherview_free look at this before they begin it.
    x->patcher = nullptr;
}

// The boxes hear everything while the view still follows the patcher, which one of them may free.
static void say_goodbye(_patcherview* x) {
    // From here on patcherview_close does nothing, and of the patcher's notices only "free" is
    // heard.
    x->freeing = 1;
    // Told while the canvas still exists, as tell_active reaches the inner patchers through it.
    set_active(x, false);
    if (x->canvas)
        x->canvas->setFocusBox(nullptr);
    if (x->visible)
        object_attr_setchar(x, "visible"_sym, 0);
    // Asked again before both steps, because hiding the view and this very message run code in
    // boxes. If that freed the patcher, leave_patcher has already run.
    if (x->patcher)
        tell_boxes(x, "freepatcherview"_sym);
    if (x->patcher)
        leave_patcher(x);
}

static void patcherview_free(_patcherview* x) {
    // Without a patcher, patcherview_end has already said goodbye and only the memory is left.
    if (x->patcher)
        say_goodbye(x);
}

void patcherview_initclass() {
    // A second call would register the class again.
    if (s_view_class)
        return;
    zubclass* const c = class_new("patcherview", (method)patcherview_new, (method)patcherview_free,
                                  sizeof(_patcherview), nullptr, ATYPE_GIMME, 0);
    // Tells the class where in the view its attributes and attachments are kept.
    class_obexoffset_set(c, offsetof(_patcherview, obex));
    patcherview_addattributes(c);
    // Handlers with ATYPE_GIMME take a symbol, a count and atoms. The others have signatures of
    // their own, which the cast hides from the compiler. If one changes, the places that send the
    // message must change with it.
    const messagerow messages[] = {
        {"patchernotify", (method)patcherview_patchernotify, ATYPE_GIMME},
        {"boxnotify", (method)patcherview_boxnotify, ATYPE_GIMME},
        {"linenotify", (method)patcherview_linenotify, ATYPE_GIMME},
        {"notify", (method)patcherview_notify},
        {"vis", (method)patcherview_vis},
        {"ownervis", (method)patcherview_ownervis},
        {"fullscreenchanged", (method)patcherview_fullscreenchanged},
        {"hidewindow", (method)patcherview_hidewindow},
        {"recreate_invis", (method)patcherview_recreate_invis},
        {"recreate_vis", (method)patcherview_recreate_vis},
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
        {"getframecomponent_nosearch", (method)patcherview_getframecomponent_nosearch},
        {"patchercomponent", (method)patcherview_patchercomponent},
        {"patchercontentcomponent", (method)patcherview_patchercontentcomponent},
        {"boxcomponent", (method)patcherview_boxcomponent},
        {"setcontainedcomponent", (method)patcherview_setcontainedcomponent},
        {"setcontainedcomponentnotransform", (method)patcherview_setcontainedcomponentnotransform},
        {"getcontainedcomponent", (method)patcherview_getcontainedcomponent},
        {"startprogress", (method)patcherview_startprogress},
        {"stopprogress", (method)patcherview_stopprogress},
        {"rootpatcherview", (method)patcherview_rootpatcherview},
        {"currenttabpatcherview", (method)patcherview_currenttabpatcherview},
        {"opendrawerwithpatcherview", (method)patcherview_opendrawerwithpatcherview},
        {"deactivatedrawerview", (method)patcherview_deactivatedrawerview},
        {"setdocwindowview", (method)patcherview_setdocwindowview},
        {"searcheverywhere", (method)patcherview_searcheverywhere},
        {"keepopenzubsidebar", (method)patcherview_keepopenzubsidebar},
        {"refreshtoolbars", (method)patcherview_refreshtoolbars},
        {"invalidatetoolbar", (method)patcherview_invalidatetoolbar},
        {"gettoolbaritemscreenboundsandbar", (method)patcherview_gettoolbaritemscreenboundsandbar},
        {"dragactive", (method)patcherview_dragactive},
        {"droprefused", (method)patcherview_droprefused},
        {"addclickscreen", (method)patcherview_addclickscreen},
        {"removeclickscreen", (method)patcherview_removeclickscreen},
        {"showtab", (method)patcherview_choosetab},
        {"tabmenu", (method)patcherview_tabmenu},
        {"tabmenu_result", (method)patcherview_tabmenu_result},
        {"getdrawerwidth", (method)patcherview_getdrawerwidth},
        {"getholder", (method)patcherview_getholder},
        {"getwind", (method)patcherview_getwind},
        {"getassoc", (method)patcherview_getassoc},
        {"canvastoscreen", (method)patcherview_canvastoscreen},
        {"screentocanvas", (method)patcherview_screentocanvas},
        {"getvisiblecanvasrect", (method)patcherview_getvisiblecanvasrect},
        {"visiblecanvasrectnotify", (method)patcherview_visiblecanvasrectnotify},
        {"scrollviewtoshow", (method)patcherview_scrollviewtoshow},
        {"scrollto", (method)patcherview_scrollto},
        {"tinge", (method)patcherview_tinge},
        {"fadetinge", (method)patcherview_fadetinge},
        {"moveifoffdisplay", (method)patcherview_moveifoffdisplay},
        {"topmost", (method)patcherview_topmost},
        {"savewindow", (method)patcherview_savewindow},
        {"window", (method)patcherview_window},
        {"select", (method)patcherview_select},
        {"hasfocus", (method)patcherview_hasfocus},
        {"activate", (method)patcherview_activate},
        {"refreshscrollbarmode", (method)patcherview_refreshscrollbarmode},
        {"nativewindow", (method)patcherview_nativewindow},
        {"inspector", (method)patcherview_inspector, ATYPE_GIMME},
        {"seteventcontextparam", (method)patcherview_seteventcontextparam},
    };
    class_addmessages(c, messages);
    // The remaining messages and commands live with the code they belong to. They are added before
    // the class is registered.
    patcherview_addeditmessages(c);
    patcherview_addboxmenulists(c);
    patcherview_addcommands(c);
    patcherview_addfindmessages(c);
    patcherview_addmappingmessages(c);
    class_addcommand(c, (method)patcherview_closesidebar, (method)patcherview_always_enable,
                     nullptr, "closesidebar");
    class_register("nobox"_sym, c);
    s_view_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

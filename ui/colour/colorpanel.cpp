/*
 * Routes colours between one shared panel and whoever wants them. A linked proxy becomes the
 * panel's client and hears changes through its callback; with no client, a change goes to the
 * boxes and lines selected in the front patcher. Both paths share one timer, which polls the mouse
 * button to find the end of a drag, since the window reports changes but no release. The state
 * hangs on the single s_panel, and colorpanel_enable is where clients are linked and released.
 */
#include "ui/colour/colorpanel.h"

#include "files/userfolders/dialogfolders.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "ui/colour/colorpanelwindow.h"
#include "ui/colour/colorselector.h"
#include "ui/userinterface.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>
#include <vector>

static zubclass *s_panel_class, *s_proxy_class;

struct colorproxy {
    object header;
    void* obex;
    colorproxy_callback callback;
    void* data;
    int64_t state; // the event that comes next; COLOR_END once that was told
};

struct colorpanel {
    object header;
    void* obex;
    colorproxy* client;
    _jrgba color;
    // Set when a proxy opens the window and cleared when it closes. While it is 0, changes of the
    // selection are not followed.
    int8_t shown;
    juce::Timer* mouse; // while it runs, it waits for the end of a drag
    symbol* editedid;   // the patcher that a drag colours, in one step; or null
};

static colorpanel* s_panel;

// --- A drag ends when the button is no longer held

static void end_edit(colorpanel* x) {
    // The id is cleared before the transaction ends, so a second call finds nothing to do. An id
    // is kept instead of a pointer because the patcher may be closed during the drag; a lookup
    // that gives null skips the end.
    symbol* const id = std::exchange(x->editedid, nullptr);
    if (_jpatcher* const patcher = id ? jpatcher_frompatcherid(id) : nullptr)
        jpatchercontroller_endtransaction(jpatcher_get_controller(patcher));
}

namespace {
class ColorPanelMouseTrackTimer : public juce::Timer {
public:
    explicit ColorPanelMouseTrackTimer(colorpanel* colorPanel) : panel(colorPanel) {}

    void timerCallback() override {
        // The real button state is read every 100 ms. A change made without holding the button,
        // such as typed input, therefore counts as finished at the first tick.
        if (juce::ModifierKeys::getCurrentModifiersRealtime().isLeftButtonDown())
            return;
        stopTimer();
        end_edit(panel);
        object_notify(panel, "colormouseup"_sym, nullptr);
    }

private:
    colorpanel* const panel;
};
} // namespace

static void colorpanel_startmousetracktimer(colorpanel* x) {
    if (!x->mouse)
        x->mouse = new ColorPanelMouseTrackTimer(x);
    x->mouse->startTimer(100);
}

// --- The client

static void let_go(colorpanel* x) {
    if (!x->client)
        return;
    // The notice goes out while the proxy is still attached, or it would miss its last events. The
    // callback it runs may link or release proxies itself, so the client is read again afterwards
    // and detached only if there is one.
    object_notify(x, "paneldetaching"_sym, nullptr);
    if (colorproxy* const client = std::exchange(x->client, nullptr))
        object_detach_byptr(client, x);
}

static void colorpanel_enable(colorproxy* proxy, const _jrgba* color, long show) {
    colorpanel* const x = s_panel;
    if (!x)
        return;
    // No colour means release. The timer stops and an open undo step ends whichever proxy asks,
    // but only the current client is let go, so a late release from an earlier proxy does not cut
    // off its successor.
    if (!color) {
        if (x->mouse)
            x->mouse->stopTimer();
        end_edit(x);
        if (proxy == x->client)
            let_go(x);
        return;
    }
    if (proxy != x->client) {
        let_go(x);
        // The client is set and attached before the notice, so that it reaches the new proxy and
        // resets its state to COLOR_BEGIN. A proxy that is already linked skips this and only
        // changes the colour.
        x->client = proxy;
        object_attach_byptr(proxy, x);
        object_notify(x, "panelattaching"_sym, nullptr);
    }
    x->color = *color;
    if (!show) {
        cocoa_utils_colorpanel_setcolor(color);
        return;
    }
    // The receiver has to be set first, as the window does not show without one.
    cocoa_utils_colorpanel_init(x);
    cocoa_utils_colorpanel_show(color, 1);
    x->shown = 1;
}

static void colorpanel_panelclosing(colorpanel* x) {
    if (!x->shown)
        return;
    cocoa_utils_colorpanel_init(nullptr);
    // Without a client this passes null, which still stops the timer and ends an open undo step,
    // while let_go returns at once.
    colorpanel_enable(x->client, nullptr, 0);
    x->shown = 0;
}

// --- What is selected

static std::vector<atom> get_atoms(void* x, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    // A nonzero result is an error. Either that or missing atoms gives an empty list, so callers
    // need only test for empty; otherwise the atoms are copied and their block is freed here.
    if (object_attr_getvalueof(x, name, &count, &atoms) || !atoms)
        return {};
    std::vector<atom> all(atoms, atoms + count);
    sysmem_freeptr(atoms);
    return all;
}

static symbol* color_attribute(void* x) {
    symbol* const own = object_attr_get(x, "colorattrname"_sym)
                            ? object_attr_getsym(x, "colorattrname"_sym)
                            : nullptr;
    // An object can name its own colour attribute; if it names none, "color" is tried. When the
    // object lacks the attribute so chosen, its style map is asked for one, and callers test the
    // result for null.
    symbol* const name = own && own != ps_ ? own : "color"_sym;
    return object_attr_get(x, name) ? name : object_attr_attrname_forstylemap(x, "color"_sym);
}

// One drag is one step of undo.
static void open_edit(colorpanel* x, _jpatcher* patcher) {
    // The second and later changes of a drag return here and land in the open transaction. A
    // different patcher first closes the old one, so that two are not open at once.
    if (x->editedid == jpatcher_patcherid(patcher))
        return;
    end_edit(x);
    jpatchercontroller_begintransaction_localized(jpatcher_get_controller(patcher),
                                                  "colorchange"_sym);
    x->editedid = jpatcher_patcherid(patcher);
    colorpanel_startmousetracktimer(x);
}

// Or null.
static void* view_in_front() {
    void* const window = interface_gettopnonfloatingwindow();
    if (!window || object_classname(window) != "jwind"_sym)
        return nullptr;
    void* const view = object_attr_getobj(window, "commandtarget"_sym);
    return view && object_classname(view) == "patcherview"_sym ? view : nullptr;
}

static void color_selection(colorpanel* x, const _jrgba& color) {
    void* const view = view_in_front();
    if (!view)
        return;
    // Boxes and lines go into one list so that a single transaction colours both.
    std::vector<atom> all = get_atoms(view, "selectedboxes"_sym);
    const std::vector<atom> lines = get_atoms(view, "selectedlines"_sym);
    all.insert(all.end(), lines.begin(), lines.end());
    auto* const patcher = patcherview_get_patcher(view);
    if (all.empty() || !patcher)
        return;
    for (const atom& each : all)
        object_attr_setchar(atom_getobj(&each), "editactive"_sym, 1);
    open_edit(x, patcher);
    atom values[4];
    jrgba_to_atoms(&color, values);
    // Each object is set by itself because the name of the attribute can differ from one to the
    // next. Objects without a colour attribute are skipped.
    for (const atom& each : all)
        if (symbol* const name = color_attribute(atom_getobj(&each)))
            jpatchercontroller_setattr(jpatcher_get_controller(patcher), 1, &each, name, 0, 4,
                                       values);
    for (const atom& each : all)
        object_attr_setchar(atom_getobj(&each), "editactive"_sym, 0);
}

static void colorpanel_colorchanged(colorpanel* x, const _jrgba* color) {
    x->color = *color;
    if (x->client)
        object_notify(x, "colorchanged"_sym, &x->color);
    else
        color_selection(x, *color);
}

void colorpanel_notify_selection_changed(PatcherComponent* canvas) {
    main_thread_only();
    if (!s_panel || !s_panel->shown || s_panel->client || !canvas->getView())
        return;
    // Lines are asked before boxes, and only the first object of each selection counts. A first
    // line with a readable colour ends the search; without one, the first box is tried.
    for (symbol* const which : {"selectedlines"_sym, "selectedboxes"_sym}) {
        const std::vector<atom> selected = get_atoms(canvas->getView(), which);
        void* const first = selected.empty() ? nullptr : atom_getobj(&selected[0]);
        symbol* const name = first ? color_attribute(first) : nullptr;
        if (name && !object_attr_getjrgba(first, name, &s_panel->color)) {
            cocoa_utils_colorpanel_setcolor(&s_panel->color);
            return;
        }
    }
}

void colorpanel_notify_edited(PatcherComponent* canvas) {
    main_thread_only();
    // Only an edit in the front patcher counts, as that is the one color_selection would change.
    if (s_panel && s_panel->shown && !s_panel->client && canvas->getView() == view_in_front())
        colorpanel_notify_selection_changed(canvas);
}

static void colorpanel_notify(colorpanel* x, symbol*, symbol* message, void*, void*) {
    if (message == "free"_sym)
        colorpanel_panelclosing(x);
}

// --- Proxies

void* colorproxy_new(colorproxy_callback callback, void* data) {
    main_thread_only();
    auto* const x = (colorproxy*)object_alloc(s_proxy_class);
    if (!x)
        return nullptr;
    x->callback = callback;
    x->data = data;
    x->state = COLOR_BEGIN;
    return x;
}

void colorproxy_enable(void* proxy, const _jrgba* color, long show) {
    main_thread_only();
    if (!g_zub_testing_dialogsuppress)
        colorpanel_enable((colorproxy*)proxy, color, show);
}

void colorproxy_setcolor(void* proxy, const _jrgba* color) {
    main_thread_only();
    // A proxy that is no longer the client is ignored, so it cannot overwrite the colour of the
    // one that is.
    if (!s_panel || proxy != s_panel->client)
        return;
    s_panel->color = *color;
    cocoa_utils_colorpanel_setcolor(color);
}

// Turns the panel's notices into events. A drag with three changes reports 1, 2, 2 and then 3: the
// first change moves the state from COLOR_BEGIN to COLOR_CHANGE, and the release moves it to
// COLOR_END. The next change finds 3, which is above COLOR_CHANGE, and starts again at 1.
static void colorproxy_notify(colorproxy* x, symbol*, symbol* message, void*, void* data) {
    if (message == "panelattaching"_sym) {
        x->state = COLOR_BEGIN;
    } else if (message == "colorchanged"_sym) {
        if (x->state > COLOR_CHANGE)
            x->state = COLOR_BEGIN;
        x->callback(x->data, x->state, (const _jrgba*)data);
        if (x->state == COLOR_BEGIN) {
            colorpanel_startmousetracktimer(s_panel);
            x->state = COLOR_CHANGE;
        }
    } else if (message == "colormouseup"_sym) {
        if (x->state < COLOR_END) {
            x->state = COLOR_END;
            x->callback(x->data, COLOR_END, nullptr);
        }
    } else if (message == "paneldetaching"_sym) {
        // A drag cut short here gets its COLOR_END first and then COLOR_STOP; one that has already
        // ended gets only the latter.
        if (x->state == COLOR_CHANGE) {
            x->state = COLOR_END;
            x->callback(x->data, COLOR_END, nullptr);
        }
        x->callback(x->data, COLOR_STOP, nullptr);
    }
}

static void colorproxy_free(colorproxy* x) {
    // A linked proxy is released before its memory goes, or the panel would keep a pointer to it.
    // Freeing an unlinked one leaves the panel alone.
    if (s_panel && x == s_panel->client)
        colorpanel_enable(x, nullptr, 0);
}

// --- Classes

void colorpanel_initclass() {
    // s_panel is set once both classes are registered, so it also marks that this has run.
    if (s_panel)
        return;
    colorselector_initclass();
    s_proxy_class = class_new("colorproxy", (method)colorproxy_new, (method)colorproxy_free,
                              sizeof(colorproxy), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(s_proxy_class, offsetof(colorproxy, obex));
    class_addmethod(s_proxy_class, (method)colorproxy_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(s_proxy_class, (method)colorproxy_enable, "enable", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_proxy_class);

    s_panel_class =
        class_new("colorpanel", nullptr, nullptr, sizeof(colorpanel), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(s_panel_class, offsetof(colorpanel, obex));
    class_addmethod(s_panel_class, (method)colorpanel_colorchanged, "colorchanged", ATYPE_CANT, 0);
    class_addmethod(s_panel_class, (method)colorpanel_panelclosing, "panelclosing", ATYPE_CANT, 0);
    class_addmethod(s_panel_class, (method)colorpanel_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_panel_class);
    s_panel = (colorpanel*)object_alloc(s_panel_class); // for the whole run
    object_register("nobox"_sym, nullptr, s_panel);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

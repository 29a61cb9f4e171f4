// The class "rondowind". The view makes it with itself and 1 when the host gives a window to lie
// in, else 0. The host sets "nativehandle", "devicerects" and "scalefactor", then sends "vis".
#include "ui/windows/rondowind.h"

#include "graphics/windowrect.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>
#include <vector>

// Ties an owner to a JUCE component, and passes messages between them. "scrollto" and "close" go
// on to the owner, while others, such as "vis" and "setrect", work on the component. Each object
// is attached to its owner and to itself, so that rondowind_notify hears when the owner is freed
// and when an attribute of its own changes. s_windows holds the objects from the end of
// rondowind_new to the start of rondowind_free, for "iterate". rondowind_initclass has to run
// before the first object is made.
static zubclass* s_class;
static std::vector<rondowind*> s_windows; // in the order in which they were made

// --- Attributes

static long set_devicerects(rondowind* x, void*, long count, atom* atoms) {
    // Too few numbers change nothing, not even the ones that were given.
    if (count < 8)
        return KERR_GENERIC;
    // Brought into the range of 16 bits: 40000 becomes 32767. Numbers after the eighth are
    // ignored.
    for (int i = 0; i < 8; ++i)
        x->devicerects[i] = std::clamp<int64_t>(atom_getlong(atoms + i), INT16_MIN, INT16_MAX);
    // Eight zeros can be given too, so the array alone couldn't tell whether it was ever set.
    x->hasrects = 1;
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
    constexpr long fixed = ATTR_FLAG_NOSET;
    const attributerow rows[] = {
        {.name = "assoc", .type = "object", .flags = fixed, .offset = offsetof(rondowind, assoc)},
        {.name = "nativehandle", .type = "object", .offset = offsetof(rondowind, nativehandle)},
        {.name = "devicerects",
         .type = "long",
         .offset = offsetof(rondowind, devicerects),
         .set = set_devicerects,
         .size = 8},
        {.name = "scalefactor", .type = "float64", .offset = offsetof(rondowind, scalefactor)},
    };
    class_addrows(c, rows);
}

// --- Messages

static void rondowind_scrollto(rondowind* x, void* left, void* top) {
    if (x->assoc)
        object_method(x->assoc, "scrollto"_sym, left, top);
}

static void rondowind_iterate(rondowind*, method fn, void* argument) {
    // A copy, because fn may free or make windows and so change the list. Each one is looked up in
    // the live list before it is touched, and windows made meanwhile aren't visited. The first
    // result other than 0 ends the round.
    const std::vector<rondowind*> all = s_windows;
    for (rondowind* each : all)
        if (std::find(s_windows.begin(), s_windows.end(), each) != s_windows.end() && each->assoc &&
            fn(each->assoc, argument, each))
            return;
}

static void rondowind_notify(rondowind* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym && sender == x->assoc) {
        // From here on "scrollto" and "close" do nothing, and rondowind_free has no owner left to
        // detach from.
        x->assoc = nullptr;
    } else if (message == "attr_modified"_sym && sender == x && x->component && data) {
        const auto* const name = (symbol*)object_method(data, "getname"_sym);
        // Either attribute alone sets off the update, so a host that sets both causes two.
        if (name == "devicerects"_sym || name == "scalefactor"_sym)
            x->component->updateDeviceRects();
    }
}

static void rondowind_close(rondowind* x) {
    if (x->assoc)
        object_method(x->assoc, "close"_sym);
}

static void rondowind_vis(rondowind* x) {
    x->component->makeVisible(x->nativehandle);
}

static void rondowind_invis(rondowind* x) {
    x->component->makeInvisible();
}

// Without a component the rectangle is left untouched and the answer is 0; -1 stands for success.
static long rondowind_getrect(rondowind* x, _rect* rect) {
    if (!x->component)
        return 0;
    *rect = rect_of(x->component->getBounds());
    return -1;
}

static long rondowind_setrect(rondowind* x, const _rect* r) {
    // Each of the four numbers is rounded by itself: 10.4 20.6 99.7 50.2 becomes 10 21 100 50.
    x->component->setBounds(
        juce::Rectangle<double>(r->x, r->y, r->width, r->height).toNearestInt());
    return -1;
}

static void* rondowind_getassoc(rondowind* x) {
    return x->assoc;
}

static void* rondowind_getwind(rondowind* x) {
    return x;
}

static void rondowind_getcomponentpeer(rondowind* x, juce::ComponentPeer** peer) {
    *peer = x->component->getPeer();
}

static void* rondowind_getsyswind(rondowind* x) {
    const juce::ComponentPeer* const peer = x->component->getPeer();
    return peer ? peer->getNativeHandle() : nullptr;
}

static void rondowind_repaint(rondowind* x) {
    x->component->repaint();
    // repaint() only marks the area; this makes the peer draw it before the method returns.
    if (juce::ComponentPeer* const peer = x->component->getPeer())
        peer->performAnyPendingRepaintsNow();
}

static void rondowind_screentocanvas(rondowind* x, long sx, long sy, double* cx, double* cy) {
    // Null as the source means that the point is given in screen coordinates.
    const auto point =
        x->component->getLocalPoint(nullptr, juce::Point<float>((float)sx, (float)sy));
    *cx = point.x;
    *cy = point.y;
}

// The reverse of rondowind_screentocanvas, but rounded to whole numbers, so a point sent there and
// back can lose its fraction.
static void rondowind_canvastoscreen(rondowind* x, long* sx, long* sy, double cx, double cy) {
    const auto point = x->component->localPointToGlobal(juce::Point<double>(cx, cy).toFloat());
    *sx = juce::roundToInt(point.x);
    *sy = juce::roundToInt(point.y);
}

static void rondowind_unselectdevice(rondowind* x) {
    x->component->UnselectDevice();
}

// --- Life

static void* rondowind_new(symbol*, long count, atom* atoms) {
    // Without an owner no object is made, and the caller gets null.
    auto* const owner = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    auto* const x = owner ? (rondowind*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    object_register("nobox"_sym, nullptr, x);
    // Set before the attachments below, since rondowind_notify compares the sender with it.
    x->assoc = owner;
    x->scalefactor = 1;
    x->viewmode = count > 1 && atom_getlong(atoms + 1);
    object_attach_byptr_register(x, owner, "nobox"_sym);
    // Attached to itself for "attr_modified"; the line above is for the owner's "free".
    object_attach_byptr(x, x);
    // Comes after viewmode, which chooses the class, and after the owner and the scale, as the
    // constructor is given x.
    x->component = x->viewmode ? (RondoDeviceComponent*)new RondoDeviceViewComponent(x)
                               : new RondoDeviceWindowComponent(x);
    // Listed last, so that "iterate" can't meet an object without its component.
    s_windows.push_back(x);
    return x;
}

static void rondowind_free(rondowind* x) {
    // Taken off the list first, so that an "iterate" under way passes it over.
    std::erase(s_windows, x);
    if (x->assoc)
        object_detach_byptr(x, std::exchange(x->assoc, nullptr));
    // The pointer is null before the destructor runs, so a "getrect" or a notification that
    // arrives during it finds no component instead of a half-destroyed one.
    delete std::exchange(x->component, nullptr);
}

// Later calls return at once. s_class is set last, when attributes and messages are in place, and
// rondowind_new allocates from it.
void rondowind_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("rondowind", (method)rondowind_new, (method)rondowind_free,
                                  sizeof(rondowind), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(rondowind, obex));
    add_attributes(c);
    const messagerow messages[] = {
        {"scrollto", (method)rondowind_scrollto},
        {"iterate", (method)rondowind_iterate},
        {"notify", (method)rondowind_notify},
        {"close", (method)rondowind_close},
        {"vis", (method)rondowind_vis},
        {"invis", (method)rondowind_invis},
        {"getrect", (method)rondowind_getrect},
        {"setrect", (method)rondowind_setrect},
        {"getassoc", (method)rondowind_getassoc},
        {"getwind", (method)rondowind_getwind},
        {"getsyswind", (method)rondowind_getsyswind},
        {"getcomponentpeer", (method)rondowind_getcomponentpeer},
        {"repaint", (method)rondowind_repaint},
        {"screentocanvas", (method)rondowind_screentocanvas},
        {"canvastoscreen", (method)rondowind_canvastoscreen},
        {"unselectdevice", (method)rondowind_unselectdevice},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The attributes of window objects. Some are the owner's, others the desktop window's.
#include "graphics/windowrect.h"
#include "kernel/attributes/attributetable.h"
#include "ui/userinterface.h"
#include "ui/windows/jwind_record.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstddef>

// Those of the owner with the same names.
static long get_owners(_jwind* x, void* attribute, long* count, atom** atoms) {
    // The attribute brings its own name, so one function serves all rows of this kind. Without an
    // owner the answer is -1, and the outputs stay as they are.
    return x->assoc ? object_attr_getvalueof(x->assoc, ((_attr*)attribute)->name, count, atoms)
                    : -1;
}

static long set_owners(_jwind* x, void* attribute, long count, atom* atoms) {
    // The window itself isn't changed here. It follows when the owner reports the change and
    // jwind_notify updates the title or the edit mark.
    return x->assoc ? object_attr_setvalueof(x->assoc, ((_attr*)attribute)->name, count, atoms)
                    : -1;
}

// An empty list means off. Setters that use this therefore switch the property off when they get
// no atoms, and don't fail.
static bool is_on(long count, const atom* atoms) {
    return count > 0 && atom_getlong(atoms) != 0;
}

// The value is what the attribute answers when the bit is set: 1 for hasgrow, but the flag itself
// for hastitlebar, so callers should test that one for non-zero and not for 1.
template <int bit, long value = 1> static long get_style(_jwind* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        atom_setlong(a, x->component->getDesktopWindowStyleFlags() & bit ? value : 0);
    });
}

template <bool (ZubTopLevelWindow::*get)() const>
static long get_flag(_jwind* x, void*, long* ac, atom** av) {
    // Asks the component at each reading, so there is no copy in the record that could differ from
    // the window.
    return give_atoms(1, ac, av, [x](atom* a) { atom_setlong(a, (x->component->*get)()); });
}

template <void (ZubTopLevelWindow::*set)(bool)>
static long set_flag(_jwind* x, void*, long count, atom* atoms) {
    (x->component->*set)(is_on(count, atoms));
    return 0;
}

static long set_hasgrow(_jwind* x, void*, long count, atom* atoms) {
    // The second argument is false because no resizer is wanted in the lower right corner; the
    // window is sized at its border.
    x->component->setResizable(is_on(count, atoms), false);
    return 0;
}

static long set_hastitlebar(_jwind* x, void*, long count, atom* atoms) {
    // The sense is turned round: a title bar that is off means a plain border that is on.
    x->component->setPlainBorder(!is_on(count, atoms));
    // Looked up after the change. If another window is the top one, it is sent to the front again,
    // so that changing this window's frame doesn't leave it above the active one.
    void* const active = interface_gettopwindow();
    if (active && active != x)
        object_method(active, "bringtofront"_sym);
    return 0;
}

static long set_fullscreen(_jwind* x, void*, long count, atom* atoms) {
    const bool on = is_on(count, atoms);
    // Where displays have separate spaces, full screen needs an ordinary window that can be sized.
    // So floating and plain border are switched off and sizing on, all before the call below.
    // Nothing here puts them back when full screen is switched off.
    if (on && juce::Desktop::displaysHaveSeparateSpaces()) {
        x->component->setFloating(false);
        x->component->setPlainBorder(false);
        if (!x->component->isResizable())
            x->component->setResizable(true, false);
    }
    x->component->setReallyFullScreen(on);
    return 0;
}

static long set_zoomed(_jwind* x, void*, long count, atom* atoms) {
    // Without a peer the window isn't on the desktop and there is nothing to zoom, but the answer
    // is still 0.
    if (juce::ComponentPeer* const peer = x->component->getPeer())
        peer->setMaximised(is_on(count, atoms));
    return 0;
}

static long get_minimized(_jwind* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setlong(a, x->component->isMinimised()); });
}

static long set_minimized(_jwind* x, void*, long count, atom* atoms) {
    x->component->setMinimised(is_on(count, atoms));
    return 0;
}

static long get_size(_jwind* x, void*, long* ac, atom** av) {
    // Zeros to begin with: if jwind_getrect has no component to ask, the answer is a size of 0 by
    // 0.
    _rect rect{};
    jwind_getrect(x, &rect);
    return give_atoms(2, ac, av, [&](atom* a) {
        atom_setfloat(a, rect.width);
        atom_setfloat(a + 1, rect.height);
    });
}

static long set_size(_jwind* x, void*, long count, atom* atoms) {
    _rect rect;
    // The whole rectangle is read first, since jwind_setrect wants one and the position is to
    // stay. Content of 400 by 300 at (100, 200) that is set to 640 480 remains at (100, 200).
    if (count < 2 || !jwind_getrect(x, &rect))
        return -1;
    rect.width = atom_getfloat(atoms);
    rect.height = atom_getfloat(atoms + 1);
    jwind_setrect(x, &rect);
    return 0;
}

static long get_rect(_jwind* x, void*, long* ac, atom** av) {
    _rect rect{};
    jwind_getrect(x, &rect);
    return give_rect(rect, ac, av);
}

static long set_rect(_jwind* x, void*, long count, atom* atoms) {
    _rect rect;
    // A list that can't be read as a rectangle leaves the window where it is.
    if (!take_rect(count, atoms, &rect))
        return -1;
    jwind_setrect(x, &rect);
    return 0;
}

static long set_commandtarget(_jwind* x, void*, long count, atom* atoms) {
    // An empty list clears the target, and messages for it then have no receiver.
    auto* const target = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    // The owner's attachment was made in jwind_new and has to outlast any change of target:
    // without it the window would no longer hear that its owner is freed or renamed.
    if (x->commandtarget && x->commandtarget != x->assoc)
        object_detach_byptr(x, x->commandtarget);
    x->commandtarget = target;
    // The owner is attached to already. Any other target needs an attachment, so that jwind_notify
    // can clear the pointer when it is freed.
    if (target && target != x->assoc)
        object_attach_byptr_register(x, target, "nobox"_sym);
    return 0;
}

template <void* (*neighbour)(void*)>
static long get_neighbour(_jwind* x, void*, long* ac, atom** av) {
    // Looked up at each reading, as the order of the windows changes while they are used.
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, neighbour(x)); });
}

static long set_menu(_jwind* x, void*, long count, atom* atoms) {
    // Stored before the component is told, so that the update finds the new value. The
    // userwantsmenu attribute writes the same field without an update, so the bar doesn't change
    // at once there.
    x->userwantsmenu = is_on(count, atoms);
    x->component->updateUserWantsMenu();
    return 0;
}

void jwind_addattributes(zubclass* c) {
    using Window = ZubTopLevelWindow;
    using Peer = juce::ComponentPeer;
    constexpr long fixed = ATTR_FLAG_NOSET;
#define FIELD(name) offsetof(_jwind, name)
    // Rows with an offset and no functions read and write the field of the record directly.
    // commandtarget mixes both: it is read from the field but set by a function, which looks after
    // the attachments. Rows marked fixed can't be set from outside; assoc is among them because
    // its attachment is made only once, with the window.
    const attributerow rows[] = {
        {.name = "component", .type = "object", .offset = FIELD(component)},
        {.name = "refcount", .type = "long", .offset = FIELD(refcount)},
        {.name = "active", .type = "char", .offset = FIELD(active)},
        {.name = "hashorizscroll", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "hasvertscroll", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "hasgrow",
         .type = "char",
         .get = get_style<Peer::windowIsResizable>,
         .set = set_hasgrow},
        {.name = "hastitlebar",
         .type = "char",
         .get = get_style<Peer::windowHasTitleBar, Peer::windowHasTitleBar>,
         .set = set_hastitlebar},
        {.name = "haszoom",
         .type = "char",
         .get = get_flag<&Window::getHasZoomButton>,
         .set = set_flag<&Window::setHasZoomButton>},
        {.name = "hasminimize",
         .type = "char",
         .get = get_flag<&Window::getHasMinimiseButton>,
         .set = set_flag<&Window::setHasMinimiseButton>},
        {.name = "hasclose",
         .type = "char",
         .get = get_flag<&Window::getHasCloseButton>,
         .set = set_flag<&Window::setHasCloseButton>},
        {.name = "floating",
         .type = "char",
         .get = get_style<Peer::windowIsFloating>,
         .set = set_flag<&Window::setFloating>},
        {.name = "fullscreen",
         .type = "char",
         .get = get_flag<&Window::isFullScreen>,
         .set = set_fullscreen},
        {.name = "zoomed",
         .type = "char",
         .get = get_flag<&Window::isFullScreen>,
         .set = set_zoomed},
        {.name = "minimized", .type = "char", .get = get_minimized, .set = set_minimized},
        {.name = "size", .type = "float64", .get = get_size, .set = set_size},
        {.name = "rect", .type = "float64", .get = get_rect, .set = set_rect},
        {.name = "visible", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "title", .type = "symbol", .get = get_owners, .set = set_owners},
        {.name = "assoc", .type = "object", .flags = fixed, .offset = FIELD(assoc)},
        {.name = "patcher", .type = "object", .flags = fixed, .get = get_owners},
        {.name = "commandtarget",
         .type = "object",
         .offset = FIELD(commandtarget),
         .set = set_commandtarget},
        {.name = "dirty", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "next", .type = "object", .flags = fixed, .get = get_neighbour<jwind_getnext>},
        {.name = "prev", .type = "object", .flags = fixed, .get = get_neighbour<jwind_getprev>},
        {.name = "listwindow", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "filepath", .type = "symbol", .flags = fixed, .get = get_owners},
        {.name = "hasmenu", .type = "char", .offset = FIELD(userwantsmenu), .set = set_menu},
        {.name = "userwantsmenu", .type = "char", .offset = FIELD(userwantsmenu)},
        {.name = "ishud",
         .type = "char",
         .get = get_style<Peer::windowIsHUD>,
         .set = set_flag<&Window::setHUD>},
    };
#undef FIELD
    class_addrows(c, rows);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

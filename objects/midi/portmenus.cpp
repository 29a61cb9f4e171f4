// The menus in which MIDI objects offer the ports.
#include "objects/midi/midiclasses.h"
#include "objects/startupclasses.h"
#include "zub/desktop.h"
#include "zub/eventcontext.h"
#include "zub/popupmenu.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <string>

constexpr const char* by_channel = "All Devices by Channel";

// The array is copied and freed at once, so callers may return early without a leak. If it
// couldn't be allocated, the count is 0 and the list comes out empty.
static std::vector<_midiportinfo*> ports_for(const midicommon* x) {
    _midiportinfo** ports = nullptr;
    const long count = sysmidi_getindexedports(x->isinput, &ports);
    const std::vector<_midiportinfo*> all(ports, ports + count);
    sysmem_freeptr(ports);
    return all;
}

static std::string title_of(const _midiportinfo* port) {
    return port->enabled ? port->name->name : port->name->name + std::string(str_tr(" (disabled)"));
}

// Entry ids are 1 for none, 2 for all and 3 onwards for the ports in the order of `ports`. The
// port at index 2 therefore has id 5, and 5 - FIRST_PORT leads back to it.
static void midicommon_dblclick(midicommon* x) {
    enum { NONE = 1, ALL, FIRST_PORT };
    if (x->context)
        return;
    const std::vector<_midiportinfo*> ports = ports_for(x);
    const auto own = std::find(ports.begin(), ports.end(), x->port);
    // A listed port of its own comes first. Without one, the tick goes to the channel entry only
    // for an input that isn't raw and has `portmode` set, else to "None".
    const int chosen = own != ports.end() ? FIRST_PORT + int(own - ports.begin())
                       : x->portmode && x->isinput && !x->raw ? ALL
                                                              : NONE;
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    const auto add = [&](int id, const char* text) {
        jpopupmenu_additem(menu, id, text, nullptr, id == chosen, 0, nullptr);
    };
    add(NONE, str_tr("None"));
    jpopupmenu_addseparator(menu);
    if (x->isinput && !x->raw) {
        add(ALL, str_tr(by_channel));
        jpopupmenu_addseparator(menu);
    }
    // After the loop `id` is one past the last port's entry and serves below as the upper bound
    // for the answer.
    int id = FIRST_PORT;
    for (const _midiportinfo* port : ports)
        add(id++, title_of(port).c_str());

    int left, top;
    jmouse_getposition_global(&left, &top);
    eventcontext_watch(x);
    const int answer = jpopupmenu_popup(menu, {left - 50.0, (double)top}, chosen);
    jpopupmenu_destroy(menu);
    // A false result means that `x` must not be touched any more, so this test stands before any
    // use of the answer.
    if (!eventcontext_unwatch())
        return;
    // An answer that matches no entry changes nothing. The ports were listed before the menu
    // opened, so one may be gone by now; `sysmidi_porttoindex` merely compares the address and
    // doesn't read through it.
    if (answer == NONE)
        midicommon_choose(x, nullptr);
    else if (answer == ALL)
        midicommon_chooseall(x);
    else if (answer >= FIRST_PORT && answer < id &&
             sysmidi_porttoindex(ports[answer - FIRST_PORT], x->isinput) >= 0) // still there
        midicommon_choose(x, ports[answer - FIRST_PORT]);
}

// "!" ticks an entry.
static void midicommon_enumerate(midicommon* x, long* count, symbol*** items) {
    *count = 0;
    *items = nullptr;
    if (x->context)
        return;
    std::vector<symbol*> all = {"-"_sym};
    const auto add = [&](bool ticked, const std::string& text) {
        all.push_back(gensym(((ticked ? "!" : "") + text).c_str()));
    };
    if (!x->raw) {
        add(!x->port, str_tr(by_channel));
        all.push_back("-"_sym);
    }
    for (const _midiportinfo* port : ports_for(x))
        add(port == x->port, title_of(port));
    *items = (symbol**)sysmem_newptr((long)(all.size() * sizeof(symbol*)));
    // `count` is still 0 here, so the caller gets an empty list rather than a null one with
    // entries.
    if (!*items)
        return;
    std::copy(all.begin(), all.end(), *items);
    *count = (long)all.size();
}

// Ports count from 1.
static void midicommon_itemchosen(midicommon* x, long item) {
    if (x->context)
        return;
    // Item 3 is the port at index 2. An item past the last port finds null, which has the same
    // effect as choosing "None" in the popup.
    if (item == 0)
        midicommon_chooseall(x);
    else
        midicommon_choose(x, sysmidi_indextoport(item - 1, x->isinput));
}

extern "C" void midicommon_ui_initclasses() {
    for (zubclass* c : midicommon_classes()) {
        class_replacemethod(c, (method)midicommon_dblclick, "dblclick", ATYPE_CANT, 0);
        class_replacemethod(c, (method)midicommon_enumerate, "objectspecific_enumerate", ATYPE_CANT,
                            0);
        class_replacemethod(c, (method)midicommon_itemchosen, "objectspecific_itemchosen",
                            ATYPE_CANT, 0);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

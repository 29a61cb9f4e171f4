// The "window" messages of old patchers and of scripts: "flags nogrow", "size 10 20 110 220", and
// "exec", which applies all that was asked for until then, so that the desktop window is made anew
// at most once.
#include "kernel/object/messagerow.h"
#include "kernel/object/valueatoms.h"
#include "objects/builtin.h"
#include "ui/windows/jwind_record.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

// Turns the words of a "window" message into requests kept in a LegacyWindow, which is made at the
// first request and hangs on the object's `legacy` pointer. The first word, with "jw_" put before
// it, is looked up as a message of the same object. Flags and a rectangle wait there until jw_exec
// takes them out, while size limits go to the constrainer at once. The getters send the present
// state to an outlet, and jwind_savewindow and jwind_handon write it in the same words, so that
// the same handlers can read it back.
constexpr size_t most_flags = 20;

// `flags` and `rectname` are requests that still wait, and jw_exec empties them. `content` and
// `limits` outlast it, because saving and handing on need them later. A null rectname means that
// no rectangle is waiting, whatever `rect` holds.
struct LegacyWindow {
    std::vector<symbol*> flags;
    symbol* rectname = nullptr; // the owner's attribute that gets the rectangle
    // Left, top, width and height, as the attribute wants them; the messages give two corners
    // instead.
    std::array<atom, 4> rect{};
    std::array<long, 4> content{}; // smallest and greatest width and height; 0: none
    bool limits = false;           // were asked for, of the content or the canvas
};

// Makes the record on demand, so only code that wants to write or empty it should come through
// here. limits_of and jwind_handon read x->legacy itself, since null tells them that nothing was
// ever asked for.
static LegacyWindow& legacy_of(_jwind* x) {
    if (!x->legacy)
        x->legacy = new LegacyWindow;
    return *x->legacy;
}

// The pointer is cleared as well, so a second call deletes nothing and a later request starts a
// new record.
void jwind_freelegacy(_jwind* x) {
    delete x->legacy;
    x->legacy = nullptr;
}

// The twenty-first flag and those after it are dropped without a word. Unknown and repeated flags
// count too, and the count starts again after each jw_exec.
static void ask(_jwind* x, symbol* flag) {
    if (LegacyWindow& legacy = legacy_of(x); legacy.flags.size() < most_flags)
        legacy.flags.push_back(flag);
}

// --- What is asked for

static void jwind_window(_jwind* x, void* patcher, long count, atom* atoms) {
    // The count is tested first, so that no atom is read from an empty message.
    if (count < 1 || atoms->type != ATYPE_SYM)
        return error("patcher: window: bad arguments");
    // "size 10 20 110 220" looks up "jw_size" and calls it with the four numbers. The prefix keeps
    // these words apart from the object's other messages: "window savewindow" looks for
    // "jw_savewindow" and ends in the error below.
    symbol* const name = gensym((std::string("jw_") + atoms->value.as_sym->name).c_str());
    if (const method act = zgetfn(x, name))
        act(x, patcher, count - 1, atoms + 1);
    else
        error("patcher: window: bad arguments");
}

// Stops at the first atom that isn't a symbol: "nogrow 3 close" asks for "nogrow" only. Words that
// no row of switches() has are kept here and change nothing in apply.
static void jw_flags(_jwind* x, void*, long count, atom* atoms) {
    for (long i = 0; i < count && atoms[i].type == ATYPE_SYM; ++i)
        ask(x, atoms[i].value.as_sym);
}

// A handler isn't told by which name it was called, so each word gets a function of its own.
// "window title" thus asks for the same as "window flags title".
template <symbol_text flag> static void jw_flag(_jwind* x, void*, long, atom*) {
    ask(x, operator""_sym<flag>());
}

// "window zoom 1" maximizes, and "window zoom 0" or a bare "window zoom" restores. That differs
// from "window flags zoom", which gives the window its zoom button.
static void jw_zoom(_jwind* x, void*, long count, atom* atoms) {
    ask(x, count > 0 && atom_getlong(atoms) ? "maximize"_sym : "restore"_sym);
}

// Anything but four values is ignored. One rectangle waits at a time, so a later "size" or
// "windowrect" replaces an earlier one of either kind.
template <symbol_text attribute> static void jw_rect(_jwind* x, void*, long count, atom* atoms) {
    if (count != 4)
        return;
    LegacyWindow& legacy = legacy_of(x);
    legacy.rectname = operator""_sym<attribute>();
    legacy.rect = {atoms[0], atoms[1]};
    // Corners become a size: 10 20 110 220 is kept as 10 20 100 200.
    for (int i = 0; i < 2; ++i)
        atom_setlong(&legacy.rect[2 + i], atom_getlong(atoms + 2 + i) - atom_getlong(atoms + i));
}

// Takes the smallest width and height, then the greatest. Values left out stay at 50 50 32768
// 32768, and those after the fourth are ignored. Nothing here waits for "exec".
template <bool ofcontent> static void jw_constrain(_jwind* x, void*, long count, atom* atoms) {
    juce::ComponentBoundsConstrainer* const constrainer = x->component->getConstrainer();
    if (!constrainer)
        return;
    constexpr long least = 5, greatest = 32768;
    std::array<long, 4> limits{50, 50, greatest, greatest};
    for (long i = 0; i < std::min(count, 4L); ++i) {
        const long given = atom_getlong(atoms + i);
        // Only a greatest size may be 0, for no limit; a smallest one is raised to 5. So 0 3 0
        // 40000 becomes 5 5 0 32768.
        limits[(size_t)i] = i >= 2 && given == 0 ? 0 : std::clamp(given, least, greatest);
    }
    // A greatest size below the smallest is raised to it: 300 200 100 0 becomes 300 200 300 0. The
    // 0 is passed over, or it would turn into a limit.
    for (size_t i = 0; i < 2; ++i)
        if (limits[i + 2])
            limits[i + 2] = std::max(limits[i + 2], limits[i]);
    LegacyWindow& legacy = legacy_of(x);
    // Limits of the canvas wipe out earlier ones of the content, so the last message decides which
    // kind limits_of writes.
    legacy.content = ofcontent ? limits : std::array<long, 4>{};
    legacy.limits = true;
    // The constrainer applies them to the canvas, and adds what lies around it.
    const auto applied = [&](size_t i) { return int(limits[i] ? limits[i] : greatest); };
    constrainer->setSizeLimits(applied(0), applied(1), applied(2), applied(3));
    x->component->updateNativeLimits();
}

// --- Applying it

struct Switch {
    symbol *on, *off;
    // The state that jwind_handon leaves unsaid.
    bool usual;
    // Set together by either word. The first one alone answers for the row in jwind_handon, so no
    // row may be without attributes.
    std::vector<symbol*> attributes;
};

// Built at the first call and then shared by apply and jwind_handon, which names the flags in the
// order of these rows.
static const std::vector<Switch>& switches() {
    static const std::vector<Switch> all = {
        {"grow"_sym,
         "nogrow"_sym,
         true,
         {"hasgrow"_sym, "hashorizscroll"_sym, "hasvertscroll"_sym}},
        {"float"_sym, "nofloat"_sym, false, {"floating"_sym}},
        {"title"_sym, "notitle"_sym, true, {"hastitlebar"_sym}},
        {"zoom"_sym, "nozoom"_sym, true, {"haszoom"_sym}},
        {"close"_sym, "noclose"_sym, true, {"hasclose"_sym}},
        {"minimize"_sym, "nominimize"_sym, true, {"hasminimize"_sym}},
        {"hud"_sym, "nohud"_sym, false, {"ishud"_sym}},
        {"menu"_sym, "nomenu"_sym, true, {"hasmenu"_sym}},
    };
    return all;
}

// "nogrow" sets three attributes to 0 and "grow" sets them to 1. A word without a row falls
// through; "maximize" and "restore" are such words, and jw_exec sees to them itself.
static void apply(_jwind* x, symbol* flag) {
    for (const Switch& each : switches())
        if (flag == each.on || flag == each.off)
            for (symbol* const attribute : each.attributes)
                object_attr_setchar(x, attribute, flag == each.on);
}

static void jw_exec(_jwind* x, void*, long, atom*) {
    LegacyWindow& legacy = legacy_of(x);
    // The name is taken out as it is read, so a second "exec" doesn't put the window back where an
    // old message wanted it. Without an owner the rectangle is dropped.
    if (symbol* const name = std::exchange(legacy.rectname, nullptr); name && x->assoc)
        object_attr_setvalueof(x->assoc, name, 4, legacy.rect.data());
    // Moved out of the record before any attribute is set: both loops below see the same flags,
    // and the next "exec" starts with none.
    const std::vector<symbol*> flags = std::exchange(legacy.flags, {});
    // No return may come between this and the call with false, or recreation would stay disabled.
    x->component->setRecreateDisabled(true);
    for (symbol* const flag : flags)
        apply(x, flag);
    x->component->setRecreateDisabled(false);
    // The peer is fetched only now, since one fetched before the attributes were set could belong
    // to a window that has been replaced. Of several such flags the last one holds.
    for (symbol* const flag : flags) // of the window as it is now
        if (juce::ComponentPeer* const peer = x->component->getPeer();
            peer && (flag == "maximize"_sym || flag == "restore"_sym))
            peer->setMaximised(flag == "maximize"_sym);
}

// --- Answers, through the object "thispatcher" that asks

static void answer(std::vector<atom> atoms) {
    if (outlet* const to = thispatcher_getoutlet1())
        outlet_anything(to, "window"_sym, (long)atoms.size(), atoms.data());
}

// The reverse of jw_rect: a rectangle at 10 20, 100 wide and 200 high, gives the name and 10 20
// 110 220. Fractions are cut off after the sum, so 10.6 with a width of 100.6 ends at 111.
static std::vector<atom> corners(symbol* name, const _rect& r) {
    // All five atoms start as the name; the loop overwrites the last four.
    std::vector<atom> atoms(5, symbol_value(name));
    const double values[] = {r.x, r.y, r.x + r.width, r.y + r.height};
    for (size_t i = 0; i < 4; ++i)
        atom_setlong(&atoms[i + 1], (long)values[i]);
    return atoms;
}

static void jw_gettitle(_jwind* x, void*, long, atom*) {
    const bool title =
        x->component->getDesktopWindowStyleFlags() & juce::ComponentPeer::windowHasTitleBar;
    answer({symbol_value(title ? "title"_sym : "notitle"_sym)});
}

// The view's rectangle comes first, then the patcher's defrect, then the object's own. With a null
// patcher, as jwind_savewindow passes, the second is passed over.
static _rect rect_of(_jwind* x, void* patcher) {
    _rect r{};
    if (x->assoc && object_classname(x->assoc) == "patcherview"_sym)
        patcherview_get_rect(x->assoc, &r);
    else if (patcher)
        jpatcher_get_defrect(patcher, &r);
    else
        object_method(x, "getrect"_sym, &r);
    return r;
}

static void jw_getsize(_jwind* x, void* patcher, long, atom*) {
    answer(corners("size"_sym, rect_of(x, patcher)));
}

// Without an owner the four numbers are 0.
template <symbol_text attribute> static void jw_getrect(_jwind* x, void*, long, atom*) {
    double values[4] = {};
    if (x->assoc)
        object_attr_getdouble_array(x->assoc, operator""_sym<attribute>(), 4, values);
    answer(corners(operator""_sym<attribute>(), {values[0], values[1], values[2], values[3]}));
}

// Reads the style of the desktop window, while jwind_savewindow goes by is_on. The two can differ
// for "grow" when there is no title bar.
static void jw_getflags(_jwind* x, void*, long, atom*) {
    const int style = x->component->getDesktopWindowStyleFlags();
    using Peer = juce::ComponentPeer;
    answer(
        {symbol_value("flags"_sym),
         symbol_value(style & Peer::windowIsResizable ? "grow"_sym : "nogrow"_sym),
         symbol_value(style & Peer::windowHasCloseButton ? "close"_sym : "noclose"_sym),
         symbol_value(style & Peer::windowHasMaximiseButton ? "zoom"_sym : "nozoom"_sym),
         symbol_value(x->component->isFloating() ? "float"_sym : "nofloat"_sym),
         symbol_value(style & Peer::windowHasMinimiseButton ? "minimize"_sym : "nominimize"_sym)});
}

// --- As messages of an old text file

static bool is_on(_jwind* x, symbol* attribute) {
    // Without a title bar no edge can be pulled, but that isn't what was asked for.
    return attribute == "hasgrow"_sym ? x->component->isResizable()
                                      : object_attr_getchar(x, attribute) != 0;
}

// The caller must have checked that there is a constrainer. Limits of the content come back as
// they were kept, with 0 for none; those of the canvas are read from the constrainer, where
// jw_constrain had put 32768 for 0.
static std::vector<atom> limits_of(_jwind* x) {
    const std::array<long, 4> content = x->legacy ? x->legacy->content : std::array<long, 4>{};
    // All zeros can only mean that none were kept, since jw_constrain makes the smallest sizes at
    // least 5.
    const bool ofcontent = content != std::array<long, 4>{};
    const auto& constrainer = *x->component->getConstrainer();
    const std::array<long, 4> limits =
        ofcontent
            ? content
            : std::array<long, 4>{constrainer.getMinimumWidth(), constrainer.getMinimumHeight(),
                                  constrainer.getMaximumWidth(), constrainer.getMaximumHeight()};
    std::vector<atom> atoms = {symbol_value(ofcontent ? "constraincontent"_sym : "constrain"_sym)};
    for (const long limit : limits)
        atoms.push_back(long_value(limit));
    return atoms;
}

static void jwind_savewindow(_jwind* x, binbuf* messages, symbol* prefix) {
    if (!x->component)
        return;
    const auto save = [&](std::vector<atom> atoms) {
        atoms.insert(atoms.begin(), {symbol_value(prefix), symbol_value("window"_sym)});
        binbuf_insert(messages, nullptr, (long)atoms.size(), atoms.data());
    };
    // Each of these switches is written whether on or off, so the reader needn't know what is
    // usual.
    save({symbol_value("flags"_sym),
          symbol_value(is_on(x, "hasgrow"_sym) ? "grow"_sym : "nogrow"_sym),
          symbol_value(is_on(x, "hasclose"_sym) ? "close"_sym : "noclose"_sym),
          symbol_value(is_on(x, "haszoom"_sym) ? "zoom"_sym : "nozoom"_sym),
          symbol_value(is_on(x, "floating"_sym) ? "float"_sym : "nofloat"_sym),
          symbol_value(is_on(x, "hasmenu"_sym) ? "menu"_sym : "nomenu"_sym),
          symbol_value(is_on(x, "hasminimize"_sym) ? "minimize"_sym : "nominimize"_sym)});

    if (x->component->getConstrainer())
        save(limits_of(x));
    save(corners("size"_sym, rect_of(x, nullptr)));
    save({symbol_value(is_on(x, "hastitlebar"_sym) ? "title"_sym : "notitle"_sym)});
    // Has to come last: the flags, the size and the title before it only wait when they are read
    // back.
    save({symbol_value("exec"_sym)});
}

// What the patcher asked for holds for its next window, too. The place it knows itself.
static void jwind_handon(_jwind* x, void* patcher) {
    if (!x->component || !x->legacy)
        return;
    const auto hand_on = [patcher](std::vector<atom> atoms) {
        jpatcher_appendvismessage(patcher, "window"_sym, (long)atoms.size(), atoms.data());
    };
    std::vector<atom> flags = {symbol_value("flags"_sym)};
    // Only what differs from the usual is named: a window that merely lacks its close button gives
    // "flags noclose".
    for (const Switch& each : switches())
        if (const bool on = is_on(x, each.attributes[0]); on != each.usual)
            flags.push_back(symbol_value(on ? each.on : each.off));
    // Sent before the return below, because limits work without an "exec".
    if (x->legacy->limits && x->component->getConstrainer())
        hand_on(limits_of(x));
    // Only the word "flags" itself is there, so no switch differs and there is nothing for an
    // "exec" to apply.
    if (flags.size() == 1)
        return;
    hand_on(flags);
    hand_on({symbol_value("exec"_sym)});
}

// A new word needs only a row here, with "jw_" before it. Its handler must take the object, the
// patcher, the count and the atoms, as jwind_window passes them; the cast to method hides any
// mismatch.
void jwind_addlegacymessages(zubclass* c) {
    const messagerow messages[] = {
        {"window", (method)jwind_window},
        {"savewindow", (method)jwind_savewindow},
        {"handon", (method)jwind_handon},
        {"jw_flags", (method)jw_flags},
        {"jw_title", (method)jw_flag<"title">},
        {"jw_notitle", (method)jw_flag<"notitle">},
        {"jw_menu", (method)jw_flag<"menu">},
        {"jw_nomenu", (method)jw_flag<"nomenu">},
        {"jw_zoom", (method)jw_zoom},
        {"jw_size", (method)jw_rect<"rect">},
        {"jw_windowrect", (method)jw_rect<"windowrect">},
        {"jw_constrain", (method)jw_constrain<false>},
        {"jw_constraincontent", (method)jw_constrain<true>},
        {"jw_exec", (method)jw_exec},
        {"jw_gettitle", (method)jw_gettitle},
        {"jw_getsize", (method)jw_getsize},
        {"jw_getwindowrect", (method)jw_getrect<"windowrect">},
        {"jw_getvisiblecanvasrect", (method)jw_getrect<"visiblecanvasrect">},
        {"jw_getflags", (method)jw_getflags},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

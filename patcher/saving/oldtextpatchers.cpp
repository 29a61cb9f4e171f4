// Old text patchers, whose messages make boxes, cords and subpatchers one after the other.

#include "files/userfolders/fontmap.h"
#include "kernel/codecs/fontinfo.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "objects/builtin.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/undomanager.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/scripting/scripting.h"
#include "patcher/views/eachview.h"
#include "patcher/views/patchertoolbars.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

// Boxes from messages.

// What a box is made from: its class, and the patcher before the arguments.
static bool jpatcher_newinstance_prepareargs(_jpatcher* x, symbol*& name, long argc, atom* argv,
                                             std::vector<atom>& arguments) {
    // The first slot is what a constructor gets first: the patcher here, a record in construct()
    // for classes that want one, and null for a placeholder.
    atom_setobj(&arguments.emplace_back(), x);
    if (name == "user"_sym) {
        // The real class is the first argument here: "user com 10 20" gives the class "comment"
        // and the arguments patcher, "twobytecomment", 10, 20. Without a symbol there, not even a
        // placeholder is made.
        if (argc < 1 || argv->type != ATYPE_SYM)
            return false;
        name = argv->value.as_sym;
        ++argv;
        --argc;
        if (name == "com"_sym) {
            name = "comment"_sym;
            atom_setsym(&arguments.emplace_back(), "twobytecomment"_sym);
        }
    }
    if (name == "preset"_sym && bound_object("_preset"_sym, "binbuf"_sym))
        return false; // what is being stored would reach it
    if (name == "vpicture"_sym)
        name = "fpic"_sym;
    arguments.insert(arguments.end(), argv, argv + argc);
    return true;
}

static _dictionary* new_record(_jpatcher* x) {
    _dictionary* const d = new_record();
    // The patcher goes in as a reference: construct() frees the record once the box is made, and
    // the patcher must outlive it.
    if (d)
        dictionary_appendobject_flags(d, common_sym(hash_P), x, KFLAG_REF);
    return d;
}

static _jbox* construct(_jpatcher* x, zubclass* c, symbol* name, std::vector<atom>& arguments) {
    if (!(c->flags & CLASS_FLAG_NEWDICTIONARY))
        return (_jbox*)object_new_typed(x->classnamespace, c->name, (long)arguments.size(),
                                        arguments.data());
    _dictionary* const record = new_record(x);
    if (!record)
        return nullptr;
    // The record takes the patcher's slot, as it names the patcher itself.
    atom_setobj(arguments.data(), record);
    long count = (long)arguments.size();
    // For these two, the arguments after the first slot are put into the record, and the
    // constructor then gets the record alone, hence the count of 1.
    if (name == "newobj"_sym || name == "newex"_sym) {
        jnewobj_stdargs(record, name, count - 1, arguments.data() + 1);
        count = 1;
    } // others read the arguments themselves
    auto* const box = (_jbox*)object_new_typed(x->classnamespace, c->name, count, arguments.data());
    object_free(record);
    return box;
}

// The arguments stay with the placeholder: once the class is there, it reads them.
static _jbox* make_placeholder(_jpatcher* x, symbol* name, std::vector<atom>& arguments) {
    _dictionary* const record = dictionary_new();
    if (!record)
        return nullptr;
    // Slot 0 is no argument, so the position is at 1 and 2: with 30 and 40 there, the rectangle is
    // 30, 40, 100, 20. What a short message lacks is 0.
    const auto number = [&](size_t i) {
        return i < arguments.size() ? atom_getfloat(&arguments[i]) : 0;
    };
    const _rect rect{number(1), number(2), 100, 20};
    dictionary_appendtrect(record, "patching_rect"_sym, &rect);
    if (arguments.size() > 1)
        dictionary_appendatoms(record, "legacyarguments"_sym, (long)arguments.size() - 1,
                               arguments.data() + 1);
    _jbox* const box = jpatcher_makejuibogus(x, name, record);
    object_free(record);
    return box;
}

// A class that is unknown, isn't one for boxes, or makes nothing leads to a placeholder, so that
// the message still leaves a box with its arguments.
void* jpatcher_newinstance(void* patcher, symbol* name, long argc, atom* argv) {
    auto* const x = (_jpatcher*)patcher;
    std::vector<atom> arguments;
    if (!jpatcher_newinstance_prepareargs(x, name, argc, argv, arguments))
        return nullptr;
    const Making making(x);
    zubclass* const c = class_findbyname_casefree(x->classnamespace, name);
    _jbox* box = c && class_is_ui(c) ? construct(x, c, name, arguments) : nullptr;
    if (!box) {
        // construct() may have left a record in this slot that is already freed.
        atom_setobj(arguments.data(), nullptr);
        box = make_placeholder(x, name, arguments);
    }
    if (box)
        jpatcher_finishnewbox(x, box);
    return box;
}

// Stands for the patcher that the messages begin with.
static _jpatcher* s_pastedinto;

// The messages run with "patcher" bound to this patcher, and "#PO" too if `flag` is set. Font and
// line count are reset before and after, so one paste doesn't change how the next is read.
long jpatcher_pastefrombinbuf(void* patcher, binbuf* messages, long flag) {
    auto* const x = (_jpatcher*)patcher;
    if (!x || !messages)
        return 0;
    {
        const Making making(x);
        "patcher"_sym->thing = x;
        x->legacy->fontnumber = -1;
        x->legacycount = 0;
        if (flag)
            "#PO"_sym->thing = x;
        atom arguments[10];
        // Each argument is its own name, from "#0" to "#9", so putting them into the messages
        // leaves such places as they were.
        for (int i = 0; i < 10; ++i)
            atom_setsym(arguments + i, gensym(("#" + std::to_string(i)).c_str()));
        // One paste may run inside another, so the outer one is put back afterwards.
        // jpatcher_pop() accepts a patcher that isn't loading only while it stands here.
        _jpatcher* const outer = std::exchange(s_pastedinto, x);
        binbuf_make(messages, 10, arguments, nullptr);
        s_pastedinto = outer;
        // The messages may have bound "#PO" to something else by now; then that stays.
        if ("#PO"_sym->thing == x)
            "#PO"_sym->thing = nullptr;
        x->legacy->fontnumber = -1;
        x->legacycount = 0;
    }
    return 0;
}

// Fonts.

long jpatcher_getboxfont(_jpatcher* x, long number, double* size, symbol** name) {
    // Without a "setfont" before (-1), the box's number comes back with its name, and `size` stays
    // as the caller set it. Otherwise the answer is 0, with that message's size and name. `size`
    // may be null, `name` may not.
    const legacystate* const legacy = x->legacy;
    if (legacy->fontnumber == -1) {
        *name = fontinfo_getname(number);
        return number;
    }
    if (size)
        *size = fontinfo_getsize(legacy->words[0]);
    *name = legacy->name;
    // For these two the box's own number is tried first, and the name from the message stays only
    // if that number gives none.
    if (legacy->fontnumber == 0 || legacy->fontnumber == -100) {
        symbol* const font = fontinfo_getname(number);
        if (font && font != ps_)
            *name = font;
    }
    return 0;
}

static void set_font(_jpatcher* x, long argc, const atom* argv) {
    if (argc < 1)
        return;
    symbol* font = atom_getsym(argv);
    long mapped = 0;
    if (font == "Sans Serif"_sym)
        font = x->fontname;
    else
        font = fontmap_getmapping(font, &mapped);
    // Fonts from the mapping get -200, which keeps jpatcher_getboxfont() on their name. A font
    // without a number would give -1, but that means that there was no "setfont" at all; as -100,
    // its size still counts.
    long number = mapped ? -200 : fontinfo_getnumber(font);
    if (number == -1)
        number = -100;
    x->legacy->name = font;
    x->legacy->fontnumber = number;
    if (argc > 1)
        x->legacy->words[0] = atom_getlong(argv + 1);
}

// The messages.

// A clock may go on telling a closed window what to be. Only the last of such messages counts: a
// size, for one, takes the place of the former one.
static void forget_former(const _jpatcher* x, long argc, const atom* argv) {
    symbol* const what = atom_getsym(argv);
    const auto same = [](const atom& a, const atom& b) {
        return a.type == b.type && a.value.as_long == b.value.as_long;
    };
    const auto is_former = [=](const invocation& waiting) {
        const atom* const atoms = waiting.atoms;
        // A size replaces any waiting size, whatever its numbers. Messages with "flags" may say
        // different things, so "flags nogrow" leaves a waiting "flags zoom" alone and only takes
        // the place of an equal one.
        return waiting.message == "window"_sym && atom_getsym(atoms) == what &&
               (what != "flags"_sym ||
                std::equal(argv, argv + argc, atoms, atoms + waiting.count, same));
    };
    // From the end, so that deleting one doesn't shift those that are still to be looked at.
    for (long i = x->vismessages ? linklist_getsize(x->vismessages) : 0; i-- > 0;)
        if (is_former(*(const invocation*)linklist_getindex(x->vismessages, i)))
            linklist_deleteindex(x->vismessages, i);
}

static bool is_flag(const atom& a, const symbol* flag) {
    return a.type == ATYPE_SYM && a.value.as_sym == flag;
}

static bool waits_for(const _jpatcher* x, const symbol* flag) {
    for (const linklistelem* e = x->vismessages ? x->vismessages->head : nullptr; e; e = e->next) {
        const auto& waiting = *(const invocation*)e->thing;
        if (std::any_of(waiting.atoms, waiting.atoms + waiting.count,
                        [=](const atom& a) { return is_flag(a, flag); }))
            return true;
    }
    return false;
}

static void window_without_view(_jpatcher* x, long argc, atom* argv) {
    // The answer gives edges instead of a width and height: a rectangle at 100, 50 that is 400
    // wide and 300 high is told as "window size 100 50 500 350".
    if (atom_getsym(argv) == "getsize"_sym) {
        const _rect& r = x->defrect;
        atom answer[5];
        atom_setsym(answer, "size"_sym);
        atom_setlong(answer + 1, (long)r.x);
        atom_setlong(answer + 2, (long)r.y);
        atom_setlong(answer + 3, (long)(r.x + r.width));
        atom_setlong(answer + 4, (long)(r.y + r.height));
        if (void* const to = thispatcher_getoutlet1())
            outlet_anything(to, "window"_sym, 5, answer);
        return;
    }
    if (!strncmp(atom_getsym(argv)->name, "get", 3))
        return; // there is nothing to tell, and nobody would wait for it
    forget_former(x, argc, argv);
    std::vector<atom> atoms(argv, argv + argc);
    // A new window can grow. Saying so would only bring back scroll bars that the patcher doesn't
    // want.
    if (!waits_for(x, "nogrow"_sym))
        std::erase_if(atoms, [](const atom& a) { return is_flag(a, "grow"_sym); });
    jpatcher_appendvismessage(x, "window"_sym, (long)atoms.size(), atoms.data());
    const auto is_nogrow = [](const atom& a) { return is_flag(a, "nogrow"_sym); };
    if (x->importing && std::any_of(argv, argv + argc, is_nogrow)) {
        auto& toolbars = record_of<patchertoolbars>(x);
        toolbars.statusbarvisible = toolbars.toolbarvisible = 0;
    }
}

static void set_newest_color(_jpatcher* x, long n) {
    // This gray is for 1, which neither branch below touches. 0 and less mean the patcher's own
    // color for cords, 2 and more an index.
    _jrgba color{0.6667, 0.6667, 0.6667, 1};
    if (n <= 0)
        color = x->default_plcolor;
    else if (n > 1)
        set_jrgba_from_boxcolor_index(n, &color);
    jpatchline_setcolor(x->newestline, &color);
}

extern "C" {

void jpatcher_window(_jpatcher* x, symbol*, long argc, atom* argv) {
    if (argc < 1 || argv->type != ATYPE_SYM)
        return error("patcher: window: bad arguments");
    symbol* const what = argv->value.as_sym;
    void* const framed = jpatcher_getview(x, GETVIEW_FRAMED); // others lie in boxes
    void* const view = framed ? framed : first_view(x);
    // This and "setfont" reach no window: they set state in the patcher, so they work whether or
    // not there is a view.
    if (what == "linecount"_sym) {
        x->legacycount = argc > 1 ? atom_getlong(argv + 1) : 0;
    } else if (what == "setfont"_sym) {
        set_font(x, argc - 1, argv + 1);
    } else if (!view) {
        window_without_view(x, argc, argv);
    } else {
        // "exec" counts only for a visible view. Both marks are set just around the call;
        // afterwards the second gets its former value back and the first is cleared.
        const int8_t before = x->windowexec[1];
        const bool exec = what == "exec"_sym && object_attr_getchar(view, "visible"_sym);
        if (exec)
            x->windowexec[0] = x->windowexec[1] = 1;
        object_method(view, "window"_sym, x, argc, argv);
        if (exec) {
            x->windowexec[1] = before;
            x->windowexec[0] = 0;
        }
    }
}

long jpatcher_getlinecount(_jpatcher* x) {
    return x->legacycount;
}

void* jpatcher_hidden(_jpatcher* x, symbol*, long argc, atom* argv) {
    if (argc < 1 || argv->type != ATYPE_SYM)
        return nullptr;
    const WalkedPatcher walked(x);
    const long before = std::exchange(x->hidenewboxes, 1);
    void* const made = typedmess(x, argv->value.as_sym, (short)(argc - 1), argv + 1);
    // The message may have freed the patcher; then there is nothing to put back.
    if (walked.there())
        x->hidenewboxes = before;
    return made;
}

void jpatcher_fasten(_jpatcher* x, symbol*, long argc, atom* argv) {
    // Cleared first, so that afterwards it can only be a cord that this message made. If the
    // connection fails, a following "lcolor" finds none and colors no older cord.
    x->newestline = nullptr;
    if (jpatcher_connect(x, "connect"_sym, std::min(argc, 4L), argv) || !x->newestline)
        return;
    std::vector<atom> points;
    // The points follow the connection's four numbers, in pairs: "fasten 3 0 1 0 50 60 50 90 70"
    // connects with 3 0 1 0 and bends the cord at 50, 60 and 50, 90. The 70 has no partner and is
    // dropped.
    for (long i = 4; i + 1 < argc; i += 2)
        for (const atom* a : {argv + i, argv + i + 1})
            atom_setfloat(&points.emplace_back(), (double)atom_getlong(a));
    if (!points.empty())
        object_attr_setvalueof(x->newestline, "midpoints"_sym, (long)points.size(), points.data());
}

void jpatcher_lcolor(_jpatcher* x, long n) {
    if (x->newestline)
        set_newest_color(x, n);
}

void jpatcher_background(_jpatcher* x) {
    if (_jbox* const box = jpatcher_getnthobject(x, 0))
        jbox_set_background(box, 1);
}

void jpatcher_noclick(_jpatcher* x) {
    if (x->lastnewbox)
        jbox_set_ignoreclick(x->lastnewbox, 1);
}

// Old files say it, and nothing goes by it.
void jpatcher_origin() {
}

void jpatcher_setbglock(_jpatcher* x, long on) {
    x->bglocked = on != 0;
    jpatcher_patchernotify(x, "bglocked"_sym);
}

void* jpatcher_pop(_jpatcher* x, long show) {
    if (!x->importing && x != s_pastedinto)
        return nullptr; // one "pop" too many in a damaged file
    // From here on the two names stand for what was saved, so that the messages after this one
    // reach that again.
    common_sym(hash_P)->thing = std::exchange(x->savedpatcherbinding, nullptr);
    common_sym(hash_B)->thing = std::exchange(x->savedboxbinding, nullptr);
    if (show && !jpatcher_get_dontshowsubpatcher() && !"inhibit_subpatcher_vis"_sym->thing)
        jpatcher_vis_imp(x, 1);
    x->importing = 0;
    x->legacy->fontnumber = -1;
    loadbang_queueobject(x);
    return g_zub_newest = x; // the answer to a file's last message is what was loaded
}

void jpatcher_objectname(_jpatcher*, symbol*, long argc, atom* argv) {
    auto* const box = (_jbox*)bound_object("g_zub_newest_box"_sym);
    // The newest object may be something other than a box, so its class is checked before it is
    // used as one.
    if (argc < 1 || argv->type != ATYPE_SYM || !box || !class_is_ui(header_class(box)))
        return;
    jpatcher_forceboxname((_jpatcher*)box->patcher, box, argv->value.as_sym);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

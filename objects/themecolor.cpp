// "themecolor": reads, changes and follows a colour of the interface.
#include "kernel/attributes/attributes.h"
#include "kernel/checks.h"
#include "objects/builtin.h"
#include "objects/object_class.h"
#include "zub/attr.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/qelem.h"
#include "zub/registry.h"

// Reports and changes colours of the interface by name, and tells when one has changed. Messages
// from the patch are deferred to do_bang, do_list and do_anything, which read or write through
// send_color and set_color. Changes come the other way: the box attaches itself to the colour
// table when it is made, themecolor_notify picks the changes that concern it, and themecolor_free
// ends the attachment.
struct themecolor {
    object ob;
    symbol* color; // the empty symbol: the box only tells when the theme changes
    outlet* changed;
    outlet* value;
};

static zubclass* s_class;

static void* table() {
    return "jcolor_id2color"_sym->thing;
}

static void send_color(themecolor* x, symbol* name) {
    _jrgba color;
    // A result other than zero means there is no colour to send, so the outlet stays silent.
    if (jcolor_getcolor(name, &color, nullptr))
        return;
    atom atoms[4];
    jrgba_to_atoms(&color, atoms);
    outlet_list(x->value, nullptr, 4, atoms);
}

// Takes exactly four atoms from argv; both callers test argc first.
static void set_color(symbol* name, const atom* argv) {
    _jrgba color;
    jcolor_atoms2color(4, argv, &color);
    jcolor_setcolor(name, &color, nullptr);
}

// Colours belong to the main thread, which repaints everything that shows them.

static void do_bang(themecolor* x, symbol*, long, atom*) {
    send_color(x, x->color);
}

static void themecolor_bang(themecolor* x) {
    defer(x, (method)do_bang, nullptr, 0, nullptr);
}

static void do_list(themecolor* x, symbol*, long argc, atom* argv) {
    if (argc == 4)
        set_color(x->color, argv);
}

static void themecolor_list(themecolor* x, symbol*, long argc, atom* argv) {
    defer(x, (method)do_list, nullptr, (short)argc, argv);
}

// The selector names the colour, so a box reaches other colours than its own: four atoms set it,
// none ask for it, and other counts do nothing.
static void do_anything(themecolor* x, symbol* selector, long argc, atom* argv) {
    if (argc == 4)
        set_color(selector, argv);
    else if (!argc)
        send_color(x, selector);
}

static void themecolor_anything(themecolor* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)do_anything, selector, (short)argc, argv);
}

static void themecolor_notify(themecolor* x, symbol*, symbol* message, void*, void* data) {
    // Without a name, one colour of the toolbar stands for the whole theme: its change gives the
    // bang, and no value follows.
    const bool named = x->color != ps_;
    if (message != "color_modified"_sym ||
        data != (named ? x->color : "toolbar_background_active"_sym))
        return;
    // Whoever gets the bang may free the box, so x is read again only if it still lives.
    Sender x_lives(x);
    outlet_bang(x->changed);
    if (x_lives && named)
        send_color(x, x->color);
}

static void themecolor_assist(themecolor*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "list Sets Color, bang Reports Color");
    else
        write_answer(text, index ? "bang When Color Changes" : "(list) Color Value");
}

static void themecolor_free(themecolor* x) {
    object_detach_byptr(x, table());
}

static void* themecolor_new(symbol*, long argc, atom* argv) {
    auto* x = (themecolor*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // A symbol ahead of the attributes names the colour; attr_args_process runs later, so a typed
    // @color wins over it.
    x->color = attr_args_offset((short)argc, argv) > 0 && argv[0].type == ATYPE_SYM
                   ? argv[0].value.as_sym
                   : ps_;
    x->changed = bangout(x);
    x->value = listout(x);
    attr_args_process(x, (short)argc, argv);
    // Last, since a notification needs the colour's name and both outlets.
    object_attach_byptr_register(x, table(), "nobox"_sym);
    return x;
}

void themecolor_initclass() {
    main_thread_only();
    if (s_class)
        return;
    jcolor_initclass();
    zubclass* const c = class_new("themecolor", (method)themecolor_new, (method)themecolor_free,
                                  sizeof(themecolor), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)themecolor_bang, "bang", 0);
    class_addmethod(c, (method)themecolor_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)themecolor_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)themecolor_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)themecolor_assist, "assist", ATYPE_CANT, 0);
    // The attribute has no setter, so a new name sends nothing by itself; the next bang or change
    // uses it.
    class_addattr(c, attr_offset_new("color", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(themecolor, color)));
    class_attr_addattr_parse(c, "color", "label", "symbol"_sym, 0, "\"Color Name\"");
    class_attr_addattr_parse(c, "color", "basic", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "color", "save", "long"_sym, 0, "2");
    class_attr_addattr_parse(c, "color", "default", "symbol"_sym, 0, "\"\"");
    s_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

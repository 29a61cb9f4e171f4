// The boxes through which messages enter and leave a subpatcher. Each makes a port on its patcher,
// linked to the box's own port: messages pass without being copied.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "ui/console/reveal.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

// Both kinds of box.
struct portbox {
    _jbox box;
    void* port; // on the patcher: an inlet or an outlet
    // Can be null when string_new fails; text_of reads it as empty.
    _string* comment;
    _jpatcher* patcher;
    long index;  // that is shown, from 1; 0 while the patcher is in no box
    long number; // the last one that it had in a box, or in the file
    _jrgba tricolor;
    char cool;
    char isinlet;
};

// Set by the two initclass functions, and needed by the constructors to allocate a box.
static zubclass *s_jinlet_class, *s_joutlet_class;

// The comment that an old text file gives before the line of its box.
static binbuf* g_inout_binlet;

// Null when the patcher is in no box. A holder therefore implies that x->patcher is not null,
// which port_free relies on.
static _jbox* holder_of(const portbox* x) {
    return x->patcher ? x->patcher->box : nullptr;
}

// Gives the port to the box around the patcher. The lookup returns 0 when it finds its entry, so a
// holder with "##noimbedinoutlets##" stored on it is left without the port.
static void port_imbed(portbox* x, _jbox* holder) {
    void* refuses = nullptr;
    if (!holder || !object_obex_lookup(holder, "##noimbedinoutlets##"_sym, &refuses))
        return;
    if (x->isinlet)
        jbox_inlet(holder, x->port);
    else
        jbox_outlet(holder, x->port);
}

// Asks the holder afresh, because x->index is only what was last painted or saved and goes stale
// when ports are added, moved or removed.
static long port_getindex(portbox* x) {
    _jbox* const holder = holder_of(x);
    if (!holder)
        return 0;
    return x->isinlet ? jbox_getinletindex(holder, x->port) : jbox_getoutletindex(holder, x->port);
}

static long port_getlastindex(const portbox* x) {
    return x->number;
}

// Makes an outlet and an inlet that sends straight into it. In an inlet box the patcher owns the
// inlet and the box the outlet; in an outlet box it is the other way round. The port that is kept
// is the one owned by the patcher, which port_imbed can then give to the holder.
static bool make_ports(portbox* x) {
    void* const receiver = outlet_new(x->isinlet ? (void*)x : (void*)x->patcher, nullptr);
    inlet* const entry =
        receiver ? inlet4(x->isinlet ? (void*)x->patcher : (void*)x, receiver, nullptr, nullptr)
                 : nullptr;
    if (!entry)
        return false;
    inlet_chain(entry);
    x->port = x->isinlet ? (void*)entry : receiver;
    return true;
}

static void* port_new(zubclass* c, bool isinlet, long argc, atom* argv) {
    _dictionary* const d = object_dictionaryarg(argc, argv);
    auto* const x = d ? (portbox*)object_alloc(c) : nullptr;
    if (!x)
        return nullptr;
    if (jbox_new(&x->box, boxflag_noborder | boxflag_drawinlast | boxflag_growy, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->isinlet = isinlet;
    // isinlet and patcher must be set before make_ports and port_imbed, which choose owner and
    // side by them.
    x->patcher = (_jpatcher*)x->box.patcher;
    x->comment = string_new("");
    x->box.firstin = &x->box.header;
    if (!make_ports(x)) {
        object_free(x);
        return nullptr;
    }
    dictionary_getlong(d, "index"_sym, &x->number);
    // Until the first paint or save asks the holder, the number from the file is the one shown.
    x->index = x->number;
    port_imbed(x, holder_of(x));
    attr_dictionary_process(x, d);
    // Comes last, when the box has its port and its attributes.
    jbox_ready(&x->box);
    return x;
}

static void* jinlet_new(symbol*, long argc, atom* argv) {
    return port_new(s_jinlet_class, true, argc, argv);
}

static void* joutlet_new(symbol*, long argc, atom* argv) {
    return port_new(s_joutlet_class, false, argc, argv);
}

static void port_free(portbox* x) {
    // The field is cleared first, so nothing that the calls below lead to can find the port
    // through this box while it goes.
    if (void* const port = std::exchange(x->port, nullptr)) {
        _jbox* const holder = holder_of(x);
        // In a holder that lies in a patcher, cords may still hang on the port, so it is passed to
        // that patcher together with its cords. With no such patcher, or when the patcher of this
        // box is itself being freed, the port is freed directly.
        if (holder && holder->patcher && !x->patcher->freeing)
            object_method(holder->patcher, "freelinesconnectedto"_sym, holder, 1, port);
        else
            freeobject(port);
    }
    // Has to come before jbox_free, while the box can still lead to its peers. It is left out when
    // the whole patcher goes, as the peers go too.
    if (x->patcher && !x->patcher->freeing)
        jbox_redrawpeers(&x->box); // their numbers may change
    jbox_free(&x->box);
    object_free(x->comment);
}

// Gives an empty text rather than null. The pointer belongs to the comment's string, so it must
// not be kept past the next change of the comment.
static const char* text_of(const portbox* x) {
    const char* const text = x->comment ? string_getptr(x->comment) : nullptr;
    return text ? text : "";
}

static void port_jsave(portbox* x, _dictionary* d) {
    // An index of 0 changes nothing, so a patcher saved while it is in no box writes the number
    // from its last box or from the file.
    if (const long index = port_getindex(x))
        x->index = x->number = index;
    if (!dictionary_hasentry(d, "comment"_sym)) // there is one when it began as "#1"
        dictionary_appendstring(d, "comment"_sym, text_of(x));
    // Boxes around other copies of this patcher have their cords by these numbers.
    dictionary_appendlong(d, "index"_sym, x->number);
}

static void port_assist(portbox* x, void*, long, long, char* text) {
    // The caller's text is taken to have 512 bytes. 509 bytes of comment, two quotes and the
    // closing 0 fill it exactly.
    std::string line = text_of(x);
    if (!line.empty())
        line =
            "\"" +
            line.substr(0, whole_characters(line.c_str(), std::min<long>((long)line.size(), 509))) +
            "\"";
    else
        line = str_tr(x->isinlet ? "Outputs Incoming Messages to Patcher"
                                 : "Sends Messages Out Patcher's Outlet");
    memcpy(text, line.c_str(), std::min<size_t>(line.size() + 1, 512));
}

// Around the patcher, its ports say what their boxes inside have as a comment.
extern "C" void jpatcher_assist(_jpatcher* x, void*, long kind, long index, char* text) {
    const symbol* const name = kind == ASSIST_INLET ? "inlet"_sym : "outlet"_sym;
    // When no box matches, the text is left as the caller had it.
    for (_jbox* box = jpatcher_get_firstobject(x); box; box = jbox_get_nextobject(box)) {
        auto* const port = (portbox*)box;
        // The class name is compared first, so fields of portbox are read only from boxes of that
        // kind. The index asked for counts from 0 and port_getindex from 1: index 0 finds the box
        // with number 1.
        if (object_classname(box) != name || port_getindex(port) != index + 1)
            continue;
        const std::string line = text_of(port);
        // No quotes are added here, so 511 bytes fit before the closing 0.
        const long length = whole_characters(line.c_str(), std::min<long>((long)line.size(), 511));
        memcpy(text, line.data(), (size_t)length);
        text[length] = 0;
        return;
    }
}

static void port_mousedoubleclick(portbox* x) {
    // object_show takes an array of objects; this variable serves as an array of one.
    void* holder = holder_of(x);
    if (holder)
        object_show(1, &holder, nullptr);
}

// Attributes.

static long port_attr_getcomment(portbox* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setsym(a, gensym(text_of(x))); });
}

static long port_attr_setcomment(portbox* x, void*, long count, atom* atoms) {
    // The new string is made before the old one is freed, so running out of memory leaves the
    // comment as it was. No atoms at all give an empty comment.
    _string* const text = string_new(count > 0 ? atom_getsym(atoms)->name : "");
    if (!text)
        return KERR_OUT_OF_MEMORY;
    object_free(x->comment);
    x->comment = text;
    return KERR_NONE;
}

// Old text files.

void* comlet_new(void*, long argc, atom* argv) {
    "g_inout_binlet"_sym->thing = &g_inout_binlet;
    // The buffer is used again until take_comment takes it away.
    if (!g_inout_binlet)
        g_inout_binlet = binbuf_new();
    if (g_inout_binlet)
        binbuf_set(g_inout_binlet, nullptr, argc, argv);
    // The line makes no object. Its text waits in the buffer for the next inlet or outlet box.
    return nullptr;
}

// Empties the global as it reads it, so a comment goes to one box and not to those after it.
static std::string take_comment() {
    binbuf* const buffer = std::exchange(g_inout_binlet, nullptr);
    std::string comment;
    if (!buffer)
        return comment;
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    if (text && !binbuf_totext(buffer, text, &size) && size > 0)
        comment.assign(*text, size);
    if (text)
        sysmem_freehandle(text);
    object_free(buffer);
    // The text form can end in separators: "left input;\n" becomes "left input". strchr also
    // matches its own closing 0, so zero bytes at the end go too.
    while (!comment.empty() && strchr(" ;\n\r", comment.back()))
        comment.pop_back();
    return comment;
}

static long port_stdargs(_dictionary* d, symbol*, long argc, atom* argv) {
    // Taken before d is checked; otherwise a box without a dictionary would leave its comment to
    // the next one.
    const std::string comment = take_comment();
    if (!d)
        return 0;
    const auto number = [=](long i) { return (double)(i < argc ? atom_getlong(argv + i) : 0); };
    // The third number is both width and height, as the boxes are square: "20 40 30" gives a box
    // of 30 by 30 at 20, 40. Missing numbers count as 0.
    const _rect rect{number(0), number(1), number(2), number(2)};
    dictionary_appendtrect(d, "patching_rect"_sym, &rect);
    if (!comment.empty())
        dictionary_appendstring(d, "comment"_sym, comment.c_str());
    return 0;
}

// Looks.

static void draw_index(t_jgraphics* g, const portbox* x, double width) {
    // Without a number, as in a patcher that was never in a box, a letter shows the kind.
    const std::string label = x->index ? std::to_string(x->index) : x->isinlet ? "i" : "o";
    _jrgba color{1, 1, 1, 1};
    object_attr_getjrgba(x->patcher, "textcolor_inverse"_sym, &color);
    // All sizes are parts of the width. At 30 the font is 12 high and the text area 18 by 15,
    // starting 6 from the left. It lies 1.5 from the top in an inlet and 13.5 in an outlet, clear
    // of the triangle that port_paint draws on the other side.
    t_jfont* const font = jfont_create(x->patcher->fontname->name, 0, 1, 0.4 * width);
    t_jtextlayout* const layout = jtextlayout_create();
    jtextlayout_set(layout, label.c_str(), font, 0.2 * width, (x->isinlet ? 0.05 : 0.45) * width,
                    0.6 * width, 0.5 * width, 36, 0);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

static void port_paint(portbox* x, void* view) {
    // A changed number is noticed here. It is stored before the peers are asked to redraw, so the
    // next paint finds the two equal and the redrawing comes to an end. x->number follows only a
    // nonzero index, and so outlives the removal from a box.
    if (const long index = port_getindex(x); index != x->index) {
        x->index = index;
        if (index)
            x->number = index;
        jbox_redrawpeers(&x->box);
    }
    t_jgraphics* const g = g_windows.patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    _jrgba background{1, 1, 1, 1}, color = x->tricolor;
    object_attr_getjrgba(x->patcher, "bgcolor"_sym, &background);
    jgraphics_set_source_jrgba(g, &background);
    jgraphics_rectangle(g, 0, 0, rect.width, rect.height);
    jgraphics_fill(g);
    if (x->cool)
        jcolor_getcolor("patcher_cool_inlet"_sym, &color, nullptr);
    // The scale lets the triangle be given in parts of the box. It is undone before draw_index,
    // which measures in the view's units.
    jgraphics_save(g);
    jgraphics_scale(g, rect.width, rect.height);
    // The triangle points down in both kinds. In an inlet it spans 0.6 to 0.9 of the height, below
    // the number; in an outlet 0.1 to 0.4, above it.
    const double top = x->isinlet ? 0.6 : 0.1;
    jgraphics_triangle(g, 0.25, top, 0.5, top + 0.3, 0.75, top);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_fill(g);
    jgraphics_restore(g);
    // In a narrower box the font would be less than 5.6 high, so the number is left out.
    if (rect.width >= 14)
        draw_index(g, x, rect.width);
}

// The classes.

static zubclass* make_class(const char* name, const char* port, method constructor) {
    // Both classes use the same struct and handlers, which tell them apart by isinlet. Only the
    // names and the constructor differ here.
    zubclass* const c =
        boxclass_new<portbox>(name, constructor, port_free, "0. 0. 30. 30.", boxflag_fixwidth);
    // The port is an attribute so that code can get it from the box by name. It can't be set, and
    // its flags keep it from users and out of saved files.
    const attributerow rows[] = {
        {.name = "comment",
         .type = "symbol",
         .get = port_attr_getcomment,
         .set = on_main<port_attr_setcomment, portbox>,
         .category = "Behavior",
         .label = "Comment",
         .style = "text_onesymbol",
         .marks = "selfsave basic"},
        {.name = port,
         .type = "object",
         .flags = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_USER_NOGET | ATTR_FLAG_NODICT,
         .offset = offsetof(portbox, port),
         .marks = "invisible"},
        {.name = "tricolor",
         .type = "float64",
         .offset = offsetof(portbox, tricolor),
         .set = jgraphics_attr_setrgba,
         .size = 4,
         .category = "Color",
         .label = "Triangle Color",
         .style = "rgba",
         .marks = "paint save"},
    };
    class_addrows(c, rows);
    class_attr_setstyle(c, "tricolor");
    class_attr_stylemap(c, "tricolor", "color");
    class_attr_addattr_parse(c, "tricolor", "preview", "symbol"_sym, 0, "triangle_fill_270");
    for (const char* attribute : {"comment", "tricolor", "style"})
        class_attr_addattr_parse(c, attribute, "introduced", "symbol"_sym, 0, "7.0.0");
    // "imbed" reaches the same function that port_new calls, so the port can also be given to a
    // holder after the box was made.
    const messagerow direct[] = {
        {"jsave", (method)port_jsave},
        {"paint", (method)port_paint},
        {"imbed", (method)port_imbed},
        {"mousedoubleclick", (method)port_mousedoubleclick},
        {"dblclick", (method)port_mousedoubleclick},
        {"assist", (method)port_assist},
        {"stdargs", (method)port_stdargs},
        {"getindex", (method)port_getindex},
        {"getlastindex", (method)port_getlastindex},
    };
    class_addmessages(c, direct);
    if (void* const open = class_getmethod_object(c, "dblclick"_sym))
        object_addattr_parse(open, "label", "symbol"_sym, 0, "\"Open Parent\"");
    // Not registered yet, so that the caller can still add rows of its own.
    return c;
}

void jinlet_initclass() {
    s_jinlet_class = make_class("inlet", "inlet", (method)jinlet_new);
    // Only inlets get this attribute, though the field is in both kinds and port_paint reads it in
    // both. The row goes in before the class is registered.
    class_addrow(s_jinlet_class, {.name = "cool",
                                  .type = "char",
                                  .offset = offsetof(portbox, cool),
                                  .category = "Behavior",
                                  .label = "Show as Cold",
                                  .style = "onoff",
                                  .marks = "save paint",
                                  .standard = "0"});
    class_attr_addattr_parse(s_jinlet_class, "cool", "introduced", "symbol"_sym, 0, "8.0.2");
    class_register("box"_sym, s_jinlet_class);
}

void joutlet_initclass() {
    s_joutlet_class = make_class("outlet", "outlet", (method)joutlet_new);
    class_register("box"_sym, s_joutlet_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

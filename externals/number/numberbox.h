// Boxes that show a number: "number" holds whole numbers, "flonum" numbers with decimals.
//
// The number is dragged up and down, each digit behind the point by steps of its own place, or
// typed after a click: Return sends what was typed, Escape forgets it. "set" changes it silently.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

typedef struct numberbox {
    _jbox box;
    outlet* out;
    _Atomic int64_t value; // the value of an atom, as one word: any thread sets it
    atom minimum;          // a symbol stands for none
    atom maximum;
    _jrgba bgcolor;
    _jrgba textcolor;
    _jrgba tricolor;
    _jrgba activecolor; // of the triangle while the number is dragged or typed
    bool dragging;
    char typed[32]; // so far; empty while nobody types
    // The drag:
    atom dragged; // the number where it began
    double from;
    double scale; // steps in 1
} numberbox;

enum { NUMBERBOX_TEXTLEFT = 14 };

static zubclass* numberbox_class;
static bool numberbox_decimals;

static atom numberbox_get(numberbox* x) {
    atom a = {.type = numberbox_decimals ? ATYPE_FLOAT : ATYPE_LONG};
    a.value.as_long = x->value;
    return a;
}

static atom numberbox_convert(const atom* given) {
    atom a;
    if (numberbox_decimals)
        atom_setfloat(&a, atom_getfloat(given));
    else
        atom_setlong(&a, atom_getlong(given));
    return a;
}

// Whole numbers have a scale of 1, and stay at the last one.
static void numberbox_step(atom* value, long steps, double scale) {
    if (numberbox_decimals)
        value->value.as_float = (value->value.as_float * scale + (double)steps) / scale;
    else if (__builtin_add_overflow(value->value.as_long, steps, &value->value.as_long))
        value->value.as_long = steps < 0 ? INT64_MIN : INT64_MAX;
}

static void numberbox_change(numberbox* x, const atom* given) {
    atom a = numberbox_convert(given);
    if (x->minimum.type != ATYPE_SYM && atom_getfloat(&a) < atom_getfloat(&x->minimum))
        a = numberbox_convert(&x->minimum);
    if (x->maximum.type != ATYPE_SYM && atom_getfloat(&a) > atom_getfloat(&x->maximum))
        a = numberbox_convert(&x->maximum);
    if (atomic_exchange(&x->value, a.value.as_long) == a.value.as_long)
        return;
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

// The receivers may free the box: sending comes last.
static void numberbox_bang(numberbox* x) {
    atom a = numberbox_get(x);
    if (numberbox_decimals)
        outlet_float(x->out, a.value.as_float);
    else
        outlet_int(x->out, a.value.as_long);
}

static void numberbox_send(numberbox* x, const atom* value) {
    numberbox_change(x, value);
    numberbox_bang(x);
}

static void numberbox_int(numberbox* x, long value) {
    atom a;
    atom_setlong(&a, value);
    numberbox_send(x, &a);
}

static void numberbox_float(numberbox* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    numberbox_send(x, &a);
}

static void numberbox_list(numberbox* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        numberbox_send(x, argv);
}

static void numberbox_set(numberbox* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        numberbox_change(x, argv);
}

// --- Typing

static void numberbox_type(numberbox* x, const char* text) {
    strncpy_zero(x->typed, text, sizeof x->typed);
    jbox_redraw(&x->box);
}

static void numberbox_enter(numberbox* x) {
    long count = 0;
    atom* atoms = NULL;
    if (!x->typed[0] || atom_setparse(&count, &atoms, x->typed))
        return;
    numberbox_type(x, "");
    atom value = {.type = ATYPE_NOTHING};
    if (count == 1)
        value = atoms[0];
    sysmem_freeptr(atoms);
    if (value.type == ATYPE_LONG || value.type == ATYPE_FLOAT)
        numberbox_send(x, &value);
}

// Nonzero when the box took the key.
static long numberbox_key(numberbox* x, void* view, long keycode, long modifiers, long character) {
    if (modifiers & MODIFIER_COMMAND)
        return 0; // a shortcut
    char text[sizeof x->typed + 1];
    size_t length = strlen(x->typed);
    strncpy_zero(text, x->typed, sizeof text);
    atom value = numberbox_get(x);
    switch (character) {
    case 3:
    case 13:
        numberbox_enter(x);
        return 1;
    case 27:
        numberbox_type(x, "");
        return 1;
    case 8:
    case 127:
        if (length > 0)
            text[length - 1] = 0;
        numberbox_type(x, text);
        return 1;
    case 30: // up and down
    case 31:
        numberbox_type(x, "");
        numberbox_step(&value, character == 30 ? 1 : -1, 1);
        numberbox_send(x, &value);
        return 1;
    }
    bool fits = (character >= '0' && character <= '9') || (character == '-' && length == 0) ||
                (character == '.' && !strchr(text, '.'));
    if (!fits || length + 1 >= sizeof x->typed)
        return 0;
    text[length] = (char)character;
    text[length + 1] = 0;
    numberbox_type(x, text);
    return 1;
}

static void numberbox_focuslost(numberbox* x, void* view) {
    numberbox_enter(x);
}

// --- Looks

static void numberbox_text(numberbox* x, char* text, long size) {
    atom a = numberbox_get(x);
    if (x->typed[0])
        strncpy_zero(text, x->typed, (size_t)size);
    else
        atom_gettext(1, &a, &size, &text, 0);
}

// The height comes from the font. 0: nobody else has to look at the size.
static long numberbox_oksize(numberbox* x, _rect* rect, symbol* name) {
    t_jfont* font = jbox_createfont(x);
    jfont_extents_data line = {0};
    jfont_extents(font, &line);
    jfont_destroy(font);
    rect->height = (double)(long)(line.height + 8.999);
    if (rect->width < 2 * NUMBERBOX_TEXTLEFT)
        rect->width = 2 * NUMBERBOX_TEXTLEFT;
    return 0;
}

// Drops decimals that have no room, before anything in front of the point is cut.
static void numberbox_shorten(t_jfont* font, char* text, double room) {
    char* point = strchr(text, '.');
    if (!point || strchr(text, 'e'))
        return;
    for (char* end = text + strlen(text); end > point; --end) {
        double width, height;
        *end = 0;
        jfont_text_measure(font, text, &width, &height);
        if (width <= room)
            return;
    }
    point[1] = 0; // "1234." says that there are more
}

static void numberbox_paint(numberbox* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;

    double middle = r.height / 2;
    jgraphics_set_source_jrgba(g, x->dragging || x->typed[0] ? &x->activecolor : &x->tricolor);
    jgraphics_triangle(g, 5, middle - 4, 9.5, middle, 5, middle + 4);
    jgraphics_fill(g);

    char text[64];
    double room = r.width - NUMBERBOX_TEXTLEFT - 2;
    numberbox_text(x, text, sizeof text);
    t_jfont* font = jbox_createfont(x);
    if (!x->typed[0])
        numberbox_shorten(font, text, room);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, text, font, NUMBERBOX_TEXTLEFT, 0, room, r.height, 1 | 32,
                    TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
    jtextlayout_settextcolor(layout, &x->textcolor);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    if (x->typed[0]) {
        double width, height;
        jfont_text_measure(font, text, &width, &height);
        jgraphics_set_source_jrgba(g, &x->textcolor);
        jgraphics_rectangle_fill_fast(g, NUMBERBOX_TEXTLEFT + width + 1, 4, 1, r.height - 8);
    }
    jfont_destroy(font);
}

// --- Dragging

// Steps in 1: ten for the first digit behind the point, a hundred for the second. Behind the last
// digit the steps are as fine as the number shows, at least hundredths.
static double numberbox_scale_at(numberbox* x, double at) {
    char text[64];
    numberbox_text(x, text, sizeof text);
    char* point = strchr(text, '.');
    if (!point)
        return 1;
    t_jfont* font = jbox_createfont(x);
    double scale = 1;
    for (char* end = point + 1;; ++end, scale *= 10) {
        char next = *end;
        double width, height;
        *end = 0;
        jfont_text_measure(font, text, &width, &height);
        *end = next;
        if (at < NUMBERBOX_TEXTLEFT + width)
            break;
        if (!next) {
            scale = scale < 100 ? 100 : scale;
            break;
        }
    }
    jfont_destroy(font);
    return scale;
}

static void numberbox_mousedown(numberbox* x, void* view, _pt point, long modifiers) {
    x->dragging = true;
    jbox_redraw(&x->box);
    x->scale = numberbox_scale_at(x, point.x);
    x->from = point.y;
    x->dragged = numberbox_get(x);
}

static void numberbox_mousedrag(numberbox* x, void* view, _pt point, long modifiers) {
    long steps = (long)(x->from - point.y);
    atom value = x->dragged;
    numberbox_step(&value, steps, x->scale);
    int64_t before = x->value;
    if (x->typed[0])
        numberbox_type(x, "");
    numberbox_change(x, &value);
    if (x->value != before)
        numberbox_bang(x);
}

static void numberbox_mouseup(numberbox* x, void* view, _pt point, long modifiers) {
    x->dragging = false;
    jbox_redraw(&x->box);
}

static void numberbox_mouseenter(numberbox* x, void* view, _pt point, long modifiers) {
    jmouse_setcursor(9); // up and down
}

static void numberbox_mouseleave(numberbox* x, void* view, _pt point, long modifiers) {
    jmouse_setcursor(1);
}

// --- State

static long numberbox_getvalueof(numberbox* x, long* count, atom** atoms) {
    atom value = numberbox_get(x);
    return atom_setformat(count, atoms, "a", &value);
}

static long numberbox_setvalueof(numberbox* x, long count, atom* atoms) {
    if (count > 0)
        numberbox_send(x, atoms);
    return KERR_NONE;
}

static void numberbox_jsave(numberbox* x, _dictionary* d) {
    atom value = numberbox_get(x);
    if (value.value.as_long)
        dictionary_appendatom(d, common_sym(value), &value);
}

static void numberbox_assist(numberbox* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Number Is Shown and Sent" : "Number", 512);
}

// A line of an old text file: x, y, width.
static long numberbox_stdargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    if (argc >= 3) {
        atom rect[] = {argv[0], argv[1], argv[2], {.type = ATYPE_LONG}};
        dictionary_appendatoms(d, gensym("patching_rect"), 4, rect);
    }
    return 0;
}

static void* numberbox_new(symbol* name, long argc, atom* argv) {
    numberbox* x = box_create(numberbox_class, boxflag_mousedragdelta, argc, argv);
    if (!x)
        return NULL;
    atom_setsym(&x->minimum, gensym("<none>"));
    atom_setsym(&x->maximum, gensym("<none>"));
    x->out = numberbox_decimals ? floatout(x) : intout(x);
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    atom value;
    if (!dictionary_getatom(d, common_sym(value), &value))
        numberbox_change(x, &value);
    jbox_ready(&x->box);
    return x;
}

// --- The class

static void numberbox_addlimit(zubclass* c, const char* name, const char* label, long offset) {
    class_addattr(c, attr_offset_new(name, gensym("atom"), 0, NULL, NULL, offset));
    class_attr_addattr_parse(c, name, "label", gensym("symbol"), 0, label);
    class_attr_addattr_parse(c, name, "default", gensym("atom"), 0, "<none>");
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
}

static void numberbox_initclass(const char* name, bool decimals) {
    zubclass* c = class_new(name, (method)numberbox_new, (method)jbox_free, sizeof(numberbox), NULL,
                            ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_fontattr | boxflag_fixwidth);
    class_attr_addattr_parse(c, "patching_rect", "default", gensym("float64"), 0, "0. 0. 50. 22.");
    box_addfontstyle(c);
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(numberbox, bgcolor));
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor_inverse",
                       offsetof(numberbox, textcolor));
    class_addstyleattr(c, "tricolor", "Triangle Color", "patchlinecolor",
                       offsetof(numberbox, tricolor));
    class_addstyleattr(c, "activecolor", "Active Triangle Color", "color",
                       offsetof(numberbox, activecolor));
    numberbox_addlimit(c, "minimum", "Minimum", offsetof(numberbox, minimum));
    numberbox_addlimit(c, "maximum", "Maximum", offsetof(numberbox, maximum));

    class_addmethod(c, (method)numberbox_bang, "bang", 0);
    class_addmethod(c, (method)numberbox_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)numberbox_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)numberbox_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)numberbox_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)numberbox_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mouseenter, "mouseenter", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mouseleave, "mouseleave", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_key, "key", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_focuslost, "focuslost", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_oksize, "oksize", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_stdargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    numberbox_class = c;
    numberbox_decimals = decimals;
}

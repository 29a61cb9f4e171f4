// Boxes that show a number: "number" holds whole numbers, "flonum" numbers with decimals.
//
// The number is dragged up and down, each digit behind the point by steps of its own place, or
// typed after a click: Return sends what was typed, Escape forgets it. "set" changes it silently.
#include "../boxes.h"
#include "valueedit.h"

#include <math.h>
#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

// Draws a number in a box, lets it be dragged, typed or stepped, and passes it on through an
// outlet. Messages, keys and drags all end in numberbox_change, which converts, limits and stores
// the number without sending it; numberbox_bang sends what is stored. The number is kept as a bare
// word without its type, which comes from numberbox_decimals, and numberbox_get puts the two
// together and applies the limits again. numberbox_initclass has to run before the first box is
// made, because it sets the class and the type that numberbox_new reads.
typedef struct numberbox {
    _jbox box;
    outlet* out;
    _Atomic int64_t value; // the value of an atom, as one word: any thread sets it
    keptvalue kept;
    atom minimum; // a symbol stands for none
    atom maximum;
    _jrgba bgcolor;
    _jrgba textcolor;
    _jrgba tricolor;
    _jrgba activecolor; // of the triangle while the number is dragged or typed
    bool dragging;
    valueedit edit;
} numberbox;

// Where the text begins, right of the triangle, which ends at 9.5. Painting and the start of a
// drag both count from here; if they disagreed, a drag would pick the wrong digit.
enum { NUMBERBOX_TEXTLEFT = 14 };

static zubclass* numberbox_class;
// Static in a header: each source file that includes it has its own copy. It tells how the word in
// every box is to be read, so it must not change while boxes exist.
static bool numberbox_decimals;

// Gives an atom the type of this class, so that its word can be stored without the type.
static atom numberbox_convert(const atom* given) {
    atom a;
    if (numberbox_decimals)
        atom_setfloat(&a, atom_getfloat(given));
    else
        atom_setlong(&a, box_getlong(given));
    return a;
}

// What is no number becomes a limit, if there is one.
static atom numberbox_within(const numberbox* x, atom a) {
    double value = atom_getfloat(&a);
    // NaN compares false with everything, so it needs a test of its own to be replaced.
    if (x->minimum.type != ATYPE_SYM && (isnan(value) || value < atom_getfloat(&x->minimum)))
        a = numberbox_convert(&x->minimum);
    // Read again, as the minimum may have replaced it. The maximum has the last word: with a
    // minimum of 10 and a maximum of 5, a 7 becomes 10 and then 5.
    value = atom_getfloat(&a);
    if (x->maximum.type != ATYPE_SYM && (isnan(value) || value > atom_getfloat(&x->maximum)))
        a = numberbox_convert(&x->maximum);
    return a;
}

// The limits may have been set after the number.
static atom numberbox_get(const numberbox* x) {
    atom a = {.type = numberbox_decimals ? ATYPE_FLOAT : ATYPE_LONG};
    // Written as a whole number whatever the type: in a flonum these are the bits of the double,
    // and as_float reads them back.
    a.value.as_long = x->value;
    return numberbox_within(x, a);
}

static void numberbox_change(numberbox* x, const atom* given) {
    box_setsvalue(&x->kept);
    atom a = numberbox_within(x, numberbox_convert(given));
    // The exchange stores the new word and yields the old one in a single step. The same word
    // again causes neither a redraw nor a notification.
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

// Sends even when the number stays the same, as only the redraw and the notification are skipped
// then. The box may be gone afterwards, so callers must not touch it.
static void numberbox_send(numberbox* x, const atom* value) {
    numberbox_change(x, value);
    numberbox_bang(x);
}

static void numberbox_loadbang(numberbox* x) {
    if (box_playsvalue(x, &x->kept))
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

// Only the first item counts: "4 5 6" sends 4. An empty list does nothing.
static void numberbox_list(numberbox* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        numberbox_send(x, argv);
}

static void numberbox_set(numberbox* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        numberbox_change(x, argv);
}

// --- Typing

static void numberbox_enter(numberbox* x) {
    atom value;
    // False when nothing was typed or the text was refused. A refused text stays in the box, and
    // nothing is sent.
    if (valueedit_enter(&x->edit, &value))
        numberbox_send(x, &value);
}

// Nonzero when the box took the key.
static long numberbox_key(numberbox* x, void* view, long keycode, long modifiers, long character) {
    // The arrow keys step this copy, which is already within the limits. numberbox_send limits the
    // result again: with a maximum of 10, a step up from 10 sends 10.
    atom value = numberbox_get(x);
    int did = valueedit_key(&x->edit, &value, modifiers, character);
    // Before the sending below, which may free the box. The return value needs only the local
    // result.
    if (did)
        jbox_redraw(&x->box);
    if (did == VALUEEDIT_ENTER)
        numberbox_enter(x);
    else if (did == VALUEEDIT_STEPPED)
        numberbox_send(x, &value);
    return did != VALUEEDIT_IGNORED;
}

// What is no number gives way to the one that the box has. Also when the patcher is saved: the file
// has what stands in the box.
static void numberbox_endtyping(numberbox* x) {
    if (!x->edit.typed[0])
        return;
    jbox_redraw(&x->box);
    atom value;
    bool typed = valueedit_enter(&x->edit, &value);
    // valueedit_enter leaves a refused text standing, so it is cleared here. This too has to
    // happen before sending.
    valueedit_forget(&x->edit);
    if (typed)
        numberbox_send(x, &value);
}

// --- Looks

static long numberbox_oksize(numberbox* x, _rect* rect, symbol* name) {
    box_fitline(x, rect, 2 * NUMBERBOX_TEXTLEFT);
    return 0; // nobody else has to look at the size
}

// Drops decimals that have no room, before anything in front of the point is cut.
static void numberbox_shorten(t_jfont* font, char* text, double room) {
    char* point = strchr(text, '.');
    // With an exponent, cutting from the end would change the number: "1.5e10" would become
    // "1.5e1".
    if (!point || strchr(text, 'e'))
        return;
    // The first round measures the whole text, as the end is already zero. Then one digit goes at
    // a time: "3.142", "3.14", "3.1", "3.", until it fits.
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
    jgraphics_set_source_jrgba(g, x->dragging || x->edit.typed[0] ? &x->activecolor : &x->tricolor);
    jgraphics_triangle(g, 5, middle - 4, 9.5, middle, 5, middle + 4);
    jgraphics_fill(g);

    char text[sizeof x->edit.typed];
    // A box of the default width of 50 leaves 34 for the text.
    double room = r.width - NUMBERBOX_TEXTLEFT - 2;
    atom value = numberbox_get(x);
    valueedit_text(&x->edit, &value, text, sizeof text);
    t_jfont* font = jbox_createfont(x);
    // What is being typed keeps all its digits, so that nobody sees another text than the one that
    // Return will take.
    if (!x->edit.typed[0])
        numberbox_shorten(font, text, room);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, text, font, NUMBERBOX_TEXTLEFT, 0, room, r.height, 1 | 32,
                    TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
    _jrgba color = valueedit_color(&x->edit, &x->textcolor);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    // The caret. It is always behind the last character, because keys only add or delete at the
    // end.
    if (x->edit.typed[0]) {
        double width, height;
        jfont_text_measure(font, text, &width, &height);
        jgraphics_set_source_jrgba(g, &x->textcolor);
        jgraphics_rectangle_fill_fast(g, NUMBERBOX_TEXTLEFT + width + 1, 4, 1, r.height - 8);
    }
    jfont_destroy(font);
}

// --- Dragging

static void numberbox_mousedown(numberbox* x, void* view, _pt point, long modifiers) {
    // Leaves dragging unset, so that numberbox_mousedrag ignores the moves that follow.
    if (box_isrightclick(modifiers))
        return;
    x->dragging = true;
    jbox_redraw(&x->box);
    atom value = numberbox_get(x);
    // The place is counted from the left of the text, to find the digit under the mouse. On the 1
    // of "3.14" there are ten steps in 1, and moving up by 5 gives 3.64.
    valueedit_begindrag(&x->edit, x, &value, point.x - NUMBERBOX_TEXTLEFT, point.y);
}

static void numberbox_mousedrag(numberbox* x, void* view, _pt point, long modifiers) {
    if (!x->dragging)
        return;
    int64_t before = x->value;
    // Asked before valueedit_drag empties the typed text. numberbox_change redraws only for a new
    // number, and the text has to vanish even without one.
    if (x->edit.typed[0])
        jbox_redraw(&x->box);
    // Counted from where the drag began, not from the last move. With a maximum of 10, a drag from
    // 9 up by 5 stops at 10, and moving back by 5 gives 9 again.
    atom value = valueedit_drag(&x->edit, point.y);
    numberbox_change(x, &value);
    // Moves that change nothing, such as those beyond a limit, send nothing.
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

// --- State

static long numberbox_getvalueof(numberbox* x, long* count, atom** atoms) {
    atom value = numberbox_get(x);
    return atom_setformat(count, atoms, "a", &value);
}

// Sends the first atom as well as storing it, unlike "set".
static long numberbox_setvalueof(numberbox* x, long count, atom* atoms) {
    if (count > 0)
        numberbox_send(x, atoms);
    return KERR_NONE;
}

static void numberbox_preset(numberbox* x) {
    atom value = numberbox_get(x);
    if (value.type == ATYPE_FLOAT)
        preset_store("ossf", x, object_classname(x), ps_float, value.value.as_float);
    else
        preset_int(x, value.value.as_long);
}

static void numberbox_jsave(numberbox* x, _dictionary* d) {
    atom value = numberbox_get(x);
    // Handed over as the bare word, the same form that box_keepvalue gets in numberbox_new.
    if (box_savesvalue(&x->kept, &value.value.as_long))
        dictionary_appendatom(d, common_sym(value), &value);
}

static void numberbox_assist(numberbox* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Number Is Shown and Sent" : "Number", 512);
}

static void* numberbox_new(symbol* name, long argc, atom* argv) {
    numberbox* x = box_create(numberbox_class, boxflag_mousedragdelta, argc, argv);
    if (!x)
        return NULL;
    // Any symbol means no limit. Set before the attributes are read, which may put numbers here.
    atom_setsym(&x->minimum, gensym("<none>"));
    atom_setsym(&x->maximum, gensym("<none>"));
    x->out = numberbox_decimals ? floatout(x) : intout(x);
    x->edit.decimals = numberbox_decimals;
    _dictionary* d = object_dictionaryarg(argc, argv);
    // Before the value is taken from the dictionary, so that numberbox_change already knows the
    // limits.
    attr_dictionary_process(x, d);
    atom value;
    bool has = !dictionary_getatom(d, common_sym(value), &value);
    if (has)
        numberbox_change(x, &value);
    // After numberbox_change, so that the word kept is the converted and limited one.
    box_keepvalue(&x->kept, has, x->value);
    jbox_ready(&x->box);
    return x;
}

// --- The class

static void numberbox_addlimit(zubclass* c, const char* name, const char* label, long offset) {
    // Written straight into the struct, with no setter. A new limit therefore leaves the stored
    // number alone, and numberbox_get applies it when reading.
    class_addattr(c, attr_offset_new(name, gensym("atom"), 0, NULL, NULL, offset));
    class_attr_addattr_parse(c, name, "label", gensym("symbol"), 0, label);
    class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, "Value");
    class_attr_addattr_parse(c, name, "default", gensym("atom"), 0, "<none>");
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, name, "paint", gensym("long"), 0, "1");
    box_markbasic(c, name);
}

// A range needs both ends; one limit alone is none.
static long numberbox_hasrange(numberbox* x) {
    return x->minimum.type != ATYPE_SYM && x->maximum.type != ATYPE_SYM;
}

static void numberbox_initclass(const char* name, bool decimals) {
    zubclass* c = box_newclass(name, (method)numberbox_new, (method)jbox_free, sizeof(numberbox),
                               boxflag_fontattr | boxflag_fixwidth, "0. 0. 50. 22.");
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
    class_addmethod(c, (method)numberbox_loadbang, "loadbang", 0);
    class_addmethod(c, (method)numberbox_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)numberbox_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)numberbox_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)numberbox_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)numberbox_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_mouseenter, "mouseenter", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_key, "key", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_endtyping, "focuslost", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_endtyping, "savebang", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_oksize, "oksize", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)numberbox_preset, "preset", 0);
    class_addmethod(c, (method)numberbox_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)box_widthargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    parameter_mappable_info range = {
        .flags = decimals ? PARAMETER_STYLE_OWNRANGE : PARAMETER_STYLE_INTRANGE,
        .kind = PARAMETER_RANGE_MINMAX,
        .first = gensym("minimum"),
        .second = gensym("maximum"),
        .hasrange = (method)numberbox_hasrange,
    };
    class_parameter_mappable(c, &range);
    numberbox_class = c;
    numberbox_decimals = decimals;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

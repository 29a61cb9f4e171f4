// sw5: the swatches of a palette. A click takes the colour of one. Into an empty one, or with
// Shift, it stores the present colour; with Option it empties the swatch.
//
// A chosen colour goes to the colour controls through the left outlet, as "colorinfo", and its
// opacity in percent through the right one, as "set". A number is a new opacity.
#include "../colorcontrol.h"

// Holds a grid of stored colours and passes them between a palette, the mouse and other colour
// controls. A palette fills the swatches; a press then picks, stores or empties one, and whoever
// listens hears of it by notification and can read the swatch with getcolorinfo. A pick makes the
// swatch's colorinfo the present one and sends opacity and colour, while a list that comes in is
// taken but sent no further. The swatch array only grows, apart from running out of memory, and
// its count may differ from rows times columns, so both limits are tested.
typedef struct swatch {
    bool filled;
    colorinfo info;
} swatch;

typedef struct sw5 {
    colorcontrol control; // its outlet is the left one
    // The right outlet, for "set" and a percentage.
    outlet* opacity;
    long rows, columns;
    swatch* swatches; // as many as there are places, and more when the palette has them
    long count;
    // Comes with the palette and stops sw5_store.
    bool readonly;
    bool pressed; // on a swatch that was filled
} sw5;

static zubclass* sw5_class;

// --- The palette

static void sw5_setcount(sw5* x, long count) {
    if (count <= x->count)
        return;
    swatch* more = sysmem_resizeptrclear(x->swatches, (uint64_t)count * sizeof(swatch));
    x->swatches = more;
    x->count = more ? count : 0;
}

// Replaces all swatches. "usercolors", with a whole colorinfo for each, is preferred; "colors", a
// flat list of numbers, is read only without it. With neither, the grid stays empty.
static void sw5_palette(sw5* x, _dictionary* palette) {
    long readonly, count = 0;
    atom* atoms = NULL;
    // Emptied first, so that a shorter palette leaves none of the old colours behind.
    for (long i = 0; i < x->count; ++i)
        x->swatches[i].filled = false;
    dictionary_getdeflong(palette, gensym("readonly"), &readonly, 0);
    x->readonly = readonly != 0;
    if (!dictionary_getatoms(palette, gensym("usercolors"), &count, &atoms)) {
        sw5_setcount(x, count);
        // Also held to x->count, which is 0 if the swatches couldn't grow.
        for (long i = 0; i < count && i < x->count; ++i) {
            void* d = atom_getobjclass(atoms + i, gensym("dictionary"));
            long size = 0;
            atom* info = NULL;
            swatch* s = x->swatches + i;
            s->info.transform = gensym("");
            // An entry that is no dictionary or can't be read leaves an empty swatch, and those
            // after it keep their places.
            s->filled = d && !dictionary_getatoms(d, gensym("colorinfo"), &size, &info) &&
                        colorinfo_read(&s->info, size, info);
        }
    } else if (!dictionary_getatoms(palette, gensym("colors"), &count, &atoms)) {
        // Four numbers make a colour: 10 atoms give 2 swatches, and the last 2 atoms are ignored.
        sw5_setcount(x, count / 4);
        for (long i = 0; i < count / 4 && i < x->count; ++i) {
            // Four numbers can't name a transform, so it is set beforehand.
            x->swatches[i].info.transform = gensym("mix with black");
            x->swatches[i].filled = colorinfo_read(&x->swatches[i].info, 4, atoms + 4 * i);
        }
    }
    jbox_redraw(&x->control.box);
}

// Hands over a new array that the caller has to free. An index out of range, an empty swatch or
// lack of memory gives 0 and null.
static void sw5_getcolorinfo(sw5* x, long index, long* count, atom** atoms) {
    *count = 0;
    *atoms = NULL;
    if (index < 0 || index >= x->count || !x->swatches[index].filled)
        return;
    *atoms = sysmem_newptr(COLORINFO_SIZE * sizeof(atom));
    if (!*atoms)
        return;
    *count = COLORINFO_SIZE;
    colorinfo_write(&x->swatches[index].info, *atoms);
}

// --- Edits

static void sw5_showothers(sw5* x) {
    atom atoms[COLORINFO_SIZE];
    colorinfo_write(&x->control.info, atoms);
    outlet_anything(x->control.out, gensym("colorinfo"), COLORINFO_SIZE, atoms);
}

// The end of a chain of controls: what arrives here is sent nowhere.
static void sw5_dolist(sw5* x, symbol* selector, long argc, atom* argv) {
    colorinfo info = x->control.info;
    if (!colorinfo_read(&info, argc, argv))
        return;
    // Takes the colour and tells listeners, without a send that could run in a circle.
    colorcontrol_take(&x->control, &info);
    colorcontrol_tell(&x->control, "coloredited");
}

static void sw5_list(sw5* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)sw5_dolist, selector, argc, argv);
}

// Takes percent and holds it to 0 to 100: 40 becomes 0.4, and 250 becomes 1.
static void sw5_setalpha(sw5* x, double percent) {
    if (!(percent > 0)) // also what is no number
        percent = 0;
    x->control.info.shown.alpha = percent > 100 ? 1 : percent / 100;
    // The base gets the same opacity, so that variations made from it agree with the colour shown.
    x->control.info.base.alpha = x->control.info.shown.alpha;
    jbox_redraw(&x->control.box);
}

// Unlike a float, an int counts as an edit: listeners are told, and the other controls get the
// colour.
static void sw5_doint(sw5* x, symbol* selector, long argc, atom* argv) {
    sw5_setalpha(x, atom_getfloat(argv));
    colorcontrol_tell(&x->control, "coloredited");
    sw5_showothers(x);
}

static void sw5_int(sw5* x, long percent) {
    atom a;
    atom_setlong(&a, percent);
    defer(x, (method)sw5_doint, NULL, 1, &a);
}

static void sw5_dofloat(sw5* x, symbol* selector, long argc, atom* argv) {
    sw5_setalpha(x, atom_getfloat(argv));
}

// Only shows.
static void sw5_float(sw5* x, double percent) {
    atom a;
    atom_setfloat(&a, percent);
    defer(x, (method)sw5_dofloat, NULL, 1, &a);
}

// --- The mouse

static void sw5_choose(sw5* x, long index) {
    colorcontrol_take(&x->control, &x->swatches[index].info);
    colorcontrol_tell(&x->control, "colorchosen");
    atom percent;
    // Adding 0.5 rounds to the nearest percent: 0.296 gives 30, not 29.
    atom_setlong(&percent, (long)(x->control.info.shown.alpha * 100 + 0.5));
    outlet_send sends;
    // Opacity goes out on the right first, then the colour on the left. The first send can have
    // effects on this object, so sends.from is asked before x is used again.
    outlet_sends_begin(&sends, x->control.out);
    outlet_anything(x->opacity, gensym("set"), 1, &percent);
    if (sends.from)
        sw5_showothers(x);
    outlet_sends_end(&sends);
}

// Stores or empties. An emptied swatch gets the present colour as well, but filled is what counts.
// A read-only palette changes nothing and notifies nobody.
static void sw5_store(sw5* x, long index, bool filled) {
    if (x->readonly)
        return;
    x->swatches[index].filled = filled;
    x->swatches[index].info = x->control.info;
    jbox_redraw(&x->control.box);
    // The pointer carries the index itself, not an address.
    object_notify(x, gensym("colorstored"), (void*)index);
}

// Gives the index, counted row by row, or -1 where there is no swatch.
static long sw5_getswatch(sw5* x, void* view, _pt point, long modifiers) {
    _pt place;
    if (!colorcontrol_getplace(&x->control, view, point, modifiers, &place))
        return -1;
    // With 10 columns and 3 rows, the place (0.35, 0.5) is column 3 in row 1, so index 13. The far
    // edges would give 10 and 3, which the next lines take back by one.
    long column = (long)(place.x * (double)x->columns), row = (long)(place.y * (double)x->rows);
    column = column < x->columns ? column : x->columns - 1;
    row = row < x->rows ? row : x->rows - 1;
    long index = row * x->columns + column;
    return index < x->count ? index : -1;
}

static void sw5_mousedown(sw5* x, void* view, _pt point, long modifiers) {
    enum { SHIFT = 2, OPTION = 8 };
    long index = sw5_getswatch(x, view, point, modifiers);
    // Before any return, so that a press that picks nothing doesn't leave an old drag running.
    x->pressed = false;
    if (index < 0)
        return;
    // Option is tested first and so wins over Shift.
    if (modifiers & OPTION) {
        if (x->swatches[index].filled)
            sw5_store(x, index, false);
    } else if (modifiers & SHIFT || !x->swatches[index].filled) {
        sw5_store(x, index, true);
    } else {
        // Only a pick starts a drag; after storing or emptying, moving the mouse does nothing.
        x->pressed = true;
        object_notify(x, gensym("drag_start"), NULL);
        sw5_choose(x, index);
    }
}

static void sw5_mousedrag(sw5* x, void* view, _pt point, long modifiers) {
    long index = x->pressed ? sw5_getswatch(x, view, point, modifiers) : -1;
    // Empty swatches are passed over. A swatch that shows the present colour is, too, so that
    // moving within one doesn't send it again and again.
    if (index >= 0 && x->swatches[index].filled &&
        !jrgba_compare(&x->swatches[index].info.shown, &x->control.info.shown))
        sw5_choose(x, index);
}

static void sw5_mouseup(sw5* x, void* view, _pt point, long modifiers) {
    // Ends only what a pick began, in step with drag_start.
    if (x->pressed)
        colorcontrol_mouseup(&x->control, view, point, modifiers);
    x->pressed = false;
}

// --- Looks

static void sw5_paint(sw5* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    double width = r.width / (double)x->columns, height = r.height / (double)x->rows;
    _jrgba hole = {0, 0, 0, 1}, edge = hole, ring = hole;
    jcolor_getcolor(gensym("toolbar_searchbar_background"), &hole, NULL);
    jcolor_getcolor(gensym("inspector_headerline"), &edge, NULL);
    jcolor_getcolor(gensym("patcher_box_selection"), &ring, NULL);
    // After a change of size the grid can for a moment have more places than there are swatches.
    for (long i = 0; i < x->rows * x->columns && i < x->count; ++i) {
        const swatch* s = x->swatches + i;
        // With 10 columns in a box of 200 by 60, index 13 is column 3 in row 1, at left 60 and top
        // 20.
        double left = (double)(i % x->columns) * width, top = (double)(i / x->columns) * height;
        // Goes by colour, not by index, so two swatches with the same colour both get the ring.
        bool present = s->filled && jrgba_compare(&s->info.shown, &x->control.info.shown);
        jgraphics_set_source_jrgba(g, &hole); // also below what is transparent
        jgraphics_rectangle_fill_fast(g, left + 2, top + 2, width - 4, height - 4);
        if (s->filled) {
            jgraphics_set_source_jrgba(g, &s->info.shown);
            jgraphics_rectangle_fill_fast(g, left + 2, top + 2, width - 4, height - 4);
        }
        if (s->filled && !present)
            continue;
        // The ring, 2 wide, covers the border outside the fill; the thin edge of an empty swatch
        // lies just inside it.
        double inset = present ? 1 : 2.5;
        jgraphics_set_source_jrgba(g, present ? &ring : &edge);
        jgraphics_set_line_width(g, present ? 2 : 1);
        jgraphics_rectangle(g, left + inset, top + inset, width - 2 * inset, height - 2 * inset);
        jgraphics_stroke(g);
    }
}

static void sw5_assist(sw5* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"\"colorinfo\" and the Chosen Color", "\"set\" and Its Opacity"};
    strncpy_zero(
        text, kind == ASSIST_INLET ? "A Color to Edit, Number Is an Opacity" : outlets[index == 1],
        512);
}

// --- Life

// On the main thread, which alone reads the swatches.
static void sw5_fit(sw5* x, symbol* selector, long argc, atom* argv) {
    sw5_setcount(x, x->rows * x->columns);
}

enum { most_lines = 100 }; // rows, and columns

// Serves both attributes and tells them apart by name; symbols with the same text are the same
// pointer, so == is enough. At least 1 is kept, as painting divides by both.
static long sw5_setsize(sw5* x, void* attribute, long count, atom* atoms) {
    symbol* name = object_method(attribute, gensym("getname"));
    if (count > 0) {
        long wanted = atom_getlong(atoms);
        if (wanted < 1)
            wanted = 1;
        if (wanted > most_lines)
            wanted = most_lines;
        *(name == gensym("rows") ? &x->rows : &x->columns) = wanted;
    }
    // The swatches follow later, so until then the loops and sw5_getswatch have to respect count.
    defer(x, (method)sw5_fit, NULL, 0, NULL);
    return KERR_NONE;
}

static void sw5_free(sw5* x) {
    jbox_free(&x->control.box);
    if (x->swatches)
        sysmem_freeptr(x->swatches);
}

static void* sw5_new(symbol* name, long argc, atom* argv) {
    sw5* x = colorcontrol_create(sw5_class, argc, argv);
    if (!x)
        return NULL;
    // Made first, so it is the right one.
    x->opacity = outlet_new(x, NULL);
    x->control.out = outlet_new(x, NULL);
    x->rows = 3;
    x->columns = 10;
    // 3 rows of 10. The swatches exist before colorcontrol_load, whose attributes may ask for
    // another size.
    sw5_setcount(x, 30);
    colorcontrol_load(&x->control, argc, argv);
    jbox_ready(&x->control.box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("sw5", (method)sw5_new, (method)sw5_free, sizeof(sw5), NULL, ATYPE_GIMME, 0);
    colorcontrol_initclass(c, "0. 0. 200. 60.");
    // sw5_setsize stores the value itself, so its limits have to agree with the ones given here.
    box_addnumber(c, "Appearance", "rows", "long", "Rows", "3", 1, most_lines, (method)sw5_setsize,
                  offsetof(sw5, rows));
    box_addnumber(c, "Appearance", "columns", "long", "Columns", "10", 1, most_lines,
                  (method)sw5_setsize, offsetof(sw5, columns));
    class_addmethod(c, (method)sw5_palette, "palette", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_getcolorinfo, "getcolorinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sw5_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)sw5_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)sw5_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw5_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    sw5_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

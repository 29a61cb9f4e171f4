// tab: a row of tabs. A click, a number or a name chooses one, also the one that is chosen already:
// whoever follows the attribute "activetab" hears of each choice. "set" chooses silently.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>

// Called when a tab is pressed, with its name when it was the chosen one, else with null. The
// rectangle is that of the tab on the view's canvas.
typedef void (*dragcallback)(void* object, void* view, symbol* name, _rect* rect, double offset);

// One box with its tabs. The array and its count change together under the lock; the chosen index
// is atomic and is read without it. Everything that chooses a tab goes through the attribute
// "activetab", and tab_send then reads the result back from here.
typedef struct tab {
    _jbox box;
    outlet* indexes;
    outlet* names;
    systhread_mutex* lock; // guards the tabs
    long count;
    symbol** tabs;
    // Counted from 0. It may lie beyond the last tab, as tab_setactive checks no upper end:
    // tab_send then sends nothing and tab_name gives an empty name.
    atomic_long active;
    keptvalue kept;
    // Null until somebody sets it; tab_mousedown then goes straight to choosing.
    dragcallback drag;
    object* dragobject;
    long ignored; // the value of attributes that are accepted, but change nothing
    // The attribute "textcolor" is stored here. The attribute "tabcolor" has no field of its own
    // and passes its values on to that one.
    _jrgba tabcolor;
    _jrgba htabcolor; // of the chosen one
} tab;

// How atoms become a name.
enum { TAB_TEXT = ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE | ATOM_GETTEXT_EXACT };

static zubclass* tab_class;

// Check and read share one lock, so tab_settabs can't free the array in between. The symbol may
// leave the lock, since it belongs to the symbol table and not to the array. An index outside the
// tabs gives an empty name.
static symbol* tab_name(tab* x, long index) {
    systhread_mutex_lock(x->lock);
    symbol* name = index >= 0 && index < x->count ? x->tabs[index] : gensym("");
    systhread_mutex_unlock(x->lock);
    return name;
}

// The count may be outdated as soon as the lock is released, so tab_name checks an index again.
static long tab_getcount(tab* x) {
    systhread_mutex_lock(x->lock);
    long count = x->count;
    systhread_mutex_unlock(x->lock);
    return count;
}

// -1 without a tab of that name.
static long tab_find(tab* x, symbol* name) {
    long found = -1;
    systhread_mutex_lock(x->lock);
    // Symbols of equal text are the same pointer, so no text is compared. The first match ends the
    // loop: of the tabs "a", "b", "a" the name "a" finds 0.
    for (long i = 0; i < x->count && found < 0; ++i)
        if (x->tabs[i] == name)
            found = i;
    systhread_mutex_unlock(x->lock);
    return found;
}

// --- Choosing

static void tab_send(tab* x) {
    // This also covers a box without tabs, where active is 0 and the count is 0 as well.
    if (x->active >= tab_getcount(x))
        return;
    atom name;
    atom_setsym(&name, tab_name(x, x->active));
    outlet_send sends;
    // The name leaves before the number, from right to left. Whatever it sets off runs before
    // outlet_atoms returns, which is why the number depends on a second look at sends.from.
    outlet_sends_begin(&sends, x->indexes);
    outlet_atoms(x->names, 1, &name);
    if (sends.from)
        outlet_int(x->indexes, x->active);
    outlet_sends_end(&sends);
}

// By its number, or by its name. False when there is no such tab.
static bool tab_choose(tab* x, long argc, atom* argv) {
    // The index stays -1 without arguments, when no text can be made and when no tab has the name,
    // so the one range check below refuses all of these.
    long index = -1, size = 0;
    char* name = NULL;
    // A single number is an index, even when a tab is called "2": 2 chooses the third tab, and 1.7
    // the second. Several atoms are joined into one text, so that the two words low pass find the
    // tab "low pass".
    if (argc == 1 && argv->type != ATYPE_SYM)
        index = atom_getlong(argv);
    else if (argc > 0 && !atom_gettext(argc, argv, &size, &name, TAB_TEXT))
        index = tab_find(x, gensym(name));
    // atom_gettext allocated the text, as it was given no memory, and gensym has its own copy.
    if (name)
        sysmem_freeptr(name);
    if (index < 0 || index >= tab_getcount(x))
        return false;
    // Setting the attribute instead of the field runs tab_setactive and tells those who follow the
    // attribute.
    object_attr_setlong(x, gensym("activetab"), index);
    return true;
}

static void tab_set(tab* x, symbol* selector, long argc, atom* argv) {
    tab_choose(x, argc, argv);
}

// Number, symbol, other words, click and a restored value all arrive here. Nothing is sent when
// tab_choose finds no such tab, and the old choice stays.
static void tab_list(tab* x, symbol* selector, long argc, atom* argv) {
    if (tab_choose(x, argc, argv))
        tab_send(x);
}

// Wrapped in an atom, the number goes through the same range check as a list.
static void tab_int(tab* x, long index) {
    atom a;
    atom_setlong(&a, index);
    tab_list(x, NULL, 1, &a);
}

static void tab_symbol(tab* x, symbol* name) {
    atom a;
    atom_setsym(&a, name);
    tab_list(x, NULL, 1, &a);
}

// A name, as it leaves other tabs and menus.
static void tab_anything(tab* x, symbol* selector, long argc, atom* argv) {
    // A name of several words arrives with its first word as the selector, so the selector has to
    // be joined with the arguments before the search. The buffer belongs to this method and is
    // freed after sending.
    atombuf* all = box_wholemessage(selector, argc, argv);
    if (!all)
        return;
    tab_list(x, NULL, all->count, all->atoms);
    atombuf_free(all);
}

static void tab_bang(tab* x) {
    tab_send(x);
}

static void tab_loadbang(tab* x) {
    // Whether the value is sent at loading depends on what tab_new and tab_setactive have noted in
    // kept.
    if (box_playsvalue(x, &x->kept))
        box_playvalue(x, (method)tab_send);
}

// --- Attributes

static long tab_settabs(tab* x, void* attribute, long count, atom* atoms) {
    // The new array is complete before the lock is taken, so readers wait just for the exchange.
    // No atoms or no memory leave the box without tabs.
    symbol** names = count > 0 ? sysmem_newptr((uint64_t)count * sizeof(symbol*)) : NULL;
    for (long i = 0; names && i < count; ++i) {
        long size = 0;
        char* text = NULL; // numbers are names, too
        atom_gettext(1, atoms + i, &size, &text, TAB_TEXT);
        // An atom without text still takes its place under an empty name, so the indexes of those
        // after it don't shift.
        names[i] = gensym(text ? text : "");
        if (text)
            sysmem_freeptr(text);
    }
    systhread_mutex_lock(x->lock);
    symbol** before = x->tabs;
    x->tabs = names;
    x->count = names ? count : 0;
    // With two tabs left, a chosen index of 2 falls back to 0, while 1 stays. The field is written
    // directly, so this sends no notice and leaves kept as it was.
    if (x->active >= x->count)
        x->active = 0;
    systhread_mutex_unlock(x->lock);
    // Nobody can still be reading the old array: readers hold the lock while they use it, and the
    // field already points to the new one.
    if (before)
        sysmem_freeptr(before);
    return KERR_NONE;
}

static long tab_gettabs(tab* x, void* attribute, long* count, atom** atoms) {
    char allocated;
    systhread_mutex_lock(x->lock);
    // The lock is held until the names are copied, so count and array belong together. Room for at
    // least one atom is asked for even without tabs; the count is then set to 0.
    long result = atom_alloc_array(x->count ? x->count : 1, count, atoms, &allocated);
    if (!result) {
        *count = x->count < *count ? x->count : *count;
        for (long i = 0; i < *count; ++i)
            atom_setsym(*atoms + i, x->tabs[i]);
    }
    systhread_mutex_unlock(x->lock);
    return result;
}

static long tab_getactivename(tab* x, void* attribute, long* count, atom** atoms) {
    char allocated;
    long result = atom_alloc(count, atoms, &allocated);
    return result ? result : atom_setsym(*atoms, tab_name(x, x->active));
}

static long tab_setactivename(tab* x, void* attribute, long count, atom* atoms) {
    // An unknown name or a missing value is passed over without an error. A known one goes on as a
    // number, so both attributes end in tab_setactive.
    long index = count > 0 ? tab_find(x, atom_getsym(atoms)) : -1;
    return index < 0 ? KERR_NONE : object_attr_setlong(x, gensym("activetab"), index);
}

// The setter behind every choice. It notes first that the value was set, even when no atom came
// with it.
static long tab_setactive(tab* x, void* attribute, long count, atom* atoms) {
    box_setsvalue(&x->kept);
    if (count < 1)
        return KERR_NONE;
    long now = atom_getlong(atoms);
    // The exchange returns the old index in the same step, so of two threads that set the same new
    // value one sends the notice. Setting 1 while 1 is chosen sends none from here.
    if (atomic_exchange(&x->active, now) != now)
        object_notify(x, common_sym(modified), NULL);
    return KERR_NONE;
}

// Another name of the text's colour.
static long tab_gettabcolor(tab* x, void* attribute, long* count, atom** atoms) {
    return object_attr_getvalueof(x, gensym("textcolor"), count, atoms);
}

static long tab_settabcolor(tab* x, void* attribute, long count, atom* atoms) {
    return object_attr_setvalueof(x, gensym("textcolor"), count, atoms);
}

// --- The mouse

static void tab_setdragcallback(tab* x, dragcallback function, object* receiver) {
    // A null function switches the callback off again. The receiver is handed back as its first
    // argument.
    x->drag = function;
    x->dragobject = receiver;
}

static void tab_mousedown(tab* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    _rect r;
    // Read once, so that width, clipping and index fit each other even if the tabs change
    // meanwhile. Without tabs the division below is never reached.
    long count = tab_getcount(x);
    if (!count || jbox_get_rect_for_view(x, view, &r))
        return;
    double width = r.width / (double)count;
    long index = (long)(point.x / width);
    // A press on the right edge would be one too far: in a box 90 wide with three tabs, 90 / 30
    // gives 3, which becomes 2.
    index = index < 0 ? 0 : index >= count ? count - 1 : index;
    // The point counts from the box's own edge, the rectangle from the canvas: with r.x at 100 and
    // tabs 30 wide, tab 1 begins at 130.
    _rect place = {r.x + (double)index * width, r.y, width, r.height};
    if (x->drag) {
        // The callback runs before the choice, so it can tell a press on the tab that was chosen
        // already. It may free the box, hence the watch: x must not be touched once unwatch
        // returns false.
        eventcontext_watch(x);
        x->drag(x->dragobject, view, index == x->active ? tab_name(x, index) : NULL, &place, 0.);
        if (!eventcontext_unwatch())
            return; // it opened a menu, and the box went meanwhile
    }
    // The index is checked again on this way, in case the callback has removed tabs.
    tab_int(x, index);
}

// --- Looks

static void tab_paint(tab* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    enum { CENTRED = 4 | 32, LINE = 2, MARGIN = 4 };
    t_jfont* font = jbox_createfont(x);
    long count = tab_getcount(x);
    // The 1 keeps the division defined without tabs; the loop then draws nothing.
    double width = r.width / (double)(count ? count : 1);
    for (long i = 0; i < count; ++i) {
        const _jrgba* color = i == x->active ? &x->htabcolor : &x->tabcolor;
        double left = (double)i * width;
        t_jtextlayout* layout = jtextlayout_create();
        // The text gets the tab's width less a margin on each side, 52 of 60, and leaves the
        // lowest two units free for the line under the chosen tab.
        jtextlayout_set(layout, tab_name(x, i)->name, font, left + MARGIN, 0, width - 2 * MARGIN,
                        r.height - LINE, CENTRED, TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
        jtextlayout_settextcolor(layout, color);
        jtextlayout_draw(layout, g);
        jtextlayout_destroy(layout);
        if (i != x->active)
            continue;
        double text = 0, height;
        jfont_text_measure(font, tab_name(x, i)->name, &text, &height);
        text += 12; // on both sides together
        // A text 40 wide gets a line of 52, which in a tab of 100 begins 24 from its left edge. A
        // longer text is cut off by the layout, so its line is no wider than the tab.
        text = text < width ? text : width;
        jgraphics_set_source_jrgba(g, color);
        jgraphics_rectangle_fill_fast(g, left + (width - text) / 2, r.height - LINE, text, LINE);
    }
    jfont_destroy(font);
}

static void tab_assist(tab* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"Number of the Chosen Tab", "Name of the Chosen Tab"};
    strncpy_zero(text, kind == ASSIST_INLET ? "Number or Name Chooses a Tab" : outlets[index == 1],
                 512);
}

// --- Its state

static long tab_getvalueof(tab* x, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)x->active);
}

static long tab_setvalueof(tab* x, long count, atom* atoms) {
    // A restored value works like a message: it is checked, chosen and sent. Atoms after the first
    // are ignored.
    if (count > 0)
        tab_list(x, NULL, 1, atoms);
    return KERR_NONE;
}

static void tab_jsave(tab* x, _dictionary* d) {
    // A copy, because box_savesvalue gets its address; what stands there afterwards is written.
    int64_t active = x->active;
    if (box_savesvalue(&x->kept, &active))
        dictionary_appendlong(d, gensym("activetab"), active);
}

static void tab_preset(tab* x) {
    // The preset gives the number back as an "int" message, so recalling it chooses the tab and
    // sends.
    preset_int(x, x->active);
}

// --- Life

static void tab_free(tab* x) {
    // The box is taken down first, while the tabs and the lock that painting needs still exist.
    jbox_free(&x->box);
    if (x->tabs)
        sysmem_freeptr(x->tabs);
    if (x->lock)
        systhread_mutex_free(x->lock);
}

static void* tab_new(symbol* name, long argc, atom* argv) {
    tab* x = box_create(tab_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    // Needed before tab_settabs below, which locks it.
    systhread_mutex_new(&x->lock, 0);
    // Outlets are made from right to left, so the number is the left one, as tab_assist describes
    // them.
    x->names = outlet_new(x, NULL);
    x->indexes = intout(x);
    atom names[3];
    atom_setsym(names, gensym("one"));
    atom_setsym(names + 1, gensym("two"));
    atom_setsym(names + 2, gensym("three"));
    // The three names are set before the dictionary is read, so that saved tabs replace them.
    tab_settabs(x, NULL, 3, names);
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    // Comes after the attributes, since it takes the index they have set, and whether the
    // dictionary had one at all.
    box_keepvalue(&x->kept, dictionary_hasentry(d, gensym("activetab")), x->active);
    jbox_ready(&x->box);
    return x;
}

// Shows the attribute under "Value", repaints the box when it changes and saves it with the
// patcher. A later call can override one of these, as "activetab" does with "save".
static void tab_addattr(zubclass* c, const char* name, const char* label, void* attribute) {
    class_addattr(c, attribute);
    class_attr_addattr_format(c, name, "label", gensym("symbol"), 0, "z", label);
    class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, "Value");
    class_attr_addattr_parse(c, name, "paint", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("tab", (method)tab_new, (method)tab_free, sizeof(tab),
                               boxflag_fontattr, "0. 0. 200. 30.");
    box_addfontstyle(c);
    tab_addattr(c, "tabs", "Tabs",
                attribute_new("tabs", gensym("atom"), 0, (method)tab_gettabs, (method)tab_settabs));
    box_markbasic(c, "tabs");
    // Without a getter of its own the attribute is read straight from the field at this offset;
    // writing goes through tab_setactive.
    void* active = attr_offset_new("activetab", gensym("long"), 0, NULL, (method)tab_setactive,
                                   offsetof(tab, active));
    // Clips at 0 below and has no upper limit, as the number of tabs varies.
    attr_addfilterset_clip(active, 0, 0, 1, 0);
    tab_addattr(c, "activetab", "Chosen Tab", active);
    class_attr_addattr_parse(c, "activetab", "save", gensym("long"), 0, "0"); // "jsave" does it
    class_addattr(c, attribute_new("activetabname", gensym("symbol"), 0, (method)tab_getactivename,
                                   (method)tab_setactivename));
    class_attr_addattr_parse(c, "activetabname", "invisible", gensym("long"), 0, "1");
    const char* others[] = {"mode", "valign", "segmented", "colorselectedtext"};
    for (int i = 0; i < 4; ++i) {
        // All four names share one field and have no setter, so old patchers can set them without
        // an error.
        class_addattr(
            c, attr_offset_new(others[i], gensym("long"), 0, NULL, NULL, offsetof(tab, ignored)));
        class_attr_addattr_parse(c, others[i], "invisible", gensym("long"), 0, "1");
    }
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor", offsetof(tab, tabcolor));
    class_addattr(c, attribute_new("tabcolor", gensym("float64"), 0, (method)tab_gettabcolor,
                                   (method)tab_settabcolor));
    class_attr_addattr_parse(c, "tabcolor", "invisible", gensym("long"), 0, "1");
    class_addstyleattr(c, "htabcolor", "Text Color of the Chosen Tab", "color",
                       offsetof(tab, htabcolor));

    class_addmethod(c, (method)tab_bang, "bang", 0);
    class_addmethod(c, (method)tab_loadbang, "loadbang", 0);
    class_addmethod(c, (method)tab_int, "int", ATYPE_LONG, 0);
    // stdfloat passes the number on to the "int" method.
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)tab_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)tab_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)tab_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)tab_setdragcallback, "setdragcallback", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_preset, "preset", 0);
    class_addmethod(c, (method)tab_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)tab_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    tab_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What stands in for objects and boxes whose class is missing: it keeps their cords and all that
// their file says about them.

#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>
#include <vector>

// Stands in for a box or object whose class can't be found. A stripped clone of the dictionary it
// was made from is stored under "bogusdict" in the obex of its box; ports are made from it, and on
// saving its entries go back into the new record wherever the box doesn't speak for itself. The
// class jbogus sits inside an object box and juibogus is a whole box, but both share this store
// and the port functions. The dictionary must be kept first, since making ports and appending
// entries read it through kept_by.
struct juibogus {
    _jbox box;
    symbol* realclass;
};

static zubclass *s_jbogus_class, *s_juibogus_class;

static void* jbogus_donothing() {
    return nullptr;
}

// The size counts the closing zero and must be at least 1. With 256, a text of 255 bytes is copied
// whole, while one of 256 is cut to what whole_characters allows within 255.
static void copy_text(char* to, const std::string& text, size_t size) {
    const long length =
        text.size() < size ? (long)text.size() : whole_characters(text.c_str(), (long)size - 1);
    memcpy(to, text.data(), length);
    to[length] = 0;
}

// Hands out the stored dictionary itself, not a clone, or null when nothing was kept. Whoever
// needs one to give away clones it, as jbogus_predecessor does.
static _dictionary* kept_by(_jbox* x) {
    void* kept = nullptr;
    object_obex_lookup(x, "bogusdict"_sym, &kept);
    return (_dictionary*)kept;
}

// Ports. Cords from a file make those that they need.

// No class has as many. A damaged file must not fill the memory with them.
constexpr long most_ports = 4096;

// Here n is an index from 0, not a count. Inlets are only appended at the end, so those already
// there keep their index, and asking for one that exists adds nothing.
void* jbogus_makeinlet(_jbox* x, long n) {
    if (!x->firstin || n < 0 || n >= most_ports)
        return nullptr;
    // With 2 inlets and n = 4, missing starts at 3 and the indexes 2, 3 and 4 are added.
    for (long missing = n + 1 - jbox_numinlets(x); missing > 0; --missing)
        if (!inlet_append(x->firstin, x->firstin, nullptr, nullptr))
            return nullptr;
    jbox_io(x);
    return jbox_getinlet(x, n);
}

// Works like jbogus_makeinlet. The types that the file gives the outlets aren't applied here;
// restore_ports writes them back on saving.
outlet* jbogus_makeoutlet(_jbox* x, long n) {
    if (!x->firstin || n < 0 || n >= most_ports)
        return nullptr;
    for (long missing = n + 1 - jbox_numoutlets(x); missing > 0; --missing)
        if (!outlet_append(x->firstin, nullptr, nullptr))
            return nullptr;
    jbox_io(x);
    return jbox_getoutlet(x, n);
}

// Turns the counts of the file into the index of the last port: numinlets 3 asks for inlet 2,
// which makes 0 and 1 too. A count above most_ports, such as 5000, makes no ports at all rather
// than 4096.
void jbogus_makeports(_jbox* x) {
    long inlets = 0, outlets = 0;
    dictionary_getdeflong(kept_by(x), "numinlets"_sym, &inlets, 0);
    dictionary_getdeflong(kept_by(x), "numoutlets"_sym, &outlets, 0);
    if (inlets > 0)
        jbogus_makeinlet(x, inlets - 1);
    if (outlets > 0)
        jbogus_makeoutlet(x, outlets - 1);
}

// What the file says.

// What undo and redo say of boxes, also in the patchers inside: no file has it.
static void forget_run(_dictionary* box) {
    // Goes down through patchers within patchers to any depth, as each inner box can hold a
    // patcher with boxes of its own.
    forget_entries(box, {"orderfront"_sym, "orderbefore"_sym, "unfitted"_sym, "progress"_sym});
    for (_dictionary* const each : dictionaries_in(dictionary_in(box, "patcher"_sym), "boxes"_sym))
        if (_dictionary* const inner = dictionary_in(each, "box"_sym))
            forget_run(inner);
}

// No file has what runs, and a copy begins anew. What the patcher around knows of its parameters
// stays.
static void forget_running(_dictionary* d) {
    _dictionary* const predecessor = dictionary_in(d, "predecessor"_sym);
    long left = 0;
    for (symbol* const key : {"legacy"_sym, "box"_sym}) {
        _dictionary* const record = dictionary_in(predecessor, key);
        _dictionary* const parameters =
            dictionary_in(dictionary_in(record, "progress"_sym), "##parameters##"_sym);
        // The parameters must be cloned before forget_run, which removes the whole "progress"
        // entry that they live in. Afterwards a new "progress" with nothing but them is put in its
        // place.
        _dictionary* const known = parameters ? new_record() : nullptr;
        if (known)
            add_record(known, "##parameters##"_sym, dictionary_clone(parameters));
        if (record)
            forget_run(record);
        if (known)
            add_record(record, "progress"_sym, known);
        // Counts what is left in both records together. A lone text gives 1 and the predecessor
        // goes; a text with saved parameters gives 2, as the new "progress" counts as an entry,
        // and it stays.
        left += record ? dictionary_getentrycount(record) : 0;
    }
    if (predecessor && left < 2) // its text alone
        forget_entries(d, {"predecessor"_sym});
}

// Strips a clone, so the caller's dictionary keeps the entries that making the box still needs.
// With null, what was kept before stays.
void jbogus_keepdictionary(_jbox* x, _dictionary* d) {
    _dictionary* const kept = d ? dictionary_clone(d) : nullptr;
    if (!kept)
        return;
    dictionary_readonly(kept, 1);
    restore_placeholders(kept);
    // These belong to the making of a box.
    forget_entries(kept, {"#P"_sym, "arguments"_sym, "realclass"_sym, "###box###"_sym,
                          "donewobj"_sym, "noeval"_sym, "fixwidth"_sym, "rect"_sym,
                          "patching_position"_sym, "presentation_position"_sym, "boxtext"_sym});
    forget_run(kept);
    // Depends on the order of the values of Road: those before typed lose the running state.
    // jbogus_appendkept makes the same test on the way out, so change both together.
    if (Passage::road() < Road::typed)
        forget_running(kept);
    object_obex_store(x, "bogusdict"_sym, kept);
}

bool jbogus_keepslist(_jbox* x, symbol* key) {
    return dictionary_entryisatomarray(kept_by(x), key) != 0;
}

// Whether the record of the box says all about this key, also when it has no such entry.
static bool owned(_jbox* x, symbol* key) {
    for (symbol* name :
         {"zubclass"_sym, "hint"_sym, "annotation"_sym, "varname"_sym, "prototypename"_sym,
          "presentation_rect"_sym, "instance_attributes"_sym, "jspainterfile"_sym})
        if (key == name)
            return true;
    // Without a text field the box has no say about its text, so the kept entries count.
    if (x->textfield &&
        (key == "text"_sym || key == "linecount"_sym || key == "presentation_linecount"_sym))
        return true;
    // Asks the class, not the single object, so settings that add_settings puts on one box don't
    // count as owned here.
    void* const attribute = class_attr_get(object_class(x), key);
    return attribute && object_attr_getlong(attribute, "save"_sym);
}

// Gives the highest used index plus 1, not the number of cords: cords from outlets 0, 0 and 3 give
// 4, and no cords give 0.
long jbogus_usedports(_jbox* x, bool outlets) {
    struct {
        const _jbox* box;
        bool outlets;
        long count;
    } used{x, outlets, 0};
    // The plus sign turns the lambda into a plain function pointer, which can be cast to method.
    // That works only without captures, so the box and the side travel in the struct.
    jbox_applytolines(
        x,
        (method) +
            [](_jpatchline* line, decltype(used)* u) {
                // A cord leaves box1 and enters box2. Those that touch the box only with their
                // other end are passed over.
                if ((u->outlets ? line->box1 : line->box2) == u->box)
                    u->count = std::max<long>(u->count,
                                              (u->outlets ? line->outletnum : line->inletnum) + 1);
            },
        &used);
    return used.count;
}

// The number of ports and the types of outlets, unless cords need more.
static void restore_ports(_jbox* x, _dictionary* kept, _dictionary* d) {
    long inlets = 0, outlets = 0;
    // A return of 0 means found. The file may say 0 inlets though a cord enters the first one:
    // with drawfirstin at 1, one used inlet is still within the limit and the 0 is written back.
    if (!dictionary_getlong(kept, "numinlets"_sym, &inlets) &&
        jbogus_usedports(x, false) <= std::max(inlets, (long)x->drawfirstin))
        dictionary_appendlong(d, "numinlets"_sym, inlets);
    // If the file says 2 outlets and a cord leaves index 2, then 3 are used, and the count and
    // types already in the record stay. Both are left together so that they go on matching each
    // other.
    if (dictionary_getlong(kept, "numoutlets"_sym, &outlets) || jbogus_usedports(x, true) > outlets)
        return;
    dictionary_appendlong(d, "numoutlets"_sym, outlets);
    long count = 0;
    atom* types = nullptr;
    if (!dictionary_getatoms(kept, "outlettype"_sym, &count, &types)) // at its place in the order
        dictionary_appendatoms_flags(d, "outlettype"_sym, count, types, KFLAG_CLONE);
    else
        forget_entries(d, {"outlettype"_sym});
}

// Merges two lists: names already in the record come first, then those from the file that the box
// doesn't own and that aren't there yet. From "a" in the record and "a", "b" in the file comes
// "a", "b".
static void append_frozen_names(_jbox* x, _dictionary* kept, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<atom> names;
    // Copied out, because the entry these atoms belong to is replaced at the end.
    if (!dictionary_getatoms(d, "frozen_box_attributes"_sym, &count, &atoms))
        names.assign(atoms, atoms + count);
    if (dictionary_getatoms(kept, "frozen_box_attributes"_sym, &count, &atoms))
        return;
    for (const atom& name : std::vector<atom>(atoms, atoms + count)) {
        const auto same = [&name](const atom& a) {
            return a.type == ATYPE_SYM && a.value.as_sym == atom_getsym(&name);
        };
        if (!owned(x, atom_getsym(&name)) && std::none_of(names.begin(), names.end(), same))
            names.push_back(name);
    }
    if (!names.empty())
        dictionary_appendatoms_flags(d, "frozen_box_attributes"_sym, (long)names.size(),
                                     names.data(), KFLAG_CLONE);
}

// What the record already has wins, and the rest follows in the order of the source. Frozen names
// are left out because append_frozen_names has to merge them instead of choosing one list.
void jbogus_appendentries(_jbox* x, _dictionary* from, _dictionary* d) {
    for (const linklistelem* e = from ? from->order->head : nullptr; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        if (entry->key != "frozen_box_attributes"_sym && !dictionary_hasentry(d, entry->key) &&
            !owned(x, entry->key))
            dictionary_appendatom_flags(d, entry->key, &entry->value, KFLAG_CLONE);
    }
}

_dictionary* jbogus_predecessor(_jbox* x) {
    _dictionary* const found = dictionary_in(kept_by(x), "predecessor"_sym);
    return found ? dictionary_clone(found) : nullptr;
}

// The order matters. Entries come first, so that a predecessor taken from the kept dictionary is
// there for forget_running to strip; this touches only the record, not what is kept. The ports
// come later because they replace counts that the box wrote itself.
void jbogus_appendkept(_jbox* x, _dictionary* d) {
    _dictionary* const kept = kept_by(x);
    if (!kept)
        return;
    jbogus_appendentries(x, kept, d);
    if (Passage::road() < Road::typed)
        forget_running(d);
    restore_ports(x, kept, d);
    append_frozen_names(x, kept, d);
}

// The object in an object box.

static void* jbogus_new() {
    return object_alloc(s_jbogus_class);
}

// The buffer must hold 256 bytes. The name is the first word of the box's text, so "foo 440 1"
// gives "foo", unless nametab_helpname knows another for it. Without text it is "jbogus".
static void jbogus_helpname(void* x, char* name) {
    void* box = nullptr;
    object_obex_lookup(x, "#B"_sym, &box);
    const char* text = nullptr;
    long capacity = 0;
    if (box && ((_jbox*)box)->textfield)
        object_method(((_jbox*)box)->textfield, "gettextptr"_sym, &text, &capacity);
    if (!text || !*text) {
        copy_text(name, "jbogus", 256);
        return;
    }
    char word[256], known[256] = "";
    copy_text(word, std::string(text, strcspn(text, " \t\r\n")), sizeof(word));
    copy_text(name, nametab_helpname(known, gensym(word)) && *known ? known : word, 256);
}

// The box.

// Settings of the missing class can be read and changed like attributes.
static void add_settings(_jbox* x, _dictionary* d) {
    for (symbol* const key : keys_of(d)) {
        long argc = 0;
        atom* argv = nullptr;
        // The last condition is what adds the attribute, so it must stay last, behind the tests.
        // Keys that already are attributes are skipped, as are dictionaries, empty entries and
        // those that hold objects.
        if (key == "arguments"_sym || key == "#P"_sym || object_attr_get(x, key) ||
            dictionary_entryisdictionary(d, key) || dictionary_getatoms(d, key, &argc, &argv) ||
            argc < 1 ||
            std::any_of(argv, argv + argc, [](const atom& a) { return a.type == ATYPE_OBJ; }) ||
            object_addattr_atoms(x, key->name, "atom"_sym, ATTR_FLAG_NODICT, argc, argv))
            continue;
        for (const char* mark : {"save", "bogus"})
            object_attr_addattr_parse(x, key->name, mark, "char"_sym, 0, "1");
    }
}

static void* juibogus_new(symbol*, long argc, atom* argv) {
    _dictionary* const d = object_dictionaryarg(argc, argv);
    auto* const x = d ? (juibogus*)object_alloc(s_juibogus_class) : nullptr;
    if (!x)
        return nullptr;
    if (jbox_new(&x->box, boxflag_drawfirstin | boxflag_noborder | boxflag_growboth | 0x8, argc,
                 argv)) {
        object_free(x);
        return nullptr;
    }
    // The box is its own object. This must be set before jbogus_makeports, which makes nothing
    // while firstin is null.
    x->box.firstin = &x->box.header;
    x->box.bogus = 1;
    jbogus_keepdictionary(&x->box, d);
    if (_dictionary* const kept = kept_by(&x->box))
        add_settings(&x->box, kept);
    jbogus_makeports(&x->box);
    // Reads the original dictionary, since the kept clone has lost entries such as realclass.
    attr_dictionary_process(x, d);
    jbox_ready(&x->box);
    return x;
}

static void juibogus_free(juibogus* x) {
    jbox_free(&x->box);
}

static symbol* realclass(juibogus* x) {
    return x->realclass;
}

static void juibogus_postname(juibogus* x, symbol** name) {
    *name = x->realclass ? x->realclass : ps_;
}

static void juibogus_helpname(juibogus* x, char* name) {
    copy_text(name, x->realclass ? x->realclass->name : "", 256);
}

// Above the menu of the box stands what is missing.
static symbol* bogus_getmenuclassname(void* x) {
    char name[256] = "";
    object_method(x, "helpname"_sym, name);
    return gensym(name);
}

static void juibogus_paint(juibogus* x, void* view) {
    t_jgraphics* const g = g_windows.patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    // Only the size is needed from here on; drawing starts at the corner of the box itself.
    rect.x = rect.y = 0;
    jgraphics_set_source_rgba(g, 0.8, 0.8, 0.8, 1);
    jgraphics_set_line_width(g, 1);
    jgraphics_rectangle(g, 0, 0, rect.width, rect.height);
    jgraphics_stroke(g);
    _jrgba color = g_boguscolor;
    jcolor_getcolor("object_bogus_color"_sym, &color, nullptr);
    jgraphics_set_source_rgba(g, color.red, color.green, color.blue, 0.6);
    jgraphics_diagonal_line_fill(g, 5, 0, 0, rect.width, rect.height);
    const std::string name = x->realclass ? x->realclass->name : "juibogus";
    const std::string label = "(" + name + ")";
    _jrgba behind{1, 1, 1, 1};
    object_attr_getjrgba(view, "bgcolor"_sym, &behind);
    // Dark means that the three channels average below 0.5. A background of 0.2 each sums to 0.6
    // and gets light grey text, 0.9; white sums to 3 and gets 0.4. If the view gives no color,
    // white is assumed.
    const bool dark = behind.red + behind.green + behind.blue < 1.5;
    const double shade = dark ? 0.9 : 0.4;
    const _jrgba grey{shade, shade, shade, 1};
    jgraphics_textbox(g, label.c_str(), &rect, &grey, 9, systemfontsym()->name, 0.1, 10, 24, 0, 1);
}

// Tries sizes from maxsize down and draws at the first that fits; if even minsize is too large,
// nothing is drawn. The inset is a share of the rectangle, taken at the left and top: 100 by 20
// with 0.1 leaves 90 by 18, and the text must be smaller than both.
void jgraphics_textbox(t_jgraphics* g, const char* text, const _rect* rect, const _jrgba* color,
                       long justification, const char* fontname, double inset, long minsize,
                       long maxsize, long slant, long weight) {
    const double left = rect->width * inset, top = rect->height * inset;
    for (long size = maxsize; size >= minsize; --size) {
        t_jfont* const font = jfont_create(fontname, slant, weight, (double)size);
        double width = 0, height = 0;
        jfont_text_measure(font, text, &width, &height);
        const bool fits = rect->width - left > width && rect->height - top > height;
        if (fits) {
            t_jtextlayout* const layout = jtextlayout_create();
            jtextlayout_set(layout, text, font, rect->x + left, rect->y + top, rect->width - left,
                            rect->height - top, justification,
                            TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
            jtextlayout_settextcolor(layout, color);
            jtextlayout_draw(layout, g);
            jtextlayout_destroy(layout);
        }
        // Each turn makes its own font, so it is released here also when the text fits, and only
        // then does the function return.
        jfont_destroy(font);
        if (fits)
            return;
    }
}

// Takes whatever the cords bring and drops it; "anything" covers messages with other names.
static void ignore_messages(zubclass* c) {
    const auto nothing = (method)jbogus_donothing;
    class_addmethod(c, nothing, "int", ATYPE_LONG, 0);
    class_addmethod(c, nothing, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, nothing, "bang", 0);
    class_addmethod(c, nothing, "list", ATYPE_GIMME, 0);
    class_addmethod(c, nothing, "anything", ATYPE_GIMME, 0);
}

// Must run before a placeholder is made, as both constructors allocate from the class pointers set
// here.
void jbogus_initclass() {
    zubclass* c =
        class_new("jbogus", (method)jbogus_new, nullptr, sizeof(object), nullptr, ATYPE_GIMME, 0);
    // The class brings no inlet of its own, so the ports are those that jbogus_makeports and the
    // cords ask for.
    c->noinlet = 1;
    ignore_messages(c);
    class_addmethod(c, (method)jbogus_helpname, "helpname", ATYPE_CANT, 0);
    class_addmethod(c, (method)bogus_getmenuclassname, "getmenuclassname", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_jbogus_class = c;

    c = class_new("juibogus", (method)juibogus_new, (method)juibogus_free, sizeof(juibogus),
                  nullptr, ATYPE_GIMME, 0);
    c->noinlet = 1;
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addrow(c, {.name = "realclass",
                     .type = "symbol",
                     .offset = offsetof(juibogus, realclass),
                     .get = get_value<realclass>,
                     .marks = "invisible paint"});
    ignore_messages(c);
    class_addmethod(c, (method)jbogus_donothing, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)juibogus_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)juibogus_postname, "postname", ATYPE_CANT, 0);
    class_addmethod(c, (method)juibogus_helpname, "helpname", ATYPE_CANT, 0);
    class_addmethod(c, (method)bogus_getmenuclassname, "getmenuclassname", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_juibogus_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

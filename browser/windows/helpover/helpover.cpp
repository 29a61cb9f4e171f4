// "helpover": a speech bubble below a box that says what an operator of a code generator does, and
// leads to its documentation. Objects of the generator make it, with the view, the operators' name
// space, the box, the operator and its description. Where the operator has a help patcher, that
// opens instead.
#include "browser/reference/refpages.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/xmltree.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <string>

namespace {

constexpr double width = 200, pointer = 16; // of the bubble, and how far its tip stands out

// The patcher is the object's own and helpover_free frees it. The view, the box, the owner view
// and the button are only followed: notify sets their fields to null when they go, so these fields
// have to be tested before use.
struct helpover {
    object header;
    object* patcher;
    object* view;
    object* box; // that it belongs to
    object* ownerview;
    symbol* name; // of the operator
    // As the object in the box gives it. It leads to a place within the documentation, see
    // open_documentation.
    symbol* helpname;
    symbol* classnamespace;
    // Decides which document opens; domain_of finds it.
    symbol* domain;
    object* markup;
    object* button;
    // Not copied. It is read only while helpover_new builds the patcher, so it needn't last longer
    // than that call.
    const char* text; // the caller's
};

// The background. It is a box of the bubble's patcher that covers it wholly and paints the shape
// with its tip.
struct helpoverui {
    _jbox box;
};

// Null until helpover_initclass has run. The first also keeps that from registering twice.
zubclass *s_class, *s_uiclass;

// --- Texts

std::string with_entities(const std::string& text) {
    long length = (long)text.size();
    // Gives new memory or null. The result is copied into a string so that it can be freed right
    // here, and without a result the text stays as it was.
    char* const converted = xmltree_convert_entities(text.c_str(), &length);
    if (!converted)
        return text;
    std::string copy = converted;
    sysmem_freeptr(converted);
    return copy;
}

// Goes through the tree depth first, so that texts come out in the order of reading: of "Adds
// <i>a</i> to b" there remains "Adds a to b". Nodes at level 100 or deeper aren't entered, which
// bounds the recursion.
void add_texts(const xmltree_node* node, std::string& all) {
    for (const xmltree_node* each = node->firstchild; each; each = each->nextsibling)
        if (each->nodetype == "text"_sym && ((const xmltree_charnode*)each)->data)
            all += ((const xmltree_charnode*)each)->data;
        else if (each->level < 100)
            add_texts(each, all);
}

// As it stands when it is no markup.
std::string without_markup(const char* text) {
    auto* const document = (xmltree_document*)object_new("nobox"_sym, "xmltree_document"_sym);
    std::string plain;
    // XML wants a single root element, and a description may be bare text or several elements side
    // by side. The wrapper gives it one.
    const std::string wrapped = "<desc>" + std::string(text) + "</desc>";
    if (document &&
        !xmltree_document_read_frombuffer(document, wrapped.c_str(), (long)wrapped.size()))
        add_texts(&document->node, plain);
    if (document)
        object_free(document);
    // Nothing was gathered when there is no document, when the text can't be read as XML, or when
    // its elements hold no text. In these cases the caller's text is used unchanged.
    return plain.empty() ? text : plain;
}

// Names of operators that no file can have.
const char* map_objectname_to_filename(const char* name) {
    constexpr std::pair<const char*, const char*> words[] = {
        {"+", "plus"}, {"-", "minus"}, {"*", "times"},  {"/", "div"},  {"%", "mod"},  {">", "gt"},
        {"<", "lt"},   {"==", "eq"},   {"!=", "noteq"}, {"<=", "lte"}, {">=", "gte"},
    };
    // Compares whole names, so "<=" isn't taken for "<". A name that isn't in the table comes back
    // as the same pointer, and lasts as long as the caller's.
    for (const auto& [sign, word] : words)
        if (!strcmp(sign, name))
            return word;
    return name;
}

// --- The documentation

void open_documentation(helpover* x) {
    // Any other domain, not only the "common" that domain_of falls back on, leads to the common
    // operators.
    const char* const document = x->domain == "vbl"_sym   ? "fexo_vurble_operators.zubvig.xml"
                                 : x->domain == "dsp"_sym ? "fexo~_operators.zubvig.xml"
                                                          : "fexo_common_operators.zubvig.xml";
    atom place[3];
    atom_setsym(place, gensym(document));
    atom_setsym(place + 1, ps_);
    atom_setsym(place + 2, x->helpname);
    // Later, because this runs within a message from the markup or the button. Freeing now would
    // take away the patcher with the box that is still sending.
    defer_low(x, (method)object_free, nullptr, 0, nullptr);
    // It captures nothing, so it converts to the plain function pointer that defer_low calls.
    const auto show = [](void* program, symbol*, long count, atom* atoms) {
        object_method_typed(program, "showdoc"_sym, count, atoms, nullptr);
    };
    // Without the program's object nothing is shown. When helpname is ps_, only the first atom
    // goes along, which names the document; otherwise all three do, the last one being the place
    // in it.
    if (void* const program = "zub"_sym->thing)
        defer_low(program, (method)(void (*)(void*, symbol*, long, atom*))show, nullptr,
                  x->helpname == ps_ ? 1 : 3, place);
}

// --- The bubble

double height_for(const char* text) {
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 0, 11);
    double line = 0, ignored = 0;
    jfont_text_measure(font, "foo", &ignored, &line);
    t_jtextlayout* const layout = jtextlayout_create();
    // 184 is the width of 200 less the markup's border of 8 on both sides. This and the font size
    // of 11 have to change together with the settings in make_text, or the lines counted here
    // aren't those shown.
    jtextlayout_set(layout, text, font, 0, 0, 184, 1000, 9, 0);
    long lines = 0;
    double textheight = 0;
    jtextlayout_measuretext(layout, 0, -1, 0, &ignored, &textheight, &lines);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
    return (double)(std::max(lines, 2L) + 1) * std::round(line) + 32;
}

// Puts a box into the bubble's patcher, which has to exist by then.
object* make(helpover* x, const char* classname, const _rect& rect, _dictionary* d) {
    return (object*)toolwindow_newbox(x->patcher, classname, rect, d);
}

// Raises a box above the background. A null box is passed over, so the result of make can be
// handed in untested.
void to_front(helpover* x, object* box) {
    atom one;
    atom_setobj(&one, box);
    if (box)
        object_method_typed(x->patcher, "bringtofront"_sym, 1, &one, nullptr);
}

// Fills the part below the tip: with a height of 84 the markup begins at 16 and is 68 high.
void make_text(helpover* x, double height) {
    _dictionary* const d = dictionary_sprintf(
        "@border 8 @fontsize 11 @textcolor 1. 1. 1. 1. @linkcolor .43 .82 1. 1. @linkunderline 0 "
        "@linkbold 1");
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    x->markup = make(x, "markup", {0, pointer, width, height - pointer}, d);
    if (!x->markup)
        return;
    to_front(x, x->markup);
    // An operator such as "<" would be read as the start of a tag if it went into the markup as it
    // is.
    const std::string name = with_entities(x->name->name);
    // The order matters: tags are taken out first, and what remains is escaped. The other way
    // round, the tags would be escaped too and show up as text.
    const std::string text = std::string("<a href=\"doc\" title=\"") +
                             str_tr("Open Operator Documentation") + "\">" + name +
                             "</a><br /><br />" + with_entities(without_markup(x->text)) + "<br />";
    object_method(x->markup, "prepend2"_sym, text.c_str());
    // A click on the link comes back to this object as "linkaction", the message that
    // helpover_initclass registers for it.
    object_attr_setobj(x->markup, "listener"_sym, x);
    object_attr_setsym(x->markup, "listenermessage"_sym, "linkaction"_sym);
}

void make_button(helpover* x) {
    _dictionary* const d = dictionary_sprintf("@activebgcolor .62 .66 .74 1.");
    dictionary_appendsym(d, "hint"_sym, gensym(str_tr("Open Fexo Documentation")));
    object* const button = make(x, "rondo.button", {182, 20, 13, 13}, d);
    to_front(x, button);
    // Followed so that its "modified" reaches helpover_notify, which opens the documentation.
    object_follow(x, x->button, button);
    _dictionary* const letter =
        dictionary_sprintf("@fontsize 10 @fontface 3 @textcolor 1. 1. 1. 1. @text i");
    dictionary_appendsym(letter, "fontname"_sym, "Times New Roman"_sym);
    // Raised after the button, so the letter lies over it and not beneath.
    to_front(x, make(x, "comment", {183, 18, 13, 13}, letter));
}

// Measures first, as the patcher, the background and the markup all take their size from the
// height. It fails only when there is no patcher; a box that can't be made is simply left out.
bool make_patcher(helpover* x) {
    const double height = height_for(x->text);
    cpost("helpover height %.2f\n", height);
    object_follow(x, x->patcher, toolwindow_newpatcher({0, 0, width, height}, "", ""));
    if (!x->patcher)
        return false;
    // Alpha is 0, so around the painted bubble nothing of the patcher's own background shows.
    constexpr _jrgba clear = {1, 1, 1, 0};
    for (const char* color : {"locked_bgcolor", "editing_bgcolor"})
        object_attr_setjrgba(x->patcher, gensym(color), &clear);
    object_attr_setlong(x->patcher, "boxfadetime"_sym, 0);
    // The background comes first, and the boxes made after it are each brought to the front.
    make(x, "helpoverui", {0, 0, width, height}, dictionary_new());
    make_text(x, height);
    make_button(x);
    return true;
}

// Below the middle of the box.
_rect place_of(const helpover* x) {
    _rect rect{}, box{};
    object_attr_get_rect(x->patcher, "defrect"_sym, &rect);
    jbox_get_rect_for_view(x->box, x->ownerview, &box);
    long left = 0, top = 0;
    // A box at 100, 50 that is 60 wide and 22 high puts the bubble of 200 at 100 + 30 - 100 = 30,
    // and its top at 50 + 22 + 4 = 76. The tip in the middle of the bubble is then at 130, the
    // middle of the box. Only after that is the point converted to the screen.
    patcherview_canvas_to_screen(x->ownerview, box.x + box.width / 2 - rect.width / 2,
                                 box.y + box.height + 4, &left, &top);
    return {(double)left, (double)top, rect.width, rect.height};
}

// helpover_new doesn't show anything by itself; this message does. An object without a box or an
// owner view has no place to point at and stays hidden.
void helpover_vis(helpover* x) {
    if (!x->ownerview || !x->box || !x->patcher)
        return;
    const _rect place = place_of(x);
    object_attr_set_rect(x->patcher, "defrect"_sym, &place);
    _dictionary* const settings =
        dictionary_sprintf("@autodismiss 1 @followownerview 1 @borderthickness 0. "
                           "@bordercornersize 2. @candragbackground 0");
    object* const view = toolwindow_newpopover(x->patcher, x->ownerview, settings);
    // Before the test, so that x->view never keeps an older view when the new one fails.
    object_follow(x, x->view, view);
    if (!view)
        return;
    object_attr_setobj(view, "owner"_sym, x);
    object_method(view, "vis"_sym);
}

// The object serves for one showing and goes with it. It is freed later, since the view that tells
// of this is still at work.
void helpover_patcherview_invis(helpover* x, void*) {
    defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

// Without a view, as before "vis", the answer is 0.
long helpover_isvisible(helpover* x) {
    return x->view && object_attr_getchar(x->view, "visible"_sym);
}

void helpover_linkaction(helpover* x, symbol*, long, atom*) {
    open_documentation(x);
}

// Two kinds of message count: the end of something followed, and a press of the button. When the
// box or the patcher goes, the object goes too; the loss of another one only clears its field.
void helpover_notify(helpover* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym) {
        // Worked out before object_forget, which clears the very fields compared here.
        const bool ends = sender == x->box || sender == x->patcher;
        object_detach_byptr(x, sender);
        object_forget(sender, {&x->box, &x->patcher, &x->view, &x->ownerview, &x->button});
        if (ends)
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (message == "modified"_sym && sender == x->button) {
        open_documentation(x);
    }
}

// --- Life

void helpover_free(helpover* x) {
    // These belong to others and are only let go. That comes before the patcher is freed, so the
    // end of the button in it isn't reported back to an object half gone.
    for (object** const place : {&x->button, &x->view, &x->box, &x->ownerview})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
}

// The name space "dsp" with the operator "+" gives "dsp-plus.zubhelp". Null means that there is no
// such file, and the caller then makes a bubble.
void* open_helppatcher(symbol* name_space, symbol* name) {
    char file[PATH_NAME_SIZE];
    snprintf_zero(file, sizeof file, "%s-%s.zubhelp", name_space->name,
                  map_objectname_to_filename(name->name));
    t_pathid folder = 0;
    uint32_t type = 0;
    // Anything but 0 means not found.
    if (locatefile_extended(file, &folder, &type, nullptr, 0))
        return nullptr;
    atom arguments[9];
    // The nine arguments are the symbols "#0" to "#8".
    for (int i = 0; i < 9; ++i)
        atom_setsym(arguments + i, gensym(("#" + std::to_string(i)).c_str()));
    return nameload_unique(file, 9, arguments, 1, 1);
}

// Reads the module from the operator's reference page. A missing page, a missing or empty entry
// and ps_ all give "common".
symbol* domain_of(symbol* name_space, symbol* name) {
    auto* const info =
        (_dictionary*)object_refpage_get_class_info_fromclassname_ex(name_space, name);
    long count = 0;
    atom* atoms = nullptr;
    if (!info || dictionary_getatoms(info, "module"_sym, &count, &atoms) || count < 1 ||
        atom_getsym(atoms) == ps_)
        return "common"_sym;
    return atom_getsym(atoms);
}

// Gives one of two things: the opened help patcher, or a helpover that waits for "vis". Null comes
// back without a name or name space, or when the object or its patcher can't be made.
void* helpover_new(object* ownerview, symbol* name_space, object* box, symbol* name,
                   const char* text) {
    if (!name || !name_space)
        return nullptr;
    // Tried before anything is allocated, so there is nothing to clean up when it succeeds.
    if (void* const patcher = open_helppatcher(name_space, name))
        return patcher;
    auto* const x = (helpover*)object_alloc(s_class);
    if (!x)
        return nullptr;
    char help[256] = "";
    void* const shown = box ? jbox_get_object(box) : nullptr;
    // zgetfn asks first whether the object knows the message, as not every object in a box does.
    // It writes into the buffer of 256 characters above.
    if (shown && zgetfn(shown, "helpname"_sym))
        object_method(shown, "helpname"_sym, help);
    x->helpname = gensym(help);
    x->name = name;
    x->classnamespace = name_space;
    x->domain = domain_of(name_space, name);
    x->text = text ? text : "";
    object_follow(x, x->ownerview, ownerview);
    object_follow(x, x->box, box);
    if (!make_patcher(x)) {
        // Runs helpover_free, which lets go of the box and the owner view followed just before.
        object_free(x);
        return nullptr;
    }
    return x;
}

// --- Its background

void helpoverui_paint(helpoverui* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect r;
    if (!g || jbox_get_rect_for_view(&x->box, view, &r))
        return;
    // The body begins below the tip, and the tip is at the middle of the upper edge, where
    // place_of expects it.
    jgraphics_bubble(g, 0, 0, pointer, r.width, r.height - pointer, 7, r.width / 2, 0, 0.5, 16);
    // Runs from top to bottom over the whole height, from the lightest grey to the darkest. In a
    // bubble 100 high, the third stop is at 65.
    t_jpattern* const shade = jgraphics_pattern_create_linear(0, 0, 0, r.height);
    constexpr std::pair<double, double> stops[] = {{0, 0.42}, {0.5, 0.36}, {0.65, 0.26}, {1, 0.16}};
    for (const auto& [place, grey] : stops)
        jgraphics_pattern_add_color_stop_rgba(shade, place, grey, grey, grey, 1);
    jgraphics_set_source(g, shade);
    // Keeps the path, because the stroke below draws the edge along the same outline.
    jgraphics_fill_preserve(g);
    jgraphics_pattern_destroy(shade);
    constexpr _jrgba edge = {0.25, 0.25, 0.25, 1};
    jgraphics_set_source_jrgba(g, &edge);
    jgraphics_stroke(g);
}

void* helpoverui_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<helpoverui>(s_uiclass, count, atoms);
    if (x)
        facebox_ready(x, count, atoms);
    return x;
}

} // namespace

// Further calls do nothing. The background is registered as a box under the name by which
// make_patcher asks for it, so this has to run before the first bubble is made.
void helpover_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("helpover", (method)helpover_new, (method)helpover_free,
                                  sizeof(helpover), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"vis", (method)helpover_vis},
                             {"patcherview_invis", (method)helpover_patcherview_invis},
                             {"isvisible", (method)helpover_isvisible},
                             {"notify", (method)helpover_notify},
                             {"linkaction", (method)helpover_linkaction, {ATYPE_GIMME}},
                         });
    class_register("nobox"_sym, c);
    s_class = c;

    zubclass* const ui = boxclass_new<helpoverui>("helpoverui", helpoverui_new, jbox_free);
    class_addmethod(ui, (method)helpoverui_paint, "paint", ATYPE_CANT, 0);
    class_register("box"_sym, ui);
    s_uiclass = ui;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

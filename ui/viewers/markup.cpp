/*
 * Keeps the source text of a markup box and lays it out in a component for each patcher view.
 * Messages build a new text, which change_text stores, lays out and announces as a changed
 * attribute; the attribute's setter stores and lays out by a deferred call of its own. The layout
 * runs through markup_parse with the box's fonts, colours and defined elements. A clicked link
 * comes back through action, which evaluates it or sends it to a named receiver, the listener or
 * the outlet. Text and components are used on the main thread, so most messages are registered
 * through on_mainthread.
 */
#include "ui/viewers/markup.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "system/mainthread.h"
#include "ui/viewers/MarkupComponent.h"
#include "ui/viewers/markup_layout.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/classic.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/format.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstring>
#include <utility>
#include <vector>

// What define_element has added, by element name; lay_out_in hands it to markup_parse.
struct markup_elements {
    markup_elementtable table;
};

// The views own the components and the box only watches them. A SafePointer turns null when its
// component is deleted, so test each one before use.
struct markup_shown {
    std::vector<juce::Component::SafePointer<MarkupComponent>> components; // some may be gone
};

static zubclass* s_class;

// --- Laying the text out

static markup_error lay_out_in(_markup* x, MarkupComponent* component) {
    static const juce::Justification::Flags justifications[] = {
        juce::Justification::left, juce::Justification::centred, juce::Justification::right};
    component->setBackgroundColor(juce_color_from_jrgba(x->bgcolor));
    component->setBorderSize(x->border);
    HypertextComponent& text = component->getLayout();
    // 0, 1 and 2 pick left, centred and right. Another value would index past the array, so it
    // leaves the component's justification as it was.
    if (x->justification >= 0 && x->justification < 3)
        text.setJustification(justifications[x->justification]);
    component->scrollToTop();
    text.clear();
    // The cast cuts a fractional font size: 12.7 becomes 12.
    const markup_style style{jbox_get_fontname(&x->box),
                             (long)jbox_get_fontsize(&x->box),
                             x->textcolor,
                             x->linkcolor,
                             x->linkbold != 0,
                             x->linkunderline != 0};
    const markup_error error = markup_parse(text, x->text, style, x->elements->table);
    // setBorderSize lays out only when the size changes, and did so before the new text was in.
    // This call lays out what markup_parse has just put there.
    component->resized();
    return error;
}

static void report(_markup* x, const markup_error& error) {
    if (error.line) {
        object_error(x, "parsing error at line %d: %s", error.line, error.message.c_str());
        object_post(x, "text: <foo>%s</foo>", x->text);
    } else {
        jbox_redraw(&x->box);
    }
}

// In all views.
static void lay_out(_markup* x) {
    // Every view gets the same text and style, so one report, that of the last view laid out, does
    // for all of them. Without a text or a living component nothing is laid out or reported.
    markup_error error{};
    bool shown = false;
    for (const auto& component : x->shown->components)
        if (component && x->text) {
            error = lay_out_in(x, component);
            shown = true;
        }
    if (shown)
        report(x, error);
}

// --- The text

static void keep_text(_markup* x, const std::string& text) {
    // The copy is made before the old text is freed, so if memory runs out the box keeps what it
    // had. The extra byte is for the terminating zero: "foo" takes 4.
    auto* const copy = (char*)sysmem_newptr(text.size() + 1);
    if (!copy)
        return;
    memcpy(copy, text.c_str(), text.size() + 1);
    if (char* const before = std::exchange(x->text, copy))
        sysmem_freeptr(before);
}

static std::string text_of(long count, const atom* atoms, long flags) {
    long size = 0;
    char* text = nullptr;
    if (count > 0)
        atom_gettext(count, atoms, &size, &text, flags);
    // atom_gettext allocates the buffer and leaves it to the caller. Copying it into a string lets
    // it be freed here; no atoms give an empty string.
    const std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

// Goes to atom_gettext as its flags when text is appended, prepended or evaluated; set and
// set_text pass 0.
constexpr long unquoted = 2;

// --- Messages. They may come from any thread; the text and its component belong to the main one

static void change_text(_markup* x, const std::string& text, bool laidOut = true) {
    // The common end of set, append, appendset, prepend and prepend2. Callers pass a string of
    // their own, never x->text itself, because keep_text frees that.
    keep_text(x, text);
    if (laidOut)
        lay_out(x);
    object_attr_touch(x, "text"_sym); // inspectors show it, too
}

static void set(_markup* x, symbol*, long count, atom* atoms) {
    change_text(x, text_of(count, atoms, 0));
}

static void put_behind(_markup* x, long count, const atom* atoms, bool laidOut) {
    // Atoms that give no text leave everything as it is, without a layout or a touch. With "foo"
    // in the box, append bar 5 gives "foo bar 5".
    const std::string more = text_of(count, atoms, unquoted);
    if (!more.empty())
        change_text(x, std::string(x->text ? x->text : "") + " " + more, laidOut);
}

static void append(_markup* x, symbol*, long count, atom* atoms) {
    put_behind(x, count, atoms, true);
}

static void appendset(_markup* x, symbol*, long count, atom* atoms) {
    // Only stores the text, so a long one can be put together from many messages and laid out
    // once, by a bang for example.
    put_behind(x, count, atoms, false);
}

static void put_before(_markup* x, const std::string& text) {
    // The space goes in only if there is something to separate: "foo" before "bar" gives "foo
    // bar", and before an empty text just "foo".
    const std::string old = x->text ? x->text : "";
    change_text(x, old.empty() ? text : text + " " + old);
}

static void prepend(_markup* x, symbol*, long count, atom* atoms) {
    put_before(x, text_of(count, atoms, unquoted));
}

static void prepend2(_markup* x, const char* text) {
    put_before(x, text ? text : "");
}

// The caller frees the result with sysmem_freeptr, and must expect null if the allocation failed;
// text itself must not be null. It is read once from left to right, so the ampersands of the
// replacements aren't escaped again. Each replaced character takes 7: "a<b" grows from 3
// characters to 9, in a block of 10 bytes.
void markup_escapedtext_util(const char* text, char** escaped) {
    std::string safe;
    for (; *text; ++text)
        safe += *text == '&'   ? "&#0038;"
                : *text == '<' ? "&#0060;"
                : *text == '>' ? "&#0062;"
                               : std::string(1, *text);
    *escaped = (char*)sysmem_newptr(safe.size() + 1);
    if (*escaped)
        memcpy(*escaped, safe.c_str(), safe.size() + 1);
}

static void escapedtext(_markup*, const char* text, char** escaped) {
    markup_escapedtext_util(text, escaped);
}

static void getattrtext(_markup* x, symbol* name, atom*, long* length, char** text) {
    // Static, because the caller gets a pointer to it. The pointer handed out is only lent: the
    // next change of the text frees what it points to. For other names, length and text stay
    // untouched.
    static char none[] = "";
    if (name != "text"_sym)
        return;
    *text = x->text ? x->text : none;
    *length = (long)strlen(*text);
}

// Who reads a value doesn't free what is in it: the string stays the box's.
static long get_text(_markup* x, void*, long* ac, atom** av) {
    const char* const text = x->text ? x->text : "";
    // One string object serves every read and is rewritten only when the text has changed. An atom
    // from an earlier read holds the same object, so its content changes with the next read;
    // markup_free frees it.
    if (!x->given)
        x->given = string_new(text);
    else if (strcmp(string_getptr(x->given), text) != 0)
        object_method(x->given, "setvaluetext"_sym, text);
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, x->given); });
}

static long set_text(_markup* x, void*, long count, atom* atoms) {
    // The value may be a string object, a single symbol or a list of atoms. The first two are
    // taken as they are; only the list is turned into text by atom_gettext.
    std::string text;
    if (count == 1 && atoms->type == ATYPE_OBJ) {
        const auto* const held = (const char*)object_method(atom_getobj(atoms), "getptr"_sym);
        text = held ? held : "";
    } else if (count == 1 && atoms->type == ATYPE_SYM) {
        text = atom_getsym(atoms)->name;
    } else {
        text = text_of(count, atoms, 0);
    }
    atom whole;
    // The string object carries the text to the deferred call, so the caller's atoms needn't last
    // that long. It belongs to take, which must free it.
    atom_setobj(&whole, string_new(text.c_str()));
    // The plus turns the lambda into a plain function pointer, which the cast to method needs; it
    // can't capture anything for that reason.
    const auto take = +[](_markup* x, symbol*, long, atom* atoms) {
        auto* const given = (_string*)atom_getobj(atoms);
        keep_text(x, string_getptr(given));
        object_free(given);
        lay_out(x);
    };
    defer(x, (method)take, nullptr, 1, &whole);
    return KERR_NONE;
}

// --- Elements

static void define_element(_markup* x, symbol*, long count, atom* atoms) {
    if (count < 5)
        return object_error(x, "not enough arguments for define_element");
    // Only arguments 0 to 4 are sure to be there. With exactly five, on(5) fails the range test
    // and gives false instead of reading past the end.
    const auto on = [=](long i) { return i < count && atom_getfloat(atoms + i) != 0; };
    markup_element element{atom_getsym(atoms + 1), on(2), on(3), on(5), on(4), {}};
    // Without a symbol here, the colour keeps the empty value from the initializer above.
    if (count > 6 && atoms[6].type == ATYPE_SYM)
        element.color = markup_hexcolor(atom_getsym(atoms + 6)->name);
    // Replaces an element of the same name. Text already laid out keeps its look until the next
    // layout, and the same goes for undefine_element.
    x->elements->table[atom_getsym(atoms)->name] = element;
}

static void undefine_element(_markup* x, symbol*, long count, atom* atoms) {
    if (count > 0)
        x->elements->table.erase(atom_getsym(atoms)->name);
}

// --- Links

namespace {
// The atoms of a text.
struct Parsed {
    explicit Parsed(const char* text) {
        // The members have their initial 0 and null by now, which tells atom_setparse to allocate
        // the array. After a failure the count is 0, so callers need to test only that.
        if (atom_setparse(&count, &atoms, text))
            count = 0;
    }
    ~Parsed() { sysmem_freeptr(atoms); }
    // A copy would free the same atoms twice.
    Parsed(const Parsed&) = delete;

    long count = 0;
    atom* atoms = nullptr;
};
} // namespace

static void evaluate(const char* link) {
    // The third atom holds the messages and the two before it are skipped. It is one atom, so its
    // text is parsed again to split it: "; foo 1" becomes a semicolon, foo and 1.
    const Parsed all(link);
    if (all.count < 3)
        return;
    const Parsed messages(text_of(1, all.atoms + 2, unquoted).c_str());
    if (atombuf* const buffer = atombuf_new(messages.count, messages.atoms)) {
        atombuf_eval(buffer, 0, nullptr, nullptr);
        atombuf_free(buffer);
    }
}

// Whatever hears of it may free the box.
static void action(_markup* x, const char* link) {
    // evaluatehref wins over preservehref, and the link is taken apart for sending only if both
    // are off. Since a send may free the box, it comes last on each path, and x must not be read
    // after it.
    if (x->evaluatehref)
        return evaluate(link);
    if (x->preservehref) {
        // The link stays whole: "foo bar" leaves the outlet as one symbol with a space in it, not
        // as foo with the argument bar.
        if (x->listener)
            object_method(x->listener, x->listenermessage, link);
        else
            outlet_anything(x->outlet, gensym(link), 0, nullptr);
        return;
    }
    const Parsed all(link);
    // An empty link sends nothing; the first atom is read below without another check.
    if (all.count == 0)
        return;
    if (all.atoms->type == ATYPE_SEMI) {
        // "; foo set 5" has four atoms: the object bound to foo gets the message set with 4 - 3 =
        // 1 argument. With fewer than three atoms, or nothing bound to the name, nothing is sent,
        // and neither the listener nor the outlet hears of it.
        const symbol* const receiver = all.count >= 3 ? atom_getsym(all.atoms + 1) : nullptr;
        if (receiver && receiver->thing)
            typedmess(receiver->thing, atom_getsym(all.atoms + 2), (short)(all.count - 3),
                      all.atoms + 3);
    } else if (x->listener) {
        object_method(x->listener, x->listenermessage, all.count, all.atoms);
    } else {
        outlet_atoms(x->outlet, (short)all.count, all.atoms);
    }
}

static long set_listener(_markup* x, void*, long count, atom* atoms) {
    // The listener isn't owned. Attaching to it brings its "free" to notify, which clears the
    // pointer; without that, action could send to an object that is gone. No value, or a null
    // object, leaves the box without a listener.
    auto* const next = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (x->listener)
        object_detach_byptr(x, x->listener);
    x->listener = next;
    if (next)
        object_attach_byptr_register(x, next, "nobox"_sym);
    return KERR_NONE;
}

// --- With the patcher

static void* notify(_markup* x, symbol* sendername, symbol* message, void* sender, void* data) {
    if (message == "free"_sym && sender == x->listener) {
        x->listener = nullptr;
    } else if (message == "attr_modified"_sym && data && sender == x) {
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        // A change of an attribute marked paint lays the text out again. The text attribute is
        // left out because change_text and set_text do their own layout, and appendset wants none.
        // The setter may run on another thread, hence MainThread.
        if (name != "text"_sym && object_attr_getlong(data, "paint"_sym))
            MainThread<lay_out>::call(x);
    }
    return jbox_notify(&x->box, sendername, message, sender, data);
}

static void newpatcherview(_markup* x, void* view) {
    // The view takes the component over. noviewport is read here, so a change of it affects only
    // components made later.
    MarkupComponent* const made =
        give_to_view(view, x, std::make_unique<MarkupComponent>(x, view, !x->noviewport));
    if (!made)
        return;
    made->setBorderSize(x->border);
    auto& components = x->shown->components;
    // freepatcherview does nothing, so the entries of closed views are dropped here; otherwise the
    // list would grow each time a view is opened.
    std::erase_if(components, [](const auto& each) { return !each; });
    components.emplace_back(made);
    // Only the new component needs a layout; the others already have theirs.
    if (x->text)
        report(x, lay_out_in(x, made));
}

static long set_border(_markup* x, void*, long count, atom* atoms) {
    // Clamped before the cast, so that a huge number can't wrap around: -5 gives 0 and 20000 gives
    // 10000. No value gives 0.
    x->border = count > 0 ? (int32_t)std::clamp(atom_getlong(atoms), 0L, 10000L) : 0;
    MainThread<lay_out>::call(x);
    return KERR_NONE;
}

// Also answers freepatcherview: the view deletes its component, and the SafePointer clears itself.
static void do_nothing(_markup*) {
}

static void assist(_markup*, void*, long kind, long index, char* text) {
    if (index == 0)
        strcpy(text, kind == ASSIST_INLET ? "Messages to Set or Modify Text"
                                          : "Output When Link Clicked");
}

static void test(_markup* x) {
    for (const auto& component : x->shown->components) {
        if (!component)
            continue;
        // Puts three words in without markup_parse, the middle one bold. The source text isn't
        // changed, so the next layout brings it back.
        HypertextComponent& text = component->getLayout();
        text.clear();
        for (const auto& [word, bold] : {std::pair("foo", false), {"bar", true}, {"bas", false}})
            text.appendText(word, find_font("Arial"_sym, 0, bold, 13, false),
                            juce_color_from_jrgba(x->textcolor));
        text.relayout();
    }
    jbox_redraw(&x->box);
}

// --- Life

static void markup_free(_markup* x) {
    jbox_free(&x->box);
    // A listener may outlive the box and must not notify it afterwards.
    if (x->listener)
        object_detach_byptr(x, x->listener);
    sysmem_freeptr(x->text);
    if (x->given)
        object_free(x->given);
    // Deletes only the list of pointers; the components belong to their views.
    delete x->shown;
    delete x->elements;
}

static void* markup_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<_markup>(s_class, count, atoms, [](_markup* x) {
        // lay_out reads shown and elements without a check, and the setters of attributes can lead
        // there, so both must exist before any attribute is set.
        x->shown = new markup_shown;
        x->elements = new markup_elements;
        x->listenermessage = ps_;
    });
    if (!x)
        return nullptr;
    // action sends to the outlet without testing it, so it is made before the box is declared
    // ready.
    x->outlet = outlet_new(x, nullptr);
    facebox_ready(x, count, atoms);
    return x;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_markup, name)
    // The paint mark is what notify looks for: such an attribute lays the text out again when it
    // changes. preservehref and evaluatehref go without it, as they matter only when a link is
    // clicked. The text has no offset, because its getter and setter convert between the stored
    // characters and atoms. Colours are four float64 values in a row.
    const attributerow rows[] = {
        {.name = "border",
         .type = "int32",
         .offset = FIELD(border),
         .set = set_border,
         .category = "Appearance",
         .label = "Border Size",
         .marks = "save paint"},
        {.name = "text",
         .type = "atom",
         .get = get_text,
         .set = set_text,
         .category = "Text",
         .label = "Source Text",
         .style = "text_large_stringobject",
         .marks = "save paint basic"},
        {.name = "bgcolor",
         .type = "float64",
         .offset = FIELD(bgcolor),
         .set = jgraphics_attr_setrgba,
         .size = 4,
         .category = "Color",
         .label = "Background Color",
         .style = "rgba",
         .marks = "save paint basic",
         .standard = "0. 0. 0. 0."},
        {.name = "textcolor",
         .type = "float64",
         .offset = FIELD(textcolor),
         .set = jgraphics_attr_setrgba,
         .size = 4,
         .category = "Color",
         .label = "Text Color",
         .style = "rgba",
         .marks = "save paint basic",
         .standard = "0. 0. 0. 1."},
        {.name = "linkcolor",
         .type = "float64",
         .offset = FIELD(linkcolor),
         .set = jgraphics_attr_setrgba,
         .size = 4,
         .category = "Color",
         .label = "Link Color",
         .style = "rgba",
         .marks = "save paint basic",
         .standard = "0. 0. 1. 1."},
        {.name = "listener",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = FIELD(listener),
         .set = set_listener,
         .marks = "invisible"},
        {.name = "listenermessage",
         .type = "symbol",
         .offset = FIELD(listenermessage),
         .marks = "invisible"},
        {.name = "linkunderline",
         .type = "char",
         .offset = FIELD(linkunderline),
         .category = "Text",
         .label = "Underline Links",
         .style = "onoff",
         .marks = "save paint",
         .standard = "1"},
        {.name = "linkbold",
         .type = "char",
         .offset = FIELD(linkbold),
         .category = "Text",
         .label = "Links in Boldface",
         .style = "onoff",
         .marks = "save paint",
         .standard = "0"},
        {.name = "preservehref",
         .type = "char",
         .offset = FIELD(preservehref),
         .category = "Text",
         .label = "Output HREFs as Symbols",
         .style = "onoff",
         .marks = "save",
         .standard = "0"},
        {.name = "evaluatehref",
         .type = "char",
         .offset = FIELD(evaluatehref),
         .category = "Text",
         .label = "Evaluate HREFs as Messages",
         .style = "onoff",
         .marks = "save",
         .standard = "0"},
        {.name = "justification",
         .type = "int32",
         .offset = FIELD(justification),
         .category = "Text",
         .label = "Justification",
         .style = "enumindex",
         .marks = "save paint",
         .standard = "0",
         .enumvals = "left center right"},
        {.name = "noviewport",
         .type = "char",
         .offset = FIELD(noviewport),
         .marks = "save invisible",
         .standard = "0"},
    };
#undef FIELD
    class_addrows(c, rows);
}

void markup_initclass() {
    zubclass* const c = boxclass_new<_markup>("markup", markup_new, markup_free, "0. 0. 200. 200.",
                                              boxflag_fontattr);
    add_attributes(c);
    const messagerow messages[] = {
        {"set", on_mainthread<set>, {ATYPE_GIMME}},
        {"append", on_mainthread<append>, {ATYPE_GIMME}},
        {"appendset", on_mainthread<appendset>, {ATYPE_GIMME}},
        {"prepend", on_mainthread<prepend>, {ATYPE_GIMME}},
        {"bang", on_mainthread<lay_out>, {ATYPE_GIMME}},
        {"define_element", on_mainthread<define_element>, {ATYPE_GIMME}},
        {"undefine_element", on_mainthread<undefine_element>, {ATYPE_GIMME}},
        {"__test", on_mainthread<test>, {ATYPE_GIMME}},
    };
    class_addmessages(c, messages);
    // These run directly on the caller's thread, with the arguments the functions declare, such as
    // pointers for results, instead of a list of atoms.
    const messagerow calls[] = {
        {"prepend2", (method)prepend2},
        {"escapedtext", (method)escapedtext},
        {"getattrtext", (method)getattrtext},
        {"action", (method)action},
        {"assist", (method)assist},
        {"notify", (method)notify},
        {"newpatcherview", (method)newpatcherview},
        {"patcherview_vis", (method)do_nothing},
        {"patcherview_invis", (method)do_nothing},
        {"freepatcherview", (method)do_nothing},
    };
    class_addmessages(c, calls);
    class_register("box"_sym, c);
    // markup_new allocates from this class, so no box can be made before this function has run.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * The box that holds program text and shows it in one editor per view. The box's own copy of the
 * text, x->code, may lag behind: typing only notes which component was typed into, and updatecode
 * fetches the text when it is needed, as before saving, before a view comes or goes, and before
 * the syntax changes. Errors are kept as a list of dictionaries and as annotations in every
 * editor, in the same order. Messages that may come on other threads are deferred to the main one
 * before they touch components. What a message does goes to one view's editor, to the current one
 * or to all, depending on the message.
 */
#include "ui/editors/codebox.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/editedmark.h"
#include "patcher/editing/clipboard.h"
#include "patcher/functions.h"
#include "ui/editors/CodeBoxComponent.h"
#include "ui/editors/jed_record.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstring>
#include <vector>

// typed is either null or one of the components in all. Whoever takes a component away must fetch
// its text first, as codebox_ends and freepatcherview do.
struct codebox_views {
    struct Shown {
        void* view;
        CodeBoxComponent* component; // the view's
    };
    std::vector<Shown> all;            // the oldest first
    CodeBoxComponent* typed = nullptr; // holds text that the box hasn't taken yet
};

static zubclass* s_class;

// --- The text

static void keep_code(_codebox* x, const char* text) {
    const size_t size = strlen(text) + 1;
    auto* const copy = (char*)sysmem_newptr(size);
    if (!copy)
        return;
    memcpy(copy, text, size);
    if (char* const before = std::exchange(x->code, copy))
        sysmem_freeptr(before);
}

// Called for edits, so it stays cheap: it copies no text and leaves that to updatecode.
void codebox_typed(_codebox* x, CodeBoxComponent* where) {
    x->views->typed = where;
    jbox_storedbyhand(&x->box);
}

// Of several editors the one that was typed into last counts. There errors have moved with their
// lines.
static void updatecode(_codebox* x) {
    // Cleared while it is read, so a second call without typing in between does nothing and
    // doesn't overwrite x->code.
    CodeBoxComponent* const last = std::exchange(x->views->typed, nullptr);
    if (!last)
        return;
    keep_code(x, last->getTextEditor().getDocument().getAllContent().toRawUTF8());
    // Annotation i belongs to error i, because add_error, clearerrors and fill keep both in step.
    // The new line numbers go back into the dictionaries, where other and later views find them.
    long index = 0;
    for (const auto& each : last->getTextEditor().getAnnotationComponent().getAnnotations())
        if (auto* const error = (_dictionary*)linklist_getindex(x->errors, index++))
            dictionary_appendlong(error, "line"_sym, each->getLine());
}

static void jsave(_codebox* x, _dictionary* d) {
    // Text typed since the last update has to be fetched first, or the old one would be saved. A
    // box that never had text writes no entry.
    updatecode(x);
    if (x->code)
        dictionary_appendstring(d, "code"_sym, x->code);
}

static void load_code(_codebox* x, CodeBoxComponent& component) {
    component.loadText(juce::String::fromUTF8(x->code ? x->code : ""));
}

// --- Views

static void apply_font(_codebox* x, CodeBoxComponent& component) {
    component.getCodeEditor().setFont(find_font(jbox_get_fontname(&x->box), jbox_get_font_slant(x),
                                                jbox_get_font_weight(x), jbox_get_fontsize(&x->box),
                                                false));
}

static void apply_textcolor(_codebox* x, CodeBoxComponent& component) {
    component.getCodeEditor().setTextColour(juce_color_from_jrgba(x->textcolor));
}

static void fill(_codebox* x, const codebox_views::Shown& shown) {
    CodeBoxComponent& component = *shown.component;
    component.getCodeEditor().setReadOnly(x->insidebar || patcherview_get_locked(shown.view));
    apply_font(x, component);
    apply_textcolor(x, component);
    if (x->code)
        load_code(x, component);
    // The order of the list must be kept here, since updatecode matches annotations and errors by
    // their index.
    for (long i = 0; i < linklist_getsize(x->errors); ++i)
        annotation_component_add_annotation_to_editor(
            component.getTextEditor().getAnnotationComponent(),
            (_dictionary*)linklist_getindex(x->errors, i));
}

// Attaching makes changes of the view's attributes arrive in notify. The text is fetched first, so
// that the new editor starts with what was just typed elsewhere. The component then belongs to the
// view; the box only lists it, and only if the view took it.
static void newpatcherview(_codebox* x, void* view) {
    object_attach_byptr_register(x, view, "nobox"_sym);
    updatecode(x);
    if (CodeBoxComponent* const made = give_to_view(view, x, std::make_unique<CodeBoxComponent>(x)))
        fill(x, x->views->all.emplace_back(view, made));
}

// For a component that is about to go, whoever ends it. If it holds the newest text, that is taken
// now, as it couldn't be later.
void codebox_ends(_codebox* x, CodeBoxComponent* component) {
    if (x->views->typed == component)
        updatecode(x);
    std::erase_if(x->views->all, [=](const auto& each) { return each.component == component; });
}

// The text is fetched while the component is still listed. Detaching comes last and ends the
// notifications that newpatcherview asked for.
static void freepatcherview(_codebox* x, void* view) {
    updatecode(x);
    std::erase_if(x->views->all, [=](const auto& each) { return each.view == view; });
    object_detach_byptr(x, view);
}

static CodeBoxComponent* component_in(_codebox* x, const void* view) {
    for (const auto& each : x->views->all)
        if (each.view == view)
            return each.component;
    return nullptr;
}

static JedCodeEditorComponent* editor_in(_codebox* x, const void* view) {
    CodeBoxComponent* const component = component_in(x, view);
    return component ? &component->getCodeEditor() : nullptr;
}

static JedCodeEditorComponent* first_editor(_codebox* x) {
    return x->views->all.empty() ? nullptr : &x->views->all.front().component->getCodeEditor();
}

// The one in which the user types, else the first.
static JedCodeEditorComponent* current_editor(_codebox* x) {
    for (const auto& each : x->views->all)
        if (each.component->hasKeyboardFocus(true))
            return &each.component->getCodeEditor();
    return first_editor(x);
}

template <class Function> static void for_each_component(_codebox* x, Function function) {
    // Runs over a copy of the list, so that views which come or go meanwhile don't upset the loop.
    for (const auto& each : std::vector<codebox_views::Shown>(x->views->all))
        function(*each.component);
}

static void view_changed(_codebox* x, void* view, symbol* name) {
    CodeBoxComponent* const component = component_in(x, view);
    if (!component)
        return;
    if (name == "locked"_sym) {
        component->getCodeEditor().setReadOnly(patcherview_get_locked(view) && !x->drawermode);
    } else if (name == "rect"_sym && x->drawermode) {
        _rect rect;
        patcherview_get_rect(view, &rect);
        rect.x = rect.y = 0;
        jbox_set_rect_for_view(&x->box, view, &rect);
    }
}

// Attributes may change on any thread; the components belong to the main one.
static void font_changed(_codebox* x, symbol*, long, atom*) {
    for_each_component(x, [x](CodeBoxComponent& c) { apply_font(x, c); });
}

static void textcolor_changed(_codebox* x, symbol*, long, atom*) {
    for_each_component(x, [x](CodeBoxComponent& c) { apply_textcolor(x, c); });
}

// Sorts by sender. A compile target that is freed must be forgotten, or it would be called or
// detached later. An attribute of another object is taken for a view's, and view_changed ignores
// senders that aren't listed. What remains are the box's own attributes, which are passed on to
// the editors by defer. In the end jbox_notify gets every message.
static void* notify(_codebox* x, symbol* sendername, symbol* message, void* sender, void* data) {
    symbol* const name = message == "attr_modified"_sym && data
                             ? (symbol*)object_method(data, "getname"_sym)
                             : nullptr;
    if (message == "free"_sym && sender == x->compiletarget)
        x->compiletarget = nullptr;
    else if (name && sender != x)
        view_changed(x, sender, name);
    else if (name == "textcolor"_sym)
        defer(x, (method)textcolor_changed, nullptr, 0, nullptr);
    else if (name == "fontname"_sym || name == "fontsize"_sym || name == "fontface"_sym)
        defer(x, (method)font_changed, nullptr, 0, nullptr);
    return jbox_notify(&x->box, sendername, message, sender, data);
}

// --- The mouse

static void mousewheeldirect(_codebox* x, void* view, const juce::MouseEvent* event,
                             const juce::MouseWheelDetails* details) {
    JedCodeEditorComponent* const editor = editor_in(x, view);
    if (!editor || x->forwardingwheel) // what it can't use, it hands back
        return;
    // Set during the call only: if the editor hands the event back to the box, the check above
    // stops it from going round in circles.
    x->forwardingwheel = 1;
    editor->mouseWheelMove(event->getEventRelativeTo(editor), *details);
    x->forwardingwheel = 0;
}

// Leaves a rim that doesn't count as text. In a box of 200 by 200 with a margin of 4, y has to be
// from 16 to below 184 and x between 4 and 196, both excluded.
static long wantsunlockedinteraction(_codebox* x, void* view, _pt point, long) {
    _rect rect;
    jbox_get_rect_for_view(&x->box, view, &rect);
    return point.y >= 16 && point.y < rect.height - 16 && point.x > x->margin &&
           point.x < rect.width - x->margin;
}

// --- The edit menu

static long cancopy_forview(_codebox* x, void* view, long* can) {
    const JedCodeEditorComponent* const editor = editor_in(x, view);
    const long selected = editor && editor->isHighlightActive();
    // Writes only a yes. Without a selection *can keeps what the caller put there.
    if (can && selected)
        *can = 1;
    return selected;
}

static void copy_forview(_codebox* x, void* view) {
    if (JedCodeEditorComponent* const editor = editor_in(x, view))
        editor->copyToClipboard();
}

static void selectall_forview(_codebox* x, void* view) {
    if (JedCodeEditorComponent* const editor = editor_in(x, view))
        editor->selectAll();
}

// The editor's method is a template argument, so each menu command gets a plain function of its
// own that can stand in the message table. Without any editor it does nothing.
template <auto act> static void edit(_codebox* x) {
    if (JedCodeEditorComponent* const editor = current_editor(x))
        (editor->*act)();
}

static void bclear(_codebox* x) {
    // Deletes the selection; without one the character behind the caret would go. menuitem_enable
    // offers the item only with a selection.
    if (JedCodeEditorComponent* const editor = current_editor(x))
        editor->deleteForwards(false);
}

// Answers for the editor that edit and bclear would act on, so both must choose it by
// current_editor. Items it doesn't know are disabled.
static long menuitem_enable(_codebox* x, symbol* item) {
    const JedCodeEditorComponent* const editor = current_editor(x);
    if (!editor)
        return 0;
    juce::CodeDocument& document = editor->getDocument();
    if (item == "bundo"_sym)
        return document.getUndoManager().canUndo();
    if (item == "bredo"_sym)
        return document.getUndoManager().canRedo();
    if (item == "bpaste"_sym)
        return (jclipboard_datatypes() & CLIPBOARD_TEXT) != 0;
    if (item == "bcopy"_sym || item == "bcut"_sym || item == "bclear"_sym)
        return editor->isHighlightActive();
    return item == "selectall"_sym && document.getNumCharacters() > 0;
}

// --- Messages from whoever runs the text, on any thread. The components belong to the main one.

// The atoms are copied on the way, but not what their objects are.
template <void (*act)(_codebox*, symbol*, long, atom*)>
static long on_mainthread(_codebox* x, symbol* name, long count, atom* atoms, atom*) {
    // The answer is given before act may have run, so it says nothing of success.
    defer(x, (method)act, name, count, atoms);
    return KERR_NONE;
}

// The first atom may name the editor that is meant. It is only compared with those that exist, so
// an editor that went while the message waited isn't touched, and the current one is used instead.
static void paste(_codebox* x, symbol*, long count, atom* atoms) {
    JedCodeEditorComponent* editor = current_editor(x);
    for_each_component(x, [&](CodeBoxComponent& c) {
        if (count > 0 && atom_getobj(atoms) == &c.getCodeEditor())
            editor = &c.getCodeEditor();
    });
    if (editor)
        editor->handlePaste();
}

static void clearerrors(_codebox* x, symbol*, long, atom*) {
    for_each_component(x, [](CodeBoxComponent& c) {
        c.getTextEditor().getAnnotationComponent().clearAnnotations();
    });
    // List and annotations are emptied together, or updatecode would match new annotations with
    // old errors.
    linklist_clear(x->errors);
}

static void add_error(_codebox* x, symbol*, long, atom* atoms) {
    auto* const error = (_dictionary*)atom_getobj(atoms);
    for_each_component(x, [=](CodeBoxComponent& c) {
        annotation_component_add_annotation_to_editor(c.getTextEditor().getAnnotationComponent(),
                                                      error);
    });
    // The list takes over the copy that seterror made; views which open later get their annotation
    // from it.
    linklist_append(x->errors, error);
}

static long seterror(_codebox* x, symbol*, long count, atom* atoms, atom*) {
    // Copied at once, on the sender's thread, because the sender may free or change its dictionary
    // before add_error runs. Anything but a dictionary is refused.
    _dictionary* const error = count > 0 && atomisdictionary(atoms)
                                   ? dictionary_clone((_dictionary*)atom_getobj(atoms))
                                   : nullptr;
    if (!error)
        return KERR_GENERIC;
    atom copy;
    atom_setobj(&copy, error);
    defer(x, (method)add_error, nullptr, 1, &copy);
    return KERR_NONE;
}

static void highlight_range(_codebox* x, symbol*, long count, atom* atoms) {
    // Takes exactly four numbers, line and column of the start and then of the end, each from 0.
    // So 2 0 2 5 selects the first five characters of the third line. Only the oldest view shows
    // it.
    JedCodeEditorComponent* const editor = count == 4 ? first_editor(x) : nullptr;
    if (!editor)
        return;
    const auto position = [&](const atom* a) {
        return juce::CodeDocument::Position(editor->getDocument(), (int)atom_getlong(a),
                                            (int)atom_getlong(a + 1));
    };
    const auto start = position(atoms), end = position(atoms + 2);
    // An end that lies before the start gives an empty selection at the start, not a reversed one.
    editor->selectRegion(start, end.getPosition() < start.getPosition() ? start : end);
}

static void clear_highlights(_codebox* x, symbol*, long, atom*) {
    // Moving the caret without selecting drops the selection; the caret goes to the start of the
    // text in every view.
    for_each_component(x, [](CodeBoxComponent& c) { c.getTextEditor().setCaretPosition(0); });
}

static void repaint(_codebox* x, symbol*, long, atom*) {
    for_each_component(x, [](CodeBoxComponent& c) { c.repaint(); });
}

static void load_everywhere(_codebox* x, symbol*, long, atom* atoms) {
    auto* const text = (_string*)atom_getobj(atoms);
    // What was typed but not fetched yet is given up, or the next updatecode would put it over the
    // new text.
    x->views->typed = nullptr;
    keep_code(x, string_getptr(text) ? string_getptr(text) : "");
    object_free(text);
    for_each_component(x, [x](CodeBoxComponent& c) { load_code(x, c); });
}

// The caller's string is copied before the message is deferred, as it may be gone by then;
// load_everywhere frees the copy. Null counts as empty text.
static void setcode(_codebox* x, _string* text) {
    atom copy;
    atom_setobj(&copy, string_new(text ? string_getptr(text) : ""));
    if (atom_getobj(&copy))
        defer(x, (method)load_everywhere, nullptr, 1, &copy);
}

// Makes a message without arguments from a function that has to run on the main thread.
template <void (*act)(_codebox*, symbol*, long, atom*)> static void plain(_codebox* x) {
    defer(x, (method)act, nullptr, 0, nullptr);
}

static void compile(_codebox* x) {
    // Runs at once, on the caller's thread, unlike most of the messages around it.
    if (x->compiletarget)
        object_method(x->compiletarget, "compile"_sym);
}

static void setcompiletarget(_codebox* x, object* target) {
    // The old target is let go first. Being attached to the new one is what makes its "free"
    // arrive in notify, which then clears the pointer.
    if (x->compiletarget)
        object_detach_byptr(x, x->compiletarget);
    x->compiletarget = target;
    if (target)
        object_attach_byptr_register(x, target, "nobox"_sym);
}

// --- Attributes

static void lay_out(_codebox* x, symbol*, long, atom*) {
    for_each_component(x, [](CodeBoxComponent& c) {
        c.resized();
        c.repaint();
    });
}

static long set_margin(_codebox* x, void*, long count, atom* atoms) {
    // Kept from 0 to 1000: -3 becomes 0 and 1500 becomes 1000. No value means 0.
    x->margin = count > 0 ? (int32_t)std::clamp(atom_getlong(atoms), 0L, 1000L) : 0;
    plain<lay_out>(x);
    return KERR_NONE;
}

static long set_insidebar(_codebox* x, void*, long count, atom* atoms) {
    // Reduced to 0 or 1 before it is compared, so going from 1 to 5 isn't taken for a change.
    const long on = count > 0 && atom_getlong(atoms);
    if (std::exchange(x->insidebar, on) != on)
        plain<lay_out>(x);
    return KERR_NONE;
}

// Runs on the main thread. makeEditor starts with an empty editor, so the text is fetched before
// and fill puts text, font, colour and errors back. The new syntax must be stored before that,
// because the editor asks its owner for it when it chooses a lexer.
static void change_syntax(_codebox* x, symbol* syntax, long, atom*) {
    if (std::exchange(x->syntax, syntax) == syntax)
        return;
    updatecode(x);
    for (const auto& each : std::vector<codebox_views::Shown>(x->views->all)) {
        each.component->makeEditor();
        fill(x, each);
    }
}

static long set_syntax(_codebox* x, void*, long count, atom* atoms) {
    // The field changes only when the deferred call runs, so reading the attribute right after
    // setting it may still give the old value.
    defer(x, (method)change_syntax, count > 0 ? atom_getsym(atoms) : ps_, 0, nullptr);
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_codebox, name)
    // JedTextEditor asks for "syntax" and sets "dirty" by these names. The rows with a setter are
    // those whose change the components must follow at once; a new text colour reaches them by way
    // of notify.
    const attributerow rows[] = {
        {.name = "syntax",
         .type = "symbol",
         .offset = FIELD(syntax),
         .set = set_syntax,
         .category = "Text",
         .label = "Language",
         .marks = "save",
         .standard = ".js"},
        {.name = "margin",
         .type = "int32",
         .offset = FIELD(margin),
         .set = set_margin,
         .category = "Appearance",
         .label = "Margin",
         .marks = "save",
         .standard = "4"},
        {.name = "dirty", .type = "char", .offset = FIELD(dirty), .marks = "invisible"},
        {.name = "insidebar",
         .type = "long",
         .offset = FIELD(insidebar),
         .set = set_insidebar,
         .marks = "invisible",
         .standard = "0"},
        {.name = "drawermode", .type = "char", .offset = FIELD(drawermode), .marks = "invisible"},
        {.name = "fontpanel_isfixedwidth",
         .type = "char",
         .offset = FIELD(fixedwidth),
         .marks = "invisible"},
    };
    class_addrows(c, rows);
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor", FIELD(textcolor));
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", FIELD(bgcolor));
#undef FIELD
    class_attr_addattr_parse(c, "textcolor", "preview", "symbol"_sym, 0, "text_letter");
    class_attr_addattr_parse(c, "bgcolor", "preview", "symbol"_sym, 0, "rect_fill");
    class_attr_addattr_parse(c, "bgcolor", "legacydefault", "float64"_sym, 0,
                             "0.49019607843137 0.49803921568627 0.51764705882353 1.");
}

// --- Life

static void codebox_free(_codebox* x) {
    // Must come first: while views go, codebox_ends and freepatcherview still use the list of
    // views, the text and the errors, which are freed below.
    jbox_free(&x->box); // the views let the editors go
    if (x->compiletarget)
        object_detach_byptr(x, x->compiletarget);
    sysmem_freeptr(x->code);
    object_free(x->errors);
    delete x->views;
}

static void* codebox_new(symbol*, long count, atom* atoms) {
    // The list of views and that of errors are used without a null check all over this code, so
    // they are made here, before anything else can be asked of the box.
    auto* const x = facebox_new<_codebox>(s_class, count, atoms, [](_codebox* x) {
        x->views = new codebox_views;
        x->errors = linklist_new();
        x->syntax = ps_;
    });
    if (!x)
        return nullptr;
    x->box.canhilite = 1; // the edit menu is for the text while it has the focus
    _dictionary* const d = object_dictionaryarg(count, atoms);
    const char* code = nullptr;
    // The getter returns 0 if it found the text. It is kept before jbox_ready, so that it is there
    // for the first view.
    if (!dictionary_getstring(d, "code"_sym, &code) && code)
        keep_code(x, code);
    x->fixedwidth = 1;
    // The default comes before the saved attributes are read, so a saved font wins.
    jbox_set_fontname(&x->box, jed_getdefaultfontname());
    attr_dictionary_process(x, d);
    // Reset after the attributes, so that a box which was just loaded has nothing to save.
    x->dirty = 0;
    jbox_ready(&x->box);
    return x;
}

// Entered for patcherview_vis and patcherview_invis, which leave the editors as they are.
static void do_nothing(_codebox*) {
}

void codebox_initclass() {
    zubclass* const c = boxclass_new<_codebox>("codebox", codebox_new, codebox_free,
                                               "0. 0. 200. 200.", boxflag_fontattr);
    add_attributes(c);
    using Editor = JedCodeEditorComponent;
    // The casts hide the parameters from the compiler. Whoever changes those of a function here
    // has to change its callers too, as nothing warns of a mismatch.
    const messagerow calls[] = {
        {"notify", (method)notify},
        {"mousewheeldirect", (method)mousewheeldirect},
        {"patcherview_vis", (method)do_nothing},
        {"patcherview_invis", (method)do_nothing},
        {"newpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"cancopy_forview", (method)cancopy_forview},
        {"copy_forview", (method)copy_forview},
        {"selectall_forview", (method)selectall_forview},
        {"updatecode", (method)updatecode},
        {"jsave", (method)jsave},
        {"wantsunlockedinteraction", (method)wantsunlockedinteraction},
        {"unlockedinteraction_continuousfocus", method_true},
        {"compile", (method)compile},
        {"compiletarget", (method)setcompiletarget},
        {"setcode", (method)setcode},
        {"bcut", (method)edit<&Editor::cutToClipboard>},
        {"bcopy", (method)edit<&Editor::copyToClipboard>},
        {"bpaste", (method)edit<&Editor::pasteFromClipboard>},
        {"selectall", (method)edit<&Editor::selectAll>},
        {"bclear", (method)bclear},
        {"bundo", (method)edit<&Editor::undo>},
        {"bredo", (method)edit<&Editor::redo>},
        {"menuitem_enable", (method)menuitem_enable},
        {"repaint", (method)plain<repaint>},
        {"clear_highlights", (method)plain<clear_highlights>},
    };
    class_addmessages(c, calls);
    // These get name, count, atoms and a place for a result, so their functions need exactly that
    // signature, which on_mainthread supplies for three of them.
    const messagerow typed[] = {
        {"paste", (method)on_mainthread<paste>, {ATYPE_GIMMEBACK}},
        {"clearerrors", (method)on_mainthread<clearerrors>, {ATYPE_GIMMEBACK}},
        {"seterror", (method)seterror, {ATYPE_GIMMEBACK}},
        {"highlight_range", (method)on_mainthread<highlight_range>, {ATYPE_GIMMEBACK}},
    };
    class_addmessages(c, typed);
    class_register("box"_sym, c);
    // codebox_new makes boxes of this class, so none can be made before this has run.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

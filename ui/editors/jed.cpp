// The class of text editor windows: its attributes, its window and its life.
#include "ui/editors/jed.h"

#include "graphics/fonts.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "patcher/views/activewindow.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/editors/codebox.h"
#include "ui/editors/jed_record.h"
#include "ui/toolbars/jtoolbar.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>

// Builds a text editor window from three parts: the jed object, a frame that holds the juce
// editor, and a jwind that shows the frame. An owner object may stand behind it, and is asked
// first about places, syntax and error status; where it gives no answer, the window or the jed's
// own fields serve. Messages and attributes arrive through the tables at the end and act on the
// frame's current editor, which jed_updatesyntax may replace, so it is fetched anew for each use.
// Default font and remembered places are shared by the windows. On closing, the place is saved and
// the text handed to the owner before window and frame go.
static zubclass* s_class;
static symbol* s_fontname;       // of the next window; null: the usual one
static double s_fontsize = 12;   // points
static _dictionary* s_locations; // of windows, by title or file name

static object* as_object(jed* x) {
    return &x->ob;
}

// Calls the owner's function, which answers whether it has taken care of it.
static bool asked_owner(jed* x, symbol* message, void* argument) {
    // An owner without such a function counts as one that has not taken care of it, as does a
    // missing owner, so callers need only one fallback.
    const method function = x->owner ? zgetfn(x->owner, message) : nullptr;
    return function && function(x->owner, x, argument);
}

// --- Where the window stands

static _rect get_rect(jed* x) {
    // Tried in order: the owner, the window, the stored rect. A slab is not asked about this one.
    // The last assignment starts afresh from the field, since a call that declined may still have
    // written into rect.
    _rect rect = x->rect;
    const bool slab = x->owner && object_classname(x->owner) == "vbl.gl.slab"_sym;
    if ((slab || !asked_owner(x, "getrect"_sym, &rect)) &&
        !(x->window && object_method(x->window, "getrect"_sym, &rect)))
        rect = x->rect;
    return rect;
}

static void set_rect(jed* x, _rect rect) {
    // Once the window has been given the rect, x->rect stays as it was; the field is written when
    // the owner took the rect or when there is no window yet.
    if (!asked_owner(x, "setrect"_sym, &rect) && x->window)
        object_method(x->window, "setrect"_sym, &rect);
    else
        x->rect = rect;
}

static _rect get_windowrect(jed* x) {
    _rect rect = x->rect;
    // If the owner declines, its argument is dropped and get_rect starts over, which may ask the
    // owner again, by the other message.
    return asked_owner(x, "getwindowrect"_sym, &rect) ? rect : get_rect(x);
}

static void set_windowrect(jed* x, _rect rect) {
    // Unlike set_rect this stores nothing: with no window and no answer from the owner the rect is
    // lost.
    if (!asked_owner(x, "setwindowrect"_sym, &rect) && x->window)
        object_method(x->window, "setrect"_sym, &rect);
}

// Makes an attribute getter out of a plain function, so that both rects share the packing into
// four floats: x, y, width, height.
template <_rect (*get)(jed*)> static long rect_getter(jed* x, void*, long* ac, atom** av) {
    return give_atoms(4, ac, av, [x](atom* a) {
        const _rect r = get(x);
        const double values[] = {r.x, r.y, r.width, r.height};
        for (const double value : values)
            atom_setfloat(a++, value);
    });
}

static _rect rect_of(const atom* a) {
    return {atom_getfloat(a), atom_getfloat(a + 1), atom_getfloat(a + 2), atom_getfloat(a + 3)};
}

template <void (*set)(jed*, _rect)> static long rect_setter(jed* x, void*, long count, atom* a) {
    // A short list changes nothing and is an error; atoms after the fourth are ignored.
    if (count < 4)
        return KERR_GENERIC;
    set(x, rect_of(a));
    return KERR_NONE;
}

static bool is_fullscreen(jed* x) {
    return object_attr_getchar(x->window, "fullscreen"_sym) != 0;
}

static symbol* location_name(jed* x) {
    // The title wins over the file name. Both may be empty, and then callers neither save nor
    // restore.
    return *x->title->name ? x->title : x->filename;
}

void jed_savelocation(jed* x, symbol* name) {
    // A full screen rect is not kept, or the next window of that name would open at the size of
    // the screen.
    if (!*name->name || is_fullscreen(x))
        return;
    const _rect r = get_rect(x);
    const double values[] = {r.x, r.y, r.width, r.height};
    atom atoms[4];
    for (int i = 0; i < 4; ++i)
        atom_setfloat(atoms + i, values[i]);
    // Keyed by name, so a later window with the same title or file name opens where this one
    // stood. The order x, y, width, height is the one rect_of reads back.
    dictionary_appendatoms(s_locations, name, 4, atoms);
}

static void restore_location(jed* x) {
    long count = 0;
    atom* atoms = nullptr;
    symbol* const name = location_name(x);
    // dictionary_getatoms gives zero when it has found the key. Until the window exists there is
    // nothing to move, so names set earlier have no effect here.
    if (x->window && *name->name && !is_fullscreen(x) &&
        !dictionary_getatoms(s_locations, name, &count, &atoms) && count >= 4)
        set_windowrect(x, rect_of(atoms));
}

// --- Showing it

static void show(jed* x) {
    // An untitled window is not moved here, even if it has a file name; set_filename has already
    // tried that name.
    if (*x->title->name)
        restore_location(x);
    object_method(x->window, "vis"_sym);
    x->visible = -1;
    // A window meant to appear behind others must not take the keyboard from the one being used.
    if (!AppearBehind::isOn())
        code_editor(x).grabKeyboardFocus();
}

static void hide(jed* x) {
    object_method(x->window, "invis"_sym);
    x->visible = 0;
}

static long set_visible(jed* x, void*, long count, atom* atoms) {
    if (count > 0 && atom_getlong(atoms))
        show(x);
    else if (x->visible)
        hide(x);
    return KERR_NONE;
}

// --- Names

static long set_title(jed* x, void*, long count, atom* atoms) {
    x->title = count > 0 ? atom_getsym(atoms) : ps_;
    restore_location(x);
    return KERR_NONE;
}

static long set_filename(jed* x, void*, long count, atom* atoms) {
    x->filename = count > 0 ? atom_getsym(atoms) : ps_;
    restore_location(x);
    return KERR_NONE;
}

void jed_setfile(jed* x, const char* name, long path) {
    // The name goes in first, because filestamp reads it, and the title last: its setter restores
    // the place and so needs the rest settled.
    x->filename = gensym(name ? name : "");
    x->path = (t_pathid)path;
    x->stamp = filestamp(x->filename->name, x->path);
    // Goes through the attribute rather than the field, so that set_title runs and moves the
    // window to its remembered place.
    object_attr_setsym(as_object(x), "title"_sym, x->filename);
}

bool jed_filediffers(jed* x) {
    const FileStamp now = filestamp(x->filename->name, x->path);
    // Without a stamp on both sides there is nothing to compare, so a text that never had a file,
    // or a file that can't be stamped now, doesn't count as different.
    return x->stamp && now && now != x->stamp;
}

static symbol* filepath_of(jed* x) {
    char path[PATH_NAME_SIZE];
    // path_topathname gives zero on success. With no path, or if it fails, the bare file name is
    // the answer.
    const bool known = x->path && !path_topathname(x->path, x->filename->name, path);
    return known ? gensym(path) : x->filename;
}

static long getpath(jed* x, t_pathid* path) {
    if (!path)
        return KERR_GENERIC;
    *path = x->path;
    return KERR_NONE;
}

// --- The syntax

static symbol* find_syntax(jed* x) {
    static const std::pair<const char*, const char*> syntaxes[] = {
        {".cp", ".cpp"},  {".cpp", ".cpp"},         {".js", ".js"},
        {".lua", ".lua"}, {".genexpr", ".genexpr"},
    };
    if (const method get = x->owner ? zgetfn(x->owner, "getsyntax"_sym) : nullptr) {
        // Stays null if the owner leaves it alone, and then the file name decides. An empty symbol
        // is not null, so an owner can use it to ask for no syntax.
        symbol* syntax = nullptr;
        get(x->owner, &syntax, x);
        if (syntax)
            return syntax;
    }
    // Only the part from the last dot counts, in upper or lower case: "main.CP" gives ".cp" and so
    // the syntax ".cpp", while "notes.txt" or a name without a dot gives the empty symbol.
    const char* const suffix = strrchr(x->filename->name, '.');
    for (const auto& [end, syntax] : syntaxes)
        if (suffix && !strcasecmp(suffix, end))
            return gensym(syntax);
    return ps_;
}

static void apply_font(jed* x) {
    // The face is 0 for plain, 1 for bold, 2 for italic and 3 for both.
    const bool bold = x->fontface == 1 || x->fontface == 3, italic = x->fontface >= 2;
    code_editor(x).setFont(
        find_font(x->fontname, italic, bold, x->fontsize * jgraphics_getfontscale(), false));
}

static void add_annotations(jed* x) {
    for (long i = 0; i < linklist_getsize(x->errors); ++i)
        annotation_component_add_annotation_to_editor(
            text_editor(x).getAnnotationComponent(), (_dictionary*)linklist_getindex(x->errors, i));
}

// A lexer belongs to its editor for good, so another language needs another editor. Annotations
// stay where edits have moved them.
void jed_updatesyntax(jed* x) {
    symbol* const syntax = find_syntax(x);
    // Symbols are unique for their text, so comparing pointers is enough. This early return also
    // spares the editor when a change of name leaves the language the same.
    if (syntax == x->syntax)
        return;
    x->syntax = syntax;
    long i = 0;
    // Pairs the two by position: the first annotation belongs to the first dictionary, and so on.
    // This holds because seterror appends to both and clearerrors empties both. The current lines
    // are written back here so that add_annotations can put the marks where they are now.
    for (const auto& each : text_editor(x).getAnnotationComponent().getAnnotations())
        if (void* const d = linklist_getindex(x->errors, i++))
            dictionary_appendlong((_dictionary*)d, "line"_sym, each->getLine());
    // Text, caret and focus must be read before makeEditorComponents, which replaces the editor
    // they live in.
    const juce::String text = text_editor(x).getDocument().getAllContent();
    const int caret = code_editor(x).getCaretPosition();
    const bool typing = code_editor(x).hasKeyboardFocus(true);
    x->frame->makeEditorComponents();
    // The new editor starts bare, so text, font and annotations are put in again. The caret comes
    // after the text, since in an empty document it would have nowhere to go but the start.
    text_editor(x).setText(text, true);
    apply_font(x);
    add_annotations(x);
    text_editor(x).setCaretPosition(caret);
    if (typing)
        code_editor(x).grabKeyboardFocus();
}

// --- Fonts

static void fontinfochanged(jed* x) {
    char face = 0;
    fontpanel_clientwindow_getfontinfo(x, &x->fontname, &x->fontsize, &face);
    x->fontface = face;
    apply_font(x);
    // The choice made in one window becomes the default for later ones; windows already open keep
    // their own font.
    s_fontname = x->fontname;
    s_fontsize = x->fontsize;
    object_attr_touch_parse("zub"_sym->thing, "jed_fontname jed_fontsize"); // they are saved
}

symbol* jed_getdefaultfontname() {
    return s_fontname ? s_fontname : jfont_get_default_fixedwidth_name();
}

static long get_fontname(void*, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [](atom* a) { atom_setsym(a, jed_getdefaultfontname()); });
}

static long set_fontname(void*, void*, long count, atom* atoms) {
    // The name passes through the font panel's fixed width check, so what is stored may differ
    // from what was asked for. Anything but a symbol is ignored without an error.
    if (count > 0 && atoms->type == ATYPE_SYM)
        s_fontname = fontpanel_enforce_fixedwidth(atom_getsym(atoms));
    return KERR_NONE;
}

static long get_fontsize(void*, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [](atom* a) { atom_setfloat(a, s_fontsize); });
}

static long set_fontsize(void*, void*, long count, atom* atoms) {
    // Zero and negative sizes are ignored and the old size stays, though the answer is still
    // KERR_NONE.
    if (count > 0 && atom_getfloat(atoms) > 0)
        s_fontsize = atom_getfloat(atoms);
    return KERR_NONE;
}

// --- Colours

static void update_colors(jed* x, symbol*, long, atom*) {
    code_editor(x).updateColors();
    x->frame->repaint();
}

// A theme sets many colours, one after the other.
static long theme_changed(jed* x, void*, long, atom*) {
    // Put off rather than done at once, so that the editor reads its colours after the theme has
    // had time to set the others too.
    defer_low(x, (method)update_colors, nullptr, 0, nullptr);
    return KERR_NONE;
}

// --- Errors in the text

static long clearerrors(jed* x, symbol*, long, atom*, atom*) {
    // Both go together: annotations and list must stay in step for jed_updatesyntax to match them
    // by position.
    text_editor(x).getAnnotationComponent().clearAnnotations();
    linklist_clear(x->errors);
    return KERR_NONE;
}

static long seterror(jed* x, symbol*, long count, atom* atoms, atom*) {
    _dictionary* const error = count > 0 && atomisdictionary(atoms)
                                   ? dictionary_clone((_dictionary*)atom_getobj(atoms))
                                   : nullptr;
    if (!error)
        return KERR_GENERIC;
    annotation_component_add_annotation_to_editor(text_editor(x).getAnnotationComponent(), error);
    linklist_append(x->errors, error);
    return KERR_NONE;
}

static void errorstatuschanged(jed* x) {
    x->frame->getStatusBar().repaint();
}

static void geterrorstatus(jed* x, const char** text) {
    // Without an owner text is left untouched, so the caller must give it a value beforehand.
    if (x->owner)
        object_method(x->owner, "geterrorstatus"_sym, text);
}

static void setnotice(jed* x, const char* text) {
    x->frame->showNotice(juce::String::fromUTF8(text));
}

// --- Messages to the text

static void normalize(jed* x) {
    text_editor(x).normalize();
}

static void select(jed* x, juce::CodeDocument::Position start, juce::CodeDocument::Position end) {
    code_editor(x).selectRegion(start, end);
    code_editor(x).scrollToKeepCaretOnScreen();
}

static void selectline(jed* x, long number) {
    using Position = juce::CodeDocument::Position;
    const juce::CodeDocument& document = text_editor(x).getDocument();
    // Lines count from 1 outside and from 0 in juce: 5 becomes 4, while 0 and negative numbers
    // become the first line. The upper bound makes the cast to int fit.
    const int line = (int)std::clamp(number, 1L, 0x7fffffffL) - 1;
    // Column 1000 stands for the end of the line; juce pulls it back to the real end where the
    // line is shorter.
    select(x, Position(document, line, 0), Position(document, line, 1000));
}

static void scroll(jed* x, long start, long end) {
    using Position = juce::CodeDocument::Position;
    const juce::CodeDocument& document = text_editor(x).getDocument();
    select(x, Position(document, (int)start),
           Position(document, (int)std::max(start, end - start)));
}

static void* getwind(jed* x, object** window) {
    // The window is given both ways, as result and through the pointer, which may be null.
    if (window)
        *window = x->window;
    return x->window;
}

static object* getowner(jed* x) {
    return x->owner;
}

static void getcomponent(jed* x, juce::Component** component) {
    *component = x->frame;
}

// --- Life

void jed_close(jed* x) {
    object_free(x);
}

static void wclose(jed* x) {
    // Asks the window to close, whereas jed_close frees the editor itself.
    object_method(x->window, "close"_sym);
}

static void jed_free(jed* x) {
    if (x->window) {
        // The place must be read while the window still exists, and before it is hidden.
        jed_savelocation(x, location_name(x));
        hide(x);
    }
    if (x->owner && x->frame) {
        long length = 0;
        // Needs the frame, since the text is in its editor; that is why the owner hears of the end
        // before the frame is deleted.
        if (const sysmem_handle text = jed_texthandle(x, &length)) {
            object_method(x->owner, "edclose"_sym, text, length, x);
            // The handle lasts only for the call, so an owner that wants the text later must copy
            // it during "edclose".
            sysmem_freehandle(text);
        } else {
            error("jed_free: error allocating memory");
        }
    }
    object_free(std::exchange(x->window, nullptr)); // it still shows the frame
    // The field is null before the destructor runs, so code reached from there finds no half
    // deleted frame; the window is handled likewise.
    delete std::exchange(x->frame, nullptr);
    object_free(x->errors);
}

void* jed_new(void* owner, long flags) {
    main_thread_only();
    auto* const x = (jed*)object_alloc(s_class);
    if (!x)
        return nullptr;
    object_register("nobox"_sym, nullptr, x);
    // Made with the first window and then shared, so places outlast the windows they came from.
    if (!s_locations)
        s_locations = dictionary_new();
    x->owner = (object*)owner;
    x->filename = x->title = ps_;
    x->stamp = {};
    // The size to go by as long as neither owner nor window gives another.
    x->rect = {0, 0, 640, 480};
    x->lineends = TEXT_LF;
    x->encoding = "utf-8"_sym;
    // Needs owner and file name set. The owner may be asked here already, when the editor has
    // neither frame nor window.
    x->syntax = find_syntax(x);
    x->errors = linklist_new();
    x->fontname = jed_getdefaultfontname();
    x->fontsize = s_fontsize;
    object_attr_setchar(x, "fontpanel_isfixedwidth"_sym, 1);
    x->frame = new JedFrameComponent(as_object(x));
    // The toolbar is optional: without a group of that name the frame goes without.
    if (const jtoolbargroup* const toolbars = jtoolbargroup_lookup("texteditor"_sym))
        x->frame->showToolbar(jtoolbar_lookup(toolbars->bottom));
    fontpanel_clientwindow_setfontinfo(x, x->fontname, 0, x->fontsize);
    atom self;
    atom_setobj(&self, x);
    // The window is handed the editor as its argument, so the frame has to exist by now for
    // "getcomponent" to give it.
    x->window = (object*)object_new_typed("nobox"_sym, "jwind"_sym, 1, &self);
    // Ties the theme's background colour to the dummycolor attribute, whose setter is
    // theme_changed; that is how the editor hears of a new theme.
    jcolor_linkcolor(x, "jed_background"_sym, "dummycolor"_sym);
    apply_font(x);
    // The lowest bit of flags means to stay hidden: 0 shows the window at once, 1 leaves that to a
    // later "vis".
    if (!(flags & 1))
        show(x);
    return x;
}

static void add_preferences() {
    preferences_define("jed_fontname", "symbol", "Text Editor Font", "font", "Font", 0,
                       (method)get_fontname, (method)set_fontname, 0);
    preferences_define("jed_fontsize", "float64", "Text Editor Font Size", nullptr, "Font", 0,
                       (method)get_fontsize, (method)set_fontsize, 0);
}

static void add_attributes(zubclass* c) {
    constexpr long fixed = ATTR_FLAG_NOSET;
#define FIELD(name) offsetof(jed, name)
    // Rows with a get are worked out when asked. For syntax this means the attribute can be ahead
    // of x->syntax, which tells what the present editor was made for, until jed_updatesyntax runs.
    // The row dummycolor has no field behind it and serves only to call its setter.
    const attributerow rows[] = {
        {.name = "dirty", .type = "char", .offset = FIELD(dirty)},
        {.name = "visible", .type = "char", .offset = FIELD(visible), .set = set_visible},
        {.name = "filename", .type = "symbol", .offset = FIELD(filename), .set = set_filename},
        {.name = "syntax",
         .type = "symbol",
         .offset = FIELD(syntax),
         .get = get_value<find_syntax>},
        {.name = "title", .type = "symbol", .offset = FIELD(title), .set = set_title},
        {.name = "listwindow", .type = "char", .offset = FIELD(visible)},
        {.name = "wind", .type = "object", .flags = fixed, .offset = FIELD(window)},
        {.name = "scratch", .type = "char", .offset = FIELD(scratch)},
        {.name = "filepath", .type = "symbol", .flags = fixed, .get = get_value<filepath_of>},
        {.name = "rect",
         .type = "float64",
         .get = rect_getter<get_rect>,
         .set = rect_setter<set_rect>},
        {.name = "windowrect",
         .type = "float64",
         .get = rect_getter<get_windowrect>,
         .set = rect_setter<set_windowrect>},
        {.name = "dummycolor", .type = "float64", .set = theme_changed, .marks = "paint"},
    };
#undef FIELD
    class_addrows(c, rows);
    fontpanel_clientwindow_initclass(c);
}

void jed_initclass() {
    // A second call does nothing, which also keeps the preferences and the codebox class from
    // being set up twice.
    if (s_class)
        return;
    zubclass* const c =
        class_new("jed", (method)jed_new, (method)jed_free, sizeof(jed), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(jed, obex));
    add_attributes(c);
    add_preferences();
    const messagerow messages[] = {
        {"filename", (method)jed_setfile},
        {"getwind", (method)getwind},
        {"getowner", (method)getowner},
        {"getcomponent", (method)getcomponent},
        {"vis", (method)show},
        {"invis", (method)hide},
        {"normalize", (method)normalize},
        {"getpath", (method)getpath},
        {"close", (method)jed_close},
        {"wclose", (method)wclose},
        {"fontinfochanged", (method)fontinfochanged},
        {"errorstatuschanged", (method)errorstatuschanged},
        {"geterrorstatus", (method)geterrorstatus},
        {"setnotice", (method)setnotice},
        {"scroll", (method)scroll},
        {"selectline", (method)selectline},
    };
    class_addmessages(c, messages);
    class_addmethod(c, (method)clearerrors, "clearerrors", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)seterror, "seterror", ATYPE_GIMMEBACK, 0);
    jed_addfilemessages(c);
    jed_addcommands(c);
    class_register("nobox"_sym, c);
    // jed_new allocates from s_class, so no window can be made before this is set.
    s_class = c;
    codebox_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// "refbarwindow": the page of the sidebar that shows what is written about the selected object, or
// the operators of a code generator. Below the list stands the description of the chosen entry.
//
// Made with an object's name, the name of its page, a number that means nothing, and the view whose
// sidebar it is; without the last it has a window of its own.
#include "browser/reference/refpages.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <deque>
#include <string>
#include <utility>
#include <vector>

namespace {

// The list gets the rest. In a view 600 high that is 600 - 33 - 120 = 447, or 567 while the
// description is hidden.
constexpr double comment_height = 33, details_height = 120;

// Two records are the same page when both symbols are. In `back` and `forward` a name is present,
// since add_to_history puts "operators" in place of a missing one.
struct historyrecord {
    symbol* name; // "operators" for the list of these
    symbol* refpage;
};

// Works by being notified. The program tells of the active window, which gives the view to follow;
// its selection gives the object whose page is built; the choice in `refbar` gives the description
// below. Objects that are followed are written to their field by object_follow and cleared in
// refbarwindow_notify when they are freed, so any of them may be null between two messages.
struct refbarwindow {
    object header;
    void* obex;
    object *patcher, *view; // its own
    object* refbar;
    object* application;
    object* activeview; // whose selection it follows
    object* holder;     // of the owner's window; not followed
    // Boxes of the own patcher, not followed. They end with it, and refbarwindow_notify then
    // clears all three.
    object *comment, *panel, *details;
    // Set between "startdrag" and "enddrag" of the followed view; meanwhile changes of the
    // selection are not looked at.
    int8_t dragging;
    int8_t showdetails;
    symbol* objectname; // null: none is shown
    symbol* refpagename;
    symbol* classnamespace;
    _dictionary* info; // stays the provider's; null: nothing is written about it
    historyrecord shown; // without a name: the list of operators, or nothing yet
    // The nearest page is at the front of both.
    std::deque<historyrecord>*back, *forward;
    // Set while go() shows a page, to tell add_to_history where the page that is left belongs.
    int8_t goingback, goingforward;
    object* ownerpatcherview;
};

zubclass* s_class;

bool is_box(const refbarwindow* x) {
    return !x->classnamespace || x->classnamespace == ps_ || x->classnamespace == "box"_sym;
}

// Null for a missing or empty name, without asking the provider, so callers may pass names they
// have not checked. A missing namespace counts as "box".
_dictionary* class_info(symbol* name_space, symbol* name) {
    return name && name != ps_ ? (_dictionary*)object_refpage_get_class_info_fromclassname_ex(
                                     name_space && name_space != ps_ ? name_space : "box"_sym, name)
                               : nullptr;
}

// dictionary_getstring returns 0 when it has found the key. A null dictionary is allowed and gives
// null, which spares callers a test.
const char* text_in(_dictionary* d, symbol* key) {
    const char* text = nullptr;
    return d && !dictionary_getstring(d, key, &text) ? text : nullptr;
}

_rect rect_of(const refbarwindow* x) {
    // Holds until there is a view: refbarwindow_new makes the boxes first. It is the rectangle the
    // patcher itself is made with.
    _rect rect = {600, 100, 250, 600};
    if (x->view)
        patcherview_get_rect(x->view, &rect);
    return rect;
}

// --- Boxes

object* make(refbarwindow* x, const char* classname, const _rect& rect, _dictionary* d) {
    return (object*)toolwindow_newbox(x->patcher, classname, rect, d);
}

_dictionary* with_font(long size) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendlong(d, "fontsize"_sym, size);
    return d;
}

void put(object* box, const _rect& rect) {
    if (box)
        object_attr_set_rect(box, "patching_rect"_sym, &rect);
}

// With a view of 250 by 600 and the description shown, the list lies from 33 to 480, the panel
// from 480 to 600, and the description from 481 on.
void refbarwindow_resized(refbarwindow* x) {
    const _rect r = rect_of(x);
    const double below = x->showdetails ? details_height : 0;
    put(x->comment, {5, 0, r.width, comment_height});
    put(x->refbar, {0, comment_height, r.width, r.height - comment_height - below});
    for (object* const box : {x->panel, x->details})
        if (box)
            jbox_set_hidden(box, !x->showdetails);
    // Hidden boxes keep their old place; they are put right by the next call that finds them
    // shown.
    if (!x->showdetails)
        return;
    // The panel is two pixels wider than the view, so its right border lies outside. The
    // description starts one pixel lower and leaves the upper border of the panel visible.
    put(x->panel, {0, r.height - details_height, r.width + 2, details_height});
    put(x->details, {0, r.height - details_height + 1, r.width + 1, details_height - 1});
}

void set_comment(refbarwindow* x, const char* text) {
    // Made with the first text and then kept, unlike the list. If it can't be made, the next call
    // tries again.
    if (!x->comment) {
        x->comment = make(x, "comment", {10, 0, rect_of(x).width, comment_height}, with_font(11));
        if (x->comment)
            jcolor_linkcolor(x->comment, "zubwindow_posttext"_sym, "textcolor"_sym);
    }
    atom words;
    // One symbol holds the whole text, spaces included. Null empties the comment.
    atom_setsym(&words, gensym(text ? text : ""));
    if (x->comment)
        object_method_typed(x->comment, "set"_sym, 1, &words, nullptr);
}

void make_refbar(refbarwindow* x, symbol* name) {
    // The list reads its object when it is made and not again, so each page needs a new box. The
    // old one goes first.
    object_freefollowed(x, x->refbar);
    const _rect r = rect_of(x);
    const double below = x->showdetails ? details_height : 0;
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "objectname"_sym, name);
    dictionary_appendsym(d, "classnamespace"_sym, is_box(x) ? "box"_sym : x->classnamespace);
    object* const made =
        make(x, "refbar", {0, comment_height, r.width, r.height - comment_height - below}, d);
    // Attached so that "selecteditem" of the list arrives in refbarwindow_notify.
    if (made)
        object_attach_byptr_register(x, made, "box"_sym);
    // Null if the box could not be made; whoever sends it messages has to test for that.
    x->refbar = made;
}

// --- The description at the bottom

void define_links(refbarwindow* x) {
    // Clicks on links come back as "linkaction", with the kind of the link first. The elements
    // defined below are what lets a text write a name as <o>name</o>.
    object_attr_setobj(x->details, "listener"_sym, x);
    object_attr_setsym(x->details, "listenermessage"_sym, "linkaction"_sym);
    for (const char* element :
         {"o \"object %s\" 1 0 0 1", "m \"message %s\" 0 0 1 0", "at \"attribute %s\" 0 0 1 0"})
        object_method_parse(x->details, "define_element"_sym, element, nullptr);
}

void prepend(refbarwindow* x, const std::string& text) {
    object_method(x->details, "prepend2"_sym, text.c_str());
}

void set_plaintext(refbarwindow* x, const std::string& text) {
    if (!x->details)
        return;
    // Without arguments "set" empties the box. What is prepended may hold markup, so names in it
    // must have gone through escaped().
    object_method_typed(x->details, "set"_sym, 0, nullptr, nullptr);
    prepend(x, text);
}

// Needs `details`, because that box knows what must be escaped. The box hands over a buffer that
// is freed here, after the copy.
std::string escaped(refbarwindow* x, const char* text) {
    char* safe = nullptr;
    object_method(x->details, "escapedtext"_sym, text, &safe);
    std::string copy = safe ? safe : "";
    sysmem_freeptr(safe);
    return copy;
}

const char* description_in(_dictionary* d) {
    // The formatted description comes first, unless it is an empty element. Then follow the plain
    // description and the digest, and in the end an empty text, so the result is not null and can
    // go to gensym.
    const char* const formatted = text_in(d, "description_xml"_sym);
    if (formatted && strcmp(formatted, "<description></description>") != 0 &&
        strcmp(formatted, "<description></description> ") != 0)
        return formatted;
    for (symbol* const key : {"description"_sym, "digest"_sym})
        if (const char* const text = text_in(d, key))
            return text;
    return "";
}

// The name above it is a link where it leads somewhere.
void refbarwindow_setdetails(refbarwindow* x, _dictionary* d, const char* name, bool anew,
                             const char* link) {
    if (!x->details) {
        post("missing details in setdetails");
        return;
    }
    if (anew)
        define_links(x);
    // Replaces the whole text, so it must come before the heading is prepended. A null dictionary
    // gives an empty description under the heading.
    object_attr_setsym(x->details, "text"_sym, gensym(description_in(d)));
    if (!name)
        return;
    // Names may hold characters of the markup: an operator called "<" would otherwise open a tag.
    const std::string shown = escaped(x, name);
    std::string heading;
    // Three cases: no link gives a bold name; a link equal to the name gives an <o> element; a
    // different one gives a <link> whose type, name and display are the keys that
    // refbarwindow_showdoc reads.
    if (!link)
        heading = "<b>" + shown + "</b><br />";
    else if (!strcmp(link, name))
        heading = "<o>" + shown + "</o><br />";
    else
        heading = "<link type=\"refpage\" name=\"" + escaped(x, link) + "\" display=\"" + shown +
                  "\">" + shown + "</link><br />";
    prepend(x, heading);
}

void make_details(refbarwindow* x) {
    const _rect r = rect_of(x);
    // Both boxes are made once and kept from page to page, so later calls just renew the text. The
    // places given here are provisional; refbarwindow_resized sets the final ones.
    if (!x->details) {
        _dictionary* const d = with_font(12);
        dictionary_appendlong(d, "border"_sym, 11);
        x->details = make(x, "markup", {0, r.height - details_height, r.width, details_height}, d);
        if (!x->details)
            return;
        const std::pair<symbol*, symbol*> colors[] = {
            {"refbar_details_background"_sym, "bgcolor"_sym},
            {"zubwindow_posttext"_sym, "textcolor"_sym},
            {"refbar_details_linkcolor"_sym, "linkcolor"_sym},
        };
        for (const auto& [color, attribute] : colors)
            jcolor_linkcolor(x->details, color, attribute);
        define_links(x);
    }
    if (!x->panel) { // behind it
        _dictionary* const d = dictionary_new();
        dictionary_appendlong(d, "border"_sym, 1);
        dictionary_appendlong(d, "rounded"_sym, 0);
        x->panel = make(x, "panel", {0, r.height - 118, r.width + 1, details_height}, d);
        if (x->panel) {
            jcolor_linkcolor(x->panel, "toolbar_disabled_active"_sym, "bordercolor"_sym);
            jcolor_linkcolor(x->panel, "refbar_details_background"_sym, "bgcolor"_sym);
        }
    }
    // For the list of operators `info` is null, and the old text stays until
    // refbarwindow_setoperators empties it. The links are defined by now, hence false.
    if (x->info)
        refbarwindow_setdetails(x, x->info, x->objectname->name, false, nullptr);
}

// --- What is shown

void add_to_history(refbarwindow* x) {
    // Takes the page that is being left, so it must run before `shown` changes. With A, B and C
    // visited, `back` is B, A. Going back takes B out and puts C into `forward`. Opening D from
    // there puts B back and clears `forward`, as the way to C no longer follows from where the
    // user is.
    historyrecord now = x->shown;
    // For ordinary objects a missing name means that nothing has been shown yet, which is not
    // worth a return. For a code generator it stands for the list of operators.
    if (!now.name) {
        if (is_box(x))
            return;
        now = {"operators"_sym, ps_};
    }
    if (x->goingback) {
        x->forward->push_front(now);
        return;
    }
    x->back->push_front(now);
    if (!x->goingforward)
        x->forward->clear();
}

void set_object(refbarwindow* x, symbol* name, symbol* refpage) {
    x->objectname = object_refpage_objname2objname(name);
    x->info = nullptr;
    x->refpagename = ps_;
    // The first of the three that has information wins, and the later ones are not asked any more.
    // A null refpage is skipped by class_info. If none is found, refpagename stays empty.
    for (symbol* const each : {refpage, x->objectname, name})
        if (!x->info && (x->info = class_info(x->classnamespace, each)))
            x->refpagename = each;
}

void set_title(refbarwindow* x) {
    char title[512];
    snprintf_zero(title, sizeof title, format_tr("%s reference"), x->objectname->name);
    object_attr_setsym(x->patcher, "title"_sym, gensym(title));
}

void refbarwindow_makepatchercontents(refbarwindow* x, symbol* name, symbol* refpage) {
    // A missing refpage counts as the empty symbol, which is what refpagename holds after a search
    // without result. So that search is not repeated when the same name comes again.
    if (name == x->objectname && (refpage ? refpage : ps_) == x->refpagename)
        return;
    set_object(x, name, refpage);
    if (!x->info) // the page of before stays
        return;
    const historyrecord page = {x->objectname, x->refpagename};
    // The same page can arrive under another name, which is why the test is made after set_object
    // has settled both symbols. Such a page is built again but does not enter the history twice.
    if (page.name != x->shown.name || page.refpage != x->shown.refpage)
        add_to_history(x);
    // Changes here only for a page that was found, so the history gets no names without a page.
    x->shown = page;
    set_comment(x, text_in(x->info, "digest"_sym));
    make_refbar(x, x->refpagename);
    make_details(x);
    set_title(x);
}

_dictionary* operators_of(const refbarwindow* x) {
    // The operators are the dictionary bound to the symbol of the namespace. Its class is checked
    // because a symbol can be bound to any object. is_box also rules out a null namespace, which
    // could not be asked for its thing.
    void* const bound = is_box(x) ? nullptr : x->classnamespace->thing;
    return bound && object_classname(bound) == "dictionary"_sym ? (_dictionary*)bound : nullptr;
}

void refbarwindow_setoperators(refbarwindow* x, bool unfiltered) {
    _dictionary* const all = x->ownerpatcherview ? operators_of(x) : nullptr;
    if (!all)
        return;
    set_comment(x, str_tr("operator list"));
    object_attr_setsym(x->patcher, "title"_sym, gensym(str_tr("Documentation")));
    // Made without an object; the categories follow by message below.
    make_refbar(x, ps_);
    if (x->refbar)
        object_method(x->refbar, "dictionary_categories"_sym, all);
    make_details(x);
    // make_details has left the text of the page before, as there is no information about one
    // object now.
    set_plaintext(x, "");
    if (unfiltered && x->refbar)
        object_method(x->refbar, "perform_filter_contains"_sym, ps_);
}

void refbarwindow_showoperators(refbarwindow* x) {
    // Without a name the list of operators is there already, or nothing is; neither is a page to
    // return to.
    if (x->shown.name)
        add_to_history(x);
    x->shown = {};
    x->objectname = nullptr;
    // Must be null before the boxes are made, and it tells entry_selected to look among the
    // operators.
    x->info = nullptr;
    // From here on changes of the active window are not reported any more. The view followed so
    // far stays, and with it the selection.
    object_follow(x, x->application, nullptr);
    refbarwindow_setoperators(x, true);
}

void show(refbarwindow* x, symbol* name, symbol* refpage) {
    refbarwindow_makepatchercontents(x, name, refpage);
    refbarwindow_resized(x);
}

void go(refbarwindow* x, std::deque<historyrecord>& from, int8_t& going) {
    if (from.empty() || !from.front().name)
        return;
    // Copied and taken out first, because showing it puts the page that is left into the other
    // queue. The flag is up just for that time; left standing, it would send later pages the wrong
    // way.
    const historyrecord next = from.front();
    from.pop_front();
    going = 1;
    if (next.name == "operators"_sym)
        refbarwindow_showoperators(x);
    else
        show(x, next.name, next.refpage);
    going = 0;
}

// --- What the user selects in the patcher

symbol* name_of(object* box) {
    auto* const shown = (object*)jbox_get_object(box);
    symbol* const classname = shown ? object_classname(shown) : ps_;
    // A patcher in a box may know a help name of its own, and it fills the buffer. If the text
    // stays empty, the class name serves.
    if (classname == "jpatcher"_sym) {
        char help[512] = "";
        if (zgetfn(shown, "helpname"_sym))
            object_method(shown, "helpname"_sym, help);
        return *help ? gensym(help) : classname;
    }
    // A description of the box goes before the class of its object, so boxes of one class can have
    // different pages.
    symbol* const description = object_attr_getsym(box, "description"_sym);
    return description && description != ps_ ? description : classname;
}

void refbarwindow_checkselection(refbarwindow* x) {
    // Costs nothing while the page can't be seen. refbarwindow_notify calls again when "visible"
    // changes, so what was missed is caught up.
    if (!x->view || !object_attr_getchar(x->view, "visible"_sym))
        return;
    long count = 0;
    atom* atoms = nullptr;
    if (x->activeview)
        object_attr_getvalueof(x->activeview, "selectedboxes"_sym, &count, &atoms);
    // One selected box shows its page. With several the page stays; with none it stays for
    // ordinary objects, and code generators return to their operators. The box is read before the
    // atoms are freed.
    auto* const box = count == 1 ? (object*)atom_getobj(atoms) : nullptr;
    sysmem_freeptr(atoms);
    if (box && jbox_get_object(box)) {
        char refpage[512] = "";
        // Leaves the buffer empty if there is no page file to name; then show() gets null and the
        // name alone decides.
        object_getrefpagefilename_ext(jbox_get_object(box), x->classnamespace, refpage);
        show(x, name_of(box), *refpage ? gensym(refpage) : nullptr);
    } else if (!count && !is_box(x)) {
        refbarwindow_showoperators(x);
    }
}

void refbarwindow_activewindow(refbarwindow* x, object* window) {
    void* const assoc =
        window && zgetfn(window, "getassoc"_sym) ? object_method(window, "getassoc"_sym) : nullptr;
    // Passes just the window that holds the owner, and not when its view is the page itself or is
    // followed already. Without an owner nothing gets past this line.
    if (!assoc || assoc == x->view || !x->ownerpatcherview || assoc == x->activeview ||
        window != x->holder)
        return;
    // The owner's window can have tabs, so the view to follow is the one it names as current, not
    // the one the window gave.
    void* front = nullptr;
    object_method(x->ownerpatcherview, "currenttabpatcherview"_sym, &front);
    object_follow(x, x->activeview, front);
    // Notifications tell of changes, so a selection that existed before has to be read here once.
    refbarwindow_checkselection(x);
}

// --- What the user selects in the list

// Entries stand by their kind. Each is a text to show, or describes itself.
const char* seealso_in(_dictionary* all, symbol* name) {
    symbol* shown = nullptr;
    if (!dictionary_getsym(all, name, &shown) && shown)
        return shown->name;
    // The displayed name if it says something, else the key. Null means that the name is not in
    // this dictionary, and find_seealso goes on with the next.
    if (_dictionary* const entry = dictionary_in(all, name)) {
        const char* const text = text_in(entry, "displayname"_sym);
        return text && *text ? text : name->name;
    }
    return nullptr;
}

const char* find_seealso(_dictionary* kinds, symbol* name) {
    // The names can stand directly in the dictionary or one level down, under their kind. With the
    // same name under two kinds the first one wins.
    if (const char* const found = seealso_in(kinds, name))
        return found;
    for (symbol* const key : keys_of(kinds))
        if (_dictionary* const entries = dictionary_in(kinds, key))
            if (const char* const found = seealso_in(entries, name))
                return found;
    return nullptr;
}

void show_seealso(refbarwindow* x, _dictionary* kinds, symbol* name) {
    const char* const display = find_seealso(kinds, name);
    if (!display)
        return;
    // What has a page of its own is described here, with a heading that leads there. For the rest,
    // such as documents, there is just the name and a hint.
    if (_dictionary* const found = class_info(x->classnamespace, name)) {
        refbarwindow_setdetails(x, found, display, true, name->name);
        return;
    }
    // Longer texts are cut to 1023 bytes.
    char text[1024];
    snprintf_zero(text, sizeof text, format_tr("<b>%s</b><br />Double-click to view the document"),
                  escaped(x, display).c_str());
    set_plaintext(x, text);
}

void entry_selected(refbarwindow* x) {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(x->refbar, "selecteditem"_sym, &count, &atoms);
    // Missing atoms count as empty symbols, and an empty name ends the matter below. So clearing
    // the choice leaves the description as it was.
    symbol* const key = count > 0 ? atom_getsym(atoms) : ps_;
    symbol* const name = count > 1 ? atom_getsym(atoms + 1) : ps_;
    sysmem_freeptr(atoms);
    if (name == ps_ || !x->details)
        return;
    // The list of operators is shown, or nothing at all. An operator with a page is described from
    // there and linked to it; one without is found in the operators themselves, under its category
    // and name.
    if (!x->info) {
        if (is_box(x))
            return;
        if (_dictionary* const found = class_info(x->classnamespace, name))
            refbarwindow_setdetails(x, found, name->name, true, name->name);
        else // but the list says something
            refbarwindow_setdetails(x, dictionary_in(dictionary_in(operators_of(x), key), name),
                                    name->name, true, nullptr);
        return;
    }
    // The key is the one the list took from this same dictionary, so it leads straight to the
    // entries of that section.
    _dictionary* const category = dictionary_in(x->info, key);
    if (!category)
        return;
    // These lie one level deeper than the others, under their kinds.
    if (key == "seealsos"_sym)
        show_seealso(x, category, name);
    else
        refbarwindow_setdetails(x, dictionary_in(category, name), name->name, true, nullptr);
}

// --- Links

void refbarwindow_showdoc(refbarwindow* x, symbol*, long count, atom* atoms) {
    symbol *type = nullptr, *name = nullptr, *display = nullptr;
    // Reads pairs of key and value in any order. A single atom left at the end is ignored, and so
    // are other keys.
    for (long i = 0; i + 1 < count; i += 2) {
        symbol* const key = atom_getsym(atoms + i);
        symbol* const value = atom_getsym(atoms + i + 1);
        if (key == "type"_sym)
            type = value;
        else if (key == "name"_sym)
            name = value;
        else if (key == "display"_sym)
            display = value;
    }
    if (!type || !name || name == ps_)
        return;
    if (type == "refpage"_sym) {
        // In such a link `name` is the page and `display` the object. With both, show() gets the
        // object and its page; with the name alone it has to find the page itself.
        const bool shown = display && display != ps_;
        return show(x, shown ? display : name, shown ? name : nullptr);
    }
    // Other types get no suffix, so there the name has to be that of the file.
    const char* const suffix = type == "tutorial"_sym   ? ".zubtut.xml"
                               : type == "vignette"_sym ? ".zubvig.xml"
                                                        : "";
    char file[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    snprintf_zero(file, sizeof file, "%s%s", name->name, suffix);
    t_pathid folder = 0;
    uint32_t filetype = 0;
    // Both return 0 when they succeed. A file that isn't found ends the click without a message.
    if (locatefile_extended(file, &folder, &filetype, nullptr, 0) ||
        path_topathname(folder, file, pathname))
        return;
    atom document;
    atom_setsym(&document, gensym(pathname));
    if (void* const program = "zub"_sym->thing)
        object_method_typed(program, "showdoc"_sym, 1, &document, nullptr);
}

// The first atom is the kind. "object" takes the name after it; "link" hands the rest to
// refbarwindow_showdoc as pairs. Other kinds do nothing.
void refbarwindow_linkaction(refbarwindow* x, long count, atom* atoms) {
    symbol* const kind = count > 0 ? atom_getsym(atoms) : ps_;
    if (kind == "object"_sym && count > 1)
        show(x, atom_getsym(atoms + 1), nullptr);
    else if (kind == "link"_sym)
        refbarwindow_showdoc(x, nullptr, count - 1, atoms + 1);
}

void refbarwindow_linkshowdescription(refbarwindow* x, symbol*, long count, atom* atoms) {
    // Returns from the description of an entry to that of the whole page; without a name there is
    // no heading.
    if (count > 0 && atom_getsym(atoms) == "object"_sym && x->details && x->info)
        refbarwindow_setdetails(x, x->info, nullptr, true, nullptr);
}

void refbarwindow_linkshowoperators(refbarwindow* x, symbol*, long count, atom* atoms) {
    if (count > 0 && atom_getsym(atoms) == "operators"_sym)
        refbarwindow_showoperators(x);
}

void refbarwindow_performsearch(refbarwindow* x, const char* text) {
    // The list keeps the filter, not this object. Null or an empty text shows everything again.
    if (x->refbar)
        object_method(x->refbar, "perform_filter_contains"_sym, gensym(text ? text : ""));
}

// --- Commands

const struct {
    // One row holds all there is to a command: refbarwindow_initclass registers the names, and
    // run_command and can_run find the row again by name.
    const char* name;
    void (*run)(refbarwindow* x);
    bool (*enabled)(const refbarwindow* x);
} s_commands[] = {
    {"refbar_help",
     [](refbarwindow* x) {
         if (x->objectname)
             classname_openhelp(x->objectname->name);
     },
     [](const refbarwindow* x) { return x->refbar && is_box(x); }},
    {"refbar_ref",
     [](refbarwindow* x) {
         // May differ from the name of the object: it is the one of the candidates in set_object
         // that had information.
         if (x->refpagename)
             classname_openrefpage_ext(x->refpagename->name, x->classnamespace);
     },
     [](const refbarwindow* x) { return x->refbar != nullptr; }},
    {"refbar_back", [](refbarwindow* x) { go(x, *x->back, x->goingback); },
     [](const refbarwindow* x) { return !x->back->empty(); }},
    {"refbar_fwd", [](refbarwindow* x) { go(x, *x->forward, x->goingforward); },
     [](const refbarwindow* x) { return !x->forward->empty(); }},
    {"closesidebar",
     [](refbarwindow* x) {
         // The sidebar belongs to a patcher's view, so the command is passed on: to the view that
         // is followed, else to the owner.
         object* const from = x->activeview ? x->activeview : x->ownerpatcherview;
         if (from)
             object_handlecommand(from, "closesidebar"_sym, 0, nullptr, nullptr);
     },
     [](const refbarwindow*) { return true; }},
    {"sidebarsearchbarenabler", [](refbarwindow*) {}, [](const refbarwindow*) { return true; }},
    {"titleenabler", [](refbarwindow*) {},
     [](const refbarwindow* x) {
         // This command does nothing when run. Asking whether it is enabled is the occasion to set
         // its state from the focus of the view.
         jmenu_command_setstate("titleenabler"_sym,
                                x->view && object_method(x->view, "hasfocus"_sym));
         return true;
     }},
};

void run_command(refbarwindow* x, symbol* name, long, atom*, atom* result) {
    // Reports 1 whether or not a row is found.
    if (result)
        atom_setlong(result, 1);
    for (const auto& each : s_commands)
        if (name == gensym(each.name))
            return each.run(x);
}

long can_run(refbarwindow* x, symbol* name) {
    for (const auto& each : s_commands)
        if (name == gensym(each.name))
            return each.enabled(x);
    // Names that aren't in the table are not enabled.
    return 0;
}

long refbarwindow_updatecommand(refbarwindow* x, symbol* name, long* flag) {
    *flag = 1;
    return object_commandenabled(x, name);
}

// --- Its patcher and view

void* make_view(refbarwindow* x, bool embedded) {
    // There is one view at a time; the one before is freed first.
    object_freefollowed(x, x->view);
    atom atoms[2];
    atom_setobj(atoms, x->patcher);
    // The second atom is passed on only for an embedded view; a view with its own window gets the
    // patcher alone.
    atom_setsym(atoms + 1, ps_); // whoever asked shows it
    void* const made = object_new_typed("nobox"_sym, "patcherview"_sym, embedded ? 2 : 1, atoms);
    // Followed for its "rect" and "visible", which lay out the boxes and bring the selection up to
    // date.
    object_follow(x, x->view, made);
    if (made)
        object_attr_setobj(made, "owner"_sym, x);
    return made;
}

void* refbarwindow_makepatcherview(refbarwindow* x, long embedded) {
    return make_view(x, embedded != 0);
}

void refbarwindow_notify(refbarwindow* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Must be asked first, since object_forget clears `patcher` if that is the sender.
        const bool ends = sender == x->patcher;
        object_detach_byptr(x, sender);
        // Clears whichever field holds the sender, so that nothing uses it any more. Losing the
        // list or a followed view is no reason to end; losing the patcher is.
        object_forget(sender, {&x->patcher, &x->view, &x->refbar, &x->application, &x->activeview,
                               &x->ownerpatcherview});
        if (!ends)
            return;
        x->comment = x->panel = x->details = nullptr;
        object_follow(x, x->view, nullptr);
        // Put off because this runs inside a notification, and the sender is still busy with it.
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (message == "startdrag"_sym && sender == x->activeview) {
        x->dragging = 1;
    } else if (message == "enddrag"_sym && sender == x->activeview) {
        x->dragging = 0;
        // The selection is read once at the end of the drag and not for each change during it.
        refbarwindow_checkselection(x);
    } else if (message == "attr_modified"_sym && data) {
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        // The sender is compared along with the name, since different objects have attributes that
        // are watched here.
        if (sender == x->application && name == "activewindow"_sym)
            refbarwindow_activewindow(x, (object*)object_attr_getobj(sender, name));
        else if (sender == x->activeview && name == "selectedboxes"_sym && !x->dragging)
            refbarwindow_checkselection(x);
        else if (sender == x->view && name == "rect"_sym)
            refbarwindow_resized(x);
        else if (sender == x->view && name == "visible"_sym)
            refbarwindow_checkselection(x); // it may have changed meanwhile
        else if (sender == x->refbar && name == "selecteditem"_sym)
            entry_selected(x);
    }
}

// --- Life

void refbarwindow_free(refbarwindow* x) {
    // Stops listening before anything is freed, so the end of the patcher below does not call back
    // into an object that is going.
    for (object** const place :
         {&x->application, &x->activeview, &x->ownerpatcherview, &x->refbar, &x->view})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
    delete x->back;
    delete x->forward;
}

void* refbarwindow_new(symbol* name, symbol* refpage, long, object* owner) {
    auto* const x = (refbarwindow*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // The defaults come before the contents are made, because the height of the list depends on
    // showdetails.
    x->showdetails = 1;
    x->refpagename = ps_;
    x->classnamespace = "box"_sym;
    x->back = new std::deque<historyrecord>;
    x->forward = new std::deque<historyrecord>;
    object_follow(x, x->patcher,
                  toolwindow_newpatcher({600, 100, 250, 600}, str_tr("Documentation"), "refbar"));
    if (!x->patcher) {
        // Runs refbarwindow_free, so the two queues go with it.
        object_free(x);
        return nullptr;
    }
    jcolor_linkcolor(x->patcher, "inspector_background"_sym, "locked_bgcolor"_sym);
    // The owner and its namespace must be known before the contents: they decide where pages are
    // looked up and whether there are operators.
    object_follow(x, x->ownerpatcherview, owner);
    if (owner)
        if (symbol* const space =
                object_attr_getsym(patcherview_get_patcher(owner), "classnamespace"_sym))
            x->classnamespace = space;
    if (name && name != ps_)
        refbarwindow_makepatchercontents(x, name, refpage);
    else
        refbarwindow_setoperators(x, false);
    // Comes after the contents, which use the default rectangle until then; the call of
    // refbarwindow_resized at the end fits them to the real one.
    make_view(x, owner != nullptr);
    if (owner) {
        // Needed before the active window is looked at below, which is compared with it.
        object_method(owner, "getholder"_sym, &x->holder);
        object_method(owner, "setdocwindowview"_sym, x->view);
    } else {
        object_method(x->patcher, "vis"_sym);
    }
    if (auto* const program = (object*)"zub"_sym->thing) {
        object_follow(x, x->application, program);
        // The window that is active now won't be reported as a change, so it is passed on by hand.
        refbarwindow_activewindow(x, (object*)object_attr_getobj(program, "activewindow"_sym));
    }
    refbarwindow_resized(x);
    return x;
}

} // namespace

void refbarwindow_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        class_new("refbarwindow", (method)refbarwindow_new, (method)refbarwindow_free,
                  sizeof(refbarwindow), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(refbarwindow, obex));
    // The view and its owner can be read from outside under these names.
    const attributerow rows[] = {
        {.name = "view", .type = "object", .offset = offsetof(refbarwindow, view)},
        {.name = "showdetails", .type = "char", .offset = offsetof(refbarwindow, showdetails)},
        {.name = "ownerpatcherview",
         .type = "object",
         .offset = offsetof(refbarwindow, ownerpatcherview)},
    };
    class_addrows(c, rows);
    class_addmessages(
        c, {
               {"notify", (method)refbarwindow_notify},
               {"updatecommand", (method)refbarwindow_updatecommand},
               {"makepatcherview", (method)refbarwindow_makepatcherview},
               {"performsearch", (method)refbarwindow_performsearch},
               {"linkaction", (method)refbarwindow_linkaction},
               {"linkshowdescription", (method)refbarwindow_linkshowdescription, {ATYPE_GIMME}},
               {"linkshowoperators", (method)refbarwindow_linkshowoperators, {ATYPE_GIMME}},
               {"showdoc", (method)refbarwindow_showdoc, {ATYPE_GIMME}},
           });
    // The commands share one pair of functions, which get the name and look up the row. A new
    // command needs a row in the table and nothing here.
    for (const auto& each : s_commands)
        class_addcommand(c, (method)run_command, (method)can_run, nullptr, each.name);
    // The same namespace as that of "patcherview" in make_view: this is an object that is not a
    // box in a patcher.
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

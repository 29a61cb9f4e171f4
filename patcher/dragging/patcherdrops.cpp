// What can be dropped onto a patcher, and what becomes of it. An action is a row here; most make a
// box in one of a few ways.

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/fields.h"
#include "patcher/loadbangs.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/snippets.h"
#include "patcher/views/eachview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/keys.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/soundfile.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Ways to make a box of an item. `item` is its name, which may hold anything.

enum shape {
    OBJECT,   // an object box: class, text, the item in quotes where it needs them
    PLAYLIST, // one object box for all items
    BOX,      // a box of its own: the item is the value of an attribute
};

// Returns a copy, so callers can change the name or keep it while they ask the drag for other
// items.
static std::string item_of(_jdrag* drag, long index) {
    return jdrag_getitemstring(drag, index, 0, 0);
}

// Makes one word of box text from a name. Quotes and backslashes get a backslash in front, then
// the whole is put in quotes if it holds white space or a quote. The name a "b" becomes "a \"b\"",
// while a\b becomes a\\b with no quotes around it. An empty name stays empty.
static std::string quoted(std::string name) {
    // After an insert the mark stands on the new backslash, so it moves on by two, past the
    // character just escaped. Moving by one would find that character again, and the loop would
    // not end.
    for (size_t mark = 0; (mark = name.find_first_of("\"\\", mark)) != name.npos; mark += 2)
        name.insert(mark, "\\");
    return name.find_first_of(" \t\n\v\f\r\"") != name.npos ? "\"" + name + "\"" : name;
}

// For text that is parsed as a box's words. Where a name is handed over as a single value, as an
// atom, a dictionary entry or a file to open, item_of is used instead, since the quotes would
// become part of the name.
static std::string quoted_item(_jdrag* drag, long index) {
    return quoted(item_of(drag, index));
}

// Joins the items in their order with one blank between them, each quoted by itself: the names a
// b.wav and c.wav give "a b.wav" c.wav.
static std::string all_items(_jdrag* drag) {
    std::string text;
    for (long i = 0; i < jdrag_itemcount(drag); ++i) {
        std::string name = item_of(drag, i);
        char conformed[PATH_NAME_SIZE];
        // Only a name with a separator in it is a path to conform; if that fails, the name stays
        // as it was. It has to come before the quoting, which adds backslashes that are not
        // separators.
        if (name.find_first_of("/\\") != name.npos &&
            !path_nameconform(name.c_str(), conformed, PATH_STYLE_SLASH, PATH_TYPE_IGNORE))
            name = conformed;
        text += (i ? " " : "") + quoted(name);
    }
    return text;
}

// Makes a box from a dictionary instead of from object text. The class and settings are parsed
// from `text`, but the item is appended afterwards as a string of its own, so blanks, quotes or an
// @ in a file name can't be read as further settings. A null key leaves the item out.
static void* make_box(_jdrag* drag, void* view, const char* text, symbol* key, long index) {
    // The text goes in as an argument and not as the format, so a percent sign in it stays plain
    // text.
    _dictionary* const d = dictionary_sprintf("%s", text);
    if (!d)
        return nullptr;
    if (key)
        dictionary_appendstring(d, key, item_of(drag, index).c_str());
    // The dictionary still belongs to this function after the call and is freed whether or not a
    // box came of it.
    void* const box = jdrag_createobject(drag, view, d, index);
    object_free(d);
    return box;
}

// The common end of all rows of BOX_ACTIONS. It is called once for each item. For BOX, `text` is
// the key under which the item is stored; for the other shapes it is put in front of the item, so
// it needs its own blank at the end, as in "@file ".
static void* make(shape how, _jdrag* drag, long index, void* view, const char* classname,
                  const char* text) {
    if (how == BOX)
        return make_box(drag, view, (std::string("@zubclass ") + classname).c_str(), gensym(text),
                        index);
    // The call for item 0 has already put all the items into one object, so the calls for the
    // others make nothing.
    if (how == PLAYLIST && index > 0)
        return nullptr;
    return jdrag_createnewobj(
        drag, view, classname,
        (text + (how == PLAYLIST ? all_items(drag) : quoted_item(drag, index))).c_str(), index);
}

// Action, shape, class (and settings of a box), text in front of the item or its attribute.
#define BOX_ACTIONS(X)                                                                             \
    X(drag_patcher_bpatcher, BOX, "bpatcher @embed 1", "name")                                     \
    X(drag_clipping_bpatcher, BOX, "bpatcher @embed 1", "name")                                    \
    X(drag_image_fpic, BOX, "fpic @autofit 1 @forceaspect 1", "pic")                               \
    X(drag_image_embedded, BOX, "fpic @embed 1 @autofit 1 @forceaspect 1", "pic")                  \
    X(drag_audiofile_sound, PLAYLIST, "playlist~", "@autochan 1 @sources ")                        \
    X(drag_movie_playlist, PLAYLIST, "vbl.playlist", "@sources ")                                  \
    X(drag_dict_playlist, PLAYLIST, "playlist", "@sources ")                                       \
    X(drag_patcher_pfft, OBJECT, "pfft~", "")                                                      \
    X(drag_patcher_poly, OBJECT, "poly~", "")                                                      \
    X(drag_audioplugin_vst, OBJECT, "vst~", "")                                                    \
    X(drag_movie_imovie, BOX, "imovie", "name")                                                    \
    X(drag_movie_qtmovie, OBJECT, "vbl.movie", "@moviefile ")                                      \
    X(drag_javascript_jsui, BOX, "jsui", "filename")                                               \
    X(drag_javascript_js, OBJECT, "js", "")                                                        \
    X(drag_text_text, OBJECT, "text", "")                                                          \
    X(drag_shader_shader, OBJECT, "vbl.gl.shader", "@name new_shader @file ")                      \
    X(drag_shader_slab, OBJECT, "vbl.gl.slab", "@file ")                                           \
    X(drag_pass, OBJECT, "vbl.gl.pass", "@file ")                                                  \
    X(drag_model, OBJECT, "vbl.gl.model", "@file ")                                                \
    X(drag_material, OBJECT, "vbl.gl.material", "@matfile ")                                       \
    X(drag_webpage_rudi, BOX, "jweb", "url")                                                       \
    X(drag_folder_umenu, BOX, "umenu @autopopulate 1 @depth 1", "prefix")                          \
    X(drag_folder_folder, OBJECT, "folder", "")                                                    \
    X(drag_zubforrondo, OBJECT, "kdev~", "")                                                       \
    X(drag_zubforrondo_kdev, OBJECT, "kdev~", "")

// They are also the patcher's messages, by these names.
#define X(action, how, classname, text)                                                            \
    extern "C" void* jpatcher_##action(_jpatcher*, _jdrag* drag, long index, void* view) {         \
        return make(how, drag, index, view, classname, text);                                      \
    }
// Each row becomes a function here. The row of drag_shader_slab gives jpatcher_drag_shader_slab,
// which for the item a.jxs makes a vbl.gl.slab object with the text @file a.jxs.
BOX_ACTIONS(X)
#undef X

symbol* drop_classname(const symbol* action) {
    // The rows of BOX_ACTIONS come in through the macro, so a row added there is known here too.
    // Actions with a function of their own further down have to be listed by hand. One that is in
    // neither, such as drag_patcher_open, gives null, which can_make takes to mean that there is
    // no class to look for.
    static const struct {
        const char* action;
        const char* classname;
    } others[] = {
#define X(action, how, classname, text) {#action, classname},
        BOX_ACTIONS(X)
#undef X
            {"drag_attr_attrui", "attrui"},
        {"drag_attr_dollarargs", "message"},
        {"drag_attr_values", "message"},
        {"drag_attr_noargs", "message"},
        {"drag_message", "message"},
        {"drag_file_message", "message"},
        {"drag_audiofile_sfplay", "sfplay~"},
        {"drag_audiofile_buffer", "buffer~"},
        {"drag_fexodsp", "fexo~"},
        {"drag_fexojit", "vbl.fexo"},
    };
    // The class column may carry settings, so the name is cut at the first blank: "bpatcher @embed
    // 1" gives bpatcher. A name without a blank is taken whole.
    for (const auto& each : others)
        if (!strcmp(each.action, action->name))
            return gensym(std::string(each.classname, strcspn(each.classname, " ")).c_str());
    return nullptr;
}

// Other actions, each with the patcher, the drag, the number of the item, the view and an extra
// word.

static void* controller_of(_jpatcher* x, void* view) {
    // The view stays set on the controller after this call. Functions that pass a view here, or
    // their callers, set it back to null when they have finished, so that later work isn't tied to
    // the view of this drop.
    jpatchercontroller_setpatcherview(jpatcher_get_controller(x), view);
    return jpatcher_get_controller(x);
}

// Makes a box of the given class from a fresh dictionary. With a null text the entry is left out
// altogether, which is not the same as an empty one. Returns null when the dictionary can't be
// made.
static void* create(_jdrag* drag, void* view, symbol* classname, const char* text, long index) {
    _dictionary* const d = new_record();
    if (!d)
        return nullptr;
    dictionary_appendsym(d, "zubclass"_sym, classname);
    if (text)
        dictionary_appendstring(d, "text"_sym, text);
    void* const box = jdrag_createobject(drag, view, d, index);
    object_free(d);
    return box;
}

// The name that an attribute's object gives, or null.
static symbol* ask_name(void* object, symbol* selector) {
    // Both a source that is gone and one that doesn't know the message end in null, so callers
    // need one test for either.
    const method ask = object ? zgetfn(object, selector) : nullptr;
    return ask ? (symbol*)ask(object, nullptr) : nullptr;
}

// Atoms that an object fills in: the caller's.
static std::vector<atom> ask_atoms(void* object, symbol* selector) {
    // Without an object or a method, count stays 0 and the result is empty. Otherwise the object
    // hands over memory that is freed here once its atoms are copied into the vector, so callers
    // have nothing to free.
    const method ask = object ? zgetfn(object, selector) : nullptr;
    long count = 0;
    atom* atoms = nullptr;
    if (ask)
        ask(object, &count, &atoms);
    std::vector<atom> result(atoms, atoms + count);
    sysmem_freeptr(atoms);
    return result;
}

// Attributes of the box itself are set through it.
static void* make_message(_jdrag* drag, void* view, void* item, symbol* name,
                          std::vector<atom> values, long index) {
    // This test also covers a missing item: ask_name gives null for it, so the lookup below isn't
    // reached without an object.
    if (!name)
        return nullptr;
    const method ask = zgetfn(item, "sendboxattr"_sym);
    // For an attribute of the box, sendbox becomes the message and the name its first argument:
    // bgcolor with the values 1 0 0 1 gives sendbox bgcolor 1 0 0 1. Otherwise the name is itself
    // the message, giving for instance gain 0.5.
    if (ask && ask(item)) {
        atom first;
        atom_setsym(&first, name);
        values.insert(values.begin(), first);
        name = "sendbox"_sym;
    } else {
        name = gensym(mayquote(name->name)); // users may have given it several words
    }
    return jdrag_createmessage(drag, view, name, (long)values.size(), values.data(), index);
}

extern "C" {

void* jpatcher_drag_attr_attrui(_jpatcher* x, _jdrag* drag, long index, void* view) {
    // Asked for before the transaction begins, so that the early return can't leave one open.
    symbol* const name = ask_name(jdrag_getobject(drag, index), "getname"_sym);
    if (!name)
        return nullptr;
    // Creating the box and setting its attribute belong to one transaction. It is ended even when
    // no box was made.
    jpatchercontroller_begintransaction_localized(jpatcher_get_controller(x), "insertobject"_sym);
    void* const box = create(drag, view, "newobj"_sym, "attrui", index);
    if (box) {
        atom object, value;
        atom_setobj(&object, box);
        atom_setsym(&value, name);
        // An attrui box is made without knowing its attribute, which is set here through the
        // controller. The null view clears whatever view was set before, as the box is named by
        // the object atom.
        jpatchercontroller_setattr(controller_of(x, nullptr), 1, &object, "attr"_sym, -1, 1,
                                   &value);
    }
    jpatchercontroller_endtransaction(jpatcher_get_controller(x));
    return box;
}

void* jpatcher_drag_attr_dollarargs(_jpatcher*, _jdrag* drag, long index, void* view) {
    void* const item = jdrag_getobject(drag, index);
    std::vector<atom> format = ask_atoms(item, "getformat"_sym);
    // Keeps at most 16 atoms of the format. The minimum is needed because resize alone would fill
    // a shorter format up: 3 atoms stay 3, and 20 become 16.
    format.resize(std::min<size_t>(format.size(), 16));
    return make_message(drag, view, item, ask_name(item, "getmsgname"_sym), format, index);
}

void* jpatcher_drag_attr_noargs(_jpatcher*, _jdrag* drag, long index, void* view) {
    void* const item = jdrag_getobject(drag, index);
    return make_message(drag, view, item, ask_name(item, "getmsgname"_sym), {}, index);
}

void* jpatcher_drag_attr_values(_jpatcher*, _jdrag* drag, long index, void* view) {
    void* const item = jdrag_getobject(drag, index);
    const std::vector<atom> values = ask_atoms(item, "getcurrentvalue"_sym);
    // An attribute without values gives no box at all, where drag_attr_noargs makes a message with
    // just the name.
    return values.empty()
               ? nullptr
               : make_message(drag, view, item, ask_name(item, "getname"_sym), values, index);
}

// Makes the box that sends the dropped message. Three names have a user interface box that sends
// just that: int gives a number box, float a flonum and bang a button. Any other becomes the text
// of a message box.
void* jpatcher_drag_message(_jpatcher*, _jdrag* drag, long index, void* view) {
    symbol* const name = ask_name(jdrag_getobject(drag, index), "getname"_sym);
    if (!name)
        return nullptr;
    const struct {
        symbol* name;
        symbol* boxclass;
    } boxes[] = {
        {"int"_sym, "number"_sym},
        {"float"_sym, "flonum"_sym},
        {"bang"_sym, "button"_sym},
    };
    // Symbols of the same name are one object, so comparing the pointers is enough.
    for (const auto& each : boxes)
        if (name == each.name)
            return create(drag, view, each.boxclass, nullptr, index);
    // These two names stand for any content and would mean nothing as text, so placeholders for
    // arguments are shown instead.
    const bool any = name == "list"_sym || name == "anything"_sym;
    return create(drag, view, "message"_sym, any ? "$1 $2" : name->name, index);
}

void* jpatcher_drag_patcher_abstraction(_jpatcher*, _jdrag* drag, long index, void* view) {
    // The file's name is the whole text of the object box, which is how a patcher is used as an
    // abstraction.
    return create(drag, view, "newobj"_sym, quoted_item(drag, index).c_str(), index);
}

void* jpatcher_drag_patcher_subpatcher(_jpatcher*, _jdrag* drag, long index, void* view) {
    const SuspendedLoadbang suspended; // until the new patcher holds what wants to hear it
    _jbox* const box = jdrag_createnewobj(drag, view, "p", quoted_item(drag, index).c_str(), index);
    // The box is first made as an empty subpatcher named after the file, then filled from it. The
    // title in the box text is quoted, but the file name passed here is not.
    if (box)
        jpatchercontroller_pastefileintoobject(nullptr, jbox_get_object(box),
                                               item_of(drag, index).c_str(), nullptr);
    return box;
}

// Inserts one file. It leaves the view set on the controller, so whoever calls it has to clear
// that after the last item.
static long jpatcher_drag_patcher_insertindex(_jpatcher* x, _jdrag* drag, long index, void* view) {
    if (jdrag_matchdragrole(drag, "snippetfile"_sym, 0))
        return jpatcher_snippet_drop(x, drag, index, view, item_of(drag, index).c_str());
    double left = 0, top = 0;
    jdrag_getlocation(drag, view, &left, &top);
    // Each further item goes 15 to the right and 15 down, so that several files don't lie on top
    // of each other: the one with index 2 is moved by 30 both ways.
    return jpatchercontroller_pastefileat(controller_of(x, view), item_of(drag, index).c_str(),
                                          (void*)"drag"_sym, left + 15 * (double)index,
                                          top + 15 * (double)index);
}

// For all items at once.
static void* insert(_jpatcher* x, _jdrag* drag, long index, void* view) {
    // The call for the first item inserts everything inside one transaction; those for the other
    // items find nothing left to do.
    if (index > 0)
        return nullptr;
    jpatchercontroller_begintransaction_localized(jpatcher_get_controller(x), "insertobject"_sym);
    for (long i = 0; i < jdrag_itemcount(drag); ++i)
        jpatcher_drag_patcher_insertindex(x, drag, i, view);
    jpatchercontroller_setpatcherview(jpatcher_get_controller(x), nullptr);
    jpatchercontroller_endtransaction(jpatcher_get_controller(x));
    return nullptr;
}

void* jpatcher_drag_patcher_insert(_jpatcher* x, _jdrag* drag, long index, void* view) {
    return insert(x, drag, index, view);
}

void* jpatcher_drag_snippet(_jpatcher* x, _jdrag* drag, long index, void* view) {
    return insert(x, drag, index, view);
}

// Tells whether the first bpatcher in a saved file has its content embedded. A file that can't be
// found or read counts as having none, and so does one without a bpatcher.
static bool jpatcher_file_contains_bpatcher(const char* file) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    _dictionary* d = nullptr;
    long embed = 0;
    strncpy_zero(name, file, sizeof(name));
    // The calls return nonzero on failure. The order matters: reading needs the folder that the
    // search has filled in.
    if (locatefile_extended(name, &folder, &type, nullptr, 0) ||
        dictionary_read(name, folder, &d) || !d)
        return false;
    if (_dictionary* const patcher = dictionary_in(d, "patcher"_sym))
        for (_dictionary* const holder : dictionaries_in(patcher, "boxes"_sym)) {
            // Set anew for every box, so that a class from the box before can't be taken for this
            // one's.
            symbol* classname = ps_;
            _dictionary* const box = dictionary_in(holder, "box"_sym);
            if (!box)
                continue;
            dictionary_getdefsym(box, "zubclass"_sym, &classname, ps_);
            if (classname == "bpatcher"_sym) {
                dictionary_getdeflong(box, "embed"_sym, &embed, 0);
                // The first bpatcher decides; later ones aren't looked at.
                break;
            }
        }
    object_free(d);
    return embed != 0;
}

void* jpatcher_drag_clipping_patcher(_jpatcher* x, _jdrag* drag, long index, void* view) {
    if (index > 0)
        return nullptr;
    // Each file is decided by itself. One with an embedded bpatcher becomes a bpatcher that
    // extracts it, and the others are pasted as plain contents, so a single drop may do both.
    for (long i = 0; i < jdrag_itemcount(drag); ++i)
        if (jpatcher_file_contains_bpatcher(item_of(drag, i).c_str()))
            make_box(drag, view, "@zubclass bpatcher @extract 1", "name"_sym, i);
        else
            jpatcher_drag_patcher_insertindex(x, drag, i, view);
    jpatchercontroller_setpatcherview(jpatcher_get_controller(x), nullptr);
    return nullptr;
}

// The deferred half of jpatcher_drag_patcher_open. The folder arrives as the one atom of the
// arguments and is passed on behind a fresh unique symbol and the file's name.
static void open_dropped(void* application, symbol* file, long, atom* folder) {
    atom atoms[] = {{}, {}, *folder};
    atom_setsym(atoms, symbol_unique());
    atom_setsym(atoms + 1, file);
    object_method_typed(application, "openfile"_sym, 3, atoms, nullptr);
}

// Opens once the drop has ended: what is opened during it would belong to the patcher's project.
void* jpatcher_drag_patcher_open(_jpatcher*, _jdrag* drag, long index, void*) {
    const std::string item = item_of(drag, index);
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, item.c_str(), sizeof name);
    t_pathid path = 0;
    uint32_t type = 0;
    const bool found = !locatefile_extended(name, &path, &type, nullptr, 0);
    atom folder;
    atom_setlong(&folder, found ? path : 0);
    // A file that was found goes by the name the search left in the buffer, together with its
    // folder. One that wasn't keeps the item's full text and folder 0. Without an application
    // object nothing is scheduled.
    if (void* const application = "zub"_sym->thing)
        defer_low(application, (method)open_dropped, gensym(found ? name : item.c_str()), 1,
                  &folder);
    return nullptr;
}

void* jpatcher_drag_clipping_open(_jpatcher* x, _jdrag* drag, long index, void* view) {
    return jpatcher_drag_patcher_open(x, drag, index, view);
}

void* jpatcher_drag_object_new(_jpatcher* x, _jdrag* drag, long index, void* view) {
    const std::string name = item_of(drag, index);
    // The lookup ignores case, so what is made afterwards uses the class's own name and not the
    // spelling of the item.
    zubclass* const c = class_findbyname_casefree(jpatcher_classnamespace(x), gensym(name.c_str()));
    if (c && class_is_ui(c)) {
        void* const box = create(drag, view, c->name, nullptr, index);
        // Only these three classes start with their text being edited, and that takes a view.
        if (box && view &&
            (c->name == "newobj"_sym || c->name == "message"_sym || c->name == "comment"_sym))
            object_method(view, "begineditbox"_sym, box);
        return box;
    }
    // A class without a box of its own, or a name with no class at all, goes into an object box.
    // It is made empty and gets its text through the view.
    void* const box = create(drag, view, "newobj"_sym, nullptr, index);
    if (box && view)
        object_method(view, "insertboxtext"_sym, box, name.c_str());
    return box;
}

// A file is read itself: that of another class may have its name, and it may lie anywhere.
static _dictionary* read_prototype(_jdrag* drag, long index) {
    const std::string item = item_of(drag, index);
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    _dictionary* d = nullptr;
    strncpy_zero(file, item.c_str(), sizeof(file));
    if (item.ends_with(".zubproto") && !locatefile_extended(file, &folder, &type, nullptr, 0))
        dictionary_read(file, folder, &d);
    else
        prototype_getdictionary(nullptr, jdrag_getitemsymbol(drag, index), &d);
    return d;
}

void* jpatcher_drag_prototype(_jpatcher*, _jdrag* drag, long index, void* view) {
    symbol* const name = jdrag_getitemsymbol(drag, index);
    _dictionary* const d = read_prototype(drag, index);
    void* made = nullptr;
    long count = 0;
    atom* boxes = nullptr;
    if (!d)
        return nullptr;
    dictionary_getatoms(d, "boxes"_sym, &count, &boxes);
    // The first box of the saved patcher is the prototype; further ones are ignored. It is a part
    // of `d`, so `d` may be freed only after the new box is made from it.
    if (_dictionary* const box = count > 0 ? dictionary_in(boxes, "box"_sym) : nullptr) {
        // It goes to where it was dropped, in the size it was saved.
        _rect rect;
        // Zero means that a rectangle was saved. Its corner is replaced by the drop's, while width
        // and height stay. Each further item is moved by 25 both ways, so index 2 lands 50 right
        // and 50 down. Without a saved rectangle nothing is written.
        if (!dictionary_gettrect(box, "patching_rect"_sym, &rect)) {
            const double offset = 25 * (double)index;
            jdrag_getlocation(drag, view, &rect.x, &rect.y);
            rect.x += offset;
            rect.y += offset;
            dictionary_appendtrect(box, "patching_rect"_sym, &rect);
        }
        dictionary_appendsym(box, "prototypename"_sym, name);
        made = jdrag_createobject(drag, view, box, index);
    }
    object_free(d);
    return made;
}

// The extra word comes from the offer's row, so one function serves read, open and plug. The file
// name is a single atom, so it needs no quoting here even with blanks in it.
void* jpatcher_drag_file_message(_jpatcher*, _jdrag* drag, long index, void* view, symbol* word) {
    atom name;
    atom_setsym(&name, gensym(item_of(drag, index).c_str()));
    return jdrag_createmessage(drag, view, word, 1, &name, index);
}

void* jpatcher_drag_audiofile_sfplay(_jpatcher*, _jdrag* drag, long index, void* view) {
    _jbox* const box = jdrag_createnewobj(
        drag, view, "sfplay~", ("2 @audiofile " + quoted_item(drag, index)).c_str(), index);
    // The object inside the box, not the box, is told to open the file, with the plain name.
    if (box) {
        atom name;
        atom_setsym(&name, gensym(item_of(drag, index).c_str()));
        object_method_typed(jbox_get_object(box), "open"_sym, 1, &name, nullptr);
    }
    return box;
}

// Returns 0 for a file that can't be found or isn't readable as sound; the caller then leaves the
// number out.
static long channels_of(const std::string& file) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    t_soundfileinfo info{};
    strncpy_zero(name, file.c_str(), sizeof(name));
    if (locatefile_extended(name, &folder, &type, nullptr, 0) ||
        sndfile_info(name, folder, type, &info))
        return 0;
    // The sound's description comes with two blocks of memory that are the caller's to free,
    // though only the channel count is wanted.
    for (void* chunk : {info.instrument, info.markers})
        sysmem_freeptr(chunk);
    return info.channels;
}

void* jpatcher_drag_audiofile_buffer(_jpatcher*, _jdrag* drag, long index, void* view) {
    const std::string name = quoted_item(drag, index);
    const long channels = channels_of(item_of(drag, index));
    // The name appears twice, followed by -1 and the channels if known. A stereo file a.wav gives
    // a.wav a.wav -1 2, and one whose channels can't be read gives a.wav a.wav -1.
    return jdrag_createnewobj(
        drag, view, "buffer~",
        (name + " " + name + " -1" + (channels > 0 ? " " + std::to_string(channels) : "")).c_str(),
        index);
}

void* jpatcher_drag_fexodsp(_jpatcher* x, _jdrag* drag, long index, void* view) {
    // Inside a patcher of code the class has another name than in an ordinary one. The table of
    // drop_classname knows only the ordinary one, which is why can_make checks this case
    // separately.
    return make(OBJECT, drag, index, view, jpatcher_is_box_namespace(x) ? "fexo~" : "fexo",
                "@fexo ");
}

void* jpatcher_drag_fexojit(_jpatcher* x, _jdrag* drag, long index, void* view) {
    return make(OBJECT, drag, index, view, jpatcher_is_box_namespace(x) ? "vbl.fexo" : "fexo",
                "@fexo ");
}

static void* jpatcher_setdragcolor(_jpatcher* x, _jdrag* drag, symbol* name) {
    const AttributeValue color(jdrag_getobject(drag, 0), "color"_sym);
    // Only the first item counts. If it has no color to give, the patcher's attribute is left
    // unchanged.
    if (color.count > 0)
        jpatchercontroller_setpatcherattr(jpatcher_get_controller(x), name, color.count,
                                          color.atoms);
    return nullptr;
}

void* jpatcher_drag_color_bg(_jpatcher* x, _jdrag* drag) {
    return jpatcher_setdragcolor(x, drag, "locked_bgcolor"_sym);
}

void* jpatcher_drag_color_editingbg(_jpatcher* x, _jdrag* drag) {
    return jpatcher_setdragcolor(x, drag, "editing_bgcolor"_sym);
}

void* jpatcher_drag_patcher_dictionary(_jpatcher* x, _jdrag* drag, long index, void* view) {
    double left = 0, top = 0;
    jdrag_getlocation(drag, view, &left, &top);
    jpatchercontroller_pastedictionaryat(
        controller_of(x, view), gensym(item_of(drag, index).c_str()), (void*)"drag"_sym, left, top);
    jpatchercontroller_setpatcherview(jpatcher_get_controller(x), nullptr);
    return nullptr;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

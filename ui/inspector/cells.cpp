// What the table asks about the cells of an inspector, and what the user changes in them.
#include "browser/reference/refpages.h"
#include "files/types/filetype.h"
#include "graphics/themecolor.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/functions.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/jinspector.h"
#include "ui/inspector/tools.h"
#include "ui/windows/jclue.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/filekind.h"
#include "zub/fill.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

constexpr long most_atoms = 512; // that a cell has room for

// --- Texts

static std::string taken(char* text) {
    // Takes over a text that an attribute function allocated: it is copied, then freed, and null
    // becomes an empty string.
    const std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

static std::string frozen_text(const attreditor* row) {
    // The first object that has the attribute frozen speaks for the whole row.
    for (long i = 0; i < objectlist_count(row->list); ++i) {
        if (!object_attr_frozen(row->list->objects[i], row->name))
            continue;
        long length = 0;
        char* text = nullptr;
        object_attr_gettext_frozen(row->list->objects[i], row->name, 1, &length, &text);
        return taken(text);
    }
    return {};
}

static std::string text_of(const attreditor* row, const symbol* column) {
    if (column == "name"_sym) {
        // A label "Color" frozen at "1 0 0" shows as "Color {1 0 0}"; with nothing frozen the
        // label stands alone. name_rowcomponent compares this text with the attribute's name.
        const std::string frozen = frozen_text(row);
        return row->label->name + (frozen.empty() ? "" : " {" + frozen + "}");
    }
    if (column == "attrname"_sym)
        return *row->name->name == '_' ? str_tr("(hidden)") : row->name->name;
    if (column != "value"_sym)
        return {};
    long length = 0;
    char* text = nullptr;
    object_attr_gettext(attreditor_first(row), row->name, &length, &text);
    return taken(text);
}

static void getcelltext(jinspector*, symbol* column, attreditor* row, char* text, long size) {
    strncpy_zero(text, text_of(row, column).c_str(), size);
}

static void getcelltextlength(jinspector*, symbol* column, attreditor* row, long* length) {
    *length = (long)text_of(row, column).size();
}

static void getcelldescription(jinspector*, symbol*, attreditor* row, char* text) {
    // The caller has to bring at least 2048 bytes; no size is passed.
    strncpy_zero(text, row->label->name, 2048);
}

// --- Values

static bool may_be_gradient(const attreditor* row) {
    return object_attr_getfill(attreditor_first(row), row->name) != 0;
}

static void getcellvalue(jinspector*, symbol* column, attreditor* row, long* count, atom* atoms) {
    if (column != "value"_sym) {
        *count = 1;
        // One atom is written whatever `count` was on entry, so `atoms` needs room for at least
        // one.
        atom_setsym(atoms, column == "name"_sym ? row->label : row->name);
        return;
    }
    void* const first = attreditor_first(row);
    const AttributeValue value(first, row->name);
    // `count` comes in as the room in `atoms` and goes out as the number written. The smallest of
    // value, room and limit wins: a plain colour is cut to 4 atoms, while one that may be a
    // gradient can have up to most_atoms. With 5 atoms, room for 512 and a plain colour, 4 are
    // copied.
    const bool color = object_attr_geteditortype(first, row->name) == "rgba"_sym;
    *count = std::min({value.count, *count, color && !may_be_gradient(row) ? 4 : most_atoms});
    std::copy_n(value.atoms, *count, atoms);
}

static long current_item(const attreditor* row, const symbol* type, long count, const atom* items) {
    const AttributeValue value(attreditor_first(row), row->name);
    if (value.count < 1)
        return -1;
    // The value is already the position, so `items` isn't searched.
    if (type == "enumindex"_sym)
        return atom_getlong(value.atoms);
    if (type != "enum"_sym && type != "fontsize"_sym)
        return -1;
    // The first equal item wins: with the items a, b, c and the value b the result is 1, and
    // without a match it is -1.
    const atom* const found = std::find_if(items, items + count, [&](const atom& item) {
        return atom_equal(&item, value.atoms) != 0;
    });
    return found == items + count ? -1 : found - items;
}

// A byte for each item, or null: all of them.
static char* enabled_items(void* first, symbol* name, long count) {
    long known = 0;
    atom* enabled = nullptr;
    // A result other than 0 means that the attribute gave no such list, and null then stands for
    // all enabled.
    if (object_attr_getenumenabled(first, name, &known, &enabled))
        return nullptr;
    // One byte more than there are items keeps the size above zero for an empty menu.
    char* const flags = (char*)sysmem_newptr(count + 1);
    // Items past the end of the list are enabled: a list of 1, 0 for four items gives 1, 0, 1, 1.
    for (long i = 0; flags && i < count; ++i)
        flags[i] = i >= known || atom_getlong(enabled + i);
    sysmem_freeptr(enabled);
    return flags;
}

static void getcellmenu(jinspector*, symbol* column, attreditor* row, long* count, atom* items,
                        char** enabled, long* current) {
    void* const first = attreditor_first(row);
    *count = 0;
    *current = -1;
    if (column != "value"_sym || !first)
        return;
    long known = 0;
    atom* values = nullptr;
    // 0 means success. After a failure `count` stays 0, so copy_n reads nothing from a null
    // `values`.
    if (!object_attr_attr_getvalueof(first, row->name, "enumvals"_sym, &known, &values) && values)
        *count = std::min(known, most_atoms);
    std::copy_n(values, *count, items);
    sysmem_freeptr(values);
    *enabled = enabled_items(first, row->name, *count);
    *current = current_item(row, object_attr_geteditortype(first, row->name), *count, items);
}

static long readcelltext(jinspector*, symbol*, attreditor* row, const char* text, long* count,
                         atom** atoms) {
    return object_attr_readtyped(attreditor_first(row), row->name, text, count, atoms);
}

// --- Units

static void getcellunits(jinspector*, symbol* column, attreditor* row, char* text) {
    void* const first = attreditor_first(row);
    *text = 0;
    // `text` is already empty at this point, so other columns and objects without the method give
    // no units.
    if (const method ask =
            first && column == "value"_sym ? zgetfn(first, "getunitstext"_sym) : nullptr)
        ask(first, row->name, text);
}

static void setcellunits(jinspector*, symbol* column, attreditor* row, symbol* units) {
    if (column == "value"_sym)
        objectlist_attr_setunits(row->list, row->name, units);
}

static void getcellunitsyms(jinspector*, symbol* column, attreditor* row, long* count,
                            atom** units) {
    void* const first = attreditor_first(row);
    if (column == "value"_sym && first && object_attr_attr_get(first, row->name, "units"_sym))
        object_attr_attr_getvalueof(first, row->name, "units"_sym, count, units);
}

// --- Files

static void getcellfiletypes(jinspector*, symbol*, attreditor* row, long* count, uint32_t** types,
                             char* allocated) {
    // Static, because the caller gets its address and reads it after the return. `allocated` isn't
    // set on that way, as there is nothing to free.
    static uint32_t folder = filetype("fold");
    void* const first = attreditor_first(row);
    // `filetype` is what value_rowcomponent last found for this row, so the answer depends on that
    // call having come first.
    if (!row->filetype || !first)
        return;
    if (row->filetype == "filefolder"_sym) {
        *types = &folder;
        *count = 1;
    } else if (row->filetype == "file"_sym) {
        symbol* const message = object_attr_attr_getsym(first, row->name, "filetypemessage"_sym);
        const method ask = message && *message->name ? zgetfn(first, message) : nullptr;
        if (ask)
            ask(first, count, types, allocated);
    } else if (row->filetype != "application"_sym) { // whose names end as they like
        char suffixes = 0;
        // `allocated` follows the pointer: a list found here is marked as allocated, unlike the
        // static folder type.
        filekind_getfiletypes(row->filetype, count, types, &suffixes);
        *allocated = *types != nullptr;
    }
}

static void* getcellfilterval(jinspector*, symbol*, attreditor* row) {
    void* const first = attreditor_first(row);
    return first ? object_attr_attr_getsym(first, row->name, "filterval"_sym) : nullptr;
}

// --- Looks

static void getcellcolor(jinspector* x, symbol*, attreditor*, long odd, _jrgba* color) {
    *color = odd ? x->frgba : x->brgba;
}

static void* getcellindentlevel(jinspector* x, symbol* column, attreditor*) {
    const bool names = jcolumn_getvisible(jdataview_getnamedcolumn(x->table, "attrname"_sym)) != 0;
    // Where `attrname` is hidden, `name` takes over the indent that `attrname` has.
    return (void*)(long)(column == "attrname"_sym || (column == "name"_sym && !names));
}

static bool is_disabled(const attreditor* row) {
    void* const first = attreditor_first(row);
    return first && object_attr_getdisabled(first, row->name);
}

// Being disabled goes before being frozen. The row counts as frozen as soon as one of its objects
// is.
static void name_textcolor(jinspector*, symbol*, attreditor* row, _jrgba* color) {
    *color =
        theme_color(is_disabled(row) ? "inspector_disabled_text"_sym
                    : objectlist_attr_anyfrozen(row->list, row->name) ? "iceice"_sym
                                                                      : "zubwindow_posttext"_sym);
}

static void value_textcolor(jinspector*, symbol*, attreditor* row, _jrgba* color) {
    if (is_disabled(row))
        *color = theme_color("inspector_disabled_text"_sym);
}

static void name_textstyle(jinspector* x, symbol*, attreditor* row, long* style, long*) {
    constexpr long italic = 2;
    // All have to hold: `showsaveable` is on, some object can't save the attribute, none has it
    // frozen, and it is no parameter of the first. Otherwise `style` stays as it came in.
    if (x->showsaveable && !objectlist_attr_allsaveable(row->list, row->name) &&
        !objectlist_attr_anyfrozen(row->list, row->name) &&
        !object_attr_isparam(attreditor_first(row), row->name))
        *style = italic;
}

// --- How cells are edited

static bool is_instance(const attreditor* row) {
    return attreditor_mark(row, "instanceattr"_sym) != 0;
}

static void name_rowcomponent(jinspector*, symbol* column, attreditor* row, long* kind,
                              long* options, symbol**) {
    // Say the attribute is `speed`: a cell that shows `speed` can be renamed, but one that shows
    // `Speed` or, when frozen, `speed {2}` can't.
    if (!is_instance(row) || text_of(row, column) != row->name->name)
        return; // what is shown isn't what would be renamed
    *kind = JCOLUMN_COMPONENT_TEXT;
    *options = JCELL_TEXT_ONESYMBOL;
}

// How the cell for one editor type is edited: `editor` has to match the attribute's type exactly,
// and `kind` tells how the bits of `options` are to be read.
struct celltype {
    const char* editor;
    long kind;
    long options;
};

static constexpr long edited = JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_EDIT;
static constexpr long in_menu = 8;
static constexpr celltype s_celltypes[] = {
    {"rgba", JCOLUMN_COMPONENT_COLOR, 0},
    {"onoff", JCOLUMN_COMPONENT_CHECKBOX, 0},
    {"enum", JCOLUMN_COMPONENT_MENU, in_menu},
    {"enumindex", JCOLUMN_COMPONENT_MENU, in_menu | JCELL_MENU_INDEX},
    {"font", JCOLUMN_COMPONENT_MENU, in_menu | JCELL_MENU_FONTS},
    {"style", JCOLUMN_COMPONENT_MENU, in_menu | JCELL_MENU_STYLES},
    {"fontsize", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_MENU},
    {"text_onesymbol", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_ONESYMBOL},
    {"text_large", JCOLUMN_COMPONENT_TEXT, edited},
    {"text_large_stringobject", JCOLUMN_COMPONENT_TEXT,
     edited | JCELL_TEXT_NO_DOUBLECLICK | JCELL_TEXT_STRINGOBJECT},
    {"text_large_onesymbol", JCOLUMN_COMPONENT_TEXT, edited | JCELL_TEXT_ONESYMBOL},
    {"time", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_UNIT_DRAG},
    {"filtertext", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_FILTER},
    {"pitch", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_UNIT},
    {"scanbutton", JCOLUMN_COMPONENT_TEXT,
     JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_SCAN | JCELL_TEXT_NO_DOUBLECLICK},
};

static long font_options(void* first, symbol* name) {
    return (object_attr_attr_getlong(first, name, "nofontpanel"_sym) ? JCELL_MENU_FONTS_NOPANEL
                                                                     : 0) |
           (object_attr_attr_getlong(first, name, "clearitem"_sym) ? JCELL_MENU_FONTS_CLEAR : 0) |
           (object_attr_getlong(first, "fontpanel_isfixedwidth"_sym) ? JCELL_MENU_FONTS_FIXEDWIDTH
                                                                     : 0);
}

static void value_rowcomponent(jinspector*, symbol*, attreditor* row, long* kind, long* options,
                               symbol** identity) {
    void* const first = attreditor_first(row);
    *identity = row->name;
    if (!first)
        return;
    const symbol* const type = object_attr_geteditortype(first, row->name);
    const std::string_view editor = type ? type->name : "";
    const auto has = [=](std::string_view part) { return editor.find(part) != editor.npos; };
    const celltype* const known =
        std::find_if(std::begin(s_celltypes), std::end(s_celltypes),
                     [=](const celltype& each) { return editor == each.editor; });
    *kind = JCOLUMN_COMPONENT_TEXT;
    // Cleared before the type is known, since getcellfiletypes and set_boxes read it later and a
    // former file type would mislead them.
    row->filetype = nullptr;
    // An attribute that can't be set gets no editor, whatever its type, except that an instance
    // attribute still gets a text cell.
    if (!attreditor_canset(row)) {
        *kind = is_instance(row) ? JCOLUMN_COMPONENT_TEXT : JCOLUMN_COMPONENT_NONE;
    } else if (known != std::end(s_celltypes)) {
        *kind = known->kind;
        *options = known->options;
        // The meaning of the option bits depends on the kind, so the font bit counts only in a
        // menu.
        if (known->options & JCELL_MENU_FONTS && known->kind == JCOLUMN_COMPONENT_MENU)
            *options |= font_options(first, row->name);
        if (known->kind == JCOLUMN_COMPONENT_COLOR && may_be_gradient(row))
            *options |= JCELL_COLOR_FILL;
    } else if (has("fileclear") || has("file") || has("patcher") || has("application")) {
        // The type is kept for getcellfiletypes, and its presence tells set_boxes that a chosen
        // value is a file. `fileclear` gets the set button, the others, such as `filefolder`, the
        // one for choosing.
        row->filetype = (symbol*)type;
        *options = JCELL_TEXT_BUTTON | JCELL_TEXT_ONESYMBOL |
                   (has("fileclear") ? JCELL_TEXT_BUTTON_SET : JCELL_TEXT_BUTTON_CHOOSE);
    } else {
        // object_attr_numeric is used as an index and so must return 0, 1 or 2: no dragging, by
        // integers or by floats.
        constexpr long drags[] = {0, JCELL_TEXT_DRAG_INT, JCELL_TEXT_DRAG_FLOAT};
        *options = drags[object_attr_numeric(first, row->name)];
    }
    if (is_disabled(row))
        *options |= JCELL_DISABLED;
}

// --- Changes. The controller may rebuild the inspector at their end.

static void* edited_patcher(const jinspector* x) {
    // The patcher whose controller takes the changes: the one around the first box, or the
    // inspected patcher itself. Null for other objects, for which no transaction is begun.
    void* const first = objectlist_getfirst(x->parts->inspectees);
    return !first                       ? nullptr
           : x->boxtarget               ? jbox_get_patcher(first)
           : jpatcher_is_patcher(first) ? first
                                        : nullptr;
}

void jinspector_value_beginchange(jinspector* x, symbol*, attreditor* row) {
    main_thread_only();
    x->parts->ischanging = true;
    x->parts->changing = row;
    // A row may come here without a known value. This is the last moment at which the value before
    // the change can be read.
    if (row->revert->empty() && objectlist_count(row->list) == 1)
        attreditor_keepvalue(row);
    auto* const patcher = (_jpatcher*)edited_patcher(x);
    // `edited` doubles as the sign that a transaction is open, so a second begin before the end
    // doesn't open another.
    if (!patcher || x->parts->edited)
        return;
    // The id is kept in place of the pointer, since the patcher may be gone by the time of
    // jinspector_endchange, which checks for null.
    x->parts->edited = jpatcher_patcherid(patcher);
    jpatchercontroller_begintransaction_localized(jpatcher_get_controller(patcher),
                                                  x->boxtarget ? "attrchange"_sym
                                                               : "patcherattrchange"_sym);
}

void jinspector_endchange(jinspector* x) {
    main_thread_only();
    // Only the first call after a begin gets through. The flag is cleared before anything else, so
    // a call that comes in while the transaction ends returns at once.
    if (!std::exchange(x->parts->ischanging, false))
        return;
    x->parts->changing = nullptr;
    symbol* const id = std::exchange(x->parts->edited, nullptr);
    _jpatcher* const patcher = id ? jpatcher_frompatcherid(id) : nullptr;
    if (!patcher)
        return;
    void* const controller = jpatcher_get_controller(patcher);
    // Has to be asked while the transaction is still open.
    const bool empty = jpatchercontroller_currenttransactionisempty(controller) != 0;
    // Ending the transaction can take the inspector with it, so `x` is touched afterwards only if
    // the watch still finds it.
    const ObjectWatch there(x);
    jpatchercontroller_endtransaction(controller);
    if (there && x->boxtarget && !empty)
        objectlist_redraw(x->parts->inspectees);
}

void jinspector_value_endchange(jinspector* x, symbol*, attreditor*) {
    main_thread_only();
    jinspector_endchange(x);
}

static void set_boxes(jinspector* x, attreditor* row, long count, atom* value) {
    void* const patcher = edited_patcher(x);
    if (!patcher)
        return;
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                       jpatcher_get_toppatcher(patcher));
    // A file row tells the project of the chosen file before the objects get it. Without atoms
    // there is no name to tell.
    if (row->filetype && count)
        g_upcalls.project_filechosen(atom_getsym(value)->name, 0);
    objectlist_setattr(row->list, row->name, jpatcher_get_controller(patcher), count, value);
    eventcontext_end();
}

void jinspector_value_setvalue(jinspector* x, symbol*, attreditor* row, long count, atom* value) {
    main_thread_only();
    if (x->boxtarget) {
        set_boxes(x, row, count, value);
        return;
    }
    // Setting the value may end both the inspector and the row, so the name is read beforehand and
    // `x` is used only while the watch holds.
    const ObjectWatch there(x);
    symbol* const name = row->name;
    objectlist_attr_setvalueof(row->list, name, count, value);
    if (there && x->single)
        object_notify(x->single, "inspectorchange"_sym, name);
}

// --- Names of attributes that users have added

static void name_setvalue(jinspector* x, symbol*, attreditor* row, long count, atom* value) {
    symbol* const before = row->name;
    // No atoms give ps_, which is turned down below like a name that is already taken.
    symbol* const name = count > 0 ? atom_getsym(value) : ps_;
    void* const first = attreditor_first(row);
    if (name == before || !first || !is_instance(row))
        return;
    if (name == ps_ || objectlist_anyhasattr(row->list, name)) {
        jdataview_redrawrow(x->table, row); // it keeps its name
        return;
    }
    const ObjectWatch there(x);
    // The old name, then the new one. The pair lives on the stack, so listeners mustn't keep its
    // address.
    std::pair<symbol*, symbol*> names(before, name);
    objectlist_notify(row->list, "attr_renamed"_sym, &names);
    // The notification may have rebuilt the inspector. `there` is tested first, as `x` can't be
    // read without it, and a missing entry for the old name means that `row` may be gone.
    if (!there || x->parts->rows.count(before) == 0)
        return;
    objectlist* const list = row->list;
    // The new attribute has to exist before values are copied to it, and the old one goes last, as
    // it is still read until then.
    objectlist_changeown(list, {before, name}, [&] {
        objectlist_addattr(list, name, "atom"_sym, 0, 0, nullptr);
        for (long i = 0; i < list->count; ++i) { // each keeps its own value
            const AttributeValue old(list->objects[i], before);
            object_attr_setvalueof(list->objects[i], name, old.count, old.atoms);
        }
        objectlist_deleteattr(list, before);
    });
    if (!there || x->parts->rows.count(before) == 0)
        return;
    x->parts->rows.erase(before); // its row lives on under the new name
    // `operator[]` makes an empty place if the new name has no row. If the change has already made
    // one, that row is freed and `row` takes its place.
    if (attreditor*& place = x->parts->rows[name]; place != row) {
        object_free(place);
        place = row;
    }
    row->name = name;
    row->label = object_attr_getlabel(first, name);
    jdataview_redrawrow(x->table, row);
}

// --- Clues

// From the reference page of its class, or of all boxes. Null when there is none.
static const char* describe(const attreditor* row) {
    void* const first = attreditor_first(row);
    symbol* const classname = row->boxattribute ? "jbox"_sym
                              : first           ? object_classname(first)
                                                : nullptr;
    auto* const page =
        classname
            ? (_dictionary*)object_refpage_get_class_info_fromclassname_ex("box"_sym, classname)
            : nullptr;
    _dictionary* const attribute = dictionary_in(dictionary_in(page, "attributes"_sym), row->name);
    const char* text = nullptr;
    // A result other than 0 means that there is no description, and the digest is tried.
    if (dictionary_getstring(attribute, "description"_sym, &text))
        dictionary_getstring(attribute, "digest"_sym, &text);
    // An empty text counts as none, so that explain goes on to describe_common.
    return text && *text ? text : nullptr;
}

// What the Parameters window says of the same setting, or what all boxes have in common. Or null.
static const char* describe_common(const attreditor* row) {
    char *title = nullptr, *text = nullptr;
    const char* const name = row->name->name;
    // The topics of the Parameters window go without the leading underscore: `_range` is looked up
    // as `range`.
    jclue_getmessage("paramswindow"_sym, gensym(*name == '_' ? name + 1 : name), &title, &text);
    if (!text && row->boxattribute)
        jclue_getmessage("jbox"_sym, row->name, &title, &text);
    return text;
}

static const char* explain(const attreditor* row) {
    const char* const description = describe(row);
    return description ? description : describe_common(row);
}

static void* iscellexplained(jinspector* x, symbol*, attreditor* row) {
    char *title = nullptr, *text = nullptr;
    // As in cell_clue, the clue of the class is tried only without a description. The last resorts
    // there, digest and standard sentence, don't count as explained.
    if (!explain(row) && x->cluelookupattr)
        jclue_getmessage(x->clueclass, row->name, &title, &text);
    return (void*)(long)(text || explain(row));
}

static const char* s_columnclues[][2] = {
    {"attrname", "attrnameheader"}, {"name", "nameheader"}, {"value", "valueheader"}};

static void columnheaderclue(jinspector*, _jcolumn* column, void*, const char** title,
                             const char** text, long* ismessage) {
    // `ismessage` says that title and text are names under which the clue is found, not words to
    // show. The column `value` gives `inspector` and `valueheader`; a column that isn't in the
    // table leaves all three alone.
    for (const auto& [name, topic] : s_columnclues)
        if (!strcmp(jcolumn_getname(column)->name, name)) {
            *title = "inspector";
            *text = topic;
            *ismessage = 1;
        }
}

static void cell_clue(jinspector* x, symbol* column, attreditor* row, const char** title,
                      const char** text, long* ismessage, long*) {
    if (column == "tool"_sym)
        return;
    const char* const description = explain(row);
    if (!description && x->cluelookupattr) {
        *title = x->clueclass->name;
        *text = row->name->name;
        *ismessage = 1;
        return;
    }
    // At least what the object does.
    void* const first = attreditor_first(row);
    // Comes last: the digest with the class name as title or, without one, a standard sentence
    // under the row's label.
    const char* const digest = first ? objdata_getdigest(object_classname(first)) : nullptr;
    *title = description || !digest ? row->label->name : object_classname(first)->name;
    *text = description ? description
            : digest    ? digest
                        : str_tr("No reference description available");
}

// --- Fonts

static void* first_inspectee(const jinspector* x) {
    return objectlist_getfirst(x->parts->inspectees);
}

static void* clientfontname(jinspector* x) {
    return object_attr_getsym(first_inspectee(x), "fontname"_sym);
}

static void clientfontsize(jinspector* x, double* size) {
    *size = object_attr_getfloat(first_inspectee(x), "fontsize"_sym);
}

static void* clientfontface(jinspector* x) {
    return (void*)object_attr_getlong(first_inspectee(x), "fontface"_sym);
}

static void getfonttarget(jinspector* x, long* count, atom** objects, void** view) {
    objectlist_toatoms(x->parts->inspectees, count, objects);
    const method ask = x->controller ? zgetfn(x->controller, "getfontview"_sym) : nullptr;
    *view = ask ? ask(x->controller) : nullptr;
}

void jinspector_fontchanged(jinspector* x) {
    main_thread_only();
    jdataview_updatefontpanelforclient(x->table, 0);
}

// --- Selecting, sorting, the text in a cell

static void doubleclick(jinspector* x, symbol* column, attreditor* row) {
    // A double click on the name of an instance attribute is left alone, since name_rowcomponent
    // may make that cell a text to edit.
    if (column == "name"_sym && !is_instance(row))
        jinspector_editattr(x, row->name);
}

static void* getrowobject(jinspector*, attreditor* row) {
    return row;
}

// Shared by all inspectors, so sortdata has to set it before the rows are compared, and one sort
// has to end before the next begins.
static bool s_backwards; // while a column is being sorted

static void sortdata(jinspector*, symbol*, const jdataview_sortdata* data) {
    // Only direction 0 is backwards; without data the order is forwards.
    s_backwards = data && data->direction == 0;
}

static void* name_sort(const attreditor* a, const attreditor* b) {
    // The rows change places, as negating the result would put two equal rows each before the
    // other, which a sort can't bear.
    return (void*)(long)(s_backwards ? attreditor_sort(b, a) : attreditor_sort(a, b));
}

template <void (*act)(_jdataview*)> static void edit_text(jinspector* x) {
    act(x->table);
}

static void* textselected(jinspector* x, long forpaste) {
    return (void*)jdataview_iscelltextselected(x->table, forpaste);
}

void jinspector_addcellmessages(zubclass* c) {
    main_thread_only();
    // The casts drop the parameter types, so the compiler no longer checks that a function takes
    // what its message is sent with. Change both together.
    const messagerow messages[] = {
        {"getcelltext", (method)getcelltext},
        {"getcelltextlength", (method)getcelltextlength},
        {"getcellvalue", (method)getcellvalue},
        {"readcelltext", (method)readcelltext},
        {"getcellmenu", (method)getcellmenu},
        {"getcellunits", (method)getcellunits},
        {"setcellunits", (method)setcellunits},
        {"getcellunitsyms", (method)getcellunitsyms},
        {"getcellfiletypes", (method)getcellfiletypes},
        {"getcelldescription", (method)getcelldescription},
        {"getcellcolor", (method)getcellcolor},
        {"getcellfilterval", (method)getcellfilterval},
        {"getcellindentlevel", (method)getcellindentlevel},
        {"getrowobject", (method)getrowobject},
        {"name_rowcomponent", (method)name_rowcomponent},
        {"name_setvalue", (method)name_setvalue},
        {"name_textcolor", (method)name_textcolor},
        {"name_textstyle", (method)name_textstyle},
        {"value_textcolor", (method)value_textcolor},
        {"value_rowcomponent", (method)value_rowcomponent},
        {"value_setvalue", (method)jinspector_value_setvalue},
        {"value_beginchange", (method)jinspector_value_beginchange},
        {"value_endchange", (method)jinspector_value_endchange},
        {"doubleclick", (method)doubleclick},
        {"columnheaderclue", (method)columnheaderclue},
        {"cell_clue", (method)cell_clue},
        {"iscellexplained", (method)iscellexplained},
        {"sortdata", (method)sortdata},
        {"name_sort", (method)name_sort},
        {"clientfontname", (method)clientfontname},
        {"clientfontsize", (method)clientfontsize},
        {"clientfontface", (method)clientfontface},
        {"getfonttarget", (method)getfonttarget},
        {"cut", (method)edit_text<jdataview_cellcut>},
        {"copy", (method)edit_text<jdataview_cellcopy>},
        {"paste", (method)edit_text<jdataview_cellpaste>},
        {"textselected", (method)textselected},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

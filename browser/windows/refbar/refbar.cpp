// "refbar": a box that lists what is written about an object, or the operators of a code generator:
// a section for each category. The page of the sidebar shows it, and hears what is selected.
#include "browser/reference/refpages.h"
#include "browser/windows/lists/infolist.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <vector>

namespace {

// Owns its entries, while the inherited `shown` holds plain pointers into them. Those pointers are
// good as long as the category lives, so a list that still shows them must be updated before the
// category goes.
struct catinfo : infosection { // which shows what passes the filter
    symbol* key;
    std::vector<Owned<objectinfo>> entries;
};

// The list and the messages meet in `categories`: messages build and filter them, refbarModel
// reads them whenever the list asks. A choice in the list is written to `selecteditem`, and
// whoever is attached to the box learns of it from there.
struct refbar {
    _jbox box;
    // Held by pointer, as `categories` is; refbar_new makes both and refbar_free deletes both. The
    // SafePointer turns null by itself when the view deletes its component.
    juce::Component::SafePointer<InfoListComponent>* component; // in the newest view
    // The last text searched for, cut to 63 bytes and a zero. It outlives a change of categories,
    // and refbar_dictionary_categories filters with it again.
    char contains[64];
    char startswith[64];
    symbol* selectedname;
    symbol* fontname;
    double scrollpos;
    symbol* objectname;
    symbol* classnamespace;
    std::vector<std::unique_ptr<catinfo>>* categories;
    atom selecteditem[2]; // its category's key, and its name
};

zubclass* s_class;

// Compares the spelling, so the words need not be symbols. A null word matches nothing.
bool is_one_of(const symbol* word, std::initializer_list<const char*> words) {
    return word && std::any_of(words.begin(), words.end(),
                               [=](const char* each) { return !strcmp(each, word->name); });
}

// Compares symbols by address. If a key stands there twice, the first category is found.
catinfo* find_category(const refbar* x, const symbol* key) {
    for (const auto& each : *x->categories)
        if (each->key == key)
            return each.get();
    return nullptr;
}

// --- The list

// Lists show what these are about in place of their names.
bool is_document(const objectinfo* item) {
    return is_one_of(item->kind, {"tutorial", "vignette", "topic"});
}

// Keeps no copy of the data: each question of the list is answered from the categories as they are
// at that moment. After a change of them the list needs refresh().
class refbarModel : public InfoListModel {
public:
    explicit refbarModel(refbar* shownBox) : box(shownBox) {}

    int getNumSections() override { return (int)box->categories->size(); }
    void* getSectionAtIndex(int i) override {
        // The list carries this as void*, so it must be cast to infosection* first. The methods
        // below cast back to that same type before they go on to catinfo*.
        return (infosection*)(*box->categories)[(size_t)i].get();
    }
    int getSectionDefaultShowingItemCount(void*) override { return 150; }
    bool getSectionHeaderShowItemCount(void*) override { return false; }
    juce::Font getSectionHeaderFont(void*) override { return interface_font(14, "Bold"); }
    int getRowHeight() override { return 24; }

    juce::Colour getSectionHeaderBackgroundColour(void*, bool) override {
        return interface_color("refbar_headerline"_sym);
    }
    juce::Colour getSectionHeaderTextColour(void*, bool) override {
        return interface_color("zubwindow_posttext"_sym);
    }
    juce::Colour getSectionItemTextColour(void*, int, bool) override {
        return interface_color("zubwindow_posttext"_sym);
    }

    // A document is one line of text, its digest or else its name. Other entries have their name
    // as text and the digest beside it as detail, so there the digest is not shown twice.
    void getSectionItem(void* section, int row, juce::Image& icon, juce::Image*, juce::String& text,
                        juce::String& detail) override {
        objectinfo* const item = itemAt(section, row);
        if (!item)
            return;
        const symbol* const name = item->displayname ? item->displayname : item->name;
        if (is_document(item)) {
            text = juce::String::fromUTF8((item->digest ? item->digest : name)->name);
        } else {
            text = juce::String::fromUTF8(name->name);
            detail = juce::String::fromUTF8(objectinfo_getdigest(item));
        }
        icon = objectinfo_geticon(item);
    }

    void selectedRowsChangedInSection(void* section, int row) override {
        const objectinfo* const item = itemAt(section, row);
        if (!item)
            return;
        atom place[2];
        // Key and name are stored with one call, so a listener to "selecteditem" can't read the
        // key of one choice with the name of another. The name is the one the dictionary uses, not
        // the displayed one, because it serves to look the entry up again.
        atom_setsym(place, ((catinfo*)(infosection*)section)->key);
        atom_setsym(place + 1, item->name);
        object_attr_setsym(box, "selectedname"_sym, item->name);
        object_attr_setvalueof(box, "selecteditem"_sym, 2, place);
    }

    // The name alone does not do: a method and an attribute may share it, and then both rows would
    // look chosen.
    bool isChosen(void* section, const objectinfo* item) const override {
        return atom_getsym(box->selecteditem) == ((catinfo*)(infosection*)section)->key &&
               atom_getsym(box->selecteditem + 1) == item->name;
    }

    void sectionItemDoubleClicked(void* section, int row, const juce::MouseEvent&) override {
        if (objectinfo* const item = itemAt(section, row))
            open_entry(item);
    }

    bool paintSectionHeader(void* section, juce::Graphics& g, int width, int height,
                            bool selected) override {
        // The title gets what is left of the width: in a header of 250 pixels it starts at 26 and
        // has 224. At 26 or less nothing is left, and the header is done with its triangle.
        constexpr int start = 26; // behind the triangle
        g.fillAll(interface_color("inspector_header_background"_sym));
        g.setColour(interface_color("inspector_headerline"_sym));
        g.fillRect(0, 0, width, 1);
        drawDisclosureTriangle(section, g, width, height, isSectionOpen(section), selected, true);
        if (width <= start)
            return true;
        g.setColour(interface_color("zubwindow_posttext"_sym));
        g.setFont(getSectionHeaderFont(section));
        g.drawText(getSectionHeaderName(section), start, 0, width - start, height - 1,
                   juce::Justification::centredLeft, true);
        return true;
    }

private:
    // Entries of code generators have no documents of their own.
    static void open_entry(objectinfo* item) {
        // No namespace, an empty one and "box" all mean an ordinary object; entries of other
        // namespaces ignore the double click.
        if (item->name_space && item->name_space != ps_ && item->name_space != "box"_sym)
            return;
        // The kind decides what opens: "tutorial" and the other documents differ in their suffix,
        // and null stands for no document. Of the rest, "object" opens its help and other kinds do
        // nothing.
        const char* const suffix = item->kind == "tutorial"_sym ? ".zubtut.xml"
                                   : is_document(item)          ? ".zubvig.xml"
                                                                : nullptr;
        if (suffix) {
            atom document;
            // At most 511 bytes of the name are taken. The name "intro" of the kind "tutorial"
            // asks for "intro.zubtut.xml".
            atom_setsym(&document,
                        gensym((std::string(item->name->name, 0, 511) + suffix).c_str()));
            if (void* const program = "zub"_sym->thing)
                object_method_typed(program, "showdoc"_sym, 1, &document, nullptr);
        } else if (item->kind == "object"_sym) {
            constexpr long opening_help = 12;
            // The context holds for the call between begin and end, so there must be no return
            // between the two.
            eventcontext_begin(opening_help, EVENTVARIANT_NONE, nullptr, item);
            classname_openhelp((item->displayname ? item->displayname : item->name)->name);
            eventcontext_end();
        }
    }

    refbar* const box;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(refbarModel)
};

// `text` is what is searched for.
void refresh(refbar* x, const char* text) {
    // Without a view there is nothing to update. The filter has still been worked out in the
    // categories, and a view that comes later starts with a filter of its own.
    if (InfoListComponent* const shown = *x->component)
        shown->update(text,
                      str_tr("Nothing is written about this object yet. The clue window says what "
                             "the pointer rests on."),
                      str_tr("Clue Window"), [] {
                          if (void* const program = "zub"_sym->thing)
                              object_method_typed(program, "showclue"_sym, 0, nullptr, nullptr);
                      });
}

// --- Categories

// Entries that nobody has written yet carry such a line.
bool says_something(const char* text) {
    return text && *text && strcmp(text, "TEXT HERE") != 0 && strcmp(text, "TEXT_HERE") != 0;
}

void read_documentation(objectinfo* entry, _dictionary* all) {
    _dictionary* const found = dictionary_in(all, entry->name);
    // Both start as null, so a key that is missing leaves the field of the entry as objectinfo_new
    // made it.
    const char *display = nullptr, *digest = nullptr;
    dictionary_getstring(found, "displayname"_sym, &display);
    dictionary_getstring(found, "digest"_sym, &digest);
    if (display && *display)
        entry->displayname = gensym(display);
    if (says_something(digest))
        entry->digest = gensym(digest);
}

// Takes the keys of `all` as entries of one kind and appends them, so build_seealsos can call it
// several times for the same category. Entries that can't be made are left out.
void add_entries(refbar* x, catinfo& category, _dictionary* all, symbol* kind) {
    for (symbol* const name : keys_of(all)) {
        if (name == "OBJARG_NAME"_sym)
            continue;
        objectinfo* const entry = objectinfo_new(name, kind);
        if (!entry)
            continue;
        entry->name_space = x->classnamespace;
        read_documentation(entry, all);
        // From here on the category owns the entry.
        category.entries.emplace_back(entry);
    }
}

// Appends without looking whether the key is there already. The reference stays good when more
// categories follow, because the vector moves its pointers and not the categories.
catinfo& add_category(refbar* x, symbol* key, const char* header) {
    auto made = std::make_unique<catinfo>();
    made->key = key;
    made->title = gensym(str_tr(header));
    x->categories->push_back(std::move(made));
    return *x->categories->back();
}

catinfo& build_category(refbar* x, _dictionary* from, symbol* key, const char* header) {
    catinfo& made = add_category(x, key, header);
    // The kind is the singular of the key, with one exception in the wording: "methods" gives
    // "message". Keys not named here, such as "inlets", give entries without a kind.
    symbol* const kind = key == "attributes"_sym ? "attribute"_sym
                         : key == "methods"_sym  ? "message"_sym
                         : key == "objargs"_sym  ? "argument"_sym
                                                 : nullptr;
    // Without entries under this key the category still stands in the list of categories, empty.
    if (_dictionary* const all = dictionary_in(from, key))
        add_entries(x, made, all, kind);
    return made;
}

// This dictionary has one for each kind, which holds the entries.
void build_seealsos(refbar* x, _dictionary* from, symbol* key, const char* header) {
    // The key of the inner dictionary becomes the kind: what stands under "tutorial" gets that
    // kind, so the list shows its digest and a double click opens the document.
    catinfo& made = add_category(x, key, header);
    _dictionary* const kinds = dictionary_in(from, key);
    for (symbol* const name : keys_of(kinds))
        if (_dictionary* const entries = dictionary_in(kinds, name))
            add_entries(x, made, entries, name);
}

void build_fromclass(refbar* x) {
    // The class is looked up once, while the box is made. Without information the box stays
    // without categories until "dictionary_categories" brings some.
    auto* const info = (_dictionary*)object_refpage_get_class_info_fromclassname_ex(
        x->classnamespace, x->objectname);
    if (!info)
        return;
    // The order here is the order of the sections.
    constexpr std::pair<const char*, const char*> categories[] = {
        {"inlets", "Inlets"},
        {"outlets", "Outlets"},
        {"objargs", "Arguments"},
        {"methods", "Messages"},
        {"attributes", "Attributes"},
        {"examples", "Examples"},
        {"seealsos", "See Also"},
        {"tags", "Tags"},
        {"constructors", "Constructors"},
    };
    for (const auto& [key, header] : categories)
        if (!strcmp(key, "seealsos"))
            build_seealsos(x, info, gensym(key), header);
        else
            build_category(x, info, gensym(key), header);
}

// --- Filters. Each replaces the one before.

template <class Passes> void filter(refbar* x, const char* text, Passes passes) {
    for (const auto& category : *x->categories) {
        category->shown.clear();
        for (const auto& entry : category->entries)
            if ((entry->marked = passes(entry.get())))
                category->shown.push_back(entry.get());
    }
    refresh(x, text);
}

void do_contains(refbar* x, symbol* text) {
    // The filter compares with this copy, so what lies beyond 63 bytes has no effect. An empty
    // text passes everything, since strstr finds it in any string. Case matters, and a match in
    // the digest is enough.
    strncpy_zero(x->contains, text ? text->name : "", sizeof x->contains);
    filter(x, x->contains, [x](const objectinfo* entry) {
        return strstr(entry->name->name, x->contains) ||
               (entry->digest && strstr(entry->digest->name, x->contains));
    });
}

void do_startswith(refbar* x, symbol* text) {
    strncpy_zero(x->startswith, text ? text->name : "", sizeof x->startswith);
    // A length of 0 makes strncmp return 0, so an empty text passes everything. With "met" the
    // length is 3, and "metro" passes while "Metro" does not.
    const size_t length = strlen(x->startswith);
    filter(x, x->startswith, [x, length](const objectinfo* entry) {
        return !strncmp(entry->name->name, x->startswith, length);
    });
}

// The text travels as the symbol argument of defer, so `apply` gets it as its second parameter and
// no atoms are needed.
template <auto apply> void refbar_filter(refbar* x, symbol* text) {
    defer(x, (method)apply, text, 0, nullptr);
}

// --- Messages

void refbar_dictionary_categories(refbar* x, _dictionary* d) {
    // Lives until the end of the function, after do_contains has given the list the new entries.
    // Freed earlier, the old entries would leave the list with pointers to nothing.
    std::vector<std::unique_ptr<catinfo>> before;
    before.swap(*x->categories); // the list lets go of them first
    for (symbol* const key : keys_of(d))
        for (const auto& entry : build_category(x, d, key, key->name).entries)
            entry->kind = "object"_sym;
    // gensym gives a string apart from the buffer, so do_contains does not copy `contains` onto
    // itself.
    do_contains(x, gensym(x->contains));
}

void refbar_getcategories(refbar* x, long* count, symbol*** keys) {
    std::vector<symbol*> all;
    for (const auto& each : *x->categories)
        all.push_back(each->key);
    give_names(all, count, keys);
}

void refbar_scrolltocategory(refbar* x, symbol* key) {
    // Null once the view is gone; then there is nothing to scroll.
    InfoListComponent* const shown = *x->component;
    if (infosection* const found = shown ? find_category(x, key) : nullptr)
        shown->list.scrollToSectionHeader(found);
}

void refbar_newpatcherview(refbar* x, void* view) {
    *x->component = give_to_view(
        view, x, std::make_unique<InfoListComponent>(std::make_unique<refbarModel>(x)));
    // refbar_new filters nothing, so `shown` is empty until now. The empty text passes everything
    // and fills the list of the new view.
    do_startswith(x, nullptr);
}

// Takes the messages that need no answer here. When a view goes, the SafePointer has noticed by
// itself.
void refbar_view(refbar*, void*) {
}

// --- Life

void refbar_free(refbar* x) {
    // First the box, while the categories still exist: the model of a list that is still there
    // reads them through the box.
    jbox_free(&x->box);
    delete x->component;
    delete x->categories;
}

void* refbar_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<refbar>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<InfoListComponent>;
    x->categories = new std::vector<std::unique_ptr<catinfo>>;
    // Set before the dictionary is read, so attributes it lacks are empty symbols and not null.
    x->selectedname = x->fontname = x->objectname = x->classnamespace = ps_;
    atom_setsym(x->selecteditem, ps_);
    atom_setsym(x->selecteditem + 1, ps_);
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    if (!x->classnamespace || x->classnamespace == ps_)
        x->classnamespace = "box"_sym;
    // Needs objectname and classnamespace from the dictionary, so it can't move up. Setting these
    // attributes later does not build the categories again.
    build_fromclass(x);
    jbox_ready(&x->box);
    return x;
}

} // namespace

void refbar_initclass() {
    if (s_class)
        return;
    // The entries are objects of that class, so it has to be there before the first refbar is
    // made.
    objectinfo_initclass();
    zubclass* const c = boxclass_new<refbar>("refbar", refbar_new, refbar_free, "0 0 100 100");
#define FIELD(name) offsetof(refbar, name)
    const attributerow rows[] = {
        {.name = "selectedname", .type = "symbol", .offset = FIELD(selectedname)},
        {.name = "fontname", .type = "symbol", .offset = FIELD(fontname)},
        {.name = "scrollpos", .type = "float64", .offset = FIELD(scrollpos)},
        {.name = "objectname", .type = "symbol", .offset = FIELD(objectname)},
        {.name = "classnamespace", .type = "symbol", .offset = FIELD(classnamespace)},
        {.name = "selecteditem", .type = "atom", .offset = FIELD(selecteditem), .size = 2},
    };
#undef FIELD
    for (attributerow row : rows) {
        // `row` is a copy, as the table itself is const.
        row.marks = "invisible"; // whoever makes the box sets them
        class_addrow(c, row);
    }
    class_addmessages(
        c, {
               {"dictionary_categories", (method)refbar_dictionary_categories},
               {"newpatcherview", (method)refbar_newpatcherview},
               {"patcherview_vis", (method)refbar_view},
               {"patcherview_invis", (method)refbar_view},
               {"freepatcherview", (method)refbar_view},
               {"perform_filter_contains", (method)refbar_filter<do_contains>, {ATYPE_DEFSYM}},
               {"perform_filter_startswith", (method)refbar_filter<do_startswith>, {ATYPE_DEFSYM}},
               {"getcategories", (method)refbar_getcategories},
               {"scrolltocategory", (method)refbar_scrolltocategory},
           });
    class_register("box"_sym, c);
    // Marks the class as made; a second call returns at the top.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

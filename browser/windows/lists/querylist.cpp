// "querylist": a box that lists names by category (classes, patchers, other files), narrowed by a
// text. What the user clicks is its attribute "selectedname"; a double click notifies "fakedrag"
// with the drag of that name.
//
// The categories and which of their names pass belong to all such boxes together.
#include "browser/windows/lists/querylist.h"

#include "browser/reference/refpages.h"
#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/infolist.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <cstring>
#include <vector>

namespace {

// Each box keeps its own two filter texts, but the result of applying them lands in the shared
// categories.
struct querylist {
    _jbox box;
    // Empties itself when the view deletes the list, so its users test it each time they need the
    // list.
    juce::Component::SafePointer<InfoListComponent>* component; // in the newest view
    char contains[64];
    char startswith[64];
    // Compared by address with the names of the items, which works because equal symbols are one
    // object.
    symbol* selectedname;
    symbol* fontname;
    double scrollpos;
};

// `items` keeps every name that was added; `shown`, from the base, is the part that filter() last
// let through, as pointers to the same items.
struct category : infosection { // which shows what passes the filter
    std::vector<objectinfo*> items;
};

zubclass* s_class;

// The vector is made on first use and not destroyed at exit. It grows in build_categories() alone,
// before the first box exists: lists hold the addresses of its elements, and a later push_back
// could move them.
std::vector<category>& categories() { // empty until there is a box
    static auto& all = *new std::vector<category>;
    return all;
}

// For two categories the title decides the kind and the caller's is ignored: in "poly
// abstractions" each item becomes a "poly_patcher". The item goes into `items` alone, so lists
// don't have it until filter() runs again. Duplicates are not looked for.
void add(category& c, symbol* name, symbol* kind) {
    if (c.title == "pfft abstractions"_sym)
        kind = "pfft_patcher"_sym;
    else if (c.title == "poly abstractions"_sym)
        kind = "poly_patcher"_sym;
    if (objectinfo* const item = objectinfo_new(name, kind))
        c.items.push_back(item);
}

// Asks a temporary "querykind" object, made for the title, for two parallel arrays: names[i] has
// the kind kinds[i]. If the question fails or either array is missing, the category stays empty.
void fill(category& c) {
    void* const query = object_new("nobox"_sym, "querykind"_sym, c.title);
    long count = 0;
    symbol **names = nullptr, **kinds = nullptr;
    if (!ask(query, "get"_sym, &count, &names, &kinds) && names && kinds)
        for (long i = 0; i < count; ++i)
            add(c, names[i], kinds[i]);
    // The arrays are this function's to free, even where the question failed after one of them was
    // written. The symbols in them are not freed.
    for (symbol** each : {names, kinds})
        if (each)
            sysmem_freeptr(each);
    if (query)
        object_free(query);
}

// Runs its loop once for the whole program, at the first box; later boxes find the vector filled
// and return. The order here is the order of the sections and of "getcategories".
void build_categories() {
    if (!categories().empty())
        return;
    for (const char* name :
         {"objects", "abstractions", "dsp code generator", "vurble code generator",
          "vurble abstractions", "kwt abstractions", "poly abstractions", "pfft abstractions",
          "clippings", "patchers", "rondo", "midi", "audio"}) {
        // The category is stored first and filled in place, so its items needn't be copied into
        // the vector.
        categories().push_back({{.title = gensym(name), .open = false}, {}});
        fill(categories().back());
    }
}

category* find_category(const symbol* name) {
    for (category& c : categories())
        if (c.title == name)
            return &c;
    return nullptr;
}

// Each filter replaces the one before.
template <class Passes> void filter(Passes passes) {
    // Rebuilds `shown` for each category from its full `items`, so a wider text brings back names
    // that a narrower one had hidden.
    for (category& c : categories()) {
        c.shown.clear();
        for (objectinfo* item : c.items)
            if ((item->marked = passes(item->name->name)))
                c.shown.push_back(item);
    }
}

// --- The list

class QueryList : public InfoListModel {
public:
    explicit QueryList(querylist* shownBox) : box(shownBox) {}

    int getNumSections() override { return (int)categories().size(); }
    // The cast to the base comes before the one to void*, so that the address is that of an
    // infosection, the type by which scrollToSectionHeader() also knows a section.
    void* getSectionAtIndex(int i) override { return (infosection*)&categories()[(size_t)i]; }

    void sectionItemClicked(void* section, int row, const juce::MouseEvent&) override {
        selectedRowsChangedInSection(section, row);
    }
    // Clicks and other changes of the selection both end here. A row without an item leaves the
    // selected name as it was.
    void selectedRowsChangedInSection(void* section, int row) override {
        if (const objectinfo* const item = itemAt(section, row))
            object_attr_setsym(box, "selectedname"_sym, item->name);
    }
    void sectionItemDoubleClicked(void* section, int row, const juce::MouseEvent&) override {
        if (_jdrag* const drag = newDragOf(section, row))
            object_notify(box, "fakedrag"_sym, drag);
    }
    // Goes by name and not by row: a name that stands in two categories is marked in both, and it
    // stays chosen when a filter moves it to another row.
    bool isChosen(void*, const objectinfo* item) const override {
        return item->name == box->selectedname;
    }
    bool paintSectionHeader(void* section, juce::Graphics& g, int width, int height,
                            bool selected) override {
        return paintCountedHeader(section, g, width, height, selected,
                                  juce::String(getNumRowsForSection(section)), true);
    }

private:
    querylist* const box;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(QueryList)
};

// --- Messages

void show(querylist* x, const char* text) {
    if (InfoListComponent* const shown = *x->component)
        shown->update(text, str_tr("No objects or files are known yet."));
}

// Null counts as "", which strstr finds in each name, so an empty text shows everything. Case
// matters, and a text longer than 63 bytes is cut to fit the buffer.
void do_contains(querylist* x, symbol* text) {
    strncpy_zero(x->contains, text ? text->name : "", sizeof x->contains);
    filter([x](const char* name) { return strstr(name, x->contains) != nullptr; });
    show(x, x->contains);
}

// With "cyc" the length is 3, so "cycle" passes and "bicycle" doesn't. With null or "" the length
// is 0, strncmp compares nothing, and each name passes.
void do_startswith(querylist* x, symbol* text) {
    strncpy_zero(x->startswith, text ? text->name : "", sizeof x->startswith);
    const size_t length = strlen(x->startswith);
    filter([x, length](const char* name) { return !strncmp(name, x->startswith, length); });
    show(x, x->startswith);
}

// Passes the text to `apply` by way of defer, so the filter may not have run yet when the message
// returns.
template <auto apply> void querylist_filter(querylist* x, symbol* text) {
    defer(x, (method)apply, text, 0, nullptr);
}

void querylist_getcategories(querylist*, long* count, symbol*** names) {
    std::vector<symbol*> titles;
    for (const category& each : categories())
        titles.push_back(each.title);
    give_names(titles, count, names);
}

// An unknown name or a box without a list is ignored.
void querylist_scrolltocategory(querylist* x, symbol* name) {
    InfoListComponent* const shown = *x->component;
    if (infosection* const c = shown ? find_category(name) : nullptr)
        shown->list.scrollToSectionHeader(c);
}

// A further view takes over `component`, and the earlier list gets no more updates from this box.
// The empty filter then fills the new list; as the categories are shared, it also undoes a filter
// set through another box.
void querylist_newpatcherview(querylist* x, void* view) {
    *x->component =
        give_to_view(view, x, std::make_unique<InfoListComponent>(std::make_unique<QueryList>(x)));
    do_startswith(x, nullptr);
}

// Nothing to do for these messages, since `component` notices by itself when its list is deleted.
void querylist_view(querylist*, void*) {
}

// --- Life

void querylist_free(querylist* x) {
    jbox_free(&x->box);
    delete x->component;
}

// `component` must exist before facebox_ready(), because the message functions dereference it
// without a test for null. The two symbols likewise get their defaults before the arguments are
// handed on.
void* querylist_new(symbol*, long count, atom* atoms) {
    build_categories();
    auto* const x = facebox_new<querylist>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<InfoListComponent>;
    x->selectedname = x->fontname = ps_;
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

// Before the first box there are no categories, so an addition then has no effect.
void querylist_additem(symbol* name, symbol* item, symbol* kind) {
    if (category* const c = find_category(name))
        add(*c, item, kind);
}

void querylist_initclass() {
    if (s_class)
        return;
    // Comes before a box can exist, as making the first one creates items with objectinfo_new().
    objectinfo_initclass();
    zubclass* const c =
        boxclass_new<querylist>("querylist", querylist_new, querylist_free, "0 0 100 100");
#define FIELD(name) offsetof(querylist, name)
    const attributerow rows[] = {
        {.name = "fontname", .type = "symbol", .offset = FIELD(fontname)},
        {.name = "selectedname", .type = "symbol", .offset = FIELD(selectedname)},
        {.name = "scrollpos", .type = "float64", .offset = FIELD(scrollpos)},
    };
#undef FIELD
    // Each row is copied, because the table is const and the mark is set on the copy.
    for (attributerow row : rows) {
        row.marks = "invisible"; // whoever makes the box sets them
        class_addrow(c, row);
    }
    class_addmessages(
        c,
        {
            {"newpatcherview", (method)querylist_newpatcherview},
            {"patcherview_vis", (method)querylist_view},
            {"patcherview_invis", (method)querylist_view},
            {"freepatcherview", (method)querylist_view},
            {"perform_filter_contains", (method)querylist_filter<do_contains>, {ATYPE_DEFSYM}},
            {"perform_filter_startswith", (method)querylist_filter<do_startswith>, {ATYPE_DEFSYM}},
            {"getcategories", (method)querylist_getcategories},
            {"scrolltocategory", (method)querylist_scrolltocategory},
        });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

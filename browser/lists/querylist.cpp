// "querylist": a box that lists names by category (classes, patchers, other files), narrowed by a
// text. What the user clicks is its attribute "selectedname"; a double click notifies "fakedrag"
// with the drag of that name.
//
// The categories and which of their names pass belong to all such boxes together.
#include "browser/lists/querylist.h"

#include "browser/lists/ask.h"
#include "browser/reference/objectinfo.h"
#include "browser/reference/refpages.h"
#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxes/facebox.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/startupclasses.h"
#include "ui/EmptyMessage.h"
#include "ui/ZubLookAndFeel.h"
#include "ui/lists/HierarchicalListBox.h"
#include "view/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filekind.h"
#include "zub/jdrag.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// Shows lists of known names, grouped in categories that are filled once, when the first box is
// made. A filter message is deferred, stores its text in the box, recomputes the passing items of
// all categories and then refreshes the component of that box. The list draws straight from the
// shared categories through QueryList, which hands out pointers to them as sections. Clicks go the
// other way, into an attribute or a notification of the box.
class QueryListComponent;

struct querylist {
    _jbox box;
    // A safe pointer turns null when the view deletes its component, so users test it before each
    // use. The pointer object itself belongs to the box.
    juce::Component::SafePointer<QueryListComponent>* component; // in the newest view
    char contains[64];
    char startswith[64];
    symbol* selectedname;
    symbol* fontname;
    double scrollpos;
};

struct category {
    symbol* name;
    std::vector<objectinfo*> items{};
    std::vector<objectinfo*> passing{}; // the filter
    bool open = false, showsall = false;
};

zubclass* s_class;

// Grows only in build_categories, before the first box exists. That keeps the addresses valid
// which the lists hold as sections; adding a category later could move them all.
std::vector<category>& categories() { // empty until there is a box
    static auto& all = *new std::vector<category>;
    return all;
}

// For two categories the given kind is overruled by a special one. A name for which no item can be
// made is left out. A new item shows up only after the next filter, since passing isn't touched
// here.
void add(category& c, symbol* name, symbol* kind) {
    if (c.name == "pfft abstractions"_sym)
        kind = "pfft_patcher"_sym;
    else if (c.name == "poly abstractions"_sym)
        kind = "poly_patcher"_sym;
    if (objectinfo* const item = objectinfo_new(name, kind))
        c.items.push_back(item);
}

void fill(category& c) {
    void* const query = object_new("nobox"_sym, "querykind"_sym, c.name);
    long count = 0;
    symbol **names = nullptr, **kinds = nullptr;
    // Zero means success, but ask also answers null when there is no query. In that case the names
    // are still null, and their check keeps the loop from running.
    if (!ask(query, "get"_sym, &count, &names, &kinds) && names && kinds)
        for (long i = 0; i < count; ++i)
            add(c, names[i], kinds[i]);
    // Both arrays are ours to free, even when the query failed after making one of them.
    for (symbol** each : {names, kinds})
        if (each)
            sysmem_freeptr(each);
    if (query)
        object_free(query);
}

// Does its work just once. The order of the names here is the order of the sections in the list.
void build_categories() {
    if (!categories().empty())
        return;
    for (const char* name :
         {"objects", "abstractions", "dsp code generator", "vurble code generator",
          "vurble abstractions", "kwt abstractions", "poly abstractions", "pfft abstractions",
          "clippings", "patchers", "rondo", "midi", "audio"}) {
        categories().push_back({.name = gensym(name)});
        fill(categories().back());
    }
}

// Null for an unknown name, and for every name as long as no box has been made.
category* find_category(const symbol* name) {
    for (category& c : categories())
        if (c.name == name)
            return &c;
    return nullptr;
}

// Each filter replaces the one before.
template <class Passes> void filter(Passes passes) {
    for (category& c : categories()) {
        c.passing.clear();
        for (objectinfo* item : c.items)
            if ((item->marked = passes(item->name->name)))
                c.passing.push_back(item);
    }
}

// --- The list

category& category_of(void* section) {
    return *(category*)section;
}

// A list may still ask for a row from before the last filter: with 3 items left, row 7 gives null
// instead of reading past the end. Callers have to expect that.
objectinfo* item_at(void* section, int row) {
    const auto& items = category_of(section).passing;
    return row >= 0 && row < (int)items.size() ? items[(size_t)row] : nullptr;
}

class QueryList : public HierarchicalListBoxModel {
public:
    explicit QueryList(querylist* shownBox) : box(shownBox) {}

    int getNumSections() override { return (int)categories().size(); }
    void* getSectionAtIndex(int i) override { return &categories()[(size_t)i]; }
    bool isSectionOpen(void* section) override { return category_of(section).open; }
    void sectionSetOpen(void* section, bool open) override { category_of(section).open = open; }
    bool sectionShowsAll(void* section) override { return category_of(section).showsall; }
    void sectionSetShowsAll(void* section, bool all) override {
        category_of(section).showsall = all;
    }
    // A category in which nothing passes keeps its place as a section, so indexes don't shift, but
    // its header is hidden.
    bool isSectionHeaderVisible(void* section) override {
        return !category_of(section).passing.empty();
    }
    int getNumRowsForSection(void* section) override {
        return (int)category_of(section).passing.size();
    }
    juce::String getSectionHeaderName(void* section) override {
        return juce::String::fromUTF8(category_of(section).name->name);
    }
    int getSectionDefaultShowingItemCount(void*) override { return 10; }
    int getRowHeight() override { return 22; }
    bool getSelectionIsCircular() override { return false; }

    void getSectionItem(void* section, int row, juce::Image& icon, juce::Image*, juce::String& text,
                        juce::String& detail) override {
        objectinfo* const item = item_at(section, row);
        if (!item)
            return;
        text = juce::String::fromUTF8(item->name->name);
        detail = juce::String::fromUTF8(objectinfo_getdigest(item));
        icon = objectinfo_geticon(item);
    }

    // A click on a row that is already selected may not count as a change of selection, so it sets
    // the name too.
    void sectionItemClicked(void* section, int row, const juce::MouseEvent&) override {
        selectedRowsChangedInSection(section, row);
    }
    void selectedRowsChangedInSection(void* section, int row) override {
        if (const objectinfo* const item = item_at(section, row))
            object_attr_setsym(box, "selectedname"_sym, item->name);
    }
    void sectionItemDoubleClicked(void* section, int row, const juce::MouseEvent&) override {
        // There is no real mouse drag here; whoever listens to the box gets a drag object as if
        // there had been one.
        if (_jdrag* const drag = dragOf(section, row))
            object_notify(box, "fakedrag"_sym, drag);
    }
    juce::String getSectionDragSourceDescription(void* section,
                                                 juce::SparseSet<int> rows) override {
        // Only the first of the selected rows is described; an empty set falls back on row 0.
        _jdrag* const drag = dragOf(section, rows.isEmpty() ? 0 : rows[0]);
        return drag ? juce::String::fromUTF8(jdrag_tostring(drag)) : juce::String();
    }

    bool paintSectionRowItem(void* section, int row, juce::Graphics& g, int width, int height,
                             bool selected) override {
        juce::Image icon;
        juce::String text, detail;
        // Fetches through the same method as the list does, with no second image wanted. For a row
        // that is gone the texts stay empty.
        getSectionItem(section, row, icon, nullptr, text, detail);
        g.setColour(objectinfo_rowcolour(row, selected));
        look().paintRowItem(g, width, height, selected, row % 2 != 0,
                            getSectionItemFont(section, row), icon, nullptr, text, detail, true);
        return true;
    }
    bool paintSectionHeader(void* section, juce::Graphics& g, int width, int height,
                            bool selected) override {
        // The number counts the passing items and not those shown: "objects (12)" also when fewer
        // rows are open.
        const juce::String title = getSectionHeaderName(section) + " (" +
                                   juce::String(getNumRowsForSection(section)) + ")";
        g.setColour(getSectionHeaderBackgroundColour(section, selected));
        look().paintSectionHeader(g, width, height, selected, title, true, isSectionOpen(section),
                                  getSectionHeaderFont(section),
                                  sectionShowsMoreOrLess(section)
                                      ? getSectionHeaderShowMoreText(section)
                                      : juce::String(),
                                  true);
        return true;
    }

private:
    static ZubLookAndFeel& look() {
        // The cast is to a reference, so it throws if the default look and feel is of another
        // class.
        return dynamic_cast<ZubLookAndFeel&>(juce::LookAndFeel::getDefaultLookAndFeel());
    }
    static _jdrag* dragOf(void* section, int row) {
        // Without an item there is no drag, so both callers check for null.
        objectinfo* const item = item_at(section, row);
        _jdrag* const drag = item ? jdrag_new() : nullptr;
        if (drag)
            jdrag_addsource(drag, item, nullptr);
        return drag;
    }

    querylist* const box;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(QueryList)
};

class QueryListComponent : public juce::Component {
public:
    // The model is declared before the list, so it exists when the list takes its address and is
    // destroyed after it.
    explicit QueryListComponent(querylist* shownBox) : model(shownBox), list({}, &model) {
        list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        addAndMakeVisible(list);
        // Added after the list, so it lies on top of it, and hidden until update finds nothing to
        // show.
        addChildComponent(message);
    }

    // `text` is what is searched for.
    void update(const char* text) {
        // The model holds no rows of its own; after each filter the list has to be told to count
        // them again.
        list.updateContent();
        list.repaint();
        message.setText(juce::String::fromUTF8(
            *text ? with_names(str_tr("Nothing is called “%s”."), {text}).c_str()
                  : str_tr("No objects or files are known yet.")));
        // Shown only if no category has a passing item. The text depends on whether something was
        // searched for: with nothing typed, an empty list means that nothing is known.
        message.setVisible(std::all_of(categories().begin(), categories().end(),
                                       [](const category& c) { return c.passing.empty(); }));
    }
    void resized() override {
        list.setBounds(getLocalBounds());
        message.setBounds(getLocalBounds());
    }

    QueryList model;
    HierarchicalListBox list;

private:
    EmptyMessage message;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(QueryListComponent)
};

// --- Messages

template <size_t size> void store(char (&place)[size], const char* text) {
    // At most size - 1 bytes are taken, 63 for the fields of the box, which leaves room for the
    // final zero. whole_characters keeps the cut from falling inside a character.
    const long length = whole_characters(text, std::min((long)strlen(text), (long)size - 1));
    memcpy(place, text, (size_t)length);
    place[length] = 0;
}

void show(querylist* x, const char* text) {
    // Without a component there is nothing to refresh. The filter is in force all the same,
    // because it works on the shared categories.
    if (QueryListComponent* const shown = *x->component)
        shown->update(text);
}

void do_contains(querylist* x, symbol* text) {
    store(x->contains, text ? text->name : "");
    // Capitals matter. An empty text is found in every name, so it lets everything pass.
    filter([x](const char* name) { return strstr(name, x->contains) != nullptr; });
    show(x, x->contains);
}

void do_startswith(querylist* x, symbol* text) {
    store(x->startswith, text ? text->name : "");
    const size_t length = strlen(x->startswith);
    // Compares only the length of the stored text: "pa" lets "pack" and "patcher" pass, but not
    // "append". Length 0 matches everything.
    filter([x, length](const char* name) { return !strncmp(name, x->startswith, length); });
    show(x, x->startswith);
}

template <auto apply> void querylist_filter(querylist* x, symbol* text) {
    // The text travels in the symbol argument, so no atoms are needed. It may be null, which the
    // two methods take as an empty text.
    defer(x, (method)apply, text, 0, nullptr);
}

void querylist_getcategories(querylist*, long* count, symbol*** names) {
    // The array passes to the caller, who has to free it. The count is set even if the array
    // couldn't be made, so check names before using it.
    const auto& all = categories();
    *count = (long)all.size();
    *names = all.empty() ? nullptr : (symbol**)sysmem_newptr(all.size() * sizeof(symbol*));
    for (size_t i = 0; *names && i < all.size(); ++i)
        (*names)[i] = all[i].name;
}

void querylist_scrolltocategory(querylist* x, symbol* name) {
    QueryListComponent* const shown = *x->component;
    // The category's address doubles as the section the list knows. An unknown name scrolls
    // nowhere.
    if (category* const c = shown ? find_category(name) : nullptr)
        shown->list.scrollToSectionHeader(c);
}

void querylist_newpatcherview(querylist* x, void* view) {
    *x->component = give_to_view(view, x, std::make_unique<QueryListComponent>(x));
    // Starts a new view with everything showing. This also undoes a filter that another box had
    // set, since the filter is shared.
    do_startswith(x, nullptr);
}

void querylist_view(querylist*, void*) {
}

// --- Life

void querylist_free(querylist* x) {
    // The box goes first and the pointer after it, so that the pointer is still there while the
    // box is being taken down.
    jbox_free(&x->box);
    delete x->component;
}

void* querylist_new(symbol*, long count, atom* atoms) {
    // Comes before the box, so that its first view finds the categories filled.
    build_categories();
    auto* const x = facebox_new<querylist>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<QueryListComponent>;
    // Set before facebox_ready gets the arguments, so that values given there aren't overwritten.
    x->selectedname = x->fontname = ps_;
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

// Does nothing for an unknown category. Before the first box there are none, so such an item is
// dropped here.
void querylist_additem(symbol* name, symbol* item, symbol* kind) {
    if (category* const c = find_category(name))
        add(*c, item, kind);
}

void querylist_initclass() {
    // Makes a second call harmless; s_class is set only at the very end, when the class is
    // complete.
    if (s_class)
        return;
    objectinfo_initclass();
    zubclass* const c = class_new("querylist", (method)querylist_new, (method)querylist_free,
                                  sizeof(querylist), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, "0 0 100 100");
#define FIELD(name) offsetof(querylist, name)
    const attributerow rows[] = {
        {.name = "fontname", .type = "symbol", .offset = FIELD(fontname)},
        {.name = "selectedname", .type = "symbol", .offset = FIELD(selectedname)},
        {.name = "scrollpos", .type = "float64", .offset = FIELD(scrollpos)},
    };
#undef FIELD
    // Each row is copied, so the mark can be added without changing the table.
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

// "obc": a box that lists the objects by category. The patch around it filters them, and hears what
// is clicked.
//
// Which categories are open is remembered by name for as long as the program runs.
#include "browser/reference/objectcategories.h"
#include "browser/reference/objectinfo.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/ZubLookAndFeel.h"
#include "ui/lists/HierarchicalListBox.h"
#include "view/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jdrag.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <vector>

namespace {

class ObjectsByCategoryComponent;

// An objectinfo comes from the object system, so it has to go back through object_free and not
// through delete.
struct Freed {
    void operator()(objectinfo* x) const { object_free(x); }
};

// The list holds on to sections by address. They are therefore allocated one by one, so that
// growing or swapping the vector doesn't move them.
struct section {
    symbol* name;
    std::vector<std::unique_ptr<objectinfo, Freed>> objects;
    objcategory entries; // which their dictionaries belong to
    bool open = true, showsall = true;
};

// The C++ parts are held by pointer, made in obc_new and deleted in obc_free, which keeps the
// struct plain enough for the offsets in obc_initclass.
struct obc {
    _jbox box;
    // Turns null by itself when the view deletes the component, so each message that needs the
    // list has to check it first.
    juce::Component::SafePointer<ObjectsByCategoryComponent>* component; // in the newest view
    symbol* selectedname;
    symbol* fontname;
    symbol* dragrole;
    double scrollpos;
    std::vector<std::unique_ptr<section>>* sections;
};

zubclass* s_class;

// Shared by all boxes. The map is never destroyed, so a box that goes away while the program ends
// can still save into it.
auto& open_states() {
    static auto& all = *new std::unordered_map<symbol*, bool>;
    return all;
}

// Symbols are unique for each text, so comparing pointers is enough.
section* find_section(const obc* x, const symbol* name) {
    for (const auto& each : *x->sections)
        if (each->name == name)
            return each.get();
    return nullptr;
}

// Writes only the categories that the box has now; what is remembered of others stays.
void save_states(const obc* x) {
    for (const auto& each : *x->sections)
        open_states()[each->name] = each->open;
}

// --- The list

section& section_of(void* place) {
    // The list hands back the pointers that it got from getSectionAtIndex, so the cast holds only
    // for those.
    return *(section*)place;
}

// Reads straight from the box's sections and keeps no copy. Whoever changes them has to call
// updateContent on the list.
class ObjectsByCategory : public HierarchicalListBoxModel {
public:
    explicit ObjectsByCategory(obc* shownBox) : box(shownBox) {}

    int getNumSections() override { return (int)box->sections->size(); }
    void* getSectionAtIndex(int i) override { return (*box->sections)[(size_t)i].get(); }
    bool isSectionOpen(void* s) override { return section_of(s).open; }
    void sectionSetOpen(void* s, bool open) override {
        section_of(s).open = open;
        // The notice comes last because its receiver may free the box, and this model with it.
        object_notify(box, "countchanged"_sym, nullptr);
    }
    bool sectionShowsAll(void* s) override { return section_of(s).showsall; }
    void sectionSetShowsAll(void* s, bool all) override {
        section_of(s).showsall = all;
        object_notify(box, "countchanged"_sym, nullptr);
    }
    // A section without objects keeps its index and only hides its header.
    bool isSectionHeaderVisible(void* s) override { return !section_of(s).objects.empty(); }
    // Counts every object, also while the section shows only some of them.
    int getNumRowsForSection(void* s) override { return (int)section_of(s).objects.size(); }
    juce::String getSectionHeaderName(void* s) override {
        return juce::String::fromUTF8(section_of(s).name->name);
    }
    int getSectionDefaultShowingItemCount(void*) override { return 10; }
    int getRowHeight() override { return 22; }
    bool getSelectionIsCircular() override { return false; }

    void getSectionItem(void* s, int row, juce::Image& icon, juce::Image*, juce::String& text,
                        juce::String& detail) override {
        // For a row outside the section the outputs stay as the caller set them.
        if (objectinfo* const item = itemAt(s, row)) {
            text = juce::String::fromUTF8(item->name->name);
            detail = juce::String::fromUTF8(objectinfo_getdigest(item));
            icon = objectinfo_geticon(item);
        }
    }

    // Who hears of a click may free the box.
    void sectionItemClicked(void* s, int row, const juce::MouseEvent& e) override {
        const objectinfo* const item = itemAt(s, row);
        if (!item)
            return;
        // Taken before the selection changes, since whoever hears of that may have the sections
        // replaced, and the item freed with them. The symbol stays valid.
        symbol* const name = item->name;
        selectedRowsChangedInSection(s, row);
        if (e.mods.isAltDown())
            object_notify(box, "iconaltclicked"_sym, name);
    }
    void selectedRowsChangedInSection(void* s, int row) override {
        // Setting the attribute tells others of the change, so a row that is already selected
        // doesn't set it again.
        if (const objectinfo* const item = itemAt(s, row); item && item->name != box->selectedname)
            object_attr_setsym(box, "selectedname"_sym, item->name);
    }
    void sectionItemDoubleClicked(void* s, int row, const juce::MouseEvent&) override {
        if (itemAt(s, row))
            object_notify(box, "action"_sym, "makeone"_sym);
    }
    juce::String getSectionDragSourceDescription(void* s, juce::SparseSet<int> rows) override {
        // Only the first of the rows is dragged: rows 3 and 5 give the object of row 3.
        objectinfo* const item = rows.isEmpty() ? nullptr : itemAt(s, rows[0]);
        _jdrag* const drag = item ? jdrag_new() : nullptr;
        if (!drag)
            return {};
        jdrag_addsource(drag, item, nullptr);
        return juce::String::fromUTF8(jdrag_tostring(drag));
    }

    bool paintSectionRowItem(void* s, int row, juce::Graphics& g, int width, int height,
                             bool selected) override {
        juce::Image icon;
        juce::String text, detail;
        // Painting takes its texts from the same method as the list, so both show the same thing.
        getSectionItem(s, row, icon, nullptr, text, detail);
        g.setColour(objectinfo_rowcolour(row, selected));
        look().paintRowItem(g, width, height, selected, row % 2 != 0, getSectionItemFont(s, row),
                            icon, nullptr, text, detail, true);
        return true;
    }
    bool paintSectionHeader(void* s, juce::Graphics& g, int width, int height,
                            bool selected) override {
        const int all = getNumRowsForSection(s), few = getSectionDefaultShowingItemCount(s);
        // With 25 objects of which the default number is shown, the header ends in "(10 of 25)".
        // With all shown it is "(25)", and a section of 7 gives "(7)" either way.
        const juce::String count = sectionShowsAll(s) || all <= few
                                       ? juce::String(all)
                                       : juce::String(few) + str_tr(" of ") + juce::String(all);
        g.setColour(getSectionHeaderBackgroundColour(s, selected));
        look().paintSectionHeader(
            g, width, height, selected, getSectionHeaderName(s) + " (" + count + ")", true,
            isSectionOpen(s), getSectionHeaderFont(s),
            sectionShowsMoreOrLess(s) ? getSectionHeaderShowMoreText(s) : juce::String(),
            all && isSectionOpen(s));
        return true;
    }

private:
    static ZubLookAndFeel& look() {
        // The cast to a reference throws if the default look is of another class, so a
        // ZubLookAndFeel has to be installed before anything is painted.
        return dynamic_cast<ZubLookAndFeel&>(juce::LookAndFeel::getDefaultLookAndFeel());
    }
    // All access to rows goes through this check. The list may ask for a row such as -1, or one
    // that a filter has removed, and gets null.
    static objectinfo* itemAt(void* s, int row) {
        const auto& objects = section_of(s).objects;
        return row >= 0 && row < (int)objects.size() ? objects[(size_t)row].get() : nullptr;
    }

    obc* const box;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ObjectsByCategory)
};

class ObjectsByCategoryComponent : public juce::Component {
public:
    explicit ObjectsByCategoryComponent(obc* shownBox) : model(shownBox), list({}, &model) {
        list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        addAndMakeVisible(list);
    }
    void resized() override { list.setBounds(getLocalBounds()); }

    // Declared before the list, which keeps a pointer to it: the model is thus made first and
    // destroyed last.
    ObjectsByCategory model;
    HierarchicalListBox list;
    // True until a filter has filled this component. Until then the box's sections may be older
    // than the remembered states and must not overwrite them.
    bool firstFilter = true;

private:
    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ObjectsByCategoryComponent)
};

// --- Messages

std::unique_ptr<section> make_section(const obc* x, const objcategory& category) {
    auto made = std::make_unique<section>();
    made->name = category.name;
    made->entries = category;
    // Works only while the box still has its old sections, so it has to run before they are
    // swapped. `showsall` is carried over nowhere else and is lost once a result lacks the
    // category.
    if (const section* const before = find_section(x, category.name)) {
        made->open = before->open;
        made->showsall = before->showsall;
    }
    for (const auto& entry : category.entries) {
        // The name starts as the empty symbol because the list reads its text unchecked. The
        // digest may stay null.
        symbol *name = ps_, *digest = nullptr;
        dictionary_getsym(entry.get(), "name"_sym, &name);
        dictionary_getsym(entry.get(), "digest"_sym, &digest);
        objectinfo* const info = objectinfo_new(name, "object"_sym);
        // An entry that can't be made is skipped, so a section can have fewer objects than
        // entries.
        if (!info)
            continue;
        info->digest = digest;
        made->objects.emplace_back(info);
    }
    return made;
}

using filterfunction = long (*)(void* data, symbol* name, const char* digest, long flags,
                                symbol* role);

// Replaces all sections by what passes the filter; without a filter function every entry passes.
// The order matters: save the open states, build the new sections from the old, apply the
// remembered states, swap, then tell the list. Without a view the sections are still replaced.
void obc_performfilter(obc* x, filterfunction passes, void* data, long flags, long count,
                       void** sources) {
    ObjectsByCategoryComponent* const shown = *x->component;
    if (shown && !shown->firstFilter)
        save_states(x);
    const objcategories found = objdata_performfilter(
        [=](symbol* name, const char* digest, long entryflags, symbol* role) {
            return !passes || passes(data, name, digest, entryflags, role);
        },
        flags, count, sources);
    std::vector<std::unique_ptr<section>> made;
    for (const objcategory& each : found)
        made.push_back(make_section(x, each));
    // A remembered state beats the one copied in make_section. A category that was never saved
    // keeps what it has, which is open for a new one.
    for (const auto& each : made)
        if (const auto state = open_states().find(each->name); state != open_states().end())
            each->open = state->second;
    // The list lets go of the old sections before they are freed.
    x->sections->swap(made);
    // After the swap `made` holds the old sections and frees them only when the function returns,
    // so their addresses are still good while the list updates.
    if (shown) {
        shown->list.updateContent();
        shown->list.repaint();
        shown->firstFilter = false;
    }
}

// The caller gets the array and has to free it, but not the symbols. Without sections it is null
// and the count 0.
void obc_getcategories(obc* x, long* count, symbol*** names) {
    const auto& all = *x->sections;
    *count = (long)all.size();
    *names = all.empty() ? nullptr : (symbol**)sysmem_newptr(all.size() * sizeof(symbol*));
    for (size_t i = 0; *names && i < all.size(); ++i)
        (*names)[i] = all[i]->name;
}

void obc_scrolltocategory(obc* x, symbol* name) {
    ObjectsByCategoryComponent* const shown = *x->component;
    if (section* const found = shown ? find_section(x, name) : nullptr)
        shown->list.scrollToSectionHeader(found);
}

// Opens the named category and closes all others; null or the empty symbol opens all. With A open,
// B closed and C open, asking for B closes A, opens B, closes C and scrolls to B. An unknown name
// changes nothing.
void obc_disclosecategory(obc* x, symbol* name) {
    ObjectsByCategoryComponent* const shown = *x->component;
    const bool all = !name || name == ps_;
    if (!shown || (!all && !find_section(x, name)))
        return;
    // Freeing the box takes the component along and empties this pointer. It is therefore tested
    // first in each round, before `x` is touched, and again after the loop.
    const juce::Component::SafePointer<ObjectsByCategoryComponent> there(shown);
    for (size_t i = 0; there && i < x->sections->size(); ++i) {
        // Fetched by index each time, since whoever hears of a change may also replace the
        // sections.
        section* const each = (*x->sections)[i].get();
        if (each->open != (all || each->name == name))
            shown->list.setHeaderOpen(each, !each->open); // who hears of it may free the box
    }
    if (there && !all)
        obc_scrolltocategory(x, name);
}

void obc_getname(obc* x, symbol** name) {
    *name = x->selectedname;
}

long obc_count(obc* x) {
    ObjectsByCategoryComponent* const shown = *x->component;
    // Takes off one row for each section, as its header: 43 rows in 3 sections give 40. Without a
    // view the count is 0.
    return shown ? shown->list.getNumRows() - (long)x->sections->size() : 0;
}

// The view becomes the owner of the component and the box only watches it. With several views,
// messages reach the newest one.
void obc_newpatcherview(obc* x, void* view) {
    *x->component = give_to_view(view, x, std::make_unique<ObjectsByCategoryComponent>(x));
}

void obc_freepatcherview(obc* x, void*) {
    // Lets the next view, or another box, open the same categories.
    save_states(x);
    *x->component = nullptr;
}

void obc_view(obc*, void*) {
}

// --- Life

void obc_free(obc* x) {
    // Comes first, so that a message that reaches the box during it still finds the component
    // pointer and the sections.
    jbox_free(&x->box);
    delete x->component;
    delete x->sections;
}

void* obc_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<obc>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<ObjectsByCategoryComponent>;
    x->sections = new std::vector<std::unique_ptr<section>>;
    x->selectedname = x->fontname = ps_;
    x->dragrole = "object"_sym;
    // Gets the arguments last, when the pointers and names that messages and attributes rely on
    // are in place.
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

void obc_initclass() {
    // A second call does nothing; s_class, set at the end, marks that the class exists.
    if (s_class)
        return;
    // Filters make objectinfo objects, so their class has to be there before the first box is
    // used.
    objectinfo_initclass();
    zubclass* const c =
        class_new("obc", (method)obc_new, (method)obc_free, sizeof(obc), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, "0 0 100 100");
#define FIELD(name) offsetof(obc, name)
    // Attributes are tied to fields by offset, so each type named here has to match that of its
    // field in obc.
    const attributerow rows[] = {
        {.name = "fontname", .type = "symbol", .offset = FIELD(fontname)},
        {.name = "selectedname", .type = "symbol", .offset = FIELD(selectedname)},
        {.name = "dragrole", .type = "symbol", .offset = FIELD(dragrole)},
        {.name = "scrollpos", .type = "float64", .offset = FIELD(scrollpos)},
    };
#undef FIELD
    for (const attributerow& row : rows)
        class_addrow(c, row);
    class_addmessages(c, {
                             {"newpatcherview", (method)obc_newpatcherview},
                             {"freepatcherview", (method)obc_freepatcherview},
                             {"patcherview_vis", (method)obc_view},
                             {"patcherview_invis", (method)obc_view},
                             {"performfilter", (method)obc_performfilter},
                             {"getcategories", (method)obc_getcategories},
                             {"scrolltocategory", (method)obc_scrolltocategory},
                             {"disclosecategory", (method)obc_disclosecategory},
                             {"getname", (method)obc_getname},
                             {"count", (method)obc_count},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// "obc": a box that lists the objects by category. The patch around it filters them, and hears what
// is clicked.
//
// Which categories are open is remembered by name for as long as the program runs.
#include "browser/windows/lists/infolist.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/translation.h"

#include <cstddef>
#include <memory>
#include <unordered_map>
#include <vector>

namespace {

// One category with its items. The base has to come first, because sections travel through the
// list as void* and come back as infosection*. The bare pointers in shown refer to what objects
// owns, so the two are filled together.
struct section : infosection {
    std::vector<Owned<objectinfo>> objects;
    objcategory entries; // which their dictionaries belong to
};

// The C++ members with destructors sit behind pointers: obc_new makes them and obc_free deletes
// them. A SafePointer turns null when its component is deleted, so testing *component tells
// whether there is a view to talk to.
struct obc {
    _jbox box;
    juce::Component::SafePointer<InfoListComponent>* component; // in the newest view
    bool filtered;                                              // since it is there
    symbol* selectedname;
    symbol* fontname;
    symbol* dragrole;
    double scrollpos;
    std::vector<std::unique_ptr<section>>* sections;
};

zubclass* s_class;

// Shared by the boxes of this class and keyed by the symbol's address. The map is never deleted,
// so it stays usable while static objects are destroyed at exit.
auto& open_states() {
    static auto& all = *new std::unordered_map<symbol*, bool>;
    return all;
}

section* find_section(const obc* x, const symbol* name) {
    for (const auto& each : *x->sections)
        if (each->title == name)
            return each.get();
    return nullptr;
}

void save_states(const obc* x) {
    for (const auto& each : *x->sections)
        open_states()[each->title] = each->open;
}

// --- The list

class ObjectsByCategory : public InfoListModel {
public:
    explicit ObjectsByCategory(obc* shownBox) : box(shownBox) {}

    int getNumSections() override { return (int)box->sections->size(); }
    // Cast to infosection* before it becomes a void*, because the methods that get it back cast it
    // to that type.
    void* getSectionAtIndex(int i) override {
        return (infosection*)(*box->sections)[(size_t)i].get();
    }
    void sectionSetOpen(void* s, bool open) override {
        InfoListModel::sectionSetOpen(s, open);
        open_states()[((infosection*)s)->title] = open; // for boxes that are made next
        object_notify(box, "countchanged"_sym, nullptr);
    }
    // This state isn't in the shared map. It lasts from one filtering to the next because
    // make_section copies it, and is lost with a category that gets filtered away.
    void sectionSetShowsAll(void* s, bool all) override {
        InfoListModel::sectionSetShowsAll(s, all);
        object_notify(box, "countchanged"_sym, nullptr);
    }

    // Who hears of a click may free the box.
    void sectionItemClicked(void* s, int row, const juce::MouseEvent& e) override {
        const objectinfo* const item = itemAt(s, row);
        if (!item)
            return;
        // Copied beforehand, because setting the selection may free the box and with it this model
        // and the item. After that the box is used again only if the watch still holds.
        symbol* const name = item->name;
        obc* const clicked = box;
        const ObjectWatch there(clicked);
        selectedRowsChangedInSection(s, row);
        if (there && e.mods.isAltDown())
            object_notify(clicked, "iconaltclicked"_sym, name);
    }
    // A name that is chosen already isn't set again, so a click whose row change was heard before
    // has no second effect. It goes through the attribute, not straight into the field, so that
    // listeners hear of it.
    void selectedRowsChangedInSection(void* s, int row) override {
        if (const objectinfo* const item = itemAt(s, row); item && item->name != box->selectedname)
            object_attr_setsym(box, "selectedname"_sym, item->name);
    }
    void sectionItemDoubleClicked(void* s, int row, const juce::MouseEvent&) override {
        if (itemAt(s, row))
            object_notify(box, "action"_sym, "makeone"_sym);
    }
    // By name, not by pointer: a filtering makes new infos, and the choice has to outlive them. An
    // object listed in two categories is chosen in both.
    bool isChosen(void*, const objectinfo* item) const override {
        return item->name == box->selectedname;
    }
    bool paintSectionHeader(void* s, juce::Graphics& g, int width, int height,
                            bool selected) override {
        // With 25 objects and the default of 10, a section that is cut short says "10 of 25", and
        // "25" once it shows all. One with 8 says "8" either way.
        const int all = getNumRowsForSection(s), few = getSectionDefaultShowingItemCount(s);
        const juce::String count = sectionShowsAll(s) || all <= few
                                       ? juce::String(all)
                                       : juce::String(few) + str_tr(" of ") + juce::String(all);
        return paintCountedHeader(s, g, width, height, selected, count, all && isSectionOpen(s));
    }

private:
    obc* const box;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ObjectsByCategory)
};

// --- Messages

std::unique_ptr<section> make_section(const obc* x, const objcategory& category) {
    // A section of the same name that the box still has passes on whether it is open and shows
    // all; a new one starts with both on. So this has to run before the old sections are swapped
    // out.
    auto made = std::make_unique<section>();
    made->title = category.name;
    made->showsall = true;
    made->entries = category;
    if (const section* const before = find_section(x, category.name)) {
        made->open = before->open;
        made->showsall = before->showsall;
    }
    for (const auto& entry : category.entries) {
        symbol *name = ps_, *digest = nullptr;
        dictionary_getsym(entry.get(), "name"_sym, &name);
        dictionary_getsym(entry.get(), "digest"_sym, &digest);
        objectinfo* const info = objectinfo_new(name, "object"_sym);
        if (!info)
            continue;
        info->digest = digest;
        // The vector of owners takes over the info, and shown borrows it. Growth moves the owners,
        // not the infos, so borrowed pointers stay valid.
        made->objects.emplace_back(info);
        made->shown.push_back(info);
    }
    return made;
}

using filterfunction = long (*)(void* data, symbol* name, const char* digest, long flags,
                                symbol* role);

// Builds the new sections beside the old ones, gives them their open states and swaps them in. The
// old ones are freed on return, after the list was updated. Without a filter function nothing is
// turned away by it.
void obc_performfilter(obc* x, filterfunction passes, void* data, long flags, long count,
                       void** sources) {
    InfoListComponent* const shown = *x->component;
    // Before the first filtering of a new view the sections are older ones; saving them then could
    // overwrite what another box has remembered since.
    if (shown && x->filtered)
        save_states(x);
    const objcategories found = objdata_performfilter(
        [=](symbol* name, const char* digest, long entryflags, symbol* role) {
            return !passes || passes(data, name, digest, entryflags, role);
        },
        flags, count, sources);
    std::vector<std::unique_ptr<section>> made;
    for (const objcategory& each : found)
        made.push_back(make_section(x, each));
    // A remembered state wins over the one that make_section copied.
    for (const auto& each : made)
        if (const auto state = open_states().find(each->title); state != open_states().end())
            each->open = state->second;
    // The list lets go of the old sections before they are freed.
    x->sections->swap(made);
    if (shown) {
        shown->update();
        x->filtered = true;
    }
}

void obc_getcategories(obc* x, long* count, symbol*** names) {
    std::vector<symbol*> all;
    for (const auto& each : *x->sections)
        all.push_back(each->title);
    give_names(all, count, names);
}

void obc_scrolltocategory(obc* x, symbol* name) {
    InfoListComponent* const shown = *x->component;
    if (infosection* const found = shown ? find_section(x, name) : nullptr)
        shown->list.scrollToSectionHeader(found);
}

// A null or empty name opens all sections. Another name opens that section, closes the others and
// scrolls to it: with A and C open, B closes A, opens B and closes C. An unknown name changes
// nothing.
void obc_disclosecategory(obc* x, symbol* name) {
    InfoListComponent* const shown = *x->component;
    const bool all = !name || name == ps_;
    if (!shown || (!all && !find_section(x, name)))
        return;
    const juce::Component::SafePointer<InfoListComponent> there(shown);
    // The view is tested before x is touched again, since the box may be gone with it. The size is
    // read afresh in each turn, because a listener may also filter and so replace the sections.
    for (size_t i = 0; there && i < x->sections->size(); ++i) {
        infosection* const each = (*x->sections)[i].get();
        if (each->open != (all || each->title == name))
            shown->list.setHeaderOpen(each, !each->open); // who hears of it may free the box
    }
    // Last, because closing the sections above it moves the header.
    if (there && !all)
        obc_scrolltocategory(x, name);
}

void obc_getname(obc* x, symbol** name) {
    *name = x->selectedname;
}

// The list's rows include a header for each section, which is taken off: 28 rows in 3 sections
// give 25. Without a view it is 0.
long obc_count(obc* x) {
    InfoListComponent* const shown = *x->component;
    return shown ? shown->list.getNumRows() - (long)x->sections->size() : 0;
}

void obc_newpatcherview(obc* x, void* view) {
    *x->component = give_to_view(
        view, x, std::make_unique<InfoListComponent>(std::make_unique<ObjectsByCategory>(x)));
    x->filtered = false;
}

void obc_freepatcherview(obc* x, void*) {
    save_states(x);
    *x->component = nullptr;
}

void obc_view(obc*, void*) {
}

// --- Life

void obc_free(obc* x) {
    // Comes first, because obc_freepatcherview uses both pointers, should the box still get that
    // message while it is taken down.
    jbox_free(&x->box);
    delete x->component;
    delete x->sections;
}

void* obc_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<obc>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<InfoListComponent>;
    x->sections = new std::vector<std::unique_ptr<section>>;
    x->selectedname = x->fontname = ps_;
    x->dragrole = "object"_sym;
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

void obc_initclass() {
    if (s_class)
        return;
    objectinfo_initclass();
    zubclass* const c = boxclass_new<obc>("obc", obc_new, obc_free, "0 0 100 100");
#define FIELD(name) offsetof(obc, name)
    const attributerow rows[] = {
        {.name = "fontname", .type = "symbol", .offset = FIELD(fontname)},
        {.name = "selectedname", .type = "symbol", .offset = FIELD(selectedname)},
        {.name = "dragrole", .type = "symbol", .offset = FIELD(dragrole)},
        {.name = "scrollpos", .type = "float64", .offset = FIELD(scrollpos)},
    };
#undef FIELD
    for (attributerow row : rows) {
        row.marks = "invisible"; // whoever makes the box sets them
        class_addrow(c, row);
    }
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

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Shows a registered dictionary as a tree of striped rows. regenerateTree takes a copy of the
 * dictionary and walks it with two recursive functions, one for dictionaries and one for arrays,
 * making a branch for what nests and a leaf for plain values. The rows keep texts and no atoms, so
 * the copy can go at once. Colours come from the box at each painting, so the box has to outlive
 * the rows. Since the tree view's own indent is 0, the rows work out from their depth where text,
 * triangle and clicks belong.
 */
#include "ui/viewers/DictionaryViewComponent.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "ui/viewers/dictionaryview.h"
#include "ui/widgets/EmptyMessage.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/translation.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <string>

// --- Rows

namespace {

constexpr int indent = 24; // pixels for each level

juce::Font row_font(bool bold) {
    return find_font(systemfontsym(), 0, bold, 13, false);
}

class Item : public juce::TreeViewItem {
public:
    Item(const _dict_view* owner, juce::String text) : box(owner), label(std::move(text)) {}

    int getItemWidth() const override { return -1; } // all there is
    int getItemHeight() const override { return 20; }
    juce::String getAccessibilityName() override { return label; }

protected:
    int getDepth() const { // 1 for the entries of the dictionary itself
        int depth = 0;
        for (const TreeViewItem* item = getParentItem(); item; item = item->getParentItem())
            ++depth;
        return depth;
    }
    // Rows alternate by their place among those that are open to view, so closing a branch can
    // shift the stripes below. Leaves the text colour set, on which both paintItem functions rely.
    void paintBackground(juce::Graphics& g, int width, int height) const {
        const bool odd = getRowNumberInTree() % 2;
        g.setColour(juce_color_from_jrgba(odd ? box->bgcolor : box->stripecolor));
        g.fillRect(0, 0, width, height);
        g.setColour(juce_color_from_jrgba(box->textcolor));
    }

    const _dict_view* const box;
    const juce::String label;
};

class BranchItem : public Item {
public:
    using Item::Item;

    // True even without children, so an empty dictionary still has its triangle.
    bool mightContainSubItems() override { return true; }

    void paintItem(juce::Graphics& g, int width, int height) override {
        paintBackground(g, width, height);
        const int x = indent * getDepth() + 6;
        g.setFont(row_font(false));
        g.drawText(label, x, 0, width - x, height, juce::Justification::centredLeft, true);
    }

    // The tree's indent is 0, so only the height of the area is of use and the left edge comes
    // from the depth. At depth 2 that edge is 24: the closed triangle spans x 34 to 41, and the
    // label starts at 2 * 24 + 6 = 54.
    void paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour,
                              bool) override {
        const auto x = (float)getButtonLeft();
        const float middle = area.getHeight() / 2;
        juce::Path triangle;
        if (isOpen())
            triangle.addTriangle(x + 9, middle - 4, x + 13.5f, middle + 4, x + 18, middle - 4);
        else
            triangle.addTriangle(x + 10, middle - 4.5f, x + 17, middle, x + 10, middle + 4.5f);
        g.setColour(juce_color_from_jrgba(box->textcolor));
        g.fillPath(triangle);
    }

    // A single click opens or closes the row only on the triangle, at depth 2 from x 25 to 43.
    // Elsewhere it takes a double click, which the base class handles.
    void itemClicked(const juce::MouseEvent& event) override {
        if (isOnButton(event))
            setOpen(!isOpen());
    }
    void itemDoubleClicked(const juce::MouseEvent& event) override {
        if (!isOnButton(event)) // there both clicks have counted
            Item::itemDoubleClicked(event);
    }

private:
    int getButtonLeft() const { return indent * (getDepth() - 1); }
    bool isOnButton(const juce::MouseEvent& event) const {
        return event.x > getButtonLeft() && event.x < getButtonLeft() + 20;
    }
};

class LeafItem : public Item {
public:
    LeafItem(const _dict_view* owner, const juce::String& text, juce::String shown)
        : Item(owner, text), value(std::move(shown)) {}

    bool mightContainSubItems() override { return false; }
    juce::String getUniqueName() const override { return label + label; }
    juce::String getAccessibilityName() override { return label + ": " + value; }
    void itemDoubleClicked(const juce::MouseEvent&) override {}

    void paintItem(juce::Graphics& g, int width, int height) override {
        paintBackground(g, width, height);
        const juce::Font plain = row_font(false);
        const juce::String before = label + ": ";
        // At depth 1 this is 5, where a branch has its triangle, while a branch's label starts at
        // 30.
        int x = indent * getDepth() - 19;
        g.setFont(plain);
        g.drawText(before, x, 0, width - x, height, juce::Justification::centredLeft, true);
        x += juce::roundToInt(plain.getStringWidthFloat(before));
        // The label has filled the row, and the width left for the value would be zero or
        // negative.
        if (x >= width)
            return;
        g.setFont(row_font(true));
        g.drawText(value, x, 0, width - x, height, juce::Justification::centredLeft, true);
    }

private:
    const juce::String value;
};

// Files that are dropped on the tree are for the patcher around it.
class Tree : public juce::TreeView {
public:
    bool isInterestedInFileDrag(const juce::StringArray&) override { return false; }
    bool isInterestedInDragSource(const SourceDetails&) override { return false; }
};

} // namespace

// --- Texts

static juce::String shortened(const char* text, size_t most) {
    // strnlen looks at no more than `most` bytes. A cut there can fall inside a character of
    // several bytes, so whole_characters gives the length to use.
    const long length = (long)strnlen(text, most);
    return juce::String::fromUTF8(text, (int)whole_characters(text, length));
}

static juce::String label_of(const char* key) {
    return shortened(key, 509); // with ": " at most 511 bytes
}

// `room` and `size` offer atom_gettext the array on the stack to write into. The array starts as
// an empty text, which is what remains if nothing is written.
static juce::String text_of(const atom& value) {
    char text[512] = "";
    char* room = text;
    long size = sizeof text;
    atom_gettext(1, &value, &size, &room, 0);
    return juce::String::fromUTF8(text);
}

static juce::String text_of(const _atomarray& array) {
    constexpr int enough = 4000; // characters: more than any screen shows
    juce::String text;
    // The limit is tested before each element, so it never cuts one in the middle. Elements of 9
    // characters count 10 with their space, and the loop ends after 400 of them.
    for (long i = 0, length = 0; i < array.ac && length < enough; ++i) {
        const juce::String next = text_of(array.av[i]);
        text << (i ? " " : "") << next;
        length += next.length() + 1;
    }
    return text;
}

// For objects in arrays that are neither dictionary nor array: a string gives its text, at most
// 255 bytes, others their class in angle brackets. Each goes through a symbol and an atom, so that
// it is written as other symbols are.
static juce::String text_of_object(void* x) {
    atom shown;
    if (!x) {
        atom_setsym(&shown, "<empty>"_sym);
    } else if (object_classname(x) == "string"_sym) {
        const char* const text = string_getptr((_string*)x);
        const long length = whole_characters(text, (long)strnlen(text, 255));
        atom_setsym(&shown, gensym(std::string(text, (size_t)length).c_str()));
    } else {
        const std::string name = "<" + std::string(object_classname(x)->name) + ">";
        atom_setsym(&shown, gensym(name.c_str()));
    }
    return text_of(shown);
}

// --- The tree

DictionaryViewComponent::DictionaryViewComponent(_dict_view* owner, void* inView)
    : box(owner), view(inView), root(std::make_unique<BranchItem>(owner, "root")) {
    showTreeView();
}

DictionaryViewComponent::~DictionaryViewComponent() = default;

void DictionaryViewComponent::showTreeView() {
    treeView = std::make_unique<Tree>();
    treeView->setIndentSize(0); // the rows indent themselves
    treeView->setDefaultOpenness(true);
    treeView->setRootItemVisible(false);
    treeView->setMultiSelectEnabled(false);
    // The tree view doesn't own its root; the component does, and has to keep it as long as the
    // view uses it.
    treeView->setRootItem(root.get());
    // Nobody can open a hidden root by hand, and a closed one would show no entries.
    root->setOpen(true);
    addAndMakeVisible(*treeView);
}

void DictionaryViewComponent::paint(juce::Graphics& g) {
    g.fillAll(juce_color_from_jrgba(box->bgcolor));
    if (!root->getNumSubItems() && !patcherview_get_locked(view))
        EmptyMessage::draw(g, getLocalBounds(),
                           juce::String::fromUTF8(str_tr("Send it a dictionary.")));
}

void DictionaryViewComponent::resized() {
    treeView->setBounds(getLocalBounds());
}

void DictionaryViewComponent::regenerateTree() {
    // Deletes the old rows. If no dictionary is registered under the name, the tree stays empty
    // and paint may show its message.
    root->clearSubItems();
    // A copy: the dictionary may change meanwhile.
    if (_dictionary* const copy = dictobj_findregistered_clone(dictionaryview_getname(box))) {
        addDictionaryToItem(copy, *root);
        object_free(copy);
    }
    root->treeHasChanged();
    treeView->getViewport()->setViewPosition(0, 0);
}

// The parent takes ownership of the item. The reference lets a new branch serve at once as parent
// for what it contains.
static juce::TreeViewItem& add(juce::TreeViewItem& parent, juce::TreeViewItem* item) {
    parent.addSubItem(item);
    return *item;
}

// Nested dictionaries go deeper by recursion. A key whose value can't be read is skipped, and an
// object that is neither dictionary nor array gets a warning but no row.
void DictionaryViewComponent::addDictionaryToItem(_dictionary* dictionary,
                                                  juce::TreeViewItem& parent) {
    for (symbol* const each : keys_of(dictionary)) {
        const char* const key = each->name;
        atom value{};
        if (dictionary_getatom(dictionary, each, &value))
            continue;
        if (value.type == ATYPE_LONG || value.type == ATYPE_FLOAT || value.type == ATYPE_SYM)
            add(parent, new LeafItem(box, label_of(key), text_of(value)));
        else if (atomisdictionary(&value))
            addDictionaryToItem((_dictionary*)value.value.as_obj,
                                add(parent, new BranchItem(box, label_of(key))));
        else if (atomisatomarray(&value))
            addAtomArrayToItem((_atomarray*)value.value.as_obj, key, parent);
        else if (value.type == ATYPE_OBJ && value.value.as_obj)
            object_warn(box, "unknown dictionary element type %s",
                        object_classname(value.value.as_obj)->name);
    }
}

void DictionaryViewComponent::addAtomArrayToItem(_atomarray* array, const char* label,
                                                 juce::TreeViewItem& parent) {
    const atom *const first = array->av, *const end = first + array->ac;
    // Without objects the whole array goes into one row, such as "key: 1 2 3". An empty array
    // takes this way too, as none_of is true for no elements.
    if (std::none_of(first, end, [](const atom& a) { return a.type == ATYPE_OBJ; })) {
        add(parent, new LeafItem(box, label_of(label), text_of(*array)));
        return;
    }
    juce::TreeViewItem& branch =
        add(parent, new BranchItem(box, label_of(label) + " (" + juce::String(array->ac) + ")"));
    for (const atom* a = first; a != end; ++a) {
        // Counted from 1. Atoms of other types get no row but keep their number, so after a
        // skipped second element comes "3", and the count on the branch includes it.
        const std::string place = std::to_string(a - first + 1);
        if (a->type == ATYPE_LONG || a->type == ATYPE_FLOAT || a->type == ATYPE_SYM)
            add(branch, new LeafItem(box, place, text_of(*a)));
        else if (a->type != ATYPE_OBJ)
            continue;
        else if (atomisdictionary(a))
            addDictionaryToItem((_dictionary*)a->value.as_obj,
                                add(branch, new BranchItem(box, place)));
        else if (atomisatomarray(a))
            addAtomArrayToItem((_atomarray*)a->value.as_obj, place.c_str(), branch);
        else
            add(branch, new LeafItem(box, place, text_of_object(a->value.as_obj)));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The tree of a project with 5,000 files.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "packages/projects/records.h"
#include "packages/windows/ProjectViewComponent.h"
#include "tests/support/start_kernel.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/object.h"

#include <string>

namespace {

// Times painting and filling the tree of a project with 5,000 files against a plain juce::TreeView
// with the same names. project() builds the project once and also starts the kernel and the
// framework, which is why the plain benchmarks call it and ignore the result. paint shows and
// draws either tree, while the fill benchmarks rebuild the items at each pass and paint nothing.
constexpr int items = 5000;

// Gives the names out of order yet without duplicates, because 7919 shares no factor with 5,000:
// parts 0, 2919, 838 and so on.
std::string name_of(int i) {
    return "part " + std::to_string(i * 7919 % items) + ".wav";
}

_project* project() {
    static _project* const made = [] {
        start_kernel();
        start_framework();
        project_init();
        auto* const x = (_project*)object_new(gensym("nobox"), gensym("project"), gensym("large"),
                                              (long)PROJECT_INPATCHER, 3L);
        // Each file gets a dataspec made for this project and is then added to it.
        for (int i = 0; i < items; ++i)
            project_add_dataspec(
                x, project_init_dataspec(x, name_of(i).c_str(), "audiofile", 1, 1, 0, 0));
        return x;
    }();
    return made;
}

void paint(benchmark::State& state, juce::Component& component) {
    // Size and visibility are set before the message loop runs, so that the rows are made for what
    // will be painted.
    component.setSize(300, 600);
    component.setVisible(true);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(20); // trees make their rows then
    juce::Image image(juce::Image::ARGB, 300, 600, true);
    // The image is not cleared between passes, so each paints over the last. A new Graphics gives
    // every pass a fresh drawing state.
    for (auto _ : state) {
        juce::Graphics g(image);
        component.paintEntireComponent(g, true);
    }
}

void paint_project(benchmark::State& state) {
    _projectview box{};
    // The rest of the box is zero. The filter is set before the component is built on it.
    box.filtertext = ps_;
    _project* const x = project();
    ProjectViewComponent tree(&box, nullptr, &x->header);
    paint(state, tree);
}

struct PlainItem : juce::TreeViewItem {
    explicit PlainItem(std::string shown) : text(std::move(shown)) {}
    bool mightContainSubItems() override { return false; }
    // At this height 600 / 24 = 25 rows fit into the component.
    int getItemHeight() const override { return 24; }
    void paintItem(juce::Graphics& g, int width, int height) override {
        g.setColour(juce::Colours::black);
        g.setFont(interface_font(13));
        g.drawText(text, 0, 0, width, height, juce::Justification::centredLeft);
    }
    juce::String text;
};

void paint_plain(benchmark::State& state) {
    project();
    PlainItem root("");
    for (int i = 0; i < items; ++i)
        root.addSubItem(new PlainItem(name_of(i)));
    juce::TreeView tree;
    tree.setColour(juce::TreeView::backgroundColourId, juce::Colours::white);
    tree.setRootItemVisible(false);
    tree.setRootItem(&root);
    // The root is hidden, and its items show only while it is open.
    root.setOpen(true);
    paint(state, tree);
    tree.setRootItem(nullptr);
}

void fill_project(benchmark::State& state) {
    _projectview box{};
    box.filtertext = ps_;
    _project* const x = project();
    ProjectViewComponent tree(&box, nullptr, &x->header);
    tree.setSize(300, 600);
    // Rebuilds the tree of the same project each time, on a component that is made once.
    for (auto _ : state)
        tree.regenerateTree();
}

void fill_plain(benchmark::State& state) {
    project();
    juce::TreeView tree;
    tree.setSize(300, 600);
    for (auto _ : state) {
        PlainItem root("");
        for (int i = 0; i < items; ++i)
            root.addSubItem(new PlainItem(name_of(i)));
        tree.setRootItem(&root);
        // A tree does not own its root. This root is destroyed at the end of the pass while the
        // tree lives on, so it has to be detached first.
        tree.setRootItem(nullptr);
    }
}

} // namespace

YARDSTICK("paint the tree of a project of 5,000 files", paint_project, "juce::TreeView",
          paint_plain, 3.0);
YARDSTICK("fill the tree of a project of 5,000 files", fill_project, "juce::TreeView", fill_plain,
          10.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

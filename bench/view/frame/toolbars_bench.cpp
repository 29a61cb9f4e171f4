// Making and first painting what a window shows, with toolbars on all sides and without. What the
// window system does, which is the same for both, isn't counted.
#include "app/zubobject.h"
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "ui/menus/interfacefile.h"
#include "ui/userinterface.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/json.h"
#include "zub/menu.h"
#include "zub/object.h"

#include <filesystem>
#include <memory>
#include <string>

constexpr int width = 800, height = 600;

static _jpatcher* patcher() {
    // Runs once, in this order: the framework and the kernel, the menus, the default folder, and
    // then the interface file and the theme that are read from it. All views in this benchmark
    // share the one patcher.
    static _jpatcher* const x = [] {
        start_patchers();
        m_obj_init();
        jmenu_init();
        // Relative to the working directory, so the benchmark has to be started where
        // resources/interfaces can be found.
        const std::string folder = std::filesystem::absolute("resources/interfaces").string();
        const t_pathid interfaces = pathid_fromdiskpath(folder);
        path_setdefault(interfaces, 0); // where the icons are
        jmenu_interface_fromjsonfile("zubinterface.json", interfaces);
        jcolor_loadtheme("default.zubtheme", pathid_fromdiskpath(folder + "/themes"), 0);
        // Ten boxes in each of ten rows. Box 23 is at x = 3 * 70 + 10 = 220 and y = 2 * 50 + 10 =
        // 110; the last ends at 700 by 482, so all fit into the 800 by 600 picture.
        std::string json = R"({"boxes": [)";
        for (int i = 0; i < 100; ++i)
            json += (i ? ", " : "") +
                    std::string(R"({"box": {"zubclass": "newobj", "text": "pack )") +
                    std::to_string(i) + R"( 0", "patching_rect": [)" +
                    std::to_string(i % 10 * 70 + 10) + ", " + std::to_string(i / 10 * 50 + 10) +
                    ", 60, 22]}}";
        json += "]}";
        jsonreader* const reader = jsonreader_new();
        atom d;
        jsonreader_parse(reader, json.c_str(), &d);
        // The reader can go before the patcher is made: what it parsed is in the atom, which is
        // then the only argument of the new patcher.
        object_free(reader);
        return (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &d);
    }();
    return x;
}

// Both variants make the same view of the same patcher and differ in what they wrap around it.
// Making, sizing, painting and freeing are all inside the timed loop; the image and the patcher
// are not.
template <bool with_toolbars> static void open_view(benchmark::State& state) {
    atom arguments[2];
    atom_setobj(arguments, patcher());
    atom_setsym(arguments + 1, ps_);
    juce::Image image(juce::Image::RGB, width, height, true);
    for (auto _ : state) {
        auto* const view =
            (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments);
        std::unique_ptr<PatcherFrameComponent> frame;
        if (with_toolbars) {
            frame =
                std::make_unique<PatcherFrameComponent>(view, PatcherFrameComponent::aroundPage);
            frame->setSize(width, height);
            // If the interface file couldn't be read, the frame might come without toolbars and
            // the comparison would look better than it is. A missing "lock" item therefore reports
            // an error.
            if (!frame->getToolbarItemForCommand("lock"_sym))
                state.SkipWithError("there are no toolbars");
        } else {
            // Without a frame the canvas takes up the whole picture itself, so both variants paint
            // the same number of pixels.
            view->canvas->setSize(width, height);
        }
        juce::Graphics g(image);
        (frame ? (juce::Component&)*frame : *view->canvas).paintEntireComponent(g, true);
        // The frame was made for this view, so it goes first.
        frame = nullptr;
        object_free(view);
    }
}
YARDSTICK("open a patcher with all toolbars", open_view<true>, "the same without", open_view<false>,
          1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// A patcher on stage: 60 metros change 200 numbers and sliders all the time, and cords run over
// them.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "bench/view/benchcanvas.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/symbol.h"

#include <dlfcn.h>
#include <string>

namespace {

constexpr int columns = 20, metros = 60, numbers = 100, sliders = 100, players = 16;

void load(const std::string& file, const char* start) {
    void* const code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!code) {
        fprintf(stderr, "%s\n", dlerror());
        exit(1);
    }
    ((void (*)(void*))dlsym(code, start))(nullptr);
}

std::string box(int i, const std::string& what, int width, int height) {
    return (i ? R"(, {"box": {"id": ")" : R"({"box": {"id": ")") + std::to_string(i) + "\", " +
           what + R"(, "patching_rect": [)" + std::to_string(i % columns * 70 + 5) + ", " +
           std::to_string(i / columns * 45 + 5) + ", " + std::to_string(width) + ", " +
           std::to_string(height) + "]}}";
}

std::string cord(int from, int outlet, int to, int inlet) {
    return R"({"patchline": {"source": [")" + std::to_string(from) + "\", " +
           std::to_string(outlet) + R"(], "destination": [")" + std::to_string(to) + "\", " +
           std::to_string(inlet) + "]}}";
}

_patcherview* new_stage(bool cords) {
    start_patchers();
    [[maybe_unused]] static const bool loaded = [] {
        load(AUDIOENGINE_FILE, "z_sysinit");
        for (const std::string name : {"metro", "number", "slider"})
            load(EXTERNALS_FOLDER "/" + name + ".zbo/Contents/Linux/" + name + ".so", "ext_main");
        return true;
    }();
    std::string json = R"({"patcher": {"boxes": [)";
    int next = 0;
    const auto add = [&](int count, const char* what, int width, int height) {
        const int first = next;
        while (next < first + count)
            json += box(next++, what, width, height);
        return first;
    };
    const int metro = add(metros, R"("zubclass": "newobj", "text": "metro 20")", 60, 22);
    const int number = add(numbers, R"("zubclass": "number")", 50, 22);
    const int slider = add(sliders, R"("zubclass": "slider")", 60, 18);
    const int player = add(players, R"("zubclass": "newobj", "text": "sfplay~ 2")", 60, 22);
    const int output = add(1, R"("zubclass": "newobj", "text": "dac~")", 40, 22);
    json += R"(], "lines": [)" + cord(player, 0, output, 0);
    if (cords) {
        for (int i = 0; i < numbers; ++i)
            json += ", " + cord(metro + i % metros, 0, number + i, 0) + ", " +
                    cord(number + i, 0, slider + i, 0);
        for (int i = 0; i < players; ++i)
            json += ", " + cord(slider + i * 6, 0, player + i, 0) + ", " +
                    cord(player + i, 0, output, 0) + ", " + cord(player + i, 1, output, 1);
    }
    json += "]}}";
    return new_canvas((_jpatcher*)jpatcher_load_frombuffer(nullptr, 0, json.data(),
                                                           (long)json.size(), 0, nullptr));
}

} // namespace

// Outside the namespace, so that a profiler finds it.
[[gnu::noinline]] void paint_what_changed(_patcherview* view, juce::Image& image,
                                          const juce::RectangleList<int>& changed) {
    juce::LowLevelGraphicsSoftwareRenderer renderer(image, {}, changed);
    juce::Graphics g(renderer);
    view->canvas->paintEntireComponent(g, true);
}

template <bool cords> static void paint_stage(benchmark::State& state) {
    static _patcherview* const view = new_stage(cords);
    static juce::Image image(juce::Image::RGB, 1900, 1130, true);
    juce::RectangleList<int> changed;
    for (int i = metros; i < metros + numbers + sliders; ++i) {
        _jbox* const box = jpatcher_getboxfromid(view->patcher, gensym(std::to_string(i).c_str()));
        const BoxComponent* const shown = view->canvas->boxComponentFromBox(box);
        changed.add(view->canvas->getLocalArea(shown, shown->getLocalBounds()));
    }
    for (auto _ : state)
        paint_what_changed(view, image, changed);
}

YARDSTICK("paint 200 boxes that change on a stage", paint_stage<true>, "without the cords",
          paint_stage<false>, 2);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

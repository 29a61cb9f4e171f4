// A patcher on stage: 60 metros change 200 numbers and sliders all the time, and cords run over
// them.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "bench/view/benchcanvas.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/symbol.h"

#include <X11/Xlib.h> // last: its macros have common names

#include <dlfcn.h>
#include <string>
#include <vector>

namespace {

// Boxes are numbered in the order in which new_stage adds them: metros 0 to 59, numbers 60 to 159,
// sliders 160 to 259, players 260 to 275 and the output 276. Sliders are paired with numbers one
// to one, so these two counts have to stay equal.
constexpr int columns = 20, metros = 60, numbers = 100, sliders = 100, players = 16;

// Loads a library and calls its starting function. RTLD_LOCAL keeps the libraries apart, as
// several have a function of the same name, and dlsym looks in the one just opened. The handle
// isn't closed, so the code stays in memory for the objects made from it. Without the library
// there is nothing to measure, and the program ends.
void load(const std::string& file, const char* start) {
    void* const code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!code) {
        fprintf(stderr, "%s\n", dlerror());
        exit(1);
    }
    ((void (*)(void*))dlsym(code, start))(nullptr);
}

// Writes one box as JSON, with its number as the id. All but box 0 begin with a comma, so they can
// be put one after the other. The place follows from the number, in rows of 20: box 65 is in
// column 5 of row 3, at 355, 140.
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

_jpatcher* new_stage(bool cords) {
    start_patchers();
    // new_stage is called for several stages, but the libraries are loaded and started once in the
    // program, the audio engine first.
    [[maybe_unused]] static const bool loaded = [] {
        load(AUDIOENGINE_FILE, "z_sysinit");
        for (const std::string name : {"metro", "number", "slider"})
            load(EXTERNALS_FOLDER "/" + name + ".zbo/Contents/Linux/" + name + ".so", "ext_main");
        return true;
    }();
    std::string json = R"({"patcher": {"boxes": [)";
    int next = 0;
    // Adds count boxes of one kind and returns the number of the first. The order of the calls
    // below decides the ids, and changing_boxes counts on numbers and sliders coming right after
    // the metros.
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
    // One cord is there even on the stage without cords. It is written without a comma, so that
    // each one added below can begin with one.
    json += R"(], "lines": [)" + cord(player, 0, output, 0);
    if (cords) {
        // There are more numbers than metros, so the first 40 metros drive two numbers each:
        // number 75 hangs on metro 15, as 75 % 60 is 15. Each number then drives the slider with
        // the same index.
        for (int i = 0; i < numbers; ++i)
            json += ", " + cord(metro + i % metros, 0, number + i, 0) + ", " +
                    cord(number + i, 0, slider + i, 0);
        // Every sixth slider starts a player. The last is 15 * 6 = 90, still within the 100
        // sliders; with more players or fewer sliders the cords could end up at boxes of another
        // kind.
        for (int i = 0; i < players; ++i)
            json += ", " + cord(slider + i * 6, 0, player + i, 0) + ", " +
                    cord(player + i, 0, output, 0) + ", " + cord(player + i, 1, output, 1);
    }
    json += "]}}";
    return (_jpatcher*)jpatcher_load_frombuffer(nullptr, 0, json.data(), (long)json.size(), 0,
                                                nullptr);
}

// Finds the 200 numbers and sliders by id, 60 to 259, in the order in which new_stage numbered
// them.
std::vector<_jbox*> changing_boxes(_jpatcher* stage) {
    std::vector<_jbox*> boxes;
    for (int i = metros; i < metros + numbers + sliders; ++i)
        boxes.push_back(jpatcher_getboxfromid(stage, gensym(std::to_string(i).c_str())));
    return boxes;
}

} // namespace

// Outside the namespace, so that a profiler finds it.
[[gnu::noinline]] void paint_what_changed(_patcherview* view, juce::Image& image,
                                          const juce::RectangleList<int>& changed) {
    // The list of areas is the renderer's clip from the start, so that only what lies in one of
    // the 200 places is drawn, cords that cross them included.
    juce::LowLevelGraphicsSoftwareRenderer renderer(image, {}, changed);
    juce::Graphics g(renderer);
    view->canvas->paintEntireComponent(g, true);
}

template <bool cords> static void paint_stage(benchmark::State& state) {
    static _patcherview* const view = new_canvas(new_stage(cords));
    static juce::Image image(juce::Image::RGB, 1900, 1130, true);
    juce::RectangleList<int> changed;
    // The areas are collected once, before the clock starts, because the boxes change what they
    // show but not where they are.
    for (const _jbox* const box : changing_boxes(view->patcher)) {
        const BoxComponent* const shown = view->canvas->boxComponentFromBox(box);
        changed.add(view->canvas->getLocalArea(shown, shown->getLocalBounds()));
    }
    for (auto _ : state)
        paint_what_changed(view, image, changed);
}

YARDSTICK("paint 200 boxes that change on a stage", paint_stage<true>, "without the cords",
          paint_stage<false>, 2);

// Marked as window managers do it.
static void minimise(juce::ComponentPeer& window) {
    // A connection of its own, as another program would have. Closing it sends what is still
    // waiting in its buffer.
    Display* const manager = XOpenDisplay(nullptr);
    const Atom state = XInternAtom(manager, "WM_STATE", False);
    // Xlib takes properties of format 32 as an array of long, even where a long has 64 bits.
    const long iconic[] = {3, 0};
    XChangeProperty(manager, (Window)window.getNativeHandle(), state, state, 32, PropModeReplace,
                    (const unsigned char*)iconic, 2);
    XCloseDisplay(manager);
    // The framework learns of the change through an event, so the loop has to run until it has
    // arrived. This waits without limit.
    while (!window.isMinimised())
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
}

static void change_minimised_stage(benchmark::State& state) {
    static _patcherview* const view = [] {
        _patcherview* const x = open_window(new_stage(true));
        // The window gets time to appear and be painted before it is minimised. This happens once;
        // later runs find it minimised already.
        juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
        minimise(*x->canvas->getPeer());
        return x;
    }();
    const std::vector<_jbox*> boxes = changing_boxes(view->patcher);
    for (auto _ : state) {
        // Everything is done as for a visible window: each box asks to be redrawn, and the patcher
        // and the window are told to do so now. What is timed is how little of it is left when
        // nobody can see it.
        for (_jbox* const box : boxes)
            jbox_redraw(box);
        jpatcher_redrawpendingnow(view->patcher);
        view->canvas->getPeer()->performAnyPendingRepaintsNow();
    }
}

YARDSTICK("change 200 boxes on a minimised stage", change_minimised_stage, "painting them",
          paint_stage<true>, 0.1);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

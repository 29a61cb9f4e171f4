// Laying out rich text.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "graphics/fonts.h"
#include "tests/support/start_kernel.h"
#include "ui/viewers/markup_layout.h"

namespace {

constexpr int paragraphs = 100;

void start() {
    start_kernel();
    start_framework();
}

void lay_out_markup(benchmark::State& state) {
    start();
    std::string text;
    // Each paragraph comes to seven runs: plain, bold, plain, italic, plain, link, plain.
    // lay_out_runs() spells out the same words, so a change here needs the same change there.
    for (int i = 0; i < paragraphs; ++i)
        text += "Each object has <b>inlets</b> on top and <i>outlets</i> below. Read more "
                "<a href=\"open inlets\">about them</a>.<br/>";
    const markup_style style{gensym("Arial"), 12, {0, 0, 0, 1}, {0, 0, 1, 1}, false, true};
    HypertextComponent component(nullptr);
    component.setSize(400, 400);
    for (auto _ : state) {
        // The component is used again in each pass. Without this, the text of the earlier passes
        // could still be there when the next is parsed.
        component.clear();
        markup_parse(component, text, style, {});
        component.relayout();
    }
}

void lay_out_runs(benchmark::State& state) {
    start();
    // Takes bold before italic, while find_font() takes italic before bold. The fonts are found
    // before the loop, so looking them up isn't timed.
    const auto font = [](bool bold, bool italic, bool underlined) {
        return find_font(gensym("Arial"), italic, bold, 12, underlined);
    };
    const juce::Font plain = font(false, false, false), bold = font(true, false, false),
                     italic = font(false, true, false), link = font(false, false, true);
    for (auto _ : state) {
        // Built anew in each pass, as the markup is also parsed anew.
        juce::AttributedString text;
        for (int i = 0; i < paragraphs; ++i) {
            text.append("Each object has ", plain, juce::Colours::black);
            text.append("inlets", bold, juce::Colours::black);
            text.append(" on top and ", plain, juce::Colours::black);
            text.append("outlets", italic, juce::Colours::black);
            text.append(" below. Read more ", plain, juce::Colours::black);
            text.append("about them", link, juce::Colours::blue);
            // The return ends the paragraph, as the break does in the markup.
            text.append(".\r", plain, juce::Colours::black);
        }
        juce::TextLayout layout;
        // As wide as the component in lay_out_markup(), so that both have the same room for their
        // lines.
        layout.createLayout(text, 400);
        benchmark::DoNotOptimize(layout.getHeight());
    }
}

} // namespace

YARDSTICK("laying out markup of 100 paragraphs", lay_out_markup, "TextLayout of the same runs",
          lay_out_runs, 1.3);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

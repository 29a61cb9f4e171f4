// Vector drawings as other programs write them. The framework reads shapes that carry their own
// colours, in a drawing whose coordinates begin at (0, 0); all else is worked out here before:
// style sheets, "viewBox", copies of other elements, colours that follow the text's, what is
// hidden, patterns, the arrows of lines, clips, masks and the opacity of groups. Filters aren't
// applied.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

struct SvgDocument {
    std::unique_ptr<juce::Drawable> drawing; // null when the document has no valid size
    float width = 0, height = 0;
};

SvgDocument svgdocument_read(const juce::XmlElement& root);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

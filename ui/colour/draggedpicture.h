// Lets the user drag a component away as a thing of the program.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// `text` stands for the drag (jdrag.h). Nothing happens without one, outside a drag container, and
// while something is dragged already.
void drag_picture(juce::Component& source, const juce::MouseEvent& event, const juce::String& text,
                  juce::Image picture);

// The component on a plain ground, as large as given.
juce::Image picture_of(juce::Component& component, int width, int height);

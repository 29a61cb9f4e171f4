#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Components in this window may have texts at the mouse.
void offer_tooltips(juce::Component& window);

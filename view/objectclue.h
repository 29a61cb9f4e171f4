// What the object in a box does, for the clue window and for help.
#pragma once

#include <juce_core/juce_core.h>

typedef struct _jbox _jbox;

juce::String object_digest(_jbox* box); // one line, or empty
juce::String object_clue(_jbox* box);   // also what its ports take and give

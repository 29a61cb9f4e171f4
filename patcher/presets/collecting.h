// Asks objects for their states, for a slot of a preset box.
#pragma once

#include "patcher/presets/presetslots.h"

struct binbuf;
struct preobj;

// While one lives, objects that get "preset" describe theirs. The content has them when it is gone.
class Collecting {
public:
    Collecting(PresetSlots& slots, presetcontent& content);
    ~Collecting();
    Collecting(const Collecting&) = delete;

private:
    PresetSlots& slots;
    presetcontent& content;
    binbuf* const messages;
    preobj* const slot;
    void* outer[2];
};

extern "C" void collecting_initclass();

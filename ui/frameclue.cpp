#include "ui/frameclue.h"

#include "ui/windows/jclue.h"

static const juce::Identifier& clue_key() {
    static const juce::Identifier key("frameclue");
    return key;
}

namespace {
class FrameClues : public juce::MouseListener {
    void mouseEnter(const juce::MouseEvent& event) override {
        const juce::var& item = event.eventComponent->getProperties()[clue_key()];
        jclue_writemessage("frame", item.toString().toRawUTF8());
    }
    void mouseExit(const juce::MouseEvent&) override { jclue_clear(); }
};
} // namespace

void set_frameclue(juce::Component& component, const char* item) {
    static auto& clues = *new FrameClues; // components may go after everything else
    component.getProperties().set(clue_key(), item);
    component.removeMouseListener(&clues);
    component.addMouseListener(&clues, false);
}

#include "app/ZubApplication.h"

void ZubApplication::initialise(const juce::String& commandLine) {
}

void ZubApplication::shutdown() {
}

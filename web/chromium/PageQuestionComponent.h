// What a page asks, over the page itself: an alert, a confirmation or a prompt, under the address
// that it comes from. All else in the program goes on.
#pragma once

#include "web/chromium/engine.h"

namespace chromium {

class PageQuestionComponent : public juce::Component {
public:
    // `answered` is called once for each question, after the click or key has been handled.
    using Answered = std::function<void(bool success, const std::string& typed)>;
    explicit PageQuestionComponent(Answered whenAnswered);

    void ask(const PageQuestion& question);
    void takeKeys();

    void paint(juce::Graphics& g) override;
    void resized() override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    void answer(bool success);
    juce::Rectangle<int> getPanel() const;

    const Answered answered;
    bool isOpen = false;
    juce::Label address;
    juce::TextEditor text, field; // the text may be too long for the page
    juce::TextButton accept, refuse;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PageQuestionComponent)
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

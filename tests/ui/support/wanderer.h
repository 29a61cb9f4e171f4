// Stories by chance: somebody who knows nothing clicks on what windows show, types, selects and
// changes boxes, and chooses from whatever opens. The line "wander 7 40" makes 40 such steps, by
// the seed 7, which a story keeps in its place once it is stored with ZUB_STORE_ANEW. Store it once
// more, and take out what brings nothing.
#pragma once

#include "tests/view/support/viewstories.h"

#include <random>

class Wanderer : public ViewStoryTest {
protected:
    bool act_otherwise(const std::string& verb, const std::string& rest) override;
    bool choose_from(juce::Component& open, const juce::String& wanted) override;
    // Steps that only these stories know.
    virtual std::vector<std::string> own_steps() const { return {}; }

private:
    class Closer;

    int below(size_t end) { return end ? (int)(chance() % end) : 0; }
    template <class List> auto one_of(const List& list) { return list[(size_t)below(list.size())]; }
    bool often(int percent) { return below(100) < percent; }
    juce::Component* some_window();
    std::string some_box();
    std::string some_value();
    std::string click_words();
    std::string click_part();
    std::string change_box();
    std::string some_step();

    std::mt19937 chance;
    bool wanders = false;
    juce::String chosen;
    std::vector<std::string> planned;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

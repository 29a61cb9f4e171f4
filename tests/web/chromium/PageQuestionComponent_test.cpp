// What a page asks, as one sees it and as the page is answered: questions.txt.
#include "tests/painted/recorder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "web/chromium/PageQuestionComponent.h"

using namespace chromium;

namespace {

// Puts everything a question shows and answers into one text that is compared with a stored file
// at the end. The visible children come first with their bounds, text and selection, then the
// drawing steps of the whole component. The test feeds these descriptions, the answers from the
// callback and the outcome of clicks and keys into a single string, so the order of its loops is
// the order of the stored text.
class PageQuestions : public ViewTest {
protected:
    static std::string describe(juce::Component& question) {
        std::string all;
        for (const juce::Component* const each : question.getChildren()) {
            // A control that a kind of question keeps but hides is left out, so the stored text
            // shows which controls each kind uses.
            if (!each->isVisible())
                continue;
            all += "  at " + each->getBounds().toString().toStdString();
            if (const auto* const button = dynamic_cast<const juce::TextButton*>(each))
                all += " button '" + button->getButtonText().toStdString() + "'";
            if (const auto* const label = dynamic_cast<const juce::Label*>(each))
                all += " label '" + label->getText().toStdString() + "'";
            // An editor counts as "text" when it is read-only and as "field" when one can type
            // into it. Line breaks become "|" so that each child stays on one line.
            if (const auto* const editor = dynamic_cast<const juce::TextEditor*>(each))
                all += (editor->isReadOnly() ? " text '" : " field '") +
                       editor->getText().replace("\n", "|").toStdString() + "' with '" +
                       editor->getHighlightedText().toStdString() + "' selected";
            all += "\n";
        }
        DrawingRecorder recorder(question.getLocalBounds());
        juce::Graphics g(recorder);
        question.paintEntireComponent(g, true);
        for (const juce::String& each : recorder.steps)
            if (!each.startsWith("without") && !each.startsWith("clip"))
                all += "    " + each.toStdString() + "\n";
        return all;
    }
    // Keeps the order of the children, which is what makes index 0 and 1 mean the same buttons in
    // each round of clicks.
    template <class Kind> static std::vector<Kind*> children(juce::Component& question) {
        std::vector<Kind*> found;
        for (juce::Component* const each : question.getChildren())
            if (auto* const kind = dynamic_cast<Kind*>(each); kind && each->isVisible())
                found.push_back(kind);
        return found;
    }
};

} // namespace

TEST_F(PageQuestions, AreAskedAndAnsweredAsStored) {
    std::string all;
    const auto answered = [&](bool success, const std::string& typed) {
        all += std::string("  answered ") + (success ? "yes" : "no") + " '" + typed + "'\n";
    };
    // This one question is asked again and again for the clicks and keys, so state left over from
    // an earlier kind would show in the text. The looks below use a new component for each size
    // and kind.
    PageQuestionComponent question(answered);
    const struct {
        const char* name;
        DialogType type;
    } kinds[] = {
        {"a word", DialogType::alert},
        {"yes or no", DialogType::confirm},
        {"a text", DialogType::prompt},
        {"whether to leave", DialogType::leave},
    };
    const auto ask = [](PageQuestionComponent& where, DialogType type) {
        where.ask({type, "http://localhost/a", "Sure?\nReally?", "me & you", {}});
    };
    for (const auto& [width, height] : {std::pair(600, 400), std::pair(200, 90)})
        for (const auto& kind : kinds) {
            PageQuestionComponent shown(answered);
            shown.setSize(width, height);
            ask(shown, kind.type);
            all +=
                std::string(kind.name) + ", " + std::to_string(width) + " wide\n" + describe(shown);
        }
    question.setSize(600, 400);
    all += "clicks, also after something was typed\n";
    for (const auto& kind : kinds)
        for (const int button : {0, 1}) {
            // Asking comes before the search for children, as the kind decides which of them are
            // visible.
            ask(question, kind.type);
            for (juce::TextEditor* const each : children<juce::TextEditor>(question))
                if (!each->isReadOnly())
                    each->setText("typed", false);
            const auto buttons = children<juce::TextButton>(question);
            // A kind with a single visible button has no second round. Its question then stays
            // unanswered, and the next one is asked on top of it.
            if (button >= (int)buttons.size())
                continue;
            all += std::string("  ") + kind.name + ": " +
                   buttons[(size_t)button]->getButtonText().toStdString() + "\n";
            // Both clicks use the pointer found before the first, so the button has to outlive its
            // own answer. Messages are handled only after the second click.
            buttons[(size_t)button]->onClick();
            buttons[(size_t)button]->onClick(); // counts once
            handle_messages(1);
        }
    all += "keys\n";
    for (const int key :
         {juce::KeyPress::returnKey, juce::KeyPress::escapeKey, juce::KeyPress::tabKey, (int)'a'}) {
        ask(question, DialogType::prompt);
        const juce::KeyPress pressed(key);
        // The right side is evaluated before it is appended, so an answer given inside keyPressed
        // stands above the line of its key.
        all += "  " + pressed.getTextDescription().toStdString() +
               (question.keyPressed(pressed) ? "\n" : " is for others\n");
        handle_messages(1);
    }
    expect_stored("tests/web/chromium/questions.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Puts a text field into a box and passes on what is typed as notifications of that box. Each view
 * gets a component of its own, but the box remembers the latest one, and "set" and "select" act on
 * it alone. Typed text and text from "set" take the same path: the editor's change callback turns
 * it into a symbol and notifies. The views own the components, so the box holds a pointer that
 * turns null when its component is deleted, and tests it before each use.
 */
#include "browser/windows/filebrowser/searchfield.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/qelem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

static zubclass* s_class;

namespace {
class SearchFieldComponent;

struct searchfield {
    _jbox box;
    juce::Component::SafePointer<SearchFieldComponent>* shown; // in the last view
};

class SearchFieldComponent : public juce::Component,
                             private juce::TextEditor::Listener,
                             private juce::Timer {
public:
    explicit SearchFieldComponent(searchfield* owner) : x(owner), field(false) {
        field.setHasClearButton(true);
        field.setHasMagnifyingGlass(true);
        field.setMargins(5, 2);
        field.setEmptyText(juce::String::fromUTF8(str_tr("Search")));
        field.getEditor().addListener(this);
        addAndMakeVisible(field);
        // Called by hand so that the colours are there before any change of theme.
        lookAndFeelChanged();
    }
    // The field is a member and is destroyed after this body, so its editor still exists here.
    ~SearchFieldComponent() override { field.getEditor().removeListener(this); }

    juce::TextEditor& getEditor() const { return field.getEditor(); }
    // A window that has just opened can't have the keyboard yet.
    void takeKeyboard() {
        // The first try is made at once and up to 19 more follow, 50 ms apart, so it gives up
        // after about a second.
        attempts = 20;
        timerCallback();
    }
    void resized() override { field.setBounds(getLocalBounds()); }

    void lookAndFeelChanged() override { // the theme
        const juce::Colour text = interface_color("toolbar_searchbar_text"_sym);
        field.setBackgroundColour(interface_color("toolbar_searchbar_background"_sym));
        field.setTextColour(text);
        field.setMagnifyingGlassColour(text);
        field.setHighlightBackgroundColour(interface_color("toolbar_searchbar_hilite"_sym));
        field.setEmptyTextColour(interface_color("toolbar_searchbar_emptytext"_sym));
        field.repaint();
    }

private:
    void timerCallback() override {
        if (isShowing())
            getEditor().grabKeyboardFocus();
        // Having the focus ends the tries before the counter is touched. Otherwise the counter
        // falls from 20, and the twentieth failure stops the timer.
        if (getEditor().hasKeyboardFocus(false) || --attempts <= 0)
            stopTimer();
        else
            startTimer(50);
    }
    void textEditorTextChanged(juce::TextEditor& editor) override {
        // The characters belong to a temporary string that is gone after this statement; the
        // symbol stays.
        object_notify(x, "searchtext"_sym, gensym(editor.getText().toRawUTF8()));
    }
    void textEditorEscapeKeyPressed(juce::TextEditor& editor) override {
        if (!editor.isEmpty()) {
            // With true the editor reports the change, so listeners hear of the empty text. A
            // second Escape then finds the field empty and goes on below.
            editor.setText({}, true);
            return;
        }
        // Later: this may go with its window.
        const auto tell = +[](searchfield* x, symbol*, long, atom*) {
            object_notify(x, "searchescape"_sym, nullptr);
        };
        // The box is passed along, not the component, since the component may be deleted before
        // the call is made.
        defer_low(x, (method)tell, nullptr, 0, nullptr);
    }

    searchfield* const x;
    ClearableTextEditor field;
    int attempts = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SearchFieldComponent)
};
} // namespace

static void searchfield_newpatcherview(searchfield* x, void* view) {
    *x->shown = give_to_view(view, x, std::make_unique<SearchFieldComponent>(x));
}

static void do_set(searchfield* x, symbol* text, long, atom*) {
    // Tested here and not in searchfield_set, because the view can close before a deferred call
    // runs.
    if (*x->shown)
        (*x->shown)->getEditor().setText(juce::String::fromUTF8(text->name), true);
}

static void searchfield_set(searchfield* x, symbol* text) {
    // JUCE editors may be changed only on the message thread, so the text goes through defer.
    defer(x, (method)do_set, text, 0, nullptr);
}

static void searchfield_select(searchfield* x) {
    if (*x->shown)
        (*x->shown)->takeKeyboard();
}

static void searchfield_free(searchfield* x) {
    jbox_free(&x->box);
    // Deletes the pointer object alone; a component belongs to its view.
    delete std::exchange(x->shown, nullptr);
}

static void* searchfield_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<searchfield>(s_class, count, atoms);
    if (!x)
        return nullptr;
    // Must come before facebox_ready: the methods follow x->shown without testing it.
    x->shown = new juce::Component::SafePointer<SearchFieldComponent>;
    facebox_ready(x, count, atoms);
    return x;
}

void searchfield_initclass() {
    // A repeated call does nothing, so the class is registered once.
    if (s_class)
        return;
    zubclass* const c = boxclass_new<searchfield>("searchfield", searchfield_new, searchfield_free,
                                                  "0. 0. 200. 22.");
    class_addmethod(c, (method)searchfield_set, "set", ATYPE_DEFSYM, 0);
    const messagerow messages[] = {
        {"newpatcherview", (method)searchfield_newpatcherview},
        {"select", (method)searchfield_select},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

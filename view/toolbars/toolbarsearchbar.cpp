// The search field of a toolbar. Typing searches the window when its owner can search; the return
// key always searches, if need be in the sidebar.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <memory>
#include <string>

namespace {

// The field keeps its height and is centred: in a component 30 high it starts at 4.
constexpr int top_margin = 2, height = 22;

// The field itself is there only while it is used.
class ToolbarSearchBarComponent : public ToolbarControlComponent,
                                  public ClearableTextEditorListener,
                                  public juce::TextEditor::Listener {
public:
    using ToolbarControlComponent::ToolbarControlComponent;
    // Takes the listeners off while the field and this object still exist.
    ~ToolbarSearchBarComponent() override { dropField(); }

    // Makes the field at the first call. Code that must not bring it into being tests the pointer
    // instead.
    ClearableTextEditor& getField() {
        if (field)
            return *field;
        field = std::make_unique<ClearableTextEditor>(true);
        field->setHasClearButton(true);
        field->setHasMagnifyingGlass(true);
        // The same top margin as in paint, so that the text does not jump when the field takes the
        // place of its picture.
        field->setMargins(5, top_margin);
        field->setEmptyText(getEmptyText());
        updateColors();
        addAndMakeVisible(*field);
        // The new child has no bounds yet, and this component's own size has not changed, so
        // nothing else would place it.
        resized();
        field->getEditor().addListener(this);
        field->addClearableTextEditorListener(this);
        field->addMouseListener(this, true); // over it is over the item
        return *field;
    }

    void updateColors() {
        if (field) {
            const juce::Colour text = interface_color("toolbar_searchbar_text"_sym);
            field->setBackgroundColour(interface_color("toolbar_searchbar_background"_sym));
            field->setTextColour(text);
            field->setMagnifyingGlassColour(text);
            field->setHighlightBackgroundColour(interface_color("toolbar_searchbar_hilite"_sym));
            field->setEmptyTextColour(interface_color("toolbar_searchbar_emptytext"_sym));
        }
        // Set without a field too, since the picture of an empty one must fade as well.
        setAlpha(isEnabled() ? 1.0f : 0.5f);
        repaint();
    }

    void resized() override {
        if (field)
            field->setBounds(0, getHeight() / 2 - height / 2, getWidth(), height);
    }
    void paint(juce::Graphics& g) override {
        if (field)
            return;
        // The same offset as in resized, so picture and field lie in the same place.
        g.setOrigin(0, getHeight() / 2 - height / 2);
        ClearableTextEditor::paintEmptyField(g, getWidth(), height, getEmptyText(), top_margin,
                                             interface_color("toolbar_searchbar_background"_sym),
                                             interface_color("toolbar_searchbar_text"_sym),
                                             interface_color("toolbar_searchbar_emptytext"_sym));
    }
    void enablementChanged() override { updateColors(); }
    void mouseEnter(const juce::MouseEvent& event) override {
        // Made before the click, so that the editor itself gets it.
        if (isEnabled())
            getField();
        ToolbarControlComponent::mouseEnter(event);
    }
    void mouseExit(const juce::MouseEvent& event) override {
        ToolbarControlComponent::mouseExit(event);
        // Also called when the mouse leaves the field itself, which has this as mouse listener.
        // Whether it is really outside is checked later.
        dropUnusedField();
    }
    // Beside the field, or before the mouse could enter: a click that closes a popover is the first
    // that this hears of.
    void mouseDown(const juce::MouseEvent& event) override {
        // Clicks in the field arrive here too, through its mouse listener, and are left to the
        // editor.
        if (event.originalComponent == this && isEnabled())
            takeKeyboard();
    }
    void textEditorTextChanged(juce::TextEditor&) override { performSearch(true); }
    void textEditorReturnKeyPressed(juce::TextEditor&) override { performSearch(false); }
    void textEditorEscapeKeyPressed(juce::TextEditor& editor) override {
        // With a notification, so that the empty text is searched live and the window hears that
        // the search is over.
        editor.setText({}, true);
        editor.giveAwayKeyboardFocus(); // mapped keys are for the patcher again
    }
    void textEditorFocusLost(juce::TextEditor&) override { dropUnusedField(); }

    // Into the text at the caret. An empty one takes all away.
    void setSearchText(const juce::String& text) {
        if (text.isNotEmpty())
            getField().getEditor().insertTextAtCaret(text);
        else if (field)
            field->getEditor().setText({}, true);
    }

    // The window goes on showing what that one has found, and whoever types there goes on typing.
    void takeOver(const ToolbarSearchBarComponent& former) {
        // Someone may be typing in a field that is still empty, so text alone does not decide.
        // After the return below, the former field is there for certain.
        const bool typing = former.field && former.field->hasKeyboardFocus(true);
        if (!typing && (!former.field || former.field->getEditor().isEmpty()))
            return;
        const juce::TextEditor& before = former.field->getEditor();
        // Read before the new field takes the keyboard, which makes the former one lose it.
        const juce::Range<int> selected = before.getHighlightedRegion();
        // Without a notification, as the same text need not be searched again.
        getField().getEditor().setText(before.getText(), false);
        field->setHasClearButton(true); // for that text
        if (typing)
            takeKeyboard();
        // Last, because setting the text moves the caret.
        field->getEditor().setHighlightedRegion(selected);
    }

    void takeKeyboard() {
        juce::TextEditor& editor = getField().getEditor();
        editor.setWantsKeyboardFocus(true); // as a click lets it
        editor.grabKeyboardFocus();
    }

    void wantsLiveSearch(void** receiver, method* function) {
        object_method(owner, "wantslivesearch"_sym, receiver, function);
    }
    // Called by the listeners of the field's editor, so there is a field. A live search needs an
    // owner with its own search; the return key goes to the object in either case, which then
    // decides where to search.
    void performSearch(bool live) {
        void* receiver = nullptr;
        method function = nullptr;
        if (live)
            wantsLiveSearch(&receiver, &function);
        if (!live || (receiver && function))
            object_method(owner, "performsearch"_sym, field->getEditor().getText().toRawUTF8());
    }

private:
    juce::String getEmptyText() const {
        // An empty name is not given to the translation.
        return juce::String::fromUTF8(*control->extra->name ? str_tr(control->extra->name) : "");
    }

    // Later, as the field may be the caller.
    void dropUnusedField() {
        // All conditions are looked at when the call arrives: a mouse that came back, new text or
        // regained focus keeps the field. The component may be gone by then, which the SafePointer
        // shows.
        juce::MessageManager::callAsync([self = SafePointer<ToolbarSearchBarComponent>(this)] {
            if (self && self->field && self->field->getEditor().isEmpty() &&
                !self->field->hasKeyboardFocus(true) && !self->isMouseOver(true))
                self->dropField();
        });
    }
    void dropField() {
        if (!field)
            return;
        field->removeMouseListener(this);
        field->getEditor().removeListener(this);
        field = nullptr;
        // The picture of an empty field has to be drawn where the field was.
        repaint();
    }

    std::unique_ptr<ClearableTextEditor> field;
};

struct _toolbarsearchbar {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarSearchBarComponent* component;
    double dummycolor[4]; // follows one of the theme's: its setter hears of changes
};

zubclass* s_class;

// Fills both results in each case: without a view or an owner both are null, and an owner that
// cannot search leaves only the function null.
void toolbarsearchbar_wantslivesearch(_toolbarsearchbar* x, void** receiver, method* function) {
    void* const view = x->item->getFramePatcherview();
    *receiver = view ? object_attr_getobj(view, "owner"_sym) : nullptr;
    *function = *receiver ? zgetfn(*receiver, "performsearch"_sym) : nullptr;
}

void toolbarsearchbar_performsearch(_toolbarsearchbar* x, const char* text) {
    void* receiver = nullptr;
    method function = nullptr;
    toolbarsearchbar_wantslivesearch(x, &receiver, &function);
    if (receiver && function) {
        // Straight to the owner's own search. The component's live searches end here, as it has
        // asked for the same two beforehand.
        function(receiver, text);
        return;
    }
    if (void* const view = x->item->getFramePatcherview())
        object_method(view, "searcheverywhere"_sym, text);
}

// Whether anything can search.
void* toolbarsearchbar_canact(_toolbarsearchbar* x) {
    void* receiver = nullptr;
    method function = nullptr;
    toolbarsearchbar_wantslivesearch(x, &receiver, &function);
    // The return key can search in the sidebar even if the owner has no search, so that class
    // being loaded is enough.
    return (void*)(long)(function || class_getifloaded("nobox"_sym, "sidebarsearch"_sym));
}

void toolbarsearchbar_setsearchtext(_toolbarsearchbar* x, const char* text) {
    if (x->component)
        x->component->setSearchText(juce::String::fromUTF8(text));
}

void toolbarsearchbar_beginsearch(_toolbarsearchbar* x) {
    if (!x->component)
        return;
    // Makes the field if need be. Selecting comes after it, so that the next key replaces the old
    // text.
    x->component->takeKeyboard();
    x->component->getField().getEditor().selectAll();
}

void toolbarsearchbar_takeover(_toolbarsearchbar* x, _toolbarsearchbar* former) {
    // Both must have been shown, as the text and the focus live in the components.
    if (x->component && former->component)
        x->component->takeOver(*former->component);
}

// Later: the theme's other colours may still be the old ones.
long set_dummycolor(_toolbarsearchbar* x, void*, long, atom*) {
    if (!x->component)
        return 0;
    juce::MessageManager::callAsync(
        [shown = juce::Component::SafePointer<ToolbarSearchBarComponent>(x->component)] {
            // The component may have been deleted before the call arrives.
            if (shown)
                shown->updateColors();
        });
    return 0;
}

void* toolbarsearchbar_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbarsearchbar*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->item = item;
    x->control = control;
    // Ties the attribute to a theme colour, so that a change of it calls set_dummycolor.
    jcolor_linkcolor(x, "toolbar_enabled_off"_sym, "dummycolor"_sym);
    return x;
}

void toolbarsearchbar_createcomponent(_toolbarsearchbar* x, juce::Component** component) {
    *component = x->component = new ToolbarSearchBarComponent(x->item, x, x->control);
}

} // namespace

void toolbarsearchbar_initclass() {
    // Without a free function, as the object follows nothing and owns nothing.
    zubclass* const c = class_new("toolbarsearchbar", (method)toolbarsearchbar_new, nullptr,
                                  sizeof(_toolbarsearchbar), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbarsearchbar, obex));
    const messagerow messages[] = {
        {"createcomponent", (method)toolbarsearchbar_createcomponent},
        {"performsearch", (method)toolbarsearchbar_performsearch},
        {"wantslivesearch", (method)toolbarsearchbar_wantslivesearch},
        {"setsearchtext", (method)toolbarsearchbar_setsearchtext},
        {"beginsearch", (method)toolbarsearchbar_beginsearch},
        {"takeover", (method)toolbarsearchbar_takeover},
        {"canact", (method)toolbarsearchbar_canact},
    };
    class_addmessages(c, messages);
    // The four values must fit the array in the struct, which the offset points to.
    class_addattr(c, attr_offset_array_new("dummycolor", "float64"_sym, 4, 0, nullptr,
                                           (method)set_dummycolor, 0,
                                           offsetof(_toolbarsearchbar, dummycolor)));
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

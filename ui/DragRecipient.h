// Lets a component take what is dragged onto it: things of the program, files and texts. The
// framework's callbacks become messages to an object that the component names, each with the drag
// and a reference:
//
//     "acceptsdrag"      offers actions, and answers whether there are any
//     "couldacceptdrag"  whether there would be some in another state
//     "dragenter", "dragmove" (source component, x, y), "dragexit"
//     "dragdrop" (source component, x, y), or "dragfail" when there are no actions
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

typedef struct _jdrag _jdrag;

class DragRecipient : public juce::DragAndDropTarget,
                      public juce::FileDragAndDropTarget,
                      public juce::TextDragAndDropTarget,
                      public juce::Timer {
public:
    void setRecipientComponent(juce::Component* component) { recipient = component; }

    bool isInterestedInDragSource(const SourceDetails& details) override;
    void itemDragEnter(const SourceDetails& details) override;
    void itemDragMove(const SourceDetails& details) override;
    void itemDragExit(const SourceDetails& details) override;
    void itemDropped(const SourceDetails& details) override;

    bool isInterestedInFileDrag(const juce::StringArray& files) override;
    void fileDragEnter(const juce::StringArray& files, int x, int y) override;
    void fileDragMove(const juce::StringArray& files, int x, int y) override;
    void fileDragExit(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int x, int y) override;

    bool isInterestedInTextDrag(const juce::String& text) override;
    void textDragEnter(const juce::String& text, int x, int y) override;
    void textDragMove(const juce::String& text, int x, int y) override;
    void textDragExit(const juce::String& text) override;
    void textDropped(const juce::String& text, int x, int y) override;

protected:
    // Who hears of a drag that is at this point of the component. It may differ from place to
    // place; null for nobody.
    virtual void* getDragReceiver(_jdrag* drag, juce::Point<int> point) = 0;
    virtual void* getDragReference() = 0;
    // The point as the receiver gets it.
    virtual juce::Point<int> getDragPoint(juce::Point<int> point) { return point; }
    void receiverIsGone(const void* gone);

private:
    void timerCallback() override;
    juce::Point<int> mousePosition() const;
    bool ask(_jdrag* drag, void* whom);
    void follow(_jdrag* drag, juce::Component* source, juce::Point<int> point);
    void leave(_jdrag* drag, juce::Component* source);
    void enter(_jdrag* drag, juce::Component* source, juce::Point<int> point);
    void dragMoveInternal(_jdrag* drag, juce::Component* source, juce::Point<int> point);
    bool drop(_jdrag* drag, juce::Component* source, juce::Point<int> point);

    juce::Component::SafePointer<juce::Component> recipient;
    void* asked = nullptr;   // the receiver that offered the drag's actions
    void* entered = nullptr; // the one that knows that the drag is over it
    _jdrag* hovering = nullptr;
    juce::Component::SafePointer<juce::Component> hoverSource;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// A box on the canvas: its contents, as the box's object paints them, its frame and its ports.
#pragma once

#include "view/canvas/ZoomableComponent.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"

#include <memory>

class ContainedComponent;
class PatcherComponent;
class TextfieldComponent;

class BoxComponent : public SelectableComponent {
public:
    BoxComponent(PatcherComponent& patcherComponent, _jbox* shownBox);
    ~BoxComponent() override;

    PatcherComponent& getPatcherComponent() { return canvas; }

    using ZoomableComponent::paint;
    using ZoomableComponent::paintOverChildren;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void paintOverChildren(juce::Graphics& g, const juce::AffineTransform& transform) override;
    // Without ports and marks, where `corner` of the canvas is the target's.
    void paintPicture(juce::Graphics& target, const juce::AffineTransform& transform,
                      juce::Point<double> corner);
    void getBoundsCanvasRelative(double& x, double& y, double& width, double& height) override;
    object* getObject() override { return &box->header; }
    symbol* getType() override;

    // Room around the box for its ports, its frame and the ring of the focus; in canvas units.
    static constexpr int getMargin() { return 7; }
    int getMarginForScreen() const;

    void repaintContents();
    void setHilitedInletOutlet(int index, bool outlet); // -1: none
    void setTouched(bool isTouched);                    // the mouse is over it, and it takes clicks
    void setTinge(float strength);                      // of a ring as of the selection; 0: none

    // A bar over the box, which says how far a long task is: from 0 to 1, other values mean that
    // nobody knows.
    void showProgress(double done);
    void hideProgress();

    // What the box shows in itself. It belongs to the box from then on, but whoever made it may
    // delete it before. Null: nothing any more.
    void setContainedComponent(juce::Component* c, bool scaledWithZoom);
    juce::Component* getContainedComponent() const; // or null
    void forgetContainedComponent();                // its maker keeps it
    virtual bool doesDisplayPatcherView() const { return false; }
    // Command and Shift drag what the box contains, while the view is locked.
    virtual bool lockedDragScroll() const { return false; }

    // --- The text of the box, while it is typed

    // `key` began the edit, and belongs to the text. The next key is the text's when this returns.
    // False when the box has no text.
    bool beginEdit(const juce::KeyPress* key = nullptr);
    void endEdit(); // keeps what was typed. May free everything, this included
    bool isEditing() const;
    TextfieldComponent* getTextfieldComponent() const { return text.get(); } // or null
    void textfieldChanged(); // its text, its looks, or whether clicks reach it

    void editorKeyPressed(const juce::KeyPress& key);
    bool keyPressedFilter(juce::KeyPress& key); // the box may change the key, or refuse it: false
    void textfieldComponentNotifyTextChanged(const juce::String& typed);
    void textfieldComponentMouseDownOnCharacter(int index, juce::juce_wchar character,
                                                const juce::String& word);

    // What can be connected to the inlet, above the box. Afterwards everything may be gone.
    void showInletMenu(int inlet);

    void moved() override;
    void resized() override;

protected:
    PatcherComponent& canvas;
    _jbox* const box;

private:
    struct Progress {
        double done;
        juce::ProgressBar bar{done};
    };

    const _rect& getRect() const;
    juce::Rectangle<int> getInside(juce::Point<int> place) const; // the box, seen from there
    void layOutContained();
    void paintAround(juce::Graphics& target, const juce::AffineTransform& transform,
                     const _jboxdrawparams& params, juce::Point<int> corner);
    _jboxdrawparams getDrawParams();
    void paintInside(juce::Graphics& target, const juce::AffineTransform& transform,
                     const _jboxdrawparams& params);
    void paintFill(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params);
    void paintContents(t_jgraphics* g);
    void paintText(t_jgraphics* g);
    void paintTouch(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params);
    void paintBorder(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params);
    void paintFrame(t_jgraphics* g, const _rect& rect, const _jboxdrawparams& params);
    void paintPorts(juce::Graphics& g, const juce::AffineTransform& transform, const _rect& rect,
                    const _jboxdrawparams& params, bool outlets);

    std::unique_ptr<ContainedComponent> contained;
    std::unique_ptr<TextfieldComponent> text; // while there is something to do for it
    std::unique_ptr<Progress> progress;       // or null
    int hilited = -1;
    bool hilitedOutlet = false;
    bool touched = false;
    float tinge = 0;
    bool hilitedCold = false; // what comes to this inlet causes no output
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

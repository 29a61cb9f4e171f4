// The canvas of a view: lays out a component for every box and cord of the patcher, and hands mouse
// and keys to the boxes. The view owns it and deletes it first.
//
// Bottom to top: the boxes in their stacking order, the cords, patching tools, and what is hidden
// while something is dragged.
#pragma once

#include "view/DragRecipient.h"
#include "view/PatcherViewport.h"
#include "view/SelectedComponentSet.h"
#include "view/Tinges.h"
#include "view/ZoomableComponent.h"
#include "zub/geometry.h"

#include <memory>
#include <unordered_map>
#include <vector>

struct _patcherview;
typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;
typedef struct _jpatchline _jpatchline;
class BoxComponent;
class Gesture;
class PatchlineComponent;
class PatchlineHandleComponent;

class PatcherComponent : public juce::Component, public DragRecipient, private juce::AsyncUpdater {
public:
    explicit PatcherComponent(_patcherview* patcherview);
    ~PatcherComponent() override;

    _patcherview* getView() const { return view; }
    _jpatcher* getPatcher() const;
    ZoomController& getZoomController() { return zoomController; }
    PatcherViewport& getViewport() { return viewport; }
    juce::Component& getContentComponent();
    const juce::Component& getBoxLayer() const { return boxLayer; }
    const juce::Component& getLineLayer() const { return lineLayer; }
    juce::Component& getPatchingToolsLayer() { return toolsLayer; }
    juce::Component& getHideWhenDraggingLayer() { return hideWhenDraggingLayer; }

    // --- State

    bool getLocked() const;
    bool getPresentation() const;
    double getZoomFactor() const { return zoomController.getZoomFactor(); }
    juce::Colour getCurrentBackgroundColour() const; // the editing colour when unlocked

    void modeChanged(); // locked or not
    void presentationChanged();
    void backgroundChanged();
    void scrollBarsChanged();
    void zoomTo(double factor); // the centre stays in place

    // --- Coordinates

    void worldToCanvas(double x, double y, double& cx, double& cy) const;
    void componentPositionToCanvas(const juce::Component& c, double x, double y, double& cx,
                                   double& cy) const;
    juce::Point<int> canvasToScreen(double cx, double cy);
    juce::Point<double> screenToCanvas(int x, int y);

    _rect getVisibleCanvasRect();
    void showCanvasRect(const _rect& rect); // scrolls there, and zooms so that it fills the view
    void scrollTo(double x, double y, bool animate);
    void scrollToShow(const _rect& rect, bool animate); // no further than needed
    void updateOffset(double dx, double dy);            // for good
    void contentBoundsChanged();                        // how far the view scrolls

    // --- What the patcher says

    void patchernotify(symbol* what);
    void boxnotify(symbol* what, _jbox* box);
    void linenotify(symbol* what, _jpatchline* line);

    BoxComponent* boxComponentFromBox(const void* box) const; // null when it has none
    std::vector<_jbox*> getBoxesWithViews() const;            // that show a patcher in themselves
    PatchlineComponent* lineComponentFromLine(const void* line) const;
    PatchlineComponent* lineComponentAt(juce::Point<int> position) const; // in reference component
    void notifyPatchlineComponentIsAboutToDie(PatchlineComponent* c, _jpatchline* line);

    // --- Selection

    long getSelectedBoxes(long* count, atom** atoms, long before, long after);
    long getSelectedLines(long* count, atom** atoms);
    void setSelectedBoxes(long count, const atom* atoms); // those that this layout shows
    void setSelectedLines(long count, const atom* atoms);
    SelectedComponentSet& getBoxSelection() { return boxSelection; }
    SelectedComponentSet& getLineSelection() { return lineSelection; }
    void deselectAll();
    Tinges& getTinges() { return tinges; }
    long lineselectcount() const { return lineSelection.getNumSelected(); }
    void notifySelectionChanged(symbol* type);
    bool isMovingBoxes() const { return false; }

    static inline int s_boxfadetime = 150; // milliseconds in which the picture of a freed box fades

    // --- Mouse and keys

    // `kind` is one of the HIT_ values; `handle` is the port.
    void mouseDown(const juce::MouseEvent& event, BoxComponent* box, int kind, long handle);
    void mouseDrag(const juce::MouseEvent& event, BoxComponent* box);
    void mouseUp(const juce::MouseEvent& event, BoxComponent* box);
    bool keyPressedFromContentComponent(const juce::KeyPress& key);
    PatchlineComponent* getMouseNearLine() const { return nearLine; }

    // Ends the gesture in progress and starts another, made with the canvas and these arguments.
    template <class Kind, class... Arguments>
    std::shared_ptr<Kind> begin(const Arguments&... arguments) {
        cancelGesture();
        const auto begun = std::make_shared<Kind>(*this, arguments...);
        gesture = begun;
        return begun;
    }
    void cancelGesture();

    // For gestures. Afterwards box, patcher and canvas may be gone. `beyond` is how far the mouse
    // is from the place of the event.
    void focusPressed(_jbox* box);
    void moveMouseTo(_jbox* box, const juce::MouseEvent& event); // null: to none
    bool sendMouse(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                   juce::Point<float> beyond = {}); // false when the box has no such method
    void tellListeners(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                       juce::Point<float> beyond = {});

    PatchlineHandleComponent* getActivePatchlineHandleComponent() const { return nullptr; }

    _jbox* getFocusBox() const { return focused; }
    void setFocusBox(_jbox* box);
    void grabKeyboardFocus();

    bool isInterestedInFileDrag(const juce::StringArray& files) override;

    void sizeToView(); // where no window does it
    void resized() override;
    void paint(juce::Graphics&) override {}

private:
    class Content;
    std::unique_ptr<juce::Component> makeContent();
    struct Target {
        _jbox* box = nullptr;
        int kind = 0;
        long index = 0;
    };

    void addBox(_jbox* box, int position);
    void removeBox(_jbox* box);
    void remakeBox(_jbox* box); // it shows its patcher now, or no longer
    void placeInStack(_jbox* box);
    void addLine(_jpatchline* line);
    void removeLine(_jpatchline* line);
    void repaintEnds(const _jpatchline* line);
    bool isShown(const _jbox* box) const; // in this layout and mode
    bool isShown(const _jpatchline* line) const;
    juce::Rectangle<int> contentArea() const;
    void makeRoomFor(const BoxComponent& component);
    void handleAsyncUpdate() override { contentBoundsChanged(); } // after boxes went
    Target targetAt(const juce::Component& c, juce::Point<float> position);
    Target targetAt(const juce::MouseEvent& event) {
        return targetAt(*event.eventComponent, event.position);
    }
    void* getDragReceiver(_jdrag* drag, juce::Point<int> point) override;
    void* getDragReference() override;
    juce::Point<int> getDragPoint(juce::Point<int> point) override;
    _pt pointInBox(_jbox* box, const juce::MouseEvent& event, juce::Point<float> beyond = {}) const;
    void updateNearLine(const juce::MouseEvent& event, const Target& target);
    void setNearLine(PatchlineComponent* line);
    void select(SelectableComponent* c, bool more);
    void setHotPort(const Target& target);
    bool giveKeyToBox(_jbox* box, struct typedkey key);
    void releaseKeys(bool all); // or only those that the user no longer holds

    _patcherview* const view;
    std::unique_ptr<juce::Component> content; // what scrolls; gets the mouse events
    juce::Component reference;                // canvas point (0, 0) is at the controller's origin
    ZoomController zoomController;
    juce::Component boxLayer, lineLayer, toolsLayer, hideWhenDraggingLayer;
    PatcherViewport viewport;
    bool scrollBarsStay = false; // also when there is nothing to scroll to
    juce::Rectangle<int> area;   // the part of the reference component that can be scrolled over

    std::unordered_map<const void*, std::unique_ptr<BoxComponent>> boxes;
    std::unordered_map<const void*, std::unique_ptr<PatchlineComponent>> lines;
    SelectedComponentSet boxSelection{*this}, lineSelection{*this};
    Tinges tinges;

    // Cleared when the box or cord goes.
    _jbox* pressed = nullptr; // last: a double click is for it, too
    _jbox* hovered = nullptr;
    _jbox* focused = nullptr;
    _jbox* hot = nullptr; // the mouse is over one of its ports
    PatchlineComponent* nearLine = nullptr;
    std::shared_ptr<Gesture> gesture; // in progress, or null
    std::vector<std::pair<int, struct typedkey>> heldKeys;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherComponent)
};

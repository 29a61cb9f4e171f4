// The canvas of a view: lays out a component for every box and cord of the patcher, and hands mouse
// and keys to the boxes. The view owns it and deletes it first.
//
// Bottom to top: the boxes in their stacking order, the cords, patching tools, and what is hidden
// while something is dragged.
#pragma once

#include "ui/DragRecipient.h"
#include "view/boxes/PortPictures.h"
#include "view/canvas/CrowdedLayer.h"
#include "view/canvas/PatcherViewport.h"
#include "view/canvas/SelectedComponentSet.h"
#include "view/canvas/Tinges.h"
#include "view/canvas/ZoomableComponent.h"
#include "zub/geometry.h"

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

struct _patcherview;
typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;
typedef struct _jpatchline _jpatchline;
class BoxComponent;
class BoxScalingComponent;
class BoxSizingComponent;
class Gesture;
class InspectorButtonComponent;
class OfferedPorts;
class ParameterMappingOverlay;
class PatchlineComponent;
class PatchlineHandleComponent;
class PatcherComponentDisableScreen;

// What else can lie under the mouse of an unlocked canvas, besides the HIT_ values of jbox.h.
enum {
    HIT_SIZER = 4, // its SizingMode as index
    HIT_CORD = 16, // its segment, or -1
    HIT_CORDEND,   // 0 its start, 1 its end
    HIT_MENUBUTTON,
    HIT_SCALER, // its SizingMode
};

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
    void setGreyedOut(bool grey);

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
    juce::Point<double> positionOf(const juce::MouseEvent& event) const; // on the canvas

    _rect getVisibleCanvasRect();
    void showCanvasRect(const _rect& rect); // scrolls there, and zooms so that it fills the view
    void scrollTo(double x, double y, bool animate);
    void scrollToShow(const _rect& rect, bool animate); // no further than needed
    void scrollBy(int dx, int dy);                      // pixels
    void updateOffset(double dx, double dy);            // for good
    // A drag that scrolled has left this step of undo. Taken back, it leads back to the corner.
    void noteScrolledStep(long number, _pt cornerBefore) { scrolled = {number, cornerBefore}; }
    void stepTakenBack(long number);
    // How far the view scrolls. With `staying`, what is seen now stays in sight.
    void contentBoundsChanged(bool staying = false);
    void visibleAreaChanged();

    // --- What the patcher says

    void patchernotify(symbol* what);
    void boxnotify(symbol* what, _jbox* box);
    void linenotify(symbol* what, _jpatchline* line);

    BoxComponent* boxComponentFromBox(const void* box) const; // null when it has none
    std::vector<_jbox*> getBoxesWithViews() const;            // that show a patcher in themselves
    PatchlineComponent* lineComponentFromLine(const void* line) const;
    PatchlineComponent* lineComponentAt(juce::Point<int> position) const; // in reference component
    void notifyPatchlineComponentIsAboutToDie(PatchlineComponent* c, _jpatchline* line);

    // To be called for each box or cord that comes, goes or changes, and has its area painted anew.
    // The framework takes longer to join thousands of areas, and to paint only there, than to paint
    // the whole canvas.
    void joinAreas();

    // --- Selection

    long getSelectedBoxes(long* count, atom** atoms, long before, long after);
    long getSelectedLines(long* count, atom** atoms);
    void setSelectedBoxes(long count, const atom* atoms); // those that this layout shows
    void setSelectedLines(long count, const atom* atoms);
    void addBoxesToSelection(long count, const atom* atoms);
    void addLinesToSelection(long count, const atom* atoms);
    SelectedComponentSet& getBoxSelection() { return boxSelection; }
    SelectedComponentSet& getLineSelection() { return lineSelection; }
    void deselectAll();
    Tinges& getTinges() { return tinges; }
    PortPictures& getPortPictures() { return portPictures; }
    long lineselectcount() const { return lineSelection.getNumSelected(); }
    void notifySelectionChanged();
    bool isEdited() const; // an edit of the patcher, an undo or a redo is under way

    std::vector<_jbox*> getSelection() const;
    void selectIds(const std::vector<symbol*>& ids);
    // As a click does: alone, or with Shift in addition. A box brings its group along, unless the
    // group is open.
    void selectBox(BoxComponent* component, bool more);
    void selectAlone(BoxComponent* component); // which opens its group
    void deselectBox(BoxComponent* component);
    void selectCord(PatchlineComponent* component, bool more);
    std::vector<SelectableComponent*>
    withGroups(const std::vector<SelectableComponent*>& boxes) const;
    BoxComponent* getGroupIndividualSelection() const { return boxComponentFromBox(individual); }

    bool isInSight(const SelectableComponent& component) const;
    void updateSelectedBoxesForView() { triggerHandles(); }
    void createBoxSizingComponent(BoxComponent* component, int behaviour, int position);
    void freeBoxSizingComponentsForBoxComponent(const BoxComponent* component);

    bool isMovingBoxes() const { return movingBoxes; }

    // The frame that scales boxes (BoxScalingComponent::Mode): shows it, or ends it.
    void handle_scale_menu(int mode);
    BoxScalingComponent* getScaling() const { return scaling.get(); }
    bool isScaleActive() const;
    bool isScaleSpaceActive() const;
    void addGroupOutline(BoxScalingComponent* outline) { groupOutlines.push_back(outline); }
    void removeGroupOutline(BoxScalingComponent* outline) { std::erase(groupOutlines, outline); }

    static inline int s_boxfadetime = 150; // milliseconds in which the picture of a freed box fades

    // --- Mouse and keys

    // `kind` is one of the HIT_ values; `handle` is the port.
    void mouseDown(const juce::MouseEvent& event, BoxComponent* box, int kind, long handle);
    void mouseDrag(const juce::MouseEvent& event, BoxComponent* box);
    void mouseUp(const juce::MouseEvent& event, BoxComponent* box);
    bool keyPressedFromContentComponent(const juce::KeyPress& key);
    // Somebody types into a box. When a message ends that, as it locks the patcher or hides or
    // deletes the box, the keys that follow are still meant for the text, and do nothing: up to
    // Return, Tab, Escape, a shortcut or the mouse.
    void keyTyped(const juce::KeyPress& key);
    void forgetTypedKeys() { typedAt.reset(); }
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
    bool isEditingWithMouse() const; // commands and keys wait
    void dropCordInHand();

    void noteGesture() { pressesSinceGesture = 0; } // more than a click: ends a double click
    void setMovingBoxes(bool areMoving);
    void offerPorts(const OfferedPorts* ports); // while a cord is pulled; null: no more
    const OfferedPorts* getOfferedPorts() const { return offered; }
    void showCord(_jpatchline* line);      // a loose one, which only this canvas shows
    void setUnseenCord(_jpatchline* line); // or null

    // For gestures. Afterwards box, patcher and canvas may be gone. `beyond` is how far the mouse
    // is from the place of the event.
    void focusPressed(_jbox* box);
    void moveMouseTo(_jbox* box, const juce::MouseEvent& event); // null: to none
    void leaveHovered();
    bool sendMouse(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                   juce::Point<float> beyond = {}); // false when the box has no such method
    void tellListeners(_jbox* box, symbol* selector, const juce::MouseEvent& event,
                       juce::Point<float> beyond = {});

    PatchlineHandleComponent* getActivePatchlineHandleComponent() const { return nullptr; }

    // --- Typing. At most one box of a view has its text edited.

    BoxComponent* getCurrentEditBox() const;
    void setCurrentEditBox(BoxComponent* component); // null: none
    // Ends a text edit, as a press or a command does. The box, or the canvas, may be gone then.
    void endEdit();

    // --- Mapping: while it goes on, the mouse chooses a box and the keys are sources

    void setMapping(symbol* type, juce::Colour colour);                          // null: it ends
    ParameterMappingOverlay* getMappingOverlay() const { return mapping.get(); } // or null

    // --- Tools at the mouse

    void offerInspectorButton(BoxComponent* component); // while the mouse rests on it; or null
    void freeInspectorButtonIfSafe(const juce::MouseEvent& event); // not while it is in use
    void showCircleMenuFor(BoxComponent* component);
    juce::Colour getAssistanceBackgroundColor() const; // of bubbles, as the next one
    juce::Colour getAssistanceTextColor() const;

    std::optional<_pt> getMenuPlace() const { return menuPlace; } // while it is open

    _jbox* getFocusBox() const { return focused; }
    void setFocusBox(_jbox* box);
    void grabKeyboardFocus();

    bool isInterestedInFileDrag(const juce::StringArray& files) override;

    void sizeToView(); // where no window does it
    void resized() override;
    void paint(juce::Graphics&) override {}

private:
    class Content;
    class LaterHandles;
    std::unique_ptr<juce::Component> makeContent();
    struct Target {
        _jbox* box = nullptr;
        int kind = 0;
        long index = 0;
        PatchlineComponent* cord = nullptr;
        BoxScalingComponent* frame = nullptr;
        const void* getObject() const { return cord ? (const void*)cord : box; }
    };

    void addBox(_jbox* box, int position);
    void removeBox(_jbox* box);
    void remakeBox(_jbox* box); // it shows its patcher now, or no longer
    void placeInStack(_jbox* box);
    void restack();
    void editEnded();
    void addLine(_jpatchline* line);
    void removeLine(_jpatchline* line);
    void repaintEnds(const _jpatchline* line);
    bool isShown(const _jbox* box) const; // in this layout and mode
    bool isShown(const _jpatchline* line) const;
    juce::Rectangle<int> contentArea() const;
    void scrollOver(juce::Rectangle<int> wanted);
    void makeRoomFor(const BoxComponent& component);
    void handleAsyncUpdate() override { contentBoundsChanged(true); } // less may be enough
    Target targetAt(const juce::Component& c, juce::Point<float> position);
    Target targetAt(const juce::MouseEvent& event) {
        return targetAt(*event.eventComponent, event.position);
    }
    void* getDragReceiver(_jdrag* drag, juce::Point<int> point) override;
    void* getDragReference() override;
    juce::Point<int> getDragPoint(juce::Point<int> point) override;
    _pt pointInBox(_jbox* box, const juce::MouseEvent& event, juce::Point<float> beyond = {}) const;
    void setNearLine(PatchlineComponent* line);
    void select(SelectedComponentSet& selection, const std::vector<SelectableComponent*>& all,
                bool more);
    void setHotPort(const Target& target);
    Target toolAt(juce::Point<int> place, _pt point) const; // a handle or an end of a cord
    void press(const juce::MouseEvent& event, const Target& target);
    void pressUnlocked(const juce::MouseEvent& event, const Target& target);
    void doubleClick(const juce::MouseEvent& event);
    void hover(const juce::MouseEvent& event);
    juce::MouseCursor cursorFor(const Target& target) const;
    void showContextMenu(const juce::MouseEvent& event, const Target& target);
    void wheel(const juce::MouseEvent& event, const juce::MouseWheelDetails& details);
    void zoomAt(const juce::MouseEvent& event, double factor);
    void triggerHandles();
    void updateHandles();
    bool editWithKey(const juce::KeyPress& key, struct typedkey typed);
    bool moveWithKey(const juce::KeyPress& key);
    bool goToNextBox(const juce::KeyPress& key);
    bool focusNextBox(bool backwards);
    bool insertWithKey(struct typedkey typed, bool pointed);
    void newBoxToType(_pt place,
                      bool below); // connected to the selected one, or in the selected cord
    bool giveKeyToBox(_jbox* box, struct typedkey key);
    bool mapKey(const juce::KeyPress& press, struct typedkey key);
    void releaseKeys(bool all); // or only those that the user no longer holds

    _patcherview* const view;
    std::unique_ptr<juce::Component> content; // what scrolls; gets the mouse events
    juce::Component reference;                // canvas point (0, 0) is at the controller's origin
    ZoomController zoomController;
    CrowdedLayer boxLayer, lineLayer, toolsLayer, hideWhenDraggingLayer;
    PatcherViewport viewport;
    struct {
        long step = 0;
        _pt corner{};
    } scrolled;
    bool hasSpareRoom = false;   // which only stays because it is seen
    bool scrollBarsStay = false; // also when there is nothing to scroll to
    juce::Rectangle<int> area;   // the part of the reference component that can be scrolled over

    std::unordered_map<const void*, std::unique_ptr<BoxComponent>> boxes;
    std::unordered_map<const void*, std::unique_ptr<PatchlineComponent>> lines;
    SelectedComponentSet boxSelection{*this}, lineSelection{*this};
    Tinges tinges;
    PortPictures portPictures;
    static constexpr unsigned manyAreas = 200;
    unsigned changedAreas = 0; // so far
    static constexpr int mostSearches = 50;
    int searches = 0; // of all boxes, which those beyond the area have lately caused

    // Cleared when the box or cord goes.
    _jbox* pressed = nullptr; // last: a double click is for it, too
    _jbox* hovered = nullptr;
    _jbox* focused = nullptr;
    _jbox* hot = nullptr;        // the mouse is over one of its ports
    _jbox* individual = nullptr; // selected without its group
    PatchlineComponent* nearLine = nullptr;
    std::shared_ptr<Gesture> gesture; // in progress, or null
    bool movingBoxes = false;
    const OfferedPorts* offered = nullptr;
    const _jpatchline* unseen = nullptr; // it is getting another end
    std::unordered_map<const BoxComponent*, std::vector<std::unique_ptr<BoxSizingComponent>>>
        sizers;
    std::unique_ptr<juce::AsyncUpdater> laterHandles;
    std::unique_ptr<InspectorButtonComponent> inspectorButton;
    std::unique_ptr<juce::Component> frozenScreen; // over the patcher of a frozen device
    std::unique_ptr<PatcherComponentDisableScreen> greyScreen; // over a disabled one
    std::unique_ptr<ParameterMappingOverlay> mapping; // while controllers or keys are mapped
    std::unique_ptr<BoxScalingComponent> scaling;     // or null
    std::vector<BoxScalingComponent*> groupOutlines;  // the groups own them
    std::vector<symbol*> selectedWhenLocked;          // ids
    juce::uint32 hotSince = 0;                        // the port
    // Of the last two presses, as a double click has to hit the same thing twice. Never used as
    // pointers.
    const void* lastHits[2]{};
    int pressesSinceGesture = 0;
    std::optional<_pt> menuPlace; // of the press that opened the context menu
    _pt lastPress{};              // on the canvas
    _pt mousePlace{};             // on the canvas, when it last moved
    bool mouseMovedSinceKey = false;
    juce::uint32 lastWheel = 0;
    const void* wheelTarget = nullptr; // what got the first of a run of steps; null: the view
    std::vector<std::pair<int, struct typedkey>> heldKeys;
    struct MouseAtRest {
        juce::Point<int> place = juce::Desktop::getMousePosition();
        int clicks = juce::Desktop::getInstance().getMouseButtonClickCounter();
        bool operator==(const MouseAtRest&) const = default;
    };
    std::optional<MouseAtRest> typedAt; // since the last key that was typed into a text
    juce::uint32 typedTime = 0;         // of that key

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

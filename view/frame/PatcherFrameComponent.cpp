#include "view/frame/PatcherFrameComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/ZubLookAndFeel.h"
#include "view/PatcherComponent.h"
#include "view/frame/SidebarComponent.h"
#include "view/patcherview.h"

#include <algorithm>
#include <utility>

constexpr int least_canvas_width = 200; // beside the sidebar

PatcherFrameComponent::PatcherFrameComponent(_patcherview* patcherview) : view(patcherview) {
    addAndMakeVisible(view->canvas);
    setSize(getBoundsForPatcherComponentBounds(view->canvas->getBounds()).getWidth(),
            getBoundsForPatcherComponentBounds(view->canvas->getBounds()).getHeight());
}

PatcherFrameComponent::~PatcherFrameComponent() {
    stopTimer();
    sidebar.reset();
    removeAllChildren();
}

// --- Sizes

juce::BorderSize<int> PatcherFrameComponent::getBareBorder() const {
    return {};
}

juce::BorderSize<int> PatcherFrameComponent::getBorder() const {
    const juce::BorderSize<int> bare = getBareBorder();
    return {bare.getTop() + heightAbove, bare.getLeft(), bare.getBottom(),
            bare.getRight() + getDrawerWidth()};
}

juce::Rectangle<int>
PatcherFrameComponent::getBoundsForPatcherComponentBounds(juce::Rectangle<int> canvasBounds) const {
    return getBorder().addedTo(canvasBounds);
}

juce::Rectangle<int> PatcherFrameComponent::getPatcherComponentBoundsForPatcherFrameComponentBounds(
    juce::Rectangle<int> bounds) const {
    return getBorder().subtractedFrom(bounds);
}

juce::Rectangle<int> PatcherFrameComponent::getBareCanvasBounds(juce::Rectangle<int> bounds) const {
    return getBareBorder().subtractedFrom(bounds.withWidth(bounds.getWidth() - grown));
}

juce::Rectangle<int>
PatcherFrameComponent::getBoundsForBareCanvas(juce::Rectangle<int> canvasBounds) const {
    return getBareBorder().addedTo(canvasBounds);
}

void PatcherFrameComponent::resized() {
    layOut();
}

static juce::Rectangle<int> possible(juce::Rectangle<int> r) {
    return r.withSize(std::max(0, r.getWidth()), std::max(0, r.getHeight()));
}

void PatcherFrameComponent::layOut() {
    juce::Rectangle<int> inner = possible(getBareBorder().subtractedFrom(getLocalBounds()));
    juce::Rectangle<int> above = inner.removeFromTop(heightAbove);
    for (const auto& bar : bars)
        if (bar && bar->isVisible())
            bar->setBounds(above.removeFromTop(bar->getHeight()));
    if (sidebar)
        sidebar->setBounds(inner.removeFromRight(getDrawerWidth()));
    view->canvas->setBounds(inner);
}

void PatcherFrameComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("toolbar_background_inactive"_sym));
}

PatcherToolbarItemComponent* PatcherFrameComponent::getToolbarItemForCommand(symbol*) const {
    return nullptr; // there are no toolbars yet
}

// --- Bars above

void PatcherFrameComponent::setBar(Bar place, std::unique_ptr<juce::Component> bar) {
    if (bar)
        addChildComponent(*bar);
    // It may be what called.
    if (std::shared_ptr<juce::Component> former = std::exchange(bars[place], std::move(bar))) {
        removeChildComponent(former.get());
        juce::MessageManager::callAsync([former] {});
    }
    timerCallback();
}

void PatcherFrameComponent::timerCallback() {
    if (juce::ModifierKeys::currentModifiers.isAnyMouseButtonDown()) {
        startTimer(20);
        return;
    }
    stopTimer();
    int height = 0;
    for (const auto& bar : bars)
        if (bar) {
            height += bar->getHeight();
            bar->setVisible(true);
        }
    const int moved = height - heightAbove;
    heightAbove = height;
    PatcherComponent& canvas = *view->canvas;
    const _rect seen = canvas.getVisibleCanvasRect();
    if (moved > 0 && view->minimumviewspan.width == 0) {
        view->minimumviewspan = seen; // or there may be nothing to scroll over
        ownSpan = true;
    }
    layOut();
    if (moved)
        canvas.scrollTo(seen.x, seen.y + moved / canvas.getZoomFactor(), false);
    if (height == 0 && std::exchange(ownSpan, false)) {
        view->minimumviewspan = {};
        canvas.contentBoundsChanged();
    }
}

// --- The sidebar

_patcherview* PatcherFrameComponent::getSidebarPage() const {
    return sidebar ? sidebar->getPage() : nullptr;
}

int PatcherFrameComponent::getDrawerWidth() const {
    return sidebar ? sidebar->getWantedWidth() + SidebarComponent::dividerWidth : 0;
}

void PatcherFrameComponent::openSidebar(_patcherview* page) {
    if (!sidebar) {
        sidebar = std::make_unique<SidebarComponent>(*this, 400);
        addAndMakeVisible(*sidebar);
        growWindow(least_canvas_width - view->canvas->getWidth() + getDrawerWidth());
        layOut();
    }
    sidebar->setPage(page);
}

void PatcherFrameComponent::closeSidebar() {
    if (!sidebar)
        return;
    sidebar.reset();
    shrinkWindow();
    layOut();
}

void PatcherFrameComponent::setSidebarWidth(int width) {
    if (!sidebar)
        return;
    const int most = getLocalBounds().getWidth() - least_canvas_width -
                     getBareBorder().getLeftAndRight() - SidebarComponent::dividerWidth;
    sidebar->setWantedWidth(std::max(SidebarComponent::minimumWidth, std::min(width, most)));
    layOut();
}

// Null while nothing shows the frame, or only another one.
static juce::TopLevelWindow* window_of(const juce::Component& frame) {
    return dynamic_cast<juce::TopLevelWindow*>(frame.getParentComponent());
}

void PatcherFrameComponent::growWindow(int width) {
    juce::TopLevelWindow* const window = window_of(*this);
    if (!window || width <= 0)
        return;
    grown = width;
    window->setSize(window->getWidth() + width, window->getHeight());
    grownTo = window->getWidth();
}

// Unless the user has chosen another width meanwhile.
void PatcherFrameComponent::shrinkWindow() {
    juce::TopLevelWindow* const window = window_of(*this);
    const int width = std::exchange(grown, 0);
    if (window && width > 0 && window->getWidth() == grownTo)
        window->setSize(grownTo - width, window->getHeight());
}

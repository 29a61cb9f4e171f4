/*
 * Shows the view of another patcher in a column beside the canvas, with a divider for its width.
 * setPage() first hands back the former page, then makes a frame for the new view if it has none,
 * adds it as a child and sets its attribute "visible". The page is held by a SafePointer, as it
 * can vanish by itself; childrenChanged() then asks the owner to close the column.
 */
#include "view/frame/SidebarComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/frameclue.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/attr.h"
#include "zub/obex.h"

#include <utility>

class SidebarComponent::Divider : public juce::Component {
public:
    explicit Divider(SidebarComponent& sidebarComponent) : sidebar(sidebarComponent) {
        setMouseCursor(juce::MouseCursor::LeftRightResizeCursor);
        set_frameclue(*this, "sidebaredge");
    }

    void paint(juce::Graphics& g) override {
        g.fillAll(interface_color("toolbar_background_inactive"_sym));
        g.setColour(interface_color("inspector_headerline"_sym));
        g.fillRect(getWidth() / 2, 0, 1, getHeight());
    }
    void mouseDown(const juce::MouseEvent&) override { before = sidebar.getWidth() - dividerWidth; }
    // With 300 at the press, a drag from x 900 to 860 gives 300 - 860 + 900 = 340: leftwards is
    // wider.
    void mouseDrag(const juce::MouseEvent& event) override {
        // Not by the distance within this component, which goes along.
        sidebar.owner.setSidebarWidth(before - event.getScreenX() + event.getMouseDownScreenX());
    }

private:
    SidebarComponent& sidebar;
    int before = 0;
};

SidebarComponent::SidebarComponent(PatcherFrameComponent& frame, int firstWidth)
    : owner(frame), divider(std::make_unique<Divider>(*this)), wantedWidth(firstWidth) {
    addAndMakeVisible(*divider);
}

SidebarComponent::~SidebarComponent() {
    // The frame of the page belongs to its view, so it is taken out here, not deleted.
    setPage(nullptr);
}

_patcherview* SidebarComponent::getPage() const {
    return page ? page->getView() : nullptr;
}

static void leave(PatcherFrameComponent& frame) {
    _patcherview* const view = frame.getView();
    view->topview = &view->header;
    if (juce::Component* const parent = frame.getParentComponent())
        parent->removeChildComponent(&frame);
    if (!view->freeing)
        object_attr_setchar(view, "visible"_sym, 0);
}

void SidebarComponent::setPage(_patcherview* next) {
    if (next && next == getPage())
        return;
    if (PatcherFrameComponent* const former = std::exchange(page, nullptr).getComponent())
        leave(*former);
    if (!next || !next->canvas)
        return;
    if (!next->frame)
        next->frame = new PatcherFrameComponent(next, PatcherFrameComponent::aroundPage);
    // A view has one frame, so another sidebar that shows it must give it up first.
    if (auto* const elsewhere = dynamic_cast<SidebarComponent*>(next->frame->getParentComponent()))
        elsewhere->setPage(nullptr);
    page = next->frame;
    next->topview = &owner.getView()->header;
    addAndMakeVisible(next->frame);
    resized();
    const Busy busy(next);
    object_notify(next, "indrawer"_sym, owner.getView()->patcher);
    // The notification may free the view, so this is asked before it is touched again.
    if (busy.there())
        object_attr_setchar(next, "visible"_sym, 1);
}

// A page may close by itself.
void SidebarComponent::childrenChanged() {
    // The check is posted, so when one page replaces another it runs after the new one is set and
    // closes nothing.
    if (!page)
        juce::MessageManager::callAsync([sidebar = SafePointer<SidebarComponent>(this)] {
            if (sidebar && !sidebar->page)
                sidebar->owner.closeSidebar();
        });
}

void SidebarComponent::resized() {
    divider->setBounds(0, 0, dividerWidth, getHeight());
    if (page)
        page->setBounds(getLocalBounds().withTrimmedLeft(dividerWidth));
}

void SidebarComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("inspector_background"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

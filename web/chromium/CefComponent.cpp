/*
 * Shows a web page in one or more views and passes their input to it. A renderer holds the picture
 * and the open question of a page and tells its listeners, the offscreen components, about
 * changes; the first of them sets the page's size. Each CefComponent is a frame that makes such a
 * component when an address can be loaded, and remakes it when client or renderer change. Pictures
 * go from OnPaint through repaint to paint, which reports back that the frame was seen. Keys go to
 * the page first and return through OnKeyUnused if it has no use for them.
 */
#include "web/chromium/CefComponent.h"

#include "view/canvas/PatcherComponent.h"
#include "view/canvas/keyspressed.h"
#include "web/chromium/input.h"
#include "web/pagecomponents.h"

#include <cmath>

namespace chromium {

// --- The picture

void CefJuceImageRenderer::AddCefJuceImageRendererListener(CefJuceImageRendererListener* listener) {
    // Null and repeated listeners are ignored. The order matters: the first one is the main
    // component.
    if (listener && std::find(listeners.begin(), listeners.end(), listener) == listeners.end())
        listeners.push_back(listener);
}

void CefJuceImageRenderer::RemoveCefJuceImageRendererListener(
    CefJuceImageRendererListener* listener) {
    std::erase(listeners, listener);
}

juce::Component* CefJuceImageRenderer::GetMainComponent() const {
    return listeners.empty() ? nullptr : dynamic_cast<juce::Component*>(listeners.front());
}

juce::Rectangle<int> CefJuceImageRenderer::GetViewRect() {
    const juce::Component* const shown = GetMainComponent();
    // Without a view the page still gets a size that isn't empty.
    return shown ? shown->getLocalBounds() : juce::Rectangle(1, 1);
}

// Of the largest view, so that the page is sharp in all of them.
float CefJuceImageRenderer::GetScaleFactor() {
    // A view without a window doesn't count. A display factor of 2 and a zoom of 1.5 give 3; the
    // result stays between 0.25 and 8, and is 1 if no view has a window.
    float largest = 0;
    for (CefJuceImageRendererListener* const each : listeners) {
        const auto* const shown = dynamic_cast<juce::Component*>(each);
        const juce::ComponentPeer* const peer = shown->getPeer();
        if (peer)
            largest = std::max(largest,
                               (float)peer->getPlatformScaleFactor() *
                                   juce::Component::getApproximateScaleFactorForComponent(shown));
    }
    return largest > 0 ? std::clamp(largest, 0.25f, 8.0f) : 1;
}

void CefJuceImageRenderer::OnPaint(const std::shared_ptr<PagePicture>& newPicture,
                                   const std::vector<juce::Rectangle<int>>& changed) {
    // Stored before the listeners hear of it, since they paint from this member.
    picture = newPicture;
    // Backwards, here and below: a listener that removes itself while it is called moves only
    // those that had their turn.
    for (size_t i = listeners.size(); i-- > 0;)
        listeners[i]->painted(*this, changed);
}

void CefJuceImageRenderer::OnCursorChange(const juce::MouseCursor& cursor) {
    for (size_t i = listeners.size(); i-- > 0;)
        listeners[i]->cursorChanged(*this, cursor);
}

void CefJuceImageRenderer::OnKeyUnused(const std::string& name) {
    // The view added last is asked first, and the first that returns true ends the search.
    for (size_t i = listeners.size(); i-- > 0;)
        if (listeners[i]->keyUnused(name))
            return;
}

void CefJuceImageRenderer::OnQuestion(const PageQuestion* asked) {
    question = asked ? std::optional(*asked) : std::nullopt;
    for (size_t i = listeners.size(); i-- > 0;)
        listeners[i]->questionChanged(*this);
}

void CefJuceImageRenderer::answer(bool success, const std::string& typed) {
    // A copy, because the next call clears the member. Clearing comes before answering, so that a
    // question that follows from the answer isn't wiped out. A second answer finds nothing and
    // does nothing.
    const std::optional<PageQuestion> answered = question;
    OnQuestion(nullptr);
    if (answered)
        answered->answer(success, typed);
}

// --- The component of a view

class CefComponent::CefComponentMovementWatcher : public juce::ComponentMovementWatcher {
public:
    explicit CefComponentMovementWatcher(CefComponent& watched)
        : ComponentMovementWatcher(&watched), component(watched) {}

    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    // Only a change of the window matters. The using declarations above keep the base's overloads
    // of these names from being hidden.
    void componentMovedOrResized(bool, bool) override {}
    void componentPeerChanged() override { component.componentPeerChanged(); }
    void componentVisibilityChanged() override {}

private:
    CefComponent& component;
};

CefComponent::CefComponent(std::shared_ptr<ZubCefClient> itsClient,
                           std::shared_ptr<CefJuceImageRenderer> itsRenderer)
    : client(std::move(itsClient)), renderer(std::move(itsRenderer)) {
    // Clicks pass through this frame itself but reach the content in it.
    setInterceptsMouseClicks(false, true);
}

CefComponent::~CefComponent() {
    // First, as a change of window that still arrived could make the content again through
    // loadUrl.
    watcher.reset();
    content.reset();
}

void CefComponent::resized() {
    if (content)
        content->setBounds(getLocalBounds());
}

void CefComponent::loadUrl(const std::string& url) {
    // A page that nobody has loaded yet waits for a window, unless it is rendered offscreen. One
    // that is loaded already can be shown at once.
    const bool waits = renderer->isUnread && !offscreen && !getPeer();
    // An empty address also drops one that was waiting; the content stays as it is.
    if (url.empty() || waits) {
        pendingUrl = url;
        return;
    }
    if (!content) {
        content = std::make_unique<CefComponentOffscreen>(client, renderer);
        addAndMakeVisible(*content);
        resized();
    }
    currentUrl = url;
    pendingUrl.clear();
    // The first view to come here loads the page and clears the flag. Other views of the same
    // renderer just join, and a later address is loaded only if the flag was set again.
    if (std::exchange(renderer->isUnread, false))
        client->LoadUrl(url);
}

void CefComponent::take(std::shared_ptr<ZubCefClient> itsClient,
                        std::shared_ptr<CefJuceImageRenderer> itsRenderer) {
    // An address that still waits is newer than the one shown. The old content must go before the
    // members change, because it holds the old client and renderer and is made only if there is
    // none.
    const std::string url = pendingUrl.empty() ? currentUrl : pendingUrl;
    content.reset();
    client = std::move(itsClient);
    renderer = std::move(itsRenderer);
    loadUrl(url);
}

void CefComponent::componentPeerChanged() {
    // loadUrl clears pendingUrl while it runs, so it gets a copy rather than a reference to that
    // member.
    if (!pendingUrl.empty() && getPeer())
        loadUrl(std::string(pendingUrl));
}

void CefComponent::setRenderOffscreen(bool on) {
    offscreen = on;
    // Offscreen, loading doesn't depend on a window, so there is nothing to watch for.
    watcher = on ? nullptr : std::make_unique<CefComponentMovementWatcher>(*this);
    const std::string url = pendingUrl.empty() ? currentUrl : pendingUrl;
    if (url.empty())
        return;
    // Without content, loadUrl decides anew: an address that waited for a window is loaded now if
    // offscreen was turned on.
    content.reset();
    loadUrl(url);
}

void* CefComponent::getPatcherview() {
    const auto* const canvas = findParentComponentOfClass<PatcherComponent>();
    return canvas ? canvas->getView() : nullptr;
}

// --- What shows the picture

CefComponentOffscreen::CefComponentOffscreen(std::shared_ptr<ZubCefClient> itsClient,
                                             std::shared_ptr<CefJuceImageRenderer> itsRenderer)
    : client(std::move(itsClient)), renderer(std::move(itsRenderer)) {
    setWantsKeyboardFocus(true);
    renderer->AddCefJuceImageRendererListener(this);
    // A question may have been asked before this view existed.
    questionChanged(*renderer);
}

CefComponentOffscreen::~CefComponentOffscreen() {
    // Removed first, so that GetMainComponent no longer returns this component.
    renderer->RemoveCefJuceImageRendererListener(this);
    if (renderer->GetMainComponent()) // another view says now how large the page is
        resized();
}

void CefComponentOffscreen::resized() {
    if (asked)
        asked->setBounds(getLocalBounds());
    if (Page* const page = client->GetBrowser())
        page->WasResized();
}

void CefComponentOffscreen::paint(juce::Graphics& g) {
    // A zoom or another display needn't change this component's own size, so the scale is compared
    // at each painting.
    if (const float scale = renderer->GetScaleFactor(); scale != shownScale) {
        shownScale = scale;
        resized(); // the zoom has changed
    }
    const std::shared_ptr<PagePicture> picture = renderer->picture;
    if (picture) { // until then one sees the patcher, which is no brighter than usual
        std::lock_guard hold(picture->lock);
        const juce::Image& image = picture->image;
        if (image.getWidth() > 0 && image.getHeight() > 0) {
            // One pixel of the picture for each of the display, unless it was made for another
            // size.
            const float width = (float)getWidth(), height = (float)getHeight();
            // With a width of 300 and a scale of 2, 600 pixels are expected. 601 still counts as
            // exact and is drawn at 1/2, without blur from stretching; 640 is stretched by
            // 300/640.
            const auto fits = [&](float size, int pixels) {
                return std::abs(size * shownScale - (float)pixels) < 1.5f;
            };
            const bool exact = fits(width, image.getWidth()) && fits(height, image.getHeight());
            g.drawImageTransformed(
                image, exact ? juce::AffineTransform::scale(1 / shownScale)
                             : juce::AffineTransform::scale(width / (float)image.getWidth(),
                                                            height / (float)image.getHeight()));
        }
    }
    // Also without a picture, so that the page hears of each painting.
    frameSeen();
}

void CefComponentOffscreen::frameSeen() {
    isAwaited = false;
    if (Page* const page = client->GetBrowser())
        page->FrameShown();
}

void CefComponentOffscreen::painted(CefJuceImageRenderer&,
                                    const std::vector<juce::Rectangle<int>>& pixels) {
    // Nothing was painted yet if this is zero.
    const float scale = shownScale > 0 ? shownScale : 1;
    const juce::Rectangle<int> page = renderer->GetViewRect();
    // From pixels to the page's units by the scale, then to this view's size. With a scale of 2, a
    // page 400 wide and a view 200 wide, pixels 100 to 200 become 50 to 100 and then 25 to 50.
    // Rounding outwards keeps the edges from being left out.
    const auto stretch =
        juce::AffineTransform::scale((float)getWidth() / (float)std::max(1, page.getWidth()),
                                     (float)getHeight() / (float)std::max(1, page.getHeight()));
    isAwaited = true;
    // No list of parts means that all may have changed.
    if (pixels.empty())
        repaint();
    for (const juce::Rectangle<int>& each : pixels)
        repaint((each.toFloat() / scale).transformedBy(stretch).getSmallestIntegerContainer());
    // Several pictures that come before the message is handled lead to one painting.
    triggerAsyncUpdate();
}

// By itself a window is painted every 32 ms: half of the page's pictures would be lost, and clicks
// would show late.
void CefComponentOffscreen::handleAsyncUpdate() {
    // If this paints the component, paint calls frameSeen and clears isAwaited, so that the page
    // isn't told twice.
    if (juce::ComponentPeer* const peer = getPeer())
        peer->performAnyPendingRepaintsNow();
    // Nothing is painted when only a part changed that is cut off or covered.
    if (isAwaited && isShowing() && !visible_part(*this).isEmpty())
        frameSeen();
}

void CefComponentOffscreen::cursorChanged(CefJuceImageRenderer&, const juce::MouseCursor& cursor) {
    setMouseCursor(cursor);
}

void CefComponentOffscreen::questionChanged(CefJuceImageRenderer& shown) {
    // Asked before the question's component is removed, as the focus may be inside it and would be
    // gone afterwards.
    const bool focused = hasKeyboardFocus(true);
    if (!shown.question) {
        asked.reset();
        if (focused)
            grabKeyboardFocus();
        return;
    }
    if (!asked) {
        // The weak pointer keeps a question from holding the renderer. answer clears the question,
        // which destroys this component while its callback still runs, so nothing of either may be
        // used after that call. The locked pointer keeps the renderer until then.
        asked = std::make_unique<PageQuestionComponent>(
            [weak = std::weak_ptr(renderer)](bool success, const std::string& typed) {
                if (const auto asking = weak.lock())
                    asking->answer(success, typed);
            });
        addAndMakeVisible(*asked);
        asked->setBounds(getLocalBounds());
    }
    // A component that is already there is used again for the next question.
    asked->ask(*shown.question);
    if (focused) // or somebody types elsewhere
        asked->takeKeys();
}

// --- The mouse

// The page is as large as the first view shows it. Another one may stretch it: a box has a size of
// its own in the presentation.
juce::Point<int> CefComponentOffscreen::inPage(int x, int y) const {
    const juce::Rectangle<int> page = renderer->GetViewRect();
    // Multiplied before dividing, to lose nothing to whole numbers: 50 in a view 200 wide, on a
    // page 400 wide, is 50 * 400 / 200 = 100. A view without width divides by 1.
    return {x * page.getWidth() / std::max(1, getWidth()),
            y * page.getHeight() / std::max(1, getHeight())};
}

void CefComponentOffscreen::mouseMove(const juce::MouseEvent& event) {
    const juce::Point<int> at = inPage(event.x, event.y);
    if (Page* const page = client->GetBrowser())
        page->SendMouseMoveEvent(at.x, at.y, modifiers_from_juce(event.mods), false);
}

void CefComponentOffscreen::mouseExit(const juce::MouseEvent& event) {
    // The last argument says that the mouse has left, so the position has no meaning.
    if (Page* const page = client->GetBrowser())
        page->SendMouseMoveEvent(0, 0, modifiers_from_juce(event.mods), true);
}

constexpr Modifier s_buttons[] = {LEFT_BUTTON, MIDDLE_BUTTON, RIGHT_BUTTON};

void CefComponentOffscreen::mouseDown(const juce::MouseEvent& event) {
    const int modifiers = modifiers_from_juce(event.mods);
    const juce::Point<int> at = inPage(event.x, event.y);
    // Only buttons that the page doesn't know as pressed are sent. If the right one follows while
    // the left is held, both are in the modifiers but only the right one is reported.
    for (const Modifier button : s_buttons)
        if (Page* const page = client->GetBrowser(); page && modifiers & ~pressed & button) {
            pressed |= button;
            page->SendMouseClickEvent(at.x, at.y, modifiers, button, false,
                                      event.getNumberOfClicks());
        }
}

void CefComponentOffscreen::mouseUp(const juce::MouseEvent& event) {
    // The framework still lists the buttons that are being released, so they are taken out.
    const int keys = modifiers_from_juce(event.mods.withoutMouseButtons());
    const juce::Point<int> at = inPage(event.x, event.y);
    // Each button that was reported as down is reported as up, once, wherever the mouse is now.
    for (const Modifier button : s_buttons)
        if (Page* const page = client->GetBrowser(); page && pressed & button) {
            pressed &= ~button;
            page->SendMouseClickEvent(at.x, at.y, keys, button, true, event.getNumberOfClicks());
        }
}

void CefComponentOffscreen::mouseWheelMove(const juce::MouseEvent& event,
                                           const juce::MouseWheelDetails& wheel) {
    constexpr float clicks = 256 / 50.0f; // in one unit of the framework
    constexpr float distance = 53;        // that a click scrolls in browsers
    // One unit is 5.12 * 53 = 271.36 pixels. A delta of 0.01 gives 2.71: 2 are sent and 0.71 is
    // kept, so the next one makes 3.42 and sends 3. Slow scrolling would otherwise lose its
    // fractions.
    wheelRest += juce::Point(wheel.deltaX, wheel.deltaY) * clicks * distance;
    const juce::Point<int> whole((int)wheelRest.x, (int)wheelRest.y);
    wheelRest -= whole.toFloat();
    const juce::Point<int> at = inPage(event.x, event.y);
    if (Page* const page = client->GetBrowser(); page && !whole.isOrigin())
        page->SendMouseWheelEvent(at.x, at.y, modifiers_from_juce(event.mods), whole.x, whole.y);
}

// --- The keyboard

bool CefComponentOffscreen::keyPressed(const juce::KeyPress& key) {
    // The key is on its way back from the page through keyUnused; taking it again would send it in
    // a circle.
    if (handsOn)
        return false;
    ++g_keyspressed;
    if (key.getModifiers().isCommandDown())
        return false; // for the menus
    Page* const page = client->GetBrowser();
    // Without a page the key is still used up, and doesn't reach the patcher.
    if (!page)
        return true;
    const auto held = std::find_if(heldKeys.begin(), heldKeys.end(), [&](const auto& each) {
        return each.getKeyCode() == key.getKeyCode();
    });
    // A key that repeats is listed once, so that one release is sent for it.
    if (held == heldKeys.end())
        heldKeys.push_back(key);
    // The page returns unused keys by name only. The newest press under a name replaces the older
    // one, with its modifiers.
    sentKeys.insert_or_assign(page_key(key).key, key);
    page->SendKeyEvent(KeyEvent::down, key);
    page->SendKeyEvent(KeyEvent::character, key);
    return true;
}

// It takes the way that it would have taken without the page, to mapped controls and shortcuts.
bool CefComponentOffscreen::keyUnused(const std::string& name) {
    // Only the view that has the focus itself answers; from the others the renderer goes on to the
    // next.
    juce::ComponentPeer* const peer = hasKeyboardFocus(false) ? getPeer() : nullptr;
    if (!peer)
        return false;
    const auto sent = sentKeys.find(name);
    // This view is the right one even if it never sent such a key, so the search ends here.
    if (sent == sentKeys.end())
        return true;
    const juce::KeyPress key = sent->second;
    // A shortcut may close this view while the key is handled. After that no member may be
    // touched, not even to reset handsOn.
    const SafePointer<CefComponentOffscreen> self(this);
    handsOn = true;
    peer->handleKeyPress(key);
    if (!self)
        return true;
    handsOn = false;
    if (getPeer() == peer && !juce::KeyPress::isKeyCurrentlyDown(key.getKeyCode()))
        peer->handleKeyUpOrDown(false); // it was let go before the page had answered
    return true;
}

bool CefComponentOffscreen::keyStateChanged(bool) {
    // The framework doesn't say which key changed, so each held one is checked, and those that are
    // up are reported and forgotten.
    std::erase_if(heldKeys, [this](const juce::KeyPress& each) {
        if (juce::KeyPress::isKeyCurrentlyDown(each.getKeyCode()))
            return false;
        if (Page* const page = client->GetBrowser())
            page->SendKeyEvent(KeyEvent::up, each);
        return true;
    });
    // Others may want to know of the change too.
    return false;
}

void CefComponentOffscreen::releaseKeys() {
    // The list is emptied before anything is sent, so a later keyStateChanged can't release the
    // same keys again.
    for (const juce::KeyPress& each : std::exchange(heldKeys, {}))
        if (Page* const page = client->GetBrowser())
            page->SendKeyEvent(KeyEvent::up, each);
}

void CefComponentOffscreen::focusGained(FocusChangeType) {
    if (Page* const page = client->GetBrowser())
        page->SendFocusEvent(true);
    // Also when there is no page yet.
    client->OnGotFocus();
}

void CefComponentOffscreen::focusLost(FocusChangeType) {
    // Before the page loses the focus, and because releases that happen elsewhere aren't reported
    // here: the page would take the keys for held.
    releaseKeys();
    if (Page* const page = client->GetBrowser())
        page->SendFocusEvent(false);
}

// --- Files

static std::vector<std::string> paths_of(const juce::StringArray& files) {
    std::vector<std::string> paths;
    for (const juce::String& each : files)
        paths.push_back(each.toStdString());
    return paths;
}

void CefComponentOffscreen::fileDragEnter(const juce::StringArray& files, int x, int y) {
    // The client gets the paths before the page sees the drag begin, and also if there is no page.
    client->OnDragEnter(paths_of(files));
    const juce::Point<int> at = inPage(x, y);
    if (Page* const page = client->GetBrowser())
        page->SendDragEvent(DragEvent::enter, at.x, at.y, paths_of(files));
}

void CefComponentOffscreen::fileDragMove(const juce::StringArray& files, int x, int y) {
    const juce::Point<int> at = inPage(x, y);
    if (Page* const page = client->GetBrowser())
        page->SendDragEvent(DragEvent::over, at.x, at.y, paths_of(files));
}

void CefComponentOffscreen::fileDragExit(const juce::StringArray& files) {
    // Nothing is dropped, so the position is just zero.
    if (Page* const page = client->GetBrowser())
        page->SendDragEvent(DragEvent::leave, 0, 0, paths_of(files));
}

void CefComponentOffscreen::filesDropped(const juce::StringArray& files, int x, int y) {
    // In the page's own units, as for the mouse, so that a stretched view drops at the right
    // element.
    const juce::Point<int> at = inPage(x, y);
    if (Page* const page = client->GetBrowser())
        page->SendDragEvent(DragEvent::drop, at.x, at.y, paths_of(files));
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

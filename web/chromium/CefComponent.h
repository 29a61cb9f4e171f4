// A page on the screen. Each view that shows a box has a component; all of them share the box's
// page and its picture.
//
// Main thread.
#pragma once

#include "web/chromium/PageQuestionComponent.h"
#include "web/chromium/ZubCefClient.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <map>
#include <optional>

namespace chromium {

class CefJuceImageRenderer;

class CefJuceImageRendererListener {
public:
    virtual ~CefJuceImageRendererListener() = default;
    virtual void painted(CefJuceImageRenderer& renderer,
                         const std::vector<juce::Rectangle<int>>& pixels) = 0;
    virtual void cursorChanged(CefJuceImageRenderer& renderer, const juce::MouseCursor& cursor) = 0;
    virtual void questionChanged(CefJuceImageRenderer& renderer) = 0;
    // True for the one that has the keys; it may be gone then, with the renderer.
    virtual bool keyUnused(const std::string& name) = 0;
};

// Keeps the picture of a page for the components that show it. The first one says how large it is.
class CefJuceImageRenderer : public RenderHandler {
public:
    void AddCefJuceImageRendererListener(CefJuceImageRendererListener* listener);
    void RemoveCefJuceImageRendererListener(CefJuceImageRendererListener* listener);
    juce::Component* GetMainComponent() const; // or null

    juce::Rectangle<int> GetViewRect() override;
    float GetScaleFactor() override;
    void OnPaint(const std::shared_ptr<PagePicture>& newPicture,
                 const std::vector<juce::Rectangle<int>>& changed) override;
    void OnCursorChange(const juce::MouseCursor& cursor) override;
    void OnKeyUnused(const std::string& name) override;
    void OnQuestion(const PageQuestion* asked) override;
    void answer(bool success, const std::string& typed); // the question, if it is still open

    bool isUnread = true;                 // no view has loaded the page's address yet
    std::shared_ptr<PagePicture> picture; // null before the first one
    std::optional<PageQuestion> question; // that the page waits for

private:
    std::vector<CefJuceImageRendererListener*> listeners;
};

class CefComponent : public juce::Component {
public:
    CefComponent(std::shared_ptr<ZubCefClient> itsClient,
                 std::shared_ptr<CefJuceImageRenderer> itsRenderer);
    ~CefComponent() override;

    void loadUrl(const std::string& url); // unless another view has done so
    // From now on it shows this page, which is there already.
    void take(std::shared_ptr<ZubCefClient> itsClient,
              std::shared_ptr<CefJuceImageRenderer> itsRenderer);
    // Off: as a page in a window of its own, which begins to load when it is first on the screen.
    // Asks again for what it showed.
    void setRenderOffscreen(bool on);
    void* getPatcherview(); // that shows it, or null
    ZubCefClient& getClient() { return *client; }

    void moved() override {}
    void resized() override;
    void componentPeerChanged();

private:
    class CefComponentMovementWatcher;

    std::shared_ptr<ZubCefClient> client;
    std::shared_ptr<CefJuceImageRenderer> renderer;
    std::unique_ptr<juce::Component> content;
    std::unique_ptr<CefComponentMovementWatcher> watcher;
    std::string pendingUrl; // until it is on the screen
    std::string currentUrl;
    bool offscreen = true;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CefComponent)
};

// Shows the picture and hands mouse, keys and dropped files to the page.
class CefComponentOffscreen : public juce::Component,
                              public juce::FileDragAndDropTarget,
                              public CefJuceImageRendererListener,
                              private juce::AsyncUpdater {
public:
    CefComponentOffscreen(std::shared_ptr<ZubCefClient> itsClient,
                          std::shared_ptr<CefJuceImageRenderer> itsRenderer);
    ~CefComponentOffscreen() override;

    void paint(juce::Graphics& g) override;
    void resized() override;

    void mouseMove(const juce::MouseEvent& event) override;
    void mouseEnter(const juce::MouseEvent& event) override { mouseMove(event); }
    void mouseDrag(const juce::MouseEvent& event) override { mouseMove(event); }
    void mouseExit(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseUp(const juce::MouseEvent& event) override;
    void mouseWheelMove(const juce::MouseEvent& event,
                        const juce::MouseWheelDetails& wheel) override;
    bool keyPressed(const juce::KeyPress& key) override;
    bool keyStateChanged(bool isKeyDown) override;
    void focusGained(FocusChangeType cause) override;
    void focusLost(FocusChangeType cause) override;

    bool isInterestedInFileDrag(const juce::StringArray&) override { return true; }
    void fileDragEnter(const juce::StringArray& files, int x, int y) override;
    void fileDragMove(const juce::StringArray& files, int x, int y) override;
    void fileDragExit(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int x, int y) override;

    void painted(CefJuceImageRenderer& shown,
                 const std::vector<juce::Rectangle<int>>& pixels) override;
    void cursorChanged(CefJuceImageRenderer& shown, const juce::MouseCursor& cursor) override;
    bool keyUnused(const std::string& name) override;
    void questionChanged(CefJuceImageRenderer& shown) override;

private:
    juce::Point<int> inPage(int x, int y) const;
    void releaseKeys();
    void handleAsyncUpdate() override;
    void frameSeen();

    const std::shared_ptr<ZubCefClient> client;
    const std::shared_ptr<CefJuceImageRenderer> renderer;
    float shownScale = 0;
    bool isAwaited = false; // by the page, until its last picture was seen
    int pressed = 0;        // buttons that the page knows as held
    std::vector<juce::KeyPress> heldKeys;
    std::map<std::string, juce::KeyPress> sentKeys; // by the names that the page has for them
    bool handsOn = false;                           // a key that the page has no use for
    juce::Point<float> wheelRest;                   // that makes no whole unit yet
    std::unique_ptr<PageQuestionComponent> asked;   // null: the page asks nothing

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CefComponentOffscreen)
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

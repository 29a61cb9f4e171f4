// A page of Debian's Chromium: a target of the engine, with a session for its main frame and one
// for each inner frame that has a process of its own.
#pragma once

#include "web/chromium/ChromiumEngine.h"
#include "web/schemes.h"

#include <map>
#include <set>

namespace chromium {

// A picture that the engine sent as text. Any thread may make one.
struct ScreencastFrame {
    explicit ScreencastFrame(const std::string& message);

    juce::Image image; // null when it can't be read
    std::string session;
    int number = 0; // to be acknowledged
};

class ChromiumPage : public Page,
                     public std::enable_shared_from_this<ChromiumPage>,
                     private juce::Timer {
public:
    ChromiumPage(ChromiumEngine& itsEngine, std::weak_ptr<PageEvents> listener, bool isTransparent);
    ~ChromiumPage() override;

    void Close() override;
    void LoadURL(const std::string& url) override;
    void GoBack() override { goInHistory(-1); }
    void GoForward() override { goInHistory(1); }
    void Reload() override;
    bool CanGoBack() override { return place > 0; }
    bool CanGoForward() override { return place + 1 < entries; }
    void Find(const std::string& text, bool forward, bool matchCase, bool findNext) override;
    void StopFinding() override;
    void Edit(EditCommand command, const std::string& pasted) override;
    void ExecuteJavaScript(const std::string& script) override;
    void SendProcessMessages(const std::vector<ProcessMessage>& messages) override;
    void WasResized() override;
    void FrameShown() override;
    void SendFocusEvent(bool focused) override;
    void SendMouseMoveEvent(int x, int y, int modifiers, bool leaves) override;
    void SendMouseClickEvent(int x, int y, int modifiers, Modifier button, bool up,
                             int clickCount) override;
    void SendMouseWheelEvent(int x, int y, int modifiers, int deltaX, int deltaY) override;
    void SendKeyEvent(KeyEvent event, const juce::KeyPress& key) override;
    void SendDragEvent(DragEvent event, int x, int y,
                       const std::vector<std::string>& files) override;

    // --- For the engine

    const std::string& target() const { return targetId; }
    void opened(const std::string& target, const std::string& session, int itsWindow);
    void received(const std::string& session, const std::string& method, const Value& event);
    void screencastFrame(const ScreencastFrame& frame);
    void terminated(Termination how);
    void engineEnded();

private:
    struct Frame {
        std::string session;
        int id; // of the script context in its session
    };

    template <class Function> void tell(const Function& report) {
        const auto listener = closed ? nullptr : events.lock();
        if (listener)
            report(*listener);
    }
    void call(std::string_view method, const Value& arguments = {},
              ChromiumEngine::Answer answer = {}) {
        if (!mainSession.empty())
            engine.call(mainSession, method, arguments, std::move(answer));
    }
    void evaluate(const std::string& script);
    void prepare(const std::string& session);
    void abandonTarget();
    void leave();
    void navigate(const std::string& url);
    void goInHistory(int distance);
    void readHistory();
    void sendMove();
    void castAnew(int patience = 10); // seconds until it stays as it is
    void drawAnew(int patience);
    void awaitBareWindow(int patience = 10); // seconds after which it is shown all the same
    void watchWindow();
    void windowDrawn(const std::vector<juce::Rectangle<int>>& changed, juce::Rectangle<int> whole);
    void schemeRequested(const std::string& url, Author from);
    void refuseWindow(const std::string& url);
    void releaseContexts(const std::string& session, int id);
    ChromiumEngine::Answer signOfLife();
    void listen();
    void timerCallback() override;

    // Events of a session.
    void frameAttached(const std::string& session, const Value& event);
    void frameDetached(const std::string& session, const Value& event);
    void contextCreated(const std::string& session, const Value& event);
    void contextDestroyed(const std::string& session, const Value& event);
    void contextsCleared(const std::string& session, const Value& event);
    void bindingCalled(const std::string& session, const Value& event);
    void requestSent(const std::string& session, const Value& event);
    void responseReceived(const std::string& session, const Value& event);
    void loadingStarted(const std::string& session, const Value& event);
    void loadingStopped(const std::string& session, const Value& event);
    void frameNavigated(const std::string& session, const Value& event);
    void navigatedWithin(const std::string& session, const Value& event);
    void crashed(const std::string& session, const Value& event);
    void vanished(const std::string& session, const Value& event);
    void windowAsked(const std::string& session, const Value& event);
    void navigationAsked(const std::string& session, const Value& event);
    void downloadRefused(const std::string& session, const Value& event);
    void signInAsked(const std::string& session, const Value& event);
    void dialogOpened(const std::string& session, const Value& event);
    void dialogClosed(const std::string& session, const Value& event);
    void fileChooserOpened(const std::string& session, const Value& event);

    ChromiumEngine& engine;
    const std::weak_ptr<PageEvents> events;
    const bool transparent;
    bool closed = false;

    std::string targetId, mainSession; // empty until there is a target
    std::set<std::string> frameSessions;
    bool opening = false;
    bool ready = false;   // the target can load addresses
    bool begun = false;   // it has loaded one
    bool retried = false; // its first engine ended before it was there
    std::string wanted;   // the address that was asked for last
    bool leaving = false; // for another page that was asked for, whatever this one does

    std::map<Context, Frame> contexts;
    Context lastContext = main_context;
    std::map<std::string, int> statuses; // of answers to documents, by frame
    // Frames whose new document loads. A page that only changes its address "loads", too.
    std::set<std::string> arriving;
    Author author = Author::file; // of all frames since the last main document
    std::string address;          // of the main frame
    int entries = 0, place = 0;   // in its history
    bool loading = false;

    int window = 0;    // that it draws into; 0: its pictures come as texts
    bool bare = false; // it shows nothing but the page
    juce::Rectangle<int> view;
    float scale = 0;
    bool focus = false;
    std::shared_ptr<PagePicture> picture = std::make_shared<PagePicture>();
    juce::Rectangle<int> cast; // of the window, when its pictures were last asked for
    struct SizeCheck : juce::Timer { // some time after pictures in another size were asked for
        explicit SizeCheck(ChromiumPage& itsPage) : page(itsPage) {}
        void timerCallback() override {
            stopTimer();
            page.drawAnew(patience);
        }
        ChromiumPage& page;
        int patience = 0;
    } sizeCheck{*this};
    int castNumber = 0;   // of the latest, to acknowledge its frames
    int unseenFrames = 0; // that were not acknowledged, because nobody saw them

    Value move;                // of the mouse, that waits for the last one to be handled
    bool moving = false;       // the page handles one
    int openDialogs = 0;       // while there is one, the page can't answer
    std::string dialogSession; // of the last one
    bool listening = false;    // for a sign of life
    bool unsure = false;       // something was asked of the page since the last sign
    bool unresponsive = false;
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

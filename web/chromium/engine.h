// The engine that shows web pages, and the pages it shows.
//
// One process for the whole program, started with the first page and driven from outside. Nothing
// here waits for its answers: they come as calls of PageEvents. Main thread, but for PagePicture.
#pragma once

#include "web/chromium/value.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace chromium {

// What a page looks like: blue first in each pixel, alpha multiplied in. The engine's own thread
// changes it, so hold the lock while reading.
struct PagePicture {
    std::mutex lock; // guards the image and its pixels
    juce::Image image;
};

// What is held during an event of the mouse or the keyboard.
enum Modifier {
    CAPSLOCK_ON = 1,
    SHIFT_DOWN = 2,
    CONTROL_DOWN = 4,
    ALT_DOWN = 8,
    LEFT_BUTTON = 16,
    MIDDLE_BUTTON = 32,
    RIGHT_BUTTON = 64,
    COMMAND_DOWN = 128,
};

enum class EditCommand { cut, copy, paste, remove, undo, redo, selectAll };

enum class KeyEvent { down, character, up };

enum class DragEvent { enter, over, leave, drop };

enum class DialogType { alert, confirm, prompt, leave };

// What a page asks the user. It waits until it is answered, which may be later than it lives.
struct PageQuestion {
    DialogType type;
    std::string address; // of the page, or of the frame in it, that asks
    std::string text, proposed;
    std::function<void(bool success, const std::string& typed)> answer;
};

// How a page's process ended.
enum class Termination { abnormal, killed, crashed, outOfMemory, unresponsive };

// One script context of a page: a frame, until it shows another document.
using Context = long;
constexpr Context all_contexts = -1;
constexpr Context main_context = 0; // of the main frame, whatever it shows

// What the page's half of the interface calls by this name. Dropped when that isn't there.
struct ProcessMessage {
    Context context;
    std::string name;
    List arguments;
};

// What the engine reports. Any of these may close the page, or free whoever listens.
class PageEvents {
public:
    virtual ~PageEvents() = default;

    // Of any frame, as the next two.
    virtual void OnAddressChange(const std::string& url, bool isMain) = 0;
    virtual void OnLoadStart() = 0;
    virtual void OnLoadEnd(int httpStatus) = 0;
    virtual void OnTitleChange(const std::string& title) = 0;
    virtual void OnLoadingStateChange(bool isLoading, bool canGoBack, bool canGoForward) = 0;
    virtual void OnRenderProcessTerminated(Termination how) = 0; // the next load begins anew
    virtual void OnBeforePopup(const std::string& url) = 0;      // of a window that will not open

    virtual void OnJSDialog(const PageQuestion& question) = 0;
    virtual void OnJSDialogClosed() = 0;                 // answered, or gone with its page
    virtual void OnDownload(const std::string& url) = 0; // that was refused
    // System paths; none when the user cancelled.
    virtual void OnFileDialog(bool several,
                              std::function<void(const std::vector<std::string>&)> answer) = 0;

    // A link or request in one of the program's own schemes. The page stays where it is.
    virtual void OnCustomScheme(const std::string& url, bool allowed) = 0;
    virtual void OnProcessMessageReceived(Context context, const std::string& name,
                                          const List& arguments) = 0;
    virtual void OnContextReleased(Context context) = 0;
    virtual void OnCopy(const std::string& text) = 0;      // something was copied or cut
    virtual void OnKeyUnused(const std::string& name) = 0; // as page_key calls it

    // The view that the page fills, in its own units, and how many pixels one of these has.
    virtual juce::Rectangle<int> GetViewRect() = 0;
    virtual float GetScaleFactor() = 0;
    // A new picture, or rectangles of it, in pixels. Call FrameShown once they were seen.
    virtual void OnPaint(const std::shared_ptr<PagePicture>& picture,
                         const std::vector<juce::Rectangle<int>>& changed) = 0;
    virtual void OnCursorChange(const juce::MouseCursor& cursor) = 0;
};

// Closed for good with the last reference, or by Close. It does nothing once it is closed.
class Page {
public:
    virtual ~Page() = default;

    virtual void Close() = 0; // at once, without asking the page; nothing is reported any more

    virtual void LoadURL(const std::string& url) = 0;
    virtual void GoBack() = 0;
    virtual void GoForward() = 0;
    virtual void Reload() = 0;
    virtual bool CanGoBack() = 0; // as last reported, as the next one
    virtual bool CanGoForward() = 0;

    virtual void Find(const std::string& text, bool forward, bool matchCase, bool findNext) = 0;
    virtual void StopFinding() = 0; // and deselects what was found
    virtual void Edit(EditCommand command, const std::string& pasted = {}) = 0;
    virtual void ExecuteJavaScript(const std::string& script) = 0; // in the main frame

    // Several at once are cheaper, and arrive in this order.
    virtual void SendProcessMessages(const std::vector<ProcessMessage>& messages) = 0;
    void SendProcessMessage(Context context, const std::string& name, List arguments) {
        SendProcessMessages({{context, name, std::move(arguments)}});
    }

    virtual void WasResized() = 0; // asks for the view and the scale again
    virtual void FrameShown() = 0; // without it, the page draws no further
    virtual void SendFocusEvent(bool focused) = 0;
    virtual void SendMouseMoveEvent(int x, int y, int modifiers, bool leaves) = 0;
    virtual void SendMouseClickEvent(int x, int y, int modifiers, Modifier button, bool up,
                                     int clickCount) = 0;
    // As far as the contents move, in the page's units.
    virtual void SendMouseWheelEvent(int x, int y, int modifiers, int deltaX, int deltaY) = 0;
    virtual void SendKeyEvent(KeyEvent event, const juce::KeyPress& key) = 0;
    virtual void SendDragEvent(DragEvent event, int x, int y,
                               const std::vector<std::string>& files) = 0;
};

struct PageSettings {
    std::string url;
    bool transparent = false; // or white, where the page paints nothing
};

class Engine {
public:
    virtual ~Engine() = default; // ends the process
    virtual std::shared_ptr<Page> CreateBrowser(std::weak_ptr<PageEvents> events,
                                                const PageSettings& settings) = 0;
};

// Whoever is asked for pages: the program's engine, or what a test puts in its place.
Engine* engine(); // null when it isn't available or was shut down
void set_engine(std::unique_ptr<Engine> engine);

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

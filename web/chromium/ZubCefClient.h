// What a box, or any other object with pages, has of the engine: its page, which is made with the
// first address, and the messages that the object gets about it.
//
// Main thread. The object is the delegate: it detaches before it goes, and may do so in any message
// that it gets from here.
#pragma once

#include "web/chromium/ZubCefJSBindings.h"
#include "web/chromium/engine.h"
#include "zub/base.h"

namespace chromium {

// Who shows the pictures of a page.
class RenderHandler {
public:
    virtual ~RenderHandler() = default;
    virtual juce::Rectangle<int> GetViewRect() = 0;
    virtual float GetScaleFactor() = 0; // pixels of the display in one unit of the view
    virtual void OnPaint(const std::shared_ptr<PagePicture>& picture,
                         const std::vector<juce::Rectangle<int>>& changed) = 0;
    virtual void OnCursorChange(const juce::MouseCursor& cursor) = 0;
    virtual void OnKeyUnused(const std::string&) {}
    // What the page asks, until it is answered, here or elsewhere; null: nothing more.
    virtual void OnQuestion(const PageQuestion* question) = 0;
};

class ZubCefClient : public PageEvents, public std::enable_shared_from_this<ZubCefClient> {
public:
    ZubCefClient(std::shared_ptr<RenderHandler> handler, object* itsDelegate)
        : renderHandler(std::move(handler)), delegate(itsDelegate), bindings(this) {}
    ~ZubCefClient() override { CloseBrowser(); }

    void DetachDelegate() { delegate = nullptr; }
    void SetDelegate(object* next) { delegate = next; }    // the page goes on in another one
    object* GetClientDelegate() const { return delegate; } // or null
    Page* GetBrowser() const { return browser.get(); }     // null before the first address

    void LoadUrl(const std::string& url); // after the caller has returned
    void DoLoadUrl(const std::string& url);
    void CloseBrowser(); // at once, without asking it

    // Nothing, or false, without a browser.
    void GoBack();
    void GoForward();
    void Reload();
    bool CanGoBack() const { return browser && browser->CanGoBack(); }
    bool CanGoForward() const { return browser && browser->CanGoForward(); }
    void Find(const std::string& text, bool forward, bool matchCase, bool findNext);
    void StopFinding();
    void Cut() { Edit(EditCommand::cut); }
    void Copy() { Edit(EditCommand::copy); }
    void Paste() { Edit(EditCommand::paste); }
    void Delete() { Edit(EditCommand::remove); }
    void Undo() { Edit(EditCommand::undo); }
    void Redo() { Edit(EditCommand::redo); }
    void SelectAll() { Edit(EditCommand::selectAll); }

    void OnAnything(symbol* selector, long count, const atom* atoms) {
        bindings.OnAnything(selector, count, atoms);
    }
    void NotifyColorThemeChanged() { bindings.NotifyColorThemeChanged(); }
    // Calls a function of the page. Its result goes to the owner of the box, with the number.
    void SendMessage(long id, const char* name, long count, const atom* atoms);

    // Runs `choose`, which shows a file dialog and answers false when the user cancelled. A page
    // has one at a time, none over a menu or another dialog, and after a cancelled one none until
    // the user clicks or presses a key.
    void ChooseFiles(const std::function<bool()>& choose);

    static long CountGestures(); // clicks and keys of the user, in all windows

    // The files that were dragged over the page last, as JSON. System paths.
    void OnDragEnter(const std::vector<std::string>& files);
    std::string draggedFiles;

    // --- From the engine
    void OnAddressChange(const std::string& url, bool isMain) override;
    void OnLoadStart() override;
    void OnLoadEnd(int httpStatus) override;
    void OnTitleChange(const std::string& title) override;
    void OnLoadingStateChange(bool isLoading, bool canGoBack, bool canGoForward) override;
    void OnRenderProcessTerminated(Termination how) override;
    void OnBeforePopup(const std::string& url) override;
    void OnJSDialog(const PageQuestion& question) override { renderHandler->OnQuestion(&question); }
    void OnJSDialogClosed() override { renderHandler->OnQuestion(nullptr); }
    void OnDownload(const std::string& url) override;
    void OnFileDialog(bool several,
                      std::function<void(const std::vector<std::string>&)> answer) override;
    void OnCustomScheme(const std::string& url, bool allowed) override;
    void OnProcessMessageReceived(Context context, const std::string& name,
                                  const List& arguments) override;
    void OnContextReleased(Context context) override { bindings.OnContextReleased(context); }
    void OnCopy(const std::string& text) override;
    juce::Rectangle<int> GetViewRect() override { return renderHandler->GetViewRect(); }
    float GetScaleFactor() override { return renderHandler->GetScaleFactor(); }
    void OnPaint(const std::shared_ptr<PagePicture>& picture,
                 const std::vector<juce::Rectangle<int>>& changed) override {
        renderHandler->OnPaint(picture, changed);
    }
    void OnCursorChange(const juce::MouseCursor& cursor) override {
        renderHandler->OnCursorChange(cursor);
    }
    void OnKeyUnused(const std::string& name) override { renderHandler->OnKeyUnused(name); }
    void OnGotFocus();

private:
    void Edit(EditCommand command);
    // To the delegate, if there is one that answers this.
    template <class... Arguments> void tell(const char* message, Arguments... arguments);

    const std::shared_ptr<RenderHandler> renderHandler;
    std::shared_ptr<Page> browser;
    object* delegate;
    std::string awaitedUrl;      // until LoadUrl has done its work
    bool refusalWasTold = false; // pages could fill the console
    bool isChoosing = false;     // there is a file dialog
    long cancelledAfter = -1;    // clicks and keys of the user; -1: no dialog was cancelled
    ZubCefJSBindingsBrowserProcess bindings;

    JUCE_DECLARE_NON_COPYABLE(ZubCefClient)
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Stands between an object of the program, the delegate, and its page in the engine. Calls from
 * the object go on to `browser`, which the first address creates; until then they do nothing.
 * Reports of the engine come back through the On methods: some become messages that `tell` sends
 * to the delegate by name, others go to the bindings, the console, the clipboard or a file dialog.
 * A handler may detach the delegate or let go of this client, so methods that depend on either
 * check it or hold a reference.
 */
#include "web/chromium/ZubCefClient.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/jdialog.h"
#include "view/canvas/keyspressed.h"
#include "web/chromium/filelist.h"
#include "web/chromium/zub_cef_utils.h"
#include "zub/attr.h"
#include "zub/filedialog.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/typedmess.h"

namespace chromium {

// The message is dropped when there is no delegate or it has no method of that name. Arguments
// aren't checked against the handler's parameters, which is why callers cast bool and int to long.
template <class... Arguments> void ZubCefClient::tell(const char* message, Arguments... arguments) {
    if (const method function = delegate ? zgetfn(delegate, gensym(message)) : nullptr)
        function(delegate, arguments...);
}

// --- The browser

void ZubCefClient::LoadUrl(const std::string& url) {
    // Of several in one go, the last one counts.
    if (!std::exchange(awaitedUrl, url).empty())
        return;
    // Only a call that found awaitedUrl empty gets here. LoadUrl with a and then b, before the
    // queue runs, posts one callback, and that loads b. The weak pointer doesn't keep the client
    // alive for it.
    juce::MessageManager::callAsync([weak = weak_from_this()] {
        // The address is taken out before loading starts, so one that is asked for meanwhile gets
        // a callback of its own.
        if (const auto client = weak.lock(); client && client->delegate)
            client->DoLoadUrl(std::exchange(client->awaitedUrl, {}));
    });
}

void ZubCefClient::DoLoadUrl(const std::string& url) {
    main_thread_only();
    if (browser)
        return browser->LoadURL(url);
    constexpr long transparent = 2;
    // Read only when the page is made: a later change of the attribute doesn't reach a page that
    // exists.
    const bool isTransparent =
        delegate && object_attr_getlong(delegate, "rendermode"_sym) == transparent;
    // Without an engine browser stays null, and the next address tries again.
    if (Engine* const makes = engine())
        browser = makes->CreateBrowser(weak_from_this(), {url, isTransparent});
}

void ZubCefClient::CloseBrowser() {
    // Moving empties the member first: whatever calls back while the page closes finds no browser,
    // and a second call does nothing.
    if (const auto closing = std::move(browser))
        closing->Close();
}

void ZubCefClient::GoBack() {
    if (browser)
        browser->GoBack();
}

void ZubCefClient::GoForward() {
    if (browser)
        browser->GoForward();
}

void ZubCefClient::Reload() {
    if (browser)
        browser->Reload();
}

void ZubCefClient::Find(const std::string& text, bool forward, bool matchCase, bool findNext) {
    if (browser)
        browser->Find(text, forward, matchCase, findNext);
}

void ZubCefClient::StopFinding() {
    if (browser)
        browser->StopFinding();
}

void ZubCefClient::Edit(EditCommand command) {
    if (!browser)
        return;
    std::string pasted;
    if (command == EditCommand::paste) {
        // The handle is freed whether or not the clipboard could be read; a failure leaves pasted
        // empty, and then nothing is sent.
        const sysmem_handle text = sysmem_newhandle(0);
        long length = 0;
        if (!systemclip_gettext(&length, text))
            pasted = *text;
        sysmem_freehandle(text);
        if (pasted.empty())
            return;
    }
    browser->Edit(command, pasted);
}

void ZubCefClient::SendMessage(long id, const char* name, long count, const atom* atoms) {
    if (!browser)
        return;
    List arguments = {(int)id, name};
    // The 2 keeps the places 0 and 1 for the number and the name.
    SetListFromAtoms(count, atoms, arguments, 2);
    browser->SendProcessMessage(main_context, "zub_v8_message", arguments);
}

// --- What the delegate hears

void ZubCefClient::OnAddressChange(const std::string& url, bool isMain) {
    tell("onaddresschange", url.c_str(), (long)isMain);
}

void ZubCefClient::OnTitleChange(const std::string& title) {
    tell("ontitlechange", title.c_str());
}

void ZubCefClient::OnLoadStart() {
    tell("onloadstart");
}

void ZubCefClient::OnLoadEnd(int httpStatus) {
    tell("onloadend", (long)httpStatus);
}

void ZubCefClient::OnLoadingStateChange(bool isLoading, bool canGoBack, bool canGoForward) {
    tell("onloadingstatechange", (long)isLoading, (long)canGoBack, (long)canGoForward);
}

void ZubCefClient::OnGotFocus() {
    // The handler may drop the last reference to this client, which has to last until the call
    // returns.
    const auto keep = shared_from_this();
    tell("ongotfocus");
}

void ZubCefClient::OnRenderProcessTerminated(Termination how) {
    // Stays for any value that the switch doesn't name.
    const char* what = "terminated for unknown reason";
    switch (how) {
    case Termination::abnormal:
        what = "terminated abnormally";
        break;
    case Termination::killed:
        what = "was killed";
        break;
    case Termination::crashed:
        what = "crashed";
        break;
    case Termination::outOfMemory:
        what = "ran out of memory";
        break;
    case Termination::unresponsive:
        what = "doesn't answer";
        break;
    }
    object_error(delegate, "Zub CEF Helper %s", what);
}

void ZubCefClient::OnBeforePopup(const std::string& url) {
    cpost("Navigation to popups disabled for now. URL attempted was %s\n", url.c_str());
    // No second window comes: the address replaces the present page, once this report has
    // returned.
    LoadUrl(url);
}

void ZubCefClient::OnCustomScheme(const std::string& url, bool allowed) {
    const size_t colon = url.find(':');
    // At least two characters must follow the colon: "abc:de" passes with the path "de", "abc:d"
    // is ignored.
    if (colon == std::string::npos || url.size() < colon + 3)
        return;
    const std::string scheme = url.substr(0, colon), path = url.substr(colon + 1);
    if (!allowed) {
        if (!std::exchange(refusalWasTold, true))
            object_error(delegate, "a page of another site may not command the program: %s",
                         url.c_str());
        return;
    }
    tell("zuburlcallback", scheme.c_str(), path.c_str());
}

void ZubCefClient::OnProcessMessageReceived(Context context, const std::string& name,
                                            const List& arguments) {
    bindings.OnProcessMessageReceived(context, name, arguments);
}

void ZubCefClient::OnCopy(const std::string& text) {
    systemclip_puttext(text.data(), (long)text.size());
}

void ZubCefClient::OnDownload(const std::string& url) {
    object_error(delegate, "pages can't download anything here: %s", url.c_str());
}

// --- Files that the page asks for. The delegate, and the page, may be gone afterwards

long ZubCefClient::CountGestures() {
    // Callers only compare two of these sums for equality, to learn whether the user did anything
    // in between.
    return juce::Desktop::getInstance().getMouseButtonClickCounter() + g_keyspressed;
}

void ZubCefClient::ChooseFiles(const std::function<bool()>& choose) {
    if (isChoosing || cancelledAfter == CountGestures() ||
        juce::Component::getCurrentlyModalComponent())
        return;
    // The delegate may let go of the client while the dialog is open, and the members are written
    // afterwards.
    const auto keep = shared_from_this();
    isChoosing = true;
    const bool chosen = choose();
    isChoosing = false;
    // Counted after the dialog has closed, so the click that cancelled it is included. If that
    // click makes the count 13, requests are refused while it stays 13 and allowed from 14 on. No
    // count equals -1.
    cancelledAfter = chosen ? -1 : CountGestures();
}

static std::vector<std::string> choose_one() {
    char name[FILE_NAME_SIZE] = "", path[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // A nonzero result of either call gives an empty list, which OnFileDialog takes for a
    // cancelled dialog.
    if (open_dialog(name, &folder, &type, nullptr, 0) ||
        path_toabsolutesystempath(folder, name, path))
        return {};
    return {path};
}

static std::vector<std::string> choose_several() {
    std::vector<std::string> files;
    char path[PATH_NAME_SIZE];
    _linklist* chosen = nullptr;
    jdialog_open_dialog_multi(&chosen, 0, nullptr, -1);
    // chosen is still null if the dialog set no list. Files without a system path are skipped.
    for (long i = 0; chosen && i < linklist_getsize(chosen); ++i) {
        const auto* const file = (const chosenfile*)linklist_getindex(chosen, i);
        if (!path_toabsolutesystempath(file->path, file->name, path))
            files.push_back(path);
    }
    object_free(chosen);
    return files;
}

void ZubCefClient::OnFileDialog(bool several,
                                std::function<void(const std::vector<std::string>&)> answer) {
    std::vector<std::string> files;
    ChooseFiles([&] {
        files = several ? choose_several() : choose_one();
        return !files.empty();
    });
    // Also reached when ChooseFiles refused to show a dialog: the page then gets an empty list
    // instead of waiting for an answer.
    answer(files);
}

// --- Files that are dragged over the page

void ZubCefClient::OnDragEnter(const std::vector<std::string>& files) {
    if (files.empty())
        return;
    FileList list;
    char pathname[PATH_NAME_SIZE], name[PATH_NAME_SIZE];
    t_pathid folder;
    for (const std::string& each : files)
        if (!path_fromabsolutesystempath(each.c_str(), pathname) &&
            !path_frompathname(pathname, &folder, name))
            list.add(!*name, pathname, ", ", " }");
    // Replaces the earlier list even if no path could be converted; only a drag without files
    // leaves it as it was.
    draggedFiles = list.finish();
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

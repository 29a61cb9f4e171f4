// A page in WebKit. It is shown by a program of its own (viewer/main.cpp), one for all pages, which
// starts with the first and ends with the last.
//
// Main thread. Nothing waits for the page: all that it does is told to the box, one event after the
// other. Each may free the box, its component and this.
#pragma once

#include <functional>
#include <memory>
#include <string>

struct _rudi;
class WebKitViewer;

struct ZubWebCallbacks {
    void (*title)(_rudi* box, const char* title);
    void (*history)(_rudi* box, const char* url);
    void (*resource)(_rudi* box, long started, long finished, long failed);
    void (*error)(_rudi* box, const char* text);   // of a load
    void (*failure)(_rudi* box, const char* what); // of the page itself
    // A link in one of our schemes, and what stands behind the colon. Some pages may not use it.
    void (*zuburl)(_rudi* box, const char* scheme, const char* path, bool isRefused);
    // What the page leaves to the program: X's number of the key, and its modifiers.
    void (*key)(_rudi* box, long key, long modifiers);
};

class ZubWeb {
public:
    // Null when the viewer can't be started. `embed` gets the page's X window once it is there.
    static std::unique_ptr<ZubWeb> create(_rudi* box, const ZubWebCallbacks& callbacks,
                                          std::function<void(unsigned long window)> embed);
    ~ZubWeb();
    bool isAlive() const { return viewer != nullptr; } // or the viewer has ended

    void load(const std::string& url);
    void reload();
    void showOnly(int x, int y, int width, int height); // of the window

    // A new text is searched from the top, or the end, of the page.
    void SearchForward(const std::string& text, bool isNew);
    void SearchBackward(const std::string& text, bool isNew);
    void EndSearch();

    void CopySelected();
    void CutSelected();
    void PasteSelected();
    void SelectAll();
    bool CanCopy() const { return selection & 1; }
    bool CanCut() const { return selection & 2; }
    bool CanPaste() const { return selection & 4; }
    bool CanSelectAll() const { return true; }

private:
    friend class WebKitViewer;
    ZubWeb(_rudi* itsBox, const ZubWebCallbacks& itsCallbacks);
    void tell(const char* command, const std::string& text = {});
    void received(const std::string& event, const char* text);
    void ended();

    _rudi* const box;
    const ZubWebCallbacks& callbacks;
    std::function<void(unsigned long)> embed;
    std::shared_ptr<WebKitViewer> viewer;
    int id = 0;
    int selection = 0; // what can be done with it, as the viewer told last
};

// What is behind the colon of a link, for those who unescape its parts: escaped slashes, percent
// signs and plus signs stay. False when it is no text.
bool unescape_link(const std::string& path, std::string* text);

void webkit_setviewer(const char* program); // in place of the one in the program's bundle

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Carries the commands of each page to a viewer program and the viewer's events back to the page's
 * callbacks, both as text that begins with the page's number. The pages share one viewer, found
 * through a weak pointer, so it lives as long as a page holds it. Events come in through the
 * pipe's callbacks, move to the message thread, are matched to a page by number and end in one
 * callback each. Once the viewer has ended, its pages let go of it and their further commands go
 * nowhere.
 */
#include "web/webkit/ZubWeb.h"

#include "kernel/checks.h"
#include "platform/bundle.h"
#include "web/PipedProgram.h"

#include <juce_events/juce_events.h>

#include <cstdlib>
#include <cstring>
#include <map>

// --- The program that shows the pages

static std::string s_program;

// Counts from the next start of a viewer; one that runs already is kept.
void webkit_setviewer(const char* program) {
    s_program = program;
}

class WebKitViewer : public std::enable_shared_from_this<WebKitViewer> {
public:
    // The one that runs, or a new one. Null when it can't be started.
    static std::shared_ptr<WebKitViewer> get() {
        static std::weak_ptr<WebKitViewer> running;
        std::shared_ptr<WebKitViewer> viewer = running.lock();
        // ended() clears `program` before it tells the pages, so a page made from one of those
        // callbacks gets a new viewer, not the one that is ending.
        if (viewer && viewer->program)
            return viewer;
        // Owned by a shared_ptr before start() runs, since weak_from_this() is empty until then.
        viewer = std::make_shared<WebKitViewer>();
        if (!viewer->start())
            return nullptr;
        running = viewer;
        return viewer;
    }

    int add(ZubWeb* page) {
        // Numbers aren't used twice within a viewer, so an event still queued for a removed page
        // finds nobody.
        pages[++lastId] = page;
        return lastId;
    }
    void remove(int page) { pages.erase(page); }

    void send(const std::string& command) {
        if (program)
            program->send(command);
    }

private:
    bool start() {
        PipedProgram::Start how;
        how.arguments = {s_program.empty() ? bundle_resources(bundle_main()) + "/webkitviewer"
                                           : s_program};
        // Weak, as the viewer owns the program that keeps these callbacks: a shared pointer in
        // them would hold both forever.
        const std::weak_ptr<WebKitViewer> weak = weak_from_this();
        program = PipedProgram::start(
            how,
            [weak](PipedProgram&, std::string_view event) {
                juce::MessageManager::callAsync([weak, event = std::string(event)] {
                    if (const auto viewer = weak.lock())
                        viewer->received(event);
                });
            },
            [weak] {
                juce::MessageManager::callAsync([weak] {
                    if (const auto viewer = weak.lock())
                        viewer->ended();
                });
            });
        return program != nullptr;
    }

    // "VIEW NAME TEXT"
    void received(const std::string& event) {
        // No space gives npos, and npos + 1 is 0, which stands for missing. In "3 title Home" the
        // name begins at 2 and the text at 8, so the event is the 5 characters from 2. An event
        // without text still needs its second space.
        const size_t name = event.find(' ') + 1, text = event.find(' ', name) + 1;
        const auto found = pages.find(atoi(event.c_str()));
        if (name && text && found != pages.end())
            found->second->received(event.substr(name, text - name - 1), event.c_str() + text);
    }

    void ended() {
        program.reset();
        // Each page leaves the map before it is told: its callback may free it or other pages,
        // whose destructors erase from the same map.
        while (!pages.empty())
            pages.extract(pages.begin()).mapped()->ended();
    }

    std::unique_ptr<PipedProgram> program; // null once it has ended
    std::map<int, ZubWeb*> pages;
    int lastId = 0;
};

// --- A page

ZubWeb::ZubWeb(_rudi* itsBox, const ZubWebCallbacks& itsCallbacks)
    : box(itsBox), callbacks(itsCallbacks) {
}

std::unique_ptr<ZubWeb> ZubWeb::create(_rudi* box, const ZubWebCallbacks& callbacks,
                                       std::function<void(unsigned long)> embed) {
    main_thread_only();
    std::unique_ptr<ZubWeb> made(new ZubWeb(box, callbacks));
    made->viewer = WebKitViewer::get();
    if (!made->viewer)
        return nullptr;
    made->embed = std::move(embed);
    made->id = made->viewer->add(made.get());
    made->tell("open");
    return made;
}

ZubWeb::~ZubWeb() {
    if (!viewer)
        return;
    tell("close");
    viewer->remove(id);
}

void ZubWeb::tell(const char* command, const std::string& text) {
    if (viewer)
        viewer->send(std::to_string(id) + " " + command + " " + text);
}

void ZubWeb::load(const std::string& url) {
    tell("load", url);
}

void ZubWeb::reload() {
    tell("reload");
}

void ZubWeb::showOnly(int x, int y, int width, int height) {
    tell("clip", std::to_string(x) + " " + std::to_string(y) + " " + std::to_string(width) + " " +
                     std::to_string(height));
}

void ZubWeb::SearchForward(const std::string& text, bool isNew) {
    tell(isNew ? "find" : "findnext", text);
}

void ZubWeb::SearchBackward(const std::string& text, bool isNew) {
    tell(isNew ? "findlast" : "findprevious", text);
}

void ZubWeb::EndSearch() {
    tell("findend");
}

void ZubWeb::CopySelected() {
    tell("edit", "Copy");
}

void ZubWeb::CutSelected() {
    tell("edit", "Cut");
}

void ZubWeb::PasteSelected() {
    tell("edit", "Paste");
}

void ZubWeb::SelectAll() {
    tell("edit", "SelectAll");
}

// --- What it tells

static long read_number(const char** text) {
    char* end;
    // strtol skips leading spaces and stops behind the digits, so repeated calls walk through "5 3
    // 1". Where no number stands it gives 0 and the place stays.
    const long number = strtol(*text, &end, 10);
    *text = end;
    return number;
}

void ZubWeb::received(const std::string& event, const char* text) {
    if (event == "title")
        return callbacks.title(box, text);
    if (event == "address")
        return callbacks.history(box, text);
    if (event == "error")
        return callbacks.error(box, text);
    if (event == "failure")
        return callbacks.failure(box, text);
    if (event == "resources") {
        // The numbers are read one statement or declarator after the other, because the order in
        // which arguments are evaluated isn't fixed.
        const long started = read_number(&text), finished = read_number(&text);
        return callbacks.resource(box, started, finished, read_number(&text));
    }
    if (event == "key") {
        const long key = read_number(&text);
        return callbacks.key(box, key, read_number(&text));
    }
    if (event == "window")
        return embed(strtoul(text, nullptr, 10));
    if (event == "selection")
        selection = atoi(text);
    const bool isRefused = event == "refusedlink";
    const char* const colon = strchr(text, ':');
    std::string path;
    if ((isRefused || event == "link") && colon && unescape_link(colon + 1, &path))
        callbacks.zuburl(box, std::string(text, colon).c_str(), path.c_str(), isRefused);
}

void ZubWeb::ended() {
    // Let go before the callback, so that isAlive() is false by then and a destructor run from
    // there sends nothing.
    viewer.reset();
    selection = 0;
    callbacks.failure(box, "WebKit has ended");
}

bool unescape_link(const std::string& path, std::string* text) {
    text->clear();
    for (size_t i = 0; i < path.size(); ++i) {
        if (path[i] != '%') {
            *text += path[i];
            continue;
        }
        if (i + 2 >= path.size() || !isxdigit((unsigned char)path[i + 1]) ||
            !isxdigit((unsigned char)path[i + 2]))
            return false;
        const char byte = (char)strtol(path.substr(i + 1, 2).c_str(), nullptr, 16);
        // These stay as three characters: "a%2Fb%20c" becomes "a%2Fb c". A decoded zero would end
        // the text early where it is passed on as a C string.
        if (!byte || strchr("/%+", byte))
            text->append(path, i, 3);
        else
            *text += byte;
        i += 2;
    }
    // Checked after decoding: "%C3%A9" passes, a lone "%FF" doesn't.
    return juce::CharPointer_UTF8::isValidString(text->c_str(), (int)text->size());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

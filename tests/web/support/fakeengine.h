// An engine without a process: its pages write down what they are asked for, and the test reports
// what pages report.
//
//     FakeEngine& engine = use_fake_engine();
//     ...
//     EXPECT_EQ(engine.heard(), "open file:///a.html");
//     engine.page().events()->OnTitleChange("A");
#pragma once

#include "web/chromium/engine.h"

#include <utility>

class FakePage : public chromium::Page {
public:
    FakePage(std::weak_ptr<chromium::PageEvents> itsEvents, std::string& itsLog,
             std::string itsName)
        : listener(std::move(itsEvents)), log(itsLog), name(std::move(itsName)) {}

    std::shared_ptr<chromium::PageEvents> events() { return listener.lock(); }
    bool isClosed = false;
    int framesShown = 0, resizes = 0;

    void Close() override {
        if (!std::exchange(isClosed, true))
            write("close");
    }
    void LoadURL(const std::string& url) override { write("load " + url); }
    void GoBack() override { write("back"); }
    void GoForward() override { write("forward"); }
    void Reload() override { write("reload"); }
    bool CanGoBack() override { return true; }
    bool CanGoForward() override { return false; }
    void Find(const std::string& text, bool forward, bool matchCase, bool findNext) override {
        write("find " + text + (forward ? " forward" : " backward") + (matchCase ? " case" : "") +
              (findNext ? " next" : ""));
    }
    void StopFinding() override { write("stop finding"); }
    void Edit(chromium::EditCommand command, const std::string& pasted) override {
        write("edit " + std::to_string((int)command) + (pasted.empty() ? "" : " " + pasted));
    }
    void ExecuteJavaScript(const std::string& script) override { write("run " + script); }
    void SendProcessMessages(const std::vector<chromium::ProcessMessage>& messages) override {
        for (const chromium::ProcessMessage& each : messages)
            write("send " + std::to_string(each.context) + " " + each.name + " " +
                  chromium::to_script(each.arguments));
    }
    void WasResized() override { ++resizes; }
    void FrameShown() override { ++framesShown; }
    void SendFocusEvent(bool focused) override { write(focused ? "focus" : "no focus"); }
    void SendMouseMoveEvent(int x, int y, int modifiers, bool leaves) override {
        write((leaves ? "leave" : "move") + numbers({x, y, modifiers}));
    }
    void SendMouseClickEvent(int x, int y, int modifiers, chromium::Modifier button, bool up,
                             int clickCount) override {
        write((up ? "up" : "down") + numbers({x, y, modifiers, button, clickCount}));
    }
    void SendMouseWheelEvent(int x, int y, int modifiers, int deltaX, int deltaY) override {
        write("wheel" + numbers({x, y, modifiers, deltaX, deltaY}));
    }
    void SendKeyEvent(chromium::KeyEvent event, const juce::KeyPress& key) override {
        write("key" + numbers({(int)event, key.getKeyCode(), (int)key.getTextCharacter()}));
    }
    void SendDragEvent(chromium::DragEvent event, int x, int y,
                       const std::vector<std::string>& files) override {
        write("drag" + numbers({(int)event, x, y, (int)files.size()}));
    }

private:
    static std::string numbers(std::initializer_list<int> values) {
        std::string text;
        for (const int each : values)
            text += " " + std::to_string(each);
        return text;
    }
    void write(const std::string& line) { log += (log.empty() ? "" : "\n") + name + line; }

    const std::weak_ptr<chromium::PageEvents> listener;
    std::string& log;
    const std::string name; // before each line
};

class FakeEngine : public chromium::Engine {
public:
    std::shared_ptr<chromium::Page> CreateBrowser(std::weak_ptr<chromium::PageEvents> events,
                                                  const chromium::PageSettings& settings) override {
        log += std::string(log.empty() ? "" : "\n") + "open " + settings.url +
               (settings.transparent ? " transparent" : "");
        pages.push_back(std::make_shared<FakePage>(
            std::move(events), log,
            numbers && !pages.empty() ? std::to_string(pages.size() + 1) + " " : ""));
        return pages.back();
    }

    FakePage& page() { return *pages.back(); } // made last
    std::string heard() { return std::exchange(log, {}); }

    std::vector<std::shared_ptr<FakePage>> pages;
    bool numbers = false; // tells which page it was, from the second one on

private:
    std::string log;
};

inline FakeEngine& use_fake_engine() {
    auto made = std::make_unique<FakeEngine>();
    FakeEngine& engine = *made;
    chromium::set_engine(std::move(made));
    return engine;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

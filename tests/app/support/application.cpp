/*
 * Sets up an empty folder of preferences for each test and plays the user who answers alerts.
 * SetUp brings up the services first, because the path of the preferences is asked through them,
 * and then swaps the desktop's advise function for one that records the question and picks a
 * button. The answer and the record are shared by all tests of the process, so SetUp resets both.
 * TearDown lets queued work and writes end before it gives the old function back.
 */
#include "tests/app/support/application.h"

#include "app/startup.h"
#include "app/zubobject.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "platform/desktop.h"
#include "zub/qelem.h"

#include <fstream>
#include <iterator>
#include <utility>

static std::string s_answer, s_asked;
static decltype(g_desktop.advise) s_advise;

static long advise_test(void*, const char* message, const char* explanation, const char* button1,
                        const char* button2, const char* button3, long, long, long) {
    s_asked += std::string(s_asked.empty() ? "" : "\n") + message + "|" + explanation;
    // The numbers don't follow the order of the buttons: the second reports 3 and the third 2.
    // When no text equals the answer, 0 is returned.
    const struct {
        const char* text;
        long number;
    } buttons[] = {{button1, 1}, {button2, 3}, {button3, 2}};
    long chosen = 0;
    for (const auto& button : buttons)
        if (button.text) {
            s_asked += std::string("|") + button.text;
            if (button.text == s_answer)
                chosen = button.number;
        }
    return chosen;
}

void ApplicationTest::SetUp() {
    FolderTest::SetUp();
    defer_init();
    fill_upcalls();
    m_obj_init();
    t_pathid id = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &id), 0);
    char path[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(id, nullptr, path), 0);
    settings = path;
    clear_settings();
    s_advise = std::exchange(g_desktop.advise, advise_test);
    answer("");
    asked();
    posted();
}

void ApplicationTest::TearDown() {
    sched_dequeue();
    writing_finish();
    g_desktop.advise = s_advise;
    FolderTest::TearDown();
}

void ApplicationTest::clear_settings() const {
    writing_finish();
    for (const auto& file : std::filesystem::directory_iterator(settings))
        std::filesystem::remove_all(file);
}

void ApplicationTest::write_settings(const std::string& name, const std::string& text) const {
    std::ofstream(settings / name, std::ios::binary) << text;
}

std::string ApplicationTest::read_settings(const std::string& name) const {
    // Waits for writes that are still under way, or the file could be missing or incomplete.
    writing_finish();
    std::ifstream file(settings / name, std::ios::binary);
    return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(none)";
}

void ApplicationTest::answer(const std::string& button) {
    s_answer = button;
}

std::string ApplicationTest::asked() {
    return std::exchange(s_asked, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

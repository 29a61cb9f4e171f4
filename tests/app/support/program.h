// The program itself, run on a display of the tests.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A display that nobody sees. It can be taken away from the programs that it shows.
class TestDisplay {
public:
    TestDisplay();
    ~TestDisplay() { end(); }
    TestDisplay(const TestDisplay&) = delete;
    void end();

    std::string name; // empty: it can't be had

private:
    int server = 0;
};

class Program {
public:
    static bool isBuilt();

    // Starts it in a new folder, which is its home, too. Variables are "NAME=value".
    explicit Program(const std::vector<std::string>& arguments,
                     const std::vector<std::string>& variables = {},
                     const std::filesystem::path& file = getFile()); // or a copy
    static std::filesystem::path getFile();
    ~Program(); // ends it when it still runs
    Program(const Program&) = delete;

    // Waits until the log holds the text. False when the program ends before, or hangs.
    bool logs(const std::string& text);
    // Moves the mouse and types, in xdotool's words, with positions on the canvas of that
    // window. Waits until it is there; false when it never comes.
    bool play(const std::string& title, const std::string& actions);
    // Waits for a window of that title.
    bool shows(const std::string& title) { return window(title) != 0; }
    // Asks the window to close, as its close button does.
    bool close(const std::string& title);
    // Waits for its end, after sending it a signal unless that is 0. The exit status, or -1.
    int end(int signal);

    // What it has logged from the end of its start to the beginning of its end.
    std::string patcherLog() const;

    std::string log;
    std::filesystem::path folder;

private:
    bool read();                                    // more of the log; false at its end
    unsigned long window(const std::string& title); // once it is shown; 0: never

    int process = 0;
    int output = -1;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

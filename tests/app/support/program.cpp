/*
 * Runs the built program as a child process on an X display and drives it from outside. Its
 * standard error comes through a pipe into a log, which the waiting methods read until a text or
 * the end appears; xdotool finds windows and sends mouse and keys. The display is started or
 * borrowed once and shared by the programs of a test run. Each program gets a folder of its own as
 * home, which goes when the object does.
 */
#include "tests/app/support/program.h"

#include "tests/ui/support/display.h"

#include <X11/Xlib.h> // last: its macros have common names

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <sstream>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

static constexpr int patience = 20'000; // ms

fs::path Program::getFile() {
    return fs::read_symlink("/proc/self/exe").parent_path() /
           "program/Zub 8.app/Contents/Linux/zub";
}

TestDisplay::TestDisplay() {
    int numbers[2];
    if (pipe(numbers))
        return;
    server = fork();
    if (server == 0) {
        // Xvfb ends with the tests even when they crash and no destructor runs.
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(open("/dev/null", O_WRONLY), 2);
        const std::string place = std::to_string(numbers[1]);
        execlp("Xvfb", "Xvfb", "-displayfd", place.c_str(), "-noreset", "-screen", "0",
               "1280x800x24", nullptr);
        _exit(127);
    }
    // The parent must give up its writing end, or the loop below would wait forever if Xvfb ended
    // without writing a number.
    close(numbers[1]);
    std::string number;
    for (char c; ::read(numbers[0], &c, 1) == 1 && c != '\n';)
        number += c;
    close(numbers[0]);
    // Xvfb picks a free number and writes it as a line: "99" becomes ":99". Without one the name
    // stays empty.
    if (!number.empty())
        name = ":" + number;
}

void TestDisplay::end() {
    if (server <= 0)
        return;
    kill(server, SIGKILL);
    waitpid(server, nullptr, 0);
    server = 0;
}

// For all programs of this run.
static const std::string& display() {
    static const SharedDisplay shared;
    if (!shared.name.empty())
        return shared.name;
    static const TestDisplay own;
    return own.name;
}

bool Program::isBuilt() {
    return fs::exists(getFile());
}

Program::Program(const std::vector<std::string>& arguments,
                 const std::vector<std::string>& variables, const fs::path& file) {
    char name[] = "/tmp/zub_program.XXXXXX";
    folder = fs::canonical(mkdtemp(name));
    const fs::path settings = folder / ".config/Velloc/Zub 8/Settings";
    fs::create_directories(settings);
    std::ofstream(settings / "zubpreferences.zubpref") // or consoles cover what is clicked
        << R"({"preferences": {"zubatstartup": 0, "newpatchershowsdrawer": 0, "startuptour": 0}})";
    const std::string screen = display();
    // The words only point into the strings of the caller, which outlive the fork. execv wants a
    // null pointer after the last one.
    std::vector<char*> words{const_cast<char*>(file.c_str())};
    for (const std::string& argument : arguments)
        words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    int ends[2];
    // dup2 clears the close-on-exec flag for its copy, so the program keeps the pipe only as its
    // standard error. The log therefore ends once nobody holds that any more.
    if (pipe2(ends, O_CLOEXEC))
        return;
    process = fork();
    if (process == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        dup2(ends[1], 2);
        setenv("DISPLAY", screen.c_str(), 1);
        setenv("HOME", folder.c_str(), 1);
        unsetenv("XDG_CONFIG_HOME");
        for (const std::string& variable : variables)
            putenv(const_cast<char*>(variable.c_str()));
        if (chdir(folder.c_str()) == 0)
            execv(file.c_str(), words.data());
        _exit(127);
    }
    ::close(ends[1]);
    output = ends[0];
}

Program::~Program() {
    if (process > 0)
        end(SIGKILL);
    ::close(output);
    std::error_code ignored; // services that it started may still write there
    fs::remove_all(folder, ignored);
}

bool Program::read() {
    pollfd waiting{output, POLLIN, 0};
    char text[4096];
    // Silence for the whole of the patience counts as the end, just like a closed pipe, so a
    // program that hangs can't block the tests.
    const ssize_t count = poll(&waiting, 1, patience) == 1 ? ::read(output, text, sizeof text) : 0;
    if (count > 0)
        log.append(text, size_t(count));
    return count > 0;
}

bool Program::logs(const std::string& text) {
    while (log.find(text) == std::string::npos)
        if (!read())
            return false;
    return true;
}

static std::string output_of(const std::string& command) {
    std::string output;
    FILE* run = popen(("DISPLAY=" + display() + " timeout 20 xdotool " + command).c_str(), "r");
    for (int c; run && (c = fgetc(run)) != EOF;)
        output += static_cast<char>(c);
    // A command that fails or runs out of its 20 seconds gives an empty string, whatever it
    // printed before.
    return run && pclose(run) == 0 ? output : "";
}

unsigned long Program::window(const std::string& title) {
    unsigned long found = 0;
    // xdotool fails when another window goes while it searches.
    for (int i = 0; i < 3 && !found; ++i)
        found = strtoul(output_of("search --sync --onlyvisible --name '^" + title + "$'").c_str(),
                        nullptr, 10);
    return found;
}

constexpr int menubar = 26, toolbar = 32; // around the patcher

bool Program::play(const std::string& title, const std::string& actions) {
    const unsigned long place = window(title);
    std::istringstream read(actions);
    std::string words;
    for (std::string word; read >> word; words += word + " ")
        if (word == "mousemove") {
            int x = 0, y = 0;
            read >> x >> y;
            // Positions on the canvas are moved by the bars around it: "mousemove 10 20" goes to
            // 42, 78, as 10 + 32 and 20 + 26 + 32.
            word += " --window " + std::to_string(place) + " " + std::to_string(x + toolbar) + " " +
                    std::to_string(y + menubar + toolbar);
        }
    // Moves and keys print nothing, so this last command gives the output that tells success from
    // failure.
    return place && !output_of(words + "getdisplaygeometry").empty(); // it asks no window
}

bool Program::close(const std::string& title) {
    const unsigned long place = window(title);
    Display* const server = place ? XOpenDisplay(display().c_str()) : nullptr;
    if (!server)
        return false;
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = place;
    event.xclient.message_type = XInternAtom(server, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(server, "WM_DELETE_WINDOW", False));
    // With an empty mask the event goes to the client that made the window. True says that it was
    // sent, not that the window has closed.
    const bool sent = XSendEvent(server, place, False, NoEventMask, &event) != 0;
    XCloseDisplay(server);
    return sent;
}

int Program::end(int signal) {
    if (signal)
        kill(process, signal);
    // Reads on to the end before it waits, so the log is complete and the program can't get stuck
    // on a full pipe.
    while (read())
        ;
    int status = 0;
    if (waitpid(process, &status, WNOHANG) ==
        0) { // it closed its log and hangs, or is about to end
        // Gives it up to 100 times 10 ms, one second. If it has been reaped by then, the kill with
        // 0 below fails; if not, it is killed and the result is -1.
        for (int i = 0; i < 100 && waitpid(process, &status, WNOHANG) == 0; ++i)
            usleep(10'000);
        if (kill(process, 0) == 0) {
            kill(process, SIGKILL);
            waitpid(process, &status, 0);
        }
    }
    process = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

std::string Program::patcherLog() const {
    size_t from = log.find("code: ");
    // Begins after the line with "code: ", or at the start without one. "code: x\nhello\nZub is
    // quitting" gives "hello\n"; without the last text the length is so large that the rest of the
    // log is taken.
    from = from == std::string::npos ? 0 : log.find('\n', from) + 1;
    return log.substr(from, log.find("Zub is quitting") - from);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Finds an installed browser program, starts one shared engine with it and ends that engine again,
 * and keeps the proxy address in a file of the preferences folder. The startup that makes the
 * engine gathers program paths, port, proxy and a way to take a profile into its settings; while
 * it runs, further startups only count. Port and proxy therefore have to be set before that first
 * startup. Other code reaches the engine through engine().
 */
#include "web/chromium/startup.h"

#include "files/paths/replacetext.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "patcher/startupclasses.h"
#include "web/chromium/ChromiumEngine.h"
#include "zub/path.h"

#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

using namespace chromium;

// The box "rudi".
void rudi_initclass() {
    cweb_initclass("rudi");
}

static long s_port; // for remote debugging; 0: none

void cweb_setremotedebuggingport(long port) {
    s_port = port;
}

long cweb_getremotedebuggingport() {
    return s_port;
}

// --- Files

// Empty without a preferences folder.
static std::string zub_cef_getprefspath(bool create) {
    t_pathid folder = 0;
    char path[PATH_NAME_SIZE];
    const bool missing =
        preferences_path(nullptr, create, &folder) || path_toabsolutesystempath(folder, "", path);
    return missing ? "" : path;
}

static std::string cweb_getproxypreffile() {
    return zub_cef_getprefspath(false) + "/proxyurl.pref";
}

// Gives 0 with an address and 1 when the file is absent or empty. A longer text is cut to size - 1
// bytes. The buffer is ended either way, so zub_cef_startup can ignore the result.
long cweb_getproxyurlfromfile(char* url, long size) {
    const juce::File file(cweb_getproxypreffile());
    const juce::String text = file.loadFileAsString();
    snprintf(url, size, "%s", text.toRawUTF8());
    return text.isEmpty();
}

void cweb_setproxyurltofile(const char* url) {
    const std::string folder = zub_cef_getprefspath(true);
    const juce::File file(cweb_getproxypreffile());
    const juce::String text = juce::String::fromUTF8(url);
    // An empty address deletes the file. JUCE counts a file that wasn't there as deleted, so
    // clearing twice is no error.
    if (folder.empty() ||
        !(text.isEmpty() ? file.deleteFile() : file.replaceWithText(text, false, false, "\n")))
        post_writeerror("proxyurl.pref", KERR_GENERIC);
}

// The engine marks the profile that it uses. When it was killed the mark stays, and once the
// machine has another name, it takes that for an engine on another machine, and doesn't start.
static void remove_marks(const std::string& profile) {
    for (const char* name : {"SingletonLock", "SingletonCookie", "SingletonSocket"})
        unlink((profile + "/" + name).c_str());
}

// A folder that belongs to this process until it ends: two can't share a profile.
static std::string take_profile() {
    std::string settings = zub_cef_getprefspath(true);
    if (!settings.empty())
        settings += "/CEF";
    settings += " 80";
    // Tries "CEF 80", then "CEF 80 2" and so on to "CEF 80 99", and takes the first that no other
    // process has locked.
    for (int i = 1; i < 100; ++i) {
        const std::string folder = i == 1 ? settings : settings + " " + std::to_string(i);
        if (!juce::File(folder).createDirectory())
            break;
        const int lock = open((folder + "/lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        // The descriptor stays open, since the lock lasts only as long as it does; the system
        // closes it when the process ends. O_CLOEXEC keeps programs started from here from holding
        // the lock on.
        if (lock >= 0 && !flock(lock, LOCK_EX | LOCK_NB)) {
            // Only with the lock held: otherwise the marks could be those of a running engine.
            remove_marks(folder);
            return folder;
        }
        if (lock >= 0)
            close(lock);
    }
    return {};
}

// --- The engine

static std::string find_program(const char* name) {
    const std::string path = std::string("/usr/lib/chromium/") + name;
    return access(path.c_str(), X_OK) ? "" : path;
}

bool zub_cef_isavailable() {
    static const bool found =
        !find_program("chromium-headless-shell").empty() || !find_program("chromium").empty();
    return found;
}

static long s_startups;
static std::unique_ptr<Engine> s_engine;

Engine* chromium::engine() {
    return s_engine.get();
}

void chromium::set_engine(std::unique_ptr<Engine> engine) {
    s_engine = std::move(engine);
}

long zub_cef_startup() {
    main_thread_only();
    if (!zub_cef_isavailable())
        return -1;
    if (s_startups++)
        return 0;
    EngineSettings settings;
    settings.windowed = find_program("chromium");
    settings.headless = find_program("chromium-headless-shell");
    // The function itself, not its result: no folder is made or locked here.
    settings.profile = take_profile;
    settings.debuggingPort = (int)s_port;
    char proxy[2048];
    cweb_getproxyurlfromfile(proxy, sizeof proxy);
    settings.proxy = proxy;
    set_engine(std::make_unique<ChromiumEngine>(settings));
    return 0;
}

long zub_cef_shutdown(long force) {
    main_thread_only();
    if (!zub_cef_isavailable())
        return -1;
    // Without force, two startups need two shutdowns: the first leaves the count at 1, the second
    // brings it to 0 and ends the engine.
    if ((s_startups > 0 && force) || --s_startups == 0)
        set_engine(nullptr);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

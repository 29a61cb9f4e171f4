/*
 * Passes file paths between instances of the program through datagram sockets, one socket file per
 * instance, named after the display and the process number. A new instance calls
 * openrequests_handover, which waits its turn on a lock file and tries openrequests_send. If
 * nobody takes the files, it keeps the lock until openrequests_listen has bound its own socket, so
 * that instances started together don't all stay. The listener reads each request with
 * openrequests_take and removes its socket file with openrequests_close.
 */
#include "platform/openrequests.h"

#include "system/remote/socket.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

constexpr size_t most_bytes = 128 * 1024; // of one request

// Nobody but the user can reach it. Empty when there can be none.
static fs::path folder() {
    const char* const runtime = getenv("XDG_RUNTIME_DIR");
    // A relative XDG_RUNTIME_DIR is ignored. The user's number in the other name keeps users apart
    // in the shared /tmp.
    const fs::path place = runtime && *runtime == '/'
                               ? fs::path(runtime) / "zub"
                               : fs::path("/tmp") / ("zub-" + std::to_string(getuid()));
    return socket_ownfolder(place) ? place : fs::path();
}

// Programs on another display are others.
static std::string display() {
    const char* const name = getenv("DISPLAY");
    std::string text = name ? name : "";
    // The text becomes part of a file name, so it can't hold a slash.
    std::replace(text.begin(), text.end(), '/', '_');
    return text;
}

// Of a program's address: what stands before its number. There may be nothing.
static std::string display_of(const fs::path& file) {
    // ":0.1234" gives ":0". The lock file "starting-:0" has no dot and keeps its whole name, so it
    // never equals the display.
    const std::string name = file.filename();
    return name.substr(0, name.rfind('.'));
}

static bool address_of(const fs::path& file, sockaddr_un& address) {
    address = {};
    address.sun_family = AF_UNIX;
    // The path must leave room for its terminating zero, or strcpy would write past the array.
    if (file.native().size() >= sizeof address.sun_path)
        return false;
    strcpy(address.sun_path, file.c_str());
    return true;
}

static int new_socket() {
    return socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
}

bool openrequests_send(const std::vector<std::string>& files) {
    std::string request;
    // Each path ends with a zero byte, which openrequests_take splits at. No files make an empty
    // datagram, which still counts as taken.
    for (const std::string& file : files)
        request += file + '\0';
    std::error_code failed;
    std::vector<std::pair<fs::file_time_type, fs::path>> programs;
    for (const fs::directory_entry& each : fs::directory_iterator(folder(), failed))
        if (display_of(each.path()) == display())
            programs.emplace_back(each.last_write_time(failed), each.path());
    // Sorting through reverse iterators puts the newest socket file first.
    std::sort(programs.rbegin(), programs.rend()); // the last one that was launched
    const int s = request.size() > most_bytes ? -1 : new_socket();
    bool taken = false;
    for (size_t i = 0; s >= 0 && i < programs.size() && !taken; ++i) {
        sockaddr_un address;
        if (!address_of(programs[i].second, address))
            continue;
        taken = sendto(s, request.data(), request.size(), MSG_NOSIGNAL, (sockaddr*)&address,
                       sizeof address) == (ssize_t)request.size();
        // The socket file is there but no process has it bound any more. Removing it spares later
        // senders the attempt.
        if (!taken && errno == ECONNREFUSED) // it didn't end well
            unlink(address.sun_path);
    }
    if (s >= 0)
        close(s);
    return taken;
}

static int s_starting = -1; // locked until this program listens

bool openrequests_handover(const std::vector<std::string>& files) {
    const fs::path place = folder();
    if (place.empty())
        return false;
    const fs::path file = place / ("starting-" + display());
    // The lock belongs to the open descriptor and ends when it is closed, also when the process
    // dies. O_CLOEXEC keeps launched programs from holding it on.
    s_starting = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    constexpr int seconds = 20; // a start that takes longer hangs
    // 200 tries of 100 ms each make the 20 seconds. Without a lock file there is no waiting, and
    // sending is tried at once.
    int tries = s_starting < 0 ? 0 : seconds * 10;
    for (; tries > 0 && flock(s_starting, LOCK_EX | LOCK_NB); --tries)
        usleep(100'000);
    if (!openrequests_send(files))
        return false;
    close(std::exchange(s_starting, -1));
    return true;
}

static int listen_in(const fs::path& place) {
    if (place.empty())
        return -1;
    sockaddr_un address;
    const fs::path file = place / (display() + "." + std::to_string(getpid()));
    const int s = address_of(file, address) ? new_socket() : -1;
    if (s < 0)
        return -1;
    // A file left by an earlier process with the same number would make bind fail.
    unlink(address.sun_path);
    const int size = most_bytes * 2;
    setsockopt(s, SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
    if (!bind(s, (sockaddr*)&address, sizeof address))
        return s;
    close(s);
    return -1;
}

int openrequests_listen() {
    const int s = listen_in(folder());
    // Only now, with the socket bound, may the next starter go on: its send finds this program.
    // The lock is also released when listening failed, so that others don't wait for nothing.
    if (s_starting >= 0)
        close(std::exchange(s_starting, -1));
    return s;
}

std::vector<std::string> openrequests_take(int descriptor) {
    std::string request(most_bytes, 0);
    const ssize_t size = recv(descriptor, request.data(), request.size(), MSG_DONTWAIT);
    std::vector<std::string> files;
    // "/a" and "/bc" arrive as 7 bytes: reading starts at 0 and 3, then stops at 7. An empty
    // datagram or a failed recv gives no files.
    for (size_t i = 0; size > 0 && i < (size_t)size; i += files.back().size() + 1)
        files.emplace_back(request.data() + i);
    return files;
}

void openrequests_close(int descriptor) {
    sockaddr_un address{};
    socklen_t length = sizeof address;
    if (descriptor < 0)
        return;
    // The socket itself knows the path it was bound to, so no caller has to keep it.
    if (!getsockname(descriptor, (sockaddr*)&address, &length) && *address.sun_path)
        unlink(address.sun_path);
    close(descriptor);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

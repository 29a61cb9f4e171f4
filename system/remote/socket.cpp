/*
 * Opens stream sockets, over TCP or as files of the local system, for connecting and for
 * listening. Functions that make a socket give its descriptor, or -1 after closing what they had
 * opened. Connecting is limited in time, but the sockets handed out block as usual. A
 * ListeningSocket owns its descriptor and, for a local socket, the file as well: it remembers
 * which file it made, so that closing removes no other.
 */
#include "system/remote/socket.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

static int new_socket(int family) {
    return socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

// Always gives -1, so that a caller can close and report failure in one statement.
static int closed(int descriptor) {
    close(descriptor);
    return -1;
}

// Messages are short, and each waits for an answer.
static int send_at_once(int descriptor) {
    const int on = 1;
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    return descriptor;
}

static int connect_in_time(const addrinfo& to, int milliseconds) {
    const int s = socket(to.ai_family, to.ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (s < 0)
        return -1;
    if (connect(s, to.ai_addr, to.ai_addrlen)) {
        pollfd p = {s, POLLOUT, 0};
        int error = 0;
        socklen_t size = sizeof(error);
        // A socket also becomes writable when connecting fails, so the stored error has to tell
        // which it was.
        if (errno != EINPROGRESS || poll(&p, 1, milliseconds) != 1 ||
            getsockopt(s, SOL_SOCKET, SO_ERROR, &error, &size) || error)
            return closed(s);
    }
    // Non-blocking mode was needed only for the time limit; callers get a blocking socket.
    fcntl(s, F_SETFL, fcntl(s, F_GETFL) & ~O_NONBLOCK);
    return send_at_once(s);
}

int socket_connect(const std::string& host, int port, int milliseconds) {
    addrinfo wanted = {}, *found = nullptr;
    wanted.ai_socktype = SOCK_STREAM;
    if (port <= 0 || getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found))
        return -1;
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> all(found, freeaddrinfo);
    int s = -1;
    // Each address gets the full time: three addresses at 500 milliseconds may take 1500.
    for (const addrinfo* each = found; each && s < 0; each = each->ai_next)
        s = connect_in_time(*each, milliseconds);
    return s;
}

static bool set_path(sockaddr_un& address, const std::string& path) {
    address = {};
    address.sun_family = AF_UNIX;
    if (path.empty() || path.size() > socket_longestpath)
        return false;
    memcpy(address.sun_path, path.data(), path.size());
    return true;
}

int socket_connect(const std::string& path, int milliseconds) {
    sockaddr_un address;
    const int s = set_path(address, path) ? new_socket(AF_UNIX) : -1;
    if (s < 0)
        return -1;
    // Connecting takes time only while the listener's queue is full.
    const timeval limit = {milliseconds / 1000, milliseconds % 1000 * 1000}, none = {};
    // The limit is split into seconds and microseconds: 1500 milliseconds become 1 and 500000. For
    // a local socket the send timeout also covers connect.
    setsockopt(s, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof(limit));
    if (connect(s, (const sockaddr*)&address, sizeof(address)))
        return closed(s);
    // A zero timeout means no limit, so later sends may take as long as they need.
    setsockopt(s, SOL_SOCKET, SO_SNDTIMEO, &none, sizeof(none));
    return s;
}

bool socket_ownfolder(const std::string& folder) {
    // The result doesn't matter, because the folder usually exists already. The check below
    // decides, and lstat makes a symbolic link fail it.
    mkdir(folder.c_str(), 0700);
    struct stat found;
    return !lstat(folder.c_str(), &found) && S_ISDIR(found.st_mode) && found.st_uid == geteuid() &&
           (found.st_mode & 0777) == 0700;
}

bool ListeningSocket::listen(int port) {
    close();
    const int s = new_socket(AF_INET), on = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(uint16_t(port));
    setsockopt(s, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    // The range is tested before bind is called, because the cast to 16 bits would turn 65536 into
    // 0, which means any free port.
    if (port <= 0 || port > 65535 || bind(s, (const sockaddr*)&address, sizeof(address)) ||
        ::listen(s, SOMAXCONN)) {
        closed(s);
        return false;
    }
    descriptor = s;
    return true;
}

bool ListeningSocket::listen(const std::string& wanted) {
    close();
    sockaddr_un address;
    const int s = set_path(address, wanted) ? new_socket(AF_UNIX) : -1;
    if (s < 0)
        return false;
    // It gets its name when it listens: nobody finds it half made.
    char* const suffix = address.sun_path + wanted.size();
    std::random_device random;
    bool bound = false;
    for (int attempt = 0; attempt < 100 && !bound; ++attempt) {
        // Adds a dot and three hexadecimal digits, as in ".0a7": five bytes with the final zero. A
        // name that is taken makes bind fail, and another is tried.
        snprintf(suffix, 5, ".%03x", random() & 0xfff);
        bound = !bind(s, (const sockaddr*)&address, sizeof(address));
    }
    struct stat made;
    // Access is restricted before listening starts, and the final name comes last. rename replaces
    // a leftover file in one step and keeps device and inode, which is why they can be read before
    // it.
    if (bound && !chmod(address.sun_path, 0600) && !::listen(s, 128) &&
        !lstat(address.sun_path, &made) && !rename(address.sun_path, wanted.c_str())) {
        descriptor = s;
        path = wanted;
        device = made.st_dev;
        file = made.st_ino;
        return true;
    }
    if (bound)
        unlink(address.sun_path);
    closed(s);
    return false;
}

int ListeningSocket::accept() const {
    const int s = accept4(descriptor, nullptr, nullptr, SOCK_CLOEXEC);
    // An empty path means TCP, the only kind with a delay to turn off.
    return s < 0 || !path.empty() ? s : send_at_once(s);
}

void ListeningSocket::interrupt() {
    // Wakes a thread blocked in accept but leaves the descriptor open, so its number can't be
    // reused while that thread still has it.
    shutdown(descriptor, SHUT_RDWR);
}

void ListeningSocket::close() {
    if (descriptor < 0)
        return;
    descriptor = closed(descriptor);
    struct stat found;
    // Another program may have put its own socket under this name since. Device and inode show
    // whether the file is still the one made here.
    if (!path.empty() && !lstat(path.c_str(), &found) && found.st_dev == device &&
        found.st_ino == file)
        unlink(path.c_str());
    path.clear();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

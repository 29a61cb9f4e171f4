// Sockets as connections use them: at a port, or at a path that only this user can reach. All
// block, and none is handed to programs that we start.
//
// Any thread. Descriptors are -1 when something fails.
#pragma once

#include <string>

int socket_connect(const std::string& host, int port, int milliseconds);
int socket_connect(const std::string& path, int milliseconds);

// Makes a folder for sockets that is this user's alone. False when it isn't: somebody else may have
// made it first, to listen in our place.
bool socket_ownfolder(const std::string& folder);

// Other systems have room for 103 bytes, and both ends must agree on what is too long.
constexpr size_t socket_longestpath = 103;

// Waits for connections until it is closed.
class ListeningSocket {
public:
    ListeningSocket() = default;
    ~ListeningSocket() { close(); }
    ListeningSocket(const ListeningSocket&) = delete;

    bool listen(int port);                // on this machine only
    bool listen(const std::string& path); // replaces what is there
    int accept() const;
    void interrupt(); // ends the wait of another thread, which still needs the socket
    void close();     // removes the socket's file, unless somebody else has taken the path over

private:
    int descriptor = -1;
    std::string path;
    unsigned long device = 0, file = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

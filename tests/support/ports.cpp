/*
 * Finds two neighbouring TCP ports for a test and keeps other tests off them. The claim is a bound
 * Unix socket whose name holds the first port; it stays open until the destructor closes it, while
 * the ports themselves are left unbound for the test.
 */
#include "tests/support/ports.h"

#include <algorithm>
#include <cstddef>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

// A name that the system lets go with the process, whatever ends it. -1 when another test has it.
static int claim_name(const std::string& name) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The zero byte in front puts the name in Linux's abstract namespace.
    std::ranges::copy(name, address.sun_path + 1); // no file
    const int claim = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (!bind(claim, (const sockaddr*)&address,
              socklen_t(offsetof(sockaddr_un, sun_path) + 1 + name.size())))
        return claim;
    close(claim);
    return -1;
}

static bool is_free(long port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    const int tried = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool free = !bind(tried, (const sockaddr*)&address, sizeof address);
    close(tried);
    return free;
}

OwnPorts::OwnPorts() {
    constexpr long lowest = 20000, count = 12000;
    // Steps of two keep the pairs apart: process 7000 begins at 14000 % 12000 = 2000, so with
    // ports 22000 and 22001.
    for (long i = 2L * getpid(); claim < 0; i += 2) {
        first = lowest + i % count;
        claim = claim_name("zub test ports " + std::to_string(first));
        if (claim >= 0 && !(is_free(first) && is_free(first + 1))) {
            close(claim);
            claim = -1;
        }
    }
}

OwnPorts::~OwnPorts() {
    close(claim);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

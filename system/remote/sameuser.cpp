/*
 * Tells whether the program at the other end of a connected socket runs under this process's
 * effective user. Local sockets carry the peer's credentials, so one question to the system
 * settles them. For IPv4 the owner has to be looked up: first by a netlink query for the one
 * connection, then, if that gives no answer, in the system's text tables. Both look for the peer's
 * own socket, so the two addresses are swapped compared with this side's view. Whatever can't be
 * determined counts as false.
 */
#include "system/remote/sameuser.h"

#include <arpa/inet.h>
#include <cstdio>
#include <cstring>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <memory>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

// As the system's tables write them: "0100007F:1CE8".
static void write_address(const sockaddr_in& address, const char* before, char* text) {
    sprintf(text, "%s%08X:%04X", before, address.sin_addr.s_addr, ntohs(address.sin_port));
}

// Looks for the peer's end of the connection, which is on this machine.
static bool owns_peer(const char* table, const char* before, const sockaddr_in& own,
                      const sockaddr_in& peer) {
    char wanted[2][64];
    write_address(peer, before, wanted[0]);
    write_address(own, before, wanted[1]);
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(table, "re"), fclose);
    char line[512], local[64], remote[64];
    unsigned uid;
    // A table that can't be opened skips the loop. The heading line fails to give three fields,
    // because a word stands where the number is read.
    while (file && fgets(line, sizeof(line), file.get()))
        if (sscanf(line, "%*s %63s %63s %*s %*s %*s %*s %u", local, remote, &uid) == 3 &&
            !strcmp(local, wanted[0]) && !strcmp(remote, wanted[1]))
            return uid == geteuid();
    return false;
}

// Asks for the one connection: the tables hold those of all programs, and take milliseconds to
// read. False when the system has no such service.
static bool ask_peersowner(const sockaddr_in& own, const sockaddr_in& peer, uid_t& owner) {
    struct {
        nlmsghdr header;
        inet_diag_req_v2 request;
    } question = {};
    question.header = {sizeof(question), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 1, 0};
    question.request.sdiag_family = AF_INET;
    question.request.sdiag_protocol = IPPROTO_TCP;
    question.request.idiag_states = ~0u;
    inet_diag_sockid& id = question.request.id;
    // The source is the peer, since its socket is the one whose owner is wanted. Addresses and
    // ports stay in network order, as sockaddr_in has them.
    id.idiag_src[0] = peer.sin_addr.s_addr;
    id.idiag_sport = peer.sin_port;
    id.idiag_dst[0] = own.sin_addr.s_addr;
    id.idiag_dport = own.sin_port;
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

    union {
        nlmsghdr header;
        char bytes[4096];
    } answer = {};
    const int s = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    const timeval limit = {1, 0};
    setsockopt(s, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
    // An error message from the system has another type, so it counts as no answer and leaves
    // owner unset.
    const bool answered = s >= 0 && send(s, &question, sizeof(question), 0) > 0 &&
                          recv(s, &answer, sizeof(answer), 0) >= ssize_t(NLMSG_LENGTH(0)) &&
                          answer.header.nlmsg_type == SOCK_DIAG_BY_FAMILY;
    if (s >= 0)
        close(s);
    if (answered)
        owner = ((const inet_diag_msg*)NLMSG_DATA(&answer.header))->idiag_uid;
    return answered;
}

bool is_sameuser(int socket) {
    ucred credentials;
    socklen_t size = sizeof(credentials);
    sockaddr_in own = {}, peer = {};
    socklen_t ownsize = sizeof(own), peersize = sizeof(peer);
    if (getsockname(socket, (sockaddr*)&own, &ownsize))
        return false;
    if (own.sin_family == AF_UNIX)
        return !getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &credentials, &size) &&
               credentials.uid == geteuid();
    if (own.sin_family != AF_INET || getpeername(socket, (sockaddr*)&peer, &peersize))
        return false;
    uid_t owner;
    // An answer is final, even when it names another user; the tables are read only without one.
    if (ask_peersowner(own, peer, owner))
        return owner == geteuid();
    // Programs may speak the older protocol through sockets of the newer one.
    return owns_peer("/proc/net/tcp", "", own, peer) ||
           owns_peer("/proc/net/tcp6", "0000000000000000FFFF0000", own, peer);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

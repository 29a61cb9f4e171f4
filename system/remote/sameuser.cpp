#include "system/remote/sameuser.h"

#include <arpa/inet.h>
#include <cstdio>
#include <cstring>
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
    while (file && fgets(line, sizeof(line), file.get()))
        if (sscanf(line, "%*s %63s %63s %*s %*s %*s %*s %u", local, remote, &uid) == 3 &&
            !strcmp(local, wanted[0]) && !strcmp(remote, wanted[1]))
            return uid == geteuid();
    return false;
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
    // Programs may speak the older protocol through sockets of the newer one.
    return owns_peer("/proc/net/tcp", "", own, peer) ||
           owns_peer("/proc/net/tcp6", "0000000000000000FFFF0000", own, peer);
}

// A second search through the texts of many patchers, asked as the sidebar's page asks it.
#include "bench/support/yardstick.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Times a search by the Node script over 5,000 generated patchers and compares it with grep over
// the same folder. Server starts the script as a child process, reads its port from a pipe, sends
// it the token and the folder, and waits until an answer comes without "again". After that each
// measured round is one HTTP request on the loopback address. The folder is made on first use,
// shared by both sides and removed at exit.
const std::string& folder() {
    static const std::string path = [] {
        char name[] = "/tmp/zub_bench.XXXXXX";
        const std::string made = mkdtemp(name);
        // Holds its own copy of the path, so the removal at exit does not depend on the string
        // that folder() returns.
        static const struct removed {
            std::string path;
            ~removed() { std::filesystem::remove_all(path); }
        } later{made};
        // The 20 boxes of a file carry consecutive numbers, 0 to 99999 over all files. The text
        // 98765 is 4938 * 20 + 5, so it occurs in patch4938 alone, in its box obj-5.
        for (int i = 0; i < 5000; ++i) {
            std::ofstream file(made + "/patch" + std::to_string(i) + ".zubpat");
            file << "{\"patcher\": {\"boxes\": [";
            for (int k = 0; k < 20; ++k)
                file << (k ? "," : "") << "{\"box\": {\"id\": \"obj-" << k
                     << "\", \"zubclass\": \"newobj\", \"patching_rect\": [10, 10, 90, 22], "
                        "\"text\": \"metro "
                     << i * 20 + k << "\"}}";
            file << "]}}";
        }
        return made;
    }();
    return path;
}

// The script, which ends with its input.
struct Server {
    // The pipe in becomes the script's standard input and out its standard output.
    Server() {
        int in[2], out[2];
        if (pipe(in) || pipe(out))
            abort();
        if (!fork()) {
            dup2(in[0], 0);
            dup2(out[1], 1);
            // The originals are closed after dup2. If the child kept its copy of in[1], it would
            // hold its own input open and could not see the end of it.
            for (const int each : {in[0], in[1], out[0], out[1]})
                close(each);
            execlp("nodejs", "nodejs", "resources/javascript/vx9search.server.js", "", "0",
                   nullptr);
            // Reached when execlp fails. _exit skips the destructors of static objects, one of
            // which would delete the folder that the parent still uses.
            _exit(1);
        }
        close(in[0]);
        close(out[1]);
        char line[64] = "";
        // The port is read from the sixth character on, so fewer than six bytes cannot hold one.
        // The zeroed buffer and the byte held back keep the text terminated for atoi.
        if (read(out[0], line, sizeof line - 1) < 6)
            abort();
        port = atoi(line + 5);
        // The writing end stays open afterwards, since closing it would end the script's input.
        const std::string text = "token secret\nfolder documents " + folder() + "\n";
        if (write(in[1], text.data(), text.size()) < 0)
            abort();
        // Asks every 20 ms until the answer has no "again" and a further one is not empty. The
        // measured searches therefore come after the script has answered at least once.
        while (ask().find("\"again\"") != std::string::npos || ask().empty())
            usleep(20000);
    }
    // Opens a new connection for each question. "Connection: close" asks the server to hang up
    // after the answer, which is what ends the reading loop. If connecting or writing fails, the
    // result is an empty string.
    std::string ask() const {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons((uint16_t)port);
        const int peer = socket(AF_INET, SOCK_STREAM, 0);
        const std::string question = R"({"token": "secret", "text": "98765", "kind": "All"})";
        const std::string text = "POST / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n"
                                 "Content-Length: " +
                                 std::to_string(question.size()) + "\r\n\r\n" + question;
        std::string answer;
        char piece[4096];
        if (!connect(peer, (sockaddr*)&address, sizeof address) &&
            write(peer, text.data(), text.size()) > 0)
            for (ssize_t count; (count = read(peer, piece, sizeof piece)) > 0;)
                answer.append(piece, count);
        close(peer);
        return answer;
    }
    int port;
};

void search_again(benchmark::State& state) {
    static const Server server;
    // An answer without the one matching file counts as an error, so a fast but wrong reply cannot
    // pass as a result.
    for (auto _ : state)
        if (server.ask().find("patch4938") == std::string::npos)
            state.SkipWithError("not found");
}

void run_grep(benchmark::State& state) {
    const std::string command = "grep -rl 98765 " + folder() + " > /dev/null";
    // grep exits with a status other than 0 when it finds nothing, which makes system return
    // nonzero here.
    for (auto _ : state)
        if (system(command.c_str()))
            state.SkipWithError("not found");
}

} // namespace

YARDSTICK("search 5,000 patchers the second time", search_again, "grep -rl", run_grep, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

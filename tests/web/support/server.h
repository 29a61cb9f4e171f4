// A server of pages. On an address of the machine other than 127.0.0.1 it plays a stranger's.
//
//     const Server server({{"/a", "<title>A</title>"}, {"/to-a", "302 /a"}}, stranger());
//     show(server.url("/to-a"));
#pragma once

#include <juce_core/juce_core.h>

#include <atomic>
#include <map>
#include <string>
#include <thread>
#include <vector>

// An address of this machine that counts as another one.
inline std::string stranger() {
    for (const juce::IPAddress& each : juce::IPAddress::getAllAddresses(false))
        if (!each.isNull() && !each.toString().startsWith("127."))
            return each.toString().toStdString();
    return "stranger.localhost"; // without a network
}

class Server {
public:
    // By path, without the query: a page, or "302 ADDRESS", or "401", or "attachment". "302" alone
    // sends on to what the query ends with: "/go?to=ADDRESS". "never" answers nothing.
    explicit Server(std::map<std::string, std::string> itsPages,
                    const std::string& itsHost = "127.0.0.1")
        : pages(std::move(itsPages)), host(itsHost) {
        const std::string own = host.ends_with("localhost") ? "127.0.0.1" : host;
        for (port = 48400; !listener.createListener(port, own); ++port) {
        }
        thread = std::thread([this] { run(); });
    }
    ~Server() {
        closing = true;
        listener.close();
        thread.join();
    }
    std::string url(const std::string& path) const {
        return "http://" + host + ":" + std::to_string(port) + path;
    }

private:
    // Browsers open connections ahead, and send nothing for a while.
    void run() {
        std::vector<std::thread> connections;
        while (juce::StreamingSocket* const s = listener.waitForNextConnection())
            connections.emplace_back(
                [this, s] { answer(std::unique_ptr<juce::StreamingSocket>(s)); });
        for (std::thread& each : connections)
            each.join();
    }

    void answer(const std::unique_ptr<juce::StreamingSocket>& s) const {
        std::string request;
        while (!request.ends_with("\r\n\r\n")) {
            char c;
            const int ready = s->waitUntilReady(true, 100);
            if (ready < 0 || (!ready && closing) || (ready && s->read(&c, 1, true) != 1))
                return;
            if (ready)
                request += c;
        }
        const size_t start = request.find(' ') + 1;
        const std::string path = request.substr(start, request.find_first_of(" ?", start) - start);
        const auto page = pages.find(path);
        std::string body = page == pages.end() ? "" : page->second;
        std::string head = page == pages.end() ? "404 Not Found" : "200 OK";
        if (body == "never") {
            while (!closing && !s->waitUntilReady(true, 100)) { // until the other side leaves
            }
            return;
        }
        if (body == "302") {
            const juce::String query = request.substr(start, request.find(' ', start) - start);
            body +=
                " " + juce::URL::removeEscapeChars(query.fromFirstOccurrenceOf("=", false, false))
                          .toStdString();
        }
        if (body.starts_with("302 "))
            head = "302 Found\r\nLocation: " + std::exchange(body, "").substr(4);
        else if (body == "401")
            head = "401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"test\"";
        else if (body == "attachment")
            head += "\r\nContent-Disposition: attachment; filename=file.bin";
        const std::string whole = "HTTP/1.1 " + head +
                                  "\r\nContent-Type: text/html\r\nConnection: close"
                                  "\r\nContent-Length: " +
                                  std::to_string(body.size()) + "\r\n\r\n" + body;
        s->write(whole.data(), (int)whole.size());
    }

    const std::map<std::string, std::string> pages;
    const std::string host;
    int port = 0;
    std::atomic<bool> closing = false;
    juce::StreamingSocket listener;
    std::thread thread;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// A client of the engine's display, which draws into windows there. Its objects have names, and
// take the requests that the protocol's own tables know.
//
//     DisplayClient client(display->getSocket());
//     client.bind("compositor", "wl_compositor", 4);
//     client.request("compositor", "create_surface", {"page"});
//     client.finish();
//     EXPECT_EQ(client.heard, "");
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <utility>
#include <vector>
#include <wayland-util.h>

extern "C" {
extern const wl_interface wl_callback_interface, wl_compositor_interface,
    wl_data_device_manager_interface, wl_display_interface, wl_output_interface,
    wl_registry_interface, wl_seat_interface, wl_shm_interface, wl_subcompositor_interface,
    wp_fractional_scale_manager_v1_interface, wp_viewporter_interface, xdg_wm_base_interface;
}

class DisplayClient {
public:
    using Words = std::vector<std::string>;

    explicit DisplayClient(const std::string& path)
        : connection(::socket(AF_UNIX, SOCK_STREAM, 0)) {
        sockaddr_un address = {};
        address.sun_family = AF_UNIX;
        strcpy(address.sun_path, path.c_str());
        EXPECT_EQ(connect(connection, (sockaddr*)&address, sizeof address), 0);
        timeval patience{60, 0};
        setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        objects[1] = {"display", &wl_display_interface};
        request(1, "get_registry", {"registry"});
        // Each pixel says where it is.
        memory = memfd_create("pictures", 0);
        std::vector<uint32_t> pixels(memorySize / sizeof(uint32_t));
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = 0xff000000 | (uint32_t)i;
        EXPECT_EQ(write(memory, pixels.data(), memorySize), memorySize);
    }
    ~DisplayClient() {
        close(connection);
        close(memory);
    }

    uint32_t find(const std::string& name) const {
        for (const auto& [id, object] : objects)
            if (object.name == name)
                return id;
        return 0;
    }

    // The arguments are in the order of the protocol. New objects get the name that is given.
    void request(uint32_t id, const std::string& name, const Words& arguments) {
        const wl_interface& kind = *objects.at(id).kind;
        int opcode = 0;
        while (opcode < kind.method_count && kind.methods[opcode].name != name)
            ++opcode;
        ASSERT_LT(opcode, kind.method_count) << kind.name << " has no request " << name;
        const wl_message& message = kind.methods[opcode];
        std::vector<uint32_t> data(2);
        bool hasMemory = false;
        size_t given = 0, type = 0;
        for (const char* c = message.signature; *c; ++c) {
            if (*c == '?' || isdigit((unsigned char)*c))
                continue;
            if (*c == 'h')
                hasMemory = true;
            else
                add(data, *c, arguments.at(given++), message.types[type]);
            ++type;
        }
        send(id, opcode, data, hasMemory);
    }
    void request(const std::string& object, const std::string& name, const Words& arguments) {
        request(find(object), name, arguments);
    }
    void bind(const std::string& name, const std::string& kind, uint32_t version) {
        static const wl_interface* const kinds[] = {
            &wl_compositor_interface,
            &wl_data_device_manager_interface,
            &wl_output_interface,
            &wl_seat_interface,
            &wl_shm_interface,
            &wl_subcompositor_interface,
            &wp_fractional_scale_manager_v1_interface,
            &wp_viewporter_interface,
            &xdg_wm_base_interface,
        };
        std::vector<uint32_t> data{0, 0, globals.at(kind)};
        add(data, 's', kind, nullptr);
        data.push_back(version);
        for (const wl_interface* const each : kinds)
            if (kind == each->name)
                add(data, 'n', name, each);
        send(find("registry"), 0, data, false);
    }

    // Until all that was asked before is done.
    void finish() {
        // What the program asked may come just behind the first answer.
        for (int i = 0; i < 2; ++i) {
            isAnswered = false;
            request(1, "sync", {"answer"});
            while (!isAnswered && read()) {
            }
        }
    }

    // Another window is drawn some times: then all that was due is over.
    void rest() {
        if (!find("other"))
            request(find("compositor"), "create_surface", {"other"});
        uint32_t last = 0;
        for (int i = 0; i < 4; ++i) {
            const size_t before = frames.size();
            request(find("other"), "frame", {"next"});
            request(find("other"), "commit", {});
            const auto isDrawn = [&] {
                for (size_t k = before; k < frames.size(); ++k)
                    if (frames[k].first == "next")
                        return true;
                return false;
            };
            while (!isDrawn() && read()) {
            }
            ASSERT_TRUE(isDrawn());
            EXPECT_GE(lastFrame - last, 16u) << "milliseconds between frames";
            last = lastFrame;
        }
        finish();
        for (const auto& [name, time] : std::exchange(frames, {}))
            if (name != "next")
                heard += "draw " + name + "\n";
    }

    std::string heard;

private:
    struct Object {
        std::string name;
        const wl_interface* kind;
    };
    static constexpr ssize_t memorySize = 1 << 19;

    void add(std::vector<uint32_t>& data, char type, const std::string& text,
             const wl_interface* kind) {
        if (type == 's') {
            data.push_back((uint32_t)text.size() + 1);
            const size_t at = data.size();
            data.resize(at + text.size() / 4 + 1);
            memcpy(&data[at], text.c_str(), text.size());
        } else if (type == 'n') {
            while (objects.contains(lastId))
                ++lastId;
            objects[lastId] = {text, kind};
            data.push_back(lastId++);
        } else if (type == 'o') {
            data.push_back(find(text)); // or none
        } else {
            data.push_back((uint32_t)std::stol(text));
        }
    }

    void send(uint32_t id, int opcode, std::vector<uint32_t>& data, bool withMemory) {
        data[0] = id;
        data[1] = (uint32_t)(data.size() * sizeof(uint32_t)) << 16 | (uint32_t)opcode;
        iovec content{data.data(), data.size() * sizeof(uint32_t)};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
        msghdr whole = {};
        whole.msg_iov = &content;
        whole.msg_iovlen = 1;
        if (withMemory) {
            whole.msg_control = control;
            whole.msg_controllen = sizeof control;
            cmsghdr* const file = CMSG_FIRSTHDR(&whole);
            file->cmsg_level = SOL_SOCKET;
            file->cmsg_type = SCM_RIGHTS;
            file->cmsg_len = CMSG_LEN(sizeof(int));
            memcpy(CMSG_DATA(file), &memory, sizeof memory);
        }
        sendmsg(connection, &whole, MSG_NOSIGNAL);
    }

    // One event. False when the display has left the client.
    bool read() {
        uint32_t head[2];
        if (recv(connection, head, sizeof head, MSG_WAITALL) != sizeof head) {
            heard += "the display hung up\n";
            return false;
        }
        std::vector<uint32_t> data((head[1] >> 16) / sizeof(uint32_t) - 2);
        if (!data.empty())
            recv(connection, data.data(), data.size() * sizeof(uint32_t), MSG_WAITALL);
        if (const auto found = objects.find(head[0]); found != objects.end())
            take(found->second, found->second.kind->events[head[1] & 0xffff], data);
        return true;
    }

    void take(const Object& object, const wl_message& event, const std::vector<uint32_t>& data) {
        const std::string name = event.name;
        if (object.kind == &wl_callback_interface) {
            if (object.name == "answer")
                isAnswered = true;
            else
                frames.emplace_back(object.name, lastFrame = data[0]);
            return;
        }
        if (name == "delete_id") {
            const auto gone = objects.find(data[0]);
            if (gone->second.kind != &wl_callback_interface)
                heard += gone->second.name + " is gone\n";
            objects.erase(gone);
            return;
        }
        std::string line = object.name + " " + name;
        size_t at = 0;
        for (const char* c = event.signature; *c; ++c) {
            if (*c == 's' || *c == 'a') {
                const size_t size = data[at++];
                if (*c == 's')
                    line += " '" + std::string((const char*)&data[at]) + "'";
                for (size_t i = 0; *c == 'a' && i < size / 4; ++i)
                    line += (i ? "+" : " ") + std::to_string(data[at + i]);
                at += (size + 3) / 4;
            } else if (*c != '?' && !isdigit((unsigned char)*c)) {
                line += " " + std::to_string((int)data[at++]);
            }
        }
        if (name == "global")
            globals[(const char*)&data[2]] = data[0];
        heard += line + "\n";
    }

    const int connection;
    int memory;
    uint32_t lastId = 2, lastFrame = 0;
    bool isAnswered = false;
    std::map<uint32_t, Object> objects;
    std::map<std::string, uint32_t> globals;
    std::vector<std::pair<std::string, uint32_t>> frames; // in the order in which they were due
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

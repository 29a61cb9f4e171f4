// Hears what objects tell those who are attached to them.
//
//     std::string told;
//     Listener listener([&](symbol* message, void*, void*) { told += message->name; });
//     listener.attach(table);
#pragma once

#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"

#include <functional>
#include <utility>

class Listener {
public:
    using Hear = std::function<void(symbol* message, void* sender, void* data)>;

    explicit Listener(Hear hear) : hear(std::move(hear)) {}
    ~Listener() { // leaves those who are still there
        if (client)
            object_free(client);
    }
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

    void attach(void* x) { // and registers it, unless it is
        if (!client) {
            client = (Client*)object_alloc(class_of());
            client->owner = this;
        }
        object_attach_byptr_register(client, x, gensym("nobox"));
    }
    void detach(void* x) { object_detach_byptr(client, x); }

private:
    struct Client {
        object header;
        Listener* owner;
    };
    static void notify(Client* x, symbol*, symbol* message, void* sender, void* data) {
        x->owner->hear(message, sender, data);
    }
    static zubclass* class_of() {
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("listener", nullptr, nullptr, sizeof(Client), nullptr, 0);
            class_addmethod(made, (method)notify, "notify", ATYPE_CANT, 0);
            return made;
        }();
        return c;
    }

    Hear hear;
    Client* client = nullptr; // the kernel may start after the listener is made
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

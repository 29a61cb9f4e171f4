// For whoever sends an object several messages in turn: any of them may free it.
#pragma once

// Watches an object for as long as it lives itself, on the stack.
class ObjectWatch {
public:
    explicit ObjectWatch(void* x) : x(x), outer(innermost) { innermost = this; }
    ~ObjectWatch() { innermost = outer; }
    ObjectWatch(const ObjectWatch&) = delete;
    ObjectWatch& operator=(const ObjectWatch&) = delete;

    explicit operator bool() const { return x != nullptr; }

    // An object leaves memory.
    static void forget(const void* gone) {
        for (ObjectWatch* each = innermost; each; each = each->outer)
            if (each->x == gone)
                each->x = nullptr;
    }

    void* x; // null once this thread freed it

private:
    ObjectWatch* const outer;

    static thread_local constinit ObjectWatch* innermost
        __attribute__((tls_model("initial-exec"), visibility("hidden")));
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

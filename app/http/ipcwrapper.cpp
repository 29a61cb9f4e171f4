// The class "ipcwrapper": messages to and from a program that listens on a port of this machine, in
// the framework's own form.
#include "app/http/http.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <juce_events/juce_events.h>

#include <cstring>

namespace {
struct ipcwrapper {
    // Has to be the first member, since the framework treats a pointer to the whole as a pointer
    // to an object.
    object ob;
    // Owned by this object: made in ipcwrapper_new, deleted in ipcwrapper_free.
    class WrapperInterprocessConnection* connection;
};

class WrapperInterprocessConnection : public juce::InterprocessConnection {
public:
    // With true, JUCE makes the callbacks below on the message thread. The number marks the start
    // of each message, and the other program must use the same one.
    WrapperInterprocessConnection(ipcwrapper* wrapper, void* receiver, int number)
        : InterprocessConnection(true, 0xf2b49e2c), x(wrapper), owner(receiver), port(number) {}
    // Has to happen here and not in the base class: the callbacks are virtual, and none may arrive
    // once this part of the object is gone.
    ~WrapperInterprocessConnection() override { disconnect(); }

    // Holds up the caller for as long as 2000 milliseconds if nobody answers.
    bool connect() { return connectToSocket("localhost", port, 2000); }

    // Connects first if need be; if that fails, the text is dropped. The final zero is sent too,
    // so "abc" takes 4 bytes.
    void send(const char* text) {
        if (isConnected() || connect())
            sendMessage(juce::MemoryBlock(text, strlen(text) + 1));
    }

    void connectionMade() override {
        cpost("WrapperInterprocessConnection(%p): ZUB SIDE connection made %d\n", (void*)this,
              port);
    }
    void connectionLost() override {
        cpost("WrapperInterprocessConnection(%p): ZUB SIDE connection lost %d\n", (void*)this,
              port);
    }
    // The bytes belong to the message and are gone after this call, so the owner has to copy what
    // it keeps.
    void messageReceived(const juce::MemoryBlock& message) override {
        object_method(owner, "handlemessage"_sym, x, message.getData(), (long)message.getSize());
    }

private:
    ipcwrapper* const x;
    void* const owner;
    const int port;
};
} // namespace

static zubclass* s_class;

static ipcwrapper* ipcwrapper_new(void* owner, long port) {
    auto* const x = (ipcwrapper*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->connection = new WrapperInterprocessConnection(x, owner, int(port));
    // The result isn't looked at: the object is of use without a connection too, as send tries
    // again.
    x->connection->connect();
    return x;
}

static void ipcwrapper_free(ipcwrapper* x) {
    delete x->connection;
}

static long ipcwrapper_connect(ipcwrapper* x) {
    return x->connection->connect();
}

static void ipcwrapper_sendmessage(ipcwrapper* x, const char* text) {
    x->connection->send(text);
}

static void ipcwrapper_disconnect(ipcwrapper* x) {
    x->connection->disconnect(); // what is sent next connects again
}

void ipcwrapper_initclass() {
    zubclass* const c = class_new("ipcwrapper", (method)ipcwrapper_new, (method)ipcwrapper_free,
                                  sizeof(ipcwrapper), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)ipcwrapper_connect, "connect", ATYPE_CANT, 0);
    class_addmethod(c, (method)ipcwrapper_sendmessage, "sendmessage", ATYPE_CANT, 0);
    class_addmethod(c, (method)ipcwrapper_disconnect, "disconnect", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

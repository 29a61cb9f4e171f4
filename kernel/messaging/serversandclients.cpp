// Servers and their clients, which find each other by name.
#include "kernel/object/classic.h"
#include "kernel/object/header.h"
#include "kernel/text/wholechars.h"
#include "zub/class.h"
#include "zub/connection.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstring>

// Links entries into lists that pass messages to keyed monitors, and joins a server with its
// clients under a shared name. A connection record is bound to a symbol made from that name, and
// joining, sending and leaving look it up there. Clients form a chain through links they keep
// themselves, reached by the function given to connection_client. A message walks this chain, and
// the walks under way are listed in s_walks, so that freeing a record or removing a client can
// correct them.
static zubclass* s_dll_class;

void dll_initclass() {
    if (!s_dll_class)
        s_dll_class = class_new("dll", (method)dll_new, (method)dll_free, sizeof(dll), nullptr,
                                ATYPE_CANT, 0);
}

// The entry goes in front of next, which must be the head of its list: an entry already before it
// would not be linked to the new one.
dll* dll_new(dll* next) {
    dll* x = (dll*)object_alloc(s_dll_class);
    if (!x)
        return nullptr;
    x->next = next;
    if (next)
        next->previous = x;
    return x;
}

void dll_free(dll* x) {
    if (x->next)
        x->next->previous = x->previous;
    if (x->previous)
        x->previous->next = x->next;
}

// Replaces all flags, while dll_removeentry clears just the given bits: adding with 6 and removing
// with 2 leaves 4.
long dll_addentry(dll* x, long flags, symbol* key, void* monitor) {
    x->flags = flags;
    object_obex_chuck(x, key);
    return object_obex_storeflags(x, key, monitor, KFLAG_REF);
}

long dll_removeentry(dll* x, long flags, symbol* key) {
    x->flags &= ~(uint64_t)flags;
    return object_obex_chuck(x, key);
}

void dll_notify(dll* x, symbol* key, symbol* selector, long argc, atom* argv) {
    void* monitor = nullptr;
    if (!object_obex_lookup(x, key, &monitor) && monitor)
        object_method(monitor, key, selector, argc, argv);
}

// Named connections.

struct connection {
    tinyobject header;
    symbol* name; // bound to this record
    void* server;
    void* first_client;
    connection_next next_function;
};

// The clients of a connection are being told something.
struct connection_walk {
    connection* record;
    void* next; // client; null at the end, or once the record was freed
    connection_walk* outer;
};

static thread_local connection_walk* s_walks;

static messlist* s_connection_table;

static void connection_free(connection* x) {
    // Empties this thread's walks over the record, so that their loops end without touching it
    // again.
    for (connection_walk* walk = s_walks; walk; walk = walk->outer)
        if (walk->record == x)
            *walk = {nullptr, nullptr, walk->outer};
    if (x->name->thing == x)
        x->name->thing = nullptr;
}

static void c_connection() {
    c_new(gensym("connection"), (method)connection_free, sizeof(connection), 1, 0);
}

static symbol* connection_name(symbol* name) {
    constexpr long longest = 246;
    long length = strlen(name->name);
    if (length > longest)
        length = whole_characters(name->name, longest);
    // sizeof counts the closing zero: 246 + 9 = 255 bytes, enough for the longest name and its
    // suffix.
    char text[longest + sizeof(".connect")];
    snprintf(text, sizeof(text), "%.*s.connect", (int)length, name->name);
    return gensym(text);
}

// Null when the name has none, or is bound to something else.
static connection* connection_find(symbol* name) {
    void* x = name->thing;
    return looks_like_object(x) && object_classname_compare(x, gensym("connection"))
               ? (connection*)x
               : nullptr;
}

static connection* connection_new(symbol* name) {
    connection* x = (connection*)obj_new(&s_connection_table, c_connection);
    if (!x)
        return nullptr;
    memset((char*)x + sizeof(tinyobject), 0, sizeof(connection) - sizeof(tinyobject));
    x->name = name;
    name->thing = x;
    return x;
}

// The client after this one, and where the client keeps it.
static void* successor(connection* x, void* client, void*** link) {
    *link = nullptr;
    return x->next_function(client, link);
}

// A client may leave while it is told, and so may others and the server.
static void connection_message(connection* x, symbol* selector, void* argument) {
    if (!x->next_function)
        return;
    void* server = x->server;
    connection_walk walk = {x, x->first_client, s_walks};
    s_walks = &walk;
    while (void* client = walk.next) {
        void** link;
        // Read before the call, as the client may be gone after it. With clients A, B and C, B is
        // next while A is told; if B leaves meanwhile, connection_deleteclient puts C here.
        walk.next = successor(x, client, &link);
        getfn(client, selector)(client, server, argument);
    }
    s_walks = walk.outer;
}

static void connection_appendclient(connection* x, void* client) {
    if (!x->first_client) {
        x->first_client = client;
        return;
    }
    void** link;
    // When the loop runs out, link is the place where the last client keeps its successor.
    for (void* each = x->first_client; each; each = successor(x, each, &link))
        if (each == client)
            return; // chained to itself, it would be told for ever
    if (link)
        *link = client;
}

static void connection_deleteclient(connection* x, void* client) {
    void** link;
    void* next;
    // This points to whatever holds the client: first_client, or the link of the client before it.
    // Removing B from A, B, C thus writes C into A's link.
    void** place = &x->first_client;
    while (place && *place && *place != client) {
        successor(x, *place, &link);
        place = link;
    }
    if (!place || !*place)
        return;
    next = successor(x, client, &link);
    *place = next;
    if (link)
        *link = nullptr; // it may come back as the last one
    for (connection_walk* walk = s_walks; walk; walk = walk->outer)
        if (walk->record == x && walk->next == client)
            walk->next = next;
}

static void connection_deleteserver(connection* x) {
    if (!x->first_client) {
        freeobject(x);
        return;
    }
    // Kept aside, because the record may be freed while its clients are told.
    symbol* key = x->name;
    void* server = x->server;
    connection_message(x, gensym("freeserver"), nullptr);
    // A client may have brought another one.
    if ((x = connection_find(key)) && x->server == server)
        x->server = nullptr;
}

void connection_server(void* server, symbol* name) {
    symbol* key = connection_name(name);
    connection* x = connection_find(key);
    if (!x) {
        if ((x = connection_new(key)))
            x->server = server;
        return;
    }
    if (x->server)
        connection_message(x, gensym("freeserver"), nullptr);
    if ((x = connection_find(key))) {
        // Set before the message, since connection_message hands x->server to the clients.
        x->server = server;
        connection_message(x, gensym("newserver"), nullptr);
    }
}

// Answers the server, or null when there is none yet. With a server of another class it answers -1
// and doesn't add the client. The class of a server that comes later isn't checked.
void* connection_client(void* client, symbol* name, symbol* server_class, method next) {
    symbol* key = connection_name(name);
    connection* x = connection_find(key);
    if (!x && !(x = connection_new(key)))
        return nullptr;
    if (x->server && !object_classname_compare(x->server, server_class))
        return (void*)-1;
    if (next) { // else nothing can reach it, also not to let it leave
        // The record keeps one function for all its clients, the latest, so clients of a name must
        // keep their links in the same way.
        x->next_function = (connection_next)next;
        connection_appendclient(x, client);
    }
    return x->server;
}

void connection_send(void* server, symbol* name, symbol* selector, void* argument) {
    connection* x = connection_find(connection_name(name));
    // Only the current server gets through, so one that was replaced reaches nobody.
    if (x && x->server == server)
        connection_message(x, selector, argument);
}

void connection_delete(void* client_or_server, symbol* name) {
    connection* x = connection_find(connection_name(name));
    if (!x)
        return;
    if (x->server == client_or_server)
        connection_deleteserver(x);
    else
        connection_deleteclient(x, client_or_server);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

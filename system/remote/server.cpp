/*
 * Lets other programs make, find, call and free objects of this one. A connection's thread reads a
 * message, queues a request that lives on its own stack, and sleeps until the main thread has run
 * the operation and left a reply for it to send. Objects are known to the others by numbers, which
 * lead to a name and through it to the object. While the main thread waits for an answer of its
 * own, it goes on serving requests, so passes can nest and a request may even free the server. The
 * shared queue, its lock and its closed flag keep that orderly.
 */
#include "system/remote/server.h"

#include "kernel/checks.h"
#include "kernel/object/header.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "system/remote/connection.h"
#include "system/remote/trace.h"
#include "system/smallclass.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

namespace {
// Lives on the thread of its connection, which waits until the main thread has written the reply,
// and then sends it: a program that reads nothing holds up only that thread.
struct request {
    void* connection;
    remotemessage message;
    // Written by the main thread without the lock; the connection's thread reads it only after it
    // has seen done under the lock.
    std::string reply;
    bool done = false;
    bool dropped = false; // nobody will serve it any more
};

// What the server shares with the threads of its connections, which may outlive it.
struct requestqueue {
    std::mutex lock;                 // guards the members below
    std::condition_variable arrived; // also: the main thread has its own answer
    std::condition_variable served;  // also: a connection is over
    std::deque<request*> pending;
    std::set<void*> connections; // in use, but for those of requests that are being served
    // Set once, by zubserver_free, and never cleared: from then on no connection enters and no
    // request is queued.
    bool closed = false;

    static bool is_due(const request* r, bool fromread) {
        return !fromread || !(r->message.flags & REMOTE_NOT_WHILE_WAITING);
    }
    // Hands out the oldest request that is due, or null. Its connection leaves the set under the
    // same lock: if the request frees the server, zubserver_free would otherwise interrupt the
    // connection that still needs its reply, and wait for a thread that is itself waiting for the
    // main thread.
    request* take(bool fromread) {
        std::lock_guard hold(lock);
        const auto found =
            std::ranges::find_if(pending, [&](const request* r) { return is_due(r, fromread); });
        if (found == pending.end())
            return nullptr;
        request* const r = *found;
        pending.erase(found);
        connections.erase(r->connection);
        return r;
    }
};

// An object that other programs know by a number. It is what its name is bound to.
struct serverobject {
    symbol* name;
    // Decides whether serve_free also frees the object or merely forgets its number.
    bool owned; // they made it
};
} // namespace

struct zubserver {
    object ob;
    // The queue and the objects are made with new in zubserver_new and deleted in zubserver_free.
    // The queue itself lives on while a connection's thread holds a reference.
    std::shared_ptr<requestqueue>* queue;
    std::unordered_map<int64_t, serverobject>* objects;
    void* listening;
    // Starts at 1 and only grows, so the number of a forgotten object never comes to mean another
    // one.
    int64_t nextid;
    atom startparam;
    symbol* remoteurl;
    qelem* service;
};

static zubclass* s_serverclass;
static zubserver* s_server;
// Null between requests. When passes nest it is the innermost request, and the outer one comes
// back afterwards.
static request* s_current; // which the main thread is serving
static std::string s_commandline;

// Connections' threads look their server up: it may be gone when they get there.
static std::mutex s_queuelock; // guards the next line
static std::unordered_map<zubserver*, std::shared_ptr<requestqueue>> s_queues;

// Uses x as a key without looking into it, so a pointer to a freed server is harmless here. The
// returned reference keeps the queue alive for the caller.
static std::shared_ptr<requestqueue> queue_of(zubserver* x) {
    std::lock_guard hold(s_queuelock);
    const auto found = s_queues.find(x);
    return found == s_queues.end() ? nullptr : found->second;
}

// Requests, on the threads of their connections.

// Waits for the reply. False when there will be none.
static bool wait_for_reply(zubserver* x, requestqueue& queue, request& r) {
    std::unique_lock hold(queue.lock);
    if (queue.closed)
        return false;
    queue.pending.push_back(&r);
    // The lock is still held and closed was false, so x and its qelem exist: zubserver_free must
    // set closed under this lock before it frees them.
    qelem_set(x->service);
    // The qelem alone wouldn't do: the main thread may be asleep in zubremote_readmessage, which
    // waits for this condition.
    queue.arrived.notify_all();
    queue.served.wait(hold, [&] { return r.done || r.dropped; });
    return r.done;
}

// False when the server is closing or the connection is in the set already. While it is in the
// set, zubserver_free can interrupt it.
static bool enter(requestqueue& queue, void* connection) {
    std::lock_guard hold(queue.lock);
    return !queue.closed && queue.connections.insert(connection).second;
}

static long answer_request(zubserver* x, requestqueue& queue, void* connection) {
    request r = {connection, {}, {}};
    // The connection enters before the read, so that zubserver_free can end a read that is
    // blocked.
    if (!enter(queue, connection) || zubremote_readmessage(connection, r.message))
        return -1;
    if (!wait_for_reply(x, queue, r)) {
        remote_trace("zubservercontext_free: x=%p\n", (void*)&r);
        return -1;
    }
    remote_trace("zubserver_handleconnection: x=%p connection=%p msc=%p waitcompletion returned\n",
                 (void*)x, connection, (void*)&r);
    // take removed the connection from the set, so it enters again before the thread blocks on it.
    // If the server closed meanwhile, the reply is still sent, but nobody could interrupt the wait
    // for the other side to disconnect, so that is left out.
    const bool stays = enter(queue, connection); // the reply may be what stopped the server
    zubremote_sendbytes(connection, r.reply);
    if (stays)
        object_method(connection, "waitforclientdisconnect"_sym);
    remote_trace("zubserver_handleconnection: x=%p connection=%p msc=%p waitforclientdisconnect "
                 "returned\n",
                 (void*)x, connection, (void*)&r);
    remote_trace("zubservercontext_free: x=%p\n", (void*)&r);
    return 0;
}

// Owns the connection and frees it on every path, also when the server is gone and nothing was
// read.
static long zubserver_handleconnection(zubserver* x, void* connection) {
    remote_trace("zubserver_handleconnection: x=%p connection=%p\n", (void*)x, connection);
    const std::shared_ptr<requestqueue> queue = queue_of(x);
    const long result = queue ? answer_request(x, *queue, connection) : -1;
    if (queue) {
        std::lock_guard hold(queue->lock);
        // The connection leaves the set before it is freed, or zubserver_free could interrupt a
        // dead object. The notification lets that function see that the set is empty.
        queue->connections.erase(connection);
        queue->served.notify_all();
    }
    object_free(connection);
    return result;
}

// The operations, on the main thread.

static std::string reply(const request& r, const std::vector<atom>& atoms, long contentlength = 0,
                         const void* content = nullptr) {
    // The answer's selector comes from the question's: object_get is answered by
    // object_get_response.
    const std::string selector = std::string(r.message.selector->name) + "_response";
    return zubremote_writemessage(gensym(selector.c_str()), long(atoms.size()), atoms.data(), 0,
                                  contentlength, content);
}

static bool are_names(const std::vector<atom>& atoms, size_t count) {
    // The size is checked first, since the range below would otherwise run past the end of a short
    // message.
    return atoms.size() >= count &&
           std::all_of(atoms.begin(), atoms.begin() + long(count),
                       [](const atom& a) { return a.type == ATYPE_SYM && *a.value.as_sym->name; });
}

// Hangs on an object that another program made, and unbinds its name when it goes.
namespace {
struct namebinding {
    tinyobject ob;
    symbol* name;
};
} // namespace

static void namebinding_free(namebinding* x) {
    // The entry in the server's table stays, but its name now leads to nothing: find_object gives
    // null for the number, and serve_free can still remove it.
    x->name->thing = nullptr;
}

static smallclass s_namebindings("remotebinding", (method)namebinding_free, sizeof(namebinding));

// The table stores names, not pointers, so an object made for another program needs a name of its
// own. Full objects also carry the binding that clears the name when they are freed.
static symbol* bind_new_name(void* object) {
    symbol* const name = symbol_unique();
    name->thing = object;
    if (is_full_object(object)) {
        auto* const binding = (namebinding*)s_namebindings.make();
        binding->name = name;
        object_obex_store(object, name, binding);
    }
    return name;
}

static int64_t add_object(zubserver* x, symbol* name, bool owned) {
    const int64_t id = x->nextid++;
    (*x->objects)[id] = {name, owned};
    return id;
}

// Null when it is gone, or was never there.
static void* find_object(zubserver* x, const std::vector<atom>& atoms) {
    // A message without atoms is treated like an unknown number.
    const auto found =
        atoms.empty() ? x->objects->end() : x->objects->find(atom_getlong(atoms.data()));
    if (found == x->objects->end())
        return nullptr;
    // The name is resolved anew at each use, so a number from serve_get follows whatever its name
    // is bound to now.
    void* const object = bound_object(found->second.name);
    if (!object)
        remote_trace("zubserver_getobjectfromid: NULL object: so=%p bound_symbol=%s\n",
                     (void*)&found->second, found->second.name->name);
    return object;
}

// The atoms are a namespace, a class name and then the constructor's arguments. The reply is an
// error code and a number: 0 and 5 for the fifth entry, -1 and 0 on failure.
static std::string serve_new(zubserver* x, request& r) {
    std::vector<atom>& atoms = r.message.atoms;
    void* made = nullptr;
    for (int attempt = 0; are_names(atoms, 2) && !made && attempt < 2; ++attempt) {
        made = object_new_typed(atoms[0].value.as_sym, atoms[1].value.as_sym,
                                long(atoms.size()) - 2, atoms.data() + 2);
        // Only the first failure leads here. A cycle~ box is made and freed if dsp isn't bound
        // yet, and then the same object is tried a second time.
        if (!made && attempt == 0) {
            cpost("loading audio lib!\n");
            if (!"dsp"_sym->thing)
                object_free(object_new_typed("box"_sym, "cycle~"_sym, 0, nullptr));
        }
    }
    // If the constructor freed the server, x is dangling, so it is compared with s_server before
    // anything in it is used. reply needs only r, which its waiting thread keeps alive.
    if (!made || s_server != x) // its constructor may do anything
        return reply(r, {long_value(-1), long_value(0)});
    return reply(r, {long_value(0), long_value(add_object(x, bind_new_name(made), true))});
}

// Gives a number to an object that already has a name. It isn't owned, and asking twice gives two
// numbers for the same object.
static std::string serve_get(zubserver* x, request& r) {
    const std::vector<atom>& atoms = r.message.atoms;
    if (!are_names(atoms, 1) || !bound_object(atoms[0].value.as_sym))
        return reply(r, {long_value(-1), long_value(0)});
    return reply(r, {long_value(0), long_value(add_object(x, atoms[0].value.as_sym, false))});
}

static std::string serve_free(zubserver* x, request& r) {
    // Looked up before the entry goes, because the entry is the way to the object. An entry whose
    // object is already gone is still removed, and that counts as success.
    void* const object = find_object(x, r.message.atoms);
    const auto found = r.message.atoms.empty()
                           ? x->objects->end()
                           : x->objects->find(atom_getlong(r.message.atoms.data()));
    if (found == x->objects->end())
        return reply(r, {long_value(-1)});
    const bool owned = found->second.owned;
    // The entry goes first and owned is copied before that: freeing the object can run code that
    // changes the table or frees the server, and nothing of x is used afterwards.
    x->objects->erase(found);
    if (owned && object)
        object_free(object);
    return reply(r, {long_value(0)});
}

// The atoms are a number, a method's name and its arguments: with 5, set and 7, the method set of
// object 5 gets one argument. The reply holds the error code and the result.
static std::string serve_method(zubserver* x, request& r) {
    std::vector<atom>& atoms = r.message.atoms;
    void* const object = find_object(x, atoms);
    if (!object || atoms.size() < 2 || atoms[1].type != ATYPE_SYM)
        return reply(r, {long_value(-1)});
    symbol* const selector = atoms[1].value.as_sym;
    remote_trace("zubservercontext_object_method_typed: calling %s method on %p\n", selector->name,
                 object);
    atom result = {};
    const long failed =
        object_method_typed(object, selector, long(atoms.size()) - 2, atoms.data() + 2, &result);
    if (result.type != ATYPE_OBJ || !result.value.as_obj)
        return reply(r, {long_value(failed), result});
    // Objects travel by value.
    void* const given = result.value.as_obj;
    // An object can't be sent as a pointer, so its class name takes its place in the reply and its
    // serialized bytes follow as content. Without bytes the result becomes 0.
    sysmem_handle bytes = nullptr;
    if (zgetfn(given, "serializeblob"_sym))
        object_method(given, "serializeblob"_sym, &bytes);
    else
        cpost("zubservercontext_object_method_typed: object atom but no serializeblob\n");
    if (bytes)
        atom_setsym(&result, object_classname(given));
    else
        atom_setlong(&result, 0);
    // The reply is built before the handle and the object are released, since it reads the bytes
    // from the handle.
    const std::string text =
        reply(r, {long_value(failed), result}, bytes ? long(sysmem_handlesize(bytes)) : 0,
              bytes ? *bytes : nullptr);
    if (bytes)
        sysmem_freehandle(bytes);
    // The result is freed here whether or not it could be serialized.
    object_free(given);
    return text;
}

static std::string serve_setattribute(zubserver* x, request& r) {
    std::vector<atom>& atoms = r.message.atoms;
    void* const object = find_object(x, atoms);
    if (!object || atoms.size() < 2 || atoms[1].type != ATYPE_SYM)
        return reply(r, {long_value(-1)});
    remote_trace("zubservercontext_object_attr_setvalueof: attrname=%s and obj=%p\n",
                 atoms[1].value.as_sym->name, object);
    return reply(r, {long_value(object_attr_setvalueof(object, atoms[1].value.as_sym,
                                                       long(atoms.size()) - 2, atoms.data() + 2))});
}

static std::string serve_getattribute(zubserver* x, request& r) {
    const std::vector<atom>& atoms = r.message.atoms;
    void* const object = find_object(x, atoms);
    if (!object || atoms.size() < 2 || atoms[1].type != ATYPE_SYM)
        return reply(r, {long_value(-1)});
    remote_trace("zubservercontext_object_attr_getvalueof: attrname=%s obj=%p\n",
                 atoms[1].value.as_sym->name, object);
    long count = 0;
    atom* values = nullptr;
    // The call in the initializer also fills count and values, so it has to come before they are
    // read. An attribute holding 3 and 4 is answered with 0, 3, 4: the error code first.
    std::vector<atom> answer = {
        long_value(object_attr_getvalueof(object, atoms[1].value.as_sym, &count, &values))};
    if (values) {
        answer.insert(answer.end(), values, values + count);
        sysmem_freeptr(values);
    }
    return reply(r, answer);
}

// Finds the operation by the selector's text. Unknown selectors get a reply of -1 too, so the
// other program isn't left waiting.
static std::string serve(zubserver* x, request& r) {
    const struct {
        const char* selector;
        std::string (*serve)(zubserver*, request&);
    } operations[] = {
        {"object_new_typed", serve_new},
        {"object_get", serve_get},
        {"object_free", serve_free},
        {"object_method_typed", serve_method},
        {"object_attr_setvalueof", serve_setattribute},
        {"object_attr_getvalueof", serve_getattribute},
    };
    for (const auto& each : operations)
        if (!strcmp(r.message.selector->name, each.selector))
            return each.serve(x, r);
    return reply(r, {long_value(-1)});
}

// `fromread`: the main thread waits for an answer of its own.
static void zubserver_serviceconnections(bool fromread) {
    if (!s_server)
        return;
    // Goes above 1 when a request being served makes the main thread wait for an answer, which
    // starts another pass inside this one.
    static int entercount;
    remote_trace("zubserver_serviceconnections: fromread=%s entercount=%d\n",
                 fromread ? "true" : "false", ++entercount);
    const std::shared_ptr<requestqueue> queue = *s_server->queue; // a request may free the server
    size_t count;
    {
        std::lock_guard hold(queue->lock);
        count = queue->pending.size(); // later ones wait for the next pass, as other work does
    }
    // Ends after count requests, or earlier when none is due or a nested pass has taken them. Once
    // the server is freed, its queue is empty and take gives null, so s_server is valid whenever
    // there is a request.
    while (request* const r = count-- ? queue->take(fromread) : nullptr) {
        request* const outer = std::exchange(s_current, r);
        r->reply = serve(s_server, *r);
        s_current = outer;
        // The request lives on the stack of a thread that may return as soon as it sees done. So
        // the reply and s_current are settled before, and r isn't touched after the lock is
        // released.
        std::lock_guard hold(queue->lock);
        r->done = true;
        queue->served.notify_all();
    }
    --entercount;
}

// The content belongs to the request being served, so the pointer is good only until that request
// is done. Empty content gives null and 0 but still succeeds; -1 means that no request is being
// served.
long zubserver_getcontent(long* length, void** content) {
    const bool given = s_current && !s_current->message.content.empty();
    *length = given ? long(s_current->message.content.size()) : 0;
    *content = given ? s_current->message.content.data() : nullptr;
    return s_current ? 0 : -1;
}

long g_zubremote_patience = 10000;

// Other threads simply read. The main thread leaves the reading to a helper and serves requests
// meanwhile, because the other program may need something from this one before it can answer: if
// both just waited, neither would go on.
long zubremote_readmessage(void* connection, remotemessage& message) {
    static std::atomic<int> serial = 0;
    const int number = ++serial;
    const bool main = systhread_ismainthread();
    remote_trace("zubremote_readmessage in(%d): called on %s thread\n", number,
                 main ? "main" : "secondary");
    long result = 0;
    if (!main) {
        result = zubremote_doreadmessage(connection, message);
    } else {
        // Shared with the helper by address, which works because the helper is joined before this
        // function returns. Without a server the queue is a private one, used for its lock and
        // condition. The reference keeps it alive even if a request frees the server.
        struct reader {
            void* connection;
            remotemessage& message;
            std::shared_ptr<requestqueue> queue;
            long result = 0;
            bool done = false;
        } r = {connection, message, s_server ? *s_server->queue : std::make_shared<requestqueue>()};
        const auto read = [](reader* r) -> void* {
            // Reads without the lock, or no request could be queued until the answer came.
            r->result = zubremote_doreadmessage(r->connection, r->message);
            std::lock_guard hold(r->queue->lock);
            r->done = true;
            r->queue->arrived.notify_all();
            return nullptr;
        };
        systhread* thread;
        if (systhread_create((method)(void* (*)(reader*))read, &r, 0, 0, 0, &thread))
            return 0; // nothing was read: no answer that anybody expects
        std::unique_lock hold(r.queue->lock);
        while (!r.done) {
            // The pass takes the same lock, which isn't recursive, so it must be free here.
            hold.unlock();
            zubserver_serviceconnections(true);
            hold.lock();
            // Counts only requests that may be served during a wait. One that has to wait longer
            // would otherwise wake this loop again and again without being taken. The condition is
            // also checked before sleeping, so what arrived during the pass isn't missed.
            const auto has_news = [&] {
                return r.done || std::ranges::any_of(r.queue->pending, [](const request* each) {
                           return requestqueue::is_due(each, true);
                       });
            };
            // The time starts anew after each piece of news: with 10000, ten seconds of silence
            // end the read. The loop then goes on until the helper reports that it is done.
            if (!r.queue->arrived.wait_for(hold, std::chrono::milliseconds(g_zubremote_patience),
                                           has_news))
                connection_interrupt(connection); // ends the reader
        }
        hold.unlock();
        systhread_join(thread, nullptr);
        result = r.result;
    }
    remote_trace("zubremote_readmessage out(%d): err=%d s=%s argc=%d flags=%d contentlength=%d\n",
                 number, int(result), message.selector ? message.selector->name : "(null)",
                 int(message.atoms.size()), int(message.flags), int(message.contentlength));
    return result;
}

// The server itself.

static void serve_pending(zubserver*) {
    // Here the main thread waits for nothing, so requests marked REMOTE_NOT_WHILE_WAITING are
    // served as well.
    zubserver_serviceconnections(false);
}

static void free_instance() {
    object_free(s_server);
}

zubserver* zubserver_new() {
    main_thread_only();
    zubremote_init();
    auto* const x = (zubserver*)object_alloc(s_serverclass);
    if (!x)
        return nullptr;
    x->queue = new std::shared_ptr<requestqueue>(std::make_shared<requestqueue>());
    x->objects = new std::unordered_map<int64_t, serverobject>;
    x->nextid = 1;
    x->service = qelem_new(x, (method)serve_pending);
    {
        // The queue is registered before the server can listen, so that the first connection's
        // thread already finds it.
        std::lock_guard hold(s_queuelock);
        s_queues[x] = *x->queue;
    }
    s_server = x;
    "s_zubserver_instance"_sym->thing = x;
    // The static makes this happen once, however many servers come and go. The task frees
    // whichever server exists when the program quits.
    static const bool ends_with_program = [] {
        quittask_install((method)free_instance, nullptr);
        return true;
    }();
    (void)ends_with_program;
    return x;
}

zubserver* zubserver_instance() {
    return s_server;
}

// The order matters: first no new connections, then no way to find the queue, then the queue is
// closed and its threads are woken. Only after that do the qelem and the tables go.
static void zubserver_free(zubserver* x) {
    zubserver_stop(x);
    if (s_server == x) {
        s_server = nullptr;
        "s_zubserver_instance"_sym->thing = nullptr;
    }
    {
        std::lock_guard hold(s_queuelock);
        s_queues.erase(x);
    }
    if (!x->queue)
        return;
    {
        requestqueue& queue = **x->queue;
        std::unique_lock hold(queue.lock);
        queue.closed = true;
        // Emptying pending also ends a pass that is under way, if a request in it is what frees
        // the server.
        for (request* each : std::exchange(queue.pending, {}))
            each->dropped = true;
        // Ends reads and waits that block. The connection of a request being served isn't in the
        // set, so its reply can still go out.
        for (void* each : queue.connections)
            connection_interrupt(each);
        queue.served.notify_all();
        // They end at once, but a program that ends first would pull the system from under them.
        queue.served.wait_for(hold, std::chrono::seconds(1),
                              [&] { return queue.connections.empty(); });
    }
    qelem_free(x->service);
    delete x->objects; // objects that others made stay
    // Drops the server's own reference; threads that are still finishing hold theirs.
    delete x->queue;
}

static void start_listening(void* connection, symbol* selector, long argc, atom* argv) {
    if (object_method(connection, selector, selector, argc, argv))
        cpost("zubserver: can't listen on %s\n", argv->type == ATYPE_SYM
                                                     ? argv->value.as_sym->name
                                                     : std::to_string(atom_getlong(argv)).c_str());
}

void zubserver_start(zubserver* x, symbol*, long argc, const atom* argv) {
    main_thread_only();
    if (x->listening)
        zubserver_stop(x);
    atom where[2];
    if (argc && argv && argv->type == ATYPE_LONG) {
        const long port = atom_getlong(argv);
        x->startparam = where[0] = *argv;
        // The published URL names the port after the one listened on: 7401 for 7400.
        x->remoteurl = gensym(("zubremote://127.0.0.1:" + std::to_string(port + 1)).c_str());
    } else {
        // Without a number the server publishes a fixed name and listens on that name with _LS
        // added.
        x->remoteurl = "qdv64_818"_sym;
        atom_setsym(&x->startparam, x->remoteurl);
        atom_setsym(&where[0], "qdv64_818_LS"_sym);
    }
    atom_setobj(&where[1], x);
    x->listening = object_new_typed("nobox"_sym, "tcpconnection"_sym, 0, nullptr);
    // Listening starts later, from the main thread's queue, so a failure isn't known here:
    // start_listening posts it.
    if (x->listening)
        defer_low(x->listening, (method)start_listening, "startlistening"_sym, 2, where);
}

// Gives -1 when there is nothing to stop. Connections that are already open go on; zubserver_free
// is what ends those.
long zubserver_stop(zubserver* x) {
    main_thread_only();
    if (!x || !x->listening)
        return -1;
    const long result = (long)object_method(x->listening, "stoplistening"_sym);
    object_free(std::exchange(x->listening, nullptr));
    return result;
}

void zubserver_setcommandline(const char* text) {
    s_commandline = text ? text : "";
}

symbol* zubserver_getremoteurl() {
    constexpr const char* option = "/sms ";
    const size_t place = s_commandline.find(option);
    // Tries again at each call as long as there is no server, so a call that comes before zub is
    // bound does no harm.
    if (!s_server && place != std::string::npos && "zub"_sym->thing) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, s_commandline.c_str() + place + strlen(option));
        // Only the first atom after the option counts: "/sms 7400 more" gives 7400, and nothing
        // after it gives 0. It is copied before the atoms are freed.
        atom port = count ? atoms[0] : long_value(0);
        sysmem_freeptr(atoms);
        object_method_typed("zub"_sym->thing, "startzubserver"_sym, 1, &port, nullptr);
    }
    return s_server ? s_server->remoteurl : nullptr;
}

void zubremote_init() {
    // The class pointer doubles as the sign that all this has been done, since a class must not be
    // registered twice.
    if (s_serverclass)
        return;
    zubclass* const c = class_new("zubserver", nullptr, (method)zubserver_free, sizeof(zubserver),
                                  nullptr, ATYPE_NOTHING);
    class_addmessages(c, {{"start", (method)zubserver_start},
                          {"stop", (method)zubserver_stop},
                          {"handleconnection", (method)zubserver_handleconnection}});
    class_addattr(c, attr_offset_new("startparam", "atom"_sym, 0, nullptr, nullptr,
                                     offsetof(zubserver, startparam)));
    class_register("nobox"_sym, c);
    s_serverclass = c;
    connection_initclasses();
    remoteobject_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

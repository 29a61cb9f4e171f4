// The class "jurl": one web request at a time, as a dictionary describes it. The answer goes to a
// receiver on the main thread, or is waited for and handed back as text.
#include "app/http/http.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <juce_events/juce_events.h>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

namespace {
struct jurl {
    object ob;
    // A pointer to a shared_ptr, because the object's memory comes from object_alloc and no
    // constructor runs for its members.
    std::shared_ptr<struct fetch>* current; // the request that runs, or null
};

// Shared by the object and the thread. Who no longer waits for the answer only cancels it: the
// thread may be looking for the server's address, and nobody can stop that.
struct fetch {
    jurl* owner; // null: nobody waits. Main thread
    void* receiver;
    symbol* message;

    std::unique_ptr<juce::WebInputStream> stream;
    juce::MemoryBlock body;
    juce::StringPairArray headers{true}; // in any case
    // Stays 0 when no connection came about, and the receiver gets it like that.
    int status = 0;
};
} // namespace

static zubclass* s_class;

static std::mutex s_lock; // guards the threads that run
static std::condition_variable s_ended;
// Plain pointers: the thread's own shared_ptr keeps a fetch alive until it has taken itself out of
// this set.
static std::set<fetch*> s_running;

// Runs on the request's own thread, or on the caller's if that waits for the answer. A failure is
// seen only by the empty body and the status 0.
static void read_answer(fetch& f) {
    if (f.stream->connect(nullptr)) {
        f.stream->readIntoMemoryBlock(f.body);
        f.headers = f.stream->getResponseHeaders();
        f.status = f.stream->getStatusCode();
    }
}

static void cancel_all() {
    // The lock keeps the threads from leaving the set during the loop. The wait then releases it,
    // so that they can, and ends after a second at the latest, even if one still hangs.
    std::unique_lock hold(s_lock);
    for (fetch* each : s_running)
        each->stream->cancel();
    s_ended.wait_for(hold, std::chrono::seconds(1), [] { return s_running.empty(); });
}

static std::string text_of(const fetch& f) {
    return juce::String::createStringFromData(f.body.getData(), int(f.body.getSize()))
        .toStdString();
}

// Takes the request off the object. Its answer will find nobody.
static std::shared_ptr<fetch> give_up(jurl* x) {
    // Needs a request that runs. The object is free for the next one at once, while f keeps the
    // fetch alive after the holder has deleted its pointer.
    const std::unique_ptr<std::shared_ptr<fetch>> holder(std::exchange(x->current, nullptr));
    const std::shared_ptr<fetch> f = *holder;
    f->owner = nullptr;
    // Null if the receiver was freed in the meantime; then there is nothing to detach from.
    if (f->receiver)
        object_detach_byptr(x, f->receiver);
    return f;
}

static void deliver(const std::shared_ptr<fetch>& f) {
    jurl* const x = f->owner;
    if (!x)
        return;
    void* const receiver = f->receiver;
    give_up(x); // the receiver may ask for the next page at once, or free the object
    // The receiver was freed while the request ran, so nobody is left to free this object, and it
    // goes too.
    if (!receiver) {
        object_free(x);
        return;
    }
    _hashtab* const headers = hashtab_new(0);
    // The values are symbols, which must outlive the table, so it only refers to them.
    hashtab_flags(headers, KFLAG_REF);
    for (const juce::String& key : f->headers.getAllKeys())
        hashtab_storesym(headers, gensym(key.toRawUTF8()), gensym(f->headers[key].toRawUTF8()));
    const std::string text = text_of(*f);
    // Text and headers last only for this call. The object isn't touched afterwards, as the
    // receiver may have freed it.
    object_method(receiver, f->message, x, text.c_str(), headers, (long)f->status);
    freeobject(headers);
}

// Takes over the pointer, since a thread can be given no more than that, and deletes it at the
// end.
static void* run_fetch(std::shared_ptr<fetch>* given) {
    const std::unique_ptr<std::shared_ptr<fetch>> holder(given);
    const std::shared_ptr<fetch> f = *holder;
    systhread_set_name("url");
    read_answer(*f);
    {
        std::lock_guard hold(s_lock);
        s_running.erase(f.get());
        s_ended.notify_all();
    }
    // The copy of f in the lambda keeps the fetch alive after this thread has ended.
    juce::MessageManager::callAsync([f] { deliver(f); });
    return nullptr;
}

static std::unique_ptr<juce::WebInputStream> stream_of(_dictionary* request, const char* address) {
    juce::URL url(juce::String::fromUTF8(address));
    _dictionary* const parameters = dictionary_in(request, "params"_sym);
    for (symbol* const key : keys_of(parameters)) {
        long count = 0, size = 0;
        atom* values = nullptr;
        char* text = nullptr;
        // Both calls give 0 when they succeed. The atoms of a key become one text, so 1 and 2 are
        // sent as "1 2". A key that can't be read is left out.
        if (!dictionary_getatoms(parameters, key, &count, &values) &&
            !atom_gettext(count, values, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE))
            url =
                url.withParameter(juce::String::fromUTF8(key->name), juce::String::fromUTF8(text));
        sysmem_freeptr(text);
    }

    const char *body = nullptr, *type = nullptr;
    // The key postdata alone makes this a POST, even with an empty text.
    const bool post = !dictionary_getstring(request, "postdata"_sym, &body) && body;
    if (post && *body)
        url = url.withPOSTData(juce::String::fromUTF8(body));
    // With false, the parameters stay in the address, also for a POST.
    auto stream = std::make_unique<juce::WebInputStream>(url, false);
    if (post) {
        if (dictionary_getstring(request, "postdatamimetype"_sym, &type) || !type || !*type)
            type = "application/json";
        stream->withExtraHeaders("Content-Type: " + juce::String::fromUTF8(type) + "\r\n");
        stream->withCustomRequestCommand("POST"); // also without a byte to send
    }
    // If the dictionary has no timeout, 0 remains, which JUCE takes as the system's default.
    long limit = 0;
    dictionary_getlong(request, "timeout"_sym, &limit);
    stream->withConnectionTimeout(int(limit)).withNumRedirectsToFollow(5);
    return stream;
}

static void jurl_dictionary(jurl* x, _dictionary* request, char** result) {
    // Set first, so that the caller finds null after each early return.
    if (result)
        *result = nullptr;
    if (x->current) {
        error("url is busy");
        return;
    }
    symbol* address = nullptr;
    if (dictionary_getsym(request, "url"_sym, &address) || !address || !*address->name) {
        object_error(x, "dictionary: no url");
        return;
    }
    void* receiver = nullptr;
    dictionary_getobject(request, "receiver"_sym, &receiver);
    // Nobody would get the answer, so nothing is requested.
    if (!receiver && !result)
        return;
    const auto f = std::make_shared<fetch>();
    f->stream = stream_of(request, address->name);
    if (!receiver) {
        read_answer(*f);
        const std::string text = text_of(*f);
        // The caller owns this memory, which has room for the final zero: 4 bytes for "abc". An
        // empty answer leaves null, just like a failure.
        if (!text.empty() && (*result = (char*)sysmem_newptr(text.size() + 1)))
            memcpy(*result, text.c_str(), text.size() + 1);
        return;
    }
    const char* message = nullptr;
    dictionary_getstring(request, "receiver_method"_sym, &message);
    f->message = message && *message ? gensym(message) : "response"_sym;
    f->owner = x;
    f->receiver = receiver;
    object_attach_byptr_register(x, receiver, "nobox"_sym); // tells when it is freed
    x->current = new std::shared_ptr<fetch>(f);
    {
        // Must come before the thread starts. A quick thread could otherwise take itself out
        // before it was put in, and its pointer would stay in the set for good.
        std::lock_guard hold(s_lock);
        s_running.insert(f.get());
    }
    systhread* thread;
    auto* const given = new std::shared_ptr<fetch>(f);
    // Zero means that the thread runs, and run_fetch then deletes what it was given.
    if (!systhread_create((method)run_fetch, given, 0, 0, 0, &thread)) {
        systhread_detach(thread);
        return;
    }
    // No thread has taken this over. The receiver still gets its answer, empty and with status 0,
    // but only after this method has returned.
    delete given;
    std::lock_guard hold(s_lock);
    s_running.erase(f.get());
    juce::MessageManager::callAsync([f] { deliver(f); }); // as when nobody answered
}

static void jurl_notify(jurl* x, symbol*, symbol* message, void* sender, void*) {
    // Lets deliver and give_up know that this receiver is gone. The request itself runs on.
    if (message == "free"_sym && x->current && (*x->current)->receiver == sender)
        (*x->current)->receiver = nullptr;
}

static void* jurl_new() {
    void* const x = object_alloc(s_class);
    return x ? object_register("nobox"_sym, symbol_unique(), x) : nullptr;
}

static void jurl_free(jurl* x) {
    // What give_up returns keeps the fetch alive for the cancelling. The thread still ends in
    // deliver, which finds no owner and returns.
    if (x->current)
        give_up(x)->stream->cancel();
}

void jipcwrapper_initclass() {
    ipcwrapper_initclass();
    zubclass* const c =
        class_new("jurl", (method)jurl_new, (method)jurl_free, sizeof(jurl), nullptr, 0);
    class_addmethod(c, (method)jurl_dictionary, "dictionary", ATYPE_CANT, 0);
    class_addmethod(c, (method)jurl_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
    // At the end of the program, requests that still run are cancelled.
    quittask_install((method)cancel_all, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

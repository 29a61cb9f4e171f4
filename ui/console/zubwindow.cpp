/*
 * Turns text posted on any thread into rows on a queue, and lets the main thread read the listed
 * rows by index or as one text. object_poststring feeds the shared queue and zubwindow_poststring
 * the queue of one given object; a Poststore takes the rows out on the other side. The global
 * instance is null before zubwindow_initclass and after zubwindow_shutdown, so the functions that
 * work on it test for it first.
 */
#include "ui/console/zubwindow.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/messaging/debugger.h"
#include "kernel/messaging/post.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/startupclasses.h"
#include "patcher/views/obtrusiveerrors.h"
#include "ui/console/poststore.h"
#include "ui/console/reveal.h"
#include "ui/console/searchrow.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindowcontroller.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

constexpr long smallest_chunk = 128;

static zubclass* s_class;
static _zubwindow* s_zubwindow_instance;
static long s_zubwindow_queuesize = smallest_queue;
static long s_zubwindow_dequeuechunksize = smallest_chunk;

int8_t g_zub_mirrortoconsole = 1;

// Made on the first call and never deleted, so a thread that posts before zubwindow_initclass or
// after the store is gone still finds a valid queue.
static Postqueue& global_queue() {
    static auto* const queue = new Postqueue(smallest_queue);
    return *queue;
}

// --- Posting. Any thread.

static std::string without_line_ends(const char* text) {
    size_t length = strlen(text);
    // Strips a whole run of line ends, not just one: "ready\r\n" has 7 characters and keeps 5.
    // Text made of nothing else becomes empty.
    while (length && (text[length - 1] == '\r' || text[length - 1] == '\n'))
        --length;
    return {text, length};
}

// A watchpoint posts for the object that it watches, under its own number.
static long ask_watchpoint(void*& x) {
    void* watched = nullptr;
    long number = 0;
    object_method(x, "info"_sym, &watched, &number);
    // x refers to the caller's variable, so from here on the queue, the log and error_dispatch all
    // get the watched object.
    x = watched;
    return number;
}

static void post_into(Postqueue& queue, void* x, long kind, long flags, const std::string& text,
                      long badge) {
    // A full queue gets no row: the text is lost, and only the poster and the kind are handed on.
    if (queue.isFull())
        queue.drop(x, kind);
    else
        queue.add(postrow_new(x, kind, flags, text, badge));
}

// Unlike object_poststring, this stops at the queue: even an error reaches neither the system log
// nor error_dispatch.
void zubwindow_poststring(_zubwindow* x, void* poster, long kind, long flags, const char* text) {
    post_into(x->store->queue, poster, kind, flags, without_line_ends(text), 0);
}

// With the poster's name, unless the line begins with it, in one call: lines of several threads
// don't mix.
static void write_to_log(const char* name, const std::string& line) {
    if (!cpost_isenabled())
        return;
    // With the name "metro", "bad value" is logged as "metro: bad value", while "metro: bad value"
    // stays as it is. Without a name, owner is empty and every line begins with it.
    const std::string owner = *name ? std::string(name) + ": " : "";
    cocoa_utils_outputdebugstring((line.starts_with(owner) ? line : owner + line).c_str());
}

void object_poststring(void* x, long kind, long flags, char* text) {
    const std::string line = without_line_ends(text);
    // Comes before the first use of x, which it may replace. The row is then queued as a plain
    // post, and the badge carries the watchpoint's number.
    const long badge = kind == POST_KIND_WATCHPOINT ? ask_watchpoint(x) : 0;
    post_into(global_queue(), x, kind == POST_KIND_WATCHPOINT ? (long)POST_KIND_POST : kind, flags,
              line, badge);
    if (g_zub_mirrortoconsole)
        write_to_log(postrow_refname(x)->name, line);
    // Does not depend on the queue: an error that was dropped there is still dispatched.
    if (kind == POST_KIND_ERROR)
        error_dispatch(x, postrow_refname(x)->name, line.c_str());
}

// A row of "metro" with the text "bad value" gives "metro: bad value" and a line end; a row
// without a name gives its text alone. No rows give an empty string, which the saving code takes
// as nothing to save.
std::string zubwindow_gettext(const std::vector<Postrow*>& rows) {
    std::string text;
    for (const Postrow* const row : rows) {
        if (*row->refname->name)
            text.append(row->refname->name).append(": ");
        text.append(row->text).append("\n");
    }
    return text;
}

// --- Messages

static void zubwindow_getsize(_zubwindow* x, long* size) {
    *size = (long)x->store->getRows().size();
}

static void zubwindow_getdata(_zubwindow* x, long index, Postrow** row, object** referent,
                              object** loop, const char** refname, const char** text, long* kind) {
    const std::vector<Postrow*>& rows = x->store->getRows();
    // Out of range, only the referent is written, and the caller's other variables keep what they
    // held. In range, the name and the text point into the row's own data, so they must not
    // outlive the row.
    if (index < 0 || index >= (long)rows.size()) {
        *referent = nullptr;
        return;
    }
    *row = rows[(size_t)index];
    *referent = postrow_getreferent(*row);
    *loop = (*row)->loop;
    *refname = (*row)->refname->name;
    *text = (*row)->text.c_str();
    *kind = (*row)->kind;
}

static void zubwindow_clear(_zubwindow* x) {
    x->store->clear();
}

static void zubwindow_getalltext(_zubwindow* x, sysmem_handle text) {
    const std::string all = zubwindow_gettext(x->store->getRows());
    // A nonzero result means that the handle could not grow, and nothing is copied. The extra byte
    // holds the closing zero.
    if (!sysmem_resizehandle(text, all.size() + 1))
        memcpy(*text, all.c_str(), all.size() + 1);
}

static void zubwindow_notify(_zubwindow* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym && x->store)
        x->store->forgetPatcher(sender);
}

static long get_loop(_zubwindow* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, x->store->queue.getLoop()); });
}

static long set_loop(_zubwindow* x, void*, long count, atom* atoms) {
    // Setting the attribute without a value clears the loop.
    x->store->queue.setLoop(count > 0 ? (object*)atom_getobj(atoms) : nullptr);
    return KERR_NONE;
}

// --- Life

_zubwindow* zubwindow_new(bool global) {
    main_thread_only();
    auto* const x = (_zubwindow*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // The global object never sets ownqueue, so zubwindow_free must find it null there and leaves
    // the shared queue alone. A queue made here keeps its size when zubwindow_setqueuesize is
    // called later.
    if (!global)
        x->ownqueue = new Postqueue(s_zubwindow_queuesize);
    x->store = new Poststore(x, global ? global_queue() : *x->ownqueue);
    object_register("nobox"_sym, nullptr, x);
    return x;
}

static void zubwindow_free(_zubwindow* x) {
    for (object* const patcher : x->store->getPatchers())
        object_detach_byptr(x, patcher);
    // The member is null before the store's destructor runs, so a "free" notice that arrives
    // meanwhile is ignored by zubwindow_notify. The queue goes last, because the store was built
    // on it.
    delete std::exchange(x->store, nullptr);
    delete x->ownqueue;
}

_zubwindow* zubwindow_instance() {
    main_thread_only();
    return s_zubwindow_instance;
}

static void make_class() {
    zubclass* const c = class_new("zubwindow", nullptr, (method)zubwindow_free, sizeof(_zubwindow),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_zubwindow, obex));
    const messagerow messages[] = {
        {"notify", (method)zubwindow_notify},         {"getsize", (method)zubwindow_getsize},
        {"getdata", (method)zubwindow_getdata},       {"clear", (method)zubwindow_clear},
        {"getalltext", (method)zubwindow_getalltext},
    };
    class_addmessages(c, messages);
    class_addrow(c, {.name = "loop", .type = "object", .get = get_loop, .set = set_loop});
    class_register("nobox"_sym, c);
    s_class = c;
}

void zubwindow_initclass() {
    if (s_zubwindow_instance)
        return;
    g_upcalls.object_consolepurge = object_consolepurge;
    g_upcalls.object_reveal = object_reveal;
    // zubwindow_new allocates from s_class, so the class has to exist before the instance is made
    // below.
    make_class();
    zubwindowcontroller_initclass();
    zubviewerbox_initclass();
    searchrow_initclass();
    s_zubwindow_instance = zubwindow_new(true);
    "__zubwindow__"_sym->thing = (object*)s_zubwindow_instance;
}

// What other threads post later goes nowhere.
void zubwindow_shutdown() {
    // Closed first, so that no new rows come in while the store is being freed.
    global_queue().close();
    "__zubwindow__"_sym->thing = nullptr;
    if (_zubwindow* const x = std::exchange(s_zubwindow_instance, nullptr))
        object_free(x);
}

void zubwindow_attach(void* view) {
    if (s_zubwindow_instance)
        object_attach_byptr(view, s_zubwindow_instance);
}

void zubwindow_detach(void* view) {
    if (s_zubwindow_instance)
        object_detach_byptr(view, s_zubwindow_instance);
}

static void clear_all(void*, symbol*, long, atom*) {
    // Tested again, because shutdown may have come between the deferring and this call.
    if (s_zubwindow_instance)
        zubwindow_clear(s_zubwindow_instance);
}

void zubwindowcontroller_clearall() {
    if (_zubwindow* const x = s_zubwindow_instance)
        defer(x, (method)clear_all, nullptr, 0, nullptr);
}

// --- Sizes

long zubwindow_setqueuesize(long rows) {
    main_thread_only();
    if (rows < smallest_queue || rows > largest_queue)
        return -1;
    // The old size bounds the number of rounds below, so threads that keep posting can't hold the
    // main thread here. With chunks of 128, an old size of 1000 gives 8 rounds.
    const long before = std::exchange(s_zubwindow_queuesize, rows);
    if (before == rows)
        return 0;
    // What waits is listed first. Others may go on posting.
    for (long i = 0; i < before && s_zubwindow_instance; i += s_zubwindow_dequeuechunksize)
        s_zubwindow_instance->store->takeRows();
    global_queue().resize(rows);
    return 0;
}

long zubwindow_setdequeuechunksize(long rows) {
    main_thread_only();
    if (rows < smallest_chunk)
        return -1;
    s_zubwindow_dequeuechunksize = rows;
    return 0;
}

long zubwindow_getqueuesize() {
    main_thread_only();
    return s_zubwindow_queuesize;
}

long zubwindow_getdequeuechunksize() {
    main_thread_only();
    return s_zubwindow_dequeuechunksize;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

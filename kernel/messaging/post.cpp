/*
 * Turns printf-style calls into console rows and passes errors on to objects that subscribed to
 * them. The posting functions format into a line on the stack, count it for the thread and hand it
 * to g_upcalls.poststring with a kind and an object, or null for none. cpost writes to the debug
 * output instead, unless the environment turned it off. Errors take a second path: error_dispatch
 * makes atoms of an object's name and a text, and sends subscribers their own copies as the
 * message "error".
 */
#include "kernel/messaging/post.h"

#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/numbers.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace {

constexpr long longest_line = 2048;
constexpr long row_flags = 7;
constexpr long dictionary_row_flags = 23;

struct line {
    char text[longest_line + 2]; // one byte more than a line keeps, to see where a character is cut

    line(const char* format, va_list arguments) {
        NumberLocale hold;
        // vsnprintf returns the length of the whole text: 3000 for 3000 bytes, of which 2049 are
        // stored here. A result over 2048 therefore means that the line has to be cut.
        const int length = vsnprintf(text, sizeof text, format, arguments);
        if (length < 0)
            text[0] = 0;
        else if (length > longest_line)
            text[whole_characters(text, longest_line)] = 0;
    }
};

// Afterwards 1 turns cpost off and 0 leaves it on.
std::atomic<int32_t> gDisableCpost = -1; // until ZUB_LOGGING was read

std::mutex error_list_lock; // guards making the list
// Set once and then kept; error_dispatch and error_unsubscribe read it without the lock.
std::atomic<_linklist*> s_error_list = nullptr;

// An error while an error is told to the subscribers would come back to them for ever.
thread_local bool dispatching = false;

} // namespace

thread_local constinit long g_postcount = 0;

// Declares local variables, so it fits once into a function body, and the last named parameter
// there must be called format.
#define POST_LINE(x, kind)                                                                         \
    va_list arguments;                                                                             \
    va_start(arguments, format);                                                                   \
    line formatted(format, arguments);                                                             \
    va_end(arguments);                                                                             \
    ++g_postcount;                                                                                 \
    g_upcalls.poststring(x, kind, row_flags, formatted.text)

void post(const char* format, ...) {
    POST_LINE(nullptr, POST_KIND_POST);
}

void error(const char* format, ...) {
    POST_LINE(nullptr, POST_KIND_ERROR);
}

void warn(const char* format, ...) {
    POST_LINE(nullptr, POST_KIND_WARNING);
}

void bug(const char* format, ...) {
    POST_LINE(nullptr, POST_KIND_BUG);
}

void object_post(void* x, const char* format, ...) {
    POST_LINE(x, POST_KIND_POST);
}

void object_error(void* x, const char* format, ...) {
    POST_LINE(x, POST_KIND_ERROR);
}

void object_warn(void* x, const char* format, ...) {
    POST_LINE(x, POST_KIND_WARNING);
}

void object_bug(void* x, const char* format, ...) {
    POST_LINE(x, POST_KIND_BUG);
}

long cpost_isenabled() {
    int32_t disabled = gDisableCpost.load(std::memory_order_relaxed);
    // Two first callers may both read the environment. The value stands alone, so relaxed order is
    // enough.
    if (disabled < 0) {
        const char* logging = getenv("ZUB_LOGGING");
        disabled = logging && !strcmp(logging, "disabled");
        gDisableCpost.store(disabled, std::memory_order_relaxed);
    }
    return !disabled;
}

void cpost(const char* format, ...) {
    if (!cpost_isenabled())
        return;
    va_list arguments;
    va_start(arguments, format);
    line formatted(format, arguments);
    va_end(arguments);
    cocoa_utils_outputdebugstring(formatted.text);
}

// The text is an argument and not the format, so "100%d" appears as written.
void poststring(const char* text) {
    post("%s", text);
}

void postatom(const atom* value) {
    char text[longest_line + 1] = "";
    appendatom(value, text, sizeof text);
    if (text[0])
        post("%s", text);
}

void xsetpost() {
    post("%s", "");
}

// The text goes to the console whole, not cut at longest_line, and is freed once that call has
// returned.
void object_postdictionary(void* x, void* dictionary) {
    char* text = nullptr;
    dictionary_stringify(static_cast<_dictionary*>(dictionary), &text);
    if (text && text[0])
        g_upcalls.poststring(x, POST_KIND_POST, dictionary_row_flags, text);
    sysmem_freeptr(text);
}

long error_subscribe(void* x) {
    std::lock_guard hold(error_list_lock);
    _linklist* list = s_error_list;
    if (!list) {
        list = linklist_new();
        if (!list)
            return -1;
        linklist_flags(list, KFLAG_REF);
        // Published only after its flags are set, since readers don't take the lock.
        s_error_list = list;
    }
    return linklist_append(list, x);
}

long error_unsubscribe(void* x) {
    _linklist* list = s_error_list;
    return list ? linklist_chuckobject(list, x) : -1;
}

struct error_message {
    short count;
    atom atoms[256];
};

static void* send_error(void* subscriber, error_message* message) {
    // A subscriber may change the atoms it gets.
    error_message own;
    own.count = message->count;
    // Copies just the atoms in use; the others are never filled.
    memcpy(own.atoms, message->atoms, message->count * sizeof(atom));
    object_method_typed(subscriber, gensym("error"), own.count, own.atoms, nullptr);
    return nullptr;
}

void error_dispatch(void* x, const char* name, const char* text) {
    _linklist* list = s_error_list;
    if (!list || dispatching || !linklist_getsize(list))
        return;
    dispatching = true;
    error_message message;
    const long first = x != nullptr;
    if (x) {
        char label[513];
        const int length = snprintf(label, sizeof label, "%s:", name);
        // A name of 511 bytes and its colon just fit. A longer one is cut between characters, to
        // leave room for the colon and the final zero.
        if (length >= int(sizeof label)) {
            label[whole_characters(name, sizeof label - 2)] = 0;
            strcat(label, ":");
        }
        message.atoms[0].type = ATYPE_SYM;
        message.atoms[0].value.as_sym = gensym(label);
    }
    int16_t words = 0;
    // With the label in front, 255 places are left; two atoms from the text then make a count of
    // 3.
    text_toatoms(text, &words, message.atoms + first, std::size(message.atoms) - first);
    message.count = short(first + words);
    linklist_funall(list, reinterpret_cast<method>(send_error), &message);
    dispatching = false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

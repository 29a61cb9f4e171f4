// Questions and warnings, shown by the desktop.
#include "platform/alerts.h"

#include "kernel/upcalls.h"
#include "platform/desktop.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cstdarg>
#include <cstring>

// wind_advise turns this flag and the next into the enabling of its first and second button;
// nothing here sets them to 0 again.
int8_t g_wind_nosave;
int8_t g_wind_nocancel;

namespace {

// Formats in its constructor, so the text is finished before the caller's va_end, and it lives in
// the caller's frame until the question is answered.
template <long size> struct formatted {
    char text[size] = "";

    formatted(const char* format, va_list arguments) {
        vsnprintf_zero(text, size, format, arguments);
    }
};

// From another thread. Empty when none waits.
char s_warning[256];
// Owns s_warning: whoever turns this from false to true may write the text, and it stays true
// until warn_deferred has shown it.
std::atomic<bool> s_warningwaits;

void warn_now(const char* text) {
    g_desktop.advise(nullptr, text, "", g_upcalls.str_tr("OK"), nullptr, nullptr, 1, 0, 0);
}

void warn_deferred(void*, symbol*, long, atom*) {
    // Shown before the flag is cleared: the other way round, another thread could write over the
    // text while it is read.
    warn_now(s_warning);
    s_warningwaits = false;
}

void* view_of(void* window) {
    return window ? object_method(window, gensym("getsyswind")) : nullptr;
}

} // namespace

void ouchstring(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const formatted<256> warning(format, arguments);
    va_end(arguments);
    if (systhread_ismainthread())
        warn_now(warning.text);
    else if (!s_warningwaits.exchange(true)) {
        // Only the thread whose exchange found false gets here; while a warning waits, further
        // ones are dropped.
        strcpy(s_warning, warning.text);
        defer(nullptr, (method)warn_deferred, nullptr, 0, nullptr);
    }
}

long advise(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const formatted<256> question(format, arguments);
    va_end(arguments);
    return g_desktop.advise(nullptr, question.text, "", g_upcalls.str_tr("Yes"),
                            g_upcalls.str_tr("No"), g_upcalls.str_tr("Cancel"), 1, 1, 1);
}

static long explain(void* view, const char* message, const char* explanation, const char* button1,
                    const char* button2, const char* button3) {
    // A null second or third button is passed as disabled. An empty string isn't null and counts
    // as enabled.
    return g_desktop.advise(view, message, explanation ? explanation : "", button1, button2,
                            button3, 1, button2 != nullptr, button3 != nullptr);
}

long advise_explain(const char* message, const char* explanation, const char* button1,
                    const char* button2, const char* button3) {
    // 0 is no button's answer, so it tells the caller that nothing was asked.
    return message ? explain(nullptr, message, explanation, button1, button2, button3) : 0;
}

long wind_advise(void* window, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const formatted<2048> question(format, arguments);
    va_end(arguments);
    // Save answers 1, Cancel 3 and Don't Save 2. The flags are negated: with g_wind_nocancel at 1,
    // the second button is passed as disabled.
    return g_desktop.advise(view_of(window), question.text, "", g_upcalls.str_tr("Save"),
                            g_upcalls.str_tr("Cancel"), g_upcalls.str_tr("Don't Save"),
                            !g_wind_nosave, !g_wind_nocancel, 1);
}

long wind_advise_explain(void* window, const char* message, const char* explanation,
                         const char* button1, const char* button2, const char* button3) {
    return message ? explain(view_of(window), message, explanation, button1, button2, button3) : 0;
}

void wind_nosave() {
    g_wind_nosave = 1;
}

void wind_nocancel() {
    g_wind_nocancel = 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

#include "app/console.h"

#include "kernel/messaging/post.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/upcalls.h"

#include <string>
#include <string_view>

static decltype(g_upcalls.poststring) s_poststring;

// "name: text", or the text alone when it belongs to nobody. Any thread.
static void log_line(void* x, long kind, long flags, char* text) {
    std::string owner = console_name(x);
    if (!owner.empty())
        owner += ": ";
    if (std::string_view(text).starts_with(owner)) // some name themselves
        owner.clear();
    cocoa_utils_outputdebugstring((owner + text).c_str());
    s_poststring(x, kind, flags, text); // on to those who listen to errors
}

void console_init() {
    if (g_upcalls.poststring == log_line)
        return;
    s_poststring = g_upcalls.poststring;
    g_upcalls.poststring = log_line;
}

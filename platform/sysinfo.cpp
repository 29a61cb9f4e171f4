// The program's name, the system's version, and what the user allows.
#include "zub/sysinfo.h"

#include "platform/systemqueries.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <cstdio>
#include <filesystem>
#include <string>
#include <sys/utsname.h>
#include <unistd.h>

// Stays in use when the link to the running program can't be read.
static std::string s_appname = "Zub";

// Comes before the kernel: the bundle's information can't be read yet.
void sysinfo_acquire() {
    std::error_code failed;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", failed);
    // Just the last part of the path counts: "/opt/zub/bin/zub" gives "zub".
    if (!failed && program.has_filename())
        s_appname = program.filename();
}

// Replaces the name by its conformed form, if there is one, and publishes it through a symbol. The
// symbol points into s_appname's own buffer, so the string must not change after this; that is why
// the assignment comes first.
void sysinfo_getappname() {
    char* composed = nullptr;
    if (zubstring_conform(s_appname.c_str(), long(s_appname.size()), &composed, nullptr)) {
        s_appname = composed;
        sysmem_freeptr(composed);
    }
    gensym("__#appname#__")->thing = s_appname.data();
}

const char* sysinfo_getosversionstring() {
    // Static, so the pointer stays valid after the return. The next call writes to the same place.
    static char text[512];
    // Zeroed, so that a failing uname leaves empty texts to print.
    utsname machine{};
    uname(&machine);
    snprintf(text, sizeof text, "Linux %s %s", machine.release, machine.machine);
    return text;
}

void sysinfo_gestalt_get_sysvers(long* major, long* minor, long* patch) {
    cocoa_utils_get_sysvers(major, minor, patch);
}

// The numbers come from cocoa_utils_get_sysvers, which reports 14.0.0, and not from the kernel
// release that sysinfo_getosversionstring prints.
void sysinfo_getosversion(long* major, long* minor, long* patch) {
    cocoa_utils_get_sysvers(major, minor, patch);
}

long sysinfo_gestalt_get_sysv() {
    return cocoa_utils_get_sysv();
}

symbol* sysinfo_gestalt_get_systemversion() {
    return cocoa_utils_get_systemversion();
}

long sysinfo_gestalt_get_pid() {
    return cocoa_utils_get_pid();
}

symbol* sysinfo_gestalt_get_processname() {
    return cocoa_utils_get_processname();
}

long sysinfo_gestalt_get_processorcount() {
    return cocoa_utils_get_processorcount();
}

long sysinfo_gestalt_get_physicalmemory() {
    return cocoa_utils_get_physicalmemory();
}

symbol* sysinfo_gestalt_get_hostname() {
    return cocoa_utils_get_hostname();
}

// A new list on each call, which the caller owns.
_atomarray* sysinfo_gestalt_get_arguments() {
    return cocoa_utils_get_arguments();
}

_dictionary* sysinfo_gestalt_get_environment() {
    return cocoa_utils_get_environment();
}

// The class has neither a constructor nor a free function; registering it makes the name known in
// "nobox".
void avauthchecker_init() {
    class_register(gensym("nobox"),
                   class_new("avauthchecker", nullptr, nullptr, sizeof(object), nullptr, 0));
}

// Every media type counts as allowed, whatever the symbol.
long avauthchecker_hasauthorizationformediatype(symbol*) {
    return 1;
}

long avauthchecker_hasrequestedauthorizationformediatype(symbol*) {
    return 1;
}

// Asks nothing and sends x no message: the two queries above already answer 1.
void avauthchecker_requestaccessformediatype(void*, symbol*) {
}

// The audio variants pass "soun" as the media type to the general functions, so a change there
// applies here too.
long avauthchecker_hasaudioauthorization() {
    return avauthchecker_hasauthorizationformediatype(gensym("soun"));
}

long avauthchecker_hasrequestedaudioauthorization() {
    return avauthchecker_hasrequestedauthorizationformediatype(gensym("soun"));
}

void avauthchecker_requestaudioauthorization(void* x) {
    avauthchecker_requestaccessformediatype(x, gensym("soun"));
}

void avauthchecker_warnaudiocapturedenied() {
}

void sparkle_checkforupdates() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

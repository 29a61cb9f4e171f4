/*
 * Answers questions about the system and this process from sysconf, /proc, the environment and the
 * desktop. The system version is a fixed answer, while the other queries read the current state.
 * Texts come back as symbols, lists as new objects for the caller.
 */
#include "platform/systemqueries.h"

#include "platform/desktop.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"
#include "zub/zubstring.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <string>
#include <unistd.h>
#include <vector>

// Must agree with the text "14.0.0" of cocoa_utils_get_systemversion.
void cocoa_utils_get_sysvers(long* major, long* minor, long* patch) {
    *major = 14;
    *minor = *patch = 0;
}

long cocoa_utils_get_sysv() {
    return 0x140000;
}

symbol* cocoa_utils_get_systemversion() {
    return gensym("14.0.0");
}

long cocoa_utils_get_pid() {
    return getpid();
}

symbol* cocoa_utils_get_processname() {
    return gensym(program_invocation_short_name);
}

long cocoa_utils_get_processorcount() {
    return sysconf(_SC_NPROCESSORS_ONLN);
}

long cocoa_utils_get_physicalmemory() {
    // Pages times their size: 4194304 pages of 4096 bytes are 17179869184 bytes.
    return sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE);
}

symbol* cocoa_utils_get_hostname() {
    char name[256] = "";
    // A name that is cut may lack its end, so the last byte is kept zero.
    gethostname(name, sizeof name - 1);
    return gensym(name);
}

_atomarray* cocoa_utils_get_arguments() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    std::string argument;
    _atomarray* const list = atomarray_new(0, nullptr);
    atomarray_flags(list, 1); // it owns them
    // Each argument in this file ends with a zero byte, so empty ones survive. The first is the
    // program's name.
    while (std::getline(file, argument, '\0')) {
        atom a;
        atom_setobj(&a, string_new(argument.c_str()));
        atomarray_appendatom(list, &a);
    }
    return list;
}

// The words of a value are atoms.
_dictionary* cocoa_utils_get_environment() {
    // Further words of a value are dropped.
    constexpr size_t most = 256;
    std::vector<char> token(READATOM_TOKEN_SIZE);
    _dictionary* const d = dictionary_new();
    for (char** each = environ; *each; ++each) {
        // The first equals sign ends the name: "A=b=c" is A with the value "b=c".
        const char* const equals = strchr(*each, '=');
        if (!equals)
            continue;
        // The reader gets a copy, so the environment itself stays untouched.
        std::string text = equals + 1;
        char* next = text.data();
        long position = 0;
        std::vector<atom> atoms;
        atom a;
        while (atoms.size() < most &&
               readatom_flags(token.data(), &next, &position, (long)text.size(), &a, 3))
            atoms.push_back(a);
        dictionary_appendatoms(d, gensym(std::string(*each, (size_t)(equals - *each)).c_str()),
                               (long)atoms.size(), atoms.data());
    }
    return d;
}

long cocoa_utils_getscrollbarpreference() {
    return 1;
}

long cocoa_utils_pasteboardchangenumber() {
    return g_desktop.clipboardchanges();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

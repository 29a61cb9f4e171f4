#include "system/remote/protocol.h"

#include "kernel/object/symbol_literal.h"
#include "system/remote/trace.h"
#include "zub/atomtext.h"
#include "zub/format.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <sys/time.h>

int g_zubremote_cpost_enable;

void remote_trace(const char* format, ...) {
    if (!g_zubremote_cpost_enable)
        return;
    timeval now;
    gettimeofday(&now, nullptr);
    char text[2048];
    const int start =
        snprintf(text, sizeof(text), "ZUB (%d.%6d): ", int(now.tv_sec), int(now.tv_usec));
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text + start, sizeof(text) - size_t(start), format, arguments);
    va_end(arguments);
    cpost("%s", text);
}

constexpr size_t longest_selector = 2047;

std::string zubremote_writemessage(symbol* selector, long argc, const atom* argv, long flags,
                                   long contentlength, const void* content) {
    std::string line = "remote ";
    if (flags)
        line += "flags " + std::to_string(flags) + " ";
    if (content && contentlength > 0)
        line += "content-length " + std::to_string(contentlength) + " ";
    line += "message ";
    line += selector->name;
    long size = 0;
    char* text = nullptr;
    if (argc > 0 && !atom_gettext(argc, argv, &size, &text, ATOM_GETTEXT_SYM_FORCE_QUOTE)) {
        line += ' ';
        line.append(text, strlen(text) + 1); // with the zero byte
    }
    if (g_zubremote_cpost_enable)
        remote_trace("zubremote_sendmessage: (%s thread) [%s]\n",
                     systhread_ismainthread() ? "main" : "secondary", line.c_str());
    sysmem_freeptr(text);
    line += "\r\n";
    if (content && contentlength > 0)
        line.append((const char*)content, size_t(contentlength)) += "\r\n";
    return line;
}

long zubremote_sendbytes(void* connection, const std::string& bytes) {
    const long written =
        (long)object_method(connection, "write"_sym, bytes.data(), (long)bytes.size());
    const long failed = written < long(bytes.size()) ? -1 : 0;
    remote_trace("zubremote_sendmessage: out err=%d\n", int(failed));
    return failed;
}

// Piece by piece: a length is only what the other side says.
static bool read_content(void* connection, size_t length, std::string& content) {
    while (content.size() < length) {
        const size_t before = content.size();
        content.resize(std::min(length, before + 65536));
        const long wanted = long(content.size() - before);
        const long done =
            (long)object_method(connection, "read"_sym, content.data() + before, wanted);
        if (done <= 0)
            return false;
        content.resize(before + size_t(done));
    }
    return true;
}

long zubremote_doreadmessage(void* connection, remotemessage& message) {
    char* line = nullptr;
    long length = 0;
    const long failed = (long)object_method(connection, "readline"_sym, &line, &length);
    const std::unique_ptr<char, void (*)(void*)> holder(line, sysmem_freeptr);
    if (failed || !line)
        return -1;
    const char* text = strstr(line, "remote ");
    if (!text)
        return -1;
    text += strlen("remote ");
    if (!strncmp(text, "flags ", 6)) {
        message.flags = strtol(text + 6, nullptr, 10);
        const char* const blank = strchr(text + 6, ' ');
        text = blank ? blank + 1 : "";
    }
    if (!strncmp(text, "content-length ", 15))
        message.contentlength = strtol(text + 15, nullptr, 10);
    text = strstr(text, "message ");
    if (!text)
        return -1;
    text += strlen("message ");
    const size_t end = strcspn(text, " ");
    message.selector = gensym(std::string(text, std::min(end, longest_selector)).c_str());
    if (text[end]) {
        long count = 0;
        atom* atoms = nullptr;
        if (!atom_setparse(&count, &atoms, text + end + 1) && atoms)
            message.atoms.assign(atoms, atoms + count);
        sysmem_freeptr(atoms);
    }
    return message.contentlength > 0 &&
                   !read_content(connection, size_t(message.contentlength), message.content)
               ? -1
               : 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

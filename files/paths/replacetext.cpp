#include "files/paths/replacetext.h"

#include "files/paths/pathfiles.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/post.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

long replace_textfile(const char* name, short path, uint32_t type, sysmem_handle text,
                      long linebreaks, bool* created) {
    *created = false;
    return path_replacecontent(name, path, type, [&](int made) {
        *created = true;
        sysfile file{made, 0, 0, 0, 0, nullptr, nullptr};
        return sysfile_writetextfile_low(&file, text, linebreaks);
    });
}

void post_writeerror(const char* name, long code) {
    error("error %ld writing %s%s", code, name, disk_reason(code));
}

long writefromhandle(const char* name, short path, sysmem_handle text) {
    constexpr uint32_t type = 0x54455854; // "TEXT"
    bool created;
    const long code = replace_textfile(name, path, type, text, TEXT_LF, &created);
    if (code)
        post_writeerror(name, code);
    return code != 0;
}

namespace {

struct latertext {
    std::string name;
    short path;
    uint32_t type;
    sysmem_handle text;
    long linebreaks;
};

struct laterwriter {
    std::mutex lock; // guards the next two
    std::vector<latertext> waiting;
    bool running = false; // until it has found nothing more to write
    std::thread thread;
};

// Never destroyed: the program may end while it writes.
laterwriter& writer() {
    static auto& only = *new laterwriter;
    return only;
}

void write_all_waiting() {
    laterwriter& w = writer();
    for (;;) {
        latertext next;
        {
            std::lock_guard hold(w.lock);
            w.running = !w.waiting.empty();
            if (!w.running)
                return;
            next = w.waiting.front();
            w.waiting.erase(w.waiting.begin());
        }
        bool created;
        if (const long code = replace_textfile(next.name.c_str(), next.path, next.type, next.text,
                                               next.linebreaks, &created))
            post_writeerror(next.name.c_str(), code);
        sysmem_freehandle(next.text);
    }
}

} // namespace

void replace_textfile_later(const char* name, short path, uint32_t type, sysmem_handle text,
                            long linebreaks) {
    laterwriter& w = writer();
    {
        std::lock_guard hold(w.lock);
        const auto same = std::find_if(w.waiting.begin(), w.waiting.end(), [=](const auto& each) {
            return each.path == path && each.name == name;
        });
        if (same != w.waiting.end()) {
            sysmem_freehandle(same->text);
            w.waiting.erase(same);
        }
        w.waiting.push_back({name, path, type, text, linebreaks});
        if (w.running)
            return;
        w.running = true;
    }
    replace_textfile_finish(); // the last thread has nothing left to do
    try {
        w.thread = std::thread(write_all_waiting);
    } catch (const std::system_error&) {
        write_all_waiting();
    }
}

void replace_textfile_finish() {
    if (std::thread& thread = writer().thread; thread.joinable())
        thread.join();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

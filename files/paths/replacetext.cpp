/*
 * Saves texts over files, at once or on the writing thread. Texts for later wait in a list with
 * one entry for each file, and each entry has one job in the thread's queue. A newer text for a
 * waiting file takes over the entry and its job, so the list is never empty when write_next runs.
 */
#include "files/paths/replacetext.h"

#include "files/paths/pathfiles.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/post.h"

#include <algorithm>
#include <mutex>
#include <string>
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

// Returns 1 for any error code, after posting it. The text stays with the caller.
long writefromhandle(const char* name, short path, sysmem_handle text) {
    constexpr uint32_t type = filetype("TEXT");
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

std::mutex s_lock; // guards the next
auto& s_waiting = *new std::vector<latertext>;

void write_next() {
    latertext next;
    {
        // Held only while the entry is taken out, so that others can add texts during the slow
        // write. A text for the same file that comes now finds no entry and gets a job of its own.
        const std::lock_guard hold(s_lock);
        next = s_waiting.front();
        s_waiting.erase(s_waiting.begin());
    }
    bool created;
    if (const long code = replace_textfile(next.name.c_str(), next.path, next.type, next.text,
                                           next.linebreaks, &created))
        post_writeerror(next.name.c_str(), code);
    sysmem_freehandle(next.text);
}

} // namespace

void replace_textfile_later(const char* name, short path, uint32_t type, sysmem_handle text,
                            long linebreaks) {
    {
        const std::lock_guard hold(s_lock);
        const auto same = std::find_if(s_waiting.begin(), s_waiting.end(), [=](const auto& each) {
            return each.path == path && each.name == name;
        });
        if (same != s_waiting.end()) {
            // The entry owns its text, and write_next will free only the new one.
            sysmem_freehandle(same->text);
            *same = {name, path, type, text, linebreaks};
            return;
        }
        s_waiting.push_back({name, path, type, text, linebreaks});
    }
    // Outside the lock: without a thread, writing_add runs write_next right here, and that takes
    // s_lock itself.
    writing_add(write_next);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

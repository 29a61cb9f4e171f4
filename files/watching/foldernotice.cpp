#include "files/watching/foldernotice.h"

#include "files/watching/mountedfolders.h"
#include "kernel/checks.h"
#include "zub/systhread.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <unordered_map>
#include <utility>
#include <vector>

struct foldernotice {
    int watch;
    int written = -1; // the watch of the file itself
    std::string folder;
    std::string name;
    void (*changed)(void* data);
    void* data;
    bool left = false;
};

constexpr uint32_t FOLDER_EVENTS = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO |
                                   IN_CLOSE_WRITE | IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF;

static std::mutex s_lock; // guards what follows, and is held while notices are handed out
static int s_inotify = -1;
static MountedFolders* s_mounted; // of the notification thread, once that runs
// By watch: folders that are asked for several times have one. Never destroyed, as the
// notification thread lives until the process ends.
static auto& s_notices = *new std::unordered_map<int, std::vector<foldernotice*>>;

// That a file is being written is told by a watch of its own: the folder's would wake us whenever
// any file in there is written.
static void forget_file(foldernotice* notice) {
    needs_lock(s_lock);
    const auto found = s_notices.find(std::exchange(notice->written, -1));
    if (found == s_notices.end())
        return;
    std::erase(found->second, notice);
    if (found->second.empty()) {
        inotify_rm_watch(s_inotify, found->first);
        s_notices.erase(found);
    }
}

static void watch_file(foldernotice* notice) {
    needs_lock(s_lock);
    if (notice->name.empty())
        return;
    const int watch = inotify_add_watch(s_inotify, (notice->folder + "/" + notice->name).c_str(),
                                        IN_MODIFY | IN_DONT_FOLLOW | IN_MASK_ADD);
    if (watch == notice->written)
        return;
    forget_file(notice);
    if (watch < 0)
        return; // there is none now
    notice->written = watch;
    s_notices[watch].push_back(notice);
}

static void tell(foldernotice* notice, const inotify_event* event) {
    needs_lock(s_lock);
    if (event->wd == notice->written) {
        if (event->mask & IN_MODIFY) // the folder tells the rest
            notice->changed(notice->data);
        if (event->mask & IN_IGNORED)
            notice->written = -1;
        return;
    }
    const bool named = event->len && notice->name == event->name;
    if (named && event->mask & (IN_CREATE | IN_MOVED_TO)) // another file than before
        watch_file(notice);
    notice->left |= (event->mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_IGNORED)) != 0;
    if (named || notice->name.empty() || !event->len)
        notice->changed(notice->data);
}

// Anything may have changed in there, and another folder stand in its place.
static void tell_within(const std::string& folder) {
    needs_lock(s_lock);
    const std::string inside = folder.ends_with('/') ? folder : folder + "/";
    for (const auto& [watch, notices] : s_notices) {
        inotify_event event{};
        event.wd = watch;
        event.mask = IN_MODIFY | IN_MOVE_SELF;
        for (foldernotice* each : notices)
            if (each->folder == folder || each->folder.starts_with(inside))
                tell(each, &event);
    }
}

// Until the system has written down what happened in the folders.
static void wait_for_events() {
    pollfd files[] = {{s_inotify, POLLIN, 0}, {s_mounted->getFile(), POLLPRI, 0}};
    while (!files[0].revents) {
        if (poll(files, 2, -1) < 0 || !files[1].revents)
            continue;
        std::lock_guard hold(s_lock);
        for (const std::string& folder : s_mounted->takeChanges())
            tell_within(folder);
    }
}

static void* read_events(void*) {
    systhread_set_name("folder notices");
    alignas(inotify_event) char bytes[16384];
    for (;;) {
        wait_for_events();
        const ssize_t length = read(s_inotify, bytes, sizeof bytes);
        if (length < 0 && errno == EINTR)
            continue;
        if (length <= 0)
            return nullptr;
        std::lock_guard hold(s_lock);
        for (ssize_t at = 0; at < length;) {
            const auto* event = (const inotify_event*)(bytes + at);
            at += (ssize_t)sizeof *event + event->len;
            if (event->mask & IN_Q_OVERFLOW) {
                tell_within("/"); // events were lost: any may have been among them
            } else if (const auto found = s_notices.find(event->wd); found != s_notices.end()) {
                const std::vector<foldernotice*> told = found->second;
                if (event->mask & IN_IGNORED) // it is gone; its number may be used again
                    s_notices.erase(found);
                for (foldernotice* each : told)
                    tell(each, event);
            }
        }
    }
}

static bool open_inotify() {
    needs_lock(s_lock);
    if (s_inotify >= 0)
        return true;
    s_inotify = inotify_init1(IN_CLOEXEC);
    systhread* thread = nullptr;
    if (s_inotify < 0)
        return false;
    if (!s_mounted)
        s_mounted = new MountedFolders;
    if (systhread_create((method)read_events, nullptr, 0, 0, 0, &thread)) {
        close(s_inotify);
        s_inotify = -1;
        errno = EAGAIN;
        return false;
    }
    systhread_detach(thread);
    return true;
}

foldernotice* foldernotice_start(const std::string& folder, const std::string& name,
                                 void (*changed)(void* data), void* data, int* code) {
    std::lock_guard hold(s_lock);
    const uint32_t events = FOLDER_EVENTS | IN_ONLYDIR | IN_MASK_ADD;
    const int watch = open_inotify() ? inotify_add_watch(s_inotify, folder.c_str(), events) : -1;
    if (watch < 0) {
        *code = errno;
        return nullptr;
    }
    auto* notice = new foldernotice{watch, -1, folder, name, changed, data};
    s_notices[watch].push_back(notice);
    watch_file(notice);
    return notice;
}

bool foldernotice_left(const foldernotice* notice) {
    std::lock_guard hold(s_lock);
    return notice && notice->left;
}

void foldernotice_stop(foldernotice* notice) {
    if (!notice)
        return;
    std::lock_guard hold(s_lock);
    forget_file(notice);
    if (const auto found = s_notices.find(notice->watch); found != s_notices.end()) {
        auto& notices = found->second;
        notices.erase(std::remove(notices.begin(), notices.end(), notice), notices.end());
        if (notices.empty()) {
            inotify_rm_watch(s_inotify, notice->watch);
            s_notices.erase(found);
        }
    }
    delete notice;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

#include "files/watching/foldernotice.h"

#include "kernel/checks.h"
#include "zub/systhread.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <sys/inotify.h>
#include <unistd.h>
#include <unordered_map>
#include <vector>

struct foldernotice {
    int watch;
    std::string name;
    void (*changed)(void* data);
    void* data;
    bool left = false;
};

constexpr uint32_t FOLDER_EVENTS = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO |
                                   IN_CLOSE_WRITE | IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF;

static std::mutex s_lock; // guards what follows, and is held while notices are handed out
static int s_inotify = -1;
// By watch: folders that are asked for several times have one. Never destroyed, as the
// notification thread lives until the process ends.
static auto& s_notices = *new std::unordered_map<int, std::vector<foldernotice*>>;

static void tell(const std::vector<foldernotice*>& notices, const inotify_event* event) {
    needs_lock(s_lock);
    for (foldernotice* each : notices) {
        each->left |= (event->mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_IGNORED)) != 0;
        const bool wanted = each->name.empty() ? !(event->mask & IN_MODIFY)
                                               : !event->len || each->name == event->name;
        if (wanted)
            each->changed(each->data);
    }
}

static void* read_events(void*) {
    systhread_set_name("folder notices");
    alignas(inotify_event) char bytes[16384];
    for (;;) {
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
                inotify_event all{};
                all.mask = IN_MOVE_SELF; // which may be among the events that are lost
                for (const auto& [watch, notices] : s_notices)
                    tell(notices, &all);
            } else if (const auto found = s_notices.find(event->wd); found != s_notices.end()) {
                tell(found->second, event);
                if (event->mask & IN_IGNORED) // the folder is gone; its number may be used again
                    s_notices.erase(found);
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
    const uint32_t events =
        FOLDER_EVENTS | (name.empty() ? 0 : IN_MODIFY) | IN_ONLYDIR | IN_MASK_ADD;
    const int watch = open_inotify() ? inotify_add_watch(s_inotify, folder.c_str(), events) : -1;
    if (watch < 0) {
        *code = errno;
        return nullptr;
    }
    auto* notice = new foldernotice{watch, name, changed, data};
    s_notices[watch].push_back(notice);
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

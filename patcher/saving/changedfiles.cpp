// When the file of a patcher changes on disk, all boxes that show it take the new one; a patcher
// with unsaved edits keeps them and says so.
#include "files/loading/damagedfiles.h"
#include "files/loading/openers.h"
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/walkedpatcher.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/path.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <string_view>
#include <tuple>

namespace {
class WaitingMappings {
public:
    explicit WaitingMappings(void* patcher) : top(jpatcher_get_toppatcher(patcher)), walked(top) {}
    ~WaitingMappings() {
        // Inside another one, parameters aren't there before that ends.
        if (walked.there() && !loader_holdsloadbangs())
            parameter_map_settle(top);
    }
    WaitingMappings(const WaitingMappings&) = delete;

private:
    _jpatcher* const top;
    const WalkedPatcher walked;
};

// Around the making of what a box shows from a newer file, which may free anything. In the end its
// cords lead to the right ports, then it begins, and then its parameters are there.
class Rereading {
public:
    Rereading(void* patcher, _jbox* box) : mappings(patcher), cords(box) {}

private:
    const WaitingMappings mappings;
    const Passage passage{Road::reread};
    const SuspendedLoadbang suspended;
    const WaitingCords cords;
};
} // namespace

long jpatcher_pupdate(void* patcher, void* owner) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !owner)
        return 0;
    const t_pathid before = path_getdefault();
    path_setdefault((t_pathid)x->path, 0);
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                       jpatcher_get_toppatcher(x));
    {
        const Rereading rereading(x, x->box);
        object_method(owner, "pupdate"_sym, owner, x);
    }
    eventcontext_end();
    path_setdefault(before, 0);
    return 0;
}

// Not while another program writes it, which tells its end, too. The console says what is wrong.
static bool read_whole(const _jpatcher* x) {
    sysmem_handle text = nullptr;
    long size = 0;
    if (readtohandle(x->filename->name, (short)x->path, &text, &size) || !text)
        return false;
    const std::string_view all(*text, (size_t)size);
    const size_t first = all.find_first_not_of(" \t\r\n");
    bool whole = first != all.npos;
    if (!whole) {
        post_damaged(x->filename->name);
    } else if (all[first] == '{') { // else it is an older one
        const Owned<_dictionary> read(parse_patcherfile(x->filename->name, *text, size));
        whole = dictionary_in(read.get(), "patcher"_sym) != nullptr;
    }
    sysmem_freehandle(text);
    return whole;
}

static bool is_whole(_jpatcher* x) {
    static std::tuple<symbol*, short, FileStamp> last; // there may be many copies
    static bool whole;
    if (!x->filename || x->filename == ps_ || jpatcher_filetype(x) == filetype("kdev"))
        return true;
    const auto path = (short)x->path;
    const std::tuple now(x->filename, path, filestamp(x->filename->name, path));
    if (!std::get<FileStamp>(now) || now != last)
        whole = read_whole(x);
    last = now;
    return whole;
}

void jpatcher_filechanged(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    editorlog_filechanged(x);
    void* owner = x->box ? (void*)x->box : x->owner;
    if (!owner || jpatcher_is_in_zubtilde(x))
        return;
    if (x->filename && x->filename != ps_ && !path_exists((t_pathid)x->path, x->filename->name))
        return; // what was loaded goes on without its file
    _jpatcher* top = jpatcher_get_toppatcher(x);
    if (jpatcher_getdirty(x)) {
        jpatcher_warning(
            top, x, "The file has changed on disk. This patcher has unsaved edits and keeps them.");
        return;
    }
    if (!is_whole(x))
        return;
    jpatcher_pupdate(x, owner);
    patcher_forgetdependencies(top);
    object_notify(top, "pupdate"_sym, nullptr);
}

void jpatcher_classupdate_iterfun(symbol* filename, _jbox* box) {
    // The kernel clears the context's object when the box is freed.
    const eventcontext* current = eventcontext_get();
    eventcontext* context = eventcontext_begin(current ? current->eventclass : 0,
                                               current ? current->variant : 0, nullptr, box);
    void* inside = jbox_get_object(box);
    const method update = zgetfn(inside, "pupdate"_sym);
    long index = 0;
    while (auto* x = update ? (_jpatcher*)object_subpatcher(inside, &index, nullptr) : nullptr) {
        if ((x->filename != filename && x->displayname != filename) || x->editedabstraction)
            continue;
        {
            const Rereading rereading(box->patcher, box);
            update(inside, box, x);
        }
        if (context->object != box || jbox_get_object(box) != inside)
            break;
    }
    eventcontext_end();
}

void jpatcher_dopupdate(symbol* classname) {
    loader_startrecursecheck();
    patcher_eachdo(
        (method) + [](void* patcher, symbol* classname) -> long {
            object_method(patcher, "classupdate"_sym, classname);
            return 0;
        },
        classname);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

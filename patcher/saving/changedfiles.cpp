// When the file of a patcher changes on disk, all boxes that show it take the new one; a patcher
// with unsaved edits keeps them and says so.
#include "patcher/saving/changedfiles.h"

#include "files/loading/damagedfiles.h"
#include "files/loading/openers.h"
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/editedmark.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/binbuf.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

namespace {
// Around the making of what a box shows from a newer file, which may free anything. In the end its
// cords lead to the right ports, and then it begins.
class Rereading {
public:
    explicit Rereading(_jbox* box) : cords(box) {}

private:
    const Passage passage{Road::reread};
    const SuspendedLoadbang suspended;
    const WaitingCords cords;
};
} // namespace

// --- While somebody types. Else the editor would close, the next letters would be keys of the
// patcher, and half a word would become the text of a new box.

static auto& s_typed = *new std::vector<const _jbox*>; // whose editors are open
static bool s_typedbeside;                             // as in an inspector
static auto& s_waiting = *new std::set<symbol*>;       // patchers whose files changed meanwhile

static bool is_held(const _jpatcher* x) {
    if (s_typed.empty())
        return s_typedbeside;
    return x->box && std::ranges::any_of(s_typed, [x](const _jbox* box) {
               while (box && box != x->box)
                   box = ((const _jpatcher*)box->patcher)->box;
               return box != nullptr;
           });
}

static void read_waiting() {
    for (symbol* const id : std::exchange(s_waiting, {}))
        if (_jpatcher* const x = jpatcher_frompatcherid(id)) // else its box has another one by now
            jpatcher_filechanged(x);
}

// Once the text is entered.
static void read_soon() {
    static qelem* const soon = qelem_new(nullptr, (method)read_waiting);
    if (!s_waiting.empty())
        qelem_set(soon);
}

void parts_hold(const _jbox* typed, bool on) {
    std::erase(s_typed, typed);
    if (on)
        s_typed.push_back(typed);
    else
        read_soon();
}

void parts_holdall(bool on) {
    s_typedbeside = on;
    if (!on)
        read_soon();
}

bool parts_areheld() {
    return !s_typed.empty();
}

long jpatcher_pupdate(void* patcher, void* owner) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !owner)
        return 0;
    if (is_held(x)) {
        s_waiting.insert(x->patcherid);
        return 0;
    }
    const t_pathid before = path_getdefault();
    path_setdefault((t_pathid)x->path, 0);
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                       jpatcher_get_toppatcher(x));
    {
        const Rereading rereading(x->box);
        object_method(owner, "pupdate"_sym, owner, x);
    }
    eventcontext_end();
    path_setdefault(before, 0);
    return 0;
}

// --- Parts with files of their own, whose unsaved edits go along into the new boxes

using Parts = std::vector<_jpatcher*>;

static Parts edited_parts(_jpatcher* x) {
    Parts all;
    const auto collect = +[](_jpatcher* inner, Parts* found) -> long {
        if (jpatcher_folder(inner) && patcher_hasfileedits(inner))
            found->push_back(inner);
        return 0;
    };
    jpatcher_traverse(x, (method)collect, &all, nullptr);
    return all;
}

static _dictionary* box_in(_dictionary* d, const symbol* id) {
    for (_dictionary* const each : dictionaries_in(dictionary_in(d, "patcher"_sym), "boxes"_sym))
        if (_dictionary* const box = dictionary_in(each, "box"_sym);
            box && text_at(box, "id"_sym) == id)
            return box;
    return nullptr;
}

// Whether the file still has the box that leads to the part, with the same file in it.
static bool has_part(_dictionary* file, const _jpatcher* x, const _jpatcher* part) {
    std::string_view shown;
    std::vector<const _jbox*> way; // from the part up; others that have files bring their own
    for (; part != x; part = (_jpatcher*)part->box->patcher) {
        if (!part->box)
            return true;
        if (part->path) {
            way.clear();
            shown = part->filename->name;
        }
        way.push_back(part->box);
    }
    for (size_t i = way.size(); i-- > 0 && file;)
        file = box_in(file, way[i]->id);
    if (!file || dictionary_in(file, "patcher"_sym)) // it is embedded now
        return false;
    const auto is_given = [](const char* name) { return strchr(name, '#') != nullptr; }; // later
    if (!way.front()->text) {
        const std::string name = text_at(file, "name"_sym)->name; // the suffix may be missing
        return !name.empty() &&
               (is_given(name.c_str()) || (std::string(shown) + ".").starts_with(name + "."));
    }
    const char* text = "";
    dictionary_getstring(file, "text"_sym, &text);
    long count = 0;
    atom* words = nullptr;
    atom_setparse(&count, &words, text);
    const atombuf* const before = way.front()->text;
    const bool same = count && before->count &&
                      (is_given(atom_getsym(words)->name) || atom_equal(words, before->atoms));
    sysmem_freeptr(words);
    return same;
}

static bool has_parts(const _jpatcher* x, const Parts& parts) {
    sysmem_handle text = nullptr;
    long size = 0;
    if (parts.empty() || readtohandle(x->filename->name, (short)x->path, &text, &size) || !text)
        return true;
    const Owned<_dictionary> file(parse_patcherfile(x->filename->name, *text, size));
    sysmem_freehandle(text);
    return !dictionary_in(file.get(), "patcher"_sym) ||
           std::ranges::all_of(
               parts, [&](const _jpatcher* part) { return has_part(file.get(), x, part); });
}

// --- The file of the patcher itself

// Not while another program writes it, which tells its end, too. The console says what is wrong.
bool patcherfile_iswhole(const char* name, short path) {
    sysmem_handle text = nullptr;
    long size = 0;
    if (readtohandle(name, path, &text, &size) || !text)
        return false;
    const std::string_view all(*text, (size_t)size);
    const size_t first = all.find_first_not_of(" \t\r\n");
    bool whole = first != all.npos;
    if (!whole) {
        post_damaged(name);
    } else if (all[first] == '{') { // else it is an older one
        const Owned<_dictionary> read(parse_patcherfile(name, *text, size));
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
        whole = patcherfile_iswhole(x->filename->name, path);
    last = now;
    return whole;
}

bool jpatcher_canreread(_jpatcher* x) {
    const char* const name = x->filename->name;
    const auto path = (short)x->path;
    sysfile* file = nullptr;
    if (x->filename == ps_) // one of old texts, which other files take the place of
        return true;
    if (path_opensysfile(name, path, &file, SYSFILE_READ))
        return false;
    sysfile_close(file);
    return filestamp(name, path) == peek_record<ReadFile>(x).stamp || is_whole(x);
}

constexpr char kept_notice[] =
    "The file has changed on disk. This patcher has unsaved edits and keeps them.";

void parts_withdrawkept(_jpatcher* top) {
    const auto keeps = +[](_jpatcher* x) -> long {
        return x->box && jpatcher_folder(x) && jpatcher_filediffers(x) && !edited_parts(x).empty();
    };
    if (top->obtrusiveerrors && !jpatcher_traverse(top, (method)keeps, nullptr, nullptr))
        jpatcher_withdraw(top, kept_notice);
}

void jpatcher_filechanged(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    editorlog_filechanged(x);
    jpatcher_noticelostfile(x);
    void* owner = x->box ? (void*)x->box : x->owner;
    if (!owner || jpatcher_is_in_zubtilde(x))
        return;
    if (x->filename && x->filename != ps_ && !path_exists((t_pathid)x->path, x->filename->name))
        return; // what was loaded goes on without its file
    _jpatcher* top = jpatcher_get_toppatcher(x);
    if (patcher_hasfileedits(x) || (is_whole(x) && !has_parts(x, edited_parts(x)))) {
        jpatcher_warning(top, x, kept_notice);
        return;
    }
    if (!is_whole(x))
        return;
    jpatcher_pupdate(x, owner);
    parts_withdrawkept(top);
    patcher_forgetdependencies(top);
    object_notify(top, "pupdate"_sym, nullptr);
}

void jpatcher_giveupedits(_jpatcher* x) {
    if (!jpatcher_canreread(x))
        return;
    record_of<ReadFile>(x).stamp = {}; // else undo would go along, with steps that its file lacks
    jpatcher_filechanged(x);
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
            const Rereading rereading(box);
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

// The box "bpatcher": it shows a patcher, which comes from a file or lies in the file around it.

#include "patcher/boxes/patcherinbox.h"

#include "files/loading/openers.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/classic.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "kernel/text/atomtext.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/editing/keptsteps.h"
#include "patcher/functions.h"
#include "patcher/keptpatcher.h"
#include "patcher/loadbangs.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/outputlevel.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/workspace.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/openwindows.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "system/stackroom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/jdrag.h"
#include "zub/jgraphics.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/saving.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/transforms.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr long most_args = 256;

struct _jbpatcher {
    _jbox box;    // shows the patcher's ports; while there is none it stands for itself
    symbol* name; // of the file, or "<none>"
    _jpatcher* patcher;
    long argc;
    atom args[most_args];
    void* savedbpbinding; // of "#BP", while an old file delivers what is embedded
    long ready;           // the constructor is over: changes of attributes count
    _jrgba bgcolor;
    short fromfile;
    short path; // of the file; at first that of the patcher around
    char embed;
    char haspatcher;
    uint32_t filetype;
    _jpatcher* extractedfrom; // owns the patcher that is shown
    char extract;
    _dictionary* before; // what undo gives to the next file
};

zubclass* s_class;

symbol* no_name() {
    return "<none>"_sym;
}

bool is_named(const _jbpatcher* x) {
    return x->name && x->name != ps_ && x->name != no_name();
}

_jpatcher* patcher_around(const _jbpatcher* x) {
    return (_jpatcher*)x->box.patcher;
}

void announce(_jbpatcher* x, symbol* what) {
    jpatcher_boxnotify(x->box.patcher, x, what);
}

// What a symbol stands for while somebody makes objects.
class Bound {
public:
    Bound(symbol* name, void* value) : name(name), before(std::exchange(name->thing, value)) {}
    ~Bound() { name->thing = before; }
    Bound(const Bound&) = delete;

private:
    symbol* const name;
    void* const before;
};

// --- The patcher that is shown

// The cords of the box, which outlast the change of its patcher.
class KeptCords {
public:
    explicit KeptCords(_jbpatcher* x) : box(x), corners(&x->box) {
        jpatcher_baglines(x->box.patcher, x, &count, &cords);
        jbox_applytolines(&x->box, (method)jpatcher_freeifconnected_func, x);
    }
    ~KeptCords() {
        if (!cords)
            return;
        if (auto* const x = (_jbpatcher*)box.x)
            jpatcher_restorelines(x->box.patcher, count, cords);
        if (auto* const x = (_jbpatcher*)box.x) // objects hear of their cords
            corners.putBack(&x->box);
        for (long i = 0; i < count; ++i)
            if (void* const d = atom_getobj(cords + i))
                object_free(d);
        sysmem_freeptr(cords);
    }
    KeptCords(const KeptCords&) = delete;

private:
    const ObjectWatch box;
    const SameCorners corners; // records hold them as files do, which read them less exactly
    long count = 0;
    atom* cords = nullptr;
};

// While there is no patcher, cords make the ports that they need.
void free_own_ports(_jbpatcher* x) {
    for (long i = jbox_numinlets(&x->box); i-- > 0;)
        if (void* const port = jbox_getinlet(&x->box, i))
            freeobject(port);
    for (long i = jbox_numoutlets(&x->box); i-- > 0;)
        if (void* const port = jbox_getoutlet(&x->box, i))
            freeobject(port);
}

// The cords that the next patcher has no ports for. Undo makes them again, once the old one is
// back.
class LostCords {
public:
    explicit LostCords(_jbpatcher* x)
        : controller((jpatchercontroller*)patcher_around(x)->controller) {
        if (!x->ready || !jpatchercontroller_insidetransaction(controller))
            return;
        const _linklist* const list = controller->command->undo_list;
        earlier = list->count;
        for (const linklistelem* e = list->head; e && chooses_patcher((invocation*)e->thing);
             e = e->next)
            --earlier;
        atom self, *lines = nullptr;
        long count = 0;
        atom_setobj(&self, x);
        jpatcher_getsemiconnectedlines(x->box.patcher, 1, &self, &count, &lines);
        for (long i = 0; i < count; ++i) {
            const auto* const line = (_jpatchline*)atom_getobj(lines + i);
            if (line->box1 && line->box2)
                cords.push_back({line->box1->id, line->outletnum, line->box2->id, line->inletnum,
                                 describe_lines(controller, 1, lines + i)});
        }
        if (lines)
            sysmem_freeptr(lines);
    }
    ~LostCords() {
        undoable_command* const step = controller->command;
        for (cord& each : cords)
            if (step && !is_there(each))
                undoable_command_insert_undo_invocation(
                    step, step->undo_list->count - earlier,
                    each.record.send_to(controller, "newlines"_sym));
    }
    LostCords(const LostCords&) = delete;

private:
    struct cord {
        symbol* from;
        long outlet;
        symbol* to;
        long inlet;
        Arguments record;
    };
    static bool chooses_patcher(const invocation* x) {
        if (x->message != "setattr"_sym || x->count < 1)
            return false;
        const symbol* const name = atom_getsym(x->atoms);
        return name == "name"_sym || name == "embed"_sym || name == "args"_sym ||
               name == "patcheredits"_sym;
    }
    bool is_there(const cord& each) const {
        _jpatcher* const p = controller->patcher;
        return jpatcher_getpatchline(p, jpatcher_getboxfromid(p, each.from), each.outlet,
                                     jpatcher_getboxfromid(p, each.to), each.inlet);
    }

    jpatchercontroller* const controller;
    std::vector<cord> cords;
    long earlier = 0; // records of the step that undo what was done before
};

void drop_patcher(_jbpatcher* x) {
    _jpatcher* const shown = std::exchange(x->patcher, nullptr);
    if (!shown)
        return;
    announce(x, "freecontainedview"_sym);
    x->box.firstin = &x->box.header;
    x->box.header.inlets = nullptr;
    x->box.header.outlets = nullptr;
    x->box.bogus = 1;
    x->haspatcher = 0;
    x->fromfile = 0;
    _jpatcher* const owner = std::exchange(x->extractedfrom, nullptr);
    object_free(owner ? owner : shown);
}

// The first patcher that lies embedded in the file takes the place of the file's own.
_jpatcher* extract_from(_jbpatcher* x, _jpatcher* loaded) {
    for (const linklistelem* e = loaded->boxes ? loaded->boxes->head : nullptr; e; e = e->next) {
        if (!e->thing || object_class(e->thing) != s_class)
            continue;
        auto* const inner = (_jbpatcher*)e->thing;
        if (!inner->embed || !inner->patcher)
            continue;
        const auto take_size = [x](symbol* name, const _rect& from) {
            _rect rect{};
            jbox_get_rect_for_sym(x, name, &rect);
            rect.width = from.width;
            rect.height = from.height;
            jbox_set_rect_for_sym(x, name, &rect);
        };
        take_size("patching_rect"_sym, inner->box.patching_rect);
        if (inner->box.presentation && x->box.presentation)
            take_size("presentation_rect"_sym, inner->box.presentation_rect);
        inner->patcher->box = nullptr;
        x->extractedfrom = loaded;
        return inner->patcher;
    }
    return loaded;
}

void set_disabled(_jbpatcher* x, symbol* attribute, bool disabled) {
    if (disabled != (object_attr_getdisabled(x, attribute) != 0))
        object_attr_setdisabled(x, attribute, disabled);
}

// Another file would take unsaved edits along.
void protect_edits(_jbpatcher* x) {
    const bool dirty = x->patcher && patcher_hasfileedits(x->patcher);
    set_disabled(x, "args"_sym, dirty);
    set_disabled(x, "name"_sym, dirty || x->embed);
}

void show_patcher(_jbpatcher* x, void* object) {
    const KeptCords cords(x);
    if (x->patcher)
        drop_patcher(x);
    if (!object)
        return;
    if (!jpatcher_is_patcher(object)) {
        object_error((::object*)x, "%s", str_tr("what was loaded is not a patcher!"));
        object_free(object);
        return;
    }
    free_own_ports(x);
    auto* shown = (_jpatcher*)object;
    if (x->extract)
        shown = extract_from(x, shown);
    x->patcher = shown;
    x->box.firstin = &shown->header;
    x->box.bogus = 0;
    x->haspatcher = 1;
    object_obex_storeflags(shown, "#B"_sym, x, KFLAG_REF);
    object_obex_storeflags(shown, "#P"_sym, x->box.patcher, KFLAG_REF);
    if (const method imbed = zgetfn(shown, "imbed"_sym))
        imbed(shown, x);
    jbox_io(&x->box);
    if (x->embed)
        object_attr_setsym(shown, "name"_sym, "bpatcher"_sym);
    announce(x, "rebuildcontainedview"_sym);
    x->fromfile = !x->embed;
    if (x->fromfile)
        object_method(shown, "setclass"_sym);
    if (is_named(x))
        object_method(shown, "filename"_sym, x->name->name, x->embed ? 0L : (long)x->path, 0L);
}

void tell_list(const _jbpatcher* x) { // of open patchers
    jpatcher_notifyzubworkspacechange(patcher_around(x));
}

void jbpatcher_setpatcher(_jbpatcher* x, void* object) {
    if (object && object == x->patcher)
        return;
    show_patcher(x, object);
    if (!x->ready)
        return;
    protect_edits(x);
    tell_list(x);
}

// --- From files

long count_args(const _jbpatcher* x) {
    return x->argc == 1 && x->args->type == ATYPE_NOTHING ? 0 : x->argc;
}

void* load(_jbpatcher* x, const char* filename, short path, uint32_t type) {
    atom arguments[ARGPAD_COUNT];
    long count = 0;
    loader_padarguments(count_args(x), x->args, &count, arguments);
    const Bound patcher(common_sym(hash_P), x->box.patcher), box(common_sym(hash_B), x);
    const long before = jpatcher_get_dontshowsubpatcher();
    jpatcher_set_dontshowsubpatcher(nullptr, 1);
    void* const loaded = lowload_type(filename, path, type, count, arguments, 1);
    jpatcher_set_dontshowsubpatcher(nullptr, before);
    return loaded;
}

symbol* pathname_of(const char* file, t_pathid folder) {
    char whole[PATH_NAME_SIZE];
    return gensym(path_topathname(folder, file, whole) ? file : whole);
}

t_pathid folder_around(const _jbpatcher* x) {
    return (t_pathid)owner_of_file(patcher_around(x))->path;
}

// Under which its file is found again: the whole one, unless its own leads there.
symbol* lasting_name(const _jbpatcher* x) {
    if (!is_named(x) || x->path >= 0 || strchr(x->name->name, '/') || !systhread_ismainthread() ||
        x->path == folder_around(x))
        return x->name;
    const Making making(patcher_around(x));
    t_pathid found = 0;
    return is_ondisk(x->name->name, TYPELIST_PATCHERS, &found) && found == x->path
               ? x->name
               : pathname_of(x->name->name, x->path);
}

// In a file. What lies in its folder may move with it, also to where nobody searches for it.
symbol* saved_name(const _jbpatcher* x, symbol* name) { // its lasting one
    const t_pathid folder = jpatcher_getsavefolder();
    const bool beside = folder && is_named(x) && x->path < 0 && path_inpath(x->path, folder);
    return beside || *name->name == '/' ? jpatcher_savename(pathname_of(x->name->name, x->path))
                                        : name;
}

void say_failed(_jbpatcher* x, const char* name) {
    object_error((object*)x, format_tr("bpatcher: error loading patcher %s"), name);
}

// The name becomes that of the file. False when there is none.
bool locate(std::string& name, t_pathid& path, uint32_t& type) {
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    char found[PATH_NAME_SIZE], plain[PATH_NAME_SIZE];
    if (!locate_document(name.c_str(), types, count, found, &path, &type)) {
        strncpy_zero(plain, name.c_str(), sizeof(plain));
        fileformat_stripsuffix(plain, types, count);
        if (!locate_document(plain, types, count, found, &path, &type)) {
            // It lay in a folder beside its patcher. Here it may be in the search path.
            const size_t slash = name.rfind('/');
            if (slash == name.npos || strchr("/~", name[0]) || name.find(':') != name.npos)
                return false;
            name.erase(0, slash + 1);
            return locate(name, path, type);
        }
    }
    // Beside a patcher in an old form there may be one that was saved since.
    if (type != filetype("JSON") && type != filetype("kdev")) {
        char newer[PATH_NAME_SIZE];
        strncpy_zero(newer, found, sizeof(newer));
        fileformat_stripsuffix(newer, types, count);
        const std::string candidate = std::string(newer) + ".zubpat";
        fileinfo info;
        if (!path_fileinfo(candidate.c_str(), path, &info)) {
            name = candidate;
            type = filetype("JSON");
            return true;
        }
    }
    name = found;
    return true;
}

void save_for(_jbpatcher* x, long which, symbol* attribute = "patcherdictionary"_sym,
              symbol* cause = "embed"_sym) {
    auto* const controller = (jpatchercontroller*)patcher_around(x)->controller;
    if (is_replaying(controller) && !which)
        return refresh_attr(controller, x, attribute, cause);
    if (!jpatchercontroller_insidetransaction(controller))
        return;
    atom self;
    atom_setobj(&self, x);
    jpatchercontroller_saveattr(controller, which, 1, &self, attribute);
}

// Undo brings back what this replaces.
bool is_step(const _jbpatcher* x) {
    auto* const controller = (jpatchercontroller*)patcher_around(x)->controller;
    return is_replaying(controller) || jpatchercontroller_insidetransaction(controller);
}

// The patcher is made anew, and goes on.
class Remade {
public:
    explicit Remade(_jbpatcher* x) : box(x), record(new_record()) {
        if (x->patcher && record)
            passage_takeinside(&x->box, record.get());
    }
    ~Remade() {
        if (auto* const x = (_jbpatcher*)box.x; x && x->patcher && record)
            passage_give(&x->box, record.get());
    }
    Remade(const Remade&) = delete;

    _dictionary* get() const { return record.get(); }

private:
    const Passage passage{Road::reread};
    const SuspendedLoadbang suspended;
    const ObjectWatch box;
    const Owned<_dictionary> record;
};

// Before the next patcher is made, whose parameters take over the names.
void free_names(const _jbpatcher* x) {
    if (_jpatcher* const old = x->extractedfrom ? x->extractedfrom : x->patcher)
        object_method(old, "preparetofree"_sym);
}

// When the same patcher is made anew, with its number, this one goes first: else objects would
// share what is named after that with those that take their place.
void make_room(_jbpatcher* x, bool same, std::optional<KeptCords>& cords) {
    free_names(x);
    if (!same || !own_number(x->patcher))
        return;
    if (!cords)
        cords.emplace(x);
    drop_patcher(x);
}

// --- Pages: files that messages let a box show by turns. What was edited by hand waits while
// another one is shown, as no step knows of it.

struct Pages {
    Owned<_dictionary> edits; // by the path names of their files, in records as undo has them
    std::string text;         // the same for the list of open patchers; empty until that needs it
};
auto& s_pages = *new std::map<const _jbpatcher*, Pages>;

bool lies_in(const _jpatcher* x, const _jpatcher* around) {
    while (x && x != around)
        x = jpatcher_getparentpatcher((void*)x);
    return x == around;
}

// No file has them: neither those of the patcher that is shown nor those of parts in there.
bool has_handmadeedits(const _jbpatcher* x) {
    const auto is_edited = [](_jpatcher* inner) -> long {
        return inner->path && patcher_hasfileedits(inner);
    };
    return x->patcher && x->fromfile &&
           (jpatcher_traverse(x->patcher, (method) + is_edited, nullptr, nullptr) ||
            std::any_of(s_pages.begin(), s_pages.end(), [x](const auto& each) {
                return lies_in(patcher_around(each.first), x->patcher);
            }));
}

_dictionary* describe_edits(_jbpatcher* x, Road road) {
    const Passage passage(road);
    _dictionary* const d = new_record();
    if (d && x->patcher)
        passage_takeinside(&x->box, d);
    return d;
}

bool add_page(const _jbpatcher* x, symbol* page, _dictionary* edits) {
    Pages& pages = s_pages[x];
    if (!pages.edits)
        pages.edits.reset(new_record());
    pages.text.clear();
    tell_list(x);
    return edits && pages.edits && add_record(pages.edits.get(), page, edits);
}

// Another file comes. The name of the one whose edits wait from now on, or null. So does what the
// box shows of a file that can't be read any more.
symbol* keep_page(_jbpatcher* x) {
    if (!has_handmadeedits(x) && !(x->patcher && x->fromfile && !jpatcher_canreread(x->patcher)))
        return nullptr;
    _dictionary* const edits = describe_edits(x, Road::typed); // without what plays
    symbol* const page = pathname_of(x->patcher->filename->name, (t_pathid)x->patcher->path);
    return add_page(x, page, edits) ? page : nullptr;
}

// That file is back. Null: nothing waits for it.
_dictionary* take_page(const _jbpatcher* x, symbol* page) {
    const auto pages = s_pages.find(x);
    _dictionary* const kept =
        pages == s_pages.end() ? nullptr : dictionary_in(pages->second.edits.get(), page);
    _dictionary* const edits = kept ? dictionary_clone(kept) : nullptr;
    if (edits) {
        forget_entries(pages->second.edits.get(), {page});
        pages->second.text.clear();
        tell_list(x);
    }
    if (edits && !dictionary_getentrycount(pages->second.edits.get()))
        s_pages.erase(pages);
    return edits;
}

// The file that the name means now. One that is gone counts, too, if a patcher of it goes on here:
// what the box is made anew from, or what it showed before.
bool find_file(const _jbpatcher* x, _dictionary* before, bool asked, std::string& name,
               t_pathid& path, uint32_t& type) {
    std::vector<_dictionary*> all{before};
    const auto pages = s_pages.find(x);
    _dictionary* const kept = pages == s_pages.end() ? nullptr : pages->second.edits.get();
    for (symbol* const page : keys_of(kept))
        all.push_back(dictionary_in(kept, page));
    const auto goeson = [&](bool searched) {
        return std::ranges::any_of(all, [&](_dictionary* each) {
            std::optional<SameNumbers> numbers;
            if (each)
                numbers.emplace(each);
            char found[PATH_NAME_SIZE];
            const bool lost = passage_lostfile(name.c_str(), found, &path, searched);
            if (lost)
                name = found;
            return lost;
        });
    };
    if (asked || !goeson(false)) {
        if (locate(name, path, type))
            return true;
        if (!goeson(true))
            return false;
    }
    type = filetype("JSON");
    return true;
}

void give_pages(_jbpatcher* x, _dictionary* edits) { // takes them over
    s_pages[x] = {Owned<_dictionary>(edits), {}};
    tell_list(x);
}

// Its signals, until somebody switches them on in its toolbar. No file has that.
void switch_off(_jpatcher* x) {
    void* owner = nullptr;
    jpatcher_domakemixerpatcherowner(x);
    if (object_obex_lookup(x, "##mixerpatcherowner##"_sym, &owner) || !owner)
        return;
    atom off, result;
    atom_setlong(&off, 0);
    object_attr_setlong(owner, "exclusivepatcher"_sym, 1);
    object_handlecommand(owner, "audiopower"_sym, 1, &off, &result);
}

// The document that they become, for the question whether to save them: others may be playing. The
// user may have another one of that file open.
symbol* open_edits(_dictionary* edits) {
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    const char* pathname = "";
    dictionary_getstring(edits, "##pathname##"_sym, &pathname);
    const SuspendedLoadbang suspended;
    const bool there = *pathname && !path_frompathname(pathname, &folder, file) && *file &&
                       path_exists(folder, file);
    auto* const loaded = there ? (_jpatcher*)fileload_type(file, folder, 0) : nullptr;
    const bool reads = jpatcher_is_patcher(loaded); // it may be damaged by now
    _jpatcher* const x = reads ? loaded : (_jpatcher*)jpatcher_newuntitled();
    if (!jpatcher_is_patcher(x))
        return nullptr;
    const WalkedPatcher walked(x);
    symbol* const id = x->patcherid;
    switch_off(x);
    {
        const Passage passage(Road::back);
        jpatcher_replacecontents(x, edits);
    }
    if (walked.there() && reads)
        passage_giveversion(x, edits);
    if (walked.there())
        loadbang_forgo(x);
    if (walked.there())
        object_method(x, "vis"_sym);
    if (walked.there())
        openeditors_showedits(x); // parts in there ask, too
    if (walked.there())
        jpatcher_set_dirty(x, 1);
    return walked.there() ? id : nullptr;
}

// Those of parts of an edited patcher are in its own.
void open_alledits(_dictionary* record, std::vector<symbol*>& opened) {
    if (_dictionary* const edits = dictionary_in(record, "##edits##"_sym)) {
        if (symbol* const id = open_edits(edits))
            opened.push_back(id);
        return;
    }
    for (symbol* const key : keys_of(record))
        if (_dictionary* const inner = dictionary_in(record, key))
            open_alledits(inner, opened);
}

// --- From files, and back to them

// What is in the patcher will be part of the file around, and be found from there.
void bring_files(const _jbpatcher* x, _jpatcher* shown) {
    const Owned<_dictionary> contents(new_record());
    if (!contents)
        return;
    object_method(shown, "appendtodictionary"_sym, contents.get());
    files_stayfindable(files_beside(shown, contents.get()),
                       (t_pathid)owner_of_file(patcher_around(x))->path);
}

bool shows(const _jbpatcher* x, const symbol* name) {
    const Making making(patcher_around(x));
    return x->patcher && x->fromfile && name &&
           passage_namesfile(name->name, x->patcher->filename, x->patcher->path);
}

// `same`: what the patcher held that is made anew; or null.
void jbpatcher_doreplace(_jbpatcher* x, symbol* name, bool saveundo, _dictionary* same = nullptr) {
    Owned<_dictionary> before(std::exchange(x->before, nullptr));
    // The file may lie elsewhere now, but another one of its name is no place for unsaved edits.
    const bool asked = x->patcher && !same && !before && !patcher_hasfileedits(x->patcher);
    if (!same && !before && shows(x, name) && !jpatcher_canreread(x->patcher))
        before.reset(describe_edits(x, Road::back)); // it goes on
    const LostCords lost(x);
    if (saveundo && x->patcher)
        x->fromfile ? save_for(x, 0, "patcheredits"_sym, "name"_sym) : save_for(x, 0);
    symbol* const left = same || before || (saveundo && is_step(x)) ? nullptr : keep_page(x);
    if (!name || name == ps_ || name == no_name()) {
        if (x->name != no_name())
            object_attr_setsym(x, "name"_sym, no_name());
        jbpatcher_setpatcher(x, nullptr);
        return;
    }
    const Making making(patcher_around(x)); // its folder is searched, too
    uint32_t type = 0;
    std::string filename = name->name;
    t_pathid path = 0;
    if (!find_file(x, before ? before.get() : same, asked, filename, path, type)) {
        say_failed(x, name->name);
        jbpatcher_setpatcher(x, nullptr);
        return;
    }
    symbol* const page = pathname_of(filename.c_str(), path);
    const bool returns = !before && !same;
    if (returns)
        before.reset(take_page(x, page));
    std::optional<Passage> passage;
    std::optional<AppearBehind> behind;
    const SuspendedLoadbang suspended;
    std::optional<KeptCords> cords; // those at ports that unsaved edits brought wait for them
    if (before) {
        passage.emplace(returns ? Road::typed : Road::back); // pages begin anew
        behind.emplace(); // somebody works in the window in front
        cords.emplace(x);
    }
    make_room(x, same || left == page, cords);
    std::optional<SameNumbers> numbers;
    if (_dictionary* const record = before ? before.get() : same)
        numbers.emplace(record);
    void* const loaded = load(x, filename.c_str(), path, type);
    numbers.reset();
    if (!loaded)
        say_failed(x, filename.c_str());
    x->name = gensym(filename.c_str());
    x->path = path;
    x->filetype = type;
    if (x->embed && jpatcher_is_patcher(loaded))
        bring_files(x, (_jpatcher*)loaded);
    jbpatcher_setpatcher(x, loaded);
    if (before && x->patcher) {
        const ObjectWatch there(x);
        passage_give(&x->box, before.get());
        if (!there)
            return;
        protect_edits(x);
    } else if (before && returns) { // the file may be mended later
        add_page(x, page, before.release());
    }
    if (loaded && path_exists(path, filename.c_str()) &&
        (!folder_around(x) || !path_inpath(path, folder_around(x))))
        warn_unlessfound(&x->box, filename.c_str());
    if (saveundo && x->embed)
        save_for(x, 1); // no file has it from now on
}

// With the same file.
void remake(_jbpatcher* x, bool saveundo) {
    const Remade remade(x);
    jbpatcher_doreplace(x, lasting_name(x), saveundo, remade.get());
}

// Whoever shows the name hears of another one, which has been loaded already.
void tell_name(_jbpatcher* x) {
    const ObjectWatch there(x);
    const long before = std::exchange(x->ready, 0);
    object_notify(x, "attr_modified"_sym, object_attr_get(x, "name"_sym));
    if (there)
        x->ready = before;
}

void replace_now(_jbpatcher* x, symbol* name, long, atom*) {
    const ObjectWatch there(x);
    jbpatcher_doreplace(x, name, false);
    if (there.x)
        tell_name(x);
}

// Clocks send it, too.
void jbpatcher_replace(_jbpatcher* x, symbol* name) {
    defer(x, (method)replace_now, name, 0, nullptr);
}

// The file has changed.
void jbpatcher_pupdate(_jbpatcher* x, void*, _jpatcher*) {
    if (x->embed || !is_named(x))
        return;
    const Remade remade(x);
    std::optional<KeptCords> cords;
    make_room(x, true, cords);
    const SameNumbers numbers(remade.get());
    void* const loaded = load(x, x->name->name, x->path, x->filetype);
    if (!loaded)
        say_failed(x, x->name->name);
    jbpatcher_setpatcher(x, loaded);
}

// The patcher that it shows has another one now.
void jbpatcher_filerenamed(_jbpatcher* x, symbol* filename) {
    if (!x->fromfile)
        return;
    x->name = filename;
    x->path = (short)x->patcher->path;
    x->filetype = jpatcher_filetype(x->patcher);
    tell_name(x);
}

void jbpatcher_updatepath(_jbpatcher* x) {
    if (!x->fromfile)
        return;
    if (const t_pathid moved = updatepath_pathhaschanged(x->name->name, x->path))
        x->path = moved;
}

// --- From dictionaries

constexpr int deepest = 400; // as subpatchers

// A null dictionary stands for an empty patcher.
void jbpatcher_fromdictionary(_jbpatcher* x, _dictionary* d) {
    static int depth;
    if (depth >= deepest || !stack_has_room()) {
        object_error((object*)x, "patchers are nested too deep");
        return;
    }
    if (_dictionary* const inner = dictionary_in(d, "patcher"_sym))
        d = inner;
    long count = 0;
    atom arguments[ARGPAD_COUNT], argument;
    if (d) {
        // Who the patcher is, and what holds it, is never up to a file. The box shows it already.
        forget_entries(
            d, {"###box###"_sym, "filename"_sym, "vol"_sym, "arguments"_sym, "visible"_sym});
        loader_padarguments(x->argc, x->args, &count, arguments);
        dictionary_appendatoms(d, "arguments"_sym, count, arguments);
        atom_setobj(&argument, d);
    }
    void* made = nullptr;
    {
        const Bound patcher(common_sym(hash_P), x->box.patcher);
        ++depth;
        made = object_new_typed("nobox"_sym, "jpatcher"_sym, d ? 1 : 0, &argument);
        --depth;
    }
    if (d)
        forget_entries(d, {"arguments"_sym});
    jbpatcher_setpatcher(x, made);
}

_dictionary* describe_patcher(const _jbpatcher* x) {
    const Passage passage(Road::back);
    _dictionary* const d = new_record();
    if (d && x->patcher) {
        object_method(x->patcher, "appendtodictionary"_sym, d);
        steps_append(x->patcher, d);
        dictionary_appendlong(d, "##number##"_sym, own_number(x->patcher));
    }
    return d;
}

// The caller owns the dictionary.
long jbpatcher_attrgetpatcherdictionary(_jbpatcher* x, void*, long* ac, atom** av) {
    _dictionary* const d = x && ac && av ? describe_patcher(x) : nullptr;
    if (!d)
        return KERR_GENERIC;
    return give_atoms(1, ac, av, [d](atom* a) { atom_setobj(a, d); });
}

long jbpatcher_attrsetpatcherdictionary(_jbpatcher* x, void*, long count, atom* atoms) {
    if (count != 1 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    // Undo may need it again, and a patcher changes what it is made from.
    const Owned<_dictionary> d(dictionary_clone((_dictionary*)atoms->value.as_obj));
    if (!d)
        return KERR_GENERIC;
    const bool replays = is_replaying((jpatchercontroller*)patcher_around(x)->controller);
    if (replays) // it may have been edited since
        x->embed ? save_for(x, 0) : save_for(x, 0, "patcheredits"_sym);
    const ObjectWatch there(x);
    // Else the record has its edits, or is that of another patcher, with boxes of the same names.
    const bool goeson = !x->embed && x->patcher && !patcher_hasfileedits(x->patcher);
    const Passage passage(goeson ? Road::reread : Road::back);
    const SuspendedLoadbang suspended;
    std::optional<Remade> remade;
    if (goeson)
        remade.emplace(x);
    long number = 0;
    dictionary_getlong(d.get(), "##number##"_sym, &number);
    forget_entries(d.get(), {"##number##"_sym});
    {
        std::optional<KeptCords> cords;
        make_room(x, number == own_number(x->patcher), cords);
        const NumberOfNext next(number);
        jbpatcher_fromdictionary(x, d.get());
    }
    remade.reset();
    if (replays && there.x && x->patcher) {
        object_attr_setlong(x, "embed"_sym, 1); // else its steps would be edits of the file
        steps_take(x->patcher, d.get());
    }
    return KERR_NONE;
}

// What the file's patcher holds, and its unsaved edits, which would be lost with it. Undo gives
// them back before its name.
long jbpatcher_attrgetedits(_jbpatcher* x, void*, long* ac, atom** av) {
    _dictionary* const d = describe_edits(x, Road::back);
    if (!d)
        return KERR_GENERIC;
    return give_atoms(1, ac, av, [d](atom* a) { atom_setobj(a, d); });
}

long jbpatcher_attrsetedits(_jbpatcher* x, void*, long count, atom* atoms) {
    if (count != 1 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    Owned<_dictionary> d(dictionary_clone((_dictionary*)atoms->value.as_obj));
    if (d && dictionary_hasentry(d.get(), "##edits##"_sym)) { // in logs of earlier versions
        Owned<_dictionary> around(new_record());
        dictionary_appendlong(d.get(), "##inside##"_sym, 1);
        add_record(around.get(), "progress"_sym, d.release());
        d = std::move(around);
    }
    if (_dictionary* const earlier = std::exchange(x->before, d.release()))
        object_free(earlier);
    return KERR_NONE;
}

// Ports that no cord needs any more are no part of an empty one.
void append_ownports(_jbpatcher* x, _dictionary* d) {
    dictionary_appendlong(d, "numinlets"_sym, jbogus_usedports(&x->box, false));
    const long outlets = jbogus_usedports(&x->box, true);
    dictionary_appendlong(d, "numoutlets"_sym, outlets);
    long count = 0;
    atom* types = nullptr;
    if (!outlets)
        forget_entries(d, {"outlettype"_sym});
    else if (!dictionary_getatoms(d, "outlettype"_sym, &count, &types) && count > outlets)
        dictionary_appendatoms(d, "outlettype"_sym, outlets,
                               std::vector<atom>(types, types + outlets).data());
}

void jbpatcher_jsave(_jbpatcher* x, _dictionary* d) {
    if (x->embed && x->patcher)
        object_method(x->patcher, "appendtodictionary"_sym, d);
    else if (!x->patcher)
        append_ownports(x, d);
    if (symbol* const name = text_at(d, common_sym(name)); is_named(x) && *name->name)
        dictionary_appendsym(d, common_sym(name), saved_name(x, name));
}

// --- Attributes

// Whether the patcher was made with those that the box has now.
bool has_args(const _jbpatcher* x) {
    atom now[ARGPAD_COUNT];
    long count = 0;
    argpad(count_args(x), x->args, &count, now);
    const AttributeValue made(x->patcher, "arguments"_sym);
    if (made.count != count)
        return !count_args(x); // an empty patcher has none
    now[0] = made.atoms[0];    // its own number
    return made.equals(count, now);
}

const char* args_notice() {
    return str_tr("args will be updated when patcher is reloaded");
}

// Else what is embedded is all that there is. Undo goes back to nothing, too, which redo replaces.
bool can_unembed(const _jbpatcher* x) {
    if (!x->ready || !x->patcher || !is_named(x) ||
        is_replaying((jpatchercontroller*)patcher_around(x)->controller))
        return true;
    const Making making(patcher_around(x));
    std::string name = lasting_name(x)->name;
    t_pathid path = 0;
    uint32_t type = 0;
    return locate(name, path, type) &&
           (type == filetype("kdev") || patcherfile_iswhole(name.c_str(), path));
}

void embed_later(_jbpatcher* x, symbol* attribute, long count, atom* atoms) {
    object_attr_setvalueof(x, attribute, count, atoms);
}

bool is_edited_in_place(const _jbpatcher* x) {
    return x->patcher && object_attr_getlong(x->patcher, "editedabstraction"_sym);
}

long jbpatcher_attrsetembed(_jbpatcher* x, void*, long count, atom* atoms) {
    if (!systhread_ismainthread()) {
        defer(x, (method)embed_later, "embed"_sym, count, atoms);
        return KERR_NONE;
    }
    const bool on = count > 0 && atom_getlong(atoms);
    if (on == (x->embed != 0))
        return KERR_NONE;
    if (!on && !can_unembed(x)) {
        say_failed(x, x->name->name);
        return KERR_GENERIC;
    }
    x->embed = on;
    object_attr_setdisabled(x, "name"_sym, on);
    if (!x->ready) // the constructor makes the patcher
        return KERR_NONE;
    if (!on) {
        if (!has_args(x))
            jpatcher_withdraw(x->box.patcher, args_notice());
        remake(x, true);
        return KERR_NONE;
    }
    if (is_edited_in_place(x) || (x->patcher && x->fromfile && !jpatcher_canreread(x->patcher)))
        save_for(x, 0, "patcheredits"_sym); // undo reads the file again
    if (!x->patcher) {
        const LostCords lost(x);
        jbpatcher_fromdictionary(x, nullptr);
        if (x->patcher && zubworkspace_inside_restore(zubworkspace_getglobal()))
            object_method(x->patcher, "restorefromzubworkspace_initsubpatcher"_sym);
    }
    if (x->fromfile)
        bring_files(x, x->patcher);
    x->fromfile = 0;
    if (x->patcher) {
        object_method(x->patcher, "clearclass"_sym);
        object_method(x->patcher, "filename"_sym, x->name->name, 0L, 0L);
    }
    return KERR_NONE;
}

void forget_before(_jbpatcher* x) {
    if (_dictionary* const before = std::exchange(x->before, nullptr))
        object_free(before);
}

// What is typed in the editor of an object that is made from an argument would go with that. Undo
// and redo bring it back.
bool is_typed_in(const _jbpatcher* x) {
    if (is_replaying((jpatchercontroller*)patcher_around(x)->controller))
        return false;
    return openeditors_any([x](const _jbox* box) {
        bool named = false;
        for (; box && box != &x->box; box = ((const _jpatcher*)box->patcher)->box) {
            const char* const text = jbox_frozentext((void*)box);
            named |= text && names_argument(text);
        }
        return box && named;
    });
}

// Objects named after an argument have others by another name, and leave their contents, which undo
// brings back. All else in there goes on.
void take_args(_jbpatcher* x) {
    if (!x->patcher) // its file wasn't found
        return jbpatcher_doreplace(x, lasting_name(x), false);
    jpatcher_withdraw(x->box.patcher, args_notice());
    save_for(x, 0, "patcheredits"_sym, "args"_sym);
    const Remade remade(x);
    if (x->before && remade.get())
        passage_takenamed(x->patcher, remade.get(), x->before);
    forget_before(x);
    jbpatcher_doreplace(x, lasting_name(x), false, remade.get());
}

// Returns whether the box's own handling follows.
bool hear_attribute(_jbpatcher* x, symbol* name) {
    if (name == "name"_sym) {
        // Undo brings back what was embedded by itself.
        if (!x->embed || !is_replaying((jpatchercontroller*)patcher_around(x)->controller))
            jbpatcher_doreplace(x, x->name, x->embed || x->fromfile);
    } else if (name == "args"_sym && !x->embed && !is_edited_in_place(x) && !is_typed_in(x)) {
        take_args(x);
    } else if (name == "args"_sym) {
        forget_before(x); // the patcher stays
        if (has_args(x))  // again, after an undo
            jpatcher_withdraw(x->box.patcher, args_notice());
        else
            object_error_obtrusive(x, "%s", args_notice());
    } else if (name == "bgcolor"_sym) {
        object_attr_touch(x, "bgmode"_sym);
    }
    return name != "viewvisibility"_sym;
}

void hear_later(_jbpatcher* x, symbol* attribute, long, atom*) {
    if (void* const data = object_attr_get(x, attribute))
        object_method(x, "notify"_sym, nullptr, "attr_modified"_sym, x, data);
}

void* jbpatcher_notify(_jbpatcher* x, symbol* sendername, symbol* message, void* sender,
                       void* data) {
    if (x->ready && data && message == "attr_modified"_sym) {
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (sender == x && !systhread_ismainthread()) {
            defer(x, (method)hear_later, name, 0, nullptr);
            return nullptr;
        }
        if (sender == x) {
            if (!hear_attribute(x, name)) {
                announce(x, "viewvisibilitychanged"_sym);
                return nullptr;
            }
        } else if (name == "dirty"_sym && object_classname(sender) == "patcherview"_sym) {
            protect_edits(x);
        }
    }
    return jbox_notify(&x->box, sendername, message, sender, data);
}

// --- Views

void* jbpatcher_getboxview(_jbpatcher* x) {
    return x->patcher ? object_method(x->patcher, "getboxview"_sym) : nullptr;
}

void open_view(_jbpatcher* x) {
    if (!x->patcher)
        return;
    atom argument;
    atom_setobj(&argument, x->patcher);
    if (void* const view = object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument))
        object_method(view, "vis"_sym);
}

long jbpatcher_hittest(_jbpatcher* x, void*, double, double) {
    return x->patcher || !object_attr_getlong(x, "clickthrough"_sym);
}

void jbpatcher_mousedoubleclick(_jbpatcher* x, void* view, _pt point, long) {
    if (!x->patcher || !g_windows.jboxview_find_containedview(&x->box, view))
        return;
    int32_t hit = HIT_NOTHING;
    g_windows.jboxview_hittest(&x->box, view, &hit, nullptr, nullptr, point.x, point.y);
    if (hit == HIT_NOTHING)
        open_view(x);
}

// --- Menu

void jbpatcher_contextmenu(_jbpatcher* x, long* count, symbol** items) {
    if (!x->patcher) {
        *count = 0;
        return;
    }
    if (*count == 0) {
        const char* const name = x->embed ? str_tr("Embedded Patcher") : x->name->name;
        char text[512];
        snprintf(text, sizeof(text),
                 x->fromfile ? format_tr("Open Original %s")
                             : format_tr("New Patcher With Contents of %s"),
                 name);
        items[0] = gensym(text);
        snprintf(text, sizeof(text), format_tr("New View of %s"), name);
        items[1] = gensym(text);
        *count = 2;
    } else if (*count == 2) {
        open_view(x);
    } else if (*count == 1 && x->fromfile) {
        patcher_openfile((object*)x, x->name, x->path, x->filetype, true);
    } else if (*count == 1) {
        object_method(x->patcher, "contextmenu"_sym, count, items);
    }
}

// --- Drops and files

long jbpatcher_acceptsdrag_unlocked(_jbpatcher* x, _jdrag* drag, void*) {
    if (!jdrag_matchdragrole(drag, "patcher"_sym, 0) &&
        !jdrag_matchdragrole(drag, "helpfile"_sym, 0))
        return 0;
    jdrag_add(drag, x, "drag_replace"_sym, str_tr("Set Patcher"), nullptr);
    return 1;
}

void jbpatcher_drag_replace(_jbpatcher* x, _jdrag* drag, long index, void*) {
    void* const controller = patcher_around(x)->controller;
    atom self, name;
    atom_setobj(&self, x);
    atom_setsym(&name, gensym(jdrag_getitemstring(drag, index, 0, 0)));
    jpatchercontroller_begintransaction_localized(controller, "dragpatcher"_sym);
    jpatchercontroller_setattr(controller, 1, &self, "name"_sym, -1, 1, &name);
    jpatchercontroller_endtransaction(controller);
}

void* jbpatcher_dragtarget(_jbpatcher* x, long held) {
    return held ? (void*)x->box.firstin : x;
}

// What the file browser offers, and the message that gets the choice.
void jbpatcher_getfilesquery(_jbpatcher*, _linklist** list) {
    *list = linklist_new();
    if (!*list)
        return;
    linklist_flags(*list, KFLAG_DATA);
    linklist_append(*list, "bpatchers"_sym);
    linklist_append(*list, "replace"_sym);
}

long answer_yes() {
    return 1;
}

const char* jbpatcher_name(const _jbpatcher* x) {
    return x->name ? x->name->name : "bpatcher";
}

symbol* jbpatcher_getmenuclassname(_jbpatcher* x) {
    return object_classname(x);
}

// --- Into an object box

std::string text_of_args(const _jbpatcher* x) {
    return x->argc > 0 ? " " + message_text(x->argc, x->args) : std::string();
}

long jbpatcher_transform_topatcher(_jbpatcher* x, symbol*, _dictionary** result) {
    _dictionary* const d = *result = new_record();
    if (!d)
        return KERR_GENERIC;
    if (!x->patcher) {
        dictionary_appendsym(d, "zubclass"_sym, "patcher"_sym);
        return KERR_NONE;
    }
    const std::string word = x->fromfile ? lasting_name(x)->name : "patcher";
    const bool quoted = word.find(' ') != std::string::npos;
    const std::string text = (quoted ? '"' + word + '"' : word) + text_of_args(x);
    dictionary_appendsym(d, "zubclass"_sym, "newobj"_sym);
    dictionary_appendstring(d, "text"_sym, text.c_str());
    const Passage passage(Road::across);
    if (!x->fromfile)
        object_method(x->patcher, "appendtodictionary"_sym, d);
    passage_take(&x->box, d);
    return KERR_NONE;
}

// --- Old files

// x, y, width, height, offset x and y; then a name, flags, and the arguments.
long jbpatcher_stdargs(_dictionary* d, symbol*, long argc, atom* argv) {
    if (!d || argc < 6)
        return KERR_GENERIC;
    const auto number = [=](long i) { return (double)atom_getlong(argv + i); };
    const _rect rect{number(0), number(1), number(2), number(3)};
    const _pt offset{number(4), number(5)};
    dictionary_appendtrect(d, "patching_rect"_sym, &rect);
    dictionary_appendtpt(d, "offset"_sym, &offset);
    long i = 6;
    if (i < argc && argv[i].type == ATYPE_SYM)
        dictionary_appendsym(d, "name"_sym, argv[i++].value.as_sym);
    if (i < argc && argv[i].type == ATYPE_LONG) {
        const long flags = atom_getlong(argv + i++);
        dictionary_appendlong(d, "border"_sym, flags & 1);
        dictionary_appendlong(d, "embed"_sym, flags >> 1 & 1);
        dictionary_appendlong(d, "noscroll"_sym, flags >> 2 & 1);
    }
    if (i < argc)
        dictionary_appendatoms(d, "args"_sym, argc - i, argv + i);
    return KERR_NONE;
}

// The patcher that such a file has just made is what the box shows.
void* jbpatcher_pop(_jbpatcher* x, long) {
    jbpatcher_setpatcher(x, g_zub_newest);
    return "#BP"_sym->thing = std::exchange(x->savedbpbinding, nullptr);
}

// --- Life

// The second word of the text from which the box was made, when it is no attribute. A file may be
// named by a number.
std::string typed_name(_dictionary* d) {
    const char* text = nullptr;
    if (dictionary_getstring(d, "boxtext"_sym, &text) || !text)
        return {};
    long count = 0;
    atom* atoms = nullptr;
    std::string word;
    if (!atom_setparse(&count, &atoms, text) && count > 1) {
        if (atoms[1].type == ATYPE_SYM)
            word = atoms[1].value.as_sym->name;
        else
            std::istringstream(text) >> word >> word; // "007" is no 7
    }
    if (atoms)
        sysmem_freeptr(atoms);
    return word.starts_with('@') ? std::string() : word;
}

void* jbpatcher_new(symbol*, long argc, atom* argv) {
    _dictionary* const d = object_dictionaryarg(argc, argv);
    auto* const x = d && dictionary_hasentry(d, common_sym(hash_P))
                        ? (_jbpatcher*)object_alloc(s_class)
                        : nullptr;
    if (!x)
        return nullptr;
    const std::string typed = typed_name(d);
    if (jbox_new(&x->box, boxflag_noborder | boxflag_growboth | boxflag_inspectbox, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->name = no_name();
    x->bgcolor = {1, 1, 1, 1};
    x->path = (short)patcher_around(x)->path;
    x->box.firstin = &x->box.header;
    x->box.bogus = 1;
    jboxview_can_display_containingview(&x->box);
    jboxview_enable_containedviewattrs(&x->box, 1);
    object_attr_setchar(x, "viewvisibility"_sym, 1);
    object_attr_setchar(x, "useimagebuffer"_sym, 0);
    long extract = 0;
    dictionary_getdeflong(d, "extract"_sym, &extract, 0);
    x->extract = extract != 0;
    attr_dictionary_process(x, d);
    if (!typed.empty() && !is_named(x))
        x->name = gensym(typed.c_str());
    x->ready = 1;
    {
        const Bound box(common_sym(hash_B), x);
        if (_dictionary* const inner = dictionary_in(d, "patcher"_sym))
            jbpatcher_fromdictionary(x, inner);
        else if (is_named(x))
            jbpatcher_doreplace(x, x->name, false);
        else if (x->embed && !Restoring::isOn()) // which knows that it was empty
            jbpatcher_fromdictionary(x, nullptr);
    }
    jbox_ready(&x->box);
    if (x->embed)
        x->fromfile = 0;
    // The messages of an old file follow, with "pop" at the end.
    if (x->embed && argc > 1 && !dictionary_hasentry(d, "legacyarguments"_sym))
        x->savedbpbinding = std::exchange("#BP"_sym->thing, (void*)x);
    return x;
}

void jbpatcher_free(_jbpatcher* x) {
    const KeptPatcher kept((_jpatcher*)x->box.patcher);
    if (x->box.patcher) {
        announce(x, "free"_sym); // the cords go first: they hold the ports of the patcher
        drop_patcher(x);
    }
    forget_before(x);
    if (s_pages.erase(x) && x->box.patcher)
        tell_list(x);
    jbox_free(&x->box);
}

void add_attributes(zubclass* c) {
    class_sticky(c, "sticky_attr"_sym, "category"_sym, [] {
        atom category;
        atom_setsym(&category, gensym_tr("Patcher"));
        return attribute_new_atoms("category", "symbol"_sym, 0, 1, &category);
    }());
    class_addrow(c, {.name = "name",
                     .type = "symbol",
                     .offset = offsetof(_jbpatcher, name),
                     .get = get_value<lasting_name>,
                     .label = "Patcher File",
                     .style = "patcher",
                     .marks = "save basic",
                     .standard = "<none>"});
    class_addattr(c, attr_offset_array_new("args", "atom"_sym, most_args, 0, nullptr, nullptr,
                                           offsetof(_jbpatcher, argc), offsetof(_jbpatcher, args)));
    class_attr_addattr_parse(c, "args", "save", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "args", "default", "atom"_sym, 0, "");
    class_attr_addattr_parse(c, "args", "style", "symbol"_sym, 0, "text_large");
    class_attr_addattr_parse(c, "args", "label", "symbol"_sym, 0, "Argument(s)");
    class_addrow(c, {.name = "embed",
                     .type = "char",
                     .offset = offsetof(_jbpatcher, embed),
                     .set = jbpatcher_attrsetembed,
                     .label = "Embed Patcher in Parent",
                     .style = "onoff",
                     .marks = "save basic",
                     .standard = "0"});
    class_sticky_clear(c, "sticky_attr"_sym, "category"_sym);
    long order = 0;
    for (const char* name : {"name", "args", "embed"})
        class_attr_addattr_parse(c, name, "order", "long"_sym, 0, std::to_string(++order).c_str());
    class_addrow(c, {.name = "bgcolor",
                     .type = "float64",
                     .offset = offsetof(_jbpatcher, bgcolor),
                     .set = jgraphics_attr_setrgba,
                     .size = 4,
                     .category = "Color",
                     .label = "Background Color",
                     .style = "rgba",
                     .marks = "paint save",
                     .standard = "1. 1. 1. 1."});
    class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, "0. 0. 128. 128.");
    class_addrow(c, {.name = "patcherdictionary",
                     .type = "object",
                     .get = jbpatcher_attrgetpatcherdictionary,
                     .set = jbpatcher_attrsetpatcherdictionary,
                     .marks = "invisible"});
    class_addrow(c, {.name = "patcheredits",
                     .type = "object",
                     .get = jbpatcher_attrgetedits,
                     .set = jbpatcher_attrsetedits,
                     .marks = "invisible"});
    class_addrow(c, {.name = "extract",
                     .type = "char",
                     .offset = offsetof(_jbpatcher, extract),
                     .marks = "invisible save",
                     .standard = "0"});
}

} // namespace

void bpatcher_keeppages(_jbox* box, _dictionary* d) {
    const auto pages = s_pages.find((_jbpatcher*)box);
    _dictionary* const copy =
        pages == s_pages.end() ? nullptr : dictionary_clone(pages->second.edits.get());
    if (copy)
        add_record(d, "##pages##"_sym, copy);
}

void bpatcher_bringbackpages(_jbox* box, _dictionary* d) {
    _dictionary* const pages =
        object_class(box) == s_class ? dictionary_in(d, "##pages##"_sym) : nullptr;
    if (pages)
        give_pages((_jbpatcher*)box, dictionary_clone(pages));
}

bool bpatcher_appendpages(_jpatcher* document, _dictionary* d) {
    main_thread_only();
    _dictionary* const all = new_record();
    for (auto& [x, pages] : s_pages) {
        if (!all || !lies_in(patcher_around(x), document))
            continue;
        if (pages.text.empty())
            pages.text = text_of_record(dictionary_clone(pages.edits.get()));
        dictionary_appendstring(all, jbox_get_boxpath((_jbox*)&x->box), pages.text.c_str());
    }
    const bool any = all && dictionary_getentrycount(all);
    if (any)
        add_record(d, "pages"_sym, all);
    else if (all)
        object_free(all);
    return any;
}

static _jbox* box_at(_jpatcher* document, const std::string& path) {
    const size_t last = path.rfind("::");
    _jpatcher* const x = last == path.npos ? document : patcher_at(document, path.substr(0, last));
    const std::string id = last == path.npos ? path : path.substr(last + 2);
    return x ? jpatcher_getboxfromid(x, gensym(id.c_str())) : nullptr;
}

static _jbpatcher* bpatcher_at(_jpatcher* document, const symbol* path) {
    _jbox* const box = box_at(document, path->name);
    return box && object_class(box) == s_class ? (_jbpatcher*)box : nullptr;
}

void bpatcher_restorefiles(_jpatcher* document, _dictionary* d) {
    main_thread_only();
    _dictionary* const all = dictionary_in(d, "subpatchers"_sym);
    const WalkedPatcher walked(document);
    for (symbol* const path : keys_of(all)) { // those around others first
        symbol* const file = text_at(dictionary_in(all, path), "file"_sym);
        _jbpatcher* const x = *file->name && walked.there() ? bpatcher_at(document, path) : nullptr;
        char name[PATH_NAME_SIZE];
        t_pathid folder = 0;
        if (!x || x->embed || path_frompathname(file->name, &folder, name) ||
            !path_exists(folder, name) ||
            (x->patcher && x->patcher->path == folder && x->patcher->filename == gensym(name)))
            continue;
        const ObjectWatch there(x);
        replace_now(x, file, 0, nullptr);
        if (there && x->patcher)
            object_method(x->patcher, "restorefromzubworkspace_initsubpatcher"_sym);
    }
}

// Those whose box isn't there become documents of their own.
void bpatcher_restorepages(_jpatcher* document, _dictionary* d) {
    main_thread_only();
    _dictionary* const all = dictionary_in(d, "pages"_sym);
    const WalkedPatcher walked(document);
    for (symbol* const path : keys_of(all)) {
        _dictionary* const former = dictionary_in(all, path); // older lists have no text of it
        const char* text = "";
        dictionary_getstring(all, path, &text);
        Owned<_dictionary> pages(former ? dictionary_clone(former) : dictionary_fromjson(text));
        _jbpatcher* const x = pages && walked.there() ? bpatcher_at(document, path) : nullptr;
        std::vector<symbol*> opened;
        if (!x) {
            open_alledits(pages.get(), opened);
            continue;
        }
        // The one that it showed at last may be gone.
        symbol* const shown =
            x->patcher ? pathname_of(x->patcher->filename->name, (t_pathid)x->patcher->path) : ps_;
        const bool waits = dictionary_hasentry(pages.get(), shown) && !has_handmadeedits(x);
        give_pages(x, pages.release());
        if (waits)
            replace_now(x, shown, 0, nullptr);
    }
}

long bpatcher_countpages() {
    main_thread_only();
    long count = 0;
    for (const auto& [x, pages] : s_pages)
        for (symbol* const page : keys_of(pages.edits.get())) // or its file was gone
            count += passage_hasedits(dictionary_in(pages.edits.get(), page));
    return count;
}

std::vector<symbol*> bpatcher_openpages(_jpatcher* document) {
    main_thread_only();
    std::vector<Owned<_dictionary>> all;
    for (auto each = s_pages.begin(); each != s_pages.end();) {
        const auto at = each++;
        if (!lies_in(patcher_around(at->first), document))
            continue;
        all.push_back(std::move(at->second.edits));
        s_pages.erase(at);
    }
    for (Owned<_dictionary>& each : steps_lostedits(document))
        all.push_back(std::move(each));
    std::vector<symbol*> opened;
    for (const Owned<_dictionary>& each : all)
        open_alledits(each.get(), opened);
    return opened;
}

extern "C" void jbpatcher_initclass() {
    zubclass* const c = s_class =
        class_new("bpatcher", (method)jbpatcher_new, (method)jbpatcher_free, sizeof(_jbpatcher),
                  nullptr, ATYPE_GIMME, 0);
    class_setnoinlet(c);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_containedview);
    add_attributes(c);
    const messagerow direct[] = {
        {"stdargs", (method)jbpatcher_stdargs},
        {"notify", (method)jbpatcher_notify},
        {"jsave", (method)jbpatcher_jsave},
        {"pupdate", (method)jbpatcher_pupdate},
        {"filerenamed", (method)jbpatcher_filerenamed},
        {"setpatcher", (method)jbpatcher_setpatcher},
        {"pname", (method)jbpatcher_name},
        {"contextmenu", (method)jbpatcher_contextmenu},
        {"acceptsdrag_unlocked", (method)jbpatcher_acceptsdrag_unlocked},
        {"dragtarget", (method)jbpatcher_dragtarget},
        {"drag_replace", (method)jbpatcher_drag_replace},
        {"updatepath", (method)jbpatcher_updatepath},
        {"getfilesquery", (method)jbpatcher_getfilesquery},
        {"editobject", (method)open_view},
        {"candisplayview", (method)answer_yes},
        {"getboxview", (method)jbpatcher_getboxview},
        {"getmenuclassname", (method)jbpatcher_getmenuclassname},
        {"hideobjecttransforms", (method)answer_yes},
        {"mousedoubleclick", (method)jbpatcher_mousedoubleclick},
        {"hittest", (method)jbpatcher_hittest},
        {"defaultvisibility", (method)answer_yes},
    };
    class_addmessages(c, direct);
    class_addmethod(c, (method)jbpatcher_pop, "pop", ATYPE_LONG, 0);
    object_addattr_parse(class_getmethod_object(c, "pop"_sym), "undocumented", "long"_sym, 0, "1");
    class_addmethod(c, (method)jbpatcher_replace, "replace", ATYPE_SYM, 0);
    class_addtransform(c, (method)jbpatcher_transform_topatcher, "transform_topatcher", nullptr,
                       "Bpatcher to Patcher", nullptr);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

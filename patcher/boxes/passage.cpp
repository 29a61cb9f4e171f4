#include "patcher/boxes/passage.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/heldvalue.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/changedsettings.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/openingmessages.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editedmark.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/keptsteps.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/stateedits.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/binbuf.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/inlet.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

static int s_roads[(int)Road::across + 1]; // how many are there

Passage::Passage(Road road)
    : taken(road),
      behind(road >= Road::reread ? std::make_optional<AppearBehind>() : std::nullopt) {
    main_thread_only();
    ++s_roads[(int)road];
}

Passage::~Passage() {
    --s_roads[(int)taken];
}

static bool s_forfile; // what is written is as in a file

Road Passage::road() {
    int road = g_loader_depth || s_forfile ? 0 : (int)Road::across;
    while (road && !s_roads[road])
        --road;
    return (Road)road;
}

// --- Who crosses

namespace {
struct Traveller {
    _jbox* box;
    bool recorded;  // its own record comes along; else the box is made from a file
    object* held;   // the object in it, or the box itself
    _jpatcher* own; // the patcher that its ports belong to; or null
};
} // namespace

static Traveller traveller(_jbox* box, bool recorded) {
    object* const inner = box->firstin;
    return {box, recorded, (object*)jbox_get_object(box),
            inner && jpatcher_is_patcher(inner) ? (_jpatcher*)inner : nullptr};
}

static bool has_file(const Traveller& x) {
    return x.own && jpatcher_folder(x.own);
}

static void append_unlessempty(_dictionary* d, symbol* name, _dictionary* record) {
    if (dictionary_getentrycount(record))
        dictionary_appenddictionary(d, name, record);
    else
        object_free(record);
}

// --- Unsaved edits of its own file, and the version of it that they belong to

static void append_version(const _jpatcher* x, _dictionary* d) {
    const FileStamp stamp = peek_record<ReadFile>(x).stamp;
    atom version[3];
    atom_setlong(version, stamp.size);
    atom_setlong(version + 1, stamp.seconds);
    atom_setlong(version + 2, stamp.nanoseconds);
    dictionary_appendatoms(d, "##version##"_sym, 3, version);
}

FileStamp passage_version(_dictionary* d) {
    long count = 0;
    atom* version = nullptr;
    if (dictionary_getatoms(d, "##version##"_sym, &count, &version) || count != 3)
        return {};
    return {atom_getlong(version), atom_getlong(version + 1), atom_getlong(version + 2)};
}

void passage_giveversion(_jpatcher* x, _dictionary* edits) {
    if (const FileStamp version = passage_version(edits))
        record_of<ReadFile>(x).stamp = version;
}

bool passage_hasedits(_dictionary* record) {
    if (dictionary_hasentry(record, "##edits##"_sym))
        return true;
    const std::vector<symbol*> keys = keys_of(record);
    return std::any_of(keys.begin(), keys.end(), [=](symbol* key) {
        _dictionary* const inner = dictionary_in(record, key);
        return inner && passage_hasedits(inner);
    });
}

static bool has_arguments(_jpatcher* x, _dictionary* whole) {
    const AttributeValue now(x, "arguments"_sym);
    long count = 0;
    atom* before = nullptr;
    dictionary_getatoms(whole, "##arguments##"_sym, &count, &before);
    return std::equal(now.atoms + std::min(now.count, 1L), now.atoms + now.count, before,
                      before + count,
                      [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; });
}

bool names_argument(const char* text) {
    while ((text = strchr(text, '#')))
        if (*++text >= '1' && *text <= '9')
            return true;
    return false;
}

// Boxes that are made with the patcher's arguments begin with the new ones.
static void forget_arguments(_dictionary* whole) {
    for (_dictionary* const each :
         dictionaries_in(dictionary_in(whole, "patcher"_sym), "boxes"_sym)) {
        _dictionary* const box = dictionary_in(each, "box"_sym);
        _dictionary* const progress = dictionary_in(box, "progress"_sym);
        const char* text = "";
        dictionary_getstring(box, "text"_sym, &text);
        if (progress && names_argument(text) && !passage_hasedits(progress))
            forget_entries(box, {"progress"_sym});
        forget_arguments(box);
    }
}

static void edits_take(const Traveller& traveller, _dictionary* d) {
    _jpatcher* const x = traveller.own;
    _dictionary* const whole =
        has_file(traveller) && patcher_hasfileedits(x) ? new_record() : nullptr;
    if (!whole) // nobody has to be asked whether edits may go
        return;
    jpatcher_appendtodictionary(x, whole);
    dictionary_appendsym(whole, "##file##"_sym, x->filename);
    if (char pathname[PATH_NAME_SIZE];
        !path_topathname((t_pathid)x->path, x->filename->name, pathname))
        dictionary_appendstring(whole, "##pathname##"_sym, pathname);
    if (x->editedabstraction)
        dictionary_appendlong(whole, "allowmod"_sym, 1);
    append_version(x, whole);
    if (const AttributeValue made(x, "arguments"_sym); made.count > 1) // behind its own number
        dictionary_appendatoms(whole, "##arguments##"_sym, made.count - 1, made.atoms + 1);
    add_record(d, "##edits##"_sym, whole);
}

// Null when the box shows another file by now.
static _dictionary* edits_for(const _jpatcher* x, _dictionary* d) {
    _dictionary* const edits = dictionary_in(d, "##edits##"_sym);
    symbol* const file = text_at(edits, "##file##"_sym);
    return *file->name && file != x->filename ? nullptr : edits;
}

static void edits_give(const Traveller& traveller, _dictionary* d) {
    _jpatcher* const x = traveller.own;
    _dictionary* const edits = x ? edits_for(x, d) : nullptr;
    _dictionary* const whole = edits ? dictionary_clone(edits) : nullptr; // undo may need it again
    if (!whole)
        return;
    if (!has_arguments(x, whole))
        forget_arguments(whole);
    const WalkedPatcher walked(x);
    // It is the box around that was typed anew, and not what is in there.
    void* const left = std::exchange("__newobj_old_object__"_sym->thing, nullptr);
    jpatcher_replacecontents(x, whole);
    "__newobj_old_object__"_sym->thing = left;
    if (walked.there() && dictionary_hasentry(whole, "allowmod"_sym))
        object_method(x, "allowmod"_sym);
    if (walked.there())
        passage_giveversion(x, whole);
    if (walked.there())
        jpatcher_set_dirty(x, 1);
    object_free(whole);
}

// --- Whose edits these are

static void part_take(const Traveller& x, _dictionary* d) {
    if (x.own)
        steps_appendpart(x.own, d);
}

static void part_give(const Traveller& x, _dictionary* d) {
    if (x.own)
        steps_takepart(x.own, d);
}

// --- What the patcher around keeps of the parameters in a file

static void* hub_around(const Traveller& x) {
    return parameter_get_hub_for_patcher(jpatcher_get_hubholder(x.box->patcher), 0);
}

// It goes on keeping that while the file, or a plug-in, is missing.
static void parameters_take(const Traveller& x, _dictionary* d) {
    if (has_file(x))
        if (void* const hub = parameter_get_hub_for_patcher(jpatcher_get_hubholder(x.own), 0))
            object_method(hub, "appendkept"_sym, x.own, d, (long)(Passage::road() >= Road::cut));
    if (Passage::road() >= Road::moved)
        if (void* const hub = hub_around(x))
            object_method(hub, "appendwaiting"_sym, x.box, d);
}

static void parameters_give(const Traveller& x, _dictionary* d) {
    if (!dictionary_hasentry(d, "##parameters##"_sym))
        return;
    void* const patcher = x.own ? (void*)x.own : x.box->patcher;
    object_method(parameter_get_hub_for_patcher(jpatcher_get_hubholder(patcher), 1), "takekept"_sym,
                  x.box, d);
}

// --- What controllers and keys set it. On other roads they wait for it, or undo brings them back.

static bool is_cut() {
    return Passage::road() == Road::cut || Passage::road() == Road::moved;
}

static void mappings_take(const Traveller& x, _dictionary* d) {
    if (void* const hub = is_cut() ? hub_around(x) : nullptr)
        object_method(hub, "appendmappings"_sym, x.held, d);
}

static void mappings_give(const Traveller& x, _dictionary* d) {
    if (void* const hub = dictionary_hasentry(d, "##mappings##"_sym) ? hub_around(x) : nullptr)
        object_method(hub, "takemappings"_sym, x.held, d);
}

// --- Unsaved edits of files that a box showed before others

static void pages_take(const Traveller& x, _dictionary* d) {
    bpatcher_keeppages(x.box, d);
}

static void pages_give(const Traveller& x, _dictionary* d) {
    bpatcher_bringbackpages(x.box, d);
}

// --- The cords outside at the inlet or outlet that it makes. On other roads steps know them.

static void outside_take(const Traveller& x, _dictionary* d) {
    if (Passage::road() == Road::moved)
        outercords_keep(x.box, d);
}

static void outside_give(const Traveller& x, _dictionary* d) {
    outercords_bringback(x.box, d);
}

// --- What "#0" stands for in its patcher, which is made with it

static void number_take(const Traveller& x, _dictionary* d) {
    if (const int64_t number = own_number(x.own))
        dictionary_appendlong(d, "##number##"_sym, number);
}

static int64_t number_in(_dictionary* d) {
    long number = 0;
    if (d)
        dictionary_getlong(d, "##number##"_sym, &number);
    return number;
}

static _dictionary* s_parts; // what goes along into the boxes of the patcher that is being made

static _dictionary* record_for(_dictionary* made) {
    if (!g_loader_depth)
        return dictionary_in(made, "progress"_sym);
    return s_parts ? dictionary_in(s_parts, text_at(made, "id"_sym)) : nullptr;
}

SameNumbers::SameNumbers(_dictionary* record)
    : outer(std::exchange(s_parts, record_for(record))), next(number_in(s_parts)) {
}

SameNumbers::~SameNumbers() {
    s_parts = outer;
}

// --- Its patcher as messages and scripts have made it of the file: where nothing begins that would
// do so again, and on all roads while nobody can read the file

namespace {
struct LoadedPart { // shared by copies of the record; no log has it
    static constexpr const char* classname = "loadedpart";
    symbol* file;
    short folder;
    std::shared_ptr<const Owned<_dictionary>> contents; // null: they are in the record
    bool gone;                                          // which the patcher around tells
    bool used = false;                                  // by the box that was made last
};
} // namespace

static Owned<_dictionary> whole_of(_jpatcher* x) {
    Owned<_dictionary> whole(new_record());
    const bool before = std::exchange(s_forfile, true);
    if (whole)
        jpatcher_appendtodictionary(x, whole.get());
    s_forfile = before;
    return whole;
}

// For later, should the file go: copies of one that is still there share what they hold, as each of
// them would begin as it says.
static std::shared_ptr<const Owned<_dictionary>> shared_whole(_jpatcher* x) {
    struct Known {
        const symbol* file;
        long folder;
        FileStamp stamp;
        std::weak_ptr<const Owned<_dictionary>> whole;
    };
    static std::vector<Known> all;
    const FileStamp stamp = peek_record<ReadFile>(x).stamp;
    const bool there = stamp && stamp == filestamp(x->filename->name, (short)x->path);
    std::erase_if(all, [](const Known& each) { return each.whole.expired(); });
    const auto found = std::ranges::find_if(all, [&](const Known& each) {
        return each.file == x->filename && each.folder == x->path && each.stamp == stamp;
    });
    if (there && found != all.end())
        return found->whole.lock();
    Owned<_dictionary> whole = whole_of(x);
    if (!whole)
        return nullptr;
    auto made = std::make_shared<const Owned<_dictionary>>(std::move(whole));
    if (there)
        all.push_back({x->filename, x->path, stamp, made});
    return made;
}

static void whole_take(const Traveller& x, _dictionary* d) {
    if (!has_file(x) || x.own->filename == ps_)
        return;
    append_version(x.own, d);
    dictionary_appendsym(d, "##file##"_sym, x.own->filename);
    LoadedPart loaded{x.own->filename, (short)x.own->path, nullptr,
                      peek_record<ReadFile>(x.own).gone};
    if (dictionary_hasentry(d, "##edits##"_sym)) {
        // has all
    } else if (passage_isquiet()) {
        if (Owned<_dictionary> whole = whole_of(x.own))
            add_record(d, "##whole##"_sym, whole.release());
    } else {
        loaded.contents = shared_whole(x.own);
    }
    if (auto* const held = new_held(std::move(loaded)))
        dictionary_appendobject(d, "##loaded##"_sym, held);
}

static void whole_give(const Traveller& x, _dictionary* d) {
    const auto* const loaded = held_in<LoadedPart>(d, "##loaded##"_sym);
    if (!loaded || !x.own || (!loaded->used && !loaded->gone))
        return;
    if (loaded->used)
        passage_giveversion(x.own, d);
    record_of<ReadFile>(x.own).gone = loaded->gone;
    jpatcher_noticelostfile(x.own);
}

bool passage_namesfile(const char* name, const symbol* file, long folder) {
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    char plain[PATH_NAME_SIZE], found[PATH_NAME_SIZE];
    t_pathid other = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    strncpy_zero(plain, file->name, sizeof plain);
    fileformat_stripsuffix(plain, types, count);
    const std::string_view typed = name, last = typed.substr(typed.find_last_of("/:") + 1);
    if (last != file->name && last != plain)
        return false;
    strncpy_zero(found, name, sizeof found); // with folders it may be another one of that name
    return last == typed || locatefile_extended(found, &other, &type, types, count) ||
           other == folder;
}

// One that a box shows, and of which copies are made while nobody can read its file. No box of a
// document that is being opened is one.
template <class Wanted> static _jpatcher* open_part(Wanted wanted) {
    void* const around = common_sym(hash_P)->thing;
    _jpatcher* found = nullptr;
    if (around && !jpatcher_in_toplevel_load(around))
        jpatcher_each([&](_jpatcher* x) {
            if (!found && x->box && x->path && x->filename != ps_ && wanted(x))
                found = x;
        });
    return found;
}

// A newer file counts more.
_dictionary* passage_contents(const char* name, short path, bool unreadable) {
    if (!s_parts || text_at(s_parts, "##file##"_sym) != gensym(name)) {
        const auto is_it = [=](const _jpatcher* x) {
            return x->filename == gensym(name) && x->path == path;
        };
        _jpatcher* const other = unreadable ? open_part(is_it) : nullptr;
        return other ? whole_of(other).release() : nullptr;
    }
    _dictionary* whole = dictionary_in(s_parts, "##whole##"_sym);
    auto* const loaded = held_in<LoadedPart>(s_parts, "##loaded##"_sym);
    if (loaded)
        loaded->used = unreadable;
    if (!unreadable && passage_version(s_parts) != filestamp(name, path))
        return nullptr;
    if (unreadable && !whole)
        whole = loaded && loaded->contents ? loaded->contents->get()
                                           : dictionary_in(s_parts, "##edits##"_sym);
    return whole ? dictionary_clone(whole) : nullptr;
}

bool passage_lostfile(const char* name, char* file, short* path, bool searched) {
    const auto is_gone = [](const symbol* known, long folder) {
        return folder < 0 && !path_exists((t_pathid)folder, known->name);
    };
    const auto* const loaded = held_in<LoadedPart>(s_parts, "##loaded##"_sym);
    // The file may lie elsewhere now, but another one of its name is no place for unsaved edits,
    // whatever lies beside the patcher that the box comes to.
    const bool edited = s_parts && dictionary_hasentry(s_parts, "##edits##"_sym);
    const bool typed = "__newobj_old_object__"_sym->thing && !edited;
    const bool own = loaded && passage_namesfile(name, loaded->file, loaded->folder) &&
                     (searched || (edited && loaded->folder < 0) ||
                      (!typed && is_gone(loaded->file, loaded->folder)));
    const _jpatcher* const other = own || !searched ? nullptr : open_part([=](const _jpatcher* x) {
        return passage_namesfile(name, x->filename, x->path) && is_gone(x->filename, x->path);
    });
    if (!own && !other)
        return false;
    strncpy_zero(file, (own ? loaded->file : other->filename)->name, PATH_NAME_SIZE);
    *path = own ? loaded->folder : (short)other->path;
    return true;
}

bool passage_issamepart(_jbox* box, _dictionary* record) {
    main_thread_only();
    const Traveller x = traveller(box, true);
    const char* text = "";
    dictionary_getstring(record, "text"_sym, &text);
    const std::vector<atom> words = words_in(text);
    symbol* const name = words.empty() ? text_at(record, "name"_sym) : atom_getsym(words.data());
    return has_file(x) && passage_namesfile(name->name, x.own->filename, x.own->path);
}

// --- The settings of its parameter as they were typed. Its record has what they are.

static void typed_take(const Traveller& x, _dictionary* d) {
    if (_dictionary* const typed = x.recorded ? jbox_typedsettings(x.box) : nullptr)
        add_record(d, "##typedsettings##"_sym, dictionary_clone(typed));
}

static void typed_give(const Traveller& x, _dictionary* d) {
    if (_dictionary* const typed = dictionary_in(d, "##typedsettings##"_sym))
        jbox_settypedsettings(x.box, dictionary_clone(typed));
}

// --- What patchers around its file told it as they opened. They don't begin again.

static void opening_take(const Traveller& x, _dictionary* d) {
    if (!x.recorded)
        openingmessages_append(x.held, d);
}

static void opening_give(const Traveller& x, _dictionary* d) {
    openingmessages_sendagain(x.held, d);
}

// --- What it shares with others, such as a tempo. Messages of a patcher that begins may set that
// when the patcher is opened, not when it goes on. Nor do they change contents that its own record
// has brought back.

static void shared_take(const Traveller& x, _dictionary* d) {
    if (zgetfn(x.held, "holdshared"_sym))
        dictionary_appendlong(d, "##shared##"_sym, 1);
}

static void hold_shared(const Traveller& x, _dictionary* d, long held) {
    const bool has = dictionary_hasentry(d, "##shared##"_sym);
    if (const method hold = has ? zgetfn(x.held, "holdshared"_sym) : nullptr)
        hold(x.held, held);
}

static void shared_prepare(const Traveller& x, _dictionary* d) {
    hold_shared(x, d, x.recorded ? 2 : 1);
}

static void shared_goon(const Traveller& x, _dictionary* d) {
    hold_shared(x, d, 0);
}

// --- What it plays, counts and was told

// The words of its text in which "#0" stands, as they are filled in.
static void append_madewith(_jbox* box, _dictionary* d) {
    const atombuf* const now = isnewex(box) ? box->text : nullptr;
    const char* const frozen = now ? jbox_frozentext(box) : nullptr;
    if (!now || (frozen && !strstr(frozen, "#0")))
        return;
    const std::vector<atom> typed =
        frozen ? words_in(frozen) : std::vector<atom>(now->atoms, now->atoms + now->count);
    std::vector<atom> all;
    for (long i = 0; i < std::min((long)typed.size(), now->count); ++i)
        if (typed[i].type == ATYPE_SYM && strstr(typed[i].value.as_sym->name, "#0")) {
            atom_setlong(&all.emplace_back(), i);
            all.push_back(now->atoms[i]);
        }
    if (!all.empty())
        dictionary_appendatoms(d, "##madewith##"_sym, (long)all.size(), all.data());
}

static void play_take(const Traveller& x, _dictionary* d) {
    const method append = zgetfn(x.held, "appendprogress"_sym);
    if (!append)
        return;
    append(x.held, d);
    if (x.recorded)
        append_madewith(x.box, d);
}

// Names in its text that are made with it have another one by now, where the box lies in another
// patcher.
static void rename(_dictionary* d, const std::string& before, symbol* now) {
    for (symbol* const key : keys_of(d)) {
        long count = 0;
        atom* atoms = nullptr;
        if (*key->name == '#' ||
            dictionary_getatoms(d, key, &count, &atoms)) // none of the object's
            continue;
        for (atom& each : std::span(atoms, (size_t)count))
            if (each.type == ATYPE_SYM && each.value.as_sym->name == before)
                atom_setsym(&each, now);
    }
}

static void rename_all(const _jbox* box, _dictionary* d) {
    long count = 0;
    atom* words = nullptr;
    if (dictionary_getatoms(d, "##madewith##"_sym, &count, &words))
        return;
    for (long i = 0; i + 1 < count; i += 2) { // its place, and what it was
        const long place = atom_getlong(words + i);
        if (!box->text || place < 0 || place >= box->text->count)
            continue;
        const std::string before = atom_string(words + i + 1),
                          now = atom_string(box->text->atoms + place);
        if (before != now)
            rename(d, before, gensym(now.c_str()));
        words[i + 1] = box->text->atoms[place];
    }
}

_dictionary* passage_ahead() {
    auto* const record = (_dictionary*)common_sym(hash_D)->thing;
    const auto* const box = (const _jbox*)common_sym(hash_B)->thing;
    _dictionary* const d =
        record && box && !g_loader_depth ? dictionary_in(record, "progress"_sym) : nullptr;
    if (d)
        rename_all(box, d);
    return d;
}

static void play_give(const Traveller& x, _dictionary* d) {
    const method take = zgetfn(x.held, "takeprogress"_sym);
    if (!take)
        return;
    rename_all(x.box, d);
    take(x.held, d);
}

// --- What messages have changed of that which the file of its patcher holds, since that was read

namespace {
struct SavedTold { // by the ids of boxes, as sums
    std::map<symbol*, size_t> all;
};
} // namespace

// Null: nothing.
static Owned<_dictionary> told_to(object* x) {
    const method append = zgetfn(x, "appendtold"_sym);
    Owned<_dictionary> told(append ? new_record() : nullptr);
    if (told)
        append(x, told.get());
    return told && dictionary_getentrycount(told.get()) ? std::move(told) : nullptr;
}

void passage_wasread(_jbox* box) {
    auto* const held = (object*)jbox_get_object(box);
    const method append =
        held && zgetfn(held, "mergetold"_sym) ? zgetfn(held, "appendtodictionary"_sym) : nullptr;
    auto* file = append ? (_jpatcher*)box->patcher : nullptr;
    while (file && !jpatcher_folder(file))
        file = jpatcher_getparentpatcher(file);
    if (!jpatcher_get_box_loadsafe(file)) // the document itself isn't read again
        return;
    if (_dictionary* const read = new_record()) {
        append(held, read);
        object_obex_store(box, "##read##"_sym, read);
    }
}

static size_t sum_of(_dictionary* d) {
    sysmem_handle text = nullptr;
    if (dictionary_serializeblob(d, &text))
        return 0;
    const size_t sum = std::hash<std::string_view>()({*text, (size_t)sysmem_handlesize(text)});
    sysmem_freehandle(text);
    return sum;
}

void passage_wassaved(_jpatcher* x) {
    main_thread_only();
    steps_partsaved(x);
    std::vector<_jpatcher*> others; // that show it
    jpatcher_each([&](_jpatcher* other) {
        if (other != x && other->path == x->path && other->filename == x->filename)
            others.push_back(other);
    });
    if (!x->box && others.empty())
        return;
    std::set<symbol*> own; // boxes of which the file has what only this patcher was told
    const auto look = +[](_jpatcher* inner, std::set<symbol*>* own) -> long {
        std::map<symbol*, size_t> all;
        for (const linklistelem* e = jpatcher_boxlist(inner)->head; e; e = e->next) {
            auto* const box = (_jbox*)e->thing;
            auto* const held = box ? (object*)jbox_get_object(box) : nullptr;
            const Owned<_dictionary> told = held ? told_to(held) : nullptr;
            changedsettings_forget(box);
            if (told || (held && openingmessages_any(held)))
                own->insert(box->id);
            // What came as the document opened isn't only in the file.
            if (told && !dictionary_hasentry(told.get(), "as opened"_sym)) {
                all[box->id] = sum_of(told.get());
                openingmessages_forget(held);
            }
        }
        if (!all.empty() || !peek_record<SavedTold>(inner).all.empty())
            record_of<SavedTold>(inner).all = std::move(all);
        return 0;
    };
    jpatcher_traverse_flags(x, (method)look, &own, nullptr, PT_SKIPFILES);
    const auto forget = +[](_jpatcher* inner, const std::set<symbol*>* own) -> long {
        if (!peek_record<SavedTold>(inner).all.empty())
            std::erase_if(record_of<SavedTold>(inner).all,
                          [own](const auto& each) { return own->contains(each.first); });
        return 0;
    };
    for (_jpatcher* const other : others) // no file has theirs any more
        jpatcher_traverse_flags(other, (method)forget, &own, nullptr, PT_SKIPFILES);
}

static void told_take(const Traveller& x, _dictionary* d) {
    Owned<_dictionary> told = x.recorded ? nullptr : told_to(x.held);
    if (!told)
        return;
    const auto& saved = peek_record<SavedTold>((_jpatcher*)x.box->patcher).all;
    const auto known = saved.find(x.box->id);
    if (known != saved.end() && known->second == sum_of(told.get()))
        return;
    add_record(d, "##told##"_sym, told.release());
    void* read = nullptr;
    if (!object_obex_lookup(x.box, "##read##"_sym, &read) && read)
        add_record(d, "##read##"_sym, dictionary_clone((_dictionary*)read));
}

static void told_give(const Traveller& x, _dictionary* d) {
    _dictionary* const told = dictionary_in(d, "##told##"_sym);
    _dictionary* const read = dictionary_in(d, "##read##"_sym);
    if (read && passage_isquiet()) // it was made of what they both are
        object_obex_store(x.box, "##read##"_sym, dictionary_clone(read));
    if (const method merge = told && read ? zgetfn(x.held, "mergetold"_sym) : nullptr)
        merge(x.held, told, read);
    else if (const method take = told ? zgetfn(x.held, "taketold"_sym) : nullptr)
        take(x.held, told);
}

// --- What a control shows, if it can be told so without sending it on

static bool shows_value(const Traveller& x) {
    return x.held == &x.box->header && !x.own && zgetfn(x.held, "getvalueof"_sym) &&
           zgetfn(x.held, "set"_sym) && !zgetfn(x.held, "appendprogress"_sym);
}

std::vector<atom> shown_by(object* x) {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<atom> all;
    const method get = zgetfn(x, "getvalueof"_sym);
    if (get && !get(x, &count, &atoms))
        all.assign(atoms, atoms + count);
    sysmem_freeptr(atoms);
    return all;
}

static void shown_take(const Traveller& x, _dictionary* d) {
    std::vector<atom> value = shows_value(x) ? shown_by(x.held) : std::vector<atom>();
    if (!value.empty() &&
        std::none_of(value.begin(), value.end(), [](const atom& a) { return a.type == ATYPE_OBJ; }))
        dictionary_appendatoms(d, "value"_sym, (long)value.size(), value.data());
}

// What a "loadmess" tells it meanwhile would change others, and not the control.
namespace {
struct SilentControl {
    symbol *patcher, *box;
};
} // namespace

static auto& s_silent = *new std::vector<SilentControl>; // until their patchers have begun

static void let_send(_jbox* box, bool on) {
    for (long i = 0; outlet* const each = outlet_nth(box, i); ++i)
        outlet_enable(each, on);
}

static void shown_prepare(const Traveller& x, _dictionary* d) {
    if (passage_isquiet() || !dictionary_hasentry(d, "value"_sym) || !shows_value(x) ||
        !loadbang_iscontrol(x.box))
        return;
    s_silent.push_back({jpatcher_patcherid((_jpatcher*)x.box->patcher), x.box->id});
    let_send(x.box, false);
}

static _jbox* find(const SilentControl& x) {
    void* const patcher = jpatcher_frompatcherid(x.patcher);
    return patcher ? jpatcher_getboxfromid(patcher, x.box) : nullptr;
}

static std::vector<SilentControl> end_silence() {
    std::vector<SilentControl> all = std::exchange(s_silent, {});
    for (const SilentControl& each : all)
        if (_jbox* const box = find(each))
            let_send(box, true);
    return all;
}

// Boxes that are new behind them have heard nothing yet, and they alone hear it now.
static void tell_new(const std::vector<SilentControl>& controls,
                     const std::set<const _jbox*>& all) {
    if (all.empty() || controls.empty())
        return;
    through* const bus = through_newown("##newboxes##"_sym);
    outlet* const out = bus ? through_getoutlet(bus) : nullptr;
    for (const SilentControl& each : controls) {
        _jbox* const box = out ? find(each) : nullptr;
        const std::vector<atom> value = box ? shown_by(&box->header) : std::vector<atom>();
        if (value.size() != 1 || value[0].type == ATYPE_OBJ)
            continue;
        std::vector<void*> ends;
        for (_jpatchline* line = jpatcher_get_firstline(box->patcher); line;
             line = jpatchline_get_nextline(line))
            if (line->box1 == box && !line->outletnum && all.contains(line->box2) && line->inlet &&
                !line->disabled)
                ends.push_back(line->inlet);
        for (void* const end : ends)
            outlet_add(out, end);
        value[0].type == ATYPE_LONG ? outlet_int(out, atom_getlong(value.data()))
        : value[0].type == ATYPE_FLOAT
            ? outlet_float(out, atom_getfloat(value.data()))
            : outlet_anything(out, atom_getsym(value.data()), 0, nullptr);
        for (void* const end : ends)
            outlet_rm(out, end);
    }
    if (bus)
        through_detach(bus);
}

// Unless it shows that already: a text may say it with more digits.
static void shown_give(const Traveller& x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (!shows_value(x) || dictionary_getatoms(d, "value"_sym, &count, &atoms))
        return;
    const std::vector<atom> now = shown_by(x.held);
    if (!std::equal(now.begin(), now.end(), atoms, atoms + count,
                    [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; })) {
        object_method_typed(x.held, "set"_sym, count, atoms, nullptr);
        if (!x.recorded) // a crash would leave what its file says
            editorlog_valuechanged((jpatchercontroller*)((_jpatcher*)x.box->patcher)->controller,
                                   x.box);
    }
}

// --- The settings that messages have given it since its patcher's file was read. Where nothing
// begins, the whole patcher goes along instead.

static bool s_samefile; // which the patcher around is made of, without edits

// Objects in a value belong to who has it, as a plug-in's state does.
static bool is_plain(const AttributeValue& value) {
    return value.count && std::none_of(value.atoms, value.atoms + value.count,
                                       [](const atom& a) { return a.type == ATYPE_OBJ; });
}

static void settings_of(void* held, symbol* key, _dictionary* d) {
    _dictionary* const all = new_record();
    if (!all)
        return;
    for (symbol* const name : saved_attributes(object_class(held))) {
        const AttributeValue value(held, name);
        if (value.count == 1 && atomisstring(value.atoms))
            dictionary_appendstring(all, name, string_getptr((_string*)value.atoms->value.as_obj));
        else if (is_plain(value) && !jbox_isdefaultattribute(held, name))
            dictionary_appendatoms(all, name, value.count, value.atoms);
    }
    append_unlessempty(d, key, all);
}

static void changed_of(void* held, const std::vector<symbol*>& names, symbol* key, _dictionary* d) {
    _dictionary* const all = new_record();
    if (!all)
        return;
    const std::vector<symbol*> saved = saved_attributes(object_class(held));
    for (symbol* const name : names) // but for colours that change with those of the patcher
        if (std::ranges::find(saved, name) != saved.end() && !object_attr_getinherited(held, name))
            if (const AttributeValue value(held, name); is_plain(value))
                dictionary_appendatoms(all, name, value.count, value.atoms);
    append_unlessempty(d, key, all);
}

// Those that were changed once it had begun outlast a newer file, too.
static void changed_take(const Traveller& x, _dictionary* d) {
    const std::vector<symbol*> names =
        x.recorded || x.own ? std::vector<symbol*>() : changedsettings_of(x.box);
    if (names.empty())
        return;
    changed_of(x.box, names, "##changedsettings##"_sym, d);
    if (x.held != &x.box->header)
        changed_of(x.held, names, "##changedinside##"_sym, d);
}

static void settings_take(const Traveller& x, _dictionary* d) {
    changed_take(x, d);
    if (x.recorded || Passage::road() == Road::across || Passage::road() == Road::reread)
        return;
    settings_of(x.box, "##boxsettings##"_sym, d);
    if (x.held && x.held != &x.box->header && !x.own)
        settings_of(x.held, "##settings##"_sym, d);
}

static void set_again(void* held, _dictionary* all) {
    for (symbol* const name : keys_of(all)) {
        long count = 0;
        atom* value = nullptr;
        if (object_attr_get(held, name) && !dictionary_getatoms_ext(all, name, 0, &count, &value) &&
            !AttributeValue(held, name).equals(count, value))
            object_attr_setvalueof(held, name, count, value);
    }
}

static void settings_give(const Traveller& x, _dictionary* d) {
    for (const auto& [held, key] : {std::pair<void*, symbol*>(x.box, "##changedsettings##"_sym),
                                    std::pair<void*, symbol*>(x.held, "##changedinside##"_sym)}) {
        _dictionary* const changed = dictionary_in(d, key);
        set_again(held, changed);
        for (symbol* const name : keys_of(changed))
            changedsettings_note(x.box, name);
    }
    if (!s_samefile)
        return;
    set_again(x.box, dictionary_in(d, "##boxsettings##"_sym));
    set_again(x.held, dictionary_in(d, "##settings##"_sym));
}

// --- What is being typed in its text editor

static void typing_take(const Traveller& x, _dictionary* d) {
    const bool onclipboard = Passage::road() == Road::cut;
    if (openeditors_keep(x.held, d, !onclipboard) && onclipboard)
        dictionary_appendlong(d, "##onclipboard##"_sym, 1);
}

// The clipboard's text goes on telling it once the box is pasted, or back. There it is for other
// programs, for boxes that it replaces, and for contents that nobody there has.
static void typing_give(const Traveller& x, _dictionary* d) {
    if (!dictionary_hasentry(d, "##onclipboard##"_sym) ||
        !(clipboard_haslanded() || openeditors_isshared(x.held)))
        openeditors_bringback(x.held, d);
}

// --- Its open text editor

static void editor_take(const Traveller& x, _dictionary* d) {
    if (openeditors_isopen(x.held))
        dictionary_appendlong(d, "##editor##"_sym, 1);
}

static void editor_give(const Traveller& x, _dictionary* d) {
    if (dictionary_hasentry(d, "##editor##"_sym))
        openeditors_openagain(x.held);
}

// --- Its patcher's own steps of undo, and whether it has unsaved edits that no step tells

static jpatchercontroller* controller_of(const Traveller& x) {
    return (jpatchercontroller*)x.own->controller;
}

// The steps of a file are none of the embedded patcher that takes its place.
static bool has_sameboxes(const Traveller& x, _dictionary* d) {
    return x.own && (has_file(x) ? edits_for(x.own, d) ||
                                       passage_version(d) == peek_record<ReadFile>(x.own).stamp
                                 : x.recorded);
}

static symbol* own_file(const Traveller& x) {
    return has_file(x) ? x.own->filename : ps_;
}

static void history_take(const Traveller& x, _dictionary* d) {
    if (x.own && controller_of(x)->contentschanged)
        dictionary_appendsym(d, "##changed##"_sym, own_file(x));
    if (!x.own || (!x.recorded && !has_file(x)))
        return;
    steps_append(x.own, d);
    if (has_file(x) && dictionary_hasentry(d, "##steps##"_sym))
        append_version(x.own, d);
}

// What its objects were told stays when its file changes, and is in none.
static void history_give(const Traveller& x, _dictionary* d) {
    const bool same = has_sameboxes(x, d);
    if (x.own && dictionary_hasentry(d, "##changed##"_sym) &&
        (same || text_at(d, "##changed##"_sym) == own_file(x)))
        controller_of(x)->contentschanged = true;
    if (same)
        steps_take(x.own, d);
}

// --- Cords in there whose ends only undo brings back

static void waiting_take(const Traveller& x, _dictionary* d) {
    if (!x.own || (!x.recorded && !has_file(x)))
        return;
    waitingcords_keep(x.own, d);
    if (has_file(x) && dictionary_hasentry(d, "##waitingcords##"_sym))
        append_version(x.own, d);
}

static void waiting_give(const Traveller& x, _dictionary* d) {
    if (has_sameboxes(x, d))
        waitingcords_bringback(x.own, d);
}

// --- The windows of its patcher

static void windows_take(const Traveller& x, _dictionary* d) {
    if (x.own)
        windows_keep(x.own, d);
}

static void windows_give(const Traveller& x, _dictionary* d) {
    if (x.own)
        windows_bringback(x.own, d);
}

// --- The boxes in a patcher that is read from its file

static void give(const Traveller& x, _dictionary* d, bool begun);
static void take(const Traveller& x, _dictionary* d);

static _jpatcher* patcher_from_file(const Traveller& x) {
    if (x.own)
        return x.recorded && !has_file(x) ? nullptr : x.own; // whose boxes are in the record
    long index = 0;
    return x.recorded || x.held == &x.box->header || zgetfn(x.held, "appendprogress"_sym)
               ? nullptr
               : (_jpatcher*)object_subpatcher(x.held, &index, nullptr);
}

// A file that is read anew may have another object, or another text, in the box of that id.
static std::vector<atom> made_from(_jbox* box) {
    std::vector<atom> all(1);
    atom_setsym(all.data(), object_classname(jbox_get_object(box)));
    if (box->text && isnewex(box))
        all.insert(all.end(), box->text->atoms, box->text->atoms + box->text->count);
    return all;
}

// Unsaved edits are those of the file that the first word names, whatever follows it.
static bool is_made_from(_jbox* box, _dictionary* record) {
    long count = 0;
    atom* before = nullptr;
    if (dictionary_getatoms(record, "##madefrom##"_sym, &count, &before))
        return false;
    const std::vector<atom> now = made_from(box);
    const auto [end, endbefore] = std::mismatch(
        now.begin(), now.end(), before, before + count, [](const atom& a, const atom& b) {
            return a.type == b.type && a.value.as_long == b.value.as_long;
        });
    return (end == now.end() && endbefore == before + count) ||
           (end - now.begin() > 1 && passage_hasedits(record));
}

// The text may be another one.
static bool is_sameclass(_jbox* box, _dictionary* before) {
    long count = 0;
    atom* from = nullptr;
    return !dictionary_getatoms(before, "##madefrom##"_sym, &count, &from) && count > 0 &&
           atom_getsym(from) == object_classname(jbox_get_object(box));
}

static void parts_take(const Traveller& x, _dictionary* d) {
    _jpatcher* const patcher = patcher_from_file(x);
    if (!patcher || dictionary_hasentry(d, "##edits##"_sym)) // in which they are
        return;
    if (has_file(x))
        append_version(patcher, d);
    std::vector<atom> ids;
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        _dictionary* const record = box && jbox_get_object(box) ? new_record() : nullptr;
        if (!record)
            continue;
        atom_setsym(&ids.emplace_back(), jbox_get_id(box));
        take(traveller(box, false), record);
        if (dictionary_getentrycount(record) || jbox_get_object(box) == box) {
            std::vector<atom> from = made_from(box);
            dictionary_appendatoms(record, "##madefrom##"_sym, (long)from.size(), from.data());
        }
        append_unlessempty(d, jbox_get_id(box), record);
    }
    if (Passage::road() == Road::reread)
        dictionary_appendatoms(d, "##boxes##"_sym, (long)ids.size(), ids.data());
}

static auto& s_new = *new std::set<const _jbox*>; // until they have begun
static auto& s_unknown =
    *new std::set<const _jbox*>; // of these, and others: the older file had none

bool passage_isnew(const _jbox* box) {
    return s_new.contains(box);
}

static void parts_give(const Traveller& x, _dictionary* d, bool begun) {
    _jpatcher* const patcher = patcher_from_file(x);
    if (!patcher || dictionary_hasentry(d, "##edits##"_sym))
        return;
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e && !begun; e = e->next)
        if (auto* const box = (_jbox*)e->thing)
            if (_dictionary* const record = dictionary_in(d, jbox_get_id(box));
                !record || !is_made_from(box, record))
                s_new.insert(box);
    long count = 0;
    atom* ids = nullptr;
    if (!begun && !dictionary_getatoms(d, "##boxes##"_sym, &count, &ids)) {
        std::set<symbol*> before;
        for (const atom& id : std::span(ids, (size_t)count))
            before.insert(id.value.as_sym);
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next)
            if (auto* const box = (_jbox*)e->thing; box && !before.contains(jbox_get_id(box)))
                s_unknown.insert(box);
    }
    const bool same = has_file(x) ? passage_version(d) == peek_record<ReadFile>(patcher).stamp &&
                                        !patcher_hasfileedits(patcher)
                                  : s_samefile;
    const bool around = std::exchange(s_samefile, same);
    const WalkedPatcher walked(patcher);
    for (symbol* const id : keys_of(d)) {
        _dictionary* const record = dictionary_in(d, id);
        _jbox* const box = record && walked.there() ? jpatcher_getboxfromid(patcher, id) : nullptr;
        if (!box)
            continue;
        if (is_made_from(box, record))
            give(traveller(box, false), record, begun);
        else if (begun && is_sameclass(box, record))
            go_on(box, Owned<_dictionary>(dictionary_clone(record)).get()); // undo needs it again
    }
    s_samefile = around;
}

static void take_named(_jpatcher* patcher, _dictionary* now, _dictionary* before) {
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        symbol* const id = box && jbox_get_object(box) ? jbox_get_id(box) : nullptr;
        _dictionary* const earlier = id ? dictionary_in(before, id) : nullptr;
        _dictionary* const present = id ? dictionary_in(now, id) : nullptr;
        if (!earlier)
            continue;
        const char* const text = jbox_frozentext(box);
        _jpatcher* const inner = present ? patcher_from_file(traveller(box, false)) : nullptr;
        if (!text || !names_argument(text)) {
            if (inner)
                take_named(inner, present, earlier);
        } else if (!passage_hasedits(earlier) && !(present && passage_hasedits(present))) {
            add_record(now, id, dictionary_clone(earlier));
        }
    }
}

void passage_takenamed(_jpatcher* patcher, _dictionary* record, _dictionary* before) {
    _dictionary* const now = dictionary_in(record, "progress"_sym);
    _dictionary* const then = dictionary_in(before, "progress"_sym);
    if (now && then)
        take_named(patcher, now, then);
}

static void parts_prepare(const Traveller& x, _dictionary* d) {
    parts_give(x, d, false);
}

static void parts_goon(const Traveller& x, _dictionary* d) {
    parts_give(x, d, true);
}

// --- Where the patcher's snapshots look for its state. They hear of all boxes at once.

static symbol* document_of(const _jbox* box) {
    return jpatcher_patcherid((_jpatcher*)jpatcher_get_toppatcher(box->patcher));
}

static void place_take(const Traveller& x, _dictionary* d) {
    if (!x.recorded || (!x.own && !(x.held && snapshotlist_of(x.held))))
        return; // as most boxes
    dictionary_appendsym(d, "##document##"_sym, document_of(x.box));
    dictionary_appendsym(d, "##boxpath##"_sym, jbox_get_boxpath(x.box));
}

// --- By which names steps know its own snapshots

static void snapshots_take(const Traveller& x, _dictionary* d) {
    snapshotlist_appendids(x.held ? snapshotlist_of(x.held) : nullptr, d);
}

static void snapshots_give(const Traveller& x, _dictionary* d) {
    if (dictionary_hasentry(d, "##snapshots##"_sym))
        snapshotlist_takeids(x.held ? snapshotlist_of(x.held) : nullptr, d);
}

// --- Notices that name it, or what it holds

static std::array<void*, 3> named_in(const Traveller& x) {
    return {x.box, x.held, x.own};
}

static void notices_take(const Traveller& x, _dictionary* d) {
    std::vector<atom> all;
    for (long i = 0; void* const each : named_in(x)) {
        for (symbol* const text : notices_about(each)) {
            atom_setlong(&all.emplace_back(), i);
            atom_setsym(&all.emplace_back(), text);
        }
        ++i;
    }
    if (!all.empty())
        dictionary_appendatoms(d, "##notices##"_sym, (long)all.size(), all.data());
}

static void notices_give(const Traveller& x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "##notices##"_sym, &count, &atoms))
        return;
    for (long i = 0; i + 1 < count; i += 2)
        if (void* const named = named_in(x)[atom_getlong(atoms + i)])
            notice_isabout((_jpatcher*)x.box->patcher, atom_getsym(atoms + i + 1)->name, named);
}

// --- All of it

using Part = void (*)(const Traveller&, _dictionary*);

// Each road takes the rows from its own name up. `prepare` runs before a new patcher begins with
// its loadbangs, `goon` after that. What a record holds is freed with it.
static constexpr struct Kind {
    Road from;
    Part take, prepare, goon;
} kinds[] = {
    {Road::copy, parameters_take, parameters_give, nullptr},
    {Road::cut, edits_take, edits_give, nullptr},
    {Road::typed, whole_take, whole_give, nullptr},
    {Road::cut, parts_take, parts_prepare, parts_goon},
    {Road::cut, mappings_take, nullptr, mappings_give},
    {Road::typed, pages_take, pages_give, nullptr},
    {Road::typed, part_take, part_give, nullptr},
    {Road::reread, number_take, nullptr, nullptr},
    {Road::reread, typed_take, typed_give, nullptr},
    {Road::reread, opening_take, nullptr, opening_give},   // while others keep what they share
    {Road::reread, settings_take, nullptr, settings_give}, // with the range of what it shows
    {Road::reread, shared_take, shared_prepare, shared_goon},
    {Road::reread, play_take, nullptr, play_give},
    {Road::typed, told_take, nullptr, told_give},
    {Road::reread, shown_take, shown_prepare, shown_give},
    {Road::cut, typing_take, nullptr, typing_give}, // its editor opens on what the object holds
    {Road::reread, history_take, nullptr, history_give},
    {Road::reread, snapshots_take, snapshots_give, nullptr},
    {Road::reread, waiting_take, nullptr, waiting_give},
    {Road::reread, windows_take, nullptr, windows_give},
    {Road::reread, editor_take, nullptr, editor_give},
    {Road::reread, notices_take, nullptr, notices_give},
    {Road::moved, outside_take, outside_give, nullptr},
    {Road::moved, place_take, nullptr, nullptr},
};

static void take(const Traveller& x, _dictionary* d) {
    for (const Kind& kind : kinds)
        if (Passage::road() >= kind.from)
            kind.take(x, d);
}

static void give(const Traveller& x, _dictionary* d, bool begun) {
    const WalkedPatcher walked((_jpatcher*)x.box->patcher);
    for (const Kind& kind : kinds)
        if (const Part part = begun ? kind.goon : kind.prepare; part && walked.there())
            part(x, d);
}

// --- The entry in a box's record

Owned<_dictionary> passage_pack(_jbox* box) {
    main_thread_only();
    Owned<_dictionary> d(Passage::road() == Road::file ? nullptr : new_record());
    if (d)
        take(traveller(box, true), d.get());
    return d;
}

// Most boxes have nothing more than their record: they share an empty dictionary.
static auto& s_spare = *new Owned<_dictionary>; // outlives all that frees

void passage_take(_jbox* box, _dictionary* record) {
    if (Passage::road() == Road::file || !jbox_get_object(box))
        return;
    Owned<_dictionary> d = s_spare ? std::move(s_spare) : Owned<_dictionary>(new_record());
    if (!d)
        return;
    take(traveller(box, true), d.get());
    if (dictionary_getentrycount(d.get()))
        add_record(record, "progress"_sym, d.release());
    else
        s_spare = std::move(d);
}

void passage_takeinside(_jbox* box, _dictionary* record) {
    main_thread_only();
    _dictionary* const d = new_record();
    if (!d || !add_record(record, "progress"_sym, d))
        return;
    dictionary_appendlong(d, "##inside##"_sym, 1);
    take(traveller(box, false), d);
    forget_entries(d, {"##pages##"_sym}); // the box still has them
}

static Traveller who_crosses(_jbox* box, _dictionary* d) {
    return traveller(box, !dictionary_hasentry(d, "##inside##"_sym));
}

// Boxes whose patchers have yet to begin. By their names, as a loadbang may free anything.
namespace {
struct Arriving {
    symbol *patcher, *box;
    Owned<_dictionary> d;
};
} // namespace

static std::vector<Arriving> s_arriving;

void passage_give(_jbox* box, _dictionary* record) {
    _dictionary* const d = g_loader_depth ? nullptr : dictionary_in(record, "progress"_sym);
    if (!d)
        return;
    const WalkedPatcher walked((_jpatcher*)box->patcher);
    symbol *const patcher = jpatcher_patcherid((_jpatcher*)box->patcher), *const id = box->id;
    give(who_crosses(box, d), d, false);
    if (walked.there())
        s_arriving.push_back({patcher, id, Owned<_dictionary>(dictionary_clone(d))});
}

static _jbox* arrived(const Arriving& x) {
    void* const patcher = jpatcher_frompatcherid(x.patcher);
    return patcher ? jpatcher_getboxfromid(patcher, x.box) : nullptr;
}

static void tell_snapshots(const std::vector<Arriving>& all) {
    std::map<_jpatcher*, BoxMoves> moves; // in each document
    _jpatcher* last = nullptr;            // others may lie in a box there
    for (const Arriving& each : all) {
        const symbol* const document = text_at(each.d.get(), "##document##"_sym);
        _jbox* const box = *document->name ? arrived(each) : nullptr;
        if (!box || document != document_of(box))
            continue;
        last = (_jpatcher*)box->patcher;
        symbol* const before = text_at(each.d.get(), "##boxpath##"_sym);
        symbol* const now = jbox_get_boxpath(box);
        if (before != now)
            moves[(_jpatcher*)jpatcher_get_toppatcher(last)].emplace_back(before, now);
    }
    for (const auto& [document, these] : moves)
        if (Passage::road() == Road::moved) // the others know the way back
            jpatchercontroller_movestates(last->controller, these);
        else
            jpatcher_snapshots_boxesmoved(document, these);
}

void passage_arrive() {
    const std::vector<SilentControl> silent = end_silence();
    const std::set<const _jbox*> fresh = std::exchange(s_unknown, {});
    s_new.clear();
    const std::vector<Arriving> all = std::exchange(s_arriving, {});
    tell_snapshots(all);
    for (const Arriving& each : all)
        if (_jbox* const box = arrived(each))
            give(who_crosses(box, each.d.get()), each.d.get(), true);
    tell_new(silent, fresh);
}

// --- The same object with other settings

Owned<_dictionary> progress_of(_jbox* box) {
    object* const held = box ? (object*)jbox_get_object(box) : nullptr;
    const method append = held && object_class(held)->flags & CLASS_FLAG_RETYPEABLE
                              ? zgetfn(held, "appendprogress"_sym)
                              : nullptr;
    Owned<_dictionary> progress(append ? new_record() : nullptr);
    if (progress)
        append(held, progress.get());
    return progress;
}

void go_on(_jbox* box, _dictionary* progress) {
    const Owned<_dictionary> present(progress_of(box));
    if (!present)
        return;
    auto* const held = (object*)jbox_get_object(box);
    for (symbol* const key : keys_of(present.get())) {
        long size = 0;
        atom* value = nullptr;
        if (object_attr_get(held, key) && !dictionary_getatoms(present.get(), key, &size, &value))
            dictionary_appendatoms(progress, key, size, value);
    }
    if (const method take = zgetfn(held, "takeprogress"_sym))
        take(held, progress);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

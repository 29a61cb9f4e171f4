// Turns dictionaries into patchers and boxes.

#include "files/loading/waitingrecords.h"
#include "kernel/attributes/cleaning.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/header.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/names/pastednames.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/foreignboxes.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/saving/snippetinfo.h"
#include "patcher/saving/workspace.h"
#include "patcher/scripting/scripting.h"
#include "patcher/styles/namedstyles.h"
#include "patcher/views/eachview.h"
#include "patcher/views/patchertoolbars.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/jgraphics.h"
#include "zub/jpatchercontroller.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

// Where its boxes find their files: patchers inside a document have no folder of their own. 0 while
// an old text file is read, which doesn't know its own yet: they are looked for there already.
static long folder_for(_jpatcher* x) {
    while (!x->path && !x->importing && jpatcher_getparentpatcher(x))
        x = jpatcher_getparentpatcher(x);
    // A patcher that is being imported answers with its path even if that is 0, and Making then
    // leaves the default folder alone. The folder of the application serves where neither a path
    // nor an import was found on the way up.
    return x->path || x->importing ? x->path : path_getapppath();
}

// Sets what classes look for while a box is made: the patcher in hash_P, the default folder and,
// within a project, the event context. All of it goes back in the destructor, so these may nest,
// as they do when paste() has one for all boxes and jpatcher_newobject() adds its own for each.
Making::Making(_jpatcher* x) : patcher(common_sym(hash_P)->thing), folder(path_getdefault()) {
    common_sym(hash_P)->thing = x;
    // Nobody knows the project when a key or a menu makes boxes.
    const _jpatcher* const top = jpatcher_get_toppatcher(x);
    // Keeps the answer of eventcontext_begin(), so that the destructor ends a context only if one
    // has begun here.
    inproject = top && patcher_project(top) &&
                eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, nullptr, x);
    const long wanted = folder_for(x);
    if (wanted && wanted != folder)
        path_setdefault((t_pathid)wanted, 0);
}

Making::~Making() {
    common_sym(hash_P)->thing = patcher;
    if (inproject)
        eventcontext_end();
    // Compares with the folder of now, not with the one set above, so a change that a box made on
    // its own is undone as well.
    if (path_getdefault() != folder)
        path_setdefault(folder, 0);
}

// Values of the patcher itself.

static void take(_jpatcher* x, _dictionary* d, std::initializer_list<symbol*> names) {
    // Attributes without an entry keep what they have. The rest are set in the order of the list.
    for (symbol* name : names)
        if (dictionary_hasentry(d, name))
            dictionary_getattribute(d, name, name, x);
}

static void take_as(_jpatcher* x, _dictionary* d, symbol* key, symbol* attribute) {
    if (dictionary_hasentry(d, key))
        dictionary_getattribute(d, key, attribute, x);
}

// Gives ps_ where the entry is missing, not null, so that callers may read the name at once and
// compare pointers to see whether there was one.
symbol* text_at(_dictionary* d, symbol* key) {
    symbol* text = ps_;
    dictionary_getdefsym(d, key, &text, ps_);
    return text ? text : ps_;
}

// Before version 1, files had sizes in points of another kind.
static void take_fontsize(_jpatcher* x, _dictionary* d) {
    // Needs `fileversion`, which must have been read before. An old size of 9 becomes about 12,
    // and in a font whose height is 1.2 times its character height it ends as 10. If no font can
    // be made, the number from the file is used as it is.
    double size = 0;
    if (x->fileversion > 0) {
        take_as(x, d, "default_fontsize"_sym, "fontsize"_sym);
    } else if (!dictionary_getfloat(d, "default_fontsize"_sym, &size)) {
        size *= 1.333333333333;
        if (t_jfont* const font = jfont_create(x->fontname->name, 0, 0, size)) {
            const double ratio = jfont_get_heighttocharheightratio(font);
            x->fontsize = ratio > 0 ? size / ratio : size;
            jfont_destroy(font);
        } else {
            dictionary_getfloat(d, "default_fontsize"_sym, &x->fontsize);
        }
    }
}

static void take_arguments(_jpatcher* x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "arguments"_sym, &count, &atoms) || count < 1 ||
        std::any_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return; // records in a file are no arguments
    // The attribute has to exist before it can be made invisible. Only a first argument that is an
    // integer goes on to keep_number().
    object_addattr_atoms(x, "arguments", "atom"_sym, 0, count, atoms);
    object_attr_addattr_parse(x, "arguments", "invisible", "long"_sym, 0, "1");
    if (atoms->type == ATYPE_LONG)
        keep_number(x, atoms->value.as_long);
}

static void take_identity(_jpatcher* x, _dictionary* d) {
    symbol* filename = nullptr;
    long path = 0;
    // The dictionary goes first; what is missing there is looked up among the values stored with
    // the patcher itself.
    if (dictionary_getsym(d, "filename"_sym, &filename))
        object_obex_lookupsym(x, "filename"_sym, &filename);
    const bool placed =
        !dictionary_getlong(d, "vol"_sym, &path) || !object_obex_lookuplong(x, "vol"_sym, &path);
    // A name counts only together with a folder from one of the two places. Otherwise just the
    // path is set, which is 0 if none was found.
    if (filename && filename != ps_ && placed)
        jpatcher_filename(x, filename->name, (short)path);
    else
        x->path = (short)path;
}

// Only code hands over the box that the patcher is made for.
static object* holder_in(_dictionary* d) {
    void* box = nullptr;
    if (dictionary_getobject(d, "###box###"_sym, &box) || object_isnogood(box))
        return nullptr;
    // Anything that isn't of a box class is turned away, since the answer is stored as the box
    // that holds the patcher.
    return class_is_ui(object_class(box)) ? (object*)box : nullptr;
}

static bool fits_window(const _rect& rect) {
    constexpr double least = 5, most = 32767; // pixels: patchers can't limit their windows to less
    // Both limits are allowed themselves. A value that isn't a number fails as well, as every
    // comparison here is false for it.
    return rect.width >= least && rect.height >= least && rect.width <= most && rect.height <= most;
}

// A window that opens at a fixed place does so now, too. A size that no window can have is none.
static void use_openrect(_jpatcher* x, const _rect& usual) {
    // `usual` is the rectangle from before the file's was taken, and steps in for a useless size.
    // Place and size of `openrect` are judged apart: {0, 0, 600, 400} leaves the place as it was
    // and sets the size to 600 by 400.
    if (!fits_window(x->defrect)) {
        x->defrect.width = usual.width;
        x->defrect.height = usual.height;
    }
    if (x->openrect.x != 0 && x->openrect.y != 0) {
        x->defrect.x = x->openrect.x;
        x->defrect.y = x->openrect.y;
    }
    if (fits_window(x->openrect)) {
        x->defrect.width = x->openrect.width;
        x->defrect.height = x->openrect.height;
    }
}

static void set_defaults(_jpatcher* x) {
    long count = 0;
    atom* boxes = nullptr;
    // The list of boxes is a copy in memory of its own, which has to be freed here.
    if (!jpatcher_getboxes(x, &count, &boxes) && boxes) {
        jpatchercontroller_setdefaults(x->controller, count, boxes, 0);
        sysmem_freeptr(boxes);
    }
}

static long read_contents(_jpatcher* x, _dictionary* d, bool loads);

// Builds a whole patcher, and the order counts: defaults come first, so that a missing entry
// leaves them; then the patcher's own values and its file; and the boxes last, since they are made
// inside a patcher that must be ready by then. Without a dictionary it stays empty with its
// defaults, which is no failure.
long jpatcher_fromdictionary(void* patcher, _dictionary* d) {
    auto* const x = (_jpatcher*)patcher;
    jpatcher_initdefaults(x);
    if (!d)
        return 0;
    // Stored for the time of reading, so that the contents can find the box that holds them, and
    // taken out again at the end. It is a reference: the patcher doesn't own its holder.
    if (object* const holder = holder_in(d))
        object_obex_storeflags(x, "###box###"_sym, holder, KFLAG_REF);
    void* device = nullptr;
    if (!object_obex_lookup(x, "##kdev##"_sym, &device) && device)
        record_of<patchertoolbars>(x).toolbarid = "projectpatcher"_sym;
    take_arguments(x, d);
    dictionary_getdeflong(d, "fileversion"_sym, &x->fileversion, 0);
    x->classnamespace = text_at(d, "classnamespace"_sym);
    if (x->classnamespace == ps_)
        x->classnamespace = "box"_sym;
    // Has to be copied before "defrect" is taken, as use_openrect() falls back on it.
    const _rect usual = x->defrect;
    take(x, d, {"rect"_sym, "defrect"_sym, "openrect"_sym});
    take_as(x, d, "bgcolor"_sym, "locked_bgcolor"_sym);
    take(x, d, {"editing_bgcolor"_sym});
    take(x, d, {"toolbarid"_sym}); // which may hide the status bar
    jpatcher_takesettings(x, d);
    take_fontsize(x, d);
    long imprint = 0;
    dictionary_getdeflong(d, "imprint"_sym, &imprint, 0);
    if (symbol* const name = text_at(d, "name"_sym); name != ps_)
        x->name = name;
    take(x, d, {"noedit"_sym});
    use_openrect(x, usual);
    if (_dictionary* const undo = dictionary_in(d, "undo"_sym))
        jpatchercontroller_restoreundofromdictionary(x->controller, undo);
    // A view that exists already doesn't learn of the new rectangle by itself here, so it is set
    // once use_openrect() has settled it.
    if (void* const view = first_view(x))
        patcherview_set_rect(view, &x->defrect);
    patcher_takesnippetinfo(x, d); // the type of its file, and so its name, depends on it
    take_identity(x, d);
    patcher_beginsnippet(x);
    jpatcher_stylecolors_fromdictionary(x, d);
    jpatcher_toolbarmods_fromdictionary(x, d);
    jpatcher_keepentries(x, d);
    read_contents(x, d, true);
    // Goes through the boxes, so it can't come before the contents.
    if (imprint && preferences_getlong("imprint_setdefaults"))
        set_defaults(x);
    object_obex_chuck(x, "###box###"_sym);
    // The size of the font has been converted by now. With 1, a later take_fontsize() takes a size
    // as it stands.
    x->fileversion = 1;
    return 0;
}

// The contents.

// Styles that came with the paste and mean something else here. By name.
static _hashtab* s_styleconflicts;

// `conflicts` is set to 1 at the first conflict and otherwise left alone, so the caller has to
// start it at 0. Entries that are no dictionaries are passed over.
void jpatcher_definestylesfromdictionary(_jpatcher* x, _dictionary* d, long* conflicts) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "styles"_sym, &count, &atoms))
        return;
    for (long i = 0; i < count; ++i) {
        if (!atomisdictionary(atoms + i))
            continue;
        auto* const style = (_dictionary*)atoms[i].value.as_obj;
        long conflict = 0;
        style_mergetopatcher(x, style, &conflict);
        if (!conflict)
            continue;
        // Made at the first conflict, so that without one there is no table to ask. It refers to
        // the styles but doesn't own them: they belong to `d`, and the table mustn't outlive it.
        if (!s_styleconflicts && (s_styleconflicts = hashtab_new(5)))
            hashtab_flags(s_styleconflicts, KFLAG_REF);
        if (s_styleconflicts)
            hashtab_store(s_styleconflicts, text_at(style, "name"_sym), style);
        *conflicts = 1;
    }
}

// Begins without a table, since a patcher among the boxes is read while the outer one is still at
// work and mustn't meet its conflicts.
StyleConflicts::StyleConflicts() : outer(std::exchange(s_styleconflicts, nullptr)) {
}

StyleConflicts::~StyleConflicts() {
    // The table goes and the styles stay, as they belong to the dictionary that is being read.
    if (s_styleconflicts)
        hashtab_chuck(s_styleconflicts);
    s_styleconflicts = outer;
}

void jpatcher_checkstylename(_jpatcher* x, _jbox* box) {
    // Without a table the name stays null and nothing happens. A box whose style is in the table
    // gets the differences applied to itself, while the patcher goes on with its own style of that
    // name.
    symbol* const name = s_styleconflicts ? object_attr_getsym(box, "style"_sym) : nullptr;
    void* incoming = nullptr;
    if (name && name != ps_ && !hashtab_lookup(s_styleconflicts, name, &incoming))
        style_applydifferences(x, box, name, (_dictionary*)incoming);
}

static void load_parameters(_jpatcher* x, _dictionary* d) {
    // Parameters are kept in one patcher for all those inside it, so the inner ones have nothing
    // to load here.
    if (jpatcher_get_hubholder(x) != x)
        return;
    _dictionary* const saved = dictionary_in(d, "parameters"_sym);
    void* const hub = saved ? parameter_get_hub_for_patcher(x, 1) : nullptr;
    // replace_placeholders() writes into what it is given, so it gets a copy and the record keeps
    // its placeholders. The copy is freed at the end of the block.
    if (const Owned<_dictionary> copy(hub ? dictionary_clone(saved) : nullptr); copy) {
        replace_placeholders(copy.get(), x);
        object_method(hub, "restorefromdictionary"_sym, copy.get());
    }
    parameter_map_fromdictionary_direct(x, d, 0); // also those that wait for their parameters
}

// Calls use(dictionary) for the dictionaries in a list. It may change meanwhile: a class may do
// anything with the dictionary it is made from. With `goes`, each is freed then.
template <class Use>
static void each_dictionary(_dictionary* d, symbol* key, Use use, bool goes = false) {
    long count = 0;
    atom* atoms = nullptr;
    // The list is fetched anew at each turn, because `use` may have moved or shortened it; if it
    // has gone or ended, so does the loop.
    for (long i = 0; !dictionary_getatoms_ext(d, key, 0, &count, &atoms) && i < count; ++i) {
        if (!atomisdictionary(atoms + i))
            continue;
        auto* const record = (_dictionary*)atoms[i].value.as_obj;
        use(record);
        // Fetched once more after `use`, and freed only if the same record still stands at the
        // same place: one that was taken out or exchanged belongs to somebody else by now. A list
        // of one keeps its record.
        if (goes && count > 1 && !dictionary_getatoms_ext(d, key, 0, &count, &atoms) && i < count &&
            atoms[i].type == ATYPE_OBJ && atoms[i].value.as_obj == record) {
            // Cleared before the record is freed, so that the list doesn't point to it for a
            // moment.
            atom_setlong(atoms + i, 0);
            object_free(record);
        }
    }
}

// The patcher that is taking boxes from elsewhere, or null.
static const _jpatcher* s_takesforeign;

// If `foreign` is false, null is set all the same, which hides an outer one until this ends.
ForeignBoxes::ForeignBoxes(const _jpatcher* into, bool foreign)
    : outer(std::exchange(s_takesforeign, foreign ? into : nullptr)) {
}

ForeignBoxes::~ForeignBoxes() {
    s_takesforeign = outer;
}

bool ForeignBoxes::leftBehind(const _jpatcher* patcher, symbol* id) {
    // choose_ids() enters the ids of a foreign paste in the list, even those that stay as they
    // are. An id without an entry is therefore one of a box that wasn't pasted along. Outside a
    // paste there is no list, and the answer is false.
    return patcher && patcher == s_takesforeign && patcher->namechanges &&
           !dictionary_hasentry(patcher->namechanges, id);
}

// Gathers the ids of boxes that are still text and then of those already read. A record without an
// id adds none.
std::vector<symbol*> ids_tobepasted(_dictionary* contents) {
    std::vector<symbol*> ids;
    for (const std::string& id : WaitingRecords::ids(contents))
        ids.push_back(gensym(id.c_str()));
    each_dictionary(contents, "boxes"_sym, [&](_dictionary* record) {
        _dictionary* const inner = dictionary_in(record, "box"_sym);
        symbol* id = nullptr;
        if (inner && !dictionary_getsym(inner, "id"_sym, &id))
            ids.push_back(id);
    });
    return ids;
}

void give_newid(_jpatcher* x, symbol* id, const std::unordered_set<symbol*>& others) {
    symbol* now = jpatcher_newobjid(x);
    // An id that is free in the patcher may still be that of a box to come. If the paste has "a"
    // and "b" and the patcher offers "a" and then "c", "c" is taken.
    while (others.contains(now))
        now = jpatcher_newobjid(x);
    jpatcher_appendnamechange(x, id, now);
}

// Names for the boxes whose own are taken, before anything refers to them. Those that come from
// elsewhere don't get the ids of boxes that have gone either, which undo may ask for: the list then
// has all of them.
static void choose_ids(_jpatcher* x, _dictionary* d) {
    const bool foreign = x == s_takesforeign;
    const std::vector<symbol*> ids = ids_tobepasted(d);
    const std::unordered_set<symbol*> all(ids.begin(), ids.end());
    for (symbol* const id : ids) {
        // An id that has an entry already keeps it, as something may refer to the new name by now.
        if (id == ps_ || dictionary_hasentry(x->namechanges, id))
            continue;
        if (jpatcher_getboxfromid(x, id) || (foreign && patcher_isreserved(x, id)))
            give_newid(x, id, all);
        else if (foreign)
            jpatcher_appendnamechange(x, id, id);
    }
}

// Those that are still text, and those that have been read.
template <class Use> static void each_record(_dictionary* d, symbol* key, bool goes, Use use) {
    WaitingRecords::each(d, key->name, use);
    each_dictionary(d, key, use, goes);
}

static void paste(_jpatcher* x, _dictionary* d, bool loads) {
    const bool goes = WaitingRecords::mayGo(d);
    // Added to `d` itself, so that whatever is made from it later finds a version there.
    if (!dictionary_hasentry(d, "appversion"_sym))
        if (_dictionary* const version = jpatcher_fallback_version())
            add_record(d, "appversion"_sym, version);
    long conflicts = 0;
    {
        const StyleConflicts styles;
        // Styles go before the boxes, for each new box is checked against the conflicts found
        // here.
        jpatcher_definestylesfromdictionary(x, d, &conflicts);
        // A patcher that loads keeps the ids of its file. A paste joins boxes that are there
        // already, so its ids and parameters have to be fitted in first.
        if (loads) {
            jpatcher_comparefont(x);
            load_parameters(x, d);
        } else {
            choose_ids(x, d);
            parameter_pastefromdictionary(x, d);
        }
        PastedNames names(x);
        // All records are looked at before the first is renewed, since a box may use a name that
        // another one further down brings along.
        if (!loads && names.mayMeet())
            each_record(d, "boxes"_sym, false, [&](_dictionary* record) { names.add(record); });
        const Making making(x); // once for all boxes
        const SharedCleaning cleaning;
        each_record(d, "boxes"_sym, goes, [&](_dictionary* record) {
            // Null if nothing had to change, and the record is used directly. A renewed one lives
            // until this box is made, and is freed then.
            const Owned<_dictionary> renewed = names.renew(record);
            atom argument, made;
            atom_setobj(&argument, renewed ? renewed.get() : record);
            jpatcher_newobject(x, "newobject"_sym, 1, &argument, &made);
            if (conflicts && made.type == ATYPE_OBJ && made.value.as_obj)
                jpatcher_checkstylename(x, (_jbox*)made.value.as_obj);
        });
    }
    // Replacing goes through the code for pasting, but its contents are complete like those of a
    // file, so that its cords may wait for their ports.
    const bool whole = loads || jpatcher_isreplaced(x);
    // Cords come after all boxes, as both ends must exist. The block above has ended by now, and
    // with it the table of styles and the default folder for the boxes.
    jpatchline_beginsort();
    each_record(d, "lines"_sym, goes, [=](_dictionary* record) {
        atom argument, made;
        atom_setobj(&argument, record);
        // A cord that was waiting when it was saved goes back to waiting without being tried.
        if (whole && was_awaited(&argument) && await_port(x, &argument)) // no news
            return;
        jpatcher_newpatchline(x, "newpatchline"_sym, 1, &argument, &made);
        // Made in vain, as its port isn't there: in whole contents the cord is kept until one
        // appears, in a mere paste it is dropped.
        if (whole && !atom_getobj(&made))
            await_port(x, &argument);
    });
    jpatchline_endsort();
    jboxgroup_restorefromdictionary(x, d);
}

static long read_contents(_jpatcher* x, _dictionary* d, bool loads) {
    if (!x || !d)
        return KERR_GENERIC;
    const SuspendedLoadbang suspended; // until cords lead out of the patchers among the boxes
    const bool context =
        x->path > 0 && eventcontext_begin(EVENTCONTEXT_PATCHER, EVENTVARIANT_NONE, nullptr, x);
    // Reads of the same patcher inside one another share the list of changed ids. The one that
    // made it frees it, so the inner ones still find the changes of the outer.
    const bool outermost = !x->namechanges;
    if (outermost)
        x->namechanges = dictionary_new();
    // Contents may be given with or without the "patcher" entry around them.
    if (_dictionary* const inner = dictionary_in(d, "patcher"_sym))
        d = inner;
    // While boxes are made, "#PD" leads to the dictionary they come from. The earlier one returns
    // afterwards, since this may run within the read of an outer patcher.
    void* const before = std::exchange("#PD"_sym->thing, (void*)d);
    paste(x, d, loads);
    "#PD"_sym->thing = before;
    if (outermost && x->namechanges)
        object_free(std::exchange(x->namechanges, nullptr));
    if (context)
        eventcontext_end();
    return 0;
}

long jpatcher_pastefromdictionary(void* patcher, _dictionary* d) {
    return read_contents((_jpatcher*)patcher, d, false);
}

static const _jpatcher* s_replaced;

bool jpatcher_isreplaced(const _jpatcher* x) {
    return x == s_replaced;
}

void jpatcher_replacecontents(_jpatcher* x, _dictionary* whole) {
    _dictionary* const d = dictionary_in(whole, "patcher"_sym);
    // Checked before anything is deleted, so that a record without a patcher leaves the old
    // contents as they are.
    if (!d)
        return;
    std::vector<symbol*> ids; // a box that somebody keeps stays for a while
    for (const linklistelem* e = x->boxes->head; e; e = e->next)
        ids.push_back(((const _jbox*)e->thing)->id);
    // Ids are collected first because deleting changes the list of boxes, and each is looked up
    // again because one may have gone together with another.
    for (symbol* const id : ids)
        if (_jbox* const box = jpatcher_getboxfromid(x, id))
            jpatcher_deleteobj(x, box);
    const _rect usual = x->defrect;
    // take() skips what isn't there, so an old fixed place would stay if the new contents have
    // none. The settings below are cleared for the same reason.
    x->openrect = {};
    take(x, d, {"rect"_sym, "openrect"_sym});
    x->localstyle = 0;
    jpatcher_clearsettings(x, d);
    jpatcher_takesettings(x, d);
    take_fontsize(x, d);
    use_openrect(x, usual);
    jpatcher_followstyle(x);
    jpatcher_stylecolors_fromdictionary(x, d);
    jpatcher_replacetoolbarmods(x, d);
    // Makes paste() treat these contents as whole. The earlier value is put back, so that this may
    // run inside another replacement.
    const _jpatcher* const outer = std::exchange(s_replaced, x);
    jpatcher_pastefromdictionary(x, d);
    s_replaced = outer;
    jpatcher_comparefont(x); // the styles came with the contents
}

// Returns 0 in any case; whether there is a cord shows in `result`, which is cleared first.
// paste() relies on that to find the cords that failed.
long jpatcher_newpatchline(void* patcher, symbol*, long argc, atom* argv, atom* result) {
    *result = {};
    void* line = nullptr;
    if (argc < 1 || !atomisdictionary(argv) ||
        dictionary_getdictionary((_dictionary*)argv->value.as_obj, "patchline"_sym, &line))
        return 0;
    atom arguments[2];
    atom_setobj(arguments, patcher);
    atom_setobj(arguments + 1, line);
    atom_setobj(result, object_new_typed("nobox"_sym, "jpatchline"_sym, 2, arguments));
    return 0;
}

// One box.

void jpatcher_offsetobject(_jpatcher* x, _jbox* box) {
    const _pt by = x->pasteoffset;
    if (by.x == 0 && by.y == 0)
        return;
    _pt place{box->patching_rect.x + by.x, box->patching_rect.y + by.y};
    jbox_set_patching_position(box, &place);
    // Without width or height the box has no place in the presentation, and there is nothing to
    // move.
    if (box->presentation_rect.width == 0 || box->presentation_rect.height == 0)
        return;
    place = {box->presentation_rect.x + by.x, box->presentation_rect.y + by.y};
    jbox_set_presentation_position(box, &place);
}

void jpatcher_finishnewbox(_jpatcher* x, _jbox* box) {
    // A box may come here twice, from its own making and from make_box(). A second time would move
    // it by the offset again and enter it twice.
    if (x->lastnewbox == box)
        return;
    jpatcher_offsetobject(x, box);
    x->lastnewbox = box;
    jpatcher_appendnewobject(x, box);
    if (x->hidenewboxes)
        jbox_set_hidden(box, 1);
    long index = 0;
    // Asked at every turn: outside the restoring of a workspace the loop ends at once and the
    // patchers inside the box aren't told.
    while (void* inner = zubworkspace_inside_restore(zubworkspace_getglobal())
                             ? object_subpatcher(jbox_get_object(box), &index, nullptr)
                             : nullptr)
        object_method(inner, "restorefromzubworkspace_initsubpatcher"_sym);
}

// Makes a box that stands for one of a missing class and carries the wanted name in "realclass".
// It works on a copy, or on an empty dictionary if there is no record, so the caller's record
// stays as it was. Null if that dictionary or the box can't be made.
_jbox* jpatcher_makejuibogus(_jpatcher* x, symbol* classname, _dictionary* record) {
    _dictionary* const d = record ? dictionary_clone(record) : dictionary_new();
    if (!d)
        return nullptr;
    dictionary_readonly(d, 1);
    // As a reference, for the patcher would otherwise be freed together with the copy below.
    dictionary_appendobject_flags(d, common_sym(hash_P), x, KFLAG_REF);
    dictionary_appendsym(d, "realclass"_sym, classname);
    atom argument;
    atom_setobj(&argument, d);
    auto* const box = (_jbox*)object_new_typed("box"_sym, "juibogus"_sym, 1, &argument);
    object_free(d);
    if (box)
        object_error(box, format_tr("%s: no such object"), classname->name);
    return box;
}

void restore_placeholders(_dictionary* d) {
    _dictionary* const replaced = dictionary_in(d, "replaced_args"_sym);
    if (!replaced)
        return;
    for (const linklistelem* e = replaced->order->head; e; e = e->next) {
        symbol* const key = ((_dictionary_entry*)e->thing)->key;
        long count = 0, now = 0;
        atom *before = nullptr, *atoms = nullptr;
        // Values are put back only where the number of atoms is still the same. If {a, #1} was
        // saved and the record now has {a, 5}, it becomes {a, #1}; if a class has made it {a}, it
        // stays so. The saved values are deleted afterwards in either case.
        if (!dictionary_getatoms(replaced, key, &count, &before) &&
            !dictionary_getatoms(d, key, &now, &atoms) && now == count)
            std::copy_n(before, count, atoms);
    }
    dictionary_deleteentry(d, "replaced_args"_sym);
}

static _jbox* construct(_jpatcher* x, zubclass* c, _dictionary* record) {
    std::vector<atom> arguments(2);
    atom_setobj(arguments.data(), x);
    atom_setobj(arguments.data() + 1, record);
    // Two kinds of classes: without the flag a class is given the patcher and the record as
    // arguments; with it, the record alone, in which it finds the patcher under hash_P.
    if (!(c->flags & CLASS_FLAG_NEWDICTIONARY))
        return (_jbox*)object_new_typed(x->classnamespace, c->name, 2, arguments.data());
    arguments.erase(arguments.begin());
    // Of a box in an old text file whose class was missing then.
    long count = 0;
    atom* old = nullptr;
    if (!dictionary_getatoms(record, "legacyarguments"_sym, &count, &old))
        arguments.insert(arguments.end(), old, old + count);
    // A reference that is taken out again right after the box is made, so that the record, which
    // may be kept, doesn't hold on to the patcher.
    dictionary_appendobject_flags(record, common_sym(hash_P), x, KFLAG_REF);
    auto* const box = (_jbox*)object_new_typed(x->classnamespace, c->name, (long)arguments.size(),
                                               arguments.data());
    dictionary_deleteentry(record, common_sym(hash_P));
    restore_placeholders(record);
    return box;
}

static void place_placeholder(_dictionary* record) {
    _pt place{};
    // A record with just a position gets a size as well: {30, 40} becomes {30, 40, 100, 20}. One
    // that has neither is left as it is.
    if (!dictionary_hasentry(record, "patching_rect"_sym) &&
        !dictionary_gettpt(record, "patching_position"_sym, &place)) {
        const _rect rect{place.x, place.y, 100, 20};
        dictionary_appendtrect(record, "patching_rect"_sym, &rect);
    }
}

// Fails only if the record names no class. A class that is missing, isn't one of boxes or can't be
// made gives a box that stands for it, which keeps its place and its name.
static long make_box(_jpatcher* x, _dictionary* record, atom* result) {
    if (_dictionary* const inner = dictionary_in(record, "box"_sym))
        record = inner;
    symbol* name = nullptr;
    if (const long missing = dictionary_getsym(record, "zubclass"_sym, &name))
        return missing;
    if (name == ps_)
        return KERR_GENERIC;
    // What only code says about a box that is being made. In a file it would claim other objects.
    forget_entries(record, {"replaced_args"_sym, "donewobj"_sym, "realclass"_sym});
    zubclass* const c = class_findofbox(x->classnamespace, name);
    if (c)
        fit_message(c, record);
    const SameNumbers numbers(record);
    // Only classes of boxes begin with the record of a box.
    _jbox* box = c && class_is_ui(c) ? construct(x, c, record) : nullptr;
    if (!box) {
        place_placeholder(record);
        box = jpatcher_makejuibogus(x, name, record);
    }
    if (box) {
        // Entries are kept if the box is of the very class that was asked for. One that stands for
        // a missing class gets none, except a bpatcher, which may be marked as bogus and still be
        // itself.
        if ((!box->bogus || isbpatcher(box)) && object_class(box) == c)
            jbox_keepentries(box, record);
        jpatcher_finishnewbox(x, box);
        passage_wasread(box);
    }
    // passage_give() may run code that frees the box. The watch then has null, and so does the
    // result, instead of a pointer to freed memory.
    const ObjectWatch there(box);
    if (box)
        passage_give(box, record);
    atom_setobj(result, there.x);
    return 0;
}

long jpatcher_newobject(void* patcher, symbol*, long argc, atom* argv, atom* result) {
    auto* const x = (_jpatcher*)patcher;
    atom unused;
    // Callers may pass no result; the rest of the code can then write to one without asking.
    if (!result)
        result = &unused;
    *result = {};
    // Has to return before loadbang_suspend(), which needs its loadbang_resume() on every way out.
    if (!x || argc < 1 || !argv)
        return KERR_GENERIC;
    const Making making(x);
    loadbang_suspend();
    long answer = 0;
    if (atomisdictionary(argv)) {
        answer = make_box(x, (_dictionary*)argv->value.as_obj, result);
    } else {
        // Without a dictionary the first atom is a message to the patcher and the rest its
        // arguments; what it returns is taken for the box. Anything but a symbol in front makes
        // none, and the answer is -1.
        void* const box = argv->type == ATYPE_SYM
                              ? typedmess(x, argv->value.as_sym, (short)(argc - 1), argv + 1)
                              : nullptr;
        atom_setobj(result, box);
        answer = box ? 0 : -1;
    }
    loadbang_resume();
    return answer;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

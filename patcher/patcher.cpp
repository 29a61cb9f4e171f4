// How patchers are made and freed.

#include "patcher/patcher.h"

#include "files/userfolders/dialogfolders.h"
#include "kernel/attributes/attributes.h"
#include "kernel/object/class.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/defaults/defaults.h"
#include "patcher/defaults/templates.h"
#include "patcher/functions.h"
#include "patcher/instancecount.h"
#include "patcher/loadbangs.h"
#include "patcher/markedboxes.h"
#include "patcher/names/freenames.h"
#include "patcher/newpatcher.h"
#include "patcher/outputlevel.h"
#include "patcher/plugdevice.h"
#include "patcher/records.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/workspace.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/styles/namedstyles.h"
#include "patcher/views/helpandlessons.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/patchertabs.h"
#include "patcher/views/patchertoolbars.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <utility>
#include <vector>

// Makes patchers, fills them and takes them apart. jpatcher_new builds the parts, sets the start
// values, takes over what its maker hands down and then reads a dictionary or old-style arguments,
// so that each step can override the one before. Meanwhile a Construction holds the global
// bindings, scheduler and prototype, and its destructor puts back what must not outlast the call.
// jpatcher_free also handles a patcher whose making failed halfway. patcher_forget clears the
// shared pointers to whatever is freed. The remaining functions prepare arguments for jpatcher_new
// or act on its result.
zubclass* s_jpatcher_class;

static instancecount s_count("jpatcher_instances", "jpatcher_bytecount");
static long s_inrondo;

namespace {
// A patcher in a host of devices has one. The device may be gone before it.
struct CountedInRondo {
    CountedInRondo() { ++s_inrondo; }
    ~CountedInRondo() { --s_inrondo; }
    // A copy would count down once more than it was counted up.
    CountedInRondo(const CountedInRondo&) = delete;
};
} // namespace

long jpatcher_count_in_rondo() {
    return s_inrondo;
}

// Patchers from old text files keep the bindings of "#P" and "#B" that they found. These are the
// only ones whose saved bindings outlive the constructor.
static std::vector<_jpatcher*> s_legacy;

// Only rises. Whoever compares it before and after a call can tell whether something was forgotten
// in between.
long g_patcher_forgotten;

// Serves patchers, boxes and cords alike. It must run for each of them before its memory can be
// used again, as all the tests here compare bare addresses.
void patcher_forget(void* gone) {
    ++g_patcher_forgotten;
    patcher_dropnotices(gone);
    for (_jpatcher* x : s_legacy) {
        if (x->savedpatcherbinding == gone)
            x->savedpatcherbinding = nullptr;
        if (x->savedboxbinding == gone)
            x->savedboxbinding = nullptr;
    }
    for (symbol* name : {"g_zub_newest_box"_sym, "patcher"_sym, "#BP"_sym})
        if (name->thing == gone)
            name->thing = nullptr;
}

_hashtab* jpatcher_getnextobexprototype() {
    return (_hashtab*)bound_object("##nextobexprototype##"_sym, "hashtab"_sym);
}

_hashtab* jpatcher_setnextobexprototype(_hashtab* prototype) {
    _hashtab* const before = jpatcher_getnextobexprototype();
    if (prototype != before)
        "##nextobexprototype##"_sym->thing = prototype;
    return before;
}

// Walks from the innermost context outward. Without an object, a load of anything counts.
static long is_loading(const void* object) {
    for (const eventcontext* c = eventcontext_get(); c; c = c->previous)
        if (c->eventclass == EVENTCONTEXT_LOADING && (!object || c->object == object))
            return 1;
    return 0;
}

long jpatcher_loading_eventcontext() {
    return is_loading(nullptr);
}

long jpatcher_in_toplevel_load(void* patcher) {
    const void* top = jpatcher_get_toppatcher(patcher);
    // The test for null matters: is_loading would take a null patcher as a question about any
    // load.
    return top && is_loading(top);
}

void jpatcher_initdefaults(_jpatcher* x) {
    static const _jrgba border{0.5725490196078431, 0.5725490196078431, 0.5725490196078431, 1};
    x->defrect = {0, 0, 640, 480};
    x->title = x->name = x->filename = ps_;
    x->path = 0;
    x->nextboxnumber = 1;
    x->hidenewboxes = x->legacycount = 0;
    x->pasteoffset = {};
    x->locked = 1;
    x->noedit = x->abstraction = x->editedabstraction = x->bglocked = x->compiled = 0;
    // Only a first value. jpatcher_new sets it again after take_prototype, which may have given
    // the patcher a collective.
    x->cansave = !patcher_collective(x);
    x->gridsize[0] = x->gridsize[1] = 15;
    x->boxscale = x->fontscale = 1;
    x->inlettargetwidth = 7;
    x->inletscaleratio = 0.85;
    x->inletinset = 6;
    x->portvalue = 3;
    x->inletheight = x->outletheight = 8;
    x->inletoffset = x->outletoffset = 0;
    x->cornersize = 0;
    x->bordersize = 1;
    x->bordercolor = border;
    x->boxfillcolor = {1, 1, 1, 0};
    x->boxanimatetime = 200;
    x->presentation = x->openinpresentation = 0;
    x->enablehscroll = x->enablevscroll = 1;
    x->fontname = preferences_getdefaultfontname();
    x->fontsize = preferences_getdefaultfontsize();
    x->fontface = 0;
    x->gridonopen = x->gridsnaponopen = 0;
    x->objectsnaponopen = 1;
    x->defaultfocusbox = x->displayname = ps_;
    x->save_frozen_text = 1;
    x->openrect = {};
    x->fileversion = 1;
    x->zoomfactor = 1;
    x->devicewidth = x->deviceheight = 0;
    x->savedserial = 0;
    x->classnamespace = "box"_sym;
    x->lockededit = 0;
    x->drawoutlines = 1;
    static const double views[] = {0, 0.3, 1, 0.9, 0.4, 0.6, 1, 0.9};
    std::copy(std::begin(views), std::end(views), x->viewdefaults);
    x->outlinecontrast = x->curveheight = 0.3;
    x->cordwidth = 3;
    x->outlinewidth = 0.5;
    x->showcpuusage = 0;
    if (peek_record<patcherhelp>(x).isfile || peek_record<patcherhelp>(x).sidebarclosed)
        record_of<patcherhelp>(x) = {};
    x->description = x->digest = x->tags = ps_;
    x->newviewdisabled = x->workspacedisabled = x->isolateaudio = 0;
    record_of<patchertabs>(x).showroot = 1;
    auto& toolbars = record_of<patchertoolbars>(x);
    toolbars.toolbarid = ps_;
    toolbars.toolbarvisible = 1;
    toolbars.statusbarvisible = 2;
    std::fill(std::begin(toolbars.pinned), std::end(toolbars.pinned), 0);
    toolbars.unpinned_last_save = 0;
    x->tallnewobj = 0;
    x->subpatcher_template = ps_;
    x->assistshowspatchername = x->enabletransparentbgwithtitlebar = 0;
    // Unlike the fields above, this one keeps a value that is already there.
    if (!x->globalpatchername)
        x->globalpatchername = ps_;
    const struct {
        symbol* attribute;
        _jrgba* color;
    } colors[] = {
        {"locked_bgcolor"_sym, &x->lockedbgcolor},
        {"editing_bgcolor"_sym, &x->editingbgcolor},
        {"locked_iocolor"_sym, &x->lockediocolor},
        {"unlocked_iocolor"_sym, &x->unlockediocolor},
        {"default_sigplcolor"_sym, &x->default_sigplcolor},
        {"default_matrixplcolor"_sym, &x->default_matrixplcolor},
    };
    for (const auto& c : colors)
        jpatcher_getdefaultcolor(x, c.attribute, c.color);
    jpatcher_registerid(x);
}

// What is different while a patcher is made, put back on every way out.
namespace {
// The members read the global state in the order in which they are declared, before the
// constructor's body changes it. New members that save something therefore belong here and not
// after the body.
struct Construction {
    _jpatcher* x;
    _jpatcher* around;
    void* box;
    _hashtab* nextprototype = jpatcher_getnextobexprototype();
    // What the old object left when its box was typed over is not for the boxes inside.
    void* left = std::exchange("__newobj_old_object__"_sym->thing, nullptr);
    scheduler* before = scheduler_get();
    bool loading = false;   // opened a context
    bool topofload = false; // and lies in no other patcher

    explicit Construction(_jpatcher* x)
        : x(x), around((_jpatcher*)common_sym(hash_P)->thing), box(common_sym(hash_B)->thing) {
        x->savedpatcherbinding = around;
        x->savedboxbinding = box;
        // Clears the bits that jpatcher_is_tlp_loading caches, so its first call asks anew.
        x->constructing = CONSTRUCTING;
        // From here on, boxes that are made find this patcher as the one around them.
        common_sym(hash_P)->thing = x;
    }

    void restore_bindings() {
        common_sym(hash_P)->thing = around;
        common_sym(hash_B)->thing = box;
        // The pointer is null when the patcher was freed while it was shown. Then only the symbols
        // are put back.
        if (x)
            x->savedpatcherbinding = x->savedboxbinding = nullptr;
    }

    // An empty scheduler pointer marks that this has run. jpatcher_new calls it before the end,
    // and the call from the destructor then does nothing.
    void leave() {
        if (!before)
            return;
        scheduler_set(std::exchange(before, nullptr));
        if (loading)
            eventcontext_end();
    }

    // The bindings are deliberately not restored here, because an old-style patcher needs them
    // after its constructor has returned. Other ways out call restore_bindings themselves.
    ~Construction() {
        leave();
        jpatcher_setnextobexprototype(nextprototype);
        "__newobj_old_object__"_sym->thing = left;
    }
};
} // namespace

// Of another patcher. What that one opens by its loadbangs is a document of its own.
static bool is_part_of_load(const Construction& c) {
    const eventcontext* open = eventcontext_get();
    // Looks for an open load that this patcher can belong to. With no patcher around, loads that
    // were opened by a loadbang are passed over: if patcher A opens B that way, B isn't counted as
    // a part of A.
    while (open && (open->eventclass != EVENTCONTEXT_LOADING ||
                    (!c.around && open->variant == EVENTVARIANT_LOADBANG)))
        open = open->previous;
    return open;
}

// The first patcher of a device file is on top of its load, although that has a context already.
static void open_load(Construction& c) {
    if (is_part_of_load(c) && (c.around || !fileutils_is_lowload_kdev(c.x)))
        return;
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_CONSTRUCTION, nullptr, c.x);
    c.loading = true;
    // A patcher that is made inside another while nothing loads opens a context too, but isn't on
    // top. The snapshot list depends on this difference.
    c.topofload = !c.around;
}

static void* object_in(_hashtab* prototype, symbol* key) {
    void* found = nullptr;
    if (prototype)
        hashtab_lookup(prototype, key, &found);
    return found;
}

namespace {
// The values that whoever makes a patcher hands down to it and to those inside it.
struct HandedDown {
    // Read when the object is made. jpatcher_new clears the global prototype later, so this must
    // be declared before that.
    _hashtab* prototype = jpatcher_getnextobexprototype();
    bool made = false;
    void* plugin = nullptr; // an interface that was made for the patcher, and goes with it

    ~HandedDown() {
        // A table that came from the caller stays the caller's; only one that was made here is
        // freed. The patcher has its own copy of what it hands on by then.
        if (made)
            object_free(prototype);
    }
};
} // namespace

// Whatever integrates the audio engine in a host brings the class. Nothing is missing without it.
static void make_plugininterface(_jpatcher* x, HandedDown& handed) {
    constexpr long runs_here = 2;
    if (!"##mixerengineinstance##"_sym->thing ||
        !class_getifloaded("nobox"_sym, "pluginterface"_sym) ||
        object_in(handed.prototype, "##pluginterface##"_sym))
        return;
    // The interface needs a table to write to, even if the caller gave none. The table only refers
    // to its values, so freeing it leaves them alone.
    if (!handed.prototype) {
        handed.made = (handed.prototype = hashtab_new(0)) != nullptr;
        if (!handed.made)
            return;
        hashtab_flags(handed.prototype, KFLAG_REF);
    }
    void* const plugin = handed.plugin = object_new("nobox"_sym, "pluginterface"_sym);
    if (!plugin)
        return;
    // Stored without KFLAG_REF, so the patcher owns the interface and frees it.
    object_obex_store(x, "pluginterface_to_delete"_sym, plugin);
    // driven_elsewhere looks for 1, so with this value the patcher's scheduler is still chained to
    // the global one.
    object_attr_setlong(plugin, "plugcontext"_sym, runs_here);
    symbol* name = nullptr;
    _dictionary* const info = patcher_deviceinfo(x);
    if (info && !dictionary_getsym(info, "name"_sym, &name))
        object_method(plugin, "setname"_sym, name);
    object_method(plugin, "setupnextobexprototype"_sym, handed.prototype);
    // Without a device around it, the patcher shouldn't take defaults and style from the
    // interface. take_prototype would otherwise store both in the patcher, and attach_defaults
    // would follow them.
    if (!info)
        for (symbol* key : {"defaults"_sym, "styleoverride"_sym})
            hashtab_chuckkey(handed.prototype, key);
}

// Something else drives the clocks of a patcher only when there is an audio engine and the device
// that the patcher belongs to says so.
static bool driven_elsewhere(_hashtab* prototype) {
    void* const plugin = "##mixerengineinstance##"_sym->thing
                             ? object_in(prototype, "##pluginterface##"_sym)
                             : nullptr;
    return plugin && object_attr_getlong(plugin, "plugcontext"_sym) == 1;
}

static bool set_scheduler(_jpatcher* x, _jpatcher* around, const HandedDown& handed) {
    // A patcher inside another shares its scheduler, and only an outermost one gets a new one.
    // Should that fail, nothing has been stored yet and jpatcher_new gives up.
    scheduler* s = around ? scheduler_fromobject(around) : scheduler_new();
    if (!s)
        return false;
    if (!around) {
        object_attr_setobj(s, "owner"_sym, x); // freed with it
        // The interface only refers to the scheduler, which belongs to the patcher.
        if (handed.plugin)
            object_obex_storeflags(handed.plugin, ps_hash_S, s, KFLAG_REF);
        void* const device = object_in(handed.prototype, "##plugdevice##"_sym);
        if (device && object_classname(device) == "rondoowner"_sym)
            scheduler_is_run_by_pluginterface(s);
        if (!driven_elsewhere(handed.prototype))
            scheduler_chaintoglobal(s, 1);
    }
    object_obex_storeflags(x, ps_hash_S, s, KFLAG_REF);
    // Stays current while the patcher is filled, until Construction::leave puts the former one
    // back.
    scheduler_set(s);
    return true;
}

static _linklist* new_list(long flags) {
    _linklist* list = linklist_new();
    if (list) {
        linklist_flags(list, flags);
        linklist_readonly(list, 1); // all of this belongs to the main thread
    }
    return list;
}

static _hashtab* new_table() {
    _hashtab* table = hashtab_new(0);
    if (table)
        hashtab_flags(table, KFLAG_REF);
    return table;
}

static bool make_parts(_jpatcher* x) {
    x->legacy = (legacystate*)sysmem_newptrclear(sizeof(legacystate));
    x->boxes = new_list(KFLAG_REF);
    x->lines = new_list(KFLAG_REF);
    x->views = new_list(KFLAG_REF);
    x->pvars = new_list(KFLAG_REF);
    x->scriptingnames = new_table();
    x->boxids = new_table();
    x->redrawqueue = qelem_new(x, (method)jpatcher_redrawqfn);
    x->markedboxes = new MarkedBoxes;
    // Must stay the last part to be made: jpatcher_free takes a controller as the sign that the
    // patcher got this far.
    x->controller = (object*)object_new("nobox"_sym, "jpatchercontroller"_sym, x);
    // All parts are tried before any is tested. After a failure, jpatcher_free releases those that
    // exist.
    if (!x->legacy || !x->boxes || !x->lines || !x->views || !x->pvars || !x->scriptingnames ||
        !x->boxids || !x->redrawqueue || !x->controller)
        return false;
    hashtab_readonly(x->boxids, 1); // names are looked up on the scheduler's thread, too
    x->legacy->name = ps_;
    x->legacy->fontnumber = -1;
    x->classnamespace = "box"_sym;
    return true;
}

enum { PROTOTYPE_HANDDOWN = 0x200 };

static void take_prototype(_jpatcher* x, _jpatcher* around, _hashtab* prototype) {
    const bool given = prototype;
    void* handed = prototype;
    // With no table from the maker, the patcher around provides the one that it keeps for those
    // inside.
    if (!given && around)
        object_obex_lookup(around, "##obexprototype##"_sym, &handed);
    if (!(prototype = (_hashtab*)handed))
        return;
    void* collective = nullptr;
    if (!hashtab_lookup(prototype, "collective"_sym, &collective)) {
        jpatcher_setcoll(x, collective);
        // Removed so that the walk below doesn't store it a second time.
        hashtab_chuckkey(prototype, "collective"_sym);
    } else if (_dictionary* const info = around ? nullptr : patcher_deviceinfo(x);
               info && !dictionary_getobject(info, "collective"_sym, &collective)) {
        jpatcher_setcoll(x, collective);
        object_obex_storelong(x, "frozen"_sym, 1);
    }
    // Only a given table is copied, since it may be gone when jpatcher_new returns. One from the
    // patcher around is used by reference.
    struct copying {
        _jpatcher* x;
        _hashtab* own;
    } copy{x, given ? hashtab_new(0) : nullptr};
    hashtab_funall(
        prototype,
        (method) + [](_hashtab_entry* e, copying* copy) -> long {
            object_obex_storeflags(copy->x, (symbol*)e->key, e->value, (long)e->flags | KFLAG_REF);
            // The patcher itself gets every entry, but those inside it only the marked ones. An
            // entry with flags 0x200 lands in both tables, one with flags 0 only in the patcher.
            if (copy->own && e->flags & PROTOTYPE_HANDDOWN)
                hashtab_storeflags(copy->own, (symbol*)e->key, e->value,
                                   (long)e->flags | KFLAG_REF);
            return 0;
        },
        &copy);
    // The copy is owned by the patcher and goes with it, unlike the shared table below.
    if (copy.own)
        object_obex_store(x, "##obexprototype##"_sym, copy.own);
    else
        object_obex_storeflags(x, "##obexprototype##"_sym, prototype, KFLAG_REF);
}

struct openstate {
    long visible, locked;
};

static openstate read_dictionary(_jpatcher* x, _dictionary* d) {
    openstate state{0, 1};
    jpatcher_fromdictionary(x, d);
    symbol* name = nullptr;
    dictionary_getdefsym(d, "newobj_subpatcher_template"_sym, &name, ps_);
    // The template comes after the dictionary has been read, so its attributes are applied on top.
    // Its name is noted only if nothing else has set one by then.
    if (name && name != ps_) {
        templates_applyattributes(x, &name);
        if (x->subpatcher_template == ps_)
            x->subpatcher_template = name;
    }
    dictionary_getdeflong(d, "visible"_sym, &state.visible, 0);
    dictionary_getdeflong(d, "locked"_sym, &state.locked, 1);
    x->importingname = 0;
    return state;
}

static openstate read_legacy(_jpatcher* x, _jpatcher* around, long argc, const atom* argv) {
    int64_t visible = 0, locked = 1;
    double* places[] = {&x->defrect.x, &x->defrect.y, &x->defrect.width, &x->defrect.height};
    // Missing arguments leave the start values as they are. With 100 100 500 400 0 the rectangle
    // is set and the patcher is unlocked, while visible stays 0.
    for (long i = 0; i < 4; ++i)
        atom_arg_getdouble(places[i], i, argc, argv);
    atom_arg_getlong(&locked, 4, argc, argv);
    atom_arg_getlong(&visible, 5, argc, argv);
    x->importing = x->importingname = 1;
    // Only an outermost patcher takes the default folder as its own.
    if (!around)
        x->path = path_getdefault();
    return {visible, locked};
}

static void define_attributes(_jpatcher* x, _dictionary* d) {
    void* definer = nullptr;
    // Needs take_prototype to have run, since a definer may come with the prototype. Without one,
    // the patcher is asked itself, and d may be null.
    object_obex_lookup(x, "##attributedefiner##"_sym, &definer);
    if (!definer)
        definer = x;
    if (method define = zgetfn(definer, "defineattributes"_sym))
        define(definer, x, d);
}

static void attach_defaults(_jpatcher* x, _jpatcher* around) {
    void* own = nullptr;
    object_obex_lookup(x, "defaults"_sym, &own);
    // Both are followed, so that hear_defaults learns of changes in either and can let the nearer
    // one win.
    for (void* defaults : {defaults_getinstance(), own})
        if (defaults)
            object_attach_byptr(x, defaults);
    void* style = nullptr;
    object_obex_lookup(x, "styleoverride"_sym, &style);
    if (style)
        object_attach_byptr_register(x, style, "nobox"_sym);
    else if (around)
        style = around->styleoverride;
    x->styleoverride = (object*)style;
    if (style)
        jpatcher_followstyle(x);
    // Makes the patcher hear its own changes in jpatcher_notify. It happens after the attributes
    // were read, so loading them doesn't cause a redraw for each one.
    object_attach_byptr(x, x);
}

// Edits that were not saved when the program ended.
static void restore_workspace(_jpatcher* x, _hashtab* prototype) {
    symbol* key = nullptr;
    _dictionary* data = nullptr;
    // Without a key or data for it, nothing is restored. The table must still exist here, which
    // holds because HandedDown lives until jpatcher_new returns.
    if (!prototype || hashtab_lookupsym(prototype, "zubworkspace_restore_key"_sym, &key) ||
        zubworkspace_getdata(zubworkspace_getglobal(), key, &data))
        return;
    zubworkspace_set_inside_restore(zubworkspace_getglobal(), 1);
    jpatcher_restorefromzubworkspace_initpatcher(x, data);
    jpatchercontroller_notifyloadfinished(x->controller);
    zubworkspace_set_inside_restore(zubworkspace_getglobal(), 0);
    // The data goes only after the patcher has taken it over.
    zubworkspace_removedata(zubworkspace_getglobal(), key);
}

// False when something in the patcher didn't want to be seen, and freed it.
static bool show(_jpatcher* x) {
    const WalkedPatcher walked(x);
    jpatcher_vis_imp(x, 1);
    return walked.there();
}

// A dictionary as the first argument describes the whole patcher. Any other arguments are taken as
// the old list of numbers, with the contents following as messages. Without arguments, an empty
// patcher with the start values results.
_jpatcher* jpatcher_new(symbol*, long argc, atom* argv) {
    auto* x = (_jpatcher*)object_alloc(s_jpatcher_class);
    if (!x)
        return nullptr;
    if (!object_register("nobox"_sym, nullptr, x)) {
        object_free(x);
        return nullptr;
    }
    Construction c(x);
    _jpatcher* around = c.around;
    open_load(c);
    HandedDown handed;
    if (!around)
        make_plugininterface(x, handed);
    if (!set_scheduler(x, around, handed) || !make_parts(x)) {
        // The bindings go back first. jpatcher_free would otherwise find itself bound and leave
        // null there instead of the patcher around.
        c.restore_bindings();
        object_free(x);
        return nullptr;
    }
    x->boxidprefix = around && around->boxidprefix ? around->boxidprefix : ps_;
    jpatcher_initdefaults(x);
    jpatcher_initstyle(x);

    _hashtab* const prototype = handed.prototype;
    // Used up now: patchers that are made while this one is filled must not take it for theirs.
    // They find theirs through the patcher around them, and the destructor of Construction puts
    // the global one back.
    jpatcher_setnextobexprototype(nullptr);
    take_prototype(x, around, prototype);
    x->cansave = !patcher_collective(x);
    auto* d = argc > 0 ? (_dictionary*)atom_getobjclass(argv, "dictionary"_sym) : nullptr;
    if (c.topofload)
        jpatcher_init_snapshotlist(x, d);
    patcher_findproject(x, around, d);

    const bool legacy = !d && argc > 0; // messages follow that fill it
    openstate open{0, 1};
    if (d)
        open = read_dictionary(x, d);
    else if (legacy)
        open = read_legacy(x, around, argc, argv);
    if (c.topofload)
        jpatcher_snapshots_reserveids(x, d);
    define_attributes(x, d);
    if (c.topofload && patcher_project(x))
        patcher_namedevice(x);
    jpatcher_set_locked(x, open.locked != 0);
    jpatcher_set_presentation(x, x->openinpresentation);
    if (open.visible && !jpatcher_get_dontshowsubpatcher() &&
        !"inhibit_subpatcher_vis"_sym->thing && !jpatcher_wasclosed(x)) {
        const int8_t disabled = x->workspacedisabled;
        // A patcher that isn't on top of the load is shown with its workspace disabled for the
        // moment; its own setting returns below.
        if (!c.topofload)
            x->workspacedisabled = 1;
        if (!show(x)) {
            // The patcher is gone, so nothing on the way out may touch it. The bindings still have
            // to be restored.
            c.x = nullptr;
            c.restore_bindings();
            return nullptr;
        }
        x->workspacedisabled = disabled;
    }
    if (legacy) {
        // The patcher stays bound, so that the messages that follow reach it. Being in this list
        // lets patcher_forget clear its saved bindings if what they point to is freed first.
        s_legacy.push_back(x);
    } else {
        c.restore_bindings();
        x->importing = 0;
        loadbang_queueobject(x);
    }
    attach_defaults(x, around);
    // Ends the load context and restores the scheduler before the patcher counts as complete. What
    // restore_workspace does after this is no longer part of the load.
    c.leave();
    x->constructing = 0;
    s_count.add(1, sizeof(_jpatcher));
    if (jpatcher_is_in_rondo(x))
        record_of<CountedInRondo>(x);
    restore_workspace(x, prototype);
    return x;
}

static void free_list(_linklist*& list) {
    if (list)
        linklist_chuck(list);
    list = nullptr;
}

template <class T> static void free_object(T*& x) {
    object_free(x);
    x = nullptr;
}

// Each one takes itself out of the list, and may free others with it.
static void free_all(_linklist*& list) {
    // Takes the first entry anew each time, because a pointer to the next one could dangle. If
    // freeing a in a, b, c also frees b, the next turn finds c.
    while (void* first = list && list->count ? linklist_getindex(list, 0) : nullptr) {
        object_free(first);
        // The freed address is only compared. An entry that didn't remove itself is taken out
        // here, or the loop would free it twice.
        if (linklist_getindex(list, 0) == first)
            linklist_chuckindex(list, 0);
    }
    free_list(list);
}

void jpatcher_free(_jpatcher* x) {
    // Comes first, so that no queued notice can reach a patcher that is being dismantled.
    patcher_forget(x);
    std::erase(s_legacy, x);
    // A patcher that failed while it was made skips all messages to others, since the parts that
    // these rely on may not exist.
    const bool complete = x->controller; // made last
    if (complete) {
        zubworkspace_removeclient(zubworkspace_getglobal(), x);
        jpatcher_freebang(x);
        loadbang_deleteobject(x);
        x->freeing = 1;
        if (x->owner)
            object_method(x->owner, "pclose"_sym, x);
        free_object(record_of<patchertabs>(x).entry);
        // The views must hear this while the list still holds them; it is freed further down.
        jpatcher_patchernotify(x, "free"_sym);
        jpatcher_clearall_obtrusiveerrors(x);
    }
    free_object(x->filewatcher);
    void* own = nullptr;
    object_obex_lookup(x, "defaults"_sym, &own);
    for (void* defaults : {defaults_getinstance(), own})
        if (defaults)
            object_detach_byptr(x, defaults);
    free_list(x->views);
    x->unlinking = 1;
    // Cords go before boxes, so a box that is freed finds none left to look after.
    free_all(x->lines);
    free_all(x->boxes);
    // Has to outlast the boxes, as each of them takes its name out when it is freed.
    free_object(x->scriptingnames);
    jpatcher_namesfreed();
    free_object(x->boxids);
    free_list(x->pvars);
    x->unlinking = 0;
    free_object(x->controller);
    jpatcher_setcoll(x, nullptr);
    free_list(x->boxlisteners);
    jpatcher_setdspchain(x, nullptr);
    qelem_free(std::exchange(x->redrawqueue, nullptr));
    delete std::exchange(x->markedboxes, nullptr);
    qelem_free(std::exchange(x->mixerownerqueue, nullptr));
    if (common_sym(hash_P)->thing == x)
        common_sym(hash_P)->thing = nullptr;
    sysmem_freeptr(std::exchange(x->legacy, nullptr));
    jpatcher_unregisterid(x);
    free_object(x->vismessages);
    free_list(x->newobjectslog);
    free_list(record_of<patchertabs>(x).list);
    patcher_freeproject(x);
    if (complete)
        s_count.add(-1, sizeof(_jpatcher));
    jpatcher_free_snapshotlist(x);
    // The last step, because code above still asks for records, such as the one with the tabs.
    patcher_freerecords(x);
}

_jpatcher* newpatcher_fromdictionary(_dictionary* d) {
    atom argument;
    atom_setobj(&argument, d);
    auto* const x = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    // Freed whether or not a patcher was made, so callers must not use the dictionary afterwards.
    object_free(d);
    return x;
}

_jpatcher* newpatcher_fromtemplate() {
    if (void* const loaded = templates_loaddefault("box"_sym))
        return (_jpatcher*)loaded;
    _dictionary* d = dictionary_new();
    dictionary_appendlong(d, "fileversion"_sym, jpatcher_get_currentfileversion());
    dictionary_appendlong(d, "gridonopen"_sym, 2); // on
    dictionary_appendfloat(d, "outputlevel"_sym, outputlevel_ofnew);
    return newpatcher_fromdictionary(d);
}

_jpatcher* jpatcher_newuntitled() {
    _jpatcher* const x = newpatcher_fromtemplate();
    if (x) {
        // With this name and no file, the patcher counts as untitled, and its snapshots are
        // deleted when it is freed.
        x->name = jwind_nextuntitled();
        jpatcher_set_locked(x, 0);
    }
    return x;
}

_jpatcher* jpatcher_newdefault() {
    ObjectWatch made(nullptr); // something in it may free it
    {
        // Holds the loadbangs back until the end of this block, after the window was shown. They
        // may free the patcher, so the result is read from the watch afterwards and may be null.
        const SuspendedLoadbang suspended; // until it is seen
        made.x = jpatcher_newuntitled();
        if (made)
            show((_jpatcher*)made.x);
    }
    return (_jpatcher*)made.x;
}

static void dodispose(_jpatcher* x) {
    // A patcher that lies in a box is freed by way of that box.
    object_free(x->box ? (void*)x->box : x);
}

void jpatcher_dispose(void* patcher) {
    // Deferred so that code of the patcher itself may call this and still return before it is
    // freed.
    defer_low(patcher, (method)dodispose, nullptr, 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

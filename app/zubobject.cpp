/*
 * Makes the object that stands for the application and binds it to the symbol "zub". m_obj_init
 * runs the steps in order: the receiver for "#N", then the two classes, then the single zub
 * object, whose fields are exposed as attributes by offset and whose messages come from tables of
 * commands. Last, "vurble" and "vbl" get a small object that loads the video library when a
 * message arrives and passes the message on.
 */
#include "app/zubobject.h"

#include "app/commands.h"
#include "app/settings/preferences.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "objects/builtin.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/jgraphics.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstddef>

// Attributes read and write these fields by offset and type name, so the two must agree in size:
// "char" goes with int8_t, "long" with int64_t, "float64" with double. `object` stays first, as
// the object system takes a pointer to a zub for one to its header.
struct zub {
    object ob;
    void* activewindow;
    void* activenonfloatingwindow;
    int64_t eventinterval; // ms between runs of the main queue
    symbol* fontpanelfontname;
    double fontpanelfontsize;
    double mixerlatency;  // ms
    double mixerramptime; // ms
    double fontpanelfontcolor[4];
    int64_t locked;
    int8_t fontpanelfontface;
    int8_t mixerparallel;
    int8_t mixerasyncmode;
    int8_t mixergbitmode;
    int8_t openzubzip;
    int8_t scrollbarmode;
    int8_t arrowkeysscrollpatcher;
    int8_t nativefontpanel;
    int8_t quitting;
    int8_t isruntime;
    int8_t islib;
    symbol* zuburlproxy;
    symbol* packageserver;
    int8_t disablevirtualmidisources;
    int8_t disablevirtualmididestinations;
};

static zubclass* s_class;
static object g_zub_qnewobj;

// --- Attributes

static long zub_attr_setactivewindow(zub* x, void*, long count, atom* atoms) {
    // An empty list clears it. The pointer is stored as it is, with nothing here that keeps the
    // window alive.
    x->activewindow = count ? atom_getobj(atoms) : nullptr;
    return KERR_NONE;
}

static void refresh_scrollbars(void*, symbol*, long, atom*) {
    jwind_refreshscrollbarmode();
}

static long zub_attr_setscrollbarmode(zub* x, void*, long count, atom* atoms) {
    if (count > 0)
        x->scrollbarmode = (int8_t)atom_getlong(atoms);
    // Runs even when no value came and the mode stayed as it was.
    defer(x, (method)refresh_scrollbars, nullptr, 0, nullptr);
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
    constexpr long code_only = ATTR_FLAG_USER_NOSET;
    // One row for each attribute that holds a single value. Members left out of a row take these
    // defaults: no flags, no declared default, and no setter of its own.
    const struct {
        const char* name;
        const char* type;
        size_t offset;
        long flags = 0;
        const char* usual = nullptr;
        method setter = nullptr;
    } attributes[] = {
        {"activewindow", "object", offsetof(zub, activewindow), code_only, nullptr,
         (method)zub_attr_setactivewindow},
        {"activenonfloatingwindow", "object", offsetof(zub, activenonfloatingwindow), code_only},
        {"fontpanelfontname", "symbol", offsetof(zub, fontpanelfontname), code_only, "Arial"},
        {"fontpanelfontsize", "float64", offsetof(zub, fontpanelfontsize), code_only, "12"},
        {"fontpanelfontface", "char", offsetof(zub, fontpanelfontface), code_only, "0"},
        {"quitting", "char", offsetof(zub, quitting), code_only, "0"},
        {"eventinterval", "long", offsetof(zub, eventinterval)},
        {"mixerlatency", "float64", offsetof(zub, mixerlatency)},
        {"mixerramptime", "float64", offsetof(zub, mixerramptime)},
        {"mixerparallel", "char", offsetof(zub, mixerparallel)},
        {"mixerasyncmode", "char", offsetof(zub, mixerasyncmode)},
        {"mixergbitmode", "char", offsetof(zub, mixergbitmode)},
        {"openzubzip", "char", offsetof(zub, openzubzip)},
        {"scrollbarmode", "char", offsetof(zub, scrollbarmode), 0, nullptr,
         (method)zub_attr_setscrollbarmode},
        {"arrowkeysscrollpatcher", "char", offsetof(zub, arrowkeysscrollpatcher)},
        {"nativefontpanel", "char", offsetof(zub, nativefontpanel)},
        {"isruntime", "char", offsetof(zub, isruntime)},
        {"islib", "char", offsetof(zub, islib)},
        {"zuburlproxy", "symbol", offsetof(zub, zuburlproxy)},
        {"locked", "long", offsetof(zub, locked)},
        {"disablevirtualmidisources", "char", offsetof(zub, disablevirtualmidisources)},
        {"disablevirtualmididestinations", "char", offsetof(zub, disablevirtualmididestinations)},
    };
    for (const auto& each : attributes) {
        class_addattr(c, attr_offset_new(each.name, gensym(each.type), each.flags, nullptr,
                                         each.setter, long(each.offset)));
        class_attr_addattr_parse(c, each.name, "invisible", "long"_sym, 0, "1");
        // This declares a default as text. Starting values of settable ones, such as 2 for
        // eventinterval, come from zub_new.
        if (each.usual)
            class_attr_addattr_parse(c, each.name, "default", "symbol"_sym, 0, each.usual);
    }
    class_addattr(c, attr_offset_array_new("fontpanelfontcolor", "float64"_sym, 4, code_only,
                                           nullptr, (method)jgraphics_attr_setrgba, 0,
                                           offsetof(zub, fontpanelfontcolor)));
    class_attr_addattr_parse(c, "fontpanelfontcolor", "invisible", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "fontpanelfontcolor", "paint", "long"_sym, 0, "1");
    // The inner quotes keep the four numbers together as one value: red, green, blue and alpha, so
    // opaque black.
    class_attr_addattr_parse(c, "fontpanelfontcolor", "default", "symbol"_sym, 0,
                             "\"0. 0. 0. 1.\"");
    for (const char* name : {"disablevirtualmidisources", "disablevirtualmididestinations"})
        class_attr_addattr_parse(c, name, "documented", "long"_sym, 0, "1");
}

// --- Messages

static void add_commands(zubclass* c) {
    atom one;
    atom_setlong(&one, 1);
    // From here until the sticky mark is cleared, methods added to the class count as
    // undocumented. "setpbs" and "getpbs" are added before and stay without the mark; a new group
    // of commands belongs in the list below.
    class_sticky(c, "sticky_method"_sym, "undocumented"_sym,
                 attribute_new_atoms("undocumented", "long"_sym, 0, 1, &one));
    for (const auto& rows :
         {scheduler_commands(), document_commands(), desktop_commands(), support_commands(),
          file_commands(), kernel_commands(), menu_commands(), menustate_commands(),
          pastefrom_commands(), key_commands(), documentation_commands(), appearance_commands(),
          option_commands(), diagnostic_commands(), audio_commands(), remote_commands(),
          device_commands(), ignored_commands()})
        class_addmessages(c, rows);
    class_sticky_clear(c, "sticky_method"_sym, "undocumented"_sym);
}

// Where packages come from, for whoever lists them.

static void zub_setpbs(zub* x, symbol* server) {
    // Symbols are unique, so comparing pointers compares names. Anything but "development" ends up
    // as "production": a typo such as "develop" does, too.
    x->packageserver = server == "development"_sym ? server : "production"_sym;
}

static symbol* zub_getpbs(zub* x) {
    return x->packageserver;
}

static void zub_initclass() {
    s_class = class_new("zub", nullptr, nullptr, sizeof(zub), nullptr, 0);
    add_attributes(s_class);
    class_addmessages(
        s_class, {{"setpbs", (method)zub_setpbs, {ATYPE_SYM}}, {"getpbs", (method)zub_getpbs}});
    zub_initsupportinfo();
    add_commands(s_class);
    preferences_zubclass(s_class);
    class_register("nobox"_sym, s_class);
}

static zub* zub_new() {
    auto* x = static_cast<zub*>(object_alloc(s_class));
    x->eventinterval = 2;
    x->mixerlatency = 30;
    x->mixerramptime = 10;
    x->locked = 1;
    x->openzubzip = 1;
    x->scrollbarmode = 2;
    x->isruntime = 1;
    x->zuburlproxy = ""_sym;
    x->packageserver = "production"_sym;
    return x;
}

// --- The video library's name, until the library is loaded

struct vurbledummy {
    object ob;
    int64_t loaded;
};

static zubclass* s_vurbledummy_class;

static vurbledummy* vurbledummy_new() {
    // Whoever already holds the name is returned instead of a second object.
    if (void* bound = "vurble"_sym->thing)
        return static_cast<vurbledummy*>(bound);
    return static_cast<vurbledummy*>(object_alloc(s_vurbledummy_class));
}

// Making any of its objects loads the library, which then takes over the name.
static void vurbledummy_anything(vurbledummy* x, symbol* selector, long argc, atom* argv) {
    // A reference, not a copy: loading the library changes the binding, and the checks below must
    // see the new receiver.
    void*& receiver = "vurble"_sym->thing;
    if (x->loaded) {
        // If the name still leads here, passing the message on would call this method again
        // without end.
        if (receiver != x)
            typedmess(receiver, selector, short(argc), argv);
        return;
    }
    char name[PATH_NAME_SIZE] = "vbl.matrix";
    uint32_t types[TYPELIST_MOST], type;
    short count = 0, path = 0;
    typelist_make(types, TYPELIST_EXTERNALS, &count);
    // A result other than 0 means that the file wasn't found. Nothing is posted, and as `loaded`
    // stays 0, the next message tries again.
    if (locatefile_extended(name, &path, &type, types, count))
        return;
    // The matrix is made for its side effect, the loading, and freed at the end. Success takes
    // both: an object, and a name that no longer leads here.
    void* const matrix = newinstance("vbl.matrix"_sym, 0, nullptr);
    if (matrix && receiver != x) {
        typedmess(receiver, selector, short(argc), argv);
        x->loaded = 1;
    } else {
        post("vurbledummy: could not initialize Vurble");
    }
    if (matrix)
        freeobject(matrix);
}

static void vurbledummy_initclass() {
    s_vurbledummy_class =
        class_new("vurbledummy", (method)vurbledummy_new, nullptr, sizeof(vurbledummy), nullptr, 0);
    class_addmethod(s_vurbledummy_class, (method)vurbledummy_anything, "anything", ATYPE_GIMME, 0);
    class_register("nobox"_sym, s_vurbledummy_class);
}

// --- Start-up

// Old patcher files send the names of boxes to "#N".
static void make_constructor() {
    // Something else may be bound already and is kept.
    if (common_sym(hash_N)->thing)
        return;
    static messlist* constructors = qnew_getclass();
    auto* made = static_cast<object*>(obj_new(&constructors, c_qnew));
    if (!made)
        return;
    // The object is copied by value into static storage, so the binding outlives the made one. The
    // copy must give up its inlets and outlets, as it would otherwise point to what the freed
    // object owned.
    g_zub_qnewobj = *made;
    g_zub_qnewobj.inlets = nullptr;
    g_zub_qnewobj.outlets = nullptr;
    freeobject(made);
    common_sym(hash_N)->thing = &g_zub_qnewobj;
}

void m_obj_init() {
    // A second call finds the name bound and does nothing.
    if ("zub"_sym->thing)
        return;
    make_constructor();
    // Both classes must exist before zub_new and vurbledummy_new allocate from them.
    zub_initclass();
    vurbledummy_initclass();
    zub* const x = zub_new();
    "zub"_sym->thing = x;
    object_register_unique("nobox"_sym, nullptr, x);
    common_sym(g_zub_newest)->thing = &g_zub_newest;
    preferences_defaults();
    "vurble"_sym->thing = "vbl"_sym->thing = vurbledummy_new();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

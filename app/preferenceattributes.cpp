// The application's own preferences. Most keep no value here: they read and write the setting of
// the module that they belong to.
#include "app/overdrive.h"
#include "app/quit.h"
#include "app/settings/preferences.h"
#include "app/settings/translation.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "packages/project.h"
#include "patcher/cords/probes.h"
#include "patcher/defaults/templates.h"
#include "patcher/functions.h"
#include "platform/launch.h"
#include "web/cweb.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <unistd.h>

namespace {

// --- On or off

struct option {
    const char *name, *label, *category;
    int8_t value; // at start; also kept here when no module has a byte of its own
    // The module's own variable. Null makes the attribute use value in this row instead.
    int8_t* byte;
    long flags;
    // Handed on with the attribute; null where nothing has to follow a change.
    method notifier;
};

// Outlets no longer keep messages. What they have would pass for the last one when they do again.
void eventprobing_changed(void*, long on) {
    // Switching on needs no work. Switching off goes through the patchers and clears the lines of
    // each.
    if (!on)
        jpatcher_each([](_jpatcher* x) {
            jpatcher_applytolines(x, (method)jpatchline_eventprobe_cleardata, nullptr, nullptr,
                                  nullptr);
        });
}

constexpr long hidden = PREFERENCE_INVISIBLE; // but kept: patchers and files may ask for them

// Not const, and it has to last as long as the class: for rows without a byte, the attribute works
// directly on value in the row. For the others, value is written to the module's byte when the
// class is set up.
option s_options[] = {
    {"overdrive", "Overdrive", "Scheduler", 0, &g_zub_wantpreempt, 0, (method)zub_overdrive},
    {"autofixwidth", "Auto Fix Width", "Patching", 1, nullptr, hidden, nullptr},
    {"segpatchcords", "Segmented Patch Cords", "Patching", 0, nullptr, 0, nullptr},
    {"assistance", "Assistance Bubbles", "Patching", 1, nullptr, 0, nullptr},
    {"layoutbubbles", "Layout Bubbles", "Patching", 0, &g_zub_layoutbubbles, 0, nullptr},
    {"autoconnectusesmouseposition", "Autoconnect Positions by Mouse", "Patching", 0, nullptr, 0,
     nullptr},
    {"patchingmechanics", "Enable Patching Mechanics", "Patching", 1, nullptr, 0, nullptr},
    {"zubatstartup", "Zub Console at Startup", "Windows", 1, nullptr, hidden, nullptr},
    {"filebrowseratstartup", "File Browser at Startup", "Browser", 0, nullptr, hidden, nullptr},
    {"helpinlockedpatchers", "Help In Locked Patchers", "Assistance", 0, nullptr, hidden, nullptr},
    {"autoboxedit_patching", "Typing Edits Selected Box", "Patching", 0, nullptr, 0, nullptr},
    {"selecttextonclick_patching", "Edit Box Text on Click", "Patching", 0, nullptr, 0, nullptr},
    {"probeenable", "Probing", "Debugging", 0, nullptr, hidden, nullptr},
    {"eventprobing", "Event Probing", "Debugging", 0, (int8_t*)&g_outlet_cache, hidden,
     (method)eventprobing_changed},
    {"disableschedstop", "Disable Scheduler Stopping", "Debugging", 0, nullptr, hidden, nullptr},
    {"startuptour", "Show Tour on Startup", "Interface", 1, nullptr, hidden, nullptr},
    {"autocompletionspace", "Space Bar Accepts Autocompletion", "Interface", 1, nullptr, 0,
     nullptr},
    {"imprint_setdefaults", "Import Patches Using Default Values", "\"Files and Folders\"", 0,
     nullptr, hidden, nullptr},
    {"checkforupdates", "Check for updates automatically", "Interface", 1, nullptr, hidden,
     nullptr},
    {"restorewindows", "Restore Windows on Launch", "Interface", 1, nullptr, 0, nullptr},
    {"useexternaleditor", "Always use External Text Editor", "Interface", 0, nullptr, 0, nullptr},
    {"showpatcherstyle", "Show Patcher Style", "Patching", 0, nullptr, hidden, nullptr},
    {"prioritizepatchlines", "Prioritize Patch Cords", "Patching", 0, nullptr, 0, nullptr},
    {"savesingletons", "Add Patchers to Search Path on Save", "\"Files and Folders\"", 1, nullptr,
     0, nullptr},
    {"constrainduplicates", "Keep Duplicated Objects in View", "Patching", 0, nullptr, 0, nullptr},
    {"n4z_debug_log_enabled", "Enable Node for Zub Logging", "\"Node for Zub\"", 0, nullptr, 0,
     nullptr},
};

// --- Settings of the scheduler

struct number {
    // The name of an attribute in s_valued, which is how number_of finds the row.
    const char* name;
    double (*get)();
    void (*set)(double value);
};

void set_eventinterval(double value) {
    // The value lives in an attribute of the object bound to the symbol "zub", which therefore has
    // to be there before this is called.
    object_attr_setlong("zub"_sym->thing, "eventinterval"_sym, value <= 0 ? 1 : long(value));
}

// With 0, nothing would ever run again, not even after a new start.
template <long (*throttle)(long, long*)> void set_throttle(double value) {
    // Anything below 1 is dropped without an error and the earlier throttle stays. Fractions are
    // cut off: 10.7 sets 10.
    if (value >= 1)
        throttle(long(value), nullptr);
}

// Two of the throttles have no function for reading here: their setter is called with -1 and its
// result is the value. That call goes to the setter directly, since set_throttle would drop a -1.
const number s_numbers[] = {
    {"refreshrate", sched_getflushrate, sched_setflushrate},
    {"setinterval", systimer_getinterval, systimer_setinterval},
    {"seteventinterval",
     [] { return double(object_attr_getlong("zub"_sym->thing, "eventinterval"_sym)); },
     set_eventinterval},
    {"setslop", sched_getslop, [](double value) { sched_setslop(nullptr, value); }},
    {"setpollthrottle", [] { return double(sched_getpollthrottle()); },
     set_throttle<sched_setpollthrottle>},
    {"setqueuethrottle", [] { return double(sched_setqueuethrottle(-1, nullptr)); },
     set_throttle<sched_setqueuethrottle>},
    {"setsysqelemthrottle", [] { return double(sysqelem_setthrottle(-1, nullptr)); },
     set_throttle<sysqelem_setthrottle>},
};

// Compares the text of the names. The callers use the result without a check, so each row of
// s_valued that is marked NUMBER needs a row of the same name in s_numbers.
const number* number_of(void* attribute) {
    for (const number& each : s_numbers)
        if (!strcmp(each.name, static_cast<_attr*>(attribute)->name->name))
            return &each;
    return nullptr;
}

long number_get(void*, void* attribute, long* count, atom** atoms) {
    const double value = number_of(attribute)->get();
    // The type declared in s_valued decides the form of the answer. A poll throttle of 20.0 goes
    // out as the integer 20, while a refresh rate of 33.3, declared float64, stays as it is.
    return static_cast<_attr*>(attribute)->type == "long"_sym
               ? atom_setformat(count, atoms, "x", int64_t(value))
               : atom_setformat(count, atoms, "d", value);
}

long number_set(void*, void* attribute, long count, atom* atoms) {
    // An empty list changes nothing. One with more values counts by its first.
    if (count > 0)
        number_of(attribute)->set(atom_getfloat(atoms));
    return KERR_NONE;
}

// --- Settings that other attributes of the object "zub" hold: "setmixerlatency" is "mixerlatency"

symbol* other_name(void* attribute) {
    // Cuts off three characters without looking at them, so rows marked OTHER must have names that
    // begin with "set": "setscrollbarmode" becomes "scrollbarmode".
    return gensym(static_cast<_attr*>(attribute)->name->name + strlen("set"));
}

// x is the object that both attributes belong to. The shortened name leads to another attribute,
// so this doesn't end up calling itself, and the error code of that attribute is passed on.
long other_get(void* x, void* attribute, long* count, atom** atoms) {
    return object_attr_getvalueof(x, other_name(attribute), count, atoms);
}

long other_set(void* x, void* attribute, long count, atom* atoms) {
    return object_attr_setvalueof(x, other_name(attribute), count, atoms);
}

// --- Names

symbol* first_symbol(long count, const atom* atoms) {
    // An empty list gives ps_ and not null, so that callers can go on to read the name or compare
    // the symbol.
    return count > 0 ? atom_getsym(atoms) : ps_;
}

long answer(long* count, atom** atoms, const char* text) {
    return atom_setformat(count, atoms, "s", gensym(text));
}

long is_devicefolder(void* attribute) {
    // Whatever isn't "defaultprojectsfolder" counts as the folder for devices. A third row that
    // shared these two functions would need a case of its own here.
    return static_cast<_attr*>(attribute)->name != "defaultprojectsfolder"_sym;
}

long projectsfolder_get(void*, void* attribute, long* count, atom** atoms) {
    // Set beforehand, because the function may leave the buffer untouched, as the one in
    // pending.cpp does.
    char pathname[PATH_NAME_SIZE] = "";
    project_getdefaultpotentialpath(pathname, is_devicefolder(attribute));
    return answer(count, atoms, pathname);
}

long projectsfolder_set(void*, void* attribute, long count, atom* atoms) {
    char pathname[PATH_NAME_SIZE];
    // The setter wants a writable buffer, so the text of the symbol is copied. A longer path is
    // cut to PATH_NAME_SIZE - 1 bytes.
    snprintf(pathname, sizeof pathname, "%s", first_symbol(count, atoms)->name);
    project_setdefaultpotentialpath(pathname, is_devicefolder(attribute));
    return KERR_NONE;
}

long proxy_get(void*, void*, long* count, atom** atoms) {
    char url[2048] = "";
    cweb_getproxyurlfromfile(url, sizeof url);
    return answer(count, atoms, url);
}

// Pages have the address from a file, which somebody may have written by hand since the last run.
long proxy_set(void* x, void*, long count, atom* atoms) {
    symbol* url = first_symbol(count, atoms);
    // Once the stored preferences are restored, a new value is a choice made now and goes into the
    // file. Before that it is the stored one, and the file wins: its address replaces the value,
    // and the file isn't written.
    if (preferences_arerestored()) {
        cweb_setproxyurltofile(url->name);
    } else {
        char kept[2048] = "";
        cweb_getproxyurlfromfile(kept, sizeof kept);
        // Keeps the first line without its end. In "proxy:8080\n" the newline is at index 10 and
        // becomes the terminator; without a line end, strcspn gives the full length and the old
        // terminator is overwritten with itself.
        kept[strcspn(kept, "\r\n")] = 0;
        url = gensym(kept);
    }
    return object_attr_setsym(x, "zuburlproxy"_sym, url); // downloads have it from there
}

symbol* s_crashrecovery; // null: "Ask"

long crashrecovery_get(void*, void*, long* count, atom** atoms) {
    return answer(count, atoms, s_crashrecovery ? s_crashrecovery->name : "Ask");
}

long crashrecovery_set(void*, void*, long count, atom* atoms) {
    s_crashrecovery = first_symbol(count, atoms);
    // Just the exact word "Never" turns recovery off. "Ask" and "Always" both leave it on; they
    // differ in the symbol kept above, not in this flag.
    g_zubapp_disablecrashrecovery = s_crashrecovery == "Never"_sym;
    return KERR_NONE;
}

long externaleditor_get(void*, void*, long* count, atom** atoms) {
    return answer(count, atoms, g_zubapp_externaleditor);
}

// How to start the program at a path: by its name alone where that leads to it.
std::string program_at(const char* pathname) {
    // The path must contain a slash, or strrchr gives null. externaleditor_set sees to that before
    // it calls.
    std::string name = strrchr(pathname, '/') + 1;
    t_pathid folder = 0;
    char file[FILE_NAME_SIZE] = "", place[PATH_NAME_SIZE];
    // The bare name is tried first, so a program that can be found by name is kept without its
    // folder.
    if (launch_finds(name))
        return name;
    // Both path functions return 0 on success, and so does access. The full path is kept if it
    // splits into a folder and a file name and this process may execute the file.
    if (!path_frompathname(pathname, &folder, file) && *file &&
        !path_toabsolutesystempath(folder, file, place) && !access(place, X_OK))
        return place;
    // As a last resort the name loses its extension: "Editor.app" becomes "Editor" and "a.b.exe"
    // becomes "a.b". A dot in front, as in ".editor", isn't taken for an extension.
    if (const size_t dot = name.rfind('.'); dot != std::string::npos && dot > 0)
        name.resize(dot); // none is there
    return name;
}

long externaleditor_set(void*, void*, long count, atom* atoms) {
    const char* const chosen = first_symbol(count, atoms)->name;
    // A slash marks a path, which program_at turns into something that can be started. Anything
    // else is taken as the name of a program and kept as typed.
    std::string name = strchr(chosen, '/') ? program_at(chosen) : chosen;
    // Leaves room for the terminator, so that the strcpy below fits. If the buffer held 256 bytes,
    // a name of 256 or more would be cut to at most 255, and to fewer where the cut would split a
    // character of several bytes.
    if (name.size() >= sizeof g_zubapp_externaleditor)
        name.resize(whole_characters(name.c_str(), sizeof g_zubapp_externaleditor - 1));
    strcpy(g_zubapp_externaleditor, name.c_str());
    return KERR_NONE;
}

// Null until a value is set.
symbol* s_glengine;

long glengine_get(void*, void*, long* count, atom** atoms) {
    return answer(count, atoms, s_glengine ? s_glengine->name : "");
}

long glengine_set(void*, void*, long count, atom* atoms) {
    s_glengine = first_symbol(count, atoms);
    // The engine can't be exchanged under a window class that is already loaded, so people are
    // asked to restart. Before that class is loaded the new value is just kept, without a
    // question.
    if (class_getifloaded("vurble"_sym, "vbl_window"_sym))
        zub_askrelaunch("Restart Zub to change Open GL engine");
    return KERR_NONE;
}

long template_get(void*, void*, long* count, atom** atoms) {
    return answer(count, atoms, templates_getdefaultname("box"_sym)->name);
}

long template_set(void*, void*, long count, atom* atoms) {
    // "box" is the key under which template_get looks the name up again. The name goes first.
    templates_setdefaultname(first_symbol(count, atoms), "box"_sym);
    return KERR_NONE;
}

symbol* s_vstscan; // what the button shows; null or empty: no scan runs

long vstscan_get(void*, void*, long* count, atom** atoms) {
    return answer(count, atoms, s_vstscan ? s_vstscan->name : "");
}

// Serves both the button and the scan. When idle, a text other than ps_ and "inscan" starts a full
// scan and is then shown. While one runs, further texts replace what is shown and start nothing.
// ps_ ends this state, after which the next text can start a scan again.
long vstscan_set(void*, void*, long count, atom* atoms) {
    symbol* const state = first_symbol(count, atoms);
    // Taken before anything is changed, since both branches below depend on the state before this
    // call.
    const bool idle = !s_vstscan || s_vstscan == ps_;
    if (state == "inscan"_sym) {
        // With a text already on show, "inscan" leaves it there. It puts up the standard one only
        // when there is none.
        if (idle)
            s_vstscan = gensym_tr("scanning...");
        return KERR_NONE;
    }
    if (idle && state != ps_)
        if (void* const scan = "##setplugpath_fullscan##"_sym->thing) {
            // What is bound to this symbol is the address of a plain function, not an object. It
            // is called with the arguments of a GIMME method, here the single word "full". If
            // nothing is bound, no scan starts and just the text changes.
            atom kind;
            atom_setsym(&kind, "full"_sym);
            ((void (*)(void*, symbol*, long, atom*))scan)(nullptr, nullptr, 1, &kind);
        }
    s_vstscan = state;
    return KERR_NONE;
}

symbol* s_logname;
symbol* s_logfolder;

// One getter serves both rows of the log through this. Any name but that of the file setting leads
// to the folder. The result is null until that setting has been made.
symbol*& logsetting(void* attribute) {
    return static_cast<_attr*>(attribute)->name == "n4z_debug_log_name"_sym ? s_logname
                                                                            : s_logfolder;
}

long log_get(void*, void* attribute, long* count, atom** atoms) {
    symbol* const value = logsetting(attribute);
    return answer(count, atoms, value ? value->name : "");
}

long logname_set(void*, void*, long count, atom* atoms) {
    s_logname = first_symbol(count, atoms);
    return KERR_NONE;
}

long logfolder_set(void*, void*, long count, atom* atoms) {
    symbol* const folder = first_symbol(count, atoms);
    char name[PATH_NAME_SIZE];
    // The search takes a writable name, so it works on a copy. What is kept in the end is the
    // symbol as it was given.
    snprintf(name, sizeof name, "%s", folder->name);
    t_pathid path = 0;
    uint32_t type = 0;
    // locatefile_extended returns 0 when it finds something. An empty name isn't looked for at
    // all.
    const bool found = *name && !locatefile_extended(name, &path, &type, nullptr, 0);
    // A name that isn't found, or that belongs to something other than a folder, resets the
    // setting to ps_. The caller gets no error either way.
    s_logfolder = found && type == filetype("fold") ? folder : ps_;
    return KERR_NONE;
}

long debuggingport_get(void*, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", int64_t(cweb_getremotedebuggingport()));
}

long debuggingport_set(void*, void*, long count, atom* atoms) {
    // An empty list means port 0.
    const long port = count > 0 ? atom_getlong(atoms) : 0;
    // Spares people the message when nothing changes. Say 9222 is stored: preferences_preload has
    // handed it over already, so when the attribute is restored with 9222 and cweb reports that
    // port, nothing is posted.
    if (port != cweb_getremotedebuggingport()) {
        post("rudi: Remote Debugging Port will update on Zub restart");
        cweb_setremotedebuggingport(port);
    }
    return KERR_NONE;
}

// --- The table of all that have a value

struct valued {
    // The type is also what number_get goes by. The style may be null, but not in a row with
    // choices, since add_choices compares it.
    const char *name, *type, *label, *category, *style;
    void *get, *set;               // null: the attribute keeps the value
    const char* choices = nullptr; // translated when the style is "enumindex"
    // At 0 the attribute gets no entry of that kind.
    int basic = 0, order = 0;
    long flags = 0;
};

// A name of several words carries quotes of its own inside the string, as in s_options.
const char files_category[] = "\"Files and Folders\"";
const char node_category[] = "\"Node for Zub\"";

// Each of these fills two fields, get and set, in that order. A row that needs flags but no
// choices has to write out nullptr, 0, 0 in between.
#define NUMBER (void*)number_get, (void*)number_set
#define OTHER (void*)other_get, (void*)other_set
#define STORED nullptr, nullptr
#define VALUE(name) (void*)name##_get, (void*)name##_set
// Rows marked NUMBER need a partner in s_numbers, and rows marked OTHER need an attribute of the
// same name without "set". STORED leaves the value with the attribute itself.
const valued s_valued[] = {
    {"export_dpi", "long", "Export Image Resolution (DPI)", "Interface", "enum", STORED,
     "72 96 150 300"},
    {"refreshrate", "float64", "Refresh Rate (ms)", "Scheduler", nullptr, NUMBER},
    {"setinterval", "float64", "Scheduler Interval (ms)", "Scheduler", nullptr, NUMBER},
    {"seteventinterval", "long", "Event Interval (ms)", "Scheduler", nullptr, NUMBER},
    {"setslop", "float64", "Scheduler Slop (ms)", "Scheduler", nullptr, NUMBER},
    {"setpollthrottle", "long", "Poll Throttle", "Scheduler", nullptr, NUMBER},
    {"setqueuethrottle", "long", "Queue Throttle", "Scheduler", nullptr, NUMBER},
    {"setsysqelemthrottle", "long", "Redraw Queue Throttle", "Scheduler", nullptr, NUMBER},
    {"setmixergbitmode", "long", "Enable Mixer Crossfade (Adds Latency)", "Mixer", "enumindex",
     OTHER, "Off On Auto", 1},
    {"setmixerlatency", "float64", "Mixer Crossfade Latency", "Mixer", nullptr, OTHER},
    {"setmixerramptime", "float64", "Mixer Crossfade Ramp Time", "Mixer", nullptr, OTHER},
    {"setmixerparallel", "long", "Enable Mixer Parallel Processing", "Mixer", "onoff", OTHER,
     nullptr, 1},
    {"defaultprojectsfolder", "symbol", "Default Folder for Projects", files_category, "filefolder",
     VALUE(projectsfolder)},
    {"defaulttnkdevicesfolder", "symbol", "Default Folder for Zub for Rondo Device Projects",
     files_category, "filefolder", VALUE(projectsfolder)},
    {"setscrollbarmode", "long", "Show Scroll Bars", "Interface", "enumindex", OTHER,
     "Dynamically Always \"System Default\"", 1},
    {"setarrowkeysscrollpatcher", "long", "Arrow Keys Scroll Patcher", "Interface", "onoff", OTHER},
    {"setnativefontpanel", "long", "Native Font Panel", "Interface", "onoff", OTHER, nullptr, 0, 0,
     hidden},
    {"zuburlproxyname", "symbol", "URL Proxy", files_category, nullptr, VALUE(proxy)},
    {"crashrecovery", "symbol", "Recover Edits After Crash", "Interface", "enum",
     VALUE(crashrecovery), "Ask Always Never"},
    {"externaleditor", "symbol", "External Text Editor", "Interface", "application",
     VALUE(externaleditor)},
    {"videoengine", "symbol", "Video Engine", "Vurble", "enum", STORED, "qt trasko avf", 0, 0,
     hidden},
    {"defaultcachesize", "float64", "Default Cache Size", "Vurble", nullptr, STORED},
    {"glengine", "symbol", "OpenGL Engine", "Vurble", "enum", VALUE(glengine), "gl2"},
    {"defaultglcontext", "symbol", "Default GL Context", "Vurble", nullptr, STORED},
    {"wiggletime", "long", "Patch Cord Wiggle Time (ms)", "Patching", nullptr, STORED},
    {"default_template", "symbol", "Default Patcher Template", files_category, "enum",
     VALUE(template), nullptr, 1},
    {"wheelzoomfactor", "float32", "Mouse Wheel Zoom Sensitivity", "Patching", nullptr, STORED},
    {"patcher_boxsnapmargin", "float64", "Snap Distance", "Patching", nullptr, STORED, nullptr, 0,
     0, hidden},
    {"vstscanmode", "long", "Audio Plug-In Scanning", "Audio", "enumindex", STORED,
     "Minimal/Fast Complete/Slow"},
    {"vstscan", "symbol", "Full Scan", "Audio", "scanbutton", VALUE(vstscan), nullptr, 0, 0,
     PREFERENCE_UNSAVED},
    {"n4z_debug_log_name", "symbol", "Debug Log Filename", node_category, "text", (void*)log_get,
     (void*)logname_set, nullptr, 0, 2},
    {"n4z_debug_log_folder", "symbol", "Debug Log Folder", node_category, "filefolder",
     (void*)log_get, (void*)logfolder_set, nullptr, 0, 3},
    {"jwebremotedebuggingport", "long", "Remote Debugging Port", "rudi", nullptr,
     VALUE(debuggingport)},
};
#undef NUMBER
#undef OTHER
#undef STORED
#undef VALUE

// Describes an attribute rather than the object: key becomes an attribute of the attribute called
// name, which must be defined by then.
void add_long(zubclass* c, const char* name, const char* key, long value) {
    class_attr_addattr_format(c, name, key, "long"_sym, 0, "x", int64_t(value));
}

void add_choices(zubclass* c, const valued& row) {
    // Room for eight choices; a row with more needs a larger array. The longest row now has the
    // four of "72 96 150 300".
    atom choices[8];
    atom* atoms = choices;
    // Goes in as the room there is and comes out as the number of choices. Quoted words stay
    // together, so "Dynamically Always \"System Default\"" makes three.
    long count = std::size(choices);
    atom_setparse(&count, &atoms, row.choices);
    // With "enumindex" the value is a position and the words are mere labels, so they can be
    // translated. With "enum" the word itself is the value: a translated "Never" would no longer
    // match in crashrecovery_set.
    const bool words = !strcmp(row.style, "enumindex");
    for (long i = 0; i < count && words; ++i)
        atom_setsym(atoms + i, symbol_tr(atom_getsym(atoms + i)));
    class_attr_addattr_atoms(c, row.name, "enumvals", "atom"_sym, 0, count, atoms);
}

// --- What the Preferences window asks

void inspector_rect(void*, double*, double*, double* width, double* height) {
    *width = 640;
    *height = 360;
}

void inspector_customize(void*, void* inspector) {
    object_attr_setlong(inspector, "name_width"_sym, 336);
    object_attr_setlong(inspector, "cluelookupattr"_sym, 1);
}

void inspector_title(void*, symbol** title) {
    *title = gensym_tr("Preferences");
}

void inspector_clueclass(void*, symbol** name) {
    *name = "zub"_sym;
}

void inspector_fontattr(void*, symbol** name, symbol** size, symbol** face) {
    *name = "default_fontname"_sym;
    *size = "default_fontsize"_sym;
    *face = "default_fontface"_sym;
}

void inspector_toolbarid(void*, symbol** id) {
    *id = "preferenceswindow_group"_sym;
}

void inspector_getcommontabname(void*, symbol** name) {
    *name = gensym_tr("Patching");
}

long command_enable(void*, symbol* command) {
    return command == "showprefsfolder"_sym;
}

// Which programs run, and whether edits outlast a crash, is for people to choose, not for a patcher
// that they open.
void refuse(void*, symbol* name, long, atom*) {
    // Stands in for three messages that bear the names of attributes, and sets nothing. name is
    // the message that was sent.
    error("%s: only the Preferences window changes it", name->name);
}

// The window's toolbar passes on what it knows.
void showprefsfolder(void*, symbol*, long, atom*) {
    t_pathid folder = 0;
    // Without a folder for the preferences there is nothing to show.
    if (preferences_path(nullptr, 1, &folder))
        return;
    // Made for this one call and freed right after it. Its class is registered at the top of
    // preferences_zubclass.
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        object_method(workspace, "revealinfinder"_sym, folder, "");
        object_free(workspace);
    }
}

} // namespace

// Reads the port straight from the stored preferences, without the attribute that
// debuggingport_set belongs to. A port set later than the start waits for the next one, as the
// message there says.
void preferences_preload() {
    translation_initpreferences();
    atom port;
    // A stored value that isn't an integer is passed over, and the port stays as it was.
    if (preferences_getstored("jwebremotedebuggingport"_sym, &port) && port.type == ATYPE_LONG)
        cweb_setremotedebuggingport(port.value.as_long);
}

// Defines the attributes first and describes them afterwards, because the details such as order,
// basic and enumvals are attached to an attribute by its name.
void preferences_zubclass(zubclass* c) {
    workspace_initclass(); // for showprefsfolder, and for others who show files
    for (option& each : s_options) {
        // For "autofixwidth" this is the row's own value, and the assignment below changes
        // nothing. For "overdrive" it is g_zub_wantpreempt, which gets the 0 of the row.
        int8_t* const byte = each.byte ? each.byte : &each.value;
        *byte = each.value;
        preferences_class_defineoption(c, each.name, each.label, each.category, byte, each.notifier,
                                       each.flags);
    }
    // Puts the switch for logging before the file name and the folder, which have 2 and 3 in
    // s_valued. Options have no field for it, so it is added here, after the loop that defines
    // them.
    add_long(c, "n4z_debug_log_enabled", "order", 1);
    for (const valued& row : s_valued) {
        // The style comes before the category here, the other way round than in the rows. Both are
        // strings, so a swap would compile.
        preferences_class_define(c, row.name, row.type, row.label, row.style, row.category, 0,
                                 (method)row.get, (method)row.set, row.flags);
        if (row.choices)
            add_choices(c, row);
        if (row.basic)
            add_long(c, row.name, "basic", 1);
        if (row.order)
            add_long(c, row.name, "order", row.order);
    }
    // The templates to choose from are supplied by a function instead of a fixed list. That is why
    // the row has the style "enum" but no choices: with some, add_choices would attach enumvals
    // too.
    class_attr_addattr(c, "default_template"_sym,
                       attribute_new("enumvals", "atom"_sym, 0,
                                     (method)preferences_attr_gettemplate_enum, nullptr));

    const messagerow methods[] = {
        {"inspector_rect", (method)inspector_rect},
        {"inspector_customize", (method)inspector_customize},
        {"inspector_title", (method)inspector_title},
        {"inspector_clueclass", (method)inspector_clueclass},
        {"inspector_fontattr", (method)inspector_fontattr},
        {"inspector_toolbarid", (method)inspector_toolbarid},
        {"inspector_getcommontabname", (method)inspector_getcommontabname},
        {"command_enable", (method)command_enable},
    };
    class_addmessages(c, methods);
    // Takes the name of the message and a list of atoms, hence ATYPE_GIMME, as do the refusals
    // below. command_enable has to know the command as well, or it reports it as disabled.
    class_addmethod(c, (method)showprefsfolder, "showprefsfolder", ATYPE_GIMME, 0);
    for (const char* const name : {"externaleditor", "useexternaleditor", "crashrecovery"})
        class_addmethod(c, (method)refuse, name, ATYPE_GIMME, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

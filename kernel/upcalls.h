// What the lower layers ask of the subsystems above them. Every entry starts with a neutral default
// (no patcher, no parameters, no style), so kernel, system and files work without them; each
// subsystem puts its functions in when it starts, before other threads run.
//
// Call an entry without checking it: none is ever null.
#pragma once

#include "zub/base.h"

// Becomes a function of the wanted type that does nothing and answers null or zero.
struct neutral {
    template <class Result, class... Arguments> using function = Result (*)(Arguments...);
    template <class Result, class... Arguments>
    constexpr operator function<Result, Arguments...>() const {
        return [](Arguments...) -> Result { return Result(); };
    }
};

struct midipacketheader;
struct midipacketbuffer;
struct sysfile;
struct fileinfo;
struct binbuf;

struct kernel_upcalls {
    // The application.

    // The symbol of a text in the user's language, and the text. By default the text itself.
    symbol* (*gensym_tr)(const char* text);
    const char* (*str_tr)(const char* text);
    // The label of an interface element. -1 and the element's own name when it has none.
    long (*localize_lookupstring)(symbol* classname, symbol* element, const char** text);
    void (*zub_unlockoverdrive)(void* x, long flag) = neutral();
    void (*zub_askrelaunch)(const char* reason) = neutral(); // a text to translate

    void (*ouchstring)(const char* text) = neutral(); // a warning; any thread
    long (*CmdPeriodDown)() = neutral();
    long (*preferences_getlong)(const char* name) = neutral();
    void* (*itm_getglobal)() = neutral();
    void (*filepreferences_update)() = neutral();

    // The console and the editors.

    // Shows a line, and hands errors to error_dispatch. The text may be changed in place. By
    // default errors reach the subscribers, and nobody gets anything else.
    void (*poststring)(void* x, long kind, long flags, char* text);
    void (*object_consolepurge)(void* x) = neutral();
    void* (*object_reveal)(void* x, long open) = neutral(); // the view that shows the object
    void (*wiretap_redraw)() = neutral();

    // Patchers and boxes.

    // What counts instead of a patcher's file, as it goes on in a box that is made anew: a new
    // dictionary, or null. Once more when the file turns out to be unreadable.
    struct _dictionary* (*patcher_goingon)(const char* name, short path,
                                           bool unreadable) = neutral();
    // Whether the name stands for a file that is gone, or can't be found, whose patcher goes on.
    bool (*patcher_lostfile)(const char* name, char* file, short* path, bool searched) = neutral();
    int (*class_buildprototype)(zubclass* c) = neutral();
    void* (*class_cloneprototype)(zubclass* c) = neutral(); // a new dictionary, or null
    int (*dictionary_copyunique_defaults)(void* dictionary, zubclass* c) = neutral();
    void* (*jbox_get_object)(void* box);             // by default the box itself
    symbol* (*jbox_get_varname)(void* box);          // never null
    void* (*jpatcher_get_toppatcher)(void* patcher); // by default the patcher itself
    void* (*jpatcher_get_firstview)(void* patcher) = neutral();
    char (*jpatcher_get_outletsdisabled)(void* patcher) = neutral();
    int (*jpatcher_set_outletsdisabled)(void* patcher, char disabled) = neutral();
    // By default posts the text as an error of the owner.
    void (*jpatcher_error_obtrusive_owner)(void* patcher, void* owner, const char* text,
                                           void* listener);
    // Reads one of the errors that the patcher's window shows; -1 when there are no more.
    int (*jpatcher_get_obtrusiveerror)(void* patcher, long index, void** object, void** message,
                                       void** owner, void** param, void** linktext,
                                       void** hyperlink, void** dontshowid);

    // MIDI input.

    long (*sysmidi_haspacket)() = neutral();
    long (*sysmidi_usingdriver)() = neutral();
    // Not 0 when there is no packet, as by default.
    long (*sysmidi_rcvpacket)(struct midipacketheader* header, struct midipacketbuffer* buffer);
    void (*sysmidi_stop)() = neutral();

    // Graphics, windows and menus.

    long (*attribute_isstyleattr)(void* attribute) = neutral();

    // Menus of files. A table holds the file of each item; reading one leaves the name as it is
    // when there is none.
    void (*jmenu_enumerate_path)(void* menu, void* command, short folder, long options,
                                 long (*skip)(uint32_t type, const char* name), void* types,
                                 struct _hashtab* files, const char* suffix) = neutral();
    long (*jmenu_enumerate_getfile)(struct _hashtab* files, long item, uint32_t* type, char* name,
                                    short* folder, long* data) = neutral();
    long (*jmenu_enumerate_getfilebyname)(struct _hashtab* files, const char* item, uint32_t* type,
                                          char* name, short* folder, long* data) = neutral();

    void (*jmenu_clearenums)(void* menu, void* command) = neutral();
    long (*jmenu_addenum2)(void* menu, void* command, const char* text, void** item) = neutral();

    // Documents that aren't patchers.

    long (*opened_load)(const char* name, short path, uint32_t type) = neutral(); // 1 when taken
    void* (*lesson_open)(const char* name, short path, long show) = neutral();
    long (*jed_openfile)(const char* name, short path) = neutral();
    void (*jed_binbuf)(struct binbuf* messages) = neutral();

    // Loadbangs.

    void (*loadbang_clearqueue)() = neutral();
    void (*loadbang_dequeue)() = neutral();
    void (*loadbang_patcher)(void* patcher) = neutral();

    // Packages, projects and collectives. Folders are path identifiers.

    void (*packages_path_build)() = neutral();
    void* (*event_getproject)(void** patcher) = neutral(); // of the current work
    // 0 when found.
    long (*project_object_locatefile)(void* project, char* name, short* path, uint32_t* type,
                                      const uint32_t* types, short count, long flags) = neutral();
    // The user has chosen this file for the current work, and may write it.
    void (*project_filechosen)(const char* pathname, long towrite) = neutral();
    void* (*project_load)(const char* name, short path) = neutral();
    void* (*project_unpack)(const char* name, short path) = neutral();
    // These four by default find nothing.
    long (*event_locatefile_collectiveload)(char* name, short* path, uint32_t* type,
                                            const uint32_t* types, short count);
    long (*xpcoll_filesearch)(const char* name, short volume, short* path, uint32_t* type,
                              const uint32_t* types, short count, long* lowpriority);
    long (*xpcoll_gettype)(const char* name, short volume, const uint32_t* types, short count,
                           struct fileinfo* info);
    long (*xpcoll_extload)(const char* name, symbol* classname, short volume);
    void* (*xpcoll_open)(const char* name, short path, uint32_t type, long load, long count,
                         atom* atoms) = neutral();
    short (*xpcoll_gettemppath_forinstance)(void* collective) = neutral();
    symbol* (*classfilename_getproperty_forfile)(symbol* name, short path,
                                                 symbol* property) = neutral();
    long (*classfilename_verify_version)(const char* name, short path, const char* classname,
                                         long warn) = neutral();

    short (*packages_getpackagepath_caseinsensitive)(const char* name) = neutral();
    // A new list of identifiers, or null.
    struct _linklist* (*packages_createsubpathlist)(const char* name, long extra) = neutral();
    long (*packages_suspend_startup)(); // 0 when packages wait now; by default -1
    void (*packages_resume_startup)() = neutral();
    short (*project_getdefaultpotentialvol)(long devices) = neutral();
    long (*xpcoll_openfile)(const char* name, short volume, struct sysfile** file,
                            long permission) = neutral(); // by default there is no file
    void* (*xpcoll_fromvolid)(short volume) = neutral();
    short (*xpcoll_getpath)(void* collective) = neutral();
    long (*xpcoll_voltoname)(short volume, char* name) = neutral();
    long (*xpcoll_sourcetype)(void* ignored, short volume) = neutral();

    // The file database.

    void (*zubdb_update_setready)() = neutral();
    long (*zubdb_addfolder)(short path) = neutral();
    long (*zubdb_removefolder)(short path) = neutral();
    void (*zubdb_enablenotifications)(long on) = neutral();
    // By default there is no such form: the result stays empty.
    long (*zubdb_pathname_conform)(const char* name, char* conformed) = neutral();

    // Parameters.

    void (*class_parameter_init)(zubclass* c) = neutral();
    long (*object_parameter_alloc)(void* x) = neutral();
    void (*parameter_free)() = neutral();

    // Reference pages: a class's dictionary, or null.
    void* (*object_refpage_get_class_info_fromclassname)(symbol* classname) = neutral();

    // The table object of numbers in a message buffer.
    void* (*tabfromhandle)(char** numbers, long count) = neutral();
};

extern kernel_upcalls g_upcalls;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Packages: folders that bring objects, patchers, media, lessons and translations. They lie in the
// program's own "packages" folders and in "Packages" in the user's product folder; each may have a
// description, "package-info.json". Main thread.
//
// A package in use is known by its name, without regard to case. Folders are path identifiers, and
// 0 is none.
#pragma once

#include "zub/packages.h"

#include <string>

// Where a copy of a package comes from, and which copy the user wants.
enum {
    PACKAGE_DOMAIN_OTHER = 0,
    PACKAGE_DOMAIN_CORE = 1, // a part of the program itself
    PACKAGE_DOMAIN_USER = 4,
    PACKAGE_DOMAIN_APPLICATION = 32,
};

void packages_fillupcalls(); // also those of collectives

extern "C" {

// --- Start-up

void packages_initpaths(); // finds the folders that hold packages, once
void packages_startup();   // installs and removes what had to wait for a start
// Holds packages back while the user's older ones are copied. -1 when they have started already.
long packages_suspend_startup();
void packages_resume_startup();
void packages_settranslation(symbol* name, t_pathid path);

// --- The list: by name, a description with "path", "vol", "domain", "enable" and others

void packages_path_build(); // reads it anew and adds the packages' folders to the search path
void packages_rebuild(long notify); // the menus and, when asked, the package manager, too
void packages_notifymanager();
t_pathid packages_getpackagepath(const char* name);
t_pathid packages_getpackagepath_caseinsensitive(const char* name);
symbol* packages_verifypackagename(symbol* name);         // as listed, else the empty symbol
symbol* packages_checkduplicatepackagename(symbol* name); // as listed, else as given
symbol* packages_getpackagename_frompath(t_pathid path);  // of the package that holds this folder
// A copy; with flag 1 only names and versions, for support.
_dictionary* packages_cloneinfo(long flag);
// The description of the copy in a domain's folder: null or a new dictionary.
_dictionary* packages_getinfo_fordomain(symbol* name, long domain);
// `newer` may be null; else it receives a dictionary when the answer is 1.
long packages_is_domain_newer_than_info(symbol* name, long domain, _dictionary* info,
                                        _dictionary** newer);
void* packages_getserverpackages(); // null: no server offers any
long packages_hasupdates();         // always 0

// --- What the user chose, kept over restarts

_dictionary* packages_prefdict_get(); // stays the packages'
_dictionary* packages_prefdict_update(_dictionary* preferences);
long packages_getenable(symbol* name);
long packages_getactivedomain(symbol* name);

// --- Changing packages

// 1 enables, 0 disables, -1 forgets.
void packages_enablepackage_internal(symbol* name, long state, long notify);
// 0, or 1 when it holds from the next start on.
long packages_setactivedomain(symbol* name, long domain);
long packages_needsrestart(t_pathid package); // it holds code, which may be loaded
long packages_ismodified(symbol* name);       // by the user, since it was installed
long packages_containslesson(t_pathid package);
// Both answer 0, 1 when it happens at the next start, or -1 when nothing has changed.
long packages_removepackage(symbol* name);
long packages_unpack(const char* file, t_pathid path, long replace, long mark);
void packages_removepackage_infodict(symbol* name); // forgets it, and leaves its folder alone

// --- The packages' subfolders

// The package whose folders this one joins: itself, or the one that it extends.
symbol* packages_getlogicalname(symbol* name);
void packages_beginlogicalnames();
}

// For whoever has just installed packages: where those went that they have replaced and that their
// user had changed. Once; empty when there are none.
std::string packages_tellkept();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

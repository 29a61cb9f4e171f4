// Bundles: folders that hold a program or plug-in with its information and resources.
//
//     verse.zbo/Contents/Info.json         (or Info.plist, as XML)
//     verse.zbo/Contents/Resources/
//     verse.zbo/Contents/Linux/verse.so    (or Contents/MacOS/verse)
//
// Any thread. Paths are those of the operating system. A bundle's code is never unloaded: threads
// and objects may still use it.
#pragma once

#include "zub/base.h"

#include <string>

typedef struct _dictionary _dictionary;

struct bundle;

// Null when there is no such folder. The same folder always gives the same bundle; it is never
// freed.
bundle* bundle_get(const std::string& folder);
bundle* bundle_main();       // the program's; the folder of its executable when it is in no bundle
extern bundle* g_mainbundle; // where a test puts the program; null: where it is
// The bundle that holds a function's code. Of several around each other, Zub's own (BundleIsZub)
// when there is one, else the innermost.
bundle* GetCurrentlyExecutingBundleOfFunction(const void* address);
bundle* GetCurrentlyExecutingBundle();

std::string bundle_folder(bundle* b);
std::string bundle_resources(bundle* b);  // the folder of the executable for a program in no bundle
std::string bundle_executable(bundle* b); // empty when there is none
std::string bundle_frameworks(bundle* b); // Contents/Frameworks

_dictionary* bundle_info(bundle* b); // belongs to the bundle; empty when it has no information
std::string bundle_info_text(bundle* b, const char* key); // empty when there is none
std::string bundle_identifier(bundle* b);
bool BundleIsZub(bundle* b);

// Loads the code once, with symbols of its own. 0, or -1 with the reason.
long bundle_load(bundle* b, std::string* reason = nullptr);
void* bundle_function(bundle* b, const char* name); // null when there is none, or it isn't loaded

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Links by which pages send messages, in two schemes of our own: "zubmessage:note/60" goes out of
// the box that shows the page, "zub:preferences" to the program.
//
// Main thread.
#pragma once

#include "web/schemes.h"

struct outlet;

extern "C" {
// The path is what stands behind the colon, still escaped. Its parts, between slashes, become
// numbers and symbols.
void rudi_dozubmessage(outlet* outlet, const char* scheme, const char* path);
// A page of the reference, shown from a file, asks for a search: it is loaded again, and told the
// query and a file for the results.
void rudi_dorefwindowsearch(void* box, const char* pageurl, const char* path);
}

// What a box does with a link of its page.
void follow_page_link(void* box, outlet* outlet, const char* pageurl, const char* scheme,
                      const char* path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

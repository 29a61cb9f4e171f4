// The types of files: four characters in a number, the first one on top ('TEXT'). A file's suffix
// tells its type; where it doesn't, or several types share the suffix, the first bytes do.
//
// Main thread registers. Asking is for any thread.
#pragma once

#include "zub/sysfile.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct fileref fileref;

enum { FILEFORMAT_KEEP_SUFFIX = 1 }; // names keep it when suffixes are stripped: help files

typedef struct fileformat_entry {
    symbol* suffix; // with its dot
    uint32_t type;
    long flags;
    symbol* description; // the empty symbol when there is none
    int16_t ambiguous;   // another entry has the same suffix
} fileformat_entry;

// Whether the first bytes are those of the type. `count`: how many of them there are.
typedef long (*fileformat_sniffer)(sysfile* file, const uint8_t* bytes, long count,
                                   uint64_t filesize, const void* pattern);

void fileformat_init(void);
void fileformat_shutdown(void);

// Suffixes are compared without regard to case. `kind` is the file kind that it joins, or empty.
void fileformat_add(symbol* suffix, symbol* type, long flags, symbol* description, symbol* kind);
void fileformat_addmulti(symbol* suffix, symbol* type, long flags, symbol* description, long count,
                         symbol** kinds);
// One for each type: the first stays. `pattern` stays the caller's.
void fileformat_installsniffer(uint32_t type, fileformat_sniffer function, long length,
                               const void* pattern);
void* fileformat_definesniffer(void* receiver, symbol* selector, long argc, atom* argv);
void fileformat_printlist(void);

// --- By name. Suffixes have their dot and at most 63 characters.

void fileformat_suffix(const char* name, char* suffix);
void fileformat_divide(const char* name, char* suffix, char* base);
long fileformat_type(const char* name, uint32_t* type); // 1 when the name has a suffix
long fileformat_getflags(const char* name);
long fileformat_subok(const char* suffix); // 1 when names may go without it
uint32_t fileformat_suffixtotype(const char* suffix);
// The arrays have to hold every suffix of the type.
void fileformat_typetosuffix(uint32_t type, symbol** suffixes, long* count);
void fileformat_typetosuffix_description(uint32_t type, symbol** suffixes, symbol** descriptions,
                                         long* count);
void fileformat_typetofirstsuffix(uint32_t type, symbol** suffix);
long fileformat_suffixcouldmap(const char* name, uint32_t type); // 1 or 0
// The name's suffix when one of the types has it, else empty (or ".xml").
void fileformat_typesuffix(const char* name, char* suffix, const uint32_t* types, short count);
void fileformat_stripsuffix(char* name, const uint32_t* types, short count);
void fileformat_stripsuffixnosub(char* name, const uint32_t* types, short count, long stripall);

// --- By file. 1 when a type was found, else `type` stays as it is.

long fileformat_filetype(const char* name, short path, uint32_t* type, const uint32_t* types,
                         short count, long sniff);
long fileformat_filetype_foldertest(const char* name, short path, uint32_t* type,
                                    const uint32_t* types, short count, long sniff,
                                    long testfolders);
long fileformat_sniff(const char* name, short path, uint32_t* type, const uint32_t* types,
                      short count);
long fileformat_sniffdata(const void* data, uint64_t length, uint32_t* type, const uint32_t* types,
                          short count);
// `extension`, without a dot, is freed with sysmem_freeptr. Results may be null.
long fileformat_ispackage(fileref* ref, char** extension, uint32_t* type); // 1 or 0; framework only
long fileformat_ispkg(const char* name, short path, char* suffix, uint32_t* type); // framework only

// --- Types as symbols, without the blanks at the end, and lists of types

void fileformat_typetostring(uint32_t type, char* text); // 5 bytes
long fileformat_symtofiletype(symbol* name, uint32_t* type);
long fileformat_filetypetosym(uint32_t type, symbol** name);

enum {
    TYPELIST_PATCHERS = 1, // and documents that open like them
    TYPELIST_EXTERNALS = 2,
    TYPELIST_COLLECTIVES = 4,
    TYPELIST_DEVICES = 8,
    TYPELIST_SNAPSHOTS = 0x10,
    TYPELIST_CODE = 0x20,
    TYPELIST_SNIPPETS = 0x40,
};
enum { TYPELIST_MOST = 15 }; // types in a list
void typelist_make(uint32_t* types, long flags, short* count);
long typelist_included(uint32_t type, const uint32_t* types, short count); // 1 for an empty list

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

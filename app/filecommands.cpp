// Messages to the application, mostly lines of start-up files: types and kinds of files, fonts,
// where objects and their help are found, and the search path.
#include "app/commands.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/fontmap.h"
#include "patcher/boxes/objectbox.h"
#include "zub/atom.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <vector>

// Suffix and type, then flags, description and kinds.
static void zub_fileformat(void*, symbol*, long argc, atom* argv) {
    // Suffix and type must both be symbols. Anything else ends here without a word to the sender.
    if (argc < 2 || argv[0].type != ATYPE_SYM || argv[1].type != ATYPE_SYM)
        return;
    // Flags that aren't an integer count as 0, but they still take up the third place, so the
    // description stays fourth and the kinds start at the fifth.
    const long flags = argc > 2 && argv[2].type == ATYPE_LONG ? atom_getlong(argv + 2) : 0;
    symbol* const description = argc > 3 ? atom_getsym(argv + 3) : gensym("");
    std::vector<symbol*> kinds;
    // With the arguments .abc ABCD 0 "Some text" audio loop, argc is 6, and the atoms 4 and 5 give
    // the kinds audio and loop.
    for (long i = 4; i < argc; ++i)
        kinds.push_back(atom_getsym(argv + i));
    // Without a kind, one empty symbol stands in, so the count passed below is at least 1 and
    // data() points to a real element.
    if (kinds.empty())
        kinds.push_back(gensym(""));
    fileformat_addmulti(argv[0].value.as_sym, argv[1].value.as_sym, flags, description,
                        long(kinds.size()), kinds.data());
}

static void zub_dumpkinds(void*) {
    filekind_dump();
}

static void zub_dumppathcache(void*) {
    path_dumppathcache();
}

// The first parameter is the receiver of the message. The four symbols go on in the order in which
// the message has them.
static void zub_objectfile(void*, symbol* objectname, symbol* filename, symbol* helpname,
                           symbol* helptab) {
    nametab_add(objectname, filename, helpname, helptab);
}

// Whoever types the first word into an object box gets the others.
static void zub_definesubstitution(void*, symbol*, long argc, atom* argv) {
    // A word without a replacement defines nothing. For "t trigger b" argc is 3: t is the word,
    // and the 2 atoms from argv + 1 on are what it stands for.
    if (argc > 1 && argv->type == ATYPE_SYM)
        substitute_set(argv->value.as_sym, argc - 1, argv + 1);
}

// Stays in force until the next such message, as it only sets a global variable.
static void zub_testing_dialogsuppress(void*, long on) {
    g_zub_testing_dialogsuppress = on;
}

std::span<const command> file_commands() {
    // The cast to method hides each function's signature from the compiler, so the types in a row
    // must be kept in step with the parameters by hand. A row with ATYPE_GIMME needs a function
    // that takes selector, count and atoms; the others take one plain parameter for each type.
    // Functions without the wrapper on_mainthread are called directly.
    static const command rows[] = {
        {"dumppathcache", (method)on_mainthread<zub_dumppathcache>, {}},
        {"pathtest", (method)on_mainthread<zub_pathtest>, {ATYPE_DEFSYM, ATYPE_DEFLONG}},
        {"sendapppath", (method)zub_sendapppath, {ATYPE_SYM}},
        {"setsearchpath", (method)on_mainthread<zub_setsearchpath>, {ATYPE_GIMME}},
        {"setsearchpath_nonrecursive",
         (method)on_mainthread<zub_setsearchpath_nonrecursive>,
         {ATYPE_GIMME}},
        {"sethelppath", (method)on_mainthread<zub_sethelppath>, {ATYPE_DEFSYM}},
        {"setactionpath", (method)on_mainthread<zub_setactionpath>, {ATYPE_DEFSYM}},
        {"fileformat", (method)on_mainthread<zub_fileformat>, {ATYPE_GIMME}},
        {"definesniffer", (method)on_mainthread<fileformat_definesniffer>, {ATYPE_GIMME}},
        {"definekind", (method)on_mainthread<filekind_define>, {ATYPE_GIMME}},
        {"dumpkinds", (method)on_mainthread<zub_dumpkinds>, {}},
        {"fontmap", (method)on_mainthread<fontmap_add>, {ATYPE_SYM, ATYPE_SYM}},
        {"genericfontmap", (method)on_mainthread<fontmap_addgeneric>, {ATYPE_SYM, ATYPE_SYM}},
        {"savefontmap", (method)on_mainthread<fontmap_addsave>, {ATYPE_SYM, ATYPE_SYM}},
        {"genericsavefontmap",
         (method)on_mainthread<fontmap_addsavegeneric>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"objectfile",
         (method)on_mainthread<zub_objectfile>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFSYM, ATYPE_DEFSYM}},
        {"definesubstitution", (method)on_mainthread<zub_definesubstitution>, {ATYPE_GIMME}},
        {"classnamehelpcategory",
         (method)on_mainthread<nametab_defineclassnamehelpcategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"texthelpcategory",
         (method)on_mainthread<nametab_definetexthelpcategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"taghelpcategory",
         (method)on_mainthread<nametab_definetaghelpcategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"generalhelpcategory",
         (method)on_mainthread<nametab_definegeneralhelpcategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"categoryhelp",
         (method)on_mainthread<nametab_definehelpnameforcategory>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_SYM}},
        {"setdialogpath", (method)on_mainthread<fileutils_setdialogpath>, {ATYPE_SYM, ATYPE_SYM}},
        {"testing_dialogsuppress",
         (method)on_mainthread<zub_testing_dialogsuppress>,
         {ATYPE_DEFLONG}},
        {"recentfile",
         (method)on_mainthread<recent_recentfile>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFLONG}},
        {"recentproject",
         (method)on_mainthread<recent_recentfile>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_DEFLONG}},
    };
    // The rows are static, so the span stays valid after the return, and its length comes from the
    // array: a new row needs no count to be changed.
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

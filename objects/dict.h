// The dict box and the object that scripts get in its place: one record serves both.
#pragma once

#include "kernel/containers/dictobj.h"
#include "zub/dictionary.h"
#include "zub/filewatcher.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/zubstring.h"

#include <optional>
#include <vector>

// The same for all of a name. What people type is an edit of the patcher, which keeps it,
// as is what comes back by undo.
enum Told { TOLD_NOTHING, TOLD_BYHAND, TOLD_BYMESSAGES };

struct dictobj {
    object ob;
    outlet* out; // the dictionary; scripts' objects have no outlets
    outlet* values;
    outlet* keys;
    outlet* names;
    void* right; // inlet
    symbol* name;
    _dictionary* dictionary; // retained. Use a DictInUse
    void* editor;
    char embed;
    char quiet;
    char first;       // of its name: others that came with it have the contents from here
    bool held;        // by an edit, and the contents stay: see dictobj_holdshared
    bool opens;       // in a part that was read from its file again
    bool awaits;      // its contents, which an edit brings back once its patcher has begun
    bool leaves;      // with its patcher
    bool brought;     // by its file, under this name
    symbol* given;    // the name in its text; empty: none
    symbol* passed;   // the name in its file's settings, which isn't the last one that it had
    _string* text;    // the last answer to "stringify"
    symbol* filepath; // the last file, or null
    t_pathid folder;
    symbol* filename;
    bool replaced; // others of its name have read another one since
    symbol* typed; // the file that the box names, or null
    symbol* found; // that file as it was last read, written or passed over, or null
    t_pathid foundin;
    uint32_t foundsum; // what it held then: see objectfiles_sum. 0: nobody knows
    symbol* packed; // the last file, when it lies in a collective: it can't be written or watched
    filewatcher* watcher;

    qelem* changed;     // tells those who are attached to the box
    int32_t edited;     // what it tells is no part of opening a document
    int32_t editedhere; // through this object: SHAREDDATA_CHANGED or SHAREDDATA_EDITED
    int32_t ahead;      // of the file in `typed`: edited since that was read or written
    int32_t told;       // who has changed the contents since they came from files: see Told
    int32_t users;      // messages that use the dictionary right now
    _linklist* former;  // dictionaries that had to wait for them
};

// Keeps the dictionary locked, and there while another thread gives the box another name. Send
// nothing meanwhile.
class DictInUse {
public:
    explicit DictInUse(dictobj* owner);
    ~DictInUse();
    DictInUse(const DictInUse&) = delete;
    DictInUse& operator=(const DictInUse&) = delete;

    _dictionary* const root;

private:
    dictobj* const x;
};

// What boxes and scripts have in common. A "key" may be a path. Nothing here sends anything through
// outlets.
void* dictobj_new(symbol* classname, long argc, atom* argv);
void dictobj_free(dictobj* x);
extern "C" long dictobj_modify(dictobj* x, _dictionary* changed); // tells everybody; null: its own
// The same after somebody wrote into the dictionary of that name without any of them.
void dictobj_written(symbol* name, _dictionary* d);
std::vector<dictobj*> instances_of(symbol* name);
bool dictobj_isalone(dictobj* x);        // no other has its name
dictobj* dictobj_witheditor(dictobj* x); // of those with its name; or null
bool dictobj_isnamed(const dictobj* x);  // by somebody: unique names are used again
void dictobj_clone(dictobj* x, symbol* name);
void dictobj_clear(dictobj* x);
void dictobj_set(dictobj* x, symbol* selector, long argc, atom* argv);
void dictobj_append(dictobj* x, symbol* selector, long argc, atom* argv);
void dictobj_parse(dictobj* x, symbol* selector, long argc, atom* argv);
void dictobj_setparse(dictobj* x, symbol* selector, long argc, atom* argv);
void dictobj_remove(dictobj* x, symbol* key);
bool dictobj_contains(dictobj* x, symbol* key);
long dictobj_getsize(dictobj* x, atom* key, long* size); // 0 or -1
symbol* dictobj_gettype(dictobj* x, atom* key);          // null: there is none
_atomarray* dictobj_keys(dictobj* x, bool sorted);       // for the caller
_atomarray* dictobj_names(bool unique);                  // for the caller
void dictobj_replace(dictobj* x, _dictionary* contents); // copies them
void dictobj_settold(dictobj* x, int32_t told);          // for all of its name
void dictobj_type(dictobj* x, _dictionary* contents);    // the same for what people have typed
void dictobj_import(dictobj* x, symbol* selector, long argc, atom* argv);
void dictobj_export(dictobj* x, symbol* name);
void dictobj_readagain(dictobj* x);
void dictobj_writeagain(dictobj* x);
void dictobj_filechanged(dictobj* x, const char* name, short folder);
void dictobj_updatepath(dictobj* x);   // the file was moved
bool dictobj_isyaml(const char* file); // by its name
void dictobj_remember(dictobj* x, const char* name, t_pathid folder, bool watch);
// Whether that text names this file here, or another one. Neither when there is none.
std::optional<bool> dictobj_finds(dictobj* x, const symbol* given, const char* file,
                                  t_pathid folder);
// For all that have the name: `by` has read or written this file, which may be the one that they
// name. It may be gone by now.
void dictobj_isasfile(symbol* name, const char* file, t_pathid folder, const dictobj* by);
// Which isn't read. `sum`: what it held when the contents were last the same, or 0. Says when that
// has changed since.
void dictobj_goonwith(dictobj* x, const symbol* file, uint32_t sum);
// The file that the contents came from goes where they go: "writeagain" means that one.
void dictobj_appendfile(const dictobj* x, _dictionary* d);
void dictobj_takefile(dictobj* x, _dictionary* d);
void dictobj_pullcoll(dictobj* x, symbol* name);
void dictobj_pushcoll(dictobj* x, symbol* name);
void dictobj_takeprogress(dictobj* x, _dictionary* d);
void dictobj_taketold(dictobj* x, _dictionary* d);
void dictobj_appendcontents(void* x, _dictionary* d); // as a patcher keeps them
// What is being typed in the editor of the box, if it has one, goes to the dictionary for which it
// was typed. False when that is no JSON. Main thread, as the next one: the editor shows another
// dictionary now.
bool dictobj_taketyped(dictobj* x);
void dictobj_showcontents(dictobj* x);
void dictobj_takeedits(dictobj* x); // the file of the box goes on with what was edited through it

void dictobj_tellchange(dictobj* x);    // on the main thread, soon after one or more changes
void dictobj_tellchangenow(dictobj* x); // the same at once, for all that have its name
void dictobj_addnameattributes(zubclass* c);
void dictobj_addcontentsattribute(zubclass* c); // after them
void dictwrap_initclass();

extern zubclass* s_dictobj_class;
extern zubclass* s_dictwrap_class;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

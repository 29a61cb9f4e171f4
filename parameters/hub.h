// All parameters of a patcher and of those inside it: their names, their order, the numbers by
// which a host asks for them, and how they are saved, restored and automated.
//
// The hub belongs to the patcher that jpatcher_get_hubholder names: the top one, or that of a
// device. Parameters register in a table of names and then here. A host goes on reading the present
// data record while the next one is gathered.
//
// Main thread, but for values. What the scheduler's thread reads changes inside the region in which
// it runs its clocks.
#pragma once

#include "kernel/object/owned.h"
#include "parameters/record.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

// A value that is on its way between files, hosts and parameters.
using kept_atoms = Owned<_atomarray>;
using kept_values = std::unordered_map<symbol*, kept_atoms>; // by the names of parameters

struct param_record {
    std::vector<param_object*> parameters; // sorted by order, but for those that came last
    size_t sorted = 0;
    std::vector<param_object*> indexed; // by the host's number; null where one is gone
    std::vector<void*> remotes;         // the same
    std::vector<param_object*> files;
    long count = -1; // of the indexed ones; -1: never gathered, as the next two
    long remotecount = -1;
    long filecount = -1;
};

struct param_hub {
    object ob;
    struct hubdata* data;
};

struct changed_parameter {
    param_object* parameter;
    bool notify;
};

// How far a restore is.
enum : uint32_t { RESTORE_NONE, RESTORE_OPEN, RESTORE_APPLIES };

struct parameterbank;

struct hubdata {
    hubdata();
    ~hubdata();
    _jpatcher* owner = nullptr; // null once it is gone
    _hashtab* names = nullptr;  // the registry: from long name to parameter, which it owns
    symbol* registryname = nullptr;
    void* window = nullptr;                            // that shows the parameters, or null
    void* bankswindow = nullptr;                       // the same for their banks
    std::unique_ptr<std::vector<parameterbank>> banks; // see mapping/banks.h
    param_record records[2];
    param_record* current = nullptr;
    void* pluginterface = nullptr;
    void* plugdevice = nullptr;
    shared_number<uint32_t> restore = {RESTORE_NONE};
    std::mutex restorelock; // guards the next one: a host's thread adds values to it
    std::unique_ptr<kept_values> restoring; // while a restore is open
    std::unique_ptr<kept_values> applying;  // while it is applied
    char* blob = nullptr;                   // handed out last
    std::vector<char> savedblob;            // given while a restore was open
    double samplerate = 0;
    double sampleperiod = 0;       // milliseconds
    _dictionary* cached = nullptr; // what the file says of parameters that are still to come
    param_object* selected = nullptr;
    long orphans = 0; // parameters without an owner
    bool insetblob = false;
    uint32_t devicestate = 0;
    bool ownerfreed = false;
    bool highlanderqueued = false;
    bool visiblechanged = false;
    bool restoredonce = false;
    std::recursive_mutex lock; // guards the two lists of changes
    std::vector<changed_parameter> changes;
    std::vector<changed_parameter> working; // what a tick has taken, the last one first
    qelem* blobchanged = nullptr;
    qelem* valuechanged = nullptr;
    std::vector<const char*> enumnames, enumicons; // handed out last
};

// In the order in which they are restored.
const std::vector<param_object*>& param_hub_parameters(param_hub* hub);

inline bool is_restoring(const param_hub* hub) {
    return hub->data->restore != RESTORE_NONE;
}

// Any thread: what the parameter of that name gets when the open restore ends. False when none is
// open.
bool param_hub_keep_for_restore(param_hub* hub, symbol* name, kept_atoms value);
kept_atoms one_value(double x);
kept_atoms param_hub_takewaiting(param_object* p, _dictionary* d); // see hub_saving.cpp

// What a host reads when it has written a value: 40 bytes.
struct param_output {
    uint64_t hosttime;
    int64_t index;
    float value;
    int32_t padding;
    uint64_t zero[2];
};
static_assert(sizeof(param_output) == 40);

// What the followers of a parameter's automation get.
struct param_event {
    double time;
    int64_t index;
    float value;
    double ramptime;
    uint64_t extra;
};
static_assert(sizeof(param_event) == 40);

struct param_modification { // the data of "param_modify"
    param_object* parameter;
    symbol* name;
    void* attribute;
};

struct param_apiinfo {
    void* owner;
    symbol* longname;
    symbol* shortname;
    int32_t type;
    double min;
    double max;
};

extern "C" {
void param_hub_init();
param_hub* param_hub_new(void* patcher);
void param_hub_notify(param_hub* hub, symbol* name, symbol* message, void* sender, void* data);

// Parameters come and go, or tell of a change of their own.
void param_hub_add_parameter(param_hub* hub, param_object* p, param_object* predecessor);
void param_hub_nameless(param_hub* hub, param_object* p); // its name was taken away
void param_hub_forget(param_hub* hub, param_object* p);
void param_hub_heard(param_hub* hub, param_object* p, symbol* message, void* data);
void param_hub_modified(param_hub* hub, param_object* p, symbol* name, void* attribute);

void param_hub_gather(param_hub* hub, long keep);
void param_hub_swap_data(param_hub* hub);
void param_hub_gatherandswap(param_hub* hub);
void param_hub_gatherfirst(param_hub* hub); // unless something is gathered already
long param_hub_get_param_index(param_hub* hub, symbol* name);
void param_hub_getparamarray(param_hub* hub, long* count, param_object*** parameters);
long param_hub_param_sort_byorder(const param_object* a, const param_object* b);
void* param_hub_owner_get(param_hub* hub);
long param_hub_hasbogusparameters(param_hub* hub);
bool param_hub_hasnewparameters(param_hub* hub); // that have no number yet

long param_hub_is_in_Rondo(param_hub* hub);
long param_hub_is_in_kdev(param_hub* hub);
long param_hub_is_in_zub(param_hub* hub);

// What the patcher around one with a file of its own keeps of the parameters in that, for another
// box with the file. It is taken before they register. See pasting.cpp.
void param_hub_appendkept(param_hub* hub, void* patcher, _dictionary* d, long withvalues);
void param_hub_appendwaiting(param_hub* hub, void* box, _dictionary* d); // for those still to come
void param_hub_takekept(param_hub* hub, void* box, _dictionary* d);

// What controllers and keys set a parameter, for the box that is pasted in place of its owner.
void param_hub_appendmappings(param_hub* hub, void* owner, _dictionary* d);
void param_hub_takemappings(param_hub* hub, void* owner, _dictionary* d);

// Saving and restoring: see hub_saving.cpp.
void param_hub_addsavingmethods(zubclass* c);
_atomarray* param_hub_getcachedvalsforboxpath(param_hub* hub, symbol* path,
                                              _dictionary** overrides);
// The same for a box that lies in the patcher `inside`, whose steps may bring it back.
_atomarray* param_hub_cachedvals(param_hub* hub, symbol* path, _dictionary** overrides,
                                 _jpatcher* inside);
bool param_hub_expectsparameters(param_hub* hub); // false: neither finds anything
void param_hub_beginrestore(param_hub* hub);
void param_hub_endrestore(param_hub* hub);

// The host, and values: see hub_host.cpp.
void param_hub_addhostmethods(zubclass* c);
param_object* param_hub_atindex(param_hub* hub, long index); // or null
void param_hub_set_automation_value_imp(param_hub* hub, param_object* p, double value, double time,
                                        double now, double ramptime, uint64_t extra, long host);
void param_hub_update_values_for_param(param_hub* hub, param_object* p);
void param_hub_value_output(param_hub* hub, param_object* p); // the owner got a new value
void param_hub_schedule_param_change(param_hub* hub, param_object* p);
long param_hub_create_param_automation(param_hub* hub, param_object* p);
void param_hub_blobchanged(param_hub* hub, param_object* p);
void param_hub_blobchanged_qfn(param_hub* hub);
void param_hub_valuechanged_qfn(param_hub* hub);
void param_hub_gather_automation_state(param_hub* hub);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

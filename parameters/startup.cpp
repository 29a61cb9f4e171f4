// Start and end of the parameters, and the numbers by which plug-ins name their settings.
#include "kernel/codecs/parametersyms.h"
#include "kernel/upcalls.h"
#include "parameters/byname.h"
#include "parameters/classes.h"
#include "parameters/followers.h"
#include "parameters/hostcolors.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"

#include <iterator>

// Translates the numbers by which plug-ins name settings to symbols and back, and starts the
// parameter code once per process. Both lookups share this table, where a row's position is the
// setting's number, so rows must keep their places and a number without a setting holds -1.
// Startup runs the init calls in order, then puts entry points into g_upcalls for the kernel to
// call.
static const int s_codes[] = {
    PARAM_parameter_maxval,
    PARAM_parameter_type,
    PARAM_parameter_type_enable,
    PARAM_parameter_order,
    PARAM_parameter_longname,
    PARAM_parameter_shortname,
    PARAM_parameter_mmin,
    PARAM_parameter_mmax,
    PARAM_parameter_enum,
    PARAM_parameter_modmode,
    PARAM_parameter_modmin,
    PARAM_parameter_modmax,
    PARAM_parameter_initial_enable,
    PARAM_parameter_initial,
    PARAM_parameter_initial_editable,
    PARAM_parameter_unitstyle,
    PARAM_parameter_exponent,
    PARAM_parameter_steps,
    PARAM_parameter_speedlim,
    -1,
    PARAM_parameter_units,
    PARAM_parameter_info,
    PARAM_parameter_focus,
    PARAM_parameter_invisible,
    PARAM_parameter_automation_value,
    PARAM_parameter_automation_state,
    PARAM_parameter_modulation_value,
    PARAM_parameter_dirty,
    PARAM_parameter_assignment_text_midi,
    PARAM_parameter_assignment_text_key,
    PARAM_parameter_assignment_text_macro,
    PARAM_parameter_learning_mode,
    PARAM_parameter_fileref_path,
    PARAM_parameter_fileref_displaypath,
    PARAM_parameter_fileref_displayname,
    PARAM_devicestatechanged,
    PARAM_parameter_defer,
    PARAM_parameter_mapping_index,
    PARAM_parameter_noblobcache,
    PARAM_parameter_range,
};
// Ties the last row to PARAMETER_INFO_RANGE, so a dropped or extra row fails to compile. Two
// swapped rows would still pass.
static_assert(std::size(s_codes) == PARAMETER_INFO_RANGE + 1);

// Code 4 gives the symbol for the long name. Code 19 lands on the -1 row and gives ps_, as do
// negative codes, codes past the end and a symbol slot that is still null.
symbol* object_parameter_type2symbol(long code) {
    symbol* const name = code >= 0 && code < (long)std::size(s_codes) && s_codes[code] >= 0
                             ? s_param_syms[s_codes[code]]
                             : nullptr;
    return name ? name : ps_;
}

// Compares pointers, not text, and skips the -1 row so that it never indexes s_param_syms. A null
// or unlisted name gives -1.
long object_parameter_symbol2type(symbol* name) {
    for (long i = 0; name && i < (long)std::size(s_codes); ++i)
        if (s_codes[i] >= 0 && s_param_syms[s_codes[i]] == name)
            return i;
    return -1;
}

void parameter_init() {
    static bool started;
    // The flag is set before the work starts, so a nested call returns at once too. parameter_free
    // leaves it set.
    if (std::exchange(started, true))
        return;
    parameter_symbol_init();
    param_object_init();
    parameter_jsutils_init();
    attr_param_init();
    param_global_init();
    param_hub_init();
    param_datatimers_init();
    parameter_api_init();
    g_upcalls.class_parameter_init = [](zubclass* c) { class_parameter_init(c); };
    g_upcalls.object_parameter_alloc = object_parameter_alloc;
    g_upcalls.parameter_free = parameter_free;
    // Comes last, once the init calls have run and the upcalls are filled in.
    class_parameter_catchup();
}

void parameter_free() {
    param_global_free();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

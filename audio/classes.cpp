/*
 * Small helpers with which objects read float arguments that stand before any attributes, fill in
 * assistance text and answer with a single atom.
 */
#include "classes.h"

#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

double argument(long argc, atom* argv, long index, double standard) {
    return index < attr_args_offset((short)argc, argv) ? atom_getfloat(argv + index) : standard;
}

void give_assistance(char* text, const char* what) {
    strncpy_zero(text, what, 512);
}

long give_atom(long* count, atom** atoms, const atom& value) {
    // The caller's memory is reused only when both count and pointer are set.
    if (!*count || !*atoms)
        *atoms = (atom*)sysmem_newptr(sizeof(atom));
    if (!*atoms)
        return KERR_OUT_OF_MEMORY;
    *count = 1;
    **atoms = value;
    return KERR_NONE;
}

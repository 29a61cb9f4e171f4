/*
 * Drops errors: a report is neither stored nor shown, so clearing has nothing to remove.
 */
#include "patcher/obtrusiveerrors.h"

extern "C" {
void jpatcher_clearall_obtrusiveerrors(void*) {
}
void jpatcher_error_obtrusive_owner(void*, void*, const char*, void*, void*, const char*,
                                    const char*, symbol*) {
}
}

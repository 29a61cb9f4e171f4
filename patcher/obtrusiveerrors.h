// Errors that a patcher's window shows in a bar until somebody dismisses them. Main thread.
#pragma once

#include "zub/base.h"

extern "C" {
void jpatcher_clearall_obtrusiveerrors(void* patcher);
void jpatcher_error_obtrusive_owner(void* patcher, void* object, const char* text, void* owner,
                                    void* param, const char* linktext, const char* hyperlink,
                                    symbol* dontshowid); // all after the text may be null
}

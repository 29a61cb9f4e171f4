// Errors that must not disappear in the console: the window of a patcher shows them in a bar, one
// at a time, until somebody dismisses them. Main thread.
#pragma once

#include "zub/notice.h"

#include <vector>

struct _jpatcher;

extern "C" {
// Shows the text once in the window of the patcher, else of the nearest one around it. Without any
// window it is posted as an error of the object. The owner hears "errordismissed" with `param`.
void jpatcher_error_obtrusive_owner(void* patcher, void* object, const char* text, void* owner,
                                    void* param, const char* linktext, const char* hyperlink,
                                    symbol* dontshowid); // all after the text may be null
void jpatcher_error_obtrusive(void* patcher, void* object, const char* text, const char* linktext,
                              const char* hyperlink, symbol* dontshowid);
// Leaves the window where it is: somebody works in another one.
void jpatcher_notice(void* patcher, void* object, const char* text);
// The same, before all others: somebody may lose work who doesn't know it.
void jpatcher_warning(void* patcher, void* object, const char* text);
// Nothing was written where the user wanted a file. `code`: see system/diskfile.h.
void patcher_tellunsaved(void* patcher, const char* name, long code);
// It holds no longer: takes the text away again, unless somebody has dismissed it.
void jpatcher_withdraw(void* patcher, const char* text);

// The bar shows the first entry. Results may be null; what is missing, or has gone since, is null.
// -1 without such an entry.
long jpatcher_get_obtrusiveerror(void* patcher, long index, void** object, const char** text,
                                 void** owner, void** param, const char** linktext,
                                 const char** hyperlink, symbol** dontshowid);
void jpatcher_clear_obtrusiveerror(void* patcher, long index); // dismisses it
void jpatcher_clearall_obtrusiveerrors(void* patcher);
long jpatcher_match_obstrusive_cb(struct _dictionary* entry, const char* text);

// The link "zub:" sends a message to the application, "patcher:" sends one to the patcher.
void jpatcher_obtrusiveerror_linkclicked(void* patcher, const char* linktext, const char* target);
}

// The texts that name the object. When it was made anew, in this patcher, they name it again.
std::vector<symbol*> notices_about(void* object);
void notice_isabout(_jpatcher* patcher, const char* text, void* object);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Snippets: files with boxes to drop into a patcher.
#pragma once

#include "zub/jdrag.h"

extern "C" {
long jpatcher_wantsdrag_snippet(void* patcher, _jdrag* drag); // 1 when it may be dropped there
long jpatcher_snippet_drop(void* patcher, _jdrag* drag, long index, void* view, const char* file);
long jpatcher_wantsdrag_url(void* patcher, _jdrag* drag, long index, void* text);
}

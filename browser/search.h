// The file browser's search.
#pragma once

extern "C" {
// Runs a search text. The result receives "sqlresult", an array of dictionaries with "_filename",
// "_path" and others. -1 when nothing is found.
long unibrowser_search_dosearch(const char* text, struct _dictionary* result);
}

#include "browser/search/sources.h"

browser_sources g_browsersources = {
    [](void**, const char*) { return -1L; },
    [] { return -1L; },
    [](symbol*, symbol*) -> void* { return nullptr; },
};

// The search page of sidebars.
#pragma once

extern "C" {
void* sidebarsearch_create_and_make_view(); // or null
}

// The program's own windows around a patcher that nobody edits: settings, lists, the console. The
// object behind such a window owns the patcher's view and answers its commands. Main thread.
#pragma once

#include "zub/atom.h"
#include "zub/geometry.h"

#include <string>

// The patcher, locked and without a view. Null when it can't be made.
object* toolwindow_newpatcher(const _rect& place, const std::string& title, const char* toolbar);
// A view of it, for a page of the sidebar or with a window of its own, whose commands `owner`
// answers. Null when it can't be made.
object* toolwindow_newview(void* patcher, void* owner, bool forpage);

// Commands whose function is act(x).
template <class Window, void (*act)(Window*)>
void toolwindow_command(Window* x, symbol*, long, atom*, atom* result) {
    if (result)
        atom_setlong(result, 1);
    act(x);
}
void toolwindow_nothing(void* x); // the handler of commands that only show a state
long toolwindow_always(void* x, symbol* command);
void toolwindow_refreshcommands(void* patcher);

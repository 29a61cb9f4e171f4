// What boxes do that show pages, whatever the engine.
//
// Main thread.
#pragma once

struct symbol;

// In place of a page that isn't shown.
void paint_placeholder(void* box, void* view, symbol* url, symbol* title);

// The outermost view that a box's view lies in: pages show while it is locked. What stands in a
// sidebar isn't part of the patcher beside it.
void* outermost_view(void* view);

// The box's patcher and its first view get the title of the page. The prefix may be empty.
void name_patcher(void* box, symbol* title, symbol* prefix);

// The address of a file, which the user chooses when there is no name. Null when there is none, or
// when the box went meanwhile.
symbol* address_of_file(void* box, symbol* name);

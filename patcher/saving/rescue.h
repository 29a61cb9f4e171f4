// Patchers and texts with unsaved edits when the program has to end without asking for them: the
// display is lost, or somebody ends it from outside. Copies of them wait in a folder of the user's.
// Main thread.
#pragma once

extern "C" {
// How many were kept. Only once, and not at all when the user wants nothing recovered.
long rescue_edits();
// Posts where the copies are, as long as there are any.
void rescue_tell();
}

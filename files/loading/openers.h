// What opens files that documents come in, and belongs to the layers above. Main thread.
#pragma once

// Installs the package in an archive. Does nothing until packages start.
extern long (*g_open_package)(const char* name, short path);

// Brings the system up and down, in the order in which its parts need each other. Main thread.
#pragma once

extern "C" {
void zub_early_startup();
long zub_startup(); // not 0 when the application has to quit
void zub_shutdown();

// Gives the lower layers the functions of the application that they ask for. First of all.
void fill_upcalls();

// The object bound to "zub", which receives the messages to the application.
void zub_initclass();
}

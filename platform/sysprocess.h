// This program and others, as the desktop shows them.
#pragma once

extern "C" {
long sysprocess_getcurrentid();
long sysprocess_activate(long pid); // brings its front window forward; -1: it has none
}

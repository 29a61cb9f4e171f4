// What the program asks of an engine that this one doesn't have.
#include "patcher/startupclasses.h"
#include "web/cweb.h"

void zubcefbrowser_initclass() {
}

long zub_cef_shutdown(long) {
    return 0;
}

long cweb_getproxyurlfromfile(char*, long) {
    return -1;
}

void cweb_setproxyurltofile(const char*) {
}

void cweb_setremotedebuggingport(long) {
}

long cweb_getremotedebuggingport() {
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

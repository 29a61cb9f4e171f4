// What the rest of the program asks of the engine of web pages. There may be none.
#pragma once

extern "C" {
long cweb_getremotedebuggingport();
void cweb_setremotedebuggingport(long port);
long cweb_getproxyurlfromfile(char* url, long size); // 0 when there is one
void cweb_setproxyurltofile(const char* url);        // for the engine's next start; "": none
long zub_cef_shutdown(long force);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

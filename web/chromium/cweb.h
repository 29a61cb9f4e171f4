// The web view's engine.
#pragma once

extern "C" {
void cweb_initclass(const char* name); // of its box
long cweb_getremotedebuggingport();
void cweb_setremotedebuggingport(long port);
long cweb_getproxyurlfromfile(char* url, long size); // 0 when there is one
long zub_cef_shutdown(long force);
}

// The box "rudi", as far as its components need it. Each function may free the box.
//
// Main thread.
#pragma once

struct _rudi;

void rudi_titlecallback(_rudi* x, const char* title);
void rudi_historycallback(_rudi* x, const char* url);
void rudi_resourcecallback(_rudi* x, long started, long finished, long failed);
void rudi_errorcallback(_rudi* x, const char* text);
void rudi_failurecallback(_rudi* x, const char* what);
void rudi_zuburlcallback(_rudi* x, const char* scheme, const char* path, bool isRefused);
void rudi_keycallback(_rudi* x, long key, long modifiers);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

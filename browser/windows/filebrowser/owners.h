// The classes of all owners.
#pragma once

extern "C" {
void objects_categoryowner_initclass();
void audio_categoryowner_initclass();
void video_categoryowner_initclass();
void image_categoryowner_initclass();
void snippet_categoryowner_initclass();
void modules_categoryowner_initclass(); // of two packages
void collections_categoryowner_initclass();
void plugin_categoryowner_initclass();
void codefiles_categoryowner_initclass(); // for sounds and for pictures, as the next
void operators_categoryowner_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

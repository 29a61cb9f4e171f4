// Who is at the other end of a socket. Any thread.
#pragma once

// Whether a program of this user is. False when the system doesn't tell.
bool is_sameuser(int socket);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

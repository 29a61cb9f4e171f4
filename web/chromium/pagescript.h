// The half of the interface that lives in the pages.
#pragma once

namespace chromium {

// What a page calls once to take the way to us, and what we call there.
constexpr char page_binding[] = "zub_page_binding";
constexpr char page_receiver[] = "zub_page_receiver";

// What it tells of its own accord, beside the messages of pages.
constexpr char message_scheme[] = "zub_scheme"; // a link in one of the program's own schemes
constexpr char message_window[] = "zub_window"; // a link that was clicked to open one
constexpr char message_copy[] = "zub_copy";     // the text that was copied or cut
constexpr char message_title[] = "zub_title";   // of the main document
constexpr char message_cursor[] = "zub_cursor"; // the name of the cursor under the mouse
constexpr char message_key[] = "zub_key";       // the name of a key that nothing there used
constexpr char message_mark[] = "zub_mark";     // how much it has sent: answered by "zub_heard"

// Runs in every frame before its own scripts.
extern const char page_script[];

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

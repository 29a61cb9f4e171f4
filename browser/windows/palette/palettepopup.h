// The object palette: pictures of the objects that have a face, in categories. A click puts one
// into the middle of the patcher, and each can be dragged there.
//
// It is an object of the class "palettepopup". "open" with a view and the command of its button
// shows it there; without, "dblclick" opens a window. Main thread.
#pragma once

// Where pictures lie, in cells of 32 pixels.
struct palettelayout {
    int rows, columns;
    double width, height; // of the whole palette
};
// `icons`: in the category that is shown; `most`: in the largest one.
palettelayout palette_layout(int categories, int icons, int most);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

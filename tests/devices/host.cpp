// A program with a window in which devices run: grey, with a frame of its own around the place for
// them. It writes the number of its window, then does what each line asks: "move X Y", "size WIDTH
// HEIGHT", "hide", "show". It ends with its input, or when the window is closed.
#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>

#include <cstdio>
#include <poll.h>

static void obey(Display* server, Window window, const char* line) {
    int a = 0, b = 0;
    if (sscanf(line, "move %d %d", &a, &b) == 2)
        XMoveWindow(server, window, a, b);
    else if (sscanf(line, "size %d %d", &a, &b) == 2)
        XResizeWindow(server, window, (unsigned)a, (unsigned)b);
    else if (line[0] == 'h')
        XWithdrawWindow(server, window, DefaultScreen(server));
    else if (line[0] == 's')
        XMapWindow(server, window);
}

int main() {
    Display* const server = XOpenDisplay(nullptr);
    if (!server)
        return 1;
    const Window window =
        XCreateSimpleWindow(server, DefaultRootWindow(server), 100, 80, 600, 400, 0, 0, 0x8c8c8c);
    XSizeHints hints{};
    hints.flags = PPosition;
    XSetWMNormalHints(server, window, &hints);
    XStoreName(server, window, "Another program");
    XSelectInput(server, window, StructureNotifyMask | FocusChangeMask);
    Atom closing = XInternAtom(server, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(server, window, &closing, 1);
    XMapWindow(server, window);
    XSync(server, False);
    printf("%lu\n", window);
    fflush(stdout);

    char line[100];
    pollfd inputs[] = {{0, POLLIN, 0}, {ConnectionNumber(server), POLLIN, 0}};
    for (;;) {
        while (XPending(server)) {
            XEvent event;
            XNextEvent(server, &event);
            if (event.type == ClientMessage && (Atom)event.xclient.data.l[0] == closing)
                return 0;
        }
        poll(inputs, 2, -1);
        if (inputs[0].revents) {
            if (!fgets(line, sizeof line, stdin))
                return 0;
            obey(server, window, line);
            XFlush(server);
        }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

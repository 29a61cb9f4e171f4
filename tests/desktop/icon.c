// icon NAME...: says where GTK finds the icon of each name, as programs that show menus and files
// do.
#include <gtk/gtk.h>

int main(int count, char** names) {
    gtk_init(&count, &names);
    GtkIconTheme* const theme = gtk_icon_theme_get_default();
    for (int i = 1; i < count; ++i) {
        GtkIconInfo* const found = gtk_icon_theme_lookup_icon(theme, names[i], 48, 0);
        printf("%s\n", found ? gtk_icon_info_get_filename(found) : "none");
    }
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Menus that open anywhere on the screen. Showing one handles events until it is closed: the view,
// the box or the window that asked may be gone by then.
//
// Ids of items are positive. Colours, fonts and icons may be null, and are not needed any more once
// the function has returned.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct t_jpopupmenu t_jpopupmenu;

t_jpopupmenu* jpopupmenu_create(void);
void jpopupmenu_destroy(t_jpopupmenu* menu);
void jpopupmenu_clear(t_jpopupmenu* menu);

// --- Looks. A size of 0 is the usual one.

// Style 1: the system font, in the colours of the theme, as menus are from the start.
void jpopupmenu_setstandardstyle(t_jpopupmenu* menu, long style, long itemheight, double fontsize);
double jpopupmenu_standardstyle_fontheight(double fontsize); // of the letter M
void jpopupmenu_setcolors(t_jpopupmenu* menu, const _jrgba* text, const _jrgba* background,
                          const _jrgba* highlightedtext, const _jrgba* highlightedbackground);
void jpopupmenu_setheadercolor(t_jpopupmenu* menu, const _jrgba* color); // of headers added later
void jpopupmenu_setfont(t_jpopupmenu* menu, t_jfont* font);
void jpopupmenu_setfixedwidth(t_jpopupmenu* menu, long width);

// --- Items

void jpopupmenu_additem(t_jpopupmenu* menu, int id, const char* text, const _jrgba* color,
                        int checked, int disabled, t_jsurface* icon);
void jpopupmenu_additemwithshortcut(t_jpopupmenu* menu, int id, const char* text,
                                    const _jrgba* color, int checked, int disabled,
                                    t_jsurface* icon, const char* shortcut);
void jpopupmenu_addseparator(t_jpopupmenu* menu);
void jpopupmenu_addseperator(t_jpopupmenu* menu); // the same
void jpopupmenu_addheader(t_jpopupmenu* menu, const char* text);
// Takes a copy of the submenu, which stays the caller's.
void jpopupmenu_addsubmenu(t_jpopupmenu* menu, const char* text, t_jpopupmenu* submenu,
                           int disabled);

// The object draws the item, and says how large it is.
void jpopupmenu_addownerdrawitem(t_jpopupmenu* menu, int id, void* object);

// --- Showing. Each answers the id of the chosen item; 0 when there is none. `preselected` is the
// item that lies under the mouse at first; 0: none.

int jpopupmenu_popup(t_jpopupmenu* menu, _pt screen, int preselected);
int jpopupmenu_popup_belowrect(t_jpopupmenu* menu, _rect screen, int preselected);
int jpopupmenu_popup_centered(t_jpopupmenu* menu, _pt screen, int preselected);
int jpopupmenu_popup_leftofpt(t_jpopupmenu* menu, _pt screen, int preselected);
int jpopupmenu_popup_abovebox(t_jpopupmenu* menu, void* box, void* view, int preselected);
int jpopupmenu_popup_nearbox(t_jpopupmenu* menu, void* box, void* view, int preselected);
void jpopupmenu_closeall(void);

struct jpopupmenu_options;
void jpopupmenu_default_options(struct jpopupmenu_options* options);
int jpopupmenu_popup_nearbox_with_options(t_jpopupmenu* menu, void* box, void* view,
                                          int preselected,
                                          const struct jpopupmenu_options* options);

// One function for all menus: called when an item is highlighted, with its text and its id, and
// without a text when none is any more. The flags are 0. The component is the one under the mouse.
typedef void (*jpopupmenu_itemcallback)(void* data, const char* text, long id, long flag1,
                                        long flag2, long flag3, void* component);
void jpopupmenu_setitemcallback(jpopupmenu_itemcallback function, void* data); // null: no more

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

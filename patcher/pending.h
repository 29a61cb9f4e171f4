// What patchers ask of subsystems that are still to come, with neutral answers: one row each, type,
// function, arguments, answer. Whoever builds the function deletes its row and declares it in a
// header of its own. The answers are weak, so a row that is left over does no harm. Every row ends
// with a backslash, the last one too.
#pragma once

#include "objects/builtin.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "zub/debughooks.h"
#include "zub/desktop.h"
#include "zub/filedialog.h"
#include "zub/jgraphics.h"
#include "zub/menu.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/quit.h"

// Rows only pass pointers to `_dictionary`, so its name is enough here. Cords are different: the
// answers of jpatchline_addwiretap and jpatchline_removewiretap write fields of the line, so their
// bodies need the whole type.
struct _dictionary;

// A row's four parts reach X as four macro arguments, so the parameter list keeps its parentheses,
// and an answer with a comma needs its own, as in jpatchline_addwiretap. An empty last part goes
// with a function that returns nothing. Parameter names count, because an answer may use them:
// fontinfo_getsize hands `size` back as a double, so 12 gives 12.0. Remarks between rows have to
// be block comments: the backslashes join the lines before comments are taken out, and a line
// comment would swallow the rows after it.
#define PENDING_CALLS(X)                                                                           \
    /* The application, its windows and views are there: only tests run without them. */           \
    X(void*, interface_gettopwindow, (), nullptr)                                                  \
    X(void, jmenu_command_invalidate, (symbol * name, t_jmenu * menu, void* target), )             \
    X(long, jtoolbar_lookup_flags, (symbol * id, long* flags), 0)                                  \
    X(symbol*, jwind_nextuntitled, (), gensym("Untitled"))                                         \
    X(const char*, jwind_getuntitledprefix, (), "Untitled")                                        \
    X(long, jkeyboard_getcurrentmodifiers, (), 0)                                                  \
    X(t_jgraphics*, patcherview_get_jgraphics, (void* view), nullptr)                              \
    X(void, patcherview_getsaverect, (void* view, _rect* rect), )                                  \
    X(long, jbox_is_selected_in_view, (_jbox * box, void* view), 0)                                \
    X(_dictionary*, simpleprefs_dictionary, (), nullptr)                                           \
    X(symbol*, preferences_getdefaultfontname, (), gensym("Arial"))                                \
    X(double, preferences_getdefaultfontsize, (), 12)                                              \
    X(symbol*, preferences_getsystemfontname, (), gensym("Lato Regular"))                          \
    X(long, preferences_attr_gettemplate_enum,                                                     \
      (void* x, void* attribute, long* count, atom** atoms), -1)                                   \
    X(void*, preferences_define,                                                                   \
      (const char* name, const char* type, const char* label, const char* style,                   \
       const char* category, long attrflags, method getter, method setter, long flags),            \
      nullptr)                                                                                     \
    X(long, preferences_restore,                                                                   \
      (void* x, const char* name, symbol* key, t_pathid path, _dictionary** file,                  \
       _dictionary** values),                                                                      \
      -1)                                                                                          \
    X(void, preferences_savefile,                                                                  \
      (void* x, symbol* key, const char* name, t_pathid path, long flags), )                       \
    X(void, quittask_install, (method function, void* argument), )                                 \
    X(long, zubdebug_setformat, (const char* name, const char* format, ...), 0)                    \
    X(long, zubdebug_isenabled, (), 0)                                                             \
    /* Colours of the interface. */                                                                \
    X(long, jcolor_getcolor, (symbol * name, _jrgba * on, _jrgba * off), -1)                       \
    /* Windows. */                                                                                 \
    X(long, jclue_getmessage, (symbol * c, symbol * item, char** headline, char** text), 0)        \
    X(long, jdialog_showtext,                                                                      \
      (const char* message, const char* text, long flags, const char** typed), 0)                  \
    X(long, jdrag_itemcount, (void* drag), 0)                                                      \
    X(const char*, jdrag_getitemstring, (void* drag, long index, long quote, long escape), "")     \
    X(void, zubwindow_attach, (void* view), ) /* to the lines of the console */                    \
    X(void, zubwindow_detach, (void* view), )                                                      \
    /* Undo, and messages that are kept for later. */                                              \
    X(void, jpatchercontroller_notifyloadfinished, (void* controller), )                           \
    X(void, jpatchercontroller_undo_or_redo_to_position, (void* controller, double position), )    \
    X(void*, invocation_new, (void* x, symbol* selector, long count, atom* atoms), nullptr)        \
    X(void, class_addtransform,                                                                    \
      (zubclass * c, method transform, const char* name, const char* enabler, const char* label,   \
       symbol* kind), )                                                                            \
    X(void, jnewobj_addstandardtransforms, (zubclass * c), )                                       \
    X(void, jpatchercontroller_restoreundofromdictionary, (void* controller, _dictionary* undo), ) \
    X(void, jpatchercontroller_setdefaults, (void* controller, long count, atom* boxes), )         \
    /* What the user typed before. */                                                              \
    X(void, userhistory_add, (symbol * c, symbol * name, symbol * kind, void* data), )             \
    X(void, objectcollection_addtext,                                                              \
      (symbol * name_space, symbol * kind, symbol * collection, const char* text), )               \
    X(symbol*, class_getproperty, (zubclass * c, symbol * name), nullptr)                          \
    /* Files: loading, watching, dialogs. */                                                       \
    X(void*, filewatcherclient_new, (void* owner, long path, const char* name), nullptr)           \
    X(void, filewatcherclient_start, (void* client), )                                             \
    X(void, filewatcherclient_stop, (void* client), )                                              \
    X(void, filewatcherclient_notifyothers, (void* client), )                                      \
    X(void, jboxgroup_restorefromdictionary, (void* patcher, _dictionary* d), )                    \
    X(void, jboxgroup_attach_patcherview, (void* view), )                                          \
    X(void, jboxgroup_appendtodictionary, (void* patcher, _dictionary* d), )                       \
    X(void, parameter_map_fromdictionary_direct, (void* patcher, _dictionary* d, long flags), )    \
    X(void, parameter_map_appendtodictionary, (void* patcher, _dictionary* d), )                   \
    X(void, patcherview_update_jpatcher_toolbars_unpinned_last_save_attr, (void* view), )          \
    X(long, fontinfo_getnumber, (symbol * name), -1)                                               \
    X(double, fontinfo_getsize, (long size), (double)size)                                         \
    /* Snapshots. */                                                                               \
    X(void, jpatcher_init_snapshotlist, (void* patcher, _dictionary* d), )                         \
    X(void, jpatcher_free_snapshotlist, (void* patcher), )                                         \
    X(long, snapshotlist_initial_restore, (void* list), 0)                                         \
    X(void, snapshotlist_deleteallsnapshots, (void* list), )                                       \
    X(void, snapshotlist_devalidate_snapshot, (void* list), )                                      \
    /* Parameters. */                                                                              \
    X(void*, parameter_get_hub_for_patcher, (void* patcher, long create), nullptr)                 \
    X(long, class_parameter_register_default_color_flags,                                          \
      (zubclass * c, symbol * attribute, symbol * hostcolor, long flags), 0)                       \
    /* Projects, collectives and the workspace. */                                                 \
    X(void*, event_getproject, (void* data), nullptr)                                              \
    X(void, xpcoll_reference, (void* collective), )                                                \
    X(void, xpcoll_dereference, (void* collective), )                                              \
    X(void, xpcoll_unfreezedevice, (void* collective, void* patcher, void* project), )             \
    X(void*, zubworkspace_getglobal, (), nullptr)                                                  \
    X(long, zubworkspace_addclient, (void* workspace, void* patcher), 0)                           \
    X(void, zubworkspace_removeclient, (void* workspace, void* patcher), )                         \
    X(long, zubworkspace_getdata, (void* workspace, symbol* key, _dictionary** data), -1)          \
    X(void, zubworkspace_removedata, (void* workspace, symbol* key), )                             \
    /* Templates and defaults that the user chose. */                                              \
    X(void*, templates_loaddefault, (symbol * key), nullptr)                                       \
    X(void, templates_apply, (void* patcher, symbol* name), )                                      \
    /* Tabs, error bars, devices. */                                                               \
    X(void*, patchertabimpl_new, (void* patcher, long mode), nullptr)                              \
    X(void, patchertabimpl_setshowontab, (void* tab, long mode), )                                 \
    X(long, patchertabimpl_getshowontab, (void* tab), 0)                                           \
    X(void, patchertabimpl_addtab, (void* tab, void* host), )                                      \
    X(void, patchertabimpl_updatename, (void* tab), )                                              \
    X(void, jpatcher_set_showrootpatcherontab, (void* patcher, long on), )                         \
    X(void, jpatcher_clearall_obtrusiveerrors, (void* patcher), )                                  \
    X(long, jpatcher_error_obtrusive_owner,                                                        \
      (void* patcher, void* owner, const char* text, void* listener), 0)                           \
    X(long, jpatcher_is_in_rondo, (void* patcher), 0)                                              \
    X(long, jpatcher_is_in_zubtilde, (void* patcher), 0)                                           \
    /* Boxes by name and path. */                                                                  \
    X(symbol*, jbox_get_boxpath, (_jbox * box), gensym(""))                                        \
    /* Cords. */                                                                                   \
    X(long, jpatchline_wiggle, (_jpatchline * line, double milliseconds), 0)                       \
    X(void, jpatchline_cancelanimations, (_jpatchline * line), )                                   \
    X(void, jpatchline_endprobe, (_jpatchline * line), )                                           \
    X(void, jpatchline_addwiretap, (_jpatchline * line, long id, long flags),                      \
      (void)(line->wiretap_id = id, line->wiretap_flags = flags))                                  \
    X(void, jpatchline_removewiretap, (_jpatchline * line),                                        \
      (void)(line->wiretap_id = line->wiretap_flags = 0))                                          \
    X(void, jpatchlineanimator_start, (double milliseconds), )                                     \
    X(double, jpatchlineanimator_progress, (), 1) /* 1 while it rests */                           \
    /* Boxes. */                                                                                   \
    X(symbol*, fontinfo_getname, (long number), nullptr)                                           \
    /* Patchers shown inside boxes. */                                                             \
    X(void, jboxview_init, (), )                                                                   \
    X(void, jbox_append_boxview_attributes, (_jbox * box, _dictionary * d), )                      \
    X(void, jboxview_addmessages, (zubclass * c), )                                                \
    X(void*, jbox_get_jboxview, (_jbox * box), nullptr)                                            \
    X(long, jboxview_can_display_containingview, (_jbox * box), 0)                                 \
    X(long, jboxview_display_containingview, (_jbox * box), 0)                                     \
    X(void, jboxview_cachejboxviewattributes, (_jbox * box, _dictionary * d), )                    \
    X(void, jboxview_restorejboxviewattributes, (_jbox * box), )                                   \
    X(void, jboxview_notifybgcolor, (_jbox * box), )                                               \
    X(void, jboxview_updatescrollbars, (_jbox * box), )                                            \
    X(void, jboxview_hittest,                                                                      \
      (_jbox * box, void* view, int32_t* result, _jbox** subbox, int64_t* index, double x,         \
       double y), )                                                                                \
    /* Classes that start with the patcher's. */                                                   \
    X(void, filewatchermanager_initclass, (), )                                                    \
    X(void, filewatcherclient_initclass, (), )                                                     \
    X(void, patchertabimpl_initclass, (), )

#define X(type, function, arguments, answer) type function arguments;
extern "C" {
// Declared by hand and not by a row, so the table makes no weak body for it: a program that calls
// it links only with an ordinary definition. It also stays declared when rows are deleted.
long jpatchercontroller_topserialnumber(void* controller); // of the last edit
// Callers have to live with the neutral answers. Apart from the two wiretap rows, a weak body
// writes nothing, so output arguments keep what the caller put there: preferences_restore and
// zubworkspace_getdata answer -1 and don't touch their dictionaries, and jcolor_getcolor leaves
// both colours alone. Set such variables beforehand or test the result. Rows that return `void*`
// answer null, while jdrag_getitemstring and jbox_get_boxpath give an empty string and an empty
// symbol. Where an ordinary definition is linked, as for jpatcher_is_in_rondo in
// patcher/plugdevice.cpp, it replaces the weak answer and callers need no change.
PENDING_CALLS(X)
}
#undef X

// The classes of patchers, their views and windows, and of what stands in these, in the order in
// which start-up registers them: some need what others registered. Those that are SHOWN need
// windows, and are missing where there are none.
#pragma once

// Keeps one list of start-up functions and leaves it to each expansion what becomes of a name, so
// that declarations and calls can't drift apart. An expansion passes two macros that take one
// name: X gets what belongs to every start, SHOWN what needs windows. An empty SHOWN drops the
// latter and leaves the order of the rest as it is. Text comes out from top to bottom, so where an
// expansion makes calls, the order of lines is their order. Nothing stands between the entries:
// the macros must bring their own semicolons. A new entry goes behind what it needs.
#define PATCHER_CLASSES(X, SHOWN)                                                                  \
    X(mgraphics_initclass)                                                                         \
    X(style_initclass)                                                                             \
    X(jpatcher_initclass)                                                                          \
    X(jgraphics_init)                                                                              \
    SHOWN(patcherview_initjuce)                                                                    \
    SHOWN(patcherview_initclass)                                                                   \
    SHOWN(jwind_initclass)                                                                         \
    X(jpatchline_initclass)                                                                        \
    X(jpatchercontroller_initclass)                                                                \
    X(undomanager_initclass)                                                                       \
    SHOWN(jsoundfile_initclass)                                                                    \
    X(localize_init)                                                                               \
    X(jnewobj_initclass)                                                                           \
    X(textfield_initclass)                                                                         \
    X(jinlet_initclass)                                                                            \
    X(joutlet_initclass)                                                                           \
    X(clipboard_initclass)                                                                         \
    SHOWN(zubwindow_initclass)                                                                     \
    SHOWN(rudi_initclass)                                                                          \
    SHOWN(zubcefbrowser_initclass)                                                                 \
    SHOWN(jglbox_initclass)                                                                        \
    SHOWN(qd_initclass)                                                                            \
    X(jbpatcher_initclass)                                                                         \
    SHOWN(jpatcherholder_initclass)                                                                \
    SHOWN(jpopupholder_initclass)                                                                  \
    X(jgraphics_tester_initclass)                                                                  \
    SHOWN(jdatatest_initclass)                                                                     \
    X(indexmap_initclass)                                                                          \
    SHOWN(jdataview_initclass)                                                                     \
    SHOWN(jdatatree_initclass)                                                                     \
    SHOWN(jinspector_initclass)                                                                    \
    X(jdrag_initclass)                                                                             \
    SHOWN(wiretap_initclass)                                                                       \
    X(jbogus_initclass)                                                                            \
    SHOWN(unibrowser_initclass)                                                                    \
    SHOWN(unibrowser_search_initclass)                                                             \
    SHOWN(unibrowser_communicator_initclass)                                                       \
    SHOWN(refbarwindow_initclass)                                                                  \
    SHOWN(snapshotwindow_initclass)                                                                \
    SHOWN(jed_initclass)                                                                           \
    SHOWN(drawercontroller_initclass)                                                              \
    X(jpreset_initclass)                                                                           \
    SHOWN(boxlayer_initclass)                                                                      \
    SHOWN(rondowind_initclass)                                                                     \
    X(dependencylist_initclass)                                                                    \
    X(dependency_initclass)                                                                        \
    SHOWN(objdata_init)                                                                            \
    SHOWN(querykind_initclass)                                                                     \
    SHOWN(querylist_initclass)                                                                     \
    SHOWN(refbar_initclass)                                                                        \
    SHOWN(obc_initclass)                                                                           \
    X(parameter_map_init)                                                                          \
    SHOWN(parameter_map_window_initclass)                                                          \
    SHOWN(param_hub_window_init)                                                                   \
    SHOWN(param_banks_window_initclass)                                                            \
    SHOWN(projectview_initclass)                                                                   \
    SHOWN(jpluginwrapper_initclass)                                                                \
    SHOWN(jaudiowrapper_initclass)                                                                 \
    SHOWN(jipcwrapper_initclass)                                                                   \
    SHOWN(colorpanel_initclass)                                                                    \
    SHOWN(markup_initclass)                                                                        \
    SHOWN(dictionaryview_initclass)                                                                \
    SHOWN(helpover_initclass)                                                                      \
    SHOWN(draglist_initclass)                                                                      \
    SHOWN(toolbarmeterslider_initclass)                                                            \
    SHOWN(toolbarsearchbar_initclass)                                                              \
    SHOWN(toolbartitle_initclass)                                                                  \
    SHOWN(viewzoommenu_initclass)                                                                  \
    SHOWN(patcherbrowser_initclass)                                                                \
    SHOWN(toolbartransport_initclass)                                                              \
    SHOWN(toolbarcalendar_initclass)                                                               \
    SHOWN(browsermodel_initclass)                                                                  \
    SHOWN(results_initclass)                                                                       \
    SHOWN(browsercategories_initclass)                                                             \
    SHOWN(playcircle_initclass)                                                                    \
    SHOWN(photogrid2_initclass)                                                                    \
    SHOWN(colorwell_initclass)                                                                     \
    SHOWN(favoritesave_initclass)                                                                  \
    SHOWN(projectsave_initclass)                                                                   \
    SHOWN(svgcolor_initclass)                                                                      \
    SHOWN(palettepopup_initclass)                                                                  \
    X(collection_initclass)                                                                        \
    SHOWN(lesson_initclass)                                                                        \
    SHOWN(lessonwindow_initclass)                                                                  \
    SHOWN(lessonbrowser_initclass)                                                                 \
    SHOWN(closebutton_initclass)                                                                   \
    SHOWN(calendargrid_initclass)                                                                  \
    SHOWN(calendar_init)                                                                           \
    SHOWN(calendarstream_initclass)                                                                \
    SHOWN(coloreditor_initclass)                                                                   \
    SHOWN(colorpopup_initclass)                                                                    \
    SHOWN(objectsearch_initclass)                                                                  \
    X(objectcollection_initclass)                                                                  \
    SHOWN(caption_initclass)                                                                       \
    SHOWN(rectbar_initclass)                                                                       \
    SHOWN(toolbarautosavesnapshot_initclass)                                                       \
    SHOWN(toolbarsnapshotmenu_initclass)                                                           \
    SHOWN(toolbaraudiopower_initclass)                                                             \
    X(jpatcher_registerfileformats)                                                                \
    X(jboxgroup_initclass)                                                                         \
    SHOWN(tourguide_initclass)                                                                     \
    X(jmidifile_initclass)                                                                         \
    SHOWN(menubar_initclass)                                                                       \
    SHOWN(chooser_initclass)

// Turns a name into a declaration: X(style_initclass) becomes "void style_initclass();". What fits
// the list is any function of this type, and it needn't register a class:
// jpatcher_registerfileformats stands there as well. With no result, an entry can't report a
// failure to whoever calls it. X is undefined right behind its use, because others who expand the
// list want to define an X of their own, and a second definition with another body would clash
// with this one.
#define X(initclass) void initclass();
extern "C" {
// X serves for both parameters, so the functions for windows are declared even where none are
// shown; a declaration that nobody uses needs no definition. Passed without parentheses, the name
// X isn't expanded yet. That happens once the list is filled in and X(jwind_initclass) stands
// there. C linkage gives the linker the plain names. A definition in C++, like that of
// style_initclass, has to see a declaration with this linkage first, or it gets a name that these
// declarations don't mean.
PATCHER_CLASSES(X, X)
}
#undef X

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

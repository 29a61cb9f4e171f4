// The classes of patchers, their views and windows, and of what stands in these, in the order in
// which start-up registers them: some need what others registered.
#pragma once

#define PATCHER_CLASSES(X)                                                                         \
    X(mgraphics_initclass)                                                                         \
    X(style_initclass)                                                                             \
    X(jpatcher_initclass)                                                                          \
    X(jgraphics_init)                                                                              \
    X(patcherview_initjuce)                                                                        \
    X(patcherview_initclass)                                                                       \
    X(jwind_initclass)                                                                             \
    X(jpatchline_initclass)                                                                        \
    X(jpatchercontroller_initclass)                                                                \
    X(undomanager_initclass)                                                                       \
    X(jsoundfile_initclass)                                                                        \
    X(localize_init)                                                                               \
    X(jnewobj_initclass)                                                                           \
    X(textfield_initclass)                                                                         \
    X(jinlet_initclass)                                                                            \
    X(joutlet_initclass)                                                                           \
    X(clipboard_initclass)                                                                         \
    X(zubwindow_initclass)                                                                         \
    X(rudi_initclass)                                                                              \
    X(zubcefbrowser_initclass)                                                                     \
    X(jglbox_initclass)                                                                            \
    X(qd_initclass)                                                                                \
    X(jbpatcher_initclass)                                                                         \
    X(jpatcherholder_initclass)                                                                    \
    X(jpopupholder_initclass)                                                                      \
    X(jgraphics_tester_initclass)                                                                  \
    X(jdatatest_initclass)                                                                         \
    X(indexmap_initclass)                                                                          \
    X(jdataview_initclass)                                                                         \
    X(jdatatree_initclass)                                                                         \
    X(jinspector_initclass)                                                                        \
    X(jdrag_initclass)                                                                             \
    X(wiretap_initclass)                                                                           \
    X(jbogus_initclass)                                                                            \
    X(unibrowser_initclass)                                                                        \
    X(unibrowser_search_initclass)                                                                 \
    X(unibrowser_communicator_initclass)                                                           \
    X(refbarwindow_initclass)                                                                      \
    X(snapshotwindow_initclass)                                                                    \
    X(jed_initclass)                                                                               \
    X(drawercontroller_initclass)                                                                  \
    X(jpreset_initclass)                                                                           \
    X(boxlayer_initclass)                                                                          \
    X(rondowind_initclass)                                                                         \
    X(dependencylist_initclass)                                                                    \
    X(dependency_initclass)                                                                        \
    X(objdata_init)                                                                                \
    X(querykind_initclass)                                                                         \
    X(querylist_initclass)                                                                         \
    X(refbar_initclass)                                                                            \
    X(obc_initclass)                                                                               \
    X(parameter_map_init)                                                                          \
    X(parameter_map_window_initclass)                                                              \
    X(param_hub_window_init)                                                                       \
    X(param_banks_window_initclass)                                                                \
    X(projectview_initclass)                                                                       \
    X(jpluginwrapper_initclass)                                                                    \
    X(jaudiowrapper_initclass)                                                                     \
    X(jipcwrapper_initclass)                                                                       \
    X(colorpanel_initclass)                                                                        \
    X(markup_initclass)                                                                            \
    X(dictionaryview_initclass)                                                                    \
    X(helpover_initclass)                                                                          \
    X(draglist_initclass)                                                                          \
    X(toolbarmeterslider_initclass)                                                                \
    X(toolbarsearchbar_initclass)                                                                  \
    X(toolbartitle_initclass)                                                                      \
    X(viewzoommenu_initclass)                                                                      \
    X(patcherbrowser_initclass)                                                                    \
    X(toolbartransport_initclass)                                                                  \
    X(toolbarcalendar_initclass)                                                                   \
    X(browsermodel_initclass)                                                                      \
    X(results_initclass)                                                                           \
    X(browsercategories_initclass)                                                                 \
    X(playcircle_initclass)                                                                        \
    X(photogrid2_initclass)                                                                        \
    X(colorwell_initclass)                                                                         \
    X(favoritesave_initclass)                                                                      \
    X(projectsave_initclass)                                                                       \
    X(svgcolor_initclass)                                                                          \
    X(palettepopup_initclass)                                                                      \
    X(collection_initclass)                                                                        \
    X(lesson_initclass)                                                                            \
    X(lessonwindow_initclass)                                                                      \
    X(lessonbrowser_initclass)                                                                     \
    X(closebutton_initclass)                                                                       \
    X(calendargrid_initclass)                                                                      \
    X(calendar_init)                                                                               \
    X(calendarstream_initclass)                                                                    \
    X(coloreditor_initclass)                                                                       \
    X(colorpopup_initclass)                                                                        \
    X(objectsearch_initclass)                                                                      \
    X(objectcollection_initclass)                                                                  \
    X(caption_initclass)                                                                           \
    X(rectbar_initclass)                                                                           \
    X(toolbarautosavesnapshot_initclass)                                                           \
    X(toolbarsnapshotmenu_initclass)                                                               \
    X(toolbaraudiopower_initclass)                                                                 \
    X(jpatcher_registerfileformats)                                                                \
    X(jboxgroup_initclass)                                                                         \
    X(tourguide_initclass)                                                                         \
    X(jmidifile_initclass)                                                                         \
    X(chooser_initclass)

#define X(initclass) void initclass();
extern "C" {
PATCHER_CLASSES(X)
}
#undef X

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

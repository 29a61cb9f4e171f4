// Brings the patcher layer up: registers its classes, and puts its functions where the kernel asks
// for them.

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/defaults/defaults.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/debughooks.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/quit.h"
#include "zub/style.h"
#include "zub/typedmess.h"

// In this order: some need what others registered. A class whose subsystem is still missing is left
// out.
#define CLASSES(X)                                                                                 \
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
    X(cweb_initclass)                                                                              \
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

// One of them takes the name of its class; the others don't read it.
#define X(function)                                                                                \
    extern "C" __attribute__((weak)) void start_##function(const char*) __asm__(#function);
CLASSES(X)
#undef X

extern "C" void jpatcher_registerfileformats() {
    atom format[2];
    atom_setsym(format, ".json"_sym);
    atom_setsym(format + 1, "JSON"_sym);
    if (void* application = "zub"_sym->thing)
        object_method_typed(application, "fileformat"_sym, 2, format, nullptr);
}

static void fill_upcalls() {
    g_upcalls.jbox_get_object = jbox_get_object;
    g_upcalls.jbox_get_varname = [](void* box) {
        symbol* name = jbox_get_varname(box);
        return name ? name : ps_;
    };
    g_upcalls.jpatcher_get_toppatcher = [](void* x) -> void* { return jpatcher_get_toppatcher(x); };
    g_upcalls.jpatcher_get_firstview = [](void* x) -> void* { return jpatcher_get_firstview(x); };
    g_upcalls.jpatcher_get_outletsdisabled = jpatcher_get_outletsdisabled;
    g_upcalls.jpatcher_set_outletsdisabled = [](void* x, char disabled) {
        return (int)jpatcher_set_outletsdisabled(x, disabled);
    };
    g_upcalls.attribute_isstyleattr = attribute_isstyleattr;
    g_upcalls.class_buildprototype = class_buildprototype;
    g_upcalls.class_cloneprototype = class_cloneprototype;
    g_upcalls.dictionary_copyunique_defaults = dictionary_copyunique_defaults;
    g_upcalls.comlet_new = comlet_new;
}

void jpatcher_api_init() {
    static bool started;
    if (started)
        return;
    started = true;
    fill_upcalls();
#define X(function)                                                                                \
    if (start_##function)                                                                          \
        start_##function("rudi");
    CLASSES(X)
#undef X
}

// The class of patchers: its messages, in the order in which they are listed.

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/filewatching.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/snapshots/snapshot.h"
#include "patcher/views/patchertabs.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/debughooks.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/quit.h"
#include "zub/transforms.h"

#include <cstddef>

// Selector, function, argument types.
#define MESSAGES(X)                                                                                \
    X(assist, jpatcher_assist, ATYPE_CANT)                                                         \
    X(imbed, jpatcher_imbed, ATYPE_CANT)                                                           \
    X(allowmod, jpatcher_allowmod, ATYPE_CANT)                                                     \
    X(moveboxes, jpatcher_moveboxes, ATYPE_GIMME)                                                  \
    X(sizeboxes, jpatcher_sizeboxes, ATYPE_GIMME)                                                  \
    X(snaptogrid_notify, jpatcher_snaptogrid_notify, ATYPE_CANT)                                   \
    X(script, jpatcher_script, ATYPE_GIMME)                                                        \
    X(dirty, jpatcher_dirty, 0)                                                                    \
    X(clean, jpatcher_clean, 0)                                                                    \
    X(write, jpatcher_write, 0)                                                                    \
    X(writeas, jpatcher_writeas, 0)                                                                \
    X(dispose, jpatcher_dispose, 0)                                                                \
    X(patcher, jpatcher_patcher, ATYPE_GIMME)                                                      \
    X(p, jpatcher_patcher, ATYPE_GIMME)                                                            \
    X(frontcoll, jpatcher_frontcoll, ATYPE_CANT)                                                   \
    X(setcoll, jpatcher_setcoll, ATYPE_CANT)                                                       \
    X(wclose, jpatcher_wclose, 0)                                                                  \
    X(path, jpatcher_path, 0)                                                                      \
    X(fullscreen, jpatcher_fullscreen, ATYPE_LONG)                                                 \
    X(topmost, jpatcher_topmost, ATYPE_LONG)                                                       \
    X(savewindow, jpatcher_savewindow, ATYPE_CANT)                                                 \
    X(getnextloadbang, jpatcher_getnextloadbang, ATYPE_CANT)                                       \
    X(setnextloadbang, jpatcher_setnextloadbang, ATYPE_CANT)                                       \
    X(loadbang, jpatcher_loadbang, 0)                                                              \
    X(closebang, jpatcher_closebang, 0)                                                            \
    X(filename, jpatcher_filename, ATYPE_CANT)                                                     \
    X(brgb, jpatcher_brgb, ATYPE_GIMME)                                                            \
    X(brgba, jpatcher_brgba, ATYPE_GIMME)                                                          \
    X(setundoredopos, jpatcher_setundoredopos, ATYPE_FLOAT)                                        \
    X(newobject, jpatcher_newobject, ATYPE_GIMMEBACK)                                              \
    X(newpatchline, jpatcher_newpatchline, ATYPE_GIMMEBACK)                                        \
    X(connect, jpatcher_connect, ATYPE_GIMME)                                                      \
    X(disconnect, jpatcher_disconnect, ATYPE_GIMME)                                                \
    X(sendpatchline, jpatcher_sendpatchline, ATYPE_GIMME)                                          \
    X(remove, jpatcher_remove, ATYPE_GIMME)                                                        \
    X(replace, jpatcher_replace, ATYPE_GIMME)                                                      \
    X(deleteobj, jpatcher_deleteobj, ATYPE_CANT)                                                   \
    X(grabfocus, jpatcher_grabfocus, ATYPE_GIMME)                                                  \
    X(mousedoubleclick, jpatcher_mousedoubleclick, ATYPE_CANT)                                     \
    X(dblclick, jpatcher_dblclick, ATYPE_CANT)                                                     \
    X(editobject, jpatcher_editobject, ATYPE_CANT)                                                 \
    X(bringtofront, jpatcher_bringtofront, ATYPE_GIMME)                                            \
    X(sendtoback, jpatcher_sendtoback, ATYPE_GIMME)                                                \
    X(bringforward, jpatcher_bringforward, ATYPE_GIMME)                                            \
    X(sendbackward, jpatcher_sendbackward, ATYPE_GIMME)                                            \
    X(includebg, jpatcher_includebg, ATYPE_GIMME)                                                  \
    X(excludebg, jpatcher_excludebg, ATYPE_GIMME)                                                  \
    X(setclassnamespace, jpatcher_setclassnamespace, ATYPE_SYM)                                    \
    X(appendtodictionary, jpatcher_appendtodictionary, ATYPE_CANT)                                 \
    X(getzubworkspacedata, jpatcher_getzubworkspacedata, ATYPE_CANT)                               \
    X(restorefromzubworkspace, jpatcher_restoresession, ATYPE_CANT)                                \
    X(restorefromzubworkspace_initsubpatcher, jpatcher_restorefromzubworkspace_initsubpatcher,     \
      ATYPE_CANT)                                                                                  \
    X(notifyzubworkspacechange, jpatcher_notifyzubworkspacechange, ATYPE_CANT)                     \
    X(vis, jpatcher_vis, ATYPE_CANT)                                                               \
    X(ownervis, jpatcher_ownervis, ATYPE_CANT)                                                     \
    X(front, jpatcher_front, 0)                                                                    \
    X(frontnocheck, jpatcher_frontnocheck, 0)                                                      \
    X(select, jpatcher_select, 0)                                                                  \
    X(scale, jpatcher_scale, ATYPE_CANT)                                                           \
    X(scalefonts, jpatcher_scalefonts, ATYPE_FLOAT)                                                \
    X(button, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(toggle, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(slider, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(message, jpatcher_newinstance, ATYPE_GIMME)                                                  \
    X(newobj, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(newex, jpatcher_newinstance, ATYPE_GIMME)                                                    \
    X(comment, jpatcher_newinstance, ATYPE_GIMME)                                                  \
    X(number, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(flonum, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(inlet, jpatcher_newinstance, ATYPE_GIMME)                                                    \
    X(outlet, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(user, jpatcher_newinstance, ATYPE_GIMME)                                                     \
    X(bpatcher, jpatcher_newinstance, ATYPE_GIMME)                                                 \
    X(vpicture, jpatcher_newinstance, ATYPE_GIMME)                                                 \
    X(preset, jpatcher_newinstance, ATYPE_GIMME)                                                   \
    X(objectname, jpatcher_objectname, ATYPE_GIMME)                                                \
    X(window, jpatcher_window, ATYPE_GIMME)                                                        \
    X(hidden, jpatcher_hidden, ATYPE_GIMME)                                                        \
    X(fasten, jpatcher_fasten, ATYPE_GIMME)                                                        \
    X(pop, jpatcher_pop, ATYPE_DEFLONG)                                                            \
    X(lcolor, jpatcher_lcolor, ATYPE_LONG)                                                         \
    X(getlinecount, jpatcher_getlinecount, 0)                                                      \
    X(background, jpatcher_background, 0)                                                          \
    X(origin, jpatcher_origin, ATYPE_LONG, ATYPE_LONG)                                             \
    X(noclick, jpatcher_noclick, 0)                                                                \
    X(setbglock, jpatcher_setbglock, ATYPE_LONG)                                                   \
    X(error, jpatcher_error, ATYPE_GIMME)                                                          \
    X(errorwithlink, jpatcher_error_with_link, ATYPE_GIMME)                                        \
    X(view, jpatcher_view, ATYPE_GIMME)                                                            \
    X(dumpboxes, jpatcher_dumpboxes, 0)                                                            \
    X(iterate, jpatcher_iterate, ATYPE_CANT)                                                       \
    X(traverse, jpatcher_traverse, ATYPE_CANT)                                                     \
    X(traverseunique, jpatcher_traverseunique, ATYPE_CANT)                                         \
    X(traverseclear, jpatcher_traverseclear, ATYPE_CANT)                                           \
    X(getparent, jpatcher_getparent, ATYPE_CANT)                                                   \
    X(getvnewobj, jpatcher_getvnewobj, ATYPE_CANT)                                                 \
    X(getname, jpatcher_getname, ATYPE_CANT)                                                       \
    X(setname, jpatcher_setname, ATYPE_CANT)                                                       \
    X(settitle, jpatcher_settitle, ATYPE_CANT)                                                     \
    X(getcompiledflag, jpatcher_getcompiledflag, ATYPE_CANT)                                       \
    X(setcompiledflag, jpatcher_setcompiledflag, ATYPE_CANT)                                       \
    X(getdspchain, jpatcher_getdspchain, ATYPE_CANT)                                               \
    X(setdspchain, jpatcher_setdspchain, ATYPE_CANT)                                               \
    X(getfreed, jpatcher_getfreed, ATYPE_CANT)                                                     \
    X(getlocked, jpatcher_getlocked, ATYPE_CANT)                                                   \
    X(getvnewobjparent, jpatcher_getvnewobjparent, ATYPE_CANT)                                     \
    X(getassoc, jpatcher_getassoc, ATYPE_CANT)                                                     \
    X(setassoc, jpatcher_setassoc, ATYPE_CANT)                                                     \
    X(subpatcher, jpatcher_subpatcher, ATYPE_CANT)                                                 \
    X(extension, jpatcher_extension, ATYPE_CANT)                                                   \
    X(acceptsdrag, jpatcher_acceptsdrag, ATYPE_CANT)                                               \
    X(couldacceptdrag, jpatcher_couldacceptdrag, ATYPE_CANT)                                       \
    X(dragenter, jpatcher_dragenter, ATYPE_CANT)                                                   \
    X(dragmove, jpatcher_dragmove, ATYPE_CANT)                                                     \
    X(dragexit, jpatcher_dragexit, ATYPE_CANT)                                                     \
    X(dragdrop, jpatcher_dragdrop, ATYPE_CANT)                                                     \
    X(dragfail, jpatcher_dragfail, ATYPE_CANT)                                                     \
    X(insertdrag, jpatcher_insertdrag, ATYPE_CANT)                                                 \
    X(isindrop, jpatcher_isindrop, ATYPE_CANT)                                                     \
    X(notify, jpatcher_notify, ATYPE_CANT)                                                         \
    X(patchernotify, jpatcher_patchernotify, ATYPE_CANT)                                           \
    X(linefromobjects, jpatcher_linefromobjects, ATYPE_CANT)                                       \
    X(getboxnames, jpatcher_getboxnames, ATYPE_CANT)                                               \
    X(getnamedbox, jpatcher_getnamedbox, ATYPE_CANT)                                               \
    X(pupdate, jpatcher_pupdate, ATYPE_CANT)                                                       \
    X(filechanged, jpatcher_filechanged, ATYPE_CANT)                                               \
    X(setclass, jpatcher_setclass, ATYPE_CANT)                                                     \
    X(clearclass, jpatcher_clearclass, ATYPE_CANT)                                                 \
    X(addpvar, jpatcher_addpvar, ATYPE_CANT)                                                       \
    X(deletepvar, jpatcher_deletepvar, ATYPE_CANT)                                                 \
    X(makeview, jpatcher_makeview, ATYPE_CANT)                                                     \
    X(inspector_rect, jpatcher_inspector_rect, ATYPE_CANT)                                         \
    X(inspector_color, jpatcher_inspector_color, ATYPE_CANT)                                       \
    X(inspector_title, jpatcher_inspector_title, ATYPE_CANT)                                       \
    X(inspector_customize, jpatcher_inspector_customize, ATYPE_CANT)                               \
    X(inspector_fontattr, jpatcher_inspector_fontattr, ATYPE_CANT)                                 \
    X(inspector_toolbarid, jpatcher_inspector_toolbarid, ATYPE_CANT)                               \
    X(contextmenu, jpatcher_contextmenu, ATYPE_CANT)                                               \
    X(setrock, jpatcher_setrock, ATYPE_CANT)                                                       \
    X(find, jpatcher_find, ATYPE_CANT)                                                             \
    X(offset, jpatcher_offset, ATYPE_LONG, ATYPE_LONG)                                             \
    X(border, jpatcher_border, ATYPE_LONG)                                                         \
    X(openoriginal, jpatcher_openoriginal, ATYPE_CANT)                                             \
    X(openparent, jpatcher_openparent, ATYPE_CANT)                                                 \
    X(opentoppatcher, jpatcher_opentoppatcher, ATYPE_CANT)                                         \
    X(listfiles, jpatcher_listfiles, 0)                                                            \
    X(helpname, jpatcher_helpname, ATYPE_CANT)                                                     \
    X(getmenuclassname, jpatcher_getmenuclassname, ATYPE_CANT)                                     \
    X(getnthview, jpatcher_getnthview, 0)                                                          \
    X(selectbox, jpatcher_selectbox, ATYPE_GIMME)                                                  \
    X(embedproject, jpatcher_embedproject, ATYPE_CANT)                                             \
    X(drag_attr_dollarargs, jpatcher_drag_attr_dollarargs, ATYPE_CANT)                             \
    X(drag_attr_noargs, jpatcher_drag_attr_noargs, ATYPE_CANT)                                     \
    X(drag_attr_values, jpatcher_drag_attr_values, ATYPE_CANT)                                     \
    X(drag_attr_attrui, jpatcher_drag_attr_attrui, ATYPE_CANT)                                     \
    X(drag_message, jpatcher_drag_message, ATYPE_CANT)                                             \
    X(drag_patcher_abstraction, jpatcher_drag_patcher_abstraction, ATYPE_CANT)                     \
    X(drag_patcher_subpatcher, jpatcher_drag_patcher_subpatcher, ATYPE_CANT)                       \
    X(drag_patcher_insert, jpatcher_drag_patcher_insert, ATYPE_CANT)                               \
    X(drag_patcher_bpatcher, jpatcher_drag_patcher_bpatcher, ATYPE_CANT)                           \
    X(drag_patcher_open, jpatcher_drag_patcher_open, ATYPE_CANT)                                   \
    X(drag_object_new, jpatcher_drag_object_new, ATYPE_CANT)                                       \
    X(drag_prototype, jpatcher_drag_prototype, ATYPE_CANT)                                         \
    X(drag_snippet, jpatcher_drag_snippet, ATYPE_CANT)                                             \
    X(drag_clipping_patcher, jpatcher_drag_clipping_patcher, ATYPE_CANT)                           \
    X(drag_clipping_bpatcher, jpatcher_drag_clipping_bpatcher, ATYPE_CANT)                         \
    X(drag_clipping_open, jpatcher_drag_clipping_open, ATYPE_CANT)                                 \
    X(drag_eachkind, jpatcher_drag_eachkind, ATYPE_CANT)                                           \
    X(drag_file_message, jpatcher_drag_file_message, ATYPE_CANT)                                   \
    X(drag_image_fpic, jpatcher_drag_image_fpic, ATYPE_CANT)                                       \
    X(drag_image_embedded, jpatcher_drag_image_embedded, ATYPE_CANT)                               \
    X(drag_audiofile_sound, jpatcher_drag_audiofile_sound, ATYPE_CANT)                             \
    X(drag_movie_playlist, jpatcher_drag_movie_playlist, ATYPE_CANT)                               \
    X(drag_dict_playlist, jpatcher_drag_dict_playlist, ATYPE_CANT)                                 \
    X(drag_audiofile_sfplay, jpatcher_drag_audiofile_sfplay, ATYPE_CANT)                           \
    X(drag_audiofile_buffer, jpatcher_drag_audiofile_buffer, ATYPE_CANT)                           \
    X(drag_patcher_pfft, jpatcher_drag_patcher_pfft, ATYPE_CANT)                                   \
    X(drag_patcher_poly, jpatcher_drag_patcher_poly, ATYPE_CANT)                                   \
    X(drag_audioplugin_vst, jpatcher_drag_audioplugin_vst, ATYPE_CANT)                             \
    X(drag_movie_imovie, jpatcher_drag_movie_imovie, ATYPE_CANT)                                   \
    X(drag_movie_qtmovie, jpatcher_drag_movie_qtmovie, ATYPE_CANT)                                 \
    X(drag_javascript_jsui, jpatcher_drag_javascript_jsui, ATYPE_CANT)                             \
    X(drag_javascript_js, jpatcher_drag_javascript_js, ATYPE_CANT)                                 \
    X(drag_text_text, jpatcher_drag_text_text, ATYPE_CANT)                                         \
    X(drag_shader_shader, jpatcher_drag_shader_shader, ATYPE_CANT)                                 \
    X(drag_shader_slab, jpatcher_drag_shader_slab, ATYPE_CANT)                                     \
    X(drag_pass, jpatcher_drag_pass, ATYPE_CANT)                                                   \
    X(drag_model, jpatcher_drag_model, ATYPE_CANT)                                                 \
    X(drag_material, jpatcher_drag_material, ATYPE_CANT)                                           \
    X(drag_fexodsp, jpatcher_drag_fexodsp, ATYPE_CANT)                                             \
    X(drag_fexojit, jpatcher_drag_fexojit, ATYPE_CANT)                                             \
    X(drag_webpage_rudi, jpatcher_drag_webpage_rudi, ATYPE_CANT)                                   \
    X(drag_folder_umenu, jpatcher_drag_folder_umenu, ATYPE_CANT)                                   \
    X(drag_folder_folder, jpatcher_drag_folder_folder, ATYPE_CANT)                                 \
    X(drag_color_bg, jpatcher_drag_color_bg, ATYPE_CANT)                                           \
    X(drag_color_editingbg, jpatcher_drag_color_editingbg, ATYPE_CANT)                             \
    X(drag_url, jpatcher_drag_url, ATYPE_CANT)                                                     \
    X(drag_zubforrondo_kdev, jpatcher_drag_zubforrondo_kdev, ATYPE_CANT)                           \
    X(drag_zubforrondo, jpatcher_drag_zubforrondo, ATYPE_CANT)                                     \
    X(drag_patcher_dictionary, jpatcher_drag_patcher_dictionary, ATYPE_CANT)                       \
    X(savetohandle, jpatcher_savetohandle, ATYPE_CANT)                                             \
    X(saverondodevicetohandle, jpatcher_saverondodevicetohandle, ATYPE_CANT)                       \
    X(buildtohandle, jpatcher_buildtohandle, ATYPE_CANT)                                           \
    X(classupdate, jpatcher_classupdate, ATYPE_CANT)                                               \
    X(dependency, jpatcher_dependency, ATYPE_GIMME)                                                \
    X(updatedependencies, jpatcher_updatedependencies, 0)                                          \
    X(resolveconflicts, resolveconflicts_show, 0)                                                  \
    X(getdependencylist, jpatcher_getdependencylist, ATYPE_CANT)                                   \
    X(notifypreview, jpatcher_notifypreview, ATYPE_CANT)                                           \
    X(boxspan, jpatcher_boxspan, ATYPE_CANT)                                                       \
    X(gethub, jpatcher_gethub, ATYPE_CANT)                                                         \
    X(hittest, jpatcher_hittest, ATYPE_CANT)                                                       \
    X(baglines, jpatcher_baglines, ATYPE_CANT)                                                     \
    X(restorelines, jpatcher_restorelines, ATYPE_CANT)                                             \
    X(freelinesconnectedto, jpatcher_freelinesconnectedto, ATYPE_CANT)                             \
    X(updatepathids, jpatcher_updatepathids, ATYPE_CANT)                                           \
    X(makemixerpatcherowner, jpatcher_makemixerpatcherowner, ATYPE_CANT)                           \
    X(showproject, jpatcher_showproject, ATYPE_CANT)                                               \
    X(getproject, jpatcher_getproject, ATYPE_CANT)                                                 \
    X(getneighbors, jpatcher_getneighbors, ATYPE_CANT)                                             \
    X(signal_getcpuusage, jpatcher_signal_getcpuusage, ATYPE_CANT)                                 \
    X(findconnected, jpatcher_findconnected, ATYPE_CANT)                                           \
    X(getoverriddenprototype, jpatcher_getoverriddenprototype, ATYPE_CANT)                         \
    X(releaseresources, jpatcher_release_resources, ATYPE_CANT)                                    \
    X(getdontshowsubpatcher, jpatcher_get_dontshowsubpatcher, ATYPE_CANT)                          \
    X(setdontshowsubpatcher, jpatcher_set_dontshowsubpatcher, ATYPE_CANT)                          \
    X(candisplayview, jpatcher_candisplayview, ATYPE_CANT)                                         \
    X(getboxview, jpatcher_getboxview, ATYPE_CANT)                                                 \
    X(holdskdev, jpatcher_holdskdev, ATYPE_CANT)                                                   \
    X(getplugdevice, jpatcher_get_plugdevice, ATYPE_CANT)                                          \
    X(isinrondo, jpatcher_is_in_rondo, ATYPE_CANT)                                                 \
    X(isinzubtilde, jpatcher_is_in_zubtilde, ATYPE_CANT)                                           \
    X(getsnippetinfo, jpatcher_getsnippetinfo, ATYPE_CANT)                                         \
    X(startprogress, jpatcher_startprogress_forbox, ATYPE_CANT)                                    \
    X(stopprogress, jpatcher_stopprogress_forbox, ATYPE_CANT)                                      \
    X(excludetoolbaritem, jpatcher_excludetoolbaritem, ATYPE_CANT)                                 \
    X(includetoolbaritem, jpatcher_includetoolbaritem, ATYPE_CANT)                                 \
    X(lockdown, jpatcher_lockdown, 0)                                                              \
    X(pastefrompatcher, jpatcher_pastefrompatcher, ATYPE_CANT)                                     \
    X(backtodefault, jpatcher_backtodefault, ATYPE_DEFSYM)
// The rows that jpatcher_initclass adds once the two transforms are in place; a row moved to the
// table above would be added before them. The format is the same: the selector that callers send,
// the function that answers, then the argument types. The selector transfprm_subpatcher_enable is
// also written as a string in the second class_addtransform call, letter for letter, so the two
// must change together. Rows marked ATYPE_CANT are for calls from C code, whose arguments are not
// atoms: defineattributes takes an object and saveattributes a dictionary to write into.
#define MESSAGES_AFTER_TRANSFORMS(X)                                                               \
    X(transfprm_subpatcher_enable, jpatcher_transform_tosubpatcher_enable, ATYPE_CANT)             \
    X(defineattributes, jpatcher_defineattributes, ATYPE_CANT)                                     \
    X(saveattributes, jpatcher_saveattributes, ATYPE_CANT)                                         \
    X(newboxgroup, jpatcher_newboxgroup, ATYPE_GIMME)                                              \
    X(gettabpatcherbyname, jpatcher_gettabpatcherbyname, ATYPE_CANT)                               \
    X(gettabpatcherbyindex, jpatcher_gettabpatcherbyindex, ATYPE_CANT)                             \
    X(inletinfo, jpatcher_inletinfo, ATYPE_CANT)                                                   \
    X(preparetofree, jpatcher_preparetofree, ATYPE_CANT)

// Functions of many types: only their addresses matter here.
#define X(selector, function, ...) extern "C" void address_of_##selector() __asm__(#function);
// Turns each row into a declaration and an assembler name: the row for assist declares
// address_of_assist and ties it to the symbol jpatcher_assist. The alias is made from the
// selector, so button, toggle and slider get three aliases for the one function
// jpatcher_newinstance. The label is taken as it is written, so a function named in a row needs C
// linkage, as its mangled C++ name would not match. A misspelled function name still compiles here
// and shows up when the program is linked. Calling through an alias would pass no arguments,
// whatever the function expects.
MESSAGES(X)
MESSAGES_AFTER_TRANSFORMS(X)
#undef X

extern "C" {
// These two appear in neither table, so the macro makes no alias for them and they are declared by
// hand. As with the aliases, the empty parameter list says nothing about what the functions take:
// the names serve to hand over an address, cast to method, and should not be called from here.
// They stand inside extern "C" so that the linker looks for the plain names.
void jpatcher_transform_tobpatcher();
void jpatcher_transform_tosubpatcher();
}

// The second meaning of X turns the same row into an array element: the row for origin becomes
// {"origin", (method)address_of_origin, {ATYPE_LONG, ATYPE_LONG}}. The inner braces take however
// many types the row has, from the single 0 of dirty to the two of origin. The function's name is
// not used here, because the alias already leads to it, so this has to follow the declarations
// above. Nothing compares the types with the real parameters: the cast hides them, and a row that
// disagrees with its function compiles and passes wrong arguments at run time.
#define X(selector, function, ...) {#selector, (method)address_of_##selector, {__VA_ARGS__}},
// The elements stand in the order of the table, and class_addmessages is given the array as a
// whole. A new message therefore needs one row in the table and nothing here: both the declaration
// and the element come from it. The array has static storage, so its rows and their selector
// strings stay valid after jpatcher_initclass has returned.
static const messagerow s_messages[] = {MESSAGES(X)};
// A separate array, because the transforms have to be added between the two groups. It uses the
// same X as the array above, so both must be built before the #undef that follows.
static const messagerow s_messages_after_transforms[] = {MESSAGES_AFTER_TRANSFORMS(X)};
#undef X

// Builds the class of patchers from start to finish: constructor and size, attributes, messages,
// transforms, registration, and last the setup of what works beside it. The order carries meaning.
// Messages have to exist before one of them is given a label, the mark for undocumented methods
// has to be opened before the first message and closed after the last, and the class is registered
// and stored only when it is complete. Each call makes a new class and overwrites
// s_jpatcher_class, so this belongs in setup that runs once.
void jpatcher_initclass() {
    snapshot_initclass();
    // The size tells how many bytes each patcher gets, so code that shares _jpatcher has to be
    // compiled with the same definition of it; a field added in one place alone would shift the
    // others. ATYPE_GIMME hands jpatcher_new its arguments as a list of atoms of any length and
    // type, and the 0 ends the list of argument types. The constructor and destructor are cast to
    // method, so the compiler does not check their parameters against what the class will pass.
    zubclass* c = class_new("jpatcher", (method)jpatcher_new, (method)jpatcher_free,
                            sizeof(_jpatcher), nullptr, ATYPE_GIMME, 0);
    // Tells the class where in a patcher the obex pointer lies, counted in bytes from the start of
    // the struct. The offset is computed, so the field may move within _jpatcher without a change
    // here. offsetof is only guaranteed for standard-layout types, which is a reason to keep
    // virtual functions and the like out of that struct.
    class_obexoffset_set(c, offsetof(_jpatcher, obex));
    // Adds the attributes while no sticky mark is open. They go in before any message, and well
    // before class_register makes the class known to others.
    jpatcher_addattributes(c);

    // Holds the value of the mark made below. It has to be set to 1 before its address goes to
    // attribute_new_atoms, which is told to expect one atom; the 1 before the address is that
    // count, not the value.
    atom one;
    atom_setlong(&one, 1);
    // From here until class_sticky_clear, methods added to the class receive the attribute
    // undocumented with the value 1, which spares each row from setting it. The span covers both
    // message tables and the transforms between them. A message that should count as documented
    // has to be added outside the span, or have its own attribute changed afterwards. Moving this
    // call below class_addmessages would leave the first table unmarked.
    class_sticky(c, "sticky_method"_sym, "undocumented"_sym,
                 attribute_new_atoms("undocumented", "long"_sym, 0, 1, &one));
    // Adds the main table in its own order, so moving a row moves the message in the listing. It
    // has to run before the lookup of editobject below, which would otherwise find nothing, and
    // inside the sticky span, so that these messages get the mark.
    class_addmessages(c, s_messages);
    // Fetches the method object of a message that the table has just added and hangs a label on
    // it, so that people see Open instead of the selector editobject. The selector is repeated
    // here as text: if its row were renamed or dropped, the lookup would give null and the label
    // would be left out without any error. The label belongs to this class's method, not to
    // messages of the same name in other classes.
    if (void* open = class_getmethod_object(c, "editobject"_sym))
        object_addattr_parse(open, "label", "symbol"_sym, 0, "Open");
    // Offers to turn a patcher into a bpatcher. The function comes first, then the name under
    // which the transform is known, and after it the place for a message that tells whether the
    // transform is available. This one passes nullptr there, so it names no such message, unlike
    // the next. The readable text is what a person gets to see, so it can be reworded without
    // touching the name, which other code may use to ask for the transform.
    class_addtransform(c, (method)jpatcher_transform_tobpatcher, "transform_tobpatcher", nullptr,
                       "Patcher to Bpatcher", nullptr);
    // This transform does name an enabling message, the first row of the second table, answered by
    // jpatcher_transform_tosubpatcher_enable. The string has to equal that selector exactly,
    // including its spelling; correcting it on one side only would leave the transform pointing at
    // a message that the class does not have. The message is not yet part of the class when this
    // call runs, as its row is added just below, so the name cannot be resolved to a function at
    // this moment.
    class_addtransform(c, (method)jpatcher_transform_tosubpatcher, "transform_tosubpatcher",
                       "transfprm_subpatcher_enable", "Abstraction to Embedded Subpatcher",
                       nullptr);
    // Completes the messages, among them the enabling message that the call above has named.
    // Coming after the transforms keeps the listing in its order: first table, transforms, second
    // table. Joining both tables into one call would change that order. The sticky mark is still
    // open, so these methods are marked as undocumented too.
    class_addmessages(c, s_messages_after_transforms);
    // Closes the span opened by class_sticky, and has to name the same two symbols to end the same
    // mark. Without it, methods added to this class later on would be marked as undocumented as
    // well.
    class_sticky_clear(c, "sticky_method"_sym, "undocumented"_sym);

    // Makes the class findable by its name jpatcher. The namespace nobox is the one for classes
    // that are not made by typing their name into an object box, apart from the namespace box of
    // ordinary objects. Everything this function adds to the class is in place by now, so code
    // that looks it up does not meet a half-built one. New messages, attributes or transforms
    // should go above this line.
    class_register("nobox"_sym, c);
    // Stored only after registration, so code that reads the pointer does not get a class that is
    // still being built. It is also set ahead of the calls below, which can therefore count on it
    // if they need the class of patchers. Code that runs earlier, such as snapshot_initclass or
    // jpatcher_addattributes, cannot: it has to use the class it is given.
    s_jpatcher_class = c;
    // From here on nothing is added to c by this function. What remains is the setup of neighbours
    // of the patcher, such as the file watchers and the tabs, and it runs with the patcher class
    // already registered and stored.
    jpatcher_initids();
    jpatcher_classfactory_initclass();
    filewatchermanager_initclass();
    filewatcherclient_initclass();
    patchertabimpl_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

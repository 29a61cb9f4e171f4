# The second program: the same as the first, but pages are shown by WebKit. It shares all that stands
# in the first one's bundle, and its plug-ins.

add_program_library(libzub-webkit zub-webkit web/webkit)
add_executable(zub-webkit app/main.cpp)
target_link_libraries(zub-webkit libzub-webkit)
set(webkit_folder "${CMAKE_BINARY_DIR}/program-webkit")
set(webkit_bundle "${webkit_folder}/Zub 8.app/Contents")
set_target_properties(zub-webkit PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${webkit_bundle}/Linux")

# Pages are windows of a program of their own.
add_executable(webkitviewer web/webkit/viewer/main.cpp web/schemes.cpp)
target_include_directories(webkitviewer PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(webkitviewer PRIVATE PkgConfig::webkit)
set_target_properties(webkitviewer PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${webkit_bundle}/Resources")

set(executable zub-webkit)
configure_file(app/Info.json "${webkit_bundle}/Info.json" @ONLY)
file(MAKE_DIRECTORY "${webkit_bundle}/Resources")
foreach(shared externals mididrivers)
    file(CREATE_LINK ../program/${shared} ${webkit_folder}/${shared} SYMBOLIC)
endforeach()
foreach(shared Frameworks Resources/resources Resources/Examples
               Resources/relaunch Resources/pluginscanner)
    file(CREATE_LINK "${bundle}/${shared}" "${webkit_bundle}/${shared}" SYMBOLIC)
endforeach()
add_custom_target(program-webkit DEPENDS program zub-webkit webkitviewer)

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

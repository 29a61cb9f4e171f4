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
foreach(shared Frameworks Resources/relaunch Resources/pluginscanner)
    file(CREATE_LINK "${bundle}/${shared}" "${webkit_bundle}/${shared}" SYMBOLIC)
endforeach()

# What needs pages that talk with patchers is left out.
set(without resources/packages/Zub/lessons/page resources/packages/Zub/lessons/page.zublesson
            Examples/Stage/Pad.zubpat)
# Links a folder of SOURCES whole, or, when something in it is left out, what else is in there.
function(link_resources place sources)
    set(inside ${without})
    list(FILTER inside INCLUDE REGEX "^${place}/")
    set(link "${webkit_bundle}/Resources/${place}")
    file(REMOVE "${link}") # if it is one
    if(place IN_LIST without)
        return()
    elseif(NOT inside)
        file(CREATE_LINK "${bundle}/Resources/${place}" "${link}" SYMBOLIC)
        return()
    endif()
    file(MAKE_DIRECTORY "${link}")
    file(GLOB names RELATIVE "${sources}" CONFIGURE_DEPENDS "${sources}/*")
    foreach(name ${names})
        link_resources("${place}/${name}" "${sources}/${name}")
    endforeach()
endfunction()
link_resources(resources "${CMAKE_SOURCE_DIR}/resources")
file(REMOVE "${webkit_bundle}/Resources/Examples")
file(MAKE_DIRECTORY "${webkit_bundle}/Resources/Examples")
foreach(folder ${example_folders})
    get_filename_component(name ${folder} NAME)
    link_resources(Examples/${name} ${folder})
endforeach()
add_custom_target(program-webkit DEPENDS program zub-webkit webkitviewer)

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

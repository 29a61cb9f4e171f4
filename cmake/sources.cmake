# Sources are found by folder: a new file needs no list. A folder counts from its first source on.

set(base_folders kernel system files platform)
set(model_folders app/settings patcher graphics objects parameters packages)
set(upper_folders app view ui apibinding browser web juce-additions)
# In the folders of the lower layers these belong to the upper one: windows, and what plays and reads
# sound, which needs more of JUCE.
set(upper_sources_below "(^|/)windows/|(^|/)(files|objects)/audio/")

# The sources below FOLDERS (relative to the root, or to PREFIX), without main.cpp.
function(find_sources result prefix)
    set(patterns "")
    foreach(folder ${ARGN})
        list(APPEND patterns ${prefix}${folder}/*.cpp ${prefix}${folder}/*.c)
    endforeach()
    file(GLOB_RECURSE found RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS ${patterns})
    list(FILTER found EXCLUDE REGEX "(^|/)main\\.cpp$")
    set(${result} ${found} PARENT_SCOPE)
endfunction()

# The sources of a LAYER: base, model or upper.
function(find_layer result prefix layer)
    find_sources(base "${prefix}" ${base_folders})
    find_sources(model "${prefix}" ${model_folders})
    find_sources(upper "${prefix}" ${upper_folders})
    list(REMOVE_ITEM upper "" ${model}) # the folder of one may stand in one of the other
    foreach(lower base model)
        set(above ${${lower}})
        list(FILTER above INCLUDE REGEX "${upper_sources_below}")
        list(FILTER ${lower} EXCLUDE REGEX "${upper_sources_below}")
        list(APPEND upper ${above})
    endforeach()
    set(${result} ${${layer}} PARENT_SCOPE)
endfunction()

add_library(own_sources INTERFACE)
target_include_directories(own_sources INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)

# The lower layers: they need no window and no display.
pkg_check_modules(base_needs REQUIRED IMPORTED_TARGET
                  icu-uc icu-i18n openssl expat libpcre zlib libzip)
find_layer(base_sources "" base)
add_library(zub_base OBJECT ${base_sources})
target_link_libraries(zub_base PUBLIC own_sources juce_core juce_cryptography PkgConfig::base_needs fontconfig)
# Sends are so short that it matters where they lie: a message through ten objects took four times
# as long where these functions began in the middle of a line of the cache.
set_source_files_properties(kernel/messaging/sendalongcords.cpp PROPERTIES
                            COMPILE_OPTIONS -falign-functions=64)

# Patchers, what they measure and draw with, and the built-in objects, above the lower layers. No
# display is needed here either.
find_layer(model_sources "" model)
add_library(zub_model OBJECT ${model_sources})
target_link_libraries(zub_model PUBLIC own_sources juce_core juce_events juce_graphics juce_audio_basics)

# All above them but main and what shows web pages, for both programs.
find_layer(upper_sources "" upper)
list(FILTER upper_sources EXCLUDE REGEX "^apibinding/framework/|^web/(chromium|webkit)/")
add_library(libzub OBJECT ${upper_sources})
target_compile_definitions(libzub PRIVATE libzub_EXPORTS) # as for the libraries that take it in
pkg_check_modules(mp3 REQUIRED IMPORTED_TARGET libmpg123)
target_link_libraries(libzub PUBLIC zub_model zub_base ${juce_libraries} PkgConfig::mp3)
# Most sources above the patchers need the framework's windows, which take longer to read than to use.
function(precompile_windows target)
    target_precompile_headers(${target} PRIVATE <juce_gui_basics/juce_gui_basics.h>)
    # The compiler's cache takes this sum for the header, whose bytes differ each time it is made.
    target_compile_options(${target} BEFORE PRIVATE -fpch-preprocess)
    file(CONFIGURE OUTPUT CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum CONTENT "${juce_headers}\n")
endfunction()
precompile_windows(libzub)
set_source_files_properties(ui/dialogs/about.cpp app/ZubApplication.cpp PROPERTIES
                            COMPILE_DEFINITIONS ZUB_VERSION="${PROJECT_VERSION}")

# The library of a program: everything but its main. It shows web pages with the sources of FOLDER.
function(add_program_library target name folder)
    find_sources(sources "" ${folder})
    list(FILTER sources EXCLUDE REGEX "^web/chromium/display/") # cmake/wayland.cmake
    add_library(${target} SHARED ${sources})
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${name} DEFINE_SYMBOL libzub_EXPORTS)
    target_link_libraries(${target} PUBLIC libzub zub_model zub_base ${juce_libraries})
    target_precompile_headers(${target} REUSE_FROM libzub)
    target_compile_options(${target} BEFORE PRIVATE -fpch-preprocess)
    target_link_options(${target} PRIVATE -Wl,-Bsymbolic-functions) # calls inside it are direct
    if(NOT ZUB_SANITIZE)
        target_link_options(${target} PRIVATE -Wl,--no-undefined) # or a missing function ends the program later
    endif()
endfunction()
add_program_library(libzub-chromium zub web/chromium)
target_link_libraries(libzub-chromium PRIVATE engine_display)

add_executable(zub app/main.cpp)
target_link_libraries(zub libzub-chromium)
# In a bundle, which stands in a folder of its own: that folder and all below it are searched.
set(bundle "${CMAKE_BINARY_DIR}/program/Zub 8.app/Contents")
set_target_properties(zub PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${bundle}/Linux")
set(executable zub)
configure_file(app/Info.json "${bundle}/Info.json" @ONLY)
# The data files that it ships, in the folder that the program calls its support folder, and the
# examples beside it. Those that lie in no folder of a topic stay here.
set(example_folders Hands Melody Rhythm Sound Stage)
list(TRANSFORM example_folders PREPEND ${CMAKE_SOURCE_DIR}/examples/)
list(TRANSFORM example_folders APPEND /* OUTPUT_VARIABLE example_patterns)
file(GLOB_RECURSE resource_files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/* ${example_patterns})
set(examples_copied "${bundle}/Resources/Examples")
set(resources_copied ${CMAKE_BINARY_DIR}/resources.stamp)
add_custom_command(OUTPUT ${resources_copied} DEPENDS ${resource_files}
    COMMAND ${CMAKE_COMMAND} -E rm -rf "${bundle}/Resources/resources"
    COMMAND ${CMAKE_COMMAND} -E copy_directory
            ${CMAKE_SOURCE_DIR}/resources "${bundle}/Resources/resources"
    COMMAND ${CMAKE_COMMAND} -E rm -rf "${examples_copied}"
    COMMAND ${CMAKE_COMMAND} -E make_directory "${examples_copied}"
    COMMAND cp -r ${example_folders} "${examples_copied}"
    COMMAND ${CMAKE_COMMAND} -E touch ${resources_copied} VERBATIM)
add_custom_target(resources DEPENDS ${resources_copied})
add_dependencies(zub resources)
# Opens the program again after it has quit.
add_executable(relaunch app/relaunch/main.cpp)
set_target_properties(relaunch PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${bundle}/Resources")
# Looks into audio plug-ins, which may crash.
add_executable(pluginscanner app/pluginscanner/main.cpp)
target_link_libraries(pluginscanner libzub-chromium)
set_target_properties(pluginscanner PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${bundle}/Resources")
add_custom_target(program DEPENDS zub relaunch pluginscanner)

pkg_check_modules(webkit IMPORTED_TARGET webkit2gtk-4.1 gtk+-x11-3.0 x11 xext)
if(webkit_FOUND)
    include(cmake/webkit.cmake)
endif()

# Plug-in bundles, beside the program's, where it finds them: each folder below externals/ is one
# shared object, which sees only include/. The program tries all in the drivers' folder as drivers.
set(midi_drivers coremidi)
file(GLOB externals CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/externals/*)
foreach(folder ${externals})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.c ${folder}/*.cpp)
    if(sources)
        get_filename_component(name ${folder} NAME)
        add_library(external_${name} MODULE ${sources})
        target_include_directories(external_${name} PRIVATE ${CMAKE_SOURCE_DIR}/include)
        target_compile_options(external_${name} PRIVATE
                               $<$<COMPILE_LANGUAGE:C>:-Werror=implicit-function-declaration>)
        set(place externals)
        if(name IN_LIST midi_drivers)
            set(place mididrivers)
        endif()
        set_target_properties(external_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name} PLACE ${place}
                              LIBRARY_OUTPUT_DIRECTORY
                              "${CMAKE_BINARY_DIR}/program/${place}/${name}.zbo/Contents/Linux")
        # Says that it ships with this version of the program.
        configure_file(externals/Info.json
                       "${CMAKE_BINARY_DIR}/program/${place}/${name}.zbo/Contents/Info.json" @ONLY)
        add_dependencies(program external_${name})
    endif()
endforeach()

# The audio engine, a bundle in the program's own, which sees only include/, too.
find_sources(engine_sources "" audio)
add_library(audioengine MODULE ${engine_sources})
target_include_directories(audioengine PRIVATE ${CMAKE_SOURCE_DIR}/include)
target_compile_options(audioengine PRIVATE -O3 -fvisibility=hidden)
set_target_properties(audioengine PROPERTIES PREFIX "" OUTPUT_NAME ZubAudioAPI LIBRARY_OUTPUT_DIRECTORY
                      "${bundle}/Frameworks/ZubAudioAPI.framework/Contents/Linux")
add_dependencies(program audioengine)

include(cmake/apibinding.cmake)

if(TARGET external_zuburl)
    pkg_check_modules(curl REQUIRED IMPORTED_TARGET libcurl)
    target_link_libraries(external_zuburl PRIVATE PkgConfig::curl)
endif()
if(TARGET external_coremidi)
    pkg_check_modules(alsa REQUIRED IMPORTED_TARGET alsa)
    target_link_libraries(external_coremidi PRIVATE PkgConfig::alsa)
endif()
if(TARGET external_sqlite)
    pkg_check_modules(sqlite REQUIRED IMPORTED_TARGET sqlite3)
    target_link_libraries(external_sqlite PRIVATE PkgConfig::sqlite)
endif()
if(TARGET external_yaml)
    pkg_check_modules(yaml REQUIRED IMPORTED_TARGET yaml-0.1)
    target_link_libraries(external_yaml PRIVATE PkgConfig::yaml)
endif()

include(cmake/install.cmake)

# Whoever only runs the program needs no packages for these.
find_package(GTest QUIET)
find_package(benchmark QUIET)
if(GTest_FOUND AND benchmark_FOUND AND webkit_FOUND)
    include(cmake/tests.cmake)
endif()

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

# JUCE: Debian's module sources, copied into the build folder, patched, compiled once.
# Every module is an object library: name them all where a program or libzub is linked, for only what
# links an object library directly gets its objects.

set(juce_source /usr/share/juce/modules)
set(juce_modules ${CMAKE_BINARY_DIR}/juce/modules)
if(NOT EXISTS ${juce_source}/juce_core/juce_core.h)
    message(FATAL_ERROR "JUCE is missing: install juce-modules-source, or call ./test, which does")
endif()

# The patched copy changes only where its contents do, so that a new patch rebuilds little.
file(GLOB juce_patches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/juce-additions/patches/*.patch)
list(SORT juce_patches)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${juce_patches})
file(READ ${juce_source}/juce_core/juce_core.h juce_state)
foreach(patch ${juce_patches})
    file(SHA256 ${patch} hash)
    string(APPEND juce_state ${hash})
endforeach()
string(SHA256 juce_state "${juce_state}")
set(juce_stamp ${CMAKE_BINARY_DIR}/juce/stamp)
set(juce_built "")
if(EXISTS ${juce_stamp})
    file(READ ${juce_stamp} juce_built)
endif()
if(NOT juce_built STREQUAL juce_state)
    set(fresh ${CMAKE_BINARY_DIR}/juce/fresh)
    file(REMOVE_RECURSE ${fresh})
    file(COPY ${juce_source} DESTINATION ${fresh})
    foreach(patch ${juce_patches})
        execute_process(COMMAND patch --quiet --no-backup-if-mismatch -p1 -i ${patch}
                        WORKING_DIRECTORY ${fresh} RESULT_VARIABLE failed)
        if(failed)
            message(FATAL_ERROR "${patch} doesn't apply to JUCE")
        endif()
    endforeach()
    file(GLOB_RECURSE files RELATIVE ${fresh}/modules ${fresh}/modules/*)
    foreach(file ${files})
        get_filename_component(folder ${juce_modules}/${file} DIRECTORY)
        file(MAKE_DIRECTORY ${folder})
        file(COPY_FILE ${fresh}/modules/${file} ${juce_modules}/${file} ONLY_IF_DIFFERENT)
    endforeach()
    file(REMOVE_RECURSE ${fresh})
    file(WRITE ${juce_stamp} ${juce_state})
endif()

# What others see of JUCE: patches of its sources leave it as it is.
set(juce_headers "")
foreach(module juce_core juce_events juce_data_structures juce_graphics juce_gui_basics)
    file(GLOB_RECURSE files ${juce_modules}/${module}/*.h)
    list(FILTER files EXCLUDE REGEX "/native/")
    list(SORT files)
    foreach(file ${files})
        file(SHA256 ${file} hash)
        string(APPEND juce_headers ${hash})
    endforeach()
endforeach()
string(SHA256 juce_headers "${juce_headers}")

# What everybody who includes a JUCE header must agree on.
add_library(juce_settings INTERFACE)
target_include_directories(juce_settings SYSTEM INTERFACE ${juce_modules})
target_compile_definitions(juce_settings INTERFACE
    JUCE_GLOBAL_MODULE_SETTINGS_INCLUDED=1
    JUCE_STANDALONE_APPLICATION=1
    JUCE_MODAL_LOOPS_PERMITTED=1 # dialogs and menus answer at once
    JUCE_DISPLAY_SPLASH_SCREEN=0
    JUCE_REPORT_APP_USAGE=0
    JUCE_WEB_BROWSER=0
    JUCE_INCLUDE_ZLIB_CODE=0 # Debian's copy holds none of the libraries
    JUCE_INCLUDE_PNGLIB_CODE=0
    JUCE_INCLUDE_JPEGLIB_CODE=0
    JUCE_INCLUDE_FLAC_CODE=0
    JUCE_INCLUDE_OGGVORBIS_CODE=0
    JUCE_LOAD_CURL_SYMBOLS_LAZILY=1
    JUCE_JACK=1
    JUCE_ALSA=1)
target_link_libraries(juce_settings INTERFACE pthread dl rt)

find_package(PkgConfig REQUIRED)
pkg_check_modules(juce_graphics_needs REQUIRED IMPORTED_TARGET freetype2 libpng libjpeg)
pkg_check_modules(juce_gui_needs REQUIRED IMPORTED_TARGET x11 xext xinerama xrandr xcursor xfixes xi)
pkg_check_modules(juce_audio_needs REQUIRED IMPORTED_TARGET alsa flac vorbis vorbisfile vorbisenc ogg)

function(add_juce_module name)
    add_library(${name} OBJECT EXCLUDE_FROM_ALL ${juce_modules}/${name}/${name}.cpp)
    target_link_libraries(${name} PUBLIC juce_settings ${ARGN})
    target_compile_options(${name} PRIVATE -w -g1)
endfunction()
add_juce_module(juce_core z)
add_juce_module(juce_events)
add_juce_module(juce_data_structures)
add_juce_module(juce_cryptography)
add_juce_module(juce_graphics PkgConfig::juce_graphics_needs fontconfig)
target_compile_options(juce_graphics PRIVATE -fwrapv) # pictures placed far away count past the last number
add_juce_module(juce_gui_basics PkgConfig::juce_graphics_needs PkgConfig::juce_gui_needs)
target_compile_definitions(juce_gui_basics PRIVATE
    JUCE_USE_XRENDER=1 # menus with round corners
    JUCE_MODULE_AVAILABLE_juce_gui_extra=1) # windows of other programs within ours
add_juce_module(juce_gui_extra PkgConfig::juce_graphics_needs PkgConfig::juce_gui_needs)
add_juce_module(juce_audio_basics)
add_juce_module(juce_audio_devices PkgConfig::juce_audio_needs)
target_compile_definitions(juce_audio_devices PRIVATE JUCE_JACK_CLIENT_NAME="Zub")
add_juce_module(juce_audio_formats PkgConfig::juce_audio_needs)
add_juce_module(juce_audio_processors PkgConfig::juce_gui_needs)
# Only the module itself sees the plug-in format's kit: others ask for formats by name.
target_compile_definitions(juce_audio_processors PRIVATE JUCE_PLUGINHOST_VST3=1)
target_include_directories(juce_audio_processors PRIVATE
                           ${juce_modules}/juce_audio_processors/format_types/VST3_SDK)

set(juce_libraries
    juce_core juce_events juce_data_structures juce_cryptography juce_graphics juce_gui_basics
    juce_gui_extra juce_audio_basics juce_audio_devices juce_audio_formats
    juce_audio_processors)

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

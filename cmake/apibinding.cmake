# The framework that plug-ins may link with. What it knows comes out of one list, apibinding/slots.txt:
# the program's table, the framework's functions, and what the program keeps to itself.
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/apibinding/slots.txt)
file(STRINGS apibinding/slots.txt lines REGEX "^[A-Za-z]")
set(slots "")
set(unexported "")
foreach(line ${lines})
    if(line MATCHES "^([A-Za-z0-9_]+)( unexported)?$")
        set(name ${CMAKE_MATCH_1})
        if(CMAKE_MATCH_2)
            string(APPEND unexported " ${name};")
        endif()
        if(DEFINED slot_${name})
            string(APPEND slots "REPEATED_SLOT(${name})\n")
        else()
            string(APPEND slots "SLOT(${name})\n")
        endif()
        set(slot_${name} ON)
    endif()
endforeach()
set(generated ${CMAKE_BINARY_DIR}/generated/apibinding)
file(CONFIGURE OUTPUT ${generated}/slots.inc CONTENT "${slots}" @ONLY)
file(CONFIGURE OUTPUT ${generated}/unexported.map CONTENT "{ local:${unexported} };\n" @ONLY)
target_include_directories(libzub PRIVATE ${CMAKE_BINARY_DIR}/generated)
foreach(library libzub-chromium libzub-webkit)
    if(TARGET ${library})
        # Seen from the build folder, as "$" in a whole path wouldn't reach the linker.
        target_link_options(${library} PRIVATE -Wl,--version-script=generated/apibinding/unexported.map)
        set_property(TARGET ${library} APPEND PROPERTY LINK_DEPENDS ${generated}/unexported.map)
    endif()
endforeach()

file(GLOB framework_sources CONFIGURE_DEPENDS apibinding/framework/*.cpp)
add_library(apiframework MODULE ${framework_sources})
target_include_directories(apiframework PRIVATE ${CMAKE_BINARY_DIR}/generated)
# A plug-in that was linked with it finds the copy that start-up has filled by this name.
target_link_options(apiframework PRIVATE -Wl,-soname,ZubAPI.so)
set_target_properties(apiframework PROPERTIES PREFIX "" OUTPUT_NAME ZubAPI LIBRARY_OUTPUT_DIRECTORY
                      "${bundle}/Frameworks/ZubAPI.framework/Contents/Linux")
add_dependencies(program apiframework)

# For tests: a framework that writes down what it hears, and plug-ins that were linked with the real one,
# in which nothing is left open.
add_library(apirecorder MODULE EXCLUDE_FROM_ALL tests/apiframework/recorder.cpp)
target_include_directories(apirecorder PRIVATE ${CMAKE_BINARY_DIR}/generated)
add_library(olderapirecorder MODULE EXCLUDE_FROM_ALL tests/apiframework/recorder.cpp)
target_compile_definitions(olderapirecorder PRIVATE OLDER_FRAMEWORK)
add_custom_target(linkedplugins)
function(add_linkedplugin name)
    add_library(linked_${name} MODULE EXCLUDE_FROM_ALL ${ARGN})
    set_target_properties(linked_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name}
                          LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/linkedplugins)
    target_include_directories(linked_${name} PRIVATE include)
    target_link_options(linked_${name} PRIVATE -Wl,--no-undefined "$<TARGET_FILE:apiframework>")
    add_dependencies(linked_${name} apiframework)
    add_dependencies(linkedplugins linked_${name})
endfunction()
add_linkedplugin(linked tests/apiframework/linked.c)
add_linkedplugin(linkedcpp tests/apiframework/linked.cpp)
foreach(name metro delay)
    file(GLOB sources CONFIGURE_DEPENDS externals/${name}/*.c)
    add_linkedplugin(${name} ${sources})
endforeach()
set_source_files_properties(bench/apibinding/binding_bench.cpp PROPERTIES COMPILE_DEFINITIONS
                            "APIFRAMEWORK=\"$<TARGET_FILE:apiframework>\"")
set_source_files_properties(tests/apibinding/binding_test.cpp PROPERTIES COMPILE_DEFINITIONS
    "APIFRAMEWORK=\"$<TARGET_FILE:apiframework>\";APIRECORDER=\"$<TARGET_FILE:apirecorder>\";OLDERAPIRECORDER=\"$<TARGET_FILE:olderapirecorder>\";LINKEDPLUGINS=\"${CMAKE_BINARY_DIR}/linkedplugins\"")

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

# What the engine of web pages needs to draw into a display of ours: the protocols' sources, made from
# Debian's descriptions.

pkg_check_modules(wayland REQUIRED IMPORTED_TARGET wayland-server)
pkg_get_variable(protocol_folder wayland-protocols pkgdatadir)
pkg_get_variable(protocol_scanner wayland-scanner wayland_scanner)
set(protocols ${CMAKE_BINARY_DIR}/protocols)
file(MAKE_DIRECTORY ${protocols})
set(protocol_sources "")
foreach(protocol stable/xdg-shell/xdg-shell stable/viewporter/viewporter
                 staging/fractional-scale/fractional-scale-v1)
    get_filename_component(name ${protocol} NAME)
    set(description ${protocol_folder}/${protocol}.xml)
    add_custom_command(OUTPUT ${protocols}/${name}.h ${protocols}/${name}.c DEPENDS ${description}
        COMMAND ${protocol_scanner} server-header ${description} ${protocols}/${name}.h
        COMMAND ${protocol_scanner} private-code ${description} ${protocols}/${name}.c VERBATIM)
    list(APPEND protocol_sources ${protocols}/${name}.h ${protocols}/${name}.c)
endforeach()
add_library(engine_protocols STATIC ${protocol_sources})
target_link_libraries(engine_protocols PUBLIC PkgConfig::wayland)
# A library of its own, so that no other source needs these headers.
add_library(engine_display STATIC web/chromium/display/EngineDisplay.cpp)
target_include_directories(engine_display PRIVATE ${CMAKE_SOURCE_DIR} SYSTEM ${protocols})
target_link_libraries(engine_display PRIVATE engine_protocols)

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

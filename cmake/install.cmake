# What `cmake --install` puts where: the program with its plug-ins in a folder of their own, and beside
# them what a desktop needs to list it and to open its files. The target "uninstall" removes it all.
include(GNUInstallDirs)
set(home "${CMAKE_INSTALL_LIBDIR}/zub")
set(installed_bundle "${home}/Zub 8.app/Contents")

# For the rules below. The desktop's entry holds whole paths.
install(CODE [[
    set(CMAKE_INSTALL_DO_STRIP TRUE)
    get_filename_component(CMAKE_INSTALL_PREFIX "${CMAKE_INSTALL_PREFIX}" ABSOLUTE)]])
configure_file(cmake/desktop/begin.cmake.in "${CMAKE_BINARY_DIR}/begin.cmake" @ONLY)
install(SCRIPT "${CMAKE_BINARY_DIR}/begin.cmake")
set_target_properties(zub pluginscanner PROPERTIES INSTALL_RPATH "$ORIGIN/../Frameworks")
install(TARGETS zub RUNTIME DESTINATION "${installed_bundle}/Linux")
install(TARGETS libzub-chromium LIBRARY DESTINATION "${installed_bundle}/Frameworks")
install(TARGETS relaunch pluginscanner RUNTIME DESTINATION "${installed_bundle}/Resources")
install(TARGETS audioengine LIBRARY
        DESTINATION "${installed_bundle}/Frameworks/ZubAudioAPI.framework/Contents/Linux")
install(TARGETS apiframework LIBRARY
        DESTINATION "${installed_bundle}/Frameworks/ZubAPI.framework/Contents/Linux")
install(FILES "${bundle}/Info.json" DESTINATION "${installed_bundle}")
install(DIRECTORY resources DESTINATION "${installed_bundle}/Resources")
install(DIRECTORY ${example_folders} DESTINATION "${installed_bundle}/Resources/Examples")
set(only_here filldemo sw2 sw3 sw4 sw5) # they show what the drawing functions can do
get_property(targets DIRECTORY PROPERTY BUILDSYSTEM_TARGETS)
foreach(target ${targets})
    if(target MATCHES "^external_")
        string(REPLACE "external_" "" name ${target})
        if(name IN_LIST only_here)
            continue()
        endif()
        get_target_property(place ${target} PLACE)
        set(contents "${place}/${name}.zbo/Contents")
        install(TARGETS ${target} LIBRARY DESTINATION "${home}/${contents}/Linux")
        install(FILES "${CMAKE_BINARY_DIR}/program/${contents}/Info.json"
                DESTINATION "${home}/${contents}")
    endif()
endforeach()

# For people, and for the authors of plug-ins.
install(FILES LICENSE NOTICES DESTINATION ${CMAKE_INSTALL_DATADIR}/doc/zub)
install(FILES docs/packages.md DESTINATION ${CMAKE_INSTALL_DATADIR}/doc/zub/docs)
install(DIRECTORY externals DESTINATION ${CMAKE_INSTALL_DATADIR}/doc/zub)
install(DIRECTORY examples DESTINATION ${CMAKE_INSTALL_DATADIR}/doc/zub)
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/zub-8)

set(data ${CMAKE_INSTALL_DATADIR})
install(FILES cmake/desktop/zub.xml DESTINATION ${data}/mime/packages)
set(icons ${data}/icons/hicolor/scalable)
install(FILES resources/interfaces/zub.svg DESTINATION ${icons}/apps)
install(FILES resources/interfaces/zubpat.svg DESTINATION ${icons}/mimetypes
        RENAME application-x-zub-patcher.svg)
configure_file(cmake/desktop/finish.cmake.in "${CMAKE_BINARY_DIR}/finish.cmake" @ONLY)
install(SCRIPT "${CMAKE_BINARY_DIR}/finish.cmake")

add_custom_target(uninstall COMMAND ${CMAKE_COMMAND} "-DPLACES=${CMAKE_BINARY_DIR}/places"
                                    -P ${CMAKE_SOURCE_DIR}/cmake/uninstall.cmake VERBATIM)

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

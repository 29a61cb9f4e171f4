# What `cmake --install` puts where: the program with its plug-ins in a folder of their own, and beside
# them what a desktop needs to list it and to open its files.
include(GNUInstallDirs)
set(home "${CMAKE_INSTALL_LIBDIR}/zub")
set(installed_bundle "${home}/Zub 8.app/Contents")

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
get_property(targets DIRECTORY PROPERTY BUILDSYSTEM_TARGETS)
foreach(target ${targets})
    if(target MATCHES "^external_")
        string(REPLACE "external_" "" name ${target})
        get_target_property(place ${target} PLACE)
        set(contents "${place}/${name}.zbo/Contents")
        install(TARGETS ${target} LIBRARY DESTINATION "${home}/${contents}/Linux")
        install(FILES "${CMAKE_BINARY_DIR}/program/${contents}/Info.json"
                DESTINATION "${home}/${contents}")
    endif()
endforeach()
install(CODE "
    set(bin \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}\")
    file(MAKE_DIRECTORY \"\${bin}\")
    file(RELATIVE_PATH program \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}\"
         \"\${CMAKE_INSTALL_PREFIX}/${installed_bundle}/Linux/zub\")
    file(CREATE_LINK \"\${program}\" \"\${bin}/zub\" SYMBOLIC)")

install(FILES cmake/desktop/zub.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)
install(FILES cmake/desktop/zub.xml DESTINATION ${CMAKE_INSTALL_DATADIR}/mime/packages)
set(icons ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable)
install(FILES resources/interfaces/zub.svg DESTINATION ${icons}/apps)
install(FILES resources/interfaces/zubpat.svg DESTINATION ${icons}/mimetypes
        RENAME application-x-zub-patcher.svg)
# Desktops read these lists. A package's own scripts bring them up to date.
install(CODE "
    if(\"\$ENV{DESTDIR}\" STREQUAL \"\")
        set(data \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_DATADIR}\")
        foreach(update \"update-mime-database;\${data}/mime\"
                       \"update-desktop-database;\${data}/applications\")
            list(GET update 0 program)
            find_program(found_\${program} \${program})
            if(found_\${program})
                execute_process(COMMAND \${update})
            endif()
        endforeach()
    endif()")

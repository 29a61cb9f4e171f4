# What an installation put into a place. Each place keeps a list of its own, so that whoever installs
# there again or removes it knows the files, from whatever folder it was built. A line is the sum of the
# file's content, where people change what is in there, else dashes, and its path below the place.
#
# The program reads these lists, too: files/userfolders/originals.cpp.
cmake_minimum_required(VERSION 3.25)
set(list_of_place "share/zub/installed")
string(REPEAT "-" 64 no_sum)

# What people learn from, and try out changes in.
function(sum_of place file result)
    set(sum ${no_sum})
    if(file MATCHES "/doc/zub/|/Resources/(Examples|resources/packages)/" AND EXISTS "${place}/${file}")
        file(SHA256 "${place}/${file}" sum)
    endif()
    set(${result} ${sum} PARENT_SCOPE)
endfunction()

# The listed files in `listed`, and the sum of each in `sum_FILE`.
macro(read_list place)
    set(listed "")
    if(EXISTS "${place}/${list_of_place}")
        file(STRINGS "${place}/${list_of_place}" lines ENCODING UTF-8)
        foreach(line IN LISTS lines)
            string(SUBSTRING "${line}" 0 64 sum)
            string(SUBSTRING "${line}" 65 -1 file)
            list(APPEND listed "${file}")
            set("sum_${file}" ${sum})
        endforeach()
    endif()
endmacro()

# Removes FILES of the read list with the folders that then are empty. What was changed since stays.
# `refused` is the first file that can't be removed.
function(remove_listed place)
    set(refused "")
    set(folders "")
    foreach(file IN LISTS ARGN)
        sum_of("${place}" "${file}" sum)
        if(EXISTS "${place}/${file}" AND NOT sum STREQUAL "${sum_${file}}")
            message("Changed since it was installed, so it stays: ${place}/${file}")
            continue()
        endif()
        file(REMOVE "${place}/${file}")
        if(EXISTS "${place}/${file}" OR IS_SYMLINK "${place}/${file}")
            set(refused "${place}/${file}")
            break()
        endif()
        get_filename_component(folder "${file}" DIRECTORY)
        while(folder MATCHES "(^|/)zub(-8)?(/|$)")
            list(APPEND folders "${place}/${folder}")
            get_filename_component(folder "${folder}" DIRECTORY)
        endwhile()
    endforeach()
    list(REMOVE_DUPLICATES folders)
    list(SORT folders ORDER DESCENDING) # those within others first
    if(folders)
        execute_process(COMMAND rmdir --ignore-fail-on-non-empty ${folders} ERROR_QUIET)
    endif()
    set(refused "${refused}" PARENT_SCOPE)
endfunction()

# The desktop looks kinds of files, programs and icons up in lists that others may have made. `missing`
# tells which programs that bring these up to date aren't there.
function(update_desktop data)
    set(missing "")
    foreach(list mime desktop)
        set(folder "${data}/mime")
        if(list STREQUAL "desktop")
            set(folder "${data}/applications")
        endif()
        find_program(update_${list}_database update-${list}-database)
        if(NOT update_${list}_database)
            list(APPEND missing update-${list}-database)
        elseif(IS_DIRECTORY "${folder}")
            execute_process(COMMAND "${update_${list}_database}" "${folder}" ERROR_QUIET)
        endif()
    endforeach()
    # A list of icons counts as long as it is younger than its folder.
    set(icons "${data}/icons/hicolor")
    if(EXISTS "${icons}/icon-theme.cache")
        file(TOUCH_NOCREATE "${icons}")
        find_program(update_icons NAMES gtk-update-icon-cache gtk4-update-icon-cache)
        if(update_icons)
            execute_process(COMMAND "${update_icons}" --force --ignore-theme-index --quiet "${icons}"
                            ERROR_QUIET)
        endif()
    endif()
    set(missing "${missing}" PARENT_SCOPE)
endfunction()

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

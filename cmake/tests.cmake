# Tests and benchmarks mirror the tree. Those of the lower layers are programs of their own, which
# link these layers straight in: sanitizer runs stay short, and no display is needed.
enable_testing()
include(GoogleTest)

add_custom_target(configured) # ./test builds only this before it reads the lists of sources

function(add_test_program target layers prefix)
    add_executable(${target} ${ARGN})
    list(JOIN ARGN "\n" sources)
    file(CONFIGURE OUTPUT ${target}.sources CONTENT "${sources}\n")
    set_target_properties(${target} PROPERTIES ENABLE_EXPORTS ON) # plug-ins call into the program
    target_link_libraries(${target} ${layers} GTest::gtest GTest::gtest_main)
    if(NOT ZUB_SANITIZE) # whose thread checks bear only so many nested calls
        target_compile_options(${target} PRIVATE -O0 -g1) # compiled often, run briefly
    endif()
    set(settings "")
    if(ZUB_SANITIZE AND layers MATCHES "^libzub")
        if(ZUB_SANITIZE STREQUAL "thread")
            return() # built and run by hand: .ci/run leaves it out
        endif()
        # Windows and their framework keep things until the program ends.
        set(settings ENVIRONMENT ASAN_OPTIONS=detect_leaks=0)
    endif()
    gtest_discover_tests(${target} TEST_PREFIX "${prefix}" DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120
                         WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} PROPERTIES TIMEOUT 900 ${settings})
endfunction()

# The layers that the programs without a display link, and what these ask of the layers above.
foreach(layer objects windows)
    add_library(zub_without${layer} OBJECT EXCLUDE_FROM_ALL tests/without${layer}.cpp)
    target_link_libraries(zub_without${layer} own_sources juce_core)
endforeach()
set(base_layers zub_base zub_withoutobjects juce_core juce_cryptography)
set(model_layers zub_model zub_base zub_withoutwindows juce_core juce_cryptography juce_events
    juce_graphics juce_audio_basics)

set(prefix "")
if(ZUB_SANITIZE)
    set(prefix "${ZUB_SANITIZE}: ")
endif()
find_sources(test_support tests/ support)
find_layer(base_tests tests/ base)
add_test_program(zub_base_tests "${base_layers}" "${prefix}" ${test_support} ${base_tests})
find_layer(model_tests tests/ model)
add_test_program(zub_model_tests "${model_layers}" "${prefix}" ${test_support} ${model_tests})
target_link_libraries(zub_model_tests PkgConfig::juce_audio_needs) # ALSA
# What several threads use of the layers above, without the rest of these: so it runs under the
# thread sanitizer, too. The tests stand in folders named "withoutwindows".
file(GLOB threaded CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}
     browser/windows/lists/chooser*.cpp files/audio/*.cpp objects/audio/jaudiowrapper.cpp
     web/PipedProgram.cpp web/schemes.cpp)
foreach(name ChromiumEngine ChromiumPage WindowMaker input pagescript value)
    list(APPEND threaded web/chromium/${name}.cpp)
endforeach()
find_sources(thread_tests tests/ browser/windows/lists/withoutwindows audio/withoutwindows
             web/withoutwindows patcher/support)
add_test_program(zub_thread_tests
                 "${model_layers};juce_data_structures;juce_gui_basics;juce_gui_extra;juce_audio_devices;juce_audio_formats"
                 "${prefix}" ${test_support} tests/ui/support/display.cpp ${threaded} ${thread_tests})
target_link_libraries(zub_thread_tests engine_display PkgConfig::mp3 PkgConfig::juce_audio_needs)
find_layer(upper_tests tests/ upper)
find_sources(engine_tests tests/ audio externals)
set(interview tests/objects/support/interview.cpp tests/patcher/support/records.cpp)
list(APPEND upper_tests ${engine_tests} ${interview} tests/painted/components.cpp
     tests/painted/recorder.cpp tests/painted/repaints.cpp)
list(FILTER upper_tests EXCLUDE REGEX "^tests/web/webkit/|/withoutwindows/")
if(upper_tests)
    add_test_program(zub_tests libzub-chromium "${prefix}" ${test_support} ${upper_tests})
    target_link_libraries(zub_tests engine_protocols) # which tests/web/chromium/display/ speaks
    precompile_windows(zub_tests)
endif()
# The second program, as far as it is another one.
find_sources(webkit_tests tests/ web/webkit)
add_test_program(zub_webkit_tests libzub-webkit "${prefix}" ${test_support} ${webkit_tests} ${interview}
                 tests/ui/support/display.cpp tests/view/support/view.cpp
                 tests/web/roads_test.cpp) # what holds for both
add_dependencies(zub_webkit_tests webkitviewer)
target_compile_definitions(zub_webkit_tests PRIVATE WEBKITVIEWER="$<TARGET_FILE:webkitviewer>")
set_source_files_properties(tests/externals/support/externals.cpp tests/patcher/support/shippedboxes.cpp
                            tests/objects/midi/alsa_test.cpp tests/packages/windows/projectview_test.cpp
                            PROPERTIES COMPILE_DEFINITIONS
                            "EXTERNALS_FOLDER=\"${CMAKE_BINARY_DIR}/program/externals\";AUDIOENGINE_FILE=\"$<TARGET_FILE:audioengine>\"")
add_dependencies(zub_model_tests audioengine)
add_dependencies(zub_thread_tests audioengine soundcard)
# Audio plug-ins for tests: one made with the framework's own client, one that only does what the
# format asks, and one that crashes.
set(audioplugins ${CMAKE_BINARY_DIR}/audioplugins)
function(add_audioplugin name)
    add_library(audioplugin_${name} MODULE EXCLUDE_FROM_ALL tests/audioplugins/${name}.cpp ${ARGN})
    set_target_properties(audioplugin_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name}
        LIBRARY_OUTPUT_DIRECTORY
        ${audioplugins}/${name}.vst3/Contents/${CMAKE_SYSTEM_PROCESSOR}-linux)
    # It has a framework of its own, whatever the program brings.
    target_link_options(audioplugin_${name} PRIVATE
        -Wl,--version-script=${CMAKE_SOURCE_DIR}/tests/audioplugins/exports.map)
endfunction()
add_audioplugin(crash)
set(vst3_kit ${juce_modules}/juce_audio_processors/format_types/VST3_SDK)
add_audioplugin(bare ${vst3_kit}/pluginterfaces/base/coreiids.cpp
                     ${vst3_kit}/pluginterfaces/base/funknown.cpp
                     ${vst3_kit}/public.sdk/source/vst/vstinitiids.cpp)
target_include_directories(audioplugin_bare SYSTEM PRIVATE ${vst3_kit})
target_compile_definitions(audioplugin_bare PRIVATE $<IF:$<CONFIG:Debug>,DEVELOPMENT,RELEASE>=1)
target_compile_options(audioplugin_bare PRIVATE -w)
add_audioplugin(gain ${juce_modules}/juce_audio_plugin_client/juce_audio_plugin_client_VST3.cpp
                     ${juce_modules}/juce_audio_plugin_client/juce_audio_plugin_client_utils.cpp)
target_link_libraries(audioplugin_gain PRIVATE
    juce_core juce_events juce_data_structures juce_graphics juce_gui_basics juce_gui_extra
    juce_audio_basics juce_audio_processors)
target_include_directories(audioplugin_gain PRIVATE ${vst3_kit})
target_compile_definitions(audioplugin_gain PRIVATE
    JUCE_PLUGINHOST_VST3=1 JUCE_VST3_CAN_REPLACE_VST2=0 JucePlugin_Build_VST3=1
    "JucePlugin_Name=\"Smooth Gain\"" JucePlugin_Desc="Gain" JucePlugin_Manufacturer="Zub"
    JucePlugin_ManufacturerWebsite="" JucePlugin_ManufacturerEmail=""
    JucePlugin_ManufacturerCode=0x5a756220 JucePlugin_PluginCode=0x47616e31
    JucePlugin_VSTUniqueID=0x47616e31 JucePlugin_Vst3Category="Fx"
    JucePlugin_VersionCode=0x10000 JucePlugin_VersionString="1.0.0"
    JucePlugin_IsSynth=0 JucePlugin_IsMidiEffect=0 JucePlugin_EditorRequiresKeyboardFocus=0
    JucePlugin_WantsMidiInput=1 JucePlugin_ProducesMidiOutput=1
    JucePlugin_VSTNumMidiInputs=16 JucePlugin_VSTNumMidiOutputs=16)
target_compile_options(audioplugin_gain PRIVATE -w)

# A sound card, for ALSA's library.
add_library(soundcard MODULE EXCLUDE_FROM_ALL tests/soundcard/soundcard.cpp)
target_link_libraries(soundcard PRIVATE PkgConfig::juce_audio_needs)
target_compile_definitions(soundcard PRIVATE PIC)
set_target_properties(soundcard PROPERTIES PREFIX "")
set_source_files_properties(
    tests/audio/alsa_test.cpp tests/audio/withoutwindows/engine.cpp
    tests/audio/withoutwindows/engine_test.cpp PROPERTIES COMPILE_DEFINITIONS
    "SOUNDCARD=\"$<TARGET_FILE:soundcard>\";AUDIOENGINE_FILE=\"$<TARGET_FILE:audioengine>\"")

if(TARGET zub_tests)
    add_dependencies(zub_tests apirecorder olderapirecorder linkedplugins audioengine pluginscanner relaunch
                     audioplugin_gain audioplugin_bare audioplugin_crash soundcard)
    set_source_files_properties(
        tests/audio/vst_test.cpp tests/audio/stories_test.cpp tests/app/pluginscanner/scanner_test.cpp
        PROPERTIES COMPILE_DEFINITIONS
        "AUDIOPLUGINS=\"${audioplugins}\";PLUGINSCANNER=\"$<TARGET_FILE:pluginscanner>\"")
    set_source_files_properties(tests/audio/engine.cpp PROPERTIES COMPILE_DEFINITIONS
                                AUDIOENGINE_FILE="$<TARGET_FILE:audioengine>")
endif()
foreach(folder ${externals})
    get_filename_component(name ${folder} NAME)
    if(TARGET external_${name})
        foreach(program zub_model_tests zub_thread_tests zub_tests)
            if(TARGET ${program})
                add_dependencies(${program} external_${name})
            endif()
        endforeach()
    endif()
endforeach()

if(NOT ZUB_SANITIZE)
    add_test(NAME Folders.CallNoOthersAboveThem COMMAND ${CMAKE_SOURCE_DIR}/tests/upwardcalls ${CMAKE_BINARY_DIR})
    # What the program ships for people to learn from.
    set(tools ${CMAKE_SOURCE_DIR}/tools)
    set(package ${CMAKE_SOURCE_DIR}/resources/packages/Zub)
    add_test(NAME Content.HasNoMistakes COMMAND ${tools}/check-content ${package} ${example_folders})
    add_test(NAME Content.OpensWithoutAMessage COMMAND ${tools}/check-patchers ${CMAKE_BINARY_DIR}/program
             ${example_folders} ${package}/lessons ${package}/tours ${package}/clippings)
    add_test(NAME Content.ListsAllObjects
             COMMAND ${tools}/check-objects ${CMAKE_BINARY_DIR}/program ${CMAKE_SOURCE_DIR}/include)
    set(framework ${CMAKE_SOURCE_DIR}/tests/apiframework)
    add_test(NAME Content.FollowsThePagesForAuthors COMMAND ${framework}/pages ${CMAKE_BINARY_DIR}/program)
    add_test(NAME Content.DeclaresWhatPluginsReach COMMAND ${framework}/declared $<TARGET_FILE:libzub-chromium>)
    set_tests_properties(Content.OpensWithoutAMessage Content.ListsAllObjects Content.FollowsThePagesForAuthors
                         PROPERTIES ENVIRONMENT DISPLAY=) # they take one that nobody sees
    add_executable(desktop_icon tests/desktop/icon.c)
    target_link_libraries(desktop_icon PRIVATE PkgConfig::webkit)
    add_test(NAME Desktop.FindsWhatIsInstalledAndNothingAfterwards COMMAND
             ${CMAKE_SOURCE_DIR}/tests/desktop/installing ${CMAKE_BINARY_DIR} $<TARGET_FILE:desktop_icon>)
endif()

# The object that edits at random, for tests/crash/run.
add_library(crash_edits MODULE EXCLUDE_FROM_ALL tests/crash/edits.cpp)
target_link_libraries(crash_edits PRIVATE own_sources)
set_target_properties(crash_edits PROPERTIES PREFIX "" OUTPUT_NAME edits
                      LIBRARY_OUTPUT_DIRECTORY "${CMAKE_BINARY_DIR}/crash/edits.zbo/Contents/Linux")

# The object that does what tests say in the whole program, over its restarts.
add_library(stage MODULE EXCLUDE_FROM_ALL tests/restart/stage.cpp tests/patcher/support/generator.cpp)
target_link_libraries(stage PRIVATE own_sources)
set_target_properties(stage PROPERTIES PREFIX ""
                      LIBRARY_OUTPUT_DIRECTORY "${CMAKE_BINARY_DIR}/restart/stage.zbo/Contents/Linux")
# What compares the windows of the whole program with stored ones.
file(GLOB painter_sources CONFIGURE_DEPENDS tests/painted/*.cpp)
add_library(painter MODULE EXCLUDE_FROM_ALL ${painter_sources})
target_link_libraries(painter PRIVATE own_sources juce_settings)
set_target_properties(painter PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY
                      "${CMAKE_BINARY_DIR}/painted/painter.zbo/Contents/Linux")
add_library(painted_day MODULE EXCLUDE_FROM_ALL tests/painted/day/day.c)
set_target_properties(painted_day PROPERTIES PREFIX "" OUTPUT_NAME day
                      LIBRARY_OUTPUT_DIRECTORY "${CMAKE_BINARY_DIR}/painted")
if(TARGET zub_tests)
    add_dependencies(zub_tests stage painter painted_day)
endif()

# A host for devices: a program with a window, and the object that opens a device in there. See
# tests/devices/run.
add_executable(device_host EXCLUDE_FROM_ALL tests/devices/host.cpp)
target_link_libraries(device_host PRIVATE PkgConfig::juce_gui_needs)
add_library(device_bridge MODULE EXCLUDE_FROM_ALL tests/devices/bridge.cpp)
target_link_libraries(device_bridge PRIVATE own_sources)
set_target_properties(device_bridge PROPERTIES PREFIX "" OUTPUT_NAME bridge LIBRARY_OUTPUT_DIRECTORY
                      "${CMAKE_BINARY_DIR}/devices/bridge.zbo/Contents/Linux")
if(TARGET zub_tests)
    add_dependencies(zub_tests device_host)
    set_source_files_properties(tests/ui/windows/rondowind_test.cpp PROPERTIES COMPILE_DEFINITIONS
                                DEVICEHOST="$<TARGET_FILE:device_host>")
endif()

# All that reads files, under the fuzzer of clang: see tests/fuzz/run.
if(ZUB_FUZZ)
    file(GLOB fuzz_sources CONFIGURE_DEPENDS tests/fuzz/*.cpp)
    add_executable(zub_fuzz EXCLUDE_FROM_ALL ${fuzz_sources} ${test_support} externals/yaml/yaml.c
                   objects/midi/jmidifile.cpp objects/midi/miditracks.cpp)
    target_link_libraries(zub_fuzz ${base_layers} juce_audio_basics GTest::gtest PkgConfig::yaml)
    target_link_options(zub_fuzz PRIVATE -fsanitize=fuzzer)
    # This compiler finds these values at compile time, too, but calls none of them constant.
    set_source_files_properties(kernel/messaging/stackguard.cpp kernel/object/methodcache.cpp
                                PROPERTIES COMPILE_DEFINITIONS constinit=)
endif()

# "all" leaves the benchmarks out: name the target benches to build them.
function(add_bench_program target layers)
    add_executable(${target} EXCLUDE_FROM_ALL ${ARGN})
    target_link_libraries(${target} ${layers} benchmark::benchmark)
    add_dependencies(benches ${target})
endfunction()

add_custom_target(benches)
find_sources(bench_support bench/ support)
find_layer(base_benches bench/ base)
add_bench_program(zub_base_bench "${base_layers}" ${bench_support} ${base_benches})
# Parallel work is measured against the compiler's own.
set_source_files_properties(bench/system/parallel_bench.cpp PROPERTIES COMPILE_OPTIONS -fopenmp)
target_link_options(zub_base_bench PRIVATE -fopenmp)
find_layer(model_benches bench/ model)
if(model_benches)
    add_bench_program(zub_model_bench "${model_layers};juce_data_structures;juce_gui_basics;juce_gui_extra;juce_audio_devices;juce_audio_processors"
                      ${bench_support} ${model_benches})
    # Others that resize pictures and compute formulas.
    pkg_check_modules(yardsticks REQUIRED IMPORTED_TARGET MagickCore muparser)
    target_link_libraries(zub_model_bench PkgConfig::yardsticks)
endif()
find_layer(upper_benches bench/ upper)
find_sources(engine_benches bench/ audio externals)
list(APPEND upper_benches ${engine_benches})
if(upper_benches)
    add_bench_program(zub_bench libzub-chromium ${bench_support} ${upper_benches})
    set_source_files_properties(bench/objects/audio/jpluginwrapper_bench.cpp PROPERTIES
                                COMPILE_DEFINITIONS AUDIOPLUGINS="${audioplugins}")
    set_source_files_properties(bench/externals/coll_bench.cpp PROPERTIES COMPILE_DEFINITIONS
                                EXTERNALS_FOLDER="${CMAKE_BINARY_DIR}/program/externals")
    set_source_files_properties(bench/audio/engine_bench.cpp PROPERTIES COMPILE_DEFINITIONS
                                AUDIOENGINE_FILE="$<TARGET_FILE:audioengine>")
    set_source_files_properties(bench/view/stage_bench.cpp PROPERTIES COMPILE_DEFINITIONS
        "AUDIOENGINE_FILE=\"$<TARGET_FILE:audioengine>\";EXTERNALS_FOLDER=\"${CMAKE_BINARY_DIR}/program/externals\"")
    target_link_libraries(zub_bench PkgConfig::sqlite)
    # A window without us, against which our start is measured.
    add_executable(bench_window EXCLUDE_FROM_ALL bench/window/main.cpp)
    target_link_libraries(bench_window juce_core juce_events juce_data_structures juce_graphics
                          juce_gui_basics juce_gui_extra)
    add_dependencies(zub_bench bench_window program)
    add_dependencies(zub_bench external_coll external_metro external_number external_slider)
    add_dependencies(zub_bench audioengine apiframework audioplugin_gain)
endif()

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

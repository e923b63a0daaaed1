find_package(GTest REQUIRED)
set(IMAGES_DIR ${CMAKE_SOURCE_DIR}/build/arm CACHE PATH "Where the preset arm has built the images")

# Compiles a target as a test. Without type information, or no test could derive from a firmware's class. The warning errs
# without optimisation. The common headers are not precompiled: the compiler cache would read the result for every file,
# which costs more than it saves.
function(compile_as_test target)
  target_link_libraries(${target} PRIVATE common GTest::gtest_main)
  target_compile_options(${target} PRIVATE -fno-rtti -Wno-maybe-uninitialized
    -include ${CMAKE_SOURCE_DIR}/tests/CommonHeaders.h)
  set_target_properties(${target} PROPERTIES BUILT_QUICKLY ON)
endfunction()

# One program for each library's directory below tests/<root>, linked with the named trees.
function(add_unit_tests root)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} tests/${root}/*.cpp)
  foreach(source IN LISTS sources)
    name_of_directory(name ${source})
    if(NOT TARGET ${name})
      add_executable(${name})
      compile_as_test(${name})
      link_trees(${name} ${ARGN})
      add_test(NAME ${name} COMMAND ${name})
    endif()
    target_sources(${name} PRIVATE ${source})
  endforeach()
endfunction()

add_unit_tests(camfirm ${CAMFIRM_TREES})
add_unit_tests(sensfirm ${SENSFIRM_TREES})
add_unit_tests(interproc interproc hardware standins.machine)
add_unit_tests(standins/camhost standins.camhost standins.camhw standins.script standins.machine hardware)
add_unit_tests(standins/machine standins.machine hardware)
add_unit_tests(standins/rtxc ${CAMFIRM_TREES})
add_unit_tests(standins/senshost standins.senshost standins.script standins.machine interproc hardware)
add_unit_tests(standins/script standins.script standins.machine hardware)

# The Arm images run in the emulator, against the same machine.
add_executable(tests.emulator tests/emulator/EmulatedProcessorTest.cpp tests/emulator/Sample.cpp
  tests/emulator/board/BoardTest.cpp tests/emulator/kernel/KernelImageTest.cpp)
target_compile_definitions(tests.emulator PRIVATE IMAGES_DIR="${IMAGES_DIR}")
target_compile_definitions(tests.camfirm.common.imageflow PRIVATE SOURCE_DIR="${CMAKE_SOURCE_DIR}")
target_link_libraries(tests.emulator PRIVATE common camfirm.libraries GTest::gmock GTest::gtest_main)
link_trees(tests.emulator standins.senshost standins.script standins.machine interproc hardware)
if(EXISTS ${IMAGES_DIR}/monitor.elf)
  add_test(NAME tests.emulator COMMAND tests.emulator)
  set_tests_properties(tests.emulator PROPERTIES LABELS emulator PROCESSORS 2)
else()
  message(STATUS "No images in ${IMAGES_DIR}: the tests in the emulator are left out. Build the preset arm first.")
endif()

# A text file below tests/scenarios/<firmware> is a script for that firmware's runner. It runs natively, and against the
# image where there is one. Those in a directory named image need it: natively a firmware starts only once.
# Those in a directory named native are too long for the emulator. Scripts named *.inc are only included by others.
function(add_scenarios firmware runner)
  set(image ${IMAGES_DIR}/${firmware}.elf)
  file(GLOB_RECURSE scripts CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} tests/scenarios/${firmware}/*.txt)
  foreach(script IN LISTS scripts)
    if(NOT script MATCHES "/image/")
      add_test(NAME ${script} COMMAND ${runner} ${script} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    endif()
    if(EXISTS ${image} AND NOT script MATCHES "/native/")
      add_test(NAME emulator/${script} COMMAND ${runner} --emulator ${image} ${script}
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
      set_tests_properties(emulator/${script} PROPERTIES LABELS emulator PROCESSORS 2)
    endif()
  endforeach()
endfunction()

add_scenarios(camfirm camrun)
# One cell of the table of interruptions, so that its player keeps working.
add_test(NAME tools/play-interruptions WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
  COMMAND tools/play-interruptions --runner $<TARGET_FILE:camrun> "rear pair, flash, 3" "partner's stop")
add_scenarios(sensfirm sensrun)
add_scenarios(power powerrun)

# Below tests/scenarios/both, the sensor firmware plays its script of a directory first. The camera firmware's finds the
# files that it has saved.
file(GLOB directories CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} tests/scenarios/both/*)
foreach(directory IN LISTS directories)
  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/${directory})
  set(scripts ${CMAKE_SOURCE_DIR}/${directory})
  add_test(NAME ${directory} WORKING_DIRECTORY ${CMAKE_BINARY_DIR}/${directory}
    COMMAND sh -c "$<TARGET_FILE:sensrun> ${scripts}/sensfirm.txt && $<TARGET_FILE:camrun> ${scripts}/camfirm.txt")
endforeach()
if(SANITIZE)
  # The address sanitizer keeps the top of the shared window for itself.
  set_tests_properties(tests/scenarios/camfirm/window-end.txt PROPERTIES DISABLED ON)
endif()

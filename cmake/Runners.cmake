# What each firmware is linked with to run in a process of this machine.
set(CAMFIRM_TREES camfirm standins.rtxc interproc hardware standins.camhost standins.script standins.machine)
set(SENSFIRM_TREES sensfirm interproc hardware standins.senshost standins.script standins.machine)

# A program that plays a firmware's host from a text file. It needs the firmware's main, in a file of that name.
function(add_runner name firmware)
  file(GLOB_RECURSE main CONFIGURE_DEPENDS ${firmware}/main.cpp)
  if(main AND EXISTS ${CMAKE_SOURCE_DIR}/runners/${name}.cpp)
    add_executable(${name} runners/${name}.cpp)
    target_link_libraries(${name} PRIVATE common)
    link_trees(${name} ${ARGN})
  endif()
endfunction()

add_runner(camrun camfirm ${CAMFIRM_TREES})
add_runner(sensrun sensfirm ${SENSFIRM_TREES})

# The camera firmware's framework without its controller, for scenarios of its own.
add_executable(powerrun runners/camrun.cpp tests/scenarios/power/main.cpp)
set_source_files_properties(tests/scenarios/power/main.cpp PROPERTIES COMPILE_DEFINITIONS main=firmware_main)
target_link_libraries(powerrun PRIVATE common)
link_trees(powerrun ${CAMFIRM_TREES})

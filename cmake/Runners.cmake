# What each firmware is linked with to run in a process of this machine.
set(CAMFIRM_TREES camfirm standins.rtxc interproc hardware standins.camhost standins.camhw
  standins.script standins.machine)
set(SENSFIRM_TREES sensfirm interproc hardware standins.senshost standins.script standins.machine)

# add_runner(<name> <source> <trees>...): a program that plays a firmware's host from a text file.
function(add_runner name source)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE common)
  link_trees(${name} ${ARGN})
endfunction()

add_runner(camrun runners/camrun.cpp ${CAMFIRM_TREES})
add_runner(sensrun runners/sensrun.cpp ${SENSFIRM_TREES})

# The camera firmware's framework without its controller, for scenarios of its own.
add_runner(powerrun runners/camrun.cpp ${CAMFIRM_TREES})
target_sources(powerrun PRIVATE tests/scenarios/power/main.cpp)
set_source_files_properties(tests/scenarios/power/main.cpp PROPERTIES COMPILE_DEFINITIONS main=firmware_main)

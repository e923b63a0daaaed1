# What each firmware is linked with to run in a process of this machine.
set(CAMFIRM_TREES camfirm standins.rtxc interproc hardware standins.camhost standins.script standins.machine)
set(SENSFIRM_TREES sensfirm interproc hardware standins.senshost standins.script standins.machine)

# The scenario runners: one program for each firmware, which plays its host from a text file.
foreach(runner IN ITEMS camrun:CAMFIRM_TREES sensrun:SENSFIRM_TREES)
  string(REGEX REPLACE ":.*" "" name ${runner})
  string(REGEX REPLACE ".*:" "" trees ${runner})
  if(EXISTS ${CMAKE_SOURCE_DIR}/runners/${name}.cpp)
    add_executable(${name} runners/${name}.cpp)
    target_link_libraries(${name} PRIVATE common)
    link_trees(${name} ${${trees}})
  endif()
endforeach()

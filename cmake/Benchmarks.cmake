# Measurements, which are run by hand.
function(add_benchmark name)
  add_executable(benchmarks.${name} benchmarks/${name}.cpp)
  target_link_libraries(benchmarks.${name} PRIVATE common)
  link_trees(benchmarks.${name} ${ARGN})
endfunction()

add_benchmark(rtxc standins.rtxc hardware standins.machine)
add_benchmark(mvk ${SENSFIRM_TREES})

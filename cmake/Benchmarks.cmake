# Measurements, which are run by hand. They count the instructions of images in the emulator.
add_library(benchmarks.counter MODULE benchmarks/InstructionCounter.cpp)
target_link_libraries(benchmarks.counter PRIVATE common)

add_executable(benchmarks.kernels benchmarks/kernels.cpp)
target_link_libraries(benchmarks.kernels PRIVATE common)
target_compile_definitions(benchmarks.kernels PRIVATE
  IMAGES_DIR="${IMAGES_DIR}" COUNTER="$<TARGET_FILE:benchmarks.counter>")
link_trees(benchmarks.kernels standins.senshost standins.script standins.machine interproc hardware)
add_dependencies(benchmarks.kernels benchmarks.counter)

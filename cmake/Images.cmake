# CMake knows this of systems that it knows.
set(CMAKE_LINK_GROUP_USING_RESCAN LINKER:--start-group LINKER:--end-group)
set(CMAKE_LINK_GROUP_USING_RESCAN_SUPPORTED TRUE)

# add_image(<name> SCRIPT <linker script> [SOURCES ...] [TREES ...])
#
# Links a bare-metal program. The script is the image's own, and with it its memory map and its start.
function(add_image name)
  cmake_parse_arguments(image "" "SCRIPT" "SOURCES;TREES" ${ARGN})
  set(script ${CMAKE_SOURCE_DIR}/${image_SCRIPT})
  add_executable(${name} ${image_SOURCES})
  target_link_libraries(${name} PRIVATE firmware)
  link_trees(${name} ${image_TREES})
  target_link_libraries(${name} PRIVATE -L${PICOLIBC_LIBRARIES} -Wl,--start-group -lc -lm -lgcc -Wl,--end-group)
  target_link_options(${name} PRIVATE -flto=auto -nostdlib -static -no-pie -T ${script}
    -Wl,--gc-sections,--build-id=none,--no-warn-rwx-segments,-Map=${name}.map)
  set_target_properties(${name} PROPERTIES LINK_DEPENDS ${script})
endfunction()

# The emulator's part beneath every image.
add_image(monitor.elf SCRIPT standins/emulator/monitor.ld
  SOURCES standins/emulator/Monitor.cpp standins/emulator/Vectors.S)
target_compile_options(monitor.elf PRIVATE -mgeneral-regs-only)

add_image(sample.elf SCRIPT tests/emulator/image/image.ld TREES standins.rtxc hardware
  SOURCES tests/emulator/image/start.S tests/emulator/image/main.cpp tests/emulator/Sample.cpp)

# The camera firmware's start-up code with a test in place of the firmware.
add_image(board.elf SCRIPT camfirm/ffw64_rtxc/board/image.ld TREES camfirm standins.rtxc interproc hardware
  SOURCES tests/emulator/board/main.cpp)

# The camera firmware's framework without its controller, for scenarios of its own.
add_image(power.elf SCRIPT camfirm/ffw64_rtxc/board/image.ld TREES camfirm standins.rtxc interproc hardware
  SOURCES tests/scenarios/power/main.cpp)

add_image(camfirm.elf SCRIPT camfirm/ffw64_rtxc/board/image.ld TREES camfirm standins.rtxc interproc hardware
  SOURCES camfirm/main.cpp)

# The camera firmware's tasks have stacks of a few kilobytes, and natively an overflow never shows. A function that needs a
# larger frame is named with LARGE_STACK_FRAME_BEGIN (camfirm/ffw64_rtxc/ffw/StackFrame.h).
get_property(libraries GLOBAL PROPERTY TREE_camfirm)
foreach(library IN LISTS libraries)
  target_compile_options(${library} PRIVATE $<$<COMPILE_LANGUAGE:CXX>:-Wstack-usage=2048>)
endforeach()

# Most of a frame's arithmetic. It runs in tasks, so with the address translation on, and only on plain memory. There
# unaligned accesses are allowed, which the compiler needs to make vector instructions of loops over packed records.
set(arithmetic -mno-strict-align -fvect-cost-model=dynamic -fno-math-errno -fno-trapping-math)
foreach(library camfirm.filters.PDAF.lib camfirm.drivers.Algorithm.lib)
  target_compile_options(${library} PRIVATE ${arithmetic})
endforeach()
file(GLOB phasePixels CONFIGURE_DEPENDS camfirm/bases/PDAF/*.cpp)
set_source_files_properties(${phasePixels} PROPERTIES COMPILE_OPTIONS "${arithmetic}")

# This one compares the ISP's tables.
set_source_files_properties(camfirm/IspEngine/Tq11/CIspHWRegConfigTq11Access.cpp
  PROPERTIES COMPILE_OPTIONS "-mno-strict-align;-fvect-cost-model=dynamic")

# The sensor firmware guards its stacks, with a value from its loader.
function(guard_stacks)
  foreach(target IN LISTS ARGN)
    target_compile_options(${target} PRIVATE -fstack-protector)
  endforeach()
endfunction()
get_property(libraries GLOBAL PROPERTY TREE_sensfirm)
guard_stacks(${libraries})

# The kernels and the access to the processor are many small functions, which the linker inlines.
foreach(library sensfirm.kernel.lib standins.rtxc.lib hardware.lib)
  target_compile_options(${library} PRIVATE -flto -ffat-lto-objects)
endforeach()
set_source_files_properties(hardware/Copy_arm.cpp PROPERTIES COMPILE_OPTIONS -fno-lto)

# More of such arithmetic. Without unaligned accesses each of its vectors would be copied first. None of these options
# changes a result.
set_source_files_properties(
  camfirm/common/AlgoMisc/ToneCurveSlopes.cpp
  camfirm/filters/Algorithm/BlurM/BlurMProcess.cpp
  camfirm/filters/Algorithm/BlurM/Wavelet.cpp
  camfirm/filters/DCN/CDcnAttnTq11Images.cpp
  camfirm/filters/DCN/CFDDcnProcTq11Frames.cpp
  camfirm/filters/DCN/modules/fd/FwDetectorFdPostProc.cpp
  camfirm/filters/DCN/modules/fd/FwDetectorGru.cpp
  camfirm/filters/DCN/modules/fd/MatrixKernels.cpp
  sensfirm/Audio/dsp/vdsp.cpp
  sensfirm/Audio/dsp/vdsp_fft.cpp
  sensfirm/Audio/nde/NdeLayer.cpp
  PROPERTIES COMPILE_OPTIONS "-O3;-mno-strict-align;-fno-math-errno;-fno-trapping-math")

# The sensor firmware's kernel with a test in place of the firmware.
add_image(kernel.elf SCRIPT sensfirm/kernel/image.ld TREES sensfirm interproc hardware
  SOURCES tests/emulator/kernel/main.cpp)
guard_stacks(kernel.elf)

# What benchmarks/kernels.cpp measures.
add_image(benchmark-rtxc.elf SCRIPT tests/emulator/image/image.ld TREES standins.rtxc hardware
  SOURCES tests/emulator/image/start.S benchmarks/rtxc.cpp)
add_image(benchmark-mvk.elf SCRIPT sensfirm/kernel/image.ld TREES sensfirm interproc hardware
  SOURCES benchmarks/mvk.cpp)
guard_stacks(benchmark-mvk.elf)

# The header of the sensor firmware's image tells it from others by what it is linked from.
set(uuid ${CMAKE_BINARY_DIR}/sensfirm.uuid.ld)
list(TRANSFORM libraries REPLACE "(.+)" "$<TARGET_FILE:\\1>" OUTPUT_VARIABLE archives)
add_custom_command(OUTPUT ${uuid} DEPENDS ${libraries} VERBATIM
  COMMAND cat ${archives} | md5sum
    | sed -E "s/(.{16})(.{16}).*/_mvk_uuid_low = 0x\\1; _mvk_uuid_high = 0x\\2;/" > ${uuid})
add_image(sensfirm.elf SCRIPT sensfirm/kernel/image.ld TREES sensfirm interproc hardware
  SOURCES sensfirm/Vnx/main.cpp ${uuid})
target_link_libraries(sensfirm.elf PRIVATE ${uuid})

option(BARE_METAL "Build the Arm images" OFF)
option(SANITIZE "Address and undefined-behaviour sanitizers" OFF)
option(DEBUGGABLE "No optimisation and full debug information" OFF)
option(LATE "Computing takes virtual time" OFF)

# Warnings are errors with the compilers that the project is developed with, Debian 12's. What another one finds, rightly or
# wrongly, must not keep anybody from running the firmware.
set(warnings -Wall -Wextra)
if("${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}" MATCHES "^GNU 12\\.")
  list(APPEND warnings -Werror)
endif()

# `common`: every target. Contraction is off so that floating point gives the same bits on both processors.
add_library(common INTERFACE)
target_include_directories(common INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_options(common INTERFACE
  ${warnings} -Wshadow -g1 -funsigned-char -ffp-contract=off -fno-strict-aliasing)

# Half the time to build everything goes into tests, which needn't be fast.
set(optimisation $<IF:$<BOOL:$<TARGET_PROPERTY:BUILT_QUICKLY>>,-O0,$<IF:$<BOOL:${SANITIZE}>,-O1,-O2>>)
if(DEBUGGABLE)
  set(optimisation -O0 -g3)
endif()
target_compile_options(common INTERFACE ${optimisation})

# `firmware`: whatever is linked into an image. operator new may return null there.
add_library(firmware INTERFACE)
target_link_libraries(firmware INTERFACE common)
target_compile_options(firmware INTERFACE
  $<$<COMPILE_LANGUAGE:CXX>:-fno-exceptions -fno-rtti -fno-threadsafe-statics -fcheck-new>)

if(SANITIZE)
  # vptr needs the run-time type information that the firmware's objects don't have.
  target_compile_options(common INTERFACE
    -fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(common INTERFACE -fsanitize=address,undefined)
  target_compile_definitions(common INTERFACE SANITIZED)
endif()

# Natively the firmware's main is called by a program that has its own.
if(NOT BARE_METAL)
  target_compile_definitions(firmware INTERFACE main=firmware_main)
endif()

# These sum with fused multiply-adds, each of which would be a call on x86 processors from before 2013.
if(CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64)
  set_source_files_properties(camfirm/filters/DCN/modules/fd/MatrixKernels.cpp PROPERTIES COMPILE_OPTIONS -mfma)
endif()

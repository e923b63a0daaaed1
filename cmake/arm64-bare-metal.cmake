# Debian's cross compiler with picolibc; libstdc++ gives headers only and is never linked.
set(CMAKE_SYSTEM_NAME Generic)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_C_COMPILER aarch64-linux-gnu-gcc)
set(CMAKE_CXX_COMPILER aarch64-linux-gnu-g++)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)

set(picolibc /usr/lib/picolibc/aarch64-linux-gnu)
execute_process(COMMAND ${CMAKE_CXX_COMPILER} -dumpversion OUTPUT_VARIABLE version OUTPUT_STRIP_TRAILING_WHITESPACE)
execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=include
  OUTPUT_VARIABLE compiler_headers OUTPUT_STRIP_TRAILING_WHITESPACE)
set(cxx_headers /usr/aarch64-linux-gnu/include/c++/${version})
set(libc_headers "-isystem ${picolibc}/include -isystem ${compiler_headers}")
set(processor "-mcpu=cortex-a76 -mstrict-align -mno-outline-atomics -ffunction-sections -fdata-sections -fno-pic -fno-pie \
-fno-stack-protector -fno-asynchronous-unwind-tables -ftls-model=local-exec")

set(CMAKE_C_FLAGS_INIT "${processor} -nostdinc ${libc_headers}")
set(CMAKE_CXX_FLAGS_INIT "${processor} -nostdinc -nostdinc++ -isystem ${CMAKE_CURRENT_LIST_DIR}/picolibc++ \
-isystem ${cxx_headers} -isystem ${cxx_headers}/aarch64-linux-gnu ${libc_headers}")
set(CMAKE_ASM_FLAGS_INIT "-mcpu=cortex-a76")
set(PICOLIBC_LIBRARIES ${picolibc}/lib)

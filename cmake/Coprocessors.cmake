# The programs of the back-end scaler's two Cortex-M processors. The camera firmware carries their images in every build,
# as lists of words.
find_program(CLANG clang++ REQUIRED)
execute_process(COMMAND ${CLANG} -dumpversion OUTPUT_VARIABLE version)
set(clangWarnings -Wall -Wextra)
if(version MATCHES "^14\\.")  # as in Flags.cmake
  list(APPEND clangWarnings -Werror)
endif()
file(GLOB shared CONFIGURE_DEPENDS coprocessors/*.h coprocessors/*.ld)
set(loader camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11Coprocessors.cpp)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/coprocessors)

# An image is padded to `least` bytes, and must fit into `most`.
function(add_coprocessor name least most)
  set(source ${CMAKE_SOURCE_DIR}/coprocessors/${name}.cpp)
  set(image ${CMAKE_BINARY_DIR}/coprocessors/${name})
  add_custom_command(OUTPUT ${image}.inc DEPENDS ${source} ${shared} VERBATIM
    COMMAND ${CLANG} --target=thumbv7m-none-eabi -mcpu=cortex-m3 -std=c++20 -Os ${clangWarnings} -ffreestanding
      -fno-exceptions -fno-rtti -ffunction-sections -fwrapv -nostdlib -I${CMAKE_SOURCE_DIR} ${source} -o ${image}.bin
      -T ${CMAKE_SOURCE_DIR}/coprocessors/image.ld -Wl,--gc-sections,--oformat=binary,--defsym=codeBytes=${most}
    COMMAND truncate --size=>${least} ${image}.bin
    COMMAND od -An -v -tx4 ${image}.bin | sed -E "s/[0-9a-f]{8}/0x&,/g" > ${image}.inc)
  set_property(SOURCE ${loader} APPEND PROPERTY OBJECT_DEPENDS ${image}.inc)
endfunction()

add_coprocessor(warp 2940 4092)
add_coprocessor(sensor 1784 16380)
set_property(SOURCE ${loader} APPEND PROPERTY INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR})

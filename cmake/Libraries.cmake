# `camfirm.libraries`: LZ4 and LAPACK, which the camera firmware calls. The images link Debian's static arm64 builds,
# which tools/fetch-arm-libraries unpacks below build/ when they are missing.
add_library(camfirm.libraries INTERFACE)
if(BARE_METAL)
  set(ARM_LIBRARIES ${CMAKE_SOURCE_DIR}/build/arm-libraries CACHE PATH "Where the arm64 packages are unpacked")
  set(directory ${ARM_LIBRARIES}/usr/lib/aarch64-linux-gnu)
  if(NOT EXISTS ${directory}/liblz4.a)
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/fetch-arm-libraries ${ARM_LIBRARIES} COMMAND_ERROR_IS_FATAL ANY)
  endif()
  # LAPACK needs the mathematics library behind it, even where the firmware has not.
  target_link_libraries(camfirm.libraries INTERFACE
    ${directory}/lapack/liblapack.a ${directory}/blas/libblas.a ${directory}/liblz4.a
    -Wl,--start-group,-lm,-lc,--end-group)
  target_include_directories(camfirm.filters.PDE.lib SYSTEM PRIVATE ${ARM_LIBRARIES}/usr/include)
  # The firmware's error handler must be linked before LAPACK offers its own.
  target_link_options(camfirm.libraries INTERFACE LINKER:--undefined=xerbla_)
else()
  find_library(LAPACK_LIBRARY lapack REQUIRED)
  find_library(LZ4_LIBRARY lz4 REQUIRED)
  target_link_libraries(camfirm.libraries INTERFACE ${LAPACK_LIBRARY} ${LZ4_LIBRARY})
endif()
target_link_libraries(camfirm.drivers.PDE.lib INTERFACE camfirm.libraries)
target_link_libraries(camfirm.filters.PDE.lib INTERFACE camfirm.libraries)

# The library or test program of a source: the path of its directory, with dots. A subsystem of the camera firmware
# ("camfirm.drivers.SENSOR") takes in all its subdirectories.
function(name_of_directory variable source)
  get_filename_component(directory ${source} DIRECTORY)
  if(directory MATCHES "^(.*camfirm/((common|drivers|filters)/[^/]+|IspEngine|bases|controller|service))")
    set(directory ${CMAKE_MATCH_1})
  endif()
  string(REPLACE "/" "." name ${directory})
  set(${variable} ${name} PARENT_SCOPE)
endfunction()

# add_tree(<root> FIRMWARE|HOST)
#
# Makes one static library of each directory below <root> that holds sources, named after its path with dots
# ("camfirm.filters.IC"), and the interface library <root> (with dots) that links them all, in any order.
# Port files are chosen by their ending: X_native.cpp only natively; X_arm.cpp and .S only in the Arm images.
function(add_tree root kind)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}
    ${root}/*.cpp ${root}/*.c ${root}/*.S)
  if(BARE_METAL)
    list(FILTER sources EXCLUDE REGEX "_native\\.cpp$")
  else()
    list(FILTER sources EXCLUDE REGEX "(_arm\\.cpp|\\.S)$")
  endif()

  set(libraries "")
  foreach(source IN LISTS sources)
    name_of_directory(name ${source})
    set(library ${name}.lib)
    if(NOT TARGET ${library})
      add_library(${library} STATIC)
      if(kind STREQUAL FIRMWARE)
        target_link_libraries(${library} PRIVATE firmware)
        if(LATE AND root MATCHES "^(camfirm|sensfirm)$")
          target_compile_options(${library} PRIVATE -fsanitize-coverage=trace-pc)  # hardware/HwCompute_native.cpp
        endif()
      else()
        target_link_libraries(${library} PRIVATE common)
      endif()
      list(APPEND libraries ${library})
    endif()
    target_sources(${library} PRIVATE ${source})
  endforeach()

  string(REPLACE "/" "." tree ${root})
  add_library(${tree} INTERFACE)
  set_property(GLOBAL PROPERTY TREE_${tree} "${libraries}")
endfunction()

# Links a program with whole trees, whose libraries may call each other in circles.
function(link_trees target)
  set(all "")
  foreach(tree IN LISTS ARGN)
    get_property(libraries GLOBAL PROPERTY TREE_${tree})
    list(APPEND all ${libraries})
  endforeach()
  if(all)
    list(JOIN all "," group)
    target_link_libraries(${target} PRIVATE "$<LINK_GROUP:RESCAN,${group}>")
  endif()
endfunction()

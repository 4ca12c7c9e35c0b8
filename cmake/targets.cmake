# parlevo_library(<folder> [USES <folder>...] [LINKS <library>...])
#
# Makes a library of the sources in the current folder, except those named *_main.cpp, which are programs.
# USES names the folders whose headers it may include. Everything else it needs is declared in its upcalls.h;
# tests/project/layers.py holds the tree to that.
function(parlevo_library name)
    cmake_parse_arguments(arg "" "" "USES;LINKS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    list(FILTER sources EXCLUDE REGEX "_main\\.cpp$")
    add_library(${name} OBJECT ${sources})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
    foreach(folder ${arg_USES})
        if(NOT TARGET ${folder})  # still in pending/
            list(REMOVE_ITEM arg_USES ${folder})
        endif()
    endforeach()
    target_link_libraries(${name} PUBLIC ${arg_USES} ${arg_LINKS})
    set_property(GLOBAL APPEND PROPERTY PARLEVO_LIBRARIES ${name})
endfunction()

# parlevo_program(<name> <source>...): a program of the installation. The target "programs" builds them all.
add_custom_target(programs)
function(parlevo_program name)
    add_executable(${name} ${ARGN})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src)
    add_dependencies(programs ${name})
endfunction()

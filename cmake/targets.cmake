# parlevo_library(<folder> [LINKS <library>...])
#
# Makes a library of the sources in the current folder, except those named *_main.cpp, which are programs. It may use
# the folders that stand before it in src/CMakeLists.txt; tests/project/layers.py holds the tree to that.
function(parlevo_library name)
    cmake_parse_arguments(arg "" "" "LINKS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
    list(FILTER sources EXCLUDE REGEX "_main\\.cpp$")
    add_library(${name} OBJECT ${sources})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${name} PUBLIC ${arg_LINKS})
    set_property(GLOBAL APPEND PROPERTY PARLEVO_LIBRARIES ${name})
endfunction()

# parlevo_program(<name> <source>... [USES <folder>...]): a program of the installation, with the code of those folders
# but not of what they use in turn. The target "programs" builds them all.
add_custom_target(programs)
function(parlevo_program name)
    cmake_parse_arguments(arg "" "" "USES" ${ARGN})
    list(TRANSFORM arg_USES REPLACE ".+" "$<TARGET_OBJECTS:\\0>")
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS} ${arg_USES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src)
    add_dependencies(programs ${name})
endfunction()

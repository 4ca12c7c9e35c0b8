# How everything in the tree is compiled and linked.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_FLAGS_RELEASE "-O2")
set(CMAKE_CXX_FLAGS_DEBUG "-g1")
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)

add_compile_options(-Wall -Wextra -Wshadow -Wformat=2
    -Wno-missing-field-initializers             # table rows name only the columns they need
    -ffile-prefix-map=${PROJECT_SOURCE_DIR}/=)  # logs and crash reports say src/core/chan.cpp
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
    add_compile_options(-Wno-restrict)  # GCC 12 raises it wrongly for "text" + std::string
endif()
if(PARLEVO_WERROR)
    add_compile_options(-Werror)
endif()

if(PARLEVO_SANITIZE)
    add_compile_definitions(_GLIBCXX_ASSERTIONS PARLEVO_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
endif()

if(PARLEVO_FUZZ)
    add_compile_options(-O1 -fsanitize=fuzzer-no-link -w)  # warnings are the business of the other builds
    add_link_options(-fsanitize=fuzzer-no-link)
    if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 15)
        include_directories(BEFORE SYSTEM ${PROJECT_SOURCE_DIR}/tests/fuzz/clang14)
        list(PREPEND CMAKE_CXX_COMPILER_LAUNCHER ${PROJECT_SOURCE_DIR}/tests/fuzz/clang14/compile.sh)
    endif()
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

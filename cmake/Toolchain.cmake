# Language level, warnings, sanitizers, output folders, and the tools that speed a build up.

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "Build type" FORCE)
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_OPTIMIZE_DEPENDENCIES ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_INSTALL_RPATH "$ORIGIN" "$ORIGIN/../${CMAKE_INSTALL_LIBDIR}")

add_compile_options(-Wall -Wextra -Wnon-virtual-dtor -Wno-missing-field-initializers
    -fno-semantic-interposition -fno-math-errno)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # g++ 12 raises these falsely inside std::string, std::vector, std::optional and Eigen.
    add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-array-bounds
        -Wno-stringop-overflow -Wno-stringop-overread -Wno-psabi)
    if(QUARNEL_SANITIZERS MATCHES thread)
        add_compile_options(-Wno-tsan)  # Asio has fences, which that sanitizer cannot follow
    endif()
endif()
if(QUARNEL_WARNINGS_AS_ERRORS)
    add_compile_options(-Werror)
endif()

if(QUARNEL_SANITIZERS)
    add_compile_options(-fsanitize=${QUARNEL_SANITIZERS} -fno-sanitize-recover=all
        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${QUARNEL_SANITIZERS})
endif()

find_program(QUARNEL_CCACHE ccache)
if(QUARNEL_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
    # Relative paths let every checkout on a machine share one cache. The compiler lists anyway what a
    # source includes, which spares ccache a run of the preprocessor on each first build. In return,
    # a header's users compile again even where only a comment of it has changed.
    set(launcher
        env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        ${QUARNEL_CCACHE})
    # Where it cannot write, as in a read-only home, it fails instead of compiling. The trial ignores
    # old results, which it could still read, and the user's prefix, which may wait for other builds.
    set(trial ${PROJECT_BINARY_DIR}/CMakeFiles/ccache_trial)
    file(WRITE ${trial}.cpp "")
    execute_process(COMMAND env CCACHE_RECACHE=1 CCACHE_PREFIX= ${launcher}
            ${CMAKE_CXX_COMPILER} -c ${trial}.cpp -o ${trial}.o
        RESULT_VARIABLE failure OUTPUT_QUIET ERROR_QUIET)
    if(NOT failure)
        set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
    endif()
endif()

find_program(QUARNEL_MOLD mold)
if(QUARNEL_MOLD)
    # Without page-aligned segments, mold 1.10 can begin the read-only-after-relocation range in an
    # unmapped page, and the program then fails to load.
    add_link_options(-fuse-ld=mold LINKER:-z,separate-loadable-segments)
endif()

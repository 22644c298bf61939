# The functions with which a folder declares itself. They share these arguments:
#   SOURCES  the files to compile
#   USES     modules, by their folder's path, and shared libraries of ours, by name
#   LINKS    outside libraries (Dependencies.cmake)
# A target is named after its folder: core/src/base becomes core_src_base.

# Adds every folder below the given one that has a CMakeLists.txt, so no list of modules exists.
# More arguments go to add_subdirectory().
function(quarnel_add_folders root)
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${root}/CMakeLists.txt)
    foreach(list IN LISTS lists)
        cmake_path(GET list PARENT_PATH folder)
        add_subdirectory(${folder} ${ARGN})
    endforeach()
endfunction()

# Parses the shared arguments and sets `folder`, `target` and `dependencies`.
macro(_quarnel_parse flags single_values)
    cmake_parse_arguments(arg "${flags}" "${single_values}" "SOURCES;USES;LINKS" ${ARGN})
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "_" target "${folder}")
    string(REPLACE "/" "_" dependencies "${arg_USES}")
    list(APPEND dependencies ${arg_LINKS})
endmacro()

add_library(quarnel_headers INTERFACE)
target_include_directories(quarnel_headers INTERFACE
    ${PROJECT_SOURCE_DIR}/core/include ${PROJECT_SOURCE_DIR})
target_link_libraries(quarnel_headers INTERFACE Threads::Threads)

# A module: a static library, or headers alone when it has no SOURCES.
function(quarnel_add_module)
    _quarnel_parse("" "" ${ARGN})
    if(NOT arg_SOURCES)
        add_library(${target} INTERFACE)
        target_link_libraries(${target} INTERFACE quarnel_headers ${dependencies})
        return()
    endif()
    add_library(${target} STATIC ${arg_SOURCES})
    target_link_libraries(${target} PUBLIC quarnel_headers ${dependencies})
    if(folder MATCHES "^core/src/")
        target_sources(quarnelcore PRIVATE $<TARGET_OBJECTS:${target}>)
        target_link_libraries(quarnelcore PRIVATE ${target})
    endif()
endfunction()

# An installed shared library, lib<NAME>.so, known to other projects as Quarnel::<EXPORT_NAME>.
# Headers in the folder's include/ are public.
function(quarnel_add_library)
    _quarnel_parse("" "NAME;EXPORT_NAME" ${ARGN})
    if(NOT arg_EXPORT_NAME)
        string(REGEX REPLACE "^quarnel" "" arg_EXPORT_NAME ${arg_NAME})
    endif()
    add_library(${arg_NAME} SHARED ${arg_SOURCES})
    add_library(Quarnel::${arg_EXPORT_NAME} ALIAS ${arg_NAME})
    set_target_properties(${arg_NAME} PROPERTIES EXPORT_NAME ${arg_EXPORT_NAME}
        VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
    target_compile_features(${arg_NAME} PUBLIC cxx_std_20)
    target_include_directories(${arg_NAME} PUBLIC
        $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/core/include>
        $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}>
        $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
    target_link_libraries(${arg_NAME} PRIVATE Threads::Threads ${dependencies})
    if(quarnelcore IN_LIST dependencies)
        target_link_libraries(${arg_NAME} INTERFACE quarnelcore)
    endif()
    if(NOT QUARNEL_SANITIZERS)
        target_link_options(${arg_NAME} PRIVATE LINKER:--no-undefined)
    endif()
    if(IS_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}/include)
        target_include_directories(${arg_NAME} PUBLIC
            $<BUILD_INTERFACE:${CMAKE_CURRENT_SOURCE_DIR}/include>)
        install(DIRECTORY include/ TYPE INCLUDE)
    endif()
    install(TARGETS ${arg_NAME} EXPORT QuarnelTargets)
    if(target)  # so that it too can be used, and built, by its folder's path
        add_library(${target} ALIAS ${arg_NAME})
        add_custom_target(${target}_library DEPENDS ${arg_NAME})
    endif()
endfunction()

# An example program, bin/<the folder's name>.
function(quarnel_add_example)
    _quarnel_parse("" "" ${ARGN})
    cmake_path(GET folder FILENAME name)
    add_executable(${target} ${arg_SOURCES})
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${name})
    target_link_libraries(${target} PRIVATE ${dependencies})
endfunction()

# The GoogleTest program of the module that this folder mirrors, whose path is its CTest label.
#   NAME         tells apart a second program in one folder
#   PROCESSES    shares out the cases of a long one, which then starts before the others
function(quarnel_add_tests)
    _quarnel_parse("" "NAME;PROCESSES" ${ARGN})
    if(arg_NAME)
        string(APPEND target _${arg_NAME})
    endif()
    if(NOT arg_PROCESSES)
        set(arg_PROCESSES 1)
    endif()
    string(REGEX REPLACE "^tests/" "" label ${folder})
    add_executable(${target} ${arg_SOURCES})
    set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
    target_compile_options(${target} PRIVATE -O1)  # test code compiles in half the time
    target_link_libraries(${target} PRIVATE ${dependencies} tests_support GTest::gmock_main)
    foreach(part RANGE 1 ${arg_PROCESSES})
        math(EXPR index "${part} - 1")
        add_test(NAME ${label}/${arg_NAME}${part} COMMAND ${target})
        set_tests_properties(${label}/${arg_NAME}${part} PROPERTIES
            LABELS ${label} COST ${arg_PROCESSES}
            ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_PROCESSES};GTEST_SHARD_INDEX=${index}")
    endforeach()
endfunction()

# A program that scripts/bench runs under the folder's name.
function(quarnel_add_benchmark)
    _quarnel_parse("" "" ${ARGN})
    cmake_path(GET folder FILENAME name)
    add_executable(${target} ${arg_SOURCES})
    set_target_properties(${target} PROPERTIES
        OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bench)
    target_link_libraries(${target} PRIVATE ${dependencies} benchmarks_support tests_support)
    add_dependencies(all_benchmarks ${target})
endfunction()

# Python extension modules and their tests. Both functions take the arguments of Modules.cmake.

find_package(Python3 REQUIRED COMPONENTS Interpreter Development.Module NumPy)
set(python_version ${Python3_VERSION_MAJOR}${Python3_VERSION_MINOR})
find_package(Boost 1.74 REQUIRED python${python_version})

# What a binding names under LINKS.
add_library(boost_python INTERFACE)
target_link_libraries(boost_python INTERFACE Boost::python${python_version} Python3::Module)
target_compile_definitions(boost_python INTERFACE BOOST_BIND_GLOBAL_PLACEHOLDERS)
if(QUARNEL_SANITIZERS MATCHES undefined)
    # Boost.Python reads an instance's vtable pointer after this check has nulled it.
    target_compile_options(boost_python INTERFACE -fno-sanitize=vptr)
endif()

cmake_path(GET Python3_SITEARCH FILENAME site_folder)  # Debian says dist-packages
set(QUARNEL_PYTHON_INSTALL_DIR
    lib/python${Python3_VERSION_MAJOR}.${Python3_VERSION_MINOR}/${site_folder}
    CACHE STRING "Where the Python modules are installed, below the prefix")

add_custom_target(python_modules)

# An installed extension module, python/<the folder's name>.so.
function(quarnel_add_python_module)
    _quarnel_parse("" "" ${ARGN})
    cmake_path(GET folder FILENAME name)
    file(RELATIVE_PATH to_libraries /${QUARNEL_PYTHON_INSTALL_DIR} /${CMAKE_INSTALL_LIBDIR})
    Python3_add_library(${target} MODULE WITH_SOABI ${arg_SOURCES})
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${name}
        LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/python
        INSTALL_RPATH "$ORIGIN/${to_libraries}")
    target_link_libraries(${target} PRIVATE quarnel_headers boost_python ${dependencies})
    target_link_options(${target} PRIVATE LINKER:--exclude-libs,ALL)
    install(TARGETS ${target} LIBRARY DESTINATION ${QUARNEL_PYTHON_INSTALL_DIR})
    add_dependencies(python_modules ${target})
endfunction()

# The interpreter is built without sanitizers, so their run-time library has to be loaded ahead of
# it, and the C++ library too, whose `throw` they intercept. Python itself leaks at exit.
function(_quarnel_python_sanitizer_environment result)
    if(QUARNEL_SANITIZERS MATCHES address)
        set(runtime libasan.so)
    elseif(QUARNEL_SANITIZERS MATCHES thread)
        set(runtime libtsan.so)
    else()
        return()
    endif()
    execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=${runtime}
        OUTPUT_VARIABLE runtime OUTPUT_STRIP_TRAILING_WHITESPACE)
    set(${result} LD_PRELOAD=${runtime}:libstdc++.so.6 ASAN_OPTIONS=detect_leaks=0 PARENT_SCOPE)
endfunction()

# A CTest test for each unittest file, with the modules of this build on its path.
function(quarnel_add_python_tests)
    _quarnel_parse("" "" ${ARGN})
    string(REGEX REPLACE "^tests/" "" label ${folder})
    add_custom_target(${target})
    add_dependencies(${target} python_modules)

    set(environment)
    _quarnel_python_sanitizer_environment(environment)
    list(APPEND environment PYTHONPATH=${PROJECT_BINARY_DIR}/python PYTHONDONTWRITEBYTECODE=1)
    foreach(file IN LISTS arg_SOURCES)
        cmake_path(GET file STEM name)
        add_test(NAME ${label}/${name}
            COMMAND ${Python3_EXECUTABLE} ${CMAKE_CURRENT_SOURCE_DIR}/${file})
        set_tests_properties(${label}/${name} PROPERTIES
            LABELS ${label} COST 1000
            ENVIRONMENT "${environment}")
    endforeach()
endfunction()

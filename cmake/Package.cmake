# What `cmake --install` gives another project: headers and find_package(Quarnel).

include(CMakePackageConfigHelpers)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Quarnel)

install(DIRECTORY ${PROJECT_SOURCE_DIR}/core/include/ TYPE INCLUDE)
install(EXPORT QuarnelTargets NAMESPACE Quarnel:: FILE QuarnelConfig.cmake
    DESTINATION ${package_folder})
write_basic_package_version_file(QuarnelConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${PROJECT_BINARY_DIR}/QuarnelConfigVersion.cmake DESTINATION ${package_folder})

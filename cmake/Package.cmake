# What `cmake --install` gives another project: headers and find_package(Quarnel).

include(CMakePackageConfigHelpers)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Quarnel)

# The SDK exports its public classes alone: nothing of the static libraries that it takes in.
set(export_map ${CMAKE_CURRENT_LIST_DIR}/exports.map)
target_link_options(quarnelcore PRIVATE
    LINKER:--exclude-libs,libgeotranz.a LINKER:--version-script=${export_map})
set_property(TARGET quarnelcore APPEND PROPERTY LINK_DEPENDS ${export_map})

install(DIRECTORY ${PROJECT_SOURCE_DIR}/core/include/ TYPE INCLUDE)
install(DIRECTORY ${PROJECT_SOURCE_DIR}/docs ${PROJECT_SOURCE_DIR}/examples TYPE DOC)
install(FILES ${PROJECT_SOURCE_DIR}/README.md TYPE DOC)  # which a guide refers to
install(EXPORT QuarnelTargets NAMESPACE Quarnel:: FILE QuarnelConfig.cmake
    DESTINATION ${package_folder})
write_basic_package_version_file(QuarnelConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/QuarnelConfigVersion.cmake DESTINATION ${package_folder})

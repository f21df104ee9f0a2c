include(CMakePackageConfigHelpers)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/qorcv)
write_basic_package_version_file(qorcv-config-version.cmake COMPATIBILITY SameMajorVersion)
install(TARGETS qorcvz6 qorcore EXPORT qorcv)
install(EXPORT qorcv NAMESPACE qorcv:: FILE qorcv-config.cmake DESTINATION ${package_folder})
install(FILES ${PROJECT_BINARY_DIR}/qorcv-config-version.cmake DESTINATION ${package_folder})
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

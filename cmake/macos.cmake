# What the libraries are called on macOS. Programs ask for them by these names, which have no folder and no ending, and
# refuse versions older than the one that they were linked with.
foreach(library qorcore qorcvz6)
    set_target_properties(${library} PROPERTIES SUFFIX "" INSTALL_NAME_DIR "" BUILD_WITH_INSTALL_NAME_DIR ON
        MACHO_CURRENT_VERSION ${PROJECT_VERSION} MACHO_COMPATIBILITY_VERSION ${PROJECT_VERSION})
    target_link_options(${library} PRIVATE -nostdlib++) # of the C++ library they need the headers alone
    # `-lqorcvz6` looks for a file with this ending.
    file(CREATE_LINK lib${library} ${PROJECT_BINARY_DIR}/lib${library}.dylib SYMBOLIC)
    install(FILES ${PROJECT_BINARY_DIR}/lib${library}.dylib TYPE LIB)
endforeach()

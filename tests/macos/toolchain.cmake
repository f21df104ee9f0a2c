# Builds for macOS on Linux, as CMake does on a Mac, with LLVM's compiler, linker and C++ headers and musl's C headers.
set(sdk ${CMAKE_CURRENT_LIST_DIR}/sdk)
set(packages ${CMAKE_CURRENT_LIST_DIR}/../../build/packages)
set(ENV{PATH} "${sdk}/usr/bin:$ENV{PATH}")
set(CMAKE_SYSTEM_NAME Darwin)
set(CMAKE_OSX_SYSROOT ${sdk})
set(CMAKE_CXX_COMPILER clang++-19)
set(CMAKE_CXX_COMPILER_TARGET x86_64-apple-macos13)
set(CMAKE_CXX_STANDARD_INCLUDE_DIRECTORIES ${packages}/libc++-19-dev/usr/lib/llvm-19/include/c++/v1
    ${sdk}/usr/include ${packages}/musl-dev/usr/include/x86_64-linux-musl)
set(CMAKE_CXX_FLAGS_INIT "-nostdinc++ -D_GNU_SOURCE -D_LIBCPP_HAS_NO_LOCALIZATION")
set(CMAKE_SHARED_LINKER_FLAGS_INIT -fuse-ld=lld)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY) # a program would need more of the system than is here

# A program for each file: test_NAME, bench_NAME and the example. A broken family breaks its own programs only.
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
enable_testing()

add_custom_target(tests)
find_sources(tests tests)
foreach(file ${tests})
    cmake_path(GET file STEM name)
    add_executable(test_${name} ${file})
    target_include_directories(test_${name} PRIVATE tests)
    target_link_libraries(test_${name} PRIVATE internal qorcvz6 qorcore GTest::gtest_main)
    add_test(NAME ${name} COMMAND test_${name})
    add_dependencies(tests test_${name})
endforeach()

if(NOT QOR_FAMILIES)
    add_test(NAME exports COMMAND sh ${PROJECT_SOURCE_DIR}/tests/package/exports.sh
        $<TARGET_FILE:qorcvz6> ${PROJECT_SOURCE_DIR}/include)
endif()
if(CMAKE_BUILD_TYPE STREQUAL Release)
    add_test(NAME package COMMAND sh ${PROJECT_SOURCE_DIR}/tests/package/check.sh ${PROJECT_BINARY_DIR})
endif()

add_library(measuring STATIC bench/support/main.cpp)
target_include_directories(measuring PUBLIC bench)
target_link_libraries(measuring PUBLIC internal benchmark::benchmark)

find_sources(benches bench)
foreach(file ${benches})
    cmake_path(GET file STEM name)
    add_executable(bench_${name} ${file})
    target_link_libraries(bench_${name} PRIVATE measuring qorcvz6 qorcore)
endforeach()

add_executable(picture examples/picture.cpp examples/bmp.cpp)
target_link_libraries(picture PRIVATE qorcvz6)

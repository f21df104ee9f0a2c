# The examples, in C99. They alone read and write picture files, with stb.
find_path(STB stb/stb_image.h REQUIRED)

enable_language(C)
add_custom_target(examples)
foreach(name edges track segments)
    add_executable(example_${name} examples/${name}.c examples/picture.c)
    set_target_properties(example_${name} PROPERTIES C_STANDARD 99 C_EXTENSIONS OFF)
    target_compile_options(example_${name} PRIVATE -Wall -Wextra -pedantic)
    target_include_directories(example_${name} SYSTEM PRIVATE ${STB})
    target_link_libraries(example_${name} PRIVATE qorcv::qorcv m)
    add_dependencies(examples example_${name})
endforeach()

add_test(NAME example_refuses_other_files COMMAND example_edges ${PROJECT_SOURCE_DIR}/README.md)
set_tests_properties(example_refuses_other_files PROPERTIES WILL_FAIL ON)
add_test(NAME example_tells_of_a_cut_file COMMAND sh -c "head -c 33 \"$1\" > cut.png && \"$0\" cut.png"
    $<TARGET_FILE:example_edges> ${PROJECT_SOURCE_DIR}/examples/edges.png)
set_tests_properties(example_tells_of_a_cut_file PROPERTIES PASS_REGULAR_EXPRESSION "as a picture: [A-Za-z]")
add_test(NAME example_finds_the_drawn_segments COMMAND example_segments)
set_tests_properties(example_finds_the_drawn_segments PROPERTIES PASS_REGULAR_EXPRESSION "^17 segments")
add_dependencies(tests examples)

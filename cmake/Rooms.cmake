# A room is a set of folders under src/ compiled into one OBJECT library, with one test program for
# the `*_test.cc` beside its sources. Objects, not archives: much of the code registers itself from
# static initialisers, which a linker drops from an archive.

set(generated ${CMAKE_BINARY_DIR}/generated)
# Some message fields are marked as deprecated and still read.
set(warnings -Wall -Wextra -Werror -Wno-missing-field-initializers -Wno-deprecated-declarations)

function(our_code target)
  target_include_directories(${target} BEFORE PRIVATE src/platform/openfst src ${CMAKE_SOURCE_DIR})
  target_include_directories(${target} SYSTEM PRIVATE ${generated})
  target_compile_options(${target} PRIVATE ${warnings} -ffp-contract=off)
  target_link_libraries(${target} PRIVATE dependencies)
  get_property(messages GLOBAL PROPERTY message_targets)
  if(messages)
    add_dependencies(${target} ${messages})
  endif()
endfunction()

function(link_rooms target)
  get_property(rooms GLOBAL PROPERTY rooms)
  target_link_libraries(${target} PRIVATE ${rooms})
endfunction()

function(remember_tests name tests)
  get_property(rooms GLOBAL PROPERTY rooms)
  set_property(GLOBAL APPEND PROPERTY tested_rooms ${name})
  set_property(GLOBAL PROPERTY ${name}_tests ${tests})
  set_property(GLOBAL PROPERTY ${name}_sees ${rooms})
endfunction()

function(room name)
  set(sources)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE found CONFIGURE_DEPENDS ${folder}/*.cc)
    list(APPEND sources ${found})
  endforeach()
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_(test|main)\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  list(JOIN ARGN " " folders)
  set_property(GLOBAL APPEND PROPERTY room_folders "${folders}")
  if(sources)
    add_library(${name} OBJECT ${sources})
    our_code(${name})
    set_property(GLOBAL APPEND PROPERTY rooms ${name})
  endif()
  if(tests)
    remember_tests(${name} "${tests}")
  endif()
endfunction()

# Compiles once what most files of these rooms include. Each file still includes what it uses:
# `cmake --preset release -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON` builds without.
function(precompile_headers)
  file(CONFIGURE OUTPUT precompiled.cc CONTENT "")
  add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cc)
  target_precompile_headers(precompiled PRIVATE
    <algorithm> <functional> <map> <memory> <optional> <string> <string_view> <vector>
    <absl/container/flat_hash_map.h> <absl/strings/str_cat.h> <absl/strings/str_split.h>
    <inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h>)
  our_code(precompiled)
  foreach(room ${ARGN})
    target_precompile_headers(${room} REUSE_FROM precompiled)
    # ccache asks for it. With it, the precompiled header itself would be taken for what it was
    # before a message changed.
    target_compile_options(${room} PRIVATE -fpch-preprocess)
  endforeach()
endfunction()

# Generates and compiles the messages whose path holds (ONLY) or lacks (EXCLUDE) a text.
function(message_room name mode text)
  file(GLOB_RECURSE protos CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/src src/*.proto)
  if(mode STREQUAL ONLY)
    list(FILTER protos INCLUDE REGEX ${text})
  else()
    list(FILTER protos EXCLUDE REGEX ${text})
  endif()
  if(NOT protos)
    return()
  endif()
  file(MAKE_DIRECTORY ${generated})
  set(sources)
  foreach(proto ${protos})
    string(REGEX REPLACE "\\.proto$" "" stem ${proto})
    add_custom_command(
      OUTPUT ${generated}/${stem}.pb.cc ${generated}/${stem}.pb.h
      COMMAND protobuf::protoc -I ${CMAKE_SOURCE_DIR}/src --cpp_out=${generated} ${proto}
      DEPENDS src/${proto} VERBATIM)
    list(APPEND sources ${generated}/${stem}.pb.cc)
  endforeach()
  add_library(${name} OBJECT ${sources})
  target_include_directories(${name} SYSTEM PRIVATE ${generated})
  target_link_libraries(${name} PRIVATE dependencies)
  # Generated code is large and not ours to check: sanitizer builds take it as it is. But one that
  # doesn't see its locks takes what they guard for races.
  if(NOT CMAKE_CXX_FLAGS MATCHES fsanitize=thread)
    target_compile_options(${name} PRIVATE -fno-sanitize=all)
  endif()
  get_property(earlier GLOBAL PROPERTY message_targets)
  if(earlier)
    add_dependencies(${name} ${earlier})
  endif()
  set_property(GLOBAL APPEND PROPERTY message_targets ${name})
  set_property(GLOBAL APPEND PROPERTY rooms ${name})
endfunction()

# Generates the headers of all FlatBuffers schemas, with the forms that build and change a buffer:
# `a/b.fbs` gives `a/b_generated.h`.
function(flat_buffers)
  file(GLOB_RECURSE schemas CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/src src/*.fbs)
  file(GLOB_RECURSE for_tests CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} testing/*.fbs)
  set(headers)
  foreach(schema ${schemas} ${for_tests})
    cmake_path(GET schema PARENT_PATH folder)
    string(REGEX REPLACE "\\.fbs$" "_generated.h" header ${generated}/${schema})
    set(source ${CMAKE_SOURCE_DIR}/src/${schema})
    if(NOT EXISTS ${source})
      set(source ${CMAKE_SOURCE_DIR}/${schema})
    endif()
    add_custom_command(
      OUTPUT ${header}
      COMMAND flatbuffers::flatc --cpp --gen-object-api -o ${generated}/${folder} ${source}
      DEPENDS ${source} VERBATIM)
    list(APPEND headers ${header})
  endforeach()
  if(headers)
    add_custom_target(flat_buffers DEPENDS ${headers})
    set_property(GLOBAL APPEND PROPERTY message_targets flat_buffers)
  endif()
endfunction()

# The shared library that the host loads, made of every room above and the JNI entry points.
function(engine_library name folder)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cc)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  file(CONFIGURE OUTPUT empty.cc CONTENT "")  # written once, so that nothing links anew
  add_library(${name} SHARED ${sources} ${CMAKE_BINARY_DIR}/empty.cc)
  our_code(${name})
  link_rooms(${name})
  target_link_options(${name} PRIVATE -Wl,--no-undefined)
  if(tests)
    remember_tests(${name} "${tests}")
    # Its tests see it as the host does. They hold no room: protobuf refuses messages that come twice.
    set_property(GLOBAL PROPERTY ${name}_sees "")
  endif()
endfunction()

# Fixtures that tests, examples and benchmarks share, and with them the test program of every room.
# An archive: a test program takes from it only what it uses, so it needs no room below its own.
function(test_programs folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cc)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_(test|main)\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  add_library(testing STATIC ${sources})
  our_code(testing)
  target_compile_definitions(testing PRIVATE JAVA_CLASS_PATH="${java_class_path}")
  if(tests)
    remember_tests(testing "${tests}")
  endif()
  get_property(tested GLOBAL PROPERTY tested_rooms)
  foreach(room ${tested})
    get_property(tests GLOBAL PROPERTY ${room}_tests)
    get_property(rooms GLOBAL PROPERTY ${room}_sees)
    add_executable(${room}_test ${tests} ${folder}/test_main.cc)
    if(rooms)
      target_sources(${room}_test PRIVATE ${folder}/vlog_main.cc)
    endif()
    our_code(${room}_test)
    target_link_libraries(${room}_test PRIVATE ${rooms} testing GTest::gtest GTest::gmock
                          ${JNI_LIBRARIES})
    target_compile_definitions(${room}_test PRIVATE TEST_DATA="${CMAKE_SOURCE_DIR}/testing/data")
    add_test(NAME ${room} COMMAND ${room}_test)
    set(suppressions suppressions=${CMAKE_SOURCE_DIR}/testing)
    set_tests_properties(${room} PROPERTIES ENVIRONMENT
      "LSAN_OPTIONS=${suppressions}/lsan.supp;TSAN_OPTIONS=${suppressions}/tsan.supp")
    # The libraries are not instrumented: they only notice freed memory that has changed.
    set_tests_properties(${room} PROPERTIES ENVIRONMENT_MODIFICATION
      ASAN_OPTIONS=path_list_append:max_free_fill_size=4096)
  endforeach()
  if(TARGET quorble5_test)  # these load the library itself into a JVM
    set(lists ${CMAKE_SOURCE_DIR}/examples/data)
    target_compile_definitions(quorble5_test PRIVATE
      ENGINE_LIBRARY="$<TARGET_FILE:quorble5>"
      MODEL_PROGRAM="$<TARGET_FILE:model> --user-words --literals ${lists}/words.tsv ${lists}/pairs.tsv"
      LANGUAGES_PROGRAM="$<TARGET_FILE:languages> ${lists}/languages")
    add_dependencies(quorble5_test quorble5 host model languages)
    add_dependencies(session_test host)
  endif()
endfunction()

# One program for each `*_main.cc` of a folder, named after its file and perhaps with an ending.
function(tool_programs folder)
  file(GLOB mains CONFIGURE_DEPENDS ${folder}/*_main.cc)
  get_property(rooms GLOBAL PROPERTY rooms)
  foreach(main ${mains})
    cmake_path(GET main STEM program)
    string(REGEX REPLACE "_main$" "${ARGV1}" program ${program})
    add_executable(${program} ${main} testing/vlog_main.cc)
    our_code(${program})
    target_link_libraries(${program} PRIVATE ${rooms} testing ${JNI_LIBRARIES} benchmark::benchmark)
  endforeach()
endfunction()

# A test that no room includes what lies below it.
function(test_order_of_rooms)
  get_property(folders GLOBAL PROPERTY room_folders)
  add_test(NAME order_of_rooms COMMAND ${CMAKE_SOURCE_DIR}/cmake/order-of-rooms.sh ${folders}
           WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
endfunction()

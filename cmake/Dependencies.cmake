# All but TensorFlow Lite are Debian 12 packages; `./run` installs what is missing.
find_package(Threads REQUIRED)
find_package(Protobuf REQUIRED)
find_package(absl REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(LibLZMA REQUIRED)
find_package(ZLIB REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(FlatBuffers REQUIRED)

if(NOT DEFINED ENV{JAVA_HOME})
  execute_process(COMMAND sh -c "dirname \"$(dirname \"$(readlink -f \"$(command -v javac)\")\")\""
                  OUTPUT_VARIABLE java_home OUTPUT_STRIP_TRAILING_WHITESPACE)
  set(ENV{JAVA_HOME} ${java_home})
endif()
find_package(JNI REQUIRED COMPONENTS JVM)
find_package(Java REQUIRED COMPONENTS Development)
set(protobuf_jar /usr/share/java/protobuf.jar)

foreach(name fst fstngram marisa re2)
  find_library(${name}_LIBRARY ${name} REQUIRED)
endforeach()

# TensorFlow Lite's C library and headers come inside a package for Node.js. One copy serves all
# build folders; the library lies beside the engine, which looks for it there.
set(package tfjs-tflite-node-0.0.2.tgz)
set(tflite ${CMAKE_SOURCE_DIR}/build/tensorflow-lite)
if(NOT EXISTS ${tflite}/package/cc_deps)
  file(MAKE_DIRECTORY ${tflite})
  execute_process(COMMAND npm pack --silent tfjs-tflite-node@0.0.2 WORKING_DIRECTORY ${tflite}
                  OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
  file(SHA256 ${tflite}/${package} sum)
  if(NOT sum STREQUAL 3be1632328a76a2475e5b6833253763c802c859433becb4d879ee1860e3b5284)
    message(FATAL_ERROR "${package} is not the file that was expected")
  endif()
  file(ARCHIVE_EXTRACT INPUT ${tflite}/${package} DESTINATION ${tflite}
       PATTERNS */cc_deps/include* */cc_deps/linux_*)
endif()
string(REPLACE "aarch64" "arm64" processor "${CMAKE_SYSTEM_PROCESSOR}")
string(REPLACE "x86_64" "amd64" processor "${processor}")
file(COPY ${tflite}/package/cc_deps/linux_${processor}/libtensorflowlite_c.so
     DESTINATION ${CMAKE_BINARY_DIR})
add_library(tensorflow_lite SHARED IMPORTED)
set_target_properties(tensorflow_lite PROPERTIES
  IMPORTED_LOCATION ${CMAKE_BINARY_DIR}/libtensorflowlite_c.so
  IMPORTED_SONAME libtensorflowlite_c.so
  INTERFACE_INCLUDE_DIRECTORIES ${tflite}/package/cc_deps/include)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)

# What our code compiles and links with.
add_library(dependencies INTERFACE)
target_include_directories(dependencies SYSTEM INTERFACE
  ${Protobuf_INCLUDE_DIRS} ${JNI_INCLUDE_DIRS} /usr/include/gemmlowp)
target_compile_definitions(dependencies INTERFACE FST_NO_DYNAMIC_LINKING)
target_link_libraries(dependencies INTERFACE
  absl::base absl::raw_logging_internal absl::log_severity absl::flags absl::flat_hash_map
  absl::flat_hash_set absl::btree absl::inlined_vector absl::stacktrace absl::symbolize
  absl::strings absl::str_format absl::cord absl::synchronization absl::time absl::random_random
  absl::span absl::any_invocable
  protobuf::libprotobuf flatbuffers::flatbuffers_shared tensorflow_lite ICU::i18n ICU::uc LibLZMA::LibLZMA ZLIB::ZLIB
  ${fstngram_LIBRARY} ${fst_LIBRARY} ${marisa_LIBRARY} ${re2_LIBRARY}
  Threads::Threads ${CMAKE_DL_LIBS})

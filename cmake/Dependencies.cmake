# Everything here is a Debian 12 package; `./run` installs what is missing.
find_package(Threads REQUIRED)
find_package(Protobuf REQUIRED)
find_package(absl REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(LibLZMA REQUIRED)
find_package(ZLIB REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

if(NOT DEFINED ENV{JAVA_HOME})
  execute_process(COMMAND sh -c "dirname \"$(dirname \"$(readlink -f \"$(command -v javac)\")\")\""
                  OUTPUT_VARIABLE java_home OUTPUT_STRIP_TRAILING_WHITESPACE)
  set(ENV{JAVA_HOME} ${java_home})
endif()
find_package(JNI REQUIRED COMPONENTS JVM)

foreach(name fst fstngram marisa re2)
  find_library(${name}_LIBRARY ${name} REQUIRED)
endforeach()

# What our code compiles and links with.
add_library(dependencies INTERFACE)
target_include_directories(dependencies SYSTEM INTERFACE
  ${Protobuf_INCLUDE_DIRS} ${JNI_INCLUDE_DIRS})
target_compile_definitions(dependencies INTERFACE FST_NO_DYNAMIC_LINKING)
target_link_libraries(dependencies INTERFACE
  absl::base absl::raw_logging_internal absl::log_severity absl::flags absl::flat_hash_map
  absl::flat_hash_set absl::btree absl::inlined_vector absl::stacktrace absl::symbolize
  absl::strings absl::str_format absl::cord absl::synchronization absl::time absl::random_random
  absl::span absl::any_invocable
  protobuf::libprotobuf ICU::i18n ICU::uc LibLZMA::LibLZMA ZLIB::ZLIB
  ${fstngram_LIBRARY} ${fst_LIBRARY} ${marisa_LIBRARY} ${re2_LIBRARY}
  Threads::Threads ${CMAKE_DL_LIBS})

# The host's classes with their tests, and the messages they speak: `build/.../java`.
function(java_classes name folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.java)
  file(GLOB_RECURSE protos CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/src src/*.proto)
  list(FILTER protos EXCLUDE REGEX "usage-log|metrics")  # huge, and the host reads none
  list(TRANSFORM protos PREPEND ${CMAKE_SOURCE_DIR}/src/ OUTPUT_VARIABLE proto_files)
  set(classes ${CMAKE_BINARY_DIR}/java)
  set(javac ${Java_JAVAC_EXECUTABLE} -J-XX:TieredStopAtLevel=1 -nowarn -encoding UTF-8 -d ${classes})
  # What these need is found by itself.
  set(messages ${generated}/java/keyboard)
  set(roots ${messages}/decoder/Keyboard.java ${messages}/decoder/KeyboardDecoder.java ${messages}/decoder/crank/Crank.java
      ${messages}/decoder/KeyboardDynamicLm.java
      ${messages}/logging/halvoren/HalvorenRuntime.java
      ${messages}/spatial_model/portable/SpatialModelTraining.java)
  # Without `lite`, fields called `descriptor` would not compile.
  add_custom_command(
    OUTPUT ${classes}.messages
    COMMAND ${CMAKE_COMMAND} -E make_directory ${generated}/java
    COMMAND protobuf::protoc -I ${CMAKE_SOURCE_DIR}/src --java_out=lite:${generated}/java ${protos}
    COMMAND ${javac} -cp ${protobuf_jar} -sourcepath ${generated}/java ${roots}
    COMMAND ${CMAKE_COMMAND} -E touch ${classes}.messages
    DEPENDS ${proto_files} VERBATIM)
  add_custom_command(
    OUTPUT ${classes}.host
    COMMAND ${javac} -cp ${protobuf_jar}:${classes} ${sources}
    COMMAND ${CMAKE_COMMAND} -E touch ${classes}.host
    DEPENDS ${sources} ${classes}.messages VERBATIM)
  add_custom_target(${name} DEPENDS ${classes}.host)
  set(java_class_path ${classes}:${protobuf_jar} PARENT_SCOPE)
endfunction()

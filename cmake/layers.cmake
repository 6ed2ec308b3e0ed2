# A layer is one folder of src/ built as an object library. It sees its own headers
# and those of the layers below it, so an include that points upwards does not compile.
set(LAYERS fundamental basic libcorvane shared core)

foreach(layer ${LAYERS})
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/include/${layer})
    file(CREATE_LINK ${CMAKE_SOURCE_DIR}/src/${layer} ${CMAKE_BINARY_DIR}/include/${layer}/${layer} SYMBOLIC)
endforeach()

function(add_layer layer)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${layer}/*.cpp)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/nothing.cpp CONTENT "")
    add_library(${layer} OBJECT ${sources} ${CMAKE_BINARY_DIR}/nothing.cpp)
    target_compile_options(${layer} PRIVATE -fno-exceptions -fno-rtti -fno-threadsafe-statics -fvisibility=hidden)
    target_link_libraries(${layer} PRIVATE house-style)
    foreach(below ${LAYERS})
        target_include_directories(${layer} PRIVATE ${CMAKE_BINARY_DIR}/include/${below})
        if(below STREQUAL layer)
            break()
        endif()
    endforeach()
endfunction()

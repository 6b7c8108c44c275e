# qo_generate(<target> <folder of definitions> <output folder>): makes the code that follows from the definitions, and
# these targets of it:
#   <target>_sdk                  the application's headers
#   <target>_shapes               the descriptions of the records that interfaces may share
#   <target>_<Interface>          records, tables, and the two adaptors for the direction in which the library uses it
#   <target>_<Interface>_reverse  the two adaptors for the other direction; built only for whoever links them
#   <target>, <target>_reverse    the same for all interfaces
# The SDK object's getters and setters are in <output folder>/clientlib/SdkInterfaces.cpp.
# CMake notices by itself when a definition comes or goes.
function(qo_generate target definitions output)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${definitions} ${definitions}/*.interface ${definitions}/*.types)

    add_library(${target}_sdk INTERFACE)
    add_dependencies(${target}_sdk ${target}_generated)
    target_include_directories(${target}_sdk INTERFACE ${output}/sdk)
    target_link_libraries(${target}_sdk INTERFACE Boost::headers)
    add_library(${target} INTERFACE)
    add_library(${target}_reverse INTERFACE)

    set(small $<$<CONFIG:Release>:-Os>)  # generated code is plentiful and only passes values on

    add_library(${target}_shapes STATIC ${output}/platform/SharedShapes.cpp)
    target_include_directories(${target}_shapes PUBLIC ${output}/platform)
    target_compile_options(${target}_shapes PRIVATE ${small})
    target_link_libraries(${target}_shapes PUBLIC ${target}_sdk qo_members qocl)

    set(made ${output}/sdk/qo/sdk/DuvodarUD.h ${output}/clientlib/SdkInterfaces.h ${output}/clientlib/SdkInterfaces.cpp
        ${output}/platform/SharedShapes.cpp)
    foreach(file ${files})
        string(REGEX REPLACE "\\.[a-z]+$" "" path ${file})
        list(APPEND made ${output}/sdk/qo/sdk/${path}.h ${output}/platform/qo/iface/mgr/${path}.h)
        if(NOT file MATCHES "\\.interface$")
            continue()
        endif()

        set(tables ${output}/platform/${path}.cpp)
        set(calling ${output}/jsonws/${path}Facade.cpp ${output}/fcallcpp/${path}Client.cpp)
        set(serving ${output}/jsonws/${path}Provider.cpp ${output}/fcallcpp/${path}Facade.cpp)
        list(APPEND made ${tables} ${calling} ${serving}
            ${output}/jsonws/qo/iface/adaptor/jsonws/${path}.h
            ${output}/fcallcpp/qo/iface/adaptor/fcallcpp/${path}Client.h
            ${output}/fcallcpp/qo/iface/adaptor/fcallcpp/${path}Facade.h)

        get_filename_component(name ${path} NAME)
        set(used ${target}_${name})
        file(STRINGS ${definitions}/${file} isServedByApplication REGEX "^[^#]*served by the application")
        if(isServedByApplication)
            add_library(${used} STATIC ${tables} ${serving})
            add_library(${used}_reverse STATIC EXCLUDE_FROM_ALL ${calling})
        else()
            add_library(${used} STATIC ${tables} ${calling})
            add_library(${used}_reverse STATIC EXCLUDE_FROM_ALL ${serving})
        endif()
        # Reading the headers is most of the compile time, so the sources of a target are compiled as one.
        set_target_properties(${used} ${used}_reverse PROPERTIES UNITY_BUILD ON)
        target_include_directories(${used} PUBLIC ${output}/jsonws ${output}/fcallcpp)
        target_link_libraries(${used} PUBLIC ${target}_shapes qo_jsonws qo_fcallcpp)
        target_compile_options(${used} PRIVATE ${small})
        target_link_libraries(${used}_reverse PUBLIC ${used})
        target_link_libraries(${target} INTERFACE ${used})
        target_link_libraries(${target}_reverse INTERFACE ${used}_reverse)
    endforeach()

    list(TRANSFORM files PREPEND ${definitions}/)
    add_custom_command(
        OUTPUT ${made}
        COMMAND idlgen ${definitions} ${output}
        DEPENDS idlgen ${files} ${definitions}/catalogue
        COMMENT "Generating code from the definitions of interfaces"
        VERBATIM)
    add_custom_target(${target}_generated DEPENDS ${made})
endfunction()

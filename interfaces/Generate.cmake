# qo_generate(<target> <folder of definitions> <output folder>): makes the code that follows from the definitions. The
# output folder then has sdk/, platform/, jsonws/, fcallcpp/ and clientlib/, each to be searched for headers; the sources
# are listed in <target>_platform, <target>_jsonws, <target>_fcallcpp and <target>_clientlib. CMake notices by itself when a
# definition comes or goes.
function(qo_generate target definitions output)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${definitions} ${definitions}/*.interface ${definitions}/*.types)
    set(platform)
    set(jsonws)
    set(fcallcpp)
    set(clientlib ${output}/clientlib/SdkInterfaces.cpp)
    set(headers ${output}/sdk/qo/sdk/DuvodarUD.h ${output}/clientlib/SdkInterfaces.h)
    foreach(file ${files})
        string(REGEX REPLACE "\\.[a-z]+$" "" path ${file})
        list(APPEND headers ${output}/sdk/qo/sdk/${path}.h ${output}/platform/qo/iface/mgr/${path}.h)
        if(file MATCHES "\\.interface$")
            list(APPEND platform ${output}/platform/${path}.cpp)
            list(APPEND jsonws ${output}/jsonws/${path}Facade.cpp ${output}/jsonws/${path}Provider.cpp)
            list(APPEND fcallcpp ${output}/fcallcpp/${path}Client.cpp ${output}/fcallcpp/${path}Facade.cpp)
            list(APPEND headers ${output}/jsonws/qo/iface/adaptor/jsonws/${path}.h
                ${output}/fcallcpp/qo/iface/adaptor/fcallcpp/${path}Client.h
                ${output}/fcallcpp/qo/iface/adaptor/fcallcpp/${path}Facade.h)
        endif()
    endforeach()

    list(TRANSFORM files PREPEND ${definitions}/)
    add_custom_command(
        OUTPUT ${headers} ${platform} ${jsonws} ${fcallcpp} ${clientlib}
        COMMAND idlgen ${definitions} ${output}
        DEPENDS idlgen ${files} ${definitions}/catalogue
        COMMENT "Generating code from the definitions of interfaces"
        VERBATIM)
    add_custom_target(${target} DEPENDS ${headers} ${platform} ${jsonws} ${fcallcpp} ${clientlib})
    foreach(room platform jsonws fcallcpp clientlib)
        set(${target}_${room} ${${room}} PARENT_SCOPE)
    endforeach()
endfunction()

# qo_generate(<target> <folder of definitions> <output folder>): makes the code that follows from the definitions, and sets
# <target>_platform, <target>_jsonws and <target>_fcallcpp to the sources for these rooms. Headers stand below the output
# folder in sdk/, platform/, jsonws/ and fcallcpp/. When a definition comes or goes, CMake notices by itself.
function(qo_generate target definitions output)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${definitions} ${definitions}/*.interface ${definitions}/*.types)
    set(platform)
    set(jsonws)
    set(fcallcpp)
    set(headers)
    foreach(file ${files})
        string(REGEX REPLACE "\\.[a-z]+$" "" path ${file})
        list(APPEND headers ${output}/sdk/qo/sdk/${path}.h ${output}/platform/qo/iface/mgr/${path}.h)
        if(file MATCHES "\\.interface$")
            list(APPEND platform ${output}/platform/${path}.cpp)
        endif()
    endforeach()

    list(TRANSFORM files PREPEND ${definitions}/)
    add_custom_command(
        OUTPUT ${headers} ${platform} ${jsonws} ${fcallcpp}
        COMMAND idlgen ${definitions} ${output}
        DEPENDS idlgen ${files} ${definitions}/catalogue
        COMMENT "Generating code from the definitions of interfaces"
        VERBATIM)
    add_custom_target(${target} DEPENDS ${headers} ${platform} ${jsonws} ${fcallcpp})
    set(${target}_platform ${platform} PARENT_SCOPE)
    set(${target}_jsonws ${jsonws} PARENT_SCOPE)
    set(${target}_fcallcpp ${fcallcpp} PARENT_SCOPE)
endfunction()

# What the library defines for others, and nothing else: cmake -DNM=... -DLIBRARY=... -DHAS_ALLOCATOR=... -P Exports.cmake
set(expected qo_sdk_createDuvodarUD qo_sdk_createDuvodarUDClient)
if(HAS_ALLOCATOR)
    list(APPEND expected calloc free malloc realloc)
endif()
foreach(class QoApplication DuvodarUD DuvodarUDClient DuvodarUDImpl)
    list(APPEND expected "typeinfo for qo::sdk::${class}" "typeinfo name for qo::sdk::${class}")
endforeach()
list(APPEND expected
    "typeinfo for qo::base::log::IContextLogging" "typeinfo name for qo::base::log::IContextLogging")
list(SORT expected)

execute_process(COMMAND ${NM} -D -C --defined-only ${LIBRARY}
    OUTPUT_VARIABLE symbols OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE "\n?[0-9a-f]+ [A-Za-z] " ";" symbols "${symbols}")
string(SUBSTRING "${symbols}" 1 -1 symbols)
list(SORT symbols)

if(NOT symbols STREQUAL expected)
    string(REPLACE ";" "\n  " symbols "${symbols}")
    string(REPLACE ";" "\n  " expected "${expected}")
    message(FATAL_ERROR "The library exports\n  ${symbols}\ninstead of\n  ${expected}")
endif()

# What every module's CMakeLists.txt relies on: the language, the warnings, the sanitizers and three short functions.

set(CMAKE_CXX_STANDARD 17)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

option(QO_WERROR "Treat warnings in our own code as errors" OFF)
set(QO_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize= takes them; empty for none")

# A project that embeds this one chooses its own tools.
if(PROJECT_IS_TOP_LEVEL)
    set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
    find_program(CCACHE ccache)
    if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
        set(CMAKE_CXX_COMPILER_LAUNCHER "${CCACHE}")
    endif()
endif()

add_compile_options(-Wall -Wextra -Wformat-security)
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=)  # checks name their file, not the machine that built it
if(QO_WERROR)
    add_compile_options(-Werror)
endif()
if(QO_SANITIZE)
    add_compile_options(-fsanitize=${QO_SANITIZE} -fno-omit-frame-pointer)
    add_compile_options(-fno-sanitize-recover=undefined)  # otherwise a finding is printed and its test passes
    add_link_options(-fsanitize=${QO_SANITIZE})
    if(QO_SANITIZE MATCHES thread)
        # ThreadSanitizer doesn't know fences. Asio orders its handlers by mutexes as well.
        add_compile_definitions(BOOST_ASIO_DISABLE_FENCED_BLOCK)
        add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-tsan>)
    endif()
endif()

if(CMAKE_SYSTEM_PROCESSOR MATCHES "^arm")
    # Asio does so by itself on x86 only. Its other way ends with the static objects: a process that exits while the
    # library's threads still run would crash.
    add_compile_definitions(BOOST_ASIO_HAS_THREAD_KEYWORD_EXTENSION=1)
endif()

# qo_module(<target> LINKS <targets...>): a module, as a static library. Its public headers are under include/.
function(qo_module target)
    cmake_parse_arguments(MODULE "" "" "LINKS" ${ARGN})
    add_library(${target} STATIC)
    target_include_directories(${target} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR}/include)
    target_link_libraries(${target} PUBLIC ${MODULE_LINKS})
endfunction()

# qo_records(<target>): the structured log records in the module's proto/, with one header each: <DltTender.pb.h>.
function(qo_records target)
    file(GLOB definitions CONFIGURE_DEPENDS proto/*.proto)
    set(folder ${CMAKE_CURRENT_BINARY_DIR}/records)
    file(MAKE_DIRECTORY ${folder})
    protobuf_generate(PROTOS ${definitions} OUT_VAR sources PROTOC_OUT_DIR ${folder} APPEND_PATH)
    add_library(${target} STATIC ${sources})
    target_compile_options(${target} PRIVATE -w)
    target_include_directories(${target} SYSTEM PUBLIC ${folder})
    target_link_libraries(${target} PUBLIC protobuf::libprotobuf-lite)
endfunction()

# qo_test(<name> SOURCES <files...> LINKS <targets...>): one test program, one entry of ctest.
function(qo_test name)
    cmake_parse_arguments(TEST "" "" "SOURCES;LINKS" ${ARGN})
    add_executable(${name} ${TEST_SOURCES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/support)
    target_link_libraries(${name} PRIVATE ${TEST_LINKS} GTest::gmock GTest::gtest_main)
    add_test(NAME ${name} COMMAND ${name})
    set_tests_properties(${name} PROPERTIES TIMEOUT 300)
endfunction()

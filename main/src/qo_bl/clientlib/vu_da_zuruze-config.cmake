# find_package(vu_da_zuruze) gives the target vu_da_zuruze::vu_da_zuruze_sh: the library and its headers.
include(CMakeFindDependencyMacro)
find_dependency(Boost)
include(${CMAKE_CURRENT_LIST_DIR}/vu_da_zuruze-targets.cmake)

# find_package(vu_da_zuruze) defines the target vu_da_zuruze::vu_da_zuruze_sh, which provides the library and headers.
include(CMakeFindDependencyMacro)
find_dependency(Boost)
include(${CMAKE_CURRENT_LIST_DIR}/vu_da_zuruze-targets.cmake)

# What Debian has ready for Linux only is compiled here, from its source packages (tools/packages/sources.txt).
set(SOURCES ${PROJECT_SOURCE_DIR}/build/sources)

function(add_dependency name headers)
  add_library(${name} STATIC ${ARGN})
  target_compile_options(${name} PRIVATE -w)
  target_include_directories(${name} SYSTEM PUBLIC ${headers})
endfunction()

set(BZIP2_SOURCES blocksort.c bzlib.c compress.c crctable.c decompress.c huffman.c randtable.c)
list(TRANSFORM BZIP2_SOURCES PREPEND ${SOURCES}/bzip2/)
add_dependency(bz2 ${SOURCES}/bzip2 ${BZIP2_SOURCES})

file(GLOB TOMMATH_SOURCES ${SOURCES}/libtommath/bn_*.c ${SOURCES}/libtommath/mp_*.c ${SOURCES}/libtommath/s_mp_*.c)
add_dependency(tommath ${SOURCES}/libtommath ${TOMMATH_SOURCES})

set(ZLIB_USE_STATIC_LIBS ON)
find_package(ZLIB REQUIRED)
set(ENGINE_LIBRARIES ZLIB::ZLIB bz2 tommath advapi32 ws2_32)

if(ZELVANE_TESTS)
  set(GTEST_DIR /usr/src/googletest/googletest)
  add_dependency(gtest ${GTEST_DIR}/include ${GTEST_DIR}/src/gtest-all.cc)
  target_include_directories(gtest PRIVATE ${GTEST_DIR})
  add_library(GTest::gtest ALIAS gtest)
endif()

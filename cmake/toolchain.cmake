# How everything is compiled and where it lands.

option(QELORA_WERROR "Treat warnings as errors" OFF)
option(QELORA_UNITY "Compile the sources of a target in batches" ON)
set(QELORA_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# Programs are compiled with -fPIC too, so that they can share the libraries' precompiled headers.
add_compile_options(-Wall -Wextra -fPIC -fno-semantic-interposition -fvisibility-inlines-hidden -pipe)
add_link_options(-fuse-ld=mold LINKER:--as-needed)
if(QELORA_UNITY)
  # GCC takes a source that a batch includes for a header, whose classes should hold no types of an unnamed namespace.
  add_compile_options(-Wno-subobject-linkage)
endif()
if(QELORA_WERROR)
  add_compile_options(-Werror)
endif()

if(QELORA_SANITIZE)
  add_compile_options(-O1 -g1 -fsanitize=${QELORA_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${QELORA_SANITIZE})
else()
  if(NOT CMAKE_BUILD_TYPE)
    add_compile_options(-O2 -g1)
    add_compile_definitions(_FORTIFY_SOURCE=2)
  endif()
  add_compile_options(-fstack-protector-strong)
  # A library that uses another without naming it does not link: this is what keeps the layers apart.
  add_link_options(LINKER:--no-undefined,-z,now)
endif()

if(QELORA_SANITIZE MATCHES "thread")
  # The programs that a test starts inherit this.
  set(QELORA_TEST_PROPERTIES
      ENVIRONMENT TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/thread_sanitizer.supp)
elseif(QELORA_SANITIZE MATCHES "address")
  set(QELORA_TEST_PROPERTIES
      ENVIRONMENT LSAN_OPTIONS=print_suppressions=0:suppressions=${PROJECT_SOURCE_DIR}/cmake/leak_sanitizer.supp)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # With these settings precompiled headers are cached, and several checkouts share their results.
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()

set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
# Left to itself, CMake adds an empty path for the build folder, which stands for the folder that a program is started in:
# libraries that lie beside somebody's records would be loaded from there.
set(CMAKE_INSTALL_RPATH "$ORIGIN/../lib")
set(CMAKE_BUILD_WITH_INSTALL_RPATH ON)

# A target's sources compile without waiting for its libraries, and it is not relinked when one of them changes.
set(CMAKE_AUTOGEN_ORIGIN_DEPENDS OFF)
set(CMAKE_AUTOGEN_PARALLEL 2)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

# Everything here comes from the packages of scripts/packages.txt.

# Known answers to what the next two lines would compile programs to find out: both are in the C and C++ libraries.
set(CMAKE_HAVE_LIBC_PTHREAD ON)
set(HAVE_STDATOMIC ON)

find_package(Threads REQUIRED)
find_package(Qt6 6.4 REQUIRED COMPONENTS Core DBus Widgets Network SerialPort PrintSupport Test)
# What Qt has deprecated since that version has no successor in it.
add_compile_definitions(QT_WARN_DEPRECATED_UP_TO=0x060400)
find_package(pugixml REQUIRED)
find_package(ZLIB REQUIRED)
find_package(ALSA REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

# Asking pkg-config for a package takes longer than finding Qt, so those that need no flags are linked by their plain names.
find_package(PkgConfig REQUIRED)
pkg_check_modules(UMOCKDEV REQUIRED IMPORTED_TARGET umockdev-1.0)
# Its -pthread, which changes nothing else, would rule out the precompiled headers.
set_property(TARGET PkgConfig::UMOCKDEV PROPERTY INTERFACE_COMPILE_OPTIONS)

# Qt Test defines each target's folders as macros, which would give every test a precompiled header of its own.
set_target_properties(Qt6::Test PROPERTIES INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB)

get_target_property(moc Qt6::moc LOCATION)
configure_file(${CMAKE_CURRENT_LIST_DIR}/moc.sh.in moc.sh @ONLY)
set(CMAKE_AUTOMOC_COMPILER_PREDEFINES OFF)

# One call for each library, program, test and benchmark.
#
# A target takes every source of its folder and of the subfolders, but for tests/ and for those that have a
# CMakeLists.txt of their own. The arguments are the same throughout:
#   QT Core|Widgets   how much of Qt it uses; left out for code without Qt
#   LINK targets...   the components and packages it uses
#   RUNS programs...  the programs that it starts

include(GoogleTest)

# What a user needs, without tests and benchmarks. The help pages lie beside bin/ as they do when installed.
add_custom_target(programs)
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/share/qelora)
file(CREATE_LINK ${PROJECT_SOURCE_DIR}/docs ${PROJECT_BINARY_DIR}/share/qelora/docs SYMBOLIC)

# Adds every folder below the given ones that has a CMakeLists.txt.
function(qelora_add_components)
  foreach(root IN LISTS ARGN)
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${root}/CMakeLists.txt)
    foreach(list IN LISTS lists)
      cmake_path(GET list PARENT_PATH folder)
      add_subdirectory(${folder})
    endforeach()
  endforeach()
endfunction()

# Writes a line for each program that a user may start: its name, and all that it may start in turn. Programs may
# start each other, which the dependencies of targets cannot express.
function(qelora_list_programs file)
  get_target_property(programs programs MANUALLY_ADDED_DEPENDENCIES)
  foreach(program IN LISTS programs)
    set(reached ${program})
    set(waiting ${program})
    set(line ${program})
    while(waiting)
      list(POP_FRONT waiting target)
      get_property(links TARGET ${target} PROPERTY LINK_LIBRARIES)
      get_property(runs TARGET ${target} PROPERTY QELORA_RUNS)
      foreach(next IN LISTS links runs)
        if(TARGET ${next} AND NOT next IN_LIST reached)
          list(APPEND reached ${next})
          list(APPEND waiting ${next})
          if(next IN_LIST programs)
            string(APPEND line " ${next}")
          endif()
        endif()
      endforeach()
    endwhile()
    string(APPEND lines "${line}\n")
  endforeach()
  file(WRITE ${file} "${lines}")
endfunction()

# A shared library.
function(qelora_add_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" QT "LINK;RUNS")
  _qelora_sources(sources ${CMAKE_CURRENT_SOURCE_DIR})
  add_library(${name} SHARED ${sources})
  _qelora_configure(${name} "${arg_QT}" ${arg_LINK})
  set_target_properties(${name} PROPERTIES OUTPUT_NAME qelora_${name} DEFINE_SYMBOL "" QELORA_RUNS "${arg_RUNS}")
  _qelora_is_product(is_product)
  if(is_product)
    # `programs` does not build a control that no program uses yet.
    install(TARGETS ${name} LIBRARY DESTINATION lib/qelora OPTIONAL)
  endif()
endfunction()

# A program in bin/. All of it but main.cpp and its resources is also the library <name>_lib, for its tests.
# One that a user starts has a TITLE, its name in the desktop's menu, and an icon.svg in its folder.
function(qelora_add_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "QT;TITLE" "LINK;RUNS")
  _qelora_sources(sources ${CMAKE_CURRENT_SOURCE_DIR})
  set(own ${sources})
  list(FILTER own INCLUDE REGEX "/main\\.cpp$|\\.qrc$")
  list(REMOVE_ITEM sources ${own})
  add_executable(${name} ${own})
  _qelora_configure(${name} "${arg_QT}" ${arg_LINK})
  set_target_properties(${name} PROPERTIES QELORA_RUNS "${arg_RUNS}")
  if(sources MATCHES "\\.cpp")
    add_library(${name}_lib STATIC ${sources})
    _qelora_configure(${name}_lib "${arg_QT}" ${arg_LINK})
    target_link_libraries(${name} PUBLIC ${name}_lib)
  endif()
  _qelora_is_product(is_product)
  if(is_product)
    add_dependencies(programs ${name})
    install(TARGETS ${name} RUNTIME DESTINATION bin)
  endif()
  if(arg_TITLE)
    _qelora_add_to_desktop(${name} "${arg_TITLE}")
  endif()
endfunction()

# A test program in tests/, from the component's tests/ folder or, for scenarios, from the folder itself.
# Its cases carry its name as their label. REALTIME is for cases that take long but mostly sleep, such as closed loops:
# ctest starts them first, and four of them share the place of an ordinary case. So it is given four jobs for each core.
function(qelora_add_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg REALTIME "" "")
  set(schedule PROCESSORS 4)
  if(arg_REALTIME)
    set(schedule PROCESSORS 1 COST 1000)
  endif()
  set(folder ${CMAKE_CURRENT_SOURCE_DIR})
  if(IS_DIRECTORY ${folder}/tests)
    set(folder ${folder}/tests)
  endif()
  _qelora_add_check(${name} ${folder} tests Test test_main ${arg_UNPARSED_ARGUMENTS})
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 TEST_PREFIX ${name}. NO_PRETTY_VALUES
                       PROPERTIES LABELS ${name} TIMEOUT 300 ${schedule} ${QELORA_TEST_PROPERTIES})
endfunction()

# A program of speed targets in benchmarks/; scripts/bench runs them all.
function(qelora_add_bench name)
  _qelora_add_check(${name} ${CMAKE_CURRENT_SOURCE_DIR} benchmarks Widgets bench_main ${ARGN})
endfunction()

function(_qelora_add_check name folder output qt main)
  cmake_parse_arguments(PARSE_ARGV 5 arg "" "" "LINK;RUNS")
  _qelora_sources(sources ${folder})
  add_executable(${name} ${sources})
  _qelora_configure(${name} ${qt} ${main} ${arg_LINK})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/${output})
  if(arg_RUNS)
    add_dependencies(${name} ${arg_RUNS})
  endif()
endfunction()

# The icon goes into the program, for its windows, and into the desktop entry. The entry holds the prefix, which
# `cmake --install` may yet change, so it is written then.
function(_qelora_add_to_desktop name title)
  qt_add_resources(${name} ${name}_icon PREFIX / FILES icon.svg)
  set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/.rcc/qrc_${name}_icon.cpp PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
  set(icon_folder share/icons/hicolor/scalable/apps)
  set(entry ${CMAKE_CURRENT_BINARY_DIR}/qelora-${name}.desktop)
  # Where clockview finds it, as when installed.
  file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/${icon_folder})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/icon.svg ${PROJECT_BINARY_DIR}/${icon_folder}/qelora-${name}.svg SYMBOLIC)
  install(FILES icon.svg DESTINATION ${icon_folder} RENAME qelora-${name}.svg)
  install(CODE "
    set(name ${name})
    set(title [[${title}]])
    set(icon_folder ${icon_folder})
    get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}\" ABSOLUTE)
    configure_file([[${PROJECT_SOURCE_DIR}/cmake/program.desktop.in]] [[${entry}]] @ONLY)")
  install(FILES ${entry} DESTINATION share/applications)
endfunction()

# The peers and fixtures of tests are not installed.
function(_qelora_is_product result)
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  if(folder MATCHES "^src/" AND NOT folder MATCHES "/tests(/|$)")
    set(${result} ON PARENT_SCOPE)
  else()
    set(${result} OFF PARENT_SCOPE)
  endif()
endfunction()

function(_qelora_sources result folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*.cpp ${folder}/*.h ${folder}/*.qrc)
  list(FILTER sources EXCLUDE REGEX "(^|/)tests/")
  file(GLOB_RECURSE components RELATIVE ${folder} ${folder}/*/CMakeLists.txt)
  foreach(component IN LISTS components)
    cmake_path(GET component PARENT_PATH subfolder)
    if(subfolder)
      list(FILTER sources EXCLUDE REGEX "^${subfolder}/")
    endif()
  endforeach()
  list(TRANSFORM sources PREPEND ${folder}/)
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

function(_qelora_configure target qt)
  target_include_directories(${target} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${target} PUBLIC Threads::Threads ${ARGN})
  if(qt)
    target_link_libraries(${target} PUBLIC qelora_uses_${qt})
    target_compile_options(${target} PRIVATE ${QELORA_OPTIONS_${qt}})
    target_precompile_headers(${target} REUSE_FROM qelora_pch_${qt})
    target_include_directories(${target} PRIVATE ${PROJECT_SOURCE_DIR}/cmake)
    _qelora_generate_for_qt(${target})
  endif()
  if(QELORA_UNITY)
    _qelora_unite_sources(${target})
  endif()
endfunction()

# Runs moc and rcc only where they have work, since each adds a file to compile.
function(_qelora_generate_for_qt target)
  get_target_property(sources ${target} SOURCES)
  if(sources MATCHES "\\.qrc(;|$)")
    set_target_properties(${target} PROPERTIES AUTORCC ON)
  endif()
  list(FILTER sources INCLUDE REGEX "\\.h$")
  foreach(header IN LISTS sources)
    file(STRINGS ${header} macros REGEX "^ *Q_(OBJECT|GADGET|NAMESPACE)" LIMIT_COUNT 1)
    if(macros)
      set_target_properties(${target} PROPERTIES AUTOMOC ON AUTOMOC_EXECUTABLE ${PROJECT_BINARY_DIR}/moc.sh)
      # moc does not notice a header that the folder has gained, but it does run again when this list changes.
      file(CONFIGURE OUTPUT ${target}.headers CONTENT "${sources}")
      set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_CURRENT_BINARY_DIR}/${target}.headers)
      return()
    endif()
  endforeach()
  # Any of these may gain the target's first Q_OBJECT.
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${sources})
endfunction()

# Compiles the sources in even batches of at most eight: most of a file's cost is fixed. CMake's own unity files hold
# absolute paths, with which two checkouts could not share ccache's results.
function(_qelora_unite_sources target)
  get_target_property(sources ${target} SOURCES)
  list(FILTER sources INCLUDE REGEX "\\.cpp$")
  list(LENGTH sources count)
  if(count LESS 2)
    return()
  endif()
  set_source_files_properties(${sources} PROPERTIES HEADER_FILE_ONLY ON)
  target_include_directories(${target} PRIVATE ${PROJECT_SOURCE_DIR})
  math(EXPR batches "(${count} + 7) / 8")
  math(EXPR size "(${count} + ${batches} - 1) / ${batches}")
  math(EXPR last "${count} - 1")
  foreach(first RANGE 0 ${last} ${size})
    list(SUBLIST sources ${first} ${size} batch)
    set(text "")
    foreach(source IN LISTS batch)
      file(RELATIVE_PATH source ${PROJECT_SOURCE_DIR} ${source})
      string(APPEND text "#include \"${source}\"\n")
    endforeach()
    file(CONFIGURE OUTPUT ${target}_unity_${first}.cpp CONTENT "${text}")
    target_sources(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/${target}_unity_${first}.cpp)
  endforeach()
endfunction()

# One precompiled header for each level of Qt use, from cmake/pch/.
function(_qelora_add_level level)
  add_library(qelora_uses_${level} INTERFACE)
  target_link_libraries(qelora_uses_${level} INTERFACE ${ARGN})
  file(CONFIGURE OUTPUT pch/empty.cpp CONTENT "")
  add_library(qelora_pch_${level} OBJECT ${PROJECT_BINARY_DIR}/pch/empty.cpp)
  target_link_libraries(qelora_pch_${level} PRIVATE Threads::Threads qelora_uses_${level})
  target_compile_options(qelora_pch_${level} PRIVATE ${QELORA_OPTIONS_${level}})
  target_include_directories(qelora_pch_${level} PRIVATE ${PROJECT_SOURCE_DIR}/cmake)
  string(TOLOWER ${level} header)
  target_precompile_headers(qelora_pch_${level} PRIVATE <pch/${header}.h>)
endfunction()

# Optimising test code would take several times longer than running it.
set(QELORA_OPTIONS_Test -O0)
# So would optimising the windows' code together with the checks of the address sanitizer.
if(QELORA_SANITIZE MATCHES "address")
  set(QELORA_OPTIONS_Widgets -O0)
endif()

_qelora_add_level(Core Qt6::Core)
_qelora_add_level(Widgets Qt6::Widgets)
_qelora_add_level(Test Qt6::Widgets Qt6::Network Qt6::Test GTest::gmock)

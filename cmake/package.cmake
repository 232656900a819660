# The Debian package: `cmake --workflow --preset package` makes build/qelora_VERSION_ARCHITECTURE.deb.

# The menu of its own in which the programs' desktop entries lie. Only root can install it. Its file in /etc is a link, since
# a file there would outlast the package's removal.
set(files ${PROJECT_SOURCE_DIR}/cmake/menu)
set(link ${PROJECT_BINARY_DIR}/links/qelora.menu)
file(CREATE_LINK /usr/share/qelora/qelora.menu ${link} SYMBOLIC)
install(FILES ${files}/qelora.menu DESTINATION share/qelora COMPONENT menu EXCLUDE_FROM_ALL)
install(FILES ${files}/qelora.directory DESTINATION share/desktop-directories COMPONENT menu EXCLUDE_FROM_ALL)
install(FILES ${link} DESTINATION /etc/xdg/menus/applications-merged COMPONENT menu EXCLUDE_FROM_ALL)
set(CPACK_INSTALL_CMAKE_PROJECTS ${PROJECT_BINARY_DIR} Qelora ALL / ${PROJECT_BINARY_DIR} Qelora menu /)

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME qelora)
set(CPACK_PACKAGE_CONTACT "Qelora's developers")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "measurement, data acquisition and vibration testing")
set(CPACK_DEBIAN_PACKAGE_DESCRIPTION
    "A data server keeps every channel in shared memory, and any number of instruments read it at once: analysers,
meters, oscilloscopes, recorders and shaker controllers. The windows speak Russian.")
set(CPACK_DEBIAN_PACKAGE_SECTION science)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_COMPRESSION_TYPE xz)
set(CPACK_STRIP_FILES ON)

# The libraries that the programs link, and what they only load: fonts, icons and Qt's own texts in Russian.
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
set(CPACK_DEBIAN_PACKAGE_DEPENDS
    "fonts-dejavu-core, fonts-liberation, qt6-svg-plugins | libqt6svg6 (<< 6.7), qt6-translations-l10n")
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "ca-certificates, xdg-utils")
include(CPack)

# Lists the files that are installed: the three programs, what the desktop and Debian need to know about them, and the
# licences of other software. `cpack` makes a Debian package of them.
set(programs Lavena lavena-cli lavena-mcp)

# The build folder is laid out like an installation, so that the programs find each other in both.
set_target_properties(${programs} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(notices ${CMAKE_BINARY_DIR}/share/lavena/ThirdPartyNotices.txt)
list(TRANSFORM programs REPLACE "(.+)" "$<TARGET_FILE:\\1>" OUTPUT_VARIABLE files)
add_custom_command(OUTPUT ${notices}
  COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/share/lavena
  COMMAND ${CMAKE_SOURCE_DIR}/tools/notices ${files} > ${notices}
  DEPENDS ${programs} tools/notices
  VERBATIM)
add_custom_target(application ALL DEPENDS ${notices})
set(icons share/icons/hicolor/scalable/apps)
configure_file(Resources/desktop/local.lavena.Lavena.svg ${CMAKE_BINARY_DIR}/${icons}/local.lavena.Lavena.svg COPYONLY)

install(TARGETS ${programs})
install(FILES ${notices} DESTINATION share/lavena)
install(FILES Resources/desktop/local.lavena.Lavena.desktop DESTINATION share/applications)
install(FILES Resources/desktop/local.lavena.Lavena.svg DESTINATION ${icons})
install(FILES Resources/package/autostart.conf
  DESTINATION "lib/systemd/user/app-local.lavena.Lavena@autostart.service.d")

# Debian's policy requires these of every package, and that they are compressed.
foreach(document doc/lavena/changelog man/man1/lavena.1 man/man1/lavena-cli.1 man/man1/lavena-mcp.1)
  cmake_path(GET document PARENT_PATH folder)
  cmake_path(GET document FILENAME name)
  set(source ${CMAKE_SOURCE_DIR}/Resources/package/${name})
  set(compressed ${CMAKE_BINARY_DIR}/share/${document}.gz)
  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/share/${folder})
  execute_process(COMMAND gzip -9nc ${source} OUTPUT_FILE ${compressed} COMMAND_ERROR_IS_FATAL ANY)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
  install(FILES ${compressed} DESTINATION share/${folder})
endforeach()
install(FILES ${notices} DESTINATION share/doc/lavena RENAME copyright)

# Users would type the application's name in lower case.
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
file(CREATE_LINK Lavena ${CMAKE_BINARY_DIR}/bin/lavena SYMBOLIC)
file(CREATE_LINK lavena.1.gz ${CMAKE_BINARY_DIR}/share/man/man1/Lavena.1.gz SYMBOLIC)
install(FILES ${CMAKE_BINARY_DIR}/bin/lavena DESTINATION bin)
install(FILES ${CMAKE_BINARY_DIR}/share/man/man1/Lavena.1.gz DESTINATION share/man/man1)

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME lavena)
set(CPACK_PACKAGE_VENDOR Lavena)
set(CPACK_PACKAGE_CONTACT "Lavena <maintainers@lavena.example>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "writes down who says what in calls and meetings")
set(CPACK_PACKAGE_DESCRIPTION
  "Lavena writes down who says what in a call and answers questions about it.\nThe audio never leaves the computer and is never saved to a file.")
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_COMPRESSION_TYPE xz)
set(CPACK_DEBIAN_PACKAGE_SECTION sound)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS
  "pipewire-pulse | pulseaudio, glib-networking, qt6-translations-l10n, qt6-wayland, \
qt6-gtk-platformtheme, qt6-xdgdesktopportal-platformtheme")
include(CPack)

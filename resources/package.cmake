# Read each time a package is made. Apt takes a package only for newer than the installed one when its version says so.
string(TIMESTAMP now "%Y%m%d%H%M%S" UTC)
set(CPACK_DEBIAN_PACKAGE_VERSION "${CPACK_PACKAGE_VERSION}+${now}")

# `apt install ./tarv-network_*.deb` means one file.
file(GLOB old_packages "${CPACK_PACKAGE_DIRECTORY}/${CPACK_PACKAGE_NAME}_*.deb")
if(old_packages)
    file(REMOVE ${old_packages})
endif()

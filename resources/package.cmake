# CPack reads this file each time it makes a package. Each package gets a higher version, otherwise apt wouldn't take it
# for newer than the installed one.
string(TIMESTAMP now "%Y%m%d%H%M%S" UTC)
set(CPACK_DEBIAN_PACKAGE_VERSION "${CPACK_PACKAGE_VERSION}+${now}")

# Removes older packages, so that `apt install ./tarv-network_*.deb` finds only one file.
file(GLOB old_packages "${CPACK_PACKAGE_DIRECTORY}/${CPACK_PACKAGE_NAME}_*.deb")
if(old_packages)
    file(REMOVE ${old_packages})
endif()

# The console's dialogs, texts and pictures, of all folders but the address book's, which has a library of its own;
# those of updui; and docs/, which is its help.
file(GLOB_RECURSE resource_files CONFIGURE_DEPENDS *.dialog *strings.txt *.svg *.md *.html)
file(GLOB updui_files ${CMAKE_SOURCE_DIR}/outside/updui/*.dialog ${CMAKE_SOURCE_DIR}/outside/updui/strings.txt)
file(GLOB help_files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/docs/*.md ${CMAKE_SOURCE_DIR}/docs/*.png)
list(FILTER resource_files EXCLUDE REGEX "/console/addrbook/")
quillon_resources(cfgconsoleres ${resource_files} ${updui_files} ${help_files})

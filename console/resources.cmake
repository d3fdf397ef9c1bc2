# The console's dialogs, texts and pictures, of all folders but the address book's, which has a library of its own.
file(GLOB_RECURSE resource_files CONFIGURE_DEPENDS *.dialog *strings.txt *.svg *.md *.html)
list(FILTER resource_files EXCLUDE REGEX "/console/addrbook/")
quillon_resources(cfgconsoleres ${resource_files})

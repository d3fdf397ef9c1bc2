// Publishes the quarantine's web folder on the administrator's own web server. A site is a subkey of WebSites below the
// product's key: its name is the site's number, and it has the texts Name, Url and Folder, the site's document folder.
// A virtual directory is a symbolic link in that folder.
//
//   com::Ptr<IVirtualDirectory> sites = com::Create<IVirtualDirectory>(CLSID_VirtualDirectory);
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_VirtualDirectory = sys::Guid("{CEDF6E1F-A8E5-3818-8D13-6DAC9A08340D}");

constexpr char kQuarantineWebFolder[] = "Quarantine/wwwroot";  // in the installation

// What cannot be done, such as anything on an unknown site, is S_OK with a false flag, and `error` tells why.
struct IVirtualDirectory : IUnknown {
  static constexpr IID kId = sys::Guid("{01F29B86-19BE-380A-B026-F3E15F733619}");

  virtual HRESULT IsIISInstalled(VARIANT_BOOL* has_sites) = 0;

  // Only a link to the quarantine's web folder is deleted, or said to exist.
  virtual HRESULT DeleteVirtualDirectory(LONG site, const char16_t* name, BSTR* error, VARIANT_BOOL* deleted) = 0;
  // `name` is one plain file name that the site does not have yet. The folder `path` is made if it is missing.
  virtual HRESULT CreateVirtualDirectory(LONG site, const char16_t* name, const char16_t* path, BSTR* error,
                                         VARIANT_BOOL* created) = 0;
  virtual HRESULT VirtualDirectoryExists(LONG site, const char16_t* name, VARIANT_BOOL* exists) = 0;

  virtual HRESULT GetSiteCount(LONG* count) = 0;
  virtual HRESULT GetSite(LONG index, LONG* site, BSTR* name) = 0;         // from 0; E_INVALIDARG behind the last
  virtual HRESULT GetSiteUrl(LONG site, BSTR* url, VARIANT_BOOL* ok) = 0;  // without a slash at its end
  virtual HRESULT EncodeURI(const char16_t* text, BSTR* encoded, VARIANT_BOOL* ok) = 0;
};

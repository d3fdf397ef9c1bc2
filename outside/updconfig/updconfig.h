// The description of one download: numbered properties, and numbered lists with an entry for each server. Whoever wants
// a file fills it, and updfetch reads it. The library is `updconfig`.
//
// A value comes back with the type it was set with. Reading what was never set fails, but for the preferred server,
// which starts as 0. One thread at a time changes a configuration.
#pragma once

#include <memory>

#include "platform/com/variant.h"

struct UpdateConfig;

enum : LONG {
  UPTL_VALUEID_FILENAME = 1,         // VT_BSTR
  UPTL_VALUEID_REMOTEPATH = 2,       // VT_BSTR, the file's folder on the server
  UPTL_VALUEID_LOCALPATH = 3,        // VT_BSTR, the folder that receives it
  UPTL_VALUEID_DLSOURCE = 4,         // VT_I4, one of the two below
  UPTL_VALUEID_FTPMODE = 5,          // VT_I4, other than 0 for passive transfers
  UPTL_VALUEID_PREFERREDSERVER = 6,  // VT_I4, an index of the lists
  UPTL_VALUEID_ADMINEMAIL = 13,      // VT_BSTR
  UPTL_VALUEID_PRODUCTCODE = 21,     // VT_BSTR
  UPTL_VALUEID_PRODUCTVERSION = 22,  // VT_UI4
  UPTL_VALUEID_BUILD = 23,           // VT_UI4
  UPTL_VALUEID_INSTALLID = 24,       // VT_BSTR
};
enum : LONG { UPTL_SOURCE_FTP = 0, UPTL_SOURCE_HTTP = 1 };

enum : LONG {
  UPTL_LISTID_SERVER = 7,             // VT_BSTR
  UPTL_LISTID_PORT = 8,               // VT_I4
  UPTL_LISTID_USER = 9,               // VT_BSTR, empty for none
  UPTL_LISTID_PASSWORD = 10,          // VT_BSTR
  UPTL_LISTID_PROXYENABLED = 14,      // VT_BOOL
  UPTL_LISTID_PROXYADDRESS = 15,      // VT_BSTR
  UPTL_LISTID_PROXYPORT = 16,         // VT_I4
  UPTL_LISTID_PROXYCREDENTIALS = 17,  // VT_BOOL
  UPTL_LISTID_PROXYUSER = 18,         // VT_BSTR
  UPTL_LISTID_PROXYPASSWORD = 19,     // VT_BSTR, decrypted
  UPTL_LISTID_PROXYTYPE = 20,         // VT_I4
};

extern "C" {

// Pairs of them nest, on any threads. Configurations can be made only within one.
PLATFORM_API HRESULT UPDL_Init();
PLATFORM_API HRESULT UPDL_Deinit();

PLATFORM_API HRESULT UPDL_CreateConfig(UpdateConfig** config);
PLATFORM_API HRESULT UPDL_ReleaseConfig(UpdateConfig* config);

// The setters take a copy. The getters overwrite `*value`, which the caller clears afterwards.
PLATFORM_API HRESULT UPDL_SetProp(UpdateConfig* config, LONG number, VARIANT value);
PLATFORM_API HRESULT UPDL_GetProp(const UpdateConfig* config, LONG number, VARIANT* value);

// Appends an entry that is not set yet, and returns its index; -1 when it cannot.
PLATFORM_API LONG UPDL_AddList(UpdateConfig* config, LONG list);
PLATFORM_API HRESULT UPDL_GetListItemCnt(const UpdateConfig* config, LONG list, LONG* count);
PLATFORM_API HRESULT UPDL_SetListProp(UpdateConfig* config, LONG list, LONG index, VARIANT value);
PLATFORM_API HRESULT UPDL_GetListProp(const UpdateConfig* config, LONG list, LONG index, VARIANT* value);
}

namespace updconfig {

struct Releaser {
  void operator()(UpdateConfig* config) const { UPDL_ReleaseConfig(config); }
};
using Config = std::unique_ptr<UpdateConfig, Releaser>;

}  // namespace updconfig

// Compaction of a configuration database while the suite uses it. A caller creates "jetmaint2.JetMan", calls `init`,
// compacts, and calls `uninit`. The objects may be used by several threads.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_JetMan = sys::Guid("{B9B57958-4553-4006-8464-2EC657B09D27}");

struct IJetMan : IUnknown {
  static constexpr IID kId = sys::Guid("{53B05592-E4EF-4503-84A4-0DB8D6B9B954}");
  virtual HRESULT init(BSTR product_path) = 0;  // the path is not used
  virtual HRESULT uninit() = 0;                 // abandons what runs; S_FALSE without an `init`
};

// Afterwards the database as it was lies beside it, with ".bak" behind its name.
struct IJetManCompact : IUnknown {
  static constexpr IID kId = sys::Guid("{6ACDA412-9200-4303-9F8C-ECC50DD3BED5}");
  virtual HRESULT compact(BSTR provider, BSTR database_path) = 0;
};

struct IJetManAsynchCompact : IUnknown {
  static constexpr IID kId = sys::Guid("{2D9424BE-C8C8-4180-AC4D-7C6851BBCC12}");
  // Returns when the compaction has succeeded, failed (E_FAIL) or been abandoned (S_FALSE). One runs at a time.
  virtual HRESULT startCompact(BSTR provider, BSTR database_path) = 0;
  virtual HRESULT terminateCompact() = 0;  // abandons it, from another thread
};

// The middle layer: it carries out the actions on a message that leave something behind: quarantine, files, mailbox
// folders, forwards, reports and CSV lines.
#pragma once

#include "outside/scanfw/actions.h"

constexpr CLSID CLSID_MiddleManTx = sys::Guid("{1E49B88B-A644-41DA-8671-E7867BAC3D69}");

// In the bag of Init: VT_BSTR, the product's registry key.
constexpr PropertyName MIDDLEMAN_PROP_CONFIG_REG_ROOT = u"/contentsecurity/Regroot";

struct IMiddleManTx : IUnknown {
  static constexpr IID kId = sys::Guid("{1555ED07-B427-4A4E-86AC-1FAD7F709432}");
  virtual HRESULT Init(IPropertyBag* bag) = 0;
  // Success means that every copy asked for is complete on disk. When one can't be made, the others still are, and the
  // bag says which actions failed; the CSV record is then among them, for its text would tell of what wasn't done. The
  // stream is read from its start and not used afterwards.
  virtual HRESULT Submit(IPropertyBag* actions, IStream* message) = 0;
  virtual HRESULT UnInit() = 0;
};

// The pickup submitter: it puts mail of the suite's own into the folder from which the SMTP service sends.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_PickupSubmitter = sys::Guid("{C0CECEB5-4132-411A-861E-3E2BB044F154}");

// In the bag of Init: VT_BSTR, the product's registry key.
constexpr PropertyName PSM_PROP_CONFIG_REG_ROOT = u"/contentsecurity/psm/config/regroot";

// For GetProperty: VT_I4, below 3 for the oldest mail servers.
constexpr PropertyName PSM_PROP_PLATFORM_MODEXCH = u"/contentsecurity/psm/platform/modexch";

// In the bag of a submission.
constexpr PropertyName PSM_PROP_RECIPIENTS_SENDER = u"/contentsecurity/psm/recipients/sender";  // VT_BSTR
constexpr PropertyName PSM_PROP_RECIPIENTS_RECEIVERS =
    u"/contentsecurity/psm/recipients/receivers";  // array of VT_BSTR, or one text with commas
constexpr PropertyName PSM_PROP_STREAMS_STREAM_TYPE = u"/contentsecurity/psm/streams/streamtype";  // 1: an ADO stream
constexpr PropertyName PSM_PROP_OPERATIONS_ADD_SKIP_QL =
    u"/contentsecurity/psm/operations/add-skip-ql";  // other than 0: the mail is not scanned
constexpr PropertyName PSM_PROP_OPERATIONS_MARK_AS_JUNK =
    u"/contentsecurity/psm/operations/mark-as-junk";  // other than 0: it is delivered as junk
constexpr PropertyName PSM_PROP_OPERATIONS_ADD_TICKET =
    u"/contentsecurity/psm/operations/add-ticket";  // other than 0: somebody else's mail, which is only handed on
constexpr PropertyName PSM_PROP_EARLIER_ID =
    u"/contentsecurity/psm/earlier-id";  // VT_BSTR: under which such mail was in the queue before
constexpr PropertyName PSM_PROP_OPERATIONS_USE_ALK = u"/contentsecurity/psm/operations/use-alk";
constexpr PropertyName PSM_PROP_OPERATIONS_USE_REPLAY_PICKUP_DIR = u"/contentsecurity/psm/operations/replaypickupdir";
constexpr PropertyName PSM_PROP_OPERATIONS_USE_SIMPLE_PICKUP_DIR = u"/contentsecurity/psm/operations/simplepickupdir";

struct IPickupSubmitter : IUnknown {
  static constexpr IID kId = sys::Guid("{61E7C872-403A-40C8-BF3D-76CAA5C0C2EB}");
  virtual HRESULT Init(IPropertyBag* bag) = 0;
  virtual HRESULT UnInit(IPropertyBag* bag) = 0;
  virtual HRESULT Reserved3() = 0;  // E_NOTIMPL, as the other one
  // Success means that the mail lies in the pickup folder, complete.
  virtual HRESULT SubmitPickupStreamEx(IPropertyBag* bag, IUnknown* message) = 0;
  virtual HRESULT Reserved5() = 0;
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* value) = 0;
};

namespace scanfw {

// By how its file in the pickup folder begins, in any case, the service's event sinks know mail that no filter is to
// judge. What the suite has written itself leaves as it is.
constexpr char kOwnMailPrefix[] = "ORVELQL";
// Somebody else's mail that the suite only hands on. Disclaimers and records treat it like any other.
constexpr char kHandedOnPrefix[] = "ORVELQL-ON-";

}  // namespace scanfw

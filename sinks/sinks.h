// The event sinks: through them the mail of the SMTP service comes to the scan host, and its verdict back to the mail.
//
//   library     its event        what it does
//   datasink    smtpinbounddata  has a mail scanned while its client waits: it may refuse or delay it, nothing else
//   submitsink  inboundsink      has accepted mail scanned, and mail of the server's own users routed to mailing lists
//   outsink     outsink          has mail scanned that leaves, each one once
//
// Each is bound to its event by its class; see platform/smtp/events.h. While the filters fail, accepted
// mail waits in the queue.
#pragma once

#include "platform/system/guid.h"

// Below the product's key: the bindings that smtp::LoadEventHandlers reads. Setup writes them.
constexpr char16_t kEventBindings[] = u"\\Smtp\\Events";

constexpr CLSID CLSID_SubmissionSink = sys::Guid("{49A9D70A-885B-49BD-9A45-F04235B5B681}");
constexpr CLSID CLSID_OutboundSink = sys::Guid("{71A661E5-CF45-4E4A-BA09-40351374D0C3}");
constexpr CLSID CLSID_DataSink = sys::Guid("{7EC3AF89-610E-41CC-8F55-8B0BEAEFE9A8}");

// Values that the suite keeps on a mail in the queue, each at the first id of its range (IMailMsgPropertyManagement).
constexpr GUID UniqueEmailIdRange =
    sys::Guid("{91E6722C-CE2B-4781-A47A-23FEAAFF24F6}");  // wide text; the sinks make it
constexpr GUID WhitelistFlagRange = sys::Guid("{929B5757-C78E-4A22-B0A9-0D62507D90BB}");  // a number, 1: whitelisted
constexpr GUID AlkRange = sys::Guid("{CA8F15E1-EA45-4183-A810-2EB302D8C001}");            // text for the actions
constexpr GUID ProcessedRange =
    sys::Guid("{5104C569-92C4-4616-AD38-16A07B81D334}");  // a number: scanned on its way out
constexpr GUID JudgedRange =
    sys::Guid("{3F6A1C84-0D5B-4B7E-A2C9-71E84D09B35A}");  // a number: the filters of accepted mail have seen it
constexpr GUID SuspectRange = sys::Guid("{A1C8E6D0-2B7F-4C53-9E64-5F0D3B8A7C12}");   // a number: it may end scan hosts
constexpr GUID FailuresRange = sys::Guid("{6E2D9B17-4FA3-4C86-B5D0-91C7E8A23F64}");  // a number: its scans that failed
// How the mail's last scan ended, for those who tell people: two numbers, an HRESULT and bits of ScanFlag. Without a
// scan it is absent or S_FALSE.
constexpr GUID ScanResultRange = sys::Guid("{5D1F8A52-3C0B-4E5C-9B0E-6D5E2E6C7F41}");
// Beside it, wide text: what was done with the mail in that event, as mta/deeds.h has it.
constexpr GUID ScanDeedsRange = sys::Guid("{0B7C6E1D-94A3-4F58-8C21-3E5A7D90B6F2}");

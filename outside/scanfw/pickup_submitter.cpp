/*
 * Turns a property bag and a message stream into a mail file in the SMTP pickup folder. A
 * submission takes its envelope and flags from its own bag; the key that Init stores matters only
 * to GetProperty. The work runs inside com::Guard, so that an exception from a helper leaves as a
 * failure code.
 */
#include "outside/scanfw/pickup_submitter.h"

#include "outside/scanfw/addresses.h"
#include "outside/scanfw/bag.h"
#include "outside/scanfw/journal_id.h"
#include "platform/com/error.h"
#include "platform/smtp/pickup.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace scanfw {

HRESULT PickupSubmitter::Init(IPropertyBag* bag) {
  if (!bag) return E_POINTER;
  return com::Guard([&] {
    product_key_ = ReadText(bag, PSM_PROP_CONFIG_REG_ROOT);
    return S_OK;
  });
}

HRESULT PickupSubmitter::SubmitPickupStreamEx(IPropertyBag* bag, IUnknown* message) {
  if (!bag || !message) return E_POINTER;
  return com::Guard([&] {
    const com::Ptr<IStream> stream = com::Ptr<IUnknown>(message).As<IStream>();
    const bool is_unscanned = ReadNumber(bag, PSM_PROP_OPERATIONS_ADD_SKIP_QL) != 0;
    const bool is_handed_on = ReadNumber(bag, PSM_PROP_OPERATIONS_ADD_TICKET) != 0;
    const smtp::Envelope envelope = {.sender = AddressIn(ReadText(bag, PSM_PROP_RECIPIENTS_SENDER)),
                                     .receivers = AddressesIn(Read(bag, PSM_PROP_RECIPIENTS_RECEIVERS)),
                                     .is_junk = ReadNumber(bag, PSM_PROP_OPERATIONS_MARK_AS_JUNK) != 0,
                                     .earlier_id = JournalId(ReadText(bag, PSM_PROP_EARLIER_ID))};
    // The ticket flag counts only together with the skip flag. Skip 1 and ticket 1 give
    // ORVELQL-ON-, skip 1 alone gives ORVELQL, and ticket 1 alone gives no prefix.
    const char* const prefix = !is_unscanned ? "" : is_handed_on ? kHandedOnPrefix : kOwnMailPrefix;
    return smtp::PutIntoPickupFolder(envelope, stream.get(), prefix);
  });
}

HRESULT PickupSubmitter::GetProperty(const char16_t* name, VARIANT* value) {
  if (!value) return E_POINTER;
  if (text::View(name) != text::View(PSM_PROP_PLATFORM_MODEXCH)) return E_INVALIDARG;
  return com::Guard([&] {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, product_key_ + u"\\config");
    // A missing key or number ends as 0, not as a failure.
    const com::Variant mode(LONG(config.Number(u"modexch").value_or(0)));
    // VariantCopy first clears the target, so the caller must pass an initialised VARIANT.
    return VariantCopy(value, &mode);
  });
}

}  // namespace scanfw

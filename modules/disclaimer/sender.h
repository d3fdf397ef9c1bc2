// Who sent a mail: the domain of the envelope's address, and the user whom the directory knows by that address.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "modules/disclaimer/log.h"
#include "modules/framework/findings.h"
#include "outside/userlocator/userlocator.h"

namespace disclaimer {

struct Sender {
  std::u16string domain;      // empty without one
  com::Ptr<IUserEntry> user;  // null for a stranger, and while the directory is down
  std::u16string user_id;
  std::vector<std::u16string> group_ids;
  std::optional<std::u16string> managers_name;  // nothing without a manager, and where nobody has asked for him
};

class SenderLookup final : public framework::Questions {
 public:
  SenderLookup(IPropertyBag* bag, const VARIANT* channels, bool wants_manager);
  void Ask() override;

  // Nothing when the envelope cannot be read. Trouble with the directory is only logged.
  std::optional<Sender> sender;

 private:
  IPropertyBag* const bag_;
  const com::Variant users_;
  const bool wants_manager_;
};

// Empty when the entry lacks the attribute; other failures are raised as a _com_error.
std::u16string AttributeOf(IUserEntry& entry, const char16_t* name);

}  // namespace disclaimer

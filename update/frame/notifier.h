// The mail by which an update task tells the administrator: plain text, from his address to his address, handed to the
// pickup submitter. The library is `update_notifier`.
#pragma once

#include <span>
#include <string>

#include "outside/scanfw/pickup.h"

namespace update {

// The whole mail. The body is UTF-8, and quoted-printable unless it is ASCII in short lines. Raises a _com_error.
std::string ComposeMail(const std::u16string& address, const std::u16string& subject, const std::u16string& body);

// A property of a submission, beside its sender and receiver.
struct SubmissionOption {
  const char16_t* name;
  LONG value;
};

// Its failures are _com_errors, with a line for the log as their description.
class Notifier {
 public:
  explicit Notifier(const std::u16string& registry_root);

  IPickupSubmitter& submitter() const { return *submitter_; }

  // An empty address is E_INVALIDARG.
  void Send(const std::u16string& address, const std::u16string& subject, const std::u16string& body,
            std::span<const SubmissionOption> options) const;

 private:
  com::Ptr<IPickupSubmitter> submitter_;
};

}  // namespace update

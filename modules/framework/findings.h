// All other mail waits while a module works on a message. So a module does its dearest work outside the message's turn,
// and ProcessMessage takes what it has found.
//
// What needs the mail alone is done before its turn, by a context that LooksAhead. What has to wait for the network is
// left to the engine, which lets other mail pass meanwhile and then calls the module once more:
//
//   struct Question final : framework::Questions {
//     void Ask() override { answer = net::AskDns(name, net::DnsType::kA); }
//     ...
//   };
//   const auto* const asked = framework::FindingsIn<Question>(bag);
//   if (!asked) return framework::LeaveQuestions(bag, com::Make<Question>(...)), false;
//   return !asked->answer.records.empty();
#pragma once

#include "mta/worksheet.h"

namespace framework {

using Findings = com::Object<IUnknown>;
using Questions = Worksheet::Questions;

class LooksAhead {
 public:
  // On any thread, beside all other functions of the context. The message may never reach the module, or after a change
  // of the settings: so nothing is decided here, and findings name the settings that they depend on. They are gone when
  // the mail has been changed meanwhile. What it throws leaves the work to ProcessMessage, too.
  virtual void LookAhead(IPropertyBag* bag) = 0;

 protected:
  ~LooksAhead() = default;
};

// For LookAhead.
template <class Own>
void KeepFindings(IPropertyBag* bag, const com::Ptr<Own>& findings) {
  Worksheet::In(bag)->early_findings[typeid(Own)] = findings;
}

// Null when there are none. They stay until ProcessMessage has returned.
template <class Own>
Own* FindingsIn(IPropertyBag* bag) {
  const com::Ptr<Worksheet> sheet = Worksheet::In(bag);
  if (!sheet) return nullptr;  // the module runs outside an engine
  const auto& kept = std::is_base_of_v<Questions, Own> ? sheet->answers : sheet->early_findings;
  const auto own = kept.find(typeid(Own));
  return own == kept.end() ? nullptr : static_cast<Own*>(own->second.get());
}

// What ProcessMessage returns besides does not count then: it is called once more, with the answers.
template <class Own>
void LeaveQuestions(IPropertyBag* bag, const com::Ptr<Own>& questions) {
  const com::Ptr<Worksheet> sheet = Worksheet::In(bag);
  sheet->answers[typeid(Own)] = questions;
  sheet->questions = questions;
}

}  // namespace framework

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
  // On any thread, beside all other functions of the context. The message may never reach the module, or changed, or
  // after a change of the settings: so nothing is decided here, and findings count only where they are what
  // ProcessMessage would find. What it throws leaves the work to ProcessMessage.
  virtual void LookAhead(IPropertyBag* bag) = 0;

 protected:
  ~LooksAhead() = default;
};

template <class Own>
void KeepFindings(IPropertyBag* bag, const com::Ptr<Own>& findings) {
  Worksheet::In(bag)->findings[typeid(Own)] = findings;
}

// Null when there are none. They live as long as the message is in the engine.
template <class Own>
Own* FindingsIn(IPropertyBag* bag) {
  const com::Ptr<Worksheet> sheet = Worksheet::In(bag);
  if (!sheet) return nullptr;  // the module runs outside an engine
  const auto own = sheet->findings.find(typeid(Own));
  return own == sheet->findings.end() ? nullptr : static_cast<Own*>(own->second.get());
}

// What ProcessMessage returns besides does not count then: it is called once more, with the answers.
template <class Own>
void LeaveQuestions(IPropertyBag* bag, const com::Ptr<Own>& questions) {
  KeepFindings(bag, questions);
  Worksheet::In(bag)->questions = questions;
}

}  // namespace framework

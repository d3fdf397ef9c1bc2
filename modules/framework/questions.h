// For a module whose ProcessMessage has to wait for the network; mta/questions.h has the rules.
//
//   struct Question final : framework::Questions {
//     void Ask() override { answer = net::AskDns(name, net::DnsType::kA); }
//     ...
//   };
//   const auto* const asked = framework::FindingsIn<Question>(bag);
//   if (!asked) return framework::LeaveQuestions(bag, com::Make<Question>(...)), false;
//   return !asked->answer.records.empty();
#pragma once

#include "modules/framework/look_ahead.h"
#include "mta/questions.h"
#include "platform/com/error.h"

namespace framework {

class Questions : public com::Object<IQuestions> {};

// What ProcessMessage returns besides does not count then: it is called once more, with the answers.
inline void LeaveQuestions(IPropertyBag* bag, const com::Ptr<Questions>& questions) {
  com::Variant value(questions.get());
  com::Check(bag->Write(ORVEL_MTA_Questions, &value));
}

}  // namespace framework

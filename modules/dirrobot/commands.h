// What the commands do. A failure is logged, raises a _com_error, and has changed nothing.
#pragma once

#include "modules/dirrobot/bodies.h"
#include "modules/dirrobot/context.h"
#include "modules/dirrobot/parser.h"
#include "modules/teaching/teaching.h"

namespace dirrobot {

struct AddressCommand {
  const char16_t* name;
  Right right;
  const char16_t* table;
  const char* list;           // as the log calls it
  const char* checking_line;  // gets the address and its type
  const char16_t* repeated;   // the key of the reply to a mail that has the command twice
};
constexpr AddressCommand kBlockCommand = {kAddBlist,
                                          kMayBlock,
                                          teaching::kBlacklist,
                                          "blacklist",
                                          "CMessageProcessor::PerformADDBLIST: Checking if entry exists[%S, %d]...",
                                          u"ids_moreblist"};
constexpr AddressCommand kAllowCommand = {kAddWlist,
                                          kMayAllow,
                                          teaching::kWhitelist,
                                          "whitelist",
                                          "CMessageProcessor::PerformADDWLIST: Checking if entry exists[%S]...",
                                          u"ids_morewlist"};

struct KeywordCommand {
  const char16_t* name;
  keywords::Columns columns;
};
constexpr KeywordCommand kBodyCommand = {kAddBody, keywords::kBody};
constexpr KeywordCommand kSubjectCommand = {kAddSubject, keywords::kSubject};

constexpr const char16_t* NameOf(Training training) {
  return training == Training::kSpam ? kAddAsSpam : kAddAsGoodMail;
}

// `database` is the engine's channel.
void PerformAddress(const CContext& context, const VARIANT& database, const AddressCommand& command,
                    const text::Address& address);
void PerformKeywords(const CContext& context, const VARIANT& database, const KeywordCommand& command,
                     std::span<const std::u16string> words);
// Teaches what follows the command, in the HTML where there is some.
void PerformTraining(const CContext& context, Training training, const Bodies& bodies);

}  // namespace dirrobot

// What is worked out about a message on its way through the engine and is no property of it: by the modules for one
// another, by each for itself, and for the engine. One thread at a time uses it, as it does the message.
#pragma once

#include <map>
#include <set>
#include <string>
#include <typeindex>
#include <vector>

#include "datalog/datalog.h"
#include "mta/shown_texts.h"
#include "outside/htmlreader/content.h"
#include "platform/com/variant.h"
#include "platform/text/address.h"

// VT_UNKNOWN: the engine puts an empty one into the bag of each message, and takes it out at the end.
constexpr char16_t ORVEL_MTA_Worksheet[] = u"ORVEL_MTA_Worksheet";

struct Worksheet final : com::Object<IUnknown> {
  // Null without a bag, or when it has none.
  static com::Ptr<Worksheet> In(IPropertyBag* bag) {
    com::Variant value;
    if (!bag || FAILED(bag->Read(ORVEL_MTA_Worksheet, &value, nullptr))) return {};
    return static_cast<Worksheet*>(value.punkVal);
  }

  // What several modules need; modules/framework/ takes it from here. Each result stands under all that it was made
  // from, so none turns wrong when the mail is changed.
  std::map<std::u16string, text::Address> sender_by_field;
  std::map<std::u16string, std::set<text::Address>> addresses_by_field;
  struct ShortText {
    std::u16string text;
    std::optional<html::Content> page = {};  // as soon as a module has asked for it; see mta/text_blocks.h
  };
  std::map<std::pair<DWORD, std::string>, ShortText> text_by_encoding_and_bytes;
  // Bytes or characters. A longer input is not kept, lest a huge mail stand in memory several times.
  static constexpr size_t kLongestInput = 32 * 1024;

  // Of the mail itself, and of one that it reports on.
  std::vector<std::pair<com::Ptr<IMimeMessage>, std::vector<ShownText>>> shown_texts;

  // What a module has found for itself outside the message's turn, by its type; see modules/framework/findings.h.
  using Findings = std::map<std::type_index, com::Ptr<IUnknown>>;
  Findings early_findings;  // in the mail as it came
  Findings answers;         // to what the module had to ask

  // The engine calls it when a module has changed the mail, or something was done with it: so nobody has to find out
  // whether what he finds here is still true.
  void ForgetMail() {
    shown_texts.clear();
    early_findings.clear();
  }

  // What a module waits for. The engine lets other messages through the chain while it has that asked, and then calls
  // the module for this one once more, from InitMessage3 on.
  struct Questions : com::Object<IUnknown> {
    // On the message's own thread, beside all functions of the module's context and after a change of its settings. Of
    // the bag it may use the message alone: the information retriever and the channels serve others meanwhile.
    virtual void Ask() = 0;
    // From another thread, while too many messages wait: Ask is to return soon, with what it knows. What its own thread
    // asks through net::AskDns has ended already.
    virtual void Hurry() {}
  };
  com::Ptr<Questions> questions;

  // For the data log, when the message has left the chain: the next one need not wait for the file.
  struct Record {
    com::Ptr<IDatalogLog> log;
    com::Ptr<IDatalogPropertyBag> content;
  };
  std::vector<Record> records;
};

// What is kept under the input, or else what `make` returns, which is then kept.
template <class Results, class Make>
typename Results::mapped_type& WorkOutOnce(Results* results, const typename Results::key_type& input, Make make) {
  const auto known = results->find(input);
  return (known != results->end() ? known : results->emplace(input, make()).first)->second;
}

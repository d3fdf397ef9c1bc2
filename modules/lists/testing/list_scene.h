// A list module in a real engine, behind a module of the test's that prepares the message's properties.
#pragma once

#include <gmock/gmock.h>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"

namespace lists_testing {

// A mail with its envelope. No two of its addresses are the same.
struct Sample {
  std::string from = "from@header.example";
  std::string to = "to@header.example";
  std::string sender = "sender@envelope.example";
  std::vector<std::string> recipients = {"bob@localhost"};
  std::string subject = "Hello";
  std::optional<std::string> returned_to = {};  // makes it a bounce of a mail to these
  std::string fields = {};                      // more of its header
  std::string text = "Text";

  mta_testing::Mail AsMail() const;
};

// Each address of the usual sample with each type, as an exact entry and as a pattern.
struct TypedRow {
  std::string entry_and_type;
  bool is_for_sample;
  bool is_of_sender;
};
std::vector<TypedRow> RowsOfAllTypes();

class ListTest : public testing::Test {
 protected:
  ListTest(std::string library, std::string log_name) : library_(std::move(library)), log_name_(std::move(log_name)) {}

  void Configure(const std::string& statement) const;
  void ListOnly(const std::string& table, const std::string& entry_and_type) const;
  void SetValue(const char16_t* name, DWORD value) const;  // of the registry key Config
  // Starts the engine, or has the module read its settings again.
  void Refresh();
  void Unload() { message_.reset(), engine_.reset(); }

  // The rest is about the last mail that was sent.
  void Send(const Sample& sample = {});
  com::Variant Get(const char16_t* property) { return message_->Get(property); }
  std::string Text(const char16_t* property);
  // Of a property that has to be of that type; nothing when it is missing.
  std::optional<LONG> Number(const char16_t* property, VARTYPE type);
  const std::vector<std::string>& lines() const { return lines_; }

  framework_testing::ModuleScene scene_;
  std::vector<std::pair<const char16_t*, std::optional<com::Variant>>> prepared_;  // nothing removes the property

 private:
  const std::string library_, log_name_;
  std::optional<mta_testing::TestEngine> engine_;
  std::optional<mta_testing::TestMessage> message_;
  std::vector<std::string> lines_;
};

// Holds a database against all others for as long as it lives.
class Lock {
 public:
  Lock(const framework_testing::ModuleScene& scene, const std::string& database) : holder_(scene.Connect(database)) {
    holder_->Execute(u"BEGIN EXCLUSIVE");
  }

 private:
  const com::Ptr<_Connection> holder_;
};

}  // namespace lists_testing

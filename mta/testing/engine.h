// A working engine for a test, in an installation of its own.
//
//   mta_testing::EngineInstallation installation;
//   mta_testing::TestEngine engine({{.name = "spf", .result = kModuleDelete}});
//   mta_testing::TestMessage message(engine, {.text = "Subject: hello\r\n\r\n"});
//   EXPECT_EQ(message.Process(), S_OK);
//   EXPECT_EQ(message.flags(), kEngineDelete);
#pragma once

#include "mta/mta.h"
#include "mta/testing/test_module.h"
#include "platform/testing/installation.h"

namespace mta_testing {

class EngineInstallation : public testing_support::TestInstallation {
 public:
  EngineInstallation();

  // What the engines have logged; everything after LogAll, which comes before the first engine starts.
  std::string Log() const;
  void LogAll() const;
  // Tells the engines that settings changed. They see it with their next reading of the registry.
  void Refresh() const;
};

class TestEngine {
 public:
  // Behind the modules of the table run those of the libraries, such as "hdrcheck".
  explicit TestEngine(std::vector<TestModule> modules, DWORD id = kSourceSubmission,
                      const std::vector<std::string>& libraries = {});
  ~TestEngine();
  TestEngine(const TestEngine&) = delete;
  TestEngine& operator=(const TestEngine&) = delete;

  LONG started() const { return started_; }
  DWORD context() const { return context_; }
  ModuleScript& script() const { return ScriptOf(id_); }

 private:
  const DWORD id_;
  DWORD context_ = 0;
  LONG started_;
};

struct Mail {
  std::string text;
  std::string sender = "ann@example.com";
  std::vector<std::string> recipients = {"bob@localhost"};
};

class TestMessage {
 public:
  TestMessage(const TestEngine& engine, const Mail& mail);

  LONG Process() { return message_.ProcessMessage(&flags_); }
  DWORD flags() const { return flags_; }
  std::string Text() const;                    // the mail as it is now
  com::Variant Get(const char16_t* property);  // VT_EMPTY when it is missing
  MTA_INTERFACE::CMessage& handle() { return message_; }

 private:
  com::Ptr<IStream> stream_;
  MTA_INTERFACE::CMessage message_;
  DWORD flags_ = 0;
};

}  // namespace mta_testing

// For the module's tests: an installation in which it is switched on and has one rule, and engines that run it.
#pragma once

#include <gmock/gmock.h>

#include "modules/framework/testing/module_scene.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace scorvane {

// The first line is the version of the file. Each further line is a rule: name, weight, the place
// to search and the pattern. The weight of 90 is enough for spam at the default threshold.
constexpr char kFirstRules[] = "first\nPILLS 90 text pills\n";

struct Sent {
  std::string text;
  std::string header = "";                // more fields
  std::u16string address = u"192.0.2.7";  // empty for none
  std::u16string helo_domain = u"mx.example.com";
};

class Chain : public mta_testing::TestEngine {
 public:
  explicit Chain(DWORD id = kSourceSubmission) : TestEngine({{.name = "first"}}, id, {"scorvane"}) {}

  // The block report; nothing for a mail that is not spam.
  std::optional<std::string> Judge(const Sent& sent) const {
    // Extra fields must end with CRLF themselves, because the one added behind them forms the
    // blank line before the text.
    mta_testing::TestMessage message(*this,
                                     {.text = "Message-ID: <1@example.com>\r\n" + sent.header + "\r\n" + sent.text,
                                      .recipients = {"bob@localhost", "eve@localhost"}});
    com::Variant address(sent.address), helo_domain(sent.helo_domain);
    // An empty address leaves the property unset, as with mail that did not come over a
    // connection. An empty HELO domain is set as an empty string.
    if (!sent.address.empty()) message.handle().setProp(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &address);
    message.handle().setProp(ORVEL_MTAMSGPROPS_HELO_DOMAIN, &helo_domain);
    EXPECT_EQ(message.Process(), S_OK);
    if (message.Get(ORVEL_ASEMSGPROPS_SPAM).Number() == 0) return std::nullopt;
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).Text(), u"spamscore");
    // This and the reason 110001 must agree with the module's form and kReasonId.
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).Number(), 11);
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).vt, VT_INT);
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).Number(), 110001);
    return text::ToUtf8(message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text());
  }
};

// Prepares the configuration and rules before a test starts its chain. A test that changes rules
// should do so before it makes the chain, since the engine loads them from the core folder.
class ScorvaneScene : public testing::Test, protected framework_testing::ModuleScene {
 protected:
  ScorvaneScene() {
    Configure(u"UPDATE edt SET spamscore = 1");
    SetRules(kFirstRules);
    // Leaves sc12.rules as the rule file the tests control, so no weights from sc13.rules are
    // added to the sums they expect.
    for (const char* name : {"core", "updates"}) sys::DeleteFile(folder() + "/spamscore/" + name + "/sc13.rules");
  }

  void Configure(std::u16string_view statement) const { Execute("config.mdb", statement); }
  void SetOption(const char* name, const char* value) const {
    Configure(text::Format(u"REPLACE INTO antispam2_spamscore VALUES ('%S', '%S')", name, value));
  }
  void SetRules(std::string_view rules) const { ASSERT_TRUE(sys::ReplaceFile(core_ + "/sc12.rules", rules)); }
  std::string Profile(const char16_t* column) const {
    return text::ToUtf8(
        Connect("config.mdb")->Execute(u"SELECT * FROM au_profiles WHERE Id = 'spamscore'")->Field(column).Text());
  }

  // Set before the constructor's body runs, which already needs it in SetRules.
  const std::string core_ = sys::JoinPath(folder(), "spamscore/core");
};

}  // namespace scorvane

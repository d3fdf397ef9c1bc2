// The module in the engine for mail that leaves, with rules that a test enters.
#pragma once

#include <gmock/gmock.h>

#include "modules/framework/testing/module_scene.h"
#include "msgobjects/tnefconv/testing/read_mail.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace disclaimer_testing {

// One row of the disclaimers table. `encoding` fills both encoding_text and encoding_html, and
// each entry of `exclusions` becomes a row of Disclaimers_Exclusions.
struct Row {
  std::string object = "example.org";
  std::string text = {};
  std::string html = {};
  LONG position = 2;
  LONG encoding = 1;
  std::vector<std::string> exclusions = {};
};

class DisclaimerTest : public testing::Test {
 protected:
  // Runs after scene_ has been made and before engine() makes the engine at its first use.
  DisclaimerTest() { Key(u"Engines\\ENGCFG").SetNumber(u"RefreshPeriod", 0); }

  static sys::RegKey Key(const std::u16string& name) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\" + name);
    return key;
  }

  // In place of all others, from the next mail on.
  void SetRules(const std::vector<Row>& rows) {
    const auto value = [](const std::string& text) { return com::Variant(text::FromUtf8(text)); };
    ado::Transaction transaction(database_);
    database_->Execute(u"DELETE FROM disclaimers");
    database_->Execute(u"DELETE FROM Disclaimers_Exclusions");
    LONG id = 0;
    for (const Row& row : rows) {
      // The texts go in as parameters, so they may hold quotes.
      ado::NewCommand(database_,
                      u"INSERT INTO disclaimers (id, object_id, text_disclaimer, html_disclaimer, disclaimer_pos, "
                      u"encoding_text, encoding_html) VALUES (?, ?, ?, ?, ?, ?, ?)")
          ->Execute({com::Variant(++id), value(row.object), value(row.text), value(row.html),
                     com::Variant(row.position), com::Variant(row.encoding), com::Variant(row.encoding)});
      // Ids count from 1 in the order of the rows: the exclusions of the second row get
      // disclaimerid 2.
      for (const std::string& object : row.exclusions) {
        ado::NewCommand(database_, u"INSERT INTO Disclaimers_Exclusions (disclaimerid, object) VALUES (?, ?)")
            ->Execute({com::Variant(id), value(object)});
      }
    }
    transaction.Commit();
    // Must follow the commit, or the rules might be read again from the old rows.
    scene_.Refresh();
  }

  // Made at the first call and then kept, so all mails of a test go through the same engine.
  // Settings that it reads only when it starts must be written before the first Send.
  const mta_testing::TestEngine& engine() {
    if (!engine_) engine_.emplace(std::vector<mta_testing::TestModule>(), kSourceOutbound, kChain);
    return *engine_;
  }

  // The mail as it leaves.
  std::string Send(const std::string& mail, const std::string& sender = "ann@example.org",
                   const std::vector<std::string>& recipients = {"bob@example.com"}) {
    mta_testing::TestMessage message(engine(), {kId + mail, sender, recipients});
    EXPECT_EQ(message.Process(), S_OK) << Log();
    // Tells of the last mail only; each Send overwrites it.
    is_modified_ = message.flags() & kEngineModified;
    // Cuts off the header line that was put in front, so that the result can be compared with
    // `mail` itself. This relies on that line still being the first.
    return message.Text().substr(kId.size());
  }

  // Empty when there is no log to read, so it can be added to a failure message at any time.
  static std::string Log() {
    return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "disclaimer.orvel_log.txt")).value_or("");
  }
  // Expects a mail with an empty line behind its header.
  static std::string BodyOf(const std::string& mail) { return mail.substr(mail.find("\r\n\r\n") + 4); }
  // Has to match what MarkerAnchor builds. Nothing is escaped here, so it fits only objects
  // without characters that HTML or the marker writes as references.
  static std::string Marker(const std::string& object = "example.org") {
    return "<A title=\"orveldisc." + object + "\" href=\"#\">  </A>";
  }
  // Of parts, each with its header.
  static std::string Multipart(const std::string& type, const std::vector<std::string>& parts) {
    // The type is also the boundary, so multiparts nested in one another need different types.
    std::string mail = "Content-Type: multipart/" + type + "; boundary=" + type + "\r\n\r\n";
    for (const std::string& part : parts) mail += "--" + type + "\r\n" + part + "\r\n";
    return mail + "--" + type + "--\r\n";
  }

  inline static const std::string kId = "Message-ID: <1@example.org>\r\n";  // or the engine adds one
  inline static const std::string kHtml = "Content-Type: text/html\r\n\r\n";
  inline static const std::string kPlain = "Content-Type: text/plain\r\n\r\n";
  inline static const std::vector<std::string> kChain = {"Disclaimer"};

  framework_testing::ModuleScene scene_;
  // Members are made in the order of their declaration, so scene_ must stay above this one. The
  // engine below is destroyed before both.
  const com::Ptr<_Connection> database_ = scene_.Connect("config.mdb");
  std::optional<mta_testing::TestEngine> engine_;
  bool is_modified_ = false;
};

}  // namespace disclaimer_testing

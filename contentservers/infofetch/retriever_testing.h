// A retriever out of a fresh installation, with the configuration and the messages of a test.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "contentservers/infofetch/infofetch.h"
#include "msgobjects/valuebag/valuebag.h"
#include "platform/ado/ado.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace infofetch_testing {

// The retriever is created through its ProgID, as a client would do it, so a wrong registration
// already shows in the constructor. A test usually fills the configuration through SetPerimeter,
// hands a message to Load and reads the results with Ask.
class RetrieverTest : public testing::Test {
 protected:
  RetrieverTest() {
    CLSID id;
    EXPECT_EQ(CLSIDFromProgID(u"infofetch.InfoRetriever", &id), S_OK);
    EXPECT_EQ(id, CLSID_InfoRetriever);
    retriever_ = com::Create<IInfoRetriever>(id);
    connection_->Open(u"Data Source=" + text::FromUtf8(installation_.folder() + "/config.mdb"));
  }

  // Without any server, this machine is the perimeter.
  void SetPerimeter(const std::vector<std::u16string>& servers) {
    // The flag and the table have to agree, so both are written on each call. The old rows go
    // first, and a second call replaces the servers of the one before instead of adding to them.
    connection_->Execute(servers.empty() ? u"UPDATE edt SET notperimetersmtp = 0"
                                         : u"UPDATE edt SET notperimetersmtp = 1");
    connection_->Execute(u"DELETE FROM perimetersmtpservers");
    for (const std::u16string& server : servers) {
      ado::NewCommand(connection_, u"INSERT INTO perimetersmtpservers (ip) VALUES (?)")
          ->Execute({com::Variant(server)});
    }
  }

  static com::Ptr<IPropertyBag> BagWith(const char16_t* name, com::Variant value) {
    com::Ptr<IPropertyBag> bag;
    CreatePropertyHolder(bag.Out());
    bag->Write(name, &value);
    return bag;
  }
  com::Ptr<IPropertyBag> Configuration() {
    com::Variant value(connection_.get());
    // _Connection derives from IDispatch, so the same pointer is valid under this type.
    value.vt = VT_DISPATCH;
    return BagWith(infofetch::kDbConnection, value);
  }

  HRESULT Load(const com::Ptr<IStream>& stream) {
    // The source says who the client is, so a test must set client_ before it calls Load;
    // otherwise the client is an empty string.
    const auto source = BagWith(infofetch::kStreamType, com::Variant(ULONG(0)));
    com::Variant client(client_);
    source->Write(infofetch::kClient, &client);
    return retriever_->LoadMessage(stream.get(), source.get());
  }
  HRESULT Load(std::string_view message) { return Load(com::NewMemoryStream(message)); }

  // The answer, or "" and what GetProp returned.
  std::string Ask(const char16_t* name, HRESULT* result = nullptr) {
    com::Variant value;
    const HRESULT answered = retriever_->GetProp(name, &value);
    // Without `result` a failure looks the same as an empty answer.
    if (result) *result = answered;
    return text::ToUtf8(value.Text());
  }

  // Members are destroyed in reverse order, so the installation has to stay first: its folder
  // holds the database that the connection has open.
  const testing_support::TestInstallation installation_;
  com::Ptr<_Connection> connection_ = ado::NewConnection();
  com::Ptr<IInfoRetriever> retriever_;
  std::u16string client_;  // who has connected
};

}  // namespace infofetch_testing

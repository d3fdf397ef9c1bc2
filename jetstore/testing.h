// The data store as its callers have it: created by class id, in an installation that knows the classes.
#pragma once

#include <gtest/gtest.h>

#include "jetstore/jetstore.h"
#include "platform/com/activation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace jetstore_testing {

class StoreInstallation : public testing_support::TestInstallation {
 public:
  StoreInstallation() {
    sys::ChangeRegistryAtOnce([] { sys::Module::Load("jetstore.dll").Find<HRESULT()>("DllRegisterServer")(); });
  }
};

// A BSTR for the length of a call.
inline com::Bstr B(std::string_view text) {
  return com::Bstr(text::FromUtf8(text));
}

// The objects that one thread works with.
struct Store {
  explicit Store(const std::string& path) : path(path) {
    EXPECT_EQ(connection->OpenConnection(B("Testing").get(), nullptr), S_OK);
    EXPECT_EQ(connection->CreateSession(session.Out()), S_OK);
    EXPECT_EQ(session->BeginSession(B("").get(), B("").get()), S_OK);
    EXPECT_EQ(session->AccessDataStore(database.Out()), S_OK);
    EXPECT_EQ(Exists() ? database->AttachDatabase(B(path).get()) : database->CreateDatabase(B(path).get()), S_OK);
  }
  ~Store() {
    EXPECT_EQ(database->CloseDatabase(B(path).get()), S_OK);
    EXPECT_EQ(session->EndSession(), S_OK);
    EXPECT_EQ(connection->TermConnection(), S_OK);
  }

  bool Exists() {
    BOOL exists = 0x55550000;
    EXPECT_EQ(database->DatabaseExists(B(path).get(), &exists), S_OK);
    EXPECT_EQ(exists >> 16, 0x5555);  // not the store's to write
    return (exists & 0xFFFF) == 0xFFFF;
  }
  com::Ptr<ICDataTable> NewTable() {
    com::Ptr<ICDataTable> table;
    EXPECT_EQ(database->AccessDataTable(table.Out()), S_OK);
    return table;
  }

  const std::string path;
  com::Ptr<IJetConnection> connection = com::Create<IJetConnection>(CLSID_JetConnection);
  com::Ptr<IDBSession> session;
  com::Ptr<IDataStore> database;
};

}  // namespace jetstore_testing

// The data store as its callers have it: databases, tables, rows and columns.
#include "jetstore/jetstore.h"

#include "jetstore/result.h"
#include "jetstore/testing.h"
#include "platform/text/format.h"

namespace {

using jetstore_testing::B;
using jetstore_testing::Store;

// A failure of the engine, which carries its number.
bool IsEngineFailure(HRESULT result) {
  // The upper half 0x8004 marks a failure whose lower 16 bits belong to the component that returns
  // it, so the mask keeps the number out of the comparison. E_FAIL (0x80004005) and E_INVALIDARG
  // (0x80070057) do not match.
  return (DWORD(result) & 0xFFFF0000) == 0x80040000;
}

class JetStoreTest : public testing::Test {
 protected:
  static com::Ptr<ICDataTable> NewTriplets(Store& store) {
    const com::Ptr<ICDataTable> table = store.NewTable();
    EXPECT_EQ(table->CreateTable(B("Triplets").get()), S_OK);
    EXPECT_EQ(table->CreateIndex(B("Seek").get()), S_OK);
    return table;
  }
  static std::string Read(const com::Ptr<IJetRow>& rows, std::string_view column) {
    com::Variant value;
    const HRESULT result = rows->ReadRow(B(column).get(), &value);
    return result == S_OK ? text::ToUtf8(value.Text()) : text::Format("0x%08X", result);
  }
  static bool Seek(const com::Ptr<IJetRow>& rows, std::string_view key) {
    BOOL exists = 0;
    EXPECT_EQ(rows->SeekRow(B("Seek").get(), B(key).get(), &exists), S_OK) << key;
    // The answer is a VARIANT_BOOL in the lower 16 bits of a BOOL: true is 0xFFFF there, and the
    // cast makes it -1 whatever the upper half holds.
    return SHORT(exists) == VARIANT_TRUE;
  }

  const jetstore_testing::StoreInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "größe.db");
};

TEST_F(JetStoreTest, RemembersRowsFromOneStartToTheNext) {
  constexpr char kAnn[] = "IP=[192.0.2.1] Sender=[ann@x.org] Recipient=[Bjørn@y.org] ";
  {
    Store store(path_);
    const com::Ptr<ICDataTable> table = NewTriplets(store);
    const com::Ptr<IJetRow> rows = table.As<IJetRow>();
    EXPECT_FALSE(Seek(rows, kAnn));
    EXPECT_EQ(rows->InsertRow(B(std::string("LogTime=[a moment] ") + kAnn).get()), S_OK);
    EXPECT_TRUE(Seek(rows, kAnn));
    EXPECT_EQ(table->CloseTable(), S_OK);
  }
  Store store(path_);
  const com::Ptr<ICDataTable> table = store.NewTable();
  ASSERT_EQ(table->OpenTable(B("Triplets").get()), S_OK);
  const com::Ptr<IJetRow> rows = table.As<IJetRow>();
  ASSERT_TRUE(Seek(rows, kAnn));
  EXPECT_TRUE(Seek(rows, "A=[192.0.2.1] B=[ann@x.org] C=[Bjørn@y.org] "));
  EXPECT_FALSE(Seek(rows, "Sender=[ann@x.org] IP=[192.0.2.1] Recipient=[Bjørn@y.org] "));
  ASSERT_TRUE(Seek(rows, kAnn));

  // Names of columns count only after the two requests.
  EXPECT_TRUE(IsEngineFailure(rows->UpdateRow(B("LogTime=[later] ").get())));
  ULONG columns = 0;
  EXPECT_EQ(table->GetNumberOfColumns(&columns), S_OK);
  EXPECT_EQ(columns, 4u);
  EXPECT_TRUE(table.As<IJetColumn>());
  EXPECT_EQ(rows->UpdateRow(B("LogTime=[later] ").get()), S_OK);
  EXPECT_EQ(Read(rows, "LogTime") + Read(rows, "IP") + Read(rows, "Sender") + Read(rows, "Recipient"),
            "later192.0.2.1ann@x.orgBjørn@y.org");
  EXPECT_TRUE(IsEngineFailure(rows->ReadRow(B("logtime").get(), com::Variant().Out())));
}

TEST_F(JetStoreTest, ARowTextIsTakenWholeOrNotAtAll) {
  Store store(path_);
  const com::Ptr<IJetRow> rows = NewTriplets(store).As<IJetRow>();
  const std::string row = "LogTime=[t] IP=[1] Sender=[a] Recipient=[b";
  // These break the format itself: no text, no space behind the bracket, an end without a
  // beginning, a "=[" inside a value. Well-formed rows that do not suit the table, with three or
  // five values or one of 321 characters, get a failure of the engine instead.
  for (const char* text : {"", "LogTime=[t]", "] ", "LogTime=[t] IP=[1] Sender=[=[a] Recipient=[b] "})
    EXPECT_EQ(rows->InsertRow(B(text).get()), E_INVALIDARG) << text;
  EXPECT_TRUE(IsEngineFailure(rows->InsertRow(B("LogTime=[t] IP=[1] Sender=[a] ").get())));
  EXPECT_TRUE(IsEngineFailure(rows->InsertRow(B(row + "] Other=[c] ").get())));
  EXPECT_TRUE(IsEngineFailure(rows->InsertRow(B(row + std::string(320, 'x') + "] ").get())));
  EXPECT_TRUE(IsEngineFailure(rows->SeekFirstRow()));  // nothing of all that is there

  // A value ends at the first "] ", so in "b ]] tail" the second bracket closes it and "b ]"
  // remains; the text behind it is ignored.
  EXPECT_EQ(rows->InsertRow(B(row + " ]] tail").get()), S_OK);
  ASSERT_EQ(rows->SeekFirstRow(), S_OK);
  EXPECT_EQ(Read(rows, "Recipient"), "b ]");
  BOOL exists = 7;
  EXPECT_EQ(rows->SeekRow(B("Seek").get(), B("IP=[1").get(), &exists), E_INVALIDARG);
  EXPECT_TRUE(IsEngineFailure(rows->SeekRow(B("Other").get(), B("IP=[1] ").get(), &exists)));
  EXPECT_EQ(exists, 7);
  EXPECT_EQ(rows->UpdateRow(B("Sender=[a").get()), E_INVALIDARG);
  EXPECT_TRUE(IsEngineFailure(rows->UpdateRow(B("Sender=[] ").get())));
  EXPECT_EQ(Read(rows, "Sender"), "a");
}

TEST_F(JetStoreTest, WalksThroughATableAndDeletes) {
  Store store(path_);
  const com::Ptr<IJetRow> rows = NewTriplets(store).As<IJetRow>();
  // The walk follows the order of insertion, not that of the values. It deletes when the text has
  // an even length, at "31" and "3124", so 1 and 4 go, and NextRow still carries on from a deleted
  // row. The way back then adds 2 and 3.
  for (const char* ip : {"3", "1", "2", "4"})
    ASSERT_EQ(rows->InsertRow(B(text::Format("LogTime=[t] IP=[%s] Sender=[a] Recipient=[b] ", ip)).get()), S_OK);
  std::string seen;
  for (HRESULT result = rows->SeekFirstRow(); result == S_OK; result = rows->NextRow()) {
    seen += Read(rows, "IP");
    if (seen.size() % 2 == 0) rows->DeleteRow();
  }
  for (HRESULT result = rows->SeekLastRow(); result == S_OK; result = rows->PreviousRow()) seen += Read(rows, "IP");
  EXPECT_EQ(seen, "312423");
}

TEST_F(JetStoreTest, ListsColumns) {
  Store store(path_);
  const com::Ptr<ICDataTable> table = NewTriplets(store);
  com::Ptr<IEnumString> names;
  char16_t* texts[9];
  ULONG count = 9;
  const com::Ptr<IJetColumn> before = table.As<IJetColumn>();  // the columns were not counted
  ASSERT_EQ(before->EnumColumnNames(names.Out()), S_OK);
  EXPECT_EQ(names->Next(1, texts, nullptr), S_FALSE);

  EXPECT_EQ(table->AddPrimaryKey(1), S_OK);
  EXPECT_EQ(table->GetNumberOfColumns(&count), S_OK);
  const com::Ptr<IJetColumn> columns = table.As<IJetColumn>();
  EXPECT_NE(columns, before);
  ASSERT_EQ(columns->EnumColumnNames(names.Out()), S_OK);
  // Without a pointer for the count, one name may be asked for at a time. Two give E_POINTER and
  // leave the position where it was, as the list below still starts at IP after one skip.
  EXPECT_EQ(names->Next(2, texts, nullptr), E_POINTER);
  EXPECT_EQ(names->Skip(1), S_OK);
  com::Ptr<IEnumString> copy;
  ASSERT_EQ(names->Clone(copy.Out()), S_OK);
  // The clone starts at the position of the original and then moves on its own: running the
  // original off the end leaves it the four names after LogTime.
  EXPECT_EQ(names->Skip(5), S_FALSE);
  EXPECT_EQ(copy->Next(9, texts, &count), S_FALSE);
  std::u16string list;
  for (ULONG i = 0; i < count; ++i) {
    list.append(texts[i]).append(u",");
    CoTaskMemFree(texts[i]);
  }
  EXPECT_EQ(list, u"IP,Sender,Recipient,Primary KEY,");

  ULONG ip = 0, key = 9, unknown = 9;
  EXPECT_EQ(columns->GetColumnID(B("IP").get(), &ip), S_OK);
  EXPECT_EQ(columns->GetColumnID(B("Primary KEY").get(), &key), S_OK);
  // An unknown name also gives S_OK, with 0 as its number, and so does the primary key, so a 0
  // does not tell the two apart. Both variables start at 9 to show that the calls wrote to them.
  EXPECT_EQ(columns->GetColumnID(B("ip").get(), &unknown), S_OK);
  EXPECT_NE(ip, 0u);
  EXPECT_EQ(key + unknown, 0u);
}

TEST_F(JetStoreTest, KnowsWhatExists) {
  Store store(path_);
  const com::Ptr<ICDataTable> table = store.NewTable();
  BOOL exists = 0;
  EXPECT_EQ(table->TableExists(B("Triplets").get(), &exists), S_OK);
  EXPECT_EQ(SHORT(exists), VARIANT_FALSE);
  // Made through another object, so `table` itself still has no table open and its count of
  // columns fails below.
  NewTriplets(store);
  EXPECT_EQ(table->TableExists(B("Triplets").get(), &exists), S_OK);
  EXPECT_EQ(SHORT(exists), VARIANT_TRUE);
  ULONG count = 0;
  EXPECT_EQ(table->GetNumberOfColumns(&count), E_FAIL);
  EXPECT_TRUE(store.Exists());  // and stays attached, since it is open
  EXPECT_TRUE(store.Exists());
  EXPECT_EQ(store.database->DefragmentStop(), E_FAIL);
  EXPECT_EQ(store.database->DefragmentStart(), S_OK);
  EXPECT_EQ(table->DeleteTable(B("Triplets").get()), S_OK);
  EXPECT_TRUE(IsEngineFailure(table->OpenTable(B("Triplets").get())));
}

TEST_F(JetStoreTest, ConnectionsShareTheEngine) {
  // On the heap, so that the test can end this store while its rows live on. The end of `second`
  // must leave the engine running for them; once the last store is gone they report a failure, and
  // a new store can start the engine again.
  auto first = std::make_unique<Store>(path_);
  const com::Ptr<IJetRow> rows = NewTriplets(*first).As<IJetRow>();
  { Store second(path_); }
  EXPECT_EQ(rows->InsertRow(B("LogTime=[t] IP=[1] Sender=[a] Recipient=[b] ").get()), S_OK);
  first.reset();
  EXPECT_TRUE(IsEngineFailure(rows->SeekFirstRow()));
  EXPECT_TRUE(IsEngineFailure(com::Create<IJetConnection>(CLSID_JetConnection)->TermConnection()));
  Store third(path_);
}

TEST_F(JetStoreTest, ObjectsWithoutASessionFail) {
  // Keeps the engine running, so the failures below come from objects that were never given a
  // session and not from a stopped engine.
  Store store(path_);
  const com::Ptr<IDataStore> database = com::Create<IDataStore>(CLSID_DataStore);
  const com::Ptr<ICDataTable> table = com::Create<ICDataTable>(CLSID_CDataTable);
  const com::Ptr<IDBSession> session = com::Create<IDBSession>(CLSID_DBSession);
  const com::Ptr<IJetRow> rows = table.As<IJetRow>();
  BOOL exists = 7;
  EXPECT_TRUE(IsEngineFailure(database->DatabaseExists(B(path_).get(), &exists)));
  EXPECT_TRUE(IsEngineFailure(database->AttachDatabase(B(path_).get())));
  EXPECT_TRUE(IsEngineFailure(database->DefragmentStart()));
  EXPECT_TRUE(IsEngineFailure(table->TableExists(B("Triplets").get(), &exists)));
  EXPECT_TRUE(IsEngineFailure(table->CreateTable(B("Triplets").get())));
  EXPECT_TRUE(IsEngineFailure(rows->InsertRow(B("IP=[1] ").get())));
  EXPECT_TRUE(IsEngineFailure(session->EndSession()));
  EXPECT_FALSE(table.As<IJetColumn>());
  EXPECT_EQ(exists, 7);
}

TEST(JetStoreResults, CarryTheEnginesNumber) {
  struct Case {
    JET_ERR error;
    DWORD result;
  };
  // The lower half holds the magnitude plus 0x200: -1603 is 0x643 and gives 0x80040843. A positive
  // number is a warning and becomes a success code, 1004 (0x3EC) giving 0x000405EC. Running out of
  // memory, -1011, has the system's own code instead.
  for (const auto& [error, result] : {Case{0, 0}, {-1011, 0x8007000E}, {1004, 0x000405EC}, {-1603, 0x80040843}})
    EXPECT_EQ(DWORD(jetstore::HResultFromJetError(error)), result) << error;
}

TEST_F(JetStoreTest, LeavesTheRegistryWhenAsked) {
  CLSID id;
  ASSERT_EQ(CLSIDFromProgID(u"jetstore.Connection", &id), S_OK);
  const auto unregister = sys::Module::Load("jetstore.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  EXPECT_NE(CLSIDFromProgID(u"jetstore.Connection", &id), S_OK);
}

}  // namespace

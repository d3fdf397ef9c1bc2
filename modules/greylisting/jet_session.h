// The greylisting database as one thread works with it. What fails here throws a StoreFailure with its line for the
// log.
#pragma once

#include <string>

#include "jetstore/jetstore.h"

namespace greylisting {

struct TripletTable {
  const char16_t* name;
  const char16_t* index;
  // What the log says when the table cannot be had.
  const char16_t* not_opened;
  const char16_t* not_created;
  const char16_t* not_indexed;
};
constexpr TripletTable kTempTriplets = {  // seen, not yet authorised
    u"Temp_Triplets", u"SeekIndexTemp", u"Cannot open temporary table, hr = [0x%X]",
    u"Failed to create Temporary Table, hr = [0x%X].", u"Failed to create Temporary Table Index hr = [0x%X]."};
constexpr TripletTable kPermTriplets = {  // authorised
    u"Perm_Triplets", u"SeekIndexPerm", u"Cannot open permanent table, hr = [0x%X]",
    u"Failed to create Permanent Table, hr = [0x%X].", u"Failed to create Permanent Table Index hr = [0x%X]."};

struct StoreFailure {
  std::u16string text;
};
// `text` may show the code, as in "Cannot open Session, hr = [0x%X]".
void Need(HRESULT result, const char16_t* text);

// The data store, which all connections of the process share.
class JetConnection {
 public:
  explicit JetConnection(const std::string& log_folder);
  ~JetConnection();
  JetConnection(const JetConnection&) = delete;
  JetConnection& operator=(const JetConnection&) = delete;

  IJetConnection* operator->() const { return connection_.get(); }

 private:
  com::Ptr<IJetConnection> connection_;
};

struct SessionTexts {
  const char16_t* not_created;
  const char16_t* not_begun;
  const char16_t* not_attached;
};

// One thread's session and, once it is attached, its view of the file. The end of the session closes everything.
class JetSession {
 public:
  JetSession(const JetConnection& connection, const std::string& path, const SessionTexts& texts);
  ~JetSession();
  JetSession(const JetSession&) = delete;
  JetSession& operator=(const JetSession&) = delete;

  bool Attach();  // false when there is no file
  void Create();
  IDataStore* operator->() const { return store_.get(); }

  com::Ptr<IJetRow> OpenTable(const TripletTable& table, const char16_t* not_opened) const;
  // Makes the table, or its index, when it is missing.
  void CompleteTable(const TripletTable& table) const;

 private:
  com::Ptr<ICDataTable> NewTable() const;

  const com::Bstr path_;
  const SessionTexts& texts_;
  com::Ptr<IDBSession> session_;
  com::Ptr<IDataStore> store_;
};

}  // namespace greylisting

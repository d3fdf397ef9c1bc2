/*
 * Turns the COM calls of the data store into C++ objects that throw when a call fails. A
 * connection has to exist before a session. The session begins, takes its store, and is then
 * attached to the file, or creates it, before its tables are opened or completed. One function
 * checks the results and puts the code into the text that the caller chose. The destructors end
 * the session and the connection.
 */
#include "modules/greylisting/jet_session.h"

#include "platform/com/activation.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace greylisting {
namespace {

// Flags are VARIANT_BOOLs.
bool IsSet(BOOL flag) {
  // The cast drops the upper 16 bits, so that just the half that a VARIANT_BOOL fills decides.
  return SHORT(flag) != 0;
}

}  // namespace

void Need(HRESULT result, const char16_t* text) {
  // Success codes other than S_OK pass as well, since FAILED looks at the sign alone.
  if (FAILED(result)) throw StoreFailure{text::Format(text, result)};
}

JetConnection::JetConnection(const std::string& log_folder) {
  HRESULT result = S_OK;
  connection_ = com::Create<IJetConnection>(CLSID_JetConnection, &result);
  Need(result, u"Cannot create Connection instance, hr = [0x%X]");
  const com::Bstr folder(text::FromUtf8(log_folder));
  Need(connection_->OpenConnection(com::Bstr(u"Greylisting").get(), folder.get()),
       u"Cannot open Connection, hr = [0x%X]");
}

JetConnection::~JetConnection() {
  connection_->TermConnection();
}

JetSession::JetSession(const JetConnection& connection, const std::string& path, const SessionTexts& texts)
    : path_(text::FromUtf8(path)), texts_(texts) {
  const com::Bstr nobody(u"");
  Need(connection->CreateSession(session_.Out()), texts.not_created);
  Need(session_->BeginSession(nobody.get(), nobody.get()), texts.not_begun);
  const HRESULT result = session_->AccessDataStore(store_.Out());
  // No destructor runs for an object whose constructor throws, so the session that has begun is
  // ended here, before Need throws.
  if (FAILED(result)) session_->EndSession();
  Need(result, texts.not_begun);
}

JetSession::~JetSession() {
  session_->EndSession();
}

bool JetSession::Attach() {
  BOOL exists = 0;
  Need(store_->DatabaseExists(path_.get(), &exists), texts_.not_attached);
  if (IsSet(exists)) Need(store_->AttachDatabase(path_.get()), texts_.not_attached);
  return IsSet(exists);
}

void JetSession::Create() {
  Need(store_->CreateDatabase(path_.get()), u"Failed to Create Database, hr = [0x%X].");
}

com::Ptr<ICDataTable> JetSession::NewTable() const {
  com::Ptr<ICDataTable> table;
  Need(store_->AccessDataTable(table.Out()), texts_.not_attached);
  return table;
}

// The table knows its columns by name only after the two requests.
com::Ptr<IJetRow> JetSession::OpenTable(const TripletTable& table, const char16_t* not_opened) const {
  const com::Ptr<ICDataTable> opened = NewTable();
  ULONG columns = 0;
  Need(opened->OpenTable(com::Bstr(table.name).get()), not_opened);
  Need(opened->GetNumberOfColumns(&columns), not_opened);
  opened.As<IJetColumn>();
  return opened.As<IJetRow>();
}

void JetSession::CompleteTable(const TripletTable& form) const {
  const com::Ptr<ICDataTable> table = NewTable();
  const com::Bstr name(form.name), index(form.index);
  BOOL exists = 0;
  Need(table->TableExists(name.get(), &exists), form.not_opened);
  if (IsSet(exists)) {
    Need(table->OpenTable(name.get()), form.not_opened);
  } else {
    Need(table->CreateTable(name.get()), form.not_created);
  }
  // Only a search tells whether there is an index.
  const com::Bstr any(u"IP=[-] Sender=[-] Recipient=[-] ");
  // What counts is whether the search could run, not whether it found a row, so `exists` is reused
  // here and not read again.
  const bool is_indexed = SUCCEEDED(table.As<IJetRow>()->SeekRow(index.get(), any.get(), &exists));
  if (!is_indexed) Need(table->CreateIndex(index.get()), form.not_indexed);
  table->CloseTable();
}

}  // namespace greylisting

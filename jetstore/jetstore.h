// The data store: tables of short texts in a file of their own, for programs that keep such lists. A caller creates
// the connection by its class id and works its way down: connection, session, data store, table, rows. The session, the
// store and the tables made from it are used by one thread at a time; each thread opens a session of its own.
//
// Results below 0 are failures; some successes are not S_OK but tell of a warning, such as a column without a value.
// Flags are VARIANT_BOOLs: only the low 16 bits of the BOOL are written.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_JetConnection = sys::Guid("{4138EFDF-4862-43F5-9E19-AA71AA0EBE5A}");
constexpr CLSID CLSID_DBSession = sys::Guid("{6BD8265E-9AE1-4BB2-8A9E-A7CD1C134B8E}");
constexpr CLSID CLSID_DataStore = sys::Guid("{2C94EB27-5DEC-4AA8-A2FE-DC3BAE514BF7}");
constexpr CLSID CLSID_CDataTable = sys::Guid("{B490875E-2AE2-4201-B38B-C764A710F9F0}");

namespace jetstore {

// A row with an empty or a longer value is refused. Values are stored in the ANSI code page.
constexpr size_t kMaxValueBytes = 320;

}  // namespace jetstore

struct IEnumString : IUnknown {
  static constexpr IID kId = sys::Guid("{00000101-0000-0000-C000-000000000046}");
  virtual HRESULT Next(ULONG count, char16_t** texts, ULONG* fetched) = 0;  // CoTaskMemFree each text
  virtual HRESULT Skip(ULONG count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumString** copy) = 0;
};

// Rows are written and sought by a text of items, each a column name and its value: "IP=[1.2.3.4] Sender=[ann@x.org] ".
// Each item ends with "] ", the last one too, so no value may contain "=[" or "] ".
struct IJetRow : IUnknown {
  static constexpr IID kId = sys::Guid("{317569B7-2812-4B71-A396-B1819148820A}");
  virtual HRESULT DeleteRow() = 0;  // afterwards, NextRow goes to the row that followed
  virtual HRESULT InsertRow(BSTR row) = 0;
  // Compares the values, in this order, with the columns of the index; names count for nothing. From here on the moves
  // follow the index.
  virtual HRESULT SeekRow(BSTR index, BSTR key, BOOL* exists) = 0;
  virtual HRESULT UpdateRow(BSTR row) = 0;  // columns that are not named keep their values
  virtual HRESULT ReadRow(BSTR column, VARIANT* value) = 0;
  virtual HRESULT SeekFirstRow() = 0;
  virtual HRESULT SeekLastRow() = 0;
  virtual HRESULT NextRow() = 0;  // fails behind the last row
  virtual HRESULT PreviousRow() = 0;
};

// A table object answers for it with a new object each time, which lists the columns that GetNumberOfColumns counted.
struct IJetColumn : IUnknown {
  static constexpr IID kId = sys::Guid("{4F3E82F4-1A5B-4680-BC5B-27451FA357A5}");
  virtual HRESULT EnumColumnNames(IEnumString** names) = 0;
  virtual HRESULT EnumColumnIDs(IEnumString** ids) = 0;            // does nothing
  virtual HRESULT GetColumnID(BSTR column, ULONG* column_id) = 0;  // 0 for an unknown name
};

// Answers for IJetRow too. A table opened with OpenTable takes column names only after GetNumberOfColumns and then one
// request for IJetColumn.
struct ICDataTable : IUnknown {
  static constexpr IID kId = sys::Guid("{DB119392-4C7F-41E6-9448-C84401C9996D}");
  virtual HRESULT TableExists(BSTR table, BOOL* exists) = 0;
  virtual HRESULT OpenTable(BSTR table) = 0;
  virtual HRESULT DeleteTable(BSTR table) = 0;
  virtual HRESULT CloseTable() = 0;
  virtual HRESULT GetNumberOfColumns(ULONG* count) = 0;
  virtual HRESULT CreateTable(BSTR table) = 0;  // with the columns LogTime, IP, Sender and Recipient; it stays open
  virtual HRESULT AddPrimaryKey(BOOL auto_increment) = 0;
  virtual HRESULT CreateIndex(BSTR index) = 0;  // over IP, Sender and Recipient
};

struct IDataStore : IUnknown {
  static constexpr IID kId = sys::Guid("{A58C6FBB-D9AD-45B2-9DFA-E4AC58453848}");
  virtual HRESULT OpenDatabase() = 0;  // does nothing
  virtual HRESULT DatabaseExists(BSTR path, BOOL* exists) = 0;
  virtual HRESULT AttachDatabase(BSTR path) = 0;  // opens an existing database
  virtual HRESULT CreateDatabase(BSTR path) = 0;  // never over an existing file
  virtual HRESULT CloseDatabase(BSTR path) = 0;
  virtual HRESULT AccessDataTable(ICDataTable** table) = 0;
  virtual HRESULT DefragmentStart() = 0;  // returns at once; E_FAIL when a pass runs already
  virtual HRESULT DefragmentStop() = 0;   // E_FAIL when none runs
};

// Releasing the objects ends nothing: EndSession does.
struct IDBSession : IUnknown {
  static constexpr IID kId = sys::Guid("{885F5FA9-C32C-47A0-BE85-1816BB3F0026}");
  virtual HRESULT BeginSession(BSTR user, BSTR password) = 0;
  virtual HRESULT EndSession() = 0;
  virtual HRESULT AccessDataStore(IDataStore** store) = 0;
};

// All connections of a process share one engine. Each successful OpenConnection takes one TermConnection; the last one
// ends the engine.
struct IJetConnection : IUnknown {
  static constexpr IID kId = sys::Guid("{1D7E7BCD-EF46-4B8B-A5D9-98DE24A70245}");
  virtual HRESULT OpenConnection(BSTR name, BSTR log_folder) = 0;
  virtual HRESULT TermConnection() = 0;
  virtual HRESULT CreateSession(IDBSession** session) = 0;
  // These do nothing.
  virtual HRESULT SessionID(ULONG* id) = 0;
  virtual HRESULT OpenConnection1(BSTR name, BSTR log_folder) = 0;
  virtual HRESULT TermConnection1() = 0;
  virtual HRESULT CreateSession1(IDBSession** session) = 0;
};

// The data logging engine. Producers write records into a local cache (DatalogLog), the attendant has them moved into
// the logging databases (DatalogManage), reports read them there (DatalogAcquire), and the console sets these databases
// up (DatalogManageDB, DatalogConfig).
//
//   com::Ptr<IDatalogPropertyBag> record = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag);
//   record->Write(DATALOG_PROP_ID, &kind);
//   ...
//   log->Log(record.get());
//
// `RegistryKey` is the path of registrykey.ini. `Instance` says whose records they are: 1 the mail engine's, with the
// databases 1 (verdicts and mail), 2 and 3 (archived mail); 20 faxes, 21 SMS messages, 40 the mail archive, 60 and 61
// virus scans, each with the database 1. A failure leaves its description as the thread's error information.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_DatalogPropertyBag = sys::Guid("{9247CE07-4949-481D-B654-1C7886123662}");
constexpr CLSID CLSID_DatalogLog = sys::Guid("{7E153748-6314-4B23-9A62-695D38CCB994}");
constexpr CLSID CLSID_DatalogAcquire = sys::Guid("{5BCD9E85-8257-4027-8E26-C1FF62E01BC5}");
constexpr CLSID CLSID_DatalogManage = sys::Guid("{1827C543-3371-4962-8F2A-5A55CE34B7E3}");
constexpr CLSID CLSID_DatalogManageDB = sys::Guid("{2EBFFF49-8D98-470A-BE1C-A061DB950286}");
constexpr CLSID CLSID_DatalogConfig = sys::Guid("{0BFA7922-2E6C-4DE2-9A9D-C952C50241D3}");

// One record. Names mind case, and a value is never replaced.
struct IDatalogPropertyBag : IDispatch {
  static constexpr IID kId = sys::Guid("{87350939-D0E0-4678-BAB8-FBD6DDB2BBBC}");
  virtual HRESULT Read(const char16_t* pszPropName, VARIANT* pVar, IErrorLog** pErrorLog) = 0;
  virtual HRESULT Write(const char16_t* pszPropName, VARIANT* pVar) = 0;
};

// The objects of a process share the instance of the first. An instance is served by one process at a time.
struct IDatalogLog : IDispatch {
  static constexpr IID kId = sys::Guid("{A9972614-64CF-4734-8BD6-80A2F346774A}");
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance) = 0;
  virtual HRESULT Log(IDatalogPropertyBag* pData) = 0;
};

struct IDatalogAcquire : IDispatch {
  static constexpr IID kId = sys::Guid("{CE550988-4BFF-490A-8FF6-61046E759471}");
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID) = 0;
  // Gives VT_DISPATCH with a _Recordset, or VT_NULL when there is no row.
  virtual HRESULT Query(const char16_t* SQL, VARIANT* pRecordSet) = 0;
  virtual HRESULT get_IsBackendSQLServer(LONG* pVal) = 0;
};

struct IDatalogManage : IDispatch {
  static constexpr IID kId = sys::Guid("{619E9E93-4D45-4046-AF06-4A2D3A20D5B8}");
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance) = 0;
  virtual HRESULT get_Interval(LONG* pVal) = 0;  // seconds between two transfers
  virtual HRESULT get_Sleeping(LONG* pVal) = 0;
  virtual HRESULT put_Sleeping(LONG newVal) = 0;
  virtual HRESULT get_KillTransfer(LONG* pVal) = 0;
  virtual HRESULT put_KillTransfer(LONG newVal) = 0;  // from any thread: while it is not 0, transfers end at once
  // Moves the records of one of the two caches. S_FALSE when some for the logging database had to stay.
  virtual HRESULT Transfer() = 0;
};

// Whether the last transfer has set a full database file aside, and for each such file "\n\n<old name>\n<new>\n\n".
struct IDatalogManage2 : IDatalogManage {
  static constexpr IID kId = sys::Guid("{B12E822F-A696-44D7-BCA4-031CBB3F8646}");
  virtual HRESULT get_BackendMDBRenamed(LONG* pVal) = 0;
  virtual HRESULT get_BackendMDBRenamedDetails(BSTR* pVal) = 0;
};

// `DatabaseType` is 0 for a file and 1 for a server. `pVal` becomes 1 for yes and for success, else 0.
struct IDatalogManageDB : IDispatch {
  static constexpr IID kId = sys::Guid("{5B588CC4-3F77-4278-B9C7-2250B4107164}");
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID, LONG DatabaseType,
                             const char16_t* Path, const char16_t* Server, const char16_t* Database,
                             const char16_t* User, const char16_t* Pass, LONG* pVal) = 0;
  virtual HRESULT CheckVersion(LONG* pVal) = 0;
  virtual HRESULT CreateTables(LONG* pVal) = 0;
  virtual HRESULT CheckSchema(LONG* pVal) = 0;
  virtual HRESULT DeleteTables(LONG* pVal) = 0;
  virtual HRESULT UpgradeDatabase(LONG* pVal) = 0;
};

struct IDatalogConfig : IDispatch {
  static constexpr IID kId = sys::Guid("{A1202908-ACE0-48BF-90D0-350CFE03404D}");
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID, LONG* pVal) = 0;
  // The values that belong to the other type stay as they are.
  virtual HRESULT GetBackendDBSettings(VARIANT* DatabaseType, VARIANT* Path, VARIANT* Server, VARIANT* Database,
                                       VARIANT* User, VARIANT* Pass, LONG* pVal) = 0;
};

// VT_I4, the kind of the record: 1 to 12 for the verdict of a filter module.
constexpr PropertyName DATALOG_PROP_ID = u"/datalog/id/";

// The verdict of a filter module.
constexpr PropertyName DATALOG_AS_PROP_DATE = u"/datalog/AS/Date";                          // VT_DATE, local
constexpr PropertyName DATALOG_AS_PROP_FROM = u"/datalog/AS/From";                          // VT_BSTR
constexpr PropertyName DATALOG_AS_PROP_TO = u"/datalog/AS/To";                              // array of VARIANT, texts
constexpr PropertyName DATALOG_AS_PROP_SUBJECT = u"/datalog/AS/Subject";                    // VT_BSTR
constexpr PropertyName DATALOG_AS_PROP_ACTION_ID = u"/datalog/AS/ActionID";                 // VT_I4
constexpr PropertyName DATALOG_AS_PROP_ACTION_DETAILS = u"/datalog/AS/ActionDetails";       // VT_BSTR
constexpr PropertyName DATALOG_AS_PROP_REASON_ID = u"/datalog/AS/ReasonID";                 // VT_I4
constexpr PropertyName DATALOG_AS_PROP_REASON_DETAILS_ID = u"/datalog/AS/ReasonDetailsID";  // VT_I4
constexpr PropertyName DATALOG_AS_PROP_NEUTRAL_LIST = u"/datalog/AS/NeutralList";
constexpr PropertyName DATALOG_AS_PROP_NEUTRAL_LIST_TYPE = u"/datalog/AS/NeutralListType";  // VT_I4

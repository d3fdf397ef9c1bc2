// The data logging engine, as those see it who write records into it.
//
//   com::Ptr<IDatalogPropertyBag> record = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag);
//   record->Write(DATALOG_PROP_ID, &kind);
//   ...
//   log->Log(record.get());
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_DatalogPropertyBag = sys::Guid("{9247CE07-4949-481D-B654-1C7886123662}");
constexpr CLSID CLSID_DatalogLog = sys::Guid("{7E153748-6314-4B23-9A62-695D38CCB994}");

struct IDatalogPropertyBag : IDispatch {
  static constexpr IID kId = sys::Guid("{87350939-D0E0-4678-BAB8-FBD6DDB2BBBC}");
  virtual HRESULT Read(const char16_t* pszPropName, VARIANT* pVar, IErrorLog** pErrorLog) = 0;
  virtual HRESULT Write(const char16_t* pszPropName, VARIANT* pVar) = 0;
};

struct IDatalogLog : IDispatch {
  static constexpr IID kId = sys::Guid("{A9972614-64CF-4734-8BD6-80A2F346774A}");
  // The path of registrykey.ini, and what is logged: 1 for the mail engine's verdicts.
  virtual HRESULT Initialize(const char16_t* RegistryKey, LONG Instance) = 0;
  virtual HRESULT Log(IDatalogPropertyBag* pData) = 0;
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

// The way into the data store: starts the engine and makes sessions.
#pragma once

#include "jetstore/jetstore.h"

namespace jetstore {

class CJetConnection final : public com::Object<IJetConnection> {
 public:
  HRESULT OpenConnection(BSTR name, BSTR log_folder) override;
  HRESULT TermConnection() override;
  HRESULT CreateSession(IDBSession** session) override;
  HRESULT SessionID(ULONG*) override { return S_OK; }
  HRESULT OpenConnection1(BSTR, BSTR) override { return S_OK; }
  HRESULT TermConnection1() override { return S_OK; }
  HRESULT CreateSession1(IDBSession**) override { return S_OK; }
};

}  // namespace jetstore

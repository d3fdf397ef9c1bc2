// What the engine lends to its modules and actions for a mail that is only tried, in place of the objects that store
// and send: each says that it is done, and does nothing.
#pragma once

#include "datalog/datalog.h"
#include "mta/bag.h"
#include "outside/scanfw/middleman.h"
#include "outside/scanfw/pickup.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

class TrialMiddleMan final : public com::Object<IMiddleManTx> {
 public:
  HRESULT Init(IPropertyBag*) override { return S_OK; }
  // It tells of a folder that is missing.
  HRESULT Submit(IPropertyBag* actions, IStream*) override {
    const auto wanted = ReadProperty(actions, QLS_ACTIONS_PROP_CURRENT_ACTION);
    const std::string file = text::ToUtf8(ReadText(actions, QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER));
    const bool is_saved = wanted && wanted->ulVal & QLS_ACTION_SAVE_TO_FOLDER;
    if (!is_saved || sys::FolderExists(sys::FolderOf(file))) return S_OK;
    WriteProperty(actions, QLS_ACTIONS_PROP_FAILED_ACTIONS, com::Variant(DWORD(QLS_ACTION_SAVE_TO_FOLDER)));
    return E_INVALIDARG;
  }
  HRESULT UnInit() override { return S_OK; }
};

class TrialSubmitter final : public com::Object<IPickupSubmitter> {
 public:
  explicit TrialSubmitter(com::Ptr<IPickupSubmitter> real) : real_(std::move(real)) {}

  HRESULT Init(IPropertyBag*) override { return S_OK; }
  HRESULT UnInit(IPropertyBag*) override { return S_OK; }
  HRESULT Reserved3() override { return E_NOTIMPL; }
  HRESULT SubmitPickupStreamEx(IPropertyBag*, IUnknown*) override { return S_OK; }
  HRESULT Reserved5() override { return E_NOTIMPL; }
  HRESULT GetProperty(const char16_t* name, VARIANT* value) override { return real_->GetProperty(name, value); }

 private:
  const com::Ptr<IPickupSubmitter> real_;
};

class TrialDataLog final : public com::Object<com::Dual<IDatalogLog>> {
 public:
  HRESULT Initialize(const char16_t*, LONG) override { return S_OK; }
  HRESULT Log(IDatalogPropertyBag*) override { return S_OK; }
};

// The class behind IMiddleManTx.
#pragma once

#include "outside/scanfw/middleman.h"

struct LogContext;

namespace scanfw {

class MiddleManTx final : public com::Object<IMiddleManTx> {
 public:
  ~MiddleManTx() override { UnInit(); }

  HRESULT Init(IPropertyBag* bag) override;
  HRESULT Submit(IPropertyBag* actions, IStream* message) override;
  HRESULT UnInit() override;

 private:
  LogContext* log_ = nullptr;  // it works without one, too
};

}  // namespace scanfw

// Reads or sets the switch of a feature that is not the caller's own: a column in the first row of a table. Only the
// value 1 is on. The names are the code's own, never a person's.
#pragma once

#include <string>

#include "platform/ado/ado.h"

namespace console {

class CFeatureEDWrapper {
 public:
  CFeatureEDWrapper();
  ~CFeatureEDWrapper() { Uninit(); }

  void Init(com::Ptr<_Connection> connection);
  void Uninit();

  // A table without a row is no failure: nothing is read or written. After a failure `*enabled` is as it was.
  HRESULT GetStatus(const std::u16string& table, const std::u16string& column, bool* enabled) const;
  HRESULT SetStatus(const std::u16string& table, const std::u16string& column, bool enabled) const;  // no refresh

 private:
  com::Ptr<_Connection> m_spConnection;
};

}  // namespace console

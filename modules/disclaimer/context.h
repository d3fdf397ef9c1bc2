// The module in one engine: it holds the rules, and reads them again when settings have changed.
#pragma once

#include <optional>

#include "modules/disclaimer/rules.h"

namespace disclaimer {

class CMTAMContext {
 public:
  CMTAMContext();
  ~CMTAMContext();

  HRESULT IC(VARIANT* channels);
  void UC();

  // When the database cannot be read the old rules hold, and the context stays out of date.
  HRESULT RefreshContext();
  bool is_out_of_date() const { return is_out_of_date_; }

  // Nothing as long as the database has been locked ever since the start.
  const std::optional<Rules>& rules() const { return rules_; }

 private:
  HRESULT ReadCompanyId() const;
  HRESULT CheckDB() const;

  const Log log_{this};
  com::Ptr<_Connection> connection_;
  std::optional<Rules> rules_;
  bool is_out_of_date_ = true;
};

}  // namespace disclaimer

// The rows of a query of settings. A value has to be of the type that is asked for; what fails is an update::Fail.
#pragma once

#include "platform/ado/ado.h"

namespace update {

class Rows {
 public:
  // `what` names them in a failure: "Failed to get <what>: <result>".
  Rows(_Connection& database, std::u16string_view query, const char* what);

  bool at_end() const { return records_->Eof(); }
  void MoveNext() { records_->MoveNext(); }

  // Of the current row. A failure reads "Failed to get <what> field" or "value"; without `what` it names the column.
  com::Variant GetFieldValue(const char16_t* column, VARTYPE type, const char* what = nullptr) const;
  LONG Number(const char16_t* column, const char* what = nullptr) const {
    return GetFieldValue(column, VT_I4, what).lVal;
  }
  std::u16string Text(const char16_t* column, const char* what = nullptr) const {
    return GetFieldValue(column, VT_BSTR, what).Text();
  }
  std::u16string TextOrNull(const char16_t* column, const char* what) const;

 private:
  com::Ptr<_Recordset> records_;
};

inline const char* YesOrNo(bool yes) {
  return yes ? "Yes" : "No";
}

}  // namespace update

// The columns of a table: their names, one after the other, and their ids.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "jetstore/data_table.h"
#include "jetstore/jetstore.h"

namespace jetstore {

using Names = std::shared_ptr<const std::vector<std::u16string>>;

class CJetColumn final : public com::Object<IJetColumn> {
 public:
  CJetColumn(com::Ptr<CCDataTable> table, std::vector<std::u16string> names)
      : table_(std::move(table)), names_(std::make_shared<const std::vector<std::u16string>>(std::move(names))) {}

  HRESULT EnumColumnNames(IEnumString** names) override;
  HRESULT EnumColumnIDs(IEnumString**) override { return S_OK; }
  HRESULT GetColumnID(BSTR column, ULONG* column_id) override;

 private:
  const com::Ptr<CCDataTable> table_;
  const Names names_;
};

class CNameEnumerator final : public com::Object<IEnumString> {
 public:
  explicit CNameEnumerator(Names names, size_t position = 0) : names_(std::move(names)), position_(position) {}

  HRESULT Next(ULONG count, char16_t** texts, ULONG* fetched) override;
  HRESULT Skip(ULONG count) override;
  HRESULT Reset() override;
  HRESULT Clone(IEnumString** copy) override;

 private:
  const Names names_;
  size_t position_;
};

}  // namespace jetstore

#include "jetstore/columns.h"

#include "jetstore/result.h"
#include "platform/text/convert.h"

namespace jetstore {
namespace {

// For CoTaskMemFree; null without memory.
char16_t* CopyText(std::u16string_view text) {
  auto* const copy = static_cast<char16_t*>(CoTaskMemAlloc((text.size() + 1) * sizeof(char16_t)));
  if (copy) *std::copy(text.begin(), text.end(), copy) = 0;
  return copy;
}

}  // namespace

HRESULT CJetColumn::EnumColumnNames(IEnumString** names) {
  return GiveNew<CNameEnumerator>(names, names_);
}

HRESULT CJetColumn::GetColumnID(BSTR column, ULONG* column_id) {
  if (!column_id) return E_POINTER;
  return com::Guard([&] {
    *column_id = table_->ColumnId(text::ToAnsi(com::View(column)));
    return S_OK;
  });
}

HRESULT CNameEnumerator::Next(ULONG count, char16_t** texts, ULONG* fetched) {
  if (!texts || (count > 1 && !fetched)) return E_POINTER;
  const size_t available = std::min<size_t>(count, names_->size() - position_);
  for (size_t i = 0; i < available; ++i) {
    texts[i] = CopyText((*names_)[position_ + i]);
    if (texts[i]) continue;
    while (i-- > 0) CoTaskMemFree(texts[i]);
    if (fetched) *fetched = 0;
    return E_OUTOFMEMORY;
  }
  position_ += available;
  if (fetched) *fetched = ULONG(available);
  return available == count ? S_OK : S_FALSE;
}

HRESULT CNameEnumerator::Skip(ULONG count) {
  const size_t available = std::min<size_t>(count, names_->size() - position_);
  position_ += available;
  return available == count ? S_OK : S_FALSE;
}

HRESULT CNameEnumerator::Reset() {
  position_ = 0;
  return S_OK;
}

HRESULT CNameEnumerator::Clone(IEnumString** copy) {
  return GiveNew<CNameEnumerator>(copy, names_, position_);
}

}  // namespace jetstore

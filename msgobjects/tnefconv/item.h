// Reading and writing the properties of packed items.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "outside/packitem/packitem.h"
#include "platform/com/error.h"

namespace tnefconv {

// Nothing for a property that the item lacks; one of another type is converted.
inline std::optional<std::u16string> TextOf(IPackedFile& item, PackedFileProperty id) {
  com::Variant value;
  return item.GetProp(id, value.Out()) == S_OK ? std::optional(value.Text()) : std::nullopt;
}
inline std::optional<LONG> NumberOf(IPackedFile& item, PackedFileProperty id) {
  com::Variant value;
  return item.GetProp(id, value.Out()) == S_OK ? std::optional(value.Number()) : std::nullopt;
}

template <class Value>
void SetProperty(IPackedFile& item, PackedFileProperty id, Value value) {
  com::Check(item.SetProp(id, com::Variant(value)));
}

inline std::vector<com::Ptr<IPackedFile>> ChildrenOf(IPackedFile& item) {
  com::Ptr<IPackedFileEnum> all;
  com::Check(item.GetFileEnum(all.Out()));
  std::vector<com::Ptr<IPackedFile>> children;
  com::Ptr<IPackedFile> child;
  while (all->Next(1, child.Out(), nullptr) == S_OK) children.push_back(child);
  return children;
}

}  // namespace tnefconv

// What windows are made of: dialogs, menus, texts and icons, read from the files that the build puts into a resource
// library (quillon_resources in cmake/quillon.cmake). docs/console_resources.md describes the files.
#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/format.h"
#include "platform/ui/resource_file.h"

namespace ui {

// clang-format off
enum class Kind {
  kPage, kDialog, kMenu,                                         // what a file describes
  kRow, kStack, kGroup, kForm, kButtons,                         // layout
  kGuide, kHeading, kText, kNote, kLink, kPicture,               // LabelControl
  kButton, kCheck, kRadio,                                       // ButtonControl
  kEdit, kCombo, kList, kSlider, kProgress, kHtml, kWeek,        // a class each
  kItem, kColumn,                                                // of a menu or combo box; of a list
};
// clang-format on

// One line of a dialog file, with the lines indented below it.
struct PLATFORM_API Element {
  struct Attribute {
    std::vector<long> numbers;
    std::u16string text;
  };

  bool Has(std::string_view name) const { return attributes.contains(name); }
  long Number(std::string_view name, long otherwise = 0, size_t which = 0) const;
  std::u16string Text(std::string_view name) const;

  Kind kind = Kind::kText;
  int id = 0;           // 0: none
  std::u16string text;  // in a caption "&" marks the mnemonic and "&&" is an ampersand
  std::map<std::string, Attribute, std::less<>> attributes;
  std::vector<Element> children;
};

// Whatever is asked for and is not there is a std::out_of_range that names it.
class PLATFORM_API Resources {
 public:
  explicit Resources(std::span<const ResourceFile> files);  // std::invalid_argument names the line that is wrong
  static const Resources& Of(std::string_view library);     // loaded once; std::runtime_error when it can't be

  const Element& Dialog(int id) const;  // or page
  const Element& Menu(int id) const;
  const std::u16string& Text(int id) const;
  bool HasFile(std::string_view name) const { return files_.contains(name); }
  std::string_view File(std::string_view name) const;  // any other file, by its name without the folder

  const std::map<int, Element>& dialogs() const { return dialogs_; }
  const std::map<int, std::u16string>& texts() const { return texts_; }

 private:
  std::map<int, Element> dialogs_, menus_;
  std::map<int, std::u16string> texts_;
  std::map<std::string, std::string_view, std::less<>> files_;
};

// Those that are meant wherever none are named.
PLATFORM_API void SetDefaultResources(const Resources* resources);
PLATFORM_API const Resources& DefaultResources();

// A text of the default resources; with values it is a format, in which %s takes any kind of text.
template <class... T>
std::u16string Text(int id, const T&... values) {
  if constexpr (sizeof...(T) == 0) return DefaultResources().Text(id);
  return text::Format(DefaultResources().Text(id), values...);
}

}  // namespace ui

/*
 * Builds the lookup tables for dialogs, menus, texts and other files from a library's table of
 * files. Resources::Of loads a library by name and keeps the result for later calls, while the
 * constructor sorts each file by the end of its path and has dialogs and texts parsed at once, so
 * a wrong line shows on loading. Lookups go through Needed, which throws when an entry is missing.
 * The default resources are a plain pointer that has to be set before DefaultResources is called.
 */
#include "platform/ui/resources.h"

#include "platform/system/loader.h"
#include "platform/ui/resource_reader.h"

namespace ui {
namespace {

// Not owned: the object has to live as long as anyone uses the default.
const Resources* default_resources = nullptr;

template <class Map, class Key>
const auto& Needed(const Map& map, const Key& key, const char* complaint) {
  const auto found = map.find(key);
  if (found == map.end()) throw std::out_of_range(text::Format(complaint, key));
  return found->second;
}

std::span<const ResourceFile> FilesOf(std::string_view library) {
  // This stands for a library that loads but has no table.
  std::string error = "it holds no resources";
  const sys::Module module = sys::Module::Load(library, &error);
  const auto* files = module.is_loaded() ? static_cast<const ResourceFile*>(module.Find("quillon_resources")) : nullptr;
  if (!files) throw std::runtime_error(text::Format("%s cannot be loaded: %s", library, error));
  size_t count = 0;
  while (files[count].path) ++count;
  return {files, count};
}

}  // namespace

// `otherwise` is only for an attribute that is absent; if it is there with too few numbers, at()
// throws std::out_of_range.
long Element::Number(std::string_view name, long otherwise, size_t which) const {
  const auto found = attributes.find(name);
  return found == attributes.end() ? otherwise : found->second.numbers.at(which);
}

// Empty both for an absent attribute and for one without a text; Has tells them apart.
std::u16string Element::Text(std::string_view name) const {
  const auto found = attributes.find(name);
  return found == attributes.end() ? u"" : found->second.text;
}

Resources::Resources(std::span<const ResourceFile> files) {
  for (const ResourceFile& file : files) {
    const std::string_view path = file.path, content(file.begin, file.end);
    if (path.ends_with(".dialog")) {
      Element element = ReadDialogFile(path, content);
      // Taken out first, since the element is moved from by the time the complaint needs the id.
      // Pages and dialogs share one map and so one range of ids; menus have their own.
      const int id = element.id;
      if (!(element.kind == Kind::kMenu ? menus_ : dialogs_).emplace(id, std::move(element)).second)
        throw std::invalid_argument(text::Format("%s: another file has the id %d", path, id));
    } else if (path.ends_with("strings.txt")) {
      ReadTextsFile(path, content, texts_);
    } else {
      // Only a view is kept, so the file's bytes have to outlive this object. Without a slash
      // rfind gives npos, and npos + 1 is 0: the whole path is the name. Of two files with the
      // same name the first stays.
      files_.emplace(path.substr(path.rfind('/') + 1), content);
    }
  }
}

const Resources& Resources::Of(std::string_view library) {
  static std::mutex lock;
  static std::map<std::string, Resources, std::less<>> loaded;
  // Held while loading too, so a second thread waits and then finds the entry. References stay
  // valid because a std::map doesn't move its entries, and a load that throws leaves none, so the
  // next call tries again.
  const std::lock_guard guard(lock);
  if (const auto found = loaded.find(library); found != loaded.end()) return found->second;
  return loaded.emplace(library, Resources(FilesOf(library))).first->second;
}

const Element& Resources::Dialog(int id) const {
  return Needed(dialogs_, id, "there is no dialog %d");
}

const Element& Resources::Menu(int id) const {
  return Needed(menus_, id, "there is no menu %d");
}

const std::u16string& Resources::Text(int id) const {
  return Needed(texts_, id, "there is no text %d");
}

std::string_view Resources::File(std::string_view name) const {
  return Needed(files_, name, "there is no resource file %s");
}

void SetDefaultResources(const Resources* resources) {
  default_resources = resources;
}

const Resources& DefaultResources() {
  if (!default_resources) throw std::logic_error("no resources are loaded");
  return *default_resources;
}

}  // namespace ui

/*
 * Reads the web sites from the registry and manages symbolic links in their document folders,
 * behind a COM object. Sites are read anew for each call that needs them and nothing is kept
 * between calls, so a changed key counts from the next call on. Calls that take a site's number
 * and a name first build the link's path from them, and an unknown number or a name that is more
 * than a file name ends there with an exception. Try turns such exceptions into a false flag and a
 * reason. The exports at the end create and register the class.
 */
#include "outside/virtualdir/virtualdir.h"

#include <charconv>
#include <filesystem>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/net/client.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace {

namespace fs = std::filesystem;

// A default one stands for an unknown site in GetSiteUrl, which relies on the empty url.
struct Site {
  LONG id = 0;
  std::u16string name, url;
  fs::path folder;
};

// A key without a number for its name, or without an absolute folder, is no site.
std::vector<Site> Sites() {
  const std::u16string path = sys::ProductKey() + u"\\WebSites";
  std::vector<Site> sites;
  sys::RegKey all, key;
  all.Open(sys::RegRoot::kLocalMachine, path);
  std::u16string name;
  for (DWORD i = 0; all.EnumKey(i, &name) == ERROR_SUCCESS; ++i) {
    key.Open(sys::RegRoot::kLocalMachine, path + u"\\" + name);
    // The id starts at -1 because from_chars leaves it alone when the name has no number or one
    // too large for a LONG. The check for a negative id below then drops the key.
    Site site{.id = -1,
              .name = key.Text(u"Name").value_or(name),
              .url = key.Text(u"Url").value_or(u""),
              .folder = text::ToUtf8(key.Text(u"Folder").value_or(u""))};
    while (site.url.ends_with(u'/')) site.url.pop_back();
    const std::string digits = text::ToUtf8(name);
    const char* const end = digits.data() + digits.size();
    // The number must fill the whole name: for "3x" parsing stops at the x, before the end. An
    // empty name does reach the end, but its id is still -1.
    if (std::from_chars(digits.data(), end, site.id).ptr == end && site.id >= 0 && site.folder.is_absolute())
      sites.push_back(std::move(site));
  }
  return sites;
}

// Names such as "7" and "07" give the same number; the first one enumerated wins.
std::optional<Site> FindSite(LONG id) {
  for (const Site& site : Sites())
    if (site.id == id) return site;
  return std::nullopt;
}

// Only builds the path, so it serves for links still to be made as well as for existing ones.
fs::path LinkPath(LONG site_id, const char16_t* name) {
  const std::optional<Site> site = FindSite(site_id);
  if (!site) throw std::runtime_error("There is no such web site.");
  const std::string file = text::ToUtf8(text::View(name));
  if (file.empty() || sys::PlainFileName(file) != file) throw std::runtime_error("The name is no plain file name.");
  return site->folder / file;
}

// False for whatever is no link, since read_symlink then sets the error.
bool LeadsToQuarantine(const fs::path& link) {
  std::error_code error;
  const fs::path target = fs::read_symlink(link, error);
  const fs::path wanted = fs::path(sys::InstallationFolder()) / kQuarantineWebFolder;
  // A relative target counts from the link's own folder, while an absolute one replaces that
  // folder in the join. The empty last part ends both paths with a slash, so a target written with
  // or without one compares equal. The folders need not exist for this.
  return !error && fs::weakly_canonical(link.parent_path() / target / "") == fs::weakly_canonical(wanted / "");
}

VARIANT_BOOL Flag(bool value) {
  return value ? VARIANT_TRUE : VARIANT_FALSE;
}

// The flag is what the work returns; false when it throws, and `error`, if there is one, then gets the reason.
template <class Work>
HRESULT Try(BSTR* error, VARIANT_BOOL* flag, Work work) {
  if (!flag) return E_POINTER;
  *flag = VARIANT_FALSE;
  // Cleared before the work runs, so that a success leaves null here and no earlier text.
  if (error) *error = nullptr;
  return com::Guard([&] {
    try {
      *flag = Flag(work());
    } catch (const std::runtime_error& failure) {
      // Failures of the file system arrive here too, since std::system_error and
      // fs::filesystem_error are runtime errors. The caller owns the string.
      if (error) *error = com::Bstr(text::FromUtf8(failure.what())).Detach();
    }
    return S_OK;
  });
}

class CVirtualDirectory final : public com::Object<IVirtualDirectory> {
 public:
  HRESULT IsIISInstalled(VARIANT_BOOL* has_sites) override {
    // No web server is asked: one acceptable site in the registry is enough.
    return Try(nullptr, has_sites, [] { return !Sites().empty(); });
  }

  HRESULT DeleteVirtualDirectory(LONG site, const char16_t* name, BSTR* error, VARIANT_BOOL* deleted) override {
    return Try(error, deleted, [&] {
      const fs::path link = LinkPath(site, name);
      if (!LeadsToQuarantine(link)) throw std::runtime_error(link.string() + " is no link to the quarantine.");
      // Removes the link itself and not the folder that it leads to.
      return fs::remove(link);
    });
  }

  HRESULT CreateVirtualDirectory(LONG site, const char16_t* name, const char16_t* path, BSTR* error,
                                 VARIANT_BOOL* created) override {
    return Try(error, created, [&] {
      const fs::path link = LinkPath(site, name);
      const std::string target = text::ToUtf8(text::View(path));
      // The parent goes first, because the folder can only be made inside it.
      for (const std::string& folder : {sys::FolderOf(target), target})
        if (!sys::FolderExists(folder) && !sys::MakeFolder(folder))
          throw std::runtime_error(folder + " cannot be made.");
      std::error_code failure;
      // Fails if the name is taken, so nothing of the site is replaced. Folders made above stay
      // even then.
      fs::create_directory_symlink(target, link, failure);
      if (failure) throw std::system_error(failure, link.string());
      return true;
    });
  }

  HRESULT VirtualDirectoryExists(LONG site, const char16_t* name, VARIANT_BOOL* exists) override {
    // An unknown site or a bad name also ends as false, and no reason is passed on.
    return Try(nullptr, exists, [&] { return LeadsToQuarantine(LinkPath(site, name)); });
  }

  HRESULT GetSiteCount(LONG* count) override {
    if (!count) return E_POINTER;
    return com::Guard([&] { return *count = LONG(Sites().size()), S_OK; });
  }

  HRESULT GetSite(LONG index, LONG* site, BSTR* name) override {
    if (!site || !name) return E_POINTER;
    return com::Guard([&] {
      const std::vector<Site> sites = Sites();
      // A negative index turns into a huge size_t, so this one comparison refuses -1 as well as an
      // index behind the last.
      if (size_t(index) >= sites.size()) return E_INVALIDARG;
      *site = sites[index].id;
      *name = com::Bstr(sites[index].name).Detach();
      return S_OK;
    });
  }

  HRESULT GetSiteUrl(LONG id, BSTR* url, VARIANT_BOOL* ok) override {
    if (!url) return E_POINTER;
    return Try(nullptr, ok, [&] {
      // An unknown number and a site without a Url both give an empty text and a false flag.
      const std::u16string address = FindSite(id).value_or(Site()).url;
      *url = com::Bstr(address).Detach();
      return !address.empty();
    });
  }

  HRESULT EncodeURI(const char16_t* plain, BSTR* encoded, VARIANT_BOOL* ok) override {
    if (!encoded) return E_POINTER;
    return Try(nullptr, ok, [&] {
      *encoded = com::Bstr(text::FromUtf8(net::EscapePath(text::ToUtf8(text::View(plain))))).Detach();
      return true;
    });
  }
};

// Both exports below use this table, so an entry added here can be created and is registered too.
const com::ClassEntry kClasses[] = {
    {CLSID_VirtualDirectory, u"VirtualDirectory Class", nullptr, nullptr,
     [] { return com::Make<CVirtualDirectory>().As<IUnknown>(); }},
};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"virtualdir.dll");
}

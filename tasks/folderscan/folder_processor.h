// The training folders in the installation's public store.
#pragma once

#include "platform/smtp/public_store.h"
#include "tasks/training/commands.h"

namespace folderscan {

// The store's URL, and in the http form the one to fall back on.
struct StoreUrls {
  std::string base;
  std::string fallback = {};
};

class CFolderProcessor final : public training::Folders {
 public:
  CFolderProcessor(const training::Log& log, const MimeLibrary& mime, const StoreUrls& urls, sys::Event& stop)
      : log_(log), mime_(mime), urls_(urls), stop_(stop) {}

  HRESULT CreateFolder(std::span<const std::u16string, 3> names, training::FolderPair* pair) override;
  HRESULT ProcessFolder(const training::FolderPair& pair, const training::ItemHandler& handler) override;

 private:
  HRESULT EnsurePathExists(const std::string& base, std::span<const std::u16string> names, training::FolderPair* pair);
  HRESULT Walk(const training::FolderPair& pair, const training::ItemHandler& handler);
  training::Fate Handle(smtp::PublicFolder& folder, const std::string& name, const training::ItemHandler& handler);

  const training::Log& log_;
  const MimeLibrary& mime_;
  const StoreUrls& urls_;
  sys::Event& stop_;
};

}  // namespace folderscan

/*
 * Keeps this installation's random 64-bit number as a line of decimal digits in a file under the
 * installation folder. Looking for it never creates one. Making one looks first, then writes a
 * fresh number to a successor file that may take the place only while nobody else's file is there.
 */
#include "outside/spamcore/installation_id.h"

#include <charconv>
#include <random>

#include "outside/spamcore/failure.h"
#include "outside/spamcore/spamcore.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"

namespace Spamcore {
namespace {

std::string IdPath() {
  return sys::JoinPath(sys::InstallationFolder(), "Data/spamcore.id");
}

}  // namespace

std::optional<std::uint64_t> FindInstallationId() {
  const std::string path = IdPath();
  // Only a file that is not there counts as no number. One that is there but cannot be read
  // throws, so that no second number is made beside it.
  if (!sys::FileExists(path)) return std::nullopt;
  const std::optional<std::string> digits = sys::ReadWholeFile(path);
  if (!digits) throw SystemFailure(path, "cannot be read");
  std::uint64_t id = 0;
  // Parsing stops at the first character that is no digit, so the line feed at the end does no
  // harm. A file without leading digits, or with a number above 64 bits, counts as damaged.
  if (std::from_chars(digits->data(), digits->data() + digits->size(), id).ec != std::errc()) {
    throw Failure{kFileDamaged, path, "is damaged: delete it, and a new one will be made"};
  }
  return id;
}

// Of two processes that make one at the same time, the first wins.
std::uint64_t FindOrMakeInstallationId() {
  if (const std::optional<std::uint64_t> id = FindInstallationId()) return *id;
  std::random_device random;
  const std::uint64_t id = std::uniform_int_distribution<std::uint64_t>()(random);
  const std::string path = IdPath();
  sys::Successor successor;
  if (successor.Open(sys::FolderOf(path), sys::kGroupFile) && successor.file().Write(std::to_string(id) + '\n') &&
      successor.TakePlace(path, false)) {
    return id;
  }
  // When another process was faster, its number is read back and the one drawn here is dropped, so
  // both go on with the same.
  if (sys::LastError() != ERROR_ALREADY_EXISTS) throw SystemFailure(path, "cannot be written");
  return FindInstallationId().value();
}

}  // namespace Spamcore

// Restoring a missing cache, and setting a damaged one aside.
#include <algorithm>
#include <thread>

#include "datalog/log/cache.h"
#include "platform/ado/locked_error.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

using namespace std::chrono_literals;

constexpr int kTries = 6;
constexpr DWORD kMillisecondsOfTry = 10000;  // with its pause
constexpr DWORD kPauseStep = 100;

// They belong to their file: played into another one, they would ruin it.
constexpr const char* kCompanions[] = {"-wal", "-shm", "-journal"};

std::optional<std::string> TemplateOf(const CDatalogLogContext& log, const std::string& path) {
  const std::string folder = sys::FolderOf(path);
  if (folder.empty()) return log.Warning(u"CheckDatalogCache() Last backslash not found in path."), std::nullopt;
  std::string name = text::ToLowerAscii(sys::FileNameOf(path));
  log.Info(u"CheckDatalogCache() Cache [%s]", text::FromUtf8(name));
  size_t part = name.find("cache1.chc");
  if (part == name.npos) part = name.find("cache2.chc");
  if (part == name.npos) return log.Warning(u"CheckDatalogCache() Replace part not found."), std::nullopt;
  name.replace(part, name.npos, "tmp.chc");
  log.Info(u"CheckDatalogCache() Template Cache [%s]", text::FromUtf8(name));

  const auto found = sys::FindFiles(folder, name);
  const std::string result = sys::JoinPath(folder, found && !found->empty() ? found->front().name : name);
  log.Info(u"CheckDatalogCache() Full path to template Cache [%s]", text::FromUtf8(result));
  return result;
}

// The engine and the transfer may miss the same file at once: one of them copies.
bool CopyTemplate(const std::string& from, const std::string& path) {
  const std::optional<std::string> content = sys::ReadWholeFile(from);
  if (!content) return false;
  for (const auto end = std::chrono::steady_clock::now() + 5s; std::chrono::steady_clock::now() < end;) {
    const std::shared_ptr<void> exclusive = ado::TryExclusiveUse(path);
    if (sys::FileExists(path)) return true;
    if (exclusive) {
      for (const char* companion : kCompanions) sys::DeleteFile(path + companion);
      return sys::ReplaceFile(path, *content, sys::kGroupFile);
    }
    std::this_thread::sleep_for(10ms);
  }
  sys::SetLastError(ERROR_SHARING_VIOLATION);
  return false;
}

bool Restore(const CDatalogLogContext& log, const std::string& path) {
  log.Warning(u"CheckDatalogCache() Missing cache... need to restore from template cache.");
  const std::optional<std::string> from = TemplateOf(log, path);
  if (!from) return false;
  if (!CopyTemplate(*from, path)) {
    log.Warning(u"CheckDatalogCache() Missing cache file could not be recreated from template. [%u]", sys::LastError());
    return false;
  }
  log.Info(u"CheckDatalogCache() Missing cache file recreated from template.");
  return true;
}

bool Says(const _com_error& error, const char16_t* words) {
  return error.Description().find(words) != std::u16string::npos;
}

// The second is what opening says when there is no room for the files beside the cache, and the last two are said of a
// file that belongs to another account.
bool IsUnavailable(const _com_error& error) {
  constexpr const char16_t* kReasons[] = {u"disk is full", u"disk I/O error", u"readonly database",
                                          u"unable to open database file"};
  return dynamic_cast<const ado::LockedError*>(&error) ||
         std::ranges::any_of(kReasons, [&](const char16_t* words) { return Says(error, words); });
}

bool HasDamagedPages(const std::string& path, const std::function<bool()>& is_cancelled) {
  try {
    const com::Ptr<_Connection> cache = ConnectToCache(path, {.is_cancelled = is_cancelled});
    return cache->Execute(u"PRAGMA quick_check(1)")->Field(u"quick_check").Text() != u"ok";
  } catch (const _com_error& error) {
    return IsMalformed(error);
  }
}

enum class Finding { kSound, kUnavailable, kDamaged };

Finding TryToOpen(const CDatalogLogContext& log, const std::string& path) {
  try {
    const Cache cache(log, path, {.command_timeout = 1s});
    log.Info(u"Opened successfully.");
    return Finding::kSound;
  } catch (const _com_error& error) {
    log.LogComError(error);
    return IsUnavailable(error) ? Finding::kUnavailable : Finding::kDamaged;
  }
}

// A check that was cancelled has proved no damage.
Finding Examine(const CDatalogLogContext& log, const std::string& path, const std::function<bool()>& is_cancelled) {
  Finding finding = Finding::kUnavailable;
  for (int attempt = 0; attempt < kTries; ++attempt) {
    log.Info(u"Try [%i]...", attempt);
    const DWORD start = sys::TickCount();
    finding = TryToOpen(log, path);
    if (finding == Finding::kSound) break;
    for (DWORD passed; (passed = sys::TickCount() - start) < kMillisecondsOfTry;) {
      if (is_cancelled()) return Finding::kUnavailable;
      sys::Sleep(std::min(kPauseStep, kMillisecondsOfTry - passed));
    }
  }
  return finding;
}

bool SetAside(const CDatalogLogContext& log, const std::string& path) {
  const std::string folder = sys::FolderOf(path);
  if (folder.empty()) return log.Error(u"Failed to find back slash in [%s]", text::FromUtf8(path)), false;
  const std::string aside = sys::JoinPath(folder, TimeStamp() + ".chc.crp");
  log.Warning(u"Corrupt cache to be renamed to [%s]", text::FromUtf8(aside));
  const std::shared_ptr<void> exclusive = ado::TryExclusiveUse(path);
  if (!exclusive || !sys::MoveFile(path, aside, false)) {
    log.Error(u"Renaming of corrupt cache from [%s] to [%s] failed [%u]", text::FromUtf8(path), text::FromUtf8(aside),
              exclusive ? sys::LastError() : DWORD(ERROR_SHARING_VIOLATION));
    return false;
  }
  for (const char* companion : kCompanions) sys::MoveFile(path + companion, aside + companion, true);
  return true;
}

bool Replace(const CDatalogLogContext& log, const std::string& path) {
  log.Info(u"Cache possibly corrupted...");
  if (!SetAside(log, path)) return false;
  if (!CheckDatalogCache(log, path)) return log.Error(u"Failed to replace renamed corrupt cache file."), false;
  log.Info(u"Replaced renamed corrupt cache file successfully.");
  return true;
}

}  // namespace

std::string TimeStamp() {
  const text::DateTime now = sys::LocalTime();
  return text::Format("%d%02d%02d%02d%02d%02d", now.year, now.month, now.day, now.hour, now.minute, now.second);
}

bool IsMalformed(const _com_error& error) {
  return Says(error, u"malformed");
}

bool CheckDatalogCache(const CDatalogLogContext& log, const std::string& path) {
  log.Info(u"CheckDatalogCache([%s])", text::FromUtf8(path));
  const bool is_there = !path.empty() && (sys::FileExists(path) || Restore(log, path));
  log.Info(u"CheckDatalogCache() returning [%s]", is_there ? u"true" : u"false");
  return is_there;
}

bool CheckDatalogCacheForCorruption(const CDatalogLogContext& log, const std::string& path,
                                    const std::function<bool()>& is_cancelled) {
  log.Info(u"CheckDatalogCacheForCorruption [%s] [%i] called...", text::FromUtf8(path), log.instance());
  const Finding finding = Examine(log, path, is_cancelled);
  if (finding == Finding::kSound) log.Info(u"Cache ok.");
  const bool opens = finding == Finding::kSound || (finding == Finding::kDamaged && Replace(log, path));
  log.Info(u"CheckDatalogCacheForCorruption returning [%s]", opens ? u"true" : u"false");
  return opens;
}

void ReplaceIfDamaged(const CDatalogLogContext& log, const std::string& path, const _com_error& failure,
                      const std::function<bool()>& is_cancelled) {
  if (IsMalformed(failure) && HasDamagedPages(path, is_cancelled)) Replace(log, path);
}

}  // namespace datalog

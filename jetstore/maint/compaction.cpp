/*
 * Compacts a database file under its own name, with a copy made beforehand that becomes the
 * backup. The steps have a fixed order and the first failure ends them: clear leftovers, copy to
 * ".src", check the connection string, compact, move the copy to ".bak". The string must be
 * composed before the engine compacts, as it names both source and destination. A wrapper around
 * the engine calls logs them and turns exceptions into result codes, and a copy still there at the
 * end is deleted whatever came out.
 */
#include "jetstore/maint/compaction.h"

#include "platform/com/last_error.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace jetmaint {
namespace {

constexpr HRESULT kException = HRESULT(0x80040205);
constexpr size_t kLongestConnectionString = 1024;

}  // namespace

Compaction::Compaction(context::CModuleContext& log, std::u16string_view provider, std::u16string_view path)
    : log_(log), provider_(provider), path_(path), file_(text::ToUtf8(path)), copy_(file_ + ".src") {}

HRESULT Compaction::Run(std::atomic<bool>* abandoned) {
  log_.Trace(u"CJetMan::compact...");
  const HRESULT result = RunSteps(abandoned);
  DeleteCopy();
  log_.Trace(FAILED(result) ? u"CJetMan::compact...FAILED [0x%X]" : u"CJetMan::compact...ok", result);
  return result;
}

HRESULT Compaction::RunSteps(std::atomic<bool>* abandoned) {
  for (const char* rest : {".src", ".dst"}) sys::DeleteFile(file_ + rest);

  com::Ptr<IJetEngine> engine;
  HRESULT result = Step(u"Instantiating JetEngine", [&] { engine = ado::NewJetEngine(abandoned); });
  if (FAILED(result)) return result;

  result = Step(u"Making a copy of the uncompacted database", [&] {
    // The path is passed along so that the code can tell a missing file from a missing folder.
    if (!sys::FileExists(file_)) throw _com_error(HRESULT_FROM_WIN32(sys::ErrorOfErrno(ENOENT, file_)));
    engine->CopyDatabase(file_, copy_);
  });
  if (FAILED(result)) return result;

  result = ComposeConnectionString();
  if (FAILED(result)) return result;
  result = Step(u"Compacting database", [&] { engine->CompactDatabase(connection_string_, connection_string_); });
  if (FAILED(result)) return result;

  // The new backup takes the old one's place in one step, and the compacted database has its name already.
  Step(u"Purging old backup", [] {});
  result =
      Step(u"Renaming uncompacted database", [&] { com::CheckSystem(sys::MoveFile(copy_, file_ + ".bak", true)); });
  return FAILED(result) ? result : Step(u"Renaming compacted database", [] {});
}

template <class Body>
HRESULT Compaction::Step(std::u16string_view name, Body body) {
  log_.Trace(u"CJetMan::compact,%s...", name);
  try {
    body();
    log_.Trace(u"CJetMan::compact,%s...ok", name);
    return S_OK;
  } catch (const _com_error& error) {
    log_.Error(u"CJetMan::compact,%s...FAILED [0x%X]", name, error.Error());
    return error.Error();
  } catch (const std::exception&) {
    log_.Error(u"CJetMan::compact,%s...EXCEPTION", name);
    return kException;
  }
}

// It must lead to this very file, whatever stands in the path or in the provider's name.
HRESULT Compaction::ComposeConnectionString() {
  connection_string_ = text::Format(u"Provider=%s;Data Source=%s;", provider_, path_);
  HRESULT result = S_OK;
  // Reading the string back shows whether the provider brought a source of its own: "Jet;Data
  // Source=/other" puts its path before the right one and is refused.
  if (ado::DataSourceOf(connection_string_) != path_) result = E_INVALIDARG;
  // Counted in ANSI bytes, and 1024 still passes. A provider of 1000 letters makes 1023 with the
  // fixed text, so a path of two bytes is too long.
  if (text::ToAnsi(connection_string_).size() > kLongestConnectionString)
    result = HRESULT_FROM_WIN32(ERROR_INSUFFICIENT_BUFFER);
  if (FAILED(result)) {
    log_.Error(u"CJetMan::compact,Composing connection strings...FAILED [0x%X]", result);
  } else {
    log_.Trace(u"CJetMan::compact,Source connection string[%s]", connection_string_);
    log_.Trace(u"CJetMan::compact,Destination connection string[%s]", connection_string_);
  }
  return result;
}

void Compaction::DeleteCopy() {
  log_.Trace(u"CJetMan::compact,Deleting .src database...");
  // After a successful run the copy has become the backup, so a missing one counts as deleted.
  if (!sys::FileExists(copy_) || sys::DeleteFile(copy_)) {
    log_.Trace(u"CJetMan::compact,Deleting .src database...ok");
  } else {
    log_.Error(u"CJetMan::compact,Deleting .src database...FAILED [0x%X]", com::LastResult());
  }
}

}  // namespace jetmaint

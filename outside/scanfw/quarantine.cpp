#include "outside/scanfw/quarantine.h"

#include "outside/scanfw/journal_id.h"
#include "outside/scanfw/pickup.h"
#include "outside/scanfw/quarantine_file.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/limits.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"

namespace scanfw {
namespace {

constexpr std::string_view kSeparator = ", ";
constexpr int kPiece = 256 * 1024;
constexpr std::chrono::milliseconds kClearingStep(30);

// A quoted local part may hold the separator.
std::vector<std::string> SplitRecipients(std::string_view rest) {
  std::vector<std::string> recipients;
  while (!rest.empty()) {
    size_t at = 0;
    if (rest.starts_with('"')) {
      for (at = 1; at < rest.size() && rest[at] != '"';) at += rest[at] == '\\' ? 2 : 1;
    }
    recipients.emplace_back(rest.substr(0, rest.find(kSeparator, at < rest.size() ? at : 0)));
    rest.remove_prefix(std::min(recipients.back().size() + kSeparator.size(), rest.size()));
  }
  return recipients;
}

struct Clearing {
  text::OleDate before;
  LONGLONG seen = 0;  // the id up to which the mails have been looked at
  LONGLONG deleted = 0;
};

class Store {
 public:
  explicit Store(const std::string& folder) : database_(MakeFile(folder)) {}

  void Add(const Request& request, IStream* mail) {
    MakeCommitsLast();
    if (!has_table()) sqlite::Execute(database_, store::kReturnRoom);
    sqlite::Transaction transaction(database_);
    sqlite::Execute(database_, store::kTables);
    AddContent(AddRow(request, mail), mail);
    transaction.Commit();
  }

  bool has_table() const { return database_.HasTable("mails"); }

  std::vector<QuarantinedMail> List() const {
    const sqlite::Statement statement(
        database_, "SELECT id, processtime, sender, recipients, moduleid, blockreport, subject FROM mails ORDER BY id");
    std::vector<QuarantinedMail> mails;
    for (sqlite::Rows rows(statement); rows.Next();) {
      const auto text = [&](int column) { return std::string(rows.Text(column)); };
      const text::DateTime time = text::FromOleDate(sqlite3_column_double(statement.handle(), 1));
      mails.push_back({rows.Number(0), time, text(2), text(3), text(4), text(5), text(6)});
    }
    return mails;
  }

  std::optional<std::string> Read(LONGLONG id) const {
    const sqlite::Statement statement(database_, "SELECT content FROM mails WHERE id = ?");
    sqlite::Rows row(statement, id);
    return row.Next() ? std::optional(std::string(row.Bytes(0))) : std::nullopt;
  }

  // Of two who release a mail at once, the second finds it gone. No reader can hold up the commit once the mail is
  // sent; without a commit the removal is undone when the store is closed.
  bool Release(LONGLONG id) {
    MakeCommitsLast();
    sqlite::Execute(database_, "BEGIN EXCLUSIVE");
    const sqlite::Statement statement(database_,
                                      "DELETE FROM mails WHERE id = ? RETURNING sender, recipients, content, emailid");
    {
      sqlite::Rows row(statement, id);
      if (!row.Next()) return false;
      const smtp::Envelope envelope = {.sender = std::string(row.Text(0)),
                                       .receivers = SplitRecipients(row.Text(1)),
                                       .earlier_id = JournalId(text::FromUtf8(row.Text(3)))};
      com::Check(smtp::PutIntoPickupFolder(envelope, com::NewMemoryStream(row.Bytes(2)).get(), kHandedOnPrefix));
    }
    sqlite::Execute(database_, "COMMIT");
    return true;
  }

  // False when nothing is left to do. Room is given back as soon as it is free: SQLite looks for each page through all
  // that are.
  bool ClearSome(Clearing* clearing) {
    const auto start = std::chrono::steady_clock::now();
    const auto has_time = [&](int steps) { return std::chrono::steady_clock::now() - start < steps * kClearingStep; };
    sqlite::Transaction transaction(database_);
    bool has_more = true;
    while (has_more && has_time(1)) has_more = ClearNext(clearing);
    bool is_shrinking = true;
    while (is_shrinking && has_time(2)) is_shrinking = Shrink();
    transaction.Commit();
    return has_more || is_shrinking;
  }

 private:
  // SQLite would let everybody read a file that it makes. The file must not be opened in its place: closing it would
  // free the locks that SQLite has there for another thread.
  static std::string MakeFile(const std::string& folder) {
    com::CheckSystem(sys::MakeLastingFolder(folder) &&
                     sys::MakeLastingFolder(sys::JoinPath(folder, store::kLogsFolder)));
    const std::string path = sys::JoinPath(folder, kQuarantineFile);
    if (sys::FileExists(path)) return path;
    sys::Successor file;
    com::CheckSystem(file.Open(folder, sys::kGroupFile));
    com::CheckSystem(file.TakePlace(path, false) || sys::LastError() == ERROR_ALREADY_EXISTS);
    return path;
  }

  // False when no page is free, or the store was made to keep them.
  bool Shrink() {
    const auto free_pages = [&] {
      const sqlite::Statement statement(database_, "PRAGMA freelist_count");
      sqlite::Rows row(statement);
      return row.Next() ? row.Number(0) : 0;
    };
    const LONGLONG before = free_pages();
    sqlite::Execute(database_, "PRAGMA incremental_vacuum(50)");
    return free_pages() < before;
  }

  // Whether there was another mail.
  bool ClearNext(Clearing* clearing) {
    const sqlite::Statement next(database_, "SELECT id, processtime FROM mails WHERE id > ? ORDER BY id LIMIT 1");
    const sqlite::Statement remove(database_, "DELETE FROM mails WHERE id = ?");
    text::OleDate time;
    {
      sqlite::Rows mail(next, clearing->seen);
      if (!mail.Next()) return false;
      clearing->seen = mail.Number(0);
      time = sqlite3_column_double(next.handle(), 1);
    }
    if (time >= clearing->before) return true;
    sqlite::Rows(remove, clearing->seen).Next();
    ++clearing->deleted;
    return true;
  }

  // The journal's removal is on the disk, too, before a commit returns: otherwise a crash could undo it.
  void MakeCommitsLast() { sqlite::Execute(database_, "PRAGMA synchronous = EXTRA"); }

  LONGLONG AddRow(const Request& request, IStream* mail) {
    ULONGLONG size = 0;
    com::Check(com::SizeOf(mail, &size));
    std::string recipients;
    for (const std::string& recipient : request.recipients) {
      recipients.append(recipients.empty() ? "" : kSeparator).append(recipient);
    }
    const sqlite::Statement statement(
        database_,
        "INSERT INTO mails (emailid, pluginid, moduleid, blockreport, messageid, sender, recipients, subject, content,"
        " processtime) VALUES (?, ?, ?, ?, ?, ?, ?, ?, zeroblob(?), ?)");
    sqlite3_bind_double(statement.handle(), 10, request.process_time);
    sqlite::Rows row(statement, text::ToUtf8(request.email_id), request.plugin_id, text::ToUtf8(request.module_id),
                     text::ToUtf8(request.block_report), text::ToUtf8(request.message_id), request.sender, recipients,
                     text::ToUtf8(request.subject), LONGLONG(size));
    row.Next();
    return sqlite3_last_insert_rowid(database_);
  }

  void AddContent(LONGLONG row, IStream* mail) {
    sqlite3_blob* handle = nullptr;
    const int result = sqlite3_blob_open(database_, "main", "mails", "content", row, 1, &handle);
    const std::unique_ptr<sqlite3_blob, int (*)(sqlite3_blob*)> content(handle, sqlite3_blob_close);
    if (result != SQLITE_OK) throw sqlite::Error(database_);
    com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
    std::string piece(kPiece, '\0');
    for (int done = 0, size = sqlite3_blob_bytes(handle); done < size;) {
      const int count = std::min(size - done, kPiece);
      com::Check(com::ReadExactly(mail, piece.data(), ULONG(count)));
      if (sqlite3_blob_write(handle, piece.data(), count, done) != SQLITE_OK) throw sqlite::Error(database_);
      done += count;
    }
  }

  const store::Database database_;
};

// Null when no mail was ever put there: looking makes no store.
std::unique_ptr<Store> OpenUsedStore() {
  const std::string folder = QuarantineFolder();
  if (!store::MayExist(sys::JoinPath(folder, kQuarantineFile))) return nullptr;
  auto store = std::make_unique<Store>(folder);
  return store->has_table() ? std::move(store) : nullptr;
}

}  // namespace

std::string QuarantineFolder() {
  const com::Ptr<_Connection> config = ado::OpenConfiguration();
  const com::Ptr<_Recordset> settings = config->Execute(u"SELECT DBPath FROM Quarantine");
  const std::string folder = settings->Eof() ? "" : text::ToUtf8(settings->Field(u"DBPath").Text());
  return folder.empty() ? sys::JoinPath(sys::InstallationFolder(), "Quarantine") : folder;
}

void PutIntoQuarantine(const Request& request, IStream* mail) {
  const store::Lock lock;
  const std::string folder = QuarantineFolder();
  ULONGLONG size = 0;
  com::Check(com::SizeOf(mail, &size));
  // On a full disk no mail could be released or deleted either.
  if (!sys::HasRoomFor(size + sys::kRoomForMail, folder)) throw _com_error(HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  Store(folder).Add(request, mail);
}

std::vector<QuarantinedMail> ListQuarantine() {
  const store::Lock lock;
  const auto store = OpenUsedStore();
  return store ? store->List() : std::vector<QuarantinedMail>();
}

std::optional<std::string> ReadQuarantined(LONGLONG id) {
  const store::Lock lock;
  const auto store = OpenUsedStore();
  return store ? store->Read(id) : std::nullopt;
}

bool ReleaseQuarantined(LONGLONG id) {
  const store::Lock lock;
  const auto store = OpenUsedStore();
  return store && store->Release(id);
}

LONGLONG ClearQuarantine(text::OleDate before) {
  Clearing clearing = {.before = before};
  const auto clear_some = [&] {
    const store::Lock lock(sys::kInfinite);
    const auto store = OpenUsedStore();
    return store && store->ClearSome(&clearing);
  };
  while (clear_some()) sys::Sleep(DWORD(2 * kClearingStep.count()));  // the others' turn
  return clearing.deleted;
}

}  // namespace scanfw

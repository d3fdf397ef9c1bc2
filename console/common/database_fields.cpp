/*
 * Keeps the controls that name a database in step with a CDBSettingsRecord, and tries out the
 * database they name. Show() fills the controls and Read() builds a record from them, while
 * ShowKind() decides which group of fields can be used. The two listings hand their names to
 * Offer(), which replaces the items of a combo box but tries to keep its text. TestDatabase() runs
 * CheckFields(), takes one record, tries a connection and then gives each table set to a
 * TableMaker. The tables, the trial connection and the list of databases run under
 * ui::Loop::Await, so that work uses copied settings and not the controls.
 */
#include "console/common/database_fields.h"

#include "console/common/database_helper.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "console/common/sql_server_enumerator.h"
#include "console/common/validation.h"
#include "datalog/datalog.h"
#include "platform/ado/native_error.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

// Ids of texts. kNoListing has two roles: EnumSQLDBs puts it into the database box as an item, and
// CheckFields compares the box with it to refuse it as a name.
enum Message {
  kChooserTitle = 19,
  kDatabaseFiles = 20,
  kBadPassword = 48,
  kListingFailed = 411,
  kCreateFile = 418,
  kNoListing = 421,
  kNoServer = 422,
  kNoDatabase = 424,
  kNoFile = 425,
  kBadPath = 524,
  kTablesFailed = 557,
  kSeeTheLog = 23500,
};
// Stands in the database box for an empty name. Show() and EnumSQLDBs() put it there, and Read()
// turns it back into an empty string, so it does not get into a record.
constexpr char16_t kDefaultDatabase[] = u"<default>";
constexpr LONG kInstance = 1;

std::u16string Trimmed(const std::u16string& text) {
  return std::u16string(text::Trim(text));
}

// The logging's own making and checking of the tables of a database id. For a worker.
class TableMaker {
 public:
  // The owner's text is kept as a pointer and must outlive this object. The settings are copied.
  TableMaker(const char16_t* owner, const CDBSettingsRecord& settings)
      : owner_(owner), settings_(OnlyWhatCounts(settings)) {}

  // An exception in Run() ends here as a line in the log. The assignment to is_done is then never
  // reached, so the result stays false.
  bool CreateDB(LONG id) const {
    g_consoleSettings.Log(kInfo, u"%s::CreateDB() >>", owner_);
    bool is_done = false;
    if (const std::optional<Failure> failure = FailureOf([&] { is_done = Run(id); }))
      Log(kError, u"Exception: (0x%X) %s", failure->code, failure->reason);
    g_consoleSettings.Log(kInfo, u"%s::CreateDB() <<", owner_);
    return is_done;
  }

 private:
  // Drops what the other kind has left in the fields. With the path "/a.mdb" and a leftover server
  // "db1", a file record comes out with the path alone, and its backend is the default kFile. A
  // server record loses its path.
  static CDBSettingsRecord OnlyWhatCounts(CDBSettingsRecord settings) {
    if (!settings.is_server()) return {.path = settings.path};
    settings.path.clear();
    return settings;
  }

  // Creates the manager, initializes it, makes the tables and checks the schema, in this order.
  // The && chain stops at the first step that fails, so a schema is not checked after tables that
  // could not be made.
  bool Run(LONG id) const {
    Log(kInfo, u"Preparing to create database...");
    const com::Ptr<IDatalogManageDB> manager = com::Create<IDatalogManageDB>(CLSID_DatalogManageDB);
    if (!Step(bool(manager), u"Created instance of IDatalogManageDB successfully",
              u"Cannot create instance of IDatalogManageDB!"))
      return false;
    const std::u16string key_file = text::FromUtf8(sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile));
    Log(kInfo, u"db type: %s", settings_.is_server() ? u"SQLServer" : u"MSAccess");
    Log(kInfo, u"MDB name: %s", settings_.path);
    Log(kInfo, u"SQLServer: %s", settings_.server);
    Log(kInfo, u"SQLDatabase: %s", settings_.database);
    Log(kInfo, u"inifile: %s", key_file);
    LONG answer = 0;
    const HRESULT initialized = manager->Initialize(
        key_file.c_str(), kInstance, id, settings_.backend, settings_.path.c_str(), settings_.server.c_str(),
        settings_.database.c_str(), settings_.user.c_str(), settings_.password.c_str(), &answer);
    // A call counts as done only when it has set answer to 1. The call is the argument of this
    // lambda, so it has finished before answer is read.
    const auto is_yes = [&](HRESULT result) { return com::CheckDescribed(result), answer == 1; };
    return Step(SUCCEEDED(initialized), u"IDatalogManageDB initialized successfully",
                u"failed to IDatalogManageDB initialized successfully!") &&
           Step(is_yes(manager->CreateTables(&answer)), u"tables created successfully", u"failed to create tables!") &&
           Step(is_yes(manager->CheckSchema(&answer)), u"checkschema ok", u"checkschema failed!");
  }

  // Hands is_done back unchanged, so that steps can be chained with &&. The same value picks the
  // text and the kind of the log line.
  bool Step(bool is_done, const char16_t* done, const char16_t* failed) const {
    Log(is_done, u"%s", is_done ? done : failed);
    return is_done;
  }

  // The message is formatted first and then passed on as a value for %s. A percent sign in a path
  // such as "/a%20b.mdb" is therefore not read as a format again.
  template <class... T>
  void Log(bool is_information, const char16_t* format, const T&... values) const {
    g_consoleSettings.Log(is_information, u"%s::CreateDB() - %s", owner_, text::Format(format, values...));
  }

  const char16_t* const owner_;
  const CDBSettingsRecord settings_;
};

}  // namespace

// The handlers hold this, so the object must stay where it is while the dialog can report events.
// The dialog and the owner's text are not owned either.
DatabaseFields::DatabaseFields(ui::Dialog& dialog, const char16_t* owner, std::function<void()> changed)
    : dialog_(dialog), owner_(owner), changed_(std::move(changed)) {
  using enum ui::Event;
  dialog.On(kClicked, {kFileButton, kServerButton}, [this] { ShowKind(); });
  dialog.On(kSelectionChanged, {kKindBox}, [this] { ShowKind(); });
  dialog.On(kClicked, {kBrowse}, [this] { Browse(); });
  dialog.On(kClicked, {kFindServers}, [this] { EnumSQLServers(); });
  // Opening the list searches for servers only while the box has neither text nor items. A typed
  // name or an earlier list is left alone, and kFindServers searches again on request.
  dialog.On(kDropDown, {kServer}, [this] {
    if (dialog_.Combo(kServer).text().empty() && dialog_.Combo(kServer).items().empty()) EnumSQLServers();
  });
  // Databases are listed anew at each opening, because the result depends on the server, user and
  // password that stand in the fields at that moment.
  dialog.On(kDropDown, {kDatabase}, [this] { EnumSQLDBs(); });
}

void DatabaseFields::Show(const CDBSettingsRecord& settings) {
  if (dialog_.Has(kKindBox)) {
    // The comparison gives the index: 0 for a file and 1 for a server. Backend() returns the
    // selected index as the backend, so the order of the items must match kFile and kServer.
    dialog_.Combo(kKindBox).Select(settings.backend != CDBSettingsRecord::kFile);
  } else {
    dialog_.Button(kFileButton).SetChecked(settings.backend == CDBSettingsRecord::kFile);
    dialog_.Button(kServerButton).SetChecked(settings.is_server());
  }
  dialog_.Edit(kPath).SetText(settings.path);
  dialog_.Combo(kServer).SetText(settings.server);
  dialog_.Edit(kUser).SetText(settings.user);
  dialog_.Edit(kPassword).SetText(settings.password);
  dialog_.Combo(kDatabase).SetItems(std::vector{settings.database.empty() ? kDefaultDatabase : settings.database});
  dialog_.Combo(kDatabase).Select(0);
  // Comes after the kind has been set, since ShowKind() reads it back from the controls.
  ShowKind();
}

// Path and server lose the blanks at their ends. User, password and database are taken exactly as
// they stand.
CDBSettingsRecord DatabaseFields::Read() const {
  const std::u16string& database = dialog_.Combo(kDatabase).text();
  return {.backend = Backend(),
          .path = Trimmed(dialog_.Edit(kPath).text()),
          .server = Trimmed(dialog_.Combo(kServer).text()),
          .database = database == kDefaultDatabase ? u"" : database,
          .user = dialog_.Edit(kUser).text(),
          .password = dialog_.Edit(kPassword).text()};
}

// -1 while none is chosen.
LONG DatabaseFields::Backend() const {
  if (dialog_.Has(kKindBox)) return dialog_.Combo(kKindBox).selected();
  if (dialog_.Button(kFileButton).checked()) return CDBSettingsRecord::kFile;
  return dialog_.Button(kServerButton).checked() ? CDBSettingsRecord::kServer : -1;
}

// While no kind is chosen, Backend() is -1 and both flags are false: both groups are then visible
// and both disabled. Otherwise the chosen group is visible and enabled, and the other one hidden
// and disabled.
void DatabaseFields::ShowKind() const {
  const bool is_file = Backend() == CDBSettingsRecord::kFile, is_server = Backend() == CDBSettingsRecord::kServer;
  dialog_.Item(kFileFields).Show(!is_server);
  dialog_.Item(kFileFields).Enable(is_file);
  dialog_.Item(kServerFields).Show(!is_file);
  dialog_.Item(kServerFields).Enable(is_server);
}

// The chooser starts in the folder of the path that is typed now. Without a choice the field keeps
// its text.
void DatabaseFields::Browse() const {
  const std::optional<ui::FileChoice> choice = ui::host().ChooseFile({.purpose = ui::FileRequest::For::kAppending,
                                                                      .title = ui::Text(kChooserTitle),
                                                                      .filters = {{ui::Text(kDatabaseFiles), u"*.mdb"}},
                                                                      .start = sys::FolderOf(text::ToUtf8(Read().path)),
                                                                      .extension = "mdb"});
  if (choice) dialog_.Edit(kPath).SetText(text::FromUtf8(choice->path));
}

// A failure or an empty result is only logged and leaves the box as it was. Offer() is thus called
// with one name at least, which it needs.
void DatabaseFields::EnumSQLServers() const {
  g_consoleSettings.Log(kInfo, u"%s::EnumSQLServers: Enumerating SQL Servers", owner_);
  std::vector<std::u16string> servers;
  if (FAILED(CSQLServerEnumerator().Enumerate(&servers))) {
    g_consoleSettings.Log(kError, u"%s::EnumSQLServers: Failed to enumerate SQLServers!", owner_);
  } else if (servers.empty()) {
    g_consoleSettings.Log(kInfo, u"%s::EnumSQLServers: No SQL servers found on domain", owner_);
  } else {
    for (const std::u16string& server : servers)
      g_consoleSettings.Log(kInfo, u"%s::EnumSQLServers: Adding SQL server: %s", owner_, server);
    Offer(kServer, servers);
  }
  g_consoleSettings.Log(kInfo, u"%s::EnumSQLServers: Finished enumerating SQL servers", owner_);
}

// A listing that fails leaves the name that was typed.
void DatabaseFields::EnumSQLDBs() const {
  g_consoleSettings.Log(kInfo, u"%s::EnumSQLDBs: Enumerating SQL databases", owner_);
  // Taken before the wait, so that the worker below uses fixed values and does not read the
  // controls.
  const CDBSettingsRecord settings = Read();
  if (settings.server.empty()) return void(dialog_.Refuse(kNoServer, kServer));
  std::vector<std::u16string> names = {kDefaultDatabase};
  const auto list = [&] {
    const com::Ptr<_Connection> server = ado::NewConnection();
    server->Open(settings.ServerConnectString());
    for (const com::Ptr<_Recordset> rows = server->Execute(u"sp_databases"); !rows->Eof(); rows->MoveNext())
      names.push_back(rows->Field(u"DATABASE_NAME").Text());
  };
  // FailureOf stands around the wait, so an error of the connection or of a row arrives here. The
  // names gathered up to then are dropped.
  const std::optional<Failure> failure = FailureOf([&] { ui::Loop::Await(list); });
  if (!failure) return Offer(kDatabase, names);
  // The note becomes the sole item of the list, and the next line puts the earlier name back as
  // the text.
  dialog_.Combo(kDatabase).SetItems(std::vector{ui::Text(kNoListing)});
  dialog_.Combo(kDatabase).SetText(settings.database.empty() ? kDefaultDatabase : settings.database);
  ui::ShowError(kListingFailed, failure->reason);
}

// The name that the box has is chosen again, or else the first. A server tells names apart by their case.
void DatabaseFields::Offer(int combo, const std::vector<std::u16string>& names) const {
  // A copy, because SetItems and Select below may change the text of the box, and the last line
  // compares it with the old one.
  const std::u16string kept = dialog_.Combo(combo).text();
  // The exact name is looked for first. With the names "Log" and "log" and the text "log" this
  // finds index 1, where a search without regard to case would stop at 0.
  auto same = std::ranges::find(names, kept);
  if (same == names.end())
    same = std::ranges::find_if(names, [&](const std::u16string& name) { return text::EqualNoCase(name, kept); });
  dialog_.Combo(combo).SetItems(names);
  // Index 0 is the fallback, so names must not be empty.
  dialog_.Combo(combo).Select(same == names.end() ? 0 : int(same - names.begin()));
  // Tells the owner only if the text is now another one. "LOG" replaced by the server's "Log"
  // counts as a change too.
  if (changed_ && dialog_.Combo(combo).text() != kept) changed_();
}

bool DatabaseFields::CheckPassword() const {
  return IsStorablePassword(dialog_.Edit(kPassword).text()) || dialog_.Refuse(kBadPassword, kPassword);
}

// Judges the fields of the chosen kind and ignores the other group, whatever is left in it. The
// first fault found ends the check.
bool DatabaseFields::CheckFields() const {
  const CDBSettingsRecord settings = Read();
  if (settings.is_server()) {
    if (settings.server.empty()) return dialog_.Refuse(kNoServer, kServer);
    // The text of the box is judged and not settings.database: Read() makes the default choice
    // empty, which would look like a missing name here.
    const std::u16string& database = dialog_.Combo(kDatabase).text();
    return (!database.empty() && database != ui::Text(kNoListing)) || dialog_.Refuse(kNoDatabase, kDatabase);
  }
  if (settings.backend != CDBSettingsRecord::kFile) {
    g_consoleSettings.Log(kError, u"%s::GetConnectString - no database type is chosen", owner_);
    return false;
  }
  // The services have another working folder, and the logging takes what stands between quotation marks for the path.
  if (!settings.path.starts_with('/')) return dialog_.Refuse(kNoFile, kPath);
  // A semicolon separates the values of a connection string, so a path like "/data/a;b.mdb" is
  // refused.
  return settings.path.find_first_of(u";\"") == settings.path.npos || dialog_.Refuse(kBadPath, kPath);
}

bool DatabaseFields::TestDatabase(const std::vector<Tables>& all_tables) const {
  // Returns the kind of the line as a bool, so "return log(kError, ...)" ends the test with false
  // and the last line with true.
  const auto log = [this](bool is_information, const std::u16string& line) {
    g_consoleSettings.Log(is_information, u"%s::TestDatabase%s", owner_, line);
    return is_information;
  };
  log(kInfo, u"() >>");
  if (!CheckFields()) return log(kError, u"() - failed to retrieve connection string");
  const CDBSettingsRecord settings = Read();
  CDatabaseHelper helper;
  bool is_connected = false;
  ui::Loop::Await([&] { is_connected = helper.TestConnection(settings.ConnectString()); });
  // A missing file is the one failed connection that does not end the test, because the file can
  // be made. For a server the same number would mean nothing of the kind.
  const bool is_new_file = !settings.is_server() && helper.m_errorCode == ado::kNativeMissingFile;
  if (!is_connected)
    log(kError, text::Format(u"() - TestConnection fail (0x%X) %s", helper.m_errorCode, helper.m_errorText));
  // Nothing is created without consent. A no ends the test without an error box.
  if (is_new_file && !ui::Ask(kCreateFile, settings.path))
    return log(kError, u"() - user chose not to create database");

  // Shows which tables failed and why, logs it and gives false. Its callers return at once, so
  // later table sets are not tried.
  const auto fail = [&](const Tables& tables, const std::u16string& reason) {
    ui::ShowError(kTablesFailed, ui::Text(tables.name), reason);
    return log(kError, text::Format(u" - creating %s db...failed!", tables.name_in_log));
  };
  // Another try would keep the person waiting as long.
  if (!is_connected && !is_new_file) return fail(all_tables.front(), helper.m_errorText);
  // An existing database passes through here as well, so its tables are made and checked like
  // those of a new file.
  for (const Tables& tables : all_tables) {
    log(kInfo, text::Format(u" - creating %s db...", tables.name_in_log));
    bool is_created = false;
    ui::Loop::Await([&] { is_created = TableMaker(owner_, settings).CreateDB(tables.id); });
    // TableMaker gives back only a bool and writes its reasons to the log, so the box points the
    // person there.
    if (!is_created) return fail(tables, ui::Text(kSeeTheLog));
    log(kInfo, text::Format(u" - creating %s db...ok", tables.name_in_log));
  }
  return log(kInfo, u"() <<");
}

}  // namespace console

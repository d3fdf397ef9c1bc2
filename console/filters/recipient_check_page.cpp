// The page of the recipient check: when it refuses a mail, and where it looks the users up.
#include "console/common/ip_address.h"
#include "console/common/unlisted_users.h"
#include "console/common/user_directory.h"
#include "console/common/validation.h"
#include "console/framework/config_page.h"
#include "console/framework/page_conditions.h"
#include "console/framework/password_column.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CPageRecipchkGeneral::LoadSettings() failed (0x%X)",
                                .save_failed = u"CPageRecipchkGeneral::SaveSettings() failed (0x%X)"};
constexpr char16_t kCheckRow[] = u"SELECT * FROM recipcheck WHERE id = 1";
constexpr char16_t kDirectoryRow[] = u"SELECT * FROM ldap_settings WHERE id = 1";

// As the check asks. It fails where nobody has any address.
bool IsKnown(const com::Ptr<IORVELDB>& users, const std::u16string& address) {
  // A missing directory is thrown like a failed lookup, so callers have one kind of failure to
  // handle. False is kept for an address that was looked up and not found.
  if (!users) throw _com_error(E_NOINTERFACE);
  com::Ptr<IUserEntry> user;
  com::CheckDescribed(users.As<IUserLookups>()->FindUser(kUserByRecipient, address.c_str(), user.Out()));
  return bool(user);
}

// Throws both when the object cannot be created and when the connection cannot be opened, so a
// returned directory is open.
com::Ptr<IORVELDB> OpenDirectory(const std::u16string& connection) {
  HRESULT created = S_OK;
  const auto directory = com::Create<IORVELDB>(CLSID_LDAPUL, &created);
  com::Check(created);
  com::CheckDescribed(directory->Open(0, connection.c_str()));
  return directory;
}

class CPageRecipchkGeneral final : public ConfigPage {
 public:
  CPageRecipchkGeneral() : ConfigPage(22601, kLogTexts) {
    // A threshold below 1 is refused with the page's own message.
    Bind(kCheckRow, {column::TickAtOne(kEnable, u"enabled"),
                     column::Number(kThreshold, u"threshold", {.lowest = 1, .refusal = kBadThreshold})});
    Bind(kDirectoryRow,
         {column::Tick(kUseDirectory, u"enabled"), column::Trimmed(kServer, u"server"),
          column::Number(kPort, u"port", {1, 65535}), column::Tick(kTls, u"ssl"), column::Trimmed(kBase, u"basedn"),
          column::Choice(kBindMethod, u"bind_method"), column::Trimmed(kUser, u"user"),
          column::Scrambled(kPassword, u"password", passwords::Kind::kLdap)});
    // The address is only input for the test and belongs to no column.
    NotStored({kAddress});
    OnClick(kTest, [this] { OnTest(); });
  }

 private:
  enum { kNobodyNote = 10, kEnable, kThreshold, kMailServerNote };
  enum { kUseDirectory = 20, kDirectory, kServer, kPort, kTls, kBase, kBindMethod, kUser, kPassword };
  enum { kAddress = 30, kTest };
  enum {
    // The numbers are those of texts and count up from here, so kOwnLink is 22638. An entry put in
    // between would shift all that follow.
    kNoServer = 22630,
    kNoUser,
    kNoPassword,
    kNoAddress,
    kKnown,
    kUnknown,
    kLookupFailed,
    kBadThreshold,
    kOwnLink
  };
  enum { kAnonymous, kWithAccount };

  std::u16string Trimmed(int edit) const { return std::u16string(text::Trim(Edit(edit).text())); }
  bool has_own_list() const { return HasOwnUserList(node<CSnapinNode>()); }
  // Without a list of its own, the whole suite asks this directory.
  bool asks_directory() const { return Button(kUseDirectory).checked() || !has_own_list(); }

  void LookAround() override {
    // The protocol version has no control on the page. It is kept from the row, because
    // ConnectionText needs it next to the values shown.
    version_ = Open(kDirectoryRow)->Field(u"protoversion").Text();
    Item(kMailServerNote).Show(g_consoleSettings.HasMailServer());
    // Without a list of its own the tick no longer decides whether the directory is asked, so it
    // gets another caption.
    if (!has_own_list()) Button(kUseDirectory).SetCaption(ui::Text(kOwnLink));
  }

  void UpdateControls() override {
    Edit(kThreshold).Enable(Button(kEnable).checked());
    Item(kDirectory).Enable(asks_directory());
    Enable({kUser, kPassword}, Combo(kBindMethod).value() == kWithAccount);
    // Whether postmaster is known does not matter here, only whether the lookup fails, which it
    // does where nobody has an address. The directory is tested first, so no local lookup is made
    // when the directory is the source.
    Item(kNobodyNote).Show(!asks_directory() && FailureOf([] { IsKnown(g_spUserDirectory, u"postmaster"); }));
  }

  // Saving checks the directory's fields only if the tick is set. The test checks them whenever
  // the directory would be asked, which includes a node without its own list.
  bool Validate() override { return !Button(kUseDirectory).checked() || IsDirectoryNamed(); }

  bool IsDirectoryNamed() {
    const std::u16string server = Trimmed(kServer);
    if (server.find('/') != server.npos || !(IsValidDomainW(server) || IsValidIPAddress(server)))
      return Refuse(kNoServer, kServer);
    if (Combo(kBindMethod).value() != kWithAccount) return true;
    if (Trimmed(kUser).empty()) return Refuse(kNoUser, kUser);
    // Unlike the user name, the password is not trimmed: blanks count as part of it.
    return !Edit(kPassword).text().empty() || Refuse(kNoPassword, kPassword);
  }

  // Asks for consent only if the save turns the check on or changes its source of users. With the
  // check stored as on and the directory as off, ticking the directory asks again; changing only
  // the threshold does not.
  bool BeforeSave() override {
    if (!Button(kEnable).checked() || IsOnAlready()) return true;
    if (!asks_directory()) return AgreesToRefusals(nullptr);
    com::Ptr<IORVELDB> directory;
    // The connection text is read from the controls when this function object is made, not when it
    // runs, so the work under Await does not touch the page.
    const auto open = [&, connection = ConnectionText()] { directory = OpenDirectory(connection); };
    // A directory that cannot be opened does not hold up the save; the question is then left out.
    return FailureOf([&] { ui::Loop::Await(open); }) || AgreesToRefusals(directory);
  }

  // With the same source of users.
  bool IsOnAlready() const {
    // The stored values are compared with the controls, so this has to run before the save
    // overwrites them.
    return Open(kCheckRow)->Field(u"enabled").Number(0) == 1 &&
           (Open(kDirectoryRow)->Field(u"enabled").Number(0) != 0) == Button(kUseDirectory).checked();
  }

  // Of the values shown, in the form of outside/userlocator/ldap_settings.h.
  std::u16string ConnectionText() const {
    return u"server=" + Trimmed(kServer) + u";port=" + Trimmed(kPort) + u";version=" + version_ + u";basedn=" +
           Trimmed(kBase) + (Button(kTls).checked() ? u";ssl=1" : u";ssl=0") +
           (Combo(kBindMethod).value() == kAnonymous ? u";bind=anonymous" : u";bind=simple") + u";user=" +
           Trimmed(kUser) + u";password=" + Edit(kPassword).text();
  }

  void OnTest() {
    const std::u16string address = Trimmed(kAddress);
    if (address.empty()) return void(Refuse(kNoAddress, kAddress));
    if (asks_directory() && !IsDirectoryNamed()) return;
    // An empty text stands for the local users. ConnectionText always starts with "server=", so it
    // cannot be mistaken for that.
    const std::u16string connection = asks_directory() ? ConnectionText() : u"";
    bool is_known = false;
    const auto look_up = [&] {
      is_known = IsKnown(connection.empty() ? g_spUserDirectory : OpenDirectory(connection), address);
    };
    // The answer is shown only if the lookup went through. A failure gets kLookupFailed instead,
    // so it is not taken for an unknown address.
    if (Attempt(u"CPageRecipchkGeneral::OnTest() failed (0x%X)", kLookupFailed, [&] { ui::Loop::Await(look_up); }))
      ui::Inform(is_known ? kKnown : kUnknown, address);
  }

  std::u16string version_;
};

const PagePlace kPlace(SheetId::kRecipientCheck, 1, MakePage<CPageRecipchkGeneral>);

}  // namespace
}  // namespace console

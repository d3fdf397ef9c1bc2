// Picks users and groups of the directory: one dialog with a search field.
#include "console/addrbook/picker.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"

namespace addrbook {
namespace {

enum { kNoDirectory = 20003, kSomeKeptBack = 20004, kNotRead = 20005, kUser = 20006, kGroup = 20007 };

// A row of the list. The entry is kept with it, so that the remaining properties are read only for
// the rows that are picked.
struct Object {
  com::Ptr<IUserEntry> entry;
  bool is_group;
  std::u16string name, mail;
};

std::u16string ColumnOf(const Object& object, int column) {
  if (column == 2) return OwnResources().Text(object.is_group ? kGroup : kUser);
  return column == 0 ? object.name : object.mail;
}

// Searches when the dialog opens and again at each click on Find, and turns the selected rows into
// picked entries with OK. Reads from the directory run inside ui::Loop::Await; what they need from
// controls is fetched before, and what they yield is shown after.
class CDirObjectPicker final : public Picker, ui::Dialog {
 public:
  CDirObjectPicker(com::Ptr<IORVELDB> directory, DWORD flags, bool for_quarantine)
      : Dialog(20001, OwnResources()),
        directory_(std::move(directory)),
        flags_(flags),
        for_quarantine_(for_quarantine) {
    On(ui::Event::kClicked, {kFind}, [this] { Search(); });
    On(ui::Event::kDoubleClicked, {kFound}, [this] { OnOK(); });
    On(ui::Event::kSelectionChanged, {kFound}, [this] { Button(ui::kOk).Enable(found_.selected_count() > 0); });
  }

  bool Launch() override {
    if (!directory_) return false;
    // Cleared before the dialog opens, so that a cancelled one leaves no entries. The return value
    // doesn't tell, as it is true either way.
    picked.clear();
    DoModal();
    return true;
  }
  void Uninitialize() override {
    // Launch gives false from here on. Unlike with the own list, the picked entries go too.
    directory_.Reset();
    picked.clear();
  }

 private:
  enum { kPattern = 10, kFind = 11, kFound = 12, kRemark = 13 };

  void OnInitDialog() override {
    found_.SetSingle(!(flags_ & COrvelAddrBook::kSeveral));
    Search();
  }
  void OnOK() override;
  void Search();
  bool Find(const std::u16string& pattern, bool groups, std::vector<Object>& objects) const;
  Picked Describe(const Object& object) const;

  com::Ptr<IORVELDB> directory_;
  const DWORD flags_;
  const bool for_quarantine_;
  ui::List<Object> found_{*this,
                          kFound,
                          {.text = ColumnOf,
                           .rules = {.order = ui::Order::kLanguage, .new_row = ui::Place::kInOrder},
                           .icon = [](const Object& object) { return object.is_group ? "group" : "user"; }}};
};

void CDirObjectPicker::Search() {
  const std::u16string pattern = Edit(kPattern).text();
  std::vector<Object> objects;
  std::u16string remark;
  try {
    bool is_whole = true;
    ui::Loop::Await([&] {
      // "&=" calls Find even when is_whole is already false, so groups are still searched after
      // users were kept back.
      if (flags_ & COrvelAddrBook::kUsers) is_whole &= Find(pattern, false, objects);
      if (flags_ & COrvelAddrBook::kGroups) is_whole &= Find(pattern, true, objects);
    });
    if (!is_whole) remark = resources().Text(kSomeKeptBack);
  } catch (const _com_error& error) {
    remark = text::Format(resources().Text(kNoDirectory), com::ReasonOf(error));
  }
  Label(kRemark).SetText(remark);
  Label(kRemark).Show(!remark.empty());
  found_.Clear();
  // Reached after a failure as well: users found before the search for groups failed are listed
  // beside the remark.
  found_.AddAll(std::move(objects));
  // Lets a person who typed an exact name press OK without selecting the row first.
  if (found_.size() == 1) found_.Select(0);
}

// False when the server has kept some back.
bool CDirObjectPicker::Find(const std::u16string& pattern, bool groups, std::vector<Object>& objects) const {
  com::Ptr<IUserEntryEnum> entries;
  const HRESULT result = com::CheckDescribed(
      directory_.As<IUserLookups>()->FindUsers(groups ? kFindGroups : kFindUsers, pattern.c_str(), entries.Out()));
  com::Ptr<IUserEntry> entry;
  // Ends at the first success code other than S_OK; failures leave as _com_error and are turned
  // into a remark by Search.
  for (ULONG fetched = 0; com::CheckDescribed(entries->Next(1, entry.Out(), &fetched)) == S_OK;) {
    objects.push_back(
        {entry, groups, PropertyOf(*entry, u"cn").value_or(u""), PropertyOf(*entry, u"mail").value_or(u"")});
  }
  // A success code other than S_OK stands for an incomplete result, so the result of FindUsers is
  // kept until the entries have been read.
  return result == S_OK;
}

// Fills in what the source serves: path and class for the quarantine, otherwise the identifier for
// the filters. The account name is read for both and may be missing.
Picked CDirObjectPicker::Describe(const Object& object) const {
  Picked described = {.account = PropertyOf(*object.entry, u"sAMAccountName")};
  if (for_quarantine_) {
    described.display = PropertyOf(*object.entry, u"distinguishedName").value_or(object.name);
    described.security = {object.name, u"LDAP://" + *described.display, object.is_group ? u"group" : u"user"};
  } else {
    described.id = IdOf(*object.entry);
    described.display = object.mail.empty() ? object.name : object.mail;
  }
  return described;
}

void CDirObjectPicker::OnOK() {
  std::vector<Object> objects;
  for (const size_t position : found_.selection()) objects.push_back(found_.row(position));
  try {
    std::vector<Picked> described;
    ui::Loop::Await([&] {
      for (const Object& object : objects) described.push_back(Describe(object));
    });
    // Replaced only when each object has been described. If one can't be read, picked stays empty,
    // the person is told and the dialog remains open for another try.
    picked = std::move(described);
    EndDialog(ui::kOk);
  } catch (const _com_error& error) {
    ShowMessage(kNotRead, com::ReasonOf(error));
  }
}

}  // namespace

std::unique_ptr<Picker> NewDirectoryPicker(DWORD flags, bool for_quarantine) {
  com::Ptr<IORVELDB> directory;
  if (FAILED(ORVELULGetObject(u"AD", IORVELDB::kId, directory.OutVoid())) || FAILED(directory->Open(0, u"")))
    return nullptr;
  return std::make_unique<CDirObjectPicker>(directory, flags, for_quarantine);
}

}  // namespace addrbook

// The page with the senders and the recipients whose mail a monitoring rule leaves alone.
#include "console/common/address_dialogs.h"
#include "console/content/party.h"
#include "console/framework/item_folders.h"
#include "console/framework/list_page.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error Loading MM exceptions (0x%X)",
                                .save_failed = u"Error saving MM exceptions (0x%X)"};

std::optional<Party> ReadException(_Recordset& record) {
  return Party::Stored(record.Field(u"object_id").Text(), record.Field(u"object_type").Number(Party::kPicked));
}

Values WriteException(const Party& row) {
  return {com::Variant(row.id), com::Variant(row.type)};
}

ui::ListSwitches<Party> Switches() {
  return {.text = &Party::Cell,
          .key = [](const Party& row) { return SignatureOf(WriteException(row)); },
          .rules = {.order = ui::Order::kLanguage, .first_click = ui::Direction::kDescending},
          .icon = &Party::Icon};
}

std::optional<Party> TypeException() {
  CMMExceptionDlg dialog;
  return dialog.DoModal() == ui::kOk ? std::optional(Party::Typed(dialog.address)) : std::nullopt;
}

class CPageMMExceptions final : public ListPage {
 public:
  // One's own users are picked, and the other side is typed.
  explicit CPageMMExceptions(const CMailMonitorItemNode& rule) : ListPage(10039, kLogTexts), id_(rule.id()) {
    const bool is_inbound = rule.direction() == 0;
    BindSide(senders_, u"mm_sender_exclude", {.list = kSenders, .add = 1024, .remove = 1026}, !is_inbound);
    BindSide(recipients_, u"mm_recipient_exclude", {.list = kRecipients, .add = 1032, .remove = 1033}, is_inbound);
  }

 private:
  enum { kSenders = 1058, kRecipients = 1031 };
  struct Controls {
    int list, add, remove;
  };

  void BindSide(ui::List<Party>& list, const char16_t* table, Controls controls, bool is_picked) {
    BindList(list, {.rows = {table, {u"object_id", u"object_type"}, u"profile_id", id_},
                    .read = ReadException,
                    .write = WriteException,
                    .look_up = &Party::LookUp});
    BindRemove(controls.list, controls.remove);
    OnClick(controls.add, [this, &list, is_picked] {
      const std::optional<Party> party = is_picked ? Party::Pick() : TypeException();
      if (party) AddRowUnlessShown(list, party->shown, *party);
    });
  }

  const com::Variant id_;
  ui::List<Party> senders_{*this, kSenders, Switches()};
  ui::List<Party> recipients_{*this, kRecipients, Switches()};
};

const PagePlace kPlace(SheetId::kMonitoringRule, 2, MakeItemPage<CPageMMExceptions, CMailMonitorItemNode>);

}  // namespace
}  // namespace console

// The dialogs that ask for an e-mail address, or for a pattern in which "*" stands for any text.
#pragma once

#include "console/common/entry_dialog.h"
#include "platform/ado/ado.h"

namespace console {

// A plain address.
class CEmailEntryDlg final : public EntryDialog {
 public:
  CEmailEntryDlg();

  std::u16string address;
  int refusal = 128;  // the text for what is no address
  bool takes_several = false;
  std::vector<std::u16string> addresses = {};  // only a result

 private:
  void Prepare() override;
  bool Accept() override;
};
// By that dialog, which starts with `before`.
std::optional<std::u16string> AskForAddress(const std::u16string& before = {});
std::vector<std::u16string> AskForAddresses(const std::u16string& before);  // none from one who cancels

// An address, "@" and a domain, or a domain; "*" anywhere.
class CAddressEntryDlg final : public EntryDialog {
 public:
  CAddressEntryDlg();

  std::u16string address, description;

 private:
  bool Accept() override;
};

// An address or a domain; "*" anywhere.
class CMMExceptionDlg final : public EntryDialog {
 public:
  CMMExceptionDlg();

  std::u16string address;

 private:
  bool Accept() override;
};

std::optional<std::u16string> AskForPattern(const std::u16string& before = {});

// The same, of a recipient or a sender.
class CGreylistingExclusionDlg final : public EntryDialog {
 public:
  CGreylistingExclusionDlg();
  int GetEntryType() const { return type_; }           // 2: a recipient, 1: a sender
  void SetEntryType(int type) { first_type_ = type; }  // that the dialog starts with

  std::u16string address;

 private:
  void Prepare() override;
  bool Accept() override;

  int type_ = 2, first_type_ = 2;
};

// Entries of the blacklist or the whitelist: addresses, patterns and domains, several in one text.
class CListEntryDlg final : public EntryDialog {
 public:
  CListEntryDlg();

  std::u16string entry, description;
  std::vector<std::u16string> entries;  // what `entry` says; only a result. A domain stands there as *@example.com
  int type = 5;                         // as the lists' tables store it

 private:
  void Prepare() override;
  bool Accept() override;
};

// What this dialog would make of an imported line. Of a table's row it is the first cell with an address, or else a
// domain in the first column.
std::vector<std::u16string> ListEntriesInLine(std::u16string_view line);
std::vector<std::u16string> AddressesInLine(std::u16string_view line);  // neither domains nor patterns

// One side of a monitoring rule: an address, *@example.com, *@*.example.com or *@*.
class CMMRuleObjectDlg final : public EntryDialog {
 public:
  CMMRuleObjectDlg();
  static bool IsValidObject(std::u16string_view text);

  std::u16string object;

 private:
  bool Accept() override;
};

// The same patterns, without a single address. It offers those of the local domains.
class CLocalDomainPickerDlg final : public EntryDialog {
 public:
  CLocalDomainPickerDlg();
  void InitConnection(com::Ptr<_Connection> connection) { connection_ = std::move(connection); }
  static bool IsValidPattern(std::u16string_view text);

  std::u16string pattern;

 private:
  void Prepare() override;
  bool Accept() override;

  com::Ptr<_Connection> connection_;
};

// A subscriber of a mailing list.
class CSubscriberEntryDlg final : public EntryDialog {
 public:
  CSubscriberEntryDlg();

  std::u16string address, first_name, last_name, company;
  bool is_address_read_only = false;

 private:
  void Prepare() override;
  bool Accept() override;
};

}  // namespace console

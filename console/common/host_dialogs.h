// The dialogs that ask for a host, an IP address, a network or a proxy.
#pragma once

#include "console/common/entry_dialog.h"

namespace console {

// A domain, a host or the zone of a block list.
class CHostEntryDlg final : public EntryDialog {
 public:
  CHostEntryDlg();
  void SetHint(std::u16string hint) { hint_ = std::move(hint); }  // in place of the example below the name

  std::u16string host, description;
  bool shows_description = false;
  bool takes_several = false;
  std::vector<std::u16string> hosts;  // after OK: each that was entered

 private:
  void Prepare() override;
  bool Accept() override;

  std::u16string hint_;
};

// An IP address, with or without a prefix length.
class CIPEntryDlg final : public EntryDialog {
 public:
  CIPEntryDlg();

  std::u16string address, description;
  bool shows_description = false;

 private:
  void Prepare() override;
  bool Accept() override;
};

// Either `address` or `subnet`; after OK the other one is empty. An address gets the mask of a single host, or none if
// it has a prefix length. A preset mask tells which of the two is asked for first.
class CIPSubnetInput final : public EntryDialog {
 public:
  CIPSubnetInput();

  std::u16string address, subnet, mask, description;

 private:
  void Prepare() override;
  bool Accept() override;
  void InitAddress(int index, const std::u16string& text);
  void UpdateControls();
  bool AcceptAddress();
  bool AcceptSubnet();
};

// The proxy for downloads.
struct ProxySettings {
  bool operator==(const ProxySettings&) const = default;

  bool uses_proxy = false;
  std::u16string address, port;
  bool uses_credentials = false;
  std::u16string user, password;
};

class CUpdateServerDlg final : public EntryDialog {
 public:
  CUpdateServerDlg();

  ProxySettings proxy;

 private:
  void Prepare() override;
  bool Accept() override;
  void UpdateControls();
  bool IsProxyValid();
};

}  // namespace console

// What the two pages with a list of addresses share: the list's table, and the XML file in which they exchange it.
#pragma once

#include "console/framework/list_page.h"

namespace console {

class AddressListPage : public ListPage {
 protected:
  using Addresses = ui::List<std::u16string>;
  using Reader = std::optional<std::u16string> (*)(_Recordset&);  // of the column "email"

  using ListPage::ListPage;

  // For the constructor. `read` also judges what is imported.
  void BindAddresses(Addresses& list, std::u16string table, Reader read, int import_button);

  static Values ValuesOf(const std::u16string& address) { return {com::Variant(address)}; }
};

}  // namespace console

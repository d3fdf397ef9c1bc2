/*
 * Ties a list of addresses to a one-column table and to an import button; one reader judges the
 * table's rows and those of an XML file alike.
 */
#include "console/quarantine/address_list_page.h"

#include "console/common/file_prompts.h"
#include "console/common/list_xml.h"

namespace console {

void AddressListPage::BindAddresses(Addresses& list, std::u16string table, Reader read, int import_button) {
  BindList(list, {.rows = {std::move(table), {u"email"}}, .read = read, .write = ValuesOf});
  OnClick(import_button, [this, &list, read] {
    bool replace = false;
    if (const std::optional<std::string> path = PromptOpenFileName(XmlFiles(), &replace))
      Import(list, replace, [&] { return ReadXmlList(*path, read); });
  });
}

}  // namespace console

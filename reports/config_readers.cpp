/*
 * Reads one table of the configuration database into memory for the reports to ask. OpenDB selects
 * the rows in order of entry and hands them to the derived class's Read; a database error is
 * logged and then raised as a Failure with its reason.
 */
#include "reports/config_readers.h"

#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace reports {

void ConfigReader::OpenDB() {
  const std::u16string path = text::FromUtf8(CHelper::InProductFolder(sys::kConfigDatabase));
  helper_.Info(u"Configuration database location [%s]", path);
  try {
    const com::Ptr<_Connection> config = ado::OpenFile(text::ToUtf8(path));
    Read(config->Execute(text::Format(u"SELECT * FROM %s ORDER BY entry", table_)));
  } catch (const _com_error& error) {
    helper_.LogComError(error);
    const std::u16string line = text::Format(u"Error while opening %s table in config.db", text::ToUpper(table_));
    helper_.Error(u"%s", line);
    throw Failure{line + u": " + com::ReasonOf(error)};
  }
}

void CGeneralDB::Read(const com::Ptr<_Recordset>& rows) {
  // A further OpenDB thus replaces the users instead of adding to them.
  users_.clear();
  for (; !rows->Eof(); rows->MoveNext()) users_.emplace(rows->Field(u"entry").Text());
}

}  // namespace reports

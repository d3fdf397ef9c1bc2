#include "pullsvc/lookups.h"

#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {
namespace {

// A field of a statement's first record, and the lines for what can go wrong.
struct Lookup {
  const char16_t* statement;
  const char16_t* field;
  VARTYPE type;
  const char* cannot_open;
  const char* no_record;
  const char* no_field;
  const char* wrong_type;
};

constexpr Lookup kAdministrator = {
    u"SELECT * FROM administrator WHERE object_type=1",
    u"object_id",
    VT_BSTR,
    "GetQLAdministrator: Can not run select on administrator table",
    "GetQLAdministrator: can not move to first record in administrator object_type = 1 recordset",
    "GetQLAdministrator: Object_ID field does not exist in administrator table",
    "GetQLAdministrator: administrator field is not of type string"};

constexpr Lookup kExchangeMode = {u"SELECT * FROM tb_exchenv WHERE id='exchenv'",
                                  u"modexch",
                                  VT_I4,
                                  "GetExchangeMode: Can not run select on tb_exchenv table",
                                  "GetExchangeMode: can not move to first record",
                                  "GetExchangeMode: modexch field does not exist in tb_exchenv table",
                                  "GetExchangeMode: modexch field is not of type VT_I4"};

std::optional<com::Variant> Find(const Lookup& lookup) {
  const char* failure = lookup.cannot_open;
  try {
    const com::Ptr<_Recordset> records = OpenConfigRecords(lookup.statement);
    failure = records->Eof() ? lookup.no_record : lookup.no_field;
    com::Variant value = records->Field(lookup.field).Value();
    if (value.vt == lookup.type) return value;
    DebugLog(kAlways, lookup.wrong_type);
  } catch (const _com_error&) {
    DebugLog(kAlways, failure);
  }
  return std::nullopt;
}

}  // namespace

com::Ptr<_Recordset> OpenConfigRecords(std::u16string_view source) {
  const com::Ptr<_Connection> connection = ado::OpenConfiguration();
  com::Ptr<_Recordset> records = ado::NewRecordset();
  records->Open(source, connection);
  return records;
}

std::optional<std::string> GetQLAdministrator() {
  const std::optional<com::Variant> address = Find(kAdministrator);
  return address ? std::optional(text::ToUtf8(address->Text())) : std::nullopt;
}

std::optional<LONG> GetExchangeMode() {
  const std::optional<com::Variant> mode = Find(kExchangeMode);
  return mode ? std::optional(mode->lVal) : std::nullopt;
}

}  // namespace pullsvc

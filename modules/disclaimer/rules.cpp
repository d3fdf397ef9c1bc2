/*
 * Reads the enabled disclaimers and their exclusions from the database into one map and answers
 * lookups from that map alone. The constructor fills the map first and then lets ReadExclusions
 * attach the exclusions by rule id, so that order matters. Both passes go through ForEachRow,
 * which skips a row that raises a _com_error. Storing, excluding and finding all use EntryKey, so
 * the keys compare alike.
 */
#include "modules/disclaimer/rules.h"

#include "platform/text/compare.h"

namespace disclaimer {
namespace {

// A lone CR, a lone LF and a CR LF pair each become one CR LF: "a\r\n\nb" gives two breaks, since
// only an LF right after a CR is dropped.
std::u16string WithCrLf(std::u16string_view text) {
  std::u16string lines;
  char16_t last = 0;
  for (const char16_t c : text) {
    if (c != u'\r' && c != u'\n') {
      lines += c;
    } else if (c == u'\r' || last != u'\r') {
      lines += u"\r\n";
    }
    last = c;
  }
  return lines;
}

Rule ReadRule(_Recordset& row) {
  const auto form = [&](const char16_t* disclaimer, const char16_t* encoding) {
    return Rule::Form{WithCrLf(row.Field(disclaimer).Text()),
                      EncodingSetting(row.Field(encoding).Number(kSwitchToUtf8))};
  };
  return {.id = row.Field(u"id").Number(),
          .object_id = row.Field(u"object_id").Text(),
          .position = Position(row.Field(u"disclaimer_pos").Number(kBottom)),
          .text = form(u"text_disclaimer", u"encoding_text"),
          .html = form(u"html_disclaimer", u"encoding_html")};
}

// One bad row does not cost the others.
template <class Read>
void ForEachRow(_Recordset& rows, const Log& log, Read read) {
  for (; !rows.Eof(); rows.MoveNext()) {
    try {
      read(rows);
    } catch (const _com_error& error) {
      log.ComError(u"CMTAMContext::RefreshContext,_com_error exception reading a record, which is left out", error);
    }
  }
}

}  // namespace

Rules::Rules(const com::Ptr<_Connection>& connection, const Log& log) {
  ForEachRow(*connection->Execute(u"SELECT * FROM disclaimers WHERE enabled=1;"), log, [&](_Recordset& row) {
    Rule rule = ReadRule(row);
    // Skipped before it can take the key, so a later written rule for the same object still
    // counts.
    if (text::Trim(rule.text.disclaimer).empty() && text::Trim(rule.html.disclaimer).empty())
      return;  // it is still to be written
    std::u16string entity = EntryKey(rule.object_id);
    // try_emplace keeps the rule already there, so the first row of an object wins.
    if (!entity.empty()) by_entity_.try_emplace(std::move(entity), std::move(rule));
  });
  ReadExclusions(connection, log);
}

// A database may lack their table.
void Rules::ReadExclusions(const com::Ptr<_Connection>& connection, const Log& log) {
  com::Ptr<_Recordset> rows;
  try {
    rows = connection->Execute(u"SELECT * FROM Disclaimers_Exclusions");
  } catch (const _com_error& error) {
    if (error.Error() != ado::kBadStatement) throw;
    return log.Warning(u"CMTAMContext::IC,FAILED to open 'Disclaimers_Exclusions' table,HRESULT[0x%X]", error.Error());
  }
  std::unordered_map<LONG, Rule*> by_id;
  // The pointers stay valid because nothing is added to by_entity_ after this.
  for (auto& [entity, rule] : by_entity_) by_id[rule.id] = &rule;
  ForEachRow(*rows, log, [&](_Recordset& row) {
    const auto rule = by_id.find(row.Field(u"disclaimerid").Number());
    const std::u16string object = row.Field(u"object").Text();
    if (rule != by_id.end() && !object.empty()) rule->second->exclusions.insert(EntryKey(object));
  });
}

bool Rules::name_managers() const {
  return std::ranges::any_of(by_entity_, [](const auto& entry) {
    const Rule& rule = entry.second;
    return rule.text.disclaimer.find(kManagerTag) != std::u16string::npos ||
           rule.html.disclaimer.find(kManagerTag) != std::u16string::npos;
  });
}

const Rule* Rules::Find(std::u16string_view entity) const {
  const auto rule = by_entity_.find(EntryKey(entity));
  // The pointer lives no longer than this object.
  return rule == by_entity_.end() ? nullptr : &rule->second;
}

}  // namespace disclaimer

#include "modules/keywordcheck/settings.h"

#include "modules/framework/exception.h"
#include "modules/keywordcheck/stored_list.h"
#include "platform/com/activation.h"

namespace keywordcheck {
namespace {

using framework::CModuleContext;

constexpr struct {
  const char16_t* column;
  const char16_t* line;
  bool Settings::*is_on;
} kSwitches[] = {
    {u"chkbody", u"Body keyword check %s: [%d]", &Settings::checks_body},
    {u"chksubject", u"Subject keyword check %s: [%d]", &Settings::checks_subject},
    {u"chkemail", u"Display name check %s: [%d]", &Settings::checks_display_name},
};

constexpr struct {
  const char16_t* name;
  keywords::Columns columns;
  bool Settings::*is_on;
  WordList Settings::*list;
} kLists[] = {
    {u"body", keywords::kBody, &Settings::checks_body, &Settings::body_list},
    {u"subject", keywords::kSubject, &Settings::checks_subject, &Settings::subject_list},
};

void AddEntries(const CModuleContext& context, const keywords::StoredList& stored, LexmatchExpression& list) {
  LogInfo(context, u"Accessing operators");
  LogInfo(context, u"Accessing words");
  LogInfo(context, u"Processing %ld entries", LONG(stored.operands.size()));
  for (size_t i = 0; i < stored.size(); ++i) {
    const HRESULT added = list.Add(stored.operands[i], com::Bstr(stored.words[i]).get());
    if (FAILED(added)) LogInfo(context, u"Failed to load entry %ld (0x%X)", LONG(i), added);
  }
  if (stored.size() < stored.operands.size())
    LogWarning(context, u"The list has words for only %ld entries", LONG(stored.size()));
  LogInfo(context, u"Entried processed - un-accessing strings");
  LogInfo(context, u"Un-accessing operators");
}

HRESULT CreateWordList(const CModuleContext& context, const keywords::StoredList& stored, WordList* out) {
  LogInfo(context, u"Creating word list");
  *out = nullptr;
  HRESULT created = S_OK;
  const WordList list = com::Create<LexmatchExpression>(CLSID_LexmatchExpression, &created);
  if (!list) {
    LogError(context, u"Failed to create expression object (0x%X)", created);
    return created;
  }
  if (stored.size() == 0) {
    LogInfo(context, u"NULL word list");
  } else {
    AddEntries(context, stored, *list);
    *out = list;
  }
  LogInfo(context, u"Word list done");
  LogInfo(context, u"ID: %s", lexmatch::IdOf(*list));
  return S_OK;
}

HRESULT ReadRow(const CModuleContext& context, _Recordset& row, Settings* settings) {
  for (const auto& each : kSwitches) {
    const LONG value = row.Field(each.column).Number();
    settings->*each.is_on = value == 1;
    LogInfo(context, each.line, value == 1 ? u"enabled" : u"disabled", value);
  }
  settings->whole_words = row.Field(u"chkrunonwords").Number() == 1;

  HRESULT status = S_OK;
  for (const auto& each : kLists) {
    if (!(settings->*each.is_on)) continue;
    LogInfo(context, u"Loading %s words", each.name);
    const HRESULT result = CreateWordList(context, ReadList(row, each.columns), &(settings->*each.list));
    LogInfo(context,
            FAILED(result) ? u"Failed to create %s word list [%#X]" : u"Successfully created %s word list [%#X]",
            each.name, result);
    if (FAILED(result)) status = result;
  }
  return status;
}

HRESULT ReadTable(CModuleContext& context, Settings* settings) {
  constexpr char16_t kQuery[] = u"SELECT * FROM antispam";
  LogInfo(context, u"Retrieving Keyword Checking setting. Executing query [%s]", kQuery);
  try {
    return ReadRow(context, *context.db_config().Query(kQuery), settings);
  } catch (const _com_error& error) {
    return error.Error();
  } catch (const framework::HResultException& error) {
    if (!framework::IsDatabaseFailure(error.code())) throw;
    return error.code();
  }
}

}  // namespace

bool LoadConfig(CModuleContext& context, Settings* settings) {
  LogInfo(context, u">> Load Config");
  HRESULT status = S_OK;
  if (!settings->scanner) settings->scanner = com::Create<LexmatchScanner>(CLSID_LexmatchScanner, &status);
  if (FAILED(status)) {
    LogError(context, u"Failed to create lexmatch object [%#X]", status);
    LogError(context, u"<< Load Config");
    return true;
  }
  status = ReadTable(context, settings);
  if (SUCCEEDED(status))
    LogInfo(context, u"<< Load Config");
  else
    LogError(context, u"<< Load Config [%#X]", status);
  return !framework::IsDatabaseFailure(status);
}

}  // namespace keywordcheck

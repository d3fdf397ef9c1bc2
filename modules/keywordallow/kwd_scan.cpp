#include "modules/keywordallow/kwd_scan.h"

#include "modules/framework/body_text.h"
#include "modules/framework/exception.h"
#include "modules/framework/guard.h"
#include "modules/framework/text.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace keywordallow {

using framework::Enabled;
using framework::HResultException;

CKwdScan::CKwdScan(framework::CModuleContext& context) : context_(context) {
  HRESULT result = S_OK;
  scanner_ = com::Create<LexmatchScanner>(CLSID_LexmatchScanner, &result);
  if (!scanner_) throw HResultException(result, u"CKwdScan::Initialize");
}

HRESULT CKwdScan::LoadSettings() {
  Settings settings = settings_;
  HRESULT result = S_OK;
  try {
    ReadSettings(&settings);
  } catch (const _com_error& error) {
    result = error.Error();
  } catch (const HResultException& error) {
    result = error.code();
  }
  if (FAILED(result)) framework::LogComError(context_.module().logger(), u"CKwdScan::LoadSettings", _com_error(result));
  if (!framework::IsDatabaseFailure(result)) settings_ = std::move(settings);
  early_search_.Use(scanner_, settings_.scans_body ? settings_.body_list : nullptr, settings_.whole_words,
                    framework::HiddenText::kLeftOut);
  return result;
}

void CKwdScan::ReadSettings(Settings* settings) const {
  LogInfo(context_, u"Loading Settings ...");
  const auto row = context_.db_config().Query(u"SELECT * FROM keywordallow");
  settings->scans_body = row->Field(u"chkbody").Number() == 1;
  settings->scans_subject = row->Field(u"chksubject").Number() == 1;
  settings->whole_words = row->Field(u"chkrunonwords").Number() == 1;
  LogInfo(context_, u"Subject Scan: %s", Enabled(settings->scans_subject));
  LogInfo(context_, u"Body Scan: %s", Enabled(settings->scans_body));
  LogInfo(context_, u"Whole Words Scan: %s", Enabled(settings->whole_words));

  LogInfo(context_, u"Loading body words...");
  settings->body_list = CreateWordList(u"keywordallowbody");
  LogInfo(context_, u"Loading subject words...");
  settings->subject_list = CreateWordList(u"keywordallowsubject");
  LogInfo(context_, u"Settings loaded");
}

CKwdScan::WordList CKwdScan::CreateWordList(const char16_t* table) const {
  const auto rows = context_.db_config().Query(u"SELECT * FROM %s", table);
  HRESULT created = S_OK;
  const WordList list = com::Create<LexmatchExpression>(CLSID_LexmatchExpression, &created);
  if (!list) {
    LogError(context_, u"Failed to create expression object (0x%X)", created);
    throw HResultException(created, u"CKwdScan::LoadSettings");
  }
  try {
    for (; !rows->Eof(); rows->MoveNext()) {
      const com::Variant word = rows->Field(u"word").Value().As(VT_BSTR);  // NULL ends the list
      LogInfo(context_, u"Word: %s", com::View(word.bstrVal));
      list->Add(0, word.bstrVal);
    }
  } catch (const _com_error& error) {
    framework::LogComError(context_.module().logger(), u"CKwdScan::CreateWordList", error);
  }
  LogInfo(context_, u"Word list done");
  LogInfo(context_, u"ID: %s", lexmatch::IdOf(*list));
  return list;
}

std::optional<Hit> CKwdScan::ScanMessage() {
  if (!settings_.scans_subject && !settings_.scans_body) {
    LogInfo(context_, u"Keyword whitelist scan is disabled ...");
    return std::nullopt;
  }
  if (settings_.scans_subject && settings_.subject_list) {
    if (const WordList found = ScanSubject()) return CollectResults(found, true);
  }
  if (settings_.scans_body && settings_.body_list) {
    if (const WordList found = ScanBodies()) return CollectResults(found, false);
  }
  return std::nullopt;
}

void CKwdScan::ResetMessage() {
  if (std::exchange(is_work_stream_used_, false)) com::Check(work_stream_->SetSize(0));
}

CKwdScan::WordList CKwdScan::ScanSubject() {
  LogInfo(context_, u"Scanning subject ...");
  const std::u16string* const subject = context_.message().Subject();
  if (!subject) return {};
  return lexmatch::Scan(*scanner_, settings_.subject_list, lexmatch::kText, com::Variant(*subject),
                        settings_.whole_words);
}

CKwdScan::WordList CKwdScan::ScanBodies() {
  LogInfo(context_, u"Scanning message body (TEXT)");
  if (const WordList found = ScanTexts(context_.message().texts(), &keywords::EarlyFinds::in_texts)) return found;
  LogInfo(context_, u"Scanning message body (HTML)");
  return ScanTexts(context_.message().pages(), &keywords::EarlyFinds::in_pages);
}

CKwdScan::WordList CKwdScan::ScanTexts(const framework::CMessageWrapper::Parts& parts,
                                       WordList keywords::EarlyFinds::*early) {
  if (parts.empty()) return {};
  try {
    if (!work_stream_) InitIntlStream();
    std::vector<framework::BodyText> bodies;
    for (const auto& part : parts) {
      bodies.emplace_back(part.get(), context_.message().bag());
      if (bodies.back().size() == 0) LogInfo(context_, u"Body stream is empty");
      LogCharset(context_.module().logger(), bodies.back());
    }
    if (const auto* const found =
            keywords::FoundEarly(context_.message().bag(), settings_.body_list, settings_.whole_words))
      return found->*early;
    const bool was_used = std::exchange(is_work_stream_used_, true);
    const com::Ptr<IStream> text = framework::SeenText(bodies, work_stream_, framework::HiddenText::kLeftOut);
    is_work_stream_used_ = was_used || text == work_stream_;
    LogInfo(context_, u"Scanning body ...");
    return lexmatch::Scan(*scanner_, settings_.body_list, lexmatch::kPlainUtf16, com::Variant(text.get()),
                          settings_.whole_words);
  } catch (const _com_error& error) {
    framework::LogComError(context_.module().logger(), u"CKwdScan::ScanEntity", error);
    LogError(context_, u"Scan on body failed ...");
    return {};
  }
}

// A second context finds the file taken.
void CKwdScan::InitIntlStream() {
  LogInfo(context_, u">> InitIntlStream");
  const std::string path = sys::JoinPath(framework::CModuleObject::GetModuleFolder(), "temp/keywordallow.tmp");
  LogInfo(context_, u"Temp File Path: [%s]", text::FromUtf8(path));
  work_stream_ = framework::OpenWorkFile(path);
  LogInfo(context_, work_stream_ ? u"Creating intl. stream on FILE " : u"Creating intl. stream on HGLOBAL (2)");
  if (!work_stream_) work_stream_ = com::NewMemoryStream();
  LogInfo(context_, u"<< InitIntlStream");
}

Hit CKwdScan::CollectResults(const WordList& found, bool is_in_subject) const {
  Hit hit = {is_in_subject, lexmatch::FoundText(*found)};
  LogInfo(context_, u"Found %ld words: [%s]", LONG(lexmatch::FoundWords(*found).size()), hit.words);
  return hit;
}

}  // namespace keywordallow

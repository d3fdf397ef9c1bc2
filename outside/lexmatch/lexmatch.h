// Looks for the words and conditions of a list in a text, in a time that does not depend on the number of words.
//
//   com::Ptr<LexmatchExpression> list = com::Create<LexmatchExpression>(CLSID_LexmatchExpression);
//   list->Add(0, com::Bstr(u"free money").get());
//   const auto scanner = com::Create<LexmatchScanner>(CLSID_LexmatchScanner);
//   const auto found = lexmatch::Scan(*scanner, list, lexmatch::kText, com::Variant(subject), true);
//   if (found) ... lexmatch::FoundWords(*found)
//
// A word is plain text without regard to case; any run of white space equals one blank. Any number of threads may scan
// with a list that none changes.
#pragma once

#include <string>
#include <vector>

#include "outside/lexmatch/operand.h"
#include "platform/com/error.h"
#include "platform/com/interfaces.h"

constexpr CLSID CLSID_LexmatchExpression = sys::Guid("{9B1BB334-A9C3-4F2A-861C-014690C7A01B}");
constexpr CLSID CLSID_LexmatchScanner = sys::Guid("{67CA636B-6C33-42C4-A266-85E8D7D22C0D}");

struct LexmatchExpression : IDispatch {
  static constexpr IID kId = sys::Guid("{74720FF4-0AF5-46C4-A74C-0E93440A0149}");
  // The walk gives each entry's operand, with kFound in the list that a scan returns. It leaves out blank words, and
  // ends with an empty one.
  virtual HRESULT GetFirstWord(DWORD* flags, BSTR* word) = 0;
  virtual HRESULT GetNextWord(DWORD* flags, BSTR* word) = 0;
  // Refuses nothing. A blank word occurs in no text.
  virtual HRESULT Add(DWORD operand, BSTR word) = 0;
  virtual HRESULT GetID(BSTR* id) = 0;
  virtual HRESULT Clear() = 0;
  virtual HRESULT Reserved() = 0;
  // The marked words as they were entered, in the list's order, each once.
  virtual HRESULT ExpressionResult(BSTR separator, BSTR* result) = 0;
};

struct LexmatchScanner : IDispatch {
  static constexpr IID kId = sys::Guid("{9D9CBB1F-3315-456F-BE83-BBDB14C89826}");
  // `found` becomes 1 when a keyword occurs or a condition holds. The caller's reference to the list is then exchanged
  // for one to a new list: of each keyword that occurred, and each term without NOT that occurred in a condition that
  // holds.
  // With `whole_words`, a word's first and last letter or digit must not touch a further one, but in scripts that are
  // written without blanks.
  virtual HRESULT Scan(LexmatchExpression** list, LONG content, VARIANT text, SHORT whole_words, SHORT* found) = 0;
};

namespace lexmatch {

// What is scanned. A stream is read from its start; bytes are ANSI text; HTML counts as its reader sees it.
enum Content : LONG {
  kText = 1000,  // a BSTR
  kPlainBytes = 1200,
  kPlainUtf16 = 1201,
  kHtmlBytes = 1202,
  kOtherBytes = 1204,
  kHtmlUtf16 = 1205,
};

// The calls as their users need them. A failure is raised as a _com_error.

// What was found; null without a hit.
inline com::Ptr<LexmatchExpression> Scan(LexmatchScanner& scanner, com::Ptr<LexmatchExpression> list, Content content,
                                         const VARIANT& text, bool whole_words) {
  LexmatchExpression* scanned = list.Detach();
  SHORT found = 0;
  const HRESULT result = scanner.Scan(&scanned, content, text, whole_words, &found);
  list = com::Ptr<LexmatchExpression>::Adopt(scanned);
  com::Check(result);
  return found == 1 ? list : nullptr;
}

inline std::u16string IdOf(LexmatchExpression& list) {
  com::Bstr id;
  com::Check(list.GetID(id.Out()));
  return id.str();
}

// Joined by blanks.
inline std::u16string FoundText(LexmatchExpression& list) {
  com::Bstr text;
  com::Check(list.ExpressionResult(com::Bstr(u" ").get(), text.Out()));
  return text.str();
}

// One for each marked entry.
inline std::vector<std::u16string> FoundWords(LexmatchExpression& list) {
  std::vector<std::u16string> words;
  DWORD flags = 0;
  com::Bstr word;
  com::Check(list.GetFirstWord(&flags, word.Out()));
  while (!word.view().empty()) {
    if (flags & kFound) words.push_back(word.str());
    com::Check(list.GetNextWord(&flags, word.Out()));
  }
  return words;
}

}  // namespace lexmatch

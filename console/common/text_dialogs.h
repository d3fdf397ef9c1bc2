// The dialogs that ask for a keyword, a folder's name or a tag.
#pragma once

#include "console/common/entry_dialog.h"

namespace console {

// Whether a phrase has the word AND, OR or NOT, so that it reads like a condition.
bool HasOperatorWord(std::u16string_view phrase);

// Keywords know no wildcards. Whoever enters one with a star hears so, and may keep it.
bool AgreesToStar(std::u16string_view word);

constexpr int kNoMinimum = -1;  // for the length of a word

// Words and phrases of a keyword list, with commas between them. One that has a comma itself is edited alone. OK
// without a change ends as Cancel.
class CEntryEditDlg final : public EntryDialog {
 public:
  // The ids of texts for the title and the field; with 0 and -1 the dialog keeps its own.
  explicit CEntryEditDlg(int caption = 0, int label = -1);
  void SetMinLength(int length) { min_length_ = length; }

  std::u16string text;                  // of the one that is edited
  std::vector<std::u16string> entries;  // only a result

 private:
  void Prepare() override;
  bool Accept() override;
  void OnOK() override;

  int label_;
  int min_length_ = kNoMinimum;
};

// The same for keywords that give a link away as phishing.
class CPhishcheckKeywordDlg final : public EntryDialog {
 public:
  CPhishcheckKeywordDlg();

  std::u16string keyword;
  std::vector<std::u16string> keywords;

 private:
  void Prepare() override;
  bool Accept() override;
};

// The folder of a mailbox that spam is moved to.
class CFolderNameDlg final : public EntryDialog {
 public:
  CFolderNameDlg();

  std::u16string name;

 private:
  bool Accept() override;
};

// The tag that spam gets, and where. The members are the columns tagtext, tagpos and tagxheader.
class CTextInputDlg final : public EntryDialog {
 public:
  CTextInputDlg();

  std::u16string m_tagText;
  LONG m_tagPosFlag = 0;
  LONG m_xHeaderFlag = 0;

 private:
  void Prepare() override;
  bool Accept() override;
};

}  // namespace console

// A body in compressed RTF, read as the text that a reader sees, in a code page of the caller's choice.
#pragma once

#include "contentservers/tnefsplit/forward_stream.h"
#include "contentservers/tnefsplit/rtf_decoder.h"
#include "contentservers/tnefsplit/rtf_fonts.h"

namespace tnefsplit {

class CRtfTextStream final : public ForwardStream {
 public:
  // Code page 0 is the installation's.
  static HRESULT Open(IStream* compressed, IStream** text, DWORD code_page);
  static HRESULT Open(IStream* compressed, com::Ptr<CRtfTextStream>* text, DWORD code_page);

  explicit CRtfTextStream(DWORD code_page);

  // S_FALSE, from then on, when the code page is unknown and the installation's took its place.
  HRESULT Read(void* data, ULONG size, ULONG* read) override;

  // Whether the code page could not hold all that was read so far.
  bool lacks_characters() const { return lacks_characters_; }

 private:
  struct Group {
    Font font = {};
    LONGLONG substitutes = 1;  // that follow each \u
  };
  // The instruction of a field. Only one kind shows: SYMBOL 74 \f "Wingdings"
  struct Instruction {
    int words = 0;
    std::string word;
    BYTE character = 0;
  };

  // Characters of the RTF; kEnd behind the last.
  static constexpr int kEnd = -1;
  int Peek();
  int Take();

  void ReadPiece();
  void ReadToken();
  void ReadEscape();
  void ReadHexadecimal();
  void ReadControlWord(bool is_starred);
  LONGLONG ReadParameter();
  void Act(std::string_view word, LONGLONG parameter, bool is_starred);

  void OpenGroup();
  void CloseGroup();
  bool IsHidden() const { return hidden_above_.has_value(); }
  void HideGroup();
  void FinishDocument();
  void Fail(HRESULT error);

  void TakeCharacter(char c);
  void TakeUnicode(char16_t unit);
  void TakeInstruction(char c);
  void Show(char c);
  void Append(DWORD code_page, std::string_view text);
  void ConvertRun();

  RtfDecoder decoder_;
  std::array<char, 4096> rtf_;
  size_t rtf_position_ = 0;
  size_t rtf_size_ = 0;

  const DWORD code_page_;
  const DWORD unknown_page_;  // what bytes mean whose font has no known code page
  HRESULT status_ = S_OK;
  bool ended_ = false;

  int depth_ = 0;
  std::optional<int> hidden_above_;  // the depth to which hidden text lasts
  std::vector<Group> outer_groups_;  // of the open ones that show
  Group group_;
  LONGLONG default_font_ = 0;
  FontTable fonts_;
  bool in_font_table_ = false;
  bool is_utf8_ = false;  // as the document declares
  LONGLONG substitutes_left_ = 0;
  char16_t high_ = 0;  // half a character
  std::optional<Instruction> instruction_;

  bool after_lead_byte_ = false;
  int utf8_bytes_left_ = 0;  // of a character
  std::string run_;          // text in one code page, not converted yet
  DWORD run_page_ = 0;
  bool lacks_characters_ = false;
  std::string text_;
  size_t text_position_ = 0;
};

}  // namespace tnefsplit

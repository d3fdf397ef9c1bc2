// A body in compressed RTF, read as the text that a reader sees, in a code page of the caller's choice.
#pragma once

#include "contentservers/tnefsplit/forward_stream.h"
#include "contentservers/tnefsplit/rtf_decoder.h"
#include "outside/rtfreader/rtf_reader.h"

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
  // The instruction of a field. Only one kind shows: SYMBOL 74 \f "Wingdings"
  struct Instruction {
    int words = 0;
    std::string word;
    BYTE character = 0;
  };

  size_t ReadRtf(char* data, size_t size);
  void ReadPiece();
  void ReadToken();
  void Act(const rtf::Token& word);

  void CloseGroup();
  bool IsShown() const { return depth_ > 0 && !hidden_above_; }
  void HideGroup();
  void FinishDocument();
  void Fail(HRESULT error);

  void TakeByte(char c);
  void TakeInstruction(char c);
  void Show(char c);
  void ShowCharacter(char32_t character);
  void Append(DWORD code_page, std::string_view text);
  void ConvertRun();

  RtfDecoder decoder_;
  rtf::Reader reader_;

  const DWORD code_page_;
  const DWORD unknown_page_;  // what bytes mean whose font has no known code page
  HRESULT status_ = S_OK;
  bool ended_ = false;

  int depth_ = 0;
  std::optional<int> hidden_above_;  // the depth to which hidden text lasts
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

/*
 * Turns a mail, given as a stream, an ADO stream or a parsed message, into one text of tokens,
 * subject and body. Init reads the settings and opens a context of the MIME library, which
 * Generate needs to parse streams and UnInit closes. Generate opens the mail, lets CMessageTokens
 * take it apart and puts the body, read by TextReader within limits, behind the tokens. Its buffer
 * belongs to the caller, who gives it back through FreeBuffer.
 */
#include "modules/tokengen/tokengen.h"

#include "modules/tokengen/log.h"
#include "modules/tokengen/message_tokens.h"
#include "mta/mail_parts.h"
#include "mta/text_blocks.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/rillset/rillset.h"
#include "outside/spamcore/mail_text.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace tokengen {
namespace {

using Spamcore::MailText;

// Characters of what people see, of what they don't, and of links: whoever hides a text must not push his own out of
// what is read.
constexpr size_t kMostOfEach = 200'000;
constexpr char kStars[] = "*  ***********************************************************************  *";

struct Settings {
  std::string temp_folder;
  bool enable_bayesian_check;
};

Settings LoadTokengenSettings() {
  const std::u16string product = sys::ProductKey();
  sys::RegKey config, attcheck;
  if (config.Open(sys::RegRoot::kLocalMachine, product + u"\\config") != ERROR_SUCCESS) {
    Log().Warning("Failed to retrieve temp folder location");
  }
  std::string folder = text::ToUtf8(config.Text(u"temppath").value_or(u""));
  if (folder.empty()) {
    folder = sys::TempFolder();
    Log().Warning("Setting temp folder to : %s", folder);
  }
  attcheck.Open(sys::RegRoot::kLocalMachine, product + u"\\attcheck");
  // A missing value counts as switched on, and a number other than 1 as off.
  return {folder, attcheck.Number(u"enable_bayesian_check").value_or(1) == 1};
}

HRESULT CopyAdoStream(IUnknown* source, com::Ptr<IStream>* stream) {
  HRESULT result = S_OK;
  const com::Ptr<IStreamOnAdo> copy = com::Create<IStreamOnAdo>(CLSID_StreamOnAdo, &result);
  com::Check(result);
  result = copy->Load(source, kLoadAdoStream);
  // A failed Load is returned as a result, while a failure to create or close the copy is thrown.
  if (FAILED(result)) {
    Log().Error("Error processing input stream: %S", _com_error(result).ErrorMessage());
    com::Check(copy->Close());
    return result;
  }
  *stream = copy.As<IStream>();
  return S_OK;
}

com::Ptr<IMimeMessage> Parse(IStream* stream, std::optional<DWORD> mime_context) {
  com::Ptr<IMimeMessage> mail;
  // Only streams need the context from Init; a message that comes parsed never gets here.
  if (!mime_context || FAILED(CreateMimeMessage(*mime_context, mail.Out()))) {
    Log().Error("Failed to create MIME message");
    return {};
  }
  // The caller may have left the stream at another position.
  com::Check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(mail->Load(stream));
  return mail;
}

HRESULT OpenMail(const com::Ptr<IUnknown>& input, StreamOption option, std::optional<DWORD> mime_context,
                 com::Ptr<IMimeMessage>* mail) {
  com::Ptr<IStream> stream;
  switch (option) {
    case StreamOption::kStream:
      stream = input.As<IStream>();
      break;
    case StreamOption::kAdoStream:
      if (const HRESULT result = CopyAdoStream(input.get(), &stream); FAILED(result)) return result;
      break;
    case StreamOption::kMimeMessage:
      *mail = input.As<IMimeMessage>();
      break;
  }
  if (stream) *mail = Parse(stream.get(), mime_context);
  // A null stream, a missing context and an unknown option all end up here with a null mail.
  if (*mail) return S_OK;
  Log().Error("No input format detected, returning failure");
  return E_FAIL;
}

// Reads texts until there is no room left.
class TextReader {
 public:
  explicit TextReader(Worksheet* sheet) : sheet_(sheet) {}

  void Read(const ShownText& text) {
    if (room_ == 0) return;
    // This separator is not charged to the room.
    if (!text_.seen.empty()) text_.seen += u'\n';
    // A kept text is added in one go, another in blocks, where a false from the callback says that
    // the room is used up.
    Worksheet::ShortText* const kept = KeptText(text, sheet_);
    if (text.is_page)
      kept ? void(Add(PageIn(kept))) : ReadPage(text);
    else
      kept ? void(AddSeen(kept->text)) : ReadInBlocks(text, std::bind_front(&TextReader::AddSeen, this));
  }
  const MailText& text() const { return text_; }

 private:
  // Whether there is still room.
  bool AddSeen(std::u16string_view text) {
    // Should AddPiece count more than is left, the unsigned room would wrap round to a huge
    // number, hence the minimum.
    room_ -= std::min(room_, AddPiece(text, &text_.seen));
    return room_ > 0;
  }

  void ReadPage(const ShownText& text) {
    html::Content page;
    html::Reader reader(&page, StylesOf(text), html::Reader::Links::kCollect);
    ReadInBlocks(text, [&](std::u16string_view block) {
      reader.Read(block);
      // The exchange empties the page after each block, or the next call would add the same text
      // and links again.
      return Add(std::exchange(page, {}));
    });
    // What Finish still puts into the page needs an Add of its own.
    reader.Finish();
    Add(page);
  }

  bool Add(const html::Content& page) {
    // The hidden text never grows beyond kMostOfEach, so the subtraction cannot go below zero.
    text_.hidden += std::u16string_view(page.hidden).substr(0, kMostOfEach - text_.hidden.size());
    for (const std::u16string& link : page.links) {
      // Links are taken whole or not at all. With room for 10 characters and links of 4, 8 and 3,
      // the first is taken and the second ends the round, so the third is dropped too.
      if (link.size() > room_for_links_) break;
      room_for_links_ -= link.size();
      text_.links.push_back(link);
    }
    return AddSeen(page.text);
  }

  Worksheet* const sheet_;
  MailText text_;
  size_t room_ = kMostOfEach, room_for_links_ = kMostOfEach;
};

std::string TextOf(std::span<const ShownText> texts, Worksheet* sheet) {
  // A new reader for each group gives it limits of its own, so a long first text takes no room
  // from the others.
  TextReader reader(sheet);
  for (const ShownText& text : texts) reader.Read(text);
  return Write(reader.text());
}

// The first text, the others that people see and those that only some programs show are judged each by themselves.
std::string BodyText(std::span<const ShownText> texts, Worksheet* sheet) {
  // There has to be at least one text, which Generate checks before the call.
  std::string body = TextOf(texts.first(1), sheet);
  // Everything from the first apart text on forms the last group, so the apart ones have to stand
  // at the end. Texts A, B and C with only C apart give three groups, joined by kApart; an empty
  // group adds no separator.
  const auto apart = std::find_if(texts.begin() + 1, texts.end(), std::mem_fn(&ShownText::is_apart));
  for (const std::span<const ShownText> others : {std::span(texts.begin() + 1, apart), std::span(apart, texts.end())}) {
    if (!others.empty()) body += Spamcore::kApart + TextOf(others, sheet);
  }
  if (body.empty()) Log().Info("No body to copy");
  return body;
}

CMessageTokens Decompose(const com::Ptr<IMimeMessage>& mail, Worksheet* sheet) {
  const auto root = mail.As<IMimeEntity>();
  if (!root) throw _com_error(E_POINTER);
  CMessageTokens parts;
  // Without the header the subject stays empty and its class 0.
  if (const std::optional<std::u16string> subject = FirstHeader(root.get(), "subject")) parts.ProcessSubject(*subject);
  Log().Info(">> ProcessMessage");
  // The error is caught only for the log and goes on to whoever called Generate.
  try {
    parts.ProcessMessage(mail.get(), sheet);
  } catch (const _com_error& error) {
    Log().Error("Failed to decompose message to create tokens [0x%X]", error.Error());
    throw;
  }
  Log().Info("<< ProcessMessage [0x%X]", S_OK);
  return parts;
}

}  // namespace
}  // namespace tokengen

using tokengen::Log;

CTokengen::~CTokengen() {
  if (!mime_context_) return;
  Log().Warning("[~CTokengen] CTokengen not UnInitialized");
  UnInit();
}

HRESULT CTokengen::Init() {
  // A second Init closes the old context first, whose number would otherwise be overwritten and
  // lost.
  if (mime_context_) UnInit();
  Log().Info(tokengen::kStars);
  Log().Info(" *  *                    Spamcore Token Generator - v6                   *  *");
  Log().Info(tokengen::kStars);
  Log().Info(">> Init");
  const tokengen::Settings settings = tokengen::LoadTokengenSettings();
  enable_bayesian_check_ = settings.enable_bayesian_check;
  DWORD context = 0;
  const HRESULT result = InitW(text::FromUtf8(settings.temp_folder).c_str(), &context);
  if (SUCCEEDED(result)) {
    // Stored only after success, so that UnInit never closes a context that was not opened.
    mime_context_ = context;
    Log().Info("Orvel MIME initialized successfully");
  } else {
    Log().Error("Failed to initialize Orvel MIME");
  }
  Log().Info("<< Init [0x%X]", result);
  return result;
}

HRESULT CTokengen::UnInit() {
  Log().Info(">> UnInit");
  const HRESULT result = mime_context_ ? Uninit(*mime_context_) : S_OK;
  // Forgotten even when Uninit fails, so a second call closes nothing and returns S_OK.
  mime_context_.reset();
  Log().Info("<< UnInit [0x%X]", result);
  return result;
}

HRESULT CTokengen::Generate(IUnknown* message, char** tokens, ULONG* length, StreamOption option, bool includeBody,
                            Worksheet* sheet) {
  if (!tokens || !length) return E_POINTER;
  Log().Info(">> Generate");
  *tokens = nullptr;
  *length = 0;
  com::Ptr<IMimeMessage> mail;
  const HRESULT result = tokengen::OpenMail(com::Ptr<IUnknown>(message), option, mime_context_, &mail);
  if (SUCCEEDED(result)) {
    // A failure in here is thrown, not returned; the outputs are null and zero by then.
    const tokengen::CMessageTokens parts = tokengen::Decompose(mail, sheet);
    // With the check switched off the shape tokens are left out, and the subject stands alone
    // before the body.
    std::string text = Spamcore::WithoutMarks(enable_bayesian_check_ ? parts.GetTokens() : parts.subject()) + ' ';
    if (includeBody && !parts.body().empty()) {
      // The length handed out includes the closing zero.
      text += tokengen::BodyText(parts.body(), sheet);
      *length = ULONG(text.size() + 1);
      *tokens = static_cast<char*>(std::memcpy(new char[*length], text.c_str(), *length));
    }
  }
  Log().Info("Buffer filled [%lu bytes]", *length);
  Log().Info("<< Generate [0x%X]", result);
  return result;
}

HRESULT CTokengen::FreeBuffer(char* tokens, ULONG) {
  // Matches the new char[] in Generate; null is allowed.
  delete[] tokens;
  return S_OK;
}

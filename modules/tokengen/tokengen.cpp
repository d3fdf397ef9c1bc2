#include "modules/tokengen/tokengen.h"

#include "modules/tokengen/log.h"
#include "modules/tokengen/message_tokens.h"
#include "mta/mail_parts.h"
#include "mta/text_blocks.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace tokengen {
namespace {

constexpr ULONG kBodyBytes = 30'720;  // that people see
constexpr size_t kMostBytes = 10 * kBodyBytes;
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
  return {folder, attcheck.Number(u"enable_bayesian_check").value_or(1) == 1};
}

HRESULT CopyAdoStream(IUnknown* source, com::Ptr<IStream>* stream) {
  HRESULT result = S_OK;
  const com::Ptr<IStreamOnAdo> copy = com::Create<IStreamOnAdo>(CLSID_StreamOnAdo, &result);
  com::Check(result);
  result = copy->Load(source, kLoadAdoStream);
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
  if (!mime_context || FAILED(CreateMimeMessage(*mime_context, mail.Out()))) {
    Log().Error("Failed to create MIME message");
    return {};
  }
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
  if (*mail) return S_OK;
  Log().Error("No input format detected, returning failure");
  return E_FAIL;
}

// Where nothing tells their encoding, the bytes stay as they are.
std::string ToUtf8(std::string bytes, const ShownText& text) {
  com::Bstr charset;
  com::Check(text.part->get_Charset(charset.Out()));
  const std::optional<DWORD> encoding = text::EncodingOfText(text::ToUtf8(charset.view()), text.is_page, bytes);
  if (!encoding || *encoding == text::kUtf8) return bytes;
  return text::ToUtf8(text::Decode(*encoding, bytes).value());
}

// Whoever reads the token text can't know where a page begins. What only looks like markup is parted by a blank, or it
// would hide what follows.
std::string WithoutMarkup(std::string_view text) {
  std::string plain;
  plain.reserve(text.size());
  for (const char c : text) {
    if (plain.ends_with('<') && (text::IsLetter(c) || c == '/' || c == '!' || c == '?')) plain += ' ';
    plain += c;
  }
  return plain;
}

// The text, its links, and the text that it hides. Only what people see takes room.
std::string SeenOf(const ShownText& text, size_t* room_left) {
  const size_t room = *room_left;
  html::Content page;
  html::Reader reader(&page, StylesOf(text), html::Reader::Links::kCollect);
  ReadInBlocks(text, [&](std::u16string_view block) {
    reader.Read(block);
    return page.text.size() < room;
  });
  reader.Finish();
  page.text.resize(std::min(page.text.size(), room));
  *room_left -= page.text.size();
  std::string seen = WithoutMarkup(text::ToUtf8(page.text));
  size_t size = 0;
  for (const std::u16string& link : page.links) {
    if ((size += link.size()) > room) break;
    seen += "<a href=\"" + text::ToUtf8(link) + "\">";
  }
  page.hidden.resize(std::min(page.hidden.size(), room));
  return seen + "<i hidden>" + WithoutMarkup(text::ToUtf8(page.hidden)) + "</i>";
}

// A page as it stands if it is short and the last text, so that nothing that it leaves open swallows another one.
std::string TextOf(const ShownText& text, bool is_last, size_t* room) {
  std::string bytes(*room + 1, '\0');
  ULONG read = 0;
  com::Check(DataOf(text.part.get())->Read(bytes.data(), ULONG(bytes.size()), &read));
  if (text.is_page && (read > *room || !is_last)) return SeenOf(text, room);
  bytes.resize(std::min<size_t>(read, *room));
  *room -= size_t(std::ranges::count_if(bytes, std::not_fn(text::IsSpace<char>)));
  std::string utf8 = ToUtf8(std::move(bytes), text);
  return text.is_page ? utf8 : WithoutMarkup(utf8);
}

std::string TextOf(std::span<const ShownText> texts, bool are_last) {
  std::string all;
  size_t room = kBodyBytes;
  for (const ShownText& text : texts) {
    if (room == 0 || all.size() > kMostBytes) break;
    const std::string more = TextOf(text, are_last && &text == &texts.back(), &room);
    if (!all.empty() && !more.empty()) all += '\n';
    all += more;
  }
  std::ranges::replace(all, kApart, ' ');
  return all;
}

std::string BodyText(const CMessageTokens& parts) {
  const std::span<const ShownText> texts = parts.body();
  const size_t own = std::min<size_t>(texts.size(), 1);
  std::string body = TextOf(texts.first(own), own == texts.size());
  if (own < texts.size()) body += kApart + TextOf(texts.subspan(own), true);
  if (body.empty()) Log().Info("No body to copy");
  if (body.find('\0') != body.npos) std::erase(body, '\0');  // mail programs show nothing for them
  return body;
}

CMessageTokens Decompose(const com::Ptr<IMimeMessage>& mail, Worksheet* sheet) {
  const auto root = mail.As<IMimeEntity>();
  if (!root) throw _com_error(E_POINTER);
  CMessageTokens parts;
  if (const std::optional<std::u16string> subject = FirstHeader(root.get(), "subject")) parts.ProcessSubject(*subject);
  Log().Info(">> ProcessMessage");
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
    const tokengen::CMessageTokens parts = tokengen::Decompose(mail, sheet);
    std::string text = tokengen::WithoutMarkup(enable_bayesian_check_ ? parts.GetTokens() : parts.subject()) + ' ';
    std::ranges::replace(text, kApart, ' ');
    if (includeBody && !parts.body().empty()) {
      text += tokengen::BodyText(parts);
      *length = ULONG(text.size() + 1);
      *tokens = static_cast<char*>(std::memcpy(new char[*length], text.c_str(), *length));
    }
  }
  Log().Info("Buffer filled [%lu bytes]", *length);
  Log().Info("<< Generate [0x%X]", result);
  return result;
}

HRESULT CTokengen::FreeBuffer(char* tokens, ULONG) {
  delete[] tokens;
  return S_OK;
}

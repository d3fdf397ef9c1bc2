// What a converter begins with, and how it ends.
#include "msgobjects/tnefconv/converter.h"
#include "msgobjects/tnefconv/log.h"
#include "platform/com/activation.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/service.h"
#include "platform/text/convert.h"

namespace tnefconv {
namespace {

std::string Title() {
  const WORD* const version = sys::Module::Load("tnefconv.dll").Version();
  if (!version) return "|  tnefconv";
  return text::Format("|  tnefconv - v%d.%d.%d.%d", version[0], version[1], version[2], version[3]);
}

// A service is called by the name that people know.
std::string NameOfHost() {
  const std::string program = sys::FileNameOf(sys::ProgramPath());
  // The program's file name doubles as the service name to ask for. The outcome of the query is
  // not looked at: an empty display name is what selects the file name instead.
  sys::ServiceConfig service;
  sys::QueryServiceConfig(text::FromUtf8(program), &service);
  return service.display_name.empty() ? program : text::ToUtf8(service.display_name);
}

}  // namespace

CTnefconvImpl::CTnefconvImpl() {
  // Static, so the version is looked up once per process, although each new converter logs the
  // title again.
  static const std::string title = Title();
  LogSeparator();
  Log().Info("%s", title);
  const std::string host = NameOfHost();
  host_ = " (" + host + ")";
  Log().Info("| Loaded under: %s", host);
  LogSeparator();

  // Step logs and rethrows a failure, and Guard turns it into a status. Construction therefore
  // goes on to the settings and the MIME library even without a decoder.
  load_status_ = com::Guard([&] {
    Step("Loading TNEF Decoder", "FAILED [0x%X]", [&] { LoadTnefDecoder(); });
    return S_OK;
  });
  settings_ = ReadSettings();
  const HRESULT result = com::Guard([&] {
    Step("Initializing MIME library", "FAILURE [0x%X]", [&] {
      // The folder is made first because the MIME library is given its path in the next call.
      sys::MakeFolder(settings_.temp_folder);
      com::Check(mime::MimeLibInitW(text::FromUtf8(settings_.temp_folder).c_str(), &builder_.context,
                                    {.split_encoded_words = false, .version = 25}));
    });
    return S_OK;
  });
  // Only a failure is copied, so success here cannot hide an earlier decoder failure. If both
  // steps fail, the MIME library's code is the one that stays.
  if (FAILED(result)) load_status_ = result;
  builder_.generates_text = settings_.generates_text;
  if (settings_.converts_text) LoadTextConverters();
}

CTnefconvImpl::~CTnefconvImpl() {
  // Either pointer is null if its loading failed. Both calls stand in the destructor's body
  // because the members are released only after it.
  if (decoder_) decoder_->Deinit();
  if (builder_.text_converters) builder_.text_converters->Close();
  LogSeparator();
  Log().Info("| Unloading tnefconv");
  LogSeparator();
}

void CTnefconvImpl::LoadTnefDecoder() {
  HRESULT result = S_OK;
  // The newer interface is tried first since it accepts a registry key, which is set before Init
  // runs. The fallback goes without one, and its result code is the one that gets reported.
  if (const auto decoder = com::Create<IUnpackingPlugin2>(CLSID_Tnefsplit)) {
    decoder->SetRegKey(com::Bstr(sys::ProductKey()).get());
    decoder_ = decoder;
  } else {
    decoder_ = com::Create<IUnpackingPlugin>(CLSID_Tnefsplit, &result);
    com::Check(result);
  }
  com::Check(decoder_->Init());
}

void CTnefconvImpl::LoadTextConverters() {
  // Text converters are optional: a failure here leaves load_status_ alone. After a failed Open
  // the pointer is emptied, so the destructor closes only a proxy that was opened.
  builder_.text_converters = com::Create<ITextConvertersProxy>(CLSID_TextConvertersProxy);
  if (!builder_.text_converters) return;
  Log().Info("Successfully loaded TextConvertersProxy");
  if (FAILED(builder_.text_converters->Open())) builder_.text_converters.Reset();
}

}  // namespace tnefconv

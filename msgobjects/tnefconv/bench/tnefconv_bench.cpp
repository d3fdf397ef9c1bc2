// How long a conversion takes and how much memory, beside loading and saving the converted mail with the MIME library,
// and by the size of the mail. Times are the processor's, each the best of several runs from file to file.
#include <cstdio>
#include <functional>

#include "mime/message.h"
#include "msgobjects/tnefconv/testing/mails.h"
#include "outside/textconverters/textconverters.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/testing/measure.h"
#include "platform/testing/repeat.h"
#include "platform/text/convert.h"

namespace {

using outlook::Message;
using testing_support::RepeatUpTo;
using namespace testing_support;

constexpr size_t kMegabyte = 1 << 20;
constexpr int kRuns = 9;
constexpr double kLeastTime = 100;  // in milliseconds: a small mail needs many runs to show its time

com::Ptr<IStream> OpenFile(const std::string& path, sys::Disposition disposition) {
  com::Ptr<IStream> stream;
  com::Check(com::OpenFileStream(path, {.disposition = disposition, .write = true}, &stream));
  return stream;
}

class Bench {
 public:
  void TakeMail(const Message& message) const {
    const std::string mail = tnefconv_testing::TnefMail(outlook::WriteTnef(message));
    com::Check(com::WriteAll(OpenFile(mail_, sys::Disposition::kCreateAlways).get(), mail));
  }

  double Convert() {
    const com::Ptr<IStream> from = OpenFile(mail_, sys::Disposition::kOpenExisting);
    const com::Ptr<IStream> to = OpenFile(converted_, sys::Disposition::kCreateAlways);
    return ProcessorMilliseconds([&] { com::Check(converter_.Convert(from.get(), to.get())); });
  }

  double Copy() const {
    const com::Ptr<IStream> from = OpenFile(converted_, sys::Disposition::kOpenExisting);
    const com::Ptr<IStream> to = OpenFile(copy_, sys::Disposition::kCreateAlways);
    return ProcessorMilliseconds([&] {
      const auto message = com::Make<mime::CMimeMessage>(mime_);
      com::Check(message->Load(from.get()));
      com::Check(message->Save(to.get(), false));
    });
  }

  double BestConversion() {
    double best = Convert();
    for (int i = 1; i < kRuns; ++i) best = std::min(best, Convert());
    return best;
  }

 private:
  static std::string InTemp(const char* name) { return sys::JoinPath(sys::TempFolder(), name); }
  static mime::Context NewContext() {
    mime::Context context;
    com::Check(mime::MimeLibInitW(text::FromUtf8(sys::TempFolder()).c_str(), &context));
    return context;
  }

  const tnefconv_testing::ConverterInstallation installation_;
  const std::string mail_ = InTemp("mail");
  const std::string converted_ = InTemp("converted");
  const std::string copy_ = InTemp("copy");
  const mime::Context mime_ = NewContext();
  tnefconv::CTnefconv converter_;
};

Message WithAttachments(size_t count, size_t size) {
  Message message{.subject = u"Files", .text = "Hello", .html = "<p>Hello"};
  for (size_t i = 0; i < count; ++i) {
    std::string data(size, '\0');
    for (size_t at = 0; at < size; ++at) data[at] = char(at * 7 + i);
    message.attachments.push_back({.name = u"file.doc", .data = std::move(data)});
  }
  return message;
}

void BesideTheMimeLibrary(Bench& bench) {
  std::puts("\nConversion, beside loading and saving its result   convert      copy   ratio (at most 2)");
  for (const auto& [count, size] :
       {std::pair(size_t(1), 1 * kMegabyte), std::pair(size_t(1), 10 * kMegabyte), std::pair(size_t(1), 32 * kMegabyte),
        std::pair(size_t(10), kMegabyte), std::pair(size_t(500), size_t(1000)), std::pair(size_t(0), size_t(0))}) {
    bench.TakeMail(WithAttachments(count, size));
    double convert = bench.Convert(), copy = bench.Copy();
    // In turn, so that other work on this machine disturbs both.
    double spent = 0;
    for (int i = 1; i < kRuns || spent < kLeastTime; ++i) {
      const double time = bench.Convert();
      spent += time;
      convert = std::min(convert, time);
      copy = std::min(copy, bench.Copy());
    }
    std::printf("%3zu attachments of %8zu bytes                 %7.2f ms %7.2f ms   %.2f\n", count, size, convert, copy,
                convert / copy);
  }
}

void Doubled(Bench& bench, const char* name, size_t from, size_t to, const std::function<Message(size_t)>& make) {
  std::printf("%-24s", name);
  double before = 0;
  for (size_t size = from; size <= to; size *= 2) {
    bench.TakeMail(make(size));
    const double time = bench.BestConversion();
    std::printf(before > 0 ? " %7.1f (%.2f)" : " %7.1f", time, time / before);
    before = time;
  }
  std::puts("");
}

Message PackedHtml(const std::string& fonts, std::string_view part, size_t size) {
  return {.rtf = "{\\rtf1\\fromhtml1 {\\fonttbl" + fonts + "}" + RepeatUpTo(part, size) + "}"};
}

void BySize(Bench& bench) {
  std::puts("\nDoubled: ms, and the ratio to the half (at most 2.2)");
  Doubled(bench, "1 to 32 MB", kMegabyte, 32 * kMegabyte, [](size_t size) { return WithAttachments(1, size); });
  Doubled(bench, "50 to 800 attachments", 50, 800, [](size_t count) { return WithAttachments(count, 1000); });
  Doubled(bench, "HTML body, 1 to 32 MB", kMegabyte, 32 * kMegabyte,
          [](size_t size) { return Message{.html = RepeatUpTo("<p>Hello &amp; good bye</p>\r\n", size)}; });
  // The RTF and its two other forms count against the limit together.
  Doubled(bench, "packed HTML, 1 to 16 MB", kMegabyte, 16 * kMegabyte,
          [](size_t size) { return PackedHtml("", "{\\*\\htmltag64 <p>}Hello\\par", size); });
  Doubled(bench, "packed HTML, groups", kMegabyte, 16 * kMegabyte,
          [](size_t size) { return PackedHtml("", "{}", size); });
  Doubled(bench, "packed HTML, fonts", kMegabyte, 16 * kMegabyte, [](size_t size) {
    std::string fonts;
    for (int i = 0; fonts.size() < size; ++i) fonts += "{\\f" + std::to_string(i) + "\\fcharset204 A;}";
    return PackedHtml(fonts, "\\f1 x", 10);
  });
}

void Memory(Bench& bench) {
  std::puts("\nPeak memory with one attachment (the same within 4 MB)");
  for (const size_t megabytes : {1, 40}) {
    bench.TakeMail(WithAttachments(1, megabytes * kMegabyte));
    ForgetPeakMemory();
    bench.Convert();
    std::printf("%2zu MB  %ld KB\n", megabytes, PeakMemory());
  }
}

// Text is made of an HTML body only when the settings ask for it.
void Text() {
  std::puts("\nText of an HTML body, doubled from 1 to 32 MB");
  const auto converters = com::Create<ITextConvertersProxy>(CLSID_TextConvertersProxy);
  for (const char* part : {"<p>Hello &amp; good bye</p>\r\n", "&", "<!--"}) {
    std::printf("%-28.*s", int(std::string_view(part).find_last_not_of("\r\n") + 1), part);
    double before = 0;
    for (size_t size = kMegabyte; size <= 32 * kMegabyte; size *= 2) {
      const com::Ptr<IStream> html = com::NewMemoryStream(RepeatUpTo(part, size));
      double time = 1e9;
      for (int i = 0; i < 3; ++i) {
        time = std::min(time, ProcessorMilliseconds([&] {
                          converters->HtmlToText(html.get(), com::NewMemoryStream().get(), kHtmlSource, kTextTarget,
                                                 u"utf-8", u"");
                        }));
      }
      std::printf(before > 0 ? " %7.1f (%.2f)" : " %7.1f", time, time / before);
      before = time;
    }
    std::puts("");
  }
}

}  // namespace

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  Bench bench;
  Memory(bench);
  BesideTheMimeLibrary(bench);
  BySize(bench);
  Text();
}

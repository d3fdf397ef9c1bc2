// The tests of attachments: mails that are nothing but a file or a picture.
#include "modules/hdrcheck/checks.h"
#include "modules/hdrcheck/searches.h"
#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/regex.h"

namespace hdrcheck {
namespace {

using Parts = std::vector<com::Ptr<IMimeEntity>>;

// Lowers the text but not `part`, which therefore has to be given in small letters.
bool Contains(std::u16string_view text, std::u16string_view part) {
  return text::ToLowerAscii(text).find(part) != std::u16string::npos;
}

// Some mailers name only the file.
bool IsPdf(IMimeEntity* part) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(part->GetHeader("content-type", fields.Out()));
  LONG count = 0;
  com::Check(fields->get_Length(&count));
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> field;
    com::Bstr value;
    com::Check(fields->get_Item(i, field.Out()));
    com::Check(field->get_Value(value.Out()));
    // Either sign is enough. "application/octet-stream; name=Report.PDF" is found by its name,
    // after Contains has lowered it.
    if (Contains(value.view(), u"application/pdf") || Contains(value.view(), u".pdf")) return true;
  }
  return false;
}

// Goes by the declared type alone; unlike with IsPdf, a file name does not count.
bool IsGif(IMimeEntity* part) {
  return Contains(ContentTypeOf(part), u"image/gif");
}

// Adds the parts of a kind, in the order of the mail.
void FindParts(const com::Ptr<IMimeEntity>& part, bool (*is_wanted)(IMimeEntity*), Parts* found) {
  // A multipart is a container and is not itself offered to `is_wanted`; its children are visited
  // in turn, at whatever depth they lie.
  if (IsMultipart(part.get())) {
    for (const auto& child : Children(part.get())) FindParts(child, is_wanted, found);
  } else if (is_wanted(part.get())) {
    found->push_back(part);
  }
}

// Nothing when the mail cannot be walked through.
std::optional<Parts> FindParts(const IJobInfo& job, bool (*is_wanted)(IMimeEntity*)) {
  // Held for the whole walk and released on return, so callers that read the parts afterwards have
  // to take the lock again.
  const std::lock_guard hold(job.engine.mime_lock());
  try {
    Parts found;
    FindParts(job.engine.message().mail, is_wanted, &found);
    return found;
  } catch (const _com_error&) {
    job.Error(u"[ID:%2.2d] Error while traversing through email body parts");
    // Kept apart from an empty list: the callers end without a hit in both cases, but log "none
    // found" just when the mail really was walked through.
    return std::nullopt;
  }
}

bool EmbeddedGifJob(const IJobInfo& job) {
  job.Info(u"[ID:%2.2d] Searching through attachments for '.gif' images");
  const std::optional<Parts> images = FindParts(job, IsGif);
  if (!images) return false;
  if (images->empty()) {
    job.Info(u"[ID:%2.2d] No '.gif' images found in email");
    return false;
  }
  job.Info(u"[ID:%2.2d] Total '.gif' images found in email: %d", images->size());
  // FindParts has given the lock back by now, and names and header fields are read from the same
  // mail. The pointers in the list keep the parts alive in between.
  const std::lock_guard hold(job.engine.mime_lock());
  for (const auto& image : *images) {
    std::u16string name = FileNameOf(image.get());
    if (name.empty()) name = u"N\\A";
    // The text of a mail refers to a picture by its Content-ID, so a GIF with one is meant to be
    // shown in place. The first such picture decides.
    if (FirstHeader(image.get(), "content-id")) {
      job.Info(u"[ID:%2.2d] Attachment '%s' contains 'Content-ID' header - Embedded image confirmed", name);
      return true;
    }
    job.Info(u"[ID:%2.2d] Attachment '%s' does not contain 'Content-ID' header", name);
  }
  return false;
}

// Mode 2 takes every file, mode 0 those whose extension is listed, and another mode those whose
// extension is not.
bool IsExaminedFile(const IJobInfo& job) {
  const auto& settings = job.engine.settings().attachment;
  if (settings.file_mode == 2) return true;
  const std::u16string& name = job.engine.message().attachment_name;
  const size_t dot = name.rfind(u'.');
  // What follows the last dot: "a.tar.gz" gives "gz". A name without a dot gives an empty
  // extension, which is looked up like any other.
  const std::u16string extension = dot == name.npos ? u"" : name.substr(dot + 1);
  job.Info(u"[ID:%2.2d] File Extension [%s]", extension);
  const bool is_listed = std::any_of(settings.file_list.begin(), settings.file_list.end(),
                                     [&](const auto& entry) { return text::EqualNoCase(entry, extension); });
  // With "pdf" listed, "a.PDF" gives true == true in mode 0 and is examined; in mode 1 it gives
  // true == false and is left out.
  return is_listed == (settings.file_mode == 0);
}

// Counts the places where a word begins, which is a character other than a blank at the start or
// behind a blank. "  big  sale" has two, so repeated blanks add nothing. Tabs do not separate
// words.
DWORD CountWords(std::u16string_view text) {
  DWORD words = 0;
  for (size_t i = 0; i < text.size(); ++i) words += text[i] != u' ' && (i == 0 || text[i - 1] == u' ');
  return words;
}

// A limit that is not set passes, so that it does not stand in the way of the other two. A subject
// with exactly as many words as the limit is still short.
bool IsSubjectShort(const IJobInfo& job, std::optional<DWORD> limit) {
  if (!limit) {
    job.Info(u"[ID:%2.2d] Skipping subject length check");
    return true;
  }
  const DWORD words = CountWords(job.engine.message().subject);
  job.Info(u"[ID:%2.2d] Subject Length: %u", words);
  return words <= *limit;
}

bool IsTextShort(const IJobInfo& job, std::optional<DWORD> limit) {
  if (!limit) {
    job.Info(u"[ID:%2.2d] Skipping Text body size check");
    return true;
  }
  // A mail without a text part should arrive here with an empty text, which is within any limit.
  const size_t size = job.engine.message().text_body.size();
  job.Info(u"[ID:%2.2d] Text BodyPart Size: %lu", size);
  return size <= *limit;
}

// A page may be longer by what its head takes.
bool IsHtmlShort(const IJobInfo& job, std::optional<DWORD> limit) {
  constexpr size_t kLongestHead = 500;
  if (!limit) {
    job.Info(u"[ID:%2.2d] Skipping HTML body size check");
    return true;
  }
  const std::string& html = job.engine.message().html_body;
  job.Info(u"[ID:%2.2d] HTML BodyPart Size: %lu", html.size());
  if (html.size() <= *limit) return true;
  // The body is looked for just in the narrow range where it can change the answer. With a limit
  // of 100, a page of 550 bytes passes on if its body has at most 100, while one of 601 is refused
  // without a search.
  if (html.size() > *limit + kLongestHead) return false;
  const auto body = FindBody(html);
  // Without a body to measure, the page keeps its full size, which is already over the limit.
  if (!body) return false;
  job.Info(u"[ID:%2.2d] HTML BodyPart Size (<body> </body>): %lu", body->size());
  return body->size() <= *limit;
}

bool FileSpamJob(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  job.Info(u"[ID:%2.2d] Number of attachments in email: %d", message.attachments);
  // The message carries one attachment name, so the test of the extension has a clear meaning for
  // a single file.
  if (message.attachments != 1) {
    job.Info(u"[ID:%2.2d] Check valid only for one attachment. Skipping");
    return false;
  }
  if (!IsExaminedFile(job)) {
    job.Info(u"[ID:%2.2d] No matching file type found.  Skipping");
    return false;
  }
  const auto& limits = job.engine.settings().attachment;
  // All three are worked out before they are joined, so that the log shows each size even when the
  // first is already too long. If no limit is set, a single file of an examined type is enough for
  // a hit.
  const bool is_subject_short = IsSubjectShort(job, limits.subject_words);
  const bool is_text_short = IsTextShort(job, limits.text_size);
  const bool is_html_short = IsHtmlShort(job, limits.html_size);
  return is_subject_short && is_text_short && is_html_short;
}

// The start of a file, up to its first NUL; nothing when it is empty or too large for spam.
std::string ReadStart(const IJobInfo& job, IMimeEntity* part) {
  constexpr ULONGLONG kLargestSpam = 5242880;
  const std::lock_guard hold(job.engine.mime_lock());
  const auto stream = DataOf(part);
  STATSTG status = {};
  // STATFLAG_NONAME leaves out the stream's name, which the caller would otherwise have to free.
  com::Check(stream->Stat(&status, STATFLAG_NONAME));
  if (status.cbSize > kLargestSpam) {
    job.Info(u"[ID:%2.2d] Size of '.pdf' file too large to be spam: %d", status.cbSize);
    return {};
  }
  char start[1024];
  ULONG size = 0;
  com::Check(stream->Read(start, sizeof start, &size));
  // The buffer has no NUL of its own at the end, so the search for one is bounded by the number of
  // bytes that were read.
  return std::string(start, strnlen(start, size));
}

// One page, which one picture fills.
bool IsOnePicture(const std::u16string& pdf) {
  static const text::Regex kMediaBox(uR"(/MediaBox \[0 0 (\d+) (\d+)\])"), kCropBox(uR"(/CropBox \[0 0 (\d+) (\d+)\])"),
      kWidth(uR"(/Width (\d+))"), kHeight(uR"(/Height (\d+))");
  // This plain search comes before the four expressions and spares them for files that cannot
  // match.
  if (pdf.find(u"/Count 1") == pdf.npos) return false;
  text::RegexMatch media, crop, width, height;
  // The searches stand before the comparisons because a match may be read once it has been found.
  // Boxes of 612 by 792 with a picture of "/Width 612" and "/Height 792" fit; a width of 600 does
  // not. The numbers are compared as text.
  return kMediaBox.Search(pdf, &media) && kCropBox.Search(pdf, &crop) && kWidth.Search(pdf, &width) &&
         kHeight.Search(pdf, &height) && media[1].In(pdf) == crop[1].In(pdf) && crop[1].In(pdf) == width[1].In(pdf) &&
         media[2].In(pdf) == crop[2].In(pdf) && crop[2].In(pdf) == height[1].In(pdf);
}

bool PdfSpamJob(const IJobInfo& job) {
  job.Info(u"[ID:%2.2d] Searching through attachments for '.pdf' files");
  const std::optional<Parts> files = FindParts(job, IsPdf);
  if (!files) return false;
  if (files->empty()) {
    job.Info(u"[ID:%2.2d] No '.pdf' files found in email");
    return false;
  }
  if (job.IsDecided()) return false;
  job.Info(u"[ID:%2.2d] Total '.pdf' files found in email: %d", files->size());
  for (const auto& file : *files) {
    // Asked again before each file, since loading one takes time that is wasted once the mail is
    // decided.
    if (job.IsDecided()) return false;
    // A file that is too large or empty comes back as an empty text, which has no page count and
    // is passed over.
    if (!IsOnePicture(text::NarrowToWide(ReadStart(job, file.get())))) continue;
    job.Info(u"[ID:%2.2d] Image found in '.pdf' file - Spam confirmed");
    return true;
  }
  return false;
}

// The tests for File Spam and PDF Spam share their number and the names of their settings, so they
// are switched together. The two that read the mail's parts take `mime_lock` while they do; the
// one for File Spam works on what the message already holds.
constexpr Check kChecks[] = {
    {11, u"Embedded Image", 20012, u"ids_gifblocker", u"embeddedgifblocker_enabled", kParts, kPool, EmbeddedGifJob},
    {12, u"File Spam", 20013, u"ids_pdfblocker", u"checkpdfspam_enabled", kSubject | kTexts, kPool, FileSpamJob},
    {13, u"PDF Spam", 20013, u"ids_pdfblocker", u"checkpdfspam_enabled", kParts, kPool, PdfSpamJob},
};

}  // namespace

// The table has static storage, so the span stays valid for the whole run.
constinit const std::span<const Check> kAttachmentChecks = kChecks;

}  // namespace hdrcheck

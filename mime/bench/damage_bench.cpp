// Damaged mails go through the MIME library and the reader of HTML pages: in a build with a sanitizer, to find what
// they break. Then come mails of 1 MB that consist of such pieces, and the slowest counts.
//
//   damage_bench [MAILS [SEED]]
#include <cstdio>
#include <ctime>

#include "mime/damaged_mails.h"
#include "mime/mail_testing.h"
#include "mime/odd_mails.h"
#include "outside/htmlreader/html_reader.h"
#include "platform/text/starts.h"

namespace {

using namespace mime_testing;

// Small, but with much for a reader of HTML to trip over: cells that are not closed, an unknown
// entity, an unquoted attribute and something like a tag inside a script.
constexpr char kPage[] =
    "Content-Type: text/html; charset=utf-8\n\n<!DOCTYPE html><html><head><title>a</title><style>b{}</style></head>"
    "<body onload='a()'><!-- c --><p hidden>d &amp; &#x65; &notit;<a href=\"http://x/?a=1&b\">f</a><br/><pre>\ng</pre>"
    "<table><tr><td>h<td>i</table><script>if (a</b) c()</script><img src=j></body></html>\n";

std::vector<std::string> SoundMails() {
  std::vector<std::string> mails = {Mail(kRichMail), Mail(kPlainMail), Mail(kPage)};
  for (const OddMail& odd : OddMails()) mails.push_back(Mail(odd.mail));
  return mails;
}

// Asks for everything that a mail can tell, so that each decoder gets to see the damage. A
// multipart has no body of its own to read, so it ends after its children.
void ReadAll(CMimeEntity& entity) {
  for (const mime::Header& header : entity.GetHeaders()) header->GetValue();
  for (const Entity& child : entity.GetChildren()) ReadAll(*child);
  if (entity.IsMultipart()) return;
  entity.GetFileName();
  const std::string body = BodyOf(entity);
  // Any kind of text goes to the HTML reader, not just pages.
  if (text::StartsNoCaseAscii(entity.GetContentType(), "text/")) html::Read(text::FromAnsi(body));
}

// Puts one mail through loading, reading, saving and changing. The order counts: the unchanged
// mail must be saved byte for byte before anything is set.
void Work(const Context& context, const std::string& mail) {
  const Message message = com::Make<CMimeMessage>(context);
  const HRESULT loaded = message->Load(com::NewMemoryStream(mail).get());
  if (loaded == E_ABORT) return;  // it has far more parts than any honest one
  EXPECT_EQ(loaded, S_OK);
  ReadAll(*message);
  EXPECT_EQ(SavedChanges(message, mail), mail);
  const std::string tree = Tree(*message);
  message->SetHeader("Subject", u"new");
  const std::string changed = SavedChanges(message, mail);
  // The tree was taken before the change: a new subject must not alter the parts, even after the
  // saved mail is read again.
  EXPECT_EQ(Tree(*LoadBytes(changed)), tree) << mail;
  // The outcome is not compared; adding and saving only have to get through.
  message->AddAttachment("a/b", u"c", false);
  SavedBytes(message);
}

// Of the processor.
double SecondsFor(const Context& context, const std::string& mail) {
  const std::clock_t start = std::clock();
  Work(context, mail);
  return double(std::clock() - start) / CLOCKS_PER_SEC;
}

// Repeats the piece until the size is reached, so the text may run over by less than one piece. An
// empty piece gives an empty text, as the loop would never end with it.
std::string Fill(const std::string& piece, size_t size) {
  std::string text;
  while (!piece.empty() && text.size() < size) text += piece;
  return text;
}

}  // namespace

int main(int count, char** arguments) {
  // Work uses the expectations of GoogleTest outside of any test.
  testing::InitGoogleTest();
  const long mails = count > 1 ? std::atol(arguments[1]) : 100'000;
  // The seed is 1 unless one is given, so the same arguments damage the mails in the same way
  // again.
  std::mt19937 random(count > 2 ? std::atol(arguments[2]) : 1);
  const std::vector<std::string> sound = SoundMails();
  const Context context = NewContext();
  for (long i = 0; i < mails; ++i) Work(context, Damaged(sound[random() % sound.size()], random));

  constexpr size_t kMegabyte = 1'000'000;
  constexpr int kLargeMails = 100;
  double slowest = 0;
  for (int i = 0; i < kLargeMails; ++i) {
    const std::string start = Damaged(sound[random() % sound.size()], random);
    // The piece has 1 to 100 characters, fewer near the end. It may start right at the end and be
    // empty, and then the mail is not filled up.
    const std::string piece = start.substr(random() % (start.size() + 1), 1 + random() % 100);
    slowest = std::max(slowest, SecondsFor(context, start + Fill(piece, kMegabyte)));
  }
  std::printf("%ld damaged mails, and %d of 1 MB, of which the slowest took %.2f s\n", mails, kLargeMails, slowest);
}

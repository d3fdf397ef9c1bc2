// lexmatch beside grep, how its time grows with words and text, and what keyword checking costs a real mail. Times are
// those of the processor, in the best of several rounds.
#include <sys/resource.h>

#include <cstdio>
#include <map>
#include <random>

#include "modules/framework/body_text.h"
#include "modules/framework/message_wrapper.h"
#include "modules/keywordcheck/stored_list.h"
#include "mta/testing/engine.h"
#include "outside/lexmatch/lexmatch.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/testing/corpus.h"
#include "platform/testing/measure.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

using Words = std::vector<std::u16string>;
constexpr int kRounds = 7;

template <class Run>
double Best(const Run& run, int rounds = kRounds) {
  return testing_support::LeastProcessorMilliseconds(rounds, run);
}

// The target is the largest quotient allowed, and one equal to it still passes: 30 ms over 20 ms
// is 1.5 and meets a target of 1.5. A miss is only printed; it neither stops the program nor
// changes its exit code.
void Compare(const char* figure, double milliseconds, double base, double target) {
  std::printf("%-52s %8.2f ms / %8.2f ms = %5.2f, target %.1f: %s\n", figure, milliseconds, base, milliseconds / base,
              target, milliseconds / base <= target ? "met" : "MISSED");
}

struct Bodies {
  std::u16string plain, html;
};

// Nothing is put between two bodies, so the last word of one and the first of the next can run
// together. Each message and its wrapper end with their turn of the loop, before Uninit closes the
// library they came from.
Bodies BodiesOf(const std::vector<std::string>& mails) {
  Bodies bodies;
  DWORD library = 0;
  com::Check(InitW(nullptr, &library));
  for (const std::string& mail : mails) {
    com::Ptr<IMimeMessage> mime;
    com::Check(CreateMimeMessage(library, mime.Out()));
    com::Check(mime->Load(com::NewMemoryStream(mail).get()));
    framework::CMessageWrapper message;
    message.SetMimeMessage(mime.get());
    for (const auto& part : message.texts()) bodies.plain += framework::BodyText(part.get()).Read();
    for (const auto& part : message.pages()) bodies.html += framework::BodyText(part.get()).Read();
  }
  Uninit(library);
  return bodies;
}

// Words of the text itself, which stand in it twice at most, in no order.
Words RareWords(std::u16string_view text) {
  std::map<std::u16string, int> counts;
  std::u16string word;
  for (const char16_t c : text) {
    // Whatever is no letter ends a word, and the exchange empties it for the next one whether or
    // not it is counted. In "Buy Lottery," the blank ends buy, which is too short with 3 letters,
    // and the comma ends lottery, which counts with 7.
    if (text::IsLetter(c))
      word += text::ToLowerAscii(c);
    else if (const std::u16string whole = std::exchange(word, {}); whole.size() >= 5 && whole.size() <= 14)
      ++counts[whole];
  }
  Words words;
  for (const auto& [rare, count] : counts) {
    if (count <= 2) words.push_back(rare);
  }
  // The fixed seed gives the same order for the same mails, so runs can be compared. Without the
  // shuffle, first(200) would take the start of the alphabet instead of a sample.
  std::ranges::shuffle(words, std::mt19937(1));
  // The largest list measured is first(20'000), which is undefined on a shorter span.
  if (words.size() < 20'000) throw std::runtime_error("The mails have too few rare words.");
  return words;
}

// The first scan builds the list, and is never the best.
double ScanTime(std::span<const std::u16string> words, std::u16string_view text, bool whole_words,
                lexmatch::Content content = lexmatch::kPlainUtf16) {
  const auto scanner = com::Create<LexmatchScanner>(CLSID_LexmatchScanner);
  const auto list = com::Create<LexmatchExpression>(CLSID_LexmatchExpression);
  for (const std::u16string& word : words) com::Check(list->Add(0, com::Bstr(word).get()));
  const com::Variant stream(com::NewMemoryStream({reinterpret_cast<const char*>(text.data()), text.size() * 2}).get());
  return Best([&] { lexmatch::Scan(*scanner, list, content, stream, whole_words); });
}

// The system adds a child to these counters once it has ended and been waited for, as std::system
// does. 1 s and 250,000 microseconds make 1,250 ms.
double ChildrensMilliseconds() {
  rusage usage;
  getrusage(RUSAGE_CHILDREN, &usage);
  return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
         double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
}

// Each line of the words file is one pattern, taken as a plain string (-F) in any case (-i). Every
// round pays for the shell and for preparing the words again, whereas ScanTime's later rounds find
// their list built.
double GrepTime(std::span<const std::u16string> words, std::u16string_view text, const std::string& folder) {
  std::u16string lines;
  for (const std::u16string& word : words) lines.append(word).push_back('\n');
  sys::ReplaceFile(sys::JoinPath(folder, "words"), text::ToUtf8(lines));
  sys::ReplaceFile(sys::JoinPath(folder, "text"), text::ToUtf8(text));
  const std::string command = "cd '" + folder + "' && LC_ALL=C grep -c -F -i -f words text >count";
  double best = 1e12;
  for (int round = 0; round < kRounds; ++round) {
    const double before = ChildrensMilliseconds();
    // grep returns 1 when no line matches, so a text without a hit ends up here too.
    if (std::system(command.c_str()) != 0) throw std::runtime_error("grep has failed.");
    best = std::min(best, ChildrensMilliseconds() - before);
  }
  return best;
}

// Time in proportion to the text gives a quotient of 10, and the target of 13 leaves room for
// three tenths more.
void MeasureGrowth(const char* figure, std::span<const std::u16string> words, std::u16string_view text,
                   lexmatch::Content content) {
  std::u16string longer;
  for (int i = 0; i < 10; ++i) longer += text;
  Compare(figure, ScanTime(words, longer, false, content), ScanTime(words, text, false, content), 13);
}

void MeasureLexmatch(const Bodies& bodies, std::span<const std::u16string> words, const std::string& folder) {
  const std::u16string_view plain = bodies.plain;
  std::printf("%zu characters of plain text, %zu of HTML\n", plain.size(), bodies.html.size());
  Compare("1,000 words / grep", ScanTime(words.first(1000), plain, false), GrepTime(words.first(1000), plain, folder),
          1.5);
  for (const bool whole : {true, false}) {
    Compare(whole ? "20,000 / 200 whole words" : "20,000 / 200 words anywhere",
            ScanTime(words.first(20'000), plain, whole), ScanTime(words.first(200), plain, whole), 4);
  }
  constexpr size_t kSize = 2'000'000;
  MeasureGrowth("ten times the plain text", words.first(1000), plain.substr(0, kSize), lexmatch::kPlainUtf16);
  MeasureGrowth("ten times the HTML", words.first(1000), std::u16string_view(bodies.html).substr(0, kSize),
                lexmatch::kHtmlUtf16);
  Words endings;
  // The words are a, aa, aaa and so on up to 1,000 letters. In a text of nothing but a, the fifth
  // letter ends five of them, and from the thousandth on each letter ends all 1,000, so following
  // every ending singly would multiply the work.
  for (size_t size = 1; size <= 1000; ++size) endings.emplace_back(size, 'a');
  MeasureGrowth("ten times one letter, for words that end each other", endings, std::u16string(kSize, 'a'),
                lexmatch::kPlainUtf16);
}

// Of all mails through an engine that has only this module. A hit would spare it the rest of a mail, so the words get
// an ending with which they hardly occur.
double ModuleTime(std::span<const std::u16string> words, const std::vector<std::string>& mails,
                  const std::string& folder) {
  keywords::StoredList list;
  for (const std::u16string& word : words) list.Append({{.word = word + u'q'}});
  const auto connection = ado::OpenFile(sys::JoinPath(folder, "config.mdb"));
  // The lists are saved before the engine is made, so that its module finds them when it loads its
  // settings.
  const auto row = ado::NewRecordset();
  row->Open(keywords::kTable, connection, ado::Lock::kOptimistic);
  for (const keywords::Columns columns : {keywords::kSubject, keywords::kBody}) WriteList(*row, columns, list);
  row->Update();

  const mta_testing::TestEngine engine({{.name = "nothing"}}, kSourceSubmission, {"keywordcheck"});
  engine.script().keeps_calls = false;
  // A round takes every mail through the engine, so three rounds stand in for the usual seven.
  return Best(
      [&] {
        for (const std::string& mail : mails) com::Check(mta_testing::TestMessage(engine, {.text = mail}).Process());
      },
      3);
}

}  // namespace

int main() {
  const mta_testing::EngineInstallation installation;
  const std::vector<std::string> mails = testing_support::AllCorpusMails();
  const Bodies bodies = BodiesOf(mails);
  const Words rare = RareWords(bodies.plain);
  const std::span words(rare);
  MeasureLexmatch(bodies, words, installation.folder());

  const auto time = [&](size_t count) { return ModuleTime(words.first(count), mails, installation.folder()); };
  const double none = time(0), few = time(200), many = time(20'000);
  std::printf("%zu mails through the engine, with empty lists: %.2f ms\n", mails.size(), none);
  Compare("with 20,000 / 200 keywords", many, few, 3);
  // The time with empty lists hides part of the growth. With 100, 110 and 125 ms for none, few and
  // many, the quotient above is 1.14, but this one is 25 / 10 = 2.5.
  Compare("the same, less the time with empty lists", many - none, few - none, 3);
}

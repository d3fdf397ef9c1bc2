// What the filters that read texts say of real mail, a line for each one. With the lines of two builds, diff shows on
// which mails a change of what they read tells.
//
//   verdicts_bench WEIGHTS FOLDER... > after.txt
//
// WEIGHTS is what the Bayesian filter judges by. When there is no such file, it learns every second mail of the public
// corpus first, and the file is made. The folders hold a file for each mail.
#include <filesystem>
#include <fstream>
#include <iostream>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "modules/keywordcheck/condition_line.h"
#include "modules/keywordcheck/stored_list.h"
#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/testing/training.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/testing/corpus.h"
#include "platform/text/convert.h"

namespace {

using Mails = std::map<std::string, std::string>;  // by path

// Common ones, of which most mails have some.
constexpr const char* kWords[] = {
    "account",     "address",  "apply",     "available", "bank",     "bitcoin",         "bonus",
    "business",    "card",     "cash",      "click",     "company",  "congratulations", "credit",
    "customer",    "deposit",  "details",   "discount",  "download", "email",           "expired",
    "free",        "gift",     "guarantee", "help",      "invoice",  "kernel",          "limited",
    "list",        "loan",     "login",     "money",     "mortgage", "offer",           "online",
    "order",       "package",  "password",  "patch",     "payment",  "please",          "prize",
    "product",     "remove",   "reply",     "reward",    "save",     "security",        "service",
    "sincerely",   "software", "subscribe", "support",   "system",   "thanks",          "transaction",
    "unsubscribe", "update",   "urgent",    "verify",    "wallet",   "website",         "winner"};
constexpr const char* kBrands[] = {"amazon", "apple",     "bank",    "binance", "google",
                                   "mail",   "microsoft", "netflix", "paypal",  "post"};

std::string TokenText(const std::string& mail) {
  CTokengen generator;
  com::Check(generator.Init());
  char* tokens = nullptr;
  ULONG length = 0;
  com::Check(generator.Generate(com::NewMemoryStream(mail).get(), &tokens, &length, StreamOption::kStream, true));
  const std::string text = tokens ? tokens : "";
  generator.FreeBuffer(tokens, length);
  return text;
}

void Teach(const std::string& token_file, std::span<const std::string_view> sets) {
  std::vector<std::string> texts;
  for (const std::string_view set : sets) {
    const std::vector<std::string> mails = testing_support::CorpusMails(set);
    for (size_t i = 0; i < mails.size(); i += 2) texts.push_back(TokenText(mails[i]));
  }
  std::erase(texts, "");
  com::Check(spamcore_testing::Teach(token_file, texts));
}

// Into the scene's installation.
void TakeWeights(const std::string& kept) {
  const spamcore_testing::Files files;
  if (sys::FileExists(kept)) {
    std::filesystem::copy_file(kept, files.weights, std::filesystem::copy_options::overwrite_existing);
    return;
  }
  Teach(files.good, testing_support::kGoodSets);
  Teach(files.spam, testing_support::kSpamSets);
  com::Check(spamcore_testing::MakeWeights());
  std::filesystem::copy_file(files.weights, kept);
}

class Judges : public reputation_testing::ReputationScene {
 public:
  explicit Judges(const std::string& weights) {
    Config().SetNumber(u"Debug", 0);
    Config().SetNumber(u"surblmaxurls", 10'000);
    Set("UPDATE edt SET phishcheck = 1, phishing_keywords = 1, blocklist = 0, surbl = 1");
    Set("INSERT INTO surbl (entry, enabled) VALUES ('list.test', 1)");
    for (const std::string brand : kBrands) Set("INSERT INTO phishing_keywords VALUES ('" + brand + "')");
    for (const std::string word : kWords) Set("INSERT INTO keywordallowbody VALUES ('" + word + "')");
    Set("UPDATE keywordallow SET chkbody = 1");
    keywords::StoredList list;
    for (const char* word : kWords) list.Append(keywords::ReadConditionLine(text::FromUtf8(word)).condition);
    const auto row = ado::NewRecordset();
    row->Open(keywords::kTable, Connect("config.mdb"), ado::Lock::kOptimistic);
    WriteList(*row, keywords::kBody, list);
    row->Update();
    TakeWeights(weights);
    Set("UPDATE antispam2_spamfilter SET enable = 1, autogen = 0");
  }

  // Adds a column to the line of each mail.
  void Ask(const std::string& module, const Mails& mails, Mails* lines) {
    Start(module);
    for (const auto& [path, mail] : mails) {
      std::string& line = (*lines)[path];
      line += " | " + module + ": " + Judge({mail});
      if (module == "SURBL") {
        for (const std::string& question : NewQuestions()) line += ' ' + question.substr(0, question.rfind(".list"));
      }
    }
    Stop();
  }
};

}  // namespace

int main(int count, char** arguments) {
  Mails mails, lines;
  for (int i = 2; i < count; ++i) {
    for (const auto& file : std::filesystem::directory_iterator(arguments[i])) {
      mails[file.path()] = sys::ReadWholeFile(file.path()).value_or("");
    }
  }
  Judges judges(arguments[1]);
  for (const char* module : {"keywordcheck", "keywordallow", "phishcheck", "SURBL", "bayesmod"}) {
    judges.Ask(module, mails, &lines);
  }
  for (const auto& [path, line] : lines) std::cout << path << line << '\n';
  for (const auto& [path, mail] : mails)
    std::cout << path << " tokens: " << std::hash<std::string>()(TokenText(mail)) << '\n';
}

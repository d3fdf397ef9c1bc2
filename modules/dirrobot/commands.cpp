#include "modules/dirrobot/commands.h"

#include "modules/dirrobot/password_mask.h"
#include "modules/teaching/learnt_addresses.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/spamcore/mail_text.h"
#include "platform/com/described.h"

namespace dirrobot {
namespace {

com::Ptr<_Connection> ConnectionOf(const CContext& context, const VARIANT& database, const char16_t* command) {
  if (auto connection = com::Variant(database).Object<_Connection>()) return connection;
  context.log().Error("CMessageProcessor::Perform%S: QLCHAN_CONFIGDB_CONN is empty!!!", command);
  throw _com_error(E_UNEXPECTED);
}

// The password stands in front of the command. Where markup has torn the command apart, it would be taught too.
std::string TextToTeach(const Bodies& bodies, std::u16string_view command) {
  const std::u16string& source = bodies.html.empty() ? bodies.text : bodies.html;
  const size_t at = source.find(command);
  std::u16string rest = at == source.npos ? MaskPasswords(source) : source.substr(at + command.size());
  Spamcore::MailText text;
  if (bodies.html.empty())
    text.seen = std::move(rest);
  else
    text.Add(html::Read(rest));
  return Spamcore::Write(text);
}

}  // namespace

void PerformAddress(const CContext& context, const VARIANT& database, const AddressCommand& command,
                    const text::Address& address) {
  const logging::ComponentLog& log = context.log();
  const com::Ptr<_Connection> connection = ConnectionOf(context, database, command.name);
  const teaching::ListEntry entry = {command.table, address};
  const char* step = "checking";
  try {
    if (command.right == kMayBlock) {  // the blacklist is asked last
      teaching::Forget({&address, 1});
      teaching::RemoveEntriesOfSender(connection, teaching::kWhitelist, address);
    }
    log.Info(command.checking_line, address.text(), entry.type);
    if (RenewEntry(connection, entry))
      return log.Info("CMessageProcessor::Perform%S: Entry already exists", command.name);
    log.Info("CMessageProcessor::Perform%S: Entry does not exists, updating %s...", command.name, command.list);
    step = "updating";
    AddEntry(connection, entry);
  } catch (const _com_error& error) {
    log.Error("CMessageProcessor::Perform%S: Error occured during %s %s - '%S ( hr = 0x%X )'", command.name, step,
              command.list, com::ReasonOf(error), error.Error());
    throw;
  }
}

void PerformKeywords(const CContext& context, const VARIANT& database, const KeywordCommand& command,
                     std::span<const std::u16string> words) {
  const logging::ComponentLog& log = context.log();
  const com::Ptr<_Connection> connection = ConnectionOf(context, database, command.name);
  try {
    const teaching::KeywordChange change = teaching::AddKeywords(connection, command.columns, words);
    for (const std::u16string& word : change.known) {
      log.Info("CMessageProcessor::Perform%S: Word[%S] already exists in the list and will not be added", command.name,
               word);
    }
    log.Info(change.known.size() == words.size() ? "CMessageProcessor::Perform%S: no new words to add, exiting..."
                                                 : "CMessageProcessor::Perform%S: slWords size %d, dwIndices size %d",
             command.name, change.list_size, change.list_size);
  } catch (const _com_error& error) {
    log.Error("CMessageProcessor::Perform%S: Exception occured - '%S ( hr = 0x%X )'", command.name,
              com::ReasonOf(error), error.Error());
    throw;
  }
}

void PerformTraining(const CContext& context, Training training, const Bodies& bodies) {
  const logging::ComponentLog& log = context.log();
  const std::optional<TokenFiles>& files = context.settings().token_files;
  if (!files) return log.Info("Usage of ADDASGOODMAIL and ADDASSPAM commands is disabled, exiting...");
  const bool is_spam = training == Training::kSpam;
  const std::u16string& path = is_spam ? files->spam : files->ham;
  log.Info("Path to %s tok file '%S'", is_spam ? "spam" : "ham", path);

  const char* const kind = bodies.html.empty() ? "text" : "HTML";
  const std::string text = TextToTeach(bodies, NameOf(training));
  Spamcore::CSpamFilter filter;
  log.Info("Calling Filter->ExtractTokens for %s body...", kind);
  com::Check(filter.ExtractTokens(text.c_str(), ULONG(text.size())));
  log.Info("Calling Filter->ExtractTokens for %s body...ok", kind);
  try {
    teaching::AddToTokenFile(&filter, path, [&](std::u16string_view line) { log.Info("%S", line); });
  } catch (const _com_error& error) {
    log.Error(error.Error() == teaching::kTokenFileLocked
                  ? "Failed to acquire mutex ( \"%S\" ), tokens will not be saved"
                  : "Failed to update tok file ( \"%S\" ), tokens will not be saved - '%S ( hr = 0x%X )'",
              path, com::ReasonOf(error), error.Error());
    throw;
  }
}

}  // namespace dirrobot

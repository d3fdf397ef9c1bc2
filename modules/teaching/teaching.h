// The steps by which users teach the filters, whether by command mail or through folders. The library is `teaching`.
// What fails raises a _com_error and has changed nothing. After a change to a list the caller asks for a refresh; the
// Bayesian filter notices its files by itself.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "modules/keywordcheck/stored_list.h"
#include "outside/spamcore/spamcore.h"
#include "platform/text/address.h"

namespace teaching {

// An entry of the blacklist or the whitelist.
struct ListEntry {
  const char16_t* table;
  text::Address address;  // or a pattern of addresses
  LONG type = 1;          // for the sender in a mail's header
};
constexpr char16_t kBlacklist[] = u"antispam2_blacklist";
constexpr char16_t kWhitelist[] = u"antispam2_whitelist";

// Whether it is there. The decision for it is then taken anew, which counts on servers that share their lists.
bool RenewEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry);
// Also when it is there: for a caller with a transaction of its own. Without a description that column stays null.
void InsertEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry,
                 std::optional<std::u16string_view> description);
// Whichever of his addresses they are compared with.
void RemoveEntriesOfSender(const com::Ptr<_Connection>& configuration, const char16_t* table,
                           const text::Address& address);
// Unless it is there.
void AddEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry, std::u16string_view description = {});

struct KeywordChange {
  std::vector<std::u16string> known;  // the words that were there
  size_t list_size = 0;               // afterwards
};
// Each word that the list lacks becomes a keyword. A list without room for all of them is a failure.
KeywordChange AddKeywords(const com::Ptr<_Connection>& configuration, keywords::Columns list,
                          std::span<const std::u16string> words);

// Gets a line for the log before and after each step.
using Progress = std::function<void(std::u16string_view line)>;
constexpr HRESULT kTokenFileLocked = E_FAIL;
// Adds what the filter has extracted to a token file, which may be missing. The filter is empty afterwards, also after
// a failure.
void AddToTokenFile(Spamcore::CSpamFilter* filter, const std::u16string& path, const Progress& tell);

}  // namespace teaching

/*
 * Replaces SQLite's own NOCASE collation and two-argument like on one database connection. SQLite
 * then calls Collate for comparisons under NOCASE and Like for the LIKE operator. Both are
 * noexcept because no exception may pass through SQLite's C code.
 */
#include "platform/ado/collation.h"

#include <sqlite3.h>

#include "platform/ado/like_pattern.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

int Collate(void*, int size_a, const void* a, int size_b, const void* b) noexcept {
  return CompareUtf8NoCase({static_cast<const char*>(a), size_t(size_a)},
                           {static_cast<const char*>(b), size_t(size_b)});
}

std::u16string TextOf(sqlite3_value* value) {
  // The text is fetched before its length, since fetching may convert the value and so change its
  // size in bytes.
  const unsigned char* text = sqlite3_value_text(value);
  return text::FromUtf8({reinterpret_cast<const char*>(text), size_t(sqlite3_value_bytes(value))});
}

// `text LIKE pattern` calls like(pattern, text). A pattern that is the same for all rows is read once.
void Like(sqlite3_context* context, int, sqlite3_value** arguments) noexcept {
  for (int i = 0; i < 2; ++i) {
    // With no result set, the function returns NULL.
    if (sqlite3_value_type(arguments[i]) == SQLITE_NULL) return;
  }
  std::unique_ptr<LikePattern> read;
  auto* pattern = static_cast<LikePattern*>(sqlite3_get_auxdata(context, 0));
  if (!pattern) {
    read = std::make_unique<LikePattern>(TextOf(arguments[0]));
    pattern = read.get();
  }
  sqlite3_result_int(context, pattern->Matches(TextOf(arguments[1])));
  // SQLite may delete the kept pattern at once, even within this call, so it is handed over only
  // after matching.
  if (read) sqlite3_set_auxdata(context, 0, read.release(), [](void* kept) { delete static_cast<LikePattern*>(kept); });
}

}  // namespace

int CompareUtf8NoCase(std::string_view a, std::string_view b) {
  const size_t shorter = std::min(a.size(), b.size());
  size_t at = 0;
  for (; at < shorter; ++at) {
    const BYTE in_a = text::ToLowerAscii<BYTE>(a[at]), in_b = text::ToLowerAscii<BYTE>(b[at]);
    // The bytes before this one are ASCII and equal but for case, so both rests start at a whole
    // character and can be decoded alone.
    if (in_a >= 0x80 || in_b >= 0x80) break;
    if (in_a != in_b) return in_a - in_b;
  }
  // One text is the start of the other, and the shorter sorts first: "ab" against "ABC" gives -1.
  if (at == shorter) return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
  return text::CompareNoCase(text::FromUtf8(a.substr(at)), text::FromUtf8(b.substr(at)));
}

void AddTextRules(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  if (sqlite3_create_collation(database, "NOCASE", SQLITE_UTF8, nullptr, Collate) != SQLITE_OK ||
      sqlite3_create_function(database, "like", 2, kFlags, nullptr, Like, nullptr, nullptr) != SQLITE_OK) {
    throw std::bad_alloc();
  }
}

}  // namespace ado

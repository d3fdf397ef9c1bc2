/*
 * Reads the records out of a name server's reply from front to back, since names vary in length
 * and a part's beginning is known only when all before it has been read. ReadDnsReply takes one
 * Reader through header, questions and answers, then ReadNegativeSeconds goes on through the
 * authority section. Reader checks each step against the end and throws Broken, which is caught
 * here: up to the answers it costs the whole reply, in the authority section just the negative
 * time.
 */
#include "platform/net/dns_reply.h"

#include <ares.h>
#include <arpa/inet.h>

namespace net {
namespace {

constexpr DnsType kSoa = DnsType(6);

struct Broken {};

// Reads from the front on. What lies beyond the end is broken.
class Reader {
 public:
  explicit Reader(std::string_view reply) : reply_(reply) {}

  std::string_view Take(size_t size) {
    // at_ is never beyond the size, so this can't wrap, as at_ + size might.
    if (size > reply_.size() - at_) throw Broken();
    at_ += size;
    return reply_.substr(at_ - size, size);
  }
  DWORD Number(size_t size) {
    DWORD number = 0;
    // The highest byte comes first: 0x01 0x2C is 1 * 256 + 44 = 300. Without BYTE, a negative char
    // would set all the upper bits.
    for (const char byte : Take(size)) number = number << 8 | BYTE(byte);
    return number;
  }
  // One with its highest bit set counts as 0 (RFC 2181, 8).
  DWORD TimeToLive() { return DWORD(std::max(LONG(Number(4)), 0)); }
  // Names may refer to what stands further in front.
  std::string Name() {
    const auto* const start = reinterpret_cast<const unsigned char*>(reply_.data());
    char* name = nullptr;
    long size = 0;
    if (ares_expand_name(start + at_, start, int(reply_.size()), &name, &size) != ARES_SUCCESS) throw Broken();
    // Takes ownership before the call of Take, which may throw.
    const std::unique_ptr<char, decltype(&ares_free_string)> owner(name, ares_free_string);
    // The size is what the name fills at this place, not the length of its text: a reference takes
    // two bytes, however long the name it leads to.
    Take(size);
    return name;
  }
  size_t position() const { return at_; }

 private:
  const std::string_view reply_;
  size_t at_ = 0;
};

std::string AddressText(int family, std::string_view address) {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(family, address.data(), text, sizeof text);
}

std::vector<std::string> ReadFields(DnsType type, size_t size, Reader* reader) {
  const size_t end = reader->position() + size;
  switch (type) {
    case DnsType::kA:
      return {AddressText(AF_INET, reader->Take(4))};
    case DnsType::kAaaa:
      return {AddressText(AF_INET6, reader->Take(16))};
    case DnsType::kCname:
    case DnsType::kPtr:
      return {reader->Name()};
    case DnsType::kMx: {
      const std::string preference = std::to_string(reader->Number(2));
      return {preference, reader->Name()};
    }
    case DnsType::kTxt: {
      // Each string has a length byte in front, so 3000 letters need at least 12 strings. One that
      // runs past the end of the record is noticed in ReadRecord.
      std::string text;
      while (reader->position() < end) text += reader->Take(reader->Number(1));
      return {text};
    }
    default:
      reader->Take(size);
      return {};
  }
}

DnsRecord ReadHead(Reader* reader) {
  DnsRecord record;
  record.name = reader->Name();
  record.type = DnsType(reader->Number(2));
  reader->Take(2);  // its class
  record.time_to_live = reader->TimeToLive();
  return record;
}

DnsRecord ReadRecord(Reader* reader) {
  DnsRecord record = ReadHead(reader);
  const size_t size = reader->Number(2);
  const size_t end = reader->position() + size;
  record.fields = ReadFields(record.type, size, reader);
  // Also when the fields took less than the record claims; the next record would be read from the
  // wrong place.
  if (reader->position() != end) throw Broken();
  return record;
}

// Of the authority section (RFC 2308, 5). The answer is good without it.
DWORD ReadNegativeSeconds(DWORD records, Reader* reader) try {
  for (DWORD i = 0; i < records; ++i) {
    const DnsRecord record = ReadHead(reader);
    const size_t size = reader->Number(2);
    if (record.type == kSoa) {
      reader->Name();
      reader->Name();
      reader->Take(16);  // the serial number, and three times for secondary servers
      // The last number of the SOA record is a limit of its own: with 3600 for the record and 300
      // here, the result is 300.
      return std::min(record.time_to_live, reader->TimeToLive());
    }
    reader->Take(size);
  }
  return 0;
} catch (const Broken&) {
  return 0;
}

}  // namespace

std::optional<DnsReply> ReadDnsReply(std::string_view reply) try {
  Reader reader(reply);
  reader.Take(4);
  const DWORD questions = reader.Number(2);
  const DWORD answers = reader.Number(2);
  const DWORD authorities = reader.Number(2);
  // The number of additional records, which are not read.
  reader.Take(2);
  for (DWORD i = 0; i < questions; ++i) {
    reader.Name();
    reader.Take(4);
  }
  std::vector<DnsRecord> records;
  for (DWORD i = 0; i < answers; ++i) records.push_back(ReadRecord(&reader));
  return DnsReply{std::move(records), ReadNegativeSeconds(authorities, &reader)};
} catch (const Broken&) {
  return std::nullopt;
}

}  // namespace net

/*
 * Turns volumes of mail into the XML of the traffic reports. Constant lists of cells say which
 * elements a row and the totals have, and in what order; a layout pairs two such lists. The
 * document's constructor writes the column headers from the layout, each row then prints its
 * volumes and adds them to the running totals, and the totals are written last. So the rows must
 * all be begun before FinishWithTotals is called.
 */
#include "reports/traffic/traffic.h"

namespace reports {
namespace {

using enum Cell::Kind;

constexpr size_t kMostAddresses = 65536;

// A label makes a cell a column with a header and a limit of its own. The formatted sizes have
// none, since they repeat a size that already has its column.
constexpr Cell kInSize = {"IN_SIZE", kIn, kSize, u"in_size"};
constexpr Cell kInAmount = {"IN_AMOUNT", kIn, kAmount, u"in_no_of_emails"};
constexpr Cell kInText = {"IN_FORMATTED_SIZE", kIn, kSizeText};
constexpr Cell kOutSize = {"OUT_SIZE", kOut, kSize, u"out_size"};
constexpr Cell kOutAmount = {"OUT_AMOUNT", kOut, kAmount, u"out_no_of_emails"};
constexpr Cell kOutText = {"OUT_FORMATTED_SIZE", kOut, kSizeText};

constexpr Cell kInTotals[] = {
    {"TOT_IN_SIZE", kIn, kSize}, {"TOT_IN_AMOUNT", kIn, kAmount}, {"TOT_FORMATTED_IN_SIZE", kIn, kSizeText}};
constexpr Cell kOutTotals[] = {
    {"TOT_OUT_SIZE", kOut, kSize}, {"TOT_OUT_AMOUNT", kOut, kAmount}, {"TOT_FORMATTED_OUT_SIZE", kOut, kSizeText}};

constexpr Cell kUsageRow[] = {kInSize, kInAmount, kOutSize, kOutAmount, kInText, kOutText};
constexpr Cell kUsageTotals[] = {kInTotals[0], kInTotals[1], kOutTotals[0], kOutTotals[1], kInTotals[2], kOutTotals[2]};
constexpr Cell kConversationRow[] = {kInText, kOutText, kInSize, kInAmount, kOutSize, kOutAmount};
constexpr Cell kConversationTotals[] = {kInTotals[0],  kInTotals[1],  kInTotals[2],
                                        kOutTotals[0], kOutTotals[1], kOutTotals[2]};
template <Direction direction>
constexpr Cell kOneWayRow[] = {{"FORMATTED_SIZE", direction, kSizeText},
                               {"SIZE", direction, kSize, u"str_size"},
                               {"AMOUNT", direction, kAmount, u"no_of_emails"}};

}  // namespace

const Layout kCompositeUsage = {kUsageRow, kUsageTotals};
const Layout kCompositeConversations = {kConversationRow, kConversationTotals};
// Indexed by Direction, so the entry for kIn must come first.
const Layout kOneWay[2] = {{kOneWayRow<kIn>, kInTotals}, {kOneWayRow<kOut>, kOutTotals}};

ListedUsers::ListedUsers(const Services& services) : services_(services) {
  services_.domains.OpenDB();
  services_.config.OpenDB();
}

// With 65535 addresses there is room for one more; with 65536 the answer is true and a warning is
// logged at each call, so callers should stop at the first.
bool IsFull(const CHelper& helper, size_t addresses) {
  if (addresses < kMostAddresses) return false;
  helper.Warning(u"The report holds only the first %u addresses.", kMostAddresses);
  return true;
}

void AnnounceMerge(const CHelper& helper, const char16_t* initializing) {
  helper.Progress(623);
  helper.Info(initializing);
  helper.Info(u"Compositing inbound and outbound data into composite data structure.");
  helper.Progress(624, 10);
}

TrafficDocument::TrafficDocument(const CHelper& helper, const Request& request, const Key& key, const Layout& layout)
    : Document(helper, request.selection, key.root), request_(request), key_(key), layout_(layout) {
  // The key's column comes first, then the labelled cells in the order of the row.
  std::vector<std::u16string> labels = {helper.Label(key.label)};
  for (const Cell& cell : layout.row) {
    if (!cell.label) continue;
    labels.push_back(helper.Label(cell.label));
    // At most one column matches the request's limit. The received size has kLimitOnInSize + 0,
    // the sent amount + 2 * 1 + 1 = + 3.
    if (cell.limit() != request.limit_on) continue;
    const LONGLONG level = request.limit_level;
    Limit(labels.back(), level, cell.kind == kSize ? CHelper::FormatSize(level) : text::Format(u"%I64i", level));
  }
  Headers(labels);
}

// The caller must call End for each row, after adding whatever else belongs in it.
void TrafficDocument::BeginRow(std::u16string_view key, const Volumes& volumes) {
  Begin(key_.row);
  CData(key_.element, key);
  Count(volumes);
}

void TrafficDocument::BeginRow(text::OleDate day, const Volumes& volumes) {
  Begin(key_.row);
  Day(day);
  Count(volumes);
}

std::string TrafficDocument::FinishWithTotals() {
  Begin("TOTALS");
  Write(layout_.totals, totals_);
  End();
  return Finish();
}

void TrafficDocument::Count(const Volumes& volumes) {
  Write(layout_.row, volumes);
  // In a one-way report the other direction stays zero, so adding both does no harm.
  for (const Direction direction : {kIn, kOut}) totals_[direction] += volumes[direction];
}

void TrafficDocument::Write(std::span<const Cell> cells, const Volumes& volumes) {
  for (const Cell& cell : cells) {
    const Volume& volume = volumes[cell.direction];
    const LONGLONG value = cell.kind == kAmount ? volume.count : volume.size;
    if (cell.kind == kSizeText) {
      Text(cell.element, CHelper::FormatSize(value));
    } else if (cell.label) {
      Limited(cell.element, value, request_.Exceeds(cell.limit(), value));
    } else {
      Number(cell.element, value);
    }
  }
}

}  // namespace reports

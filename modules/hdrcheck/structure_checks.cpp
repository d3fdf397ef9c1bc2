// The checks of how a mail is built: what mail programs read differently, nobody can judge for all of them. Good mail
// is not written so.
#include "mime/mimeobj/mail_doubts.h"
#include "modules/hdrcheck/checks.h"

namespace hdrcheck {
namespace {

template <DWORD doubts>
bool HasDoubt(const IJobInfo& job) {
  return job.engine.context().message().MimeMessage<IMailDoubts>()->Doubts() & doubts;
}

constexpr const char16_t* kColumn = u"checkstructure";

constexpr Check kChecks[] = {
    {14, u"Repeated Field", 20014, u"ids_repeatedfield", kColumn, kNothing, kHere, HasDoubt<mime::kRepeatedField>},
    {15, u"Line among Fields", 20014, u"ids_lineamongfields", kColumn, kNothing, kHere,
     HasDoubt<mime::kLineAmongFields>},
    {16, u"Odd Encoding", 20014, u"ids_oddencoding", kColumn, kNothing, kHere, HasDoubt<mime::kOddEncoding>},
    {17, u"Odd Boundary", 20014, u"ids_oddboundary", kColumn, kNothing, kHere,
     HasDoubt<mime::kOddBoundary | mime::kOddDelimiter>},
};

}  // namespace

constinit const std::span<const Check> kStructureChecks = kChecks;

}  // namespace hdrcheck

// The twelve filters whose verdicts the logging database holds.
#pragma once

#include "platform/text/types.h"

namespace reports {

enum ModuleId : LONG {
  kBlwl = 1,
  kHc,
  kKc,
  kBm,
  kDnsbl,
  kSpf,
  kCheckUsers,
  kSurbl,
  kFirstSender,  // its verdicts are neither spam nor processed mail
  kPhishCheck,
  kScorvan,
  kGreylist,
};

struct Module {
  ModuleId id;
  const char* tag;        // in XML
  const char16_t* label;  // its key in the string table
  int category;           // in a digest
};

constexpr Module kModules[] = {
    {kBlwl, "BLWL", u"blwl", 3},
    {kHc, "HC", u"hc", 2},
    {kKc, "KC", u"kc", 2},
    {kBm, "BM", u"bm", 2},
    {kDnsbl, "DNSBL", u"dnsbl", 3},
    {kSpf, "SPF", u"spf", 2},
    {kCheckUsers, "CHECKUSERS", u"checkusers", 3},
    {kSurbl, "SURBL", u"surbl", 3},
    {kFirstSender, "FIRSTSENDER", u"firstsender", 1},
    {kPhishCheck, "PHISHCHECK", u"phishcheck", 3},
    {kScorvan, "SCORVAN", u"scorvan", 3},
    {kGreylist, "GREYLIST", u"greylist", 3},
};

constexpr bool IsModule(LONGLONG id) {
  return id >= kBlwl && id <= kGreylist;
}
constexpr const Module& ModuleOf(LONGLONG id) {
  return kModules[id - 1];
}

}  // namespace reports

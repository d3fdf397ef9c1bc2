// Which links count as hiding where they lead.
#include "modules/hdrcheck/suspicious_url.h"

#include <gtest/gtest.h>

namespace {

TEST(SuspiciousUrl, HidesWhereItLeads) {
  const std::string long_path = "www.example.com/" + std::string(3000, 'a');
  const struct {
    std::string link;
    bool is_suspicious;
  } cases[] = {
      {"www.example.com/a?mail=ann@example.com", false},
      {"192.168.1.1/", false},
      {"http://example.com", false},
      {"example.com:80", false},
      {long_path, false},
      {long_path.substr(0, 2084), false},
      {"3232235777/login", true},
      {"3232235777:80", true},
      {"%33232235777", true},
      {"bank.example@example.com", true},
      {"bank.example%40example.com", true},
      {"HTTP://ann:secret@example.com", true},
      {"", true},
      {"/path", true},
      {"%00www.example.com", true},
  };
  for (const auto& c : cases) EXPECT_EQ(hdrcheck::IsSuspiciousUrl(c.link), c.is_suspicious) << c.link;
}

}  // namespace

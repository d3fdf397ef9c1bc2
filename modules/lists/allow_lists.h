// The allow lists in the configuration database, which their own modules and greylisting read alike.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "modules/lists/address_list.h"

namespace lists {

constexpr ListWording kWhitelisted = {u"[%s] '%s' is whitelisted", u"[%s] Wildcards did not whitelist any entries ..."};

bool IsWhitelistOn(framework::CModuleContext& context);
bool IsAutoAllowOn(framework::CModuleContext& context);  // whether learnt addresses are welcome
bool ReadWhitelistWildcards(framework::CModuleContext& context, const UseEntry& use);  // see ReadRows

// A row of the table ipallow.
struct IPAllowRow {
  explicit IPAllowRow(_Recordset& record);
  std::string entry() const { return ip.find('/') == ip.npos ? ip + "\\" + mask : ip; }  // for ParseIPEntry

  std::string ip;
  std::string mask;
};

bool IsAllowedIP(const framework::CModuleContext& context, const IPList& ranges, const std::string& ip);

}  // namespace lists

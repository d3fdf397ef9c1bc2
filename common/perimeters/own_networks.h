// The computers of own users, and own servers: all that may send mail to anybody.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "platform/smtp/neighbours.h"
#include "platform/system/product_key.h"

inline IPList ReadOwnNetworks() {
  IPList networks;
  for (const std::string& network : smtp::ReadRelayNetworks(sys::ProductKey() + u"\\Smtp")) {
    AddIPEntry(network, &networks);
  }
  return networks;
}

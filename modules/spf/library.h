// The SPF library, and owners for its objects.
#pragma once

#include <netinet/in.h>

#include <memory>

extern "C" {
#include <spf2/spf.h>
#include <spf2/spf_dns_cache.h>
}

namespace spf {

struct Free {
  void operator()(SPF_dns_server_t* top_layer) const { SPF_dns_free(top_layer); }  // and those below it
  void operator()(SPF_server_t* server) const { SPF_server_free(server); }
  void operator()(SPF_request_t* request) const { SPF_request_free(request); }
  void operator()(SPF_response_t* response) const { SPF_response_free(response); }
};

template <class Object>
using Owned = std::unique_ptr<Object, Free>;

template <class Object>
Owned<Object> Own(Object* made) {
  if (!made) throw std::bad_alloc();
  return Owned<Object>(made);
}

}  // namespace spf

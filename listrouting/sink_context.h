// The context behind the functions of listroute.h. Its mail comes from the mail server's own users: it may be packed in
// TNEF, and its addresses may have the old Exchange form.
#pragma once

#include "listrouting/route_context.h"
#include "msgobjects/tnefconv/tnefconv.h"

namespace listroute {

class CLRouteContextSink final : public CLRouteContext {
 public:
  static constexpr Face kFace = {"listroute_sink", u"::LRoute_Init", u"CLRouteContextSink",
                                 u"CLRouteContextSink::initLRouteContextSink", u"CLRouteContextSink::callme"};

  explicit CLRouteContextSink(std::shared_ptr<context::CModuleContext> module);

  void Start();  // without a user lookup it raises a _com_error
  void Start(com::Ptr<IUserLookups> users);

  // The mail in a form that everyone can open: itself, unless it is packed. It stays as it is when unpacking it fails
  // or would cost an attachment.
  com::Ptr<IStream> getMimeFromTnef(IStream* mail);

  // Any number of threads may ask.
  HRESULT findUser(LONG kind, const std::string& name, IUserEntry** user);

 private:
  tnefconv::CTnefconv2 converter_;
  com::Ptr<IUserLookups> users_;
};

}  // namespace listroute

// One mail with the actions that a submission asks for.
#pragma once

#include "common/log/log.h"
#include "outside/scanfw/request.h"
#include "platform/smtp/pickup.h"

namespace scanfw {

class Submission {
 public:
  // The log may be null.
  Submission(IPropertyBag* actions, IStream* message, LogContext* log)
      : request_(actions), message_(message), log_(log) {}

  // Returns the actions that failed, which are bits of QLS_ACTION. The log says why.
  DWORD CarryOut();
  HRESULT result() const { return result_; }  // of the first copy that failed

 private:
  DWORD MakeCopies();
  void TakeMail();

  void Save(const std::string& path) const;
  void MoveToMailboxes() const;
  void Forward(const Request::Forward& forward) const;
  void HandOn(smtp::Envelope envelope, IStream* mail) const;
  void SendReport() const;
  void AppendCsvRecord(const std::string& file) const;
  void DoGlobalActions() const;

  template <class Action>
  HRESULT Try(const std::u16string& what, Action action) const;

  const Request request_;
  const com::Ptr<IStream> message_;
  com::Ptr<IStream> mail_;
  HRESULT result_ = S_OK;
  LogContext* const log_;
};

}  // namespace scanfw

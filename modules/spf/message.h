// One message on its way through the SPF module: from its envelope to the verdict in its properties.
#pragma once

#include "modules/spf/context.h"

namespace spf {

class CSPFMessage {
 public:
  explicit CSPFMessage(CSPFContext& context) : context_(context), log_(context.log()) {}

  HRESULT InitMessage(const VARIANT* channels, DWORD flags, IPropertyBag* bag);
  DWORD ProcessMessage(IPropertyBag* bag);  // bits of ModuleResult; failures are logged
  void UnInitMessage() const { log_.Info("UnInitMessage (0x%X)", this); }

 private:
  std::optional<Query> ReadQuery() const;  // nothing when the message lacks a part of it
  // These are false when the message lacks what they read.
  bool GetSMTPRecips(Query* query) const;
  bool ReadClient(Query* query) const;
  bool ReadSender(Query* query) const;
  void AddHelo(Query* query) const;
  bool ReadText(const char16_t* property, const char* name, std::string* text) const;
  std::optional<std::string> AskRetriever() const;

  bool IsExcluded(Query* query) const;  // after it has its test values
  bool IsSenderExcluded(const std::string& sender) const;
  std::optional<Result> VerdictOf(const std::optional<Result>& result) const;
  void WriteVerdict(Result verdict) const;

  CSPFContext& context_;
  const Log& log_;
  bool is_on_ = true;
  IPropertyBag* bag_ = nullptr;
};

}  // namespace spf

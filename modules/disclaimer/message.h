// One mail on its way out: who sent it, which rules apply, and their disclaimers in its bodies. The mail's objects are
// changed only when every insertion has succeeded; saving them is the engine's work.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "modules/disclaimer/body.h"
#include "modules/disclaimer/context.h"
#include "modules/disclaimer/insertion.h"
#include "modules/disclaimer/sender.h"

namespace disclaimer {

class CMTAMMessage {
 public:
  CMTAMMessage();
  ~CMTAMMessage();

  HRESULT IM(CMTAMContext* context, DWORD flags, IPropertyBag* bag);
  HRESULT PM(VARIANT* channels, IPropertyBag* bag, DWORD* result);
  void UM() const;

 private:
  // The disclaimers of the rules that apply, in their order.
  struct DisclaimerAccumulator {
    std::u16string_view separator = {};  // of line breaks
    std::u16string top = {};
    std::u16string bottom = {};
    EncodingSetting setting = kNoConversion;  // of the last rule

    void Add(Position position, const std::u16string& disclaimer, EncodingSetting encoding);
    bool empty() const { return top.empty() && bottom.empty(); }
  };

  HRESULT TakeMail(IPropertyBag* bag);
  void Refresh(bool is_asked_for) const;
  bool AreAllRecipientsLocal(IPropertyBag* bag) const;
  HRESULT ReadRecipients(IPropertyBag* bag);
  // S_FALSE while a directory is asked; the engine then calls once more.
  HRESULT FindSender(VARIANT* channels, IPropertyBag* bag);

  void CollectBodyParts(const com::Ptr<IMimeEntity>& entity);
  bool IsBody(IMimeEntity& part) const;
  void ApplyRules();
  void ApplyDisclaimerRule(const std::u16string& entity);
  bool IsExcluded(const Rule& rule, const std::u16string& entity) const;
  Body& HtmlBody(size_t index);

  HRESULT InsertDisclaimers();
  template <class Put>
  HRESULT Attempt(std::u16string_view name, Put put) const;
  std::u16string FieldForTags(const char* name) const;

  const Log log_{this};
  CMTAMContext* m_pCx = nullptr;
  com::Ptr<IMimeMessage> mail_;
  com::Ptr<IMimeEntity> root_;
  std::u16string id_ = u"N/A";
  bool is_local_ = false;
  std::optional<Sender> sender_;
  std::vector<text::Address> recipients_;

  com::Ptr<IMimeEntity> text_part_;
  std::vector<com::Ptr<IMimeEntity>> html_parts_;
  bool is_sealed_ = false;         // signed or encrypted
  std::vector<Body> html_bodies_;  // of the first parts, as far as they were needed
  DisclaimerAccumulator text_ = {.separator = kSeparator};
  DisclaimerAccumulator html_;
};

}  // namespace disclaimer

// The engine's side of a message: the envelope, the properties and the stream that the caller gave it, and the way
// through its engine.
#pragma once

#include "mime/mimeobj/mimeobj.h"
#include "mta/message_info.h"

class CMTAContext;

class CIMessage {
 public:
  explicit CIMessage(CMTAContext* context);
  ~CIMessage();
  CIMessage(const CIMessage&) = delete;
  CIMessage& operator=(const CIMessage&) = delete;

  // All of them fail when the property holder could not be made.
  HRESULT setProp(const char16_t* name, VARIANT* value);
  HRESULT getProp(const char16_t* name, VARIANT* value);
  bool SetSender(std::string_view address, DWORD flags);
  bool AddRecipient(std::string_view address, DWORD flags);
  bool ClearRecipientList();
  HRESULT SetIStream(IStream* stream);
  HRESULT PM(DWORD* flags);  // a mail that nobody can read leaves it with a mark

 private:
  struct Address {
    std::u16string address;
    DWORD flags = 0;
  };

  HRESULT Judge(DWORD* flags);
  std::string_view ClearBATVPrefix(std::string_view address);
  void TraceConnection();
  HRESULT LoadMail();
  void FollowDebugLevel();
  bool SettleMessageId();
  HRESULT WriteEnvelope();
  void FillInfo(CIMessageInfo* info);
  HRESULT RunThroughEngine(CIMessageInfo* info, DWORD* flags);
  HRESULT SaveChanges(HRESULT result, DWORD* flags);
  void SaveMessageId(DWORD* flags);
  void Classify(HRESULT result, CIMessageInfo* info);
  void UnloadMail(HRESULT result);

  CMTAContext* const context_;
  com::Ptr<IPropertyBag> bag_;
  com::Ptr<IStream> stream_;
  com::Ptr<IStream> working_copy_;  // of the stream, while it is loaded
  com::Ptr<IMimeMessage> mime_message_;
  Address sender_;
  std::vector<Address> recipients_;
  std::u16string message_id_;
};

// One scan: a mail goes with its properties through the message engine, and the verdict comes back in the callers'
// terms.
#pragma once

#include <optional>

#include "mta/mta.h"
#include "scanhost/scan_engine.h"

class MailScan {
 public:
  // The streams are the caller's.
  MailScan(CScanEngine* engine, IStream* properties, IStream* mail);
  ~MailScan();
  MailScan(const MailScan&) = delete;
  MailScan& operator=(const MailScan&) = delete;

  // The processor time that a mail may take, whatever its size. It has more for each megabyte.
  static inline std::chrono::milliseconds time_for_any{1000};

  // `flags` become bits of ScanFlag once the message engine has had the mail, also when it failed.
  HRESULT ScanInternal(DWORD source_id, DWORD* flags);

 private:
  // What ends a scan before the message engine gets the mail.
  struct Refusal {
    HRESULT result;
  };
  template <class... T>
  [[noreturn]] void Refuse(HRESULT result, std::u16string_view format, const T&... values) const {
    log_.Error(format, values...);
    throw Refusal{result};
  }

  // The steps, in their order.
  void PrepareMessage(DWORD source_id);
  void LoadProperties();
  void AllowTime() const;
  void CopyProperties();
  void SetSender();
  void AddRecipients();
  void ConvertFromTnef();
  void AttachMail(IStream* mail);
  HRESULT ProcessMail(DWORD* engine_flags);
  bool CopyDeeds();  // false when there are none
  HRESULT SaveVerdict(DWORD engine_flags);
  HRESULT PersistMessageToSource() const;
  HRESULT SaveProperties() const;

  void CopyProperty(const struct CopiedProperty& property);
  std::string ReadAddresses(const char16_t* name, std::u16string_view name_in_log) const;
  void RaiseAgainUnlessTrapped() const;

  const com::Ptr<CScanEngine> engine_;
  const OperationLog log_;
  const DWORD start_;
  const com::Ptr<IStream> properties_;
  const com::Ptr<IStream> mail_;
  const ULONGLONG size_;         // of the mail, in bytes
  com::Ptr<IStream> converted_;  // of a mail that came in Outlook's own format
  com::Ptr<IPropertyBag> bag_;
  std::optional<MTA_INTERFACE::CMessage> message_;
};

// The objects that an engine lends to its modules and actions, in one array of VARIANTs. What can't be made is logged
// and stays VT_EMPTY.
#pragma once

#include <string>

#include "mta/imta_context.h"
#include "mta/module.h"
#include "platform/com/variant.h"

class EngineChannels {
 public:
  explicit EngineChannels(CIMTAContext* context);
  ~EngineChannels();
  EngineChannels(const EngineChannels&) = delete;
  EngineChannels& operator=(const EngineChannels&) = delete;

  // Before the first module's context is initialised, and after the last one's is gone.
  void InitChannelsPreIC(const std::string& module_folder, std::u16string_view engine_path);
  void UnInitChannelsPostUC();

  VARIANT* data() { return channels_; }     // what modules get; it never moves
  DWORD handle() const { return handle_; }  // the same as a handle's id
  VARIANT* data_for_trials() { return trial_channels_; }
  DWORD handle_for_trials() const { return trial_handle_; }
  DWORD mime_context() const { return channels_[QLCHAN_ORVELMIME_CONTEXT].ulVal; }

  // The object in a channel; empty when there is none, or none with this interface.
  template <class Interface>
  com::Ptr<Interface> Get(EngineChannel channel) const {
    return com::Variant(channels_[channel]).Object<Interface>();
  }

 private:
  void Add(EngineChannel channel, com::Variant value);

  // One function a channel.
  void AddConfigDatabase();
  void AddMimeContext();
  void AddUserDatabase();
  std::u16string UserConnection(std::u16string_view user_mode);
  void AddDataLog();
  void AddLocalDomains();
  void AddPickupSubmitter();
  void AddMiddleMan();
  void AddTrialChannels();
  template <class Body>
  void Close(EngineChannel channel, std::u16string_view what, Body close);

  CIMTAContext* const context_;
  const OperationLog log_;
  std::string module_folder_;
  VARIANT channels_[kEngineChannelCount] = {};
  VARIANT trial_channels_[kEngineChannelCount] = {};  // the same, but for what stores and sends
  const DWORD handle_, trial_handle_;
};

/*
 * Fills an engine's array of VARIANTs with the databases, logs and senders that its modules share,
 * and closes them at the end. A step that can't make or open its object logs this and leaves the
 * slot empty, so the remaining steps still run. The order matters: the local domains are read
 * through the configuration connection, and the array for trials is copied from the finished one.
 * Closing goes the other way, first the objects themselves and then both arrays, because the
 * closing calls still fetch their objects from the slots.
 */
#include "mta/channels.h"

#include "common/context/module_settings.h"
#include "datalog/datalog.h"
#include "mime/mimeobj/mimeobj.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/hidden_password.h"
#include "mta/module_context.h"
#include "mta/trial_objects.h"
#include "outside/linkspec/linkspec.h"
#include "outside/scanfw/middleman.h"
#include "outside/scanfw/pickup.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/handles.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace {

// IDispatch derives from IUnknown, so the pointer stored is the same and just the type tag has to
// change from VT_UNKNOWN.
com::Variant Dispatch(IDispatch* object) {
  com::Variant value(static_cast<IUnknown*>(object));
  value.vt = VT_DISPATCH;
  return value;
}

// The cast makes every interface take the same constructor. Whoever reads the channel asks for the
// interface it needs through Get.
template <class Interface>
com::Variant Unknown(const com::Ptr<Interface>& object) {
  return com::Variant(static_cast<IUnknown*>(object.get()));
}

// The submitter and the middleman take their settings from a bag with a single value, the text of
// MCXPROP_BASEREGKEY, each under a property name of its own.
com::Ptr<IPropertyBag> BagWithProductKey(const char16_t* name) {
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  WriteProperty(bag.get(), name, com::Variant(ModuleContext().Text(MCXPROP_BASEREGKEY)));
  return bag;
}

}  // namespace

// The handles are made from the addresses of the arrays, which are declared before them and so are
// already zeroed, that is VT_EMPTY. This is also why the object can't be copied.
EngineChannels::EngineChannels(CIMTAContext* context)
    : context_(context),
      log_(context, this, u"CMTAEngine::InitChannelsPreIC"),
      handle_(com::PutHandle(channels_)),
      trial_handle_(com::PutHandle(trial_channels_)) {}

// Closes the channels while the handles still exist. After an earlier UnInitChannelsPostUC that
// call returns at once.
EngineChannels::~EngineChannels() {
  UnInitChannelsPostUC();
  com::RemoveHandle(handle_);
  com::RemoveHandle(trial_handle_);
}

// The folder is stored first because the steps for the databases and the data log build their
// paths from it.
void EngineChannels::InitChannelsPreIC(const std::string& module_folder, std::u16string_view engine_path) {
  module_folder_ = module_folder;
  log_.Trace(u"Begin insert channels.");
  AddConfigDatabase();
  AddMimeContext();
  Add(QLCHAN_ENGINE_PATH, com::Variant(engine_path));
  // This channel is also the mark that the array is in use: UnInitChannelsPostUC does nothing
  // while it is empty.
  Add(QLCHAN_ENGINE_ID, com::Variant(context_->GetEngineId()));
  AddUserDatabase();
  AddDataLog();
  AddLocalDomains();
  AddPickupSubmitter();
  AddMiddleMan();
  AddTrialChannels();
  log_.Trace(u"End insert channels.");
}

// Swapping hands the new value over without copying it. What the slot held before ends up in
// `value` and goes away with it.
void EngineChannels::Add(EngineChannel channel, com::Variant value) {
  std::swap(static_cast<VARIANT&>(value), channels_[channel]);
  log_.Trace(u"Adding channel[%li]...ok", channel);
}

void EngineChannels::AddConfigDatabase() {
  const std::string file = sys::JoinPath(module_folder_, sys::kConfigDatabase);
  try {
    const com::Ptr<_Connection> connection = ado::OpenFile(file);
    // The connection stays open as long as the channels do; AddLocalDomains runs its query on it.
    Add(QLCHAN_CONFIGDB_CONN, Dispatch(connection.get()));
  } catch (const _com_error& error) {
    log_.Error(u"_com_error exception raised attempting to open connection");
    MTA_HLPS::CoLogError(error);
    log_.Error(u"Failed to open connection to configuration database [%S],HRESULT[0x%X].", file, E_FAIL);
  }
}

// This channel holds a number and not an object, and mime_context() reads it straight from the
// slot. After a failed InitW the slot is still zeroed, so that gives 0.
void EngineChannels::AddMimeContext() {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, ModuleContext().Text(MCXPROP_CONFIGREGKEY));
  const std::u16string folder = config.Text(u"temppath").value_or(text::FromUtf8(sys::TempFolder()));
  sys::MakeFolder(text::ToUtf8(folder));  // it may be there
  DWORD context = 0;
  if (const HRESULT result = InitW(folder.c_str(), &context); FAILED(result)) {
    return log_.Error(u"Init on ORVELMIME FAILED, HRESULT[0x%X]", result);
  }
  log_.Trace(u"ORVEL MIME Context...[0x%X]", context);
  Add(QLCHAN_ORVELMIME_CONTEXT, com::Variant(context));
}

// The user mode decides which kind of database is made and how its connection text is found. The
// object goes into its channel once Open has succeeded, so modules don't get one that isn't open.
void EngineChannels::AddUserDatabase() {
  const std::u16string user_mode = ModuleContext().Text(MCXPROP_USERMODE);
  com::Ptr<IORVELDB> database;
  const HRESULT result = ORVELULGetObject(user_mode.c_str(), IORVELDB::kId, database.OutVoid());
  if (FAILED(result)) {
    return log_.Error(u"ORVELULGetObject() FAILED,g_class_2.m_susermode[%s],HRESULT[%lu].", user_mode, result);
  }
  const std::u16string connection = UserConnection(user_mode);
  if (const HRESULT opened = database->Open(0, connection.c_str()); FAILED(opened)) {
    log_.Error(u"_com_error exception raised attempting to open IORVELDB connection,_bsORVELUDBParams[%s]",
               HidePassword(connection));
    // Open returns its failure instead of raising it, so an error object is made here just to be
    // logged.
    MTA_HLPS::CoLogError(_com_error(opened));
    log_.Error(u"FAILED to open IORVELDB connection to user database,HRESULT[%lu].", E_FAIL);
    log_.Error(u"FAILED to obtain IORVELUserLocator interface pointer from ORVELUserDB CoClass instance,HRESULT[%lu].",
               E_FAIL);
    return;
  }
  Add(QLCHAN_USERS_UL, Unknown(database));
}

// AD needs no lookup. When the lookup fails, ADO falls back to the database in the module folder:
// for /opt/mta that is DBPATH=/opt/mta/userlist.mdb;PRODUCTDIR=/opt/mta. Another mode goes on with
// an empty text and leaves it to Open to accept or refuse that.
std::u16string EngineChannels::UserConnection(std::u16string_view user_mode) {
  if (user_mode == u"AD") return u"directoryserver=ad";
  const std::u16string folder = text::FromUtf8(module_folder_);
  char16_t buffer[4096] = {};
  std::u16string connection;
  if (ULGetConStr(folder.c_str(), buffer, std::size(buffer))) {
    connection = buffer;
  } else {
    log_.Error(u"ULGetConStr FAILED.");
    if (user_mode == u"ADO") connection = u"DBPATH=" + folder + u"/userlist.mdb;PRODUCTDIR=" + folder;
  }
  log_.Trace(u"linkspec[%s]", HidePassword(connection));
  return connection;
}

void EngineChannels::AddDataLog() {
  HRESULT result = S_OK;
  const auto log = com::Create<IDatalogLog>(CLSID_DatalogLog, &result);
  if (!log) return log_.Error(u"CreateInstance on DatalogLog FAILED, HRESULT[0x%X]", result);
  const std::string settings = sys::JoinPath(module_folder_, sys::kRegistryKeyFile);
  result = log->Initialize(com::Bstr(text::FromUtf8(settings)).get(), 1);
  if (FAILED(result)) return log_.Error(u"Initialize on DatalogLog FAILED, HRESULT[0x%X]", result);
  // Reached after both creation and Initialize have succeeded; on a failure the local pointer
  // gives the object up.
  Add(QLCHAN_DATALOG_LOG, Unknown(log));
}

void EngineChannels::AddLocalDomains() {
  const auto connection = Get<_Connection>(QLCHAN_CONFIGDB_CONN);
  if (!connection) {
    return log_.Error(u"Database connection is unavailable,Cannot get list of local domains from database.");
  }
  try {
    const com::Ptr<_Recordset> domains = ado::NewRecordset();
    domains->Open(u"SELECT * FROM DOMAIN_LIST ;", connection);
    // The channel holds the open recordset itself, not a list made from it.
    Add(QLCHAN_DOMAINS_LOCALDOMAINS, Dispatch(domains.get()));
  } catch (const _com_error& error) {
    log_.Error(u"Exception of type _com_error raised opening Recordset");
    MTA_HLPS::CoLogError(error);
  }
}

void EngineChannels::AddPickupSubmitter() {
  HRESULT result = S_OK;
  const auto submitter = com::Create<IPickupSubmitter>(CLSID_PickupSubmitter, &result);
  if (!submitter) return log_.Error(u"CreateInstance on PickupSubmitter FAILED, HRESULT[0x%X]", result);
  result = submitter->Init(BagWithProductKey(PSM_PROP_CONFIG_REG_ROOT).get());
  if (FAILED(result)) return log_.Error(u"Init on PickupSubmitter FAILED, HRESULT[0x%X]", result);
  Add(QLCHAN_PICKUP_SUBMITTER, Unknown(submitter));
}

void EngineChannels::AddMiddleMan() {
  HRESULT result = S_OK;
  const auto middleman = com::Create<IMiddleManTx>(CLSID_MiddleManTx, &result);
  if (!middleman) return log_.Error(u"CreateInstance on MiddleManTx FAILED, HRESULT[0x%X]", result);
  result = middleman->Init(BagWithProductKey(MIDDLEMAN_PROP_CONFIG_REG_ROOT).get());
  if (FAILED(result)) return log_.Error(u"Init on MiddleManTx FAILED, HRESULT[0x%X]", result);
  Add(QLCHAN_MIDDLEMAN_TX, Unknown(middleman));
}

void EngineChannels::AddTrialChannels() {
  // VariantCopy takes a reference of its own to an object, so each array can be cleared by itself.
  for (size_t i = 0; i < kEngineChannelCount; ++i) VariantCopy(&trial_channels_[i], &channels_[i]);
  const auto replace = [this](EngineChannel channel, com::Variant value) {
    if (channels_[channel].vt != VT_EMPTY) std::swap(static_cast<VARIANT&>(value), trial_channels_[channel]);
  };
  replace(QLCHAN_DATALOG_LOG, Unknown(com::Make<TrialDataLog>()));
  replace(QLCHAN_PICKUP_SUBMITTER, Unknown(com::Make<TrialSubmitter>(Get<IPickupSubmitter>(QLCHAN_PICKUP_SUBMITTER))));
  replace(QLCHAN_MIDDLEMAN_TX, Unknown(com::Make<TrialMiddleMan>()));
}

// An empty channel is logged and `close` isn't called, which is why the bodies use the result of
// Get without checking it. A failure is logged too, and the next channel still gets its turn.
template <class Body>
void EngineChannels::Close(EngineChannel channel, std::u16string_view what, Body close) {
  const OperationLog log(context_, this, u"CMTAEngine::UnInitChannelsPostUC");
  if (channels_[channel].vt == VT_EMPTY) {
    log.Error(u"Channel[%lu] found empty.", channel);
  } else if (FAILED(com::Guard(close))) {
    log.Error(u"Channel[%lu],Failed to %s.", channel, what);
  }
}

void EngineChannels::UnInitChannelsPostUC() {
  if (channels_[QLCHAN_ENGINE_ID].vt == VT_EMPTY) return;  // there are none
  // Tested here first, so a missing configuration database isn't logged a second time as an empty
  // channel.
  if (const auto connection = Get<_Connection>(QLCHAN_CONFIGDB_CONN)) {
    Close(QLCHAN_CONFIGDB_CONN, u"close connection to configuration database",
          [&] { return connection->Close(), S_OK; });
  }
  Close(QLCHAN_USERS_UL, u"close connection to user database", [&] { return Get<IORVELDB>(QLCHAN_USERS_UL)->Close(); });
  Close(QLCHAN_ORVELMIME_CONTEXT, u"uninitialize ORVEL MIME", [&] { return Uninit(mime_context()); });
  Close(QLCHAN_PICKUP_SUBMITTER, u"uninitialize PickupSubmitter", [&] {
    com::Ptr<IPropertyBag> bag;
    com::Check(CreatePropertyHolder(bag.Out()));
    return Get<IPickupSubmitter>(QLCHAN_PICKUP_SUBMITTER)->UnInit(bag.get());
  });
  Close(QLCHAN_MIDDLEMAN_TX, u"uninitialize MiddleManTx",
        [&] { return Get<IMiddleManTx>(QLCHAN_MIDDLEMAN_TX)->UnInit(); });
  // Has to come after the closing calls, which read these slots. It releases the channels that
  // have no closing call, such as the data log, and empties the engine's id, so a second call
  // finds nothing to do.
  for (VARIANT& channel : channels_) VariantClear(&channel);
  for (VARIANT& channel : trial_channels_) VariantClear(&channel);
}

/*
 * Opens the configuration database for one engine, checks that the disclaimers table has the
 * columns it needs, and loads the rules. IC has to come first, since it alone sets the connection
 * that RefreshContext reads through; UC gives up both rules and connection. The out-of-date mark
 * starts as true and falls only after a load has succeeded.
 */
#include "modules/disclaimer/context.h"

#include "mta/module.h"
#include "outside/scanfw/product_info.h"
#include "platform/com/activation.h"

namespace disclaimer {
namespace {

constexpr char16_t kTable[] = u"disclaimers";
constexpr const char16_t* kRequiredColumns[] = {u"id", u"object_id", u"text_disclaimer", u"html_disclaimer",
                                                u"disclaimer_pos"};

}  // namespace

CMTAMContext::CMTAMContext() {
  log_.Info(u"CMTAMContext::CMTAMContext");
}

CMTAMContext::~CMTAMContext() {
  log_.Info(u"CMTAMContext::~CMTAMContext");
}

// A database that is only locked just now does not cost the engine this module: the first message asks again.
HRESULT CMTAMContext::IC(VARIANT* channels) {
  if (FAILED(ReadCompanyId())) return E_FAIL;
  connection_ = com::Variant(channels[QLCHAN_CONFIGDB_CONN]).Object<_Connection>();
  if (!connection_) return log_.Fail(u"CMTAMContext::IC,Invalid QLCHAN_CONFIGDB_CONN Channel,return[E_FAIL]");
  try {
    if (FAILED(CheckDB())) return log_.Fail(u"CMTAMContext::IC,FAILED[CheckDB],return[E_FAIL]");
    rules_.emplace(connection_, log_);
    is_out_of_date_ = false;
  } catch (const _com_error& error) {
    log_.ComError(text::Format(u"CMTAMContext::IC,FAILED to open 'disclaimers' table,HRESULT[0x%X]", error.Error()),
                  error);
    LogProviderError(error);
    // Only E_FAIL is taken for a lock. IC then returns S_OK with rules_ empty and the context
    // still out of date, whereas any other code ends the start.
    if (error.Error() != E_FAIL) return log_.Fail(u"CMTAMContext::IC,return[E_FAIL]");
  }
  log_.Info(u"CMTAMContext::IC,return[S_OK]");
  return S_OK;
}

// The id goes nowhere but into the log, yet a failure to read it makes IC return E_FAIL before the
// database is touched.
HRESULT CMTAMContext::ReadCompanyId() const {
  HRESULT result = S_OK;
  const auto product = com::Create<IProductInfo>(CLSID_REGDB, &result);
  if (!product) {
    return log_.Fail(u"CMTAMContext::IC,CreateInstance on regrdb FAILED,HRESULT[0x%X],return[E_FAIL]", result);
  }
  result = product->Initialize(kProductInfoMode, (kRegRootSetting + BaseKey()).c_str());
  if (FAILED(result)) return log_.Fail(u"CMTAMContext::IC,Open on regrdb FAILED,HRESULT[0x%X],return[E_FAIL]", result);
  try {
    com::Ptr<IProductRule> company;
    com::Check(product.As<IProductRules>()->GetRule(kCompanyRule, company.Out()));
    if (!company) return log_.Fail(u"CMTAMContext::IC,Read on regrdb FAILED,return[E_FAIL]");
    com::Variant id;
    com::Check(company->GetValue(u"COMPANYID", &id));
    log_.Info(u"CMTAMContext::IC,company id[%s]", id.Text());
    return S_OK;
  } catch (const _com_error& error) {
    log_.ComError(u"CMTAMContext::IC,Exception reaqding from regrdb, return[E_FAIL]", error);
    return E_FAIL;
  }
}

// A failure of the database itself is raised.
HRESULT CMTAMContext::CheckDB() const {
  if (connection_->OpenSchema(ado::Schema::kTables, kTable)->Eof()) {
    return Log().Fail(u"Failed to find table[%s].", kTable);
  }
  const com::Ptr<_Recordset> columns = connection_->OpenSchema(ado::Schema::kColumns, kTable);
  for (const char16_t* column : kRequiredColumns) {
    // One recordset serves for all columns: each filter replaces the one before and moves to the
    // first match, so Eof means that the column is missing.
    columns->Filter(text::Format(u"COLUMN_NAME = '%s'", column));
    if (columns->Eof()) return Log().Fail(u"Failed to find field[%s] in table[%s].", column, kTable);
  }
  return S_OK;
}

HRESULT CMTAMContext::RefreshContext() {
  log_.Info(u"CMTAMContext::RefreshContext");
  // Set before the read, so that the failing way out leaves it standing.
  is_out_of_date_ = true;
  try {
    // The new rules are complete before they are assigned; an exception while they are read leaves
    // the old ones untouched.
    rules_ = Rules(connection_, log_);
  } catch (const _com_error& error) {
    log_.ComError(u"CMTAMContext::RefreshContext,Failed to refresh context,_com_error exception requerying Recordset",
                  error);
    return log_.Fail(u"CMTAMContext::RefreshContext,return[E_FAIL]");
  }
  is_out_of_date_ = false;
  log_.Info(u"CMTAMContext::RefreshContext,return[S_OK]");
  return S_OK;
}

void CMTAMContext::UC() {
  log_.Info(u"CMTAMContext::UC");
  // The rules were made from the connection, so they go first.
  rules_.reset();
  connection_.Reset();
  log_.Info(u"CMTAMContext::UC,return[S_OK]");
}

}  // namespace disclaimer

// The three chains, job by job.
#include "jobs/jobslib/archive_checks.h"
#include "jobs/jobslib/archive_job.h"
#include "jobs/jobslib/jobslib.h"
#include "jobs/jobslib/list_jobs.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/small_jobs.h"
#include "jobs/jobslib/token_jobs.h"
#include "jobs/jobslib/transfer_jobs.h"
#include "jobs/jobslib/updates_file.h"

namespace jobs {
namespace {

// The fold over the comma operator adds the jobs strictly in argument order, which is the order
// they run in. The `new` expressions at a call may be evaluated in any order, so the "created"
// lines in the log need not follow the chain. Each raw pointer passes into the manager's ownership
// here.
template <class... Jobs>
CJobManager* NewManager(Jobs*... chain) {
  auto manager = std::make_unique<CJobManager>();
  // Without a parameters object, Start refuses to run.
  manager->SetParameters(std::make_unique<CJobParameters>());
  (manager->Add(std::unique_ptr<CAbstractJob>(chain)), ...);
  return manager.release();
}

}  // namespace

// clang-format off
CJobManager* UploadJobMgrFactory() {
  const Trace trace("UploadJobMgrFactory");
  return NewManager(
      new CSlaveModeCheck("slave_check"),
      new CCleanWorkingDirJob("clean_workdir"),
      new CListExportJob("blacklist_export", kBlacklist),
      new CListExportJob("whitelist_export", kWhitelist),
      new CListExportJob("autowl_export", kAutoallow),
      new CBSPExportJob("bsp_export"),
      new CArchiveJob("archive_compress", CArchiveJob::kCompress, CArchiveJob::kSlave),
      new CTransferJob("up_trx", BG_JOB_TYPE_UPLOAD),
      new CClearJobGuidInDbJob("clear_guid"));
}

// The last two jobs run only when all the imports have returned true, since a false ends the
// chain. clear_guid comes before the unpacking, so a failure there or in an import does not keep
// it from running.
CJobManager* DownloadJobMgrFactory() {
  const Trace trace("DownloadJobMgrFactory");
  return NewManager(
      new CSlaveModeCheck("slave_check"),
      new CProcessXMLFileJob("xml_proc"),
      new CCleanWorkingDirJob("clean_workdir"),
      new CTransferJob("down_trx", BG_JOB_TYPE_DOWNLOAD),
      new CClearJobGuidInDbJob("clear_guid"),
      new CArchiveJob("archive_uncompress", CArchiveJob::kUncompress, CArchiveJob::kSlave),
      new CListImportJob("blacklist_import", kBlacklist),
      new CListImportJob("whitelist_import", kWhitelist),
      new CListImportJob("autowl_import", kAutoallow),
      new CBSPImportJob("bsp_import"),
      new CWriteJobIdInDbJob("save_jobid"),
      new CWriteTimeStampInDbJob("time_stamp"));
}

// One archive class serves at both ends, told apart by its arguments: it unpacks before the merges
// and packs after them.
CJobManager* MergeJobMgrFactory() {
  const Trace trace("MergeJobMgrFactory");
  return NewManager(
      new CMasterModeCheck("master_check"),
      new CCheckArchivesJob("check_archives"),
      new CFilterArchivesJob("filter_archives"),
      new CArchiveJob("archive_uncompress", CArchiveJob::kUncompress, CArchiveJob::kMaster),
      new CListMergeJob("wlmerge", kWhitelist),
      new CListMergeJob("awlmerge", kAutoallow),
      new CListMergeJob("blmerge", kBlacklist),
      new CBSPMergeJob("bspmerge"),
      new CArchiveJob("archive_compress", CArchiveJob::kCompress, CArchiveJob::kMaster),
      new CDeleteOldArchiveJob("delete_oldarchive"),  // only now, for whatever came before may be interrupted
      new CGenerateXMLFileJob("xmlupdatesfile"));
}
// clang-format on

CJobManager* SuspendedJobMgrFactory() {
  const Trace trace("SuspendedJobMgrFactory");
  // There is no chain here, so callers must expect null. JobManagerDestruction accepts it, as
  // deleting null does nothing.
  return nullptr;
}

CSvcParameters* SvcParametersFactory() {
  const Trace trace("SvcParametersFactory");
  return new CSvcParameters;
}

// Blocks while a chain is running, because the manager's destructor stops it and waits for its
// thread.
void JobManagerDestruction(CJobManager* manager) {
  const Trace trace("JobManagerDestruction");
  delete manager;
}

// Takes back what SvcParametersFactory gave out; the caller must not use the pointer afterwards.
void SvcParametersDestruction(CSvcParameters* parameters) {
  const Trace trace("SvcParametersDestruction");
  delete parameters;
}

}  // namespace jobs

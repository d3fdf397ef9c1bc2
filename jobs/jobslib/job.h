// A job is one step of a chain.
#pragma once

#include <memory>
#include <string>

#include "jobs/jobslib/job_parameters.h"

namespace jobs {

class PLATFORM_API CAbstractJob {
 public:
  virtual ~CAbstractJob();
  CAbstractJob(const CAbstractJob&) = delete;
  CAbstractJob& operator=(const CAbstractJob&) = delete;

  // False ends the chain, and the log tells why. No exception leaves it.
  bool Execute(CJobParameters* parameters);

  const std::string& GetName() const { return name_; }
  CAbstractJob* GetNext() const { return next_.get(); }
  void SetNext(std::unique_ptr<CAbstractJob> next);  // null changes nothing

 protected:
  // `kind` is what the log calls the job's class.
  CAbstractJob(std::string kind, std::string name);

  const std::string& kind() const { return kind_; }

 private:
  virtual bool Run(CJobParameters& parameters) = 0;

  const std::string kind_;
  const std::string name_;
  std::unique_ptr<CAbstractJob> next_;
};

}  // namespace jobs

// Files from an FTP server: the preferred one, and no other. The session ends with the link.
#include "update/updfetch/source.h"

namespace updfetch {
namespace {

// Holds references to context, configuration and link, so these must outlive it. Connect has to
// come first, because it checks that there is a server at all.
class FtpSource final : public Source {
 public:
  FtpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link)
      : context_(context), config_(config), link_(link) {}

  void Connect() override;
  void FetchVersionFile(const net::Client::Take& take) override;
  void FetchFile(const net::Client::Take& take) override { Fetch(config_.file_name, false, take); }

 private:
  // Valid only with a non-empty server list, which RequireServer makes sure of in Connect.
  const ServerEntry& server() const { return config_.servers[config_.preferred_server]; }
  net::Request NewRequest(const std::string& path) const;
  void Fetch(const std::string& name, bool as_text, const net::Client::Take& take);

  const DownloadStateContext& context_;
  const DownloadConfig& config_;
  Link& link_;
};

void FtpSource::Connect() {
  try {
    link_.RequireServer(config_);
    // A request for the empty path without a body serves to try the login; data that still arrives
    // is accepted and dropped.
    net::Request login = NewRequest("");
    login.method = net::Request::kHead;
    const net::Response response = link_.Send(server(), login, [](std::string_view) { return true; });
    if (response.succeeded()) return;
    link_.LogFailure(response);
    throw Failure{ConnectionError, E_FAIL};
  } catch (const Failure&) {
    // Adds a line to the log and passes the failure on unchanged, whether it came from the missing
    // server, the link or the refused login.
    context_.Error(u"Failed conecting to FTP");
    throw;
  }
}

void FtpSource::FetchVersionFile(const net::Client::Take& take) {
  // Without a dot there is no ending to replace, so this fails before anything is sent.
  if (config_.file_name.find('.') == std::string::npos) throw Failure{ConnectionError};
  Fetch(VersionFileName(config_.file_name), true, take);
}

// A path without "/" in front begins where the login leads.
net::Request FtpSource::NewRequest(const std::string& path) const {
  // Without a user name no login is offered. Mode 0 asks for active transfers, other values for
  // passive ones.
  return {.url = OriginOf(server(), "ftp") + "/" + net::EscapePath(path),
          .login = {server().user.empty() ? net::kNoScheme : net::kBasic, server().user, server().password},
          .ftp = {.active = config_.ftp_mode == 0, .tunnel = true}};
}

void FtpSource::Fetch(const std::string& name, bool as_text, const net::Client::Take& take) {
  // With the remote path "pub", "spam.zip" becomes "pub/spam.zip"; with an empty one the name
  // stands alone.
  net::Request request = NewRequest(config_.remote_path.empty() ? name : sys::JoinPath(config_.remote_path, name));
  // The version file is fetched as text, but an archive must come in binary, since converted line
  // ends would damage it.
  request.ftp.as_text = as_text;
  const net::Response response = link_.Send(server(), request, take);
  if (!response.succeeded()) link_.Fail(response);
}

}  // namespace

std::unique_ptr<Source> NewFtpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link) {
  return std::make_unique<FtpSource>(context, config, link);
}

}  // namespace updfetch

// Files from a web server. A file is asked for by a form that tells who asks; it goes to the file's own address, so
// that a server of plain files will do.
#include "platform/text/convert.h"
#include "platform/text/escape.h"
#include "platform/text/format.h"
#include "update/updfetch/source.h"

namespace updfetch {
namespace {

using net::Request;
using net::Response;

std::string FormValue(const std::string& value) {
  constexpr std::string_view kSpecial = "%&+=#;";
  const auto is_plain = [&](BYTE c) { return c > ' ' && c < 0x7F && kSpecial.find(c) == kSpecial.npos; };
  return text::PercentEncodedUnless(text::ToAnsi(text::FromUtf8(value)), is_plain);
}

// The number by which the log knows a failure of the network.
DWORD ErrorNumberOf(const Response& response) {
  switch (response.outcome) {
    case Response::kTimedOut:
      return 12002;
    case Response::kBadAddress:
      return 12005;
    case Response::kUnknownHost:
      return 12007;
    case Response::kNoConnection:
      return 12029;
    default:
      return 12030;
  }
}

bool IsUnreachable(const Response& response) {
  return response.outcome == Response::kBadAddress || response.outcome == Response::kUnknownHost ||
         response.outcome == Response::kNoConnection;
}

class HttpSource final : public Source {
 public:
  HttpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link)
      : context_(context), config_(config), link_(link) {}

  void Connect() override;
  void FetchVersionFile(const net::Client::Take& take) override;
  void FetchFile(const net::Client::Take& take) override;

 private:
  void FindServer();
  bool Probe();
  void Fetch(const std::string& name, const char* types, const net::Client::Take& take);
  Request NewRequest(const std::string& name, const char* types) const;
  std::string Form(const std::string& name) const;
  Response Send(const Request& request, const net::Client::Take& take);

  const DownloadStateContext& context_;
  const DownloadConfig& config_;
  Link& link_;
  const ServerEntry* server_ = nullptr;
};

void HttpSource::Connect() {
  context_.Info(u"ConnectHttp()");
  try {
    link_.RequireServer(config_);
    FindServer();
  } catch (const Failure&) {
    context_.Error(u"Failed conecting to HTTP");
    throw;
  }
}

// When none can be reached, the last one stays, and the next request tells the failure.
void HttpSource::FindServer() {
  const size_t count = config_.servers.size();
  for (size_t i = 0; i < count; ++i) {
    server_ = &config_.servers[(config_.preferred_server + i) % count];
    if (Probe()) return;
  }
}

// False for a server that cannot be reached.
bool HttpSource::Probe() {
  context_.Info(u"Opening an HTTP session to %S...", server_->server);
  context_.Info(u"[1] remote file: %S/", config_.remote_path);
  bool is_reading = false;
  const Response response = Send(NewRequest("", "text/*"), [&](std::string_view piece) {
    if (!std::exchange(is_reading, true)) context_.Info(u"Reading response");
    context_.Info(u"InternetReadFile bytes read: %lu", piece.size());
    return true;
  });
  if (response.status == 200) return true;
  context_.Error(u"Failed to fetch the folder's page %S/ from %S", config_.remote_path, server_->server);
  if (response.outcome == Response::kAnswered || is_reading) link_.Fail(response);
  link_.LogFailure(response);
  return !IsUnreachable(response);
}

void HttpSource::FetchVersionFile(const net::Client::Take& take) {
  context_.Info(u"CheckFileVersionHttp()");
  if (config_.file_name.find('.') == std::string::npos) {
    context_.Error(u"_tcsrchr('%S','.')", sys::JoinPath(config_.local_path, config_.file_name));
    throw Failure{OtherError};
  }
  const std::string name = VersionFileName(config_.file_name);
  context_.Info(u"[2] remote file: %S/%S", config_.remote_path, name);
  Fetch(name, "text/*", take);
}

void HttpSource::FetchFile(const net::Client::Take& take) {
  context_.Info(u"DownloadFileHttp()");
  context_.Info(u"[3] remote file: %S/%S", config_.remote_path, config_.file_name);
  Fetch(config_.file_name, "application/*", take);
}

void HttpSource::Fetch(const std::string& name, const char* types, const net::Client::Take& take) {
  Request form = NewRequest(name, types);
  form.method = Request::kPost;
  form.fields.emplace_back("Content-Type: application/x-www-form-urlencoded");
  form.body = Form(name);
  Response response = Send(form, take);
  if (response.status == 405 || response.status == 501) response = Send(NewRequest(name, types), take);
  if (response.status == 200) return;
  context_.Error(u"Failed to fetch %S/%S from %S", config_.remote_path, name, server_->server);
  link_.Fail(response);
}

Request HttpSource::NewRequest(const std::string& name, const char* types) const {
  std::string path = config_.remote_path;
  if (!path.starts_with('/')) path.insert(0, "/");
  if (!path.ends_with('/')) path += '/';
  return {.url = OriginOf(*server_, "http") + net::EscapePath(path + name),
          .fields = {std::string("Accept: ") + types, "Pragma: no-cache", "Cache-Control: no-cache"}};
}

std::string HttpSource::Form(const std::string& name) const {
  return text::Format("path=%s&email=%s&prodcode=%s&prodver=%lu&build=%lu&installID=%s",
                      FormValue(config_.remote_path + "/" + name), FormValue(config_.admin_email),
                      FormValue(config_.product_code), config_.product_version, config_.build,
                      FormValue(config_.install_id));
}

Response HttpSource::Send(const Request& request, const net::Client::Take& take) {
  context_.Info(u"HttpSendRequest()...");
  bool is_reading = false;
  const Response response = link_.Send(*server_, request, [&](std::string_view piece) {
    is_reading = true;
    return take(piece);
  });
  context_.Info(u"GetReturnBOOL()...");
  if (response.outcome != Response::kAnswered) {
    context_.Error(is_reading ? u"Failed InternetReadFile (%lu)" : u"Failed to send http request: %lu",
                   ErrorNumberOf(response));
  }
  return response;
}

}  // namespace

std::unique_ptr<Source> NewHttpSource(const DownloadStateContext& context, const DownloadConfig& config, Link& link) {
  return std::make_unique<HttpSource>(context, config, link);
}

}  // namespace updfetch

/*
 * Runs an OpenSSL client between two buffers in memory, while the caller carries the bytes to and
 * from the server. Shake comes first and is repeated until it is true, with TakeOutgoing sent and
 * PutReceived fed between the tries. After that Encrypt fills the outgoing buffer, and Decrypt is
 * repeated until it is false, as the received bytes may hold several records.
 */
#include "platform/net/tls_session.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "platform/net/waiting.h"

namespace net {
namespace {

// The store is read for each session, so an authority that was added counts at once.
SSL* NewClient() {
  const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  if (!context || !SSL_CTX_set_default_verify_paths(context.get())) return nullptr;
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  // The session holds its own reference to the context, which therefore outlives the pointer here.
  return SSL_new(context.get());
}

// An address is checked too, but only a name is sent.
bool Expect(SSL* ssl, std::string host) {
  // Succeeds only if the host is written as an IP address.
  if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str())) return true;
  if (host.ends_with('.')) host.pop_back();
  SSL_set_hostflags(ssl, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  // An empty name must fail here, because SSL_set1_host would take it as a wish to check no name
  // at all.
  return !host.empty() && SSL_set1_host(ssl, host.c_str()) && SSL_set_tlsext_host_name(ssl, host.c_str());
}

std::string TextOf(const X509_NAME* name) {
  char text[512] = {};
  X509_NAME_oneline(name, text, sizeof text);
  return text;
}

}  // namespace

TlsSession::TlsSession(const std::string& host) : ssl_(NewClient(), SSL_free) {
  if (!ssl_ || !Expect(ssl_.get(), host)) throw ConnectionError(ConnectionError::kTls, "TLS cannot be set up");
  // The session owns both buffers from here on. An empty one asks for a retry instead of reporting
  // an end, which is what makes SSL_ERROR_WANT_READ appear below.
  SSL_set_bio(ssl_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
  if (!SSL_get_rbio(ssl_.get()) || !SSL_get_wbio(ssl_.get())) throw std::bad_alloc();
}

bool TlsSession::Shake() {
  // SSL_get_error also looks at the thread's error queue, where an older entry would pass for a
  // failure of this call.
  ERR_clear_error();
  const int result = SSL_connect(ssl_.get());
  if (result == 1) return true;
  if (SSL_get_error(ssl_.get(), result) == SSL_ERROR_WANT_READ) return false;
  throw ConnectionError(ConnectionError::kTls, Reason());
}

bool TlsSession::Decrypt(std::string* text) {
  ERR_clear_error();
  char record[SSL3_RT_MAX_PLAIN_LENGTH];
  const int count = SSL_read(ssl_.get(), record, sizeof record);
  if (count > 0) {
    text->append(record, count);
    return true;
  }
  const int error = SSL_get_error(ssl_.get(), count);
  if (error == SSL_ERROR_WANT_READ) return false;
  if (error == SSL_ERROR_ZERO_RETURN) throw ConnectionError(ConnectionError::kClosed, "the server has ended TLS");
  throw ConnectionError(ConnectionError::kBroken, Reason());
}

void TlsSession::Encrypt(std::string_view text) {
  ERR_clear_error();
  size_t count;
  // A buffer in memory does not make the writer wait, so there is no retry, and a failure is
  // final.
  if (!SSL_write_ex(ssl_.get(), text.data(), text.size(), &count)) {
    throw ConnectionError(ConnectionError::kBroken, Reason());
  }
}

std::string TlsSession::Subject() const {
  // The certificate remains the session's: get0 adds no reference, so nothing is freed here.
  return TextOf(X509_get_subject_name(SSL_get0_peer_certificate(ssl_.get())));
}

std::string TlsSession::Issuer() const {
  return TextOf(X509_get_issuer_name(SSL_get0_peer_certificate(ssl_.get())));
}

void TlsSession::PutReceived(std::string_view bytes) {
  // Needs at least one byte: for none BIO_write returns 0, which counts as a failure.
  if (BIO_write(SSL_get_rbio(ssl_.get()), bytes.data(), int(bytes.size())) <= 0) throw std::bad_alloc();
}

std::string TlsSession::TakeOutgoing() {
  BIO* const outgoing = SSL_get_wbio(ssl_.get());
  std::string bytes(BIO_ctrl_pending(outgoing), '\0');
  size_t count;
  if (!bytes.empty()) BIO_read_ex(outgoing, bytes.data(), bytes.size(), &count);
  return bytes;
}

std::string TlsSession::Reason() const {
  // Asked first, since the error queue would say only that the verification failed, not why.
  const long verdict = SSL_get_verify_result(ssl_.get());
  if (verdict != X509_V_OK) return std::string("the certificate is refused: ") + X509_verify_cert_error_string(verdict);
  const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
  return reason ? reason : "TLS has failed";
}

}  // namespace net

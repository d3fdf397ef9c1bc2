#include "platform/smtp/service/connection.h"

#include "platform/com/error.h"
#include "platform/system/uptime.h"

namespace smtp {
namespace {

namespace asio = boost::asio;
using ErrorCode = boost::system::error_code;

constexpr size_t kCommandsSize = 1024;  // that a client sends on end, before others have their turn
// In the text of a mail each byte gives a client some of its time back. So it has to keep a pace of 500 bytes a second,
// and one of 100,000 when all places are taken.
constexpr DWORD kTimeForByte = 2;  // milliseconds
constexpr DWORD kBytesForTimeWhenFull = 100;
// A client waits no longer for his turn to have others asked for a recipient.
constexpr DWORD kLongestQueue = 15 * 1000;
constexpr DWORD kPauseOfGuesser = 5 * 1000;  // before he hears of another unknown name

}  // namespace

void Connection::Read() {
  if (server_.is_closing) return End(kServiceEnds);
  const auto space = asio::buffer(buffer_, session_.is_in_text() ? kInputSize : kCommandsSize);
  socket_.async_read_some(space, [self = shared_from_this()](const ErrorCode& error, size_t size) {
    // What was read before the connection was ended could complete a mail, of which its client would never hear.
    if (error || !self->socket_.is_open()) return self->End("");
    if (self->session_.is_in_text()) {
      self->for_answer_.GiveBack(DWORD(size) * kTimeForByte);
      for (ClientTime* const time : {&self->for_text_, &self->for_mail_})
        time->GiveBack(DWORD(size) / kBytesForTimeWhenFull);
    }
    self->input_ = {self->buffer_.data(), size};
    self->Answer();
  });
}

void Connection::Answer() {
  const HRESULT result = com::Guard([&] {
    const Session::Next next = session_.Take(&input_, &output_);
    is_last_ = next == Session::Next::kClose;
    return next == Session::Next::kWork ? (LineUp(), S_FALSE) : S_OK;
  });
  if (FAILED(result)) return End("421 The service has a problem\r\n");
  if (result == S_FALSE) return;  // it goes on after that work
  if (output_.empty() && !is_last_) return Read();
  Write();
}

// Work that is no longer wanted when its turn comes costs its client that turn, and nobody any time.
void Connection::LineUp() {
  for (ClientTime* const time : {&for_answer_, &for_text_, &for_mail_}) time->Stop();
  work_ = ++last_work_;
  const auto work = [connection = weak_from_this(), number = last_work_](bool) {
    DWORD wanted = number;
    const std::shared_ptr<Connection> self = connection.lock();
    return self && self->work_.compare_exchange_strong(wanted, kBegun) && (self->Work(), true);
  };
  if (session_.is_in_text()) return server_.texts.Add(client().OwnClaim(), work);
  // Where somebody guesses names, others at his address don't wait behind him, nor for what he keeps busy.
  Claim claim = client().OwnClaim();
  if (!session_.was_refused() && server_.rules.parties.MayBeGuessing(claim.party)) claim.party += " but for guessers";
  server_.questions.Add(claim, work);
}

// False when the work has begun.
bool Connection::LeaveQueue() {
  DWORD waiting = work_;
  return waiting != kBegun && work_.compare_exchange_strong(waiting, kNone);
}

// On a thread of its own. Nobody else would hand the connection back, also while memory is short.
void Connection::Work() {
  const HRESULT result = com::Guard([&] { return session_.Work(&output_) ? S_OK : S_FALSE; });
  const std::shared_ptr<asio::io_context> context = server_.context;
  const auto hand_back = [&] {
    asio::post(*context, [self = shared_from_this(), result] { self->EndWork(result); });
    return S_OK;
  };
  while (FAILED(com::Guard(hand_back))) sys::Sleep(100);
}

void Connection::EndWork(HRESULT result) {
  work_ = kNone;
  if (!socket_.is_open()) return;
  for_answer_.Start(session_.is_in_text() ? for_answer_.taken() : 0);
  for_text_.Start(for_text_.taken());
  for_mail_.Start(session_.is_between_mails() ? 0 : for_mail_.taken());
  if (session_.is_between_mails()) server_.rules.parties.idle_times.Set(client().party, 0);
  if (FAILED(result)) return End("421 The service has a problem\r\n");
  if (result != S_FALSE || server_.is_closing) return Answer();
  pause_end_ = sys::Uptime() + kPauseOfGuesser;
}

void Connection::EndPause() {
  if (!pause_end_ || sys::Uptime() < pause_end_) return;
  pause_end_ = 0;
  Write();
}

void Connection::GiveUpQuestion() {
  if (session_.is_in_text() || for_answer_.waited() < kLongestQueue || !LeaveQueue()) return;
  session_.GiveUp(&output_);
  EndWork(S_OK);
}

void Connection::Write() {
  if (server_.is_closing) return End(std::exchange(output_, {}) + (is_last_ ? "" : kServiceEnds));
  asio::async_write(socket_, asio::buffer(output_), [self = shared_from_this()](const ErrorCode& error, size_t) {
    if (error || self->is_last_ || !self->socket_.is_open()) return self->End("");
    self->for_answer_.Start(0);
    self->for_text_.Start(0);
    self->output_.clear();
    self->input_.empty() ? self->Read() : self->Answer();
  });
}

void Connection::End(std::string_view farewell) {
  if (!LeaveQueue()) return;
  ErrorCode ignored;  // whoever has gone needs no answer
  if (output_.empty() && !farewell.empty()) {
    socket_.non_blocking(true, ignored);
    socket_.write_some(asio::buffer(farewell), ignored);
  }
  socket_.close(ignored);
  Counts& idle_times = server_.rules.parties.idle_times;
  idle_times.Set(client().party, std::max<LONGLONG>(idle_times.Of(client().party), time_for_mail()));
  server_.Remove(shared_from_this());
}

}  // namespace smtp

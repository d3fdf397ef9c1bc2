/*
 * Keeps the objects that other processes hold here, by client and by number, and decides when no
 * more clients are let in. Admitting and closing happen under one lock, so a newcomer is either in
 * the map or refused. Objects are let go after the locks, since a destructor may lead back here.
 */
#include "platform/com/remote/clients.h"

namespace com {

ULONGLONG Client::Add(HeldObject held) {
  const std::lock_guard hold(lock_);
  // Counts from 1 and uses no number twice, so none is taken for kNewObject, which is 0.
  objects_[++last_] = std::move(held);
  return last_;
}

HeldObject Client::Find(ULONGLONG id) {
  const std::lock_guard hold(lock_);
  const auto entry = objects_.find(id);
  return entry == objects_.end() ? HeldObject() : entry->second;
}

void Client::Release(ULONGLONG id) {
  HeldObject released;  // outside the lock
  const std::lock_guard hold(lock_);
  const auto entry = objects_.find(id);
  if (entry == objects_.end()) return;
  released = std::move(entry->second);
  objects_.erase(entry);
}

std::optional<GUID> Clients::Admit() {
  const GUID id = sys::NewGuid();
  const std::lock_guard hold(lock_);
  if (is_closed_) return std::nullopt;
  clients_[id] = std::make_shared<Client>();
  return id;
}

std::shared_ptr<Client> Clients::Find(const GUID& id) {
  const std::lock_guard hold(lock_);
  const auto entry = clients_.find(id);
  return entry == clients_.end() ? nullptr : entry->second;
}

void Clients::Dismiss(const GUID& id) {
  const std::shared_ptr<Client> dismissed = Find(id);  // its objects are released outside the lock
  {
    // The hold ends with this block because CloseWithoutClients takes the same lock, and a
    // std::mutex can't be taken twice by one thread.
    const std::lock_guard hold(lock_);
    clients_.erase(id);
  }
  CloseWithoutClients();
}

void Clients::Close() {
  const std::lock_guard hold(lock_);
  is_closed_ = true;
  closed_.Set();
}

// No client can come between the look and the end.
void Clients::CloseWithoutClients() {
  const std::lock_guard hold(lock_);
  if (ending_ == LocalServer::Ending::kNever || !clients_.empty()) return;
  is_closed_ = true;
  closed_.Set();
}

bool Clients::is_closed() {
  const std::lock_guard hold(lock_);
  return is_closed_;
}

}  // namespace com

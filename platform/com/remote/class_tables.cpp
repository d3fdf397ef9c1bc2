// What the process knows of classes in other processes, and which ones it offers itself.
#include <algorithm>

#include "platform/com/local_server.h"
#include "platform/com/remote_class.h"

namespace com {
namespace {

struct Tables {
  std::mutex lock;
  std::vector<const RemoteClass*> remote;  // several libraries may bring the same class
  std::vector<const ClassObject*> offered;
};

// Never destroyed, since libraries still take their classes out while the process ends.
Tables& TheTables() {
  static Tables& tables = *new Tables;
  return tables;
}

}  // namespace

RemoteClass::RemoteClass(const CLSID& class_id, ProxyMaker maker, const IID& interface, std::vector<ServeMethod> list)
    : id(class_id), make_proxy(maker), interface_id(interface), methods(std::move(list)) {
  const std::lock_guard hold(TheTables().lock);
  TheTables().remote.push_back(this);
}

RemoteClass::~RemoteClass() {
  const std::lock_guard hold(TheTables().lock);
  std::erase(TheTables().remote, this);
}

const RemoteClass* RemoteClass::Find(const CLSID& id) {
  const std::lock_guard hold(TheTables().lock);
  const auto& remote = TheTables().remote;
  const auto found =
      std::find_if(remote.begin(), remote.end(), [&](const RemoteClass* type) { return type->id == id; });
  return found == remote.end() ? nullptr : *found;
}

ClassObject::ClassObject(const CLSID& id, Creator create) : id_(id), create_(std::move(create)) {
  const std::lock_guard hold(TheTables().lock);
  TheTables().offered.push_back(this);
}

ClassObject::~ClassObject() {
  const std::lock_guard hold(TheTables().lock);
  std::erase(TheTables().offered, this);
}

ClassObject::Creator ClassObject::Find(const CLSID& id) {
  const std::lock_guard hold(TheTables().lock);
  for (const ClassObject* const object : TheTables().offered) {
    if (object->id_ == id) return object->create_;
  }
  return nullptr;
}

}  // namespace com

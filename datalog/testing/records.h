// Sound records of every kind, and the objects that take and move them, for tests and benchmarks.
#pragma once

#include <map>

#include "datalog/datalog.h"
#include "datalog/record_values.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace datalog_testing {

using com::Variant;
using datalog::EntryList;
using datalog::NullValue;
using datalog::TextList;

// One record, kept apart from the bag that carries it. With, Without and As return changed copies,
// so tests can derive many variants from one sample and leave it as it was.
struct Sample {
  LONG instance;
  LONG kind;
  std::u16string group;
  // The names stand here without their group, which Bag adds. That lets As use the same values for
  // another kind of record.
  std::map<std::u16string, Variant> values;

  // Replaces a value that is there and adds one that isn't, so a misspelt name gives an additional
  // property and no error.
  template <class T>
  Sample With(const std::u16string& name, T value) const {
    Sample changed = *this;
    changed.values[name] = Variant(value);
    return changed;
  }
  // A name that isn't there is no error either: the copy then equals the sample.
  Sample Without(const std::u16string& name) const {
    Sample changed = *this;
    changed.values.erase(name);
    return changed;
  }
  // The instance stays. A record for another instance has to be built anew, as EngineScan does.
  Sample As(LONG other_kind, const std::u16string& other_group) const {
    return {instance, other_kind, other_group, values};
  }

  com::Ptr<IDatalogPropertyBag> Bag() const {
    const auto bag = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag);
    // Write takes a pointer, so the kind needs a variable of its own.
    Variant id(kind);
    com::Check(bag->Write(DATALOG_PROP_ID, &id));
    // Each pair is copied, because Write gets a pointer through which it could change the value,
    // and the sample must stay the same for the next bag.
    for (auto [name, value] : values) com::Check(bag->Write(datalog::PropertyOf(group, name).c_str(), &value));
    return bag;
  }
};

inline Sample Dated(LONG instance, LONG kind, const char16_t* group) {
  // The number is turned into a real date, as a plain double would have another type. The half
  // stands for noon, so a loss of the time of day would show.
  return Sample{instance, kind, group, {}}.With(u"Date", Variant(46000.5).As(VT_DATE));
}

// ActionDetails is an empty text and NeutralList a null, two values that a reader of the record
// can tell apart.
inline Sample Verdict() {
  return Dated(1, 5, u"AS")
      .With(u"From", u"eve@example.net")
      .With(u"To", TextList({u"bob@localhost"}))
      .With(u"Subject", u"Cheap")
      .With(u"ActionID", 0x20)
      .With(u"ActionDetails", u"")
      .With(u"ReasonID", 50001)
      .With(u"ReasonDetailsID", 0)
      .With(u"NeutralListType", 0)
      .With(u"NeutralList", NullValue());
}

// AttachCount is 0 and Attachments an empty Variant, so the two agree. A test that changes one
// should change the other.
inline Sample ReceivedMail() {
  return Dated(1, 20, u"RL")
      .With(u"From", u"ann@example.com")
      .With(u"To", TextList({u"bob@localhost"}))
      .With(u"Size", 1234)
      .With(u"Subject", u"Re: FWD: Lunch")
      .With(u"AttachCount", 0)
      .With(u"Attachments", Variant());
}

// Takes over the sender, recipients, size, subject and date of ReceivedMail and replaces its
// attachments. The count of 2 matches the two rows, of which the second has no content. The
// caller's content serves as the body as well as the first attachment, so one argument sets the
// type of both.
inline Sample ArchivedMail(const Variant& content) {
  return ReceivedMail()
      .As(40, u"AI")
      .With(u"Priority", 3)
      .With(u"AttachCount", 2)
      .With(u"Attachments",
            EntryList({{Variant(u"a.bin"), content, Variant(7)}, {Variant(u"b"), Variant(), Variant(8)}}))
      .With(u"Body", content)
      .With(u"BodyType", 2);
}

// Routed_To holds two names and Attachments one row, which Attach_Count must match.
inline Sample ReceivedFax(const Variant& content) {
  return Dated(20, 1, u"FAXIN")
      .With(u"Subject", u"AW: Order")
      .With(u"Remote_ID", u"remote")
      .With(u"Result", u"result")
      .With(u"Info", u"info")
      .With(u"DTMF_DID", u"did")
      .With(u"Call_Duration", 60)
      .With(u"Pages_Transferred", 2)
      .With(u"Line", 4)
      .With(u"Attach_Count", 1)
      .With(u"Routed_To", TextList({u"ann", u"bob"}))
      .With(u"Attachments", EntryList({{Variant(u"fax.tif"), content, Variant(7)}}));
}

// Keeps all values of the received fax, Routed_To among them, and adds those about the sender and
// recipient. The instance remains 20; only the kind and the group change.
inline Sample SentFax(const Variant& content) {
  return ReceivedFax(content)
      .As(10, u"FAXOUT")
      .With(u"Sender_Email", u"email")
      .With(u"Sender_Name", u"sender")
      .With(u"Recipient_Name", u"name")
      .With(u"Recipient_Company", u"company")
      .With(u"Recipient_Number", u"number")
      .With(u"Billing_Code", u"code")
      .With(u"Total_Pages", 3);
}

// The message text consists of digits with leading zeros, so it would come out as 42 if it were
// ever treated as a number.
inline Sample ReceivedSms() {
  return Dated(21, 20, u"SMSIN")
      .With(u"Sender", u"123")
      .With(u"Recipients", TextList({u"456", u"789"}))
      .With(u"Status", u"sent")
      .With(u"Total_Characters", 5)
      .With(u"Total_Messages", 1)
      .With(u"Message_Text", u"0042")
      .With(u"Details", u"none");
}

// An attachment has four values here, while those of the mail and fax samples have three, so the
// rows can't be exchanged between them.
inline Sample Archive(const Variant& content) {
  // The last value is true for type 1 alone: of the three addresses below, only bob@x gets it.
  const auto address = [](const char16_t* text, LONG type) {
    return std::vector{Variant(text), Variant(type), Variant(type == 1)};
  };
  return Dated(40, 1, u"ARC")
      .With(u"ThreadIndex", u"thread")
      .With(u"Priority", 3)
      .With(u"Size", 99)
      .With(u"FullSubject", u"Re: Plan")
      .With(u"Emails", EntryList({address(u"ann@x", 0), address(u"bob@x", 1), address(u"cy@x", 2)}))
      .With(u"CleanSubject", u"Plan")
      .With(u"AttachCount", 1)
      .With(u"Attachments", EntryList({{Variant(u"a.bin"), content, Variant(7), Variant(true)}}))
      .With(u"Body", content)
      .With(u"BodyType", 2)
      .With(u"InternetHeaders", u"To: bob@x")
      .With(u"Encrypted", false)
      .With(u"Signed", true);
}

// The hash is negative, so it survives only where it is kept as a signed number. The two
// recipients differ in their flag, which shows whether each flag stays with its address.
inline Sample VirusScan() {
  return Dated(60, 1, u"QAS_LOGGING")
      .With(u"Plugin", 6)
      .With(u"Sender", u"ann@x")
      .With(u"TopThreat", true)
      .With(u"MailDirection", 2)
      .With(u"Hash", -5)
      .With(u"Recipients", EntryList({{Variant(u"bob@x"), Variant(true)}, {Variant(u"cy@y"), Variant(false)}}));
}

// As would keep instance 60, so the record is put together here from the same values.
inline Sample EngineScan() {
  return {61, 1, u"SCANENGINE_LOGGING", VirusScan().values};
}

// An empty name gives the data folder itself, which AwaitCommit searches.
inline std::string DataFile(const std::string& name) {
  return sys::JoinPath(sys::InstallationFolder(), "Data/" + name);
}

// That of another product's instance is made like the mail engine's, with caches of its own.
inline sys::RegKey InstanceKey(LONG instance = 1) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, text::Format(u"SOFTWARE\\Orvel\\QL15\\Datalog\\%d", instance));
  if (key.Number(u"Managing")) return key;
  for (const int cache : {1, 2}) {
    // The instance is part of the name, so that two instances never share a cache: the second one
    // of instance 61 is cache2.chc.61.
    key.SetText(text::Format(u"DatalogCache%d", cache),
                text::FromUtf8(DataFile(text::Format("cache%d.chc.%d", cache, instance))));
  }
  // This name has no instance in it, so all keys that are made here point to one file of tags.
  key.SetText(u"Tags", text::FromUtf8(DataFile("tags.xml")));
  for (const char16_t* name : {u"Managing", u"ServiceThreadRunning", u"Interval", u"Connection", u"Command"}) {
    key.SetNumber(name, 0);
  }
  return key;
}

template <class Interface>
com::Ptr<Interface> Initialized(const CLSID& id, LONG instance) {
  // Called for its effect: the key must have its values before the object is initialized for that
  // instance.
  InstanceKey(instance);
  const auto object = com::Create<Interface>(id);
  const std::string settings = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  com::CheckDescribed(object->Initialize(text::FromUtf8(settings).c_str(), instance));
  return object;
}
inline com::Ptr<IDatalogLog> NewLog(LONG instance = 1) {
  return Initialized<IDatalogLog>(CLSID_DatalogLog, instance);
}
inline com::Ptr<IDatalogManage2> NewManager(LONG instance = 1) {
  return Initialized<IDatalogManage2>(CLSID_DatalogManage, instance);
}

}  // namespace datalog_testing

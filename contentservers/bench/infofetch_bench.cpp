// The information retriever's questions about messages with large headers.
#include "contentservers/bench/content_bench.h"
#include "contentservers/infofetch/infofetch.h"
#include "msgobjects/valuebag/valuebag.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"

namespace content_bench {
namespace {

// One header field over two lines: the tab at the start of the second marks it as a continuation.
constexpr char kReceived[] =
    "Received: from relay.example.org (relay.example.org [198.51.100.7])\r\n"
    "\tby mx.example.com (Postfix) with ESMTPS id 4Xy1Zz0abc; Sat, 26 Dec 2026 08:00:00 +0000\r\n";

// Each shape enlarges one thing the retriever has to search: the header as a whole, the number of
// Received lines, or a single line with brackets, addresses or "by". Two of them leave out the
// empty line that ends a header.
constexpr Shape kShapes[] = {
    {"ordinary header",
     [](size_t size) {
       return RepeatUpTo(kReceived, 1500) +
              RepeatUpTo("X-Report: score=0.1 required=5.0 tests=NONE autolearn=ham version=4.0.0\r\n", size) +
              "\r\nThe text.\r\n";
     }},
    {"header without an end", [](size_t size) { return kReceived + std::string(size, 'x'); }},
    {"header of line ends without an end", [](size_t size) { return kReceived + RepeatUpTo("\r\r\n", size); }},
    {"one endless folded line",
     [](size_t size) { return "Received: from relay" + RepeatUpTo("\r\n\tx", size) + " by mx\r\n\r\n"; }},
    {"very many Received lines", [](size_t size) { return RepeatUpTo(kReceived, size) + "\r\n"; }},
    {"very many short Received lines",
     [](size_t size) { return RepeatUpTo("Received: [1.1.1.1]\r\n", size) + "\r\n"; }},
    {"a line of open brackets",
     [](size_t size) { return "Received: from " + RepeatUpTo("[", size) + " by mx\r\n\r\n"; }},
    {"a line of addresses", [](size_t size) { return "Received: from " + RepeatUpTo("1.1.1.1 ", size) + "\r\n\r\n"; }},
    {"a line of one endless address",
     [](size_t size) { return "Received: from [" + RepeatUpTo("1:", size) + "] by\r\n\r\n"; }},
    {"a line of \"by\"", [](size_t size) { return "Received: from" + RepeatUpTo(" by", size) + "\r\n\r\n"; }},
};

com::Ptr<IPropertyBag> ConfigurationOf(const std::string& database) {
  const com::Ptr<_Connection> connection = ado::OpenFile(database);
  connection->Execute(u"UPDATE edt SET notperimetersmtp = 1");
  connection->Execute(u"INSERT INTO perimetersmtpservers (ip) VALUES ('192.0.2.0/28'), ('203.0.113.25')");
  com::Ptr<IPropertyBag> bag;
  CreatePropertyHolder(bag.Out());
  com::Variant value(connection.get());
  // ADO's _Connection derives from IDispatch, so the pointer can stay as it is and the type alone
  // is set.
  value.vt = VT_DISPATCH;
  bag->Write(infofetch::kDbConnection, &value);
  return bag;
}

}  // namespace

bool MeasureRetriever() {
  const testing_support::TestInstallation installation;
  const com::Ptr<IInfoRetriever> retriever = com::Create<IInfoRetriever>(CLSID_InfoRetriever);
  retriever->Init(ConfigurationOf(sys::JoinPath(installation.folder(), sys::kConfigDatabase)).get());
  return PrintGrowth("Information retriever, GetProp", kShapes, [&](const std::string& message) {
    // The stream is made once, outside the measured time, while loading, the three questions and
    // unloading are all measured.
    return [&retriever, stream = com::NewMemoryStream(message)] {
      retriever->LoadMessage(stream.get(), nullptr);
      // The plus turns arrays that may differ in length into pointers, which gives the braced list
      // one element type.
      for (const char16_t* name :
           {+infofetch::kGetReceivedLines, +infofetch::kGetAllIps, +infofetch::kGetConnectingIp}) {
        com::Variant value;
        retriever->GetProp(name, &value);
      }
      // Unloading belongs to the round, so that the next one can load the message again.
      retriever->UnLoadMessage();
    };
  });
}

}  // namespace content_bench

#include "console/framework/web_nodes.h"

#include "console/common/settings.h"
#include "platform/net/client.h"
#include "platform/text/convert.h"
#include "platform/ui/address.h"

namespace console {
namespace {

constexpr GUID kWebPageType = sys::Guid("{4321CB4B-113E-4C5F-803B-688E8ED8B26F}");

// clang-format off
constexpr NodeValues
    kHomePage    = {sys::Guid("{249B7BD3-2181-4305-8D7F-BD5EC01996A1}"), 1241, 615, 618},
    kWebFolder   = {sys::Guid("{A9C68D43-1442-4944-9577-41DAF60D6DBD}"), 1226, 716, 20210},
    kFeedback    = {kWebPageType, 20002, 717, 20211},
    kArchivePage = {kWebPageType, 1108, 589, 20212},
    kHelpPage    = {kWebPageType, 20004, 0, 20213},
    kWebSite     = {kWebPageType, 1108, 0, 20214};
// clang-format on

// What the pages of the help are about that an installation lists at first.
constexpr std::pair<std::u16string_view, int> kHelpPages[] = {
    {u"docs/console.md", 20242},     {u"docs/serving.md", 20243},   {u"docs/mail-server.md", 20244},
    {u"docs/pop3.md", 20248},        {u"docs/directory.md", 20245}, {u"docs/actions.md", 20246},
    {u"docs/installation.md", 20247}};

NodeValues ValuesFor(std::u16string_view url) {
  if (IsWebAddress(url)) return kWebSite;
  NodeValues values = kHelpPage;
  for (const auto& [page, description] : kHelpPages)
    if (page == url) values.description = description;
  return values;
}

class CStaticWebFolderNode final : public CSnapinNode {
 public:
  CStaticWebFolderNode() : CSnapinNode(kWebFolder) {}

 private:
  void CreateChildren() override {
    for (const auto& [name, url] : g_consoleSettings.m_productInfo.m_webSites)
      if (!url.empty()) AddChild(std::make_unique<CWebPageNode>(ValuesFor(url), url), name);
  }
};

std::u16string FeedbackAddress() {
  const std::u16string host = g_consoleSettings.ReadRegString(u"Config", u"FeedbackHost").value_or(u"");
  if (host.empty()) return u"feedback.md";
  const std::string revision = text::ToUtf8(g_consoleSettings.ReadRootString(u"Revision").value_or(u""));
  return text::Format(u"%s%s/app/productfeedback/?pid=QL15&vid=%s&build=%d", IsWebAddress(host) ? u"" : u"https://",
                      host, text::FromUtf8(net::EscapePath(revision)),
                      g_consoleSettings.ReadRootDword(u"Build").value_or(0));
}

}  // namespace

CHomePageNode::CHomePageNode() : CWebPageNode(kHomePage, u"start.html") {}

std::unique_ptr<CSnapinNode> NewWebFolder() {
  return std::make_unique<CStaticWebFolderNode>();
}

std::unique_ptr<CSnapinNode> NewFeedbackNode() {
  return std::make_unique<CWebPageNode>(kFeedback, FeedbackAddress());
}

std::u16string ArchiveProductAddress() {
  return g_consoleSettings.ReadRegString(u"StandardSchema\\QL\\NodeWebsites", u"Orvel Ledgerbox").value_or(u"");
}

std::unique_ptr<CSnapinNode> NewArchivePageNode() {
  const std::u16string address = ArchiveProductAddress();
  return std::make_unique<CWebPageNode>(kArchivePage, IsWebAddress(address) ? address : u"archive.md");
}

bool IsWebAddress(std::u16string_view address) {
  return ui::MayOpenAddress(address) && text::EqualNoCaseAscii(address.substr(0, 4), u"http");
}

}  // namespace console

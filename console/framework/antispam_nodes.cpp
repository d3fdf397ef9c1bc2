// The anti-spam branch of the tree: the filters, and what else decides about spam.
#include "console/framework/filter_node.h"
#include "console/framework/filter_state.h"
#include "console/framework/node_place.h"
#include "console/framework/nodes.h"
#include "console/framework/quarantine_node.h"

namespace console {
namespace {

using enum SheetId;
using sys::Guid;

// Type; icon; the texts of name, description, title and body; sheet; help.
// clang-format off
constexpr NodeValues
    kAntiSpamFolder = {Guid("{42B8B021-7508-434F-6CBE-B9AACD96E368}"), 1168,  182, 486, 0,   20220, kNone, 1190},
    kFiltersFolder  = {Guid("{5810D5AC-D5AF-44A9-9C13-8940D07DEF96}"), 20001, 656, 655, 0,   20221, kNone, 1190},
    kSettings       = {Guid("{12EC2F32-A259-4ABD-A79A-FC4A0A3AED86}"), 1225,  658, 657, 271, 272,   kAntiSpamSettings, 1300};

// The nodes appear in the tree in this order. After the values of the node comes the key by which
// its state is looked up, then, for some, which action pages differ from the default. Several ids
// are alike but for a few digits, so a new row needs one of its own and not a copy.
constexpr FilterValues kFilters[] = {
    {{Guid("{427A483A-AEC7-4E22-9819-0F373C4D86FD}"), 1173, 623, 622, 620, 621, kScoring,        1050}, u"spamscore"},
    {{Guid("{94307DED-3F62-48B3-8FCE-6481506023E8}"), 4012, 576, 575, 573, 574, kPhishing,       1060}, u"phishcheck"},
    {{Guid("{7116AACC-143E-2C5F-E2AE-51A2CE18221F}"), 1114, 515, 514, 516, 517, kRecipientCheck, 20201}, u"recipchk",
     ActionPages::kSecondAloneOnSmtp},
    {{Guid("{7116CBDB-113E-4C5F-B8AE-578ACEA8B2AF}"), 1081, 229, 490, 227, 228, kBlacklist,      1080}, u"blacklist"},
    {{Guid("{02A244B4-42CB-4F51-A47D-7652F8C47E3E}"), 1083, 402, 492, 256, 257, kDnsBlocklists,  1090}, u"dnsbl"},
    {{Guid("{9DAECF7F-E436-4C2A-887B-8CD0D7F7C9DA}"), 1121, 538, 541, 539, 540, kUrlBlocklists,  20202}, u"surbl"},
    {{Guid("{7116CCCC-143E-1C5F-EAAE-51AACEA8B2AF}"), 1113, 508, 507, 509, 510, kSpf,            1110}, u"spf"},
    {{Guid("{16409672-4B28-4F5A-B479-97970C5509DF}"), 1272, 158, 522, 20222, 20223, kGreylisting, 1120}, u"greylisting",
     ActionPages::kSecondLimited},
    {{Guid("{4242B023-6908-144F-ABCD-EF55CD96E368}"), 1089, 155, 493, 189, 190, kHeaderCheck,    1130}, u"antispam2"},
    {{Guid("{42B8B023-7508-444F-8CBE-B93ACD96E368}"), 1090, 135, 494, 176, 177, kKeywords,       1140}, u"antispam1"},
    {{Guid("{0BDE3226-B541-4C58-ACE5-F11D9337C837}"), 1080, 365, 491, 223, 224, kBayesian,       1150}, u"bayesmod"},
};

// Not among kFilters, because it stands beside the folder of the filters and has a node class of
// its own.
constexpr FilterValues kWhitelists =
    {{Guid("{7116CCCC-113E-4C5F-B8AE-578ACEA8B2AF}"), 1088, 268, 489, 266, 267, kWhitelist,      20203}, u"whitelist"};
// Also beside that folder, but made as a CCheckNode, so its card tells its state like those of the
// filters.
constexpr FilterValues kFirstSenders =
    {{Guid("{D3178B8F-2B0C-46BA-97E1-467AE4DBCB0A}"), 1128, 554, 553, 555, 556, kNewSenders,     1170}, u"firstsender",
     ActionPages::kBothLimited};
// clang-format on

// The description on its card begins with whether the filter is on, and what becomes of the mail that it objects to.
class CCheckNode final : public CFilterNode {
 public:
  using CFilterNode::CFilterNode;

  // The base fills in the text first, and only column 1, the description, gets the state in front.
  // Nothing is put between the two, so FilterState has to bring its own separator.
  HRESULT GetResultDisplayInfo(RESULTDATAITEM* item) const override {
    const HRESULT result = CFilterNode::GetResultDisplayInfo(item);
    if (item->nCol == 1) item->str = FilterState(module_key()) + item->str;
    return result;
  }
};

// Takes its children straight from kFilters: a new row there is all that another filter of this
// kind needs.
class CStaticNodeSPAMfilter final : public CSnapinNode {
 public:
  CStaticNodeSPAMfilter() : CSnapinNode(kFiltersFolder) {}

 private:
  void CreateChildren() override {
    for (const FilterValues& filter : kFilters) AddChild<CCheckNode>(filter);
  }
};

// The children are added in the order in which they appear. They are made in CreateChildren and
// not in the constructor, so creating this node alone does not build the branch.
class CStaticNodeSPAM final : public CSnapinNode {
 public:
  CStaticNodeSPAM() : CSnapinNode(kAntiSpamFolder) {}

 private:
  void CreateChildren() override {
    AddChild<CStaticNodeSPAMfilter>();
    AddChild<CWhitelistNode>(kWhitelists);
    AddChild<CCheckNode>(kFirstSenders);
    // AddChild returns the new node, which is already in the tree when its address is refreshed.
    AddChild<CQuarantineNode>().RefreshUrl();
    // Make may return null, and the branch then simply has no node for digests.
    if (auto digests = NodePlace::Make(kDigest)) AddChild(std::move(digests));
    AddChild(NewFilterOrderNode());
    // Needs no class of its own, as the values already name its sheet and its help.
    AddChild<CSnapinNode>(kSettings);
  }
};

}  // namespace

// The caller becomes the owner, and sees only the base class.
std::unique_ptr<CSnapinNode> NewAntiSpamFolder() {
  return std::make_unique<CStaticNodeSPAM>();
}

}  // namespace console

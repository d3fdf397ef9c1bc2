// The spam digests in the tree.
#include "console/framework/node_place.h"

namespace console {
namespace {

constexpr NodeValues kDigests = {
    sys::Guid("{AC4F58EE-CDB6-4B11-A62A-35840F3A227E}"), 1186, 630, 631, 628, 629, SheetId::kDigest, 1010};

class CSpamDigestNode final : public CSnapinNode {
 public:
  CSpamDigestNode() : CSnapinNode(kDigests) {}
};

const NodePlace kPlace(SheetId::kDigest, [] { return std::make_unique<CSpamDigestNode>(); });

}  // namespace
}  // namespace console

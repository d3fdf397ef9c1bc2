// The node that checks for patches whenever it is selected, and then leads to the page about them.
#include "console/common/settings.h"
#include "console/framework/nodes.h"
#include "console/framework/patch_check_dialog.h"
#include "console/framework/web_nodes.h"

namespace console {
namespace {

constexpr NodeValues kValues = {
    sys::Guid("{53F8DEE8-7888-48A9-8A51-3D454BED06B4}"), 1096, 475, 503, 476, 477, SheetId::kNone, 20205};
constexpr int kNoList = 20250, kPatchesOnPage = 20251, kPatchesWithoutPage = 20252;

int BodyFor(CPatchCheckDlg::Outcome outcome) {
  constexpr int kBodies[] = {478, kPatchesWithoutPage, 480, 479, 482};
  return kBodies[int(outcome)];
}

class CPatchCheckNode final : public CSnapinNode {
 public:
  CPatchCheckNode() : CSnapinNode(kValues) {}

  std::u16string GetResultViewType() override { return page_.empty() ? std::u16string(kMessageView) : page_; }

  HRESULT OnShow(const ResultView& view) override {
    CSnapinNode::OnShow(view);
    if (!std::exchange(page_, {}).empty())
      view.message.SetBodyText(ui::Text(kPatchesOnPage));
    else if (g_consoleSettings.ReadRegString(u"Config", u"PatchListUrl").value_or(u"").empty())
      view.message.SetBodyText(ui::Text(kNoList));
    else
      Check(view.message);
    return S_OK;
  }

 private:
  void Check(IMessageView& message) {
    using enum CPatchCheckDlg::Outcome;
    CPatchCheckDlg dialog;
    dialog.DoModal();
    if (dialog.outcome == kPatches && IsWebAddress(dialog.page)) {
      page_ = dialog.page;
      console().SelectScopeItem(scope_item());
      return;
    }
    message.SetBodyText(ui::Text(BodyFor(dialog.outcome)));
    if (dialog.outcome == kFailed || dialog.outcome == kInProgress) message.SetIcon(Icon_Error);
  }

  std::u16string page_;  // only between a check that has found patches and the showing of their page
};

}  // namespace

std::unique_ptr<CSnapinNode> NewPatchCheckNode() {
  return std::make_unique<CPatchCheckNode>();
}

}  // namespace console

// Tests of the rules that are read below a product's key.
#include "outside/scanfw/product_info.h"

#include <gmock/gmock.h>

#include "platform/com/activation.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

// Writes rules into the registry and reads them back through the two interfaces of one object.
// SetUp creates a product rule but leaves Initialize to the test, which can thus check the calls
// before it as well.
class ProductInfoTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(sys::Module::Load("scanfw.dll").Find<HRESULT()>("DllRegisterServer")(), S_OK);
    source_ = com::Create<IProductInfo>(CLSID_REGDB);
    rules_ = source_.As<IProductRules>();
    Rule(u"PRODUCTNAME\\<default>").SetText(u"SHORT", u"Quill");
    Rule(u"PRODUCTNAME\\<default>").SetNumber(u"MAJORVER", 7);
  }

  // Creates the key if it is missing, so a bare call is enough to add a rule without values.
  static sys::RegKey Rule(const std::u16string& name) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test\\Rules\\" + name);
    return key;
  }

  std::vector<std::u16string> NamesIn(const char16_t* section) {
    com::Ptr<IProductRuleEnum> list;
    com::Check(rules_->GetRuleList(u"", section, list.Out()));
    std::vector<std::u16string> names;
    com::Ptr<IProductRule> rule;
    // The end of the list is S_FALSE, a success code, which com::Check passes on; comparing it
    // with S_OK ends the loop.
    for (ULONG fetched = 0; com::Check(list->Next(1, rule.Out(), &fetched)) == S_OK && fetched == 1;) {
      com::Variant name;
      com::Check(rule->GetValue(kRuleNameValue, &name));
      names.push_back(name.Text());
    }
    return names;
  }

  testing_support::TestInstallation installation_;
  com::Ptr<IProductInfo> source_;
  com::Ptr<IProductRules> rules_;
};

TEST_F(ProductInfoTest, GivesTheRulesBelowAProductsKey) {
  com::Ptr<IProductRule> rule;
  EXPECT_TRUE(FAILED(rules_->GetRule(kProductRule, rule.Out())));
  // This key has no Rules key below it.
  EXPECT_TRUE(FAILED(source_->Initialize(kProductInfoMode, u"REGROOT=SOFTWARE\\Other")));
  ASSERT_EQ(source_->Initialize(kProductInfoMode, u"REGROOT=SOFTWARE\\Test"), S_OK);

  EXPECT_EQ(scanfw::RuleValue(*rules_, kProductRule, u"SHORT").Text(), u"Quill");
  EXPECT_EQ(scanfw::RuleValue(*rules_, kProductRule, u"MAJORVER").Number(), 7);
  EXPECT_THROW(scanfw::RuleValue(*rules_, kProductRule, u"COLOUR"), _com_error);
  // A missing rule is no error but S_FALSE with a null pointer, whereas a missing value in an
  // existing rule throws above.
  EXPECT_EQ(rules_->GetRule(kCompanyRule, rule.Out()), S_FALSE);
  EXPECT_FALSE(rule);

  EXPECT_THAT(NamesIn(u"NODEWEBSITES"), testing::IsEmpty());
  Rule(u"NODEWEBSITES\\Support");
  Rule(u"NODEWEBSITES\\Forum");
  // The order expected is that of creation, not of the alphabet.
  EXPECT_THAT(NamesIn(u"NODEWEBSITES"), testing::ElementsAre(u"Support", u"Forum"));
}

}  // namespace

// What the dialogs for one entry take, and what they refuse.
#include "console/common/address_dialogs.h"
#include "console/common/dialogs_testing.h"
#include "console/common/host_dialogs.h"
#include "console/common/placeholder_dialogs.h"
#include "console/common/text_dialogs.h"
#include "platform/ado/open_file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using Texts = std::vector<std::u16string>;
using Script = std::function<void()>;

// Plays a person at a dialog. A script is registered with the host first and runs inside
// DoModal(), so whatever it captures must live until that call returns.
class EntryDialogTest : public testing::Test, public Desk {
 protected:
  // The script and then OK, which ends the dialog.
  int Run(
      ui::Dialog& dialog, const Script& script = [] {}) {
    host.ExpectDialog(dialog.id(), [&](ui::Dialog&) {
      script();
      Click(dialog.Button(ui::kOk));
      EXPECT_FALSE(dialog.is_open());
      // Closes a dialog that has refused OK, so that DoModal() returns and the test fails instead
      // of waiting.
      if (dialog.is_open()) Key(dialog, ui::KeyCode::kEscape);
    });
    return dialog.DoModal();
  }

  // The box must be announced before the click that brings it up. A refusal has to leave the
  // dialog open, with the focus on the field at fault. The answer is the button pressed in the
  // box, which matters where the box asks a question.
  void ExpectRefusal(ui::Dialog& dialog, int message, int field, size_t answer = 0) {
    host.ExpectBox(message, answer);
    Click(dialog.Button(ui::kOk));
    host.Verify();
    EXPECT_TRUE(dialog.is_open());
    EXPECT_EQ(dialog.focused(), &dialog.Item(field));
  }

  // Each good text is typed after all the bad ones, and is the result without its blanks.
  template <class Dialog>
  void CheckField(std::u16string Dialog::*result, int edit, int message, const Texts& good, const Texts& bad) {
    for (const std::u16string& text : good) {
      SCOPED_TRACE(text::ToUtf8(text));
      Dialog dialog;
      Run(dialog, [&] {
        for (const std::u16string& wrong : bad) {
          SCOPED_TRACE(text::ToUtf8(wrong));
          // Typed first so that an empty wrong text is a real change. In an edit that opens empty,
          // typing nothing would alter nothing.
          Type(dialog.Edit(edit), u"x");
          Type(dialog.Edit(edit), wrong);
          ExpectRefusal(dialog, message, edit);
        }
        Type(dialog.Edit(edit), text);
      });
      EXPECT_EQ(dialog.*result, text::Trim(text));
    }
  }
};

TEST_F(EntryDialogTest, AddressesAndPatterns) {
  // One complete address is wanted here: no wildcard, and no list while takes_several is not set.
  CheckField(&CEmailEntryDlg::address, 216, 128, {u" ann@example.com\t", std::u16string(200, u'a') + u"@example.com"},
             {u"", u"ann@", u"*@example.com", u"ann@example.com, bob@example.com"});
  // Four forms pass: an address, a domain behind "*@", a domain behind "@" and a bare domain. A
  // wildcard inside the domain does not.
  CheckField(&CAddressEntryDlg::address, 216, 128, {u"a@b.c", u" *@b.c ", u"@b.c", u"b.c"},
             {u"", u"a@b@c", u"b c", u"*.b.c"});
  // Differs from the dialog above in both directions: "*.b.c" passes without an at sign, and
  // "@b.c" is refused.
  CheckField(&CMMExceptionDlg::address, 216, 313, {u" *@b.c", u"*.b.c"}, {u"", u"@b.c"});
  CheckField(&CGreylistingExclusionDlg::address, 216, 313, {u"*@b.c ", u"b.c"}, {u"a b"});
  // Wildcards may stand on both sides of the at sign here. The long text is 255 characters and
  // "@b", 257 together, and is refused.
  CheckField(&CListEntryDlg::entry, 1182, 312, {u" a@b ", u"*@*.b?", u"srs0=x=a.example=ann@b", u"š@b"},
             {u"", u".a@b", u"a b@c", std::u16string(255, u'a') + u"@b", u"a,b@c", u"ab", u"a@b@c", u"192.0.2.7"});
  // The wildcard must be the whole part before the at sign, and the domain behind it needs two
  // labels: "*@b.c" and "*@*.b.c" pass, "*@b" and "*@*.b" do not. A full address such as "a@b"
  // gets by with one label.
  CheckField(&CMMRuleObjectDlg::object, 216, 313, {u"*@*", u"a@b", u"*@b.c", u"*@*.b.c"},
             {u"*@*.b", u"a*@b.c", u"*@b", u"@b.c", u"a@@b", u"a@.b", u"a.@b", u"a@b.", u"*@b.*.c", u"*@*b.c.d"});
  CheckField(&CSubscriberEntryDlg::address, 1182, 314, {u" a@b"}, {u"a"});
}

// The display name, the angle brackets, the line break, the mailto scheme and the subject all have
// to go, and the bare address remains.
TEST_F(EntryDialogTest, APastedRecipientIsTakenForHisAddress) {
  CEmailEntryDlg dialog;
  for (const char16_t* pasted : {u"\"Lee, Ann\" <ann@example.com>\r\n", u"mailto:ann@example.com?subject=Hello"}) {
    Run(dialog, [&] { Type(dialog.Edit(216), pasted); });
    EXPECT_EQ(dialog.address, u"ann@example.com");
  }
}

TEST_F(EntryDialogTest, SeveralAddressesGoInAtOnceWhereAListTakesThem) {
  for (const auto& [typed, addresses] :
       {std::pair(u"ann@x.example, Bob <bob@x.example>", Texts{u"ann@x.example", u"bob@x.example"}),
        {u"ann@x.example\r\nbob@x.example\r\n", {u"ann@x.example", u"bob@x.example"}},
        {u"mailto:ann@x.example", {u"ann@x.example"}}}) {
    CEmailEntryDlg dialog;
    dialog.takes_several = true;
    Run(dialog, [&, typed = typed] {
      Type(dialog.Edit(216), u"ann@x.example, x.example");
      ExpectRefusal(dialog, 128, 216);
      EXPECT_EQ(dialog.Edit(216).selection(), std::pair(size_t(15), size_t(24)));
      Type(dialog.Edit(216), typed);
    });
    EXPECT_EQ(dialog.addresses, addresses);
  }
}

// The domain is stored in its ASCII form, while the person may type it with an umlaut. The three
// dialogs have the same id for their edit, so one loop can serve them through the base class.
TEST_F(EntryDialogTest, AnAddressIsStoredAsMailHasIt) {
  const std::u16string typed = u"ann@B\u00FCcher.example", stored = u"ann@xn--bcher-kva.example";
  CEmailEntryDlg user;
  CAddressEntryDlg exempt;
  CGreylistingExclusionDlg known;
  for (ui::Dialog* dialog :
       {static_cast<ui::Dialog*>(&user), static_cast<ui::Dialog*>(&exempt), static_cast<ui::Dialog*>(&known)})
    Run(*dialog, [&] { Type(dialog->Edit(216), typed); });
  EXPECT_EQ(user.address, stored);
  EXPECT_EQ(exempt.address, stored);
  EXPECT_EQ(known.address, stored);
}

TEST_F(EntryDialogTest, HostsAndNames) {
  // A single label is enough for a host. Empty labels, a hyphen in front, an underscore and a list
  // are refused.
  CheckField(&CHostEntryDlg::host, 216, 103, {u" a.b.c ", u"xn--p1ai"},
             {u"", u"a..b", u"-a", u"a_b", u"a.b, c.d", std::u16string(256, u'a')});
  // Takes a network with a prefix length and an IPv6 address, but no host name.
  CheckField(&CIPEntryDlg::address, 1013, 513, {u"192.0.2.0/24", u"::1"}, {u"", u"example.com"});
  CheckField(&CPhishcheckKeywordDlg::keyword, 1322, 595, {u" bank "}, {u"", u"  "});
  CheckField(&CFolderNameDlg::name, 4005, 375, {u"Spam/Old"}, {u"", u"a:b", std::u16string(300, u'a') + u"|"});
  CheckField(&CTextInputDlg::m_tagText, 1098, 374, {u"[SPAM]"}, {u""});
}

// "odd:" is preset as a name stored earlier. A typed name is judged and refused, yet OK on the
// untouched preset closes the dialog and keeps it.
TEST_F(EntryDialogTest, CancelLeavesThePresetValuesAndOkWithoutAChangeIsNotJudged) {
  CFolderNameDlg dialog;
  dialog.name = u"odd:";
  host.ExpectDialog(1219, [&](ui::Dialog&) {
    Type(dialog.Edit(4005), u"other?");
    ExpectRefusal(dialog, 375, 4005);
    Key(dialog, ui::KeyCode::kEscape);
  });
  EXPECT_EQ(dialog.DoModal(), ui::kCancel);
  // The text was changed before Escape, so this shows that Cancel clears the flag again.
  EXPECT_FALSE(dialog.IsModified());
  EXPECT_EQ(Run(dialog), ui::kOk);
  EXPECT_FALSE(dialog.IsModified());
  EXPECT_EQ(dialog.name, u"odd:");
}

// The position in the box is not the type: item 0 gives type 4, item 2 gives 0 and item 5 gives 3.
// With -1 nothing is chosen, and the preset choice gives 5.
TEST_F(EntryDialogTest, KindsOfEntries) {
  for (const auto& [item, type] : {std::pair{-1, 5}, {0, 4}, {2, 0}, {5, 3}}) {
    CListEntryDlg dialog;
    dialog.entry = u"a@b";
    Run(dialog, [&, item = item] { item >= 0 && Choose(dialog.Combo(1523), item); });
    EXPECT_EQ(dialog.type, type);
  }
  CGreylistingExclusionDlg dialog;
  dialog.address = u"a@b";
  Run(dialog, [&] { Click(dialog.Button(1508)); });
  EXPECT_EQ(dialog.GetEntryType(), 1);
  // The second opening does not click the button, and the kind is 2 again: the choice of the first
  // opening is not carried over.
  Run(dialog);
  EXPECT_EQ(dialog.GetEntryType(), 2);
}

TEST_F(EntryDialogTest, TheDescriptionIsAskedForOnlyOnRequest) {
  CHostEntryDlg dialog;
  dialog.host = u"a";
  // Type() gives false where the control takes no input, as with this edit while shows_description
  // is not set.
  Run(dialog, [&] { EXPECT_FALSE(Type(dialog.Edit(1183), u"hidden")); });
  dialog.shows_description = true;
  Run(dialog, [&] { Type(dialog.Edit(1183), u"ours"); });
  EXPECT_EQ(dialog.description, u"ours");
}

// Each step opens the dialog on the result of the one before, so its first number must be the
// choice of the previous step. The second step moves the tag into the header while m_tagPosFlag
// stays 1. Only the third sets both back to 0.
TEST_F(EntryDialogTest, ATagInTheHeaderRemembersItsPlaceInTheSubject) {
  CTextInputDlg dialog;
  dialog.m_tagText = u"SPAM";
  const struct {
    int shown, chosen;
    LONG position, header;
  } kSteps[] = {{0, 1, 1, 0}, {1, 2, 1, 1}, {2, 0, 0, 0}};
  for (const auto& step : kSteps) {
    Run(dialog, [&] {
      EXPECT_EQ(dialog.Combo(1477).selected(), step.shown);
      Choose(dialog.Combo(1477), step.chosen);
    });
    EXPECT_TRUE(dialog.IsModified());
    EXPECT_EQ(std::pair(dialog.m_tagPosFlag, dialog.m_xHeaderFlag), std::pair(step.position, step.header));
  }
}

TEST_F(EntryDialogTest, AKeyword) {
  CEntryEditDlg dialog;
  dialog.SetMinLength(3);
  dialog.text = u"old";
  // OK without a change ends this dialog as Cancel does, unlike the folder dialog above.
  EXPECT_EQ(Run(dialog), ui::kCancel);
  Run(dialog, [&] {
    // Blank, too short and too long each have a message of their own. " ab " is measured without
    // its blanks, so it has 2 characters where 3 are needed.
    for (const auto& [text, message] :
         {std::pair<std::u16string, int>{u" \t", 163}, {u" ab ", 160}, {std::u16string(300, u'a'), 20007}}) {
      Type(dialog.Edit(1015), text);
      ExpectRefusal(dialog, message, 1015);
    }
    Type(dialog.Edit(1015), u"rock\tAND roll");
    // The word AND between two others brings a question, even after a tab. No keeps the dialog
    // open. The box announced next is answered with Yes when Run() clicks OK.
    ExpectRefusal(dialog, 165, 1015, ui::kNo);
    host.ExpectBox(165, ui::kYes);
  });
  EXPECT_EQ(dialog.text, u"rock\tAND roll");
  // The "and" in "android" is only the start of a word, so no question comes. The text has 8 and
  // 241 characters, 249 together, and is still accepted.
  EXPECT_EQ(Run(dialog, [&] { Type(dialog.Edit(1015), u"android " + std::u16string(241, u'a')); }), ui::kOk);
}

// Commas and line breaks separate keywords, and empty pieces are dropped. A pair of quotation
// marks around a piece protects its comma and is taken off. A mark inside a word, as in 5" screen,
// or one that stands alone is kept as a character.
TEST_F(EntryDialogTest, SeveralKeywordsGoInAtOnce) {
  const struct {
    const char16_t* typed;
    Texts entries;
  } kCases[] = {
      {u"viagra, casino,lottery", {u"viagra", u"casino", u"lottery"}},
      {u", free money ,,", {u"free money"}},
      {u"casino, \"dear friend, hello\" , \"win\"", {u"casino", u"dear friend, hello", u"win"}},
      {u"\"to be\", he said", {u"to be", u"he said"}},
      {u"5\" screen, \"", {u"5\" screen", u"\""}},
      {u"\"dear friend, hello\" again, casino", {u"dear friend, hello again", u"casino"}},
      {u"casino\r\ndear friend\r\n", {u"casino", u"dear friend"}},
  };
  for (const auto& test : kCases) {
    CEntryEditDlg dialog;
    Run(dialog, [&] { Type(dialog.Edit(1015), test.typed); });
    EXPECT_EQ(dialog.entries, test.entries);
  }
}

// A stored keyword may itself contain commas and quotation marks. When it is edited it must stay
// one entry, even if another comma is typed, and its marks must come back unchanged.
TEST_F(EntryDialogTest, AKeywordIsEditedAsItIsStored) {
  for (const std::u16string stored : {u"dear friend, hello", u"say \"hi\", bob", u"\"win\"", u"\"a\", \"b\""}) {
    CEntryEditDlg dialog;
    CPhishcheckKeywordDlg phishing;
    dialog.text = phishing.keyword = stored;
    Run(dialog, [&] { Type(dialog.Edit(1015), dialog.Edit(1015).text() + u", now"); });
    Run(phishing, [&] { Type(phishing.Edit(1322), u"my " + phishing.Edit(1322).text()); });
    EXPECT_EQ(dialog.entries, Texts{stored + u", now"});
    EXPECT_EQ(phishing.keywords, Texts{u"my " + stored});
  }
}

// With the button ticked, a domain becomes two patterns, one for itself and one for its
// subdomains: "a.example" gives "*@a.example" and "*@*.a.example". A full address and a pattern
// that already names subdomains stay single. Commas and blanks both separate the entries.
TEST_F(EntryDialogTest, ADomainBringsItsSubdomainsOnRequest) {
  CListEntryDlg dialog;
  Run(dialog, [&] {
    Type(dialog.Edit(1182), u"a.example, ann@b.example *@*.c.example @d.example");
    Click(dialog.Button(1184));
  });
  EXPECT_EQ(dialog.entries, (Texts{u"*@a.example", u"*@*.a.example", u"ann@b.example", u"*@*.c.example", u"*@d.example",
                                   u"*@*.d.example"}));
}

TEST_F(EntryDialogTest, AnAddressGetsTheMaskOfItsKind) {
  // A single address gets the mask with all bits set, as long as its family requires. An address
  // with a prefix length gets none, since the length already says it.
  for (const auto& [address, mask] : {std::pair{u"192.0.2.7", u"255.255.255.255"},
                                      {u"192.0.2.0/24", u""},
                                      {u"::1", u"ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff"}}) {
    CIPSubnetInput dialog;
    // A leftover of the other kind, which must be empty after OK.
    dialog.subnet = u"stale";
    dialog.mask = u"255.255.255.255";
    Run(dialog, [&, address = address] { Type(dialog.Edit(1381), address); });
    EXPECT_EQ((Texts{dialog.address, dialog.subnet, dialog.mask}), (Texts{address, u"", mask}));
  }
}

TEST_F(EntryDialogTest, ANetworkWithAMask) {
  CIPSubnetInput dialog;
  dialog.address = u"stale";
  // A preset mask that is not that of a single address opens the dialog for a network, so the edit
  // for the address is disabled below.
  dialog.mask = u"255.255.0.0";
  // The subnet is judged before the mask: with "a" and "b" the focus goes to the subnet. A prefix
  // length is refused in either field, and so is an IPv6 mask for an IPv4 subnet.
  const struct {
    const char16_t *subnet, *mask;
    int message, field;
  } kWrong[] = {{u"", u"", 513, 1406},   {u"a/8", u"", 513, 1407},       {u"10.0.0.0/8", u"255.0.0.0", 725, 1406},
                {u"a", u"b", 513, 1406}, {u"10.0.0.0", u"8", 513, 1407}, {u"10.0.0.0", u"ff00::", 20500, 1407}};
  Run(dialog, [&] {
    EXPECT_FALSE(dialog.Edit(1381).enabled());
    for (const auto& wrong : kWrong) {
      Type(dialog.Edit(1406), wrong.subnet);
      Type(dialog.Edit(1407), wrong.mask);
      ExpectRefusal(dialog, wrong.message, wrong.field);
    }
    Type(dialog.Edit(1407), u"255.0.0.0");
  });
  EXPECT_EQ((Texts{dialog.address, dialog.subnet, dialog.mask}), (Texts{u"", u"10.0.0.0", u"255.0.0.0"}));
}

// The fields are judged in the order server, port, user and password, and only as far as the
// ticked boxes make use of them. Edits that are not in use take no text.
TEST_F(EntryDialogTest, AProxyIsJudgedAsFarAsItIsUsed) {
  CUpdateServerDlg dialog;
  const ProxySettings& proxy = dialog.proxy;
  Run(dialog, [&] {
    EXPECT_FALSE(Type(dialog.Edit(1381), u"off"));
    Click(dialog.Button(1263));
    ExpectRefusal(dialog, 472, 1381);
    Type(dialog.Edit(1381), u"proxy.example.com");
    // A port must be given and lie in the range of port numbers: 0 is too low and 70000 is above
    // 65535.
    for (const char16_t* port : {u"", u"0", u"70000"}) {
      Type(dialog.Edit(1430), port);
      ExpectRefusal(dialog, 471, 1430);
    }
    // The letter does not get into the result, which is "8080".
    Type(dialog.Edit(1430), u"8080x");
    EXPECT_FALSE(Type(dialog.Edit(1432), u"off"));
  });
  EXPECT_TRUE(proxy.uses_proxy && !proxy.uses_credentials && proxy.port == u"8080");
  // The second opening starts with the proxy already in use, so the tick for the credentials is
  // all that is added.
  Run(dialog, [&] {
    Click(dialog.Button(1431));
    ExpectRefusal(dialog, 473, 1432);
    Type(dialog.Edit(1432), u"ann");
    ExpectRefusal(dialog, 457, 1171);
    Type(dialog.Edit(1171), u"secret");
  });
  EXPECT_TRUE(proxy.uses_credentials && proxy.password == u"secret");
}

TEST_F(EntryDialogTest, TheTestCodeBringsTheButtonForMadeUpSubscribers) {
  CSubscriberEntryDlg dialog;
  Run(dialog, [&] {
    EXPECT_FALSE(dialog.Item(1046).visible());
    // As an address this text is refused, but it makes the button available, and the next opening
    // clicks it.
    Type(dialog.Edit(1182), u"_vqzkaw_");
    ExpectRefusal(dialog, 314, 1182);
    Type(dialog.Edit(1182), u"a@b");
  });
  Run(dialog, [&] {
    Click(dialog.Button(1046));
    // The button fills in a name without a domain. Adding "@b" makes it an address, which is then
    // compared with the first name.
    Type(dialog.Edit(1182), dialog.Edit(1182).text() + u"@b");
  });
  EXPECT_THAT(text::ToUtf8(dialog.company), testing::MatchesRegex("[-0-9a-f]{36}"));
  EXPECT_EQ(dialog.address, dialog.first_name + u"@b");
  dialog.is_address_read_only = true;
  Run(dialog, [&] { EXPECT_FALSE(Type(dialog.Edit(1182), u"c@d")); });
}

// A pattern starts with "*@" and goes on with a domain of two labels at least, which may have "*."
// in front. "*@*" is the exception and stands for all domains. Letters outside ASCII are allowed.
TEST_F(EntryDialogTest, PatternsOfDomains) {
  for (const char16_t* good : {u"*@*", u"*@b.c", u"*@*.b.c", u"*@б.рф"})
    EXPECT_TRUE(CLocalDomainPickerDlg::IsValidPattern(good));
  for (const char16_t* bad :
       {u"", u"*@b", u"*@*.b", u"a@b.c", u"*@b c.d", u"*@b+c.d", u"*@b@c.d", u"*@b..c", u"*@.b.c"})
    EXPECT_FALSE(CLocalDomainPickerDlg::IsValidPattern(bad)) << text::ToUtf8(bad);

  CLocalDomainPickerDlg dialog;
  Run(dialog, [&] {  // it works without the domains too
    ExpectRefusal(dialog, 316, 216);
    // With this ticked the box takes no text, and the result is the pattern for all domains.
    Click(dialog.Button(1074));
    EXPECT_FALSE(Type(dialog.Combo(216), u"*@b.c"));
  });
  EXPECT_EQ(dialog.pattern, u"*@*");

  const com::Ptr<_Connection> config = ado::OpenFile(installation.folder() + "/config.mdb");
  // The entry is stored with blanks around it, and the box must offer it without them.
  config->Execute(u"INSERT INTO domain_list (entry) VALUES (' ours.example ')");
  dialog.InitConnection(config);
  Run(dialog, [&] { Choose(dialog.Combo(216), u"*@ours.example"); });
  EXPECT_EQ(dialog.pattern, u"*@ours.example");
}

TEST_F(EntryDialogTest, Placeholders) {
  CPlaceholderDlg plain;
  Run(plain);
  EXPECT_EQ(plain.result, u"[Date]");
  plain.entries = {{u"One", u"[1]"}, {u"Another", u"[2]"}};
  // Registered directly and not through Run(), because the double click already ends the dialog
  // and Run() would click OK after it.
  host.ExpectDialog(155, [](ui::Dialog& dialog) {
    Select(dialog.Rows(1022), {});
    EXPECT_FALSE(dialog.Item(ui::kOk).enabled());
    DoubleClick(dialog.Rows(1022), 1);
  });
  EXPECT_EQ(plain.DoModal(), ui::kOk);
  EXPECT_EQ(plain.result, u"[2]");

  CFieldPickerDlg fields;
  Run(fields, [&] {
    EXPECT_EQ(fields.Rows(1022).size(), 5u);
    // Another choice in the combo box brings another list of rows. Row 22 does not exist among the
    // 5 shown at first, so the click depends on this line.
    Choose(fields.Combo(1086), 1);
    Click(fields.Rows(1022), 22);
  });
  EXPECT_EQ(fields.result, u"[ad_zipcode]");
}

}  // namespace
}  // namespace console

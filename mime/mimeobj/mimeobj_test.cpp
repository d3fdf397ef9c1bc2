// The COM objects, as other components use them: through the exported functions alone.
#include "mime/mimeobj/mimeobj.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/com/stream.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace {

using com::Bstr;
using com::Ptr;

// Gives each test a context of its own. The objects in a test's body are gone before the
// destructor calls Uninit; ContextsAreIds covers the other order.
class MimeObjects : public testing::Test {
 protected:
  MimeObjects() { EXPECT_EQ(InitA(testing::TempDir().c_str(), &context_), S_OK); }
  ~MimeObjects() override { EXPECT_EQ(Uninit(context_), S_OK); }

  Ptr<IMimeMessage> NewMessage() {
    Ptr<IMimeMessage> message;
    EXPECT_EQ(CreateMimeMessage(context_, message.Out()), S_OK);
    return message;
  }
  Ptr<IMimeMessage> Load(std::string_view mail) {
    const Ptr<IMimeMessage> message = NewMessage();
    EXPECT_EQ(message->Load(com::NewMemoryStream(mail).get()), S_OK);
    return message;
  }

  DWORD context_ = 0;
};

// The parts differ in their headers: the first has none, the second a type and a charset, the
// third a type and a name. The tests rely on their order, on the bodies "one", "two" and "three",
// and on the three fields of the root.
const char kThreeParts[] =
    "Date: 1\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\none\r\n"
    "--b\r\nContent-Type: text/html; charset=utf-8\r\n\r\ntwo\r\n"
    "--b\r\nContent-Type: a/b; name=c.txt\r\n\r\nthree\r\n--b--\r\n";

Ptr<IMimeEntity> RootOf(const Ptr<IMimeMessage>& message) {
  // Each call gives a new object for the same root, so changes made through one show through
  // another.
  return message.As<IMimeEntity>();
}
Ptr<IMimeEntityCollection> ChildrenOf(const Ptr<IMimeEntity>& entity) {
  Ptr<IMimeEntityCollection> children;
  EXPECT_EQ(entity->get_Children(children.Out()), S_OK);
  return children;
}
template <class Collection>
LONG LengthOf(const Ptr<Collection>& collection) {
  // Starts at a value that no list can have, so a getter that stores nothing is noticed.
  LONG length = -1;
  EXPECT_EQ(collection->get_Length(&length), S_OK);
  return length;
}
Ptr<IMimeEntity> ItemOf(const Ptr<IMimeEntityCollection>& collection, LONG index) {
  Ptr<IMimeEntity> item;
  EXPECT_EQ(collection->get_Item(index, item.Out()), S_OK);
  return item;
}
std::string BodyOf(const Ptr<IMimeEntity>& entity) {
  Ptr<IUnknown> data;
  // For entities that are not multipart: those answer S_FALSE and would fail here.
  EXPECT_EQ(entity->GetData(data.Out()), S_OK);
  std::string body;
  EXPECT_EQ(com::ReadAll(data.As<IStream>().get(), &body), S_OK);
  return body;
}
std::string Saved(const Ptr<IMimeMessage>& message, VARIANT_BOOL dot_stuffing = VARIANT_FALSE) {
  const Ptr<IStream> stream = com::NewMemoryStream();
  EXPECT_EQ(message->Save(stream.get(), dot_stuffing), S_OK);
  std::string mail;
  com::ReadAll(stream.get(), &mail);
  return mail;
}
// The value of the first field of that name.
std::u16string FieldOf(const Ptr<IMimeEntity>& entity, const char* name) {
  Ptr<IHeaderCollection> fields;
  EXPECT_EQ(entity->GetHeader(name, fields.Out()), S_OK);
  Ptr<IHeaderField> field;
  // The field has to exist. For an empty list this gives S_OK and null, and the next call needs an
  // object.
  EXPECT_EQ(fields->get_Item(0, field.Out()), S_OK);
  Bstr value;
  EXPECT_EQ(field->get_Value(value.Out()), S_OK);
  return value.str();
}

TEST_F(MimeObjects, ContextsAreIds) {
  EXPECT_NE(context_, 0u);
  Ptr<IMimeMessage> message;
  // Zero and a number that has not been handed out: both are refused for messages, yet Uninit
  // accepts them.
  for (const DWORD id : {0u, context_ + 1000}) {
    EXPECT_EQ(CreateMimeMessage(id, message.Out()), E_INVALIDARG);
    // The context is checked before the pointer, so a null pointer does not change the answer.
    // With a valid context it gives E_POINTER.
    EXPECT_EQ(CreateMimeMessage(id, nullptr), E_INVALIDARG);
    EXPECT_EQ(Uninit(id), S_OK);
  }
  EXPECT_EQ(CreateMimeMessage(context_, nullptr), E_POINTER);

  DWORD other = 0;
  EXPECT_EQ(InitW(text::FromUtf8(testing::TempDir()).c_str(), &other), S_OK);
  EXPECT_EQ(CreateMimeMessage(other, message.Out()), S_OK);
  // The message made above must go on working without the number of its context. The second Uninit
  // finds nothing and still succeeds.
  EXPECT_EQ(Uninit(other), S_OK);
  EXPECT_EQ(Uninit(other), S_OK);
  EXPECT_EQ(message->Load(com::NewMemoryStream(kThreeParts).get()), S_OK);
  EXPECT_EQ(Saved(message).size(), Saved(Load(kThreeParts)).size());
  // The number is dead for new messages, and the pointer to the old one is replaced by null.
  EXPECT_EQ(CreateMimeMessage(other, message.Out()), E_INVALIDARG);
  EXPECT_FALSE(message);
}

TEST_F(MimeObjects, AnswerForTheirInterfacesOnly) {
  const Ptr<IMimeMessage> message = Load(kThreeParts);
  const Ptr<IMimeEntity> root = RootOf(message);
  // COM compares objects by their IUnknown. Root and message are separate objects, while asking
  // one object twice has to give the same pointer.
  EXPECT_FALSE(root == RootOf(message));
  EXPECT_FALSE(root.As<IMimeMessage>());
  EXPECT_FALSE(root.As<IUnknown>() == message.As<IUnknown>());
  EXPECT_TRUE(message.As<IUnknown>() == message.As<IUnknown>());

  EXPECT_EQ(message.As<ISupportErrorInfo>()->InterfaceSupportsErrorInfo(IMimeMessage::kId), S_OK);
  // The message hands out an IMimeEntity, but that belongs to another object, so it does not vouch
  // for its errors.
  EXPECT_EQ(message.As<ISupportErrorInfo>()->InterfaceSupportsErrorInfo(IMimeEntity::kId), S_FALSE);
  EXPECT_TRUE(ChildrenOf(root).As<IEnumVARIANT>());
  EXPECT_FALSE(ChildrenOf(root).As<IHeaderCollection>());
}

TEST_F(MimeObjects, ShowAnEntity) {
  const Ptr<IMimeEntity> root = RootOf(Load(kThreeParts));
  const auto children = ChildrenOf(root);
  const auto html = ItemOf(children, 1), file = ItemOf(children, 2);
  // Starts at 1, which is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so the getter must have
  // written the result.
  VARIANT_BOOL is_multipart = 1;
  EXPECT_EQ(root->get_IsMultipart(&is_multipart), S_OK);
  EXPECT_EQ(is_multipart, VARIANT_TRUE);
  EXPECT_EQ(html->get_IsMultipart(&is_multipart), S_OK);
  EXPECT_EQ(is_multipart, VARIANT_FALSE);

  Bstr text;
  EXPECT_EQ(html->get_ContentType(text.Out()), S_OK);
  EXPECT_EQ(text.view(), u"text/html");
  EXPECT_EQ(html->get_Charset(text.Out()), S_OK);
  EXPECT_EQ(text.view(), u"utf-8");
  EXPECT_EQ(html->get_FileName(text.Out()), S_OK);
  // A missing file name is a null string and a missing charset an empty one. Both look the same as
  // a view, hence the checks of the pointer.
  EXPECT_EQ(text.get(), nullptr);
  EXPECT_EQ(file->get_Charset(text.Out()), S_OK);
  EXPECT_NE(text.get(), nullptr);
  EXPECT_EQ(text.view(), u"");
  EXPECT_EQ(file->get_FileName(text.Out()), S_OK);
  EXPECT_EQ(text.view(), u"c.txt");
  EXPECT_EQ(file->get_FileName(nullptr), E_POINTER);

  Ptr<IMimeEntity> parent;
  EXPECT_EQ(html->get_Parent(parent.Out()), S_OK);
  // The parent comes as a new object, so it is known by its three children and not by its address.
  EXPECT_EQ(LengthOf(ChildrenOf(parent)), 3);
  EXPECT_EQ(root->get_Parent(parent.Out()), S_OK);
  EXPECT_FALSE(parent);

  EXPECT_EQ(BodyOf(file), "three");
  Ptr<IUnknown> data;
  EXPECT_EQ(root->GetData(data.Out()), S_FALSE);
  EXPECT_FALSE(data);
}

TEST_F(MimeObjects, ChangeFields) {
  // The bytes C3 A4 are the UTF-8 form of U+00E4, so the encoded word holds a single character.
  const Ptr<IMimeMessage> message = Load("Date: 1\r\nSubject: =?utf-8?q?=C3=A4?=\r\n\r\n");
  const Ptr<IMimeEntity> root = RootOf(message);
  EXPECT_EQ(FieldOf(root, "subject"), u"\u00E4");
  // Names match without regard to case. The field keeps its old spelling and its place, as the
  // checks below show.
  EXPECT_EQ(root->SetHeader("SUBJECT", u"a"), S_OK);
  // A null value makes a field with an empty one.
  EXPECT_EQ(root->AddHeader("X", nullptr), S_OK);
  EXPECT_EQ(root->RemoveHeader("Y"), S_FALSE);
  EXPECT_EQ(root->RemoveHeader("Date"), S_OK);

  Ptr<IHeaderCollection> fields;
  EXPECT_EQ(root->GetHeaders(fields.Out()), S_OK);
  EXPECT_EQ(LengthOf(fields), 2);
  Ptr<IHeaderField> field;
  EXPECT_EQ(fields->get_Item(0, field.Out()), S_OK);
  EXPECT_EQ(field->put_Value(u"\u00E4"), S_OK);
  Bstr name;
  EXPECT_EQ(field->get_Name(name.Out()), S_OK);
  EXPECT_EQ(name.view(), u"Subject");
  // The new value is encoded again, in Base64: C3 A4 gives w6Q=. Date was removed above, so saving
  // adds one at the end; its value is the current time and is left out of the comparison.
  EXPECT_TRUE(Saved(message).starts_with("Subject: =?utf-8?B?w6Q=?=\r\nX: \r\nDate: "));
}

TEST_F(MimeObjects, CollectionsHaveOnePosition) {
  const auto children = ChildrenOf(RootOf(Load(kThreeParts)));
  EXPECT_FALSE(ItemOf(children, -1));
  EXPECT_FALSE(ItemOf(children, 3));

  Ptr<IUnknown> first, second;
  EXPECT_EQ(children->get__NewEnum(first.Out()), S_OK);
  EXPECT_EQ(children->get__NewEnum(second.Out()), S_OK);
  const Ptr<IEnumVARIANT> walk = first.As<IEnumVARIANT>();
  com::Variant elements[5];
  ULONG fetched = 9;
  EXPECT_EQ(walk->Next(1, elements, &fetched), S_OK);
  EXPECT_EQ(fetched, 1u);
  EXPECT_EQ(BodyOf(Ptr<IUnknown>(elements[0].punkVal).As<IMimeEntity>()), "one");
  // Both pointers lead to the same collection, so this one continues with the second part.
  EXPECT_EQ(second.As<IEnumVARIANT>()->Next(1, elements + 1, nullptr), S_OK);
  EXPECT_EQ(BodyOf(Ptr<IUnknown>(elements[1].punkVal).As<IMimeEntity>()), "two");
  // One part is left of the three asked for: it is stored, the count is 1, and the slot after it
  // stays empty.
  EXPECT_EQ(walk->Next(3, elements + 2, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 1u);
  EXPECT_EQ(elements[2].vt, VT_UNKNOWN);
  EXPECT_EQ(elements[3].vt, VT_EMPTY);
  EXPECT_EQ(walk->Next(1, elements + 3, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 0u);

  EXPECT_EQ(walk->Reset(), S_OK);
  // Exactly to the end still succeeds; one step more gives S_FALSE.
  EXPECT_EQ(walk->Skip(3), S_OK);
  EXPECT_EQ(walk->Reset(), S_OK);
  EXPECT_EQ(walk->Skip(4), S_FALSE);
  EXPECT_EQ(walk->Clone(nullptr), E_NOTIMPL);
}

TEST_F(MimeObjects, RemoveVeryParts) {
  const Ptr<IMimeMessage> message = Load(kThreeParts);
  const Ptr<IMimeEntity> root = RootOf(message);
  // Two snapshots of the same three children, which drift apart from the mail and from each other
  // below.
  const auto children = ChildrenOf(root), others = ChildrenOf(root);
  const Ptr<IMimeEntity> one = ItemOf(children, 0);
  EXPECT_EQ(children->Remove(3), S_FALSE);
  EXPECT_EQ(children->Remove(0), S_OK);
  EXPECT_EQ(LengthOf(children), 2);
  EXPECT_EQ(LengthOf(ChildrenOf(root)), 2);
  // The other list still has all three. Its second element is what leaves the mail, not what is second there.
  EXPECT_EQ(others->Remove(1), S_OK);
  // What remains in this list is "one" and "three". The first has left the mail through the other
  // list, so the answer is S_FALSE, but this list drops it too and one element remains.
  EXPECT_EQ(others->Remove(0), S_FALSE);
  EXPECT_EQ(LengthOf(others), 1);
  EXPECT_EQ(BodyOf(ItemOf(ChildrenOf(root), 0)), "three");
  // These indexes count the current children, of which "three" is the last, at 0.
  EXPECT_EQ(root->RemoveBodyPart(1), S_FALSE);
  EXPECT_EQ(root->RemoveBodyPart(-1), S_FALSE);

  // A removed part lives on for whoever holds it, with its body but without a parent.
  EXPECT_EQ(BodyOf(one), "one");
  Ptr<IMimeEntity> parent;
  EXPECT_EQ(one->get_Parent(parent.Out()), S_OK);
  EXPECT_FALSE(parent);
}

TEST_F(MimeObjects, OutliveTheirMessage) {
  Ptr<IMimeMessage> message = Load(kThreeParts);
  Ptr<IMimeEntity> root = RootOf(message);
  const auto children = ChildrenOf(root);
  const Ptr<IMimeEntity> file = ItemOf(children, 2);
  Ptr<IHeaderCollection> fields;
  root->GetHeaders(fields.Out());
  // Releases from the top down: the root must survive the message, and a part and the list of
  // fields must survive the root.
  message.Reset();
  EXPECT_EQ(FieldOf(root, "Date"), u"1");
  root.Reset();
  EXPECT_EQ(BodyOf(file), "three");
  EXPECT_EQ(LengthOf(fields), 3);
  // The list still has this element, so S_FALSE means here that there is no mail left to take it
  // from.
  EXPECT_EQ(children->Remove(0), S_FALSE);
}

TEST_F(MimeObjects, AddParts) {
  const Ptr<IMimeMessage> message = Load("Date: 1\r\n\r\n.one");
  Ptr<IMimeEntity> part;
  // The root holds a text and is no multipart, so it takes no part, and this is the code that
  // callers get for it. AddAttachment succeeds on the same mail.
  EXPECT_EQ(RootOf(message)->AddBodyPart("text/html", part.Out()), E_OUTOFMEMORY);
  EXPECT_FALSE(part);
  EXPECT_EQ(message->AddAttachment("a/b", u"c.txt", VARIANT_TRUE, part.Out()), S_OK);
  EXPECT_EQ(FieldOf(part, "Content-Disposition"), u"inline; filename=\"c.txt\"");
  // 1 is not VARIANT_TRUE and so counts as false, which makes it an attachment.
  EXPECT_EQ(message->AddAttachment("a/b", u"c.txt", 1, part.Out()), S_OK);
  EXPECT_EQ(FieldOf(part, "Content-Disposition"), u"attachment; filename=\"c.txt\"");
  // Works now, since the attachments have made the root a multipart. A null type becomes
  // text/plain.
  EXPECT_EQ(RootOf(message)->AddBodyPart(nullptr, part.Out()), S_OK);
  EXPECT_EQ(FieldOf(part, "Content-Type"), u"text/plain");
  // Three parts were added; the fourth is the old text, which became a part itself.
  EXPECT_EQ(LengthOf(ChildrenOf(RootOf(message))), 4);
}

TEST_F(MimeObjects, TakeOnlyTheExactTrue) {
  // The field stands there twice to show that switching the MIME form off removes both.
  const Ptr<IMimeMessage> message = Load("Date: 1\r\nMIME-Version: 1.0\r\nMIME-Version: 1.0\r\n\r\n.one");
  // With 1 the dot at the start of the line stays single; VARIANT_TRUE doubles it.
  EXPECT_TRUE(Saved(message, 1).ends_with("\r\n.one"));
  EXPECT_TRUE(Saved(message, VARIANT_TRUE).ends_with("\r\n..one"));
  VARIANT_BOOL formatted = 1;
  EXPECT_EQ(message->get_MimeFormatted(&formatted), S_OK);
  EXPECT_EQ(formatted, VARIANT_TRUE);
  // Here too 1 counts as false, so this switches the form off.
  EXPECT_EQ(message->put_MimeFormatted(1), S_OK);
  EXPECT_EQ(message->get_MimeFormatted(&formatted), S_OK);
  EXPECT_EQ(formatted, VARIANT_FALSE);
  EXPECT_EQ(Saved(message), "Date: 1\r\n\r\n.one");
  EXPECT_EQ(message->put_MimeFormatted(VARIANT_TRUE), S_OK);
  // Switching it on again adds one field, behind those that are there.
  EXPECT_EQ(Saved(message), "Date: 1\r\nMIME-Version: 1.0\r\n\r\n.one");
}

TEST_F(MimeObjects, LoadFromStreamsOnly) {
  const Ptr<IMimeMessage> message = NewMessage();
  EXPECT_EQ(message->Load(nullptr), E_POINTER);
  // A valid object that is no stream gets another answer than null does.
  EXPECT_EQ(message->Load(message.get()), E_NOINTERFACE);
  EXPECT_EQ(message->Save(nullptr, VARIANT_FALSE), E_POINTER);
}

}  // namespace

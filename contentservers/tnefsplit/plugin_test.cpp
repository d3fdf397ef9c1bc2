// The plug-in's face: settings, limits, statuses, and what becomes of trouble on this machine.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "contentservers/tnefsplit/testing/msg_writer.h"
#include "contentservers/tnefsplit/testing/tnef_writer.h"
#include "contentservers/tnefsplit/testing/unpack.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/full_disk.h"
#include "platform/text/convert.h"

namespace {

namespace fs = std::filesystem;
using namespace outlook;

constexpr char16_t kConfig[] = u"SOFTWARE\\Orvel\\QL15\\Config";

// Each test gets a fixture of its own. The installation is declared first because plugin_ is made
// from it, and so it also outlives plugin_. A test that changes a setting in its body has to make
// another plug-in, as this one is older than the change.
class PluginTest : public testing::Test {
 protected:
  const PluginInstallation installation_;
  const com::Ptr<IUnpackingPlugin2> plugin_ = installation_.NewPlugin();
};

// Two attachments of 100 bytes.
std::string TwoFiles() {
  // Together they take 200 bytes and two files, the figures around which the limits below are
  // chosen.
  const Attachment file{.name = u"file", .data = std::string(100, 'x')};
  return WriteTnef({.attachments = {file, file}});
}

TEST_F(PluginTest, AnswersForBothInterfaces) {
  EXPECT_TRUE(plugin_.As<IUnpackingPlugin>());
  EXPECT_TRUE(plugin_.As<IUnpackingPlugin2>());
  EXPECT_FALSE(plugin_.As<IStream>());
  CLSID id;
  EXPECT_EQ(CLSIDFromProgID(u"tnefsplit.Tnefsplit", &id), S_OK);
  EXPECT_EQ(id, CLSID_Tnefsplit);
  // GetPFI refuses a null item by its return value, as there is no item to write a status to.
  // CleanPFI takes null because it doesn't look at its argument.
  EXPECT_EQ(plugin_->GetPFI(nullptr), E_POINTER);
  EXPECT_EQ(plugin_->CleanPFI(nullptr), S_OK);
}

TEST_F(PluginTest, LeavesTheRegistryWhenAsked) {
  // The entry point is looked up by name in the loaded library. Success shows in the ProgID, which
  // afterwards must no longer lead to a class id.
  const auto unregister = sys::Module::Load("tnefsplit.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  CLSID id;
  EXPECT_NE(CLSIDFromProgID(u"tnefsplit.Tnefsplit", &id), S_OK);
}

TEST_F(PluginTest, StopsAtTheLimits) {
  // Limits are inclusive: 200 bytes and 2 files let both attachments through. With 199 bytes the
  // first leaves 99, too few for the second, so one child remains. When both limits are too small,
  // the byte limit is the one reported. A negative limit counts as exceeded already and has a text
  // of its own, and no child is made.
  const struct {
    LONG bytes, files;
    LONG status;
    const char16_t* text;
    size_t children;
  } kCases[] = {
      {200, 2, PACKITEM_ERROR_NONE, u"", 2},
      {199, 2, PACKITEM_ERROR_BYTE_LIMIT, u"Max Bytes would be exceeded with this attachment/body.", 1},
      {200, 1, PACKITEM_ERROR_FILE_LIMIT, u"Max Files would be exceeded with this attachment/body.", 1},
      {0, 0, PACKITEM_ERROR_BYTE_LIMIT, u"Max Bytes would be exceeded with this attachment/body.", 0},
      {-1, 2, PACKITEM_ERROR_BYTE_LIMIT, u"Max Bytes limit already exceeded.", 0},
      {200, -1, PACKITEM_ERROR_FILE_LIMIT, u"File count limit already exceeded.", 0},
  };
  for (const auto& test : kCases) {
    const Unpacked unpacked = Unpack(*plugin_, TwoFiles(), {.byte_limit = test.bytes, .file_limit = test.files});
    EXPECT_EQ(unpacked.status, test.status) << test.bytes << ' ' << test.files;
    EXPECT_EQ(unpacked.status_text, test.text);
    EXPECT_EQ(unpacked.children.size(), test.children);
  }
}

TEST_F(PluginTest, UnpacksRtfOnlyAsFarAsTheLimit) {
  // The text would grow to 1,048,576 characters, while the limit is 200,000 bytes and the disk has
  // room for 250,000. If the plug-in decompressed everything before it looked at the limit, the
  // disk would fill up first and the status would be PACKITEM_ERROR_FAILED.
  const std::string list = PropertyList().Add(0x10090102, CompressRepeated('x', 1 << 20)).str();
  const testing_support::FullDisk disk(250'000);
  const Unpacked unpacked = Unpack(*plugin_, TnefWriter().Add(kMessageProperties, list).str(), {.byte_limit = 200'000});
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_BYTE_LIMIT);
}

TEST_F(PluginTest, RefusesAnIncompleteRequest) {
  const auto item = com::Create<IPackedFile>(CLSID_PackedFile);
  // The call itself succeeds even though the item has no properties to work with. The failure is
  // told in three properties of the item: the status, the raw code and the text.
  EXPECT_EQ(plugin_->GetPFI(item.get()), S_OK);
  com::Variant value;
  EXPECT_EQ(item->GetProp(PACKITEM_PROP_ERROR, value.Out()), S_OK);
  EXPECT_EQ(value.Number(), PACKITEM_ERROR_FAILED);
  EXPECT_EQ(item->GetProp(PACKITEM_PROP_RAW_ERROR, value.Out()), S_OK);
  EXPECT_EQ(value.Number(), E_FAIL);
  EXPECT_EQ(item->GetProp(PACKITEM_PROP_ERROR_TEXT, value.Out()), S_OK);
  EXPECT_EQ(value.Text(), u"FAILED: PACKITEM->GetProp() for basic PACKITEM props");

  // Here the request is complete but its kind is unknown, which gives a different raw code,
  // E_UNEXPECTED instead of E_FAIL.
  const Unpacked other = Unpack(*plugin_, TwoFiles(), {.kind = 65});
  EXPECT_EQ(other.status, PACKITEM_ERROR_FAILED);
  EXPECT_EQ(other.raw_error, E_UNEXPECTED);
  EXPECT_EQ(other.status_text, u"FAILED: Unsupported file type.");
}

TEST_F(PluginTest, DamageIsAnErrorOnlyForThoseWhoStopThere) {
  std::string damaged = TwoFiles();
  // Only the last byte changes, so both attachments have been read when the damage is found. That
  // is why two children are expected in both runs: stopping keeps what has already come out and
  // changes only the status.
  damaged.back() ^= 1;  // behind the content of the second
  const Unpacked stopped = Unpack(*plugin_, damaged, {.stop_on_corruption = true});
  EXPECT_EQ(stopped.status, PACKITEM_ERROR_CORRUPT);
  EXPECT_EQ(stopped.status_text, u"FAILED: Corrupted stream data found.");
  EXPECT_EQ(stopped.children.size(), 2u);
  const Unpacked went_on = Unpack(*plugin_, damaged);
  // Without stop_on_corruption the same damage leaves no trace in the status, the text or the raw
  // error.
  EXPECT_EQ(went_on.status, PACKITEM_ERROR_NONE);
  EXPECT_EQ(went_on.status_text, u"");
  EXPECT_EQ(went_on.raw_error, S_OK);
  EXPECT_EQ(went_on.children.size(), 2u);
  // Data that doesn't start with a TNEF signature fails with the text of that step.
  EXPECT_EQ(Unpack(*plugin_, "%PDF", {.stop_on_corruption = true}).status_text, u"FAILED: ReadTNEFSignature()");
}

TEST_F(PluginTest, EndsCleanlyWithALineEnd) {
  // One line end may follow the stream, and "\r\n" may have three zeros behind it; a fourth zero,
  // a second line end or any other character is corruption. The strings with zeros are lists of
  // characters because a literal would end at its first zero.
  for (const auto& [end, status] : std::map<std::string, LONG>{{"\n", PACKITEM_ERROR_NONE},
                                                               {"\r", PACKITEM_ERROR_NONE},
                                                               {"\r\n", PACKITEM_ERROR_NONE},
                                                               {{'\r', '\n', 0, 0, 0}, PACKITEM_ERROR_NONE},
                                                               {{'\r', '\n', 0, 0, 0, 0}, PACKITEM_ERROR_CORRUPT},
                                                               {"\n\n", PACKITEM_ERROR_CORRUPT},
                                                               {"\r\nx", PACKITEM_ERROR_CORRUPT},
                                                               {"x", PACKITEM_ERROR_CORRUPT}}) {
    EXPECT_EQ(Unpack(*plugin_, TwoFiles() + end, {.stop_on_corruption = true}).status, status);
  }
}

// Fails where a test says.
class FailingStream final : public com::StreamBase {
 public:
  explicit FailingStream(std::string content) : content_(std::move(content)) {}

 protected:
  // The first half of the content can be read, and a read across the middle is cut short. With 200
  // bytes, 50 asked for at 80 bring 20 and S_OK, and the next read, at 100, fails. The min keeps
  // the subtraction from wrapping for positions in the second half.
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    if (position + size > content_.size() / 2)
      size = ULONG(content_.size() / 2 - std::min(position, content_.size() / 2));
    *read = ULONG(content_.copy(static_cast<char*>(data), size, position));
    return size > 0 ? S_OK : STG_E_READFAULT;
  }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_NOTIMPL; }
  HRESULT Resize(ULONGLONG) override { return E_NOTIMPL; }
  // The full size is reported, so a reader has reason to ask for the half that fails.
  ULONGLONG Size() override { return content_.size(); }

 private:
  const std::string content_;
};

// What is lost on this machine must not look like a mail with fewer attachments.
class TroubleTest : public PluginTest {
 protected:
  // The raw error must be the system's own code wrapped as an HRESULT, so that the cause can still
  // be told from the item.
  void ExpectFailure(const std::string& data, LONG kind, DWORD error) {
    const Unpacked unpacked = Unpack(*plugin_, data, {.kind = kind});
    EXPECT_EQ(unpacked.status, PACKITEM_ERROR_FAILED);
    EXPECT_EQ(unpacked.raw_error, HRESULT_FROM_WIN32(error));
  }
  // Plain text, HTML, RTF and an attachment each go through both formats, which makes eight
  // unpackings. Each content has at least 100,000 characters, twice what the full disk below has
  // room for.
  void ExpectFailures(DWORD error) {
    const std::string large(100'000, 'x');
    const Message messages[] = {
        {.text = large}, {.html = large}, {.rtf = "{" + large + "}"}, {.attachments = {{.name = u"a", .data = large}}}};
    for (const Message& message : messages) {
      ExpectFailure(WriteTnef(message), PACKITEM_TYPE_TNEF, error);
      ExpectFailure(WriteMsg(message), PACKITEM_TYPE_MSG, error);
    }
  }
};

TEST_F(TroubleTest, FullDisk) {
  const testing_support::FullDisk disk(50'000);
  ExpectFailures(ERROR_DISK_FULL);
  // A file that could be written only in part must not stay behind.
  EXPECT_TRUE(fs::is_empty(installation_.temp_folder()));
}

TEST_F(TroubleTest, VanishedFolder) {
  // The folder goes after the plug-in has been made, so it is missing only when a child needs it.
  fs::remove_all(installation_.temp_folder());
  ExpectFailures(ERROR_PATH_NOT_FOUND);
}

TEST_F(TroubleTest, NoFreeHandles) {
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // Only the soft limit drops to 0. The hard limit stays, because a process without privileges
  // could not raise it again afterwards. Handles that are already open go on working.
  const rlimit none{0, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  ExpectFailures(ERROR_TOO_MANY_OPEN_FILES);
  // The limit holds for the whole process, so it has to be restored before another test runs. The
  // expectations above don't leave the function when they fail, so this line is still reached.
  setrlimit(RLIMIT_NOFILE, &before);
}

TEST_F(TroubleTest, SourceThatCannotBeRead) {
  // The stream fails halfway, in the middle of the attachment. This must come out as the stream's
  // own error and not as a cut-off item, which would pass without an error here because the
  // request doesn't stop on corruption.
  const std::string tnef = WriteTnef({.attachments = {{.name = u"a", .data = std::string(200'000, 'x')}}});
  const Unpacked unpacked = Unpack(*plugin_, com::Make<FailingStream>(tnef));
  EXPECT_EQ(unpacked.status, PACKITEM_ERROR_FAILED);
  EXPECT_EQ(unpacked.raw_error, STG_E_READFAULT);
}

TEST_F(PluginTest, FindsItsTemporaryFolder) {
  const std::string tnef = WriteTnef({.attachments = {{.name = u"large", .data = std::string(100'000, 'x')}}});
  const auto path_of_child = [&](IUnpackingPlugin& plugin) {
    return sys::FolderOf(text::ToUtf8(Unpack(plugin, tnef).children.at(0).path));
  };
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, kConfig);
  // A folder that doesn't exist is passed over in favour of the system's.
  key.SetText(kTempPathValue, u"/missing");
  EXPECT_EQ(path_of_child(*installation_.NewPlugin()), sys::TempFolder());

  const std::string other = sys::JoinPath(sys::InstallationFolder(), "other");
  sys::MakeFolder(other);
  sys::RegKey other_key;
  other_key.Create(sys::RegRoot::kLocalMachine, u"Other\\Config");
  // The blanks around the path and the slash at its end have to be dropped, and a folder
  // "tnefsplt" is added below it, as the expected path shows.
  other_key.SetText(kTempPathValue, text::FromUtf8(" " + other + "/ "));
  // Made without the installation's help, so that SetRegKey can come before Init.
  const auto plugin = com::Create<IUnpackingPlugin2>(CLSID_Tnefsplit);
  EXPECT_EQ(plugin->SetRegKey(nullptr), E_INVALIDARG);
  EXPECT_EQ(plugin->SetRegKey(com::Bstr(u"Other").get()), S_OK);
  // A refused key leaves the earlier one in force: the child below still lands in the folder set
  // under "Other".
  EXPECT_EQ(plugin->SetRegKey(com::Bstr(u"").get()), E_INVALIDARG);
  EXPECT_EQ(plugin->Init(), S_OK);
  EXPECT_EQ(path_of_child(*plugin), other + "/tnefsplt");
  EXPECT_EQ(plugin->Deinit(), S_OK);

  // Init needs this value each time. Without it a second Init fails, although SetRegKey named a
  // key before the first.
  EXPECT_TRUE(
      sys::DeleteIniValue(sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile), "registrykey", "usekey"));
  EXPECT_EQ(plugin->Init(), E_FAIL);
}

TEST_F(PluginTest, RemovesWhatACrashHasLeftADayAgo) {
  const fs::path folder = installation_.temp_folder();
  const auto make = [&](const char* name, int hours) {
    // The stream is a temporary and closes at the end of this statement. Only then can the time be
    // set back, as a later write would renew it.
    std::ofstream(folder / name) << "left";
    fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(hours));
  };
  // The ages lie an hour on either side of the limit of one day. The third file is old enough but
  // has a name of another form, so it must stay.
  make("tnf123456-0000}.tmp", 25);
  make("tnf123457-0000}.tmp", 23);
  make("other.tmp", 25);
  // Making a plug-in is what sets off the cleaning; the result isn't needed.
  installation_.NewPlugin();
  EXPECT_FALSE(fs::exists(folder / "tnf123456-0000}.tmp"));
  EXPECT_TRUE(fs::exists(folder / "tnf123457-0000}.tmp"));
  EXPECT_TRUE(fs::exists(folder / "other.tmp"));
}

TEST_F(PluginTest, RegistersTheStreamLibraryAgain) {
  const std::u16string id = u"CLSID\\{5229F047-1E00-4721-BAAB-756EE4711814}";
  // An assertion, because with the registration still in place Init would succeed without proving
  // anything.
  ASSERT_EQ(sys::DeleteRegKey(sys::RegRoot::kClassesRoot, id + u"\\InprocServer32"), ERROR_SUCCESS);
  EXPECT_EQ(com::Create<IUnpackingPlugin2>(CLSID_Tnefsplit)->Init(), S_OK);
}

TEST_F(PluginTest, WritesALogForThoseWhoAskForIt) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, kConfig);
  key.SetNumber(u"Debug", 1);
  // The setting is younger than plugin_, so a new plug-in does the work.
  Unpack(*installation_.NewPlugin(), TwoFiles());
  const std::string log = sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "unpackplg.txt")).value_or("");
  // 0X3E8 is 1000, the file limit of a request for which the test names none. The 0 in the next
  // expectation is S_OK.
  EXPECT_THAT(log, testing::HasSubstr("\"TNEFSplit\",\"Max Files limit: 0X000003E8\""));
  EXPECT_THAT(log, testing::HasSubstr("<< CTnefsplit::Parse_TNEFAttribs() = 0"));
}

TEST_F(PluginTest, ObjectsWorkSideBySide) {
  const std::string tnef = WriteTnef({.rtf = "{\\rtf1 Hello}", .attachments = {{.name = u"a", .data = "data"}}});
  const std::string msg = WriteMsg({.rtf = "{\\rtf1 Hello}", .attachments = {{.name = u"a", .data = "data"}}});
  std::atomic<int> good = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      // Each thread has its own plug-in; only the constant input and the atomic counter are
      // shared.
      const com::Ptr<IUnpackingPlugin2> plugin = installation_.NewPlugin();
      for (int run = 0; run < 20; ++run) {
        // Neighbouring threads start with different formats and each switches on every run, so
        // both readers are at work at the same time.
        const bool is_msg = (i + run) % 2;
        const Unpacked unpacked =
            Unpack(*plugin, is_msg ? msg : tnef, {.kind = is_msg ? PACKITEM_TYPE_MSG : PACKITEM_TYPE_TNEF});
        // The RTF brings two children, which come before the attachment at index 2. Eight threads
        // of 20 runs make the 160 that are expected below.
        good += unpacked.children.size() == 3 && unpacked.children[2].data == "data";
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(good, 160);
}

}  // namespace

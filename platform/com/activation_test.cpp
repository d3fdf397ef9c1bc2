// Tests of how registered classes are found and created.
#include "platform/com/activation.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "platform/com/interfaces.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

// This id and the next must equal those in kClasses of activation_test_classes.cpp; nothing but
// the same text ties the two files together.
constexpr CLSID kNamed = sys::Guid("{11111111-0000-4000-8000-000000000001}");
constexpr CLSID kLogging = sys::Guid("{11111111-0000-4000-8000-000000000002}");
constexpr CLSID kUnknown = sys::Guid("{11111111-0000-4000-8000-000000000003}");
constexpr char kLibrary[] = "activation_test_classes.so";

// An ASSERT_ macro leaves only this function, so after a failure here the calling test still runs
// on. The file is copied under its .so name but loaded under the .dll name, so the step also
// relies on the loader to match the two.
void RegisterLibrary(const std::string& folder) {
  std::filesystem::copy_file(TEST_LIBRARY, sys::JoinPath(folder, kLibrary));
  const sys::Module module = sys::Module::Load("activation_test_classes.dll");
  ASSERT_TRUE(module.is_loaded());
  ASSERT_EQ(module.Find<HRESULT()>("DllRegisterServer")(), S_OK);
}

// Writes the server key alone, so a test can name a library that doesn't know the class. A second
// call for the same id replaces the library.
void RegisterServer(const CLSID& id, std::u16string_view library) {
  sys::RegKey key;
  key.Create(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(id) + u"\\InprocServer32");
  ASSERT_EQ(key.SetText(u"", library), ERROR_SUCCESS);
}

HRESULT CreationResult(const CLSID& id) {
  HRESULT result;
  com::Create<IUnknown>(id, &result);
  return result;
}

TEST(Activation, CreatesWhatTheInstallationRegisters) {
  testing_support::TestInstallation installation;
  // Fails before RegisterLibrary has run, which shows that the success below comes from the
  // registration.
  EXPECT_EQ(CreationResult(kNamed), REGDB_E_CLASSNOTREG);
  RegisterLibrary(installation.folder());

  const com::Ptr<IPersist> object = com::Create<IPersist>(kNamed);
  CLSID id;
  ASSERT_TRUE(object);
  EXPECT_EQ(object->GetClassID(&id), S_OK);
  EXPECT_EQ(id, kNamed);
  EXPECT_NE(com::Create<IPersist>(kNamed), object);
  EXPECT_TRUE(com::Create<IErrorLog>(kLogging));

  HRESULT result;
  // CLogging has no IPersist: the class is found, and the query for the interface is what fails.
  EXPECT_FALSE(com::Create<IPersist>(kLogging, &result));
  EXPECT_EQ(result, E_NOINTERFACE);
  com::Ptr<IUnknown> inner;
  // With an outer object ClassFactory refuses before it creates anything.
  EXPECT_EQ(CoCreateInstance(kNamed, object.get(), CLSCTX_ALL, IUnknown::kId, inner.OutVoid()), CLASS_E_NOAGGREGATION);

  // Another installation knows nothing of it.
  testing_support::TestInstallation other;
  EXPECT_EQ(CreationResult(kNamed), REGDB_E_CLASSNOTREG);
}

TEST(Activation, WhatCannotBeServedIsNotRegistered) {
  testing_support::TestInstallation installation;
  RegisterLibrary(installation.folder());
  RegisterServer(kUnknown, u"activation_test_classes.dll");
  // The value is REGDB_E_CLASSNOTREG. The library loads, but its table has no entry for the id,
  // and the caller gets the same code as for a class without keys.
  EXPECT_EQ(CreationResult(kUnknown), HRESULT(0x80040154));
  RegisterServer(kUnknown, u"missing.dll");
  EXPECT_EQ(CreationResult(kUnknown), HRESULT(0x80040154));
}

TEST(Activation, FindsClassesByName) {
  testing_support::TestInstallation installation;
  RegisterLibrary(installation.folder());
  CLSID id;
  // The registered name is "testing.Named.1", so this also checks that case doesn't matter.
  EXPECT_EQ(CLSIDFromProgID(u"testing.named.1", &id), S_OK);
  EXPECT_EQ(id, kNamed);
  EXPECT_EQ(CLSIDFromProgID(u"testing.Named", &id), S_OK);
  EXPECT_EQ(id, kNamed);
  EXPECT_EQ(CLSIDFromProgID(u"testing.Logging.1", &id), S_OK);
  EXPECT_EQ(id, kLogging);
  // The entry of CLogging has a null independent name, so that key was never written.
  EXPECT_EQ(CLSIDFromProgID(u"testing.Logging", &id), CO_E_CLASSSTRING);
}

TEST(Activation, CountsForEachThread) {
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_FALSE);
  // A new thread starts at 0 although this one stands at 2.
  std::thread([] { EXPECT_EQ(com::InitializeCount(), 0u); }).join();
  CoUninitialize();
  EXPECT_EQ(com::InitializeCount(), 1u);
  CoUninitialize();
  // One call more than there were initialisations: the count has to stay at 0 and not wrap.
  CoUninitialize();
  EXPECT_EQ(com::InitializeCount(), 0u);
}

}  // namespace

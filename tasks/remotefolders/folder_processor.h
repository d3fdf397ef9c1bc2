// The training folders in a shared namespace of an IMAP server.
#pragma once

#include "platform/net/imap_namespaces.h"
#include "tasks/remotefolders/imap_client.h"
#include "tasks/training/commands.h"

namespace remotefolders {

// Other sessions may remove mails during a pass and the server may hang up, so the steps ask
// IsThere again before they rely on a message.
class CFolderProcessor final : public training::Folders {
 public:
  // The prefix ends in the delimiter. `connect` makes the client's connection anew.
  CFolderProcessor(const training::Log& log, const MimeLibrary& mime, CImapClient& client, net::ImapNamespace shared,
                   sys::Event& stop, std::function<void()> connect)
      : log_(log),
        mime_(mime),
        client_(client),
        shared_(std::move(shared)),
        stop_(stop),
        connect_(std::move(connect)) {}

  HRESULT CreateFolder(std::span<const std::u16string, 3> names, training::FolderPair* pair) override;
  HRESULT ProcessFolder(const training::FolderPair& pair, const training::ItemHandler& handler) override;
  bool IsLost() const override { return !client_.is_connected(); }

 private:
  // The connection is asked first. PresentNumber gives an optional, so this tests whether there is
  // a number, not its value.
  bool IsThere(DWORD message) const { return !IsLost() && client_.PresentNumber(message); }
  // Changes both the message and the count, since a new Select numbers the mails afresh: if
  // message 7 is now number 5, the loop goes on with 6.
  bool GoOnBehind(DWORD* message, DWORD* count, const std::string& folder);
  training::Fate Handle(DWORD message, const training::ItemHandler& handler);
  HRESULT FetchContent(DWORD message, const std::string& handler, com::Ptr<IStream>* content);
  // A lost connection gives true as well, which leaves it to GoOnBehind to end the pass or resume
  // it.
  bool Move(DWORD message, const training::FolderPair& pair);

  const training::Log& log_;
  const MimeLibrary& mime_;
  CImapClient& client_;
  const net::ImapNamespace shared_;
  sys::Event& stop_;
  const std::function<void()> connect_;
  // Counts over all folders that this object processes, and is not reset between them.
  int hang_ups_ = 0;
};

}  // namespace remotefolders

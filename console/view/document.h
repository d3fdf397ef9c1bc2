// Shows a page of the help or of the console, written in Markdown or HTML, set for reading. The picture
// "icon:NAME" is that icon on a tile, and "icon:NAME#large" on one as large as a node's.
#pragma once

#include <QTextBrowser>
#include <functional>

namespace view {

class Document final : public QTextBrowser {
 public:
  Document();

  // A file of the resource library, whose folder does not count, or an absolute path; "#heading" may follow, or stand
  // alone. False when the file or the heading isn't there.
  bool Show(const QString& address);
  const QString& file() const { return file_; }

  // Gets the links to pages. Those to the web open the person's browser.
  std::function<void(const QString& address)> follow;

 private:
  void Load(const QString& file);
  bool ScrollToHeading();
  QVariant loadResource(int type, const QUrl& name) override;
  void resizeEvent(QResizeEvent* event) override;

  QString file_, heading_;
  bool is_there_ = false;
};

// Whether it is one of the addresses that go to the person's browser: http, https and mailto.
bool IsOnTheWeb(const QString& address);
// Says so when that fails.
void OpenInBrowser(const QString& address);

}  // namespace view

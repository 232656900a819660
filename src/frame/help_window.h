#pragma once

#include <QWidget>

class QTextBrowser;

namespace qelora::frame {

/// Shows the pages of the help folder, with working links between them.
class HelpWindow : public QWidget {
  Q_OBJECT

 public:
  explicit HelpWindow(QWidget* parent);

  /// False when the page cannot be read.
  [[nodiscard]] bool Open(const QString& page);

 private:
  void FitPage();
  void ScrollToHeading(const QString& anchor);

  QTextBrowser* browser_;
};

}  // namespace qelora::frame

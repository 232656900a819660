#pragma once

#include <QWidget>
#include <optional>

class QLineEdit;

namespace qelora::devhub {

/// A page of the properties dialog. It either changes its object at once and puts it back in `Revert`, or keeps its
/// values until `Apply`.
class CTab : public QWidget {
 public:
  /// A field that OK cannot take, and why.
  struct Objection {
    QWidget* field = nullptr;
    QString text = {};
  };

  /// `caption` is that of its tab.
  explicit CTab(const QString& caption) { setWindowTitle(caption); }

  /// Asked of all pages before any is applied. The basis objects to what the user has typed and a box's validator does
  /// not accept, since what came before it would be taken unseen.
  virtual std::optional<Objection> Check() const;
  /// Returns what to tell the user, if it failed.
  virtual QString Apply() { return {}; }
  virtual void Revert() {}

 protected:
  /// Unless the box holds a whole number from 0 to `most`.
  static std::optional<Objection> CheckNumber(QLineEdit* box, int most);
};

}  // namespace qelora::devhub

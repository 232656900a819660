#pragma once

#include <QDialog>
#include <QPlainTextEdit>
#include <optional>

#include "net/netfetch/addresses.h"

namespace qelora::netfetch {

/// Shows the log of one sender, or for the address 0 the common one.
class CLogDlg : public QDialog {
 public:
  explicit CLogDlg(QWidget* parent);

  void ShowLog(Address address, const QString& description, const QString& text);
  /// Does nothing unless that log is the one shown.
  void SetText(Address address, const QString& text);

 private:
  QPlainTextEdit* const box_;
  std::optional<Address> shown_;
};

}  // namespace qelora::netfetch

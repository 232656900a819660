#pragma once

#include <QDialog>

#include "recording/sigsweep/settings.h"

class QCheckBox;
class QGroupBox;
class QLineEdit;
class QRadioButton;

namespace qelora::sigsweep {

/// Edits a copy of the scan settings.
class CScanProperty : public QDialog {
 public:
  CScanProperty(const ScanSettings& settings, QWidget* parent);

  /// What was confirmed with OK.
  const ScanSettings& Settings() const { return settings_; }

  void accept() override;

 private:
  QGroupBox* NewFoldersGroup();
  QGroupBox* NewSignalsGroup();
  void ChooseFolder();
  std::optional<int> ReadDuration(QLineEdit& edit);
  void Refuse(QLineEdit& edit, const QString& reason);

  ScanSettings settings_;
  QRadioButton* scan_all_ = nullptr;
  QCheckBox* temporary_ = nullptr;
  QCheckBox* system_ = nullptr;
  QLineEdit* folder_ = nullptr;
  QRadioButton* filter_duration_ = nullptr;
  QLineEdit* min_duration_ = nullptr;
  QLineEdit* max_duration_ = nullptr;
};

}  // namespace qelora::sigsweep

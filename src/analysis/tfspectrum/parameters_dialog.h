#pragma once

#include <QComboBox>
#include <QDialog>
#include <QLineEdit>

#include "analysis/tfspectrum/settings.h"

namespace qelora::tfspectrum {

/// Edits a copy of the settings. A box shows a valid number as soon as the user leaves it.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, frame::ChannelList channels, QWidget* parent);

  /// The user's choice, once the dialog is accepted. It needs validating.
  const Settings& settings() const { return edited_; }

  void accept() override;

 private:
  void TakeNumbers();
  void ShowNumbers();

  Settings edited_;
  const frame::ChannelList channels_;

  QLineEdit* centre_ = new QLineEdit;
  QLineEdit* band_ = new QLineEdit;
  QLineEdit* history_ = new QLineEdit;
  QComboBox* resolution_ = nullptr;
};

}  // namespace qelora::tfspectrum

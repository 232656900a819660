#pragma once

#include <QDialog>

#include "analysis/thdgauge/settings.h"

namespace qelora::thdgauge {

/// Chooses the channel, its decade and the polar window.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent);

  /// Writes the user's choice, and leaves the other fields alone.
  void WriteTo(Settings& settings) const;

 private:
  Settings edited_;
};

}  // namespace qelora::thdgauge

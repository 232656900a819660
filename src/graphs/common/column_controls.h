#pragma once

#include <QComboBox>

#include "activex/levelbar/levelbar_ctrl.h"
#include "server/dataport/dataport.h"

/// What the oscilloscopes and recorders place in the column beside their chart.
namespace qelora::graphs {

/// A bar that follows the level of a channel.
class ChannelLevel : public activex::CLevelbarCtrl {
 public:
  ChannelLevel(dataport::CDataportCtrl& port, const QString& name, const QString& hint);

  void SetChannel(int channel) { channel_ = channel; }

 private:
  int channel_ = -1;
};

/// Leaves a list that has these entries alone, since it may be open.
void ShowEntries(QComboBox& list, const QStringList& entries, int current);

/// A narrow column of the controls, one below another and each one line high.
QWidget* NewControlColumn(const QList<QWidget*>& controls);

}  // namespace qelora::graphs

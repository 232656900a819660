#pragma once

#include <QDialog>
#include <QTimer>

#include "server/dataport/dataport.h"

namespace qelora::clockview {

class CMyScrollView;

/// With its frame, for a table of so many rows on a screen with so much room.
int WindowHeightForRows(int rows, int work_area_height);

/// Stands at the right edge of the screen, as high as its table, and closes with the server.
class CClockview_Dlg : public QDialog {
 public:
  CClockview_Dlg();

 private:
  void Tick();
  void Gather();
  void WatchServer();
  /// Gives the window, with its frame, that width and the height of its table.
  void FitToTable(int outer_width);

  dataport::CDataportCtrl port_;
  CMyScrollView* view_;
  int channel_count_ = 0;
  std::uint32_t time_zeros_ = 0;
  QTimer tick_timer_;
  QTimer watch_timer_;
  QTimer gather_timer_;
  QTimer fit_timer_;
};

}  // namespace qelora::clockview

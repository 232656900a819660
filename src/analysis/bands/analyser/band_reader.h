#pragma once

#include <QObject>
#include <atomic>
#include <functional>
#include <span>
#include <vector>

#include "analysis/bands/band_bank.h"
#include "frame/block_reader.h"

namespace qelora::analysis {

/// Reads all decades of an octave analyser's channels, a step at a time, on the thread of the program's reader. It goes
/// back to the last whole second when the server's time may have begun anew, and not for its other events: that would
/// take the same signal twice.
class BandReader : public QObject {
 public:
  /// Gets the blocks of each channel. A step that the server refuses is passed over, and one from before a pause of the
  /// modules, in which the channels stopped at different moments.
  using Handler = std::function<void(std::span<const DecadeBlocks>)>;

  BandReader(frame::CThreadDataport& reader, dataport::CDataportCtrl& port);

  /// Begins with the last whole second.
  void Read(const std::vector<int>& channels, const BandBank& bank, Handler handler);
  /// While it is off the steps pass unread, so that the analysis resumes at the present.
  void SetProcessing(bool on) { processing_ = on; }

 private:
  void SyncTime();

  frame::CThreadDataport& reader_;
  dataport::CDataportCtrl& port_;
  bool started_ = false;
  std::atomic<bool> processing_ = true;
};

}  // namespace qelora::analysis

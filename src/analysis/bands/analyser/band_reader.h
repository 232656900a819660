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
/// back to the last whole second when a record begins or ends, and not for the server's other events: that would take
/// the same signal twice.
class BandReader : public QObject {
 public:
  struct Step {
    /// Of each channel, with NaN in the gaps of the signal.
    std::span<const DecadeBlocks> blocks;
    double end_s;
    /// Of a channel slower than the steps it is a sample.
    double length_s;
  };
  /// Steps that the server refuses are passed over.
  using Handler = std::function<void(const Step&)>;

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

#pragma once

#include <QString>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "server/dataport/dataport.h"

namespace qelora::frame {

struct ChannelDescription {
  QString name;
  QString unit;
  float rate_hz;
  float max_level;
  float min_level;
  float reference = 1;
  /// The number of the channel from which it is made, when there is one.
  std::int32_t source = 0;
};

/// What a meter makes of another channel.
struct ResultKind {
  /// Stands before the name of that channel.
  QString title;
  QString unit;
  float max_level;
  float min_level;
  float reference = 1;
};

/// A virtual channel through which a meter's results reach other programs as a signal. A block is named by the time
/// just after its last sample, and may be of any length.
///
/// Describe it in `OnApplyParameters`, while the reader stands still, and put results from the reader's handler.
class ResultChannel {
 public:
  explicit ResultChannel(dataport::CDataportCtrl& port, int virtual_channel = 0)
      : port_(&port), virtual_channel_(virtual_channel) {}

  /// For after a `ReorderVirtualChannels`, in which its channel has got that number.
  void SetNumber(int virtual_channel) { virtual_channel_ = virtual_channel; }

  /// Returns the result of `VrtChnInfo`. Other programs are told only when the description is new.
  int Describe(const ChannelDescription& description);
  /// For while there is no channel to measure: a record that has ended no longer describes it.
  void KeepLiveDescription();
  /// Gives it the name and the rate of the channel that is measured. They stay while there is no such channel, or only
  /// one of the program's own: it would be named after itself, anew with each notice of its new name.
  void DescribeAsResultOf(const ChannelInfo& source, const ResultKind& kind);

  void Put(double end_s, std::span<const float> samples);

  void PutConstant(double end_s, std::size_t count, float value);
  /// Over the block that the value was measured on, or over its whole step when that is longer. The channel must have
  /// the rate of the block.
  void PutConstant(const Block& block, float value);

  /// Straight lines over the block's step and one sample before it, from the last value of the previous call through
  /// `values`, which share the step evenly. The first value of a block that continues none, and the next one after a
  /// NaN, hold for the whole of their share. The channel must have the rate of the block.
  void PutRamps(const Block& block, std::span<const float> values);
  void PutRamp(const Block& block, float value) { PutRamps(block, {&value, 1}); }

 private:
  dataport::CDataportCtrl* port_;
  int virtual_channel_;
  float rate_hz_ = 0;
  std::optional<ChannelDescription> live_;  ///< The last one outside of records.
  float ramp_start_ = 0;
  std::vector<float> samples_;
};

/// Lets a channel that the program publishes run on to `end_s` without values, while what it is made of gives no
/// signal. Call it on every poll with the present, or for every block that has no values with its end. False when there
/// is no such channel.
bool PublishGap(dataport::CDataportCtrl& port, int virtual_channel, double end_s);
/// The same for all of them.
void PublishGaps(dataport::CDataportCtrl& port, double end_s);

}  // namespace qelora::frame

#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "server/acqserver/devices/module.h"
#include "server/acqserver/rings/channel_rings.h"

namespace qelora::acqserver {

/// Carries the samples of one side of a module into its channels' rings, from one start of the module to its stop.
class Stream {
 public:
  virtual ~Stream() = default;

  /// Takes what the module has passed, by its newest block. Returns the fraction of its ring that this was.
  virtual double Advance(const qxadc::DeviceInfoBlock& block) = 0;
  /// Where in the ring it goes on.
  virtual int NextWord() const = 0;
  /// An echo drops all that is queued for this output of its module.
  virtual void Silence(int /*output*/) {}

  /// By how much the source of its time codes is ahead of its channels' time, after a correction. A code that is too
  /// far off counts for nothing.
  virtual std::optional<double> TimeCodeLead() const { return std::nullopt; }
};

/// The rings for each sample of a frame; null where the list had no room for the channel.
using FrameChannels = std::vector<ChannelRings*>;

/// How much of its level a live channel keeps from one cycle to the next.
inline constexpr double kLiveLevelDecay = 0.95;

/// Where in a module's ring its samples are read from.
struct RingPlace {
  int word = 0;
  std::int64_t count = 0;  ///< How many words lie before it since the ADC's start, which may have yet to reach it.
};

/// The inputs. Where it `follows_codes`, time codes in 32-bit samples correct the channels' time as soon as time zero
/// is known by a source.
std::unique_ptr<Stream> MakeAdcStream(const Module& module, FrameChannels channels, RingPlace start,
                                      const SharedState& state, bool follows_codes);

/// The echo of the outputs. It also silences what has been played, so that an output which nobody refills falls silent.
/// It begins at word `start_word` of the ring, all of which it silences.
std::unique_ptr<Stream> MakeDacEcho(const Module& module, const FrameChannels& channels, int start_word);

}  // namespace qelora::acqserver

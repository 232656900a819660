#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "simulator/section_filter.h"
#include "simulator/signal_context.h"
#include "simulator/terms.h"

namespace qelora::simulator {

/// Whether a loop has a state. One that only delays an output is read from that output's own memory.
bool NeedsPlant(const Loop& loop);

/// The state of a loop: what is on its way through the delay, and what its sections hold. It works in frames of its
/// source, which are the DAC's for an output and else the module's samples. The gain is not its concern.
class Plant {
 public:
  /// At rest, with `sample` the next that it is asked for.
  Plant(const Loop& loop, const SignalContext& context, std::int64_t sample);

  /// Takes over an edit of the loop. False when that makes it another plant.
  [[nodiscard]] bool Follow(const Loop& loop);
  /// Sample 0 is the next, at the context's rates.
  void Restart(const SignalContext& context);

  /// The response at the next `count` samples, which begin with `first`. It lasts until the next call.
  std::span<const double> Respond(const SignalContext& context, std::int64_t first, std::size_t count);
  /// Lets time pass while the converters stand: an output is at 0 V then, and the port is as it was left.
  void Rest(const SignalContext& context, double seconds);

 private:
  bool HasOutputAsSource() const { return source_.kind == LoopSource::Kind::kOutput; }
  double PortVolts(const PortLevels& port) const;
  void SizeDelay();
  /// Makes room for so many frames of the source, behind the last two of the response.
  std::span<double> NewFrames(std::size_t count);
  /// Turns frames of the source into those of the response.
  void Pass(std::span<double> frames);

  LoopSource source_;
  std::vector<Section> sections_;
  std::vector<SectionFilter> filters_;
  double rate_hz_ = 0;

  double delay_s_;
  std::int64_t whole_delay_frames_ = 0;
  double delay_fraction_ = 0;
  std::vector<double> delayed_{0};  ///< A ring whose length is a power of two.
  std::int64_t delayed_count_ = 0;

  std::vector<double> frames_{0, 0};  ///< The newest of the response; they end before `next_frame_`.
  std::int64_t next_frame_ = 0;
  double rest_frames_due_ = 0;
  std::vector<double> response_;
};

}  // namespace qelora::simulator

#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>

#include "qxadc/device_info.h"

/// Words on their way between a module's blocks and its rings.
namespace qelora::drivers {

/// Copies words from a ring, from `position` on and round its end, and returns the position behind them.
std::size_t ReadRing(std::span<const std::int16_t> ring, std::size_t position, std::span<std::int16_t> words);

/// What the numbers of a module's blocks mean.
struct GapRule {
  std::uint64_t most_old_blocks = 64;  ///< Of an earlier run, which may come before the first of this one.
  std::uint64_t most_filled = 256;     ///< A gap of up to so many blocks becomes zeros, which keeps the ring in time.
  bool survives_long_gap = false;      ///< Goes on behind a longer one, without fill.
  bool drops_number_0 = true;          ///< Such blocks come before the first real one.
  bool numbers_from_0 = false;
  bool drops_behind_long_gap = false;  ///< If it goes on, then with the next block.
};

/// Puts numbered blocks into the ADC ring, from one start of a stream on.
class RingWriter {
 public:
  enum class Outcome {
    kWritten,
    kOutOfStep,  ///< Behind a long gap or in a new count: the ring has lost its time, and perhaps the order of its
                 ///< channels.
    kBroken,     ///< Not written, for a long gap.
  };

  /// Before the first run.
  RingWriter() = default;
  /// For the run that follows that of `before`, of which the module may still hold blocks.
  RingWriter(const GapRule& rule, const RingWriter& before) : rule_(rule), is_run_(true) {
    if (before.is_run_) end_before_ = before.expected_;
  }

  /// The number of the last block; under `numbers_from_0` that of the next.
  std::uint64_t Progress() const { return expected_; }
  /// How many words the ring has taken, zeros for lost blocks too.
  std::uint64_t Words() const { return words_; }
  /// Writes `Words` into the block, and which of them are for lost blocks.
  void Describe(qxadc::DeviceInfoBlock& block) const;
  /// How many blocks have not come.
  std::uint64_t Lost() const { return lost_; }

  /// Writes at `position` and moves it. The words must be fewer than the ring's.
  Outcome Write(std::uint64_t number, std::span<const std::int16_t> words, std::span<std::int16_t> ring,
                std::size_t& position);

 private:
  /// Whether to pass over a block that comes before the one that is due first.
  bool IsOfEarlierRun(std::uint64_t number, std::uint64_t due);

  GapRule rule_;
  bool is_run_ = false;
  std::uint64_t end_before_ = std::numeric_limits<std::uint64_t>::max();  ///< Where the run before ended, if known.
  std::uint64_t expected_ = 0;
  std::uint64_t lost_ = 0;
  std::uint64_t words_ = 0;
  std::array<qxadc::LostWords, std::size(qxadc::DeviceInfoBlock().adc_lost)> lost_words_{};
  std::uint64_t old_blocks_ = 0;
  std::uint64_t last_old_ = 0;
  std::optional<std::uint64_t> last_behind_;  ///< The block before this one, if its number had been there.
  bool has_begun_ = false;
};

}  // namespace qelora::drivers

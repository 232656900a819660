#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "simulator/wire/wire.h"

/// A module's memory between its converters and its bus.
namespace qelora::simulator {

/// For how long a module waits for a host that is late.
inline constexpr double kHoldS = 0.5;

/// Cuts the ADC's words into numbered blocks. One that finds no room is dropped, and its number with it.
class AdcBuffer {
 public:
  AdcBuffer(std::size_t block_words, double words_per_s, std::uint64_t first_number);

  void Append(std::span<const std::int16_t> words, const WireFaults& faults);
  /// Copies the oldest block to the start of `words`, and returns its number.
  std::optional<std::uint64_t> Take(std::span<std::int16_t> words);

 private:
  std::span<std::int16_t> Slot(std::uint64_t count);

  std::size_t block_words_;
  std::uint64_t first_number_;
  /// Rings with one slot more than may be full: that of the block being made.
  std::vector<std::uint64_t> numbers_;
  std::unique_ptr<std::int16_t[]> words_;
  std::size_t filled_words_ = 0;
  std::uint64_t made_ = 0;
  std::uint64_t kept_ = 0;
  std::uint64_t taken_ = 0;
};

/// The DAC's words in waiting. Those that come too late are passed over, so that none is heard out of its time.
class DacBuffer {
 public:
  std::size_t Size() const { return words_.size(); }
  void Append(std::span<const std::int16_t> words);
  /// 0 when there is none.
  std::int16_t Take();

 private:
  std::deque<std::int16_t> words_;
  std::size_t missed_ = 0;
};

}  // namespace qelora::simulator

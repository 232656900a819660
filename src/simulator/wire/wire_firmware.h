#pragma once

#include <QFile>
#include <deque>

#include "simulator/firmware.h"
#include "simulator/pacing.h"
#include "simulator/timekeeping.h"
#include "simulator/wire/board.h"
#include "simulator/wire/recorder.h"

namespace qelora::simulator {

/// For whoever holds a reply that is not due yet.
inline constexpr std::chrono::milliseconds kTickWhileReplying{4};

/// A module as its bus sees it: commands, replies and blocks of words. It knows no transport and has no thread: its
/// owner calls `Advance` before the other operations, and once a `Tick` at least.
class WireFirmware {
 public:
  /// The most words that a block of the bus holds.
  struct BlockLimits {
    std::size_t adc_words;
    std::size_t dac_words;
  };

  /// The hardware must have a `wire`.
  WireFirmware(const ModuleSpec& spec, BlockLimits limits);

  const Model& GetModel() const { return model_; }
  const WireFaults& Faults() const { return faults_; }
  bool IsConverting() const { return converters_.has_value(); }
  std::chrono::milliseconds Tick() const;

  void Advance(Instant now);
  void SetSurroundings(const Surroundings& surroundings);

  void TakeCommand(const qxadc::CardCommand& command);
  std::optional<qxadc::CardCommand> NextReply();
  /// For a new connection.
  void DropReplies();
  bool IsSilent() const { return faults_.is_silent; }

  /// Fills the start of `words`, and returns the block's number. Empty when none is ready.
  std::optional<std::uint64_t> NextAdcBlock(std::span<std::int16_t> words);
  /// Only a started DAC takes blocks, and only while its buffer has room.
  bool WantsDacBlock() const;
  void TakeDacBlock(std::span<const std::int16_t> words);
  /// For a bus on which nobody takes a block back: a stopped DAC drops it. False when it must wait for room.
  bool OfferDacBlock(std::span<const std::int16_t> words);

 private:
  qxadc::CardCommand Answer(const qxadc::CardCommand& command);
  qxadc::CardCommand StateReply(drivers::Command code) const;
  std::optional<qxadc::CardCommand> AnswerSerialPort(const qxadc::CardCommand& command);
  void Act(drivers::Action adc, drivers::Action dac);
  void StartConverters(Converters::Plan plan);

  const Hardware hardware_;
  const Model model_;
  const BlockLimits limits_;
  Board board_;
  FrontEnd front_end_;
  Firmware firmware_;
  Timekeeping timekeeping_;
  QFile trace_;
  std::optional<Recorder> recorder_;

  Instant now_{};
  std::uint32_t outer_lines_;
  WireFaults faults_;
  bool keeps_serial_bytes_ = false;
  std::deque<qxadc::CardCommand> replies_;
  /// Each exists while its converter is started. A DAC that is started waits for the next start of the ADC.
  std::optional<AdcBuffer> adc_;
  std::optional<DacBuffer> dac_;
  std::optional<Converters> converters_;
};

}  // namespace qelora::simulator

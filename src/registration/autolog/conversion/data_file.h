#pragma once

// The files that a recorder writes to its card. See docs/formats/recorder-files.md.

#include <QIODevice>
#include <QString>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "qxadc/card_records.h"

namespace qelora::autolog {

inline constexpr int kMostFileChannels = 32;

struct CardFileHeader {
  /// Both tables run on into the fields behind them, for as many channels as a file may have.
  int GainExponent(int channel) const;
  float VoltsPerStep(int channel) const;

  std::uint8_t unused_0[36];
  std::uint16_t channels;
  std::uint8_t unused_38[2];
  std::uint16_t gain_exponents[15];
  std::uint32_t start_s __attribute__((packed));  ///< Since 1970, UTC; 0 when not set.
  std::uint32_t start_us __attribute__((packed));
  std::uint8_t unused_78[108];
  std::uint16_t rate_code;
  std::uint16_t divider;
  std::uint8_t unused_190[130];
  float common_volts_per_step;
  std::uint8_t unused_324[12];
  float volts_per_step[16];
  float amplification[16];
  std::uint8_t unused_464[48];
};
static_assert(sizeof(CardFileHeader) == 512);
static_assert(offsetof(CardFileHeader, start_s) == 70);
static_assert(offsetof(CardFileHeader, rate_code) == 186);
static_assert(offsetof(CardFileHeader, common_volts_per_step) == 320);
static_assert(offsetof(CardFileHeader, amplification) == 400);

/// A version word may precede the header, and there are two rules for telling. Both leave the file just behind the
/// header, and give nothing for a file that is too short.
std::optional<CardFileHeader> ReadHeaderByVersion(QIODevice& file);
std::optional<CardFileHeader> ReadHeaderBySignature(QIODevice& file);

/// What the blocks behind the header of a file of recorded parameters say.
struct ParameterBlocks {
  QString channel_name;
  QString unit;
  float reference = 0;
  int decibel_flag = 0;
  std::vector<bool> is_rms;  ///< For each parameter; the others are peaks.
};

/// Reads on from the header, up to the first record. Empty for a file of samples.
std::optional<ParameterBlocks> ReadParameterBlocks(QIODevice& file);

/// Reads the sensor record that stands behind the header when the card has no calibr.cfg, and passes the
/// configuration block. Empty when those bytes are no such record.
std::optional<qxadc::SensorRecord> ReadEmbeddedSensor(QIODevice& file);

/// Passes the channel record of type 12, if the file stands at one.
void SkipChannelRecord(QIODevice& file);

/// Whether the samples of this type of recorder are words of 32 bits, not 16.
bool HasWideSamples(int type);

/// Whether the headers of this type's recordings name the channels' amplification.
bool HasAmplification(int type);

}  // namespace qelora::autolog

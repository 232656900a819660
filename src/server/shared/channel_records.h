#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "qxadc/device_info.h"
#include "server/shared/channel_kind.h"
#include "server/shared/ring_layout.h"
#include "server/shared/shared_word.h"

// The records of the server block that describe modules and channels. The server writes them.

namespace qelora::server {

/// A moment of the calendar.
struct TimeRecord {
  std::int64_t seconds;  ///< Since 1970-01-01 UTC.
  std::uint16_t milliseconds;
  std::uint16_t zone_minutes;
  std::uint16_t daylight;
  std::uint16_t unused;

  double InSeconds() const { return static_cast<double>(seconds) + milliseconds / 1000.0; }
};
static_assert(sizeof(TimeRecord) == 16);

/// The ADC side or the DAC side of one converter module.
struct ModuleS {
  qxadc::DeviceInfoBlock Info;
  std::int32_t Type;
  std::int32_t Dsp;
  std::int32_t Serial;
  char Name[200];
  std::int32_t ModifyCount;
  std::uint32_t Buffer;  ///< Names the ring that the server reads: another one after each plugging-in.
  std::int32_t look;     ///< Counts when the server gives its modules their stored settings: odd until it has.
  std::int32_t unused[2];
};
static_assert(sizeof(ModuleS) == 2280);
static_assert(offsetof(ModuleS, Type) == 2048);
static_assert(offsetof(ModuleS, Dsp) == 2052);
static_assert(offsetof(ModuleS, Serial) == 2056);
static_assert(offsetof(ModuleS, Name) == 2060);
static_assert(offsetof(ModuleS, ModifyCount) == 2260);
static_assert(offsetof(ModuleS, Buffer) == 2264);

/// What the user set for a channel.
struct ChanParamS {
  double Sense;
  char16_t Unit[200];
  double Amplify;
  std::int32_t Preamplifier;
  std::int32_t unused_420;
  double Reference;  ///< The level of 0 dB.
  char AFCH[100];    ///< Name of the frequency-response correction file.
  std::int32_t unused_532;
  double Shift;
  char16_t Commentary[400];  ///< The channel's name.
  std::int32_t ChanId;
  std::int32_t unused_1348;
};
static_assert(sizeof(ChanParamS) == 1352);
static_assert(offsetof(ChanParamS, Unit) == 8);
static_assert(offsetof(ChanParamS, Amplify) == 408);
static_assert(offsetof(ChanParamS, Preamplifier) == 416);
static_assert(offsetof(ChanParamS, Reference) == 424);
static_assert(offsetof(ChanParamS, AFCH) == 432);
static_assert(offsetof(ChanParamS, Shift) == 536);
static_assert(offsetof(ChanParamS, Commentary) == 544);
static_assert(offsetof(ChanParamS, ChanId) == 1344);

/// One line of ADC.dat.
struct AdcCorrection {
  double factor;
  double zero_offset;
};

/// One entry of the list that clients index by channel number.
struct ChanEntryS {
  std::int32_t ParamIndex;
  std::int32_t unused_4;
  std::int32_t ModuleIndex;  ///< In `Module`, or in `ModuleDac` for a DAC channel; -1 for none.
  std::int32_t SubChannel;   ///< Input, bit or output within the module.
  ChannelKind Kind;
  std::int32_t unused_20;
  double Freq;
  std::int32_t RateFactor;  ///< This and the next three convert a DAC echo to the ADC's rate.
  std::int32_t unused_36;
  double RateRatio;
  double RatePhaseFrac;
  std::int32_t RatePhase;
  std::int32_t unused_60;
  SharedWord<double> CurLevel;  ///< Peak as a fraction of full scale.
  double MaxLevel;              ///< Full scale: counts for a module's channel, units for a published one.
  float Offset;
  float Gain;  ///< Units per count; a published channel's smallest level.
  std::int32_t ChanId;
  std::int32_t unused_92;
};
static_assert(sizeof(ChanEntryS) == 96);
static_assert(offsetof(ChanEntryS, ModuleIndex) == 8);
static_assert(offsetof(ChanEntryS, SubChannel) == 12);
static_assert(offsetof(ChanEntryS, Kind) == 16);
static_assert(offsetof(ChanEntryS, Freq) == 24);
static_assert(offsetof(ChanEntryS, RateFactor) == 32);
static_assert(offsetof(ChanEntryS, RateRatio) == 40);
static_assert(offsetof(ChanEntryS, RatePhaseFrac) == 48);
static_assert(offsetof(ChanEntryS, RatePhase) == 56);
static_assert(offsetof(ChanEntryS, CurLevel) == 64);
static_assert(offsetof(ChanEntryS, MaxLevel) == 72);
static_assert(offsetof(ChanEntryS, Offset) == 80);
static_assert(offsetof(ChanEntryS, Gain) == 84);
static_assert(offsetof(ChanEntryS, ChanId) == 88);

/// The rings of one list entry. Sample n of decade 0, counted like `WrittenCount`, lies at RingPosition(n), and was
/// taken at (`StartCount` + n) / rate seconds.
///
/// A publisher hands a block over under its slot's lock: it stores the samples, sets `WrittenCount` to the block's
/// first sample and then `AddedCount` to its length. The server reads `AddedCount` once, decimates, adds that amount to
/// `WrittenCount` and *subtracts* it from `AddedCount`: a publisher that tires of waiting adds its next block to the
/// pending one, which may then be longer than the ring. The server leaves the decimated rings of a pulse channel alone.
struct PhysChanS {
  std::array<std::int32_t, kDecades> RingOffset;  ///< In samples from the start of the mapping; -1 before allocation.
  std::array<SharedWord<std::int32_t>, kDecades> PointFile;  ///< Write positions.
  std::array<std::int32_t, kDecades> RingSize;
  std::int32_t unused_60;
  SharedWord<std::int64_t> WrittenCount;
  SharedWord<std::int64_t> StartWrittenCount;  ///< DAC channels: the count at which the output buffer began.
  SharedWord<std::int64_t> VirtWriteEnd;       ///< The count just past the last stored sample, committed or not.
  SharedWord<std::int64_t> StartCount;
  std::int32_t OldPointFile;
  std::array<std::int32_t, kDecades> PendingCount;  ///< Written, but not yet decimated.
  std::array<std::int32_t, kDecades> FilterPos;
  SharedWord<std::int32_t> AddedCount;
  SharedWord<std::int32_t> AddedFlag;  ///< 1 while the server folds `AddedCount` in.
  std::int32_t unused_148;
};
static_assert(sizeof(PhysChanS) == 152);
static_assert(offsetof(PhysChanS, PointFile) == 20);
static_assert(offsetof(PhysChanS, RingSize) == 40);
static_assert(offsetof(PhysChanS, WrittenCount) == 64);
static_assert(offsetof(PhysChanS, StartWrittenCount) == 72);
static_assert(offsetof(PhysChanS, VirtWriteEnd) == 80);
static_assert(offsetof(PhysChanS, StartCount) == 88);
static_assert(offsetof(PhysChanS, OldPointFile) == 96);
static_assert(offsetof(PhysChanS, PendingCount) == 100);
static_assert(offsetof(PhysChanS, FilterPos) == 120);
static_assert(offsetof(PhysChanS, AddedCount) == 140);
static_assert(offsetof(PhysChanS, AddedFlag) == 144);

/// One channel of the record being played, as its header describes it.
struct FileChanS {
  std::int32_t Valid;
  std::int32_t unused_4;
  double Duration;          ///< Seconds.
  std::uint32_t open_file;  ///< Non-zero while the server has the sample file open.
  float gain;
  float volts_per_count;
  float rate_hz;
  float sense;
  float amplify;
  float reference;
  float dc;
  float max_level;
  char16_t unit[200];
  char afch[200];
  std::int32_t WavFile;
  std::int32_t Format;  ///< 0 int16, 1 int32, 2 float32.
  std::int32_t unused_660;
  TimeRecord start_time;
  std::int32_t device_type;    ///< -1 for a channel that was virtual.
  std::int32_t device_serial;  ///< -1 for none.
};
static_assert(sizeof(FileChanS) == 688);
static_assert(offsetof(FileChanS, Duration) == 8);
static_assert(offsetof(FileChanS, open_file) == 16);
static_assert(offsetof(FileChanS, gain) == 20);
static_assert(offsetof(FileChanS, volts_per_count) == 24);
static_assert(offsetof(FileChanS, rate_hz) == 28);
static_assert(offsetof(FileChanS, sense) == 32);
static_assert(offsetof(FileChanS, amplify) == 36);
static_assert(offsetof(FileChanS, reference) == 40);
static_assert(offsetof(FileChanS, dc) == 44);
static_assert(offsetof(FileChanS, max_level) == 48);
static_assert(offsetof(FileChanS, unit) == 52);
static_assert(offsetof(FileChanS, afch) == 452);
static_assert(offsetof(FileChanS, WavFile) == 652);
static_assert(offsetof(FileChanS, Format) == 656);
static_assert(offsetof(FileChanS, start_time) == 664);
static_assert(offsetof(FileChanS, device_type) == 680);
static_assert(offsetof(FileChanS, device_serial) == 684);

}  // namespace qelora::server

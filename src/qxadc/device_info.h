#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

namespace qelora::qxadc {

inline constexpr int kMaxAdcChannels = 32;
inline constexpr int kMaxDacOutputs = 4;
inline constexpr int kPwmChannels = 3;
/// Channels that a module in digital mode streams, one for each bit.
inline constexpr int kDigitalModeBits = 14;
/// The usual length of the ADC ring and of the DAC ring in 16-bit words. The block tells a module's own.
inline constexpr int kRingWords = 0x100000;
/// The leading bytes of the block, which hold the settings that a caller may compare.
inline constexpr std::size_t kSettingsBytes = 1176;

enum class ConnectionKind : std::uint16_t { kUsb = 2, kNetwork = 3, kBluetooth = 4 };

// Bits of the block's `device_code`.
inline constexpr std::uint16_t kHasGps = 0x200;  ///< A GPS receiver is wired to the module's serial port.
inline constexpr std::uint16_t kHasPtp = 0x400;  ///< The module keeps a PTP clock.

/// The bit of the block's `clock_status` that says that the module's clock follows its receiver.
inline constexpr std::uint16_t kClockStatusLocked = 0x8000;

/// The port states of IEEE 1588. Every other value also means no role.
enum class PtpRole : std::uint8_t { kNone = 0, kMaster = 6, kSlave = 9 };

/// How the ADC rate follows from its codes. In all but the first the mode cannot leave its group.
enum class RateRule : std::uint8_t {
  kOfType,          ///< The law of the module's type.
  kDivider,         ///< `adc_clock_hz` over the divider.
  kSensorDividers,  ///< The same, with the five dividers of a fast module of type 12.
  kSensorModes,     ///< The non-zero modes of type 12.
};

#pragma pack(push, 4)

/// What differs among the modules of one type.
struct Abilities {
  RateRule rate_rule;
  std::uint8_t has_attenuator;
  std::uint8_t has_pwm;
  /// Whether the attenuator goes down to silence, in small steps; some only switch between a few ranges.
  std::uint8_t has_fine_attenuator;
};

/// What the PWM modulator was last told.
struct PwmState {
  std::int32_t rate;
  std::int32_t period;
  std::int32_t duty[kPwmChannels];
  std::int32_t shift[kPwmChannels];  ///< Relative to channel 0, whose own shift is always 0.
  std::int32_t running[kPwmChannels];
  std::int32_t regulator_count;
  float regulator[16];
};

/// A stretch of the ADC's words, by their number since its start.
struct LostWords {
  std::uint64_t begin;
  std::uint64_t end;
};

/// A module's state: its constants, its settings and the live positions of its rings.
///
/// The rates and gains are results: a caller writes the codes, and the library derives the rest. The block is packed to
/// 4 bytes so that it fits into the server block: take its 8-byte fields by value, not by reference.
struct DeviceInfoBlock {
  std::uint16_t dsp_number;   ///< The module's number within its type.
  std::uint16_t selector;     ///< For transports: 0 means the ADC side, anything else the DAC side.
  std::uint16_t adc_present;  ///< Non-zero also says that the module's DAC is timed by this block's ADC rate.
  std::uint16_t dac_present;
  std::uint16_t device_code;  ///< Capability bits.
  std::uint16_t adc_running;
  std::uint32_t adc_channel_mask;
  std::uint32_t icp_mask;                    ///< Inputs whose sensor supply is on.
  std::uint32_t icp_second_mode_mask;        ///< Those of them that use the second supply mode.
  std::uint16_t adc_channel_count;           ///< Enabled inputs: the samples in one frame of the ADC ring.
  std::uint16_t dac_channel_count;           ///< Enabled outputs: the samples in one frame of the DAC ring.
  std::uint16_t gain_code[kMaxAdcChannels];  ///< Type 12 keeps its `SensorSummary` in the upper entries.
  ConnectionKind connection_kind;
  std::uint8_t reserved_94[2];
  double gain[kMaxAdcChannels];
  std::uint16_t preamplifier_code[kMaxAdcChannels];
  double preamplifier_gain[kMaxAdcChannels];
  std::uint16_t attenuator_code[kMaxDacOutputs];
  double attenuation[kMaxDacOutputs];  ///< Factor from 0 to 1 on each output, by output number.
  std::uint16_t adc_external_start;
  std::uint16_t adc_external_clock;
  std::uint16_t adc_options[2];  ///< The firmware's own, as is `dac_option`.
  std::uint8_t adc_mode;         ///< With `adc_rate_code` it selects the ADC rate.
  std::uint8_t exclusive;        ///< Non-zero while a process has exclusive access.
  std::uint16_t dac_external_start;
  std::uint16_t dac_external_clock;
  std::uint8_t reserved_726[2];
  double adc_rate_hz;
  double adc_clock_hz;
  double adc_external_clock_hz;
  std::uint32_t adc_rate_code;
  std::uint32_t adc_transfer_words;
  std::uint32_t ring_tokens[4];  ///< Never addresses: `QxGetBufferADC` and `QxGetBufferDAC` give those.
  std::int32_t adc_ring_words;
  std::int32_t dac_ring_words;
  std::int32_t adc_position;  ///< The next word of the ADC ring to be written.
  std::int32_t dac_position;  ///< The next word of the DAC ring to be taken.
  std::uint32_t dac_blocks_sent;
  std::uint16_t adc_bits;
  std::uint16_t dac_bits;
  std::uint16_t adc_sample_words;
  std::uint16_t dac_sample_words;
  std::uint16_t digital_lines;
  std::uint8_t reserved_806[2];
  double adc_resolution_v;  ///< Volts per count at gain 1.
  double dac_resolution_v;
  double adc_highest_rate_hz;
  std::uint16_t adc_channels;  ///< Inputs that the module has, enabled or not.
  std::uint16_t dac_outputs;   ///< Outputs that the module has, enabled or not.
  std::uint8_t reserved_836[4];
  std::int64_t flag;             ///< Progress of the ADC stream; a simulated module counts frames since its start.
  std::int64_t current_counter;  ///< When the block was taken, in ticks of `counter_frequency_hz`.
  std::int64_t last_completion_counter;
  std::int64_t completion_interval;
  std::int64_t counter_frequency_hz;
  std::uint32_t status;
  std::uint16_t change_counter;  ///< Moves with every change of settings, start and stop.
  std::uint8_t reserved_886[2];
  std::uint32_t first_device_word;  ///< For transports: the module's own, as is the second.
  std::uint8_t reserved_892[4];
  std::uint32_t user_data_size;  ///< For transports: a count of bytes that travel beside the block.
  std::uint32_t second_device_word;
  std::uint16_t sync_words[4];  ///< The module's synchronisation words; for transports also an operation's arguments.
  std::uint16_t device_kind;
  std::uint16_t clock_status;  ///< `kClockStatusLocked`, and in the low byte a count of the receiver's seconds.
  char device_text[32];
  char name[32];
  char driver_version[60];
  std::uint32_t form_marker;  ///< For transports: asks for the device words.
  std::uint32_t dac_transfer_words;
  std::int32_t dac_running;
  std::uint32_t adc_transfer_words_most;
  std::uint32_t dac_transfer_words_most;
  std::uint32_t dac_channel_mask;
  std::uint32_t dac_option;
  std::int32_t master_sync;
  double dac_rate_hz;
  double dac_clock_hz;
  double dac_external_clock_hz;
  std::uint32_t dac_rate_code;
  std::uint32_t digital_input;
  std::uint32_t digital_output;
  std::int32_t released;  ///< Non-zero: the hardware is gone and the block is not valid.
  std::uint32_t driver_version_code;
  std::uint32_t differential_mask;
  std::uint32_t digital_output_enable;
  std::uint16_t adc_block_words;  ///< Ring words in one block on the wire.
  std::uint16_t dac_block_words;
  std::uint16_t adc_block_words_most;
  std::uint16_t dac_block_words_most;
  std::uint16_t adc_transfer_blocks;
  std::uint16_t dac_transfer_blocks;
  std::uint16_t adc_transfer_blocks_most;
  std::uint16_t dac_transfer_blocks_most;
  std::uint16_t exchanged_words[8];
  std::uint16_t count_word;  ///< The firmware's generation, 1 to 1000.
  std::uint8_t reserved_1158[14];
  float adc_channel_resolution_v[kMaxAdcChannels];
  float dac_output_resolution_v[kMaxDacOutputs];
  std::uint32_t dac_buffer_words;  ///< How many the module is to hold ahead of its output.
  std::uint32_t dac_buffer_words_most;
  std::uint8_t reserved_1324[4];
  double dac_usual_rate_hz;
  std::uint32_t adc_offsets[kMaxAdcChannels];  ///< Of the calibration, for the gain in force.
  std::uint32_t dac_offsets[kMaxDacOutputs];
  std::uint64_t start_time;      ///< 100-ns ticks since 1601 (UTC) at which to start; 0 starts at once.
  std::int64_t device_clock_s;   ///< Seconds since 1970 (UTC); 0 when the module does not report its clock here.
  std::int64_t clock_offset_ns;  ///< Of a PTP clock from its master's.
  std::uint64_t clock_value;
  std::uint8_t clock_flags;
  std::uint8_t clock_synchronised;
  std::uint8_t satellites;  ///< That the GPS receiver uses.
  PtpRole ptp_role;
  std::uint8_t reserved_1516[20];
  std::int32_t digital_mode;  ///< Non-zero: the stream is `kDigitalModeBits` channels of the counts 0 and 1.
  PwmState pwm;
  Abilities abilities;
  std::uint64_t adc_words;  ///< For drivers: what the ADC ring has taken since its start, zeros for lost blocks too.
  LostWords adc_lost[16];   ///< Likewise: where those zeros are, the last ones at the end. The first may span several.
  std::uint8_t reserved_1920[128];
};

#pragma pack(pop)

static_assert(sizeof(DeviceInfoBlock) == 2048 && std::is_trivially_copyable_v<DeviceInfoBlock>);
static_assert(offsetof(DeviceInfoBlock, adc_running) == 10);
static_assert(offsetof(DeviceInfoBlock, adc_channel_mask) == 12);
static_assert(offsetof(DeviceInfoBlock, adc_channel_count) == 24);
static_assert(offsetof(DeviceInfoBlock, gain_code) == 28);
static_assert(offsetof(DeviceInfoBlock, connection_kind) == 92);
static_assert(offsetof(DeviceInfoBlock, gain) == 96);
static_assert(offsetof(DeviceInfoBlock, preamplifier_code) == 352);
static_assert(offsetof(DeviceInfoBlock, preamplifier_gain) == 416);
static_assert(offsetof(DeviceInfoBlock, attenuation) == 680);
static_assert(offsetof(DeviceInfoBlock, adc_external_start) == 712);
static_assert(offsetof(DeviceInfoBlock, adc_mode) == 720);
static_assert(offsetof(DeviceInfoBlock, dac_external_clock) == 724);
static_assert(offsetof(DeviceInfoBlock, adc_rate_hz) == 728);
static_assert(offsetof(DeviceInfoBlock, adc_rate_code) == 752);
static_assert(offsetof(DeviceInfoBlock, adc_ring_words) == 776);
static_assert(offsetof(DeviceInfoBlock, adc_position) == 784);
static_assert(offsetof(DeviceInfoBlock, adc_bits) == 796);
static_assert(offsetof(DeviceInfoBlock, digital_lines) == 804);
static_assert(offsetof(DeviceInfoBlock, adc_resolution_v) == 808);
static_assert(offsetof(DeviceInfoBlock, adc_channels) == 832);
static_assert(offsetof(DeviceInfoBlock, flag) == 840);
static_assert(offsetof(DeviceInfoBlock, change_counter) == 884);
static_assert(offsetof(DeviceInfoBlock, sync_words) == 904);
static_assert(offsetof(DeviceInfoBlock, clock_status) == 914);
static_assert(offsetof(DeviceInfoBlock, name) == 948);
static_assert(offsetof(DeviceInfoBlock, driver_version) == 980);
static_assert(offsetof(DeviceInfoBlock, dac_running) == 1048);
static_assert(offsetof(DeviceInfoBlock, dac_channel_mask) == 1060);
static_assert(offsetof(DeviceInfoBlock, dac_rate_hz) == 1072);
static_assert(offsetof(DeviceInfoBlock, dac_rate_code) == 1096);
static_assert(offsetof(DeviceInfoBlock, released) == 1108);
static_assert(offsetof(DeviceInfoBlock, digital_output_enable) == 1120);
static_assert(offsetof(DeviceInfoBlock, exchanged_words) == 1140);
static_assert(offsetof(DeviceInfoBlock, count_word) == 1156);
static_assert(offsetof(DeviceInfoBlock, adc_channel_resolution_v) == 1172);
static_assert(offsetof(DeviceInfoBlock, dac_output_resolution_v) == 1300);
static_assert(offsetof(DeviceInfoBlock, adc_offsets) == 1336);
static_assert(offsetof(DeviceInfoBlock, start_time) == 1480);
static_assert(offsetof(DeviceInfoBlock, device_clock_s) == 1488);
static_assert(offsetof(DeviceInfoBlock, clock_offset_ns) == 1496);
static_assert(offsetof(DeviceInfoBlock, clock_synchronised) == 1513);
static_assert(offsetof(DeviceInfoBlock, ptp_role) == 1515);

/// What a module of type 12 tells about its sensor in bytes 66 to 91 of the block.
struct SensorSummary {
  std::uint16_t state = 0;  ///< 0 when the unit and the reference are valid.
  std::string unit;         ///< windows-1251, at most 20 bytes.
  float reference = 0;
};

SensorSummary ReadSensorSummary(const DeviceInfoBlock& block);
void WriteSensorSummary(const SensorSummary& summary, DeviceInfoBlock& block);

}  // namespace qelora::qxadc

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "server/shared/channel_records.h"
#include "server/shared/client_records.h"

namespace qelora::server {

inline constexpr char kServerInfoMappingName[] = "DportShr";

/// `ChanParam` has three parts of kMaxChannels records: live channels, copies kept for channels that are gone, and
/// published channels.
inline constexpr int kFirstSavedParam = kMaxChannels;
inline constexpr int kFirstVirtualParam = 2 * kMaxChannels;

/// What a rate that is not above zero counts as.
inline constexpr float kFallbackRateHz = 20000;

/// The rate of the signals that the server shows when it has no other channel.
inline constexpr float kDemoRateHz = 100;

/// Volts per unit, and the level of 0 dB, of a channel that nobody has set up.
inline constexpr double kDefaultSense = 0.001;
inline constexpr double kDefaultReference = 0.001;

enum class ServerState : std::int32_t { kStarting = -1, kAbsent = 0, kRunning = 1 };

/// The player writes kEnter and kLeave; the server answers with kPlayback and kLive.
enum class PlaybackMode : std::int32_t { kLeave = -1, kLive = 0, kEnter = 1, kPlayback = 2 };

/// The player writes kStart, kStop and kSeek; the server answers with kPlaying and kIdle.
enum class PlaybackCommand : std::int32_t { kStop = -1, kIdle = 0, kStart = 1, kPlaying = 2, kSeek = 3 };

/// A client changes its records and writes kRequested; the server writes kRebuilding, and kDone when it has finished.
/// The server must use Change(kRebuilding, kDone), which keeps a request that came in meanwhile.
enum class ChangeFlag : std::int32_t { kDone = 0, kRequested = 1, kRebuilding = 2 };

/// The last settings given to each ADC module's three-channel modulator.
struct PwmTables {
  using PerModule = std::array<std::int32_t, kMaxModules>;
  PerModule present;
  PerModule rate;
  PerModule period;
  std::array<PerModule, 3> duty;
  std::array<PerModule, 2> shift;  ///< Of channels 1 and 2.
  std::array<PerModule, 3> running;
};
static_assert(offsetof(PwmTables, rate) == 200);
static_assert(offsetof(PwmTables, period) == 400);
static_assert(offsetof(PwmTables, duty) == 600);
static_assert(offsetof(PwmTables, shift) == 1200);
static_assert(offsetof(PwmTables, running) == 1600);

/// NMEA text on its way from a receiver or a played record to whoever reads it.
struct GpsTextS {
  std::array<char, 400> characters;
  SharedWord<std::int32_t> read_index;
  SharedWord<std::int32_t> write_index;
};
static_assert(offsetof(GpsTextS, read_index) == 400);
static_assert(offsetof(GpsTextS, write_index) == 404);

#pragma pack(push, 4)

/// The block through which the server, its clients and the player share state. See docs/formats/server-block.md.
struct ServerInfoS {
  SharedWord<ServerState> ServerAlive;  ///< A killed server leaves kRunning behind: ask CurrentServerState().
  SharedWord<std::int32_t> DemoMode;
  SharedWord<PlaybackMode> ReaderMode;
  SharedWord<PlaybackCommand> ReaderCommand;
  SharedWord<std::int32_t> reader_paused;
  SharedWord<std::int32_t> reader_paced;  ///< Non-zero plays at about real time.
  SharedWord<std::int32_t> status;        ///< 1 once the server has its rings.
  char ReaderFolder[400];
  std::int32_t unused_428;
  SharedWord<float> ReaderPosition;  ///< Seconds.
  SharedWord<std::int32_t> playback_busy;
  SharedWord<std::uint32_t> ServerWnd;

  SharedWord<std::int32_t> adc_module_count;
  std::array<ModuleS, kMaxModules> Module;
  SharedWord<std::int32_t> dac_module_count;
  std::int32_t unused_114452;
  std::array<ModuleS, kMaxModules> ModuleDac;

  /// The list holds the ADC (or playback) channels, then the DAC channels, then the published ones.
  SharedWord<std::int32_t> QuanChan;
  SharedWord<std::int32_t> adc_channel_count;
  SharedWord<std::int32_t> dac_channel_count;
  SharedWord<std::int32_t> virtual_channel_count;
  SharedWord<std::int32_t> playback_channel_count;
  std::int32_t unused_228476;
  std::array<ChanParamS, 3 * kMaxChannels> ChanParam;
  std::array<AdcCorrection, 2 * kMaxChannels> adc_correction;  ///< ADC.dat.
  std::array<double, kMaxChannels> preamplifier_factor;        ///< prus.dat.
  std::array<ChanEntryS, 2 * kMaxChannels> ChanEntry;
  std::array<PhysChanS, 2 * kMaxChannels> PhysChan;

  SharedWord<std::int32_t> dac_echo_enabled;
  SharedWord<ChangeFlag> dac_requests_changed;
  SharedWord<std::int32_t> dac_request_count;
  std::array<DacReqS, kMaxDacChannels> DacReq;

  std::array<ClientSlotS, kClientSlots> ClientSlot;

  std::array<SharedWord<std::int32_t>, kMaxChannels> use_marks;   ///< Playback reads only marked channels.
  std::array<SharedWord<std::int32_t>, kMaxChannels> positioned;  ///< Those that have the newest block of playback.
  std::int32_t unused_1927092;
  std::array<FileChanS, kMaxChannels> FileChan;
  double device_fill_level;

  std::array<VirtChanS, kMaxChannels> VirtChan;
  SharedWord<ChangeFlag> virtual_channels_changed;

  PwmTables pwm;
  std::int32_t unused_2560196;

  SharedWord<float> gps_shift_s;
  GpsTextS GpsTextRing;
  std::int32_t unused_2560612;
  TimeRecord start_time;  ///< Time zero of every channel.
  TimeRecord latest_start_time;
  std::uint32_t gps_open_file;
  std::int32_t gps_file_position;
  std::int32_t gps_file_length;
  SharedWord<std::int32_t> gps_satellites;
  SharedWord<std::int32_t> gps_advance_s;
  SharedWord<std::int32_t> gps_sync_enabled;
  SharedWord<std::uint64_t> start_utc_time;  ///< Non-zero asks for a start timed by GPS.
  std::int32_t unused_2560680;
  SharedWord<std::int32_t> StopRequest;
  std::int32_t first_use;  ///< Always 0: a fresh mapping needs no clearing.
};

#pragma pack(pop)

static_assert(std::is_trivially_copyable_v<ServerInfoS>);
static_assert(sizeof(ServerInfoS) == 2'560'692);
static_assert(offsetof(ServerInfoS, DemoMode) == 4);
static_assert(offsetof(ServerInfoS, ReaderMode) == 8);
static_assert(offsetof(ServerInfoS, ReaderCommand) == 12);
static_assert(offsetof(ServerInfoS, reader_paused) == 16);
static_assert(offsetof(ServerInfoS, reader_paced) == 20);
static_assert(offsetof(ServerInfoS, status) == 24);
static_assert(offsetof(ServerInfoS, ReaderFolder) == 28);
static_assert(offsetof(ServerInfoS, ReaderPosition) == 432);
static_assert(offsetof(ServerInfoS, playback_busy) == 436);
static_assert(offsetof(ServerInfoS, ServerWnd) == 440);
static_assert(offsetof(ServerInfoS, adc_module_count) == 444);
static_assert(offsetof(ServerInfoS, Module) == 448);
static_assert(offsetof(ServerInfoS, dac_module_count) == 114'448);
static_assert(offsetof(ServerInfoS, ModuleDac) == 114'456);
static_assert(offsetof(ServerInfoS, QuanChan) == 228'456);
static_assert(offsetof(ServerInfoS, adc_channel_count) == 228'460);
static_assert(offsetof(ServerInfoS, dac_channel_count) == 228'464);
static_assert(offsetof(ServerInfoS, virtual_channel_count) == 228'468);
static_assert(offsetof(ServerInfoS, playback_channel_count) == 228'472);
static_assert(offsetof(ServerInfoS, ChanParam) == 228'480);
static_assert(offsetof(ServerInfoS, adc_correction) == 1'327'656);
static_assert(offsetof(ServerInfoS, preamplifier_factor) == 1'336'328);
static_assert(offsetof(ServerInfoS, ChanEntry) == 1'338'496);
static_assert(offsetof(ServerInfoS, PhysChan) == 1'390'528);
static_assert(offsetof(ServerInfoS, dac_echo_enabled) == 1'472'912);
static_assert(offsetof(ServerInfoS, dac_requests_changed) == 1'472'916);
static_assert(offsetof(ServerInfoS, dac_request_count) == 1'472'920);
static_assert(offsetof(ServerInfoS, DacReq) == 1'472'924);
static_assert(offsetof(ServerInfoS, ClientSlot) == 1'476'124);
static_assert(offsetof(ServerInfoS, use_marks) == 1'924'924);
static_assert(offsetof(ServerInfoS, positioned) == 1'926'008);
static_assert(offsetof(ServerInfoS, FileChan) == 1'927'096);
static_assert(offsetof(ServerInfoS, device_fill_level) == 2'113'544);
static_assert(offsetof(ServerInfoS, VirtChan) == 2'113'552);
static_assert(offsetof(ServerInfoS, virtual_channels_changed) == 2'557'992);
static_assert(offsetof(ServerInfoS, pwm) == 2'557'996);
static_assert(offsetof(ServerInfoS, gps_shift_s) == 2'560'200);
static_assert(offsetof(ServerInfoS, GpsTextRing) == 2'560'204);
static_assert(offsetof(ServerInfoS, start_time) == 2'560'616);
static_assert(offsetof(ServerInfoS, latest_start_time) == 2'560'632);
static_assert(offsetof(ServerInfoS, gps_open_file) == 2'560'648);
static_assert(offsetof(ServerInfoS, gps_file_position) == 2'560'652);
static_assert(offsetof(ServerInfoS, gps_file_length) == 2'560'656);
static_assert(offsetof(ServerInfoS, gps_satellites) == 2'560'660);
static_assert(offsetof(ServerInfoS, gps_advance_s) == 2'560'664);
static_assert(offsetof(ServerInfoS, gps_sync_enabled) == 2'560'668);
static_assert(offsetof(ServerInfoS, start_utc_time) == 2'560'672);
static_assert(offsetof(ServerInfoS, StopRequest) == 2'560'684);
static_assert(offsetof(ServerInfoS, first_use) == 2'560'688);

/// True from the player's request to enter file mode until the server is back on live data.
inline bool InFileMode(const ServerInfoS& info) {
  return info.ReaderMode != PlaybackMode::kLive;
}

/// True while the list holds a record's channels: from some time after the player's request until shortly before the
/// server is back on live data.
inline bool ListsRecord(const ServerInfoS& info) {
  return info.playback_channel_count > 0;
}

/// The rate by which list entry `channel` turns sample counts into seconds, for the server and its clients alike.
inline float ChannelRateHz(const ServerInfoS& info, int channel) {
  const ChanEntryS& entry = info.ChanEntry[channel];
  double rate_hz = entry.Freq;
  if (ListsRecord(info)) {
    rate_hz = info.FileChan[channel].rate_hz;
  } else if (entry.Kind == ChannelKind::kAdc && entry.ModuleIndex >= 0 && entry.ModuleIndex < kMaxModules) {
    rate_hz = info.Module[entry.ModuleIndex].Info.adc_rate_hz;
  }
  return rate_hz > 0 ? static_cast<float>(rate_hz) : kFallbackRateHz;
}

}  // namespace qelora::server

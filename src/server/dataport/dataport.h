#pragma once

#include <QObject>
#include <QString>
#include <QVariant>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "server/dataport/channel_ref.h"
#include "server/dataport/codes.h"
#include "server/shared/channel_kind.h"
#include "server/shared/notice.h"
#include "server/shared/ring_layout.h"
#include "server/shared/sample_time.h"

namespace qelora::server {
struct ServerInfoS;
}

namespace qelora::dataport {

using server::ChannelKind;
using server::ModifyReason;
using server::SampleAtTime;
using server::TimeOfSample;

/// What Triger sets. The negative of each reads it instead.
enum TriggerSetting : int { kExternalStart = 1, kExternalClock = 2, kExternalClockRate = 3, kMasterSync = 4 };

struct Options {
  /// The program's top-level platform window, which the server's watchdog closes when the client stops reading.
  std::uint32_t host_window = 0;
  /// For a host without an event loop: events are emitted from inside NumFileUsed and CurrentTime, and only the latest
  /// is kept.
  bool polled_events = false;
  /// False for a program that lives only as long as its server: connecting then times out at once unless one runs.
  bool starts_server = true;
  /// For a publisher that sets its channels' identities: AddVirtualChannel and DeleteVirtualChannel then do not shift
  /// them along with the numbers, so no reader ever finds another channel under the identity that it follows.
  bool keeps_identities = false;
};

/// A program's door to the data server: it lists channels, reads their samples straight from the shared rings, writes
/// DAC outputs and publishes channels of its own.
///
/// Every method may be called from any thread, and a write never holds up a read. Events arrive on the thread that made
/// the control. A process may have several controls; each takes its own slot.
///
/// Three kinds of number name a channel: `channel` is an index in the server's list and may shift at every Modify event
/// (keep its Ref); `dac_channel` counts the outputs of all modules; `virtual_channel` counts this control's own
/// published channels. Times are seconds from the server's time zero, and a block is named by the time just *after* its
/// last sample. What is missing, as while the modules pause, is NaN. Results are named in codes.h.
class CDataportCtrl : public QObject {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{F563E0CD-C570-411B-BE7E-8C45A1702895}")
  Q_CLASSINFO("ProgID", "DATAPORT.DATAPORTCtrl.1")

 public:
  /// Throws std::runtime_error when the shared block cannot be mapped.
  explicit CDataportCtrl(QObject* parent = nullptr, const Options& options = {});
  /// Disconnects.
  ~CDataportCtrl() override;

  /// Sets Options::host_window later.
  void SetHostWindow(std::uint32_t window);

  // Connection ------------------------------------------------------------------------------------------------------

  /// Connects for reading, and starts the server when none runs. Does nothing when already connected.
  int Connect();
  /// Connects for writing DAC outputs, and takes `dac_channel` unless it is negative. Also upgrades a connection.
  int ConnectDac(int dac_channel);
  /// Connects and publishes `count` channels, to be described with VrtChnInfo. Does nothing when already connected.
  int ConnectVrtCh(int count);
  /// Gives back the slot with all its DAC and published channels. The server ends with its last client.
  int Disconnect();
  /// Disconnect, then waits until the server has stopped the outputs. Always 0.
  int DisconnectDac(int dac_channel);
  /// Disconnect, then waits until the channels have left the list. It does not ask the server to end.
  int DisconnectVrtCh();
  /// How many controls of this program are connected now, this one included.
  int OrderConnected() const;
  /// The lowest number from 1 that no other control of this program had when this one connected; 0 when not connected.
  int InstanceNumber() const;
  /// The server block itself, for the player. Valid as long as the control.
  server::ServerInfoS& PointAllInfo() const;

  // Reading ---------------------------------------------------------------------------------------------------------

  /// Call on every poll for each channel read: it keeps the watchdog away and lets playback advance. See UseCode.
  int NumFileUsed(int channel);
  /// The time just after the newest sample (of the last pulse, for a pulse channel), or a negative code.
  /// Channel -1 - k gives the start of played file k in seconds since 1970.
  double CurrentTime(int channel);
  /// How far the channel has come in the time of `lead`: it has all moments up to there, each by its `ClockLag`.
  double CurrentTime(int channel, int lead, int decade = 0);
  /// Fills `data` with the block that ends at `time_s`; at most 0.9 of the decade's ring. Decades above 0 end 20 of
  /// their own samples earlier. A block not yet written, or already overwritten, reads as zeros, as does what lies
  /// before time zero. See ReadCode.
  int GetData(int channel, int decade, double time_s, std::span<float> data);
  /// CurrentTime of a continuous channel counted in samples at Frequency(channel), or a negative code.
  std::int64_t CurrentSample(int channel);
  /// The time that the channel's first stored sample has now; 0 for one that is not listed. That of an output's echo
  /// moves with each restart of the modules, which drops the output's queue; others only as time codes correct them.
  double OriginTime(int channel) const;
  /// GetData of the block that ends at sample boundary `end`, which counts decade-0 samples whatever the decade. What
  /// lies before time zero is missing, and reads as NaN.
  int GetSamples(int channel, int decade, std::int64_t end, std::span<float> data);
  /// Fetches the memory of a channel's decade 0, whose first use would hold up a reader.
  void TouchRing(int channel) const;
  /// GetData at any rate: from the decade of that rate, else interpolated linearly from the next faster one.
  int GetDatawFreq(int channel, float rate_hz, double time_s, std::span<float> data);
  /// GetData of at most half a ring that reports neither NaN nor overwritten samples.
  int GetDataNet(int channel, int decade, double time_s, std::span<float> data);
  /// Only checks that `data` holds a `float*` that is not null.
  int GetDataVar(int channel, int decade, double time_s, int size, const QVariant& data) const;

  // Channel facts ---------------------------------------------------------------------------------------------------

  /// What `read` returns. It is called again when the server has changed its list meanwhile, so all that it asks of
  /// several channels belongs to one list.
  template <typename Read>
  auto ReadList(Read read) const {
    decltype(read()) result;
    CallWhileSettled([&] { result = read(); });
    return result;
  }

  int QuanChan() const;
  /// Hz; 20000 when there is no such channel.
  float Frequency(int channel) const;
  /// The channel's name. Like every text, empty when there is no such channel.
  QString Commentary(int channel) const;
  /// The channel's unit.
  QString Conversion(int channel) const;
  /// The device or program that the channel comes from, for display.
  QString GroupName(int channel) const;
  /// Full scale, in the channel's unit.
  float MaxLevel(int channel) const;
  /// The smallest step, in the channel's unit.
  float MinLevel(int channel) const;
  /// The level of 0 dB.
  float Reference(int channel) const;
  /// The present peak, 0 to 1 of full scale; 0 for an input that gives no signal.
  float CurLevel(int channel) const;
  /// Volts per unit; 0.001 when there is no such channel.
  float Sense(int channel) const;
  /// The outside amplifier's factor; 1 when there is no such channel.
  float GetAmplify(int channel) const;
  /// The DC shift.
  float ShifLevel(int channel) const;
  /// 1 when the charge amplifier is on.
  int PrusEna(int channel) const;
  /// Name of the frequency-response correction file.
  QString AFCH(int channel) const;
  /// The kind modulo 100, or a negative code.
  int GetStatus(int channel) const;
  /// GetStatus by name; empty when there is no such channel.
  std::optional<ChannelKind> Kind(int channel) const;
  /// Whether it is of the record that is being played, where channels are known by their places. The list tells: it has
  /// them from some time after the player's request until shortly before the server is back on live data.
  bool IsPlayed(int channel) const;
  /// Whether no signal comes from there: the module is gone, the input is switched off, or there is no such channel.
  bool IsAway(int channel) const;
  /// Whether a recorder or a meter of many channels takes it: it is neither away nor `ChannelKind::kOtherPublished`.
  bool IsInService(int channel) const;
  /// Whether a program has published nothing but NaN there for so long that what it is made of must be away. Readers go
  /// on with it, as its samples do: the next one may be a value.
  bool IsValueless(int channel) const;
  /// Stores the identity, which outlives rebuilds of the list and may be negative.
  int IdChan(int channel, int* id) const;
  /// IdChan as a value; empty when there is no such channel.
  std::optional<int> ChannelId(int channel) const;
  /// The first channel with that identity.
  std::optional<int> FindChannelById(int id) const;
  /// What to keep of a channel that is chosen by its index; empty when there is no such channel.
  std::optional<ChannelRef> Ref(int channel) const;
  /// Where the chosen channel stands now: the very one, or else the first that has been listed since under its
  /// identity, such as that of a program started again. Empty while it is away.
  std::optional<int> Locate(const ChannelRef& chosen) const;
  /// The channels that have left the list lately: for `dataport::Locate` in a copy of the list.
  std::vector<Departure> Departures() const;
  /// The first channel with that name.
  std::optional<int> FindChannelByName(const QString& name) const;

  /// The module's type code, plus 100 for a DAC channel.
  int TypeAdc(int channel) const;
  /// The module's device number.
  int NumDSP(int channel) const;
  /// The input within its module; 100 for a DAC channel.
  int NumPhChan(int channel) const;
  /// The module's index, as the device methods take it.
  int NumModule(int channel) const;
  /// How many inputs of the channel's module are switched on.
  int WorkChanADC(int channel) const;
  /// How many ADC modules there are.
  int QuanDSP() const;
  /// How many inputs a module has, or a ModuleCode.
  int QuanPhChan(int module) const;

  /// Ring length of decade 0, in samples.
  int BufferSize() const;
  int DecadeBufferSize(int decade) const;
  /// Start of the ring of decade 0 to 3 in the ring mapping, in samples.
  int NullPointer(int channel, int decade) const;
  /// Write position in the ring of decade 0 to 3.
  int Pointer(int channel, int decade) const;

  // Server facts; these need no connection -------------------------------------------------------------------------

  /// Non-zero while a record is played in place of live data.
  int IsFileGPS() const;
  /// Time zero in seconds since 1970; 0 while there is none, as before the modules have started.
  double GetStartTime() const;
  /// Changes whenever the channels have begun at a new time zero, as with a timed start: a time before that and one
  /// after it cannot be compared.
  std::uint32_t TimeZeros() const;
  /// The same for a worker before each of its passes. What its thread publishes from then on has been made of samples
  /// since that time zero, and is forgotten with them when it comes after the next one.
  std::uint32_t FollowTimeZeros() const;
  /// Time zero as the computer's clock would name it now: `GetStartTime` plus the steps that the clock has made since.
  /// Add a channel time to label a moment. The same as `GetStartTime` where a record, GPS or time codes give the time.
  double StartTimeByClock() const;
  /// The same for one channel's times. Without codes or pauses its module's clock may stray by seconds a day.
  double StartTimeByClock(int channel) const;
  /// How much earlier in its own time a channel has the moment `at_s` of `lead`, because its module's clock has fallen
  /// behind since the last pause: two may part by a third of a second in an hour. It is always the same for one moment.
  /// From one to the next it changes now and then, by 20 ms, and blocks from before and after that do not join.
  /// Channels of one rate stay in step: they are whole samples of the decade apart. 0 where nothing tells by which
  /// clock a published channel goes.
  double ClockLag(int channel, int lead, double at_s, int decade = 0) const;
  /// The latest moment of `lead` that still has the lag before that of `at_s`.
  double ClockLagSince(int channel, int lead, double at_s) const;
  /// Seconds that have passed since time zero, whatever steps the computer's clock has made; in file mode the playback
  /// position. Negative while time zero is still to come.
  double WorkingTime() const;
  /// A negative `channel` stores the server's status word; any other does nothing.
  int SetChannelStatus(int channel, int status);
  /// Sends every client an event: `kind` 1 Modify, 2 FileMode, 3 StartFile, 4 SetTime (`value` in milliseconds).
  int TalkAbout(int kind, int value);

  // Writing ---------------------------------------------------------------------------------------------------------

  /// Writes the block that ends at `time_s` to a DAC channel taken over a DAC connection, else to a published channel.
  ///
  /// DAC samples are mV before the attenuator, and must start at least 40 ms (32-bit outputs: 180 ms) ahead of the
  /// device. A block that the device reaches before it is stored whole is taken back: kOutOfTime.
  /// A published block is at most 125,000 samples; the call waits up to 200 ms for the server to take the
  /// previous one, and samples skipped between two blocks read as NaN. See WriteCode.
  int PutData(int channel, double time_s, std::span<const float> data);
  /// PutData with its own codes that leaves gaps as they are, drives only an output with a single holder, and takes
  /// DAC samples as mV after the attenuator.
  int PutDataNet(int channel, double time_s, std::span<const float> data);

  // DAC channels ----------------------------------------------------------------------------------------------------

  int MaxQuanChanDac() const;
  /// How many clients hold the output: 0 when it is free. Needs no connection.
  int IsFreeChanDac(int dac_channel) const;
  /// Whether a program drives that output of a device, or has left samples for it behind. True also while the server
  /// looks for the module of a taken output. Needs no connection.
  bool IsOutputInUse(int type, int dsp, int output) const;
  /// Takes the output, and waits until the server has started it.
  int SetChanDac(int dac_channel);
  /// Gives back an output that this control took.
  int RemChanDac(int dac_channel);
  /// Returns the list index of the output's echo, whose CurrentTime is the output's clock, and stores its identity.
  int IdChanDac(int dac_channel, int* id = nullptr) const;
  /// The output's rate in Hz, or a DacRateCode.
  float FrequencyDac(int dac_channel) const;
  /// The output's analogue factor, 0 to 1.
  float GetAttenuation(int dac_channel) const;
  /// Raising it waits until the queue of a holder that has died or left is dropped, and gives kNotAnswered if it is
  /// not.
  int SetAttenuation(int dac_channel, float factor);
  /// Name and serial number of the output's module.
  QString DacGroupName(int dac_channel) const;

  // Published channels ----------------------------------------------------------------------------------------------

  /// Describes the channel. It also resets its group name and status, so set those afterwards.
  int VrtChnInfo(int virtual_channel, const QString& name, const QString& unit, float rate_hz, float max_level,
                 float min_level, float reference);
  int SetGroupName(int virtual_channel, const QString& name);
  /// Names the channel from which this one is made, by its `ChannelRef::number`. Both go by one clock.
  int SetSource(int virtual_channel, std::int32_t number);
  /// ChannelKind::kPulse also empties the channel's pulse table.
  int SetStatus(int virtual_channel, ChannelKind kind);
  int SetID(int virtual_channel, int id);
  /// Returns the channel's list index and stores its identity.
  int IdChanVirt(int virtual_channel, int* id = nullptr) const;
  /// Whether this control publishes the channel at that place of the list.
  bool IsOwn(int channel) const;
  /// Inserts `quantity` channels (or as many as fit) before number `index`, and waits until they are listed.
  int AddVirtualChannel(int index, int quantity);
  /// Removes `quantity` channels from number `index` on; the later ones move down.
  int DeleteVirtualChannel(int index, int quantity);
  /// Gives number i to channel `order[i]`, for each i. Whoever reads a channel by its Ref stays on it.
  int ReorderVirtualChannels(std::span<const int> order);

  // Pulse channels: time-stamped records in place of a continuous signal ---------------------------------------------

  int PutPulse(int virtual_channel, double time_s, std::span<const float> data);
  /// Stores the time, sample count and index of the newest pulse through those pointers that are not null.
  int GetInfLast(int channel, double* time_s, int* size, int* index) const;
  int GetInfIndex(int channel, double* time_s, int* size, int index) const;
  /// Copies the pulse's samples, as many as `data` holds.
  int GetPulse(int channel, int index, std::span<float> data) const;

  // GPS; these need no connection -----------------------------------------------------------------------------------

  /// Appends at most 400 characters of NMEA text.
  int PutDataGPS(const QString& nmea);
  /// Takes up to `max_size` (at least one) of the characters that nobody has taken yet.
  QString GetDataGPS(int max_size);
  int SetShiftGPS(float seconds);
  float GetShiftGPS() const;
  /// Stores `enable` unless it is negative, and returns the setting.
  int enaGPSync(int enable);
  /// Stores the lead of a timed start if it is above 0, and returns the setting.
  int advanceGPS(int seconds);
  /// Stores the number of visible satellites unless it is negative.
  int satGPS(int satellites);
  /// Asks the server to restart the modules at that time.
  int SetStartUTCTime(std::uint64_t utc_time);
  /// Accepted and ignored.
  int timeGPS(std::uint64_t utc_time);

  // Digital port and PWM of ADC module `module`. See DeviceCode ------------------------------------------------------

  int SetDigOutEnable(int module, int mask);
  int GetDigOutEnable(int module);
  int GetDigInput(int module);
  int GetDigOutput(int module);
  int SetDigOutput(int module, int word);
  int SetBitDigOutput(int module, int bit);
  int ClrBitDigOutput(int module, int bit);
  /// 1 when the module has a modulator. Ask it before the other PWM methods.
  int GetPWMEnable(int module);
  int SetFreqPWM(int module, int rate, int period);
  /// `shift` applies to PWM channels 1 and 2.
  int SetOnDutyPWM(int module, int pwm_channel, int duty, int shift);
  int RegulatorPWM(int module, std::span<const float> data);
  int StartPWM(int module, int pwm_channel);
  int StopPWM(int module, int pwm_channel);

  // Module settings; these need no connection. In the first four, module -1 - k is DAC module k ----------------------

  float GetFrequency(int module);
  /// Returns the rate that the module took.
  float SetFrequency(int module, float rate_hz);
  /// Entry `index` of the module's list of rates.
  float GetNextFreq(int module, int index);
  /// Sets a TriggerSetting from, or reads its negative into, `*value` (`*rate_hz` for kExternalClockRate).
  int Triger(int module, int setting, int* value, float* rate_hz);
  /// Switches the input unless `on` is negative, and returns its state.
  int OnOffChannel(int module, int input, int on);
  /// Makes the input differential or single-ended unless `differential` is negative, and returns its mode.
  int SetSinDiffChannel(int module, int input, int differential);
  /// How many lines the digital port has.
  int GetDigBits(int module);
  /// Switches the input's sensor supply. See IcpCode.
  int SetICP(int module, int input, int on);
  int GetICP(int module, int input);
  /// Stop makes the server halt all modules until Start, or until the connected control that asked has died.
  int Stop();
  int Start();

 signals:
  /// The list or a description changed (a ModifyReason): look the channels up again by identity.
  void Modify(int reason);
  /// 1 when a record replaces the live channels, 0 when they are back.
  void FileMode(int reading);
  /// Playback started.
  void StartFile(int start);
  /// Playback jumped to that time.
  void SetTime(float time_s);
  /// Something the user should see in a message box; it is already in the journal. Emitted on the connecting thread.
  void Alert(const QString& caption, const QString& text);

 private:
  void CallWhileSettled(const std::function<void()>& read) const;

  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace qelora::dataport

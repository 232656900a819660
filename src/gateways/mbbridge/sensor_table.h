#pragma once

#include <QByteArray>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "gateways/mbbridge/channel_exchange.h"
#include "gateways/mbbridge/event_channels.h"
#include "gateways/mbbridge/sensor_log.h"

namespace qelora::mbbridge {

enum class SampleMode { kUndetermined = -1, kSingleValue = 0, kBlock = 1 };

/// A measuring channel of a sensor.
struct SensorRecord {
  QString Name() const;
  int DataAddress() const { return base_register + offsetof(formats::ChannelStructure, value) / 2; }
  /// Only such a channel is polled and published.
  bool IsUsable() const { return IsUsableRate(image.rate_hz); }

  formats::ChannelStructure image;
  int base_register = 0;
  SampleMode mode = SampleMode::kUndetermined;
  formats::ModbusSamples format = formats::ModbusSamples::kFloats;  ///< Of its blocks.
  std::vector<float> unsure = {};  ///< The first reply, if it looks like a value with the rate, and may be two samples.
  Time next_poll = {};
  std::shared_ptr<SampleRing> ring = std::make_shared<SampleRing>(image.rate_hz);
};

/// A node that has answered.
struct Sensor {
  /// Null when it has none.
  SensorRecord* FirstUsableChannel();
  SensorAddress EventStream() const { return {address.interface, address.node + 1}; }

  SensorAddress address;
  std::vector<SensorRecord> channels = {};
  std::optional<formats::SensorIdentity> identity = {};
  int identity_register = 0;
  Time last_data = {};
  Time last_known = {};         ///< When it last was certain to be the same sensor.
  Time next_question = {};      ///< Whether it still is.
  int first_unsure = 0;         ///< The structures from this register on are still to be read again for that.
  int lost_answers = 0;         ///< To the question that now stands.
  Time next_poll = {};          ///< Of any channel: an earlier reply that does not say whose it is may still come.
  Time next_patience = {};      ///< See `MayBePatient`.
  bool needs_patience = false;  ///< It was silent, and answered when its reply was waited for longer.
  int lost_replies = 0;         ///< To its walk, since the last that came.
  int lost_step = 0;            ///< The register at which the walk then stands.

  int event_channel_count = 0;
  std::optional<Time> next_event_read = {};  ///< Empty unless its events are read.
  QByteArray event_bytes = {};               ///< Not yet a whole frame.

  // What the log has been told, and is not told again.
  bool is_announced = false;
  bool has_reported_rate = false;
  bool is_dropping_events = false;
};

/// All that is known of the sensors. It belongs to the engine's thread, and shows its channels to the data thread and
/// its identities to other programs.
class SensorTable {
 public:
  static constexpr std::size_t kMostChannels = 1000;

  SensorTable(const InterfaceTable& interfaces, formats::SensorMap& map, EventChannels& events,
              ChannelExchange& exchange, const SensorLog& log);

  /// Null when unknown.
  Sensor* Find(SensorAddress address);
  /// Whether that sensor would be found at another address, and take none from the others. Its events and theirs have
  /// the next one.
  bool MayMove(const Sensor& sensor, int node, Time now);
  /// What to ask that node in its turn. One that shows a channel is asked only where its walk has stopped, and so is an
  /// SPI board's controller that has told its identity. Where a sensor has been lost, its reply is waited for longer.
  std::optional<SensorTransfer> Probe(SensorAddress address);

  /// It has one, whose reply came too late.
  void NoteAnswer(SensorAddress address) { ever_found_.insert(address); }

  /// The sensor at that address, without the channels and events of an earlier walk.
  Sensor& BeginWalk(SensorAddress address);
  /// False when the table is full.
  bool AddChannel(Sensor& sensor, int base_register, const formats::ChannelStructure& image, Time now);
  void SetIdentity(Sensor& sensor, int base_register, const formats::SensorIdentity& identity);
  /// To be called when the sensor has given data. After a silence another one may have been put in its place: then its
  /// samples are held until all that it has told of itself has been read again, and this returns a question for that
  /// unless one is under way.
  std::optional<SensorTransfer> NoteData(Sensor& sensor, Time now) const;
  /// Takes the answer to a question, and returns the next. When it is another sensor the former one is forgotten, and
  /// that is a probe.
  std::optional<SensorTransfer> Recognise(Sensor& sensor, const SensorTransfer& answer, Time now);
  /// Takes the descriptions of the sensor's channels from its value area.
  void RefreshChannels(SensorAddress address, QByteArrayView values);

  /// `time` is that of a `SampleRead`.
  void AppendSamples(const Sensor& sensor, const SensorRecord& channel, std::span<const float> samples,
                     SampleRead::Kind kind, Time time) const;
  void AppendIntegers(const Sensor& sensor, const SensorRecord& channel, QByteArrayView integers, SampleRead::Kind kind,
                      Time time) const;

  /// The poll that has been due longest, else a read of events.
  std::optional<SensorTransfer> SchedulePoll(int interface, Time now);
  /// When SchedulePoll will next have one; Time::max() for never.
  Time NextPollTime(int interface);

  /// Forgets, and logs, the sensors that have given no data for 20 s. It is called twice a second, and the time during
  /// which the program stood still does not count.
  void DropSilentSensors(Time now);
  /// Forgets the sensors of an interface. Those of a board are logged.
  void DropInterface(int interface);

 private:
  using Sensors = std::map<SensorAddress, Sensor>;

  struct SensorRange {
    Sensors::iterator begin() const { return first; }
    Sensors::iterator end() const { return last; }

    Sensors::iterator first;
    Sensors::iterator last;
  };

  SensorRange SensorsOf(int interface) {
    return {sensors_.lower_bound({interface, 0}), sensors_.lower_bound({interface + 1, 0})};
  }
  bool IsAsKnown(const Sensor& sensor, const SensorTransfer& answer) const;
  /// Whether to wait longer for that silent sensor's reply. A line can afford that once a second, and the sensors take
  /// turns.
  bool MayBePatient(Sensor& sensor, Time now);
  Sensors::iterator Drop(Sensors::iterator place);
  formats::IdentityEntry* FindIdentityEntry(SensorAddress address) const;
  void ShowChannels();

  const InterfaceTable& interfaces_;
  formats::SensorMap& map_;
  EventChannels& events_;
  ChannelExchange& exchange_;
  const SensorLog& log_;
  Sensors sensors_;
  std::set<SensorAddress> ever_found_;
  std::array<Time, formats::kMostInterfaces> next_patience_ = {};
  std::optional<Time> last_silence_check_;
};

}  // namespace qelora::mbbridge

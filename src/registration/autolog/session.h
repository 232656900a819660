#pragma once

#include <array>

#include "registration/autolog/card/download.h"
#include "registration/autolog/setup/recording_plan.h"
#include "server/dataport/dataport.h"

namespace qelora::autolog {

/// A line of the device list.
struct RecorderEntry {
  int type = -1;
  int number = -1;
  int serial = 0;
  QString caption = {};

  bool operator==(const RecorderEntry&) const = default;
};

/// The modules among the server's channels.
std::vector<RecorderEntry> ServerModules(const dataport::CDataportCtrl& port);

struct DeviceList {
  std::vector<RecorderEntry> entries;
  int chosen = -1;
};

inline constexpr int kSensorSlots = qxadc::kSensorGroups * qxadc::kSlotsInGroup;

/// A recorder's sensors, group after group. What could not be read is empty.
struct SensorProfiles {
  std::array<std::optional<qxadc::SensorRecord>, kSensorSlots> records;
  std::optional<int> active;
};

struct SessionEvents : DownloadEvents {
  std::function<void(const CardListing&)> listed;
};

/// All that the program does with its recorders, one operation after the other. It has no widgets, and one thread
/// uses it.
class Session {
 public:
  Session(dataport::CDataportCtrl& port, SessionEvents events, std::stop_token stop);

  /// Finds the recorders among the server's channels and lists the card of the one that was chosen, or of the first.
  DeviceList BuildDeviceList();
  /// Makes this the recorder of the operations below. False, with a report, when it is gone or taken.
  bool Hold(const RecorderEntry& entry);
  /// Lists the card of a recorder that has just been chosen.
  void Introduce();

  /// False when the card did not answer.
  bool ListCard();
  void DeleteFiles(const std::vector<CardFileEntry>& files);
  void Download(std::vector<CardFileEntry> files, const QString& folder);
  void Upload(const QStringList& paths);
  void FormatCard();

  QDateTime ReadRecorderClock();
  /// Of all recorders in the list. Returns what the held one then reads.
  QDateTime SetRecorderClocks();

  /// Empty when the card does not answer.
  std::optional<RecorderSetup> ReadSetup();
  void WritePlan(const RecordingPlan& plan, const RecorderSetup& setup);

  SensorProfiles ReadSensors();
  void WriteSensors(const SensorProfiles& profiles);
  /// Returns the slot that is active afterwards; empty when that is not known.
  std::optional<int> ActivateSensor(int slot);

 private:
  /// The server cannot start a recorder that is held, as it must when the link was lost for a moment, or when both
  /// programs turned to the recorder at once.
  void LetServerStart();
  std::vector<RecorderEntry> FindRecorders();
  std::vector<int> ServerChannels() const;
  /// With what the server says of the recorder's channels.
  RecorderSetup WithChannels(RecorderSetup setup) const;
  /// Lists the card; a missing one is looked for once more.
  void RelistCard();
  void ShowListing(const std::optional<CardListing>& listing);
  /// Without a generator's signal the card has no dac.dat afterwards. False when the recorder does not answer.
  bool WriteCardConfiguration(const QByteArray& parameters, const std::optional<QByteArray>& generator);
  /// Deletes a file that is written anew, if the card has it. False when the recorder does not answer.
  bool MakeWay(const QString& name);
  /// calibr.cfg by the server's channels; empty when it has none of the recorder's.
  QByteArray Calibration() const;
  bool WriteCalibration();
  /// Asks when the card's recordings would be read by another calibr.cfg than they were made with.
  bool MayReplaceCalibration();
  std::optional<int> ReadActiveSensor();

  dataport::CDataportCtrl& port_;
  const SessionEvents events_;
  const std::stop_token stop_;
  CRecorderDevice device_;
  Card card_;
  std::vector<RecorderEntry> entries_;
  RecorderEntry held_;
  CardListing listing_;
};

}  // namespace qelora::autolog

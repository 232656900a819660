#pragma once

#include <QStringList>
#include <map>
#include <optional>
#include <vector>

#include "generators/common/control/journal_entry.h"
#include "generators/common/control/port.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::shaker {

// The numbers are those of the profile files.

enum class Role {
  kOff = 0,
  kMeasuring = 1,
  kObserving = 2,  ///< measured, and held to the shaker's limits
  kControl = 3,
  kCommonControl = 4,  ///< no channel: the control channels combined
};
enum class Method { kPeak = 0, kRms = 1, kSelective = 2 };
enum class Strategy { kSingle = 0, kMean = 1, kMaximum = 2 };

/// How many rows a test has room for, the common control row among them.
inline constexpr std::size_t kMostChannelRows = 40;

/// A sensor, and its part in a test.
struct CHANNELINFO {
  ChannelId id = 0;
  QString name = {};
  QString unit = {};
  Role role = Role::kOff;
  Method method = Method::kPeak;
  int input = 0;  ///< On its module.
  float sensitivity = 0;
  Color color = 0;

  bool IsUsed() const { return role != Role::kOff; }
  bool IsSensor() const { return IsUsed() && role != Role::kCommonControl; }
  bool GuardsShaker() const { return role == Role::kControl || role == Role::kObserving; }

  bool operator==(const CHANNELINFO&) const = default;
};

/// The alarm when its converter clips.
JournalEntry OverloadOf(const CHANNELINFO& sensor);

/// That alarm for the first sensor that guards the shaker, by what each row has given.
template <typename Readings>
std::optional<JournalEntry> FindOverload(const std::vector<CHANNELINFO>& rows, const Readings& readings) {
  for (std::size_t row = 0; row < rows.size(); ++row) {
    if (rows[row].GuardsShaker() && readings[row].is_overloaded) return OverloadOf(rows[row]);
  }
  return std::nullopt;
}

/// What the newest samples of a test's sensors say, while longer blocks are still disturbed.
struct ProbedSensors {
  /// The worst of them.
  ReadResult read = ReadResult::kWhole;
  /// For the first one that guards the shaker and stays at the end of its range.
  std::optional<JournalEntry> overload = {};
};
ProbedSensors ProbeSensors(Port& port, const std::vector<CHANNELINFO>& rows, double end_s);

/// The colour of the curves of a row.
Color RowColor(std::size_t row);

int ModuleType(ChannelId id);
int ModuleSerial(ChannelId id);
/// Whether modules of this type, or their outputs, can run a test.
bool IsSupportedModule(int type);
/// The server's inputs that may be sensors of a test, in the order of their modules.
std::vector<CHANNELINFO> ListSensors(const dataport::CDataportCtrl& port);

/// The roles and methods of the sensors, and the strategy: as the user is editing them, and as last applied. A sensor
/// that leaves the list finds its own again when it comes back.
class ChannelSetup {
 public:
  void SetSensors(std::vector<CHANNELINFO> sensors);

  /// A row for each sensor, as it is being edited.
  std::vector<CHANNELINFO> WorkingRows() const { return RowsWith(working_); }
  /// A row for each sensor as applied, and after them the common control row when several control. Under
  /// `Strategy::kSingle` only the first one does, and the others measure.
  std::vector<CHANNELINFO> TestRows() const;
  /// For a project's file: each sensor as applied, and each that has a role and is not there. `Load` takes it back.
  template <typename Channel>
  std::vector<Channel> ProjectChannels() const {
    std::vector<Channel> channels;
    for (const std::vector<CHANNELINFO>& rows : {RowsWith(applied_), MissingRows()}) {
      for (const CHANNELINFO& row : rows) {
        Channel& channel = channels.emplace_back();
        channel.id = row.id;
        channel.role = static_cast<int>(row.role);
        if constexpr (requires { channel.method; }) channel.method = static_cast<int>(row.method);
      }
    }
    return channels;
  }
  /// The names of those that must come before a test can be controlled.
  QStringList MissingControls() const;
  /// Also of a sensor that is not there.
  QString NameOf(ChannelId id) const;

  /// Under `Strategy::kSingle` a new control channel turns the old one off.
  void SetRole(ChannelId id, Role role);
  void SetMethod(ChannelId id, Method method) { working_.choices[id].method = method; }
  /// `Strategy::kSingle` makes the later control channels measure.
  void SetStrategy(Strategy strategy);
  Strategy WorkingStrategy() const { return working_.strategy; }
  /// As applied.
  Strategy strategy() const { return applied_.strategy; }

  /// Whether what is being edited differs from what `Revert` would bring back.
  bool HasEdits() const;
  /// A control channel that is not there, and so was not shown, is given up.
  void Apply();
  void Revert();

  /// Takes over the whole list of a project, as edited and as applied: any other sensor is off. A negative identity
  /// that no module has, as -1, means the first row, and a number out of range means 0.
  template <typename Channels>
  void Load(const Channels& channels) {
    working_ = {.strategy = applied_.strategy};
    for (const auto& channel : channels) {
      if constexpr (requires { channel.method; }) {
        LoadChannel(channel.id, channel.role, channel.method);
      } else {
        LoadChannel(channel.id, channel.role, 0);
      }
    }
    applied_ = working_;
  }
  void LoadStrategy(int strategy);

 private:
  struct Choice {
    Role role = Role::kOff;
    Method method = Method::kPeak;
  };
  struct Setup {
    std::map<ChannelId, Choice> choices = {};
    Strategy strategy = Strategy::kSingle;
  };

  std::vector<CHANNELINFO> RowsWith(const Setup& setup) const;
  /// Those that have a role and are not there.
  std::vector<CHANNELINFO> MissingRows() const;
  void LoadChannel(ChannelId id, int role, int method);
  bool IsThere(ChannelId id) const;

  std::vector<CHANNELINFO> sensors_;
  /// Of all sensors that have been there.
  std::map<ChannelId, QString> names_;
  Setup working_;
  Setup applied_;
};

}  // namespace qelora::shaker

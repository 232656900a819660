#pragma once

#include <QStringList>
#include <vector>

#include "support/rig.h"

/// What the stand consists of.
namespace qelora::drill {

inline constexpr char kServer[] = "acqserver";
inline constexpr char kDeviceHost[] = "qxhost";
inline constexpr char kWriter[] = "writer";
/// Holds the first output and plays the `Drive`.
inline constexpr char kDacHolder[] = "client_peer";

inline constexpr int kRateHz = 25'000;
inline constexpr int kFirstToneHz = 1000;

/// A client, and what the server's tables hold for it.
struct Program {
  QString name;
  int published_channels = 0;
  int slots_taken = 1;
  int outputs_taken = 0;
  /// Whoever starts the server starts this program too.
  bool comes_with_server = false;
};

/// An output that is watched, and the program that drives it.
struct DrivenOutput {
  QString program;
  test::RigModule module;
  double settled_v;     ///< RMS.
  double crest_factor;  ///< The settled signal's highest peak over its RMS.
  /// What the program's user presses to have it play: the first of these that is within reach.
  QStringList buttons = {};
};

std::vector<test::RigModule> Modules();
/// Of all modules, without those of programs.
int OwnChannels();
/// The text of the rig file: the modules, and a smart sensor.
QByteArray StandRig();

std::vector<DrivenOutput> DrivenOutputs();

/// The network link is left out for a user who may not have a network of his own.
std::vector<Program> Programs(bool has_link);
void WriteSettings(bool has_link);

}  // namespace qelora::drill

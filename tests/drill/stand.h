#pragma once

#include <QString>
#include <chrono>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "child.h"
#include "drive.h"
#include "server/shared/shared_state.h"
#include "support/link/link.h"
#include "support/rig.h"

namespace qelora::drill {

inline constexpr char kServer[] = "acqserver";
inline constexpr char kDeviceHost[] = "qxhost";
inline constexpr char kWriter[] = "writer";
/// Holds the DAC output and plays the `Drive`.
inline constexpr char kDacHolder[] = "client_peer";

inline constexpr int kRateHz = 25'000;
inline constexpr int kFirstToneHz = 1000;

/// A test stand at work in the current home: the server on 32 inputs (the odd ones tones, the even ones ramps)
/// and an accelerometer, `writer`, two analysers, four meters and a writer to the DAC; in a network of its own also
/// `netpublish`, and `netfetch`, which fetches one of its channels. It signals only processes of
/// this home. Every method throws when a program crashes, hangs or leaves something behind.
class Stand {
 public:
  Stand();

  QStringList ClientPrograms() const;

  /// These three take any client, the server or the device host.
  void Kill(const QString& program);
  void Close(const QString& program);
  void HoldUp(const QString& program, std::chrono::milliseconds duration);

  /// Keeps a client stopped while other programs connect and leave, at least one. Each must connect, or be told that it
  /// cannot because the stopped one keeps a lock.
  void HoldUpAmongVisitors(const QString& program, std::chrono::milliseconds duration);

  /// Starts a client that is not running, without waiting for it.
  void Start(const QString& program);

  /// Starts the clients that are missing, and waits until all work, with the server's tables holding exactly theirs.
  void Recover();

  /// Closes the clients. The server and the host must then end by themselves and leave the runtime folder empty.
  void ShutDown();
  /// After `ShutDown`.
  DriveFindings JudgeDrive() { return drive_.Finish(); }

 private:
  struct Client {
    QString program;
    int published_channels = 0;
    int slots_taken = 1;
    std::unique_ptr<Child> process = {};
  };

  Client* FindClient(const QString& program);
  void End(const QString& program, int signal);
  void Signal(const QString& program, int signal);
  void CheckClientsLive();
  void CheckServicesLive();
  void AwaitWork();
  void AwaitRecording();
  /// What is wrong with the server's tables; empty when nothing is.
  QString TableFault() const;
  const server::ClientSlotS* SlotOf(const Client& client) const;

  test::Rig rig_;
  Drive drive_;
  std::list<test::ExtraAddress> addresses_;
  std::unique_ptr<server::SharedState> state_;
  std::vector<Client> clients_;
  /// Empty from the moment that the process has a reason to end, until its successor is known.
  std::optional<qint64> server_;
  std::optional<qint64> device_host_;
};

}  // namespace qelora::drill

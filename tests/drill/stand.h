#pragma once

#include <QString>
#include <chrono>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "child.h"
#include "drive.h"
#include "output_guard.h"
#include "ramps.h"
#include "server/shared/shared_state.h"
#include "set_up.h"
#include "support/link/link.h"
#include "support/rig.h"
#include "trace_keeper.h"

namespace qelora::drill {

/// A test stand at work in the current home, with the modules and programs of set_up.h. It signals only processes of
/// this home. Every method throws when a program crashes, hangs or leaves something behind.
class Stand {
 public:
  Stand();

  QStringList ClientPrograms() const;
  bool DrivesOutput(const QString& program);

  /// These three take any client, the server or the device host.
  void Kill(const QString& program);
  void Close(const QString& program);
  void HoldUp(const QString& program, std::chrono::milliseconds duration);

  /// Keeps a client stopped while other programs connect and leave, at least one. Each must connect, or be told that it
  /// cannot because the stopped one keeps a lock.
  void HoldUpAmongVisitors(const QString& program, std::chrono::milliseconds duration);

  /// Starts a client that is not running, without waiting for it.
  void Start(const QString& program);

  /// Starts the clients that are missing, and waits until all work, with the server's tables holding exactly theirs and
  /// each driven output at its level.
  void Recover();
  /// Judges what is complete of the records and traces. Call it after each `Recover`: the host's trace may be its last.
  void Judge();

  /// Closes the clients. The server and the host must then end by themselves and leave the runtime folder empty.
  void ShutDown();

  // After `ShutDown`.
  const RampFindings& Ramps() const { return records_.Findings(); }
  const DriveFindings& StampedDrive() const { return drive_.Findings(); }
  /// By the program that drives the output.
  std::map<QString, GuardFindings> Outputs() const;

 private:
  struct Client : Program {
    std::unique_ptr<Child> process = {};
  };
  struct Output {
    Output(const DrivenOutput& output, const TraceKeeper::Judge& judge_too);

    const DrivenOutput row;
    const test::Trace trace;
    OutputGuard guard;
    TraceKeeper traces;
  };

  Client* FindClient(const QString& program);
  Output* FindOutput(const QString& program);
  void End(const QString& program, int signal);
  void Signal(const QString& program, int signal);
  void Stop(const QString& program);
  void GoOn(const QString& program);
  /// From now on the program's outputs must fall silent, or without the server all.
  void GuardOutputs(const QString& program, const QString& fault, std::chrono::milliseconds limit);
  void CheckClientsLive();
  void CheckServicesLive();
  void AwaitWork();
  void AwaitDrive(Output& output);
  void AwaitRecording();
  /// What is wrong with the server's tables; empty when nothing is.
  QString TableFault() const;
  const server::ClientSlotS* SlotOf(const Client& client) const;

  test::Rig rig_;
  Drive drive_;
  std::list<Output> outputs_;
  RecordJudge records_;
  std::list<test::ExtraAddress> addresses_;
  std::unique_ptr<server::SharedState> state_;
  std::vector<Client> clients_;
  /// Empty from the moment that the process has a reason to end, until its successor is known.
  std::optional<qint64> server_;
  std::optional<qint64> device_host_;
};

}  // namespace qelora::drill

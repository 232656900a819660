#pragma once

#include <limits>
#include <map>
#include <optional>
#include <span>

#include "server/acqserver/devices/module.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// Whether it will begin at a start time by its own source. One without inputs never begins, and one that somebody
/// holds exclusively could not be stopped.
bool BeginsBySource(const qxadc::DeviceInfoBlock& block);

/// By a source of its own, or by the start signal of another of the modules that has one or is not known.
bool KeepsStartTime(const qxadc::DeviceInfoBlock& block, std::span<const Module> modules);

/// A start at a given time, from when all modules have been told of it until it has come. What each has sampled tells
/// when it began. All moments are by `UptimeSeconds`.
class TimedStart {
 public:
  /// The modules were told one after the other, and those told before the last one may have begun earlier.
  TimedStart(double last_told_s, double all_answered_s) : last_told_s_(last_told_s), all_answered_s_(all_answered_s) {}

  /// This module will tell when it has begun. One that `stands_alone` can be given another time than the common start.
  void Await(const DeviceAddress& module, bool stands_alone) { modules_[module] = {.stands_alone = stands_alone}; }
  /// Until it is known when it began, its samples have no time.
  bool Awaits(const DeviceAddress& module) const;
  /// None can wait for that time: somebody holds them, or they have outputs alone.
  void EndAtOnce() { is_in_vain_ = true; }
  /// Nothing more is read from it.
  void GiveUp(const DeviceAddress& module);

  /// Looks at how far a module had come when its block was taken. When it turns out to have begun late, as its source
  /// tells another time, returns by how much later than the first: its samples have to go on at that time.
  double Follow(const DeviceAddress& module, const qxadc::DeviceInfoBlock& block, double taken_s, double now_s);

  /// Whether it has come: the sooner its samples are seen now, the more exactly it is known when.
  bool HasCome() const { return first_seen_s_ < kNever; }
  /// How it went, as soon as that is known.
  std::optional<TimedBegin> Result(double now_s) const;

 private:
  static constexpr double kNever = std::numeric_limits<double>::infinity();

  struct Awaited {
    bool stands_alone = false;
    bool has_begun = false;
    bool is_given_up = false;
    double began_s = kNever;
    double seen_s = kNever;  ///< When it was first seen to sample.

    bool IsDue() const { return !has_begun && !is_given_up; }
  };

  /// Whether those that were told after the time began noticeably later, each when it was told.
  bool TookTurns() const;

  std::map<DeviceAddress, Awaited> modules_;
  double last_told_s_;
  double all_answered_s_;
  double first_began_s_ = kNever;
  double first_seen_s_ = kNever;
  bool is_in_vain_ = false;
};

}  // namespace qelora::acqserver

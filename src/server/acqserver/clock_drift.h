#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// Tells clients how far the modules' clocks have drifted apart, so that they can compare samples of one moment. All
/// modules start at one time; from then on each counts it by its own clock, and two may part by 100 ppm.
class ClockDrift {
 public:
  explicit ClockDrift(const SharedState& state) : info_(state.info()), ledger_(state.ledger()) {}

  /// The modules start together. Their channels still stand where the last run ended, which stays as it was told.
  void Begin(const ChannelTable& table, double now_s);
  /// The list has changed, but the modules run on.
  void FollowList(const ChannelTable& table);
  /// In every cycle.
  void Look(double now_s);

  /// What the clock of an input's module loses, in seconds a second. 0 until it has run for long.
  double LossOf(const ChannelRings& input) const;

 private:
  /// Samples may come late, but never early: the least that a module was behind tells its clock.
  struct Sighting {
    double time_s = 0;
    double behind_s = std::numeric_limits<double>::infinity();
  };

  struct Clock {
    static constexpr std::int64_t kNever = -1;
    static constexpr std::size_t kChanges = std::tuple_size_v<decltype(ClientLedger::earlier_drifts)>;

    std::optional<std::int32_t> module;   ///< None for the one that all modules share which are joined by cable.
    const ChannelRings* rings = nullptr;  ///< Of its first channel; null while it is away.
    std::int64_t count = kNever;          ///< At the last look.
    std::vector<Sighting> early = {};     ///< Of the first minute.
    Sighting least = {};                  ///< Since the last judgement, in so many looks.
    int looks = 0;
    double loss = 0;         ///< In seconds a second.
    double usual_loss = 0;   ///< The same by the last run that was long.
    double judged_loss = 0;  ///< By the last stretch alone, which the next one may confirm.
    int told_ms = 0;
    std::array<int, kChanges> earlier_ms = {};  ///< See `ClientLedger::earlier_drifts`.
  };

  void EndRun();
  /// Up to that time of the first module the drift is what has been told.
  void NoteChange(double until_s);
  std::optional<std::int32_t> ModuleOf(const ChanEntryS& entry) const;
  void Judge(double now_s);
  void Tell(double now_s);
  void Write();

  const ServerInfoS& info_;
  ClientLedger& ledger_;
  std::vector<Clock> clocks_;
  std::vector<int> clock_of_;  ///< By list index; `kNone` for what clients publish.
  bool has_run_ = false;       ///< Since `Begin`.
  double began_s_ = 0;
  double next_judgement_s_ = 0;
  std::array<double, Clock::kChanges> changed_s_ = {};
  std::uint32_t changes_ = 0;
};

}  // namespace qelora::acqserver

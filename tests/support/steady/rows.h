#pragma once

#include <optional>
#include <ostream>
#include <utility>
#include <vector>

#include "support/watch/watch.h"

namespace qelora::test {

/// All that the scenario must know of a program. The codes are those of the remote commands on the program's page.
struct Row {
  using Command = std::pair<int, double>;
  struct Text {
    const char* name;
    Range expected;
  };
  struct Result {
    int kind;
    Figure figure;
    Range expected;
  };

  const char* program;
  /// The codes by which it is told its channels, and the signals for them.
  std::vector<std::pair<int, const char*>> inputs;
  /// For a program without commands, or without a host: its user chooses these channels in its window, and starts it.
  void (*choose)(RemoteWindow& window, const QStringList& channels) = nullptr;
  bool has_host = true;
  /// Whether it is told their identities, and not their indexes.
  bool by_identity = false;
  /// Whether its window's title names the first input.
  bool has_title = true;
  std::vector<Command> parameters = {};
  /// The command that makes it apply these, or start.
  std::optional<int> last = {};
  /// For a program that only sends what it is asked for.
  std::optional<Command> question = {};

  std::vector<Text> readouts = {};
  std::vector<Result> results = {};
  /// The channels that it publishes: what stands before the name of the first input.
  std::vector<Text> published = {};
  /// The code that gives the first of these its name.
  std::optional<int> name_code = {};
  /// How many more it publishes, whose names do not tell one copy's from another's.
  int nameless = 0;
  /// For a result file: the code that saves it, the first cell of a line, and what stands in one of its columns.
  struct Saved {
    int code;
    double key;
    int column;
    Range expected;
  };
  std::optional<Saved> saved = {};
  /// The results that a steady signal never brings.
  std::optional<int> alarm = {};
  /// What each line of its log has in the second column.
  std::optional<Range> logged = {};
};

inline void PrintTo(const Row& row, std::ostream* out) {
  *out << row.program;
}

const std::vector<Row>& Rows();
/// What behaves in another way without a host.
const std::vector<Row>& RowsWithoutHost();
const Row& FindRow(const QString& program);

/// Watches the program's read-outs, and its title where that names the channel `measured`.
void WatchWindow(Watch& watch, RemoteWindow& window, const Row& row, const QString& measured);
/// Watches the channels that the program publishes.
void WatchPublished(Watch& watch, Client& client, const Row& row, const QString& measured);

}  // namespace qelora::test

#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "devices/devhub/converter/description.h"
#include "devices/devhub/converter/identity.h"

namespace qelora::devhub::converter {

/// What was set here of a word of the digital port. Its other lines are the business of programs that drive them.
struct LineEdits {
  std::uint32_t lines = 0;
  std::uint32_t flags = 0;

  std::uint32_t Over(std::uint32_t word) const { return (word & ~lines) | flags; }
};

struct PortEdits {
  LineEdits outputs;
  LineEdits enables;

  bool IsNone() const { return (outputs.lines | enables.lines) == 0; }
};

/// An input of a module.
struct Input {
  int type = -1;
  int serial = -1;
  int physical = 0;

  auto operator<=>(const Input&) const = default;
};

/// How the user wants modules and their inputs to differ from devices.cfg. A save lays that over what the file says at
/// that moment. A difference ends when the file has it too, whoever stored it: what is stored after that counts.
///
/// Settings act at once, but whenever the server looks for modules or the file changes, it gives each module what that
/// says.
class UnsavedSettings {
 public:
  using Block = qxadc::DeviceInfoBlock;

  /// Makes a change that sets fields whatever they were: the server may just have undone what was set before. It lasts
  /// until one of `Confirm` and `Cancel`. A module that is away was in that `state`, and has the change when it is
  /// back.
  void Edit(const server::ServerInfoS& info, int type, int serial, Block state,
            const std::function<void(Block&)>& change);
  /// The same for the description of an input, which is shown as `shown`.
  void Describe(const Input& input, const Description& shown, const std::function<void(Description&)>& change);
  void Confirm();
  /// Undoes them, but for steps of the gain, which it confirms.
  void Cancel(const server::ServerInfoS& info);

  /// For whenever the file may have changed.
  void Follow();
  /// Once the server has given out what is stored, gives back what that undid, and spares what others have switched.
  void GiveBack(const server::ServerInfoS& info);

  /// Only the file gets these: a module that is back does not have its lines switched on.
  PortEdits port(int type, int serial) const;
  void SetPort(int type, int serial, const PortEdits& edits) { ports_[{type, serial}] = edits; }
  /// The description that counts for an input that the server describes as `found`. It may not have read the file yet.
  Description Over(const Input& input, const Description& found);

  bool HasUnsaved() const;
  /// Whether the server has given the module the rates of its element. Then others than those were set since.
  bool AreRatesGiven(const formats::DeviceConfig& stored) const;
  /// What a module is to be like whose element of the file is `stored`. Empty when nothing differs from that.
  std::optional<Block> Wanted(const formats::DeviceConfig& stored) const;
  std::optional<Description> Wanted(const Input& input, const formats::ChannelConfig& stored) const;
  /// The file has them now, and says `saved` of the module, where it said `before` if anything.
  void MarkSaved(const formats::DeviceConfig& saved, const formats::DeviceConfig* before);

 private:
  using File = std::optional<std::vector<formats::DeviceConfig>>;

  struct Difference {
    Block from;
    Block to;

    bool IsNone() const;
    void Repeat(Block& block) const;
    /// Makes it the same difference from another state, less what that has already.
    void Rebase(const Block& state);
  };

  struct Module {
    Difference confirmed;  ///< From what the file gives it.
    Difference open;       ///< From what it would be without the page that is open.
  };

  struct Text {
    Description stored;
    Description confirmed;
    Description wanted;  ///< With what is typed on the page that is open.

    void Rebase(const Description& state);
  };

  /// A module's in the file.
  struct GivenRates {
    std::array<qint64, 3> rates;
    std::chrono::steady_clock::time_point since;
  };

  void Follow(const File& file);
  void NoteRates(std::span<const formats::DeviceConfig> file);

  std::map<std::pair<int, int>, Module> modules_;  ///< By type and serial number.
  std::map<std::pair<int, int>, PortEdits> ports_;
  std::map<Input, Text> texts_;                            ///< Also what is saved, until the server has read it.
  std::vector<Identity> listed_;                           ///< The server's at the last call of `GiveBack`.
  std::map<std::pair<int, int>, GivenRates> given_rates_;  ///< At that time.
};

}  // namespace qelora::devhub::converter

#pragma once

#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "devices/devhub/converter/identity.h"
#include "formats/devices_config.h"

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

/// How the user wants modules' inputs, rates and clocks to differ from devices.cfg. That acts at once, but whenever the
/// server looks for modules or the file changes, it gives each module what that says. A difference ends when the file
/// has it too, whoever stored it: what is stored after that counts.
class UnsavedSettings {
 public:
  using Block = qxadc::DeviceInfoBlock;

  /// Makes a change that sets fields whatever they were: the server may just have undone what was set before. It lasts
  /// until one of the next two. False when the module is away, and will be back without it.
  bool Edit(const server::ServerInfoS& info, int type, int serial, const std::function<void(Block&)>& change);
  void Confirm();
  /// Undoes them, but for steps of the gain, which it confirms.
  void Cancel(const server::ServerInfoS& info);

  /// Once the server has given out what is stored, gives back what that undid, and spares what others have switched.
  void GiveBack(const server::ServerInfoS& info);

  /// Only the file gets these: a module that is back does not have its lines switched on.
  PortEdits& port(int type, int serial) { return ports_[{type, serial}]; }

  /// Whether a module that is there has something to be saved.
  bool IsSaveDue(const server::ServerInfoS& info) const;
  /// What a module is to be like whose element of the file is `stored`. Empty when nothing differs from that.
  std::optional<Block> Wanted(const formats::DeviceConfig& stored) const;
  void MarkSaved(int type, int serial) { modules_.erase({type, serial}); }
  void MarkPortSaved(int type, int serial) { ports_.erase({type, serial}); }

 private:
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

  std::map<std::pair<int, int>, Module> modules_;  ///< By type and serial number.
  std::map<std::pair<int, int>, PortEdits> ports_;
  std::vector<Identity> listed_;  ///< The server's at the last call of `GiveBack`.
};

}  // namespace qelora::devhub::converter

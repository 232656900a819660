#pragma once

#include <QString>
#include <compare>
#include <map>
#include <vector>

namespace qelora::devhub::converter {

/// What the user sets for a channel, and the server learns only through devices.cfg.
struct Description {
  QString name = {};
  QString units = {};
  float sense = 0;  ///< Volts per unit.
  float reference = 0;
  float shift = 0;
  float amplify = 1;

  bool operator==(const Description&) const = default;
};

/// The user's descriptions of modules' inputs that differ from the server's. Each lasts until it is in devices.cfg and
/// the server has read that, whatever becomes of the input's node meanwhile.
class PendingEdits {
 public:
  struct Input {
    int type = -1;
    int serial = -1;
    int physical = 0;

    auto operator<=>(const Input&) const = default;
  };

  /// The description that counts for an input that the server describes as `found`.
  Description Over(const Input& input, const Description& found);
  void Set(const Input& input, const Description& wanted, const Description& found);

  bool Has(const Input& input) const { return edits_.contains(input); }
  bool HasUnsaved() const;
  /// Those that no file holds yet.
  std::map<Input, Description> Unsaved() const;
  void MarkSaved(const std::vector<Input>& inputs);

 private:
  struct Edit {
    Description wanted;
    Description found;  ///< What the server said last, before the save.
    bool is_saved = false;
  };

  std::map<Input, Edit> edits_;
};

}  // namespace qelora::devhub::converter

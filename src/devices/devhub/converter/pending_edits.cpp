#include "devices/devhub/converter/pending_edits.h"

#include <algorithm>

namespace qelora::devhub::converter {

Description PendingEdits::Over(const Input& input, const Description& found) {
  const auto edit = edits_.find(input);
  if (edit == edits_.end()) return found;
  // After the save any news from the server is that of the file, also if somebody has changed that by hand since.
  const bool is_learnt = found == edit->second.wanted || (edit->second.is_saved && found != edit->second.found);
  if (is_learnt) {
    edits_.erase(edit);
    return found;
  }
  edit->second.found = found;
  return edit->second.wanted;
}

void PendingEdits::Set(const Input& input, const Description& wanted, const Description& found) {
  // What was saved already must be saved anew, also to be undone.
  if (const auto edit = edits_.find(input); wanted == found && (edit == edits_.end() || !edit->second.is_saved)) {
    edits_.erase(input);
  } else {
    edits_[input] = {wanted, found};
  }
}

bool PendingEdits::HasUnsaved() const {
  return std::ranges::any_of(edits_, [](const auto& edit) { return !edit.second.is_saved; });
}

std::map<PendingEdits::Input, Description> PendingEdits::Unsaved() const {
  std::map<Input, Description> unsaved;
  for (const auto& [input, edit] : edits_) {
    if (!edit.is_saved) unsaved.emplace(input, edit.wanted);
  }
  return unsaved;
}

void PendingEdits::MarkSaved(const std::vector<Input>& inputs) {
  for (const Input& input : inputs) {
    if (const auto edit = edits_.find(input); edit != edits_.end()) edit->second.is_saved = true;
  }
}

}  // namespace qelora::devhub::converter

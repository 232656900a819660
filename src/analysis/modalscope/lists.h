#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "analysis/modalscope/decay_fit.h"
#include "analysis/modalscope/figures.h"
#include "frame/editable_table.h"

namespace qelora::modalscope {

/// A list that a right click saves.
class SavedList : public frame::CListCtrlEx {
 public:
  /// The captions and then the rows, each cell followed by a tab.
  QString Dump() const;

 protected:
  SavedList(const QStringList& captions, const std::function<void()>& save);

  /// Makes each column wide enough for its sample text, and the list as wide as its columns.
  void FitTo(const QStringList& samples);
};

class ParameterList : public SavedList {
 public:
  explicit ParameterList(const std::function<void()>& save);

  void Show(const Figures& figures);
  /// The same figures as a table with names, units and one row, which readers of numbers need. Empty before a shock.
  QString Table() const;

 private:
  std::optional<Figures> figures_;
};

/// A numbered row for each shock.
class JournalList : public SavedList {
 public:
  explicit JournalList(const std::function<void()>& save) : SavedList({}, save) {}

  /// Empties it, and gives it the columns that the flags choose.
  void Begin(const JournalFlags& flags);
  void Append(const Figures& figures);

 private:
  JournalFlags flags_ = {};
};

class ResonanceList : public SavedList {
 public:
  explicit ResonanceList(const std::function<void()>& save);

  /// Rows beyond the last resonance become empty.
  void Show(const std::vector<Resonance>& resonances);
};

}  // namespace qelora::modalscope

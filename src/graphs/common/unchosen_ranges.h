#pragma once

#include <bitset>

namespace qelora::graphs {

/// Which ranges the next sweep sets, since nobody has chosen them, or not for a channel of this unit and range. One
/// that suits the server's demonstration is set again by the modules that this stands in for.
class UnchosenRanges {
 public:
  /// Whether there is nothing to store yet.
  bool operator[](int place) const { return unset_[place] || for_demonstration_[place]; }
  void Set(int place, bool is_unchosen = true) {
    unset_[place] = is_unchosen;
    for_demonstration_.reset(place);
  }
  void Reset() { *this = {}; }

  /// Whether a sweep is to set the range now.
  bool Take(int place, bool is_demonstration) {
    if (!unset_[place] && (is_demonstration || !for_demonstration_[place])) return false;
    unset_.reset(place);
    for_demonstration_[place] = is_demonstration;
    return true;
  }

 private:
  std::bitset<8> unset_;
  std::bitset<8> for_demonstration_;
};

}  // namespace qelora::graphs

#pragma once

#include <bitset>

namespace qelora::graphs {

/// Which ranges the next sweep sets, since nobody has chosen them, or not for a channel of this unit and range. One
/// that suits a stand-in is set again by the channel that this stands in for.
class UnchosenRanges {
 public:
  /// Whether there is nothing to store yet.
  bool operator[](int place) const { return unset_[place] || for_stand_in_[place]; }
  void Set(int place, bool is_unchosen = true) {
    unset_[place] = is_unchosen;
    for_stand_in_.reset(place);
  }
  void Reset() { *this = {}; }

  /// Whether a sweep is to set the range now.
  bool Take(int place, bool is_stand_in) {
    if (!unset_[place] && (is_stand_in || !for_stand_in_[place])) return false;
    unset_.reset(place);
    for_stand_in_[place] = is_stand_in;
    return true;
  }

 private:
  std::bitset<8> unset_;
  std::bitset<8> for_stand_in_;
};

}  // namespace qelora::graphs

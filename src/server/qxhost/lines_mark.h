#pragma once

#include <QString>
#include <mutex>
#include <set>

namespace qelora::qxhost {

/// Tells the next host that USB modules may have digital lines on which nobody controls: a file that is there while a
/// host runs, and stays when it was killed, the computer failed or a module was unplugged in use. Any thread may call.
class LinesMark {
 public:
  LinesMark();
  ~LinesMark();

  /// Whether the last host has left it.
  bool WasLeft() const { return was_left_; }
  /// For a module that is gone with its lines on, and for one that is there.
  void Add(int serial);
  void Remove(int serial);

 private:
  const QString path_;
  const bool was_left_;
  std::mutex mutex_;
  std::set<int> left_on_;  ///< By serial number.
};

}  // namespace qelora::qxhost

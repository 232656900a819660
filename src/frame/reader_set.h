#pragma once

#include <list>
#include <optional>

#include "frame/dataport_thread.h"

namespace qelora::frame {

/// The readers of one program, which stand still, seek and end together. It does not own them.
class ReaderSet {
 public:
  /// While it lives every reader is between two passes, also one that is added meanwhile. Holds may nest.
  class [[nodiscard]] Hold {
   public:
    explicit Hold(ReaderSet& set);
    ~Hold();
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    ReaderSet& set_;
  };

  void Add(CCustomThreadDataport& reader);

  void SetTime(double end_s);
  void Stop();

 private:
  struct Member {
    explicit Member(CCustomThreadDataport& member) : reader(member) {}

    CCustomThreadDataport& reader;
    std::optional<CCustomQelThread::Hold> hold;
  };

  std::list<Member> members_;
  int holds_ = 0;
};

}  // namespace qelora::frame

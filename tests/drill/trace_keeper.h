#pragma once

#include <functional>

#include "support/trace.h"

namespace qelora::drill {

/// Every new host begins a module's trace anew. This keeps hold of each host's, and has it judged when it is complete.
class TraceKeeper {
 public:
  using Judge = std::function<void(const test::Trace&)>;

  TraceKeeper(const test::RigModule& module, Judge judge) : module_(module), judge_(std::move(judge)) {}

  /// Call this while a host runs, at least once for each.
  void FollowHost();
  /// When the last host has ended.
  void Finish();

 private:
  test::RigModule KeptModule() const;

  const test::RigModule module_;
  const Judge judge_;
};

}  // namespace qelora::drill

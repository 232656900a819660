#include "trace_keeper.h"

#include <QFile>
#include <filesystem>

namespace qelora::drill {
namespace {

/// What was heard at the inputs is not judged.
constexpr const char* kSuffixes[] = {"", ".out"};

std::filesystem::path FileOf(const test::RigModule& module, const char* suffix) {
  return QFile::encodeName(module.trace + suffix).toStdString();
}

}  // namespace

void TraceKeeper::FollowHost() {
  const test::RigModule kept = KeptModule();
  std::error_code none_is_kept;
  if (std::filesystem::equivalent(FileOf(module_, ""), FileOf(kept, ""), none_is_kept)) return;
  if (QFile::exists(kept.trace)) Finish();
  for (const char* suffix : kSuffixes) {
    std::filesystem::create_hard_link(FileOf(module_, suffix), FileOf(kept, suffix));
  }
}

void TraceKeeper::Finish() {
  const test::RigModule kept = KeptModule();
  judge_(test::Trace(kept));
  for (const char* suffix : kSuffixes) std::filesystem::remove(FileOf(kept, suffix));
}

test::RigModule TraceKeeper::KeptModule() const {
  test::RigModule kept = module_;
  kept.trace += "_kept";
  return kept;
}

}  // namespace qelora::drill

#pragma once

namespace qelora::devhub::card {

/// Inside the FAT layer a failure is thrown as its result; the layer's operations return it.
enum class FatResult {
  kOk = 0,
  kDiskError = 1,
  kBroken = 2,  ///< A cluster chain is broken, or an earlier write to the file failed.
  kNotReady = 3,
  kNoFile = 4,  ///< Also a root directory that is full and cannot grow.
  kNoPath = 5,
  kInvalidName = 6,
  kDenied = 7,  ///< A directory or a read-only file, no cluster for a directory to grow by, or no free short name.
  kStaleFile = 9,
  kInvalidDrive = 11,
  kNoVolume = 12,
  kNoFileSystem = 13,
};

template <typename Work>
FatResult ResultOf(Work work) {
  try {
    work();
    return FatResult::kOk;
  } catch (const FatResult failure) {
    return failure;
  }
}

}  // namespace qelora::devhub::card

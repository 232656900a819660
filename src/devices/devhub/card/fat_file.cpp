#include "devices/devhub/card/fat_file.h"

#include <algorithm>

#include "platform/bytes.h"

namespace qelora::devhub::card {

FatFile::FatFile(FatVolume& volume, EntryPlace entry) : volume_(&volume), mount_id_(volume.mount_id()), entry_(entry) {
  const DirectoryEntry old = entry_.Read(volume);
  if (old.attributes & (DirectoryEntry::kDirectory | DirectoryEntry::kReadOnly)) throw FatResult::kDenied;
  // The entry first, so that it never names a cluster that is free.
  WriteEntry(0);
  volume.FreeChain(old.FirstCluster(volume.geometry().type));
}

FatResult FatFile::Check() const {
  if (!volume_ || volume_->mount_id() != mount_id_) return FatResult::kStaleFile;
  return has_failed_ ? FatResult::kBroken : FatResult::kOk;
}

FatResult FatFile::FatWrite(QByteArrayView data, qsizetype& written) {
  written = 0;
  if (Check() != FatResult::kOk || data.size() > UINT32_MAX - size_) return Check();
  const FatResult result = ResultOf([&] {
    while (written < data.size()) {
      const qsizetype taken = WriteSome(data.sliced(written));
      if (taken == 0) break;
      written += taken;
      size_ += taken;
    }
  });
  has_failed_ = result != FatResult::kOk;
  return result;
}

qsizetype FatFile::WriteSome(QByteArrayView data) {
  const FatGeometry& geometry = volume_->geometry();
  const qsizetype cluster_bytes = geometry.cluster_sectors * kSectorBytes;
  const qsizetype in_cluster = size_ % cluster_bytes;
  if (in_cluster == 0) {
    const std::uint32_t added = volume_->Allocate(cluster_);
    if (added == FatVolume::kNoCluster) return 0;
    if (size_ == 0) first_cluster_ = added;
    cluster_ = added;
  }
  const std::uint32_t sector = geometry.SectorOf(cluster_) + in_cluster / kSectorBytes;
  const qsizetype in_sector = size_ % kSectorBytes;
  if (in_sector == 0 && data.size() >= kSectorBytes) {
    const qsizetype bytes = std::min(data.size() / kSectorBytes * kSectorBytes, cluster_bytes - in_cluster);
    volume_->WriteSectors(data.first(bytes), sector);
    return bytes;
  }
  if (in_sector == 0) tail_ = {};
  const qsizetype bytes = std::min(data.size(), kSectorBytes - in_sector);
  std::ranges::copy(data.first(bytes), tail_.begin() + in_sector);
  tail_sector_ = sector;
  if (in_sector + bytes == kSectorBytes) volume_->WriteSectors(platform::BytesOf(tail_), sector);
  return bytes;
}

FatResult FatFile::FatSync() {
  if (Check() != FatResult::kOk) return Check();
  return ResultOf([this] {
    if (size_ % kSectorBytes != 0) volume_->WriteSectors(platform::BytesOf(tail_), tail_sector_);
    WriteEntry(DirectoryEntry::kArchive);
    volume_->Flush();
  });
}

void FatFile::WriteEntry(std::uint8_t attributes) {
  const DirectoryEntry old = entry_.Read(*volume_);
  entry_.Write(*volume_, {.name = old.name,
                          .attributes = attributes,
                          .case_flags = old.case_flags,
                          .cluster_high = static_cast<std::uint16_t>(first_cluster_ >> 16),
                          .cluster_low = static_cast<std::uint16_t>(first_cluster_),
                          .size = size_});
}

}  // namespace qelora::devhub::card

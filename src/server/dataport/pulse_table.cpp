#include "server/dataport/pulse_table.h"

#include <algorithm>

#include "server/dataport/codes.h"

namespace qelora::dataport {

std::optional<PulseTable> PulseTable::Of(const RingAccess& rings, const server::PhysChanS& descriptor) {
  const std::span<float> samples = rings.Ring(descriptor, 0);
  const std::span<float> records = rings.Ring(descriptor, 1);
  const std::span<float> header = rings.Ring(descriptor, 2);
  if (samples.empty() || records.empty() || header.empty()) return std::nullopt;
  return PulseTable(samples, {reinterpret_cast<Record*>(records.data()), records.size_bytes() / sizeof(Record)},
                    reinterpret_cast<Header*>(header.data()));
}

void PulseTable::Clear() {
  records_.front() = {};
  *header_ = {};
}

bool PulseTable::Append(double time_s, std::span<const float> samples) {
  if (samples.size() > samples_.size()) return false;
  int index = LastIndex();
  const std::span<const float> previous = Samples(At(index));
  std::size_t start = previous.data() - samples_.data() + previous.size();
  if (start != 0) ++index;
  if (start + samples.size() > samples_.size() || index == std::ssize(records_)) {
    header_->records_at_last_wrap = index;
    index = 0;
    start = 0;
  }
  std::ranges::copy(samples, samples_.begin() + start);
  records_[index] = {time_s, static_cast<std::int32_t>(start), static_cast<std::int32_t>(samples.size())};
  header_->records_written.Add(1);
  header_->last_index = index;
  return true;
}

int PulseTable::LastIndex() const {
  return std::clamp<int>(header_->last_index, 0, static_cast<int>(records_.size()) - 1);
}

int PulseTable::CheckIndex(int index) const {
  const int at_last_wrap = std::min<int>(header_->records_at_last_wrap, static_cast<int>(records_.size()));
  const int last = LastIndex();
  if (index >= 0 && index <= last) return Code::kOk;
  // Those of the lap before are there until the newer samples have reached theirs.
  const bool is_kept = index > last && index < at_last_wrap && At(index).start >= At(last).start + At(last).count;
  if (is_kept) return Code::kOk;
  return at_last_wrap != 0 ? VirtualCode::kPulseBeyondWrap : VirtualCode::kPulseNotWrittenYet;
}

std::span<const float> PulseTable::Samples(const Record& record) const {
  const bool fits =
      record.start >= 0 && record.count >= 0 && std::int64_t{record.start} + record.count <= std::ssize(samples_);
  return fits ? samples_.subspan(record.start, record.count) : samples_.first(0);
}

}  // namespace qelora::dataport

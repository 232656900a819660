#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "server/dataport/connection.h"

namespace qelora::dataport {

/// A pulse channel's use of its rings: decade 0 holds the samples, decade 1 the records and decade 2 their header.
class PulseTable {
 public:
  struct Record {
    double time_s;
    std::int32_t start;  ///< In the sample ring.
    std::int32_t count;
  };

  /// Empty when the channel has no rings.
  static std::optional<PulseTable> Of(const RingAccess& rings, const server::PhysChanS& descriptor);

  void Clear();
  /// False when the pulse is longer than the sample ring.
  bool Append(double time_s, std::span<const float> samples);

  int LastIndex() const;
  /// Code::kOk when there is a record `index`, else a VirtualCode.
  int CheckIndex(int index) const;
  Record At(int index) const { return records_[index]; }
  /// Empty for a record that points outside the ring.
  std::span<const float> Samples(const Record& record) const;

 private:
  struct Header {
    server::SharedWord<std::int32_t> last_index;
    server::SharedWord<std::int32_t> records_at_last_wrap;  ///< 0 before the first wrap.
    server::SharedWord<std::int32_t> records_written;
  };
  static_assert(sizeof(Record) == 16 && sizeof(Header) == 12);

  PulseTable(std::span<float> samples, std::span<Record> records, Header* header)
      : samples_(samples), records_(records), header_(header) {}

  std::span<float> samples_;
  std::span<Record> records_;
  Header* header_;
};

}  // namespace qelora::dataport

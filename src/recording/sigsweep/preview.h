#pragma once

// What a client learns about a recorded channel without fetching it. See docs/formats/scanner-protocol.md.

#include <QString>
#include <array>
#include <cstddef>
#include <cstdint>
#include <stop_token>
#include <vector>

#include "formats/signal_samples.h"
#include "recording/sigsweep/served_folders.h"

namespace qelora::sigsweep {

inline constexpr int kOutlinePoints = 100;

/// The header values that a record carries, in its order.
inline constexpr std::array kPreviewKeys = {"GAIN",  "ABSVOLT", "FRQ",     "TMI",     "FRL",       "FRH",    "FORMAT",
                                            "START", "DATE",    "CHANNEL", "TypeAdc", "NumberAdc", "Serial", "MAXLEVEL",
                                            "SENSE", "CONVERT", "AMPL",    "REFER",   "AFCH",      "DC"};

/// The preview record as it is sent. A text that is too long for its field is cut.
#pragma pack(push, 2)
struct fileInfoS {
  std::uint8_t valid;
  std::uint8_t decimated;  ///< 1 when the outline holds the extremes of blocks, 0 when it holds samples.
  char16_t folder[200];
  char16_t file_name[200];
  float maxima[kOutlinePoints];
  float minima[kOutlinePoints];
  float reserved_statistics[4];
  std::uint32_t sample_count;
  char16_t channel_name[20];
  char16_t values[kPreviewKeys.size()][20];
  std::uint8_t reserved[24];
};
#pragma pack(pop)
static_assert(sizeof(fileInfoS) == 2486);
static_assert(offsetof(fileInfoS, maxima) == 802);
static_assert(offsetof(fileInfoS, sample_count) == 1618);
static_assert(offsetof(fileInfoS, values) == 1662);

struct Preview {
  fileInfoS record{};
  QString samples_path;
  formats::SampleCoding coding;
};

/// Empty when the file cannot be read, may not be served or is still being recorded.
std::optional<formats::SampleFile> OpenSamples(const Preview& preview, const ServedFolders& served);

/// One for each readable pair of the folder, which ends in "/"; none after a stop. Memory does not grow with the files.
std::vector<Preview> BuildPreviewRecords(const QString& folder, const ServedFolders& served, std::stop_token stop);

}  // namespace qelora::sigsweep

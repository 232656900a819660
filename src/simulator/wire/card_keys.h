#pragma once

#include <QString>
#include <cstdint>
#include <optional>

/// The rig key `card`: the memory card of a stand-alone recorder.
namespace qelora::simulator {

class JsonNode;
class RigFolder;

/// The file by which a folder shows that it is a card, and so may be formatted.
inline constexpr char kCardInfoName[] = "info.adc";

struct CardSpec {
  QString folder;
  int megabytes = 0;
  std::uint16_t status = 0;  ///< A `qxadc::CardStatus`.
  bool is_copy = false;

  bool operator==(const CardSpec&) const = default;
};

/// Empty when the module has no such key. Faults are thrown as a `RigError`.
std::optional<CardSpec> ReadCard(const JsonNode& module, const RigFolder& folder);

}  // namespace qelora::simulator

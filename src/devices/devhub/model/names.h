#pragma once

#include <QString>
#include <cstdint>

/// What devices and their values are called.
namespace qelora::devhub {

inline constexpr char kUndefinedKind[] = "Не определен";

/// The kind of a converter module of that type.
QString kind_name(int type);
/// The model of a smart sensor, or the code itself when it has no name.
QString model_name(std::uint32_t code);

/// "00-1A-2B-3C-4D-5E".
QString MacText(QByteArrayView bytes);

}  // namespace qelora::devhub

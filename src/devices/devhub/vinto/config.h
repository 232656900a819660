#pragma once

#include <QStringList>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "devices/devhub/vinto/map_view.h"
#include "formats/sensor_pages.h"

namespace qelora::devhub::vinto {

/// A parameter of a smart sensor. Its value is read and edited in mbbridge's mapping, from where a write request takes
/// it to the sensor.
class param {
 public:
  /// The field must lie within the value area.
  param(MapView map, formats::SensorField field) : map_(std::move(map)), field_(std::move(field)) {}

  const QString& name() const { return field_.caption; }
  formats::FieldType type() const { return field_.type; }
  bool editable() const { return field_.writable; }
  /// Whether `set_value_text` can change it.
  bool takes_text() const;
  /// How many letters a `kText` holds; a longer text is cut.
  int most_letters() const { return static_cast<int>(Bytes().size()) - 1; }

  /// Empty for a point, an unknown type, and the number of a choice that the list does not have.
  QString value_text() const;
  QStringList choices() const;
  /// Of `kChoice` the text is the choice's number. One that does not fit the type changes nothing.
  void set_value_text(const QString& text) const;
  bool fits(const QString& text) const { return Encode(text).has_value(); }

  /// Its place in a value area.
  std::span<const char> In(const formats::SensorMap::Area& area) const {
    return std::span(area).subspan(field_.offset, field_.Bytes());
  }

  /// X and Y of a `kPoint`.
  using Point = std::array<float, 2>;
  Point point() const;
  void set_point(const Point& point) const;

 private:
  std::span<char> Bytes() const;
  std::optional<QByteArray> Encode(const QString& text) const;

  MapView map_;
  formats::SensorField field_;
};

struct page {
  QString name;  ///< Short, for its tab.
  QString text;
  int identifier = 0;
  std::vector<param> params;
};

using config = std::vector<page>;

/// The pages that the mapping's areas hold now.
config decode(const MapView& map);

}  // namespace qelora::devhub::vinto

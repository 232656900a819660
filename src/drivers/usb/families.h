#pragma once

#include <QString>
#include <array>

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Under this key of the user's registry, a value such as "01A4" = "Tezo" gives a product id to a family.
inline constexpr char kProductsKey[] = "SOFTWARE\\QEL\\Qelora\\UsbProducts";

/// The endpoint addresses by `Pipe`; 0 for one that the family lacks.
using Endpoints = std::array<std::uint8_t, std::size(kPipes)>;

struct Family {
  const char* name;
  int type;  ///< Also its usual product id.
  Endpoints endpoints;
  std::shared_ptr<Driver> (*make_driver)(std::shared_ptr<Device>, const platform::Clock&);
};

std::span<const Family> Families();

/// Each gives null when there is none.
const Family* FamilyOfType(int type);
const Family* FamilyOfProduct(std::uint16_t product_id);

/// As in the registry.
QString ProductIdText(std::uint16_t product_id);

}  // namespace qelora::drivers::usb

#include "drivers/usb/families.h"

#include "drivers/usb/families/tebu.h"
#include "drivers/usb/families/tezo.h"
#include "drivers/usb/families/tika.h"
#include "drivers/usb/families/tomu.h"
#include "drivers/usb/families/tosk.h"
#include "drivers/usb/families/tura.h"
#include "drivers/usb/families/tuvi.h"
#include "drivers/usb/families/tyle.h"
#include "platform/registry.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Endpoints kUsualEndpoints{0x04, 0x88, 0x86, 0x02};

template <typename Class>
std::shared_ptr<Driver> Make(std::shared_ptr<Device> device, const platform::Clock& clock) {
  return MakeDriver<Class>(std::move(device), clock);
}

constexpr Family kFamilies[] = {
    {"Tosk", qxadc::kTypeKalda2, kUsualEndpoints, Make<Tosk>},
    {"Tomu", qxadc::kTypeOltra, kUsualEndpoints, Make<Tomu>},
    {"Tuvi", qxadc::kTypeNerva, {0x06, 0x88, 0x82, 0}, Make<Tuvi>},
    {"Tezo", qxadc::kTypeKalda, kUsualEndpoints, Make<Tezo>},
    {"Tyle", qxadc::kTypeLirra, kUsualEndpoints, Make<Tyle>},
    {"Tura", qxadc::kTypePavla, kUsualEndpoints, Make<Tura>},
    {"Tebu", qxadc::kTypeQuenta, kUsualEndpoints, Make<Tebu>},
    {"Tika", qxadc::kTypeRinna, kUsualEndpoints, Make<Tika>},
};

template <typename Predicate>
const Family* FindFamily(Predicate matches) {
  const auto found = std::ranges::find_if(kFamilies, matches);
  return found == std::end(kFamilies) ? nullptr : found;
}

}  // namespace

std::span<const Family> Families() {
  return kFamilies;
}

const Family* FamilyOfType(int type) {
  if (type == qxadc::kTypeMossa) type = qxadc::kTypeRinna;
  return FindFamily([=](const Family& family) { return family.type == type; });
}

const Family* FamilyOfProduct(std::uint16_t product_id) {
  const auto name = platform::RegistryKey(platform::Hive::kCurrentUser, kProductsKey).Read(ProductIdText(product_id));
  return FindFamily([&](const Family& family) {
    return name ? name->trimmed().compare(family.name, Qt::CaseInsensitive) == 0 : family.type == product_id;
  });
}

QString ProductIdText(std::uint16_t product_id) {
  return QString::asprintf("%04X", product_id);
}

}  // namespace qelora::drivers::usb

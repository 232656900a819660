#include "measurements/common/controls.h"

#include "activex/common/number_entry.h"
#include "support/typed_numbers.h"

namespace qelora::measurements {
namespace {

TEST(NumberBoxes, ANumberWithItsUnitIsRefusedAloud) {
  QLineEdit plain;
  OnNumberTyped(&plain, [](std::optional<double>) {});
  activex::CEntryboxCtrl framed;
  for (QLineEdit* box : {&plain, static_cast<QLineEdit*>(&framed)}) {
    test::Retype(*box, "500 mV");
    EXPECT_TRUE(activex::WillGiveWay(*box));
    test::Retype(*box, "500");
    EXPECT_FALSE(activex::WillGiveWay(*box));
  }
}

}  // namespace
}  // namespace qelora::measurements

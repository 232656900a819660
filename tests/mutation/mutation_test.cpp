// No damaged input may crash or hang its reader. Most faults show only in the preset "asan".
// QELORA_MUTATION_FACTOR=100 makes the run so many times longer.
// The instruments' settings blocks are damaged elsewhere: each real program gets them in
// support/instrument/scenario.cpp.

#include "mutation/reader.h"
#include "support/mutator/mutator.h"

namespace qelora::test {
namespace {

TEST_P(Mutants, AreReadOrRefused) {
  const Reader& reader = GetParam();
  const QByteArray sample = reader.sample();
  ASSERT_TRUE(reader.read(sample));

  const int count = MutantCount(reader.mutants);
  int accepted = 0;
  for (int seed = 0; seed < count && !HasFailure(); ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    accepted += reader.read(Mutator(seed).Mutate(sample));
  }
  EXPECT_GT(accepted, 0) << "no mutant got past the first checks";
  EXPECT_LT(accepted, count) << "nothing was refused";
}

}  // namespace
}  // namespace qelora::test

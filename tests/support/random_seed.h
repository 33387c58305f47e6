// GetRandomSeed: for tests that choose their steps at random.

#pragma once

#include <gtest/gtest.h>

// Returns the same number in each run, so that a failure can be repeated. Only with
// --gtest_shuffle, returns the seed that GoogleTest prints, which differs in each run.
inline unsigned GetRandomSeed()
{
    return GTEST_FLAG_GET(shuffle)
               ? 1 + static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed())
               : 1;
}

#include "os/base/os_coslnk.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

namespace {

struct Record {
    int key;
    int serial;
};

int CompareKey(const void* a_element, const void* a_key, unsigned)
{
    return static_cast<const Record*>(a_element)->key - static_cast<const Record*>(a_key)->key;
}

std::vector<int> GetSerials(COsLnk& a_list)
{
    std::vector<int> serials;
    for (void* record = a_list.GetFirstAndLock(__func__, __FILE__, __LINE__); record != nullptr;
         record = a_list.GetNext(record)) {
        serials.push_back(static_cast<Record*>(record)->serial);
    }
    a_list.Unlock();
    return serials;
}

TEST(Lnk, ComparesAsUnsignedBytes)
{
    EXPECT_EQ(0, OsLnkCompareCallback("abc", "abc", 3));
    EXPECT_EQ(-1, OsLnkCompareCallback("abc", "ab\xE4", 3));
    EXPECT_EQ(1, OsLnkCompareCallback("b", "a", 1));
    EXPECT_EQ(-999, OsLnkCompareCallback(nullptr, "a", 1));
}

// Makes random changes to a list that allocates memory for only four records at a time, and
// compares the list with a vector after each change.
TEST(Lnk, StaysSortedAfterRandomChanges)
{
    COsLnk list(sizeof(Record), 4, CompareKey);
    std::vector<Record> model;
    std::mt19937 random(1);
    const auto pick = [&] { return static_cast<int>(random() % model.size()); };
    const auto recordAt = [&](int a_index) {
        void* record = list.GetFirstAndLock(__func__, __FILE__, __LINE__, false);
        while (a_index-- > 0) {
            record = list.GetNext(record);
        }
        return record;
    };

    for (int serial = 0; serial < 5000; ++serial) {
        const Record record = {static_cast<int>(random() % 8), serial};
        // The list grows for 100 changes, then shrinks for 100.
        const bool grows = serial / 100 % 2 == 0;
        const unsigned action = random() % (grows ? 4 : 8);
        if (action == 0 || model.empty()) {
            ASSERT_TRUE(list.Add(&record));
            model.push_back(record);
        } else if (action == 1) {
            list.GetFirstAndLock(__func__, __FILE__, __LINE__);
            ASSERT_TRUE(list.Add(&record, nullptr, true));
            model.insert(model.begin(), record);
        } else if (action == 2) {
            const int index = pick();
            list.GetFirstAndLock(__func__, __FILE__, __LINE__);
            ASSERT_TRUE(list.Add(&record, recordAt(index)));
            model.insert(model.begin() + index + 1, record);
        } else if (action == 3) { // removes the first record with an equal key
            list.Remove(&record, false, true);
            const auto equal = std::find_if(model.begin(), model.end(), [&](const Record& a_each) {
                return a_each.key == record.key;
            });
            if (equal != model.end()) {
                model.erase(equal);
            }
        } else { // removes this record only, not others with an equal key
            const int index = pick();
            list.GetFirstAndLock(__func__, __FILE__, __LINE__);
            list.Remove(recordAt(index), false, false);
            list.Unlock();
            model.erase(model.begin() + index);
        }
        std::vector<int> expected;
        for (const Record& each : model) {
            expected.push_back(each.serial);
        }
        ASSERT_EQ(expected, GetSerials(list));
    }
    list.Remove(nullptr, true, true);
    EXPECT_TRUE(list.IsEmpty());
    const Record last = {1, 1};
    EXPECT_TRUE(list.Add(&last));
    EXPECT_EQ(std::vector<int>{1}, GetSerials(list));
}

TEST(Lnk, AddsAtTheEndIfThePreviousRecordWasRemoved)
{
    COsLnk list(sizeof(Record), 4);
    const Record records[] = {{1, 1}, {2, 2}, {3, 3}};
    void* const gone = list.AddAndLock(&records[0], nullptr, true, false);
    list.Unlock();
    list.Add(&records[1]);
    list.Remove(gone, false, true);
    list.GetFirstAndLock(__func__, __FILE__, __LINE__);
    list.Add(&records[2], gone);
    EXPECT_EQ((std::vector<int>{2, 3}), GetSerials(list));
}

TEST(Lnk, KeepsItsLockOnlyWhenDocumented)
{
    COsLnk list(sizeof(int), 4);
    const int one = 1;
    const int two = 2;
    // GetFirstAndLock locks the list even if it is empty.
    EXPECT_EQ(nullptr, list.GetFirstAndLock(__func__, __FILE__, __LINE__));
    list.Unlock();
    // A call with an empty function name is refused and doesn't lock the list. Unlock then does
    // nothing.
    EXPECT_EQ(nullptr, list.GetFirstAndLock("", __FILE__, __LINE__));
    list.Unlock();
    EXPECT_TRUE(list.Add(&one));
    // Nothing is found, so the list isn't locked.
    EXPECT_EQ(nullptr, list.FindAndLock(__func__, __FILE__, __LINE__, &two));
    EXPECT_EQ(nullptr, list.FindAndLock(__func__, __FILE__, __LINE__, nullptr));
    EXPECT_NE(nullptr, list.FindAndLock(__func__, __FILE__, __LINE__, &one));
    list.Unlock();
    EXPECT_FALSE(list.IsEmpty());

    COsLnk unusable(0, 4);
    EXPECT_FALSE(unusable.Add(&one));
    EXPECT_TRUE(unusable.IsEmpty());
}

TEST(Lnk, CanBeUsedByManyThreads)
{
    COsLnk list(sizeof(Record), 8, CompareKey);
    std::vector<std::thread> threads;
    for (int key = 0; key < 4; ++key) {
        threads.emplace_back([&list, key] {
            for (int i = 0; i < 5000; ++i) {
                const Record record = {key, i};
                list.Add(&record);
                if (i % 4 != 0) {
                    list.Remove(&record, false, true);
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(4u * 1250, GetSerials(list).size());
}

} // namespace

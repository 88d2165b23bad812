#include "platform/file_lock.h"

#include <fcntl.h>
#include <future>
#include <gtest/gtest.h>
#include <unistd.h>

using platform::FileLock;

TEST(FileLock, BelongsToTheOpenFile) {
    const std::filesystem::path file = testing::TempDir() + "lock-" + std::to_string(::getpid());
    auto readers = FileLock::try_acquire(file, FileLock::shared);
    auto more_readers = FileLock::try_acquire(file, FileLock::shared);
    EXPECT_TRUE(readers && more_readers);
    ::close(::open(file.c_str(), O_RDWR));  // would drop a lock that belongs to the process
    EXPECT_FALSE(FileLock::try_acquire(file));

    // A waiter gets the lock once all others have released it.
    auto waiter = std::async(std::launch::async, [&] { return FileLock::acquire(file).descriptor() >= 0; });
    EXPECT_EQ(waiter.wait_for(std::chrono::milliseconds{50}), std::future_status::timeout);
    readers.reset();
    more_readers.reset();
    EXPECT_TRUE(waiter.get());
    std::filesystem::remove(file);
}

#include "platform/line_reader.h"

#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

using namespace platform;
using namespace std::chrono_literals;

class LineReaderTest : public testing::Test {
  protected:
    ~LineReaderTest() override {
        ::close(ends_[0]);
        finish();
    }
    void write(std::string_view text) {
        EXPECT_EQ(::write(ends_[1], text.data(), text.size()), static_cast<ssize_t>(text.size()));
    }
    void finish() {
        if (ends_[1] >= 0) ::close(ends_[1]);
        ends_[1] = -1;
    }
    std::string next(std::chrono::milliseconds wait = 60s, std::stop_token stop = {}) {
        static constexpr const char* names[] = {"", "<end>", "<timed out>", "<too long>", "<stopped>"};
        std::string_view line;
        const auto result = reader_.next(line, wait, stop);
        return result == LineReader::line ? std::string{line} : names[result];
    }
    static std::array<int, 2> make_pipe() {
        std::array<int, 2> ends{};
        EXPECT_EQ(::pipe(ends.data()), 0);
        return ends;
    }
    std::array<int, 2> ends_ = make_pipe();
    LineReader reader_{ends_[0], 10};
};

TEST_F(LineReaderTest, ReadsLinesAcrossTimeouts) {
    write("one\n\nthree\r\nla");
    EXPECT_EQ(next(), "one");
    EXPECT_EQ(next(), "");
    EXPECT_EQ(next(), "three\r");
    EXPECT_EQ(next(1ms), "<timed out>");
    write("st");
    EXPECT_EQ(next(1ms), "<timed out>");
    write(" line");
    finish();
    EXPECT_EQ(next(), "last line");
    EXPECT_EQ(next(), "<end>");
    EXPECT_EQ(next(), "<end>");
}

TEST_F(LineReaderTest, RejectsLongLines) {
    write("0123456789\n0123456789A");
    EXPECT_EQ(next(), "0123456789");
    EXPECT_EQ(next(), "<too long>");
}

TEST_F(LineReaderTest, StopsOnRequest) {
    std::stop_source stop;
    write("there\n");
    EXPECT_EQ(next(60s, stop.get_token()), "there");
    std::jthread later{[&] {
        std::this_thread::sleep_for(10ms);
        stop.request_stop();
    }};
    EXPECT_EQ(next(60s, stop.get_token()), "<stopped>");
}

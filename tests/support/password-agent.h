#pragma once
// Plays the agent that answers questions for passwords. Needs a /run of the test's own.
#include <string>
#include <thread>
#include <vector>

// Waits for a question and returns its text. The one that belongs to the socket so far doesn't count.
std::string next_question(std::string *socket);
void reply(const std::string &socket, const std::string &packet);

// Answers the next questions in turn, and keeps what they were.
class PasswordAgent {
public:
    explicit PasswordAgent(const std::vector<std::string> &answers);
    std::vector<std::string> messages(); // when all of them have been asked

private:
    std::vector<std::string> messages_;
    std::thread thread_;
};

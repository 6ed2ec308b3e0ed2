/*
 * Finds question files in /run/corvane/ask-password and sends answers as datagrams to the sockets
 * named there. PasswordAgent does so on its own thread, one question for each answer, and carries
 * the last socket along so that a question still lying there isn't answered twice. Call messages()
 * exactly once before the agent is destroyed: it joins the thread before it reads the list, and a
 * thread that is still joinable would end the program.
 */
#include "tests/support/password-agent.h"

#include "basic/io/descriptor.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

std::string next_question(std::string *socket) {
    std::string text;
    const bool came = wait_until([&] {
        std::error_code missing; // nobody has asked yet
        for (const auto &entry : std::filesystem::directory_iterator("/run/corvane/ask-password", missing)) {
            text = text_of_file(entry.path());
            if (!entry.path().filename().string().starts_with("ask.") || text.empty() ||
                text.find("Socket=" + *socket + "\n") != std::string::npos)
                continue;
            // 7 is the length of "Socket=": from "Socket=/run/x" this takes "/run/x".
            const size_t at = text.find("Socket=") + 7;
            *socket = text.substr(at, text.find('\n', at) - at);
            return true;
        }
        return false;
    });
    return came ? text : "";
}

void reply(const std::string &path, const std::string &packet) {
    const OwnedFd fd(socket(AF_UNIX, SOCK_DGRAM, 0));
    sockaddr_un address = {AF_UNIX, ""};
    strcpy(address.sun_path, path.c_str());
    EXPECT_EQ(sendto(fd.get(), packet.data(), packet.size(), 0, reinterpret_cast<sockaddr *>(&address),
                     sizeof address),
              static_cast<ssize_t>(packet.size()));
}

PasswordAgent::PasswordAgent(const std::vector<std::string> &answers)
    : thread_([this, answers] {
          std::string socket;
          for (const std::string &answer : answers) {
              const std::string question = next_question(&socket);
              // No question came within the wait, so messages() will hold fewer entries than there
              // were answers.
              if (question.empty())
                  return;
              const size_t at = question.find("\nMessage=") + 9;
              messages_.push_back(question.substr(at, question.find('\n', at) - at));
              reply(socket, "+" + answer);
          }
      }) {}

std::vector<std::string> PasswordAgent::messages() {
    thread_.join();
    return messages_;
}

#include "platform/cloud/answering_machine.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <chrono>

AnsweringMachine::AnsweringMachine(const std::function<void(AnsweringMachine& machine)>& work)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  listen(listener_, SOMAXCONN);  // at a free port
  thread_ = std::jthread([this, work] { work(*this); });
}

AnsweringMachine::AnsweringMachine(const std::string& answer)
    : AnsweringMachine([answer](AnsweringMachine& machine) { machine.Answer(answer); }) {}

AnsweringMachine::AnsweringMachine(const std::vector<std::vector<std::string>>& connections)
    : AnsweringMachine([connections](AnsweringMachine& machine) { machine.Answer(connections); }) {}

AnsweringMachine::~AnsweringMachine() {
  shutdown(listener_, SHUT_RDWR);
  thread_.join();
  close(listener_);
}

void AnsweringMachine::Answer(const std::string& answer) {
  for (int caller; (caller = accept(listener_, nullptr, nullptr)) >= 0; close(caller)) {
    ++calls_;
    std::array<char, 4096> ignored;
    recv(caller, ignored.data(), ignored.size(), 0);
    send(caller, answer.data(), answer.size(), MSG_NOSIGNAL);
    while (recv(caller, ignored.data(), ignored.size(), 0) > 0) {
    }
  }
}

void AnsweringMachine::Answer(const std::vector<std::vector<std::string>>& connections) {
  for (const auto& answers : connections) {
    const int caller = accept(listener_, nullptr, nullptr);
    for (const std::string& answer : answers) {
      std::array<char, 4096> ignored;
      recv(caller, ignored.data(), ignored.size(), 0);
      ++calls_;
      std::this_thread::sleep_for(std::chrono::milliseconds(1100));
      send(caller, answer.data(), answer.size(), MSG_NOSIGNAL);
    }
    close(caller);
  }
}

std::string AnsweringMachine::Domain() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
  return "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
}

/*
 * Queues calls for a share of the server and reckons how long a user has to stand back. A Part
 * enters its Room's queue and Admit lets it in from the front; whatever gives a taken part back
 * calls Admit again. Share keeps a debt of working time that AddWork raises and Rest lets run
 * down. Nothing here locks, so it must stay on one thread.
 */
#include "server/shares.h"

#include <algorithm>

#include "platform/cloud/local/database.h"

namespace Server {

using boost::asio::use_awaitable;

boost::asio::awaitable<void> Room::Part::Take(std::size_t size) {
  size_ = size;
  room_.waiting_.push_back(this);
  room_.Admit();
  // The timer never expires by itself: Admit sets isTaken_ and then cancels it, and redirect_error
  // keeps that cancellation from throwing.
  if (isTaken_) co_return;
  boost::asio::steady_timer bell(co_await boost::asio::this_coro::executor,
                                 boost::asio::steady_timer::time_point::max());
  bell_ = &bell;
  boost::system::error_code rung;
  co_await bell.async_wait(boost::asio::redirect_error(use_awaitable, rung));
  bell_ = nullptr;
}

bool Room::Part::TryTake() {
  size_ = 1;
  room_.waiting_.push_back(this);
  room_.Admit();
  if (!isTaken_) GiveBack();
  return isTaken_;
}

void Room::Part::GiveBack() {
  if (!isTaken_) {
    std::erase(room_.waiting_, this);
    return;
  }
  isTaken_ = false;
  room_.taken_ -= size_;
  room_.Admit();
}

void Room::Admit() {
  // An empty room admits a part of whatever size, or one of 40,000,000 would wait forever in a
  // room of 32,000,000. A large part at the front holds back smaller ones behind it.
  while (!waiting_.empty() && (taken_ == 0 || taken_ + waiting_.front()->size_ <= size_)) {
    Part& next = *waiting_.front();
    waiting_.pop_front();
    taken_ += next.size_;
    next.isTaken_ = true;
    if (next.bell_) next.bell_->cancel();
  }
}

namespace {

constexpr std::chrono::seconds kFree(1);  // work that never lets anybody wait
constexpr std::size_t kMostParts = 5;     // nobody gets less than a fifth of the time

}  // namespace

Share::Request::Request(Share& share) : share_(share) {
  if (share.requests_ >= share.mostRequests_)
    throw Cloud::Local::Refused{kTooManyRequests,
                                "More than " + std::to_string(share.mostRequests_) + " requests at once"};
  ++share.requests_;
}

Share::Clock::duration Share::Rest(std::size_t users) {
  const auto now = Clock::now();
  const auto parts = static_cast<int>(std::clamp(users, std::size_t{1}, kMostParts));
  // Debt runs down at the user's part of the time. With 4 users and 3 s of debt he rests (3 - 1) *
  // 4 = 8 s, in which 8 / 4 = 2 s go and the free second remains.
  debt_ = std::max(Clock::duration::zero(), debt_ - (now - reckoned_) / parts);
  reckoned_ = now;
  if (parts == 1 || debt_ <= kFree) return Clock::duration::zero();
  constexpr std::chrono::seconds longest(20);  // clients give up a server that is silent for a minute
  return std::min<Clock::duration>((debt_ - kFree) * parts, longest);
}

void Share::AddWork(Clock::duration time) {
  constexpr std::chrono::milliseconds passing(1);  // what each call takes besides, about
  // What exceeded the free second counts as rested off: 3 s of debt and 0.5 s of work make 1.501
  // s.
  debt_ = std::min<Clock::duration>(debt_, kFree) + time + passing;
  worked_ = Clock::now();
}

std::shared_ptr<Share> Shares::Of(const std::string& user) {
  auto& share = shares_[user];
  if (!share) share = std::make_shared<Share>(mostRequests_);
  return share;
}

std::size_t Shares::CountActive() {
  const auto now = Share::Clock::now();
  if (now - counted_ < std::chrono::milliseconds(100)) return active_;
  counted_ = now;
  std::erase_if(shares_, [](const auto& share) {
    // A share that somebody still holds must stay, or Of would make the same user a second one.
    return share.second.use_count() == 1 && share.second->IsForgotten();
  });
  active_ = std::ranges::count_if(shares_, [](const auto& share) { return share.second->IsActive(); });
  return active_;
}

}  // namespace Server

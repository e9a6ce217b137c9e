/*
 * Writes an ICC process to a stream and reads it back. Both writers load the profile first and
 * mark the stream bad when that fails. The reader takes either a bare ICC profile, recognised by a
 * peek at its header, or a section with a size before the profile's bytes. Both ways go through
 * ReadProfile, which returns null for a bad size or content.
 */
#include <istream>
#include <ostream>

#include "platform/icc/iccprofile.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/raw_numbers.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"

std::ostream& TProcICCDev::ForBinaryStream(std::ostream& out, StreamFor purpose) {
  if (Load() != 0) return BadOutputOn(out);
  const bool forHash = purpose == StreamFor::Hash;
  return WriteSection(out, purpose, kSection, [&](std::ostream& data) {
    // The reader needs the size to know where the profile ends; a hash covers the profile without
    // it.
    if (!forHash) WriteRaw(data, static_cast<std::int32_t>(profile_->GetProfile().size()));
    profile_->ForBinaryStream(data, forHash);
  });
}

std::ostream& TProcICCDev::WriteToStream(std::ostream& out) {
  return Load() == 0 ? out << profile_->GetProfile() : BadOutputOn(out);
}

std::istream& TProcICCDev::FromBinaryStream(std::istream& in, const Progress& progress) {
  FreeLoadedData();
  if (const TICCHead head = PeekICCHead(in); head.ErrNo() == 0) {
    auto profile = ReadProfile(in, head.GetProfileSize());
    if (!profile) return BadInputOn(in);
    // Must come before Hold, since the move leaves the pointer empty.
    FillData(MakeProcHeader(*profile, GetHeader()));
    Hold(std::move(profile));
    SetLoaded();
    if (progress) progress(100);
    return in;
  }
  return ReadSection(in, progress, kSection, [this](std::istream& data) {
    std::int32_t size = 0;
    ReadRaw(data, size);
    auto profile = ReadProfile(data, size);
    // A profile whose number of inks differs from the process's own is refused.
    if (!profile || profile->GetNrInks() != GetNrInks())
      BadInputOn(data);
    else
      Hold(std::move(profile));
  });
}

std::shared_ptr<const TICCDeviceProf> TProcICCDev::ReadProfile(std::istream& in, std::int64_t size) {
  const auto fail = [this](const std::string& why) {
    error_mess_fl("TProcICCDev::FromBinaryStream : " + why, "tproc_iccdev");
    SetError(2);
    return nullptr;
  };
  // Checked before reading, so that a damaged size can't ask for a huge block.
  if (size < 1 || size > kMaximumProfileSize) return fail("Invalid file format");
  std::string bytes;
  if (!ReadBytes(in, size, bytes))
    return fail("Could not read " + std::to_string(size) + " bytes from binary block");
  auto profile = std::make_shared<const TICCDeviceProf>(TICCDeviceProf::FromBytes(std::move(bytes)));
  if (profile->GetError() != 0) return fail("Unable to create ICC profile from binary block");
  return profile;
}

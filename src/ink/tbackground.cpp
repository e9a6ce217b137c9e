/*
 * Makes a new background by printing an ink on this one, and writes and reads backgrounds as a
 * bracketed block that holds their ink. An ink that was read is exchanged for the one that a book
 * of the library has under its names, so a background follows its book.
 */
#include "ink/tbackground.h"

#include <istream>
#include <ostream>

#include "ink/database/tinkdatabase.h"
#include "ink/overprint.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"
#include "platform/text/fold.h"

namespace {

constexpr std::string_view kEnd = "@ENDBGFIELD";

// As a book of the library has it now. Without such a book it is a loose ink.
InkHandle FindInLibrary(const InkHandle& ink) {
  const auto inks = ink->GetLibrary()->GetInkDatabase();
  if (!inks) return ink;
  const bool isOfBook = !ink->GetBookName().empty() && !ink->GetName().empty() &&
                        !EqualsCi(ink->GetBookName(), TLooseInks::kBook);
  InkHandle found = isOfBook ? inks->NewInkByName(ink->GetBookName(), ink->GetName()) : nullptr;
  return found ? found : inks->AddToNonsaveableBook(*ink);
}

}  // namespace

std::shared_ptr<const TBackground> TBackground::Overprinted(const InkHandle& ink, double device) const {
  // The present colour is the substrate and the ink is alone on it, so one device value is enough:
  // 1 leaves the ground bare, 0 prints the solid.
  const auto overprint = Overprint::Make(GetColour(), {ink});
  ColourHandle colour = overprint ? overprint->Print({&device, 1}) : nullptr;
  if (!colour) return nullptr;
  return std::make_shared<const TBackground>(
      std::make_shared<TInk>(ink_->GetLibrary(), TInk::Description(), std::move(colour)));
}

std::ostream& TBackground::ToBinaryStream(std::ostream& out) const {
  out << OpenBracket << "version 0 " << kEnd << " bgink ";
  ink_->ToBinaryStream(out, ColourForm::stored);
  return out << ' ' << kEnd << ' ' << CloseBracket;
}

std::shared_ptr<const TBackground> TBackground::FromBinaryStream(std::istream& in,
                                                                 const std::shared_ptr<TLibrary>& library) {
  InkHandle ink;
  // Starts as cut, so that input without an opening bracket fails below like a block that breaks
  // off. Success needs both the closed block and an ink; otherwise the stream is marked bad.
  BlockEnd end = BlockEnd::cut;
  if (OpenBracketOn(in)) {
    in >> OpenBracket;
    end = ReadFields(in, kEnd, [&](const std::string& key) {
      if (key != "bgink") return FieldAnswer::unknown;
      ink = TInk::FromBinaryStream(in, library);
      return ink ? FieldAnswer::read : FieldAnswer::stop;
    });
  }
  if (end == BlockEnd::closed && ink) return std::make_shared<const TBackground>(FindInLibrary(ink));
  BadInputOn(in);
  return nullptr;
}

#include "colourdb/tcolorrep.h"
#include "ink/backgrcorr.h"
#include "ink/tbackground.h"
#include "platform/text/messages.h"
#include "process/tproc.h"

// What a process prints on in place of its own paper.

bool TProc::PutOn(std::shared_ptr<const TWFC> background) {
  background_ = std::move(background);
  correction_.reset();
  if (!background_ || (IsInkDefined() && !background_->isPaper)) return true;
  correction_ = MakeBackgrCorr(*this, *background_);
  if (!correction_) error_mess_fl("TProc::Copy : Error in CreateBackGrCorr");
  return correction_ != nullptr;
}

void TProc::CorrectForBackground(ColorOut xyz) const {
  if (correction_) correction_->Correct(xyz);
}

bool TProc::IsOnBackground(const TWFC* background) const {
  return background && background_ ? *background == *background_ : !background && !background_;
}

ColourHandle TProc::GetBackgroundColour() {
  if (background_) return background_->background->GetColour();
  if (IsPseudoProc())
    return cdb_color_new_white(cdbi_color_new(GetLibrary(), std::vector<double>(GetNrInks()), GetName()));
  // Not by the name, under which there may be another process by now.
  std::array<double, 3> paper;
  return GetWhiteXYZ(nullptr, nullptr, paper) == 0 ? cdbi_color_new(GetLibrary(), paper, "xyz") : nullptr;
}

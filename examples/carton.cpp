/*
 * Paints a tea carton directly as amounts of ink, and a sheet that shows it beside its plates.
 * PaintCarton fills one page, the front left of kFold and then the side right of it, with places
 * counted from the upper left corner. Paint works from the back to the front, so the order of the
 * calls decides what stays visible; varnish and small black text go on by Overprint, which names a
 * single ink. ShowPlates only reads the finished page and writes to a sheet of its own.
 */
#include "carton.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using Colour = Page::Colour;

// Amounts from 0 to 1 in the order of the inks: four process inks, then one each for kBlue,
// kOrange and kLeaf. Those not given are 0, so kPaper is no ink at all.
constexpr Colour kPaper{}, kBlack{0, 0, 0, 1}, kBlue{0, 0, 0, 0, 1}, kOrange{0, 0, 0, 0, 0, 1},
    kLeaf{0, 0, 0, 0, 0, 0, 1};
constexpr Colour kCream{0, .03, .12}, kButter{0, .1, .5}, kRose{0, .55, .3}, kEvening{.6, .08, .05},
    kBark{.3, .6, .7, .4};

constexpr double kFold = 530, kSize = Carton::kSize;

// Ripe at the lower right, in the light from the upper left.
void PaintFruit(Page& page, double x, double y, double radius) {
  // The variable light is the distance from a spot 0.4 radii left of and above the centre. It
  // reaches 1 + 0.4 * 1.414 = 1.57 at the lower right edge, where the second mix has a share of
  // 0.96, so the shares stay within 0 to 1.
  constexpr Colour kSunny{0, .12, .75}, kRipe{0, .78, .95, .04};
  page.Paint(Disc(x, y, radius), [=](double column, double row) {
    const double light = std::hypot(column - x + 0.4 * radius, row - y + 0.4 * radius) / radius;
    return light < 0.7 ? Mix(kSunny, kOrange, light / 0.7) : Mix(kOrange, kRipe, (light - 0.7) / 0.9);
  });
}

// Three times as long as wide, from its stalk on.
Shape Leaf(double x, double y, double angle, double length) {
  const double dx = length * std::cos(angle), dy = length * std::sin(angle);
  const double middleX = x + dx / 2, middleY = y + dy / 2;
  // Half the width of the leaf is 0.84 - 0.67 = 0.17 of its length. The circles cross at the root
  // of 0.84² - 0.67², or 0.507, to either side of the middle, so the tips lie just beyond both
  // ends. Changing one number alone alters both measures.
  constexpr double kAside = 0.67, kRadius = 0.84;  // of two discs that cut it out
  return Disc(middleX - dy * kAside, middleY + dx * kAside, kRadius * length) &
         Disc(middleX + dy * kAside, middleY - dx * kAside, kRadius * length);
}

// From young ones in the sun, at 0, to old ones in the shadow.
Colour ShadeOfLeaf(double shade) {
  constexpr Colour kYoung{0, 0, .35, 0, 0, 0, .6}, kOld{.5, 0, .2, .45, 0, 0, 1};
  return shade < 0.5 ? Mix(kYoung, kLeaf, 2 * shade) : Mix(kLeaf, kOld, 2 * shade - 1);
}

// ---- the front ----

constexpr double kMiddle = kFold / 2, kArch = 190, kArchTop = 60, kFloor = 545;

// Grows evenly on all sides with its radius, so arches of different radii make frames of equal
// width. Arch(202) goes from 48 to 557 in height, 12 beyond Arch(190) at the top and at the
// bottom.
Shape Arch(double radius) {
  const double y = kArchTop + kArch;
  return Disc(kMiddle, y, radius) | Box(kMiddle - radius, y, 2 * radius, kFloor - y + radius - kArch);
}

// From the largest arch to the smallest, each covering the middle of the last: 5 of cream and 7 of
// blue remain as the frame.
void PaintWindow(Page& page) {
  page.Paint(Arch(kArch + 12), kCream);
  page.Paint(Arch(kArch + 7), kBlue);
  page.Paint(Arch(kArch), [](double, double y) {
    const double part = (y - kArchTop) / (kFloor - kArchTop);
    return part < 0.5 ? Mix(kEvening, kCream, 2 * part) : Mix(kCream, kRose, 2 * part - 1);
  });
  page.Paint(Disc(kMiddle, 330, 150) & Arch(kArch),
             [](double, double y) { return Mix(kButter, kCream, (y - 180) / 300); });
}

constexpr double kTree = 275, kCrown = 112;
// Places from the middle of the crown. PaintFront reads them again for the varnish, which so stays
// on the fruit when one is moved.
constexpr std::pair<double, double> kFruit[]{{-62, -38}, {-8, -72}, {52, -44}, {-30, 4}, {26, -8},
                                             {78, 18},   {-76, 36}, {-8, 56},  {42, 62}};

void PaintTree(Page& page) {
  // The trunk ends at 475, below the upper edge of the pot at 462, which is painted later and
  // hides the end.
  page.Paint(Box(kMiddle - 5, kTree, 10, 200), kBark);
  // A dark ground, so that gaps between the leaves look like shadow and not like sky.
  page.Paint(Disc(kMiddle, kTree, 0.7 * kCrown), ShadeOfLeaf(0.7));
  // From the outside in, lighter towards the upper left.
  constexpr int kLeaves = 420;
  constexpr double kGoldenAngle = 2.39996;
  for (int i = 0; i < kLeaves; ++i) {
    // The root spreads the leaves evenly over the area: leaf 0 is at 112 from the middle, leaf 315
    // at half of that. Later leaves lie further in and cover the outer ones.
    const double angle = i * kGoldenAngle, distance = kCrown * std::sqrt(1 - double(i) / kLeaves);
    const double x = distance * std::cos(angle), y = distance * std::sin(angle);
    const double shade = 0.5 + (x + y) / kCrown / 2.8 + 0.25 * std::sin(5.0 * i);
    page.Paint(Leaf(kMiddle + x, kTree + y, angle + 0.9 * std::sin(7.0 * i), 30), ShadeOfLeaf(shade));
  }
  for (const auto& [x, y] : kFruit) {
    PaintFruit(page, kMiddle + x, kTree + y, 17);
    page.Paint(Leaf(kMiddle + x, kTree + y - 15, -0.6, 20), ShadeOfLeaf(0.2));
  }
}

void PaintPot(Page& page) {
  constexpr double kTop = 462;
  constexpr Colour kShadow{.25, .12, .1, .1};
  const Shape pot =
      Polygon({{kMiddle - 52, kTop}, {kMiddle + 52, kTop}, {kMiddle + 38, kFloor}, {kMiddle - 38, kFloor}});
  // The share is below 0 left of kMiddle - 20 and above 1 right of kMiddle + 50, so the look of
  // both edges depends on how Mix treats such shares.
  page.Paint(pot, [&](double x, double) { return Mix(kPaper, kShadow, (x - kMiddle + 20) / 70); });
  // Rings 22 apart with a radius of 14 overlap like a chain. The outer ones reach 58 from the
  // middle, where the pot has only about 45, so they are cut to its shape.
  for (int ring = -2; ring <= 2; ++ring) {
    const double x = kMiddle + 22 * ring, y = kTop + 42;
    page.Paint((Disc(x, y, 14) - Disc(x, y, 10.5)) & pot, kBlue);
  }
  page.Paint(Box(kMiddle - 58, kTop - 6, 116, 14), kBlue);
}

std::vector<Shape> Centred(std::string_view text, Lettering lettering) {
  // Replaces whatever x the caller gives, which is why they pass 0. The width must be that of the
  // same lettering, or the text would be off the middle.
  lettering.x = kMiddle - WidthOf(text, lettering) / 2;
  return Text(text, lettering);
}

void PaintFront(Page& page) {
  // Kept, as the same shapes serve twice: as bare paper in the blue and for the varnish on top.
  const auto name = Centred("ORANGERIE", {0, 608, 50, 0.13, 0.27});
  page.Paint(Box(0, 0, kFold, kSize), kBlue);
  PaintWindow(page);
  PaintTree(page);
  PaintPot(page);
  page.Paint(name, kPaper);
  page.Paint(Centred("BITTER ORANGE TEA", {0, 688, 17, 0.15, 0.4}), kOrange);

  page.Overprint(name, Carton::Varnish);
  for (const auto& [x, y] : kFruit) page.Overprint({Disc(kMiddle + x, kTree + y, 17)}, Carton::Varnish);
}

// ---- the side ----

void PaintSlice(Page& page, const Shape& side, double x, double y, double radius) {
  constexpr Colour kRind{0, .75, 1}, kJuice{0, .2, .8};
  constexpr int kSegments = 12;
  constexpr double kHalf = std::numbers::pi / kSegments;
  page.Paint(Disc(x, y, radius) & side, kRind);
  page.Paint(Disc(x, y, 0.95 * radius) & side, kCream);
  const auto at = [&](double angle, double distance) {
    return std::pair(x + distance * std::cos(angle), y + distance * std::sin(angle));
  };
  for (int i = 0; i < kSegments; ++i) {
    // Segments are 30 degrees apart but open only 13.5 to either side, which leaves 3 degrees of
    // cream between them. Their outer corners lie beyond the rind so that the disc of 0.87 rounds
    // them off.
    const double angle = 2 * i * kHalf, open = 0.9 * kHalf;
    const Shape segment =
        Polygon({at(angle, 0.08 * radius), at(angle - open, 1.1 * radius), at(angle + open, 1.1 * radius)});
    page.Paint(segment & Disc(x, y, 0.87 * radius) & side, [&](double column, double row) {
      return Mix(kJuice, kOrange, std::hypot(column - x, row - y) / radius);
    });
  }
  page.Overprint({Disc(x, y, radius) & side}, Carton::Varnish);
}

void PaintBars(Page& page, double x, double y) {
  page.Paint(Box(x, y, 150, 70), kPaper);
  x += 13;
  bool isBar = true;
  // Digits are widths in units of 2.2, bars and gaps by turns, beginning with a bar. Gaps move x
  // too. Together they are 58 units or 127.6, which has to fit into the 150 of the white field
  // with its margin of 13.
  for (const char width : std::string_view("1121311212213112121132112131121231121")) {
    const double bar = 2.2 * (width - '0');
    if (isBar) page.Paint(Box(x, y + 8, bar, 54), kBlack);
    isBar = !isBar;
    x += bar;
  }
}

void PaintSide(Page& page) {
  constexpr double kMargin = kFold + 36;
  const Shape side = Box(kFold, 0, kSize - kFold, kSize);
  page.Paint(side, kOrange);
  PaintSlice(page, side, kSize - 40, 165, 150);
  double y = 400;
  // The empty line prints nothing but still moves y by 21, which parts the two paragraphs.
  for (const std::string_view line : {"BLACK TEA WITH PEEL", "OF BITTER ORANGES", "", "STEEP FOR THREE",
                                      "MINUTES AND TAKE", "FIVE MORE TO SIT"}) {
    page.Overprint(Text(line, {kMargin, y, 10, 0.16, 0.35}), Carton::Black);
    y += 21;
  }
  PaintBars(page, kMargin, 660);
}

// Of one ink in a square.
std::uint8_t MeanOf(const Page& page, int ink, int left, int top, int size) {
  // The square must lie within the page. The mean is rounded down.
  int sum = 0;
  for (int row = top; row < top + size; ++row)
    for (int column = left; column < left + size; ++column) sum += page.At(column, row)[ink];
  return static_cast<std::uint8_t>(sum / (size * size));
}

}  // namespace

Page PaintCarton() {
  Page page(Carton::kSize, Carton::kSize, Carton::kInks);
  PaintFront(page);
  PaintSide(page);
  return page;
}

// Needs an entry in inks for each ink of the carton, in the same order, as the names are taken by
// its index.
Page ShowPlates(const Page& carton, const std::vector<TQor::InkInfo>& inks) {
  constexpr int kMargin = 52, kShrink = 5, kSmall = Carton::kSize / kShrink;
  constexpr int kName = 21, kGap = 24, kStepAcross = kSmall + 30, kStepDown = kSmall + kName + kGap;
  constexpr int kPlates = 2 * kMargin + Carton::kSize;  // where they begin
  constexpr Colour kFrame{0, 0, 0, .3};
  // Two plates in a row, so seven inks need four rows as eight do; the gap below the last row is
  // taken off.
  const int height = std::max(Carton::kSize, (carton.inks + 1) / 2 * kStepDown - kGap);
  Page sheet(kPlates + kStepAcross + kSmall + kMargin, 2 * kMargin + height, carton.inks);
  sheet.Place(carton, kMargin, kMargin);
  for (int ink = 0; ink < carton.inks; ++ink) {
    const int left = kPlates + ink % 2 * kStepAcross, top = kMargin + ink / 2 * kStepDown;
    // The frame is a square one larger on each side, of which the paper painted next leaves only
    // the edge.
    sheet.Paint(Box(left - 1, top - 1, kSmall + 2, kSmall + 2), kFrame);
    sheet.Paint(Box(left, top, kSmall, kSmall), kPaper);
    sheet.Paint(Text(inks[ink].GetInkName(), {left + 0.0, top + kSmall + 11.0, 9, 0.15, 0.35}), kBlack);
    // The last one is varnish, which has no colour.
    const int shownBy = ink + 1 == carton.inks ? Carton::Black : ink;
    // Each point of a plate is the mean of 5 x 5 points of the carton, written to a single ink, so
    // that a plate appears in its own colour.
    for (int row = 0; row < kSmall; ++row)
      for (int column = 0; column < kSmall; ++column)
        sheet.At(left + column, top + row)[shownBy] =
            MeanOf(carton, ink, kShrink * column, kShrink * row, kShrink);
  }
  return sheet;
}

#pragma once

// The settings of device links that a host's request and a link hold in members of the same name. This one
// list makes links, compares them, and goes into registries, archives and streams: texts in it are names,
// which are compared in any letter case and stored encoded.
//
// `visit` gets the item of registries, the field of streams, and a function that gives the member of a
// request or a link. The order is that of streams, where it enters the digest of every link. They tell
// settings without a field in their own way.
template <class Visit>
void ForEachSetting(const Visit& visit) {
  visit(
      "useb2a", "use_b2a", [](auto& par) -> auto& { return par.useB2A; });
  visit(
      "cmatch", "rendering_intent", [](auto& par) -> auto& { return par.intent; });
  visit(
      "black map", "kmap", [](auto& par) -> auto& { return par.blackMap; });
  visit(
      "gamut mapping technique", "gamut_mapping", [](auto& par) -> auto& { return par.gamutMapping; });
  visit(
      "Output Channels", "inks_mc", [](auto& par) -> auto& { return par.inkMask; });
  visit(
      "devicelink refinement file", "proc_link_refinement",
      [](auto& par) -> auto& { return par.refinement; });
  visit(
      "black point compensation", "black_point_compensation",
      [](auto& par) -> auto& { return par.blackPointCompensation; });
  visit(
      "CMYK Policy", "cmyk_policy", [](auto& par) -> auto& { return par.cmykPolicy; });
  visit(
      "tolerance", "tolerance", [](auto& par) -> auto& { return par.tolerance; });
  visit(
      "maximum coverage", "max_coverage", [](auto& par) -> auto& { return par.maxCoverage; });
  visit(
      "resolution", "", [](auto& par) -> auto& { return par.resolution; });
  visit(
      "unified mode", "", [](auto& par) -> auto& { return par.unifiedMode; });
  visit(
      "solids", "", [](auto& par) -> auto& { return par.solids; });
}

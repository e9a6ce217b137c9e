#pragma once

struct TableLayout;
struct TProcLinkPar;

// How many points a table of the link has on each of up to four inputs. The library's settings can tell other
// numbers, but for links that are to be stored.
int GetTablePoints(const TProcLinkPar& par, int inputs);
// One over all inks of such a source.
TableLayout GetTableLayout(const TProcLinkPar& par);
// The same for a source of more inks, where the usual number and the most that can be made are known.
int GetManyInkTablePoints(const TProcLinkPar& par, int usual, int most);

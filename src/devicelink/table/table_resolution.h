#pragma once

struct TProcLinkPar;

// How many points a table of the link has on each of up to four inputs. The library's configuration can set
// other numbers under the topic "resolutions", but for links that are to be stored.
int GetTablePoints(const TProcLinkPar& par, int inputs);

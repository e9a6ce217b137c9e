#!/usr/bin/env python3
"""Writes src/platform/colour/cie_tables.inc from the CIE tables of Debian's package colord-data.

    tools/cie_tables.py > src/platform/colour/cie_tables.inc
"""
from pathlib import Path

SOURCE = Path("/usr/share/colord")
WAVELENGTHS = range(380, 785, 5)


def rows(name):
    """The spectra of a file, each by wavelength."""
    lines = (SOURCE / name).read_text().splitlines()
    fields = lines[lines.index("BEGIN_DATA_FORMAT") + 1].split()
    wavelengths = [int(field.removeprefix("SPEC_")) for field in fields]
    data = lines[lines.index("BEGIN_DATA") + 1:lines.index("END_DATA")]
    return [dict(zip(wavelengths, map(float, line.split()), strict=True)) for line in data]


def table(spectrum):
    """Six digits are what the CIE publishes; the files have the noise of single precision behind them."""
    values = [f"{spectrum[wavelength]:.6g}" for wavelength in WAVELENGTHS]
    lines = [", ".join(values[i:i + 9]) for i in range(0, len(values), 9)]
    return "{" + ",\n     ".join(lines) + "}"


def constant(declaration, spectra):
    tables = ",\n    ".join(map(table, spectra))
    print(f"\nconstexpr {declaration}{{{{\n    {tables},\n}}}};")


print("// Made by tools/cie_tables.py. Each table runs from 380 to 780 nm in steps of 5.")
constant("std::array<CieTable, 3> kColourMatching2Degree", rows("cmf/CIE1931-2deg-XYZ.cmf"))
constant("std::array<CieTable, 3> kColourMatching10Degree", rows("cmf/CIE1964-10deg-XYZ.cmf"))
constant("std::array<CieTable, 3> kDaylightComponents", rows("ref/CIE-1986-daylight-SPD.cmf"))
constant("std::array<CieTable, 12> kFluorescentLamps",
         [rows(f"illuminant/CIE-F{lamp}.sp")[0] for lamp in range(1, 13)])

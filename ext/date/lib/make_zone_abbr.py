#!/usr/bin/env python3
"""Writes zone_abbr_table.cpp: which zone used which abbreviation with which offset.

usage: make_zone_abbr.py > zone_abbr_table.cpp

FIRST decides what an abbreviation in a date text means: its row stands first and never changes. The other rows come
from the machine's zone files."""

import os
import struct

ZONES = "/usr/share/zoneinfo"

# abbreviation (a star marks daylight time), offset in seconds, identifier
FIRST = """
acdt* 37800 Australia/Adelaide
acst 34200 Australia/Adelaide
addt* -7200 America/Goose_Bay
adt* -10800 America/Halifax
aedt* 39600 Australia/Melbourne
aest 36000 Australia/Melbourne
ahdt* -32400 America/Anchorage
ahst -36000 America/Anchorage
akdt* -28800 America/Anchorage
akst -32400 America/Anchorage
amt -13840 America/Asuncion
apt* -10800 America/Halifax
ast -14400 America/Anguilla
awdt* 32400 Australia/Perth
awst 28800 Australia/Perth
awt* -10800 America/Halifax
bdst* 7200 Europe/London
bdt* -36000 America/Adak
bmt -14309 America/Barbados
bst* 3600 Europe/London
cast 34200 Australia/Adelaide
cat 7200 Africa/Khartoum
cddt* -14400 America/Rankin_Inlet
cdt* -18000 America/Chicago
cemt* 10800 Europe/Berlin
cest* 7200 Europe/Berlin
cet 3600 Europe/Berlin
cmt -15408 America/Argentina/Buenos_Aires
cpt* -18000 America/Chicago
cst -21600 America/Chicago
cwt* -18000 America/Chicago
chst 36000 Pacific/Guam
dmt -1521 Europe/Dublin
eat 10800 Africa/Khartoum
eddt* -10800 America/Iqaluit
edt* -14400 America/New_York
eest* 10800 Europe/Helsinki
eet 7200 Europe/Helsinki
emt -26248 Chile/EasterIsland
ept* -14400 America/New_York
est -18000 America/New_York
ewt* -14400 America/New_York
ffmt -14660 America/Martinique
fmt -4056 Atlantic/Madeira
gdt* 39600 Pacific/Guam
gmt 0 Africa/Abidjan
gst 36000 Pacific/Guam
hdt* -34200 Pacific/Honolulu
hkst* 32400 Asia/Hong_Kong
hkt 28800 Asia/Hong_Kong
hmt -19776 America/Havana
hpt* -34200 Pacific/Honolulu
hst -36000 Pacific/Honolulu
hwt* -34200 Pacific/Honolulu
iddt* 14400 Asia/Jerusalem
idt* 10800 Asia/Jerusalem
imt 25025 Asia/Irkutsk
ist 7200 Asia/Jerusalem
jdt* 36000 Asia/Tokyo
jmt 8440 Asia/Jerusalem
jst 32400 Asia/Tokyo
kdt* 36000 Asia/Seoul
kmt 5736 Europe/Vilnius
kst 30600 Asia/Seoul
lst* 9394 Europe/Riga
mddt* -18000 America/Cambridge_Bay
mdst* 16279 Europe/Moscow
mdt* -21600 America/Denver
mest* 7200 MET
met 3600 MET
mmt 9017 Europe/Moscow
mpt* -21600 America/Denver
msd* 14400 Europe/Moscow
msk 10800 Europe/Moscow
mst -25200 America/Denver
mwt* -21600 America/Denver
nddt* -5400 America/St_Johns
ndt* -9052 America/St_Johns
npt* -9000 America/St_Johns
nst -12600 America/St_Johns
nwt* -9000 America/St_Johns
nzdt* 46800 Pacific/Auckland
nzmt 41400 Pacific/Auckland
nzst 43200 Pacific/Auckland
pddt* -21600 America/Inuvik
pdt* -25200 America/Los_Angeles
pkst* 21600 Asia/Karachi
pkt 18000 Asia/Karachi
plmt 25590 Asia/Ho_Chi_Minh
pmt -13236 America/Paramaribo
ppmt -17340 America/Port-au-Prince
ppt* -25200 America/Los_Angeles
pst -28800 America/Los_Angeles
pwt* -25200 America/Los_Angeles
qmt -18840 America/Guayaquil
rmt 5794 Europe/Riga
sast 7200 Africa/Johannesburg
sdmt -16800 America/Santo_Domingo
sjmt -20173 America/Costa_Rica
smt -13884 Atlantic/Stanley
sst -39600 Pacific/Samoa
tbmt 10751 Asia/Tbilisi
tmt 12344 Asia/Tehran
uct 0 Etc/UCT
utc 0 Etc/Universal
wast* 7200 Africa/Windhoek
wat 3600 Africa/Brazzaville
wemt* 7200 Europe/Lisbon
west* 3600 Europe/Paris
wet 0 Europe/Paris
wib 25200 Asia/Jakarta
wita 28800 Asia/Makassar
wit 32400 Asia/Jayapura
wmt 5040 Europe/Vilnius
yddt* -25200 America/Dawson
ydt* -28800 America/Dawson
ypt* -28800 America/Dawson
yst -32400 America/Anchorage
ywt* -28800 America/Dawson
"""


def read_types(data):
    """(offset, is_dst, abbreviation) of every local type in the 64-bit part."""
    def counts(at):
        return struct.unpack_from(">6L", data, at + 20)
    ut, std, leap, transitions, types, text = counts(0)
    second = 44 + transitions * 5 + types * 6 + text + leap * 8 + std + ut
    _, _, _, transitions, types, text = counts(second)
    at = second + 44 + transitions * 9
    names = data[at + types * 6:at + types * 6 + text]
    for i in range(types):
        offset, is_dst, name = struct.unpack_from(">lBB", data, at + i * 6)
        yield offset, is_dst, names[name:names.index(b"\0", name)].decode().lower()


def zone_rows():
    rows = set()
    for folder, folders, files in os.walk(ZONES):
        folders[:] = [f for f in folders if f not in ("posix", "right")]
        for file in files:
            path = os.path.join(folder, file)
            with open(path, "rb") as zone:
                data = zone.read()
            if data[:4] == b"TZif" and file not in ("posixrules", "localtime"):
                rows |= {(*row, os.path.relpath(path, ZONES)) for row in read_types(data)}
    return rows


def main():
    rows = zone_rows()
    print("// Written by make_zone_abbr.py; don't edit.\n")
    print('#include "zone_names.h"\n')
    print("const datelib_zone_abbr zone_abbr_rows[] = {")
    for line in FIRST.split("\n")[1:-1]:
        abbr, offset, zone = line.split()
        first = (int(offset), int(abbr.endswith("*")), abbr.rstrip("*"), zone)
        others = [row for row in rows if row[2] == first[2] and row != first]
        # Rows that mean the same as the first come next.
        others.sort(key=lambda row: (row[:2] != first[:2], row[1] != first[1], row[0], row[3]))
        for offset, is_dst, abbr, zone in [first] + others:
            print(f'    {{"{abbr}", {is_dst}, {offset}, "{zone}"}},')
    for number, letter in enumerate("abcdefghiklm", 1):
        print(f'    {{"{letter}", 0, {number * 3600}, nullptr}},')
    for number, letter in enumerate("nopqrstuvwxy", 1):
        print(f'    {{"{letter}", 0, {-number * 3600}, nullptr}},')
    print('    {"z", 0, 0, nullptr},')
    print("    {nullptr, 0, 0, nullptr},\n};")


main()

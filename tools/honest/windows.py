"""What the Windows DLL does otherwise for good, or what only Wine does: `tools/beside --windows` leaves it out on both sides."""

CASES = [  # with the lines below that belong to them
    r"ansi (?!1252).*",  # the ANSI page is the system's, and AnsiCodePage changes nothing
    r"names in cp(437|866|932), system 3, OemCodePage 0",  # the OEM page is the system's, on Linux UTF-8
    r"rights \{.*",  # Windows has no rights that a ZIP archive could keep
    r"SymlinkCreate .*",  # links take rights that few Windows users have
    r"File(Delete|Rename) link .*",  # Wine follows the links of Linux
    r"facts (dir/?|empty)",  # folders have a size on Linux only
    r"GetEntryByName b\\c\.txt",  # "\" parts folders there
    r"Untar Größe\.txt latin-1",  # names that aren't UTF-8 are in the ANSI page, on Linux they stay as they are
    r"odd dates: names",  # in the year 0, Linux has the zone's local mean time
    r"AddFileAttachment2 'a\"b\.txt'",  # no name on Windows
]
PARTS = {  # of texts, with what stands there instead
    r"/80(?=\d\b)": "/",  # the mark for UTF-8: a name that the OEM page has is written in that
    r"( \d+/\d+)\1+": r"\1",  # so that all entries have the same flags
    "\uf03a": ":", "\uf03f": "?", "\uf020": " ",  # what Windows doesn't allow in a name is written so
    r"^[67][4-7]0$": "rights",  # those of a replaced file are Wine's
}

#pragma once

// Shared with the resource compiler, which knows only macros.
#define ID_ICON 201  // the number that a group gets when the icon is replaced
#define ID_MAIN_WINDOW 1
#define ID_PASSWORD_WINDOW 2
#define ID_PROGRESS_WINDOW 3
#define ID_CAPTION 100
#define ID_FOLDER 101
#define ID_BROWSE 102
#define ID_PASSWORD 103
#define ID_BAR 104

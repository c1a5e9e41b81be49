//   windows-key-listener.exe HOTKEY
//   windows-key-listener.exe --capture
//
// Watches one hotkey ("F8", "Control+Super", "CapsLock+A", …) whichever program has the focus, and writes a line
// for each of these:
//
//   READY             it is listening
//   KEY_DOWN          all parts of the hotkey are down, and no other modifier; once for a press, however long
//   KEY_UP            one of them was released
//   OTHER_KEY         another key was pressed while they are down
//   KEY_HELD          it is still down: every ten seconds, and before READY if it was down already
//   ALIVE             every ten seconds otherwise
//
// With --capture it keeps all keys from other programs, and tells which hotkey a person presses:
//
//   CAPTURE HOTKEY
//   CAPTURE_CANCEL    Escape alone

#include <ctype.h>
#include <stdbool.h>
#include <stdio.h>
#include <string.h>
#include <windows.h>

enum { MOST_PARTS = 8, KEY_COUNT = 256, SIGN_OF_LIFE_MS = 10000, ALTGR_CTRL = 0x21D };

// ------------------------------------------------------------------------------------------- names of keys

// A name, and the one or two keys that it means. Of several names for a key the first is written. Letters, digits
// and the function keys need no line.
static const struct {
  const char *name;
  int keys[2];
} NAMES[] = {
    {"Control", {VK_LCONTROL, VK_RCONTROL}},
    {"Ctrl", {VK_LCONTROL, VK_RCONTROL}},
    {"CommandOrControl", {VK_LCONTROL, VK_RCONTROL}},
    {"CmdOrCtrl", {VK_LCONTROL, VK_RCONTROL}},
    {"Super", {VK_LWIN, VK_RWIN}},
    {"Meta", {VK_LWIN, VK_RWIN}},
    {"Win", {VK_LWIN, VK_RWIN}},
    {"Command", {VK_LWIN, VK_RWIN}},
    {"Cmd", {VK_LWIN, VK_RWIN}},
    {"Alt", {VK_LMENU, VK_RMENU}},
    {"Option", {VK_LMENU, VK_RMENU}},
    {"Shift", {VK_LSHIFT, VK_RSHIFT}},
    {"RightControl", {VK_RCONTROL}},
    {"RightCtrl", {VK_RCONTROL}},
    {"RightSuper", {VK_RWIN}},
    {"RightMeta", {VK_RWIN}},
    {"RightWin", {VK_RWIN}},
    {"RightCommand", {VK_RWIN}},
    {"RightCmd", {VK_RWIN}},
    {"RightAlt", {VK_RMENU}},
    {"RightOption", {VK_RMENU}},
    {"RightShift", {VK_RSHIFT}},
    {"CapsLock", {VK_CAPITAL}},
    {"`", {VK_OEM_3}},
    {"Backquote", {VK_OEM_3}},
    {"-", {VK_OEM_MINUS}},
    {"=", {VK_OEM_PLUS}},
    {"Plus", {VK_OEM_PLUS}},
    {"[", {VK_OEM_4}},
    {"]", {VK_OEM_6}},
    {"\\", {VK_OEM_5}},
    {";", {VK_OEM_1}},
    {"'", {VK_OEM_7}},
    {",", {VK_OEM_COMMA}},
    {".", {VK_OEM_PERIOD}},
    {"/", {VK_OEM_2}},
    {"Space", {VK_SPACE}},
    {"Tab", {VK_TAB}},
    {"Enter", {VK_RETURN}},
    {"Return", {VK_RETURN}},
    {"Esc", {VK_ESCAPE}},
    {"Escape", {VK_ESCAPE}},
    {"Backspace", {VK_BACK}},
    {"Insert", {VK_INSERT}},
    {"Delete", {VK_DELETE}},
    {"Home", {VK_HOME}},
    {"End", {VK_END}},
    {"PageUp", {VK_PRIOR}},
    {"PageDown", {VK_NEXT}},
    {"Up", {VK_UP}},
    {"ArrowUp", {VK_UP}},
    {"Down", {VK_DOWN}},
    {"ArrowDown", {VK_DOWN}},
    {"Left", {VK_LEFT}},
    {"ArrowLeft", {VK_LEFT}},
    {"Right", {VK_RIGHT}},
    {"ArrowRight", {VK_RIGHT}},
    {"Numlock", {VK_NUMLOCK}},
    {"Scrolllock", {VK_SCROLL}},
    {"Pause", {VK_PAUSE}},
    {"PrintScreen", {VK_SNAPSHOT}},
    {"numadd", {VK_ADD}},
    {"numsub", {VK_SUBTRACT}},
    {"nummult", {VK_MULTIPLY}},
    {"numdiv", {VK_DIVIDE}},
    {"numdec", {VK_DECIMAL}},
    {"MediaPlayPause", {VK_MEDIA_PLAY_PAUSE}},
    {"MediaStop", {VK_MEDIA_STOP}},
    {"MediaNextTrack", {VK_MEDIA_NEXT_TRACK}},
    {"MediaPreviousTrack", {VK_MEDIA_PREV_TRACK}},
};
enum { NAME_COUNT = sizeof NAMES / sizeof *NAMES };

static bool is_modifier(int key) {
  return (key >= VK_LSHIFT && key <= VK_RMENU) || key == VK_LWIN || key == VK_RWIN;
}

static bool find_keys(const char *name, int keys[2]) {
  int number, length = 0;
  keys[1] = 0;
  if (strlen(name) == 1 && isalnum((unsigned char)*name)) {
    keys[0] = toupper((unsigned char)*name);
  } else if (sscanf(name, "%*1[fF]%2d%n", &number, &length) == 1 && !name[length] && number >= 1 && number <= 24) {
    keys[0] = VK_F1 + number - 1;
  } else if (sscanf(name, "num%1d%n", &number, &length) == 1 && !name[length]) {
    keys[0] = VK_NUMPAD0 + number;
  } else {
    int i = 0;
    while (i < NAME_COUNT && _stricmp(NAMES[i].name, name)) i++;
    if (i == NAME_COUNT) return false;
    memcpy(keys, NAMES[i].keys, sizeof NAMES[i].keys);
  }
  return true;
}

static const char *name_of(int key) {
  static char name[8];
  if (isdigit(key) || isupper(key)) {
    snprintf(name, sizeof name, "%c", key);
  } else if (key >= VK_F1 && key <= VK_F24) {
    snprintf(name, sizeof name, "F%d", key - VK_F1 + 1);
  } else if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) {
    snprintf(name, sizeof name, "num%d", key - VK_NUMPAD0);
  } else {
    for (int i = 0; i < NAME_COUNT; i++) {
      if (NAMES[i].keys[0] == key && !NAMES[i].keys[1]) return NAMES[i].name;
    }
    return NULL;
  }
  return name;
}

// ------------------------------------------------------------------------------------------------ the keys

// Nobody listens to a program that can't say anything.
static void say(const char *line) {
  if (puts(line) < 0 || fflush(stdout)) ExitProcess(0);
}

// What is happening to a key right now, the system tells only afterwards.
static int moving_key;
static bool is_moving_down;

static bool is_pressed(int key) {
  return key == moving_key ? is_moving_down : GetAsyncKeyState(key) < 0;
}

// ----------------------------------------------------------------------------------------- watching a hotkey

static int parts[MOST_PARTS][2];
static int part_count;
static bool is_down;

static bool read_hotkey(char *hotkey) {
  for (char *part = strtok(hotkey, "+"); part; part = strtok(NULL, "+"), part_count++) {
    part += strspn(part, " ");
    part[strcspn(part, " ")] = 0;
    if (part_count == MOST_PARTS || !find_keys(part, parts[part_count])) return false;
  }
  return part_count > 0;
}

static bool is_part(int key) {
  for (int i = 0; i < part_count; i++) {
    if (parts[i][0] == key || parts[i][1] == key) return true;
  }
  return false;
}

static bool is_complete(bool alone) {
  for (int i = 0; i < part_count; i++) {
    if (!is_pressed(parts[i][0]) && !(parts[i][1] && is_pressed(parts[i][1]))) return false;
  }
  for (int key = 0; alone && key < KEY_COUNT; key++) {
    // Where the right Alt is AltGr, it brings a left Ctrl with it.
    if (key == VK_LCONTROL && is_pressed(VK_RMENU)) continue;
    if (is_modifier(key) && !is_part(key) && is_pressed(key)) return false;
  }
  return true;
}

static void follow(void) {
  if (is_down && !is_complete(false)) {
    is_down = false;
    say("KEY_UP");
  } else if (!is_down && is_moving_down && is_part(moving_key) && is_complete(true)) {
    is_down = true;
    say("KEY_DOWN");
  }
}

static bool watch(void) {
  bool is_repeated = is_moving_down && GetAsyncKeyState(moving_key) < 0;
  if (is_repeated) return false;
  follow();
  if (is_down && is_moving_down && !is_part(moving_key)) say("OTHER_KEY");
  return false;
}

// ---------------------------------------------------------------------------------------- catching a new one

// The keys that we keep from others; the system doesn't know that they are down.
static bool caught[KEY_COUNT];
// Set from the last press of a modifier until a key follows, or the first of them is released.
static bool is_modifier_last;

static bool is_caught(const char *name) {
  int keys[2];
  find_keys(name, keys);
  return caught[keys[0]] || caught[keys[1]];
}

// Without a key the modifiers alone: several, or a single one of the right-hand side.
static void say_captured(const char *key) {
  static const char *const MODIFIERS[] = {"Control", "Super", "Alt", "Shift", "CapsLock"};
  static const char *const RIGHT[] = {"RightControl", "RightSuper", "RightAlt", "RightShift"};
  char line[80] = "CAPTURE ";
  int count = 0;
  for (int i = 0; i < 5; i++) {
    if (!is_caught(MODIFIERS[i])) continue;
    if (count++) strcat(line, "+");
    strcat(line, MODIFIERS[i]);
  }
  if (key) {
    say(strcat(strcat(line, count ? "+" : ""), key));
  } else if (count > 1 && !is_caught("CapsLock")) {
    say(line);
  } else {
    for (int i = 0; i < 4 && count == 1; i++) {
      if (is_caught(RIGHT[i])) say(strcat(strcpy(line, "CAPTURE "), RIGHT[i]));
    }
  }
}

// True for a key that no other program may see.
static bool catch_key(void) {
  int key = moving_key;
  if (!is_moving_down) {
    if (is_modifier_last && is_modifier(key)) say_captured(NULL);
    is_modifier_last = false;
    bool was_caught = caught[key];
    caught[key] = false;
    return was_caught;
  }
  if (caught[key]) return true;
  is_modifier_last = is_modifier(key);
  if (!is_modifier_last && key != VK_CAPITAL) {
    bool is_alone = !memchr(caught, true, sizeof caught);
    if (key == VK_ESCAPE && is_alone) say("CAPTURE_CANCEL");
    else if (name_of(key)) say_captured(name_of(key));
  }
  caught[key] = true;
  return true;
}

// --------------------------------------------------------------------------------------------------- the hook

static bool (*on_key)(void) = watch;

static LRESULT CALLBACK hear(int code, WPARAM message, LPARAM details) {
  const KBDLLHOOKSTRUCT *event = (const KBDLLHOOKSTRUCT *)details;
  if (code == HC_ACTION && event->scanCode != ALTGR_CTRL && event->vkCode < KEY_COUNT) {
    moving_key = event->vkCode;
    is_moving_down = message == WM_KEYDOWN || message == WM_SYSKEYDOWN;
    bool is_ours = on_key();
    moving_key = 0;
    if (is_ours) return 1;
  }
  return CallNextHookEx(NULL, code, message, details);
}

// A release behind the lock screen is told to nobody.
static void CALLBACK give_sign_of_life(HWND window, UINT message, UINT_PTR timer, DWORD time) {
  (void)window, (void)message, (void)timer, (void)time;
  is_moving_down = false;
  if (is_down) follow();
  say(is_down ? "KEY_HELD" : "ALIVE");
}

int main(int argc, char **argv) {
  if (argc == 2 && !strcmp(argv[1], "--capture")) {
    on_key = catch_key;
  } else if (argc != 2 || !read_hotkey(argv[1])) {
    fprintf(stderr, "Usage: windows-key-listener HOTKEY, such as F8 or Control+Super, or --capture\n");
    return 2;
  }
  if (!SetWindowsHookExW(WH_KEYBOARD_LL, hear, GetModuleHandleW(NULL), 0)) {
    fprintf(stderr, "No keyboard hook: error %lu\n", GetLastError());
    return 1;
  }
  SetTimer(NULL, 0, SIGN_OF_LIFE_MS, give_sign_of_life);
  is_down = part_count > 0 && is_complete(true);
  if (is_down) say("KEY_HELD");
  say("READY");
  for (MSG message; GetMessageW(&message, NULL, 0, 0) > 0;) DispatchMessageW(&message);
  return 0;
}

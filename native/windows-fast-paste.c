// Makes the focused window paste, and ends. Exit code 0: the keys are sent.

#include <stdbool.h>
#include <string.h>
#include <windows.h>

enum { MOST_KEYS = 16 };

static const int MODIFIERS[] = {VK_LCONTROL, VK_RCONTROL, VK_LSHIFT, VK_RSHIFT, VK_LMENU, VK_RMENU, VK_LWIN, VK_RWIN};

// These terminals send Ctrl+V to the program that runs in them.
static bool needs_shift_insert(void) {
  char name[64] = "";
  GetClassNameA(GetForegroundWindow(), name, sizeof name);
  return strcmp(name, "mintty") == 0 || strcmp(name, "PuTTY") == 0;
}

static INPUT key(int code, bool is_down) {
  bool is_extended =
      code == VK_RCONTROL || code == VK_RMENU || code == VK_LWIN || code == VK_RWIN || code == VK_INSERT;
  INPUT input = {.type = INPUT_KEYBOARD};
  input.ki.wVk = code;
  input.ki.wScan = MapVirtualKeyA(code, MAPVK_VK_TO_VSC);
  input.ki.dwFlags = (is_down ? 0 : KEYEVENTF_KEYUP) | (is_extended ? KEYEVENTF_EXTENDEDKEY : 0);
  return input;
}

int main(void) {
  bool is_terminal = needs_shift_insert();
  int modifier = is_terminal ? VK_LSHIFT : VK_LCONTROL;
  int letter = is_terminal ? VK_INSERT : 'V';
  INPUT inputs[MOST_KEYS];
  int count = 0;

  // Somebody may still hold the keys of the hotkey. Lifted alone, Win would open the Start menu and Alt the window's
  // own; so the modifier comes first.
  inputs[count++] = key(modifier, true);
  for (size_t i = 0; i < sizeof MODIFIERS / sizeof *MODIFIERS; i++) {
    if (MODIFIERS[i] != modifier && GetAsyncKeyState(MODIFIERS[i]) < 0) inputs[count++] = key(MODIFIERS[i], false);
  }
  inputs[count++] = key(letter, true);
  inputs[count++] = key(letter, false);
  inputs[count++] = key(modifier, false);
  return SendInput(count, inputs, sizeof *inputs) == (UINT)count ? 0 : 1;
}

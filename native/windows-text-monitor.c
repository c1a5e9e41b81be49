// libraries: oleacc oleaut32 ole32 crypt32
//
//   windows-text-monitor.exe
//
// Reads standard input to its end, looks at what has the focus, and writes one of these lines:
//
//   INITIAL_VALUE         a text field
//   NO_ELEMENT            nothing
//   NO_VALUE              something without a text that can be changed
//
// Then it watches the text field until it is gone or this program is ended, and tells each new text:
//
//   CHANGED_B64:BASE64    in UTF-8
//
//   windows-text-monitor.exe --foreground-start-surface
//
// Writes START_SURFACE:1 if the Start menu or the search is open, else START_SURFACE:0.

#define COBJMACROS
#define INITGUID
#include <windows.h>
#include <oleacc.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <wincrypt.h>

enum { LOOK_AGAIN_MS = 250 };

// An object, or one of the simple elements that it speaks for.
typedef struct {
  IAccessible *object;
  VARIANT child;
} Element;

static void say(const char *line) {
  puts(line);
  fflush(stdout);
}

static bool is_start_surface_open(void) {
  static const wchar_t *PROGRAMS[] = {L"StartMenuExperienceHost.exe", L"SearchHost.exe", L"SearchApp.exe",
                                      L"SearchUI.exe"};
  DWORD id = 0;
  GetWindowThreadProcessId(GetForegroundWindow(), &id);
  HANDLE process = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, id);
  wchar_t path[MAX_PATH] = L"";
  DWORD length = MAX_PATH;
  if (!process || !QueryFullProcessImageNameW(process, 0, path, &length)) return false;
  const wchar_t *last = wcsrchr(path, L'\\');
  for (size_t i = 0; last && i < sizeof PROGRAMS / sizeof *PROGRAMS; i++) {
    if (_wcsicmp(last + 1, PROGRAMS[i]) == 0) return true;
  }
  return false;
}

// Each object knows which of its children has the focus, or leads to it.
static bool find_focused(Element *element) {
  GUITHREADINFO thread = {.cbSize = sizeof thread};
  if (!GetGUIThreadInfo(0, &thread)) return false;
  HWND window = thread.hwndFocus ? thread.hwndFocus : thread.hwndActive;
  void *object = NULL;
  if (!window || FAILED(AccessibleObjectFromWindow(window, OBJID_CLIENT, &IID_IAccessible, &object))) return false;
  element->object = object;
  element->child = (VARIANT){.vt = VT_I4, .lVal = CHILDID_SELF};
  for (;;) {
    VARIANT focus = {.vt = VT_EMPTY};
    if (IAccessible_get_accFocus(element->object, &focus) != S_OK) return true;
    if (focus.vt == VT_I4) element->child = focus;
    if (focus.vt != VT_DISPATCH) return true;
    void *next = NULL;
    HRESULT result = IDispatch_QueryInterface(focus.pdispVal, &IID_IAccessible, &next);
    if (FAILED(result) || next == element->object) return true;
    element->object = next;
  }
}

static bool is_editable(Element *element) {
  VARIANT role = {.vt = VT_EMPTY}, state = {.vt = VT_EMPTY};
  IAccessible_get_accRole(element->object, element->child, &role);
  IAccessible_get_accState(element->object, element->child, &state);
  LONG kind = role.lVal;
  bool has_text = kind == ROLE_SYSTEM_TEXT || kind == ROLE_SYSTEM_DOCUMENT || kind == ROLE_SYSTEM_COMBOBOX;
  return has_text && !(state.lVal & (STATE_SYSTEM_READONLY | STATE_SYSTEM_UNAVAILABLE));
}

// False when the field is gone. An empty one may have no text at all.
static bool read_value(Element *element, BSTR *text) {
  *text = NULL;
  return SUCCEEDED(IAccessible_get_accValue(element->object, element->child, text));
}

static void tell(BSTR text) {
  int size = WideCharToMultiByte(CP_UTF8, 0, text, SysStringLen(text), NULL, 0, NULL, NULL);
  BYTE *bytes = malloc(size + 1);
  WideCharToMultiByte(CP_UTF8, 0, text, SysStringLen(text), (char *)bytes, size, NULL, NULL);
  DWORD length = size * 4 / 3 + 8;
  char *encoded = calloc(length, 1);
  if (size > 0) CryptBinaryToStringA(bytes, size, CRYPT_STRING_BASE64 | CRYPT_STRING_NOCRLF, encoded, &length);
  printf("CHANGED_B64:%s\n", encoded);
  fflush(stdout);
  free(encoded);
  free(bytes);
}

static bool are_equal(BSTR a, BSTR b) {
  return SysStringLen(a) == SysStringLen(b) && memcmp(a ? a : L"", b ? b : L"", SysStringByteLen(a)) == 0;
}

int main(int count, char **arguments) {
  if (count > 1 && strcmp(arguments[1], "--foreground-start-surface") == 0) {
    say(is_start_surface_open() ? "START_SURFACE:1" : "START_SURFACE:0");
    return 0;
  }
  while (getchar() != EOF) continue;
  CoInitialize(NULL);
  Element field;
  BSTR known, now;
  if (!find_focused(&field)) {
    say("NO_ELEMENT");
    return 0;
  }
  if (!is_editable(&field) || !read_value(&field, &known)) {
    say("NO_VALUE");
    return 0;
  }
  say("INITIAL_VALUE");
  for (; read_value(&field, &now); Sleep(LOOK_AGAIN_MS)) {
    if (!are_equal(known, now)) tell(now);
    SysFreeString(known);
    known = now;
  }
  return 0;
}

// libraries: gio-2.0
//
// What `linux-fast-paste --portal` becomes: asks the desktop for a keyboard and presses the paste key on it. The
// desktop may ask its user first.
//
//   linux-portal-paste --portal [KEYS] [--restore-token TOKEN]
//
// Once pasted it prints the token that spares the next run the question, always: nothing printed means not pasted.
// Exit code 0: pasted, or the question was closed without an answer. 3: refused. Else standard error says why.

#include <gio/gio.h>
#include <linux/input-event-codes.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define PORTAL "org.freedesktop.portal."
#define OBJECT "/org/freedesktop/portal/desktop"

enum { REFUSED = 3, MOST_KEYS = 3, KEYBOARD = 1, UNTIL_REVOKED = 2, PERSON_MS = 500, FOCUS_MS = 200 };

// Printed where the desktop gives no token.
static const char NO_TOKEN[] = "none";

static GDBusConnection *bus;
static GMainLoop *loop;

static void leave(const char *why) {
  fprintf(stderr, "%s\n", why);
  exit(1);
}

static void call(const char *method, GVariant *arguments) {
  GError *error = NULL;
  GVariant *reply = g_dbus_connection_call_sync(bus, PORTAL "Desktop", OBJECT, PORTAL "RemoteDesktop", method,
                                                arguments, NULL, G_DBUS_CALL_FLAGS_NONE, -1, NULL, &error);
  if (!reply) leave(error->message);
  g_variant_unref(reply);
}

static void take_answer(GDBusConnection *from, const char *sender, const char *object, const char *interface,
                        const char *signal, GVariant *answer, void *place) {
  (void)from, (void)sender, (void)object, (void)interface, (void)signal;
  *(GVariant **)place = g_variant_ref(answer);
  g_main_loop_quit(loop);
}

// The answer to such a call comes later, as a signal to us alone. Gives how the user took it.
static guint32 ask(const char *method, GVariant *arguments, GVariant **results) {
  GVariant *answer = NULL;
  guint subscription = g_dbus_connection_signal_subscribe(bus, PORTAL "Desktop", PORTAL "Request", "Response", NULL,
                                                          NULL, G_DBUS_SIGNAL_FLAGS_NONE, take_answer, &answer, NULL);
  call(method, arguments);
  while (!answer) g_main_loop_run(loop);
  g_dbus_connection_signal_unsubscribe(bus, subscription);
  if (!g_variant_is_of_type(answer, G_VARIANT_TYPE("(ua{sv})"))) leave("The portal answers in another language");
  guint32 outcome;
  g_variant_get(answer, "(u@a{sv})", &outcome, results);
  return outcome;
}

static void press(const char *session, int key, guint32 is_down) {
  call("NotifyKeyboardKeycode", g_variant_new("(oa{sv}iu)", session, NULL, key, is_down));
}

int main(int argc, char **argv) {
  int keys[MOST_KEYS] = {KEY_LEFTCTRL, KEY_V}, count = 2;
  const char *token = NULL;
  for (int i = 1; i < argc; i++) {
    if (!strcmp(argv[i], "--terminal")) {
      keys[1] = KEY_LEFTSHIFT, keys[2] = KEY_V, count = 3;
    } else if (!strcmp(argv[i], "--shift-insert")) {
      keys[0] = KEY_LEFTSHIFT, keys[1] = KEY_INSERT;
    } else if (!strcmp(argv[i], "--restore-token") && i + 1 < argc) {
      token = argv[++i];
    }
  }

  GError *error = NULL;
  bus = g_bus_get_sync(G_BUS_TYPE_SESSION, NULL, &error);
  if (!bus) leave(error->message);
  loop = g_main_loop_new(NULL, FALSE);

  GVariant *results;
  const char *session;
  guint32 outcome =
      ask("CreateSession", g_variant_new_parsed("({'session_handle_token': <'vorlen'>},)"), &results);
  if (outcome != 0 || !g_variant_lookup(results, "session_handle", "&s", &session)) leave("No session was opened");

  GVariantDict wanted;
  g_variant_dict_init(&wanted, NULL);
  g_variant_dict_insert(&wanted, "types", "u", KEYBOARD);
  g_variant_dict_insert(&wanted, "persist_mode", "u", UNTIL_REVOKED);
  if (token && strcmp(token, NO_TOKEN)) g_variant_dict_insert(&wanted, "restore_token", "s", token);
  GVariant *unused;
  if (ask("SelectDevices", g_variant_new("(o@a{sv})", session, g_variant_dict_end(&wanted)), &unused) != 0) {
    leave("No keyboard to be had");
  }

  gint64 asked_at = g_get_monotonic_time();
  outcome = ask("Start", g_variant_new("(osa{sv})", session, "", NULL), &results);
  if (outcome == 1) return REFUSED;
  // With a token nothing printed would mean pasted.
  if (outcome != 0) return token ? 1 : 0;
  // Somebody was asked, and the keyboard has yet to return to the window from the question.
  if (g_get_monotonic_time() - asked_at > PERSON_MS * 1000) g_usleep(FOCUS_MS * 1000);

  for (int i = 0; i < count; i++) press(session, keys[i], 1);
  for (int i = count - 1; i >= 0; i--) press(session, keys[i], 0);
  const char *next_token = "";
  g_variant_lookup(results, "restore_token", "&s", &next_token);
  puts(*next_token ? next_token : NO_TOKEN);
  return 0;
}

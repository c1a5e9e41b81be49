// KWin runs this beside Vorlen. KDE keeps a shortcut from all programs even when its own one has been killed, and no
// program of ours can give it back that may be killed as well.
const BUS = ['org.freedesktop.DBus', '/', 'org.freedesktop.DBus'];
const SHORTCUTS = ['org.kde.kglobalaccel', '/kglobalaccel', 'org.kde.KGlobalAccel'];
const SCRIPTS = ['org.kde.KWin', '/Scripting', 'org.kde.kwin.Scripting'];

const timer = new QTimer();
timer.interval = 2000;
timer.timeout.connect(() => {
  callDBus(...BUS, 'NameHasOwner', 'com.halvora.App', (isRunning) => {
    if (isRunning) return;
    timer.stop();
    for (const slot of ['dictation', 'cancel', 'agent', 'meeting']) {
      callDBus(...SHORTCUTS, 'unregister', 'halvora', slot);
    }
    callDBus(...SCRIPTS, 'unloadScript', 'vorlen');
  });
});
timer.start();

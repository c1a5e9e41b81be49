/*
 * Runs TextEditMonitor against shell scripts that stand in for the monitor programs and for
 * osascript, and collects the values it reports. Each test picks the platform, and with it the way
 * of watching.
 */
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { prepareStandIns } from '../../test/standIns.ts';
import { TextEditMonitor } from './textEditMonitor.ts';

const programs = prepareStandIns();

function open(platform: NodeJS.Platform) {
  const monitor = new TextEditMonitor({ platform, env: programs.env, findHelper: programs.find });
  const values: string[] = [];
  monitor.on('text-edited', ({ newFieldValue }) => values.push(newFieldValue));
  return { monitor, values };
}

test('lines come in pieces and in both forms, and after the end none counts', async () => {
  const encoded = Buffer.from('два\nтри').toString('base64');
  // The pauses and line ends cut 'CHANGED:one' in two, and an empty value counts as an edit.
  // NO_VALUE ends the run, so 'later' must not appear.
  programs.add(
    'windows-text-monitor.exe',
    `cat > "$0.input"
    printf 'INITIAL_VALUE\\r\\nCHAN'; sleep 0.1; printf 'GED:one\\r\\n\\nCHANGED:\\nCHANGED_B64:${encoded}\\n'
    printf 'CHANGED:last\\nNO_VALUE\\nCHANGED:later\\n'; exec sleep 60`,
  );
  const { monitor, values } = open('win32');
  monitor.startMonitoring('pasted');
  await expect.poll(() => values).toEqual(['one', '', 'два\nтри', 'last']);
});

test('a new run ends the one before, whose program says nothing more', async () => {
  programs.add('linux-text-monitor', 'read text; while sleep 0.05; do echo "CHANGED:$text"; done');
  const { monitor, values } = open('linux');
  monitor.startMonitoring('old');
  await once(monitor, 'text-edited');
  monitor.startMonitoring('new');
  // Empties the very array that the listener fills; from here on an 'old' could only come from the
  // run that was ended.
  values.length = 0;
  await expect.poll(() => values.length).toBeGreaterThan(2);
  expect(new Set(values)).toEqual(new Set(['new']));
  monitor.stopMonitoring();
});

test('macOS without a monitor reads the field again and again, from the first text on', async () => {
  // Reads 1 and 2 find an empty field, 3 gives the starting text, 4 repeats it, 5 is the edit and
  // 6 fails, which leaves one report.
  programs.add(
    'osascript',
    `case "$*" in *AXFocusedUIElement*) ;; *) exit;; esac
    echo x >> "$0.reads"
    case $(wc -l < "$0.reads") in 1|2) echo;; 3|4) echo first;; 5) echo second;; *) exit 1;; esac`,
  );
  const { monitor, values } = open('darwin');
  monitor.startMonitoring('pasted');
  // Without a process to ask, no program is started at all.
  expect(programs.calls()).toEqual([]);
  monitor.startMonitoring('pasted', undefined, { targetPid: 7 });
  await expect.poll(() => values, { timeout: 10_000 }).toEqual(['second']);
});

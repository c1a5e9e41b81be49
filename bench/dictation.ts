/*
 * Dictates the same sentence ten times into a real editor and splits the time between key and text
 * into stages. Outer moments come from polling the screen, the editor and the sound server; inner
 * ones come from the application's log, so both need the same clock. Afterwards the application is
 * quit, and long dictations and the bare recognition are measured without it. The log can only be
 * followed once the application has started, because its file is looked up at that moment.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startDesktop } from '../test/desktop/desktop.ts';
import { processesOf } from '../test/shell.ts';
import { quitVorlen, recordings, startVorlen, watchCapsule } from '../test/vorlen.ts';
import { measureLongDictations } from './tools/measureLongDictations.ts';
import { measureRecognition } from './tools/measureRecognition.ts';
import { median } from './tools/median.ts';
import { familyOf, memoryOf } from './tools/processes.ts';

const DICTATIONS = 10;
const SECONDS = 5;
const LONG_SECONDS = [10, 60, 600];

/** The road of a dictation, stage by stage, as the log and the screen of a running application tell it. */
export default async function dictation() {
  await using desktop = await startDesktop({ env: { LOG_LEVEL: 'debug' } });
  await startVorlen(desktop);
  const [application = 0] = processesOf(desktop, 'src/app/main.ts');
  const editor = await desktop.openEditor();
  const isCapsuleVisible = watchCapsule(desktop);
  const log = followLog(join(desktop.home, '.config/Vorlen-development/logs'));
  const sentence = join(desktop.home, 'sentence.wav');
  writeFileSync(sentence, beginningOf(recordings.at(-1)?.file ?? '', SECONDS));

  let microphoneOpened = 0;
  const sound = desktop.start('stdbuf', ['-oL', 'pactl', 'subscribe'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The time is taken when the event arrives; `stdbuf -oL` makes `pactl` hand over each line at
  // once instead of collecting them for the pipe.
  sound.stdout?.on('data', (events) => {
    if (`${events}`.includes("'new' on source-output")) microphoneOpened = now();
  });

  const stages = new Map<string, number[]>();
  // A Map keeps the order of first insertion, so the report lists the stages in the order in which
  // the first run noted them.
  const note = (stage: string, time: number) => stages.set(stage, [...(stages.get(stage) ?? []), time]);
  let memoryDictating = 0;
  for (let run = 0; run < DICTATIONS; run++) {
    const before = await editor.text();
    const pressed = now();
    await desktop.keys.down('F8');
    while (!isCapsuleVisible()) await pause(1);
    note('key down to the capsule', now() - pressed);
    await desktop.playIntoMicrophone(sentence);
    // Read after the sentence has been played, which gives the event time to come in.
    note('key down to the open microphone', microphoneOpened - pressed);
    // Taken while the key is still down; each run overwrites it, so the last one is reported.
    memoryDictating = memoryOf(familyOf(application));
    // From here on `find` sees only what this run's release writes.
    log.forget();
    const released = now();
    await desktop.keys.up('F8');
    while ((await editor.text()) === before) await pause(1);
    const arrived = now();
    // The next run waits for the capsule to appear, so this one has to be gone first.
    while (isCapsuleVisible()) await pause(10);
    await pause(250);

    const heard = log.find('Corvena chunk transcription starting');
    const recognised = log.find('Corvena transcription chunks combined');
    const back = log.find('Pipeline timing');
    const pasted = log.find('Text pasted');
    const { clipboardSetMs = 0, pasteCommandMs = 0 } = pasted.context.timings ?? {};
    note('key up to the recording at the engine', heard.time - released);
    note('recognition', recognised.time - heard.time);
    note('text back in the page, tidied', back.time - recognised.time);
    note('text on the clipboard, target found', clipboardSetMs);
    note('paste key sent', pasteCommandMs);
    note('text in the editor', arrived - pasted.time);
    note('key up to the text in the editor', arrived - released);
  }

  await quitVorlen(desktop);

  const waits = await measureLongDictations(LONG_SECONDS);
  const cost = await measureRecognition(SECONDS);
  const parts = (['features', 'encoder', 'decoder'] as const).map(
    (part) => `${part} ${cost(part).toFixed(1)}`,
  );
  const notes: Record<string, string> = {
    'key down to the capsule': 'nobody sees one that is too short, of 200 ms',
    recognition: `alone: ${parts.join(', ')}`,
    'key up to the recording at the engine': 'the last words arrive late',
  };

  return [
    ...[...stages].map(([name, times]) => ({
      name: `dictation: ${name}`,
      value: median(times),
      unit: 'ms',
      note: notes[name],
    })),
    ...waits.map((value, i) => ({
      name: `dictation: release to text after ${LONG_SECONDS[i]} s of speech`,
      value,
      unit: 'ms',
      note: 'with a recogniser as slow as the full model, 0.7 s for 25 s',
    })),
    { name: 'memory of all processes while dictating', value: memoryDictating, unit: 'MB' },
  ];
}

/** The first seconds of a recording in 16 bits, mono, at 16 kHz. */
function beginningOf(file: string, seconds: number): Buffer {
  const HEADER = 44;
  // Five seconds are 160,000 bytes at 32,000 a second, 160,044 with the header. A shorter file is
  // taken whole.
  const wav = readFileSync(file).subarray(0, HEADER + seconds * 32_000);
  // Both lengths in the header must fit the shortened file: for 160,044 bytes, 160,036 at offset 4
  // and 160,000 at offset 40.
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.writeUInt32LE(wav.length - HEADER, HEADER - 4);
  return wav;
}

/** In the log's measure: milliseconds since 1970. */
const now = () => performance.timeOrigin + performance.now();

interface Entry {
  time: number;
  context: { timings?: { clipboardSetMs: number; pasteCommandMs: number } };
}

/** Finds the last line with a message among those written since `forget`. */
function followLog(folder: string) {
  const [file = ''] = readdirSync(folder).map((name) => join(folder, name));
  let start = 0;
  return {
    forget() {
      // An offset in bytes, which is why `find` cuts the buffer before it decodes it.
      start = readFileSync(file).length;
    },
    find(message: string): Entry {
      const lines = readFileSync(file).subarray(start).toString();
      // The context is JSON over several lines and ends at the first line that begins with a
      // brace. The earliest match since `forget` counts.
      const found = new RegExp(`^\\[([^\\]]+)\\] \\S+ ${message} (\\{.*?^\\})`, 'ms').exec(lines);
      if (!found) throw new Error(`"${message}" is not in the log`);
      return { time: Date.parse(found[1] as string), context: JSON.parse(found[2] as string) };
    },
  };
}

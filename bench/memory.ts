import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Desktop, startDesktop } from '../test/desktop/desktop.ts';
import { processesOf } from '../test/shell.ts';
import { quitVorlen, rememberSetting, startVorlen } from '../test/vorlen.ts';
import { familyOf, memoryOf, processorTimeOf } from './tools/processes.ts';

/** After a minute a closed control panel gives up its page. */
const REST_MS = 70_000;
/** Half of it passes until npm gives up what it needed to start. */
const BARE_REST_MS = 50_000;
/** Part of the rest. */
const IDLE_MS = 30_000;

const model = join(import.meta.dirname, '../resources/corvena-model/v3_e2e_rnnt_');
const ONNX_RUNTIME = `
  import { InferenceSession } from '${import.meta.resolve('onnxruntime-node')}';
  for (const part of ['encoder', 'decoder', 'joint'])
    globalThis[part] = await InferenceSession.create('${model}' + part + '.onnx', { enableCpuMemArena: false });
  setInterval(() => {}, 1e6);`;

type Part = 'npm' | 'main process' | 'desktop host and dictation page' | 'recogniser';

/**
 * What the application costs while it waits for its key: processor time, and memory beside that of the same parts with
 * nothing of ours in them.
 */
export default async function memory() {
  await using desktop = await startDesktop();
  desktop.start('xfce4-panel', ['--disable-wm-check'], { stdio: 'ignore' });
  await rememberSetting(desktop, 'quastelOnboardingCompleted', 'true');
  await startVorlen(desktop); // once, so that it and the drawing library have compiled what they keep
  await quitVorlen(desktop);
  const npm = await startVorlen(desktop);
  await desktop.keys.tap('alt+F4');
  await pause((REST_MS - IDLE_MS) / 2);
  const spent = processorTimeOf(familyOf(npm.pid as number));
  await pause(IDLE_MS);
  const idle = processorTimeOf(familyOf(npm.pid as number)) - spent;
  await pause((REST_MS - IDLE_MS) / 2);
  const weigh = (text: string) => memoryOf(processesOf(desktop, text).flatMap(familyOf));
  const all = memoryOf(familyOf(npm.pid as number));
  const ours: Record<Part, number> = {
    npm: memoryOf([npm.pid as number]),
    'main process': memoryOf(processesOf(desktop, 'src/app/main.ts')),
    'desktop host and dictation page': weigh('\0-m\0host\0'),
    recogniser: weigh('halvora-onnx'),
  };
  await quitVorlen(desktop);

  const bare = await weighBareParts(desktop);
  const floor = Object.values(bare).reduce((sum, size) => sum + size);
  const figure = (name: string, value: number, unit = 'MB', note?: string) => ({
    name: `memory at rest: ${name}`,
    value,
    unit,
    note,
  });
  return [
    ...(Object.keys(ours) as Part[]).map((part) =>
      figure(part, ours[part], 'MB', `bare: ${Math.round(bare[part])}`),
    ),
    figure('all processes', all),
    figure('floor: the same parts, bare', floor),
    figure('above the floor', 100 * (all / floor - 1), '%'),
    { name: 'processor time at rest', value: (100 * idle) / IDLE_MS, unit: '% of a core' },
  ];
}

/** All at once, because they share as much as the application's do. */
async function weighBareParts(desktop: Desktop): Promise<Record<Part, number>> {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'vorlen-bare-'));
  const start = `exec node -e 'setInterval(() => {}, 1e6)'`;
  writeFileSync(join(folder.path, 'package.json'), JSON.stringify({ scripts: { start } }));
  const npm = desktop.start('npm', ['start', '--silent'], { cwd: folder.path });
  const recogniser = desktop.start(process.execPath, ['--input-type=module', '-e', ONNX_RUNTIME]);
  const page = desktop.start('/usr/bin/python3', ['-Es', join(import.meta.dirname, 'tools/emptyPage.py')]);
  await pause(BARE_REST_MS);
  const [npmItself = 0, ...node] = familyOf(npm.pid as number);
  return {
    npm: memoryOf([npmItself]),
    'main process': memoryOf(node),
    'desktop host and dictation page': memoryOf(familyOf(page.pid as number)),
    recogniser: memoryOf(familyOf(recogniser.pid as number)),
  };
}

/*
 * Tests the settings manager on a real `.env` file in a fresh folder. Each manager gets a plain
 * object as its environment, so the real one isn't touched and a restart is just another manager
 * on the same folder. Some setters only change that object while others also write the file, and
 * several tests depend on which kind they call.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { parseEnvFile } from './envFile.ts';
import { EnvironmentManager } from './environmentManager.ts';

const HEADER = '# Vorlen Environment Variables\n';

let folder: string;
let file: string;
beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, '.env');
});

/** The next start: a fresh environment, the same file. */
const restart = (env: NodeJS.ProcessEnv = {}) => new EnvironmentManager(folder, env);
const content = () => readFileSync(file, 'utf8');

test('the file holds what is set, in its order, and nothing else', async () => {
  const manager = restart({ AGENT_KEY: 'F7', PATH: '/bin' });
  await manager.saveRuntimeConfigToEnvFile();
  expect(content()).toBe(HEADER);

  // Set in the opposite order to show that the file follows the list of persisted keys.
  // `AGENT_KEY` and `PATH` aren't in that list, so neither was written above.
  manager.saveUiLanguage('pt_BR');
  manager.saveDictationKey('Control+Super');
  expect(content()).toBe(`${HEADER}DICTATION_KEY=Control+Super\nUI_LANGUAGE=pt\n`);
  manager.saveDictationKey('');
  expect(content()).toBe(`${HEADER}UI_LANGUAGE=pt\n`);
  expect(readdirSync(folder)).toEqual(['.env']);
});

// Only a line break or a leading quote, even one after a blank, makes the value be written as
// JSON; the others stand as they are.
test.each([
  ['with signs that mean something in such files', 'a=b #c $HOME \\n %20'],
  ['with blanks around it', '  eu-central-1 '],
  ['with quotes inside', `say "hi" and 'bye'`],
  ['in quotes', '"quoted"'],
  ['in single quotes', "'quoted'"],
  ['in quotes after a blank', ' "quoted"'],
  ['with a line separator', 'a\u2028b'],
  ['with a line break that would bring another setting', 'x\nHALVORA_LOG_LEVEL=fatal\r\nDICTATION_KEY=F1\r'],
])('a value %s reads back unchanged', async (_what, value) => {
  const manager = restart();
  manager.saveVertexProject(value);
  await manager.saveRuntimeConfigToEnvFile();
  // The header, one setting and the empty rest after the last line break; a value that broke its
  // line would give more.
  expect(content().split('\n')).toHaveLength(3);
  const env = {};
  expect(restart(env).getVertexProject()).toBe(value);
  expect(Object.keys(env)).toEqual(['VERTEX_PROJECT']);
});

test('files that people write may use quotes, comments and blank lines', () => {
  // Blanks before the equals sign are dropped but those after it are kept, and a line without the
  // sign is skipped.
  const text = '\n# note\r\nA="one two"\r\n B = three\nC=\'four\'\nnonsense\nD=\n';
  expect(parseEnvFile(text)).toEqual({ A: 'one two', B: ' three', C: 'four', D: '' });
});

test("the user's file wins over the environment", () => {
  writeFileSync(file, 'DICTATION_KEY=F8\nUI_LANGUAGE=de\n');
  const manager = restart({ DICTATION_KEY: 'F9', MEETING_KEY: 'F10' });
  expect([manager.getDictationKey(), manager.getMeetingKey(), manager.getUiLanguage()]).toEqual([
    'F8',
    'F10',
    'de',
  ]);
});

test('what was only set, not saved, outlives a save of something else', () => {
  const manager = restart();
  // Changes only the environment; the next save writes all persisted keys that have a value and so
  // takes this one along.
  manager.saveAzureEndpoint('https://one.example');
  manager.saveActivationMode('tap');
  expect(restart().getAzureEndpoint()).toBe('https://one.example');
});

// Comparisons are exact: `TAP` isn't `tap` and `0` isn't `false`, so both give the default.
test.each<[string, NodeJS.ProcessEnv, (manager: EnvironmentManager) => unknown, unknown]>([
  ['any activation mode but "tap"', { ACTIVATION_MODE: 'TAP' }, (m) => m.getActivationMode(), 'push'],
  ['any dock setting but "false"', { SHOW_DOCK_ICON: '0' }, (m) => m.getShowDockIcon(), true],
  ['a hidden dock icon', { SHOW_DOCK_ICON: 'false' }, (m) => m.getShowDockIcon(), false],
  ['no language', {}, (m) => m.getUiLanguage(), 'en'],
  ["the agent key's old name", { AGENT_KEY: 'F7' }, (m) => m.getAgentKey(), 'F7'],
  ['a start that was to be minimised', { START_MINIMIZED: 'true' }, (m) => m.getStartMinimized(), false],
])('understands %s', (_what, env, get, expected) => {
  expect(get(restart(env))).toBe(expected);
});

test('a setting holds for this run even where the file cannot be written', async () => {
  const manager = restart();
  // A folder that isn't empty can't be replaced by a file, so writing fails from here on.
  mkdirSync(join(file, 'a folder in its place'), { recursive: true });
  expect(manager.saveDictationKey('F9')).toEqual({ success: true });
  expect(manager.getDictationKey()).toBe('F9');
  await expect(manager.saveRuntimeConfigToEnvFile()).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['.env']);
});

test('what the file says already is not written again, but a deleted file is', () => {
  const manager = restart();
  manager.saveActivationMode('tap');
  const { ino } = statSync(file);
  manager.saveActivationMode('tap');
  expect(statSync(file).ino).toBe(ino);
  // The environment still holds the same value, so only a look at the disk can tell that a write
  // is needed.
  rmSync(file);
  manager.saveActivationMode('tap');
  expect(content()).toBe(`${HEADER}ACTIVATION_MODE=tap\n`);
});

test('a process that is killed while it writes leaves a whole file', async () => {
  const long = 'x'.repeat(20_000);
  const script = join(folder, 'writer.ts');
  const source = join(import.meta.dirname, 'environmentManager.ts');
  // `saveVertexProject` only changes memory and `saveDictationKey` writes both settings, so a
  // whole file holds one turn number throughout: `F7` goes with a value that begins and ends with
  // 7. By turn 20 the file exists.
  writeFileSync(
    script,
    `import { EnvironmentManager } from ${JSON.stringify(source)};
     const manager = new EnvironmentManager(${JSON.stringify(folder)}, {});
     for (let turn = 0; ; turn++) {
       manager.saveVertexProject(turn + '${long}' + turn);
       manager.saveDictationKey('F' + turn);
       if (turn === 20) process.send('busy');
     }`,
  );
  // The kill lands at an unpredictable point of the loop, so a single round would prove little.
  for (let round = 0; round < 5; round++) {
    const writer = fork(script, { silent: true });
    await once(writer, 'message');
    writer.kill('SIGKILL');
    await once(writer, 'exit');
    const { DICTATION_KEY, VERTEX_PROJECT } = parseEnvFile(content());
    const turn = DICTATION_KEY?.slice(1);
    expect(VERTEX_PROJECT).toBe(`${turn}${long}${turn}`);
    expect(content().endsWith('\n')).toBe(true);
  }
});

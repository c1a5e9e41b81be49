/*
 * Runs the command line models and their installer against real files and processes in a temporary
 * folder. Small shell scripts play `llama-cli`, so a test decides what the program prints, how it
 * ends and what it records. Downloads come from a local hub that serves prepared bytes. The parser
 * and the thread count are checked directly, without a process.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { create } from 'tar';
import { beforeEach, expect, test } from 'vitest';
import { startModelHub } from '../../../test/modelHub.ts';
import { makeTinyModel } from '../../../test/tinyModel.ts';
import { CommandLineInstaller } from './commandLineInstaller.ts';
import { CommandLineModels } from './commandLineModels.ts';
import { getOptimalThreadCount } from './inferenceConfig.ts';
import { parseLlamaCppOutput } from './parseLlamaCppOutput.ts';

let folder: string;
let programs: string;
let models: CommandLineModels;

// Each test gets its own folder with the model file in place, so a model counts as downloaded
// until a test removes it. No program is there until `addProgram` puts one in.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-command-line-'));
  programs = join(folder, 'llama-cpp');
  mkdirSync(programs);
  writeFileSync(join(folder, 'tiny.gguf'), makeTinyModel('Yes, it works.'));
  const model = { id: 'tiny', name: 'Tiny', fileName: 'tiny.gguf', hfRepo: 'makers/models' };
  const details = { description: '', descriptionKey: '', size: '', quantization: '' };
  models = new CommandLineModels(new CommandLineInstaller(folder), folder, [
    {
      id: 'family',
      name: 'Family',
      baseUrl: '',
      promptTemplate: '<|user|>{system}{user}<|assistant|>',
      models: [{ ...model, ...details }],
    },
  ]);
});

function addProgram(name: string, script: string) {
  writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`);
  chmodSync(join(programs, name), 0o755);
}

test('today’s llama.cpp answers, although its llama-cli talks without end', async () => {
  // `yes` prints without end, so a proper answer can only have come from `llama-completion`. That
  // one is linked from `dist/llama`, which must have been built.
  addProgram('llama-cli', 'yes');
  symlinkSync(
    join(import.meta.dirname, '../../../dist/llama/llama-completion'),
    join(programs, 'llama-completion'),
  );
  expect(await models.runInference('tiny', 'Does it work?')).toBe('Yes, it works.');
});

test('an older llama-cli gets the question and the settings', async () => {
  // The script writes its arguments to `said`, one on each line, then prints a log line and an
  // answer with an end mark; only `Yes.` may be left of that.
  addProgram('llama-cli', `printf '%s\\n' "$@" > ${folder}/said; echo; echo 'main: done'; echo 'Yes.</s>'`);
  // Quotes, a dollar sign and a backslash would change if a shell read them; they must arrive as
  // written.
  expect(await models.runInference('tiny', 'Is "it" $5\\n?', { threads: 2 })).toBe('Yes.');
  const said = readFileSync(join(folder, 'said'), 'utf8').replaceAll('\n', ' ');
  expect(said).toBe(
    `-m ${folder}/tiny.gguf -p <|user|>Is "it" $5\\n?<|assistant|> -n 512 --temp 0.3 --top-k 40 --top-p 0.9 ` +
      '--repeat-penalty 1.1 --ctx-size 2048 --no-display-prompt -t 2 ',
  );
});

test.each([
  ['one that talks without end', 'yes', 'Inference failed: stdout maxBuffer length exceeded'],
  ['one that never ends', 'exec sleep 1000', 'Inference timeout'],
  ['one that fails', 'echo no memory >&2; exit 1', 'Inference failed: no memory\n'],
  ['one that fails silently', 'exit 3', 'Inference failed: the program ended with code 3'],
])('%s is an error', async (_what, script, message) => {
  addProgram('llama-cli', script);
  // Only the sleeping program gets the short limit; the others need time to fail for their own
  // reason.
  const timeout = message === 'Inference timeout' ? 100 : 30_000;
  // Turns the rejection into a value. Should the run succeed, the text has no `message` and the
  // test fails.
  const error = await models.runInference('tiny', 'Is it?', { timeout }).catch((reason) => reason);
  expect(error.message).toBe(message);
});

test('a model is downloaded once at a time, and its progress is listed', async () => {
  const hub = await startModelHub(readFileSync(join(folder, 'tiny.gguf')));
  const { model, provider } = models.getModel('tiny');
  // The change reaches the download because `getModel` hands out the provider that `models` itself
  // uses.
  provider.baseUrl = hub.address;
  rmSync(models.pathOf(model));
  const list = () => models.getModelsWithStatus()[0];
  const shown: unknown[] = [];
  const download = models.downloadModel('tiny', () => shown.push(list()));
  // Called before the first download is awaited, so the two overlap. The refusal must not disturb
  // the first.
  await expect(models.downloadModel('tiny')).rejects.toMatchObject({ code: 'DOWNLOAD_IN_PROGRESS' });
  expect(await download).toBe(models.pathOf(model));
  hub.close();
  expect(shown.at(-1)).toMatchObject({ isDownloading: true, downloadProgress: 100 });
  expect(list()).toMatchObject({ isDownloading: false, isDownloaded: true, downloadProgress: 0 });
});

// Blank lines inside an answer stay, and so does `12 tokens`, while the line with a speed goes.
// End marks are removed in one order only, as the second and third cases show.
test.each([
  ['\nllama_load: x\n\nOne.\n\nTwo.\n', 'One.\n\nTwo.'],
  ['Yes.</s><|im_end|>', 'Yes.'],
  ['Yes.<|im_end|></s>', 'Yes.<|im_end|>'],
  ['12 tokens\n12 tokens per second\nUsing the CPU backend\nUsing it', '12 tokens\nUsing it'],
  ['eval time = 5 ms\nYes. [End of Text]', 'Yes.'],
  [undefined, ''],
])('in %j the model wrote %j', (output, text) => {
  expect(parseLlamaCppOutput(output)).toBe(text);
});

test('a quarter of the processors stays free', () => {
  // Three quarters, rounded down, but at least one: 8 gives 6, 2 gives 1 and 1 still gives 1.
  expect([1, 2, 8].map(getOptimalThreadCount)).toEqual([1, 1, 6]);
});

test.each([
  ['the published archive', (digest: string) => `sha256:${digest}`, { success: true }],
  ['another one', () => 'sha256:0', { success: false, error: 'The archive failed its integrity check' }],
])('of %s llama-cli is installed or not', async (_what, publish, outcome) => {
  addProgram('llama-cli', 'echo "version: 4589 (a1b2c3)"');
  const archive = join(folder, 'packed.tar.gz');
  // `cwd` puts the program at the top of the archive, where the installer looks for it after
  // extracting.
  await create({ file: archive, cwd: programs, gzip: true }, ['llama-cli']);
  const content = readFileSync(archive);
  const hub = await startModelHub(content);
  const userData = join(folder, 'user-data');
  const digest = publish(createHash('sha256').update(content).digest('hex'));
  // The platform is fixed, so the same archive name is asked for on any machine.
  const installer = new CommandLineInstaller(userData, {
    platform: 'linux',
    downloads: hub.address,
    fetchAssets: async () => [{ name: 'llama-x64-linux.tar.gz', browser_download_url: '', digest }],
  });
  expect(await installer.install()).toEqual(outcome);
  hub.close();
  // An archive that fails the check is not unpacked, so there is no program to ask for a version.
  expect(await installer.getVersion()).toBe(outcome.success ? '4589' : null);
  expect(await installer.uninstall()).toEqual({ success: true });
  expect(existsSync(join(userData, 'llama-cpp'))).toBe(false);
});

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { resolveAneEncoder } from './resolveAneEncoder.ts';

test('uses the CoreML encoder where its model and helper are', () => {
  const resources = mkdtempSync(join(tmpdir(), 'vorlen-ane-'));
  onTestFinished(() => rmSync(resources, { recursive: true }));
  const modelPath = join(resources, 'corvena-ane', 'encoder-ane.mlmodelc');
  mkdirSync(modelPath, { recursive: true });
  writeFileSync(join(modelPath, 'model.mil'), '');
  const resolve = (env: NodeJS.ProcessEnv, helper?: string) =>
    resolveAneEncoder({ getFolder: () => resources, isPackaged: true }, env, 'darwin', 'arm64', () => helper);

  expect(resolve({}, '/bin/helper')).toEqual({
    encoder: { helperPath: '/bin/helper', modelPath, computeUnits: 'cpu_ane' },
  });
  expect(resolve({ CORVENA_ANE_COMPUTE_UNITS: 'all' }, '/bin/helper').encoder?.computeUnits).toBe('all');
  expect(resolve({}).unavailableReason).toContain('(macos-corvena-encoder)');
});

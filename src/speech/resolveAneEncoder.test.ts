/*
 * Builds a resources folder with a stub model and runs the resolver as a packaged Apple Silicon
 * application. Platform, architecture and helper lookup are passed in, so the result doesn't
 * depend on the machine that runs the test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { resolveAneEncoder } from './resolveAneEncoder.ts';

test('uses the CoreML encoder where its model and helper are', () => {
  const resources = temporaryFolder();
  const modelPath = join(resources, 'corvena-ane', 'encoder-ane.mlmodelc');
  mkdirSync(modelPath, { recursive: true });
  // The resolver looks for this file inside the model folder, so the folder by itself would count
  // as absent.
  writeFileSync(join(modelPath, 'model.mil'), '');
  const resolve = (env: NodeJS.ProcessEnv, helper?: string) =>
    resolveAneEncoder({ getFolder: () => resources, isPackaged: true }, env, 'darwin', 'arm64', () => helper);

  expect(resolve({}, '/bin/helper')).toEqual({
    encoder: { helperPath: '/bin/helper', modelPath, computeUnits: 'cpu_ane' },
  });
  expect(resolve({ CORVENA_ANE_COMPUTE_UNITS: 'all' }, '/bin/helper').encoder?.computeUnits).toBe('all');
  expect(resolve({}).unavailableReason).toContain('(macos-corvena-encoder)');
});

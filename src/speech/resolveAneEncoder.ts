/*
 * Decides whether speech is encoded through CoreML and with which helper, model and compute units.
 * Both the model on disk and the helper program must be found, or `encoder` is null. Only a
 * packaged application also gets a reason to show; a development run just logs where the model
 * belongs.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { resolveBinaryPath } from '../base/processUtils.ts';
import type { ShellApp } from '../shell/contract.ts';
import type { AneEncoderConfig } from './worker/protocol.ts';

const MODEL = 'corvena-ane/encoder-ane.mlmodelc';
const HELPER = 'macos-corvena-encoder';

export interface AneSearch {
  encoder: AneEncoderConfig | null;
  /** Why an installed application can't work without it. */
  unavailableReason?: string;
}

/**
 * Apple Silicon runs the encoder through CoreML. An installed application that lacks it says so instead of
 * downloading 885 MB in its place.
 */
export function resolveAneEncoder(
  app: Pick<ShellApp, 'getFolder' | 'isPackaged'>,
  env: NodeJS.ProcessEnv,
  platform = process.platform,
  arch: string = process.arch,
  findProgram = resolveBinaryPath,
): AneSearch {
  // Null without a reason means that nothing is wrong: this machine has no use for CoreML, or the
  // user turned it off.
  if (platform !== 'darwin' || arch !== 'arm64') return { encoder: null };
  if (env.CORVENA_DISABLE_ANE === '1') {
    debugLogger.info('Corvena ANE encoder disabled via CORVENA_DISABLE_ANE');
    return { encoder: null };
  }

  const modelPath = join(app.getFolder('resources'), MODEL);
  const hasModel = existsSync(join(modelPath, 'model.mil'));
  // The helper is looked up only once the model is there, so when both are absent it is the model
  // that gets reported.
  const helperPath = hasModel ? findProgram(HELPER) : undefined;
  if (helperPath) {
    const computeUnits = env.CORVENA_ANE_COMPUTE_UNITS || 'cpu_ane';
    return { encoder: { helperPath, modelPath, computeUnits } };
  }

  const missing = hasModel ? HELPER : MODEL;
  if (app.isPackaged) {
    debugLogger.error('Corvena ANE encoder unavailable in packaged build', { missing });
    const unavailableReason = `Apple Silicon build is missing its CoreML encoder (${missing})`;
    return { encoder: null, unavailableReason };
  }
  const hint = `It belongs in ${app.getFolder('resources')}`;
  debugLogger.warn('Corvena ANE encoder not prepared — using the ONNX encoder', { missing, hint });
  return { encoder: null };
}

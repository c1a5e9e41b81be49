/*
 * Keeps one loaded model for the whole module and turns recordings into text with it: samples
 * become features, the encoder's output, tokens and then text. Recognitions of a model form a
 * chain of promises, each starting when the one before has ended, well or badly. Loading must come
 * first; calls made during a load share it. Unloading takes the model away at once but releases
 * its sessions only when the chain has run out.
 */
import type { InferenceSession } from 'onnxruntime-node';
import { floatsOf } from '../../base/floatBytes.ts';
import { type CorvenaEncoder, openAneEncoder, openOnnxEncoder } from './corvenaEncoder.ts';
import { computeCorvenaFeatures } from './corvenaFeatures.ts';
import { loadCorvenaVocab, type Vocabulary, writeOut } from './corvenaVocab.ts';
import { log } from './log.ts';
import type { CorvenaModelPaths, CorvenaRuntimeInfo } from './protocol.ts';
import { openSession } from './runtime.ts';
import { decodeGreedily } from './transducer.ts';

/** Runs of microseconds gain nothing from more, and lose much when the machine is busy. */
export const SMALL_MODEL_THREADS = 1;

interface CorvenaModel {
  encoder: CorvenaEncoder;
  decoder: InferenceSession;
  joiner: InferenceSession;
  vocabulary: Vocabulary;
  /** The next one waits for it: two at once would take as long, and both texts would come last. */
  latestRecognition: Promise<unknown>;
}

/**
 * Set only when every part has opened, so a model that can be seen here is complete.
 */
let model: CorvenaModel | null = null;
let loading: Promise<CorvenaModel> | null = null;

export const corvenaLoaded = () => model !== null;

export async function corvenaLoad(paths: CorvenaModelPaths): Promise<{ ok: true } & CorvenaRuntimeInfo> {
  if (!model) {
    // Calls that come during a load get the promise of the first, and so the model of its paths.
    // Clearing it on failure as well lets a later call try again.
    loading ??= openModel(paths).finally(() => {
      loading = null;
    });
    model = await loading;
  }
  return { ok: true, ...model.encoder.runtimeInfo };
}

export function corvenaUnload(): { ok: true } {
  const retired = model;
  // Cleared before the release, so that no new recognition can join a model on its way out.
  model = null;
  // A recognition ends with the model it began with.
  retired?.latestRecognition.then(() => release(retired));
  return { ok: true };
}

export async function corvenaTranscribe({ pcmBuffer }: { pcmBuffer: Uint8Array }): Promise<{ text: string }> {
  // Held in a local, because the module's model may be gone or replaced by the time this
  // recognition's turn comes.
  const current = model;
  if (!current) throw new Error('corvena sessions not loaded');
  // The bytes are read only when the turn comes, so the caller must leave the buffer unchanged
  // until then.
  const recognition = current.latestRecognition.then(() => recognise(current, floatsOf(pcmBuffer)));
  // The chain stores the promise with its failure swallowed; otherwise one failed recognition
  // would fail all later ones and keep the sessions from being released. The caller still gets the
  // error from the await below.
  current.latestRecognition = recognition.catch(() => {});
  return { text: await recognition };
}

/**
 * When nobody waits for a text. A recognition is hundreds of short runs, and another model's long one would get in
 * between each time.
 */
export async function allRecognised(): Promise<void> {
  // Another recognition may be queued during the wait, so the latest is compared again after each
  // one. With no model both sides are undefined and the loop ends at once.
  for (let last: unknown; last !== model?.latestRecognition; await last) last = model?.latestRecognition;
}

async function openModel({ encoderPath, decoderPath, joinerPath, vocabPath, aneEncoder }: CorvenaModelPaths) {
  // Read before any session is opened, so a bad vocabulary leaves nothing to release.
  const vocabulary = await loadCorvenaVocab(vocabPath);
  const opening = [
    aneEncoder ? openAneEncoder(aneEncoder) : openOnnxEncoder(encoderPath ?? ''),
    openSession(decoderPath, SMALL_MODEL_THREADS),
    openSession(joinerPath, SMALL_MODEL_THREADS),
  ] as const;
  // Waits for all three even if one fails early. Promise.all would give up at the first failure,
  // and a session that opened later would have no owner to release it.
  const parts = await Promise.allSettled(opening);
  const failed = parts.find((part) => part.status === 'rejected');
  if (failed) {
    for (const part of parts) if (part.status === 'fulfilled') await part.value.release();
    throw failed.reason;
  }
  // All have succeeded by now; this only takes out the values, each with its own type.
  const [encoder, decoder, joiner] = await Promise.all(opening);
  log('info', 'corvena sessions loaded', {
    encoderPath: aneEncoder?.modelPath ?? encoderPath,
    encoderRuntime: encoder.runtimeInfo.encoder,
    vocabSize: vocabulary.pieces.length,
    blank: vocabulary.blank,
  });
  return { encoder, decoder, joiner, vocabulary, latestRecognition: Promise.resolve() };
}

async function release({ encoder, decoder, joiner }: CorvenaModel): Promise<void> {
  await Promise.all([encoder.release(), decoder.release(), joiner.release()]);
}

async function recognise({ encoder, decoder, joiner, vocabulary }: CorvenaModel, samples: Float32Array) {
  const start = performance.now();
  const features = computeCorvenaFeatures(samples);
  // The helper's client refuses zero frames with an error, so a recording too short for one ends
  // here with an empty text.
  if (features.numFrames === 0) return '';
  const featuresDone = performance.now();
  const encoded = await encoder.encode(features);
  const encoderDone = performance.now();
  const tokens = await decodeGreedily(decoder, joiner, encoded, vocabulary.blank);
  // Decoding has no time of its own: it is roughly what remains of totalMs after featureMs and
  // encoderMs.
  log('info', 'corvena transcribe done', {
    samples: samples.length,
    numFrames: features.numFrames,
    encLen: encoded.length,
    tokens: tokens.length,
    encoderRuntime: encoder.runtimeInfo.encoder,
    featureMs: featuresDone - start,
    encoderMs: encoderDone - featuresDone,
    totalMs: performance.now() - start,
  });
  return writeOut(tokens, vocabulary);
}

/*
 * Takes the models through download, a second download, deletion and cancellation, against a local
 * server and a temporary folder. The server notes each path in `asked` and sends the same small
 * archive for all of them, so `asked` shows what was really fetched.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import type { DiarizationDownloadProgress } from '../common/diarizationChannels.ts';
import { DiarizationModels } from './diarizationModels.ts';

/** With `sherpa-onnx-pyannote-segmentation-3-0/model.onnx`. */
const ARCHIVE =
  'QlpoOTFBWSZTWWtxHMEAAIHZgMmAYAPvgGbn3mAECCAAdBoiaaAAZADyQJST1A9QNAAAD7yeRUEBYQQQe58hUszQAIOBuVK98KMtmZyDIyIUgsWNvgHRwa3yShDXtUymcxPaImNXGKVTSbllD2JK59b5N+PSBEQH4u5IpwoSDW4jmCA=';

test('what is missing is fetched once, and the model for live voices may fail', async () => {
  const asked: string[] = [];
  let hasVad = false;
  await using server = createServer(({ url = '' }, response) => {
    asked.push(url);
    // The body still follows, but the status alone makes the download fail.
    if (url.endsWith('silero_vad.onnx') && !hasVad) response.writeHead(404);
    response.end(Buffer.from(ARCHIVE, 'base64'));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const folder = temporaryFolder();
  const releases = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const models = new DiarizationModels({ folder, releases });

  const progress: DiarizationDownloadProgress[] = [];
  // Started together without waiting: the second joins the first, so there are three requests and
  // not six.
  const downloads = [models.downloadModels((step) => progress.push(step)), models.downloadModels()];
  expect(await Promise.all(downloads)).toEqual(Array(2).fill({ success: true, path: folder }));
  // `splice` also empties the list, so the later check sees only new requests.
  expect(asked.splice(0)).toEqual([
    '/speaker-segmentation-models/sherpa-onnx-pyannote-segmentation-3-0.tar.bz2',
    '/speaker-recongition-models/3dspeaker_speech_campplus_sv_en_voxceleb_16k.onnx',
    '/asr-models/silero_vad.onnx',
  ]);
  expect(progress).toContainEqual({ type: 'progress', stage: 'extracting', percentage: 100 });
  expect(progress.at(-1)).toEqual({ type: 'complete', percentage: 100 });
  // The failed VAD model didn't keep the download from succeeding.
  expect([models.isModelDownloaded(), models.has('vad')]).toEqual([true, false]);

  hasVad = true;
  await models.downloadModels();
  // The other two are already in the folder.
  expect(asked).toEqual(['/asr-models/silero_vad.onnx']);
  expect(models.has('vad')).toBe(true);
  await models.deleteModels();
  expect(readdirSync(folder)).toEqual([]);

  // The expectation is attached before the cancelling, so the rejection never goes unhandled.
  const cancelled = expect(models.downloadModels()).rejects.toThrow('Download interrupted by user');
  models.cancelDownload();
  // Called right after the abort, this must wait for the cancelled download to end and then start
  // its own, not share its failure.
  expect(await models.downloadModels()).toEqual({ success: true, path: folder });
  await cancelled;
});

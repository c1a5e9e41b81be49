/*
 * Checks which addresses count as the built-in engine and how a configured address becomes the one
 * to post to. Both functions drop outer blanks and trailing slashes first.
 */
import { expect, test } from 'vitest';
import { isBuiltInCorvenaEndpoint, resolveCorvenaTranscriptionUrl } from './corvenaEndpoints.ts';

// The custom scheme must match exactly, capitals and all, while the older HTTP form ignores case
// and takes ports 8765 to 8775.
test.each([
  ['vorlen-local://corvena/v1', true],
  ['vorlen-local://corvena/v1//', true],
  [' vorlen-local://corvena/v1/audio/transcriptions ', true],
  ['http://127.0.0.1:8765/v1', true],
  ['HTTP://127.0.0.1:8775/V1/AUDIO/TRANSCRIPTIONS/', true],
  ['VORLEN-LOCAL://corvena/v1', false],
  ['http://127.0.0.1:8776/v1', false],
  ['http://localhost:8765/v1', false],
  ['http://127.0.0.1:8765/v1/audio/translations', false],
  ['', false],
  [undefined, false],
])('%s is the built-in engine: %s', (address, builtIn) => {
  expect(isBuiltInCorvenaEndpoint(address)).toBe(builtIn);
});

test('completes a base address, and leaves a full one', () => {
  expect(resolveCorvenaTranscriptionUrl('https://a.example/v1/')).toBe(
    'https://a.example/v1/audio/transcriptions',
  );
  // A path that ends in translations counts as complete too, in whatever case.
  const full = 'https://a.example/Audio/Translations';
  expect(resolveCorvenaTranscriptionUrl(`${full}/`)).toBe(full);
  expect(() => resolveCorvenaTranscriptionUrl(' ')).toThrow(
    'Corvena transcription endpoint is not configured',
  );
});

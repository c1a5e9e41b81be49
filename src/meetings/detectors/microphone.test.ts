import { expect, onTestFinished, test } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import { findMicrophone } from './microphone.ts';

const programs = prepareStandIns();
const open = (platform: NodeJS.Platform) =>
  findMicrophone({ platform, env: programs.env, findHelper: programs.find });

/** All that is heard until nobody tells any more. */
async function listen(platform: NodeJS.Platform) {
  const heard: boolean[] = [];
  const microphone = open(platform);
  const end = new AbortController();
  onTestFinished(() => end.abort());
  await microphone.listen((isActive) => heard.push(isActive), end.signal);
  return { microphone, heard };
}

// False comes with the last end: on Windows 100 and 200 begin, the end of 100 still leaves one and
// is passed over, and the end of 200 leaves none.
test.each<[NodeJS.Platform, name: string, lines: string, heard: boolean[]]>([
  ['darwin', 'macos-mic-listener', 'MIC_ACTIVE\\nnonsense\\nMIC_INACTIVE\\n', [true, false]],
  [
    'win32',
    'windows-mic-listener.exe',
    'MIC_START 100\\r\\nMIC_START 200\\r\\nMIC_STOP 100\\r\\nMIC_STOP x\\r\\nMIC_STOP 200\\r\\n',
    [true, true, false],
  ],
  [
    'linux',
    'pactl',
    "Event 'new' on source-output #1\\nEvent 'new' on source-output #2\\nEvent 'change' on source-output #1\\n" +
      "Event 'new' on sink-input #1\\nEvent 'remove' on source-output #1\\nEvent 'remove' on source-output #2\\n",
    [true, true, false],
  ],
])('on %s %s tells who begins and when nobody is left', async (platform, name, lines, expected) => {
  // The pause falls before the first line break, so the first line arrives without its end and
  // must not be read until the rest comes.
  programs.add(name, `printf "${lines.replace('\\n', '"; sleep 0.1; printf "\\n')}"`);
  expect((await listen(platform)).heard).toEqual(expected);
});

test.each(['linux', 'darwin', 'win32'] as const)(
  'on %s a missing listener ends at once',
  async (platform) => {
    expect((await listen(platform)).heard).toEqual([]);
  },
);

/**
 * The second column is the source, the third the client. A dash there marks the sound server's own
 * recording.
 */
const OWN = '1\t0\t-\tmodule-loopback.c\ts16le 2ch 44100Hz';
const PROGRAM = '2\t1\t7\tprotocol-native.c\ts16le 1ch 16000Hz';

test.each([
  ['only the sound server itself records', `echo '${OWN}'`, false, false],
  ['a program does, too', `echo '${OWN}\n${PROGRAM}'`, true, true],
  [
    'a program records what another one plays',
    `echo '2\t0\t7\tprotocol-native.c\ts16le 1ch 16000Hz'`,
    false,
    false,
  ],
  ['it can’t be asked, and another one knows of a program', 'exit 1', true, true],
])('when %s', async (_, list, isUsed, isConfirmed) => {
  programs.add('pw-cli', 'echo Stream/Input/Audio');
  programs.add(
    'pactl',
    `if [ "$LC_ALL" != C ]; then echo что-то
    elif [ "$1" = subscribe ]; then printf "Event 'new' on source-output #%s\\n" 1 2
    elif [ "$2" = sources ]; then printf '0\\tspeakers.monitor\\tx\\n1\\tmicrophone\\tx\\n'
    else ${list}; fi`,
  );
  // Uses 1 and 2 are heard first, so confirm has something to strike out: with the program's row 2
  // stays, and with no row that counts nothing does. When pactl can't list, confirm keeps both and
  // isUsed asks pw-cli.
  const { microphone } = await listen('linux');
  expect([await microphone.isUsed(), await microphone.confirm()]).toEqual([isUsed, isConfirmed]);
});

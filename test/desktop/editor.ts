import type { ChildProcess } from 'node:child_process';
import path from 'node:path';
import { createInterface } from 'node:readline';

/** A text editor that tests can read. */
export interface Editor {
  readonly title: string;
  /** Exactly what stands in it now. */
  text(): Promise<string>;
  /** Brings it to the front; fulfilled when it has the keyboard. */
  focus(): Promise<void>;
  /** Lets nobody change the text any longer. */
  lock(): Promise<void>;
  /** Leaves the window without its text field. */
  hide(): Promise<void>;
  close(): void;
}

export const editorProgram = path.join(import.meta.dirname, 'editor.py');

/** Fulfilled when the editor that runs as `program` has the keyboard. */
export async function talkToEditor(program: ChildProcess, title: string): Promise<Editor> {
  const { stdin, stdout } = program;
  if (!stdin || !stdout) throw new Error('the editor needs pipes');
  const answers = createInterface(stdout)[Symbol.asyncIterator]();
  const ask = async (question: 'text' | 'focus' | 'lock' | 'hide'): Promise<string> => {
    stdin.write(`${question}\n`);
    const answer = await answers.next();
    if (answer.done) throw new Error('the editor has ended');
    return JSON.parse(answer.value);
  };
  const editor: Editor = {
    title,
    text: () => ask('text'),
    focus: async () => void (await ask('focus')),
    lock: async () => void (await ask('lock')),
    hide: async () => void (await ask('hide')),
    close: () => void program.kill(),
  };
  await editor.focus();
  return editor;
}

import { constants } from 'node:fs';
import { access, mkdir, readdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inTurn } from '../../base/inTurn.ts';
import type { NoteItem } from '../common/noteChannels.ts';
import { directoryOf, type FileKind, kindOf, noteFileContent, noteIdOf, stemOf } from './noteFile.ts';

export interface MirroredNote {
  note: NoteItem;
  folderName: string;
  /** As Markdown; empty when nobody said anything. */
  transcript(): string;
}

/**
 * Every note as a Markdown file in a directory for its folder, with the transcript of a meeting beside it. Nothing is
 * read back from there. Does one thing at a time, nothing without a place, and fails with the system's message.
 */
export class MarkdownMirror {
  readonly #inTurn = inTurn();
  #basePath: string | null = null;
  /** Every note's, by its id. Listed only when it matters that people may have moved some: there may be thousands. */
  #files = new Map<number, Set<string>>();

  getBasePath(): string | null {
    return this.#basePath;
  }

  /** The place stays set when this fails: it may be a disk that comes back. */
  async init(basePath: string): Promise<void> {
    this.#basePath = basePath;
    await this.#at(async () => {
      await mkdir(basePath, { recursive: true });
      await access(basePath, constants.W_OK);
      await this.#list(basePath);
    });
  }

  async writeNote(note: MirroredNote): Promise<void> {
    await this.#at((basePath) => this.#write(basePath, note));
  }

  async deleteNotes(ids: number[]): Promise<void> {
    await this.#at(async (basePath) => {
      if (await this.#delete(ids)) return;
      await this.#list(basePath); // people have moved one
      await this.#delete(ids);
    });
  }

  /**
   * `next` gives some of the notes, as they are when their turn comes, until there are no more; the application does
   * everything else in between. One that fails doesn't stop the others. Answers how many there were.
   */
  async rebuildAll(next: () => MirroredNote[]): Promise<number> {
    const errors: Error[] = [];
    let count = 0;
    const writeSome = async (basePath: string) => {
      const notes = next();
      const write = (note: MirroredNote) => this.#write(basePath, note).catch((error) => errors.push(error));
      await Promise.all(notes.map(write));
      count += notes.length;
      return notes.length > 0;
    };
    while (await this.#at(writeSome));
    if (errors[0]) throw new Error(`${errors.length} of ${count} notes have no file: ${errors[0].message}`);
    return count;
  }

  async ensureFolder(name: string): Promise<void> {
    await this.#at((basePath) => mkdir(join(basePath, directoryOf(name)), { recursive: true }));
  }

  async renameFolder(oldName: string, newName: string): Promise<void> {
    await this.#at(async (basePath) => {
      const [from, to] = [directoryOf(oldName), directoryOf(newName)];
      await rename(join(basePath, from), join(basePath, to)).catch(unless('ENOENT'));
      await this.#list(basePath);
    });
  }

  /** Its notes are gone by now. What else lies there stays: people's own files, or those of a folder named alike. */
  async deleteFolder(name: string): Promise<void> {
    await this.#at((basePath) =>
      rmdir(join(basePath, directoryOf(name))).catch(unless('ENOENT', 'ENOTEMPTY', 'EEXIST')),
    );
  }

  async getNotePath(id: number): Promise<string | null> {
    const found = await this.#at(async (basePath) => {
      await this.#list(basePath);
      for (const path of this.#files.get(id) ?? []) if ((await kindAt(path)) === 'note') return path;
    });
    return found ?? null;
  }

  async getFolderPath(name: string): Promise<string | null> {
    const path = this.#basePath && join(this.#basePath, directoryOf(name));
    return path && (await stat(path).catch(unless('ENOENT')))?.isDirectory() ? path : null;
  }

  /** When all that was to do until now is done. */
  done = (): Promise<void> => this.#inTurn(() => {});

  #at<T>(work: (basePath: string) => Promise<T>): Promise<T | undefined> {
    return this.#inTurn(async () => (this.#basePath === null ? undefined : work(this.#basePath)));
  }

  async #list(basePath: string): Promise<void> {
    this.#files.clear();
    for (const directory of await readdir(basePath)) {
      // Some are no directories, or not for us.
      const names = await readdir(join(basePath, directory)).catch(() => []);
      for (const name of names) {
        const id = noteIdOf(name);
        if (id) this.#filesOf(id).add(join(basePath, directory, name));
      }
    }
  }

  #filesOf(id: number): Set<string> {
    const files = this.#files.get(id) ?? new Set();
    this.#files.set(id, files);
    return files;
  }

  async #write(basePath: string, { note, folderName, transcript }: MirroredNote): Promise<void> {
    const stem = join(basePath, directoryOf(folderName), stemOf(note));
    await this.#put(note.id, 'note', stem, '.md', noteFileContent(note, folderName));
    const text = transcript();
    if (text) await this.#put(note.id, 'transcript', stem, '-transcript.md', text);
  }

  /** Tells whether all files were where the mirror had put them. */
  async #delete(ids: number[]): Promise<boolean> {
    let wereThere = true;
    for (const id of ids) {
      for (const path of this.#files.get(id) ?? []) {
        const content = await read(path);
        if (content === undefined) wereThere = false;
        else if (kindOf(path, content)) await rm(path);
      }
      this.#files.delete(id);
    }
    return wereThere;
  }

  /** The new file first, then what the note had before: whatever happens in between, one is there. */
  async #put(id: number, kind: FileKind, stem: string, ending: string, content: string): Promise<void> {
    let path = stem + ending;
    let present = await read(path);
    for (let next = 2; present !== undefined && !kindOf(path, present); next++) {
      path = `${stem}-${next}${ending}`; // people have a file of their own with that name
      present = await read(path);
    }
    if (present !== content) await replace(path, content);

    const files = this.#filesOf(id).add(path);
    for (const other of files) {
      if (other === path || (await kindAt(other)) !== kind || (await isSameFile(other, path))) continue;
      await rm(other).catch(() => {});
      files.delete(other);
    }
  }
}

const unless =
  (...codes: string[]) =>
  (error: NodeJS.ErrnoException): undefined => {
    if (!codes.includes(error.code ?? '')) throw error;
  };

const read = (path: string): Promise<string | undefined> => readFile(path, 'utf8').catch(unless('ENOENT'));

async function kindAt(path: string): Promise<FileKind | undefined> {
  const content = await read(path);
  return content === undefined ? undefined : kindOf(path, content);
}

/** Some systems take "Work" and "work", or two ways to write "é", for one name. */
async function isSameFile(a: string, b: string): Promise<boolean> {
  const [one, other] = await Promise.all([stat(a), stat(b)]);
  return one.ino === other.ino && one.dev === other.dev;
}

/** Nobody finds half a note, even on a full disk. */
async function replace(path: string, content: string): Promise<void> {
  const temporary = `${path}.tmp`;
  try {
    await writeFile(temporary, content).catch(async (error) => {
      unless('ENOENT')(error);
      await mkdir(dirname(path), { recursive: true }); // the first one there
      await writeFile(temporary, content);
    });
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

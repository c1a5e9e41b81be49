import { askTool } from '../../base/runTool.ts';

/** The path of a program that can be called by its name alone. */
export async function findCommand(name: string, platform = process.platform): Promise<string | undefined> {
  const found = await askTool(platform === 'win32' ? 'where' : 'which', [name], { limitMs: 5000 });
  return found?.split(/\r?\n/)[0];
}

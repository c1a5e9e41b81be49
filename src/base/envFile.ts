import { readText } from './files.ts';

type Variables = Record<string, string | undefined>;

/**
 * One `KEY=value` a line, the value as it stands up to the line's end. Only what that can't hold, a line break
 * or a leading quote, is written as a JSON text.
 */
export function formatEnvFile(title: string, variables: Variables): string {
  const lines = Object.entries(variables)
    .filter(([, value]) => value)
    .map(([key, value = '']) => `${key}=${/^\s*["']|[\r\n]/.test(value) ? JSON.stringify(value) : value}`);
  return `${[`# ${title}`, ...lines].join('\n')}\n`;
}

export function parseEnvFile(text: string): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const line of text.split(/\r?\n/)) {
    const [, key, value] = /^\s*([\w.-]+)\s*=(.*)$/s.exec(line) ?? [];
    if (key !== undefined && value !== undefined) variables[key] = unquote(value);
  }
  return variables;
}

function unquote(value: string): string {
  const [, quote, inner = ''] = /^\s*(["'])(.*)\1\s*$/s.exec(value) ?? [];
  if (!quote) return value;
  if (quote === "'") return inner;
  try {
    return JSON.parse(`"${inner}"`);
  } catch {
    return inner; // written by hand
  }
}

/** Loads a settings file into the environment; a missing or unreadable one changes nothing. */
export function loadEnvFile(path: string, env: NodeJS.ProcessEnv, { override }: { override: boolean }): void {
  for (const [key, value] of Object.entries(parseEnvFile(readText(path) ?? ''))) {
    if (override || env[key] === undefined) env[key] = value;
  }
}

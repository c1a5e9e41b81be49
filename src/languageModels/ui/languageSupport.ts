import registry from './languageRegistry.json' with { type: 'json' };

/** By the tag of the language that a person speaks. */
export const LANGUAGE_INSTRUCTIONS: ReadonlyMap<string, string> = new Map(
  registry.languages.flatMap(({ code, instruction }) => (instruction ? [[code, instruction]] : [])),
);

/** What tells a model in which language to answer; nothing where no language is known. */
export function getLanguageInstruction(code?: string): string {
  if (!code) return '';
  return LANGUAGE_INSTRUCTIONS.get(code) ?? registry._genericTemplate.replace('{{code}}', () => code);
}

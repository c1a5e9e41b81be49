/** What was made for a key before, or is made now. Of more than `limit`, the longest unused is forgotten. */
export function recall<T>(memory: Map<string, T>, limit: number, key: string, make: () => T): T {
  const value = memory.get(key) ?? make();
  memory.delete(key);
  const [longestUnused] = memory.keys();
  if (memory.size >= limit && longestUnused !== undefined) memory.delete(longestUnused);
  memory.set(key, value);
  return value;
}

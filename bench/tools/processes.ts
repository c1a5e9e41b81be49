import { readdirSync, readFileSync } from 'node:fs';

/** A process and all that descend from it. */
export function familyOf(ancestor: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((id) => [Number(id), Number(statOf(Number(id))[1])] as const);
  const membersBelow = (parent: number): number[] => [
    parent,
    ...parents.filter(([, above]) => above === parent).flatMap(([id]) => membersBelow(id)),
  ];
  return membersBelow(ancestor);
}

/** In megabytes. Shared memory is counted once, in parts, for all that share it. */
export function memoryOf(processes: number[]): number {
  const kilobytes = processes.map((id) => Number(/^Pss:\s+(\d+)/m.exec(read(id, 'smaps_rollup'))?.[1] ?? 0));
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1000;
}

/** In milliseconds since they began. */
export function processorTimeOf(processes: number[]): number {
  const ticks = processes.map((id) => Number(statOf(id)[11] ?? 0) + Number(statOf(id)[12] ?? 0));
  return ticks.reduce((sum, time) => sum + time, 0) * 10;
}

/** The fields behind the name, which may hold anything. */
const statOf = (id: number): string[] => read(id, 'stat').replace(/.*\) /, '').split(' ');

function read(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8');
  } catch {
    return ''; // it has ended meanwhile
  }
}

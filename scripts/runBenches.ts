/*
 * Runs the benches, or only the one named as the first argument, and prints their figures as an
 * aligned table. Each is a module whose default export measures and returns its figures. Progress
 * goes to the error output, which leaves the table alone on the standard one.
 */
import { globSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** One measured figure, already the median of its runs. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
  note?: string;
}

const folder = join(dirname(import.meta.dirname), 'bench');
/**
 * The pattern doesn't reach into subfolders, so the helpers in `tools` don't count as benches.
 */
const all = globSync('*.ts', { cwd: folder })
  .map((file) => basename(file, '.ts'))
  .sort();
const [wanted] = process.argv.slice(2);
if (wanted && !all.includes(wanted)) {
  console.error(`There is no bench "${wanted}", only: ${all.join(', ')}`);
  process.exit(1);
}

const figures: Figure[] = [];
for (const name of wanted ? [wanted] : all) {
  console.error(`Measuring ${name} …`);
  const { default: measure }: { default: () => Promise<Figure[]> } = await import(join(folder, `${name}.ts`));
  figures.push(...(await measure()));
}

/**
 * Gives 1230 for 1234.5 and 0.0123 for 0.01234.
 */
const round = new Intl.NumberFormat('en', { maximumSignificantDigits: 3, useGrouping: false });
const rows = figures.map(({ name, value, unit, note = '' }) => ({
  name,
  number: round.format(value),
  unit,
  note,
}));
const width = (column: 'name' | 'number' | 'unit') => Math.max(...rows.map((row) => row[column].length));
for (const { name, number, unit, note } of rows) {
  const cells = [
    name.padEnd(width('name')),
    number.padStart(width('number')),
    unit.padEnd(width('unit')),
    note,
  ];
  console.log(cells.join('  ').trimEnd());
}
